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

// Page layouts name these panels. Each name gets the function that makes its panel.
void registerSelectionPanels (PanelFactory& factory)
{
    constexpr std::pair<const char*, ConstantText> frames[]
    {
        { "TeacherSelector", "策略精选" }, { "InstitutionalPositions", "机构持仓榜" }, { "NWardFunds", "北向资金" },
        { "LongHu", "龙虎榜" }, { "LimitUpList", "涨停炸板" }, { "ManagerTrade", "高管交易榜" }, { "OrgSearch", "机构调研" },
        { "yzyq", "一致预期" }, { "ValueStrategy", "价值策略" }, { "DeepStock", "深度研究" }, { "marginTrade", "融资融券" }
    };
    for (const auto& [kind, title] : frames)
        factory.add (kind, [caption = title] (const PanelContext& context) { return std::make_unique<TeacherSelector> (context, caption); });

    constexpr std::pair<const char*, Pool> pools[]
    {
        { "2MTStrategy", Pool::marginTrading }, { "NorthBestSelect", Pool::northbound },
        { "UniversalPositionList", Pool::publicFunds }, { "TeacherChoice", Pool::choice },
        { "TeacherFunds", Pool::funds }, { "TeacherTechnology", Pool::technical }
    };
    factory.add<CBasicSelectStock> ("BasicSelectStock");
    for (const auto& [kind, pool] : pools)
        factory.add (kind, [style = &findPoolStyle (pool)] (const PanelContext& context) { return std::make_unique<PoolPage> (context, *style); });
    factory.add<TeacherTarget> ("TeacherTarget");
    factory.add<CYIJianSanDiao> ("YiJianSanDiao");
    factory.add<CFormulaSelectStock> ("FormulaSelectStock");
    factory.add<CFundsRevealed> ("FundsRevealed");
    factory.add<ReportComponent> ("ReportAnalysis");
    factory.add<CSelectStockResult> ("SelectStockResult");

    // Web pages can open the block chooser, too. No block is chosen at first, and the page doesn't hear what the user chooses.
    getFeatureWindows().chooseBlocks = [] { chooseBlocks ({}); };
}
