#include "minute/MinuteFormulaData.h"

#include <dvex/lookups.h>

namespace
{
// Widens the range to the values of a line. 0 stands for none, as in the average price before the first trade. Bars begin at 0.
void include (ValueRange& range, const QZFormulaLine& line)
{
    for (const double value : line.values)
        if (value != 0 && value != -DBL_MAX)
            range.include (value);
    if (line.kind == QZFormulaLine::volumeBars && ! line.values.empty())
        range.min = std::min (range.min, 0.0);
}

// Widens the range to the prices at which a text stands.
void include (ValueRange& range, const QZFormulaDraw& texts)
{
    for (size_t minute = 0; minute < texts.values.size(); ++minute)
        if (texts.isMarked (minute))
            range.include (texts.prices[minute]);
}
}

MinFormulaData::MinFormulaData (const MinuteData& minuteData, IndicatorPlace whereShown) : data (minuteData), place (whereShown) {}

// False: there is nothing to compute, as the indicator was set already or is unknown.
bool MinFormulaData::setFormula (const juce::String& newName)
{
    if (newName.equalsIgnoreCase (name))
        return false;

    name = newName;
    results.clear();
    indicator = createMinuteIndicator (name.toStdString());
    if (indicator != nullptr)
        indicator->valueGetter = [this] (const std::string& key) { return getFinancialValue (key); };
    return indicator != nullptr;
}

// The name with its parameters, such as MACD(12,26,9).
juce::String MinFormulaData::getTitle() const
{
    if (indicator == nullptr || indicator->params.empty())
        return name;
    juce::StringArray params;
    for (const int value : indicator->params)
        params.add (juce::String (value));
    return name + "(" + params.joinIntoString (",") + ")";
}

// Each day on show is calculated on its own. Days before the latest one keep their result while their minutes are the same.
void MinFormulaData::compute()
{
    range = {};
    if (indicator == nullptr)
        return results.clear();

    const bool isSameSecurity = computedCode == data.getCode();
    auto formerResults = isSameSecurity ? std::move (results) : std::map<int, DayResult>();
    results.clear();
    computedCode = data.getCode();

    for (const auto& [date, minutes] : data.getShownDays())
    {
        const Input input { minutes.size(), minutes.empty() ? 0.0 : minutes.back().amount };
        const bool isLatestDay = date == std::prev (data.getShownDays().end())->first;
        const auto former = formerResults.find (date);
        if (! isLatestDay && former != formerResults.end() && inputs[date] == input)
        {
            results[date] = std::move (former->second);
            continue;
        }
        indicator->bars = getBars (minutes);
        indicator->compute();
        results[date] = { indicator->results, indicator->times };
        inputs[date] = input;
    }
    updateRange();
}

// The minutes to calculate from. The STAR market trades after hours: fund flows and what lies over the price line leave that out.
std::vector<v1::HisQuote> MinFormulaData::getBars (const MinuteData::Minutes& minutes) const
{
    auto bars = minutes;
    const bool isOnStarMarket = data.getInfo().isSciTechInno();
    const bool endsAtClose = place == IndicatorPlace::overPriceLine || name == fundFlowIndicator;
    if (isOnStarMarket && endsAtClose)
        std::erase_if (bars, [] (const v1::HisQuote& minute) { return isAfterHours (minute.time); });
    return bars;
}

// Takes in all lines and texts of all days. Over the price line, the previous close is in the middle, as on the price axis.
void MinFormulaData::updateRange()
{
    for (const auto& [date, day] : results)
        for (const auto& [line, texts] : day.outputs)
            if (line != nullptr)
                include (range, *line);
            else if (texts != nullptr)
                include (range, *texts);
    if (place == IndicatorPlace::overPriceLine && range.isSet())
        range = range.symmetricAround (name == trendIndicator ? 0.0 : data.getPreviousClose());  // trend sticks stand on 0
}

int64_t MinFormulaData::getLatestTime() const
{
    int64_t latest = 0;
    for (const auto& [date, day] : results)
        if (! day.times.empty())                         // a day that has just begun has none
            latest = day.times.back();
    return latest;
}

// The figures of the legend at that time. A minute that is still to come has those of the latest one.
std::vector<FormulaValue> MinFormulaData::valuesAt (int64_t time) const
{
    const auto latest = getLatestTime();
    const auto shownTime = time == latestMinute ? latest : std::min (time, latest);
    for (const auto& [date, day] : results)
    {
        const bool isOfThisDay = ! day.times.empty() && shownTime >= day.times.front() && shownTime <= day.times.back();
        if (! isOfThisDay)
            continue;

        const auto sameTime = std::ranges::find (day.times, shownTime);
        const auto minute = sameTime != day.times.end() ? sameTime : std::prev (day.times.end());        // or else the last one
        const auto index = (size_t) (minute - day.times.begin());
        std::vector<FormulaValue> values;
        const auto addValueOf = [&] (const auto& output)
        {
            if (index < output.values.size())
                values.push_back ({ juce::String (output.name), output.colour, output.values[index] });
        };
        for (const auto& [line, texts] : day.outputs)
            if (line != nullptr)
                addValueOf (*line);
            else
                addValueOf (*texts);
        return values;
    }
    return {};
}

// Answers an indicator that asks for a figure of the security by its key.
double MinFormulaData::getFinancialValue (const std::string& key) const
{
    if (key == "PreClose" && ! indicator->bars.empty())  // of the day that is calculated
        return indicator->bars.front().previousClose;
    if (key == "CirculateEquityA")
    {
        const auto figures = v1::QZdata_getFin ({ data.getInfo().code });
        return figures.empty() ? 0.0 : figures.front()->CirculateEquityA;
    }
    return 0.0;
}
