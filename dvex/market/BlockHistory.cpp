// The past days of indices and sectors: their points follow what their members are worth, whatever day is asked for first.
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

struct KnownIndex { std::string_view code; double pointsIn2024; };       // at the beginning of the year
constexpr KnownIndex knownIndices[] = {
    { "SH000001", 2980 }, { "SH000002", 3120 }, { "SH000003", 245 },  { "SH000009", 4900 }, { "SH000010", 7300 },
    { "SH000016", 2330 }, { "SH000300", 3430 }, { "SH000688", 850 },  { "SH000852", 5880 }, { "SH000905", 5420 },
    { "SZ399001", 9520 }, { "SZ399005", 6000 }, { "SZ399006", 1890 }, { "SZ399102", 2350 }, { "SZ399106", 1830 },
    { "SZ399107", 1920 }, { "SZ399108", 1050 }, { "SZ399330", 4500 }, { "SZ399673", 1880 },
};
} // namespace

// The points of an index or a sector around the beginning of 2024. All but the best-known indices get a random number, always the same one.
double BlockDays::startingPoints (int block) const
{
    const auto& code = directory.block (block).code;
    for (const auto& index : knownIndices)
        if (index.code == code)
            return index.pointsIn2024;
    constexpr double fewest = 700, most = 2300;
    return fewest + (most - fewest) * randomFraction (hashText (code));
}

// What several members of an index or a sector bring into its days.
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
    double dividendsBefore = 0;           // CapitalChange::dividends on the day before the first, by weight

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

// Completes the bars of a share, so that there is one for each day from `first` to `last`. On a day without a bar, the share keeps its last price.
// Before its first bar, it has the price with which that bar began.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    auto dayWithoutTrade = bars.empty() ? DayBar() : bars.front();
    dayWithoutTrade.traded = false;
    std::vector<DayBar> days;
    auto nextBar = bars.begin();
    for (int day = first; day <= last; ++day)
    {
        while (nextBar != bars.end() && nextBar->day < day)
        {
            dayWithoutTrade.previousClose = nextBar->lastPrice();
            ++nextBar;
        }
        const bool hasBar = nextBar != bars.end() && nextBar->day == day;
        days.push_back (hasBar ? *nextBar : dayWithoutTrade);
        days.back().day = day;
    }
    return days;
}

// One bar of a share for each day from `first` to `last`, also for days on which it wasn't traded, or not yet listed.
static std::vector<DayBar> memberDays (const DailyModel& model, const Share& share, int first, int last, int presentDay,
                                      DailyModel::Content content = DailyModel::Content::wholeBars)
{
    const bool isFromFile = model.isFromFile (share);    // a file may lack days, which take their price from a much earlier bar
    auto bars = isFromFile ? model.days (share, 0, presentDay, content) : model.days (share, first, last, content);
    const bool mayLackDays = isFromFile || std::ssize (bars) <= last - first;
    if (! mayLackDays)
        return bars;
    if (bars.empty())                                    // the share is listed later: until then, it has the price of its first day
        bars = model.days (share, first, model.listedDay (share), content);
    return fillGaps (bars, first, last);
}

// Adds what one member of an index or a sector was worth, paid and traded on each day. `weight` is its usual part of the value of all members.
void BlockDays::addMemberDays (Sums& sums, const Share& share, double weight, int first, int last, int presentDay, Content content) const
{
    const auto changeSince2024 = model.capitalChange (share, first - 1);
    double circulatingShares = share.circulatingShares * changeSince2024.shareFactor;
    sums.dividendsBefore += weight * changeSince2024.dividends;

    const auto exRights = model.exRights (share, first, last);           // days on which the company paid a dividend or gave new shares
    auto nextExRights = exRights.begin();
    const bool isTradeWanted = content == Content::everything;
    const auto neededOfBars = isTradeWanted ? DailyModel::Content::wholeBars : DailyModel::Content::closesOnly;
    for (const auto& bar : memberDays (model, share, first, last, presentDay, neededOfBars))
    {
        auto& sum = sums.days[static_cast<size_t> (bar.day - first)];
        const bool isExRightsDay = nextExRights != exRights.end() && nextExRights->day == bar.day;
        if (isExRightsDay)
        {
            circulatingShares *= 1 + nextExRights->newSharesPerTen / 10.0;
            sum.dividends += weight * nextExRights->yield;
            ++nextExRights;
        }
        const int firstPrice = bar.traded ? bar.open : bar.previousClose;
        sum.valueAtOpen += circulatingShares * bar.scale.price (firstPrice);
        sum.valueAtClose += circulatingShares * bar.scale.price (bar.lastPrice());

        if (isTradeWanted && bar.traded)
        {
            sum.volume += bar.scale.shares (bar.lots);
            sum.amount += bar.scale.wholeYuan (bar.amount);
            const bool areFlowsKnown = ! share.isBShare() && bar.day > presentDay - flowDays;
            if (areFlowsKnown)
                sum.flows += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
        }
    }
}

