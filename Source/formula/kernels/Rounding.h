// Sums depend on the order of adding in their last digits, and so would every comparison of two averages that are equal.
#pragma once

#include <cmath>

// A sum or average as the decimal that it is: of prices, exactly the number that the same price is. 12 to 14 digits are left.
inline double dropRounding (double value)
{
    constexpr double wholeNumbers = 6755399441055744.0;                  // so large that nothing behind the point is left
    const double size = std::abs (value);
    double scale = 1e14;                                                 // one choice after the other needs no branches
    scale = size >= 1 ? 1e12 : scale;
    scale = size >= 1e2 ? 1e10 : scale;
    scale = size >= 1e4 ? 1e8 : scale;
    scale = size >= 1e6 ? 1e6 : scale;
    scale = size >= 1e8 ? 1e4 : scale;
    scale = size >= 1e10 ? 1e2 : scale;
    const double decimal = (value * scale + wholeNumbers - wholeNumbers) / scale;
    return size >= 1e-3 && size < 1e12 ? decimal : value;
}

// The same for an average, which also equals values that are no decimals: it is exactly the newest when it can't be told from it.
inline double dropRounding (double average, double newest)
{
    const double decimal = dropRounding (average);
    return std::abs (average - newest) < 1e-13 * std::abs (average) ? newest : decimal;
}
