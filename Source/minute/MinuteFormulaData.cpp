#include "minute/MinuteFormulaData.h"

#include <dvex/lookups.h>

MinFormulaData::MinFormulaData (const MinuteData& minuteData, IndicatorPlace whereShown) : data (minuteData), place (whereShown) {}

void MinFormulaData::setFormula (const juce::String& newName)
{
    name = newName;
    results.clear();
    indicator = createMinuteIndicator (name.toStdString());
    indicator->valueGetter = [this] (const std::string& key) { return getFinancialValue (key); };
}

// The name with its parameters, such as MACD(12,26,9).
juce::String MinFormulaData::getTitle() const
{
    if (indicator->params.empty())
        return name;
    juce::StringArray params;
    for (const int value : indicator->params)
        params.add (juce::String (value));
    return name + "(" + params.joinIntoString (",") + ")";
}

// Volumes and amounts are whole numbers.
int MinFormulaData::getDecimals() const
{
    if (name == volumeIndicator || name == amountIndicator || name == fundFlowIndicator)
        return 0;
    return name == macdIndicator ? 3 : 2;
}

// Calculates an indicator for all days that a chart shows: values for each minute that are made from the trades.
// Each day is calculated on its own.
void MinFormulaData::compute()
{
    auto formerResults = std::move (results);
    results.clear();
    const auto shownDays = data.getShownDays();
    for (const auto& [date, minutes] : shownDays)
    {
        // Only the latest day gets new minutes, so the days before it keep their results.
        const bool isLatestDay = date == std::prev (shownDays.end())->first;
        if (! isLatestDay && formerResults.contains (date))
        {
            results[date] = std::move (formerResults[date]);
            continue;
        }

        indicator->bars = getBars (minutes);
        indicator->compute();
        results[date] = { indicator->results, indicator->times };
    }

    // Find the lowest and the highest value that the chart must have room for.
    updateRange();
}

// The minutes from which the indicator is calculated.
std::vector<v1::HisQuote> MinFormulaData::getBars (const MinuteData::Minutes& minutes) const
{
    auto bars = minutes;
    if (endsAtClose())
        std::erase_if (bars, [] (const v1::HisQuote& minute) { return isAfterHours (minute.time); });
    return bars;
}

// Finds the range of values from the bottom to the top of the pane.
void MinFormulaData::updateRange()
{
    range = findRangeOfValues();
    if (! range.isSet())
        return;
    const bool hasColumnsFromZero = name == volumeIndicator || name == amountIndicator;
    if (hasColumnsFromZero)
        range.include (0);
    const bool isInPricePane = place == IndicatorPlace::overPriceLine;
    if (isInPricePane)
        range = range.symmetricAround (getMiddleOfPricePane());
}

// The value that stands in the middle of the price pane.
double MinFormulaData::getMiddleOfPricePane() const { return name == trendIndicator ? 0.0 : data.getPreviousClose(); }

// The range from the lowest to the highest value that is drawn.
ValueRange MinFormulaData::findRangeOfValues() const
{
    ValueRange values;
    for (const auto& [date, day] : results)
        for (const auto& output : day.outputs)
            for (size_t minute = 0; minute < day.times.size(); ++minute)
                if (const double value = output.getDrawnValue (minute); value != missingValue)
                    values.include (value);
    return values;
}

// The latest minute for which the indicator has values.
int64_t MinFormulaData::getLatestTime() const
{
    for (const auto& [date, day] : std::views::reverse (results))
        if (! day.times.empty())
            return day.times.back();
    return 0;
}

// The values of the indicator at this minute, or its latest values if these are wanted or the minute is still to come.
std::vector<FormulaValue> MinFormulaData::valuesAt (int64_t minute) const
{
    const auto latestTime = getLatestTime();
    const bool isStillToCome = minute > latestTime;
    const auto knownMinute = isLatestWanted (minute) || isStillToCome ? latestTime : minute;
    for (const auto& [date, day] : results)
        if (day.contains (knownMinute))
            return day.getValuesAt (knownMinute);
    return {};
}

// The values at this time, or else at the last minute before it. The time must lie between the day's first and last minute.
std::vector<FormulaValue> MinFormulaData::DayResult::getValuesAt (int64_t time) const
{
    const auto nextMinute = std::ranges::upper_bound (times, time);
    const auto minute = (size_t) std::distance (times.begin(), std::prev (nextMinute));
    std::vector<FormulaValue> values;
    for (const auto& output : outputs)
    {
        const auto& series = output.getSeries();
        values.push_back ({ juce::String (series.name), series.colour, series.values[minute] });
    }
    return values;
}

// Gives the indicator a figure that it asks for: the previous close of the day that is calculated, or the number of circulating shares.
double MinFormulaData::getFinancialValue (const std::string& key) const
{
    if (key == "PreClose" && ! indicator->bars.empty())
        return indicator->bars.front().previousClose;
    if (key == "CirculateEquityA")
    {
        const auto figures = v1::QZdata_getFin ({ data.getInfo().code });
        return figures.empty() ? 0.0 : figures.front()->CirculateEquityA;
    }
    return 0.0;
}
