// Indices and sector blocks: everything about them is the sum of what their members do.
#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "ShareDays.h"
#include "States.h"

namespace market
{
// A block at one moment. Points count hundredths, amounts yuan, volumes shares.
struct BlockSnapshot
{
    bool     opened = false;
    bool     isFromFile = false;          // a day that is over
    int      previousClose = 0, open = 0, high = 0, low = 0, last = 0;
    int      minuteAgo = 0, threeMinutesAgo = 0, fiveMinutesAgo = 0;
    double   average = 0;                 // of the day so far, weighted by volume
    int64_t  volume = 0, amount = 0, lastVolume = 0, lastTime = 0, bought = 0;
    uint32_t rising = 0, falling = 0;
    int      leader = -1;                 // number of the share
    double   circulatingShares = 0, totalShares = 0, circulatingValue = 0, totalValue = 0, profit = 0, equity = 0, usualVolumePerMinute = 0;
    Flows    flows {};                    // yuan
    int64_t  netPurchase2Days = 0, netPurchase4Days = 0, netPurchase9Days = 0;
    double   close3Days = 0, close5Days = 0;
};

struct BlockMinute
{
    int     last = 0, high = 0, low = 0;
    int     equalWeightLast = 0;          // as if all members weighed the same
    int64_t volume = 0, amount = 0;
};

// A day minute by minute, as it is shown while it happens.
struct DayByMinute
{
    std::shared_ptr<const BlockSnapshot> total;
    std::vector<BlockMinute> minutes;
    std::vector<Flows> flowsSoFar;        // up to the end of each minute
};

struct BlockMember;
struct MinuteSums;
struct MemberSums;
struct FormerValues;
struct CompanyDay;
struct DailySums;

struct BlockDay
{
    DayBar bar;
    Flows flows {};
    bool hasFlows = false;
    bool isComplete = false;              // highest and lowest points come from its minutes
};
struct DaySpan { int first = 0, last = -1; bool isEmpty() const { return first > last; } int end() const { return last + 1; } };
BlockDay dayOf (const BlockSnapshot& snapshot, int day);

class BlockDays
{
public:
    BlockDays (const Directory& directory, const DailyModel& model, const ShareDays& shares);
    ~BlockDays();

    // `withHighAndLow` also fills what needs a look at every minute: the highest, lowest and average value.
    std::shared_ptr<const BlockSnapshot> snapshot (int indexOrSector, int day, Progress now, unsigned wantedFigures, bool withHighAndLow) const;

    std::vector<BlockMinute> minutes (int indexOrSector, int day, Progress now) const;      // of the present day; the last one may still run
    std::vector<int64_t> amounts (int indexOrSector, int day, Progress now) const;          // traded in each minute of any day
    std::vector<Flows> flowsByMinute (int indexOrSector, int day, int count) const;              // up to the end of each minute
    bool isFromFile (int indexOrSector) const { return fixedBarsOf (indexOrSector) != nullptr; } // all its days are: it has no minutes
    const std::vector<FixedBar>* fixedBarsOf (int indexOrSector) const;                          // bars that replace a block's own; null: none
    std::shared_ptr<const DayByMinute> yesterdayByMinute (int indexOrSector, int day, int presentDay) const;   // null for any other day

