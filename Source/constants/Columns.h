// The columns of all quotation lists: what each shows, its title and its size, and which columns each type of table has.
#pragma once

#include <cstdint>
#include <span>

#include "constants/ConstantText.h"
#include "constants/Tables.h"

// Categories of columns; each is a bit. A column or field that the catalogue lacks counts as a quote column.
enum ColumnCategory : int
{
    basicColumn = 1, quoteColumn = 2, financialColumn = 4, fundFlowColumn = 8, researchColumn = 16, northboundColumn = 32, marginColumn = 64
};

// Values of juce::Justification and of juce::TableHeaderComponent::ColumnPropertyFlags.
enum ColumnJustification : int { leftCell = 33, rightCell = 34, centredCell = 36 };
enum ColumnFlags : int { sortableColumn = 23, unsortableColumn = 7, fixedColumn = 1 };

struct stQuoteColumn
{
    ConstantText key {};
    int  fieldId = 0;                                    // -1 row number, -2 code, -3 name, 0 no field to sort by; 600 to 605 company figures
    ConstantText title {};
    int  category = quoteColumn;
    int  width = 80;
    int  justification = rightCell;
    int  flags = sortableColumn;
    int  minimumWidth = 30;
    int  maximumWidth = -1;
    bool marksChanges = false;                           // a changed price flashes
};

