#include "Charts.h"

#include <algorithm>
#include <cmath>
#include <limits>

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

// Each minute gets the distance between two averages of the prices so far, one over 6 minutes and one over 30: above 0 in a rise.
void fillTrend (std::vector<v1::HisQuote>& minutes)
{
    double fast = 0, slow = 0;
    for (auto& minute : minutes)
    {
        const bool isFirst = &minute == &minutes.front();                // it is the opening auction, whose price doesn't count
        fast = isFirst ? minute.previousClose : fast + (minute.price - fast) * 2 / 7;
        slow = isFirst ? minute.previousClose : slow + (minute.price - slow) * 2 / 31;
        minute.dkx = std::floor ((fast - slow) * 100 + 0.5) / 100;
    }
}

// The time and the prices of a minute as a chart shows them.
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

// The average points of an index or a sector from the beginning of the day to the end of the minute that was added last, weighted by volume.
struct AverageSoFar
{
    double pointsByVolume = 0, volume = 0;
    int high = 0, low = std::numeric_limits<int>::max();
    template <typename Minute> double add (const Minute& minute, double volumeOfMinute)
    {
        pointsByVolume += minute.last * volumeOfMinute;
        volume += volumeOfMinute;
        high = std::max (high, minute.high);
        low = std::min (low, minute.low);
        return std::clamp<double> (volume > 0 ? pointsByVolume / volume : minute.last, low, high);
    }
};
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q) {}

// A minute that still runs, as far as it has come: its first `slots`, of three seconds each, are over.
static Minute runningMinute (const DayPath& path, int number, int slots)
{
    SlotTrades trades;
    path.trades (number, trades);
    auto minute = minuteOf (std::span (trades).first (static_cast<size_t> (slots)), path.firstPriceOf (number));
    if (minute.lots == 0)                                // no trade yet: the price at which the minute before ended
        minute.last = minute.high = minute.low = path[number - 1].last;
    return minute;
}

// The flows of a day up to now. `flows` has all of the latest minute, but only `amount` of the minute's `wholeAmount` is traded yet.
static Flows flowsUntilNow (const FlowCursor& flows, int64_t amount, int64_t wholeAmount)
{
    auto sum = flows.soFar();
    const auto traded = partOf (flows.latest(), amount, wholeAmount);
    for (size_t i = 0; i < sum.size(); ++i)
        sum[i] += traded[i] - flows.latest()[i];
    return sum;
}

// Turns the minutes of a share's day, as far as it has come, into the records that a chart shows.
void Charts::fillShareMinutes (const Share& share, const DayBar& bar, const DayPath& path, const Present& present,
    std::vector<v1::HisQuote>& out) const
{
    const auto midnight = midnightOf (bar.day);
    const auto& scale = bar.scale;
    const auto progress = present.progress;
    const int minutesBegun = progress.minute + (progress.slots > 0 ? 1 : 0);
    auto flows = shares.flowCursor (share, bar);
    int64_t lots = 0, amount = 0;                        // of the day so far

    for (int m = 0; m < minutesBegun; ++m)
    {
        const bool isRunning = m == progress.minute;
        const auto& wholeMinute = path[m];
        const auto minute = isRunning ? runningMinute (path, m, progress.slots) : wholeMinute;
        const int firstPrice = path.firstPriceOf (m);
        auto quote = quoteOf (minute, minute.lots > 0 ? firstPrice : minute.last, scale, endOfMinute (midnight, m));
        quote.volume = scale.shares (minute.lots);
        quote.amount = scale.yuan (amount + minute.amount) - scale.yuan (amount);
        lots += minute.lots;
        amount += minute.amount;
        quote.averagePrice = lots > 0 ? static_cast<double> (amount) / static_cast<double> (lots) / scale.stepsPerYuan : quote.price;

        flows.addMinute (wholeMinute, firstPrice, shares.randomBitsOfFlows (share, bar.day, m));
        const auto flowsSoFar = isRunning ? flowsUntilNow (flows, minute.amount, wholeMinute.amount) : flows.soFar();
        if (! share.isBShare())
            setFlows (quote, inWholeYuan (flowsSoFar, scale, amount));
        out.push_back (quote);
    }
    if (share.board == Board::star)
        fillAfterHours (share, bar, present.afterHoursMinutes, out);
}

