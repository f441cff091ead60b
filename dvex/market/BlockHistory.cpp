// The past days of indices and sectors: their points follow what their members are worth, whatever day is asked for first.
#include <algorithm>
#include <utility>

#include "BlockState.h"
#include "Parts.h"

namespace market
{
namespace
{
// Highest and lowest points are found less exactly the older a day is, because this takes long.
constexpr int daysOfLargestCompanies = 500;
constexpr int daysOfAllCompanies = 20;
constexpr size_t numLargestCompanies = 100;
int numExactDays (size_t companyCount) { return std::clamp (4000 / static_cast<int> (companyCount + 1), 3, 40); }
constexpr int earliestDay = 1;            // of any history
constexpr uint64_t highsAndLows = 0x41;   // the subject of random numbers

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

// What the companies of an index were worth on a day, and what was traded of their shares.
struct DaySum
{
    double  valueAtOpen = 0, valueAtClose = 0;           // in yuan
    int64_t volume = 0, amount = 0;
    double  dividends = 0;                // paid on that day, as a part of the value of all companies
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

    void operator+= (const DaySum& other)
    {
        valueAtOpen += other.valueAtOpen;
        valueAtClose += other.valueAtClose;
        volume += other.volume;
        amount += other.amount;
        dividends += other.dividends;
        flows += other.flows;
    }
};

// The same for some days in a row.
struct DailySums
{
    DailySums (int first, int last) : firstDay (first), lastDay (last), days (static_cast<size_t> (last - first + 1)) {}
    DaySum& on (int day) { return days[static_cast<size_t> (day - firstDay)]; }
    int firstDay, lastDay;
    std::vector<DaySum> days;
    double earlierDividends = 0;          // paid since 2024 began, up to the day before the first; below 0 if that was earlier

    void operator+= (const DailySums& other)
    {
        earlierDividends += other.earlierDividends;
        addEach (days, other.days);
    }
};

// Gives a share a bar for each day from `first` to `last`. On days that had none, its price stays the same.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    const auto firstBar = bars.empty() ? DayBar() : bars.front();
    int price = firstBar.previousClose;
    auto nextBar = std::ranges::lower_bound (bars, first, {}, &DayBar::day);
    if (nextBar != bars.begin())
        price = std::prev (nextBar)->lastPrice();
    std::vector<DayBar> days;
    for (int day = first; day <= last; ++day)
    {
        DayBar bar { .day = day, .traded = false, .scale = firstBar.scale, .previousClose = price };
        if (nextBar != bars.end() && nextBar->day == day)
            bar = *nextBar++;
        days.push_back (bar);
        price = bar.lastPrice();
    }
    return days;
}

// The bars of a share for each day from `first` to `last`. Until it is listed, it has the price with which its first day began.
static std::vector<DayBar> barsOfEachDay (const DailyModel& model, const Share& share, int first, int last, int presentDay,
                                         DailyModel::Content content = DailyModel::Content::wholeBars)
{
    const int listedDay = model.listedDay (share);
    if (model.isFromFile (share))
        return fillGaps (model.days (share, 0, std::max (presentDay, listedDay), content), first, last);
    auto bars = model.days (share, first, std::max (last, listedDay), content);
    const bool hasEachDay = listedDay <= first && std::ssize (bars) == last - first + 1;
    return hasEachDay ? std::move (bars) : fillGaps (bars, first, last);
}

// The number of a company's shares on each of some days in a row. Dividends may be paid in new shares.
static std::vector<double> countShares (double countBefore, const std::vector<ExRights>& dividends, int firstDay, size_t dayCount)
{
    std::vector<double> counts (dayCount, countBefore);
    for (const auto& dividend : dividends)
        for (auto i = static_cast<size_t> (dividend.day - firstDay); i < dayCount; ++i)
            counts[i] *= 1 + dividend.newSharesPerTen / 10.0;
    return counts;
}

// Adds the dividends of a company to those of an index in which it has a certain weight.
static void addDividends (DailySums& index, double earlierDividends, const std::vector<ExRights>& dividends, double weight)
{
    index.earlierDividends += weight * earlierDividends;
    for (const auto& dividend : dividends)
        index.on (dividend.day).dividends += weight * dividend.yield;
}

// Adds what a company was worth on each day, what dividends it paid, and what was traded of its shares.
static void addCompany (DailySums& sums, const DailyModel& model, const Share& share, double valueOfAll, int presentDay, DailyModel::Content content)
{
    const auto earlier = model.capitalChange (share, sums.firstDay - 1);
    const auto dividends = model.exRights (share, sums.firstDay, sums.lastDay);
    addDividends (sums, earlier.dividends, dividends, share.usualValue() / valueOfAll);

    const auto shareCounts = countShares (share.circulatingShares * earlier.shareFactor, dividends, sums.firstDay, sums.days.size());
    const auto bars = barsOfEachDay (model, share, sums.firstDay, sums.lastDay, presentDay, content);
    const bool hasTrades = content == DailyModel::Content::wholeBars;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        sums.days[i].addValue (bars[i], shareCounts[i]);
        if (hasTrades && bars[i].traded)
            sums.days[i].addTrade (model, share, bars[i], presentDay);
    }
}

