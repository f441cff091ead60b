#include "Charts.h"

#include <algorithm>
#include <limits>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr Units unitsOfIndices { .stepsPerYuan = 100 };
enum RandomNumbers : uint64_t { forLeadingLine = 0x11, forMinutesOfIndex = 0x72 };

int afterHoursMinutesOn (int day, const Present& now) { return day == now.day ? now.afterHoursMinutes : afterHoursMinutesPerDay; }
bool isVolumeKnown (const DayBar& bar) { return bar.lots > 0; }
double volumeOf (const Minute& minute) { return minute.lots; }
double volumeOf (const BlockMinute& minute) { return static_cast<double> (minute.volume); }
v1::MinHead headOf (const std::string& code, const DayBar& bar) { return { code, midnightOf (bar.day), bar.units.priceToYuan (bar.previousClose) }; }

// Only the main indices have a leading line, in which all shares weigh the same, and a trend line.
bool isMainIndex (const std::string& code) { return code == "SH000001" || code == "SZ399001" || code == "SZ399006" || code == "SH000688"; }

auto withoutOpeningAuction (std::vector<v1::HisQuote>& minutes) { return std::span (minutes).subspan (1); }
double nextAverage (double average, double price, int minuteCount) { return average + (price - average) * 2 / (minuteCount + 1); }

// Fills in the trend line (DKX) of an index after the opening auction: how far its average of 6 minutes is above that of 30 minutes.
void fillTrendLine (std::vector<v1::HisQuote>& minutes)
{
    if (minutes.empty())
        return;
    double shortAverage = minutes[0].previousClose, longAverage = shortAverage;
    for (auto& minute : withoutOpeningAuction (minutes))
    {
        shortAverage = nextAverage (shortAverage, minute.price, 6);
        longAverage = nextAverage (longAverage, minute.price, 30);
        minute.dkx = roundToHundredths (shortAverage - longAverage);
    }
}

template <typename Minute> v1::HisQuote quoteOf (const Minute& minute, int open, const Units& units, int64_t time)
{
    v1::HisQuote quote;
    quote.time = time;
    quote.open = units.priceToYuan (open);
    quote.price = quote.close = units.priceToYuan (minute.last);
    quote.high = units.priceToYuan (minute.high);
    quote.low = units.priceToYuan (minute.low);
    return quote;
}

// The average price of an index or a sector since the day began, weighted by volume.
struct AveragePrice
{
    double sumOfPrices = 0, volume = 0;
    int latest = 0, highest = 0, lowest = std::numeric_limits<int>::max();

    template <typename Minute> void addMinute (const Minute& minute)
    {
        sumOfPrices += minute.last * volumeOf (minute);
        volume += volumeOf (minute);
        latest = minute.last;
        highest = std::max (highest, minute.high);
        lowest = std::min (lowest, minute.low);
    }
    double get (const Units& units) const
    {
        const double average = volume > 0 ? sumOfPrices / volume : latest;
        return std::clamp<double> (average, lowest, highest) / units.stepsPerYuan;
    }
};
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q) {}

// What has been traded of a share in the running minute. If this is nothing, its price is that of the minute before.
static Minute runningMinute (const DayPath& day, Progress now)
{
    SlotTrades tradesEveryThreeSeconds;
    day.fillTrades (now.minute, tradesEveryThreeSeconds);
    const auto tradesUntilNow = std::span (tradesEveryThreeSeconds).first (static_cast<size_t> (now.threeSecondSlots));
    auto minute = minuteOf (tradesUntilNow, day.firstPriceOf (now.minute));
    if (minute.lots == 0)
        minute.last = minute.high = minute.low = day[now.minute - 1].last;       // minute 0 is the opening auction, which never runs
    return minute;
}

static Minute minuteUntilNow (const DayPath& day, int number, Progress now) { return number < now.minute ? day[number] : runningMinute (day, now); }

