// Sums of prices differ in their last digits by the order of adding, and so would averages that are equal: lines would cross while
// the price stands still.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include <dvex/records.h>

namespace market
{
inline double dropRounding (double value) { return std::round (value * 1e8) / 1e8; }        // of prices in yuan, and of parts

// Of the last closes, as many as there are. One alone can be compared with it, too.
inline double averageClose (std::span<const v1::HisQuote> bars, size_t count)
{
    double sum = 0;
    bars = bars.last (std::min (count, bars.size()));
    for (const auto& bar : bars)
        sum += bar.close;
    return bars.empty() ? 0 : dropRounding (sum / static_cast<double> (bars.size()));
}
} // namespace market
