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

// `holdings` estimates which part of all shares was bought at which price. This adds the trades of one bar,
// such as a day. It assumes that every owner sells the same part of his shares, and that buyers pay this bar's prices.
void Winner_Calc::addTrades (const v1::HisQuote& bar, double shareCount)
{
    const double tradedPart = getTradedPart (static_cast<double> (bar.volume), shareCount);
    const double keptPart = 1 - tradedPart;

    // The owners sell. Each bucket is a small range of prices, and holds what was bought there.
    for (int bucket = lowestUsedBucket; bucket <= highestUsedBucket; ++bucket)
        holdings[static_cast<size_t> (bucket)] *= keptPart;
    totalHoldings *= keptPart;

    // The buyers get what was sold.
    addHoldings (bar, tradedPart);
}

// `holdings` estimates which part of all shares was bought in each bucket, a small range of prices. This adds the part
// that was bought during one bar, such as a day. It is spread evenly from the bar's lowest price to its highest.
void Winner_Calc::addHoldings (const v1::HisQuote& bar, double newHoldings)
{
    // The bar fills at least one bucket, even if its price never moved.
    const int firstBucket = findBucketFrom (bar.low);
    const int bucketsOfBar = std::max (toWholeBuckets ((bar.high - bar.low) / bucketWidth), 1);

    // This bucket always exists, as the buckets reach up to the highest price of all bars.
    const int lastBucket = firstBucket + bucketsOfBar - 1;
    for (int bucket = firstBucket; bucket <= lastBucket; ++bucket)
        holdings[static_cast<size_t> (bucket)] += newHoldings / bucketsOfBar;
    totalHoldings += newHoldings;

    lowestUsedBucket = std::min (lowestUsedBucket, firstBucket);
    highestUsedBucket = std::max (highestUsedBucket, lastBucket);
}

// WINNER (price) in formulas: estimates which part of all shares, from 0 to 1, was bought at this price or below.
double Winner_Calc::getWinner (double price) const
{
    // Before the first trade, the result is 1.
    if (wasNothingTraded())
        return 1;

    // Each bucket holds what was bought in a small range of prices. Bucket 3, for example, stands for the price 3 bucket
    // widths above the lowest one. If `bucketOfPrice` is 3.5, the price lies between those of the buckets 3 and 4.
    const double bucketOfPrice = (price - lowestPrice) / bucketWidth;
    const bool wasNothingBoughtAbove = bucketOfPrice >= highestUsedBucket;
    if (wasNothingBoughtAbove)
        return 1;

    // A price that is no number (NaN) counts like one below all others.
    if (std::isnan (price) || price < lowestPrice)
        return 0;

    // Add up the buckets up to this price: for 3.5, those up to bucket 3. The result 1 is only for all shares, so the
    // sum stays a little below 1 here.
    return std::min (addUpHoldings (static_cast<int> (bucketOfPrice)) / totalHoldings, nearlyAll);
}

// Adds up what was bought in all buckets (small ranges of prices) up to this one.
double Winner_Calc::addUpHoldings (int lastBucket) const
{
    double sum = 0;
    for (int bucket = lowestUsedBucket; bucket <= lastBucket; ++bucket)
        sum += holdings[static_cast<size_t> (bucket)];
    return sum;
}

// COST: the price below which so many percent of all shares were bought. The search starts at the nearer end.
double Winner_Calc::getCost (double percent) const
{
    const double percentBelow = std::min (std::max (smallestPercent, percent), largestPercent), percentAbove = 100 - percentBelow;
    if (percentBelow <= 50)
        return findPriceUpwards (percentBelow / 100 * totalHoldings);
    return findPriceDownwards (percentAbove / 100 * totalHoldings);
}

// Finds the price at which a search has found `wantedSum`, a part of all shares. Each bucket holds the part that was
// bought in a small range of prices. The search goes upwards if `step` is 1, and downwards if `step` is -1.
double Winner_Calc::findPrice (double wantedSum, int firstBucket, int step) const
{
    double sum = 0;
    int bucket = firstBucket;
    for (; isUsed (bucket); bucket += step)
    {
        const double holdingsHere = holdings[static_cast<size_t> (bucket)];
        sum += holdingsHere;
        if (sum > wantedSum)
        {
            // Bucket 7, for example, stands for the price 7 bucket widths above the lowest one. If a quarter of what
            // the bucket holds was too much, the search went a quarter too far: the result is the price for 6.75 if the
            // search goes upwards, and for 7.25 if the search goes downwards.
            const double partTooMuch = (sum - wantedSum) / holdingsHere;
            return getPrice (bucket - step * partTooMuch);
        }
    }

    // All buckets together aren't enough, so the search ends just beyond them.
    return getPrice (bucket);
}