// Adds up what the companies of an index were worth on each day, and what was traded of their shares. Several threads share the work.
DailySums BlockDays::sumUpDays (int block, int first, int last, int presentDay, DailyModel::Content content) const
{
    constexpr size_t groupSize = 700;                    // the same on all computers, so that sums are rounded in the same way
    const auto& companies = directory.memberShares (block);
    const double valueOfAll = usualValueOf (block);
    DailySums total (first, last);
    std::vector<DailySums> sumsOfGroups (companies.size() / groupSize + 1, total);
    runInParallel (sumsOfGroups.size(), [&] (size_t group)
    {
        const size_t end = std::min (companies.size(), (group + 1) * groupSize);
        for (size_t i = group * groupSize; i < end; ++i)
            addCompany (sumsOfGroups[group], model, shareOf (companies[i]), valueOfAll, presentDay, content);
    });
    for (const auto& sums : sumsOfGroups)
        total += sums;
    return total;
}

// Multiplies the points of an index, which are counted in hundredths.
static int multiplied (int points, double factor) { return inHundredths (points * factor / 100); }

// Makes up how high and how low an index went on each day: a little beyond its open and close.
void BlockDays::makeUpRanges (std::vector<BlockDay>& days, int block) const
{
    const auto seed = model.seedFor (hashText (directory.block (block).code));
    const double usualDistance = directory.memberShares (block).size() > 40 ? 0.006 : 0.010;
    for (auto& day : days)
    {
        auto& bar = day.bar;
        Random random (randomBits (seed, highsAndLows, static_cast<uint64_t> (bar.day)));
        const double largestDistance = usualDistance * (0.3 + random.fraction());
        const double above = largestDistance * random.fraction();
        const double below = largestDistance * random.fraction();
        bar.high = multiplied (std::max (bar.open, bar.close), 1 + above);
        bar.low = multiplied (std::min (bar.open, bar.close), 1 - below);
    }
}

// Makes the bar of an index for a day. Without an earlier close, the open takes its place.
static DayBar makeBar (int day, const DaySum& sum, double pointsPerYuan, int earlierClose)
{
    const int open = inHundredths (sum.valueAtOpen * pointsPerYuan), close = inHundredths (sum.valueAtClose * pointsPerYuan);
    return { .day = day, .traded = sum.volume > 0, .previousClose = earlierClose > 0 ? earlierClose : open, .open = open, .close = close,
             .lots = sum.volume / sharesPerLot, .amount = sum.amount };
}

// Makes the daily bars of an index. Dividends make its companies worth less, but don't lower its points.
std::vector<BlockDay> BlockDays::makeDays (int block, int first, int last, int presentDay, DailyModel::Content content) const
{
    auto sums = sumUpDays (block, first, last, presentDay, content);
    const double pointsPerYuan = startingPoints (block) / usualValueOf (block);
    double dividends = sums.earlierDividends;
    int latestClose = 0;
    std::vector<BlockDay> days;
    for (int day = first; day <= last; ++day)
    {
        const auto& sum = sums.on (day);
        dividends += sum.dividends;
        const auto bar = makeBar (day, sum, pointsPerYuan * dividendFactor (dividends), latestClose);
        days.push_back ({ .bar = bar, .flows = sum.flows, .hasFlows = areFlowsKnown (day, presentDay) });
        latestClose = bar.close;
    }
    makeUpRanges (days, block);
    return days;
}

// How the shares of a company were traded on a day. Prices are counted in the smallest steps that the exchange allows.
struct CompanyDay
{
    std::shared_ptr<const DayPath> path;  // null: they weren't traded
    int64_t valueOfPriceStep = 0;         // by so much all of them are worth more if the price rises by a step
    int     previousClose = 0;
    double  dividends = 0;                // paid since 2024 began, as a part of the value of all companies

