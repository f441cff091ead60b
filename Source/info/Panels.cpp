#include "info/Panels.h"

#include "QZ_Common/UsageRecords.h"
#include "info/LimitUpBoard.h"
#include "info/LimitUpList.h"
#include "info/LiveStudio.h"
#include "info/NewsList.h"
#include "info/StarsView.h"

void registerInfoPanels (PanelFactory& factory)
{
    factory.add<LimitUp_InfoComponent> ("Limitup");
    factory.add<LimitUp_BlockAnalysis> ("LimitUpBlockAnalysis");
    constexpr bool wholeNameOnly = true;                 // the names of the other kinds may have a suffix
    factory.add<CStarsView> ("StarsGraph", wholeNameOnly);
    factory.add<LiveComponent> ("LiveStudio");
    using Kind = NewsListData::Kind;
    factory.add ("GongGaoList", [] (const PanelContext& context) { return std::make_unique<CNewsListView> (context, Kind::announcements); });
    factory.add ("YanBaoList", [] (const PanelContext& context) { return std::make_unique<CNewsListView> (context, Kind::papers); });
}

// Counts a click on a panel, if the panel is on the home page.
void countHomePageClick (const BaseComponent& panel, const juce::String& module, const juce::String& clicked)
{
    const auto homePage = "全景图"_s;
    if (panel.getPageTitle() != homePage)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = module, .secondModule = clicked });
    reportPageView (clicked);
}
