// The operators of the formula language between two values.
#pragma once

#include "formula/Instruction.h"
#include "formula/kernels/Kernels.h"

// Calls visit with the function that computes an operator, given by its opcode. So visit can run a loop that is compiled for this operator.
// Numbers that differ by less than epsilon count as equal, and a division by 0 gives 0.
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

// Computes an operator for each bar from first on. Where a series is null, its number takes its place.
void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber, double* out, int first, int count);
