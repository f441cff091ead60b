// The days of a block: its level follows the value of its members, whatever day is asked for first.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "BlockState.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
// To find the highest and lowest points of a day takes long, so they are found less exactly the older the day is.
constexpr int daysWithTrueRange = 500;    // older days keep points that were made up
constexpr int daysOfAllMembers = 20;      // older days follow the largest members only
constexpr size_t largestFollowed = 100;   // so many of them
int exactDays (size_t memberCount) { return std::clamp (4000 / static_cast<int> (memberCount + 1), 3, 40); }        // these follow every trade
constexpr int daysAhead = 20;             // computed at once when older days are asked for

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
    struct Day
    {
        double  valueAtOpen = 0, valueAtClose = 0;       // of all circulating shares, in yuan
        int64_t volume = 0, amount = 0;
        double  dividends = 0;            // paid on that day, as parts of the price, by weight
        Flows   flows {};
    };
    std::vector<Day> days;
    double dividendsBefore = 0;           // Capital::dividends on the day before the first, by weight

    void operator+= (const Sums& other)
    {
        dividendsBefore += other.dividendsBefore;
        for (size_t i = 0; i < days.size(); ++i)
        {
            days[i].valueAtOpen += other.days[i].valueAtOpen;
            days[i].valueAtClose += other.days[i].valueAtClose;
            days[i].volume += other.days[i].volume;
            days[i].amount += other.days[i].amount;
            days[i].dividends += other.days[i].dividends;
            days[i].flows += other.days[i].flows;
        }
    }
};

// One bar for each day from `first` to `last`. On a day that isn't among `bars`, the share was suspended and kept its last price.
// Before the first bar, it has the price with which that bar began.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    auto suspended = bars.empty() ? DayBar() : bars.front();
    suspended.traded = false;
    std::vector<DayBar> days;
    auto bar = bars.begin();
    for (int day = first; day <= last; ++day)
    {
        while (bar != bars.end() && bar->day < day)
        {
            suspended.previousClose = bar->lastPrice();
            ++bar;
        }
        const bool hasBar = bar != bars.end() && bar->day == day;
        days.push_back (hasBar ? *bar : suspended);
        days.back().day = day;
    }
    return days;
}

// One bar of a member for each day from `first` to `last`, also for days on which it wasn't traded, or not yet listed.
std::vector<DayBar> BlockDays::memberDays (const Share& share, int first, int last, int present, DailyModel::Content content) const
{
    const bool isFromFile = model.isFromFile (share);    // what a file says of days after the present one isn't known yet
    auto bars = isFromFile ? model.days (share, 0, present, content) : model.days (share, first, last, content);
    const bool hasBarForEachDay = ! isFromFile && std::ssize (bars) > last - first;
    if (hasBarForEachDay)
        return bars;
    if (bars.empty())                                    // the share is listed later: the first day of trade gives the price
        bars = model.days (share, first, model.listedDay (share), content);
    return fillGaps (bars, first, last);
}

// Makes up highest and lowest points that are likely, until somebody wants to see the true ones. Blocks with many members move less.
static void guessRange (DayBar& bar, Random random, bool hasManyMembers)
{
    const double usualReach = hasManyMembers ? 0.006 : 0.010;            // as a part of the price
    const double reach = usualReach * (0.3 + random.fraction());
    const double highest = std::max (bar.open, bar.close) * (1 + reach * random.fraction());
    const double lowest = std::min (bar.open, bar.close) * (1 - reach * random.fraction());
    bar.high = inHundredths (highest / 100);             // a bar counts hundredths of a point
    bar.low = inHundredths (lowest / 100);
}

