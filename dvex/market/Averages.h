// Averages are rounded: their last digits depend on the order of adding, and equal ones would seem to cross while the price stands still.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include <dvex/records.h>

namespace market
{
inline double dropRoundingErrors (double value) { return std::round (value * 1e8) / 1e8; }        // for prices in yuan, and for ratios

// The average price of a share at the close of the last `count` days, or of all days if there are fewer.
// Each bar has the prices of one day.
inline double averageClose (std::span<const v1::HisQuote> bars, size_t count)
{
    double sum = 0;
    bars = bars.last (std::min (count, bars.size()));
    for (const auto& bar : bars)
        sum += bar.close;

    // Averages are compared with each other. With rounding errors, equal ones would seem to differ.
    return bars.empty() ? 0 : dropRoundingErrors (sum / static_cast<double> (bars.size()));
}

// Finds the median: the value in the middle if all are put in order, or the average of the two in the middle. NaN if
// there are no values.
inline double medianOf (std::vector<double> values)
{
    if (values.empty())
        return std::nan ("");

    // Put the right value into the middle, and no greater ones before it. This is faster than to sort all.
    const auto middle = values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2);
    std::ranges::nth_element (values, middle);
    const bool hasSingleMiddle = values.size() % 2 != 0;
    if (hasSingleMiddle)
        return *middle;

    // The other value in the middle is the greatest of those before.
    return (*std::max_element (values.begin(), middle) + *middle) / 2;
}
} // namespace market
