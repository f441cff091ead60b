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
// Highest and lowest points are found less exactly the older a day is, because this takes long.
constexpr int daysOfLargestCompanies = 500;
constexpr int daysOfAllCompanies = 20;
constexpr size_t largestFollowed = 100;
int exactDays (size_t companyCount) { return std::clamp (4000 / static_cast<int> (companyCount + 1), 3, 40); }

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

constexpr int sharesPerLot = 100;
static bool areFlowsKnown (int day, int presentDay) { return day > presentDay - flowDays; }

// What the companies of an index were worth on some days in a row, and what was traded of their shares.
struct BlockDays::Sums
{
    struct Day
    {
        double  valueAtOpen = 0, valueAtClose = 0;       // in yuan
        int64_t volume = 0, amount = 0;
        double  dividends = 0;            // paid on that day, as a part of the value of all companies
        Flows   flows {};

        // Adds what all shares of a company were worth at the beginning and at the end of the day.
        void addValue (const DayBar& bar, double shareCount)
        {
            const int firstPrice = bar.traded ? bar.open : bar.previousClose;
            valueAtOpen += shareCount * bar.scale.price (firstPrice);
            valueAtClose += shareCount * bar.scale.price (bar.lastPrice());
        }

        // Adds what was traded of a company's shares on the day.
        void addTrade (const DailyModel& model, const Share& share, const DayBar& bar, int presentDay)
        {
            volume += bar.scale.shares (bar.lots);
            amount += bar.scale.wholeYuan (bar.amount);
            if (! share.isBShare() && areFlowsKnown (bar.day, presentDay))
                flows += inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
        }
    };
    std::vector<Day> days;
    double dividendsBefore = 0;           // paid since 2024 began, up to the day before the first; below 0 if that was earlier

    // Sets the points with which an index began and ended each day, as if its companies had never paid dividends.
    void setPoints (std::vector<BlockDay>& indexDays, double pointsPerYuan) const
    {
        double dividends = dividendsBefore;
        int previousClose = 0;
        for (size_t i = 0; i < days.size(); ++i)
        {
            dividends += days[i].dividends;
            const double pointsWithDividends = pointsPerYuan * dividendFactor (dividends);
            auto& bar = indexDays[i].bar;
            bar.open = inHundredths (days[i].valueAtOpen * pointsWithDividends);
            bar.close = inHundredths (days[i].valueAtClose * pointsWithDividends);
            bar.previousClose = previousClose != 0 ? previousClose : bar.open;
            previousClose = bar.close;
        }
    }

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

static int priceBefore (int day, const std::vector<DayBar>& bars)
{
    int price = bars.empty() ? 0 : bars.front().previousClose;
    for (const auto& bar : bars)
        if (bar.day < day)
            price = bar.lastPrice();
    return price;
}

// Gives a share a bar for each day from `first` to `last`. On a day without trade, the price stays the same.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    const auto scale = bars.empty() ? Scale() : bars.front().scale;
    int price = priceBefore (first, bars);
    auto nextBar = std::ranges::lower_bound (bars, first, {}, &DayBar::day);
    std::vector<DayBar> days;
    for (int day = first; day <= last; ++day)
    {
        if (nextBar != bars.end() && nextBar->day == day)
            days.push_back (*nextBar++);
        else
            days.push_back ({ .day = day, .traded = false, .scale = scale, .previousClose = price });
        price = days.back().lastPrice();
    }
    return days;
}

// The bars of a share for each day from `first` to `last`.
static std::vector<DayBar> barsOfEachDay (const DailyModel& model, const Share& share, int first, int last, int presentDay,
                                         DailyModel::Content content = DailyModel::Content::wholeBars)
{
    auto bars = model.isFromFile (share) ? model.days (share, 0, presentDay, content) : model.days (share, first, last, content);
    if (bars.empty())
        bars = model.days (share, first, model.listedDay (share), content);
    const bool hasFirstAndLast = ! bars.empty() && bars.front().day == first && bars.back().day == last;
    const bool hasEachDay = hasFirstAndLast && std::ssize (bars) == last - first + 1;
    return hasEachDay ? std::move (bars) : fillGaps (bars, first, last);
}

// The number of a company's shares on each of some days in a row.
static std::vector<double> countShares (double countBefore, const std::vector<ExRights>& payouts, int firstDay, size_t dayCount)
{
    std::vector<double> counts (dayCount, countBefore);
    for (const auto& payout : payouts)
        for (auto i = static_cast<size_t> (payout.day - firstDay); i < dayCount; ++i)
            counts[i] *= 1 + payout.newSharesPerTen / 10.0;
    return counts;
}

