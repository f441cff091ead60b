#include "formula/kernels/Chips.h"

#include <algorithm>

namespace {

// Single precision: with more digits, results would change in their last ones.
constexpr double smallestWidth = 0.01f, largestTurnover = 0.99f, nearlyAll = 0.9999f, smallestPercent = 0.0001f, largestPercent = 99.99f;

// Stands for a security's number of shares if that isn't known: a hundredth of the shares that were traded in the last 220 bars.
double estimateShareCount (std::span<const v1::HisQuote> bars)
{
    double shareCount = 0;
    for (const auto& bar : bars.last (std::min<size_t> (bars.size(), 220)))
        shareCount += static_cast<double> (bar.volume) / 100;
    return shareCount;
}

}

// Computes COST or WINNER at each bar, from the trades up to there. argument: a number, or a series with a value for each bar. shareCount: of the
// security; below 1 if it isn't known. Returns the index of the first valid result.
int Winner_Calc::calculate (Question question, double shareCount, std::span<const v1::HisQuote> bars, const KernelInput& argument, double* out)
{
    if (bars.empty() || ! layOutBuckets (bars))
        return noResult;
    const double knownOrEstimated = shareCount >= 1 ? shareCount : estimateShareCount (bars);
    const bool isSeries = argument.values != nullptr;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        addTrades (bars[i], knownOrEstimated);
        if (isSeries && static_cast<int> (i) < argument.firstValid)
            continue;
        const double value = isSeries ? argument.values[i] : argument.number;
        out[i] = question == Question::cost ? getCost (value) : getWinner (value);
    }
    return isSeries ? argument.firstValid : 0;
}

// Makes empty buckets for prices from the lowest of these bars to the highest. False if one of these two prices isn't a number.
bool Winner_Calc::layOutBuckets (std::span<const v1::HisQuote> bars)
{
    lowestPrice = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    const double highestPrice = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high;
    if (! std::isfinite (highestPrice - lowestPrice))
        return false;
    bucketWidth = std::max ((highestPrice - lowestPrice) / (bucketCount - 1), smallestWidth);
    holdings.fill (0);
    totalHoldings = 0;
    lowestBucket = bucketCount - 1;                   // the highest bucket lies below the lowest as long as all are empty
    highestBucket = 0;
    return true;
}

// The lowest bucket whose price isn't below this one. If only a tenth of a bucket is missing, that still counts as the same price.
int Winner_Calc::findBucketFrom (double price) const { return toWholeBuckets ((price - lowestPrice) / bucketWidth + 0.9); }

// The shares that were traded at a bar have new holders. So all former holdings shrink by the turnover, which is the traded part of all shares. New
// holdings of the same size are spread evenly over the prices of the bar.
void Winner_Calc::addTrades (const v1::HisQuote& bar, double shareCount)
{
    const double turnover = shareCount > 0 ? std::clamp (static_cast<double> (bar.volume) / shareCount, 0.0, largestTurnover) : 0;
    for (int k = lowestBucket; k <= highestBucket; ++k)
        holdings[static_cast<size_t> (k)] *= 1 - turnover;
    totalHoldings *= 1 - turnover;

    const int first = findBucketFrom (bar.low);
    const int bucketsOfBar = std::max (toWholeBuckets ((bar.high - bar.low) / bucketWidth), 1);
    const int last = std::min (first + bucketsOfBar, bucketCount) - 1;
    for (int k = first; k <= last; ++k)
        holdings[static_cast<size_t> (k)] += turnover / bucketsOfBar;
    totalHoldings += turnover;
    lowestBucket = std::min (lowestBucket, first);
    highestBucket = std::max (highestBucket, last);
}

// WINNER: which part of all holdings, 0 to 1, was bought at this price or below. The result is 1 only if all were, or if there are no holdings.
double Winner_Calc::getWinner (double price) const
{
    if (totalHoldings < smallestNonZero)
        return 1;
    if (std::isnan (price) || price < lowestPrice)
        return 0;
    const double bucket = (price - lowestPrice) / bucketWidth;
    if (bucket >= highestBucket)
        return 1;
    double holdingsBelow = 0;
    for (int k = lowestBucket; k <= static_cast<int> (bucket); ++k)
        holdingsBelow += holdings[static_cast<size_t> (k)];
    return std::min (holdingsBelow / totalHoldings, nearlyAll);
}

// COST: the price below which so many percent of all holdings were bought. We count from the lowest price or the highest, whichever is nearer.
double Winner_Calc::getCost (double percent) const
{
    const double percentBelow = percent >= smallestPercent ? std::min (percent, largestPercent) : smallestPercent;
    constexpr int upwards = 1, downwards = -1;
    if (percentBelow <= 50)
        return getPriceOfHoldings (percentBelow / 100 * totalHoldings, lowestBucket, upwards);
    return getPriceOfHoldings ((100 - percentBelow) / 100 * totalHoldings, highestBucket, downwards);
}

// Adds up the holdings bucket by bucket, upwards (step 1) or downwards (step -1), and gives the price at which they reach the target.
double Winner_Calc::getPriceOfHoldings (double target, int firstBucket, int step) const
{
    double sum = 0;
    int bucket = firstBucket;
    while (bucket >= lowestBucket && bucket <= highestBucket)
    {
        const double inBucket = holdings[static_cast<size_t> (bucket)];
        sum += inBucket;
        if (sum > target)
        {
            // The last bucket holds more than is missing to the target. So we go back towards the bucket before by the part that is too much.
            const double surplusPart = inBucket < smallestNonZero ? 0 : (sum - target) / inBucket;
            return getPrice (bucket - step * surplusPart);
        }
        bucket += step;
    }
    return getPrice (bucket);                         // nothing was traded yet, so there are no holdings
}
