#include "selection/conditions/Conditions.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"

namespace
{
// Names of conditions are also those of files, which can't contain a slash. There, "@@@" stands for the slash.
juce::String restoreSlashes (const juce::String& name) { return name.replace ("@@@", "/"); }

// Names begin with two digits that only order them, and have "@@@" in place of a slash: "03净利@@@营收" is shown as "净利/营收".
juce::String withoutOrderDigits (const juce::String& name)
{
    constexpr int orderDigits = 2;
    const auto text = restoreSlashes (name);
    return text.length() > orderDigits ? text.substring (orderDigits) : text;
}

// Are two values the same, but for the rounding of computed numbers?
bool isNear (double a, double b) { return std::abs (a - b) <= 1e-9 * std::max ({ 1.0, std::abs (a), std::abs (b) }); }
}

// A value as users type it: "2.5" or "3", never with an exponent or zeros at the end.
juce::String formatConditionValue (double value, int decimals)
{
    const auto text = std::isfinite (value) ? formatFixed (value, std::clamp (decimals, 0, 6)) : juce::String ("0");
    return text.containsChar ('.') ? text.trimCharactersAtEnd ("0").trimCharactersAtEnd (".") : text;
}

// Do two conditions pick the same shares? Their values count with their units: 5 with the unit 10000 is the same as 50000 with the unit 1.
bool st_condition::asksTheSameAs (const st_condition& other) const
{
    return name == other.name && keyWord == other.keyWord && isFormula == other.isFormula && varType == other.varType
           && period == other.period && whichVar == other.whichVar && formula_param == other.formula_param
           && hasFirstCondition == other.hasFirstCondition && hasSecondCondition == other.hasSecondCondition
           && (! hasFirstCondition || isNear (firstValue * unit, other.firstValue * other.unit))
           && (! hasSecondCondition || isNear (secondValue * unit, other.secondValue * other.unit));
}

juce::String st_condition::getNameText() const { return withoutOrderDigits (name); }
juce::String st_condition::getGroupText() const { return withoutOrderDigits (group); }
juce::String st_condition::getExtraText() const { return restoreSlashes (varExtra); }

// The condition as users read it, such as "净利润 >5亿" (net profit above 500 million) or "净利润（年报）>5亿" with the period of the report.
juce::String st_condition::getDescription() const
{
    const bool hasPeriod = juce::isPositiveAndBelow (period, periodList.size());
    const auto nameWithPeriod = getNameText() + (hasPeriod ? "（"_s + periodList[period] + "）"_s : juce::String (" "));
    const auto first = formatConditionValue (firstValue, decimalDigits), second = formatConditionValue (secondValue, decimalDigits);
    const auto unitText = getUnitText();
    switch (static_cast<Comparison> (varType))
    {
        case Comparison::above:   return nameWithPeriod + ">" + first + unitText;
        case Comparison::below:   return nameWithPeriod + "<" + first + unitText;
        case Comparison::equal:   return nameWithPeriod + "=" + first + unitText;
        case Comparison::between: return nameWithPeriod + "介于 "_s + first + "—"_s + second + unitText;
        case Comparison::none: default: return nameWithPeriod;
    }
}

// The unit of the figure, such as "亿". It stands at the beginning of the explanation, before a note in brackets: "亿（最新报告期）".
juce::String st_condition::getUnitText() const
{
    const int bracket = explain.indexOf ("（"_s);
    return explain.substring (0, bracket);
}

// Adds a condition, unless the combination has the same one already.
void select_stock_combine_condition::addCondition (const st_condition& condition)
{
    if (std::ranges::none_of (conditions, [&] (const auto& present) { return present.asksTheSameAs (condition); }))
        conditions.push_back (condition);
}

// Do two combinations have the same conditions, in any order?
bool select_stock_combine_condition::hasSameConditions (const select_stock_combine_condition& other) const
{
    return conditions.size() == other.conditions.size()
           && std::is_permutation (conditions.begin(), conditions.end(), other.conditions.begin(),
                                   [] (const auto& a, const auto& b) { return a.asksTheSameAs (b); });
}

// Conditions and their groups have keys such as "2#盈利". They are shown in the order of these numbers. A key without a number gives -1.
int getOrderNumber (const juce::String& key)
{
    constexpr int mostDigits = 8;                        // so that the number fits into an int
    const auto digits = key.upToFirstOccurrenceOf ("#", false, false);
    const bool hasNumber = key.containsChar ('#') && digits.isNotEmpty() && digits.length() <= mostDigits && digits.containsOnly ("0123456789");
    return hasNumber ? digits.getIntValue() : -1;
}

// Conditions and their groups have keys such as "2#盈利". The number only decides in which order they are listed. Returns
// the text behind it, which users read.
juce::String withoutOrderNumber (const juce::String& key)
{
    // Keys are also used as names of files, which can't contain a slash: "@@@" stands for it.
    const auto wholeKey = restoreSlashes (key);

    // A key without such a text is shown whole.
    const auto textBehindNumber = wholeKey.fromFirstOccurrenceOf ("#", false, false);
    return textBehindNumber.isNotEmpty() ? textBehindNumber : wholeKey;
}

// Keys such as "2#盈利" are in the order of their numbers, and those with the same number in that of their texts.
bool KeyOrder::operator() (const juce::String& a, const juce::String& b) const
{
    return std::pair (getOrderNumber (a), a) < std::pair (getOrderNumber (b), b);
}

// The form in which a page keeps its conditions until the user comes back to it.
juce::var conditionToJson (const st_condition& condition)
{
    const juce::Array<juce::var> parameters (condition.formula_param.data(), static_cast<int> (condition.formula_param.size()));
    return makeObject ({
        { "name", condition.name }, { "keyWord", condition.keyWord }, { "isFormula", condition.isFormula }, { "group", condition.group },
        { "explain", condition.explain }, { "isSystem", condition.isSystem }, { "varType", condition.varType }, { "varExtra", condition.varExtra },
        { "whichVar", condition.whichVar }, { "hasFirstCondition", condition.hasFirstCondition }, { "firstValue", condition.firstValue },
        { "hasSecondCondition", condition.hasSecondCondition }, { "secondValue", condition.secondValue },
        { "decimalDigits", condition.decimalDigits }, { "unit", condition.unit }, { "negative", condition.negative },
        { "period", condition.period }, { "periodList", condition.periodList }, { "formula_param", parameters } });
}

// Reads a condition that a page has kept until the user came back to it.
st_condition conditionFromJson (const juce::var& object)
{
    st_condition condition;
    condition.name = readText (object, "name");
    condition.keyWord = readText (object, "keyWord");
    condition.isFormula = readBool (object, "isFormula");
    condition.group = readText (object, "group");
    condition.explain = readText (object, "explain");
    condition.isSystem = readBool (object, "isSystem");
    condition.varType = readInt (object, "varType");
    condition.varExtra = readText (object, "varExtra");
    condition.whichVar = readInt (object, "whichVar");
    condition.hasFirstCondition = readBool (object, "hasFirstCondition");
    condition.firstValue = readDouble (object, "firstValue");
    condition.hasSecondCondition = readBool (object, "hasSecondCondition");
    condition.secondValue = readDouble (object, "secondValue");
    condition.decimalDigits = readInt (object, "decimalDigits");
    condition.unit = readDouble (object, "unit", 1.0);
    condition.negative = readBool (object, "negative");
    condition.period = readInt (object, "period");
    for (const auto& entry : readElements (object, "periodList"))
        condition.periodList.add (entry.toString());
    for (const auto& parameter : readElements (object, "formula_param"))
        condition.formula_param.push_back (parameter);
    return condition;
}
