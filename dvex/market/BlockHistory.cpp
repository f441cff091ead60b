// The past days of indices and sectors: their points follow what their members are worth, whatever day is asked for first.
#include <algorithm>
#include <ranges>
#include <utility>

#include "BlockState.h"

namespace market
{
namespace
{
// Highest and lowest points are found less exactly the older a day is, because this takes long.
constexpr int numRoughDays = 500;
constexpr size_t numLargestCompanies = 100;
int numExactDays (size_t companyCount) { return std::clamp (4000 / static_cast<int> (companyCount + 1), 3, 40); }
int numRecentDays (size_t companyCount) { return std::max (20, numExactDays (companyCount)); }
constexpr size_t companiesPerGroup = 700; // that one thread adds up; the same on all computers, so that sums are rounded in the same way
constexpr int firstMinuteAfterAuction = 1;               // the opening auction has only one price
constexpr int earliestDay = 1;            // of any history
constexpr uint64_t forHighsAndLows = 0x41;    // the subject of random numbers

struct KnownIndex { std::string_view code; double pointsIn2024; };       // at the beginning of the year
constexpr KnownIndex knownIndices[] = {
    { "SH000001", 2980 }, { "SH000002", 3120 }, { "SH000003", 245 },  { "SH000009", 4900 }, { "SH000010", 7300 },
    { "SH000016", 2330 }, { "SH000300", 3430 }, { "SH000688", 850 },  { "SH000852", 5880 }, { "SH000905", 5420 },
    { "SZ399001", 9520 }, { "SZ399005", 6000 }, { "SZ399006", 1890 }, { "SZ399102", 2350 }, { "SZ399106", 1830 },
    { "SZ399107", 1920 }, { "SZ399108", 1050 }, { "SZ399330", 4500 }, { "SZ399673", 1880 },
};
} // namespace

// Makes up the points of an index or a sector at the beginning of 2024. Only those of the best-known indices are near the real ones.
double BlockDays::startingPoints (int indexOrSector) const
{
    const auto& code = directory.block (indexOrSector).code;
    for (const auto& index : knownIndices)
        if (index.code == code)
            return index.pointsIn2024;
    constexpr double fewest = 700, most = 2300;
    return fewest + (most - fewest) * randomFraction (hashText (code));
}

static bool areFlowsKnown (int day, int presentDay) { return day > presentDay - flowDays; }

// What the companies of an index or a sector were worth on a day, and what was traded of their shares.
struct DaySum
{
    double  valueAtOpen = 0, valueAtClose = 0;           // in yuan
    int64_t volume = 0, amount = 0;
    double  dividends = 0;                // paid on that day, as a part of the value of all companies
    double  pointsPerYuan = 0;            // of the index, for what the companies are worth
    Flows   flows {};

    // Adds what all shares of a company were worth at the beginning and at the end of the day.
    void addValue (const DayBar& bar, double shareCount)
    {
        const int firstPrice = bar.traded ? bar.open : bar.previousClose;
        valueAtOpen += shareCount * bar.units.priceToYuan (firstPrice);
        valueAtClose += shareCount * bar.units.priceToYuan (bar.lastPrice());
    }