// Adds the minutes of a share up to now to its chart.
static void addShareMinutes (const DayPath& day, const DayBar& bar, Progress now, std::vector<v1::HisQuote>& chart)
{
    const int minuteCount = now.isMinuteRunning() ? now.minute + 1 : now.minute;
    int64_t lotsSoFar = 0, amountSoFar = 0;              // amounts: price steps times lots
    for (int m = 0; m < minuteCount; ++m)
    {
        const auto minute = minuteUntilNow (day, m, now);
        const int open = minute.lots > 0 ? day.firstPriceOf (m) : minute.last;
        auto quote = quoteOf (minute, open, bar.units, endOfMinute (midnightOf (bar.day), m));
        quote.volume = bar.units.lotsToShares (minute.lots);
        const double yuanBefore = bar.units.amountToYuan (amountSoFar);
        lotsSoFar += minute.lots;
        amountSoFar += minute.amount;
        quote.amount = bar.units.amountToYuan (amountSoFar) - yuanBefore;        // a difference of totals, so that rounding errors don't add up
        const double averageInSteps = lotsSoFar > 0 ? static_cast<double> (amountSoFar) / static_cast<double> (lotsSoFar) : minute.last;
        quote.averagePrice = averageInSteps / bar.units.stepsPerYuan;
        chart.push_back (quote);
    }
}

// Fills in how much money has flowed into and out of a share by the end of each minute. The running minute has only a part of its flows.
void Charts::fillShareFlows (const Share& share, const DayBar& bar, const DayPath& day, Progress now, std::vector<v1::HisQuote>& chart) const
{
    FlowsByMinute flowsByMinute = shares.flowCounterAtOpening (share, bar);
    Flows totalFlows {};
    int64_t totalAmount = 0;                             // both totals: since the opening
    for (int m = 0; m < std::ssize (chart); ++m)
    {
        const auto& wholeMinute = day[m];
        flowsByMinute.addMinute (wholeMinute, day.firstPriceOf (m), shares.randomBitsOfFlows (share, bar.day, m));
        const auto amountOfMinute = minuteUntilNow (day, m, now).amount;         // less than that of the whole minute if it still runs
        totalFlows += scaledFlows (flowsByMinute.ofLatestMinute(), amountOfMinute, wholeMinute.amount);  // in proportion to the amounts
        totalAmount += amountOfMinute;
        setFlows (chart[static_cast<size_t> (m)], flowsInYuan (totalFlows, bar.units, totalAmount));  // rounded to add up to the total amount
    }
}

// Adds the first minutes after the close to a share's chart. Some shares are still traded then, at the closing price.
static void addMinutesAfterHours (const Quotes& quotes, const Share& share, const DayBar& bar, int minuteCount, std::vector<v1::HisQuote>& chart)
{
    const Minute atClosingPrice { .last = bar.close, .high = bar.close, .low = bar.close };
    auto time = midnightOf (bar.day) + clock_times::afterHoursStart;
    AfterHours before;
    for (int minute = 1; minute <= minuteCount; ++minute)
    {
        const auto soFar = quotes.afterHours (share, bar, minute);
        auto quote = quoteOf (atClosingPrice, bar.close, bar.units, time);
        quote.averagePrice = chart.back().averagePrice;
        quote.afterHoursVolume = soFar.volume - before.volume;
        quote.afterHoursAmount = soFar.amount - before.amount;
        chart.push_back (quote);
        before = soFar;
        time += 60;
    }
}

// Fills in what was traded in the running minute: the trade of the day so far without that of all earlier minutes.
static void addTradeOfRunningMinute (DayByMinute& day)
{
    auto& last = day.minutes.back();
    last.volume = day.total->volume;
    last.amount = day.total->amount;
    for (const auto& earlier : std::span (day.minutes).first (day.minutes.size() - 1))
    {
        last.volume -= earlier.volume;
        last.amount -= earlier.amount;
    }
    day.flowsSoFar.push_back (day.total->flows);         // money flows are kept as totals since the opening
}

// Turns the minutes of an index or a sector into records for a chart. Each opens at the last price of the minute before, or as close as it came.
static std::vector<v1::HisQuote> quotesOf (const std::vector<BlockMinute>& minutes, int64_t midnight)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice average;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        const auto& minute = minutes[m];
        const int expectedOpen = m == 0 ? minute.last : minutes[m - 1].last;     // no minute comes before the first
        const int open = std::clamp (expectedOpen, minute.low, minute.high);
        auto quote = quoteOf (minute, open, unitsOfIndices, endOfMinute (midnight, static_cast<int> (m)));
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        average.addMinute (minute);
        quote.averagePrice = average.get (unitsOfIndices);
        quotes.push_back (quote);
    }
    return quotes;
}

