#include "info/Panels.h"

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
