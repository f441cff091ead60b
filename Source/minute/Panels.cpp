#include "minute/Panels.h"

#include "minute/MinuteView.h"
#include "shell/framework/PanelFactory.h"

void registerMinutePanels (PanelFactory& factory)
{
    factory.add<MinuteView> ("MinuteView");
}