// Adds the days of one member to the sums of its block. `weight` is the member's part of the block.
void BlockDays::addMemberDays (Sums& sums, const Share& share, double weight, int first, int last, int present, Content content) const
{
    const auto capitalBefore = model.capital (share, first - 1);         // what new shares and dividends since 2024 have changed
    double circulatingShares = share.circulatingShares * capitalBefore.shareFactor;
    sums.dividendsBefore += weight * capitalBefore.dividends;
    const auto exRights = model.exRights (share, first, last);           // days on which the company paid a dividend or gave new shares
    auto nextExRights = exRights.begin();
    const bool areTradesWanted = content == Content::everything;
    const auto neededOfDays = areTradesWanted ? DailyModel::Content::wholeBars : DailyModel::Content::closesOnly;
    for (const auto& bar : memberDays (share, first, last, present, neededOfDays))
    {
        auto& sum = sums.days[static_cast<size_t> (bar.day - first)];
        const bool isExRightsDay = nextExRights != exRights.end() && nextExRights->day == bar.day;
        if (isExRightsDay)
        {
            circulatingShares *= 1 + nextExRights->newSharesPerTen / 10.0;       // so many new shares for ten old ones
            sum.dividends += weight * nextExRights->yield;
            ++nextExRights;
        }
        sum.valueAtOpen += circulatingShares * bar.scale.price (bar.traded ? bar.open : bar.previousClose);
        sum.valueAtClose += circulatingShares * bar.scale.price (bar.lastPrice());
        if (! areTradesWanted || ! bar.traded)
            continue;
        sum.volume += bar.scale.shares (bar.lots);
        sum.amount += bar.scale.wholeYuan (bar.amount);
        const bool areFlowsKnown = ! share.isBShare() && bar.day > present - flowDays;
        if (areFlowsKnown)
            sum.flows += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
    }
}

// Adds up all members of a block, day by day. Several threads share the work.
BlockDays::Sums BlockDays::sumUpDays (int block, int first, int last, int present, Content content) const
{
    const auto& members = directory.memberShares (block);
    const double usualValue = usualValueOf (block);
    Sums sums { .days = std::vector<Sums::Day> (static_cast<size_t> (last - first + 1)) };
    // Rounding depends on the order of adding. So the parts have the same members, whatever number of threads there is.
    constexpr size_t partSize = 700;
    std::vector<Sums> parts ((members.size() + partSize - 1) / partSize, sums);
    runInParallel (parts.size(), [&] (size_t part)
    {
        const auto end = std::min (members.size(), (part + 1) * partSize);
        for (size_t i = part * partSize; i < end; ++i)
        {
            const auto& share = shareOf (members[i]);
            const double weight = share.usualValue() / usualValue;
            addMemberDays (parts[part], share, weight, first, last, present, content);
        }
    });
    for (const auto& part : parts)
        sums += part;
    return sums;
}

// The bars of a block from `first` to `last`, from what its members were worth on each day. Their highest and lowest points are made up.
std::vector<BlockDay> BlockDays::compute (int block, int first, int last, int present, Content content) const
{
    const auto sums = sumUpDays (block, first, last, present, content);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    const bool hasManyMembers = directory.memberShares (block).size() > 40;
    const auto key = model.seedFor (hashText (directory.block (block).code));
    constexpr uint64_t ranges = 0x41;                    // what the random numbers are for
    double dividends = sums.dividendsBefore;             // that members have paid so far, as parts of their prices
    std::vector<BlockDay> days;
    for (const auto& sum : sums.days)
    {
        BlockDay day;
        auto& bar = day.bar;
        bar.day = first + static_cast<int> (days.size());
        bar.traded = sum.volume > 0;
        bar.lots = sum.volume / 100;                     // a lot has 100 shares
        bar.amount = sum.amount;
        day.flows = sum.flows;
        day.hasFlows = bar.day > present - flowDays;

        dividends += sum.dividends;
        const double pointsPerYuanNow = pointsPerYuan * dividendFactor (dividends);      // a price falls by its dividend, but points don't
        bar.open = inHundredths (sum.valueAtOpen * pointsPerYuanNow);
        bar.close = inHundredths (sum.valueAtClose * pointsPerYuanNow);
        const int closeBefore = days.empty() ? 0 : days.back().bar.close;
        bar.previousClose = closeBefore != 0 ? closeBefore : bar.open;   // the first day has no close before it
        guessRange (bar, Random (randomBits (key, ranges, static_cast<uint64_t> (bar.day))), hasManyMembers);
        days.push_back (day);
    }
    return days;
}

