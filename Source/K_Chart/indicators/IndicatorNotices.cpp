#include "K_Chart/indicators/IndicatorNotices.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "constants/Labels.h"

namespace
{
constexpr int stockConnect = 3;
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

juce::String getMisfitNotice (const CFormula_Data& data)
{
    const auto& security = data.getBars().getSecurity();
    for (const auto& rule : rules)
    {
        if (! data.isCalled (rule.indicator) || security.code.empty())
            continue;
        const bool otherPeriod = rule.period != anyPeriod && rule.period != data.getBars().getPeriod();
        const bool otherSecurity = (rule.notForBShares && security.checkType (bShare)) || (rule.notForIndices && security.isIndex());
        if (otherSecurity && ! (otherPeriod && data.getFormula()->onMainChart))  // over the candles the period is named first
            return "本指标不适用于当前品种"_s;
        if (otherPeriod)
            return "本指标不适用于当前周期"_s;
        if (rule.onlyStockConnect && ! security.checkLuGuTong (stockConnect))
            return "本指标不适用于非沪股通（深股通）成分股"_s;
    }
    return {};
}

juce::String getIndicatorNotice (const CFormula_Data& data)
{
    const auto misfit = getMisfitNotice (data);
    return misfit.isEmpty() && data.getSeriesFlag() ? "本指标无相关数据"_s : misfit;
}
