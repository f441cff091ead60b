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

// The points of an index or a sector at the beginning of 2024, from which its other days follow. Only the best-known are near the real ones.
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
        double  dividends = 0;            // paid on that day, as a part of the value of all members
        Flows   flows {};

        // Adds what a member's circulating shares were worth when the day began and when it ended.
        void addValue (const DayBar& bar, double circulatingShares)
        {
            const int firstPrice = bar.traded ? bar.open : bar.previousClose;    // without trade, the price stays the same
            valueAtOpen += circulatingShares * bar.scale.price (firstPrice);
            valueAtClose += circulatingShares * bar.scale.price (bar.lastPrice());
        }

        // Adds what was traded of a member. Where its money came from is only known for the newest days, and not for B shares.
        void addTrade (const DailyModel& model, const Share& share, const DayBar& bar, int presentDay)
        {
            volume += bar.scale.shares (bar.lots);
            amount += bar.scale.wholeYuan (bar.amount);
            const bool areFlowsKnown = ! share.isBShare() && bar.day > presentDay - flowDays;
            if (areFlowsKnown)
                flows += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
        }

        // This day of the index or the sector with all that was traded of its members, but still without points.
        BlockDay withoutPoints (int day, int presentDay) const
        {
            BlockDay result;
            result.bar.day = day;
            result.bar.traded = volume > 0;
            result.bar.lots = volume / 100;              // a lot has 100 shares
            result.bar.amount = amount;
            result.flows = flows;
            result.hasFlows = day > presentDay - flowDays;
            return result;
        }
    };
    std::vector<Day> days;
    double dividendsBefore = 0;           // paid since 2024 began, up to the day before the first; below 0 if that was earlier

    // Adds what other members bring into the same days.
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
// Before its first bar, it has the close with which that bar is compared.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    const auto firstBar = bars.empty() ? DayBar() : bars.front();
    int lastPrice = firstBar.previousClose;
    std::vector<DayBar> days;
    auto nextBar = bars.begin();
    for (int day = first; day <= last; ++day)
    {
        while (nextBar != bars.end() && nextBar->day < day)
        {
            lastPrice = nextBar->lastPrice();
            ++nextBar;
        }
        const bool hasBar = nextBar != bars.end() && nextBar->day == day;
        days.push_back (hasBar ? *nextBar : DayBar { .day = day, .traded = false, .scale = firstBar.scale, .previousClose = lastPrice });
    }
    return days;
}

// One bar of a share for each day from `first` to `last`, also if it wasn't traded or listed. Some shares have their bars in a file.
static std::vector<DayBar> memberDays (const DailyModel& model, const Share& share, int first, int last, int presentDay,
                                      DailyModel::Content content = DailyModel::Content::wholeBars)
{
    const bool isFromFile = model.isFromFile (share);    // a file may lack days, which take their price from a bar long before `first`
    auto bars = isFromFile ? model.days (share, 0, presentDay, content) : model.days (share, first, last, content);
    const bool hasEachDay = ! isFromFile && std::ssize (bars) == last - first + 1;
    if (hasEachDay)
        return bars;
    if (bars.empty())                                    // the share was listed later: until then, it has the price of its first bar
        bars = model.days (share, first, model.listedDay (share), content);
    return fillGaps (bars, first, last);
}

// Adds what one member of an index or a sector was worth, paid and traded on each day. `partOfBlock` is its usual part of the value of all members:
// a dividend of 2% of the share's price is one of 2% * `partOfBlock` for the index.
void BlockDays::addMemberDays (Sums& sums, const Share& share, double partOfBlock, int first, int last, int presentDay, Content content) const
{
    const auto sinceStartOf2024 = model.capitalChange (share, first - 1);        // new shares and dividends up to the day before the first
    double circulatingShares = share.circulatingShares * sinceStartOf2024.shareFactor;
    sums.dividendsBefore += partOfBlock * sinceStartOf2024.dividends;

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
            sum.dividends += partOfBlock * nextExRights->yield;
            ++nextExRights;
        }
        sum.addValue (bar, circulatingShares);
        if (isTradeWanted && bar.traded)
            sum.addTrade (model, share, bar, presentDay);
    }
}

