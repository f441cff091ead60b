// The days of a block: its level follows the value of its members, whatever day is asked for first.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "BlockState.h"
#include "Calendar.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
// Where a day's highest and lowest points come from, by its age
constexpr int likelyDays = 500;           // from prices minute by minute; on older days they are random
int exactDays (size_t members) { return std::clamp (4000 / static_cast<int> (members + 1), 3, 40); }                // from prices slot by slot
constexpr int recentDays = 20;            // up to this age from the prices of all members
constexpr int daysAhead = 20;             // computed at once when older days are asked for
constexpr size_t membersFollowed = 100;   // on older days from the prices of so many members, the largest

struct Level { std::string_view code; double points; };   // around the beginning of 2024
constexpr Level levels[] = {
    { "SH000001", 2980 }, { "SH000002", 3120 }, { "SH000003", 245 },  { "SH000009", 4900 }, { "SH000010", 7300 },
    { "SH000016", 2330 }, { "SH000300", 3430 }, { "SH000688", 850 },  { "SH000852", 5880 }, { "SH000905", 5420 },
    { "SZ399001", 9520 }, { "SZ399005", 6000 }, { "SZ399006", 1890 }, { "SZ399102", 2350 }, { "SZ399106", 1830 },
    { "SZ399107", 1920 }, { "SZ399108", 1050 }, { "SZ399330", 4500 }, { "SZ399673", 1880 },
};
} // namespace

// The points of a block around the beginning of 2024. Blocks without a given level get one that looks like an index.
double BlockDays::startingPoints (int block) const
{
    const auto& code = directory.block (block).code;
    for (const auto& level : levels)
        if (level.code == code)
            return level.points;
    constexpr double lowest = 700, range = 1600;
    return lowest + range * randomFraction (hashText (code));
}

// What several members together bring into the days of their block.
struct BlockDays::Sums
{
    explicit Sums (size_t days) : value (days), open (days), volume (days), amount (days), flows (days), paid (days) {}

    void operator+= (const Sums& other)
    {
        for (size_t i = 0; i < value.size(); ++i)
        {
            value[i] += other.value[i];
            open[i] += other.open[i];
            volume[i] += other.volume[i];
            amount[i] += other.amount[i];
            paid[i] += other.paid[i];
            flows[i] += other.flows[i];
        }
        paidBefore += other.paidBefore;
    }

    void addValue (size_t day, const DayBar& bar, double circulatingShares)
    {
        const double valueAtClose = circulatingShares * bar.scale.price (bar.lastPrice());
        value[day] += valueAtClose;
        open[day] += bar.traded ? circulatingShares * bar.scale.price (bar.open) : valueAtClose;
    }

    void addTrades (size_t day, const DayBar& bar)
    {
        volume[day] += bar.scale.shares (bar.lots);
        amount[day] += bar.scale.wholeYuan (bar.amount);
    }

    std::vector<double>  value, open;     // circulating value at the close; at the open
    std::vector<int64_t> volume, amount;
    std::vector<Flows>   flows;
    std::vector<double>  paid;            // dividends of that day as parts of the price, by weight
    double paidBefore = 0;                // Capital::dividends on the day before the first, by weight
};

// One bar of a member for each day from `first` to `last`. On a day without a bar, the share counts as if it was suspended: at its last close, or,
// before its first day, at the price with which that day began. What a file says of days after the present one isn't known yet.
std::vector<DayBar> BlockDays::memberDays (const Share& share, int first, int last, int present, DailyModel::Content content) const
{
    const bool isFromFile = model.isFromFile (share);
    auto bars = isFromFile ? model.days (share, 0, present, content) : model.days (share, first, last, content);
    const bool hasBarForEachDay = ! isFromFile && std::ssize (bars) > last - first;
    if (hasBarForEachDay)
        return bars;
    if (bars.empty())                                    // the share is listed later: the first day of trade gives the price
        bars = model.days (share, first, model.listedDay (share), content);

    auto suspended = bars.empty() ? DayBar() : bars.front();
    suspended.traded = false;
    std::vector<DayBar> days;
    auto bar = bars.begin();
    for (int day = first; day <= last; ++day)
    {
        for (; bar != bars.end() && bar->day < day; ++bar)
            suspended.previousClose = bar->lastPrice();
        const bool hasBar = bar != bars.end() && bar->day == day;
        days.push_back (hasBar ? *bar : suspended);
        days.back().day = day;
    }
    return days;
}