// The chart of an index or a sector on a day. Main indices have a second line (the leading line), in which all companies weigh the same.
static std::vector<v1::HisQuote> chartOf (const v1::ObjInfo& info, const DayByMinute& day, int64_t midnight)
{
    auto chart = quotesOf (day.minutes, midnight);
    const bool areFlowsKnown = day.total->flows != Flows();              // flows: how much money went into and out of its shares
    for (size_t m = 0; m < chart.size(); ++m)
    {
        if (isMainIndex (info.code))
            chart[m].leadingLine = unitsOfIndices.priceToYuan (day.minutes[m].equalWeightLast);
        if (areFlowsKnown)
            setFlows (chart[m], day.flowsSoFar[m]);      // from the opening to the end of this minute
    }
    return chart;
}

// Makes up the minutes of an index or a sector, so that they agree with the prices of the day. An unknown volume is made up, too.
static DayPath makeUpMinutes (DayBar bar, uint64_t seed, const IntradayShape& shape)
{
    if (! isVolumeKnown (bar))
    {
        bar.lots = 10'000'000;
        bar.amount = bar.lots * (bar.open + bar.close) / 2;
    }
    return DayPath (bar, seed, shape, DayPath::Kind::index);
}

// Turns the minutes of an index or a sector into records for a chart. If the volume of the day is unknown, theirs is, too.
static std::vector<v1::HisQuote> quotesOf (const DayPath& minutes, const DayBar& day)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice average;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[m];
        const int open = minutes.firstPriceOf (m);
        auto quote = quoteOf (minute, open, day.units, endOfMinute (midnightOf (day.day), m));
        average.addMinute (minute);
        quote.averagePrice = average.get (day.units);
        if (isVolumeKnown (day))
        {
            quote.volume = day.units.lotsToShares (minute.lots);
            quote.amount = day.units.amountToYuan (minute.amount);
        }
        quotes.push_back (quote);
    }
    return quotes;
}

// Makes up the leading line of an index, which shows how its average share does: it wanders a little away from the index.
static void makeUpLineOfAverageShare (std::vector<v1::HisQuote>& minutes, uint64_t seed, const DayBar& day)
{
    const double previousClose = day.units.priceToYuan (day.previousClose);
    constexpr double usualMove = 0.00012;                // in a minute, as a part of the previous close
    double distance = 0;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        distance += usualMove * randomNormal (seed, forLeadingLine, static_cast<uint64_t> (m));
        minutes[m].leadingLine = roundToHundredths (minutes[m].price + previousClose * distance);
    }
}

// Splits the money that flowed into and out of an index over the minutes of a day, at random. More flows in if a minute ends above its first price.
static void splitFlows (std::vector<v1::HisQuote>& chart, uint64_t seed, const DayPath& minutes, const Flows& flowsOfDay)
{
    FlowsByMinute flows (flowsOfDay);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[m];                 // its last price, and how much was traded
        flows.addMinute (minute, minutes.firstPriceOf (m), randomBits (seed, static_cast<uint64_t> (m)));
        setFlows (chart[static_cast<size_t> (m)], flows.soFar());
    }
}

// Makes up the minutes of a block (an index or a sector) from the prices of a day and, if known, the money that flowed in and out on that day.
MinuteDay Charts::makeUpBlockMinutes (const v1::ObjInfo& info, const BlockDay& day) const
{
    const auto& bar = day.bar;
    if (! bar.traded)
        return {};
    const auto seedOfIndex = model.seedFor (hashText (info.code));
    const auto seed = randomBits (seedOfIndex, forMinutesOfIndex, static_cast<uint64_t> (bar.day));
    const auto minutes = makeUpMinutes (bar, seed, shares.marketWalk (bar.day));        // they go a little with the whole market
    auto chart = quotesOf (minutes, bar);
    if (isMainIndex (info.code))                         // its chart has a second line, which shows how the average share does
        makeUpLineOfAverageShare (chart, seed, bar);
    if (hasKnownFlows (day))
        splitFlows (chart, seed, minutes, day.flows);
    return { headOf (info.code, bar), std::move (chart) };
}

// Makes the minute chart of a share on a day. If its prices come from a file that ends before today, the file's newest day stands for today.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    const auto bar = day == present.day ? shares.facts (share, day).bar : findDay (model, share, day);     // `facts` replaces a missing today
    if (! bar.traded)
        return {};
    const auto minutesOfDay = shares.minutesOfDay (share, bar);
    const auto endOfChart = isDayOver (share, day, present) ? wholeDay : present.progress;       // the close, or now
    std::vector<v1::HisQuote> chart;
    chart.reserve (tradingMinutesPerDay + afterHoursMinutesPerDay);
    addShareMinutes (*minutesOfDay, bar, endOfChart, chart);
    if (areFlowsKnown (share, day, present))             // not if the day is long ago, or the share is traded in foreign money
        fillShareFlows (share, bar, *minutesOfDay, endOfChart, chart);
    if (share.isTradedAfterHours())
        addMinutesAfterHours (quotes, share, bar, afterHoursMinutesOn (day, present), chart);
    return { headOf (share.info->code, bar), std::move (chart) };
}

