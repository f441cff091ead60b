#include "K_Chart/series/ValueRange.h"

// Other candles are on show. All that lies over them has to report its range again.
void CCalc_MaxMinValue::reset (double highest, double lowest, double firstClose)
{
    candles = { .maximum = highest, .minimum = lowest, .base = firstClose };
    seriesOverCandles.clear();
}

// An indicator or another security over the candles reports its range. If the common range changes, the listener is told.
void CCalc_MaxMinValue::setSeries (const ValueSeries& series)
{
    const bool hasValues = series.maximum < DBL_MAX && series.minimum > invalidValue;
    if (! hasValues)
        return;

    const auto formerRange = getRange();
    std::erase_if (seriesOverCandles, [&series] (const auto& former) { return former.name == series.name; });
    seriesOverCandles.push_back (series);
    if (getRange() != formerRange)
        triggerAsyncUpdate();
}

void CCalc_MaxMinValue::removeSeries (const std::string& name)
{
    std::erase_if (seriesOverCandles, [&name] (const auto& series) { return series.name == name; });
    triggerAsyncUpdate();
}

// The range from the lowest to the highest value in the price pane. Another security counts by its change in percent: the pane shows both first
// closes at the same height.
juce::Range<double> CCalc_MaxMinValue::getRange() const
{
    if (candles.maximum <= invalidValue)
        return {};

    double highest = candles.maximum, lowest = candles.minimum;
    for (const auto& series : seriesOverCandles)
    {
        if (series.type == ValueSeries::values)
        {
            highest = std::max (highest, series.maximum);
            lowest = std::min (lowest, series.minimum);
        }
        else if (candles.base > 0 && series.base > 0)    // another security, whose prices are scaled to the first close of the candles
        {
            highest = std::max (highest, series.maximum / series.base * candles.base);
            lowest = std::min (lowest, series.minimum / series.base * candles.base);
        }
    }
    return { lowest, highest };
}

// Tells the price pane once that its range has changed, also after several changes.
void CCalc_MaxMinValue::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->onMaxMinChanged (*this);
}