// Makes up highest and lowest points that are likely, until somebody wants to see the true ones. Blocks with many members move less.
static void guessRange (DayBar& bar, Random random, bool hasManyMembers)
{
    const double reach = (hasManyMembers ? 0.006 : 0.010) * (0.3 + random.fraction());
    bar.high = inHundredths (std::max (bar.open, bar.close) * (1 + reach * random.fraction()) / 100);    // open and close count hundredths of a point
    bar.low = inHundredths (std::min (bar.open, bar.close) * (1 - reach * random.fraction()) / 100);
}

// Adds the days of one member to the sums of its block. `part` is the member's weight in the block.
void BlockDays::addMemberDays (Sums& sums, const Share& share, double part, int first, int last, int present, Content content) const
{
    const bool isEverythingNeeded = content == Content::everything;
    const auto capitalBefore = model.capital (share, first - 1);
    sums.paidBefore += part * capitalBefore.dividends;
    double circulatingShares = share.circulatingShares * capitalBefore.shareFactor;
    const auto exRights = model.exRights (share, first, last);           // days on which the company paid a dividend or gave new shares
    auto nextExRights = exRights.begin();
    const auto neededOfDays = isEverythingNeeded ? DailyModel::Content::wholeBars : DailyModel::Content::closesOnly;
    for (const auto& bar : memberDays (share, first, last, present, neededOfDays))
    {
        const auto day = static_cast<size_t> (bar.day - first);
        for (; nextExRights != exRights.end() && nextExRights->day <= bar.day; ++nextExRights)
        {
            circulatingShares *= 1 + nextExRights->newSharesPerTen / 10.0;
            sums.paid[day] += part * nextExRights->yield;
        }
        sums.addValue (day, bar, circulatingShares);
        if (! bar.traded || ! isEverythingNeeded)
            continue;
        sums.addTrades (day, bar);
        if (! share.isBShare() && bar.day > present - flowDays)
            sums.flows[day] += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
    }
}

// Adds up all members day by day: always the same parts in the same order, as rounding depends on it, whatever number of threads works.
BlockDays::Sums BlockDays::sumUpDays (int block, int first, int last, int present, Content content) const
{
    const auto& members = directory.memberShares (block);
    const double usualValue = usualValueOf (block);
    const Sums nothing (static_cast<size_t> (last - first + 1));
    constexpr size_t partSize = 700;
    std::vector<Sums> parts ((members.size() + partSize - 1) / partSize, nothing);
    runInParallel (parts.size(), [&] (size_t part)
    {
        const auto end = std::min (members.size(), (part + 1) * partSize);
        for (size_t i = part * partSize; i < end; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (members[i])];
            addMemberDays (parts[part], share, share.usualValue() / usualValue, first, last, present, content);
        }
    });
    auto sums = nothing;
    for (const auto& part : parts)
        sums += part;
    return sums;
}

// The bars of a block from `first` to `last`, from what its members were worth on each day. The first bar has no close before it to be compared with.
std::vector<BlockDay> BlockDays::compute (int block, int first, int last, int present, Content content) const
{
    const auto sums = sumUpDays (block, first, last, present, content);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    const auto key = model.seedFor (hashText (directory.block (block).code));
    const bool hasManyMembers = directory.memberShares (block).size() > 40;
    double paid = sums.paidBefore;
    std::vector<BlockDay> days (sums.value.size());
    for (size_t i = 0; i < days.size(); ++i)
    {
        paid += sums.paid[i];
        const double factor = pointsPerYuan * dividendFactor (paid);
        auto& day = days[i];
        auto& bar = day.bar;
        bar.day = first + static_cast<int> (i);
        bar.traded = sums.volume[i] > 0;
        bar.close = inHundredths (sums.value[i] * factor);
        bar.open = inHundredths (sums.open[i] * factor);
        const int closeBefore = i > 0 ? days[i - 1].bar.close : 0;
        bar.previousClose = closeBefore != 0 ? closeBefore : bar.open;
        guessRange (bar, Random (randomBits (key, 0x41, static_cast<uint64_t> (bar.day))), hasManyMembers);
        bar.lots = sums.volume[i] / 100;
        bar.amount = sums.amount[i];
        day.flows = sums.flows[i];
        day.hasFlows = bar.day > present - flowDays;
    }
    return days;
}

