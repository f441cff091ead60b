#include "Charts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <ranges>

#include "ChartRecords.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr Scale scaleOfIndices { .stepsPerYuan = 100 };

// Whether this is one of the indices whose charts also have a leading line and a trend line.
bool isMainIndex (const std::string& code) { return code == "SH000001" || code == "SZ399001" || code == "SZ399006" || code == "SH000688"; }

double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }

double nextAverage (double average, double price, int minuteCount) { return average + (price - average) * 2 / (minuteCount + 1); }

// Fills in the trend line (DKX): how far the average price of the last minutes is above that of a longer time.
void fillTrendLine (std::vector<v1::HisQuote>& minutes)
{
    if (minutes.empty())
        return;
    double shortAverage = minutes[0].previousClose, longAverage = minutes[0].previousClose;
    for (auto& minute : minutes | std::views::drop (1))
    {
        shortAverage = nextAverage (shortAverage, minute.price, 6);
        longAverage = nextAverage (longAverage, minute.price, 30);
        minute.dkx = roundToHundredths (shortAverage - longAverage);
    }
}

template <typename Minute> v1::HisQuote quoteOf (const Minute& minute, int open, const Scale& scale, int64_t time)
{
    v1::HisQuote quote;
    quote.time = time;
    quote.open = scale.price (open);
    quote.price = quote.close = scale.price (minute.last);
    quote.high = scale.price (minute.high);
    quote.low = scale.price (minute.low);
    return quote;
}

// The average price of an index or a sector since the day began, weighted by volume.
struct AveragePrice
{
    double sumOfPrices = 0, volume = 0;
    int latest = 0, highest = 0, lowest = std::numeric_limits<int>::max();

    template <typename Minute> void addMinute (const Minute& minute, double volumeOfMinute)
    {
        sumOfPrices += minute.last * volumeOfMinute;
        volume += volumeOfMinute;
        latest = minute.last;
        highest = std::max (highest, minute.high);
        lowest = std::min (lowest, minute.low);
    }
    double get (const Scale& scale) const
    {
        const double average = volume > 0 ? sumOfPrices / volume : latest;
        return std::clamp<double> (average, lowest, highest) / scale.stepsPerYuan;
    }
};

// What was traded of a share since the day began.
struct TradeSoFar
{
    int64_t lots = 0, amount = 0;         // the amount is counted in price steps times lots
    int latestPrice = 0;

    // Adds the next minute, and fills in what was traded in it.
    void addMinute (const Minute& minute, const Scale& scale, v1::HisQuote& quote)
    {
        const double yuanBefore = scale.yuan (amount);
        lots += minute.lots;
        amount += minute.amount;
        latestPrice = minute.last;
        quote.volume = scale.shares (minute.lots);
        quote.amount = scale.yuan (amount) - yuanBefore;
        quote.averagePrice = averagePrice() / scale.stepsPerYuan;
    }
    double averagePrice() const { return lots > 0 ? static_cast<double> (amount) / static_cast<double> (lots) : latestPrice; }
};
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q) {}

// What has been traded in a minute up to now. The first minute of a day is the opening auction, which is over at once.
static Minute minuteUntilNow (const DayPath& path, int number, Progress now)
{
    const bool isOver = number < now.minute;
    if (isOver)
        return path[number];
    SlotTrades trades;
    path.fillTrades (number, trades);
    const auto tradesUntilNow = std::span (trades).first (static_cast<size_t> (now.slots));
    auto minute = minuteOf (tradesUntilNow, path.firstPriceOf (number));
    if (minute.lots == 0)
        minute.last = minute.high = minute.low = path[number - 1].last;
    return minute;
}

static void addShareMinutes (const DayBar& bar, const DayPath& path, Progress now, std::vector<v1::HisQuote>& chart)
{
    const int minutesBegun = now.slots > 0 ? now.minute + 1 : now.minute;
    TradeSoFar trade;
    for (int m = 0; m < minutesBegun; ++m)
    {
        const auto minute = minuteUntilNow (path, m, now);
        const int open = minute.lots > 0 ? path.firstPriceOf (m) : minute.last;
        auto quote = quoteOf (minute, open, bar.scale, endOfMinute (midnightOf (bar.day), m));
        trade.addMinute (minute, bar.scale, quote);
        chart.push_back (quote);
    }
}

// Fills in how much money has flowed into and out of a share by the end of each minute. Of the present minute, only what was traded counts.
void Charts::fillShareFlows (const Share& share, const DayBar& bar, const DayPath& path, Progress now, std::vector<v1::HisQuote>& chart) const
{
    auto flows = shares.flowsAtOpening (share, bar);
    int64_t amountUntilNow = 0;
    for (int m = 0; m < std::ssize (chart); ++m)
    {
        const auto amountOfMinute = minuteUntilNow (path, m, now).amount;
        auto flowsUntilNow = flows.soFar();
        flows.addMinute (path[m], path.firstPriceOf (m), shares.randomBitsOfFlows (share, bar.day, m));
        flowsUntilNow += m < now.minute ? flows.ofLatestMinute() : scaledFlows (flows.ofLatestMinute(), amountOfMinute, path[m].amount);
        amountUntilNow += amountOfMinute;
        setFlows (chart[static_cast<size_t> (m)], inWholeYuan (flowsUntilNow, bar.scale, amountUntilNow));
    }
}

