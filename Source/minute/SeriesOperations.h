// Operations on value series, in the manner of the formula language: the minute chart's indicators are written in them.
// A series has one value per bar, oldest first; missingValue stands where there is none. Conditions are series of 1 and 0.
// Every operation gives a new series as long as its first operand; operands have the same length.
#pragma once

#include <cfloat>
#include <vector>

namespace minute_series
{
using Series = std::vector<double>;
inline constexpr double missingValue = -DBL_MAX;

size_t firstValidIndex (const Series& x);                // the size when there is none
Series seriesFill (size_t count, double value);

// Earlier bars. A period of 0 reaches back to the first value.
Series seriesRef (const Series& x, int bars);
Series seriesMA (const Series& x, int period);
Series seriesEMA (const Series& x, int period);
Series seriesSMA (const Series& x, int period);          // weight 1
Series seriesCumSum (const Series& x);
Series seriesCount (const Series& condition, int period);
Series seriesHighSoFar (const Series& x);
Series seriesLowSoFar (const Series& x);

// With a period for each bar
Series seriesHHV (const Series& x, const Series& periods);
Series seriesLLV (const Series& x, const Series& periods);
Series seriesHHVBars (const Series& x, const Series& periods);       // bars since the highest value
Series seriesStd (const Series& x, const Series& periods);           // of a sample
double seriesStdAll (const Series& x);                               // one figure, of the whole population

// Bars since the condition held, 1 where it does; bars in a row in which it holds
Series seriesBarsSince (const Series& condition);
Series seriesRunLength (const Series& condition);

// Bar by bar
Series seriesNot (const Series& condition);
Series seriesAbs (const Series& x);
Series seriesMaxWith (const Series& x, int least);
Series seriesAdd (const Series& a, const Series& b);
Series seriesAdd (const Series& a, double k);
Series seriesSub (const Series& a, const Series& b);
Series seriesMul (const Series& a, double k);
Series seriesDiv (const Series& a, const Series& b);                 // by 0: missing
Series seriesDiv (const Series& a, double k);
Series seriesGreater (const Series& a, const Series& b);
Series seriesGreater (const Series& a, double k);
Series seriesGreaterEqual (const Series& a, double k);
Series seriesLess (const Series& a, const Series& b);
Series seriesLess (const Series& a, double k);
Series seriesLessEqual (const Series& a, double k);
Series seriesEqual (const Series& a, const Series& b);               // within 0.000001
Series seriesEqual (const Series& a, double k);
Series seriesAnd (const Series& a, const Series& b);
Series seriesOr (const Series& a, const Series& b);
}
