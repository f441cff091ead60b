#include "K_Chart/series/ValueRange.h"

// The candles on show have changed. All that lies over them reports its range again, and the first report tells the listener.
void CCalc_MaxMinValue::reset (double maximum, double minimum, double base)
{
    entries = { { .maximum = maximum, .minimum = minimum, .base = base } };
    highest = maximum;
    lowest = minimum;
    isResetUnreported = true;
}

// An indicator or another security over the candles reports its range of values. The listener is told if the common range changes.
void CCalc_MaxMinValue::setSeries (const ValueSeries& series)
{
    const bool hasNoValues = series.maximum >= DBL_MAX || series.minimum <= -DBL_MAX;
    if (hasNoValues)
        return;

    const auto before = getRange();
    const auto known = std::find_if (entries.begin(), entries.end(), [&] (const auto& entry) { return entry.name == series.name; });
    if (known != entries.end())
    {
        *known = series;
        recompute();
    }
    else
        entries.push_back (series);

    const bool isFirstRange = highest <= -DBL_MAX;       // no candles are on show
    if (isFirstRange)
    {
        highest = series.maximum;
        lowest = series.minimum;
        return;
    }

    widenBy (series);
    if (isResetUnreported || getRange() != before)
    {
        isResetUnreported = false;
        triggerAsyncUpdate();
    }
}

void CCalc_MaxMinValue::removeSeries (const std::string& name)
{
    if (entries.empty())
        return;
    std::erase_if (entries, [&] (const auto& entry) { return entry.name == name; });
    recompute();
    triggerAsyncUpdate();
}

// The price pane has just used the range: it needn't be told of the latest change any more.
void CCalc_MaxMinValue::applied()
{
    isResetUnreported = false;
    cancelPendingUpdate();
}

juce::Range<double> CCalc_MaxMinValue::getRange() const
{
    return highest <= -DBL_MAX || lowest >= DBL_MAX ? juce::Range<double>() : juce::Range<double> (lowest, highest);
}

// The close of the first candle on show, against which changes in percent count.
double CCalc_MaxMinValue::getBase() const
{
    for (const auto& entry : entries)
        if (entry.name.empty())                          // that of the candles
            return entry.base;
    return invalidValue;
}

// Tells the price pane once that its range has changed, also after several changes.
void CCalc_MaxMinValue::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->onMaxMinChanged (*this);
}

// Makes room in the price pane for an indicator or another security.
void CCalc_MaxMinValue::widenBy (const ValueSeries& series)
{
    if (series.type == ValueSeries::values)
    {
        highest = std::max (highest, series.maximum);
        lowest = std::min (lowest, series.minimum);
    }
    else if (const double base = getBase(); base > 0 && series.base > 0)
    {
        // Another security counts by its change in percent, so one of ten times the price shares the height.
        highest = std::max (highest, series.maximum / series.base * base);
        lowest = std::min (lowest, series.minimum / series.base * base);
    }
}

// Finds the range that has room for the candles and all that lies over them.
void CCalc_MaxMinValue::recompute()
{
    highest = invalidValue;
    lowest = DBL_MAX;
    for (const auto& entry : entries)
        widenBy (entry);
}
