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

// Makes empty buckets for prices from the lowest to the highest, which are bucketWidth apart. False if a price is missing.
bool Winner_Calc::layOutBuckets (std::span<const v1::HisQuote> bars)
{
    lowestPrice = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    const double highestPrice = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high;
    if (! std::isfinite (highestPrice - lowestPrice))
        return false;
    bucketWidth = std::max ((highestPrice - lowestPrice) / (bucketCount - 2), smallestWidth);            // one bucket stays free above them
    holdings.fill (0);
    totalHoldings = 0;
    firstUsed = bucketCount - 1;                      // none is used yet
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
    // A low between two buckets counts for the upper one, unless it is hardly above the lower one.
    const int first = toBucket ((bar.low - lowestPrice) / bucketWidth + 0.9);
    const int bucketsOfBar = std::max (toBucket ((bar.high - bar.low) / bucketWidth), 1);
    const int last = std::min (first + bucketsOfBar, bucketCount) - 1;
    for (int k = first; k <= last; ++k)
        holdings[static_cast<size_t> (k)] += turnover / bucketsOfBar;
    totalHoldings += turnover;
    firstUsed = std::min (firstUsed, first);
    lastUsed = std::max (lastUsed, last);
}

// Which part of the holdings, 0 to 1, was bought up to this price and so has won. Exactly 1 only if the price reaches the highest of all holdings.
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

// The price below which this part of the holdings was bought. To find it quickly, we begin at the nearer end: the lowest price or the highest.
double Winner_Calc::getCost (double percent) const
{
    const double percentBelow = percent >= smallestPercent ? std::min (percent, largestPercent) : smallestPercent;
    if (percentBelow <= 50)
        return getPriceOfHoldings (percentBelow / 100 * totalHoldings, firstUsed, 1);
    return getPriceOfHoldings ((100 - percentBelow) / 100 * totalHoldings, lastUsed, -1);
}

// Adds up the holdings bucket by bucket, upwards (step 1) or downwards (step -1), and gives the price at which they reach the target.
double Winner_Calc::getPriceOfHoldings (double target, int firstBucket, int step) const
{
    double sum = 0;
    int bucket = firstBucket;
    for (; bucket >= firstUsed && bucket <= lastUsed; bucket += step)
    {
        const double inBucket = holdings[static_cast<size_t> (bucket)];
        sum += inBucket;
        if (sum > target)
        {
            // The price lies between this bucket and the one before, nearer to that one the less of this bucket was needed.
            const double unneededPart = inBucket < smallestNonZero ? 0 : (sum - target) / inBucket;
            return getPrice (bucket - step * unneededPart);
        }
    }
    return getPrice (bucket);                         // all buckets were needed
}
