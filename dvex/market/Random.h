// Numbers that follow from a seed. They are the same on every machine, as the mathematics library is never used.
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

namespace market
{
// Turns a number into another one that looks random, but is always the same for this number. The method is that of SplitMix64.
constexpr uint64_t randomBits (uint64_t number)
{
    number ^= number >> 30;
    number *= 0xbf58476d1ce4e5b9u;
    number ^= number >> 27;
    number *= 0x94d049bb133111ebu;
    return number ^ (number >> 31);
}
// Mixes two or three numbers. Whoever draws several random numbers with the same key names the subject of each, so that they have nothing in common.
constexpr uint64_t randomBits (uint64_t a, uint64_t b) { return randomBits (a * 0x9e3779b97f4a7c15u + randomBits (b + 0x632be59bd9b4e019u)); }
constexpr uint64_t randomBits (uint64_t key, uint64_t subject, uint64_t c) { return randomBits (randomBits (key, subject), c); }

// Turns a text into a number that looks random, but is always the same for this text. The method is FNV-1a.
constexpr uint64_t hashText (std::string_view text)
{
    uint64_t hash = 0xcbf29ce484222325u;
    for (const char c : text)
        hash = (hash ^ static_cast<uint8_t> (c)) * 0x100000001b3u;
    return randomBits (hash);
}

// Turns random bits into a number from 0 up to 1, but never 1 itself.
constexpr double randomFraction (uint64_t bits) { return static_cast<double> (bits >> 11) * (1.0 / 9007199254740992.0); }

// Turns random bits into a number that is mostly near 0, and seldom far above or below it (a normal distribution).
// Its standard deviation is 1: two of three such numbers lie between -1 and 1.
// The sum of four random numbers that are each spread evenly comes close to that.
constexpr double randomNormal (uint64_t bits)
{
    // Each of the four numbers has 16 bits, and lies between 0 and 0xffff.
    const auto sum = (bits & 0xffff) + ((bits >> 16) & 0xffff) + ((bits >> 32) & 0xffff) + (bits >> 48);

    // The standard deviation of the sum is 0x10000 / sqrt (3), so the inverse of that makes it 1.
    constexpr double average = 4 * (0xffff / 2.0), squareRootOf3 = 1.7320508075688772, scale = squareRootOf3 / 0x10000;
    return (static_cast<double> (sum) - average) * scale;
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

constexpr int64_t roundToInteger (double x) { return static_cast<int64_t> (x + (x < 0 ? -0.5 : 0.5)); }
constexpr double  powerOf2 (int64_t exponent) { return std::bit_cast<double> (static_cast<uint64_t> (exponent + 1023) << 52); }

// e to the power of a number near 0, by the power series 1 + x + x^2 / 2! + x^3 / 3! and so on, until x^7 / 7!.
constexpr double exponentialNearZero (double x)
{
    const double x2 = x * x, x4 = x2 * x2;
    const double terms2And3 = x2 * (1.0 / 2 + x * (1.0 / 6));
    const double terms4To7 = x4 * ((1.0 / 24 + x * (1.0 / 120)) + x2 * (1.0 / 720 + x * (1.0 / 5040)));
    return 1 + x + terms2And3 + terms4To7;
}

// e to the power of x, the same on every machine.
constexpr double exponential (double x)
{
    constexpr double largest = 700, ln2 = 0.6931471805599453;
    if (x < -largest)
        return 0;
    if (x > largest)
        x = largest;
    const auto exponent = roundToInteger (x * (1 / ln2));
    const double rest = x - static_cast<double> (exponent) * ln2;
    return exponentialNearZero (rest) * powerOf2 (exponent);
}

// A number from 0 to 1 that changes smoothly from day to day: every `period` days it reaches a new random value.
constexpr double smoothFraction (uint64_t key, uint64_t subject, int day, int period)
{
    const auto latestValue = static_cast<uint64_t> (day / period);
    const double from = randomFraction (key, subject, latestValue), to = randomFraction (key, subject, latestValue + 1);
    const double elapsed = (day % period) / static_cast<double> (period);        // part of the period
    const double easedElapsed = elapsed * elapsed * (3 - 2 * elapsed);           // begins and ends slowly
    return from + (to - from) * easedElapsed;
}

// A number from 0 to 1 for each trading day. It moves slowly within half a year (110 trading days), and a little within weeks and days.
constexpr double slowlyChangingFraction (uint64_t key, uint64_t subject, int day)
{
    return 0.7 * smoothFraction (key, subject, day, 110)
         + 0.2 * smoothFraction (key, subject + 0x100, day, 17)              // another `subject` gives other random numbers
         + 0.08 * smoothFraction (key, subject + 0x200, day, 4)
         + 0.02 * randomFraction (key, subject + 0x300, static_cast<uint64_t> (day));
}

} // namespace market