// Adds up all members of an index or a sector, day by day. Several threads share the work.
BlockDays::Sums BlockDays::sumUpDays (int block, int first, int last, int presentDay, Content content) const
{
    const auto& members = directory.memberShares (block);
    const double usualValue = usualValueOf (block);
    Sums sums { .days = std::vector<Sums::Day> (static_cast<size_t> (last - first + 1)) };
    // The order of adding decides how a sum is rounded. So each part always has the same members, however many threads there are.
    constexpr size_t membersPerPart = 700;
    std::vector<Sums> parts ((members.size() + membersPerPart - 1) / membersPerPart, sums);
    runInParallel (parts.size(), [&] (size_t part)
    {
        const auto end = std::min (members.size(), (part + 1) * membersPerPart);
        for (size_t i = part * membersPerPart; i < end; ++i)
        {
            const auto& share = shareOf (members[i]);
            const double weight = share.usualValue() / usualValue;
            addMemberDays (parts[part], share, weight, first, last, presentDay, content);
        }
    });
    for (const auto& part : parts)
        sums += part;
    return sums;
}

// Makes up the highest and lowest points of a day, which a bar counts in hundredths. An index or a sector with many members moves less.
static void makeUpRange (DayBar& bar, Random random, bool hasManyMembers)
{
    const double usualReach = hasManyMembers ? 0.006 : 0.010;            // beyond the open and the close, as a part of them
    const double reach = usualReach * (0.3 + random.fraction());
    const double highestPoints = std::max (bar.open, bar.close) * (1 + reach * random.fraction()) / 100;
    const double lowestPoints = std::min (bar.open, bar.close) * (1 - reach * random.fraction()) / 100;
    bar.high = inHundredths (highestPoints);
    bar.low = inHundredths (lowestPoints);
}

// Makes the days of an index or a sector from what its members were worth on each of them. Highest and lowest points are made up.
std::vector<BlockDay> BlockDays::makeDays (int block, int first, int last, int presentDay, Content content) const
{
    const auto sums = sumUpDays (block, first, last, presentDay, content);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    const auto seed = model.seedFor (hashText (directory.block (block).code));
    const bool hasManyMembers = directory.memberShares (block).size() > 40;
    double dividendsSoFar = sums.dividendsBefore;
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
        day.hasFlows = bar.day > presentDay - flowDays;

        // The price of a share falls when it pays a dividend. The points don't: a factor makes up for all dividends so far.
        dividendsSoFar += sum.dividends;
        const double pointsPerYuanNow = pointsPerYuan * dividendFactor (dividendsSoFar);
        bar.open = inHundredths (sum.valueAtOpen * pointsPerYuanNow);
        bar.close = inHundredths (sum.valueAtClose * pointsPerYuanNow);
        bar.previousClose = days.empty() ? 0 : days.back().bar.close;
        if (bar.previousClose == 0)                      // no earlier close is known
            bar.previousClose = bar.open;
        constexpr uint64_t madeUpRanges = 0x41;          // what the random numbers are for
        makeUpRange (bar, Random (randomBits (seed, madeUpRanges, static_cast<uint64_t> (bar.day))), hasManyMembers);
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
    double  dividends = 0;                // CapitalChange::dividends, by weight

    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }
    int  priceBefore (int minute) const { return path != nullptr ? (*path)[minute - 1].last : previousClose; }
};

