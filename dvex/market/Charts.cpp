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

// What has been traded of a share in the running minute up to now.
static Minute runningMinute (const DayPath& minutesOfDay, Progress now)
{
    const auto trades = tradesSoFar (minutesOfDay, now.minute, now);
    const bool hasTrade = std::ranges::any_of (trades, &SlotTrade::hasTrade);

    // Without trade, the price of the minute before stays. There is always one, as the opening auction never is the
    // running minute.
    const int firstPrice = hasTrade ? minutesOfDay.firstPriceOf (now.minute) : minutesOfDay[now.minute - 1].last;
    return minuteOf (trades, firstPrice);
}

static Minute minuteUntilNow (const DayPath& day, int number, Progress now) { return number < now.minute ? day[number] : runningMinute (day, now); }

// Makes the chart of a share from its minutes up to now. The simulated exchange counts prices in small steps (mostly
// 0.01 yuan) and shares in lots (mostly of 100), but the chart needs yuan and single shares: `bar.units` converts them.
static std::vector<v1::HisQuote> makeShareChart (const DayPath& minutesOfDay, const DayBar& bar, Progress now)
{
    std::vector<v1::HisQuote> chart;
    chart.reserve (tradingMinutesPerDay + afterHoursMinutesPerDay);
    const int minuteCount = now.isMinuteRunning() ? now.minute + 1 : now.minute;

    // An amount is the money that was paid: price steps times lots.
    int64_t lotsSoFar = 0, amountSoFar = 0;
    for (int m = 0; m < minuteCount; ++m)
    {
        const auto minute = minuteUntilNow (minutesOfDay, m, now);
        const int open = minute.lots > 0 ? minutesOfDay.firstPriceOf (m) : minute.last;
        auto quote = quoteOf (minute, open, bar.units, endOfMinute (midnightOf (bar.day), m));
        quote.volume = bar.units.lotsToShares (minute.lots);

        // The minute's amount in yuan is the difference of two totals, so that rounding errors don't add up.
        const double yuanBefore = bar.units.amountToYuan (amountSoFar);
        lotsSoFar += minute.lots;
        amountSoFar += minute.amount;
        quote.amount = bar.units.amountToYuan (amountSoFar) - yuanBefore;

        // The average price is that of all trades since the opening.
        const double averageInSteps = lotsSoFar > 0 ? static_cast<double> (amountSoFar) / static_cast<double> (lotsSoFar) : minute.last;
        quote.averagePrice = averageInSteps / bar.units.stepsPerYuan;
        chart.push_back (quote);
    }
    return chart;
}

// How much money was traded in a share, and how much of it large and small orders bought and sold (the flows).
struct TradedMoney
{
    int64_t amount = 0;
    Flows flows {};

    // Adds a minute until now. If half of a running minute's money has been traded by now, half of its flows count.
    void addMinuteUntilNow (const TradedMoney& wholeMinute, int64_t amountUntilNow)
    {
        amount += amountUntilNow;
        flows += scaledFlows (wholeMinute.flows, amountUntilNow, wholeMinute.amount);
    }
};

// Fills in how much money large and small orders have bought and sold by the end of each minute in a share's chart.
void Charts::fillShareFlows (const Share& share, const DayBar& bar, const DayPath& day, Progress now, std::vector<v1::HisQuote>& chart) const
{
    // The simulation only knows the sums of the whole day. `flowCounter` divides these among the minutes.
    FlowsByMinute flowCounter = shares.flowCounterAtOpening (share, bar);
    TradedMoney sinceOpening;
    for (int m = 0; m < std::ssize (chart); ++m)
    {
        flowCounter.addMinute (day[m], day.firstPriceOf (m), shares.randomBitsOfFlows (share, bar.day, m));
        const TradedMoney wholeMinute { .amount = day[m].amount, .flows = flowCounter.ofLatestMinute() };

        // A minute that is over counts as a whole. Of the running minute, only the trade until now counts.
        sinceOpening.addMinuteUntilNow (wholeMinute, minuteUntilNow (day, m, now).amount);
        setFlows (chart[static_cast<size_t> (m)], flowsInYuan (sinceOpening.flows, bar.units, sinceOpening.amount));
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

// Turns the minutes of an index or a sector into records for its chart. An index has no price, but points, such as
// 3000.25. Its records contain these points where those of a share contain prices.
static std::vector<v1::HisQuote> quotesOf (const std::vector<BlockMinute>& minutes, int64_t midnight)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice averageSinceOpening;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        const auto& minute = minutes[m];

        // A minute opens where the one before ended, or as close to that as its own lowest and highest points allow.
        const int expectedOpen = m == 0 ? minute.last : minutes[m - 1].last;
        const int open = std::clamp (expectedOpen, minute.low, minute.high);
        auto quote = quoteOf (minute, open, unitsOfIndices, endOfMinute (midnight, static_cast<int> (m)));
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        averageSinceOpening.addMinute (minute);
        quote.averagePrice = averageSinceOpening.get (unitsOfIndices);
        quotes.push_back (quote);
    }
    return quotes;
}