// Adds up what all members of an index or a sector were worth, paid and traded on each day. Several threads share the work.
BlockDays::Sums BlockDays::sumUpDays (int block, int first, int last, int presentDay, Content content) const
{
    const auto& members = directory.memberShares (block);
    const double usualValueOfAll = usualValueOf (block); // of their circulating shares, at the price around which each share moves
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
            const double partOfBlock = share.usualValue() / usualValueOfAll;
            addMemberDays (parts[part], share, partOfBlock, first, last, presentDay, content);
        }
    });
    for (const auto& part : parts)
        sums += part;
    return sums;
}

// Makes up the highest and lowest points of an index on a day, as the true ones take long to find. They lie a little beyond its open and close.
static void makeUpRange (DayBar& bar, uint64_t seedOfIndex, double usualReach)
{
    constexpr uint64_t madeUpRanges = 0x41;              // what the random numbers are for
    Random random (randomBits (seedOfIndex, madeUpRanges, static_cast<uint64_t> (bar.day)));
    const double reach = usualReach * (0.3 + random.fraction());         // as a part of the points; it differs from day to day
    const double highestPoints = std::max (bar.open, bar.close) * (1 + reach * random.fraction()) / 100;  // a bar has hundredths
    const double lowestPoints = std::min (bar.open, bar.close) * (1 - reach * random.fraction()) / 100;
    bar.high = inHundredths (highestPoints);
    bar.low = inHundredths (lowestPoints);
}

// The days of an index or a sector, whose points follow what its members were worth on each of them. Only highest and lowest points are made up.
std::vector<BlockDay> BlockDays::makeDays (int block, int first, int last, int presentDay, Content content) const
{
    const auto sums = sumUpDays (block, first, last, presentDay, content);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    const auto seed = model.seedFor (hashText (directory.block (block).code));
    const bool hasManyMembers = directory.memberShares (block).size() > 40;
    const double usualReach = hasManyMembers ? 0.006 : 0.010;            // of highest and lowest points: moves of many members partly cancel out
    double dividendsSoFar = sums.dividendsBefore;
    std::vector<BlockDay> days;
    for (const auto& sum : sums.days)
    {
        auto day = sum.withoutPoints (first + static_cast<int> (days.size()), presentDay);
        auto& bar = day.bar;

        // A dividend lowers what the members are worth, but not the points. So each yuan brings more points after it.
        dividendsSoFar += sum.dividends;
        const double pointsPerYuanOnDay = pointsPerYuan * dividendFactor (dividendsSoFar);
        bar.open = inHundredths (sum.valueAtOpen * pointsPerYuanOnDay);
        bar.close = inHundredths (sum.valueAtClose * pointsPerYuanOnDay);
        bar.previousClose = days.empty() ? 0 : days.back().bar.close;
        if (bar.previousClose == 0)                      // no earlier close is known
            bar.previousClose = bar.open;
        makeUpRange (bar, seed, usualReach);
        days.push_back (day);
    }
    return days;
}

