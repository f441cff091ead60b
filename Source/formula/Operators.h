// The operators of the formula language between two values.
#pragma once

#include "formula/Instruction.h"
#include "formula/kernels/Kernels.h"

inline double toNumber (bool value) { return value ? 1.0 : 0.0; }
// Numbers that differ by less than this count as equal.
constexpr double leastDifference = 0.000001;
inline bool isEqual (double a, double b) { return std::abs (a - b) < leastDifference; }
inline bool isDifferent (double a, double b) { return std::abs (a - b) >= leastDifference; }
inline bool isGreater (double a, double b) { return a >= b + leastDifference; }
inline bool isGreaterOrEqual (double a, double b) { return a > b - leastDifference; }
inline bool isSmaller (double a, double b) { return a <= b - leastDifference; }
inline bool isSmallerOrEqual (double a, double b) { return a < b + leastDifference; }
inline bool isAboveZero (double value) { return value > leastDifference; }
inline double divideOrZero (double dividend, double divisor)
{
    const double quotient = dividend / divisor;
    return std::abs (divisor) <= leastDifference ? 0.0 : quotient;
}

// Calls `visit` with the function that computes an operator, such as a + b for opAdd.
template <typename Visit> auto withOperator (int operation, Visit visit)
{
    switch (operation)
    {
        case opAdd:          return visit ([] (double a, double b) { return a + b; });
        case opSubtract:     return visit ([] (double a, double b) { return a - b; });
        case opMultiply:     return visit ([] (double a, double b) { return a * b; });
        case opDivide:       return visit ([] (double a, double b) { return divideOrZero (a, b); });
        case opEqual:        return visit ([] (double a, double b) { return toNumber (isEqual (a, b)); });
        case opNotEqual:     return visit ([] (double a, double b) { return toNumber (isDifferent (a, b)); });
        case opGreater:      return visit ([] (double a, double b) { return toNumber (isGreater (a, b)); });
        case opGreaterEqual: return visit ([] (double a, double b) { return toNumber (isGreaterOrEqual (a, b)); });
        case opLess:         return visit ([] (double a, double b) { return toNumber (isSmaller (a, b)); });
        case opLessEqual:    return visit ([] (double a, double b) { return toNumber (isSmallerOrEqual (a, b)); });
        case opAnd:          return visit ([] (double a, double b) { return toNumber (isAboveZero (a) && isAboveZero (b)); });
        case opOr: default:  return visit ([] (double a, double b) { return toNumber (isAboveZero (a) || isAboveZero (b)); });
    }
}

// Computes an operator for each bar from first on. Where a series is null, its number takes its place.
void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber, double* out, int first, int count);
