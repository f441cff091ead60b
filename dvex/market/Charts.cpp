#include "Charts.h"

#include <algorithm>
#include <cmath>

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

// Each minute gets the distance between two averages of the prices so far, one over 6 minutes, the other one over 30: above 0 in a rise.
void fillTrend (std::vector<v1::HisQuote>& minutes)
{
    double fast = 0, slow = 0;                           // both begin with the close of the day before
    for (auto& minute : minutes)
    {
        fast = fast == 0 ? minute.previousClose : fast + (minute.price - fast) * 2 / 7;
        slow = slow == 0 ? minute.previousClose : slow + (minute.price - slow) * 2 / 31;
        minute.dkx = std::floor ((fast - slow) * 100 + 0.5) / 100;
    }
}
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q)
{
}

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

// Turns the minutes of a share's day, as far as it has come, into the records that a chart shows.
void Charts::fillShareMinutes (const Share& share, const DayBar& bar, const DayPath& path, const Present& present,
    std::vector<v1::HisQuote>& out) const
{
    const auto midnight = midnightOf (bar.day);
    const auto& scale = bar.scale;
    const auto progress = present.progress;
    auto flows = shares.flowCursor (share, bar);
    int64_t lots = 0, amount = 0;

    for (int m = 0; m < tradingMinutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        const auto& wholeMinute = path[m];
        const int open = path.firstPriceOf (m);
        flows.addMinute (wholeMinute, open, shares.randomBitsOfFlows (share, bar.day, m));
        auto flowsSoFar = flows.soFar();
        const bool isRunning = m == progress.minute;
        const auto minute = isRunning ? runningMinute (path, m, progress.slots) : wholeMinute;
        if (isRunning && wholeMinute.lots > 0)           // the flows of the whole minute were added, but only a part of them is over
        {
            const auto flowsUntilNow = partOf (flows.latest(), minute.amount, wholeMinute.amount);
            for (size_t i = 0; i < flowsSoFar.size(); ++i)
                flowsSoFar[i] += flowsUntilNow[i] - flows.latest()[i];
        }
        lots += minute.lots;
        const auto amountBefore = amount;
        amount += minute.amount;

        v1::HisQuote quote;
        quote.time = endOfMinute (midnight, m);
        quote.open = scale.price (minute.lots == 0 ? minute.last : open);
        quote.price = quote.close = scale.price (minute.last);
        quote.high = scale.price (minute.high);
        quote.low = scale.price (minute.low);
        quote.volume = scale.shares (minute.lots);
        quote.amount = scale.yuan (amount) - scale.yuan (amountBefore);
        quote.averagePrice = lots > 0 ? static_cast<double> (amount) / static_cast<double> (lots) / scale.stepsPerYuan : quote.price;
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
    AfterHours before;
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

// Turns the minutes of an index or a sector, whose points are counted in hundredths, into the records that a chart shows.
void Charts::fillBlockMinutes (const v1::ObjInfo& info, const FullDay& day, int64_t midnight, std::vector<v1::HisQuote>& out) const
{
    double weighted = 0, volume = 0;                     // weighted: the points by volume
    int open = 0, high = 0, low = 0;                     // open: of the next minute; the others of the day so far
    for (size_t m = 0; m < day.minutes.size(); ++m)
    {
        const auto& minute = day.minutes[m];
        weighted += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
        volume += static_cast<double> (minute.volume);
        high = std::max (high, minute.high);
        low = low == 0 ? minute.low : std::min (low, minute.low);

        v1::HisQuote quote;
        quote.time = endOfMinute (midnight, static_cast<int> (m));
        quote.price = quote.close = minute.last / 100.0;
        quote.open = std::clamp (m == 0 ? minute.last : open, minute.low, minute.high) / 100.0;
        quote.high = minute.high / 100.0;
        quote.low = minute.low / 100.0;
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        quote.averagePrice = volume > 0 ? std::clamp<double> (weighted / volume, low, high) / 100 : quote.price;
        quote.leadingLine = isMainIndex (info.code) ? minute.equalWeightLast / 100.0 : 0;        // the index as if all its shares weighed the same
        if (day.end->flows != Flows())
            setFlows (quote, day.flows[m]);
        open = minute.last;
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
    const auto key = randomBits (model.seedFor (hashText (info.code)), pathSeed, static_cast<uint64_t> (day.bar.day));
    const auto path = pathOfIndex (day.bar, key, shares.shape (day.bar.day));
    FlowCursor flows (day.flows);
    const auto midnight = midnightOf (day.bar.day);
    const auto& scale = day.bar.scale;
    double weighted = 0, volume = 0;                     // weighted: the points by volume
    double drift = 0;                                    // of the leading line from the index, as a part of the previous close
    int high = 0, low = 0;
    for (int m = 0; m < tradingMinutesPerDay; ++m)
    {
        const auto& minute = path[m];
        flows.addMinute (minute, path.firstPriceOf (m), randomBits (key, static_cast<uint64_t> (m)));
        weighted += static_cast<double> (minute.last) * minute.lots;
        volume += minute.lots;
        high = std::max (high, minute.high);
        low = low == 0 ? minute.low : std::min (low, minute.low);
        drift += 0.00012 * randomNormal (key, driftSeed, static_cast<uint64_t> (m));             // a little to either side in each minute

        v1::HisQuote quote;
        quote.time = endOfMinute (midnight, m);
        quote.price = quote.close = scale.price (minute.last);
        quote.open = scale.price (path.firstPriceOf (m));
        quote.high = scale.price (minute.high);
        quote.low = scale.price (minute.low);
        if (day.bar.lots > 0)                            // some indices have no volume
        {
            quote.volume = scale.shares (minute.lots);
            quote.amount = scale.yuan (minute.amount);
        }
        quote.averagePrice = std::clamp<double> (volume > 0 ? weighted / volume : minute.last, low, high) / scale.stepsPerYuan;
        if (isMainIndex (info.code))
            quote.leadingLine = std::floor ((quote.price + scale.price (day.bar.previousClose) * drift) * 100 + 0.5) / 100;
        if (day.hasFlows && day.flows != Flows())
            setFlows (quote, flows.soFar());
        out.push_back (quote);
    }
}

// The minutes of a share on a day, the present one as far as it has come.
MinuteDay Charts::shareMinutes (const Share& share, const Present& present, int day) const
{
    auto until = present;
    DayBar bar;
    if (day == present.day)
    {
        const auto facts = shares.facts (share, day);
        bar = facts.bar;
        if (facts.isFromFile)                            // such a day is over, whatever the time
            until.progress = wholeDay;
    }
    else
    {
        if (const auto bars = model.days (share, day, day); ! bars.empty())
            bar = bars[0];
        until.progress = wholeDay;
        until.afterHoursMinutes = afterHoursMinutes;
    }

    MinuteDay result;
    if (const auto path = shares.path (share, bar))
    {
        result.head = { share.info->code, midnightOf (bar.day), bar.scale.price (bar.previousClose) };
        result.minutes.reserve (tradingMinutesPerDay + afterHoursMinutes);
        fillShareMinutes (share, bar, *path, until, result.minutes);
    }
    return result;
}

// The minutes of an index or a sector: kept for today and the day before, else made up from the day's bar. A file's last day counts as today.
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

    const int firstDay = isFromFile ? 0 : day;
    const auto days = blocks.days (block, firstDay, present.day, { day, day });
    auto found = std::ranges::find (days, day, [] (const BlockDay& d) { return d.bar.day; });
    const bool hasFileEndedBefore = found == days.end() && day == present.day && ! days.empty();
    if (hasFileEndedBefore)
        found = std::prev (days.end());
    if (found == days.end() || ! found->bar.traded)
        return result;
    const auto& bar = found->bar;
    result.head = { info.code, midnightOf (bar.day), bar.scale.price (bar.previousClose) };
    if (const auto keptMinutes = isFromFile ? nullptr : blocks.fullDay (block, bar.day, present.day))
        fillBlockMinutes (info, *keptMinutes, midnightOf (bar.day), result.minutes);
    else
        fillPastBlockMinutes (info, *found, result.minutes);
    return result;
}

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