// Adds what a company was worth on each day, what it paid to its owners, and what was traded of its shares.
void BlockDays::addCompany (Sums& sums, const Share& share, double valueOfAll, int first, int last, int presentDay, DailyModel::Content content) const
{
    const double weight = share.usualValue() / valueOfAll;
    const auto changeBefore = model.capitalChange (share, first - 1);
    const auto payouts = model.exRights (share, first, last);
    sums.dividendsBefore += weight * changeBefore.dividends;
    for (const auto& payout : payouts)
        sums.days[static_cast<size_t> (payout.day - first)].dividends += weight * payout.yield;

    const auto shareCounts = countShares (share.circulatingShares * changeBefore.shareFactor, payouts, first, sums.days.size());
    for (const auto& bar : barsOfEachDay (model, share, first, last, presentDay, content))
    {
        const auto i = static_cast<size_t> (bar.day - first);
        sums.days[i].addValue (bar, shareCounts[i]);
        if (bar.traded && content == DailyModel::Content::wholeBars)
            sums.days[i].addTrade (model, share, bar, presentDay);
    }
}

// Adds up what all companies of an index were worth on each day, and what was traded of their shares.
// The companies are always in the same groups, because another order of adding would be rounded differently.
BlockDays::Sums BlockDays::sumUpDays (int block, int first, int last, int presentDay, DailyModel::Content content) const
{
    const auto& companies = directory.memberShares (block);
    const double valueOfAll = usualValueOf (block);
    Sums total { .days = std::vector<Sums::Day> (static_cast<size_t> (last - first + 1)) };
    constexpr size_t groupSize = 700;
    std::vector<Sums> groups ((companies.size() + groupSize - 1) / groupSize, total);
    runInParallel (groups.size(), [&] (size_t group)
    {
        const size_t end = std::min (companies.size(), (group + 1) * groupSize);
        for (size_t i = group * groupSize; i < end; ++i)
            addCompany (groups[group], shareOf (companies[i]), valueOfAll, first, last, presentDay, content);
    });
    for (const auto& group : groups)
        total += group;
    return total;
}

// Multiplies the points of an index, which are counted in hundredths.
static int multiplied (int points, double factor) { return inHundredths (points * factor / 100); }

// Makes up how high and how low an index went on each day: a little beyond its open and close.
void BlockDays::makeUpRanges (std::vector<BlockDay>& days, int block) const
{
    constexpr uint64_t madeUpRanges = 0x41;
    const auto seed = model.seedFor (hashText (directory.block (block).code));
    const double usualReach = directory.memberShares (block).size() > 40 ? 0.006 : 0.010;
    for (auto& day : days)
    {
        auto& bar = day.bar;
        Random random (randomBits (seed, madeUpRanges, static_cast<uint64_t> (bar.day)));
        const double reach = usualReach * (0.3 + random.fraction());
        const double partAbove = reach * random.fraction();
        const double partBelow = reach * random.fraction();
        bar.high = multiplied (std::max (bar.open, bar.close), 1 + partAbove);
        bar.low = multiplied (std::min (bar.open, bar.close), 1 - partBelow);
    }
}

// Makes the daily bars of an index from what its companies were worth, and what was traded of their shares.
std::vector<BlockDay> BlockDays::makeDays (int block, int first, int last, int presentDay, DailyModel::Content content) const
{
    const auto sums = sumUpDays (block, first, last, presentDay, content);
    std::vector<BlockDay> days;
    for (const auto& sum : sums.days)
    {
        const int day = first + static_cast<int> (days.size());
        const DayBar bar { .day = day, .traded = sum.volume > 0, .lots = sum.volume / sharesPerLot, .amount = sum.amount };
        days.push_back ({ .bar = bar, .flows = sum.flows, .hasFlows = areFlowsKnown (day, presentDay) });
    }
    sums.setPoints (days, startingPoints (block) / usualValueOf (block));
    makeUpRanges (days, block);
    return days;
}

// How the shares of a company were traded on a day.
struct MemberDay
{
    std::shared_ptr<const DayPath> path;  // null: they weren't traded
    int64_t valuePerPriceStep = 0;        // by so much all of them are worth more if the price rises by a step
    int     previousClose = 0;
    double  dividends = 0;                // paid since 2024 began, as a part of the value of all companies

    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }

    // The price after each three seconds of a minute.
    SlotPrices pricesDuring (int minute) const
    {
        SlotPrices prices {};
        if (tradedIn (minute))
            path->view().fillPrices (minute, prices);
        int latestPrice = path != nullptr ? (*path)[minute - 1].last : previousClose;
        for (int& price : prices)
        {
            if (price == 0)
                price = latestPrice;
            latestPrice = price;
        }
        return prices;
    }
};

