// The days of each share. Most are made up from the seed of the exchange: a day is the same whenever it is asked for.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <vector>

#include "Directory.h"
#include "FixedHistory.h"
#include "Random.h"

namespace market
{
// What the whole numbers of a day stand for.
struct Units
{
    int stepsPerYuan = 100;               // by which prices move
    int sharesPerLot = 100;

    int     yuanToSteps (double price) const { return static_cast<int> (std::floor (price * stepsPerYuan + 0.5)); }
    double  priceToYuan (int steps) const { return steps / static_cast<double> (stepsPerYuan); }
    int64_t lotsToShares (int64_t lots) const { return lots * sharesPerLot; }
    double  amountToYuan (int64_t amount) const { return static_cast<double> (amount * sharesPerLot) / stepsPerYuan; }
    int64_t amountToWholeYuan (int64_t amount) const { return amount * sharesPerLot / stepsPerYuan; }
};

inline int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }                  // prices are positive
inline double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }  // halves are rounded up

// One trading day of one security. Prices count the smallest price step (0.01 or 0.001 yuan), volumes lots, amounts steps times lots.
struct DayBar
{
    int     day = -1;
    bool    traded = false;
    Units   units;
    int     previousClose = 0;            // on an ex-rights day, the reference price
    int     open = 0, high = 0, low = 0, close = 0;
    int64_t lots = 0, amount = 0;
    double  exRightsFactor = 1;           // reference price divided by the close of the day before
    int     upperLimit = 0, lowerLimit = 0;              // of the price; noLimit and 0: none

    static constexpr int noLimit = std::numeric_limits<int>::max();
    int     lastPrice() const { return traded ? close : previousClose; }                 // at the end of the day
    double  change() const { return previousClose > 0 ? static_cast<double> (close) / previousClose - 1 : 0; }
};

// The highest price that a day allows, or, with a negative percentage, the lowest. Halves are rounded up.
constexpr int limitOf (int previousClose, int percent) { return static_cast<int> ((int64_t { previousClose } * (100 + percent) + 50) / 100); }

// Inflow and outflow of super-large, large, medium and small orders; adds up to the amount.
using Flows = std::array<int64_t, 8>;
inline int64_t purchasesIn (const Flows& f) { return f[0] + f[2] + f[4] + f[6]; }
inline int64_t mainForceNetOf (const Flows& f) { return f[0] - f[1] + f[2] - f[3]; }
inline void operator+= (Flows& sum, const Flows& more) { std::ranges::transform (sum, more, sum.begin(), std::plus()); }
inline void operator-= (Flows& rest, const Flows& less) { std::ranges::transform (rest, less, rest.begin(), std::minus()); }
constexpr int flowDays = 250;            // money flows are known that far back

struct ExRights
{
    int    day = -1;
    double yield = 0;                     // cash as part of the price
    int    newSharesPerTen = 0;           // new shares for ten old ones

    int cash (int close) const { return static_cast<int> (close * yield + 0.5); }        // in price steps, for the close of the day before
    int priceAfter (int close) const { return std::max (1, static_cast<int> (10.0 * (close - cash (close)) / (10 + newSharesPerTen) + 0.5)); }
};

class DayPath;
struct Stretch { int first = 0, end = 0; bool has (int day) const { return day >= first && day < end; } };             // days in a row

// A day that isn't made up: its minutes are given in a file, or somebody's trade has changed it.
struct StoredDay
{
    DayBar bar;
    Flows  flows {};
    std::shared_ptr<const DayPath> minutes;
};

class DailyModel
{
public:
    DailyModel (const FixedHistory& fixedHistory, uint64_t seedOfExchange, int startDay);

    // All days from `first` to `last`, days without trade included. Closes alone take half the time.
    enum class Content { wholeBars, closesOnly };
    std::vector<DayBar> days (const Share& share, int first, int last, Content content = Content::wholeBars) const;
    Flows  flowsOf (const Share& share, const DayBar& bar) const;
    int    listedDay (const Share& share) const;
    bool   losesMoneyIn (const Share& share, int year) const;            // then it pays no dividend in the next year
    int    latestTradingDay (const Share& share, int day) const;

    struct CapitalChange { double shareFactor = 1, dividends = 0; };     // of the number of its shares; parts of the price, added up
    CapitalChange capitalChange (const Share& share, int day) const;
    double circulatingShares (const Share& s, int day) const { return std::floor (s.circulatingShares * capitalChange (s, day).shareFactor); }
    double totalShares (const Share& s, int day) const { return std::floor (s.totalShares * capitalChange (s, day).shareFactor); }
    static double usualTurnover (const Share& share);            // part of the circulating shares that changes hands in a day
    std::vector<ExRights> exRights (const Share& share, int firstDay, int lastDay) const;

    uint64_t seedFor (uint64_t key) const { return randomBits (seed, key); }     // for all random numbers that concern one thing
    uint64_t seedOf (const Share& share) const { return seedFor (share.key); }

    const FixedHistory& fixedHistory() const { return files; }
    bool   isFromFile (const Share& share) const { return files.fixedBarsOf (share.info->code) != nullptr; }     // all its days are

    const int programStartDay;                                   // when something happens to the demo shares

    void storeDay (const Share& share, const StoredDay& day);
    std::shared_ptr<const StoredDay> findStoredDay (const Share& share, int day) const;

private:
    struct Simulation;
    const float* industryPath (int industry) const;
    double luckOf (const Share& share, uint64_t event, int period) const;
    std::vector<ExRights> makeDividends (const Share& share, int firstDay, int lastDay) const;
    Stretch suspensionFrom (const Share& share, int period) const;      // the only one that begins in this period; it may end in the next
    bool   demonstratesTouchOfLimit (int day, const Share& share) const { return share.scenario == Scenario::limitBroken && day == programStartDay; }
    bool   isDemoAtLimitOn (int day, const Share& share) const { return share.scenario == Scenario::limitRun && day == programStartDay; }
    bool   demonstratesRiseAndFall (int day, const Share& share) const { return share.scenario == Scenario::limitRun && dayOfRiseAndFall (day) > 0; }
    int    dayOfRiseAndFall (int day) const { return day - (programStartDay - 3); }         // the third one is the day of the program's start
    std::vector<DayBar> makeDays (const Share& share, int firstWanted, int lastWanted, Content content) const;
    using StoredDays = std::map<std::pair<int, int>, std::shared_ptr<const StoredDay>>;                    // by share and day

    const FixedHistory& files;
    const uint64_t seed;
    std::vector<float> marketPath;                   // how all prices rise and fall together: a logarithm for each day
    struct IndustryPath { std::once_flag isMade; std::vector<float> path; };
    std::unique_ptr<IndustryPath[]> industryPaths;   // made when a share of the industry is first looked at
    struct DividendSeason { int year = 0, firstDay = 0; };
    std::vector<DividendSeason> dividendSeasons;     // one in each year
    mutable std::shared_mutex mutex;
    StoredDays storedDays;
    std::atomic<bool> isAnyDayStored { false };
};

DayBar findDay (const DailyModel& model, const Share& share, int day);   // not traded if the share wasn't listed yet
std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last);

} // namespace market
