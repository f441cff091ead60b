// How the traded shares of a security are spread over prices, bar by bar: COST and WINNER.
#pragma once

#include "formula/kernels/Kernels.h"

#include <array>

class Winner_Calc
{
public:
    enum class Question { cost, winner };
    int calculate (Question question, double shareCount, std::span<const v1::HisQuote> bars, const KernelInput& argument, double* out);

private:
    bool layOutBuckets (std::span<const v1::HisQuote> bars);
    void emptyBuckets() { holdings.fill (0); totalHoldings = 0; lowestUsedBucket = bucketCount; highestUsedBucket = -1; }
    void addTrades (const v1::HisQuote& bar, double shareCount);
    void addHoldings (const v1::HisQuote& bar, double newHoldings);
    static int toWholeBuckets (double buckets) { return buckets > 0 ? static_cast<int> (std::min (buckets, bucketCount - 1.0)) : 0; }
    int findBucketFrom (double price) const;
    double getCost (double percent) const;
    double findPrice (double wantedSum, int firstBucket, int step) const;
    double findPriceUpwards (double wantedSum) const { return findPrice (wantedSum, lowestUsedBucket, 1); }
    double findPriceDownwards (double wantedSum) const { return findPrice (wantedSum, highestUsedBucket, -1); }
    bool wasNothingTraded() const { return totalHoldings < smallestNonZero; }
    bool isUsed (int bucket) const { return bucket >= lowestUsedBucket && bucket <= highestUsedBucket; }
    double addUpHoldings (int lastBucket) const;
    double getWinner (double price) const;
    double getPrice (double bucket) const { return bucket * bucketWidth + lowestPrice; }

    static constexpr int bucketCount = 500;
    std::array<double, bucketCount> holdings {};      // each bucket stands for a price, see getPrice: which part of the shares was bought there
    double lowestPrice = 0, bucketWidth = 0;          // prices
    double totalHoldings = 0;
    int lowestUsedBucket = 0, highestUsedBucket = 0;  // with holdings
};