namespace
{
// What all companies of an index are worth together at the end of a minute, and the limits of this value while the minute runs.
struct MinuteValue
{
    int64_t atEnd = 0, lowestPossible = 0, highestPossible = 0;
    void operator+= (const MinuteValue& other)
    {
        atEnd += other.atEnd;
        lowestPossible += other.lowestPossible;
        highestPossible += other.highestPossible;
    }
};
using DayValues = std::array<MinuteValue, tradingMinutesPerDay>;

// Adds what a company is worth in each minute of a day.
void addValuesOf (const MemberDay& company, DayValues& values)
{
    int price = company.previousClose;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        int lowest = price, highest = price;
        if (company.tradedIn (m))
        {
            const auto& minute = (*company.path)[m];
            lowest = std::min (lowest, minute.low);
            highest = std::max (highest, minute.high);
            price = minute.last;
        }
        const auto valuePerStep = company.valuePerPriceStep;
        values[static_cast<size_t> (m)] += { valuePerStep * price, valuePerStep * lowest, valuePerStep * highest };
    }
}

// What all companies together are worth in each minute of a day.
DayValues sumUpMinutes (const std::vector<MemberDay>& companies)
{
    std::array<DayValues, numParallelParts> parts {};
    parallelForParts (companies.size(), [&] (size_t part, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            addValuesOf (companies[i], parts[part]);
    });
    DayValues sums {};
    for (const auto& part : parts)
        for (size_t m = 0; m < tradingMinutesPerDay; ++m)
            sums[m] += part[m];
    return sums;
}

// What all companies together are worth after each three seconds of a minute.
std::array<int64_t, slotsPerMinute> valuesDuring (int minute, const std::vector<MemberDay>& companies)
{
    std::array<int64_t, slotsPerMinute> values {};
    for (const auto& company : companies)
    {
        const auto prices = company.pricesDuring (minute);
        for (size_t i = 0; i < values.size(); ++i)
            values[i] += company.valuePerPriceStep * prices[i];
    }
    return values;
}

// The highest and the lowest value that all companies together reached on a day.
std::pair<int64_t, int64_t> findHighestAndLowestValue (const std::vector<MemberDay>& companies)
{
    const auto minutes = sumUpMinutes (companies);
    int64_t highest = std::ranges::max (minutes, {}, &MinuteValue::atEnd).atEnd;
    int64_t lowest = std::ranges::min (minutes, {}, &MinuteValue::atEnd).atEnd;
    constexpr int firstAfterAuction = 1;
    for (int m = firstAfterAuction; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[static_cast<size_t> (m)];
        const bool mayGoFurther = minute.highestPossible > highest || minute.lowestPossible < lowest;
        if (! mayGoFurther)
            continue;
        const auto values = valuesDuring (m, companies);
        highest = std::max (highest, std::ranges::max (values));
        lowest = std::min (lowest, std::ranges::min (values));
    }
    return { highest, lowest };
}
} // namespace

// Finds how the shares of each company in an index were traded on a day.
std::vector<MemberDay> BlockDays::followCompanies (int block, int day, int presentDay) const
{
    const auto& numbers = directory.memberShares (block);
    const double valueOfAll = usualValueOf (block);
    std::vector<MemberDay> companies (numbers.size());
    parallelFor (numbers.size(), [&] (size_t i)
    {
        const auto& share = shareOf (numbers[i]);
        const auto bar = barsOfEachDay (model, share, day, day, presentDay).front();
        const auto changeSince2024 = model.capitalChange (share, day);
        const double shareCount = std::floor (share.circulatingShares * changeSince2024.shareFactor);
        const double weight = share.usualValue() / valueOfAll;
        companies[i] = { .path = shareDays.path (share, bar), .valuePerPriceStep = valuePerPriceStep (shareCount, bar.scale),
                         .previousClose = bar.previousClose, .dividends = changeSince2024.dividends * weight };
    });
    return companies;
}

// Finds how high and how low an index went on a day, from every trade of its shares.
void BlockDays::findExactRange (DayBar& bar, int block, int presentDay) const
{
    const auto companies = followCompanies (block, bar.day, presentDay);
    double dividends = 0;
    for (const auto& company : companies)
        dividends += company.dividends;
    const double pointsForValue = pointsPerValue (block, dividends);
    const auto pointsOf = [&] (int64_t value) { return static_cast<int> (static_cast<double> (value) * pointsForValue + 0.5); };

    const auto [highestValue, lowestValue] = findHighestAndLowestValue (companies);
    bar.high = std::max ({ pointsOf (highestValue), bar.open, bar.close });
    bar.low = std::min ({ pointsOf (lowestValue), bar.open, bar.close });
}