    std::vector<BlockDay> days (int indexOrSector, int first, int presentDay, DaySpan exactDays) const;
    std::vector<double> changes (int indexOrSector, int first, int last) const; // of whole days; 0.01 is one percent

private:
    const Share& shareOf (int number) const { return directory.shares()[static_cast<size_t> (number)]; }
    struct State;
    struct FinishedDay;
    std::shared_ptr<const FinishedDay> finishedDay (int day) const;
    bool   isUpToDate (const State& state, int day) const;
    void   beginDay (State& state, int indexOrSector, int day) const;
    void   findMembers (State& state, int indexOrSector) const;
    FormerValues findFormerValues (int indexOrSector, int day) const;
    void   preparePoints (State& state, int indexOrSector, int day) const;
    const PathView& minutesOf (const Share& share, int day, int first, int last) const;
    void   addMember (MinuteSums& sums, const BlockMember& company, int day) const;
    MinuteSums  sumUpMinutes (const State& state, int day, const MinuteSums& wantedMinutes) const;
    std::vector<BlockMinute> firstMinutes (State& state, int day, int count) const;
    void   simulateMinute (State& state, int day, int minute) const;
    BlockMinute runningMinute (State& state, int day, Progress now) const;
    void   addAmounts (std::vector<int64_t>& minutes, const Share& share, int day, Progress now) const;
    std::vector<Flows> sumUpFlows (const State& state, int day, int firstMinute, int minuteCount) const;
    void   findFlows (State& state, int day, int minuteCount) const;
    Flows  flowsBefore (int minute, const BlockMember& company, int day) const;
    void   addFlows (std::vector<Flows>& minutes, const BlockMember& company, int day, int firstMinute) const;
    void   addFlowsByMinute (std::vector<Flows>& totals, const BlockMember& company, int day, int firstMinute) const;
    void   simulateInAdvance (const std::vector<int>& companies, int day, Progress now, unsigned wantedFigures) const;
    void   prepareDay (int indexOrSector, int day, Progress now, unsigned wantedFigures) const;
    std::shared_ptr<const BlockSnapshot> keptSnapshot (int indexOrSector, int day, Progress now, unsigned wanted, bool withHighAndLow) const;
    void   setPoints (MemberSums& members, int indexOrSector) const;
    void   replacePointsByFile (BlockSnapshot& snapshot, int indexOrSector, int day) const;
    BlockSnapshot makeSnapshot (int indexOrSector, int day, Progress now, unsigned wantedFigures, bool withHighAndLow) const;
    void   addShare (MemberSums& sums, const Share& share, int day, Progress now, unsigned wantedFigures) const;
    BlockSnapshot sumUpMembers (int indexOrSector, int day, Progress now, unsigned wantedFigures) const;
    std::vector<BlockDay> makeDays (int indexOrSector, int first, int last, int presentDay, DailyModel::Content = {}) const;     // whole bars
    void   makeUpHighsAndLows (std::vector<BlockDay>& days, int indexOrSector) const;
    DailySums sumUpDays (int indexOrSector, int first, int last, int presentDay, DailyModel::Content content) const;
    std::vector<CompanyDay> findCompanyDays (int indexOrSector, int day, int presentDay) const;
    void   findExactHighAndLow (DayBar& bar, int indexOrSector, int presentDay) const;
    void   addValuesByMinute (const Share& share, int firstDay, int presentDay, std::vector<MinuteValues>& sumsOfDays) const;
    std::vector<MinuteValues> sumUpValuesByMinute (const std::vector<int>& companies, int firstDay, size_t dayCount, int presentDay) const;
    void   estimateHighsAndLows (std::span<BlockDay> days, int indexOrSector, size_t companyCount, int presentDay) const;
    std::vector<int> largestCompanies (int indexOrSector, size_t count) const;
    void   findExactHighsAndLows (std::span<BlockDay> days, int indexOrSector, int presentDay) const;
    void   completeDays (std::span<BlockDay> days, int indexOrSector, int presentDay) const;
    void   makeHistory (State& state, int indexOrSector, int first, int presentDay) const;
    void   extendHistory (State& state, int indexOrSector, int first, int presentDay) const;
    void   prepareHistory (State& state, int indexOrSector, int first, int presentDay) const;
    std::vector<BlockDay> historyFrom (State& state, int indexOrSector, int first, int presentDay) const;
    std::vector<BlockDay> historyWithExactDays (State& state, int indexOrSector, int first, int presentDay, DaySpan exactDays) const;
    double startingPoints (int indexOrSector) const;                            // around the beginning of 2024
    double startingPointsPerYuan (int indexOrSector) const;
    double usualValueOf (int indexOrSector) const;
    double findPointsFactor (int indexOrSector, double paid) const;             // paid: the members' dividends since 2024 began, by weight

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shareDays;
    mutable States<State> states;
    mutable std::mutex finishedDayMutex;
    mutable std::shared_ptr<const FinishedDay> latestFinishedDay;        // that was asked for last
};
} // namespace market
