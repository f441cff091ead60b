#include "K_Chart/series/ValueRange.h"

// Other candles are on show. All that lies over them has to report its range again.
void CCalc_MaxMinValue::reset (double highest, double lowest, double firstClose)
{
    candles = { .maximum = highest, .minimum = lowest, .firstClose = firstClose };
    seriesOverCandles.clear();
}

// Lines can be drawn over the prices of a chart, such as their average, or the prices of another share. The chart makes
// room for such a line here. `series` has its highest and its lowest value.
void CCalc_MaxMinValue::setSeries (const ValueSeries& series)
{
    if (! series.hasValues())
        return;
    const auto rangeBefore = getRange();
    addOrReplace (series);

    // The chart is told a moment later, and only once if several lines change.
    if (getRange() != rangeBefore)
        triggerAsyncUpdate();
}

// Notes the highest and the lowest value of a line over the candles, so that the chart makes room for it. The candles
// are the prices of the chart's own security. The line shows an indicator, such as an average, or another security.
void CCalc_MaxMinValue::addOrReplace (const ValueSeries& series)
{
    // The same line may have been noted before, with other values.
    std::erase_if (seriesOverCandles, [&series] (const auto& other) { return other.name == series.name; });

    // An indicator is drawn as it is. The prices of another security are scaled to the candles, for which the first
    // closing price of both must be known.
    if (series.type == ValueSeries::indicator)
        seriesOverCandles.push_back (series);
    else if (candles.firstClose > 0 && series.firstClose > 0)
        seriesOverCandles.push_back (scaleToCandles (series));
}

// Another security is drawn as a line over the candles, which are the prices of the chart's own one. The line begins at
// the same height as the candles, so that the user can compare both. This scales its highest and lowest price.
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

// Finds the range of values that a chart needs. It has room for the candles, which show the
// prices, and for all lines that are drawn over them.
juce::Range<double> CCalc_MaxMinValue::getRange() const
{
    const bool isChartEmpty = candles.maximum <= invalidValue;
    if (isChartEmpty)
        return {};

    double highest = candles.maximum, lowest = candles.minimum;
    for (const auto& line : seriesOverCandles)
    {
        highest = std::max (highest, line.maximum);
        lowest = std::min (lowest, line.minimum);
    }
    return { lowest, highest };
}

// Tells the price pane once that its range has changed, also after several changes.
void CCalc_MaxMinValue::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->onMaxMinChanged (*this);
}
