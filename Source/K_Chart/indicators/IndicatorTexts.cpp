#include "K_Chart/indicators/IndicatorTexts.h"

#include "QZ_Common/Text.h"
#include "constants/Tables.h"
#include "formula/Inputs.h"

namespace
{
using enum NumberKind;
struct Entry { const char* indicator; NumberKind kind; int decimals; };

constexpr Entry entries[] {
    { "VOL", volumes, 0 },      { "成交量", volumes, 0 },   { "AMOUNT", amounts, 0 },   { "成交额", plain, 0 },
    { "主力资金", amounts, 2 }, { "北向净买", amounts, 0 }, { "北向持股", amounts, 0 }, { "预期业绩", amounts, 2 },
    { "融资净买", amounts, 2 }, { "融资余额", amounts, 2 }, { "资金博弈", amounts, 2 }, { "资金雷达", amounts, 2 },
    { "RSI", plain, 0 }
};

Entry find (const CFormula& formula)
{
    const auto* entry = findRow (entries, &Entry::indicator, formula.getName());
    return entry != nullptr ? *entry : Entry { "", plain, 2 };
}
}

NumberKind isSpecialDataIndicator (const CFormula& formula) { return find (formula).kind; }
int getIndicatorDecimals (const CFormula& formula)          { return find (formula).decimals; }

juce::String formatIndicatorValue (const CFormula& formula, const juce::String& name, double value, int decimals)
{
    const auto entry = find (formula);
    juce::String text = "--";
    if (std::abs (value) < DBL_MAX)                      // neither missing nor DRAWNULL
    {
        if (entry.kind == volumes)
            text = formatAmount (value / 100.0, entry.decimals);                 // in hands
        else if (entry.kind == amounts)
            text = formatAmount (value);
        else
            text = formatFixed (value, decimals >= 0 ? decimals : entry.decimals);
        if (name == "营收同比"_s || name == "净利同比"_s)
            text += "%";
    }
    return name.isEmpty() ? text : name + ":" + text;
}

juce::String formatIndicatorTitle (const CFormula& formula, int decimals)
{
    auto title = juce::String (formula.getName());
    juce::StringArray values;
    for (const auto& param : formula.params)
        values.add (decimals > 0 ? formatFixed (param.getValue(), decimals) : juce::String (formatParamValue (param.getValue())));
    return values.isEmpty() ? title : title + "(" + values.joinIntoString (",") + ")";
}