    int64_t valueAt (int price) const { return valueOfPriceStep * price; }
    bool tradedIn (int minute) const { return path != nullptr && (*path)[minute].lots > 0; }
    int  priceAfter (int minute) const { return path != nullptr ? (*path)[minute].last : previousClose; }

    // The new price after each three seconds of a minute. It is 0 without a trade.
    SlotPrices newPricesIn (int minute) const
    {
        SlotPrices prices {};
        if (tradedIn (minute))
            path->view().fillPrices (minute, prices);
        return prices;
    }
};

namespace
{
// Adds up companies with add (company, sums). Several threads share the work, if there is much.
template <typename Sum, typename Company, typename Add>
std::vector<Sum> sumUp (const std::vector<Company>& companies, size_t sumCount, const Add& add)
{
    std::vector<Sum> total (sumCount);
    std::vector sumsOfThreads (numParallelParts, total);
    const bool isMuchWork = companies.size() * sumCount > 2000;
    parallelForParts (companies.size(), [&] (size_t thread, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            add (companies[i], sumsOfThreads[thread]);
    }, isMuchWork);
    for (const auto& sums : sumsOfThreads)
        addEach (total, sums);
    return total;
}

// What one or more companies are worth at the end of a minute, and between which limits this value stays while the minute runs.
struct MinuteValue
{
    int64_t atEnd = 0, lowestPossible = 0, highestPossible = 0;

    // Adds what other companies are worth in the same minute.
    void operator+= (const MinuteValue& others)
    {
        atEnd += others.atEnd;
        lowestPossible += others.lowestPossible;
        highestPossible += others.highestPossible;
    }
};

// Adds what a company is worth in each minute of a day.
void addValuesOf (const CompanyDay& company, std::vector<MinuteValue>& values)
{
    int price = company.previousClose;
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
    {
        int lowest = price, highest = price;
        if (company.tradedIn (minute))
        {
            const auto& prices = (*company.path)[minute];
            lowest = std::min (price, prices.low);
            highest = std::max (price, prices.high);
            price = prices.last;
        }
        values[static_cast<size_t> (minute)] += { company.valueAt (price), company.valueAt (lowest), company.valueAt (highest) };
    }
}

// What all companies together are worth after each three seconds of a minute.
std::array<int64_t, slotsPerMinute> valuesDuring (int minute, const std::vector<CompanyDay>& companies)
{
    std::array<int64_t, slotsPerMinute> values {};
    for (const auto& company : companies)
    {
        const auto newPrices = company.newPricesIn (minute);
        int price = company.priceAfter (minute - 1);
        for (size_t i = 0; i < values.size(); ++i)
        {
            if (newPrices[i] != 0)
                price = newPrices[i];
            values[i] += company.valueAt (price);
        }
    }
    return values;
}

struct ValueRange
{
    int64_t lowest, highest;
    bool mayGrowIn (const MinuteValue& minute) const { return minute.lowestPossible < lowest || minute.highestPossible > highest; }
    void include (int64_t value)
    {
        lowest = std::min (lowest, value);
        highest = std::max (highest, value);
    }
};

// The lowest and the highest value that all companies together reached on a day. Only minutes that may matter are looked at closely.
ValueRange findValueRange (const std::vector<CompanyDay>& companies)
{
    const auto minutes = sumUp<MinuteValue> (companies, tradingMinutesPerDay, addValuesOf);
    ValueRange range { minutes[0].atEnd, minutes[0].atEnd };
    for (const auto& minute : minutes)
        range.include (minute.atEnd);

    constexpr int firstAfterAuction = 1;
    for (int minute = firstAfterAuction; minute < tradingMinutesPerDay; ++minute)
        if (range.mayGrowIn (minutes[static_cast<size_t> (minute)]))
            for (const int64_t value : valuesDuring (minute, companies))
                range.include (value);
    return range;
}
} // namespace

// Finds how the shares of a company were traded on a day, and what its dividends until then were worth for the index.
static CompanyDay followCompany (const DailyModel& model, const ShareDays& shareDays, const Share& share, double valueOfAll, int day, int presentDay)
{
    const auto bar = barsOfEachDay (model, share, day, day, presentDay).front();
    const auto change = model.capitalChange (share, day);
    const double shareCount = std::floor (share.circulatingShares * change.shareFactor);
    const double weightInIndex = share.usualValue() / valueOfAll;
    return { .path = shareDays.path (share, bar), .valueOfPriceStep = valuePerPriceStep (shareCount, bar.scale),
             .previousClose = bar.previousClose, .dividends = change.dividends * weightInIndex };
}