// Shares of the STAR board are also traded after the close, at the closing price.
void Charts::fillAfterHours (const Share& share, const DayBar& bar, int minutes, std::vector<v1::HisQuote>& out) const
{
    AfterHours before;                                   // what was traded up to the minute before
    for (int minute = 1; minute <= minutes; ++minute)
    {
        const auto soFar = quotes.afterHours (share, bar, minute);
        v1::HisQuote quote;
        quote.time = midnightOf (bar.day) + clock_times::afterHoursStart + 60 * (minute - 1);
        quote.price = quote.open = quote.high = quote.low = quote.close = bar.scale.price (bar.close);
        quote.averagePrice = out.back().averagePrice;
        quote.afterHoursVolume = soFar.volume - before.volume;
        quote.afterHoursAmount = soFar.amount - before.amount;
        before = soFar;
        out.push_back (quote);
    }
}

// The minutes of an index or a sector until now. What was traded in the minute that still runs is what the minutes before it leave of the day's sum.
FullDay Charts::presentMinutes (int block, const Present& present) const
{
    constexpr bool withRange = true;
    FullDay day;
    day.end = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withRange);
    day.minutes = blocks.minutes (block, present.day, present.progress);
    day.flows = blocks.flowsByMinute (block, present.day, present.progress.minute);              // of minutes that are over
    const bool isMinuteRunning = day.minutes.size() > day.flows.size();
    if (! isMinuteRunning)
        return day;
    auto& running = day.minutes.back();
    running.volume = day.end->volume;
    running.amount = day.end->amount;
    for (size_t m = 0; m + 1 < day.minutes.size(); ++m)
    {
        running.volume -= day.minutes[m].volume;
        running.amount -= day.minutes[m].amount;
    }
    day.flows.push_back (day.end->flows);
    return day;
}

// Turns the minutes of an index or a sector into the records that a chart shows.
void Charts::fillBlockMinutes (const v1::ObjInfo& info, const FullDay& day, int64_t midnight, std::vector<v1::HisQuote>& out) const
{
    constexpr Scale hundredths { .stepsPerYuan = 100 };  // of a point
    const bool areFlowsKnown = day.end->flows != Flows();
    AverageSoFar average;
    for (size_t m = 0; m < day.minutes.size(); ++m)
    {
        const auto& minute = day.minutes[m];
        const int lastBefore = m > 0 ? day.minutes[m - 1].last : minute.last;
        const int open = std::clamp (lastBefore, minute.low, minute.high);
        auto quote = quoteOf (minute, open, hundredths, endOfMinute (midnight, static_cast<int> (m)));
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        quote.averagePrice = average.add (minute, static_cast<double> (minute.volume)) / 100;
        if (isMainIndex (info.code))                     // its leading line shows the index as if all shares weighed the same
            quote.leadingLine = hundredths.price (minute.equalWeightLast);
        if (areFlowsKnown)
            setFlows (quote, day.flows[m]);
        out.push_back (quote);
    }
}

// A path of minutes that leads from the open of an index to its close. Some indices have no volume, but the path needs one.
static DayPath pathOfIndex (DayBar bar, uint64_t key, const IntradayShape& shape)
{
    if (bar.lots == 0)
    {
        bar.lots = 10'000'000;
        bar.amount = bar.lots * (bar.open + bar.close) / 2;
    }
    return DayPath (bar, key, shape, DayPath::Kind::index);
}

