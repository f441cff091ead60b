#include "selection/conditions/Conditions.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"

namespace
{
// File names can't hold a slash: "@@@" stands for it.
juce::String withSlashes (const juce::String& text) { return text.replace ("@@@", "/"); }

juce::String withoutOrder (const juce::String& text)
{
    const auto shown = withSlashes (text);
    return shown.length() > 2 ? shown.substring (2) : shown;
}

bool isNear (double a, double b) { return std::abs (a - b) <= 1e-9 * std::max ({ 1.0, std::abs (a), std::abs (b) }); }
}

juce::String formatConditionValue (double value, int decimals)
{
    const auto text = std::isfinite (value) ? formatFixed (value, std::clamp (decimals, 0, 6)) : juce::String ("0");
    return text.containsChar ('.') ? text.trimCharactersAtEnd ("0").trimCharactersAtEnd (".") : text;
}

bool st_condition::asksTheSameAs (const st_condition& other) const
{
    return name == other.name && keyWord == other.keyWord && isFormula == other.isFormula && varType == other.varType
           && period == other.period && whichVar == other.whichVar && formula_param == other.formula_param
           && hasFirstCondition == other.hasFirstCondition && hasSecondCondition == other.hasSecondCondition
           && (! hasFirstCondition || isNear (firstValue * unit, other.firstValue * other.unit))
           && (! hasSecondCondition || isNear (secondValue * unit, other.secondValue * other.unit));
}

juce::String st_condition::getNameText() const { return withoutOrder (name); }
juce::String st_condition::getGroupText() const { return withoutOrder (group); }
juce::String st_condition::getExtraText() const { return withSlashes (varExtra); }

juce::String st_condition::getDescription() const
{
    const auto bracket = "（"_s;
    const auto unitText = explain.contains (bracket) ? explain.upToFirstOccurrenceOf (bracket, false, false) : juce::String();
    const auto first = formatConditionValue (firstValue, decimalDigits), second = formatConditionValue (secondValue, decimalDigits);
    const auto periodText = juce::isPositiveAndBelow (period, periodList.size()) ? bracket + periodList[period] + "）"_s : juce::String (" ");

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

//======================================================================================================================
void select_stock_combine_condition::addCondition (const st_condition& condition)
{
    if (std::ranges::none_of (conditions, [&] (const auto& held) { return held.asksTheSameAs (condition); }))
        conditions.push_back (condition);
}

bool select_stock_combine_condition::hasSameConditions (const select_stock_combine_condition& other) const
{
    return conditions.size() == other.conditions.size()
           && std::is_permutation (conditions.begin(), conditions.end(), other.conditions.begin(),
                                   [] (const auto& a, const auto& b) { return a.asksTheSameAs (b); });
}

//======================================================================================================================
int getKeyNumber (const juce::String& key)
{
    const auto number = key.upToFirstOccurrenceOf ("#", false, false);
    return key.containsChar ('#') && number.isNotEmpty() && number.length() < 9 && number.containsOnly ("0123456789") ? number.getIntValue() : -1;
}

juce::String getKeyText (const juce::String& key)
{
    const auto text = withSlashes (key);
    const int sign = text.indexOfChar ('#');
    return sign >= 0 && sign < text.length() - 1 ? text.substring (sign + 1) : text;
}

bool KeyOrder::operator() (const juce::String& a, const juce::String& b) const
{
    const int numberOfA = getKeyNumber (a), numberOfB = getKeyNumber (b);
    return numberOfA != numberOfB ? numberOfA < numberOfB : a.compare (b) < 0;
}

//======================================================================================================================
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
