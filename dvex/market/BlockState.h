// What is kept of a block that was asked for.
#pragma once

#include <array>
#include <cmath>

#include "BlockDays.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
constexpr int limitPercentOfIndices = 10;                // their bars need price limits, too, though an index has none
inline auto barsOfIndex (const std::vector<FixedBar>& file, int first, int last) { return barsOfFile (file, limitPercentOfIndices, first, last); }
constexpr int sharesPerLot = 100;
constexpr int valueSteps = 10000;                        // the value of shares is counted in this part of a yuan
inline int64_t valuePerPriceStep (double shares, const Units& units) { return static_cast<int64_t> (shares) * (valueSteps / units.stepsPerYuan); }
inline int inHundredths (double points) { return static_cast<int> (std::floor (points * 100 + 0.5)); }

struct BlockMember
{
    int     share = -1;                   // its number
    bool    traded = false;
    int64_t valueOfPriceStep = 0;         // by which all its shares gain when their price rises by one step
    int     previousClose = 0;
    Units   units;
    bool    isFromFile = false;           // its data comes from a file without minutes

    bool isAmountRounded() const { return units.stepsPerYuan != units.sharesPerLot; }    // to whole yuan
};

// Points would fall whenever a member pays a dividend, as its price does. This factor makes up for what was paid, as parts of the price.
inline double dividendFactor (double paid) { return exponential (paid); }

// Ratios of prices to the close of the day before are added as whole numbers, too.
constexpr int64_t relativePriceSteps = 100000000;

inline void operator+= (MinuteValues& sums, const MinuteValues& more) { std::ranges::transform (sums, more, sums.begin(), std::plus()); }

// Adds the numbers of a list to those at the same places in another one.
template <typename List> void addEach (List& sums, const List& numbers)
{
    for (size_t i = 0; i < sums.size(); ++i)
        sums[i] += numbers[i];
}

template <typename Value> void operator+= (std::vector<Value>& sums, const std::vector<Value>& more) { addEach (sums, more); }

// Adds up all members of an index or a sector with add (sum, member). If it is much work, several threads share it.
template <typename Sum> Sum sumUp (const auto& members, const Sum& zero, const auto& add, bool isMuchWork = true)
{
    std::vector<Sum> sumsOfThreads (numParallelParts, zero);
    const auto addSome = [&] (size_t thread, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            add (sumsOfThreads[thread], members[i]);
    };
    parallelForParts (members.size(), addSome, isMuchWork);
    Sum sum = zero;
    for (const auto& sumOfThread : sumsOfThreads)
        sum += sumOfThread;
    return sum;
}

// The latest price of a share after each three seconds of a minute.
inline SlotPrices pricesEveryThreeSeconds (const PathView& minutes, int minute, int latestPrice)
{
    SlotPrices prices;
    minutes.fillPrices (minute, prices);
    for (auto& price : prices)
    {
        if (price != 0)
            latestPrice = price;
        price = latestPrice;
    }
    return prices;
}

// What all members of an index or a sector do in some minutes. Whole numbers, so that the order of adding doesn't matter.
struct MinuteSums
{
    MinuteSums() = default;
    MinuteSums (int first, size_t count, size_t slots = 0) : firstMinute (first), values (count), relativePricesEveryMinute (count),
        relativePricesEveryThreeSeconds (slots), volume (count), amount (count) {}
    static MinuteSums ofRunningMinute (int minute) { return { minute, 1, slotsPerMinute }; }
    bool isMinuteStillRunning() const { return ! relativePricesEveryThreeSeconds.empty(); }

    // Adds the sums of other companies in the same minutes.
    void operator+= (const MinuteSums& other)
    {
        for (size_t minute = 0; minute < values.size(); ++minute)
            addEach (values[minute], other.values[minute]);              // `values` has a list for each minute
        addEach (relativePricesEveryMinute, other.relativePricesEveryMinute);
        addEach (relativePricesEveryThreeSeconds, other.relativePricesEveryThreeSeconds);
        addEach (volume, other.volume);
        addEach (amount, other.amount);
    }

    int  firstMinute = 0;
    std::vector<std::array<int64_t, slotsPerMinute>> values;             // of all shares, after each slot
    std::vector<int64_t> relativePricesEveryMinute;       // compared with the close of the day before
    std::vector<int64_t> relativePricesEveryThreeSeconds; // only of a minute that still runs
    std::vector<int64_t> volume, amount;
};

struct BlockDays::State
{
    std::mutex mutex;                     // for all but the history
    std::mutex historyMutex;              // for the history, held while its days are summed up
    std::mutex exactDaysMutex;            // locked before the other: held while their highest and lowest points are found

    int day = -1;
    int previousClose = 0;
    double todaysFactor = 0;              // turns what all members are worth into points
    double close3Days = 0, close5Days = 0;
    std::atomic<int> latestPreparedDay { -1 };
    unsigned manualTradeCount = 0;
    std::vector<BlockMember> members;
    std::vector<BlockMinute> minutes;     // that are over
    int simulatedMinute = -1;             // that was running when it was simulated up to its end
    MinuteSums simulatedSums;             // of that minute
    std::vector<Flows> flows;             // up to the end of each minute that is over

    // Whether this is the first call on a day. The day is noted for the next call.
    bool isFirstCallOn (int today) { return latestPreparedDay.exchange (today) != today; }
    void startAgain (int newDay, unsigned newManualTradeCount);
    int pointsOf (int64_t value) const { return static_cast<int> (static_cast<double> (value) * todaysFactor + 0.5); }
    int equalWeightPoints (int64_t sumOfRelativePrices) const;
    BlockMinute pointsInMinute (std::span<const int64_t> values) const;
    BlockMinute makeMinute (const MinuteSums& sums, size_t i) const;

    struct { std::shared_ptr<const BlockSnapshot> snapshot; Progress progress { -1, 0 }; unsigned figures = 0; bool hasHighAndLow = false; } latest;

    struct HistoryVersion { int presentDay = -1; unsigned manualTradeCount = 0; bool operator== (const HistoryVersion&) const = default; };
    HistoryVersion historyVersion;
    std::vector<BlockDay> history;        // up to the day before the present one
    void replaceNewestDays (const std::vector<BlockDay>& improvedDays, const HistoryVersion& version);
    bool hasHistory (const HistoryVersion& version) const { return ! history.empty() && historyVersion == version; }
};
} // namespace market
