#include "K_Chart/series/ValueRange.h"

void CCalc_MaxMinValue::reset (double maximum, double minimum, double base)
{
    entries = { { .maximum = maximum, .minimum = minimum, .base = base } };
    highest = maximum;
    lowest = minimum;
    resetPending = true;
}

void CCalc_MaxMinValue::setSeries (const ValueSeries& series)
{
    if (series.maximum >= DBL_MAX || series.minimum <= -DBL_MAX)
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

    if (highest <= -DBL_MAX)                             // no candles are on show
    {
        highest = series.maximum;
        lowest = series.minimum;
        return;
    }

    merge (series);
    if (resetPending || getRange() != before)
    {
        resetPending = false;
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

void CCalc_MaxMinValue::applied()
{
    resetPending = false;
    cancelPendingUpdate();
}

juce::Range<double> CCalc_MaxMinValue::getRange() const
{
    return highest <= -DBL_MAX || lowest >= DBL_MAX ? juce::Range<double>() : juce::Range<double> (lowest, highest);
}

double CCalc_MaxMinValue::getBase() const
{
    for (const auto& entry : entries)
        if (entry.name.empty())
            return entry.base;
    return invalidValue;
}

void CCalc_MaxMinValue::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->onMaxMinChanged (*this);
}

void CCalc_MaxMinValue::merge (const ValueSeries& series)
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

void CCalc_MaxMinValue::recompute()
{
    highest = invalidValue;
    lowest = DBL_MAX;
    for (const auto& entry : entries)
        merge (entry);
}
