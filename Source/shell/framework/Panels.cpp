#include "shell/framework/Panels.h"

#include "shell/framework/Analysis.h"
#include "shell/framework/Combine.h"
#include "shell/framework/JsonTabBar.h"
#include "shell/framework/Sidebar.h"

void registerShellPanels (PanelFactory& factory)
{
    factory.add<CombineComponentEx> ("CombineComponent");
    factory.add<AnalysisComponent> ("AnalysisComponent");
    factory.add<SidebarComponent> ("SliderBar");
    factory.add<CSideBarComponentHorizontal> ("SliderBarH");
    factory.add<TestComponent> ("TestComponent");
}
