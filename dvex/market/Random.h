// Numbers that follow from a seed: the same on every machine, process and optimisation level. Only additions,
// multiplications, divisions and integer arithmetic are used, never the mathematics library.
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

namespace market
{
// A well mixed number for up to three numbers. A constant among them, such as 0xe7, only keeps this use of a key apart from others.
constexpr uint64_t mix (uint64_t a)
{
    a ^= a >> 30;
    a *= 0xbf58476d1ce4e5b9u;
    a ^= a >> 27;
    a *= 0x94d049bb133111ebu;
    return a ^ (a >> 31);
}
constexpr uint64_t mix (uint64_t a, uint64_t b) { return mix (a * 0x9e3779b97f4a7c15u + mix (b + 0x632be59bd9b4e019u)); }
constexpr uint64_t mix (uint64_t a, uint64_t b, uint64_t c) { return mix (mix (a, b), c); }

constexpr uint64_t hashText (std::string_view text)
{
    uint64_t hash = 0xcbf29ce484222325u;
    for (const char c : text)
        hash = (hash ^ static_cast<uint8_t> (c)) * 0x100000001b3u;
    return mix (hash);
}

// 0 <= result < 1
constexpr double unitOf (uint64_t bits) { return static_cast<double> (bits >> 11) * (1.0 / 9007199254740992.0); }

// Bell-shaped with deviation 1, never beyond 3.47: the sum of the number's four parts.
constexpr double bellOf (uint64_t bits)
{
    const auto sum = (bits & 0xffff) + ((bits >> 16) & 0xffff) + ((bits >> 32) & 0xffff) + (bits >> 48);
    return (static_cast<double> (sum) - 131070.0) * (1.7320508075688772 / 65536.0);
}

class Random
{
public:
    constexpr explicit Random (uint64_t seed) : state (seed) {}

    constexpr uint64_t next() { return mix (state += 0x9e3779b97f4a7c15u); }
    constexpr double   unit() { return unitOf (next()); }
    constexpr double   bell() { return bellOf (next()); }
    constexpr int      below (int count) { return static_cast<int> ((next() >> 32) * static_cast<uint64_t> (count) >> 32); }

private:
    uint64_t state;
};

// e to the power of x, to eight digits
constexpr double exponential (double x)
{
    constexpr double ln2 = 0.6931471805599453;
    if (x < -700)
        return 0;
    if (x > 700)
        x = 700;
    const auto n = static_cast<int64_t> (x * (1 / ln2) + (x < 0 ? -0.5 : 0.5));
    const double r = x - static_cast<double> (n) * ln2, square = r * r;
    const double sum = 1 + r + square * (1.0 / 2 + r * (1.0 / 6)) + square * square
        * ((1.0 / 24 + r * (1.0 / 120)) + square * (1.0 / 720 + r * (1.0 / 5040)));
    return sum * std::bit_cast<double> (static_cast<uint64_t> (n + 1023) << 52);
}

// Smooth between random knots, each `length` days apart.
constexpr double wave (uint64_t key, uint64_t subject, int day, int length)
{
    const auto knot = static_cast<uint64_t> (day / length);
    const double part = (day % length) / static_cast<double> (length), smooth = part * part * (3 - 2 * part);
    const double from = unitOf (mix (key, subject, knot)), to = unitOf (mix (key, subject, knot + 1));
    return from + (to - from) * smooth;
}

// Wanders between 0 and 1: over half a year, within weeks, and from day to day.
constexpr double wander (uint64_t key, uint64_t subject, int day)
{
    return 0.7 * wave (key, subject, day, 110) + 0.2 * wave (key, subject + 0x100, day, 17) + 0.08 * wave (key, subject + 0x200, day, 4)
         + 0.02 * unitOf (mix (key, subject + 0x300, static_cast<uint64_t> (day)));
}

} // namespace market