// Finds how the shares of each company in an index were traded on a day.
std::vector<CompanyDay> BlockDays::followCompanies (int block, int day, int presentDay) const
{
    const auto& numbers = directory.memberShares (block);
    const double valueOfAll = usualValueOf (block);
    std::vector<CompanyDay> companies (numbers.size());
    parallelFor (numbers.size(), [&] (size_t i)
    {
        companies[i] = followCompany (model, shareDays, shareOf (numbers[i]), valueOfAll, day, presentDay);
    });
    return companies;
}

static int rounded (double points) { return static_cast<int> (points + 0.5); }

// Finds exactly how high and how low an index went on a day. Dividends make its companies worth less, but don't lower its points.
void BlockDays::findExactRange (DayBar& bar, int block, int presentDay) const
{
    const auto companies = followCompanies (block, bar.day, presentDay);
    double dividends = 0;
    for (const auto& company : companies)
        dividends += company.dividends;
    const double pointsForValue = pointsPerValue (block, dividends);
    const auto values = findValueRange (companies);
    const int highest = rounded (static_cast<double> (values.highest) * pointsForValue);
    const int lowest = rounded (static_cast<double> (values.lowest) * pointsForValue);
    bar.high = std::max ({ highest, bar.open, bar.close });
    bar.low = std::min ({ lowest, bar.open, bar.close });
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

// Converts what companies were worth in each minute into index points. A correction makes the day begin at `open`, and fades until the close.
static MinuteValues convertToPoints (const MinuteValues& values, double open, double close)
{
    const double pointsPerYuan = close / values.back();
    const double correctionAtOpen = open - values.front() * pointsPerYuan;
    constexpr size_t lastMinute = tradingMinutesPerDay - 1;
    MinuteValues points;
    for (size_t minute = 0; minute <= lastMinute; ++minute)
    {
        const double correction = correctionAtOpen * static_cast<double> (lastMinute - minute) / lastMinute;
        points[minute] = values[minute] * pointsPerYuan + correction;
    }
    return points;
}

// Estimates how high and how low an index went on a day, from what its largest companies were worth in each minute.
static void estimateRange (DayBar& bar, const MinuteValues& values)
{
    if (! bar.traded || values.back() <= 0)
        return;
    const auto points = convertToPoints (values, bar.open, bar.close);
    bar.high = rounded (std::ranges::max (points));
    bar.low = rounded (std::ranges::min (points));
}

// Adds what the shares of a company were worth at the end of each minute of a day.
static void addValuesOfDay (const ShareDays& shareDays, const Share& share, double shareCount, const DayBar& bar, MinuteValues& values)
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

// Dividends may be paid in new shares.
static bool mayHaveNewShares (int day, const std::vector<ExRights>& dividends) { return std::ranges::count (dividends, day, &ExRights::day) > 0; }

// Adds what the shares of a company were worth at the end of each minute, on some days in a row.
void BlockDays::addValuesByMinute (const Share& share, int firstDay, int presentDay, std::vector<MinuteValues>& values) const
{
    const int lastDay = firstDay + static_cast<int> (values.size()) - 1;
    const auto dividends = model.exRights (share, firstDay, lastDay);
    const auto bars = barsOfEachDay (model, share, firstDay, lastDay, presentDay);
    double shareCount = model.circulatingShares (share, firstDay);
    for (size_t i = 0; i < bars.size(); ++i)
    {
        if (mayHaveNewShares (bars[i].day, dividends))
            shareCount = model.circulatingShares (share, bars[i].day);
        addValuesOfDay (shareDays, share, shareCount, bars[i], values[i]);
    }
}

// Estimates how high and how low an index went on some days, unless this is known, from what its largest companies were worth in each minute.
void BlockDays::estimateRanges (std::span<BlockDay> days, int block, size_t companyCount, int presentDay) const
{
    while (! days.empty() && days.front().isComplete)
        days = days.subspan (1);
    if (days.empty())
        return;
    const int firstDay = days.front().bar.day;
    const auto addValues = [&] (int company, auto& values) { addValuesByMinute (shareOf (company), firstDay, presentDay, values); };
    const auto values = sumUp<MinuteValues> (largestCompanies (block, companyCount), days.size(), addValues);
    for (size_t i = 0; i < days.size(); ++i)
        estimateRange (days[i].bar, values[i]);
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
    const int firstExactDay = presentDay - numExactDays (companyCount);
    const int firstRecentDay = std::min (presentDay - daysOfAllCompanies, firstExactDay);
    const auto olderDays = daysBetween (presentDay - daysOfLargestCompanies, firstRecentDay, days);
    const auto recentDays = daysBetween (firstRecentDay, firstExactDay, days);

    estimateRanges (olderDays, block, numLargestCompanies, presentDay);
    estimateRanges (recentDays, block, companyCount, presentDay);
    for (auto& day : daysBetween (firstExactDay, presentDay, days))
        if (day.bar.traded && ! day.isComplete)
            findExactRange (day.bar, block, presentDay);
    for (auto& day : days)
        day.isComplete = true;
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int block) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (block).code);
}

