#include "info/Panels.h"

#include "info/LimitUpBoard.h"
#include "info/LimitUpList.h"
#include "info/LiveStudio.h"
#include "info/NewsList.h"
#include "info/StarsView.h"

// The files that describe the program's pages name the panels on each page. The factory makes these panels. This tells
// it which class belongs to which name.
void registerInfoPanels (PanelFactory& factory)
{
    factory.add<LimitUp_InfoComponent> ("Limitup");
    factory.add<LimitUp_BlockAnalysis> ("LimitUpBlockAnalysis");

    // All other names may have a suffix, as in "Limitup_2".
    constexpr bool wholeNameOnly = true;
    factory.add<CStarsView> ("StarsGraph", wholeNameOnly);
    factory.add<LiveComponent> ("LiveStudio");

    // Two names share a class: one lists announcements of companies, the other research papers.
    using Kind = NewsListData::Kind;
    factory.add ("GongGaoList", [] (const PanelContext& context) { return std::make_unique<CNewsListView> (context, Kind::announcements); });
    factory.add ("YanBaoList", [] (const PanelContext& context) { return std::make_unique<CNewsListView> (context, Kind::papers); });
}