// Makes up the minutes of a day long ago, of which an index or a sector only has a bar.
void Charts::fillPastBlockMinutes (const v1::ObjInfo& info, const BlockDay& day, std::vector<v1::HisQuote>& out) const
{
    constexpr uint64_t pathSeed = 0x72, driftSeed = 0x11;
    const auto& bar = day.bar;
    const auto key = randomBits (model.seedFor (hashText (info.code)), pathSeed, static_cast<uint64_t> (bar.day));
    const auto path = pathOfIndex (bar, key, shares.shape (bar.day));
    const bool areFlowsKnown = day.hasFlows && day.flows != Flows();
    FlowCursor flows (day.flows);
    AverageSoFar average;
    double drift = 0;                                    // of the leading line from the index, as a part of the previous close
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = path[m];
        const auto minuteBits = static_cast<uint64_t> (m);
        auto quote = quoteOf (minute, path.firstPriceOf (m), bar.scale, endOfMinute (midnightOf (bar.day), m));
        quote.averagePrice = average.add (minute, minute.lots) / bar.scale.stepsPerYuan;
        if (bar.lots > 0)                                // some indices have no volume
        {
            quote.volume = bar.scale.shares (minute.lots);
            quote.amount = bar.scale.yuan (minute.amount);
        }
        drift += 0.00012 * randomNormal (key, driftSeed, minuteBits);    // a little to either side in each minute
        if (isMainIndex (info.code))
            quote.leadingLine = std::floor ((quote.price + bar.scale.price (bar.previousClose) * drift) * 100 + 0.5) / 100;
        flows.addMinute (minute, path.firstPriceOf (m), randomBits (key, minuteBits));
        if (areFlowsKnown)
            setFlows (quote, flows.soFar());
        out.push_back (quote);
    }
}

// The minutes of a share on a day, the present one as far as it has come.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    DayBar bar;
    auto until = present;
    if (day == present.day)
    {
        const auto facts = shares.facts (share, day);
        bar = facts.bar;
        if (facts.isFromFile)                            // such a day is over, whatever the time
            until.progress = wholeDay;
    }
    else
    {
        const auto bars = model.days (share, day, day);
        if (! bars.empty())
            bar = bars[0];
        until.progress = wholeDay;
        until.afterHoursMinutes = afterHoursMinutes;
    }

    MinuteDay result;
    const auto path = shares.path (share, bar);
    if (path == nullptr)                                 // the share wasn't traded
        return result;
    result.head = { share.info->code, midnightOf (bar.day), bar.scale.price (bar.previousClose) };
    result.minutes.reserve (tradingMinutesPerDay + afterHoursMinutes);
    fillShareMinutes (share, bar, *path, until, result.minutes);
    return result;
}

// The minutes of an index or a sector. Of today and the day before, they are the sum of its members; older ones are made up from the day's bar.
MinuteDay Charts::blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    MinuteDay result;
    const int block = directory.findBlock (info.code);
    const bool isFromFile = blocks.fixedBarsOf (block) != nullptr;
    if (day == present.day && ! isFromFile)
    {
        const auto today = presentMinutes (block, present);
        result.head = { info.code, present.midnight, today.end->previousClose / 100.0 };
        fillBlockMinutes (info, today, present.midnight, result.minutes);
        return result;
    }

    const auto days = blocks.days (block, isFromFile ? 0 : day, present.day, { day, day });
    auto found = std::ranges::find (days, day, [] (const BlockDay& d) { return d.bar.day; });
    const bool hasFileEnded = found == days.end() && day == present.day && ! days.empty();
    if (hasFileEnded)                                    // then its last day counts as today
        found = std::prev (days.end());
    if (found == days.end() || ! found->bar.traded)
        return result;
    const auto& bar = found->bar;
    result.head = { info.code, midnightOf (bar.day), bar.scale.price (bar.previousClose) };
    const auto sumOfMembers = isFromFile ? nullptr : blocks.fullDay (block, bar.day, present.day);
    if (sumOfMembers != nullptr)
        fillBlockMinutes (info, *sumOfMembers, midnightOf (bar.day), result.minutes);
    else
        fillPastBlockMinutes (info, *found, result.minutes);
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
        fillTrend (result.minutes);
    return result;
}

std::vector<int> Charts::minuteDays (const v1::ObjInfo& info, const Present& present) const
{
    std::vector<int> list;
    for (const auto& day : days (info, present, present.day - minuteDaysKept + 1, present.day, {}))
        if (day.bar.traded)
            list.push_back (day.bar.day);
    std::reverse (list.begin(), list.end());
    return list;
}
} // namespace market
