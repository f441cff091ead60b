#include "minute/MinuteFormulaData.h"

#include <dvex/lookups.h>

namespace
{
void include (ValueRange& range, const QZFormulaLine& line)
{
    for (const double value : line.values)
        if (value != 0 && value != -DBL_MAX)
            range.include (value);
    if (line.kind == QZFormulaLine::volumeBars && ! line.values.empty())
        range.min = std::min (range.min, 0.0);
}

void include (ValueRange& range, const QZFormulaDraw& draw)
{
    for (size_t i = 0; i < draw.values.size(); ++i)
        if (draw.isMarked (i))
            range.include (draw.prices[i]);
}
}

MinFormulaData::MinFormulaData (const Min_Data& minuteData, bool isInPricePane) : data (minuteData), inPricePane (isInPricePane) {}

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

juce::String MinFormulaData::getTitle() const
{
    if (indicator == nullptr || indicator->params.empty())
        return name;
    juce::StringArray params;
    for (const int value : indicator->params)
        params.add (juce::String (value));
    return name + "(" + params.joinIntoString (",") + ")";
}

void MinFormulaData::compute()
{
    range = {};
    if (indicator == nullptr)
        return results.clear();

    // Past days don't change: only the live one is calculated again.
    auto earlier = std::exchange (results, {});
    if (std::exchange (computedCode, data.getCode()) != data.getCode())
        earlier.clear();
    for (const auto& [date, minutes] : data.getShownDays())
    {
        const Source source { minutes.size(), minutes.empty() ? 0.0 : minutes.back().amount };
        const bool isLast = date == std::prev (data.getShownDays().end())->first;
        if (const auto known = earlier.find (date); known != earlier.end() && ! isLast && sources[date] == source)
        {
            results[date] = std::move (known->second);
            continue;
        }
        indicator->bars = getBars (minutes);
        indicator->compute();
        results[date] = { indicator->results, indicator->times };
        sources[date] = source;
    }
    updateRange();
}

// The price pane's indicators and the flows leave out the trading after hours.
std::vector<v1::HisQuote> MinFormulaData::getBars (const Min_Data::Minutes& minutes) const
{
    auto bars = minutes;
    if ((inPricePane || name == "FIFLOW") && data.getInfo().isSciTechInno())
        std::erase_if (bars, [] (const v1::HisQuote& minute) { return isAfterHours (minute.time); });
    return bars;
}

void MinFormulaData::updateRange()
{
    for (const auto& [date, day] : results)
        for (const auto& [line, draw] : day.outputs)
            if (line != nullptr)
                include (range, *line);
            else if (draw != nullptr)
                include (range, *draw);
    if (inPricePane && range.isSet())
        range = range.evenAround (name == "DKX" ? 0.0 : data.getPreviousClose());
}

std::vector<FormulaValue> MinFormulaData::valuesAt (int64_t time) const
{
    int64_t latest = 0;
    for (const auto& [date, day] : results)
        if (! day.times.empty())                         // a day that has just begun has none
            latest = day.times.back();
    if (time == -1 || time > latest)
        time = latest;
    for (const auto& [date, day] : results)
    {
        if (day.times.empty() || time < day.times.front() || time > day.times.back())
            continue;

        const auto at = std::ranges::find (day.times, time);
        const size_t index = (size_t) ((at != day.times.end() ? at : std::prev (at)) - day.times.begin());
        std::vector<FormulaValue> values;
        for (const auto& [line, draw] : day.outputs)
        {
            const auto add = [&] (const auto& output)
            {
                if (index < output.values.size())
                    values.push_back ({ juce::String (output.name), output.colour, output.values[index] });
            };
            if (line != nullptr)
                add (*line);
            else
                add (*draw);
        }
        return values;
    }
    return {};
}

double MinFormulaData::getFinancialValue (const std::string& key) const
{
    if (key == "PreClose" && ! indicator->bars.empty())  // of the day that is calculated
        return indicator->bars.front().previousClose;
    if (key == "CirculateEquityA")
        for (const auto& figures : v1::QZdata_getFin ({ data.getInfo().code }))
            return figures->CirculateEquityA;
    return 0.0;
}