    // Adds what was traded of a company's shares on the day.
    void addTrade (const DailyModel& model, const Share& share, const DayBar& bar, int presentDay)
    {
        volume += bar.units.lotsToShares (bar.lots);
        amount += bar.units.amountToWholeYuan (bar.amount);
        if (! share.isBShare() && areFlowsKnown (bar.day, presentDay))
            flows += flowsInYuan (model.flowsOf (share, bar), bar);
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

// Gives a share a bar (the prices and the trade of one day) for each day from `first` to `last`.
// On days that `bars` lacks, nothing was traded, and the price stays the same.
static std::vector<DayBar> fillGaps (const std::vector<DayBar>& bars, int first, int last)
{
    // Finds the price before `first`. If no bar is that old, it is the price with which the oldest one begins.
    const auto firstBar = bars.empty() ? DayBar() : bars.front();
    int latestPrice = firstBar.previousClose;
    auto nextBar = bars.begin();
    for (; nextBar != bars.end() && nextBar->day < first; ++nextBar)
        latestPrice = nextBar->lastPrice();

    // Takes the bars that there are, and adds one without trade for each missing day.
    std::vector<DayBar> days;
    for (int day = first; day <= last; ++day)
    {
        if (nextBar != bars.end() && nextBar->day == day)
            days.push_back (*nextBar++);
        else
            days.push_back ({ .day = day, .traded = false, .units = firstBar.units, .previousClose = latestPrice });
        latestPrice = days.back().lastPrice();
    }
    return days;
}

static auto allBarsInFile (const DailyModel& m, const Share& s, int presentDay) { return m.days (s, 0, std::max (presentDay, m.listedDay (s))); }

// The bars of a share that was listed (could first be traded) after `first`. The days before get its first price.
static std::vector<DayBar> barsOfShareListedLater (const DailyModel& model, const Share& share, int first, int last, int listedDay,
                                                  DailyModel::Content content)
{
    // The first price comes from the listed day, so this day is needed even if it comes after `last`.
    const int lastNeededDay = std::max (last, listedDay);
    return fillGaps (model.days (share, first, lastNeededDay, content), first, last);
}

// The bars of a share (the prices and the trade of one day each) for all days from `first` to `last`.
static std::vector<DayBar> barsOfEachDay (const DailyModel& model, const Share& share, int first, int last, int presentDay,
                                         DailyModel::Content content = DailyModel::Content::wholeBars)
{
    // If the bars come from a file, it may lack some days.
    if (model.isFromFile (share))
        return fillGaps (allBarsInFile (model, share, presentDay), first, last);

    // Before the day on which a share was listed (could first be traded), each day gets a bar without trade.
    const int listedDay = model.listedDay (share);
    if (listedDay > first)
        return barsOfShareListedLater (model, share, first, last, listedDay, content);
    return model.days (share, first, last, content);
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

// Adds a company's dividends to the average of its index or sector, in which large companies count more: one with a
// tenth of the value of all companies has a weight of 0.1. `earlierDividends` were paid before the days of `sums`.
static void addDividends (DailySums& sums, double earlierDividends, const std::vector<ExRights>& dividends, double weight)
{
    sums.earlierDividends += weight * earlierDividends;

    // `yield` is a dividend as a part of the share's price: 0.02 is 2%.
    for (const auto& dividend : dividends)
        sums.on (dividend.day).dividends += weight * dividend.yield;
}

// How many shares a company has after a `change` since the beginning of 2024: dividends may be paid in new shares.
static double shareCountAfter (const DailyModel::CapitalChange& change, const Share& share) { return share.circulatingShares * change.shareFactor; }

// Adds what was traded of a company's shares on each day to the sums of its index or sector.
static void addTrades (DailySums& sums, const DailyModel& model, const Share& share, const std::vector<DayBar>& bars, int presentDay)
{
    for (size_t i = 0; i < bars.size(); ++i)
        if (bars[i].traded)
            sums.days[i].addTrade (model, share, bars[i], presentDay);
}

// Adds a company to the sums of its index or sector: its dividends, what it was worth on each day, and its trade.
// In the average dividend of all companies, it has the weight `dividendWeight`: 0.1 if it has a tenth of their value.
static void addCompany (DailySums& sums, const DailyModel& model, const Share& share, double dividendWeight, int presentDay,
                        DailyModel::Content content)
{
    // `changeBefore` has the total of all dividends from the beginning of 2024 to the day before `sums` begin.
    const auto changeBefore = model.capitalChange (share, sums.firstDay - 1);

    // `dividends` has each single dividend on the days of `sums`.
    const auto dividends = model.exRights (share, sums.firstDay, sums.lastDay);
    addDividends (sums, changeBefore.dividends, dividends, dividendWeight);

    // What the company was worth on a day is the price of its share, times the number of its shares.
    const auto bars = barsOfEachDay (model, share, sums.firstDay, sums.lastDay, presentDay, content);
    const auto shareCounts = countShares (shareCountAfter (changeBefore, share), dividends, sums.firstDay, bars.size());
    for (size_t i = 0; i < bars.size(); ++i)
        sums.days[i].addValue (bars[i], shareCounts[i]);

    // Bars with nothing but the last price of each day don't tell how much was traded.
    if (content == DailyModel::Content::wholeBars)
        addTrades (sums, model, share, bars, presentDay);
}

// Adds up what the companies of an index or a sector were worth on each day, and the trade in their shares.
// Their dividends are averaged: the larger a company is, the more its dividends count.
DailySums BlockDays::sumUpDays (int indexOrSector, int first, int last, int presentDay, DailyModel::Content content) const
{
    const double valueOfAll = usualValueOf (indexOrSector);
    const auto& companies = directory.memberShares (indexOrSector);

    // Several threads share the work. Sums are rounded, so the result depends a little on how companies are grouped:
    // the groups are the same on all computers, however many processors they have.
    const size_t groupCount = companies.size() / companiesPerGroup + 1;
    DailySums total (first, last);
    std::vector sumsOfGroups (groupCount, total);
    runInParallel (groupCount, [&] (size_t group)
    {
        for (const int company : companies | std::views::drop (group * companiesPerGroup) | std::views::take (companiesPerGroup))
        {
            const double dividendWeight = shareOf (company).usualValue() / valueOfAll;
            addCompany (sumsOfGroups[group], model, shareOf (company), dividendWeight, presentDay, content);
        }
    });

    for (const auto& sums : sumsOfGroups)
        total += sums;
    return total;
}

// Multiplies the points of an index or a sector, which are counted in hundredths.
static int multiplied (int points, double factor) { return inHundredths (points * factor / 100); }

// Makes up how high and how low an index or a sector went on each day: a little beyond its open and close.
// The real highs and lows take long to find, so completeDays() only does so where they are needed.
void BlockDays::makeUpHighsAndLows (std::vector<BlockDay>& days, int indexOrSector) const
{
    const auto seed = model.seedFor (hashText (directory.block (indexOrSector).code));
    const double usualDistance = directory.memberShares (indexOrSector).size() > 40 ? 0.006 : 0.010;
    for (auto& day : days)
    {
        auto& bar = day.bar;
        Random random (randomBits (seed, forHighsAndLows, static_cast<uint64_t> (bar.day)));
        const double largestDistance = usualDistance * (0.3 + random.fraction());
        const double above = largestDistance * random.fraction();
        const double below = largestDistance * random.fraction();
        bar.high = multiplied (std::max (bar.open, bar.close), 1 + above);
        bar.low = multiplied (std::min (bar.open, bar.close), 1 - below);
    }
}

// The points of an index or a sector are what its companies are worth in yuan, times a factor: the points per yuan.
// This sets the factor of each day. If companies worth 100 yuan pay a dividend of 2 yuan, they are only worth 98 yuan
// afterwards. The points must not fall, so from that day on, the factor is about 2% higher.
static void setPointsPerYuan (DailySums& sums, double startingPointsPerYuan)
{
    // All dividends since the beginning of 2024, as parts of the value: 0.02 is 2%.
    double dividendsSoFar = sums.earlierDividends;
    for (auto& day : sums.days)
    {
        dividendsSoFar += day.dividends;
        day.pointsPerYuan = startingPointsPerYuan * dividendFactor (dividendsSoFar);
    }
}

// Makes a day of an index or a sector from what its companies were worth, and what was traded of their shares.
static BlockDay makeDay (int day, const DaySum& sum, int presentDay)
{
    const int open = inHundredths (sum.valueAtOpen * sum.pointsPerYuan), close = inHundredths (sum.valueAtClose * sum.pointsPerYuan);
    const DayBar bar { .day = day, .traded = sum.volume > 0, .open = open, .close = close, .lots = sum.volume / sharesPerLot, .amount = sum.amount };
    return { .bar = bar, .flows = sum.flows, .hasFlows = areFlowsKnown (day, presentDay) };
}

// Tells each day the close of the day before. Where there is none, the open takes its place.
static void setPreviousCloses (std::vector<BlockDay>& days)
{
    int previousClose = 0;
    for (auto& day : days)
    {
        day.bar.previousClose = previousClose > 0 ? previousClose : day.bar.open;
        previousClose = day.bar.close;
    }
}

// Makes the days of an index or a sector, as charts show them. Its points are what all its companies are worth in yuan,
// times a factor: the points per yuan. `content` tells whether the last points of each day are enough.
std::vector<BlockDay> BlockDays::makeDays (int indexOrSector, int first, int last, int presentDay, DailyModel::Content content) const
{
    // `sums` tell for each day what the companies were worth together.
    auto sums = sumUpDays (indexOrSector, first, last, presentDay, content);

    // The factor isn't the same on all days: it grows with each dividend that a company pays.
    setPointsPerYuan (sums, startingPointsPerYuan (indexOrSector));

    std::vector<BlockDay> days;
    for (int day = first; day <= last; ++day)
        days.push_back (makeDay (day, sums.on (day), presentDay));
    setPreviousCloses (days);

    // The real highest and lowest points of a day take long to find, so they are only made up here.
    makeUpHighsAndLows (days, indexOrSector);
    return days;
}

// How the shares of a company were traded on a day. Prices are counted in the smallest steps that the exchange allows.
struct CompanyDay
{
    std::shared_ptr<const DayPath> minutes;     // null: they weren't traded
    int64_t valueOfPriceStep = 0;         // by so much all of them are worth more if the price rises by a step
    int     previousClose = 0;
    double  dividends = 0;                // paid since 2024 began: its part of the average of all companies

    int64_t valueAt (int price) const { return valueOfPriceStep * price; }
    bool tradedIn (int minute) const { return minutes != nullptr && (*minutes)[minute].lots > 0; }
    int  priceAfter (int minute) const { return minutes != nullptr ? (*minutes)[minute].last : previousClose; }

    // The latest price after each three seconds of a minute.
    SlotPrices pricesIn (int minute) const
    {
        if (tradedIn (minute))
            return pricesEveryThreeSeconds (minutes->view(), minute, priceAfter (minute - 1));
        SlotPrices prices;
        prices.fill (priceAfter (minute - 1));
        return prices;
    }
};

namespace
{
bool needsSeveralThreads (size_t sumCount) { return sumCount > 2000; }

// What one or more companies are worth at the end of a minute, and between which limits this value stays while the minute runs.
struct MinuteValue
{
    int64_t atEnd = 0, lowestPossible = 0, highestPossible = 0;

    // Adds other companies in the same minute. The sum of all lowest values is only the `lowestPossible` one: companies
    // are rarely worth so little together, as each of them reaches its lowest price at another moment.
    void operator+= (const MinuteValue& others)
    {
        atEnd += others.atEnd;
        lowestPossible += others.lowestPossible;
        highestPossible += others.highestPossible;
    }
};

// Adds what a company is worth at the end of each minute of a day, and the lowest and highest value during the minute.
// The sums of these are only `possible` limits: not all companies reach their lowest price at the same moment.
void addValuesOf (std::vector<MinuteValue>& values, const CompanyDay& company)
{
    int priceBefore = company.previousClose;
    for (int minute = 0; minute < tradingMinutesPerDay; ++minute)
    {
        // Without trade, the price stays the same.
        Minute prices { .last = priceBefore, .high = priceBefore, .low = priceBefore };
        if (company.tradedIn (minute))
            prices = (*company.minutes)[minute];

        // Until its first trade, a minute has the price of the one before.
        auto& value = values[static_cast<size_t> (minute)];
        value.atEnd += company.valueAt (prices.last);
        value.lowestPossible += company.valueAt (std::min (priceBefore, prices.low));
        value.highestPossible += company.valueAt (std::max (priceBefore, prices.high));
        priceBefore = prices.last;
    }
}

// What all companies together are worth after each three seconds of a minute.
std::array<int64_t, slotsPerMinute> valuesDuring (int minute, const std::vector<CompanyDay>& companies)
{
    std::array<int64_t, slotsPerMinute> values {};
    for (const auto& company : companies)
    {
        const auto prices = company.pricesIn (minute);
        for (size_t i = 0; i < values.size(); ++i)
            values[i] += company.valueAt (prices[i]);
    }
    return values;
}

struct ValueRange
{
    int64_t lowest, highest;
    bool mayBeWidenedBy (const MinuteValue& minute) const { return minute.lowestPossible < lowest || minute.highestPossible > highest; }
    void include (int64_t value)
    {
        lowest = std::min (lowest, value);
        highest = std::max (highest, value);
    }
};

// Adds up what all companies are worth at the end of each minute of a day, and between which limits during the minute.
std::vector<MinuteValue> sumUpMinutesOfDay (const std::vector<CompanyDay>& companies)
{
    const bool isMuchWork = needsSeveralThreads (companies.size() * tradingMinutesPerDay);
    return sumUp (companies, std::vector<MinuteValue> (tradingMinutesPerDay), addValuesOf, isMuchWork);
}

// Finds the lowest and the highest value that all companies together had at the end of a minute.
ValueRange rangeOfMinuteEnds (const std::vector<MinuteValue>& minutes)
{
    ValueRange range { minutes.front().atEnd, minutes.front().atEnd };
    for (const auto& minute : minutes)
        range.include (minute.atEnd);
    return range;
}

// Finds the lowest and the highest value that all companies of an index or a sector together reached on a day.
ValueRange findValueRange (const std::vector<CompanyDay>& companies)
{
    const auto minutes = sumUpMinutesOfDay (companies);
    auto range = rangeOfMinuteEnds (minutes);

    // It takes long to look into a minute, so this is only done where the value may have left the range.
    for (int minute = firstMinuteAfterAuction; minute < tradingMinutesPerDay; ++minute)
        if (range.mayBeWidenedBy (minutes[static_cast<size_t> (minute)]))
            for (const int64_t value : valuesDuring (minute, companies))
                range.include (value);
    return range;
}
} // namespace

// Finds what is needed of a company to compute the points of its index or sector in each minute of `day`: its prices,
// its dividends since 2024 began, and how much more all its shares are worth if the price rises by the smallest
// possible step.
static CompanyDay findCompanyDay (const DailyModel& model, const ShareDays& shareDays, const Share& share, int day, int presentDay)
{
    // `presentDay` only matters for a company whose prices come from a file.
    const auto bar = barsOfEachDay (model, share, day, day, presentDay).front();

    // Dividends may be paid in new shares, which change the number of shares.
    const auto changeSince2024 = model.capitalChange (share, day);
    const double shareCount = std::floor (shareCountAfter (changeSince2024, share));
    return { .minutes = shareDays.minutesOfDay (share, bar), .valueOfPriceStep = valuePerPriceStep (shareCount, bar.units),
             .previousClose = bar.previousClose, .dividends = changeSince2024.dividends };
}

// Finds the prices of each company of an index or a sector in all minutes of `day`, and its part of their dividends.
std::vector<CompanyDay> BlockDays::findCompanyDays (int indexOrSector, int day, int presentDay) const
{
    const auto& shareNumbers = directory.memberShares (indexOrSector);
    const double valueOfAll = usualValueOf (indexOrSector);
    std::vector<CompanyDay> companies (shareNumbers.size());
    parallelFor (shareNumbers.size(), [&] (size_t i)
    {
        const auto& share = shareOf (shareNumbers[i]);
        companies[i] = findCompanyDay (model, shareDays, share, day, presentDay);

        // In the average, a company with a tenth of the value of all counts a tenth.
        const double partOfAll = share.usualValue() / valueOfAll;
        companies[i].dividends *= partOfAll;
    });
    return companies;
}

// The average dividend of all companies since the beginning of 2024. Their `dividends` have already been multiplied by
// their weights, such as 0.1 for a company with a tenth of the value of all. So the average is simply the sum.
static double averageDividendOf (const std::vector<CompanyDay>& companies)
{
    double sum = 0;
    for (const auto& company : companies)
        sum += company.dividends;
    return sum;
}

// Finds exactly how high and how low the points of an index or a sector went on the day of `bar`.
// Points are what all its companies are worth together, times a factor. The factor grows with each dividend: otherwise,
// the points would fall, as a share's price falls when a dividend is paid.
void BlockDays::findExactHighAndLow (DayBar& bar, int indexOrSector, int presentDay) const
{
    const auto companies = findCompanyDays (indexOrSector, bar.day, presentDay);
    const auto values = findValueRange (companies);
    const double factor = findPointsFactor (indexOrSector, averageDividendOf (companies));
    const int highest = roundHalfUp (static_cast<double> (values.highest) * factor);
    const int lowest = roundHalfUp (static_cast<double> (values.lowest) * factor);

    // The first and the last points of the day were computed in another way, and may lie a little outside.
    bar.high = std::max ({ highest, bar.open, bar.close });
    bar.low = std::min ({ lowest, bar.open, bar.close });
}

std::vector<int> BlockDays::largestCompanies (int indexOrSector, size_t count) const
{
    auto companies = directory.memberShares (indexOrSector);
    if (companies.size() <= count)
        return companies;
    const auto sortKey = [&] (int number) { return std::pair (-shareOf (number).usualValue(), number); };        // negative: the largest first
    std::ranges::partial_sort (companies, companies.begin() + static_cast<std::ptrdiff_t> (count), {}, sortKey);
    companies.resize (count);
    return companies;
}

// Estimates the points of an index or a sector in each minute: they go from `open` to `close`, and follow the value of its largest companies.
static MinuteValues estimatePoints (const MinuteValues& values, double open, double close)
{
    const double pointsPerYuan = close / values.back();
    const double errorAtOpen = open - values.front() * pointsPerYuan;
    constexpr size_t lastMinute = tradingMinutesPerDay - 1;
    MinuteValues points;
    for (size_t minute = 0; minute <= lastMinute; ++minute)
    {
        const auto minutesLeft = static_cast<double> (lastMinute - minute);
        points[minute] = values[minute] * pointsPerYuan + errorAtOpen * minutesLeft / lastMinute;
    }
    return points;
}

// Estimates how high and how low an index or a sector went on a day, from what its largest companies were worth in each minute.
static void estimateHighAndLow (DayBar& bar, const MinuteValues& values)
{
    if (! bar.traded || values.back() <= 0)
        return;
    const auto points = estimatePoints (values, bar.open, bar.close);
    bar.high = roundHalfUp (std::ranges::max (points));
    bar.low = roundHalfUp (std::ranges::min (points));
}

// A share's price at the end of each minute of a day, counted in the smallest steps that the exchange allows.
static std::array<int, tradingMinutesPerDay> pricesByMinute (const ShareDays& shareDays, const Share& share, const DayBar& bar)
{
    std::array<int, tradingMinutesPerDay> prices;
    if (bar.traded)
        shareDays.findPrices (share, bar, prices);
    else
        prices.fill (bar.previousClose);
    return prices;
}

// Adds what a company was worth at the end of each minute of a day.
static void addValuesOfDay (MinuteValues& sums, const std::array<int, tradingMinutesPerDay>& prices, double valueOfPriceStep)
{
    for (size_t minute = 0; minute < tradingMinutesPerDay; ++minute)
        sums[minute] += valueOfPriceStep * prices[minute];
}

// The number of a company's shares on each day from `first` to `last`. It only changes with a dividend, which may be paid in new shares.
static std::vector<double> findShareCounts (const DailyModel& model, const Share& share, int first, int last)
{
    std::vector<double> counts (static_cast<size_t> (last - first + 1), model.circulatingShares (share, first));
    for (const auto& dividend : model.exRights (share, first, last))
        std::fill (counts.begin() + (dividend.day - first), counts.end(), model.circulatingShares (share, dividend.day));
    return counts;
}

// Adds what a company was worth in each minute of some days, from `firstDay` on, to the sums of its index or sector.
void BlockDays::addValuesByMinute (const Share& share, int firstDay, int presentDay, std::vector<MinuteValues>& sumsOfDays) const
{
    const int lastDay = firstDay + static_cast<int> (sumsOfDays.size()) - 1;
    const auto bars = barsOfEachDay (model, share, firstDay, lastDay, presentDay);
    const auto shareCounts = findShareCounts (model, share, firstDay, lastDay);
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const double valueOfPriceStep = shareCounts[i] * bars[i].units.priceToYuan (1);
        addValuesOfDay (sumsOfDays[i], pricesByMinute (shareDays, share, bars[i]), valueOfPriceStep);
    }
}

static std::span<BlockDay> fromFirstIncomplete (std::span<BlockDay> d) { return { std::ranges::find (d, false, &BlockDay::isComplete), d.end() }; }

// Adds up what some companies were worth together in each minute of some days, beginning with `firstDay`.
std::vector<MinuteValues> BlockDays::sumUpValuesByMinute (const std::vector<int>& companies, int firstDay, size_t dayCount, int presentDay) const
{
    const std::vector<MinuteValues> zeroInEachMinute (dayCount);
    const auto addCompany = [&] (std::vector<MinuteValues>& sumsOfDays, int company)
    {
        addValuesByMinute (shareOf (company), firstDay, presentDay, sumsOfDays);
    };
    return sumUp (companies, zeroInEachMinute, addCompany, needsSeveralThreads (companies.size() * dayCount));
}

// Estimates how high and how low the points of an index or a sector went on each day, from the first incomplete one on.
// To save time, only the `companyCount` largest companies are looked at.
void BlockDays::estimateHighsAndLows (std::span<BlockDay> days, int indexOrSector, size_t companyCount, int presentDay) const
{
    const auto daysToEstimate = fromFirstIncomplete (days);
    if (daysToEstimate.empty())
        return;
    const auto companies = largestCompanies (indexOrSector, companyCount);
    const int firstDay = daysToEstimate.front().bar.day;
    const auto valuesOfDays = sumUpValuesByMinute (companies, firstDay, daysToEstimate.size(), presentDay);
    for (size_t i = 0; i < daysToEstimate.size(); ++i)
        estimateHighAndLow (daysToEstimate[i].bar, valuesOfDays[i]);
}

// The days from `first` up to the one before `end`.
static std::span<BlockDay> daysBetween (int first, int end, std::span<BlockDay> days)
{
    const auto numberOf = [] (const BlockDay& day) { return day.bar.day; };
    const auto begin = std::ranges::lower_bound (days, first, {}, numberOf);
    return { begin, std::ranges::lower_bound (begin, days.end(), end, {}, numberOf) };
}

// Finds exactly how high and how low the points of an index or a sector went on each day that isn't complete.
void BlockDays::findExactHighsAndLows (std::span<BlockDay> days, int indexOrSector, int presentDay) const
{
    for (auto& day : days)
        if (day.bar.traded && ! day.isComplete)
            findExactHighAndLow (day.bar, indexOrSector, presentDay);
}

// Finds how high and how low the points of an index or a sector went on each day. Until then, these two figures are
// made up. Finding them takes long, so only the newest days get exact ones, and older days rough ones. The oldest keep
// the made-up ones.
void BlockDays::completeDays (std::span<BlockDay> days, int indexOrSector, int presentDay) const
{
    const size_t companyCount = directory.memberShares (indexOrSector).size();

    // Days before `firstRoughDay` keep their made-up figures.
    const int firstRoughDay = presentDay - numRoughDays;
    const int firstBetterDay = presentDay - numRecentDays (companyCount);
    const int firstExactDay = presentDay - numExactDays (companyCount);

    // Rough days are estimated from the largest companies only, and better days from all companies.
    estimateHighsAndLows (daysBetween (firstRoughDay, firstBetterDay, days), indexOrSector, numLargestCompanies, presentDay);
    estimateHighsAndLows (daysBetween (firstBetterDay, firstExactDay, days), indexOrSector, companyCount, presentDay);
    findExactHighsAndLows (daysBetween (firstExactDay, presentDay, days), indexOrSector, presentDay);

    // From now on, all these days count as complete, whether their figures are exact, rough or made up.
    for (auto& day : days)
        day.isComplete = true;
}

const std::vector<FixedBar>* BlockDays::fixedBarsOf (int indexOrSector) const
{
    return model.fixedHistory().empty() ? nullptr : model.fixedHistory().fixedBarsOf (directory.block (indexOrSector).code);
}

// Makes the history of an index or a sector from `first` to yesterday.
void BlockDays::makeHistory (State& state, int indexOrSector, int first, int presentDay) const
{
    state.history = makeDays (indexOrSector, first, presentDay - 1, presentDay);
    state.historyVersion = { presentDay, shareDays.manualTradeCount() };
}

// Adds earlier days to the history of an index or a sector: those from `first` on, but at least 20.
void BlockDays::extendHistory (State& state, int indexOrSector, int first, int presentDay) const
{
    const int oldestDay = state.history.front().bar.day;
    const int twentyDaysEarlier = std::max (earliestDay, oldestDay - 20);
    const auto newDays = makeDays (indexOrSector, std::min (first, twentyDaysEarlier), oldestDay - 1, presentDay);
    state.history.insert (state.history.begin(), newDays.begin(), newDays.end());
    setPreviousCloses (state.history);
}

// Makes sure that the history of an index or a sector is up to date, and begins with `first` or earlier.
void BlockDays::prepareHistory (State& state, int indexOrSector, int first, int presentDay) const
{
    // A new day makes the history outdated, and so does a trade that a user enters by hand.
    const bool isUpToDate = state.hasHistory ({ presentDay, shareDays.manualTradeCount() });
    if (! isUpToDate)
        makeHistory (state, indexOrSector, first, presentDay);
    else if (state.history.front().bar.day > first)
        extendHistory (state, indexOrSector, first, presentDay);
}

// The days of an index or a sector from `first` to yesterday, copied from its history.
std::vector<BlockDay> BlockDays::historyFrom (State& state, int indexOrSector, int first, int presentDay) const
{
    std::lock_guard lock (state.historyMutex);

    // Each day also tells the close of the day before, so the history must begin a day earlier.
    const int dayBefore = std::max (earliestDay, first - 1);
    prepareHistory (state, indexOrSector, dayBefore, presentDay);

    // The wanted days end with the one before `presentDay`.
    const auto wantedDays = daysBetween (first, presentDay, state.history);
    return { wantedDays.begin(), wantedDays.end() };
}

// Replaces the newest days of the history by improved copies of them.
// If another thread has made a new history since `version`, the copies are outdated, and nothing is replaced.
void BlockDays::State::replaceNewestDays (const std::vector<BlockDay>& improvedDays, const HistoryVersion& version)
{
    std::lock_guard lock (historyMutex);
    if (hasHistory (version) && history.size() >= improvedDays.size())
        std::ranges::copy_backward (improvedDays, history.end());
}

// The days of an index or a sector from `first` to yesterday, copied from its history. The history begins with made-up
// highest and lowest points, as the real ones take long to find. This improves them on `exactDays`, also in the
// history.
std::vector<BlockDay> BlockDays::historyWithExactDays (State& state, int indexOrSector, int first, int presentDay, DaySpan exactDays) const
{
    // If several threads need the same days, one thread improves them, and the others wait.
    std::lock_guard lock (state.exactDaysMutex);

    // Each new day, and each trade that a user enters by hand, leads to a new version of the history.
    const State::HistoryVersion version { presentDay, shareDays.manualTradeCount() };
    auto days = historyFrom (state, indexOrSector, first, presentDay);
    completeDays (daysBetween (exactDays.first, exactDays.end(), days), indexOrSector, presentDay);

    // Notes the improved days in the history, unless another thread has made a new version of it in the meantime.
    state.replaceNewestDays (days, version);
    return days;
}

// The days of an index or a sector from `first` to yesterday or, if they come from a file, to the present day.
// Highs and lows take long to find: on other days than `exactDays`, they may be made up.
std::vector<BlockDay> BlockDays::days (int indexOrSector, int first, int presentDay, DaySpan exactDays) const
{
    // A file may give all days of an index, in place of simulated ones. Their highs and lows are exact already.
    if (const auto* barsInFile = fixedBarsOf (indexOrSector))
    {
        std::vector<BlockDay> days;
        for (const auto& bar : barsOfIndex (*barsInFile, first, presentDay))
            days.push_back ({ .bar = bar });
        return days;
    }

    if (exactDays.isEmpty())
        return historyFrom (states[indexOrSector], indexOrSector, first, presentDay);
    return historyWithExactDays (states[indexOrSector], indexOrSector, first, presentDay, exactDays);
}

// How much an index or a sector rose on each day from `first` to `last`: 0.01 is one percent, and below 0 it fell.
std::vector<double> BlockDays::changes (int indexOrSector, int first, int last) const
{
    // Each change is measured from the close of the day before, so `first` needs an earlier day, too.
    // `dayAfter` is given to makeDays as the present day: by then, all these days are over.
    const int dayBefore = first - 1, dayAfter = last + 1;
    std::vector<double> changes;
    for (const auto& day : makeDays (indexOrSector, dayBefore, last, dayAfter, DailyModel::Content::closesOnly))
        if (day.bar.day >= first)
            changes.push_back (day.bar.change());
    return changes;
}
} // namespace market
