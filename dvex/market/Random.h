// Numbers that follow from a seed: the same on every machine, process and optimisation level. Only additions,
// multiplications, divisions and integer arithmetic are used, never the mathematics library.
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

namespace market
{
// Turns a number into another one that looks random, but is always the same for it.
constexpr uint64_t randomBits (uint64_t a)
{
    a ^= a >> 30;
    a *= 0xbf58476d1ce4e5b9u;
    a ^= a >> 27;
    a *= 0x94d049bb133111ebu;
    return a ^ (a >> 31);
}
// One such number of two or three. Whoever draws several with the same key names the subject of each, so that they have nothing in common.
constexpr uint64_t randomBits (uint64_t a, uint64_t b) { return randomBits (a * 0x9e3779b97f4a7c15u + randomBits (b + 0x632be59bd9b4e019u)); }
constexpr uint64_t randomBits (uint64_t key, uint64_t subject, uint64_t c) { return randomBits (randomBits (key, subject), c); }

// A number that looks random, and is always the same for a text. The method is FNV-1a.
constexpr uint64_t hashText (std::string_view text)
{
    uint64_t hash = 0xcbf29ce484222325u;
    for (const char c : text)
        hash = (hash ^ static_cast<uint8_t> (c)) * 0x100000001b3u;
    return randomBits (hash);
}

// Turns random bits into a number from 0 up to 1, but never 1 itself.
constexpr double randomFraction (uint64_t bits) { return static_cast<double> (bits >> 11) * (1.0 / 9007199254740992.0); }

// Turns random bits into a number around 0, mostly a small one, never beyond 3.47. Its standard deviation is 1. Sums of four numbers are like that.
constexpr double randomNormal (uint64_t bits)
{
    const auto sum = (bits & 0xffff) + ((bits >> 16) & 0xffff) + ((bits >> 32) & 0xffff) + (bits >> 48);
    constexpr double averageSum = 131070, deviationsPerStep = 1.7320508075688772 / 65536.0;
    return (static_cast<double> (sum) - averageSum) * deviationsPerStep;
}

// The same for two or three numbers, from which `randomBits` makes the bits.
constexpr double randomFraction (uint64_t key, uint64_t subject) { return randomFraction (randomBits (key, subject)); }
constexpr double randomFraction (uint64_t key, uint64_t subject, uint64_t c) { return randomFraction (randomBits (key, subject, c)); }
constexpr double randomNormal (uint64_t key, uint64_t subject) { return randomNormal (randomBits (key, subject)); }
constexpr double randomNormal (uint64_t key, uint64_t subject, uint64_t c) { return randomNormal (randomBits (key, subject, c)); }

class Random
{
public:
    constexpr explicit Random (uint64_t seed) : state (seed) {}

    constexpr uint64_t next() { return randomBits (state += 0x9e3779b97f4a7c15u); }
    constexpr double   fraction() { return randomFraction (next()); }
    constexpr double   normal() { return randomNormal (next()); }
    constexpr int      below (int count) { return static_cast<int> ((next() >> 32) * static_cast<uint64_t> (count) >> 32); }

private:
    uint64_t state;
};

// e to the power of x, to eight digits, the same on every machine: 2^n * e^rest, where a short series is enough for the small rest.
constexpr double exponential (double x)
{
    constexpr double ln2 = 0.6931471805599453, largest = 700;            // beyond that, a double has no room for the result
    if (x < -largest)
        return 0;
    if (x > largest)
        x = largest;
    const auto n = static_cast<int64_t> (x * (1 / ln2) + (x < 0 ? -0.5 : 0.5));
    const double rest = x - static_cast<double> (n) * ln2, square = rest * rest;
    const double series = 1 + rest + square * (1.0 / 2 + rest * (1.0 / 6)) + square * square
        * ((1.0 / 24 + rest * (1.0 / 120)) + square * (1.0 / 720 + rest * (1.0 / 5040)));
    const double twoToTheN = std::bit_cast<double> (static_cast<uint64_t> (n + 1023) << 52);     // a double keeps its exponent there
    return series * twoToTheN;
}

// A number between 0 and 1 that changes smoothly from day to day. Every `length` days it reaches a new random value.
constexpr double smoothFraction (uint64_t key, uint64_t subject, int day, int length)
{
    const auto stretch = static_cast<uint64_t> (day / length);
    const double part = (day % length) / static_cast<double> (length), smoothPart = part * part * (3 - 2 * part);
    const double from = randomFraction (key, subject, stretch), to = randomFraction (key, subject, stretch + 1);
    return from + (to - from) * smoothPart;
}

// A number between 0 and 1 that wanders from day to day: slowly over half a year, and a little within weeks and days.
constexpr double slowlyChangingFraction (uint64_t key, uint64_t subject, int day)
{
    return 0.7 * smoothFraction (key, subject, day, 110)
         + 0.2 * smoothFraction (key, subject + 0x100, day, 17)
         + 0.08 * smoothFraction (key, subject + 0x200, day, 4)
         + 0.02 * randomFraction (key, subject + 0x300, static_cast<uint64_t> (day));
}

} // namespace market
