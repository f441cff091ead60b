#include "shell/framework/PlaceholderPanel.h"

#include <dvex/lookups.h>

#include "widgets/Bubble.h"
#include "widgets/Fonts.h"
#include "widgets/TabBars.h"

namespace
{
constexpr PanelKind panelKinds[] =
{
    // Quotation lists
    { "ReportList", "报价列表" }, { "HuShenIndexList", "沪深指数" }, { "StarStock", "成份股" }, { "QuotationView", "报价列表" },
    { "RecentBrowseList", "最近浏览" }, { "RankList", "综合排名", true }, { "RelationBlock", "关联板块", true },
    { "BlockTopList", "个股排行", true }, { "BlockTopDoubleList", "板块排行", true }, { "BlockList", "板块" },
    { "LiteQuotationComponent", "报价列表" }, { "MyStockList", "自选股" },

    // One security
    { "StockDetail", "个股详情" }, { "MinuteView", "分时走势图" }, { "KChart", "K线图" }, { "MultiStockChart", "多股同列" },
    { "TimeDetail", "成交明细" }, { "TimeDetailLite", "成交明细" }, { "PriceDetail", "分价表" }, { "PriceDetailLite", "分价表" },
    { "CommodityTitle", "个股名称" }, { "PanKouList", "五档盘口" }, { "CommodityInfo", "行情数据" }, { "SingleStockInfo", "盘口" },
    { "FinancialView", "财务" },

    // Money flow
    { "QuotationFundFlow", "资金流向统计" }, { "FundFlow", "资金流向" }, { "MarginFinancing", "融资融券" }, { "NWardFunds", "北向资金" },
    { "NWardDetail", "北向资金流向" }, { "NorthChart", "北向资金走势" }, { "NWardStock", "北向持股" }, { "PositionControl", "仓位控制" },

    // Selection
    { "BasicSelectStock", "基本面选股" }, { "SelectStockResult", "选股结果" }, { "FormulaSelectStock", "特色指标选股" },
    { "FundsRevealed", "资金揭秘" }, { "TeacherSelector", "策略精选" }, { "TeacherChoice", "精选股池" }, { "TeacherTarget", "目标股池" },
    { "TeacherFunds", "资金面" }, { "TeacherTechnology", "技术面" }, { "InstitutionalPositions", "机构持仓榜" },
    { "UniversalPositionList", "持仓榜" }, { "ReportAnalysis", "研报策略" }, { "YiJianSanDiao", "一箭三雕" },
    { "2MTStrategy", "融资策略" }, { "NorthBestSelect", "北向优选" },
    { "LimitUpList", "涨停炸板" }, { "ManagerTrade", "高管交易榜" }, { "LongHu", "龙虎榜" }, { "ValueStrategy", "价值策略" },
    { "OrgSearch", "机构调研" }, { "yzyq", "一致预期" }, { "DeepStock", "深度研究" }, { "marginTrade", "融资融券" },

    // Information and the web
    { "StarsGraph", "热点星空" }, { "Limitup", "涨停炸板" }, { "LimitUpBlockAnalysis", "板块分析" }, { "GongGaoList", "公告" },
    { "YanBaoList", "研报" }, { "WebBrowser", "网页" }, { "LiveStudio", "视频解盘" },
};
}

const PanelKind* findPanelKind (const juce::String& name)
{
    const auto kind = std::ranges::find_if (panelKinds, [&] (const PanelKind& entry) { return entry.name == name; });
    return kind != std::end (panelKinds) ? kind : nullptr;
}

PlaceholderPanel::PlaceholderPanel (const PanelContext& context, const juce::String& panelTitle)
    : BaseComponent (context), title (panelTitle)
{
    params = context.params;
}

void PlaceholderPanel::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto* key : { "MenuTabBar", "GroupTabBar", "TabBarWithBorderLine" })
        if (const auto& description = settings[key]; description.isObject())
            setTabBar (std::make_unique<CTabBarComponent> (this), description);
}

void PlaceholderPanel::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() == HubCommand::switchStockPage)                                      // asked for one of its views
        showBubble (title + "：当前版本暂未提供"_s);
    if (command.getFunctionNo() != HubCommand::stockChosen)
        return;

    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");
    params.stockList = command.getTexts ("StockList");
    setStockCode (command.getText ("Code"));
}

juce::String PlaceholderPanel::getStockName() const
{
    v1::ObjInfo info;
    return v1::QZdata_GetGoodsinfo (info, params.code.toStdString(), 0) ? juce::String (info.name) : juce::String();
}

void PlaceholderPanel::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);

    auto area = getLocalBounds();
    if (tabBar != nullptr)
        area = tabBar->position == 1 ? area.withTrimmedTop (tabBar->height) : area.withTrimmedBottom (tabBar->height);
    g.setColour (juce::Colour (0xff999999));
    g.setFont (makeYaHeiFont (18.0f));
    g.drawText (title, area, juce::Justification::centred);
}

void PlaceholderPanel::resized() { placeTabBar(); }
