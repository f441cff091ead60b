// How the traded shares of a security are spread over prices, bar by bar: COST and WINNER.
#pragma once

#include "formula/kernels/Kernels.h"

#include <array>

class Winner_Calc
{
public:
    enum class Question { cost, winner };

    // argument: one value per bar, or a number. Gives the index of the first valid result.
    int calculate (Question question, double capital, std::span<const v1::HisQuote> bars, const KernelInput& argument, double* out);

private:
    double getCost (double percent) const;
    double getWinner (double price) const;

    static constexpr int bucketCount = 501;
    std::array<double, bucketCount> buckets {};       // holdings by price
    double base = 0, step = 0, total = 0;
    int lowest = 0, highest = 0;                      // buckets in use
};