// What a member did on a day that is over.
struct MemberDay
{
    std::shared_ptr<const DayPath> path;  // null: it wasn't traded
    int64_t valuePerPriceStep = 0;        // by so much its circulating shares are worth more if the price rises by a step
    int     previousClose = 0;
    double  dividends = 0;                // paid since 2024 began, as a part of the value of all members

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
        const auto valueAt = [&] (int priceInSteps) { return member.valuePerPriceStep * priceInSteps; };
        values[static_cast<size_t> (m)] += { .atEnd = valueAt (price), .atLeast = valueAt (lowest), .atMost = valueAt (highest) };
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
            member.path->view().fillPrices (minute, newPrices);
        int price = member.priceBefore (minute);
        for (size_t slot = 0; slot < slotsPerMinute; ++slot)
        {
            if (newPrices[slot] != 0)
                price = newPrices[slot];
            values[slot] += member.valuePerPriceStep * price;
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

// How the price of each member of an index or a sector moved on a day that is over, and how much this changed what its shares were worth.
std::vector<MemberDay> BlockDays::followMembers (int block, int day, int presentDay) const
{
    const auto& numbers = directory.memberShares (block);
    const double usualValueOfBlock = usualValueOf (block);
    std::vector<MemberDay> members (numbers.size());
    parallelForParts (numbers.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
        {
            const auto& share = shareOf (numbers[i]);
            const auto bar = memberDays (model, share, day, day, presentDay).front();
            const auto sinceStartOf2024 = model.capitalChange (share, day);      // new shares, and dividends as parts of the share's price
            const double circulatingShares = std::floor (share.circulatingShares * sinceStartOf2024.shareFactor);
            const double partOfBlock = share.usualValue() / usualValueOfBlock;
            const double dividendsOfBlock = sinceStartOf2024.dividends * partOfBlock;    // as parts of what all members are worth
            members[i] = { .path = shareDays.path (share, bar), .valuePerPriceStep = valuePerPriceStep (circulatingShares, bar.scale),
                           .previousClose = bar.previousClose, .dividends = dividendsOfBlock };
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
    double dividends = 0;                                // they lowered what the members are worth, but not the points
    for (const auto& member : members)
        dividends += member.dividends;
    const double pointsForValue = pointsPerValue (block, dividends);
    const auto pointsOf = [&] (int64_t value) { return static_cast<int> (static_cast<double> (value) * pointsForValue + 0.5); };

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
        const double shift = shiftAtOpen * static_cast<double> (lastMinute - m) / lastMinute;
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
            shareDays.findPrices (share, bar, prices);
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
    const int firstDay = days.front().bar.day;
    std::vector<std::vector<MinuteValues>> sumsOfThreads (numParallelParts, std::vector<MinuteValues> (days.size()));    // each adds up some members
    const bool isWorthThreads = members.size() * days.size() > 2000;
    parallelForParts (members.size(), [&] (size_t thread, size_t firstMember, size_t endOfMembers)
    {
        for (size_t i = firstMember; i < endOfMembers; ++i)
            addValuesByMinute (shareOf (members[i]), firstDay, presentDay, sumsOfThreads[thread]);
    }, isWorthThreads);

    for (size_t i = 0; i < days.size(); ++i)
    {
        MinuteValues values {};
        for (const auto& sums : sumsOfThreads)
            std::ranges::transform (values, sums[i], values.begin(), std::plus());
        auto& day = days[i];
        if (day.bar.traded && values.back() > 0)
            setRange (day.bar, values);
        day.hasTrueRange = true;                         // a day without trade has nothing more to find
    }
}

// The place of the first of these days that isn't before `day`.
static std::vector<BlockDay>::iterator firstNotBefore (int day, std::vector<BlockDay>& days)
{
    return std::ranges::lower_bound (days, day, {}, [] (const BlockDay& d) { return d.bar.day; });
}

// The shown days from `first` up to the one before `end`. Those at their beginning whose true highest and lowest points are known are left out.
static std::span<BlockDay> daysToComplete (std::vector<BlockDay>& days, DaySpan shown, int first, int end)
{
    auto begin = firstNotBefore (std::max (shown.first, first), days);
    const auto endOfShown = firstNotBefore (std::min (shown.last + 1, end), days);
    while (begin < endOfShown && begin->hasTrueRange)
        ++begin;
    return begin < endOfShown ? std::span (begin, endOfShown) : std::span<BlockDay>();
}

// Finds the highest and lowest points of the days that are shown. This takes long, so they are found less exactly the older a day is: on the newest
// days from every trade of all members, on older ones from their prices at the end of each minute, on the oldest from those of the largest members.
void BlockDays::completeRanges (std::vector<BlockDay>& days, int block, DaySpan shown, int presentDay) const
{
    const auto& members = directory.memberShares (block);
    const int firstWithAllTrades = presentDay - exactDays (members.size());
    const int firstWithAllMembers = std::min (presentDay - daysOfAllMembers, firstWithAllTrades);    // earlier if there are few members
    const int firstWithLargestMembers = presentDay - daysWithTrueRange;

    const auto daysWithLargestMembers = daysToComplete (days, shown, firstWithLargestMembers, firstWithAllMembers);
    if (! daysWithLargestMembers.empty())
        findRangesByMinute (daysWithLargestMembers, largestMembers (block), presentDay);

    const auto daysWithAllMembers = daysToComplete (days, shown, firstWithAllMembers, firstWithAllTrades);
    if (! daysWithAllMembers.empty())
        findRangesByMinute (daysWithAllMembers, members, presentDay);

    for (auto& day : daysToComplete (days, shown, firstWithAllTrades, presentDay))
        if (! day.hasTrueRange)                          // some days may be complete already, as they were shown before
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

// The past days of an index or a sector, from `first` on. They are kept until the next day, or until somebody trades by hand.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int block, int first, int presentDay) const
{
    std::lock_guard lock (state.historyMutex);
    const int dayBefore = std::max (1, first - 1);       // is kept, too: the change on day `first` is counted from its close
    const bool isOutdated = state.presentDayOfHistory != presentDay || state.manualTradesInHistory != shareDays.manualTradeCount();
    if (isOutdated || state.history.empty())
    {
        state.history = makeDays (block, dayBefore, presentDay - 1, presentDay);
        state.presentDayOfHistory = presentDay;
        state.manualTradesInHistory = shareDays.manualTradeCount();
    }
    else if (state.history.front().bar.day > dayBefore)
        extendHistory (state, block, dayBefore, presentDay);
    return { firstNotBefore (first, state.history), state.history.end() };
}

// Keeps `days`, whose true highest and lowest points were found, as the newest of the history, unless this was made anew since, with other prices.
void BlockDays::State::keepRanges (const std::vector<BlockDay>& days, int presentDay, unsigned manualTradeCount)
{
    std::lock_guard lock (historyMutex);
    const bool isSameHistory = presentDayOfHistory == presentDay && manualTradesInHistory == manualTradeCount;
    const bool hasAllDays = history.size() >= days.size();
    if (isSameHistory && hasAllDays)
        std::ranges::copy (days, history.end() - std::ssize (days));
}

// The past days of an index or a sector, from `first` on. Highest and lowest points are made up, but on the days in `shown` they are the true ones.
std::vector<BlockDay> BlockDays::days (int block, int first, int presentDay, DaySpan shown) const
{
    if (const auto* rows = fixedBarsOf (block))          // a file, which also has the present day
    {
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*rows, limitPercentOfIndices, first, presentDay))
            days.push_back ({ .bar = bar });
        return days;
    }

    auto& state = states[block];
    const bool areRangesWanted = shown.first <= shown.last;
    if (! areRangesWanted)
        return historyFrom (state, block, first, presentDay);

    // To find highest and lowest points takes long. One thread does so at a time, while others can still ask for days without them.
    std::lock_guard lock (state.rangesMutex);
    const auto manualTradesAtStart = shareDays.manualTradeCount();       // if there are more at the end, prices have changed: nothing is kept
    auto days = historyFrom (state, block, first, presentDay);
    completeRanges (days, block, shown, presentDay);
    state.keepRanges (days, presentDay, manualTradesAtStart);
    return days;
}

// How much an index or a sector rose on each day from `first` to `last`, which are over: 0.01 is one percent.
std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    const int dayBefore = first - 1;                     // the first change is counted from its close
    const int presentDay = last + 1;                     // seen from it, all these days are over
    std::vector<double> changes;
    for (const auto& day : makeDays (block, dayBefore, last, presentDay, Content::levels))
        if (day.bar.day >= first)
            changes.push_back (day.bar.change());
    return changes;
}
} // namespace market
