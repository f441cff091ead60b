// One indicator over the days that a minute chart shows, each day on its own.
#pragma once

#include "minute/MinuteData.h"
#include "minute/MinuteIndicators.h"

struct FormulaValue                                                              // in a legend
{
    juce::String name {};
    uint32_t colour = QZFormulaLine::noColour;
    double value = -DBL_MAX;
};

enum class IndicatorPlace { overPriceLine, ownPane };
class MinFormulaData
{
public:
    struct DayResult
    {
        std::vector<FormulaOutput> outputs;
        std::vector<int64_t> times;                                              // one per minute
    };

    MinFormulaData (const MinuteData& data, IndicatorPlace place);

    bool setFormula (const juce::String& name);                                  // false: nothing to compute, as it was set already or is unknown
    const juce::String& getName() const { return name; }
    juce::String getTitle() const;                                               // with its parameters: MACD(12,26,9)
    const MinuteData& getData() const { return data; }

    void compute();
    const std::map<int, DayResult>& getResults() const { return results; }       // by date
    const ValueRange& getRange() const { return range; }
    std::vector<FormulaValue> valuesAt (int64_t time) const;                     // latestMinute: the latest

private:
    struct Input                                                                 // tells whether a day's minutes have changed
    {
        size_t numMinutes = 0;
        double lastAmount = 0;
        bool operator== (const Input&) const = default;
    };

    double getFinancialValue (const std::string& key) const;
    std::vector<v1::HisQuote> getBars (const MinuteData::Minutes& minutes) const;
    void updateRange();
    int64_t getLatestTime() const;

    const MinuteData& data;
    const IndicatorPlace place;
    juce::String name;
    std::shared_ptr<QZFormula> indicator;
    std::map<int, DayResult> results;
    std::map<int, Input> inputs;                                                 // of the results
    juce::String computedCode;
    ValueRange range;
};
