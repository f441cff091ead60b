#include "K_Chart/series/ValueRange.h"

// Other candles are on show. All that lies over them has to report its range again.
void CCalc_MaxMinValue::reset (double highest, double lowest, double firstClose)
{
    candles = { .maximum = highest, .minimum = lowest, .firstClose = firstClose };
    seriesOverCandles.clear();
}

// Widens the range of the price pane for the values of an indicator, or for the line of another security.
void CCalc_MaxMinValue::setSeries (const ValueSeries& series)
{
    if (! series.hasValues())
        return;
    const auto rangeBefore = getRange();
    addOrReplace (series);
    if (getRange() != rangeBefore)
        triggerAsyncUpdate();
}

// Keeps the values of an indicator or of another security, in place of those with the same name.
void CCalc_MaxMinValue::addOrReplace (const ValueSeries& series)
{
    std::erase_if (seriesOverCandles, [&series] (const auto& other) { return other.name == series.name; });
    if (series.type == ValueSeries::indicator)
        seriesOverCandles.push_back (series);
    else if (candles.firstClose > 0 && series.firstClose > 0)
        seriesOverCandles.push_back (scaleToCandles (series));
}

// Scales the highest and the lowest price of another security, whose line begins at the same height as the candles.
ValueSeries CCalc_MaxMinValue::scaleToCandles (ValueSeries series) const
{
    series.maximum = series.maximum / series.firstClose * candles.firstClose;
    series.minimum = series.minimum / series.firstClose * candles.firstClose;
    return series;
}

void CCalc_MaxMinValue::removeSeries (const std::string& name)
{
    std::erase_if (seriesOverCandles, [&name] (const auto& series) { return series.name == name; });
    triggerAsyncUpdate();
}

// The range from the lowest to the highest value in the price pane.
juce::Range<double> CCalc_MaxMinValue::getRange() const
{
    const bool isPaneEmpty = candles.maximum <= invalidValue;
    if (isPaneEmpty)
        return {};
    double highest = candles.maximum, lowest = candles.minimum;
    for (const auto& series : seriesOverCandles)
    {
        highest = std::max (highest, series.maximum);
        lowest = std::min (lowest, series.minimum);
    }
    return { lowest, highest };
}

// Tells the price pane once that its range has changed, also after several changes.
void CCalc_MaxMinValue::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->onMaxMinChanged (*this);
}