// The order counts: a key that occurs twice means its first row ("ZhangSu%", but see fieldOfColumn), a field id means all its
// rows. What a column shows follows from its key in RankList/CellValues.cpp; given lists are sorted by its field in
// RankList/QuoteFields.cpp, whole blocks by the library (dvex/services/Sorts.cpp, dvex/market/Quotes.cpp). A figure that quotes
// don't have yet begins as a member of v1::Dyna: Quotes.cpp fills it, for past days dvex/services/hisdyna.cpp and
// RankList/PastQuotes.cpp.
inline constexpr stQuoteColumn QuoteColumnCatalogue[] =
{
    { .key = "XuHao", .fieldId = -1, .title = "序号", .category = basicColumn, .width = 50, .justification = centredCell, .flags = fixedColumn },
    { .key = "DaiMa", .fieldId = -2, .title = "代码", .category = basicColumn, .width = 70, .justification = leftCell },
    { .key = "MingCheng", .fieldId = -3, .title = "名称", .category = basicColumn, .width = 80, .justification = leftCell },
    { .key = "LingZhangGu", .fieldId = 205, .title = "领涨股", .category = quoteColumn, .width = 100, .flags = unsortableColumn },
    { .key = "ZuiXin", .fieldId = 33, .title = "最新", .category = quoteColumn, .width = 72, .marksChanges = true },
    { .key = "XianJia", .fieldId = 33, .title = "现价", .category = quoteColumn, .width = 60, .minimumWidth = 50, .marksChanges = true },
    { .key = "ZhangDie", .fieldId = 198, .title = "涨跌", .category = quoteColumn, .width = 75 },
    { .key = "DieSu", .fieldId = 200, .title = "跌速", .category = quoteColumn, .width = 80 },
    { .key = "DieSu%", .fieldId = 200, .title = "跌速%", .category = quoteColumn, .width = 80 },
    { .key = "ZongShou", .fieldId = 42, .title = "总手", .category = quoteColumn, .width = 80 },
    { .key = "ChengJiaoLiang", .fieldId = 42, .title = "成交量", .category = quoteColumn, .width = 80 },
    { .key = "HuanShouLv", .fieldId = 256, .title = "换手率%", .category = quoteColumn, .width = 80 },
    { .key = "XianShou", .fieldId = 195, .title = "现手", .category = quoteColumn, .width = 70 },
    { .key = "ZuoShou", .fieldId = 34, .title = "昨收", .category = quoteColumn, .width = 80 },
    { .key = "ZongJinE", .fieldId = 43, .title = "总金额", .category = quoteColumn, .width = 90 },
    { .key = "ZongE", .fieldId = 43, .title = "总额", .category = quoteColumn, .width = 80 },
    { .key = "JinE", .fieldId = 43, .title = "金额", .category = quoteColumn, .width = 80 },
    { .key = "JunJia", .fieldId = 202, .title = "均价", .category = quoteColumn, .width = 75 },
    { .key = "ChengJiaoE", .fieldId = 43, .title = "成交额", .category = quoteColumn, .width = 80 },
    { .key = "KaiPanJai", .fieldId = 36, .title = "开盘价", .category = quoteColumn, .width = 80 },
    { .key = "JinKai", .fieldId = 36, .title = "今开", .category = quoteColumn, .width = 75 },
    { .key = "ZuiGaoJia", .fieldId = 37, .title = "最高价", .category = quoteColumn, .width = 80 },
    { .key = "ZuiGao", .fieldId = 37, .title = "最高", .category = quoteColumn, .width = 80 },
    { .key = "ZuiDiJia", .fieldId = 38, .title = "最低价", .category = quoteColumn, .width = 80 },
    { .key = "ZuiDi", .fieldId = 38, .title = "最低", .category = quoteColumn, .width = 80 },
    { .key = "LiangBi", .fieldId = 205, .title = "量比", .category = quoteColumn, .width = 50 },
    { .key = "LiangBi%", .fieldId = 205, .title = "量比%", .category = quoteColumn, .width = 50 },
    { .key = "LiDu", .fieldId = 205, .title = "力度", .category = quoteColumn, .width = 50 },
    { .key = "ZhenFu", .fieldId = 201, .title = "振幅", .category = quoteColumn, .width = 75 },
    { .key = "ZhenFu%", .fieldId = 201, .title = "振幅%", .category = quoteColumn, .width = 75 },
    { .key = "ZhangTing", .fieldId = 216, .title = "涨停", .category = quoteColumn, .width = 80 },
    { .key = "DieTing", .fieldId = 217, .title = "跌停", .category = quoteColumn, .width = 80 },
    { .key = "ShiYingLv", .fieldId = 258, .title = "市盈率", .category = quoteColumn, .width = 80 },
    { .key = "ShiJingLv", .fieldId = 259, .title = "市净率", .category = quoteColumn, .width = 80 },
    { .key = "ZongShiZhi", .fieldId = 261, .title = "总市值", .category = quoteColumn, .width = 90 },
    { .key = "LiuTongShiZhi", .fieldId = 260, .title = "流通市值", .category = quoteColumn, .width = 90 },
    { .key = "WaiPan", .fieldId = 197, .title = "外盘", .category = quoteColumn, .width = 90 },
    { .key = "WeiBi", .fieldId = 203, .title = "委比%", .category = quoteColumn, .width = 80 },
    { .key = "NeiPan", .fieldId = 196, .title = "内盘", .category = quoteColumn, .width = 90 },
    { .key = "ZhangSu", .fieldId = 200, .title = "涨速", .category = quoteColumn, .width = 60 },
    { .key = "ZhangSu%", .fieldId = 200, .title = "涨速%", .category = quoteColumn, .width = 60 },
    { .key = "SuDu%", .fieldId = 200, .title = "速度%", .category = quoteColumn, .width = 60 },
    { .key = "ZhangFu", .fieldId = 199, .title = "涨幅", .category = quoteColumn, .width = 65 },
    { .key = "ZhangFu%", .fieldId = 199, .title = "涨幅%", .category = quoteColumn, .width = 65 },
    { .key = "QiangDu", .fieldId = 199, .title = "强度", .category = quoteColumn, .width = 65 },
    { .key = "ZhangJiaShu", .fieldId = 213, .title = "涨家数", .category = quoteColumn, .width = 100 },
    { .key = "DieJiaShu", .fieldId = 214, .title = "跌家数", .category = quoteColumn, .width = 100 },
    { .key = "DieFu%", .fieldId = 199, .title = "跌幅%", .category = quoteColumn, .width = 80 },
    { .key = "DieFu_1_min%", .fieldId = 230, .title = "跌幅%", .category = quoteColumn, .width = 80 },
    { .key = "DieFu_5_min%", .fieldId = 231, .title = "跌幅%", .category = quoteColumn, .width = 80 },
    { .key = "ZhangFu_1_min%", .fieldId = 230, .title = "涨幅%", .category = quoteColumn, .width = 55 },
    { .key = "ZhangFu_5_min%", .fieldId = 231, .title = "涨幅%", .category = quoteColumn, .width = 55 },
    { .key = "ZhangFu_3", .fieldId = 220, .title = "3日涨幅%", .category = quoteColumn, .width = 90 },
    { .key = "ZhangFu_5", .fieldId = 222, .title = "5日涨幅%", .category = quoteColumn, .width = 90 },
    { .key = "ZhangSu%", .fieldId = 231, .title = "涨速%", .category = quoteColumn, .width = 55 },
    { .key = "JieduanZiJiLiJingE", .fieldId = 1004, .title = "阶段资金净额", .category = quoteColumn, .width = 80 },
    { .key = "ZiJinJingE", .fieldId = 1000, .title = "主力净额", .category = fundFlowColumn, .width = 90 },
    { .key = "ZiJinJingLiuRu", .fieldId = 289, .title = "主力净额", .category = fundFlowColumn, .width = 90 },
    { .key = "ZhuLiJingE_3_Day", .fieldId = 1001, .title = "3日主力净额", .category = fundFlowColumn, .width = 80 },
    { .key = "ZhuLiJingE_5_Day", .fieldId = 1002, .title = "5日主力净额", .category = fundFlowColumn, .width = 80 },
    { .key = "ZhuLiJingE_10_Day", .fieldId = 1003, .title = "10日主力净额", .category = fundFlowColumn, .width = 80 },
    { .key = "ChaoDaDanLiuRu", .fieldId = 0, .title = "流入", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ChaoDaDanLiuChu", .fieldId = 0, .title = "流出", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "ChaoDaDanJingE", .fieldId = 0, .title = "净额", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "ChaoDaDanJingEZhanBi%", .fieldId = 0, .title = "净额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ChaoDaDanZongE", .fieldId = 0, .title = "总额", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ChaoDaDanZongEZhanBi%", .fieldId = 0, .title = "总额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "DaDanLiuRu", .fieldId = 0, .title = "流入", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "DaDanLiuChu", .fieldId = 0, .title = "流出", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "DaDanJingE", .fieldId = 0, .title = "净额", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "DaDanJingEZhanBi%", .fieldId = 0, .title = "净额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "DaDanZongE", .fieldId = 0, .title = "总额", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "DaDanZongEZhanBi%", .fieldId = 0, .title = "总额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ZhongDanLiuRu", .fieldId = 0, .title = "流入", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ZhongDanLiuChu", .fieldId = 0, .title = "流出", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "ZhongDanJingE", .fieldId = 0, .title = "净额", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "ZhongDanJingEZhanBi%", .fieldId = 0, .title = "净额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ZhongDanZongE", .fieldId = 0, .title = "总额", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ZhongDanZongEZhanBi%", .fieldId = 0, .title = "总额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "XiaoDanLiuRu", .fieldId = 0, .title = "流入", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "XiaoDanLiuChu", .fieldId = 0, .title = "流出", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "XiaoDanJingE", .fieldId = 0, .title = "净额", .category = fundFlowColumn, .width = 100, .flags = unsortableColumn },
    { .key = "XiaoDanJingEZhanBi%", .fieldId = 0, .title = "净额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "XiaoDanZongE", .fieldId = 0, .title = "总额", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "XiaoDanZongEZhanBi%", .fieldId = 0, .title = "总额占比%", .category = fundFlowColumn, .width = 80, .flags = unsortableColumn },
    { .key = "XiWeiZiJin", .fieldId = 500, .title = "龙虎资金", .category = researchColumn, .width = 80 },
    { .key = "GaoGuanZijin", .fieldId = 502, .title = "高管资金", .category = researchColumn, .width = 80 },
    { .key = "ZhuLiZiJin", .fieldId = 501, .title = "主力资金", .category = researchColumn, .width = 80 },
    { .key = "YanBaoBiaoTi", .fieldId = 504, .title = "研报标题", .category = researchColumn, .width = 120, .justification = leftCell,
      .flags = unsortableColumn },
    { .key = "YanBaoRiQi", .fieldId = 503, .title = "研报日期", .category = researchColumn, .width = 80, .justification = leftCell },
    { .key = "LeiXing", .fieldId = 505, .title = "类型", .category = researchColumn, .width = 110, .justification = leftCell },
    { .key = "HoldingAll", .fieldId = 506, .title = "期末持股总数", .category = researchColumn, .width = 80 },
    { .key = "ZhanLiuTongBi%", .fieldId = 507, .title = "占流通股比例%", .category = researchColumn, .width = 80 },
    { .key = "ZengJianGuShu", .fieldId = 508, .title = "增减股数", .category = researchColumn, .width = 80 },
    { .key = "YuQiYingShou", .fieldId = 509, .title = "预期营收", .category = researchColumn, .width = 80 },
    { .key = "YuQiJingLi", .fieldId = 510, .title = "预期净利", .category = researchColumn, .width = 80 },
    { .key = "YuQiMeiGuShouYi", .fieldId = 511, .title = "预期每股收益", .category = researchColumn, .width = 80 },
    { .key = "YuQiShiYingLv", .fieldId = 512, .title = "预期市盈率", .category = researchColumn, .width = 80 },
    { .key = "TouZiPingJi", .fieldId = 513, .title = "投资评级", .category = researchColumn, .width = 80, .justification = leftCell,
      .flags = unsortableColumn },
    { .key = "MarginTradingBalance", .fieldId = 514, .title = "融资余额", .category = marginColumn, .width = 80 },
    { .key = "MarginTradingSellAmt", .fieldId = 515, .title = "融资买入额", .category = marginColumn, .width = 80 },
    { .key = "MarginTradingPayAmt", .fieldId = 516, .title = "融资偿还额", .category = marginColumn, .width = 80 },
    { .key = "NetMarginTradingSellAmt", .fieldId = 517, .title = "融资净买入额", .category = marginColumn, .width = 80 },
    { .key = "MarginTradingSellAmtRatio", .fieldId = 518, .title = "净买入额占成交额%", .category = marginColumn, .width = 80 },
    { .key = "NetMarginTradingSellAmt5", .fieldId = 519, .title = "5日净买入额", .category = marginColumn, .width = 80 },
    { .key = "NetMarginTradingSellAmt10", .fieldId = 520, .title = "10日净买入额", .category = marginColumn, .width = 80 },
    { .key = "NetMarginTradingSellAmt20", .fieldId = 521, .title = "20日净买入额", .category = marginColumn, .width = 80 },
    { .key = "NetMarginTradingSellAmt30", .fieldId = 522, .title = "30日净买入额", .category = marginColumn, .width = 80 },
    { .key = "ShortSellingAmtBalance", .fieldId = 523, .title = "融券余额", .category = marginColumn, .width = 80 },
    { .key = "ShortSellingSellVol", .fieldId = 524, .title = "融券卖出量", .category = marginColumn, .width = 80 },
    { .key = "ShortSellingPaymentVol", .fieldId = 525, .title = "融券偿还量", .category = marginColumn, .width = 80 },
    { .key = "NetShortSellingSellVol", .fieldId = 526, .title = "融券净卖出量", .category = marginColumn, .width = 80 },
    { .key = "ShortSellingSellVolRatio", .fieldId = 527, .title = "净卖出量占成交量%", .category = marginColumn, .width = 80 },
    { .key = "MeiGuShouYi", .fieldId = 0, .title = "每股收益", .category = financialColumn, .width = 80, .flags = unsortableColumn },
    { .key = "ZhuYingShouRu", .fieldId = 0, .title = "主营收入", .category = financialColumn, .width = 80, .flags = unsortableColumn },
    { .key = "JingLiRunLv", .fieldId = 600, .title = "净利润率", .category = financialColumn, .width = 80 },
    { .key = "JingZiChanShouYiLv", .fieldId = 601, .title = "净资产收益率（最新一周）", .category = financialColumn, .width = 180 },
    { .key = "XiaoShouMaoLiLv", .fieldId = 602, .title = "销售毛利率", .category = financialColumn, .width = 80 },
    { .key = "YingYeShouRuZengZhangLv", .fieldId = 603, .title = "营业收入增长率", .category = financialColumn, .width = 120, .minimumWidth = 50 },
    { .key = "YingYeLiRunLv", .fieldId = 604, .title = "营业利润率", .category = financialColumn, .width = 120, .minimumWidth = 50 },
    { .key = "YingYeLiRunZengZhangLv", .fieldId = 605, .title = "营业利润增长率", .category = financialColumn, .width = 120, .minimumWidth = 50 },
    { .key = "net_buy_vol", .fieldId = 1010, .title = "昨日净买入量", .category = northboundColumn, .width = 120 },
    { .key = "ccass_holding", .fieldId = 1011, .title = "陆股通持股量", .category = northboundColumn, .width = 90 },
    { .key = "holding_ratio", .fieldId = 1012, .title = "占流通A股%", .category = northboundColumn, .width = 90 },
    { .key = "holding_ratio2", .fieldId = 1013, .title = "占总股本%", .category = northboundColumn, .width = 90 },
    { .key = "lidu1", .fieldId = 1014, .title = "昨日力度", .category = northboundColumn, .width = 80 },
    { .key = "lidu5", .fieldId = 1015, .title = "5日力度", .category = northboundColumn, .width = 80 },
    { .key = "lidu10", .fieldId = 1016, .title = "10日力度", .category = northboundColumn, .width = 80 },
    { .key = "lidu20", .fieldId = 1017, .title = "20日力度", .category = northboundColumn, .width = 80 },
    { .key = "lidu30", .fieldId = 1018, .title = "30日力度", .category = northboundColumn, .width = 80 },
};

// Keys of cells that are no columns of the catalogue.
inline constexpr ConstantText RiseSpeedOneMinuteKey = "ZhangSuMin1%", RiseSpeedFiveMinutesKey = "ZhangSuMin5%";
inline constexpr ConstantText FallSpeedOneMinuteKey = "DieSuMin1%", FallSpeedFiveMinutesKey = "DieSuMin5%";

inline constexpr ConstantText DefaultColumnKeys[] = { "XuHao", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "ZhangDie",
    "ZongShou", "XianShou", "ZongE", "ZuoShou", "KaiPanJai", "ZuiGaoJia", "ZuiDiJia", "JunJia", "LiangBi", "HuanShouLv",
    "ZhenFu%", "ZhangTing", "DieTing", "WaiPan", "NeiPan", "MeiGuShouYi", "ShiYingLv", "ShiJingLv", "ZongShiZhi",
    "LiuTongShiZhi", "ZhuYingShouRu" };

// By type of table, which a page in data/Page/ names as QuotationViewType: 0 watch lists and 27 rankings of whole markets, both with
// DefaultColumnKeys, 3 recently browsed, 5 nine rankings side by side (code, name, price and ranking field of each), 6 sectors of a
// share, 7 members of a sector, 13 and 14 money flows, 25 northbound, 32 and 33 margin trading; 10, 11, 17 to 24, 29 to 31 and 34
// results of selections.
namespace table_columns
{
inline constexpr ConstantText type1[] = { "XuHao", "MingCheng", "ZuiXin", "ZhangFu%", "LiangBi", "ZhangSu%", "LingZhangGu",
    "ZhangJiaShu", "DieJiaShu", "XianShou", "ZhangFu_3", "ZhangFu_5", "ZiJinJingE", "ZongShou", "ZongJinE" };
inline constexpr ConstantText type2[] = { "XuHao", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "ZhangDie", "JinE", "XianShou",
    "ZongShou", "ZuiGao", "ZuiDi", "JinKai", "ZuoShou", "ZhenFu%" };
inline constexpr ConstantText type3[] = { "XuHao", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "ZhangDie", "ZongShou",
    "XianShou", "ZongE", "ZuoShou", "KaiPanJai", "ZuiGaoJia", "ZuiDiJia", "JunJia", "LiangBi", "HuanShouLv", "WaiPan",
    "NeiPan", "MeiGuShouYi", "ShiYingLv", "ShiJingLv", "ZongShiZhi", "LiuTongShiZhi", "ZhuYingShouRu" };
inline constexpr ConstantText type4[] = { "MingCheng", "ZuiXin", "ZhangFu%", "ZiJinJingE", "LingZhangGu", "ZhenFu%" };
inline constexpr ConstantText type5[] = { "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "DaiMa", "MingCheng", "ZuiXin", "DieFu%",
    "DaiMa", "MingCheng", "ZuiXin", "ZhenFu%", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu_5_min%", "DaiMa", "MingCheng",
    "ZuiXin", "DieFu_5_min%", "DaiMa", "MingCheng", "ZuiXin", "LiangBi", "DaiMa", "MingCheng", "ZuiXin", "WeiBi", "DaiMa",
    "MingCheng", "ZuiXin", "WeiBi", "DaiMa", "MingCheng", "ZuiXin", "ChengJiaoE" };
inline constexpr ConstantText type6[] = { "XuHao", "MingCheng", "ZhangFu%", "ZhangSu%", "ZiJinJingE" };
inline constexpr ConstantText type7[] = { "XuHao", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "ZhangDie", "ZhangSu%",
    "HuanShouLv", "ZongShou" };
inline constexpr ConstantText type8[] = { "MingCheng", "ZuiXin", "ZhangFu%" };
inline constexpr ConstantText type9[] = { "MingCheng", "ZuiXin", "ZhangSu%" };
inline constexpr ConstantText type10[] = { "XuHao", "DaiMa", "MingCheng", "ZuiXin", "ZhangFu%", "ShiYingLv", "ShiJingLv",
    "YingYeShouRuZengZhangLv", "YingYeLiRunZengZhangLv", "JingZiChanShouYiLv", "XiaoShouMaoLiLv", "YingYeLiRunLv",
    "JingLiRunLv", "MeiGuShouYi", "ZongShiZhi" };
inline constexpr ConstantText type11[] = { "XuHao", "DaiMa", "MingCheng", "ZhangFu%", "XianJia", "ChengJiaoLiang", "LiangBi",
    "HuanShouLv", "ZongShiZhi" };
inline constexpr ConstantText type12[] = { "XuHao", "DaiMa", "MingCheng", "ZhangFu%", "HuanShouLv", "XianJia",
    "ZiJinJingLiuRu", "ChaoDaDanLiuRu", "ChaoDaDanLiuChu", "ChaoDaDanJingE", "ChaoDaDanJingEZhanBi%", "DaDanLiuRu",
    "DaDanLiuChu", "DaDanJingE", "DaDanJingEZhanBi%", "ZhongDanLiuRu", "ZhongDanLiuChu", "ZhongDanJingE",
    "ZhongDanJingEZhanBi%", "XiaoDanLiuRu", "XiaoDanLiuChu", "XiaoDanJingE", "XiaoDanJingEZhanBi%" };
inline constexpr ConstantText type13[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZongE", "LiangBi",
    "ZiJinJingE", "ZhuLiJingE_3_Day", "ZhuLiJingE_5_Day", "ZhuLiJingE_10_Day", "JieduanZiJiLiJingE" };
inline constexpr ConstantText type14[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "HuanShouLv", "ZongE",
    "LiangBi", "ZiJinJingE", "ZhuLiJingE_3_Day", "ZhuLiJingE_5_Day", "ZhuLiJingE_10_Day", "JieduanZiJiLiJingE" };
inline constexpr ConstantText type15[] = { "XuHao", "DaiMa", "MingCheng", "ZhangFu%", "XianJia", "ZiJinJingE" };
inline constexpr ConstantText type16[] = { "XuHao", "MingCheng", "ZuiXin", "QiangDu", "LiDu", "SuDu%", "LingZhangGu",
    "ZhangJiaShu", "DieJiaShu", "XianShou", "ZhangFu_3", "ZhangFu_5", "ZiJinJingE", "ZongShou", "ZongJinE" };
inline constexpr ConstantText type17[] = { "XuHao", "DaiMa", "MingCheng", "XiWeiZiJin", "XianJia", "ZhangFu%", "ZhenFu%",
    "KaiPanJai", "ZuiGaoJia", "ZuiDiJia", "JunJia", "LiangBi", "ZhangTing" };
inline constexpr ConstantText type18[] = { "XuHao", "DaiMa", "MingCheng", "ZhuLiZiJin", "XianJia", "ZhangFu%", "ZhenFu%",
    "KaiPanJai", "ZuiGaoJia", "ZuiDiJia", "JunJia", "LiangBi", "ZhangTing" };
inline constexpr ConstantText type19[] = { "XuHao", "DaiMa", "MingCheng", "GaoGuanZijin", "XianJia", "ZhangFu%", "ZhenFu%",
    "KaiPanJai", "ZuiGaoJia", "ZuiDiJia", "JunJia", "LiangBi", "ZhangTing" };
inline constexpr ConstantText type20[] = { "XuHao", "DaiMa", "MingCheng", "ZhangFu%", "XianJia", "XiWeiZiJin", "GaoGuanZijin",
    "ZhuLiZiJin" };
inline constexpr ConstantText type21[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZiJinJingE", "ZongE",
    "ShiYingLv", "ShiJingLv", "ZongShiZhi", "YanBaoBiaoTi", "YanBaoRiQi" };
inline constexpr ConstantText type22[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZiJinJingE",
    "ZhuLiJingE_3_Day", "ZhuLiJingE_5_Day", "ZongE", "ShiYingLv", "ShiJingLv", "ZongShiZhi" };
inline constexpr ConstantText type23[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZiJinJingE", "ZongE",
    "ShiYingLv", "ShiJingLv", "ZongShiZhi", "LeiXing" };
inline constexpr ConstantText type24[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ChengJiaoLiang",
    "ChengJiaoE", "ShiYingLv", "ShiJingLv" };
inline constexpr ConstantText type25[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZongE", "LiangBi",
    "net_buy_vol", "ccass_holding", "holding_ratio", "holding_ratio2", "lidu1", "lidu5", "lidu10", "lidu20" };
inline constexpr ConstantText type29[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZiJinJingE",
    "ZhuLiJingE_5_Day", "HoldingAll", "ZhanLiuTongBi%", "ZengJianGuShu", "ShiYingLv", "ShiJingLv", "ZongShiZhi" };
inline constexpr ConstantText type30[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "YuQiYingShou", "YuQiJingLi",
    "YuQiMeiGuShouYi", "YuQiShiYingLv", "TouZiPingJi" };
inline constexpr ConstantText type31[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "ZiJinJingE", "ZongE",
    "ShiYingLv", "ShiJingLv", "ZongShiZhi", "YuQiMeiGuShouYi", "TouZiPingJi" };
inline constexpr ConstantText type32[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "MarginTradingBalance",
    "NetMarginTradingSellAmt", "MarginTradingSellAmtRatio", "NetMarginTradingSellAmt5", "NetMarginTradingSellAmt10",
    "NetMarginTradingSellAmt20", "ShortSellingAmtBalance", "NetShortSellingSellVol", "ShortSellingSellVolRatio" };
inline constexpr ConstantText type34[] = { "XuHao", "DaiMa", "MingCheng", "XianJia", "ZhangFu%", "NetMarginTradingSellAmt",
    "MarginTradingSellAmtRatio", "NetMarginTradingSellAmt5", "NetMarginTradingSellAmt10", "NetMarginTradingSellAmt30",
    "HuanShouLv", "ShiYingLv", "ShiJingLv" };
}

struct stTableColumnKeys
{
    int tableType;
    std::span<const ConstantText> keys;
};

inline constexpr stTableColumnKeys TableTypeColumnKeys[] =
{
    { 0, DefaultColumnKeys },
    { 1, table_columns::type1 },
    { 2, table_columns::type2 },
    { 3, table_columns::type3 },
    { 4, table_columns::type4 },
    { 5, table_columns::type5 },
    { 6, table_columns::type6 },
    { 7, table_columns::type7 },
    { 8, table_columns::type8 },
    { 9, table_columns::type9 },
    { 10, table_columns::type10 },
    { 11, table_columns::type11 },
    { 12, table_columns::type12 },
    { 13, table_columns::type13 },
    { 14, table_columns::type14 },
    { 15, table_columns::type15 },
    { 16, table_columns::type16 },
    { 17, table_columns::type17 },
    { 18, table_columns::type18 },
    { 19, table_columns::type19 },
    { 20, table_columns::type20 },
    { 21, table_columns::type21 },
    { 22, table_columns::type22 },
    { 23, table_columns::type23 },
    { 24, table_columns::type24 },
    { 25, table_columns::type25 },
    { 26, DefaultColumnKeys },
    { 27, DefaultColumnKeys },
    { 29, table_columns::type29 },
    { 30, table_columns::type30 },
    { 31, table_columns::type31 },
    { 32, table_columns::type32 },
    { 33, table_columns::type32 },
    { 34, table_columns::type34 },
};

// Columns that one type of table shows differently: the whole row of the catalogue is replaced.
struct stTableColumnOverride
{
    int tableType;
    stQuoteColumn column;
};

inline constexpr stTableColumnOverride TableTypeColumnOverrides[] =
{
    { 16, { .key = "MingCheng", .fieldId = -3, .title = "名称", .category = basicColumn, .width = 110, .justification = leftCell } },
    { 1,  { .key = "MingCheng", .fieldId = -3, .title = "名称", .category = basicColumn, .width = 110, .justification = leftCell } },
    { 13, { .key = "MingCheng", .fieldId = -3, .title = "名称", .category = basicColumn, .width = 110, .justification = leftCell } },
    { 32, { .key = "MingCheng", .fieldId = -3, .title = "名称", .category = basicColumn, .width = 110, .justification = leftCell } },
};

// What the server calls the fields by which it ranks margin figures.
struct stMarginSortField
{
    int fieldId;
    ConstantText name;
};

inline constexpr stMarginSortField MarginSortFieldNames[] =
{
    { 514, "marginTradingBalance" },
    { 515, "marginTradingSellAmt" },
    { 516, "marginTradingPayAmt" },
    { 517, "netMarginTradingSellAmt" },
    { 518, "marginTradingSellAmtRatio" },
    { 519, "netMarginTradingSellAmt5" },
    { 520, "netMarginTradingSellAmt10" },
    { 521, "netMarginTradingSellAmt20" },
    { 522, "netMarginTradingSellAmt30" },
    { 523, "shortSellingAmtBalance" },
    { 524, "shortSellingSellVol" },
    { 525, "shortSellingPaymentVol" },
    { 526, "netShortSellingSellVol" },
    { 527, "shortSellingSellVolRatio" },
};

constexpr const stQuoteColumn* findQuoteColumn (std::string_view key)         // null: not in the catalogue
{
    return findRow (QuoteColumnCatalogue, &stQuoteColumn::key, key);
}
