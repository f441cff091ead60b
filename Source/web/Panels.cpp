#include "web/Panels.h"

#include "K_Chart/indicators/IndicatorServices.h"
#include "K_Chart/page/NewsMarks.h"
#include "shell/framework/PanelFactory.h"
#include "web/WebPanel.h"
#include "web/WebWindows.h"

void registerWebPanels (PanelFactory& factory)
{
    getIndicatorServices().showUsageFilms = [] (const juce::StringArray& indicators, const juce::String& title) { showIndicatorUsage (indicators, title); };
    InfoLandMine::openArticle() = [] (const NewsItem& item)
    {
        WebDialog::getInstance()->showUrl (item.link, item.isAnnouncement() ? BaseAddress::announcement : BaseAddress::news);
    };
    factory.add ("WebBrowser", [] (const PanelContext& context) { return std::make_unique<Web_Component> (context); });
}
