#include "formula/kernels/Chips.h"

#include <algorithm>

namespace {

// Single precision: with more digits, results would change in their last ones.
constexpr double smallestWidth = 0.01f, largestTurnover = 0.99f, nearlyAll = 0.9999f, smallestPercent = 0.0001f, largestPercent = 99.99f;

// Guesses how many shares of a security exist, as if each of them had been traded 100 times in the last 220 bars.
double estimateShareCount (std::span<const v1::HisQuote> bars)
{
    double shareCount = 0;
    for (const auto& bar : bars.last (std::min<size_t> (bars.size(), 220)))
        shareCount += static_cast<double> (bar.volume) / 100;
    return shareCount;
}

double getTradedPart (double volume, double shareCount) { return shareCount > 0 ? std::clamp (volume / shareCount, 0.0, largestTurnover) : 0; }

}

// COST: computes for each bar the price below which `argument` percent of all shares were bought. WINNER: the part bought below the price `argument`.
int Winner_Calc::calculate (Question question, double shareCount, std::span<const v1::HisQuote> bars, const KernelInput& argument, double* out)
{
    if (bars.empty() || ! layOutBuckets (bars))
        return noResult;
    const double allShares = shareCount >= 1 ? shareCount : estimateShareCount (bars);
    for (int bar = 0; bar < static_cast<int> (bars.size()); ++bar)
    {
        addTrades (bars[static_cast<size_t> (bar)], allShares);
        if (bar < argument.firstValid)
            continue;
        const double value = getValue (argument, bar);
        out[bar] = question == Question::cost ? getCost (value) : getWinner (value);
    }
    return argument.firstValid;
}

// Divides the range from the lowest to the highest price into equal steps (buckets), which are empty at first. False if the range isn't finite.
bool Winner_Calc::layOutBuckets (std::span<const v1::HisQuote> bars)
{
    lowestPrice = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    const double highestPrice = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high, range = highestPrice - lowestPrice;
    if (! std::isfinite (range))
        return false;
    bucketWidth = std::max (range / (bucketCount - 1), smallestWidth);
    emptyBuckets();
    return true;
}

// The lowest bucket whose price isn't below this one. If only a tenth of a bucket is missing, that still counts as the same price.
int Winner_Calc::findBucketFrom (double price) const { return toWholeBuckets ((price - lowestPrice) / bucketWidth + 0.9); }

// Updates `holdings`, which tells at which prices shares were bought. Every owner sells the same part of his, and the buyers pay this bar's prices.
void Winner_Calc::addTrades (const v1::HisQuote& bar, double shareCount)
{
    const double tradedPart = getTradedPart (static_cast<double> (bar.volume), shareCount), keptPart = 1 - tradedPart;
    for (int bucket = lowestUsedBucket; bucket <= highestUsedBucket; ++bucket)
        holdings[static_cast<size_t> (bucket)] *= keptPart;          // a bucket is a small range of prices
    totalHoldings *= keptPart;
    addHoldings (bar, tradedPart);
}

// Adds new holdings in equal parts to the buckets from the lowest price of a bar to its highest.
void Winner_Calc::addHoldings (const v1::HisQuote& bar, double newHoldings)
{
    const int first = findBucketFrom (bar.low);
    const int bucketsOfBar = std::max (toWholeBuckets ((bar.high - bar.low) / bucketWidth), 1);
    const int end = first + bucketsOfBar;             // at most bucketCount, as the last bucket is for the highest price of all bars
    for (int bucket = first; bucket < end; ++bucket)
        holdings[static_cast<size_t> (bucket)] += newHoldings / bucketsOfBar;
    totalHoldings += newHoldings;
    lowestUsedBucket = std::min (lowestUsedBucket, first);
    highestUsedBucket = std::max (highestUsedBucket, end - 1);
}

// WINNER: which part of all shares was bought at this price or below, from 0 to 1. It is 1 only if all were.
double Winner_Calc::getWinner (double price) const
{
    const double bucketOfPrice = (price - lowestPrice) / bucketWidth;
    if (areAllBoughtBelow (bucketOfPrice))            // also if no shares were traded yet, whatever the price is
        return 1;
    if (std::isnan (price) || price < lowestPrice)
        return 0;
    double boughtBelow = 0;
    for (int bucket = lowestUsedBucket; bucket <= static_cast<int> (bucketOfPrice); ++bucket)
        boughtBelow += holdings[static_cast<size_t> (bucket)];
    return std::min (boughtBelow / totalHoldings, nearlyAll);
}

// COST: the price below which so many percent of all shares were bought. The search starts at the nearer end.
double Winner_Calc::getCost (double percent) const
{
    const double percentBelow = std::min (std::max (smallestPercent, percent), largestPercent), percentAbove = 100 - percentBelow;
    if (percentBelow <= 50)
        return findPriceUpwards (percentBelow / 100 * totalHoldings);
    return findPriceDownwards (percentAbove / 100 * totalHoldings);
}

// Adds up the holdings from one price to the next, upwards (step 1) or downwards (step -1), and gives the price at which they reach the wanted sum.
double Winner_Calc::findPrice (double wantedSum, int firstBucket, int step) const
{
    double sum = 0;
    int bucket = firstBucket;
    for (; bucket >= lowestUsedBucket && bucket <= highestUsedBucket; bucket += step)
    {
        const double holdingsHere = holdings[static_cast<size_t> (bucket)];
        sum += holdingsHere;
        if (sum > wantedSum)
        {
            const double partTooMuch = (sum - wantedSum) / holdingsHere;         // the wanted sum was reached this part of a step earlier
            return getPrice (bucket - step * partTooMuch);
        }
    }
    return getPrice (bucket);                         // if all holdings are too few: the next price beyond them
}
