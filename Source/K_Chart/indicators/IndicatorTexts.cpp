#include "K_Chart/indicators/IndicatorTexts.h"

#include "QZ_Common/Text.h"
#include "constants/Tables.h"
#include "formula/Inputs.h"

namespace
{
using enum NumberKind;
struct NumberFormat { const char* indicator; NumberKind kind; int decimals; };

constexpr NumberFormat numberFormats[] {
    { "VOL", volumes, 0 },      { "成交量", volumes, 0 },   { "AMOUNT", amounts, 0 },   { "成交额", plain, 0 },
    { "主力资金", amounts, 2 }, { "北向净买", amounts, 0 }, { "北向持股", amounts, 0 }, { "预期业绩", amounts, 2 },
    { "融资净买", amounts, 2 }, { "融资余额", amounts, 2 }, { "资金博弈", amounts, 2 }, { "资金雷达", amounts, 2 },
    { "RSI", plain, 0 }
};

NumberFormat findNumberFormat (const CFormula& formula)
{
    const auto* format = findRow (numberFormats, &NumberFormat::indicator, formula.getName());
    return format != nullptr ? *format : NumberFormat { "", plain, 2 };
}
}

// Whether the values of an indicator are volumes, amounts of money or plain numbers. The axis writes the first two as whole numbers.
NumberKind isSpecialDataIndicator (const CFormula& formula) { return findNumberFormat (formula).kind; }
int getIndicatorDecimals (const CFormula& formula)          { return findNumberFormat (formula).decimals; }

// "DIFF:0.12", "VOL:5万"; "DEA:--" without a value. decimals: those that the formula asks for; below 0: as usual for the indicator.
juce::String formatIndicatorValue (const CFormula& formula, const juce::String& name, double value, int decimals)
{
    constexpr double sharesPerLot = 100.0;
    const auto format = findNumberFormat (formula);
    juce::String text = "--";
    const bool hasValue = std::abs (value) < DBL_MAX;
    if (hasValue)
    {
        if (format.kind == volumes)
            text = formatAmount (value / sharesPerLot, format.decimals);
        else if (format.kind == amounts)
            text = formatAmount (value);
        else
            text = formatFixed (value, decimals >= 0 ? decimals : format.decimals);
        if (name == "营收同比"_s || name == "净利同比"_s)
            text += "%";
    }
    return name.isEmpty() ? text : name + ":" + text;
}

// "MACD(12,26,9)": the name of an indicator with its parameters. decimals: 0 means as many as each parameter has.
juce::String formatIndicatorTitle (const CFormula& formula, int decimals)
{
    auto title = juce::String (formula.getName());
    juce::StringArray values;
    for (const auto& param : formula.params)
        values.add (decimals > 0 ? formatFixed (param.getValue(), decimals) : juce::String (formatParamValue (param.getValue())));
    return values.isEmpty() ? title : title + "(" + values.joinIntoString (",") + ")";
}
