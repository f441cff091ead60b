// The operators of the formula language between two values.
#pragma once

#include "formula/Instruction.h"
#include "formula/kernels/Kernels.h"

// Calls visit with the function of an operator.
template <typename Visit> auto withOperator (int operation, Visit visit)
{
    constexpr double epsilon = 0.000001;
    const auto toNumber = [] (bool value) { return value ? 1.0 : 0.0; };
    switch (operation)
    {
        case opAdd:          return visit ([] (double l, double r) { return l + r; });
        case opSubtract:     return visit ([] (double l, double r) { return l - r; });
        case opMultiply:     return visit ([] (double l, double r) { return l * r; });
        case opDivide:
            return visit ([] (double l, double r)
            {
                const double quotient = l / r;
                return std::abs (r) <= epsilon ? 0.0 : quotient;
            });
        case opEqual:        return visit ([=] (double l, double r) { return toNumber (std::abs (l - r) < epsilon); });
        case opNotEqual:     return visit ([=] (double l, double r) { return toNumber (std::abs (l - r) >= epsilon); });
        case opGreater:      return visit ([=] (double l, double r) { return toNumber (l >= r + epsilon); });
        case opGreaterEqual: return visit ([=] (double l, double r) { return toNumber (l > r - epsilon); });
        case opLess:         return visit ([=] (double l, double r) { return toNumber (l <= r - epsilon); });
        case opLessEqual:    return visit ([=] (double l, double r) { return toNumber (l < r + epsilon); });
        case opAnd:          return visit ([=] (double l, double r) { return toNumber (l > epsilon && r > epsilon); });
        case opOr:
        default:             return visit ([=] (double l, double r) { return toNumber (l > epsilon || r > epsilon); });
    }
}

// Over two series, or a series and a number in the place of one that is null.
void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber, double* out, int first, int count);