// Makes the chart of an index or a sector on a day. Large companies move an index more than small ones. So the chart of
// a main index has a second line, the leading line, in which all companies weigh the same.
static std::vector<v1::HisQuote> chartOf (const v1::ObjInfo& info, const DayByMinute& day, int64_t midnight)
{
    auto chart = quotesOf (day.minutes, midnight);

    // Flows tell how much money went into and out of the shares. If they aren't known, all of them are 0.
    const bool areFlowsKnown = day.total->flows != Flows();
    for (size_t m = 0; m < chart.size(); ++m)
    {
        if (isMainIndex (info.code))
            chart[m].leadingLine = unitsOfIndices.priceToYuan (day.minutes[m].equalWeightLast);
        if (areFlowsKnown)
            setFlows (chart[m], day.flowsSoFar[m]);
    }
    return chart;
}

// Of most past days, only the first, highest, lowest and last points of an index or a sector are known. This makes up
// minutes that fit these four values, and that also follow the whole market a little (`movesOfMarket`).
static DayPath makeUpMinutes (DayBar bar, uint64_t seed, const IntradayShape& movesOfMarket)
{
    // Points only move in minutes with trade. If it isn't known how much was traded on the day, a large invented number
    // gives each minute some trade, so that the points move all day. Charts don't show this number.
    if (! isVolumeKnown (bar))
    {
        bar.lots = 10'000'000;
        bar.amount = bar.lots * (bar.open + bar.close) / 2;
    }
    return DayPath (bar, seed, movesOfMarket, DayPath::Kind::index);
}

// Turns the made-up minutes of an index or a sector into records for its chart.
static std::vector<v1::HisQuote> quotesOf (const DayPath& minutes, const DayBar& day)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice averageSinceOpening;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[m];
        const int open = minutes.firstPriceOf (m);
        auto quote = quoteOf (minute, open, day.units, endOfMinute (midnightOf (day.day), m));
        averageSinceOpening.addMinute (minute);
        quote.averagePrice = averageSinceOpening.get (day.units);

        // If the volume of the day isn't known, the minutes have an invented one, which the chart must not show.
        if (isVolumeKnown (day))
        {
            quote.volume = day.units.lotsToShares (minute.lots);
            quote.amount = day.units.amountToYuan (minute.amount);
        }
        quotes.push_back (quote);
    }
    return quotes;
}

// Makes up the second line in the chart of an index, the leading line. It shows how the average share does, while the
// index itself depends most on large companies. So the line wanders a little away from the index.
static void makeUpLineOfAverageShare (std::vector<v1::HisQuote>& minutes, uint64_t seed, const DayBar& day)
{
    const double previousClose = day.units.priceToYuan (day.previousClose);

    // The line's usual move in a minute, as a part of the previous close (the last points of the day before).
    constexpr double usualMove = 0.00012;
    double distanceFromIndex = 0;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        distanceFromIndex += usualMove * randomNormal (seed, forLeadingLine, static_cast<uint64_t> (m));
        minutes[m].leadingLine = roundToHundredths (minutes[m].price + previousClose * distanceFromIndex);
    }
}

// Makes up how much money flowed into and out of the shares of an index or a sector in each minute of a day, as only
// the sums of the whole day are known. More flows in while the points rise.
static void splitFlows (std::vector<v1::HisQuote>& chart, uint64_t seed, const DayPath& minutes, const Flows& flowsOfDay)
{
    FlowsByMinute flowsByMinute (flowsOfDay);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = minutes[m];
        flowsByMinute.addMinute (minute, minutes.firstPriceOf (m), randomBits (seed, static_cast<uint64_t> (m)));

        // The chart shows totals since the opening.
        setFlows (chart[static_cast<size_t> (m)], flowsByMinute.soFar());
    }
}

// Makes up the minute chart of a block (an index or a sector) on a day of which only the first, highest, lowest and
// last points are known.
MinuteDay Charts::makeUpBlockMinutes (const v1::ObjInfo& info, const BlockDay& day) const
{
    const auto& bar = day.bar;
    if (! bar.traded)
        return {};

    // All random numbers follow from the seed, so the chart is the same whenever it is asked for.
    const auto seedOfBlock = model.seedFor (hashText (info.code));
    const auto seed = randomBits (seedOfBlock, forMinutesOfIndex, static_cast<uint64_t> (bar.day));

    // On a day when most shares rise in the morning, the block tends to rise in the morning, too.
    const auto& movesOfMarket = shares.marketWalk (bar.day);
    const auto minutes = makeUpMinutes (bar, seed, movesOfMarket);
    auto chart = quotesOf (minutes, bar);

    // The chart of a main index has a second line, which shows how the average share does.
    if (isMainIndex (info.code))
        makeUpLineOfAverageShare (chart, seed, bar);

    // Flows tell how much money went into and out of the shares.
    if (hasKnownFlows (day))
        splitFlows (chart, seed, minutes, day.flows);
    return { headOf (info.code, bar), std::move (chart) };
}

// Finds the day of a share that a minute chart shows. Some shares have their prices from a file, which may end before
// today: the newest day of the file then stands for today, so that today's chart isn't empty.
static DayBar findDayOfChart (const ShareDays& shares, const DailyModel& model, const Share& share, int day, int today)
{
    return day == today ? shares.facts (share, today).bar : findDay (model, share, day);
}