// Adds the first `count` minutes after the close, in which shares of the STAR board are still traded, at the closing price.
void Charts::addMinutesAfterHours (const Share& share, const DayBar& bar, int count, std::vector<v1::HisQuote>& list) const
{
    AfterHours before;
    for (int minute = 1; minute <= count; ++minute)
    {
        const auto soFar = quotes.afterHours (share, bar, minute);
        v1::HisQuote quote;
        quote.time = midnightOf (bar.day) + clock_times::afterHoursStart + 60 * (minute - 1);
        quote.price = quote.open = quote.high = quote.low = quote.close = bar.scale.price (bar.close);
        quote.averagePrice = list.back().averagePrice;
        quote.afterHoursVolume = soFar.volume - before.volume;
        quote.afterHoursAmount = soFar.amount - before.amount;
        before = soFar;
        list.push_back (quote);
    }
}

// Fills in what has been traded in the present minute: the trade of the day without that of all earlier minutes.
static void fillPresentMinute (FullDay& day)
{
    auto& present = day.minutes.back();
    present.volume = day.total->volume;
    present.amount = day.total->amount;
    for (const auto& earlier : std::span (day.minutes).first (day.minutes.size() - 1))
    {
        present.volume -= earlier.volume;
        present.amount -= earlier.amount;
    }
    day.flowsSoFar.push_back (day.total->flows);
}

// The present day of an index or a sector, minute by minute.
FullDay Charts::presentMinutes (int block, const Present& present) const
{
    constexpr bool withRange = true;
    FullDay day;
    day.total = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withRange);
    day.minutes = blocks.minutes (block, present.day, present.progress);
    day.flowsSoFar = blocks.flowsByMinute (block, present.day, present.progress.minute);
    const bool hasMinuteBegun = present.progress.slots > 0;
    if (hasMinuteBegun)
        fillPresentMinute (day);
    return day;
}

static bool areKnown (const Flows& flows) { return flows != Flows(); }

// Turns the minutes of an index or a sector into records for a chart. Each opens at the last price of the minute before, if it came there.
static std::vector<v1::HisQuote> quotesOf (const std::vector<BlockMinute>& minutes, int64_t midnight)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice average;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        const auto& minute = minutes[m], &minuteBefore = minutes[m > 0 ? m - 1 : 0];
        const int open = std::clamp (minuteBefore.last, minute.low, minute.high);
        average.addMinute (minute, static_cast<double> (minute.volume));
        auto quote = quoteOf (minute, open, scaleOfIndices, endOfMinute (midnight, static_cast<int> (m)));
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        quote.averagePrice = average.get (scaleOfIndices);
        quotes.push_back (quote);
    }
    return quotes;
}

// The chart of an index or a sector on a day whose minutes are known.
static std::vector<v1::HisQuote> chartOf (const v1::ObjInfo& info, const FullDay& day, int64_t midnight)
{
    auto chart = quotesOf (day.minutes, midnight);
    for (size_t m = 0; m < chart.size(); ++m)
    {
        if (isMainIndex (info.code))
            chart[m].leadingLine = scaleOfIndices.price (day.minutes[m].equalWeightLast);
        if (areKnown (day.total->flows))
            setFlows (chart[m], day.flowsSoFar[m]);
    }
    return chart;
}

// Makes up the minutes of an index or a sector, so that they agree with the bar of the day.
static DayPath makeUpMinutes (DayBar bar, uint64_t key, const IntradayShape& shape)
{
    const bool hasVolume = bar.lots != 0;
    if (! hasVolume)
    {
        bar.lots = 10'000'000;
        bar.amount = bar.lots * (bar.open + bar.close) / 2;
    }
    return DayPath (bar, key, shape, DayPath::Kind::index);
}

// Turns the made-up minutes of an index or a sector into records for a chart.
static std::vector<v1::HisQuote> quotesOf (const DayPath& path, const DayBar& bar)
{
    std::vector<v1::HisQuote> quotes;
    AveragePrice average;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = path[m];
        average.addMinute (minute, minute.lots);
        auto quote = quoteOf (minute, path.firstPriceOf (m), bar.scale, endOfMinute (midnightOf (bar.day), m));
        quote.averagePrice = average.get (bar.scale);
        if (bar.lots > 0)
        {
            quote.volume = bar.scale.shares (minute.lots);
            quote.amount = bar.scale.yuan (minute.amount);
        }
        quotes.push_back (quote);
    }
    return quotes;
}

// Makes up an index's leading line, in which all shares weigh the same, for the minutes of a day long ago: it wanders a little away from the index.
static void makeUpLeadingLine (std::vector<v1::HisQuote>& minutes, uint64_t keyOfDay, double previousClose)
{
    constexpr uint64_t stepsOfLeadingLine = 0x11;        // what the random numbers are for
    constexpr double usualStep = 0.00012;                // away from the index in a minute, as a part of the previous close
    double distance = 0;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        distance += usualStep * randomNormal (keyOfDay, stepsOfLeadingLine, static_cast<uint64_t> (m));
        minutes[m].leadingLine = roundToHundredths (minutes[m].price + previousClose * distance);
    }
}