// The minutes of an index or a sector today, up to now.
static MinuteDay blockMinutesUntilNow (const v1::ObjInfo& info, const BlockDays& blocks, int indexOrSector, const Present& present)
{
    constexpr bool withHighAndLow = true;
    const auto now = present.progress;
    const auto total = blocks.snapshot (indexOrSector, present.day, now, ShareDays::withFlows, withHighAndLow);
    DayByMinute today { .total = total, .minutes = blocks.minutes (indexOrSector, present.day, now),
                        .flowsSoFar = blocks.flowsByMinute (indexOrSector, present.day, now.minute) };
    if (now.isMinuteRunning())
        addTradeOfRunningMinute (today);                 // what was traded today up to now, less the trade of earlier minutes
    const double previousClose = unitsOfIndices.priceToYuan (total->previousClose);
    return { { info.code, present.midnight, previousClose }, chartOf (info, today, present.midnight) };
}

// The prices of an index or a sector on a past day. If it didn't exist yet, nothing was traded.
static BlockDay findPastDay (const BlockDays& blocks, int indexOrSector, int day, int today)
{
    const DaySpan dayWithExactPrices { day, day };       // only one, because exact prices take long to find
    const auto dayAndLaterOnes = blocks.days (indexOrSector, day, today, dayWithExactPrices);     // `days` always includes all later ones
    const bool existed = ! dayAndLaterOnes.empty() && dayAndLaterOnes.front().bar.day == day;
    return existed ? dayAndLaterOnes.front() : BlockDay();
}

// The prices of an index or a sector on a day, from a file. If the file ends before today, its newest day replaces today.
static BlockDay findDayInFile (const BlockDays& blocks, int indexOrSector, int day, int today)
{
    if (day < today)
        return findPastDay (blocks, indexOrSector, day, today);
    constexpr int firstDay = 0;
    const auto daysInFile = blocks.days (indexOrSector, firstDay, today, {});
    return daysInFile.empty() ? BlockDay() : daysInFile.back();
}

// The minutes of an index or a sector on a day. Only those of today and yesterday are known: others are made up from the prices of the day.
MinuteDay Charts::blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const int indexOrSector = directory.findBlock (info.code);
    if (blocks.isFromFile (indexOrSector))               // a file has the prices of each day, but no minutes
        return makeUpBlockMinutes (info, findDayInFile (blocks, indexOrSector, day, present.day));
    if (day == present.day)
        return blockMinutesUntilNow (info, blocks, indexOrSector, present);
    const auto pastDay = findPastDay (blocks, indexOrSector, day, present.day);
    if (! pastDay.bar.traded)
        return {};
    if (const auto knownMinutes = blocks.yesterdayByMinute (indexOrSector, day, present.day))
        return { headOf (info.code, pastDay.bar), chartOf (info, *knownMinutes, midnightOf (day)) };
    return makeUpBlockMinutes (info, pastDay);
}

static bool hasTradeBegun (int day, const Present& present) { return day < present.day || present.progress.minute > 0; }
static bool areMinutesKept (int day, const Present& present) { return day <= present.day && day > present.day - minuteDaysKept; }

// The minutes of a share, an index or a sector on a day, for its chart.
MinuteDay Charts::minutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    if (! areMinutesKept (day, present) || ! hasTradeBegun (day, present))
        return {};
    const auto* share = directory.findShare (info.code);
    auto result = share != nullptr ? shareMinutes (*share, present, day) : blockMinutes (info, present, day);
    for (auto& minute : result.minutes)
    {
        minute.code = info.code;
        minute.name = info.name;
        minute.previousClose = result.head.previousClose;
    }
    if (isMainIndex (info.code))
        fillTrendLine (result.minutes);
    return result;
}

// The days of a security whose minutes are kept, the newest first.
std::vector<int> Charts::minuteDays (const v1::ObjInfo& info, const Present& present) const
{
    constexpr bool withToday = true;
    std::vector<int> list;
    for (const auto& day : days (info, present, present.day - minuteDaysKept + 1, withToday))
        if (day.bar.traded)
            list.push_back (day.bar.day);
    std::ranges::reverse (list);
    return list;
}
} // namespace market