// Makes the minute chart of a share on a day: how its price moved from minute to minute, and how much was traded.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    // `summaryOfDay` has the prices and the volume of the whole day, and `minutesOfDay` those of each minute.
    const auto summaryOfDay = findDayOfChart (shares, model, share, day, present.day);
    if (! summaryOfDay.traded)
        return {};
    const auto minutesOfDay = shares.minutesOfDay (share, summaryOfDay);

    // If the day is over, the chart shows all of it. Otherwise the chart ends now.
    const auto endOfChart = isDayOver (share, day, present) ? wholeDay : present.progress;
    auto chart = makeShareChart (*minutesOfDay, summaryOfDay, endOfChart);

    // Flows tell how much money large and small orders have bought and sold.
    if (areFlowsKnown (share, day, present))
        fillShareFlows (share, summaryOfDay, *minutesOfDay, endOfChart, chart);
    if (share.isTradedAfterHours())
        addMinutesAfterHours (quotes, share, summaryOfDay, afterHoursMinutesOn (day, present), chart);
    return { headOf (share.info->code, summaryOfDay), std::move (chart) };
}

// Finds what has happened to a block (an index or a sector) today, in total and minute by minute up to now. The flows
// say how much money large and small orders have bought and sold.
static DayByMinute findTodayByMinute (const BlockDays& blocks, int indexOrSector, const Present& present)
{
    constexpr bool withHighAndLow = true;

    // How far today's trading has come: `now.minute` is the number of minutes that are over.
    const auto now = present.progress;
    DayByMinute today { .total = blocks.snapshot (indexOrSector, present.day, now, ShareDays::withFlows, withHighAndLow),
                        .minutes = blocks.minutes (indexOrSector, present.day, now),
                        .flowsSoFar = blocks.flowsByMinute (indexOrSector, present.day, now.minute) };

    // If a minute is running, `today.minutes` ends with that minute. Its volume and amount are still missing.
    if (now.isMinuteRunning())
        addTradeOfRunningMinute (today);
    return today;
}

// Makes today's minute chart of a block (an index or a sector) up to now.
static MinuteDay blockMinutesUntilNow (const v1::ObjInfo& info, const BlockDays& blocks, int indexOrSector, const Present& present)
{
    const auto today = findTodayByMinute (blocks, indexOrSector, present);

    // `today.total` describes the whole block up to now. Its hundredths of a point become points: 300050 becomes
    // 3000.5.
    const double previousClose = unitsOfIndices.priceToYuan (today.total->previousClose);
    return { .head = { .code = info.code, .time = present.midnight, .previousClose = previousClose },
             .minutes = chartOf (info, today, present.midnight) };
}

// Finds a past day of a block (an index or a sector). If the block has no such day, the result is one without trade.
static BlockDay findPastDay (const BlockDays& blocks, int indexOrSector, int day, int today)
{
    // `days` gives all later days, too. Exact highest and lowest points take long to find: only this day needs them.
    const DaySpan dayWithExactPoints { day, day };
    const auto dayAndLaterOnes = blocks.days (indexOrSector, day, today, dayWithExactPoints);
    const bool isFound = ! dayAndLaterOnes.empty() && dayAndLaterOnes.front().bar.day == day;
    return isFound ? dayAndLaterOnes.front() : BlockDay();
}

// Finds a day of a block (an index or a sector) whose points come from a file instead of the simulation. If the file
// ends before today, its newest day stands for today.
static BlockDay findDayInFile (const BlockDays& blocks, int indexOrSector, int day, int today)
{
    if (day < today)
        return findPastDay (blocks, indexOrSector, day, today);

    // The file may end on any day, so this fetches all of its days, and takes the last one.
    constexpr int firstDay = 0;

    // For simulated days, `days` can compute the exact highest and lowest points, which takes long. A file has them.
    const DaySpan daysToComputeExactly {};
    const auto daysInFile = blocks.days (indexOrSector, firstDay, today, daysToComputeExactly);
    return daysInFile.empty() ? BlockDay() : daysInFile.back();
}

// Makes the minute chart of a block (an index or a sector) on a day.
MinuteDay Charts::blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const int indexOrSector = directory.findBlock (info.code);

    // Some blocks come from a file, which only has whole days: their minutes are made up.
    if (blocks.isFromFile (indexOrSector))
        return makeUpBlockMinutes (info, findDayInFile (blocks, indexOrSector, day, present.day));

    if (day == present.day)
        return blockMinutesUntilNow (info, blocks, indexOrSector, present);
    const auto pastDay = findPastDay (blocks, indexOrSector, day, present.day);
    if (! pastDay.bar.traded)
        return {};

    // The true minutes are only kept for yesterday. Those of older days are made up to fit the known values of the day.
    if (const auto minutesOfYesterday = blocks.yesterdayByMinute (indexOrSector, day, present.day))
        return { headOf (info.code, pastDay.bar), chartOf (info, *minutesOfYesterday, midnightOf (day)) };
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
