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

// The average of the last `count` closes, or of all if there are fewer. It can be compared with other averages: their rounding errors are dropped.
inline double averageClose (std::span<const v1::HisQuote> bars, size_t count)
{
    double sum = 0;
    bars = bars.last (std::min (count, bars.size()));
    for (const auto& bar : bars)
        sum += bar.close;
    return bars.empty() ? 0 : dropRoundingErrors (sum / static_cast<double> (bars.size()));
}

// The value in the middle if all are put in order, or the average of the two in the middle. NaN if there are none.
inline double medianOf (std::vector<double> values)
{
    if (values.empty())
        return std::nan ("");
    const auto middle = values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2);
    std::ranges::nth_element (values, middle);
    const bool isSingle = values.size() % 2 != 0;
    return isSingle ? *middle : (*std::max_element (values.begin(), middle) + *middle) / 2;
}
} // namespace market
