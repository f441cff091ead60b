#include "K_Chart/indicators/IndicatorNotices.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "constants/Labels.h"

namespace
{
constexpr int stockConnect = 3;                          // what a share is marked with that investors from Hong Kong may buy
constexpr int anyPeriod = -1;

struct Rule { const char* indicator; bool notForBShares, notForIndices; int period; bool onlyStockConnect = false; };

constexpr Rule rules[] {
    { "主力资金", true, false, anyPeriod }, { "资金博弈", true, false, anyPeriod }, { "资金雷达", true, true, anyPeriod },
    { "多空资金", true, true, anyPeriod },  { "估值顶底", true, true, dayBars },    { "估值方位", true, true, dayBars },
    { "预期业绩", true, true, dayBars },    { "预期同比", true, true, dayBars },    { "轮动乾坤", true, true, dayBars },
    { "技术策略", true, true, dayBars },    { "融资净买", true, true, dayBars },    { "融资余额", true, true, dayBars },
    { "小时策略", false, false, hourBars }, { "北向净买", false, false, dayBars, true }, { "北向持股", false, false, dayBars, true }
};
}

// Some indicators suit only certain securities or periods. What the user reads if the chart shows another one; empty if it suits.
juce::String getMisfitNotice (const CFormula_Data& data)
{
    const auto& security = data.getBars().getSecurity();
    for (const auto& rule : rules)
    {
        if (! data.isNamed (rule.indicator) || security.code.empty())
            continue;
        const bool suitsPeriod = rule.period == anyPeriod || rule.period == data.getBars().getPeriod();
        const bool suitsSecurity = ! (rule.notForBShares && security.checkType (bShare)) && ! (rule.notForIndices && security.isIndex());
        // If neither suits the indicator, the notice names the period over the candles, and the security in a pane below them.
        const bool namesPeriodFirst = data.getFormula()->onMainChart;
        if (! suitsPeriod && (suitsSecurity || namesPeriodFirst))
            return "本指标不适用于当前周期"_s;
        if (! suitsSecurity)
            return "本指标不适用于当前品种"_s;
        if (rule.onlyStockConnect && ! security.checkLuGuTong (stockConnect))
            return "本指标不适用于非沪股通（深股通）成分股"_s;
    }
    return {};
}

// What the user reads in place of an indicator's lines: it doesn't suit the chart, or has no figures. Empty: the lines are shown.
juce::String getIndicatorNotice (const CFormula_Data& data)
{
    const auto misfitNotice = getMisfitNotice (data);
    if (misfitNotice.isNotEmpty())
        return misfitNotice;
    const bool hasNoFigures = data.getSeriesFlag();
    return hasNoFigures ? "本指标无相关数据"_s : juce::String();
}