// What a member did on a day that is over.
struct MemberDay
{
    std::shared_ptr<const DayPath> path;  // null: it wasn't traded
    int64_t weight = 0;
    int     previousClose = 0;
    double  dividends = 0;                // Capital::dividends, by weight

    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }
    int  priceBefore (int minute) const { return path != nullptr ? (*path)[minute - 1].last : previousClose; }
};

namespace
{
// What all members together are worth in one minute. While it runs, their value never leaves the limits: the sums of their highest and lowest prices.
struct MinuteValue
{
    int64_t atEnd = 0, upperLimit = 0, lowerLimit = 0;
    void operator+= (const MinuteValue& other)
    {
        atEnd += other.atEnd;
        upperLimit += other.upperLimit;
        lowerLimit += other.lowerLimit;
    }
};
using DayValues = std::array<MinuteValue, tradingMinutesPerDay>;

// Adds what a member is worth in each minute. In a minute without a trade of it, its price stays as it was.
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
        values[static_cast<size_t> (m)] += { member.weight * price, member.weight * high, member.weight * low };
    }
}

// What all members together are worth in each minute. Several threads add up some members each.
DayValues sumUpMinutes (const std::vector<MemberDay>& members)
{
    std::vector<DayValues> parts (numParallelParts);
    parallelForParts (members.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            addValuesOf (members[i], parts[part]);
    });
    for (size_t part = 1; part < parts.size(); ++part)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            parts[0][m] += parts[part][m];
    return parts[0];
}

// What all members together are worth after each slot of three seconds in a minute. The minute isn't the first one of the day.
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
            const bool wasTraded = prices[slot] != 0;
            if (wasTraded)
                price = prices[slot];
            values[slot] += member.weight * price;
        }
    }
    return values;
}

// The highest and the lowest value that all members together reached on a day.
std::pair<int64_t, int64_t> findHighestAndLowestValue (const std::vector<MemberDay>& members)
{
    const auto minutes = sumUpMinutes (members);
    int64_t highest = std::ranges::max (minutes, {}, &MinuteValue::atEnd).atEnd;
    int64_t lowest = std::ranges::min (minutes, {}, &MinuteValue::atEnd).atEnd;

    // The value may have gone further within a minute. To look at each slot of three seconds takes long: most minutes can be left out.
    for (int m = 1; m < tradingMinutesPerDay; ++m)       // the first one is the auction, which has one price
    {
        const auto& minute = minutes[static_cast<size_t> (m)];
        const bool hasStayedBetween = minute.upperLimit <= highest && minute.lowerLimit >= lowest;
        if (hasStayedBetween)
            continue;
        const auto values = valuesDuring (m, members);
        highest = std::max (highest, std::ranges::max (values));
        lowest = std::min (lowest, std::ranges::min (values));
    }
    return { highest, lowest };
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
            const auto& share = shareOf (numbers[i]);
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
    double dividends = 0;
    for (const auto& member : members)
        dividends += member.dividends;
    const double pointsPerUnit = pointsPerValue (block, dividends);
    const auto [highest, lowest] = findHighestAndLowestValue (members);
    return { toPoints (highest, pointsPerUnit), toPoints (lowest, pointsPerUnit) };
}

// The members of a block that are worth most: no more than are followed on older days.
std::vector<int> BlockDays::largestMembers (int block) const
{
    auto members = directory.memberShares (block);
    if (members.size() <= largestFollowed)
        return members;
    const auto largestFirst = [&] (int number) { return std::pair (-shareOf (number).usualValue(), number); };
    std::ranges::partial_sort (members, members.begin() + largestFollowed, {}, largestFirst);
    members.resize (largestFollowed);
    return members;
}

