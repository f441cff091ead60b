#include "web/Panels.h"

#include "shell/framework/FeatureWindows.h"
#include "shell/framework/PanelFactory.h"
#include "web/WebPanel.h"
#include "web/WebWindows.h"

void registerWebPanels (PanelFactory& factory)
{
    getFeatureWindows().showVideosAboutIndicators = showVideosAboutIndicators;
    getFeatureWindows().showArticle = [] (const juce::String& link, bool isAnnouncement)
    {
        WebDialog::getInstance()->showUrl (link, isAnnouncement ? BaseAddress::announcement : BaseAddress::news);
    };
    factory.add<Web_Component> ("WebBrowser");
}
