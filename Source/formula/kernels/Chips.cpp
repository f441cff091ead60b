#include "formula/kernels/Chips.h"

#include <algorithm>

namespace {

// In single precision.
constexpr double smallestStep = 0.01f, largestTurnover = 0.99f, largestWinner = 0.9999f, smallestPercent = 0.0001f, largestPercent = 99.99f;

}

int Winner_Calc::calculate (Question question, double capital, std::span<const v1::HisQuote> bars, const KernelInput& argument,
                            double* out)
{
    if (bars.empty())
        return -1;
    if (! (capital >= 1))                             // not known: the trading of about a year takes its place
    {
        capital = 0;
        for (const auto& bar : bars.last (std::min<size_t> (bars.size(), 220)))
            capital += static_cast<double> (bar.volume) / 100;
    }

    base = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    const double top = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high;
    if (! std::isfinite (top - base))
        return -1;
    step = std::max ((top - base) / 499, smallestStep);
    buckets.fill (0);
    lowest = bucketCount - 1;
    highest = 0;
    total = 0;

    const auto getBucket = [] (double position) { return position > 0 ? static_cast<int> (std::min (position, bucketCount - 1.0)) : 0; };
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const auto& bar = bars[i];
        const double turnover = capital > 0 ? std::clamp (static_cast<double> (bar.volume) / capital, 0.0, largestTurnover) : 0;
        for (int k = lowest; k <= highest; ++k)
            buckets[static_cast<size_t> (k)] *= 1 - turnover;
        total *= 1 - turnover;

        const int first = getBucket ((bar.low - base) / step + 0.9);
        const int width = std::max (getBucket ((bar.high - bar.low) / step), 1), last = std::min (first + width, bucketCount) - 1;
        lowest = std::min (lowest, first);
        highest = std::max (highest, last);
        for (int k = first; k <= last; ++k)
            buckets[static_cast<size_t> (k)] += turnover / width;
        total += turnover;

        if (argument.values != nullptr && static_cast<int> (i) < argument.first)
            continue;
        const double value = argument.values != nullptr ? argument.values[i] : argument.number;
        out[i] = question == Question::cost ? getCost (value) : getWinner (value);
    }
    return argument.values != nullptr ? argument.first : 0;
}

double Winner_Calc::getWinner (double price) const
{
    if (total < smallest)
        return 1;
    if (! (price >= base))
        return 0;
    const double position = (price - base) / step;
    if (position >= highest)
        return 1;
    double sum = 0;
    for (int k = lowest; k <= static_cast<int> (position); ++k)
        sum += buckets[static_cast<size_t> (k)];
    return std::min (sum / total, largestWinner);
}

// The search starts from the nearer end.
double Winner_Calc::getCost (double percent) const
{
    percent = percent >= smallestPercent ? std::min (percent, largestPercent) : smallestPercent;
    const bool upwards = percent <= 50;
    const double target = (upwards ? percent : 100 - percent) / 100 * total;
    const int direction = upwards ? 1 : -1;
    double sum = 0;
    for (int k = upwards ? lowest : highest; k >= lowest && k <= highest; k += direction)
    {
        const double bucket = buckets[static_cast<size_t> (k)];
        sum += bucket;
        if (sum > target)
            return (k - direction * (bucket < smallest ? 0 : (sum - target) / bucket)) * step + base;
    }
    return (upwards ? highest + 1 : lowest - 1) * step + base;
}