// What a member did on a day that is over.
struct MemberDay
{
    std::shared_ptr<const DayPath> path;  // null: it wasn't traded
    int64_t weight = 0;
    int     previousClose = 0;
    double  paid = 0;                     // Capital::dividends, by weight

    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }
    int  priceBefore (int minute) const { return path != nullptr ? (*path)[minute - 1].last : previousClose; }
};

namespace
{
// The value of all members in one minute. It never leaves the limits, which are the sums of their highest and lowest prices.
struct MinuteValue { int64_t atEnd = 0, upperLimit = 0, lowerLimit = 0; };
using DayValues = std::array<MinuteValue, tradingMinutesPerDay>;

void addValuesOf (const MemberDay& member, DayValues& values)
{
    int price = member.previousClose;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        int high = price, low = price;
        if (member.tradedIn (m))
        {
            const auto& minute = (*member.path)[m];
            high = std::max (high, minute.high);
            low = std::min (low, minute.low);
            price = minute.last;
        }
        auto& value = values[static_cast<size_t> (m)];
        value.upperLimit += member.weight * high;
        value.lowerLimit += member.weight * low;
        value.atEnd += member.weight * price;
    }
}

DayValues sumUpMinutes (const std::vector<MemberDay>& members)
{
    std::vector<DayValues> parts (numParallelParts);
    parallelForParts (members.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            addValuesOf (members[i], parts[part]);
    });
    auto& sum = parts[0];
    for (size_t part = 1; part < parts.size(); ++part)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        {
            sum[m].atEnd += parts[part][m].atEnd;
            sum[m].upperLimit += parts[part][m].upperLimit;
            sum[m].lowerLimit += parts[part][m].lowerLimit;
        }
    return sum;
}

// The value of all members slot by slot. Not for the first minute.
std::array<int64_t, slotsPerMinute> valuesDuring (int minute, const std::vector<MemberDay>& members)
{
    std::array<int64_t, slotsPerMinute> values {};
    for (const auto& member : members)
    {
        SlotPrices prices {};
        if (member.tradedIn (minute))
            member.path->view().prices (minute, prices);
        int price = member.priceBefore (minute);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            price = prices[slot] != 0 ? prices[slot] : price;
            values[slot] += member.weight * price;
        }
    }
    return values;
}

// Looking at every slot would take long: only minutes whose limits lie beyond the values at the ends of all minutes can hold more.
std::pair<int64_t, int64_t> findHighestAndLowestValue (const std::vector<MemberDay>& members)
{
    const auto minutes = sumUpMinutes (members);
    int64_t highest = std::ranges::max (minutes, {}, &MinuteValue::atEnd).atEnd;
    int64_t lowest = std::ranges::min (minutes, {}, &MinuteValue::atEnd).atEnd;
    for (int m = 1; m < tradingMinutesPerDay; ++m)       // the first one is the auction, which has one price
    {
        const auto& minute = minutes[static_cast<size_t> (m)];
        if (minute.upperLimit <= highest && minute.lowerLimit >= lowest)
            continue;
        const auto values = valuesDuring (m, members);
        highest = std::max (highest, std::ranges::max (values));
        lowest = std::min (lowest, std::ranges::min (values));
    }
    return { highest, lowest };
}

double sumOfDividends (const std::vector<MemberDay>& members)
{
    double sum = 0;
    for (const auto& member : members)
        sum += member.paid;
    return sum;
}

int toPoints (int64_t value, double pointsPerUnit) { return static_cast<int> (static_cast<double> (value) * pointsPerUnit + 0.5); }
} // namespace

// How each member of a block moved on a day that is over, with its weight on that day.
std::vector<MemberDay> BlockDays::followMembers (int block, int day, int present) const
{
    const auto& numbers = directory.memberShares (block);
    const double usualValue = usualValueOf (block);
    std::vector<MemberDay> members (numbers.size());
    parallelForParts (numbers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (numbers[i])];
            const auto bar = memberDays (share, day, day, present).front();
            const auto capital = model.capital (share, day);             // what new shares and dividends since 2024 have changed
            const double circulatingShares = std::floor (share.circulatingShares * capital.shareFactor);
            const double dividends = capital.dividends * (share.usualValue() / usualValue);
            members[i] = { shares.path (share, bar), weightOf (circulatingShares, bar.scale), bar.previousClose, dividends };
        }
    });
    return members;
}

