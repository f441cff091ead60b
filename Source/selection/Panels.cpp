#include "selection/Panels.h"

#include "constants/ConstantText.h"
#include "selection/BlockChooser.h"
#include "selection/ResultList.h"
#include "selection/StrategyFrame.h"
#include "selection/conditions/BasicSelectStock.h"
#include "selection/indicators/FundsRevealed.h"
#include "selection/indicators/IndicatorPage.h"
#include "selection/indicators/ReportPage.h"
#include "selection/pools/OneKeyPage.h"
#include "selection/pools/PoolPage.h"
#include "selection/pools/TargetPage.h"
#include "shell/framework/FeatureWindows.h"

// Registers the pages that help the user to find shares, under the names by which the program's page files call them.
// Also lets web pages open one of the dialogs for that.
void registerSelectionPanels (PanelFactory& factory)
{
    // These pages have a sidebar. They all share one class, although it is named after the first of them.
    using PageWithSidebar = TeacherSelector;
    constexpr std::pair<const char*, ConstantText> pagesWithSidebar[]
    {
        { "TeacherSelector", "策略精选" }, { "InstitutionalPositions", "机构持仓榜" }, { "NWardFunds", "北向资金" },
        { "LongHu", "龙虎榜" }, { "LimitUpList", "涨停炸板" }, { "ManagerTrade", "高管交易榜" }, { "OrgSearch", "机构调研" },
        { "yzyq", "一致预期" }, { "ValueStrategy", "价值策略" }, { "DeepStock", "深度研究" }, { "marginTrade", "融资融券" }
    };
    for (const auto& [name, title] : pagesWithSidebar)
        factory.add (name, [caption = title] (const PanelContext& context) { return std::make_unique<PageWithSidebar> (context, caption); });

    // Each of these pages shows a pool: shares that the server has picked by a rule.
    constexpr std::pair<const char*, Pool> pagesOfPools[]
    {
        { "2MTStrategy", Pool::marginTrading }, { "NorthBestSelect", Pool::northbound },
        { "UniversalPositionList", Pool::publicFunds }, { "TeacherChoice", Pool::choice },
        { "TeacherFunds", Pool::funds }, { "TeacherTechnology", Pool::technical }
    };
    for (const auto& [name, pool] : pagesOfPools)
        factory.add (name, [style = &findPoolStyle (pool)] (const PanelContext& context) { return std::make_unique<PoolPage> (context, *style); });

    // The others have classes of their own.
    factory.add<CBasicSelectStock> ("BasicSelectStock");
    factory.add<TeacherTarget> ("TeacherTarget");
    factory.add<CYIJianSanDiao> ("YiJianSanDiao");
    factory.add<CFormulaSelectStock> ("FormulaSelectStock");
    factory.add<CFundsRevealed> ("FundsRevealed");
    factory.add<ReportComponent> ("ReportAnalysis");
    factory.add<CSelectStockResult> ("SelectStockResult");

    // Web pages can open the dialog in which the user chooses blocks, which are named lists of shares. No block is
    // chosen when the dialog opens. The web page isn't told what the user chooses.
    const std::vector<v1::stBlock> noBlocks;
    getFeatureWindows().chooseBlocks = [noBlocks] { runBlockChooser (noBlocks); };
}