namespace
{
// What all members together are worth at the end of a minute, and what they are worth at least and at most while it runs.
struct MinuteValue
{
    int64_t atEnd = 0, atLeast = 0, atMost = 0;
    void operator+= (const MinuteValue& other)
    {
        atEnd += other.atEnd;
        atLeast += other.atLeast;
        atMost += other.atMost;
    }
};
using DayValues = std::array<MinuteValue, tradingMinutesPerDay>;

// Adds what a member is worth in each minute of a day. In a minute without trade, its price stays the same.
void addValuesOf (const MemberDay& member, DayValues& values)
{
    int price = member.previousClose;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        int lowest = price, highest = price;
        if (member.tradedIn (m))
        {
            const auto& minute = (*member.path)[m];
            lowest = std::min (price, minute.low);
            highest = std::max (price, minute.high);
            price = minute.last;
        }
        values[static_cast<size_t> (m)] += { .atEnd = member.weight * price, .atLeast = member.weight * lowest, .atMost = member.weight * highest };
    }
}

// What all members together are worth in each minute of a day. Several threads add up some members each.
DayValues sumUpMinutes (const std::vector<MemberDay>& members)
{
    std::array<DayValues, numParallelParts> parts {};
    parallelForParts (members.size(), [&] (size_t part, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            addValuesOf (members[i], parts[part]);
    });
    DayValues sums {};
    for (const auto& part : parts)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            sums[m] += part[m];
    return sums;
}

// What all members together are worth after each three seconds of a minute. The day's first minute can't be asked for: it has none before it.
std::array<int64_t, slotsPerMinute> valuesDuring (int minute, const std::vector<MemberDay>& members)
{
    std::array<int64_t, slotsPerMinute> values {};
    for (const auto& member : members)
    {
        SlotPrices newPrices {};                         // after each three seconds; 0 without a trade
        if (member.tradedIn (minute))
            member.path->view().prices (minute, newPrices);
        int price = member.priceBefore (minute);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            if (newPrices[slot] != 0)
                price = newPrices[slot];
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

    // Within a minute, the value may have gone further than at its end. Only minutes in which that is possible are looked at closely.
    for (int m = 1; m < tradingMinutesPerDay; ++m)       // minute 0 is the opening auction, which has a single price
    {
        const auto& minute = minutes[static_cast<size_t> (m)];
        if (minute.atMost > highest || minute.atLeast < lowest)
        {
            const auto values = valuesDuring (m, members);
            highest = std::max (highest, std::ranges::max (values));
            lowest = std::min (lowest, std::ranges::min (values));
        }
    }
    return { highest, lowest };
}
} // namespace

// How each member of an index or a sector moved on a day that is over, and how much it counted.
std::vector<MemberDay> BlockDays::followMembers (int block, int day, int presentDay) const
{
    const auto& numbers = directory.memberShares (block);
    const double usualValue = usualValueOf (block);
    std::vector<MemberDay> members (numbers.size());
    parallelForParts (numbers.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
        {
            const auto& share = shareOf (numbers[i]);
            const double partOfBlock = share.usualValue() / usualValue;
            const auto changeSince2024 = model.capitalChange (share, day);
            const double circulatingShares = std::floor (share.circulatingShares * changeSince2024.shareFactor);
            const auto bar = memberDays (model, share, day, day, presentDay).front();
            members[i] = { .path = shares.path (share, bar), .weight = weightOf (circulatingShares, bar.scale),
                           .previousClose = bar.previousClose, .dividends = changeSince2024.dividends * partOfBlock };
        }
    });
    return members;
}

// Finds the highest and lowest points that an index or a sector reached on a day that is over. They follow from every trade of its members.
void BlockDays::findExactRange (BlockDay& day, int block, int presentDay) const
{
    day.hasTrueRange = true;
    auto& bar = day.bar;
    if (! bar.traded)
        return;
    const auto members = followMembers (block, bar.day, presentDay);
    double dividends = 0;
    for (const auto& member : members)
        dividends += member.dividends;
    const double factor = pointsPerValue (block, dividends);
    const auto pointsOf = [&] (int64_t value) { return static_cast<int> (static_cast<double> (value) * factor + 0.5); };

    const auto [highestValue, lowestValue] = findHighestAndLowestValue (members);
    bar.high = std::max ({ pointsOf (highestValue), bar.open, bar.close });
    bar.low = std::min ({ pointsOf (lowestValue), bar.open, bar.close });
}

