// One indicator over the days that a minute chart shows, each day on its own.
#pragma once

#include "minute/MinuteData.h"
#include "minute/MinuteIndicators.h"

struct FormulaValue { juce::String name {}; uint32_t colour = QZFormulaLine::noColour; double value = missingValue; };       // in a legend

enum class IndicatorPlace { overPriceLine, ownPane };
class MinFormulaData
{
public:
    struct DayResult
    {
        bool contains (int64_t time) const { return ! times.empty() && time >= times.front() && time <= times.back(); }
        std::vector<FormulaValue> getValuesAt (int64_t time) const;

        std::vector<FormulaOutput> outputs;
        std::vector<int64_t> times;                                              // one per minute
    };

    MinFormulaData (const MinuteData& data, IndicatorPlace place);

    void setFormula (const juce::String& name);                                  // before anything else
    const juce::String& getName() const { return name; }
    juce::String getTitle() const;                                               // with its parameters: MACD(12,26,9)
    int getDecimals() const;                                                     // of its values
    const MinuteData& getData() const { return data; }

    void compute();
    const std::map<int, DayResult>& getResults() const { return results; }       // by date
    const ValueRange& getRange() const { return range; }
    std::vector<FormulaValue> valuesAt (int64_t minute) const;                   // latestMinute: the latest

private:
    double getFinancialValue (const std::string& key) const;
    std::vector<v1::HisQuote> getBars (const MinuteData::Minutes& minutes) const;
    bool endsAtClose() const { return place == IndicatorPlace::overPriceLine || name == fundFlowIndicator; }
    void updateRange();
    ValueRange findRangeOfValues() const;
    double getMiddleOfPricePane() const;
    int64_t getLatestTime() const;

    const MinuteData& data;
    const IndicatorPlace place;
    juce::String name;
    std::shared_ptr<QZFormula> indicator;
    std::map<int, DayResult> results;
    ValueRange range;
};