// Makes up the money flows since the day began for each minute of a chart, so that they end with those of the whole day.
static void makeUpFlows (std::vector<v1::HisQuote>& chart, uint64_t keyOfDay, const DayPath& path, const Flows& flowsOfDay)
{
    FlowsByMinute flows (flowsOfDay);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        flows.addMinute (path[m], path.firstPriceOf (m), randomBits (keyOfDay, static_cast<uint64_t> (m)));
        setFlows (chart[static_cast<size_t> (m)], flows.soFar());
    }
}

// Makes up the chart of an index or a sector for a day of which only the daily prices are known.
std::vector<v1::HisQuote> Charts::makeUpBlockMinutes (const v1::ObjInfo& info, const BlockDay& day) const
{
    constexpr uint64_t minutesOfDay = 0x72;              // what the random numbers are for
    const auto& bar = day.bar;
    const auto seed = randomBits (model.seedFor (hashText (info.code)), minutesOfDay, static_cast<uint64_t> (bar.day));
    const auto minutes = makeUpMinutes (bar, seed, shares.marketWalk (bar.day));
    auto chart = quotesOf (minutes, bar);
    if (isMainIndex (info.code))
        makeUpLeadingLine (chart, seed, bar.scale.price (bar.previousClose));
    if (day.hasFlows && areKnown (day.flows))
        makeUpFlows (chart, seed, minutes, day.flows);
    return chart;
}

// What was traded of a share on a past day: nothing if it wasn't listed yet.
static DayBar findPastDay (const DailyModel& model, const Share& share, int day)
{
    const auto days = model.days (share, day, day);
    return days.empty() ? DayBar() : days[0];
}

// The minutes of a share on a day, with the trade after the close.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    const auto bar = day == present.day ? shares.facts (share, day).bar : findPastDay (model, share, day);
    const auto path = shares.path (share, bar);
    if (path == nullptr)
        return {};
    const auto now = isWholeDayKnown (share, day, present) ? wholeDay : present.progress;
    MinuteDay result { { share.info->code, midnightOf (bar.day), bar.scale.price (bar.previousClose) }, {} };
    result.minutes.reserve (tradingMinutesPerDay + afterHoursMinutesPerDay);
    addShareMinutes (bar, *path, now, result.minutes);
    if (! share.isBShare())
        fillShareFlows (share, bar, *path, now, result.minutes);
    if (share.board == Board::star)
        addMinutesAfterHours (share, bar, day == present.day ? present.afterHoursMinutes : afterHoursMinutesPerDay, result.minutes);
    return result;
}

// A day of an index or a sector. Today is only asked for if a file has its days: then it is the last day of the file.
static std::optional<BlockDay> findBlockDay (const BlockDays& blocks, int block, int day, int today)
{
    const auto days = blocks.days (block, day == today ? 0 : day, today, { day, day });
    if (days.empty())
        return {};
    if (day == today)
        return days.back();
    return days[0].bar.day == day ? std::optional (days[0]) : std::nullopt;
}

MinuteDay Charts::blockMinutesUntilNow (const v1::ObjInfo& info, const Present& present) const
{
    const auto today = presentMinutes (directory.findBlock (info.code), present);
    const double previousClose = scaleOfIndices.price (today.total->previousClose);
    return { { info.code, present.midnight, previousClose }, chartOf (info, today, present.midnight) };
}

// The minutes of an index or a sector on a day.
MinuteDay Charts::blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const int block = directory.findBlock (info.code);
    const bool hasOnlyDays = blocks.fixedBarsOf (block) != nullptr;      // read from a file
    if (day == present.day && ! hasOnlyDays)
        return blockMinutesUntilNow (info, present);
    const auto found = findBlockDay (blocks, block, day, present.day);
    if (! found || ! found->bar.traded)
        return {};
    const auto& bar = found->bar;
    const auto midnight = midnightOf (bar.day);
    const auto knownMinutes = hasOnlyDays ? nullptr : blocks.fullDay (block, bar.day, present.day);
    return { { info.code, midnight, bar.scale.price (bar.previousClose) },
             knownMinutes != nullptr ? chartOf (info, *knownMinutes, midnight) : makeUpBlockMinutes (info, *found) };
}

// The minutes of a share, an index or a sector on a day, for its chart.
MinuteDay Charts::minutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const bool hasTradeBegun = day < present.day || present.progress.minute > 0;
    const bool areMinutesKept = day <= present.day && day > present.day - minuteDaysKept;
    if (! hasTradeBegun || ! areMinutesKept)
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
    constexpr DaySpan withoutTrueRange;                  // no day's highest and lowest prices are looked for: only its date is needed
    std::vector<int> list;
    for (const auto& day : days (info, present, present.day - minuteDaysKept + 1, present.day, withoutTrueRange))
        if (day.bar.traded)
            list.push_back (day.bar.day);
    std::ranges::reverse (list);
    return list;
}
} // namespace market