// Finds the highest and lowest points of a day whose open and close are known. `values` says what some members were worth after each minute.
static void setRange (DayBar& bar, const MinuteValues& values)
{
    // The curve of these values is scaled to end at the day's close. What is then missing at the open is added, and less of it with each minute.
    const double pointsPerValue = bar.close / values.back();
    const double missingAtOpen = bar.open - values.front() * pointsPerValue;
    constexpr size_t lastMinute = tradingMinutesPerDay - 1;
    double highest = std::max (bar.open, bar.close);
    double lowest = std::min (bar.open, bar.close);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const double missing = missingAtOpen * static_cast<double> (lastMinute - m) / lastMinute;
        const double points = values[m] * pointsPerValue + missing;
        highest = std::max (highest, points);
        lowest = std::min (lowest, points);
    }
    bar.high = static_cast<int> (highest + 0.5);
    bar.low = static_cast<int> (lowest + 0.5);
}

// Adds what a member was worth at the end of each minute to the values of its block. `values` has one entry for each day from `first` on.
void BlockDays::addValuesByMinute (const Share& share, int first, int present, std::vector<MinuteValues>& values) const
{
    const int last = first + static_cast<int> (values.size()) - 1;
    const auto exRights = model.exRights (share, first, last);           // days on which the company may have given new shares
    auto nextExRights = exRights.begin();
    double circulatingShares = model.circulatingShares (share, first);
    for (const auto& bar : memberDays (share, first, last, present))
    {
        const bool isExRightsDay = nextExRights != exRights.end() && nextExRights->day == bar.day;
        if (isExRightsDay)
        {
            circulatingShares = model.circulatingShares (share, bar.day);
            ++nextExRights;
        }
        std::array<int, tradingMinutesPerDay> prices;
        if (bar.traded)
            shares.findPrices (share, bar, prices);
        else
            prices.fill (bar.previousClose);
        const double valuePerPriceStep = circulatingShares * bar.scale.price (1);
        auto& valuesOfDay = values[static_cast<size_t> (bar.day - first)];
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            valuesOfDay[m] += valuePerPriceStep * prices[m];
    }
}

// Finds the highest and lowest points of days in a row from the prices of some members at the end of each minute.
void BlockDays::findRanges (const std::vector<int>& members, std::span<BlockDay> days, int present) const
{
    std::vector<std::vector<MinuteValues>> parts (numParallelParts, std::vector<MinuteValues> (days.size()));    // each sums up some members
    const bool isMuchWork = members.size() * days.size() > 2000;
    parallelForParts (members.size(), [&] (size_t part, size_t firstMember, size_t endOfMembers)
    {
        for (size_t i = firstMember; i < endOfMembers; ++i)
            addValuesByMinute (shareOf (members[i]), days.front().bar.day, present, parts[part]);
    }, isMuchWork);

    for (size_t day = 0; day < days.size(); ++day)
    {
        auto& values = parts[0][day];
        for (size_t part = 1; part < parts.size(); ++part)
            std::ranges::transform (values, parts[part][day], values.begin(), std::plus());
        if (days[day].bar.traded && values.back() > 0)
            setRange (days[day].bar, values);
        days[day].hasTrueRange = true;
    }
}

// The place of the first of these days that isn't before `day`.
static std::vector<BlockDay>::iterator placeFrom (int day, std::vector<BlockDay>& days)
{
    return std::ranges::lower_bound (days, day, {}, [] (const BlockDay& d) { return d.bar.day; });
}

// The shown days from `first` up to the one before `end`, beginning at the first one whose true highest and lowest points aren't known.
static std::span<BlockDay> daysWithoutRange (std::vector<BlockDay>& days, DaySpan shown, int first, int end)
{
    auto begin = placeFrom (std::max (shown.first, first), days);
    const auto last = placeFrom (std::min (shown.last + 1, end), days);
    while (begin < last && begin->hasTrueRange)
        ++begin;
    return begin < last ? std::span (begin, last) : std::span<BlockDay>();
}

