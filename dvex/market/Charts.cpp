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
bool isMainIndex (const std::string& code)
{
    return code == "SH000001" || code == "SZ399001" || code == "SZ399006" || code == "SH000688";
}

double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }

// Sets the trend line of a chart of minutes: the distance between two exponential averages of the price, over 6 and 30 minutes.
void setTrendLine (std::vector<v1::HisQuote>& minutes)
{
    constexpr int fewMinutes = 6, manyMinutes = 30;
    if (minutes.empty())
        return;
    double fastAverage = minutes[0].previousClose, slowAverage = fastAverage;
    for (auto& minute : minutes | std::views::drop (1))  // the first minute is the opening auction, whose price doesn't count
    {
        fastAverage += (minute.price - fastAverage) * 2 / (fewMinutes + 1);
        slowAverage += (minute.price - slowAverage) * 2 / (manyMinutes + 1);
        minute.dkx = roundToHundredths (fastAverage - slowAverage);
    }
}

// A record for the chart with the time and the prices of a minute. `scale` turns the whole numbers of the minute into prices.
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

// The average points of an index or a sector since the day began, weighted by volume.
struct AverageSoFar
{
    double pointsByVolume = 0, volume = 0;
    int high = 0, low = std::numeric_limits<int>::max();

    // Adds the next minute, and returns the average up to its end.
    template <typename Minute> double afterNextMinute (const Minute& minute, double volumeOfMinute)
    {
        pointsByVolume += minute.last * volumeOfMinute;
        volume += volumeOfMinute;
        high = std::max (high, minute.high);
        low = std::min (low, minute.low);
        const double average = volume > 0 ? pointsByVolume / volume : minute.last;
        return std::clamp<double> (average, low, high);  // rounding may have led beyond them
    }
};

// What was traded of a share since the day began.
struct TradeSoFar
{
    int64_t lots = 0, amount = 0;         // the amount is counted in price steps times lots

    // Adds the next minute. Its record gets what was traded in it, and the average price of the day up to its end.
    void addMinute (const Minute& minute, const Scale& scale, v1::HisQuote& quote)
    {
        const double yuanBeforeMinute = scale.yuan (amount);
        lots += minute.lots;
        amount += minute.amount;
        quote.volume = scale.shares (minute.lots);
        quote.amount = scale.yuan (amount) - yuanBeforeMinute;           // rounded so that all minutes add up to the day
        const double averageInSteps = lots > 0 ? static_cast<double> (amount) / static_cast<double> (lots) : minute.last;
        quote.averagePrice = averageInSteps / scale.stepsPerYuan;
    }
};
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q) {}

// A minute that still runs, up to now: its first `slots`, of three seconds each, are over. It is never minute 0: the opening auction is over at once.
static Minute runningMinute (const DayPath& path, int number, int slots)
{
    SlotTrades trades;
    path.fillTrades (number, trades);
    auto minute = minuteOf (std::span (trades).first (static_cast<size_t> (slots)), path.firstPriceOf (number));
    if (minute.lots == 0)                                // no trade yet: the price stays as it was at the end of the minute before
        minute.last = minute.high = minute.low = path[number - 1].last;
    return minute;
}

// The money flows of a day up to now. `flows` has the running minute as a whole, as it is made up: only `tradedAmount` of its `wholeAmount` counts.
static Flows flowsUntilNow (const FlowsByMinute& flows, int64_t tradedAmount, int64_t wholeAmount)
{
    const auto& flowsOfWholeMinute = flows.ofLatestMinute();
    const auto flowsOfMinuteUntilNow = scaledFlows (flowsOfWholeMinute, tradedAmount, wholeAmount);
    auto flowsOfDay = flows.soFar();
    for (size_t i = 0; i < flowsOfDay.size(); ++i)
        flowsOfDay[i] += flowsOfMinuteUntilNow[i] - flowsOfWholeMinute[i];
    return flowsOfDay;
}