// The members of an index or a sector that are usually worth most. There are at most 100, which are enough to follow an old day.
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

// Finds the highest and lowest points of a day from what some members were worth after each minute. The curve of these values is scaled so that it
// ends at the day's close, and shifted so that it begins at the day's open. The shift fades away until the close.
static void setRange (DayBar& bar, const MinuteValues& values)
{
    const double pointsPerValue = bar.close / values.back();
    const double shiftAtOpen = bar.open - values.front() * pointsPerValue;
    double highest = std::max (bar.open, bar.close);
    double lowest = std::min (bar.open, bar.close);
    constexpr size_t lastMinute = tradingMinutesPerDay - 1;
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto minutesLeft = static_cast<double> (lastMinute - m);
        const double shift = shiftAtOpen * minutesLeft / lastMinute;
        const double points = values[m] * pointsPerValue + shift;
        highest = std::max (highest, points);
        lowest = std::min (lowest, points);
    }
    bar.high = static_cast<int> (highest + 0.5);
    bar.low = static_cast<int> (lowest + 0.5);
}

// Adds what a share was worth at the end of each minute on some days in a row. `values` has an entry for each of these days, beginning with `first`.
void BlockDays::addValuesByMinute (const Share& share, int first, int presentDay, std::vector<MinuteValues>& values) const
{
    const int last = first + static_cast<int> (values.size()) - 1;
    const auto exRights = model.exRights (share, first, last);           // days on which the company may have given new shares
    double circulatingShares = model.circulatingShares (share, first);
    for (const auto& bar : memberDays (model, share, first, last, presentDay))
    {
        const bool isExRightsDay = std::ranges::find (exRights, bar.day, &ExRights::day) != exRights.end();
        if (isExRightsDay)
            circulatingShares = model.circulatingShares (share, bar.day);

        std::array<int, tradingMinutesPerDay> prices;    // in price steps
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
void BlockDays::findRangesByMinute (std::span<BlockDay> days, const std::vector<int>& members, int presentDay) const
{
    std::vector<std::vector<MinuteValues>> parts (numParallelParts, std::vector<MinuteValues> (days.size()));    // each sums up some members
    const bool isWorthThreads = members.size() * days.size() > 2000;
    parallelForParts (members.size(), [&] (size_t part, size_t firstMember, size_t endOfMembers)
    {
        for (size_t i = firstMember; i < endOfMembers; ++i)
            addValuesByMinute (shareOf (members[i]), days.front().bar.day, presentDay, parts[part]);
    }, isWorthThreads);

    for (size_t i = 0; i < days.size(); ++i)
    {
        MinuteValues values {};
        for (const auto& part : parts)
            std::ranges::transform (values, part[i], values.begin(), std::plus());
        auto& day = days[i];
        if (day.bar.traded && values.back() > 0)
            setRange (day.bar, values);
        day.hasTrueRange = true;
    }
}

// The place of the first of these days that isn't before `day`.
static std::vector<BlockDay>::iterator firstNotBefore (int day, std::vector<BlockDay>& days)
{
    return std::ranges::lower_bound (days, day, {}, [] (const BlockDay& d) { return d.bar.day; });
}

// Of the shown days between `first` and `end`, those from the first one on whose true highest and lowest points aren't known yet.
static std::span<BlockDay> daysToComplete (std::vector<BlockDay>& days, DaySpan shown, int first, int end)
{
    auto begin = firstNotBefore (std::max (shown.first, first), days);
    const auto last = firstNotBefore (std::min (shown.last + 1, end), days);
    while (begin < last && begin->hasTrueRange)
        ++begin;
    return begin < last ? std::span (begin, last) : std::span<BlockDay>();
}

// Finds true highest and lowest points for the days that are shown. As this takes long, they are less exact the older a day is.
void BlockDays::completeRanges (std::vector<BlockDay>& days, int block, DaySpan shown, int presentDay) const
{
    const auto& members = directory.memberShares (block);
    const int firstExactDay = presentDay - exactDays (members.size());
    const int firstDayOfAllMembers = std::min (presentDay - daysOfAllMembers, firstExactDay);

    const auto oldDays = daysToComplete (days, shown, presentDay - daysWithTrueRange, firstDayOfAllMembers);
    if (! oldDays.empty())
        findRangesByMinute (oldDays, largestMembers (block), presentDay);

    const auto newerDays = daysToComplete (days, shown, firstDayOfAllMembers, firstExactDay);
    if (! newerDays.empty())
        findRangesByMinute (newerDays, members, presentDay);

    for (auto& day : daysToComplete (days, shown, firstExactDay, presentDay))
        if (! day.hasTrueRange)
            findExactRange (day, block, presentDay);
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (block).code);
}

// Adds earlier days to the history that is kept of an index or a sector: from `first` on, but at least 20, as a chart often asks for more and more.
void BlockDays::extendHistory (State& state, int block, int first, int presentDay) const
{
    constexpr int fewestNewDays = 20;
    const int firstKept = state.history.front().bar.day;
    const int newFirst = std::max (1, std::min (first, firstKept - fewestNewDays));
    // The first kept day is made again: until now, there was no close before it to compare it with.
    auto history = makeDays (block, newFirst, firstKept, presentDay);
    history.insert (history.end(), std::next (state.history.begin()), state.history.end());
    state.history = std::move (history);
}

// The past days of an index or a sector, from `first` on. They are kept until the next day, or until a manual trade changes prices.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int block, int first, int presentDay) const
{
    std::lock_guard lock (state.historyMutex);
    const int dayBefore = std::max (1, first - 1);       // `first` is compared with its close
    const bool isOutdated = state.presentDayOfHistory != presentDay || state.manualTradesInHistory != shares.manualTradeCount();
    if (isOutdated || state.history.empty())
    {
        state.history = makeDays (block, dayBefore, presentDay - 1, presentDay);
        state.presentDayOfHistory = presentDay;
        state.manualTradesInHistory = shares.manualTradeCount();
    }
    else if (state.history.front().bar.day > dayBefore)
        extendHistory (state, block, dayBefore, presentDay);
    return { firstNotBefore (first, state.history), state.history.end() };
}

// Keeps the highest and lowest points that were found for a copy of the newest days, unless the history was made anew in the meantime.
void BlockDays::State::keepRanges (const std::vector<BlockDay>& days, int presentDay, unsigned manualTradeCount)
{
    std::lock_guard lock (historyMutex);
    const bool isSameHistory = presentDayOfHistory == presentDay && manualTradesInHistory == manualTradeCount;
    const bool hasAllDays = history.size() >= days.size();
    if (isSameHistory && hasAllDays)
        std::ranges::copy (days, history.end() - std::ssize (days));
}

// The past days of an index or a sector, from `first` on. Only those in `shown` are sure to have true highest and lowest points.
std::vector<BlockDay> BlockDays::days (int block, int first, int presentDay, DaySpan shown) const
{
    if (const auto* rows = fixedBarsOf (block))          // a file, which also has the present day
    {
        constexpr int limitPercent = 10;                 // of a day's change: an index has no limit, but a bar needs one
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*rows, limitPercent, first, presentDay))
            days.push_back ({ .bar = bar });
        return days;
    }

    auto& state = states[block];
    const bool areRangesWanted = shown.first <= shown.last;
    if (! areRangesWanted)
        return historyFrom (state, block, first, presentDay);

    // To find highest and lowest points takes long. One thread does so at a time, while others can still ask for days without them.
    std::lock_guard lock (state.rangesMutex);
    const auto manualTrades = shares.manualTradeCount();
    auto days = historyFrom (state, block, first, presentDay);
    completeRanges (days, block, shown, presentDay);
    state.keepRanges (days, presentDay, manualTrades);
    return days;
}

// How much an index or a sector rose on each day from `first` to `last`, which are over: 0.01 is one percent.
std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    // The first change is that from the close of the day before. The day after `last` counts as the present one.
    std::vector<double> changes;
    for (const auto& day : makeDays (block, first - 1, last, last + 1, Content::levels))
        if (day.bar.day >= first)
            changes.push_back (day.bar.change());
    return changes;
}
} // namespace market
