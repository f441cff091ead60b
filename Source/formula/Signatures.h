// What the functions of the formula language take and give, as far as the compiler checks it.
#pragma once

#include "formula/Instruction.h"

#include <span>

constexpr int variableInsteadOfValue = 0;             // no type: the argument names a variable

std::span<const uint8_t> getArgumentTypes (int functionId);           // masks of ValueType

constexpr int typeMismatch = 0;                       // no type: the arguments of a call don't go together
int getResultType (int functionId, std::span<const int> argumentTypes);