// Finds true highest and lowest points for the shown days that only have likely ones. The older a day, the less exactly, as it takes long.
void BlockDays::completeRanges (std::vector<BlockDay>& days, int block, DaySpan shown, int present) const
{
    const auto& members = directory.memberShares (block);
    const int firstExactDay = present - exactDays (members.size());
    const int firstDayOfAllMembers = std::min (present - daysOfAllMembers, firstExactDay);

    const auto oldDays = daysWithoutRange (days, shown, present - daysWithTrueRange, firstDayOfAllMembers);
    if (! oldDays.empty())
        findRanges (largestMembers (block), oldDays, present);

    const auto newerDays = daysWithoutRange (days, shown, firstDayOfAllMembers, firstExactDay);
    if (! newerDays.empty())
        findRanges (members, newerDays, present);

    for (auto& day : daysWithoutRange (days, shown, firstExactDay, present))
    {
        auto& bar = day.bar;
        if (bar.traded && ! day.hasTrueRange)
        {
            const auto [highest, lowest] = rangeOf (block, bar.day, present);
            bar.high = std::max ({ highest, bar.open, bar.close });      // open and close were rounded in another way
            bar.low = std::min ({ lowest, bar.open, bar.close });
        }
        day.hasTrueRange = true;
    }
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (block).code);
}

// Adds earlier days to the kept history of a block, back to `first`, and some more: whoever asks for one often goes on with those before it.
void BlockDays::extendHistory (State& state, int block, int first, int present) const
{
    const int firstKept = state.history.front().bar.day;
    const int newFirst = std::max (1, std::min (first, firstKept - daysAhead));
    // The first kept day is computed again: until now, there was no close before it to compare it with.
    auto history = compute (block, newFirst, firstKept, present);
    history.insert (history.end(), std::next (state.history.begin()), state.history.end());
    state.history = std::move (history);
}

// The days of a block from `first` to the one before `present`. They are kept until the next day, or until somebody trades by hand.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int block, int first, int present) const
{
    std::lock_guard lock (state.historyMutex);
    const int dayBefore = std::max (1, first - 1);       // its close is the one that `first` is compared with
    const bool isOutdated = state.historyPresent != present || state.historyTradeCount != shares.manualTradeCount();
    if (isOutdated || state.history.empty())
    {
        state.history = compute (block, dayBefore, present - 1, present);
        state.historyPresent = present;
        state.historyTradeCount = shares.manualTradeCount();
    }
    else if (state.history.front().bar.day > dayBefore)
        extendHistory (state, block, dayBefore, present);
    return { placeFrom (first, state.history), state.history.end() };
}

// Keeps the highest and lowest points that were found for days copied from the history. It may have begun anew since then, even with fewer days.
void BlockDays::State::keepRanges (const std::vector<BlockDay>& days, int present, unsigned trades)
{
    std::lock_guard lock (historyMutex);
    const bool isSameHistory = historyPresent == present && historyTradeCount == trades && history.size() >= days.size();
    if (isSameHistory)
        std::ranges::copy (days, history.end() - std::ssize (days));
}

// The days of a block before the present one, from `first` on. Only those in `shown` are sure to have true highest and lowest points.
std::vector<BlockDay> BlockDays::days (int block, int first, int present, DaySpan shown) const
{
    if (const auto* rows = fixedBarsOf (block))
    {
        constexpr int limitPercent = 10;                 // of a day's change: an index has none, but a bar needs one
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*rows, limitPercent, first, present))
            days.push_back ({ .bar = bar });
        return days;
    }

    auto& state = states[block];
    first = std::max (1, first);
    const bool areRangesWanted = shown.first <= shown.last;
    if (! areRangesWanted)
        return historyFrom (state, block, first, present);

    // Highest and lowest points take long to find. One thread does so at a time, while others can still ask for days without them.
    std::lock_guard lock (state.rangesMutex);
    const auto trades = shares.manualTradeCount();
    auto days = historyFrom (state, block, first, present);
    completeRanges (days, block, shown, present);
    state.keepRanges (days, present, trades);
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