// Adds earlier days to the history of an index, and makes its oldest day again, as the close before it is known only now.
void BlockDays::extendHistory (State& state, int block, int first, int presentDay) const
{
    constexpr int fewestNewDays = 20;
    auto& history = state.history;
    const int oldestDay = history.front().bar.day;
    const int wantedDay = std::min (first, oldestDay - fewestNewDays);
    const auto newDays = makeDays (block, std::max (earliestDay, wantedDay), oldestDay, presentDay);
    history.front() = newDays.back();
    history.insert (history.begin(), newDays.begin(), newDays.end() - 1);
}

// The daily bars of an index from `first` to yesterday. They are kept until the next day, or until a user's trade changes prices.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int block, int first, int presentDay) const
{
    std::lock_guard lock (state.historyMutex);
    const int dayOfPreviousClose = std::max (earliestDay, first - 1);
    if (! state.hasHistory (presentDay, shareDays.manualTradeCount()))
    {
        state.history = makeDays (block, dayOfPreviousClose, presentDay - 1, presentDay);
        state.presentDayOfHistory = presentDay;
        state.manualTradesInHistory = shareDays.manualTradeCount();
    }
    else if (state.history.front().bar.day > dayOfPreviousClose)
        extendHistory (state, block, dayOfPreviousClose, presentDay);
    const auto days = daysBetween (first, presentDay, state.history);
    return { days.begin(), days.end() };
}

// Replaces the newest days in the history by complete ones, unless these are out of date.
void BlockDays::State::keepDays (const std::vector<BlockDay>& days, int presentDay, unsigned manualTradeCount)
{
    std::lock_guard lock (historyMutex);
    if (hasHistory (presentDay, manualTradeCount) && history.size() >= days.size())
        std::ranges::copy_backward (days, history.end());
}

// The daily bars of an index from `first` to yesterday, with its true highest and lowest points on the days that are shown.
std::vector<BlockDay> BlockDays::completeHistoryFrom (State& state, int block, int first, int presentDay, DaySpan shown) const
{
    std::lock_guard lock (state.rangesMutex);
    const auto manualTradeCount = shareDays.manualTradeCount();
    auto days = historyFrom (state, block, first, presentDay);
    completeDays (daysBetween (shown.first, shown.last + 1, days), block, presentDay);
    state.keepDays (days, presentDay, manualTradeCount);
    return days;
}

// The daily bars of an index from `first` on. Their highest and lowest points are made up on days that aren't shown.
std::vector<BlockDay> BlockDays::days (int block, int first, int presentDay, DaySpan shown) const
{
    if (const auto* barsInFile = fixedBarsOf (block))
    {
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfFile (*barsInFile, limitPercentOfIndices, first, presentDay))
            days.push_back ({ .bar = bar });
        return days;
    }
    auto& state = states[block];
    if (shown.isEmpty())
        return historyFrom (state, block, first, presentDay);
    return completeHistoryFrom (state, block, first, presentDay, shown);
}

// How much an index rose on each day from `first` to `last`: 0.01 is one percent.
std::vector<double> BlockDays::changes (int block, int first, int last) const
{
    const int dayOfPreviousClose = first - 1, presentDay = last + 1;
    std::vector<double> changes;
    for (const auto& day : makeDays (block, dayOfPreviousClose, last, presentDay, DailyModel::Content::closesOnly))
        if (day.bar.day >= first)
            changes.push_back (day.bar.change());
    return changes;
}
} // namespace market
