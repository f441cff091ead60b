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

// A value of an indicator with its name: "DIFF:0.12", or "DEA:--" if there is no value. Below 0 decimals: as many as are usual for the indicator.
juce::String formatIndicatorValue (const CFormula& formula, const juce::String& name, double value, int decimals)
{
    constexpr double sharesPerLot = 100.0;               // volumes are written in lots
    const auto format = findNumberFormat (formula);
    const bool hasValue = std::abs (value) < DBL_MAX;
    juce::String text;
    if (! hasValue)
        text = "--";
    else if (format.kind == volumes)
        text = formatAmount (value / sharesPerLot, format.decimals);
    else if (format.kind == amounts)
        text = formatAmount (value);
    else
        text = formatFixed (value, decimals >= 0 ? decimals : format.decimals);

    const bool isPercentage = name == "营收同比"_s || name == "净利同比"_s;        // the growth of a company's revenue and profit
    if (isPercentage && hasValue)
        text += "%";
    return name.isEmpty() ? text : name + ":" + text;
}

// The name of an indicator with its parameters, such as "MACD(12,26,9)". With 0 decimals, each parameter gets as many as it needs.
juce::String formatIndicatorTitle (const CFormula& formula, int decimals)
{
    juce::StringArray parameters;
    for (const auto& parameter : formula.params)
    {
        const auto value = parameter.getValue();
        parameters.add (decimals > 0 ? formatFixed (value, decimals) : juce::String (formatParamValue (value)));
    }
    const auto name = juce::String (formula.getName());
    return parameters.isEmpty() ? name : name + "(" + parameters.joinIntoString (",") + ")";
}
