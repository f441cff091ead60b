// The present day of each share, as far as it has come. Kept for shares that were asked for; each has its own lock.
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <vector>

#include "Company.h"
#include "DayPath.h"
#include "States.h"

namespace market
{
// What stays the same all day.
struct DayFacts
{
    DayBar  bar;                          // the whole day up to its close
    double  circulatingShares = 0, totalShares = 0;
    double  dividends = 0;                // CapitalChange::dividends
    double  profit = 0, equity = 0;       // of the last four quarters; 0: nothing published
    double  close3Days = 0, close5Days = 0;   // closes before the last three and five days, in today's terms; 0: none
    int64_t netPurchase2Days = 0, netPurchase4Days = 0, netPurchase9Days = 0;   // main-force net amounts of the days before, yuan
    double  lotsPerMinute = 0;            // average of the five days before on which it was traded
    double  lots5Days = 0;                // of the market's five days before
    struct Past { double value = 0, dividends = 0; };    // circulating value, and CapitalChange::dividends
    static constexpr std::array daysAgo { 1, 3, 5 };
    std::array<Past, daysAgo.size()> past;
    bool    isFromFile = false;           // its last day stays the present one, and is over
    bool    isAtRest() const { return ! bar.traded || isFromFile; }      // nothing changes on this day
};

// A share at one moment, in the units of its bar.
struct ShareSnapshot
{
    bool    opened = false;               // something was traded today
    int     open = 0, high = 0, low = 0, last = 0, minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0;
    int     priceOfNextTrade = 0;         // in this minute; 0 or the last price: there is none
    int64_t lots = 0, amount = 0, slotsWithTrade = 0;
    int64_t lastLots = 0, lastTime = 0;   // of the latest trade
    bool    hasLatestTrade() const { return lastLots > 0; }
    int64_t bought = 0;                   // lots bought from asks
    Flows   flows {};                     // in the units of the amount
};

class ShareDays
{
public:
    enum Figures : unsigned { onlyPrices = 0, withFlows = 1, withLatestTrade = 2, withTradeCount = 4, withEverything = 7 };

    ShareDays (const Directory& directory, DailyModel& model, const Company& company);
    explicit ShareDays (const ShareDays& other);             // the same shares, of which nothing is kept yet
    ~ShareDays();

    DayFacts    facts (const Share& share, int day) const;
    ShareSnapshot snapshot (const Share& share, int day, Progress now, unsigned figures, DayFacts* facts = nullptr) const;
    struct CopiedMinutes { PathView view; std::vector<Minute> copies; std::shared_ptr<const DayPath> ownerOfManualTrades; };
    void        copyMinutes (const Share& share, int day, int first, int last, CopiedMinutes& out) const;
    std::shared_ptr<const DayPath> minutesOfDay (const Share& share, const DayBar& bar) const;    // any day
    std::shared_ptr<const DayPath> minutesOfToday (const Share& share, int day) const;        // kept: asked for again and again
    void        findPrices (const Share& share, const DayBar& bar, std::array<int, tradingMinutesPerDay>& prices) const;  // at the end of each minute
    int         findPrice (const Share& share, const DayBar& bar, int minute) const;
    const IntradayShape& marketWalk (int day) const;
    auto flowCounterAtOpening (const Share& s, const DayBar& b) const { return FlowsByMinute (model.flowsOf (s, b), b.upperLimit, b.lowerLimit); }
    uint64_t randomBitsOfFlows (const Share& s, int day, int minute) const { return randomBits (seedOfFlows (s, day), uint64_t (minute)); }

    bool     trade (const Share& share, int day, Progress now, double yuan, int64_t volume);
    unsigned manualTradeCount() const { return manualTrades; }

private:
    struct State;
    DayPath makeUpMinutes (const Share& share, const DayBar& bar) const;
    uint64_t seedOfTrades (const Share& share, int day) const;
    uint64_t seedOfFlows (const Share& share, int day) const;
    std::shared_ptr<const DayPath> findStoredMinutes (const Share& share, int day) const;
    struct LoadedMinutes { PathView minutes; std::shared_ptr<const DayPath> owner {}; };             // until others are loaded
    LoadedMinutes loadMinutes (State& state, const Share& share, int first, int last) const;
    SlotTrades tradesOf (State& state, const Share& share, int minute) const;
    void   switchToDay (State& state, const Share& share, int day) const;
    void   prepareSimulation (State& state, const Share& share, const DayBar& bar) const;
    DayFacts findFacts (const Share& share, int day) const;
    void   addCompany (DayFacts& facts, const Share& share, int day, const DailyModel::CapitalChange& changeSince2024) const;
    void   addPastValues (DayFacts& facts, const Share& share, int today, DailyModel::CapitalChange change, const std::vector<DayBar>& days) const;
    void   addTradeOfEarlierMinute (State& state, const Share& share, ShareSnapshot& snapshot) const;
    ShareSnapshot tradedSoFar (State& state, const Share& share, Progress now, unsigned figures) const;

    const Directory& directory;
    DailyModel& model;
    const Company& companies;
    mutable States<State> states;
    std::atomic<unsigned> manualTrades { 0 };
    mutable std::mutex walkMutex;
    mutable std::map<int, IntradayShape> marketWalks;                                        // by day
};

Flows scaledFlows (const Flows& flows, int64_t newAmount, int64_t amount);
Flows flowsInYuan (const Flows& flows, const Units& units, int64_t amount);              // amount: their sum, in steps times lots
inline Flows flowsInYuan (const Flows& flowsOfDay, const DayBar& bar) { return flowsInYuan (flowsOfDay, bar.units, bar.amount); }
inline Flows flowsInYuan (const ShareSnapshot& now, const Units& units) { return flowsInYuan (now.flows, units, now.amount); }

} // namespace market
