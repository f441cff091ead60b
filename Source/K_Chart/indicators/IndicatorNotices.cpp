#include "K_Chart/indicators/IndicatorNotices.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "constants/Labels.h"
#include "constants/Tables.h"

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

bool suitsPeriod (const Rule& rule, int period) { return rule.period == anyPeriod || rule.period == period; }

bool suitsSecurity (const Rule& rule, const v1::ObjInfo& security)
{
    return ! (rule.notForBShares && security.checkType (bShare)) && ! (rule.notForIndices && security.isIndex());
}

// Whether an indicator shows what investors from Hong Kong do, but they can't buy this share.
bool lacksStockConnect (const Rule& rule, const v1::ObjInfo& security) { return rule.onlyStockConnect && ! security.checkLuGuTong (stockConnect); }

juce::String complainAboutPeriod()   { return "本指标不适用于当前周期"_s; }
juce::String complainAboutSecurity() { return "本指标不适用于当前品种"_s; }

// If neither the period nor the security is right, the user reads only one of the complaints.
juce::String complainAboutEither (const CFormula& formula) { return formula.onMainChart ? complainAboutPeriod() : complainAboutSecurity(); }
}

// Some indicators suit only certain securities (shares, indices ...), or only charts with a certain period, in which
// each bar stands for a day, for instance. Returns the notice that tells the user so. It is empty if all is well.
juce::String getMisfitNotice (const CFormula_Data& data)
{
    // Without a rule, or without a security in the chart, there is nothing to complain about.
    const auto& security = data.getBars().getSecurity();
    const auto* rule = findRow (rules, &Rule::indicator, data.getFormulaName());
    if (rule == nullptr || security.code.empty())
        return {};

    const bool isPeriodRight = suitsPeriod (*rule, data.getBars().getPeriod());
    const bool isSecurityRight = suitsSecurity (*rule, security);
    if (! isPeriodRight && ! isSecurityRight)
        return complainAboutEither (*data.getFormula());
    if (! isPeriodRight)
        return complainAboutPeriod();
    if (! isSecurityRight)
        return complainAboutSecurity();

    // Some indicators show what investors from Hong Kong do. The notice says that these can't buy this share.
    if (lacksStockConnect (*rule, security))
        return "本指标不适用于非沪股通（深股通）成分股"_s;
    return {};
}

// What the user reads in place of an indicator's lines: it doesn't suit the chart, or has no figures. Empty: the lines are shown.
juce::String getIndicatorNotice (const CFormula_Data& data)
{
    const auto misfitNotice = getMisfitNotice (data);
    if (misfitNotice.isEmpty() && data.lacksFigures())
        return "本指标无相关数据"_s;
    return misfitNotice;
}
