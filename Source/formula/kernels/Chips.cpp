#include "formula/kernels/Chips.h"

#include <algorithm>

namespace {

// Single precision: with more digits, results would change in their last ones.
constexpr double smallestWidth = 0.01f, largestTurnover = 0.99f, largestWinner = 0.9999f, smallestPercent = 0.0001f, largestPercent = 99.99f;

// Stands for the number of shares where it isn't known: a hundredth of what was traded in about a year.
double estimateCapital (std::span<const v1::HisQuote> bars)
{
    double capital = 0;
    for (const auto& bar : bars.last (std::min<size_t> (bars.size(), 220)))
        capital += static_cast<double> (bar.volume) / 100;
    return capital;
}

}

// COST and WINNER: adds the trades bar by bar, and asks after each bar who holds shares at which price.
// capital: the number of shares. Returns the index of the first valid result.
int Winner_Calc::calculate (Question question, double capital, std::span<const v1::HisQuote> bars, const KernelInput& argument,
                            double* out)
{
    if (bars.empty() || ! layOutBuckets (bars))
        return noResult;
    const double shares = capital >= 1 ? capital : estimateCapital (bars);
    const bool isSeries = argument.values != nullptr;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        addTrades (bars[i], shares);
        if (isSeries && static_cast<int> (i) < argument.firstValid)
            continue;
        const double value = isSeries ? argument.values[i] : argument.number;
        out[i] = question == Question::cost ? getCost (value) : getWinner (value);
    }
    return isSeries ? argument.firstValid : 0;
}

// Divides the range of prices from the lowest to the highest into empty buckets. False if a price is missing.
bool Winner_Calc::layOutBuckets (std::span<const v1::HisQuote> bars)
{
    lowestPrice = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    const double highestPrice = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high;
    if (! std::isfinite (highestPrice - lowestPrice))
        return false;
    bucketWidth = std::max ((highestPrice - lowestPrice) / (bucketCount - 2), smallestWidth);
    holdings.fill (0);
    totalHoldings = 0;
    firstUsed = bucketCount - 1;
    lastUsed = 0;
    return true;
}

// The shares traded at a bar change their holders: all former holdings shrink by that part, which is spread evenly over the prices of the bar.
void Winner_Calc::addTrades (const v1::HisQuote& bar, double capital)
{
    const double turnover = capital > 0 ? std::clamp (static_cast<double> (bar.volume) / capital, 0.0, largestTurnover) : 0;
    for (int k = firstUsed; k <= lastUsed; ++k)
        holdings[static_cast<size_t> (k)] *= 1 - turnover;
    totalHoldings *= 1 - turnover;

    const auto toBucket = [] (double position) { return position > 0 ? static_cast<int> (std::min (position, bucketCount - 1.0)) : 0; };
    const int first = toBucket ((bar.low - lowestPrice) / bucketWidth + 0.9);
    const int bucketsOfBar = std::max (toBucket ((bar.high - bar.low) / bucketWidth), 1), last = std::min (first + bucketsOfBar, bucketCount) - 1;
    firstUsed = std::min (firstUsed, first);
    lastUsed = std::max (lastUsed, last);
    for (int k = first; k <= last; ++k)
        holdings[static_cast<size_t> (k)] += turnover / bucketsOfBar;
    totalHoldings += turnover;
}

// Which part of the holdings, 0 to 1, was bought below this price and so has won. Exactly 1 only for prices above all holdings.
double Winner_Calc::getWinner (double price) const
{
    if (totalHoldings < smallestNonZero)
        return 1;
    if (! (price >= lowestPrice))
        return 0;
    const double bucket = (price - lowestPrice) / bucketWidth;
    if (bucket >= lastUsed)
        return 1;
    double holdingsBelow = 0;
    for (int k = firstUsed; k <= static_cast<int> (bucket); ++k)
        holdingsBelow += holdings[static_cast<size_t> (k)];
    return std::min (holdingsBelow / totalHoldings, largestWinner);
}

// The price below which this part of the holdings was bought. Adds up the buckets from the nearer end until they hold enough: upwards from the lowest
// price, or downwards from the highest. In the last bucket we go back by the part of it that wasn't needed.
double Winner_Calc::getCost (double percent) const
{
    const double limitedPercent = percent >= smallestPercent ? std::min (percent, largestPercent) : smallestPercent;
    const bool isUpwards = limitedPercent <= 50;
    const double target = (isUpwards ? limitedPercent : 100 - limitedPercent) / 100 * totalHoldings;
    const int direction = isUpwards ? 1 : -1;
    double sum = 0;
    for (int k = isUpwards ? firstUsed : lastUsed; k >= firstUsed && k <= lastUsed; k += direction)
    {
        const double inBucket = holdings[static_cast<size_t> (k)];
        sum += inBucket;
        if (sum > target)
        {
            const double unneededPart = inBucket < smallestNonZero ? 0 : (sum - target) / inBucket;
            return (k - direction * unneededPart) * bucketWidth + lowestPrice;
        }
    }
    return (isUpwards ? lastUsed + 1 : firstUsed - 1) * bucketWidth + lowestPrice;
}
