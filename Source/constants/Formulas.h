// Formulas and built-in indicators: names of their kinds, default parameters, and the indicators that belong to a service.
#pragma once

#include <span>

#include "constants/ConstantText.h"
#include "constants/Tables.h"

// Types of formulas, and the categories of the formula manager.
namespace formula_types
{
inline constexpr int indicator = 0, selection = 1, trading = 2, candleColours = 3, combination = 4, house = 20;
}

struct stFormulaType
{
    int type;
    ConstantText name;
};

inline constexpr stFormulaType FormulaTypeNames[] =
{
    { formula_types::indicator, "技术指标" },
    { formula_types::selection, "条件选股" },
    { formula_types::trading, "交易系统" },
    { formula_types::candleColours, "五彩K线" },
    { formula_types::combination, "组合条件" },
    { 5, "财务指标" },
    { 6, "解盘指标" },
    { 7, "" },
    { formula_types::house, "秋泽指标" },
};

inline constexpr int FormulaManagerGroups[] = { formula_types::indicator, formula_types::selection,
                                                formula_types::trading, formula_types::combination,
                                                formula_types::house };          // the last one is shown on request only

namespace indicator_parameters
{
inline constexpr int strengths[] = { 6, 12, 24 }, bands[] = { 20, 2 }, volumes[] = { 5, 10, 20 }, differences[] = { 10, 50, 10 };
inline constexpr int averages[] = { 5, 10, 20, 60, 120, 250 }, macd[] = { 12, 26, 9 };
}

struct stIndicatorParameters
{
    ConstantText indicator;
    std::span<const int> values {};
};

inline constexpr stIndicatorParameters IndicatorDefaultParameters[] =
{
    { "AVERAGE" },
    { "DKX" },
    { "LINGXIAN" },
    { "BIAS", indicator_parameters::strengths },
    { "RSI", indicator_parameters::strengths },
    { "BOLL", indicator_parameters::bands },
    { "CJE", indicator_parameters::volumes },
    { "VOL", indicator_parameters::volumes },
    { "DMA", indicator_parameters::differences },
    { "MA", indicator_parameters::averages },
    { "STZF", indicator_parameters::averages },
    { "MACD", indicator_parameters::macd },
};

// Indicators that come with a function of the account. A hidden one stands for its group and is no chart by itself.
struct stFormulaId
{
    ConstantText id, name;
    bool hidden = false;
    int levels = 0;                                      // bits of the account levels that may use it
    int extraLevels = 0;                                 // those above 128 among them
};

inline constexpr stFormulaId SpecialIndicators[] =
{
    { "10110", "蓝粉买点", true, 1272, 1024 },
    { "10101", "主升浪", true, 255 },
    { "10120", "估值空间", true, 128 },
    { "10124", "陆股通", true, 128 },
    { "10168", "盈利预期", true, 128 },
    { "10176", "技术决策", true, 128 },
    { "10174", "融资透视", true, 128 },
    { "10114", "资金博弈", false, 224 },
    { "10115", "主力资金", false, 224 },
    { "1013", "资金雷达", false, 224 },
    { "10117", "FIFLOW", false, 224 },
    { "1011", "周期拐点", false, 192 },
    { "10112", "多空预警", false, 192 },
    { "10118", "估值顶底", false, 128 },
    { "10119", "估值方位", false, 128 },
    { "1009", "多空资金", false, 1272, 1024 },
    { "10108", "波动极限", false, 248 },
    { "10102", "orva", false, 255 },
    { "10107", "中期彩带", false, 255 },
    { "10104", "操盘提醒", false, 255 },
    { "10103", "底部出击", false, 255 },
    { "10106", "量能黄金", false, 255 },
    { "10105", "抄底策略", false, 255 },
    { "10121", "小时策略", false, 128 },
    { "10122", "北向净买", false, 128 },
    { "10123", "北向持股", false, 128 },
    { "10166", "预期业绩", false, 128 },
    { "10167", "预期同比", false, 128 },
    { "10175", "轮动乾坤", false, 128 },
    { "10177", "技术策略", false, 128 },
    { "10172", "融资净买", false, 128 },
    { "10173", "融资余额", false, 128 },
    { "10116", "STZF", false, 64 },
};

// The formulas that a hidden indicator shows together.
namespace indicator_groups
{
inline constexpr ConstantText bluePink[] = { "orva", "多空资金", "底部出击" }, mainRise[] = { "orva", "操盘提醒", "底部出击" },
                              valuation[] = { "中期彩带", "估值顶底", "估值方位" }, northbound[] = { "北向净买", "北向持股" },
                              forecasts[] = { "预期业绩", "预期同比" }, technique[] = { "技术策略", "中期彩带" }, margin[] = { "融资净买", "融资余额" };
}

struct stIndicatorGroup
{
    ConstantText name;
    std::span<const ConstantText> formulas;
};

inline constexpr stIndicatorGroup SpecialIndicatorGroups[] =
{
    { "蓝粉买点", indicator_groups::bluePink },
    { "主升浪", indicator_groups::mainRise },
    { "估值空间", indicator_groups::valuation },
    { "陆股通", indicator_groups::northbound },
    { "盈利预期", indicator_groups::forecasts },
    { "技术决策", indicator_groups::technique },
    { "融资透视", indicator_groups::margin },
};