// Adds the minutes of a share's day up to `progress`, as records for the chart. Each has its own volume, but the money flows of the day so far.
// The simulated exchange makes up whole minutes: of the one that still runs, only what is over is shown.
void Charts::addShareMinutes (const Share& share, const DayBar& bar, const DayPath& path, Progress progress, std::vector<v1::HisQuote>& list) const
{
    const auto& scale = bar.scale;
    const int minutesBegun = progress.minute + (progress.slots > 0 ? 1 : 0);
    auto flows = shares.flowsAtOpening (share, bar);
    TradeSoFar tradeSoFar;
    for (int m = 0; m < minutesBegun; ++m)
    {
        const auto& wholeMinute = path[m];
        const int firstPrice = path.firstPriceOf (m);
        const bool isRunning = m == progress.minute;
        const auto minuteUntilNow = isRunning ? runningMinute (path, m, progress.slots) : wholeMinute;
        const int open = minuteUntilNow.lots > 0 ? firstPrice : minuteUntilNow.last;
        auto quote = quoteOf (minuteUntilNow, open, scale, endOfMinute (midnightOf (bar.day), m));
        tradeSoFar.addMinute (minuteUntilNow, scale, quote);

        flows.addMinute (wholeMinute, firstPrice, shares.randomBitsOfFlows (share, bar.day, m));
        const auto flowsSoFar = isRunning ? flowsUntilNow (flows, minuteUntilNow.amount, wholeMinute.amount) : flows.soFar();
        if (! share.isBShare())
            setFlows (quote, inWholeYuan (flowsSoFar, scale, tradeSoFar.amount));
        list.push_back (quote);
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

// Sets what was traded of an index or a sector in the minute that still runs: the trade of the day without that of all earlier minutes.
static void setTradeOfRunningMinute (FullDay& day)
{
    auto& running = day.minutes.back();
    running.volume = day.end->volume;
    running.amount = day.end->amount;
    for (const auto& earlier : std::span (day.minutes).first (day.minutes.size() - 1))
    {
        running.volume -= earlier.volume;
        running.amount -= earlier.amount;
    }
}

// The present day of an index or a sector up to now. Each minute has its own volume and amount, but the money flows of the day up to its end.
FullDay Charts::presentMinutes (int block, const Present& present) const
{
    constexpr bool withRange = true;
    FullDay day;
    day.end = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withRange);
    day.minutes = blocks.minutes (block, present.day, present.progress);
    day.flows = blocks.flowsByMinute (block, present.day, present.progress.minute);
    const bool isMinuteRunning = std::ssize (day.minutes) > present.progress.minute;
    if (isMinuteRunning)
    {
        setTradeOfRunningMinute (day);
        day.flows.push_back (day.end->flows);
    }
    return day;
}

// Adds the minutes of an index or a sector, which its members add up to, as records for the chart.
void Charts::addBlockMinutes (const v1::ObjInfo& info, const FullDay& day, int64_t midnight, std::vector<v1::HisQuote>& list) const
{
    constexpr Scale hundredthsOfPoints { .stepsPerYuan = 100 };
    const bool areFlowsKnown = day.end->flows != Flows();
    AverageSoFar average;
    for (size_t m = 0; m < day.minutes.size(); ++m)
    {
        const auto& minute = day.minutes[m];
        const auto& minuteBefore = day.minutes[m > 0 ? m - 1 : 0];
        const int open = std::clamp (minuteBefore.last, minute.low, minute.high);        // a minute begins where the one before ended
        auto quote = quoteOf (minute, open, hundredthsOfPoints, endOfMinute (midnight, static_cast<int> (m)));
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        quote.averagePrice = average.afterNextMinute (minute, static_cast<double> (minute.volume)) / 100;
        if (isMainIndex (info.code))                     // only these have a leading line, in which all shares weigh the same
            quote.leadingLine = hundredthsOfPoints.price (minute.equalWeightLast);
        if (areFlowsKnown)
            setFlows (quote, day.flows[m]);
        list.push_back (quote);
    }
}

// Makes up the minutes of a day of which an index or a sector only has a bar, so that a chart can show them. They agree with the bar.
static DayPath makeUpMinutes (DayBar bar, uint64_t key, const IntradayShape& shape)
{
    if (bar.lots == 0)                                   // some indices have no volume, but minutes need one: any will do
    {
        bar.lots = 10'000'000;
        bar.amount = bar.lots * (bar.open + bar.close) / 2;
    }
    return DayPath (bar, key, shape, DayPath::Kind::index);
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

// Makes up how the money flows of a day long ago came together minute by minute. Each minute gets those of the day up to its end.
static void makeUpFlows (std::vector<v1::HisQuote>& minutes, uint64_t keyOfDay, const DayPath& path, const Flows& flowsOfDay)
{
    FlowsByMinute flows (flowsOfDay);
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        flows.addMinute (path[m], path.firstPriceOf (m), randomBits (keyOfDay, static_cast<uint64_t> (m)));
        setFlows (minutes[static_cast<size_t> (m)], flows.soFar());
    }
}

// Makes up the minutes of a day long ago, of which an index or a sector only has a bar, as records for the chart.
std::vector<v1::HisQuote> Charts::makeUpBlockMinutes (const v1::ObjInfo& info, const BlockDay& day) const
{
    constexpr uint64_t minutesOfDay = 0x72;              // what the random numbers are for
    const auto& bar = day.bar;
    const auto key = randomBits (model.seedFor (hashText (info.code)), minutesOfDay, static_cast<uint64_t> (bar.day));
    const auto path = makeUpMinutes (bar, key, shares.marketWalk (bar.day));
    std::vector<v1::HisQuote> minutes;
    AverageSoFar average;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = path[m];
        auto quote = quoteOf (minute, path.firstPriceOf (m), bar.scale, endOfMinute (midnightOf (bar.day), m));
        quote.averagePrice = average.afterNextMinute (minute, minute.lots) / bar.scale.stepsPerYuan;
        if (bar.lots > 0)                                // some indices have no volume
        {
            quote.volume = bar.scale.shares (minute.lots);
            quote.amount = bar.scale.yuan (minute.amount);
        }
        minutes.push_back (quote);
    }
    if (isMainIndex (info.code))                         // only these have a leading line
        makeUpLeadingLine (minutes, key, bar.scale.price (bar.previousClose));
    const bool areFlowsKnown = day.hasFlows && day.flows != Flows();
    if (areFlowsKnown)
        makeUpFlows (minutes, key, path, day.flows);
    return minutes;
}