// The highest and lowest points that a block reached on a day that is over. They follow the value of all its members together.
std::pair<int, int> BlockDays::rangeOf (int block, int day, int present) const
{
    const auto members = followMembers (block, day, present);
    const auto [highest, lowest] = findHighestAndLowestValue (members);
    const double pointsPerUnit = pointsPerValue (block, sumOfDividends (members));
    return { toPoints (highest, pointsPerUnit), toPoints (lowest, pointsPerUnit) };
}

std::vector<int> BlockDays::largestMembers (int block) const
{
    auto members = directory.memberShares (block);
    if (members.size() <= membersFollowed)
        return members;
    const auto sizeOf = [&] (int number) { return directory.shares()[static_cast<size_t> (number)].usualValue(); };
    std::ranges::partial_sort (members, members.begin() + membersFollowed, [&] (int a, int b)
    {
        return std::pair (-sizeOf (a), a) < std::pair (-sizeOf (b), b);
    });
    members.resize (membersFollowed);
    return members;
}

// Finds the extremes of a day with known open and close. `values` says what some members were worth at the end of each minute. They are scaled so
// that the close fits; what is then missing at the open fades.
static void setRange (DayBar& bar, const MinuteValues& values)
{
    const double pointsPerValue = bar.close / values.back(), missingAtOpen = bar.open - values.front() * pointsPerValue;
    double highest = 0, lowest = bar.close;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double points = values[m] * pointsPerValue
            + missingAtOpen * static_cast<double> (tradingMinutesPerDay - 1 - m) / (tradingMinutesPerDay - 1);
        highest = std::max (highest, points);
        lowest = std::min (lowest, points);
    }
    bar.high = std::max ({ bar.open, bar.close, static_cast<int> (highest + 0.5) });
    bar.low = std::min ({ bar.open, bar.close, static_cast<int> (lowest + 0.5) });
}

// Adds the value of a member at the end of each minute to that of its block. `values` has one entry for each day from `first` on.
void BlockDays::addValuesByMinute (const Share& share, int first, int present, std::vector<MinuteValues>& values) const
{
    const int last = first + static_cast<int> (values.size()) - 1;
    const auto exRights = model.exRights (share, first, last);
    auto nextExRights = exRights.begin();
    double circulatingShares = model.circulatingShares (share, first);
    std::array<int, tradingMinutesPerDay> prices;
    for (const auto& bar : memberDays (share, first, last, present))
    {
        if (nextExRights != exRights.end() && nextExRights->day <= bar.day)
        {
            circulatingShares = model.circulatingShares (share, nextExRights->day);
            ++nextExRights;
        }
        if (bar.traded)
            shares.findPrices (share, bar, prices);
        else
            prices.fill (bar.previousClose);
        const double valuePerStep = circulatingShares * bar.scale.price (1);
        auto& valuesOfDay = values[static_cast<size_t> (bar.day - first)];
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            valuesOfDay[m] += valuePerStep * prices[m];
    }
}

// Finds the highest and lowest points of days in a row from the prices of some members at the end of each minute.
void BlockDays::findRanges (const std::vector<int>& members, std::span<BlockDay> days, int present) const
{
    const int first = days.front().bar.day;
    std::vector<std::vector<MinuteValues>> parts (numParallelParts, std::vector<MinuteValues> (days.size()));    // each sums up some members
    const bool isMuchWork = members.size() * days.size() > 2000;
    parallelForParts (members.size(), [&] (size_t part, size_t firstMember, size_t endOfMembers)
    {
        for (size_t i = firstMember; i < endOfMembers; ++i)
            addValuesByMinute (directory.shares()[static_cast<size_t> (members[i])], first, present, parts[part]);
    }, isMuchWork);

    for (auto& day : days)
    {
        const auto place = static_cast<size_t> (day.bar.day - first);
        auto& values = parts[0][place];
        for (size_t part = 1; part < parts.size(); ++part)
            std::ranges::transform (values, parts[part][place], values.begin(), std::plus());
        if (day.bar.traded && values.back() > 0)
            setRange (day.bar, values);
        day.hasTrueRange = true;
    }
}

