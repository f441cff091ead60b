#include "selection/conditions/Conditions.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"

namespace
{
// File names can't hold a slash: "@@@" stands for it.
juce::String withSlashes (const juce::String& text) { return text.replace ("@@@", "/"); }

// Names begin with two digits that only order them: "03净利润" is shown as "净利润".
juce::String withoutOrderDigits (const juce::String& name)
{
    constexpr int orderDigits = 2;
    const auto text = withSlashes (name);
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

// Do two conditions pick the same shares? Their values may have different units: 10000 times 1 is the same as 1 times 10000.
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
juce::String st_condition::getExtraText() const { return withSlashes (varExtra); }

// The condition as a sentence, such as "净利润 >5亿" or "净利润（年报）>5亿".
juce::String st_condition::getDescription() const
{
    // The explanation of a figure has the form "亿（…）": its unit, and a note in brackets.
    const auto bracket = "（"_s;
    const auto unitText = explain.contains (bracket) ? explain.upToFirstOccurrenceOf (bracket, false, false) : juce::String();
    const auto first = formatConditionValue (firstValue, decimalDigits), second = formatConditionValue (secondValue, decimalDigits);
    const bool hasPeriod = juce::isPositiveAndBelow (period, periodList.size());
    const auto periodText = hasPeriod ? bracket + periodList[period] + "）"_s : juce::String (" ");

    juce::String comparison;
    switch (static_cast<Comparison> (varType))
    {
        case Comparison::above:   comparison = ">" + first + unitText; break;
        case Comparison::below:   comparison = "<" + first + unitText; break;
        case Comparison::equal:   comparison = "=" + first + unitText; break;
        case Comparison::between: comparison = "介于 "_s + first + "—"_s + second + unitText; break;
        case Comparison::none: break;
        default: break;
    }
    return getNameText() + periodText + comparison;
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

// Conditions and their groups have keys such as "2#盈利": the number orders them. A key without a number gives -1, and so comes first.
int getOrderNumber (const juce::String& key)
{
    constexpr int mostDigits = 8;                        // so that the number fits into an int
    const auto digits = key.upToFirstOccurrenceOf ("#", false, false);
    const bool isNumber = digits.isNotEmpty() && digits.length() <= mostDigits && digits.containsOnly ("0123456789");
    return key.containsChar ('#') && isNumber ? digits.getIntValue() : -1;
}

// Conditions and their groups have keys such as "2#盈利": users read only "盈利". A key without "#" is shown whole.
juce::String withoutOrderNumber (const juce::String& key)
{
    const auto text = withSlashes (key);
    const int sign = text.indexOfChar ('#');
    const bool hasTextBehindSign = sign >= 0 && sign < text.length() - 1;
    return hasTextBehindSign ? text.substring (sign + 1) : text;
}

// Keys such as "2#盈利" are in the order of their numbers, and those with the same number in that of their texts.
bool KeyOrder::operator() (const juce::String& a, const juce::String& b) const
{
    const int numberOfA = getOrderNumber (a), numberOfB = getOrderNumber (b);
    return numberOfA != numberOfB ? numberOfA < numberOfB : a.compare (b) < 0;
}

// The form in which a page keeps its conditions until the user comes back to it.
juce::var conditionToJson (const st_condition& condition)
{
    juce::Array<juce::var> parameters;
    for (const double parameter : condition.formula_param)
        parameters.add (parameter);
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
