#include "RankList/Panels.h"

#include "RankList/ResultList.h"
#include "RankList/StockLists.h"
#include "shell/framework/PanelFactory.h"

namespace
{
template <typename Panel> std::unique_ptr<BaseComponent> make (const PanelContext& context) { return std::make_unique<Panel> (context); }
}

void registerRankListPanels (PanelFactory& factory)
{
    factory.add ("ReportList", make<StockListComponent>);
    factory.add ("HuShenIndexList", make<HuShenIndexComponent>);
    factory.add ("BlockList", make<CBlockListComponent>);
    factory.add ("StarStock", make<CStarStockComponent>);
    factory.add ("QuotationView", make<CQuotationViewComponent>);
    factory.add ("RecentBrowseList", make<CRecentBrowseComponent>);
}
