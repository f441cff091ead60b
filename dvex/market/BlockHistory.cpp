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

double BlockDays::baseOf (int block) const
{
    const auto& code = directory.block (block).code;
    for (const auto& level : levels)
        if (level.code == code)
            return level.points;
    return 700 + 1600 * unitOf (hashText (code));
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

    void addLevel (size_t day, const DayBar& bar, double capital)
    {
        const double close = capital * bar.scale.price (bar.lastPrice());
        value[day] += close;
        open[day] += bar.traded ? capital * bar.scale.price (bar.open) : close;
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
    double paidBefore = 0;                // Capital::paid on the day before the first, by weight
};

// One bar for each day. On a day without one, a share counts as if it was suspended: at its last close, or, before its first day, at the
// previousClose of that day. What a file says of days after the present one isn't known yet.
std::vector<DayBar> BlockDays::memberDays (const Share& share, int first, int last, int present, DailyModel::Whole whole) const
{
    const bool fixed = model.fixedHistory().daysOf (share.info->code) != nullptr;
    auto bars = model.days (share, fixed ? 0 : first, fixed ? present : last, whole);
    if (! fixed && std::ssize (bars) > last - first)
        return bars;
    if (bars.empty())
        bars = model.days (share, first, model.listedDay (share), whole);

    auto resting = bars.empty() ? DayBar() : bars.front();
    resting.traded = false;
    std::vector<DayBar> days;
    auto bar = bars.begin();
    for (int day = first; day <= last; ++day)
    {
        for (; bar != bars.end() && bar->day < day; ++bar)
            resting.previousClose = bar->lastPrice();
        days.push_back (bar != bars.end() && bar->day == day ? *bar : resting);
        days.back().day = day;
    }
    return days;
}

// Highest and lowest points that are likely, until somebody wants to see the true ones.
static void guessRange (DayBar& bar, Random random, bool large)
{
    const double reach = (large ? 0.006 : 0.010) * (0.3 + random.unit());
    bar.high = hundredths (std::max (bar.open, bar.close) * (1 + reach * random.unit()) / 100);
    bar.low = hundredths (std::min (bar.open, bar.close) * (1 - reach * random.unit()) / 100);
}

std::vector<BlockDay> BlockDays::compute (int block, int first, int last, int present, bool levelsOnly) const
{
    const auto& members = directory.memberShares (block);
    const auto count = static_cast<size_t> (last - first + 1);
    const double size = sizeOf (block);
    const auto addMember = [&] (Sums& sums, const Share& share)
    {
        const double weight = share.size() / size;
        const auto before = model.capital (share, first - 1);
        sums.paidBefore += weight * before.paid;
        double capital = share.circulating * before.shares;
        const auto events = model.exRights (share, first, last);
        auto event = events.begin();
        for (const auto& bar : memberDays (share, first, last, present, levelsOnly ? DailyModel::Whole::none : DailyModel::Whole::all))
        {
            const auto day = static_cast<size_t> (bar.day - first);
            for (; event != events.end() && event->day <= bar.day; ++event)
            {
                capital *= 1 + event->bonusTenths / 10.0;
                sums.paid[day] += weight * event->yield;
            }
            sums.addLevel (day, bar, capital);
            if (! bar.traded || levelsOnly)
                continue;
            sums.addTrades (day, bar);
            if (! share.isB() && bar.day > present - flowDays)
                sums.flows[day] += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
        }
    };

    // Always the same parts in the same order, whatever number of threads works on them.
    constexpr size_t partSize = 700;
    std::vector<Sums> parts ((members.size() + partSize - 1) / partSize, Sums (count));
    runAtOnce (parts.size(), [&] (size_t part)
    {
        for (size_t m = part * partSize; m < std::min (members.size(), (part + 1) * partSize); ++m)
            addMember (parts[part], directory.shares()[static_cast<size_t> (members[m])]);
    });
    Sums sums (count);
    for (const auto& part : parts)
        sums += part;

    const double base = baseOf (block) / size;
    const auto key = model.mixed (hashText (directory.block (block).code));
    double paid = sums.paidBefore;
    int before = 0;
    std::vector<BlockDay> days (count);
    for (size_t i = 0; i < count; ++i)
    {
        paid += sums.paid[i];
        const double factor = base * exponential (paid);
        auto& day = days[i];
        auto& bar = day.bar;
        bar.day = first + static_cast<int> (i);
        bar.traded = sums.volume[i] > 0;
        bar.close = hundredths (sums.value[i] * factor);
        bar.open = hundredths (sums.open[i] * factor);
        bar.previousClose = before != 0 ? before : bar.open;
        before = bar.close;
        guessRange (bar, Random (mix (key, 0x41, static_cast<uint64_t> (bar.day))), members.size() > 40);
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
    double  paid = 0;                     // Capital::paid, by weight

    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }
    int  priceBefore (int minute) const { return path != nullptr ? (*path)[minute - 1].last : previousClose; }
};

namespace
{
// The value of all members in one minute. It never leaves the limits, which are the sums of their highest and lowest prices.
struct MinuteValue { int64_t atEnd = 0, upperLimit = 0, lowerLimit = 0; };
using DayValues = std::array<MinuteValue, minutesPerDay>;

void addMember (DayValues& values, const MemberDay& member)
{
    int price = member.previousClose;
    for (int m = 0; m < minutesPerDay; ++m)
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
    std::vector<DayValues> parts (partsOfWork);
    inParts (members.size(), [&] (size_t part, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            addMember (parts[part], members[i]);
    });
    auto& sum = parts[0];
    for (size_t part = 1; part < parts.size(); ++part)
        for (size_t m = 0; m < minutesPerDay; ++m)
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
    for (int m = 1; m < minutesPerDay; ++m)              // the first one is the auction, which has one price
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

std::vector<MemberDay> BlockDays::followMembers (int block, int day, int present) const
{
    const auto& numbers = directory.memberShares (block);
    const double size = sizeOf (block);
    std::vector<MemberDay> members (numbers.size());
    inParts (numbers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (numbers[i])];
            const auto capital = model.capital (share, day);
            const auto bar = memberDays (share, day, day, present).front();
            members[i] = { shares.path (share, bar), weightOf (std::floor (share.circulating * capital.shares), bar.scale),
                           bar.previousClose, capital.paid * (share.size() / size) };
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

// Highest and lowest points of days in a row, minute by minute, from the prices of all members or of the largest.
void BlockDays::findRanges (int block, std::span<BlockDay> days, int present, bool ofAll) const
{
    auto numbers = directory.memberShares (block);
    if (! ofAll && numbers.size() > membersFollowed)
    {
        const auto sizeOfShare = [&] (int number) { return directory.shares()[static_cast<size_t> (number)].size(); };
        std::ranges::partial_sort (numbers, numbers.begin() + membersFollowed, [&] (int a, int b)
        {
            return std::pair (-sizeOfShare (a), a) < std::pair (-sizeOfShare (b), b);
        });
        numbers.resize (membersFollowed);
    }
    const int first = days.front().bar.day, last = days.back().bar.day;
    using Values = std::vector<std::array<double, minutesPerDay>>;
    std::vector<Values> parts (partsOfWork, Values (days.size()));
    const auto addMembers = [&] (size_t part, size_t begin, size_t end)
    {
        std::array<int, minutesPerDay> prices;
        for (size_t i = begin; i < end; ++i)
        {
            const auto& share = directory.shares()[static_cast<size_t> (numbers[i])];
            const auto events = model.exRights (share, first, last);
            auto event = events.begin();
            double capital = model.circulating (share, first);
            for (const auto& bar : memberDays (share, first, last, present))
            {
                if (event != events.end() && event->day <= bar.day)
                    capital = model.circulating (share, (event++)->day);
                if (bar.traded)
                    shares.findPrices (share, bar, prices);
                else
                    prices.fill (bar.previousClose);
                const double weight = capital * bar.scale.price (1);
                auto& values = parts[part][static_cast<size_t> (bar.day - first)];
                for (size_t m = 0; m < minutesPerDay; ++m)
                    values[m] += weight * prices[m];
            }
        }
    };
    inParts (numbers.size(), addMembers, numbers.size() * days.size() > 2000);

    for (auto& day : days)
    {
        auto& bar = day.bar;
        auto& values = parts[0][static_cast<size_t> (bar.day - first)];
        for (size_t part = 1; part < parts.size(); ++part)
            for (size_t m = 0; m < minutesPerDay; ++m)
                values[m] += parts[part][static_cast<size_t> (bar.day - first)][m];
        if (! bar.traded || values.back() <= 0)
            continue;
        // A value is worth so many points that the close fits; what is then missing at the open fades during the day.
        const double points = bar.close / values.back(), missing = bar.open - values.front() * points;
        double highest = 0, lowest = bar.close;
        for (size_t m = 0; m < minutesPerDay; ++m)
        {
            const double level = values[m] * points + missing * static_cast<double> (minutesPerDay - 1 - m) / (minutesPerDay - 1);
            highest = std::max (highest, level);
            lowest = std::min (lowest, level);
        }
        bar.high = std::max ({ bar.open, bar.close, static_cast<int> (highest + 0.5) });
        bar.low = std::min ({ bar.open, bar.close, static_cast<int> (lowest + 0.5) });
    }
}

// How a day's range is found depends on how long ago the day was, never on who has asked for it before.
void BlockDays::completeRanges (std::vector<BlockDay>& history, int block, int from, int to, int present) const
{
    const int exactFrom = present - exactDays (directory.memberShares (block).size());
    const auto at = [&] (int day) { return std::ranges::lower_bound (history, day, {}, [] (const BlockDay& d) { return d.bar.day; }); };
    const auto complete = [&] (int first, int last, bool ofAll)
    {
        auto begin = at (std::max (from, first));
        const auto end = at (std::min (to + 1, last));
        while (begin < end && begin->hasRange)
            ++begin;
        if (begin < end)
            findRanges (block, std::span (begin, end), present, ofAll);
        for (; begin < end; ++begin)
            begin->hasRange = true;
    };
    const int recentFrom = std::min (present - recentDays, exactFrom);
    complete (present - likelyDays, recentFrom, false);
    complete (recentFrom, exactFrom, true);
    for (auto day = at (std::max (from, exactFrom)); day < at (std::min (to + 1, present)); ++day)
        if (! std::exchange (day->hasRange, true) && day->bar.traded)
        {
            auto& bar = day->bar;
            const auto [high, low] = rangeOf (block, bar.day, present);
            bar.high = std::max ({ high, bar.open, bar.close });
            bar.low = std::min ({ low, bar.open, bar.close });
        }
}

const std::vector<FixedBar>* BlockDays::fileOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().daysOf (directory.block (block).code);
}

std::vector<BlockDay> BlockDays::days (int block, int first, int present, DaySpan shown) const
{
    if (const auto* rows = fileOf (block))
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
    if (state.historyPresent != present || state.historyTrades != shares.tradesFromOutside() || state.history.empty())
    {
        state.history = compute (block, std::max (1, first - 1), present - 1, present);
        state.historyPresent = present;
        state.historyTrades = shares.tradesFromOutside();
    }
    else if (const int known = state.history.front().bar.day; known > first)
    {
        // Who asks for one more day often goes on with those before it. The first day has nothing to be compared with: it is replaced.
        auto earlier = compute (block, std::max (1, std::min (first - 1, known - daysAhead)), known, present);
        earlier.insert (earlier.end(), std::next (state.history.begin()), state.history.end());
        state.history = std::move (earlier);
    }
    const auto from = std::ranges::lower_bound (state.history, first, {}, [] (const BlockDay& day) { return day.bar.day; });
    std::vector<BlockDay> days (from, state.history.end());
    const auto trades = state.historyTrades;
    lock.unlock();
    if (! withRanges)
        return days;

    completeRanges (days, block, shown.first, shown.last, present);
    lock.lock();
    // At the change of a day, threads that ask on either one may have begun the history anew, with fewer days.
    if (state.historyPresent == present && state.historyTrades == trades && state.history.size() >= days.size())
        for (auto known = state.history.end() - std::ssize (days); const auto& day : days)
        {
            known->bar.high = day.bar.high;
            known->bar.low = day.bar.low;
            (known++)->hasRange = day.hasRange;
        }
    return days;
}

std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    std::vector<double> changes;
    for (const auto& day : compute (block, first - 1, last, last + 1, true))   // the day before `first` is only there to be compared with
        changes.push_back (day.bar.change());
    changes.erase (changes.begin());
    return changes;
}

} // namespace market