std::vector<int> BlockDays::largestCompanies (int block, size_t count) const
{
    auto companies = directory.memberShares (block);
    if (companies.size() <= count)
        return companies;
    const auto largestFirst = [&] (int number) { return std::pair (-shareOf (number).usualValue(), number); };
    std::ranges::partial_sort (companies, companies.begin() + static_cast<std::ptrdiff_t> (count), {}, largestFirst);
    companies.resize (count);
    return companies;
}

// Bends a curve so that it begins at `open` and ends at `close`.
static MinuteValues fitCurve (MinuteValues curve, int open, int close)
{
    const double factor = close / curve.back();
    const double shiftAtOpen = open - curve.front() * factor;
    constexpr size_t lastMinute = tradingMinutesPerDay - 1;
    for (size_t m = 0; m < curve.size(); ++m)
    {
        const double shift = shiftAtOpen * static_cast<double> (lastMinute - m) / lastMinute;
        curve[m] = curve[m] * factor + shift;
    }
    return curve;
}

// Finds how high and how low an index went on a day, from what its largest companies were worth in each minute.
static void setRange (DayBar& bar, const MinuteValues& values)
{
    const auto [lowest, highest] = std::ranges::minmax (fitCurve (values, bar.open, bar.close));
    bar.high = static_cast<int> (highest + 0.5);
    bar.low = static_cast<int> (lowest + 0.5);
}

// Adds what the shares of a company were worth at the end of each minute of a day.
void BlockDays::addValuesOfDay (const Share& share, double shareCount, const DayBar& bar, MinuteValues& values) const
{
    std::array<int, tradingMinutesPerDay> pricesInSteps;
    if (bar.traded)
        shareDays.findPrices (share, bar, pricesInSteps);
    else
        pricesInSteps.fill (bar.previousClose);
    const double priceStep = bar.scale.price (1);
    for (size_t m = 0; m < tradingMinutesPerDay; ++m)
        values[m] += shareCount * priceStep * pricesInSteps[m];
}

// Adds what the shares of a company were worth at the end of each minute, on some days in a row.
void BlockDays::addValuesByMinute (const Share& share, int firstDay, int presentDay, std::vector<MinuteValues>& values) const
{
    const int lastDay = firstDay + static_cast<int> (values.size()) - 1;
    const auto payouts = model.exRights (share, firstDay, lastDay);
    double shareCount = model.circulatingShares (share, firstDay);
    for (const auto& bar : barsOfEachDay (model, share, firstDay, lastDay, presentDay))
    {
        const bool mayHaveNewShares = std::ranges::find (payouts, bar.day, &ExRights::day) != payouts.end();
        if (mayHaveNewShares)
            shareCount = model.circulatingShares (share, bar.day);
        addValuesOfDay (share, shareCount, bar, values[static_cast<size_t> (bar.day - firstDay)]);
    }
}

// What some companies together were worth at the end of each minute, on some days in a row.
std::vector<MinuteValues> BlockDays::sumUpValuesByMinute (const std::vector<int>& companies, int firstDay, size_t dayCount, int presentDay) const
{
    std::vector<std::vector<MinuteValues>> sumsOfThreads (numParallelParts, std::vector<MinuteValues> (dayCount));
    const bool isMuchWork = companies.size() * dayCount > 2000;
    parallelForParts (companies.size(), [&] (size_t thread, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            addValuesByMinute (shareOf (companies[i]), firstDay, presentDay, sumsOfThreads[thread]);
    }, isMuchWork);

    std::vector<MinuteValues> total (dayCount);
    for (const auto& sums : sumsOfThreads)
        for (size_t day = 0; day < dayCount; ++day)
            std::ranges::transform (total[day], sums[day], total[day].begin(), std::plus());
    return total;
}

// Finds how high and how low an index went on some days in a row, from the prices of its largest companies at the end of each minute.
void BlockDays::findRangesByMinute (std::span<BlockDay> days, int block, size_t companyCount, int presentDay) const
{
    while (! days.empty() && days.front().isComplete)
        days = days.subspan (1);
    if (days.empty())
        return;
    const auto values = sumUpValuesByMinute (largestCompanies (block, companyCount), days.front().bar.day, days.size(), presentDay);
    for (size_t i = 0; i < days.size(); ++i)
    {
        if (days[i].bar.traded && values[i].back() > 0)
            setRange (days[i].bar, values[i]);
        days[i].isComplete = true;
    }
}

