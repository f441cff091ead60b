#include "RankList/Panels.h"

#include "RankList/HistoryLists.h"
#include "RankList/LiteList.h"
#include "RankList/MultiStock.h"
#include "RankList/Rankings.h"
#include "RankList/RelationBlock.h"
#include "RankList/ResultList.h"
#include "RankList/StockLists.h"
#include "RankList/TopLists.h"
#include "shell/framework/PanelFactory.h"

void registerRankListPanels (PanelFactory& factory)
{
    factory.add<StockListComponent> ("ReportList");
    factory.add<HuShenIndexComponent> ("HuShenIndexList");
    factory.add<CBlockListComponent> ("BlockList");
    factory.add<CStarStockComponent> ("StarStock");
    factory.add<CQuotationViewComponent> ("QuotationView");
    factory.add<CRecentBrowseComponent> ("RecentBrowseList");
    factory.add<CLiteQuotationComponent> ("LiteQuotationComponent");
    factory.add<MultiStockComponent> ("MultiStockChart");
    factory.add<CRelationBlockComponent> ("RelationBlock");
    factory.add<RankList::CRankListComponent> ("RankList");
    factory.add<BlockTopListComponnet> ("BlockTopList");
    factory.add<BlockTopDoubleComponnet> ("BlockTopDoubleList");
}