// Finds true highest and lowest points where there are only likely ones: the older a day, the less exactly, whoever has asked for it before.
void BlockDays::completeRanges (std::vector<BlockDay>& history, int block, int from, int to, int present) const
{
    const auto placeOf = [&] (int day) { return std::ranges::lower_bound (history, day, {}, [] (const BlockDay& d) { return d.bar.day; }); };
    const auto daysWithoutRange = [&] (int first, int end)
    {
        auto begin = placeOf (std::max (from, first));
        const auto last = placeOf (std::min (to + 1, end));
        while (begin < last && begin->hasTrueRange)
            ++begin;
        return begin < last ? std::span (begin, last) : std::span<BlockDay>();
    };
    const auto& members = directory.memberShares (block);
    const int firstExactDay = present - exactDays (members.size()), firstRecentDay = std::min (present - recentDays, firstExactDay);
    if (const auto oldDays = daysWithoutRange (present - likelyDays, firstRecentDay); ! oldDays.empty())
        findRanges (largestMembers (block), oldDays, present);
    if (const auto recent = daysWithoutRange (firstRecentDay, firstExactDay); ! recent.empty())
        findRanges (members, recent, present);
    for (auto day = placeOf (std::max (from, firstExactDay)); day < placeOf (std::min (to + 1, present)); ++day)
    {
        auto& bar = day->bar;
        if (bar.traded && ! day->hasTrueRange)
        {
            const auto [high, low] = rangeOf (block, bar.day, present);
            bar.high = std::max ({ high, bar.open, bar.close });
            bar.low = std::min ({ low, bar.open, bar.close });
        }
        day->hasTrueRange = true;
    }
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (block).code);
}

// Makes the kept history of a block reach back to the day before `first`: that day's close is the one that `first` is compared with.
// On a new day, or after a manual trade, the history begins anew.
void BlockDays::extendHistory (State& state, int block, int first, int present) const
{
    const int dayBefore = std::max (1, first - 1);
    const bool isOutdated = state.historyPresent != present || state.historyTradeCount != shares.manualTradeCount();
    if (isOutdated || state.history.empty())
    {
        state.history = compute (block, dayBefore, present - 1, present);
        state.historyPresent = present;
        state.historyTradeCount = shares.manualTradeCount();
        return;
    }
    const int firstKept = state.history.front().bar.day;
    if (firstKept <= dayBefore)
        return;

    // Whoever asks for one more day often goes on with those before it, so some more are computed at once.
    const int newFirst = std::max (1, std::min (dayBefore, firstKept - daysAhead));
    // The first kept day is computed again: until now, there was no day before it to be compared with.
    auto history = compute (block, newFirst, firstKept, present);
    history.insert (history.end(), std::next (state.history.begin()), state.history.end());
    state.history = std::move (history);
}

std::vector<BlockDay> BlockDays::days (int block, int first, int present, DaySpan shown) const
{
    if (const auto* rows = fixedBarsOf (block))
    {
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*rows, 10, first, present))
            days.push_back ({ bar, {}, false });
        return days;
    }

    auto& state = states[block];
    const bool withRanges = shown.first <= shown.last;
    std::unique_lock rangesLock (state.rangesMutex, std::defer_lock);
    if (withRanges)                                      // takes long: whoever needs no ranges doesn't wait for them
        rangesLock.lock();
    std::unique_lock lock (state.historyMutex);
    first = std::max (1, first);
    extendHistory (state, block, first, present);
    const auto from = std::ranges::lower_bound (state.history, first, {}, [] (const BlockDay& day) { return day.bar.day; });
    std::vector<BlockDay> days (from, state.history.end());
    const auto trades = state.historyTradeCount;
    lock.unlock();
    if (! withRanges)
        return days;

    completeRanges (days, block, shown.first, shown.last, present);
    lock.lock();
    // At the change of a day, threads that ask on either one may have begun the history anew, with fewer days.
    const bool isSameHistory = state.historyPresent == present && state.historyTradeCount == trades && state.history.size() >= days.size();
    if (! isSameHistory)
        return days;
    const auto earlierDays = state.history.size() - days.size();
    for (size_t i = 0; i < days.size(); ++i)
    {
        auto& kept = state.history[earlierDays + i];
        kept.bar.high = days[i].bar.high;
        kept.bar.low = days[i].bar.low;
        kept.hasTrueRange = days[i].hasTrueRange;
    }
    return days;
}

// The changes of a block on the days from `first` to `last`, which are over.
std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    const int dayAfter = last + 1;                       // counts as the present one
    std::vector<double> changes;
    for (const auto& day : compute (block, first - 1, last, dayAfter, Content::levels))
        changes.push_back (day.bar.change());
    changes.erase (changes.begin());                     // the day before `first` was only there to be compared with
    return changes;
}
} // namespace market
