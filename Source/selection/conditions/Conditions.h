// A condition on a figure of a share, and combinations of them that have a name.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

enum class Comparison { none = -1, above = 0, below = 1, equal = 2, between = 3 };       // 4 to 7: crossings, which no filter knows

struct st_condition
{
    juce::String name {}, keyWord {};                    // keyWord: the figure's name at the exchange
    bool isFormula = true;
    juce::String group {}, explain {};                   // explain: the unit, and a note in brackets
    bool isSystem = false;
    int  varType = -1;                                   // a Comparison
    juce::String varExtra {};
    int  whichVar = 0;                                   // line or signal of a formula
    bool hasFirstCondition = false;
    double firstValue = 0.0;
    bool hasSecondCondition = false;
    double secondValue = 0.0;
    int  decimalDigits = 0;
    double unit = 1.0;                                   // the exchange's figure is the value times this
    bool negative = false;
    int  period = -1;                                    // place in periodList
    juce::StringArray periodList {};
    std::vector<double> formula_param {};

    bool asksTheSameAs (const st_condition& other) const;

    juce::String getNameText() const;                    // as shown: without the two digits in front, which only order it
    juce::String getGroupText() const;
    juce::String getExtraText() const;
    juce::String getUnitText() const;
    juce::String getDescription() const;                 // "净利润 >5亿"
};

struct select_stock_combine_condition
{
    std::vector<st_condition> conditions {};
    bool flag1 = true, flag2 = false;                    // kept as they are in the file, like the numbers
    juce::String name {}, parentName {};                 // keys: a number that orders them, "#", and what is shown
    int number1 = 0, number2 = 0;

    void addCondition (const st_condition& condition);   // unless the same condition is there
    bool hasSameConditions (const select_stock_combine_condition& other) const;              // in any order
};

// "2#盈利" is number 2 and reads "盈利". Without a number: -1, and the whole key.
int getOrderNumber (const juce::String& key);
juce::String withoutOrderNumber (const juce::String& key);

struct KeyOrder { bool operator() (const juce::String& a, const juce::String& b) const; };

juce::String formatConditionValue (double value, int decimals);                  // 2.5, 3: never with an exponent or needless zeros

// For the state of a page
juce::var conditionToJson (const st_condition& condition);
st_condition conditionFromJson (const juce::var& object);