// The minutes of a share on a day that is over, or up to now on the present day.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    const bool isPresentDay = day == present.day;
    const auto bars = isPresentDay ? std::vector { shares.facts (share, day).bar } : model.days (share, day, day);
    const auto minutesOfDay = bars.empty() ? nullptr : shares.path (share, bars[0]);
    MinuteDay result;
    if (minutesOfDay == nullptr)                         // the share wasn't traded
        return result;

    const auto& bar = bars[0];
    result.head = { share.info->code, midnightOf (bar.day), bar.scale.price (bar.previousClose) };
    result.minutes.reserve (tradingMinutesPerDay + afterHoursMinutes);
    const bool isOver = ! isPresentDay || model.isFromFile (share);      // a file only has whole days
    addShareMinutes (share, bar, *minutesOfDay, isOver ? wholeDay : present.progress, result.minutes);
    if (share.board == Board::star)
        addMinutesAfterHours (share, bar, isPresentDay ? present.afterHoursMinutes : afterHoursMinutes, result.minutes);
    return result;
}

// The bar of an index or a sector on a day; none if it has no such day. For the present day, which is only asked for if the bars are those of a file,
// it is the last one of the file: this may have ended long ago.
static std::optional<BlockDay> findDay (int day, const BlockDays& blocks, int block, int presentDay)
{
    const DaySpan withTrueRange { day, day };
    if (day == presentDay)
    {
        const auto daysOfFile = blocks.days (block, 0, presentDay, withTrueRange);
        return daysOfFile.empty() ? std::nullopt : std::optional (daysOfFile.back());
    }
    const auto days = blocks.days (block, day, presentDay, withTrueRange);       // from this day on
    const bool hasDay = ! days.empty() && days.front().bar.day == day;
    return hasDay ? std::optional (days.front()) : std::nullopt;
}

// The minutes of an index or a sector on the present day, up to now. Its members add up to them.
MinuteDay Charts::blockMinutesUntilNow (const v1::ObjInfo& info, const Present& present) const
{
    const auto today = presentMinutes (directory.findBlock (info.code), present);
    MinuteDay result;
    result.head = { info.code, present.midnight, today.end->previousClose / 100.0 };     // in hundredths of points until here
    addBlockMinutes (info, today, present.midnight, result.minutes);
    return result;
}

// The minutes of an index or a sector on a day. On the latest two days, its members add up to them; those of older days are made up.
MinuteDay Charts::blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const int block = directory.findBlock (info.code);
    const bool isFromFile = blocks.fixedBarsOf (block) != nullptr;       // a file only has bars of whole days: their minutes are made up
    if (day == present.day && ! isFromFile)
        return blockMinutesUntilNow (info, present);

    MinuteDay result;
    const auto shownDay = findDay (day, blocks, block, present.day);
    if (! shownDay || ! shownDay->bar.traded)
        return result;
    const auto& bar = shownDay->bar;
    const auto midnight = midnightOf (bar.day);
    result.head = { info.code, midnight, bar.scale.price (bar.previousClose) };
    const auto sumOfMembers = isFromFile ? nullptr : blocks.fullDay (block, bar.day, present.day);       // null: the day is too old
    if (sumOfMembers != nullptr)
        addBlockMinutes (info, *sumOfMembers, midnight, result.minutes);
    else
        result.minutes = makeUpBlockMinutes (info, *shownDay);
    return result;
}

// The minutes of a security on one of the days whose minutes are kept. The present day has them as soon as its trade has begun.
MinuteDay Charts::minutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    const bool isKept = day <= present.day && day > present.day - minuteDaysKept;
    const bool hasBegun = day < present.day || present.progress.minute > 0;
    if (! isKept || ! hasBegun)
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
        setTrendLine (result.minutes);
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