// The days from `first` up to the one before `end`.
static std::span<BlockDay> daysBetween (int first, int end, std::span<BlockDay> days)
{
    const auto numberOf = [] (const BlockDay& day) { return day.bar.day; };
    const auto begin = std::ranges::lower_bound (days, first, {}, numberOf);
    return { begin, std::ranges::lower_bound (begin, days.end(), end, {}, numberOf) };
}

// Finds how high and how low an index went on some days: the newer a day is, the more exactly.
void BlockDays::completeDays (std::span<BlockDay> days, int block, int presentDay) const
{
    const size_t companyCount = directory.memberShares (block).size();
    const int firstExactDay = presentDay - exactDays (companyCount);
    const int firstWithAllCompanies = std::min (presentDay - daysOfAllCompanies, firstExactDay);
    const int firstWithLargest = presentDay - daysOfLargestCompanies;

    findRangesByMinute (daysBetween (firstWithLargest, firstWithAllCompanies, days), block, largestFollowed, presentDay);
    findRangesByMinute (daysBetween (firstWithAllCompanies, firstExactDay, days), block, companyCount, presentDay);
    for (auto& day : daysBetween (firstExactDay, presentDay, days))
    {
        if (day.bar.traded && ! day.isComplete)
            findExactRange (day.bar, block, presentDay);
        day.isComplete = true;
    }
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (block).code);
}

// Adds earlier days to the history of an index. Its oldest day is made again, as the close before it wasn't known.
void BlockDays::extendHistory (State& state, int block, int first, int presentDay) const
{
    constexpr int fewestNewDays = 20;
    auto& history = state.history;
    const int oldestDay = history.front().bar.day;
    const int newOldestDay = std::max (1, std::min (first, oldestDay - fewestNewDays));
    const auto newDays = makeDays (block, newOldestDay, oldestDay, presentDay, DailyModel::Content::wholeBars);
    history.erase (history.begin());
    history.insert (history.begin(), newDays.begin(), newDays.end());
}

// The daily bars of an index from `first` to yesterday.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int block, int first, int presentDay) const
{
    std::lock_guard lock (state.historyMutex);
    const int dayBefore = std::max (1, first - 1);
    if (! state.hasHistory (presentDay, shareDays.manualTradeCount()))
    {
        state.history = makeDays (block, dayBefore, presentDay - 1, presentDay, DailyModel::Content::wholeBars);
        state.presentDayOfHistory = presentDay;
        state.manualTradesInHistory = shareDays.manualTradeCount();
    }
    else if (state.history.front().bar.day > dayBefore)
        extendHistory (state, block, dayBefore, presentDay);
    const auto days = daysBetween (first, presentDay, state.history);
    return { days.begin(), days.end() };
}

// Puts complete days in the place of the newest days in the history, unless prices have changed since.
void BlockDays::State::keepDays (const std::vector<BlockDay>& days, int presentDay, unsigned manualTradeCount)
{
    std::lock_guard lock (historyMutex);
    if (hasHistory (presentDay, manualTradeCount) && history.size() >= days.size())
        std::ranges::copy (days, history.end() - std::ssize (days));
}

// The daily bars of an index from `first` to yesterday. How high and how low it went is found for the days that are shown.
std::vector<BlockDay> BlockDays::completeHistoryFrom (State& state, int block, int first, int presentDay, DaySpan shown) const
{
    std::lock_guard lock (state.rangesMutex);
    const auto manualTradeCount = shareDays.manualTradeCount();
    auto days = historyFrom (state, block, first, presentDay);
    completeDays (daysBetween (shown.first, shown.last + 1, days), block, presentDay);
    state.keepDays (days, presentDay, manualTradeCount);
    return days;
}

// The daily bars of an index from `first` on.
std::vector<BlockDay> BlockDays::days (int block, int first, int presentDay, DaySpan shown) const
{
    if (const auto* file = fixedBarsOf (block))
    {
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*file, limitPercentOfIndices, first, presentDay))
            days.push_back ({ .bar = bar });
        return days;
    }
    const bool isAnyDayShown = shown.first <= shown.last;
    auto& state = states[block];
    return isAnyDayShown ? completeHistoryFrom (state, block, first, presentDay, shown) : historyFrom (state, block, first, presentDay);
}

// How much an index rose on each day from `first` to `last`: 0.01 is one percent.
std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    const int dayBefore = first - 1, dayAfter = last + 1;
    std::vector<double> changes;
    for (const auto& day : makeDays (block, dayBefore, last, dayAfter, DailyModel::Content::closesOnly))
        if (day.bar.day != dayBefore)
            changes.push_back (day.bar.change());
    return changes;
}
} // namespace market
