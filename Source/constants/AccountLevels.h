// The level of an account says what it may use. It is a single bit: masks combine the levels that see a page or an indicator.
#pragma once

namespace account_levels
{
inline constexpr int visitor = 1, registered = 2, trial = 4;
inline constexpr int paid8 = 8, paid16 = 16, paid32 = 32, paid64 = 64, paid128 = 128;        // the paid ones are known by their number
}
