// The operators of the formula language between two values.
#pragma once

#include "formula/Instruction.h"
#include "formula/kernels/Kernels.h"

inline double divideOrZero (double dividend, double divisor)
{
    const double quotient = dividend / divisor;
    return std::abs (divisor) <= 0.000001 ? 0.0 : quotient;
}

// Calls visit with the function that computes an operator. Numbers that differ by less than the tolerance count as equal.
template <typename Visit> auto withOperator (int operation, Visit visit)
{
    constexpr double tolerance = 0.000001;
    const auto toNumber = [] (bool value) { return value ? 1.0 : 0.0; };
    switch (operation)
    {
        case opAdd:          return visit ([] (double a, double b) { return a + b; });
        case opSubtract:     return visit ([] (double a, double b) { return a - b; });
        case opMultiply:     return visit ([] (double a, double b) { return a * b; });
        case opDivide:       return visit ([] (double a, double b) { return divideOrZero (a, b); });
        case opEqual:        return visit ([=] (double a, double b) { return toNumber (std::abs (a - b) < tolerance); });
        case opNotEqual:     return visit ([=] (double a, double b) { return toNumber (std::abs (a - b) >= tolerance); });
        case opGreater:      return visit ([=] (double a, double b) { return toNumber (a >= b + tolerance); });
        case opGreaterEqual: return visit ([=] (double a, double b) { return toNumber (a > b - tolerance); });
        case opLess:         return visit ([=] (double a, double b) { return toNumber (a <= b - tolerance); });
        case opLessEqual:    return visit ([=] (double a, double b) { return toNumber (a < b + tolerance); });
        case opAnd:          return visit ([=] (double a, double b) { return toNumber (a > tolerance && b > tolerance); });
        default:             return visit ([=] (double a, double b) { return toNumber (a > tolerance || b > tolerance); });         // opOr
    }
}

// Computes an operator for each bar from first on. Where a series is null, its number takes its place.
void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber, double* out, int first, int count);
