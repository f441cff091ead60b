#include "Charts.h"

#include <algorithm>
#include <cmath>

#include "Calendar.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int minuteDaysKept = 250, oneMinuteDaysKept = 30;
constexpr int afterHoursMinutes = 26;

int64_t midnightOf (int day) { return allTradingDays()[static_cast<size_t> (day)]; }

int tenYearsBefore (int day)
{
    const auto date = dateText (midnightOf (day));
    return dayNumber (parseTime (std::to_string (std::stoi (date.substr (0, 4)) - 10) + (date.substr (4) == "-02-29" ? "-02-28" : date.substr (4))) - 1) + 1;
}

constexpr double v1::HisQuote::*flowFields[] = { &v1::HisQuote::superLargeIn, &v1::HisQuote::superLargeOut, &v1::HisQuote::largeIn, &v1::HisQuote::largeOut,
                                                 &v1::HisQuote::mediumIn,     &v1::HisQuote::mediumOut,     &v1::HisQuote::smallIn, &v1::HisQuote::smallOut };

void setFlows (v1::HisQuote& quote, const Flows& flows)
{
    for (size_t i = 0; i < flows.size(); ++i)
        quote.*flowFields[i] = static_cast<double> (flows[i]);
}

bool hasFlows (const v1::HisQuote& quote) { return quote.superLargeIn != -DBL_MAX; }

// Makes `bar` a longer one by what follows it.
void append (v1::HisQuote& bar, const v1::HisQuote& next)
{
    bar.time = next.time;
    bar.price = bar.close = next.close;
    bar.high = std::max (bar.high, next.high);
    bar.low = std::min (bar.low, next.low);
    bar.volume += next.volume;
    bar.amount += next.amount;
    bar.afterHoursVolume += next.afterHoursVolume;
    bar.afterHoursAmount += next.afterHoursAmount;
    const bool both = hasFlows (bar) && hasFlows (next);
    for (const auto field : flowFields)
        bar.*field = both ? bar.*field + next.*field : -DBL_MAX;
}

// The average price of a bar, in the terms of its (perhaps adjusted) prices.
void setAverage (v1::HisQuote& bar, bool isIndex, double factor)
{
    const double average = isIndex || bar.volume == 0 ? (bar.open + bar.high + bar.low + bar.close) / 4 : bar.amount / static_cast<double> (bar.volume) * factor;
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

bool isMainIndex (const std::string& code) { return code == "SH000001" || code == "SZ399001" || code == "SZ399006" || code == "SH000688"; }

// How far the fast average of the minutes lies above the slow one.
void fillTrend (std::vector<v1::HisQuote>& minutes)
{
    double fast = 0, slow = 0;
    for (auto& minute : minutes)
    {
        fast = fast == 0 ? minute.previousClose : fast + (minute.price - fast) * 2 / 7;
        slow = slow == 0 ? minute.previousClose : slow + (minute.price - slow) * 2 / 31;
        minute.dkx = std::floor ((fast - slow) * 100 + 0.5) / 100;
    }
}

// Which of the longer periods a day belongs to.
int periodOf (int64_t midnight, int period)
{
    if (period == 6)
        return static_cast<int> (((midnight + 8 * 3600) / secondsPerDay + 3) / 7);
    const auto date = dateText (midnight);
    const int month = std::stoi (date.substr (0, 4)) * 12 + std::stoi (date.substr (5, 2)) - 1;
    return period == 7 ? month : month / 3;
}
} // namespace

Charts::Charts (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b, const Quotes& q)
    : directory (d), model (m), shares (s), blocks (b), quotes (q)
{
}

// --- minutes

void Charts::fillShareMinutes (const Share& share, const DayBar& bar, const DayPath& path, const Present& present, std::vector<v1::HisQuote>& out) const
{
    const auto midnight = midnightOf (bar.day);
    const auto& scale = bar.scale;
    const auto progress = present.progress;
    auto flows = shares.flowCursor (share, bar);
    int64_t lots = 0, amount = 0;

    for (int m = 0; m < minutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        Minute minute = path[m];
        const int open = path.openOf (m);
        flows.add (minute, open, shares.flowKey (share, bar.day, m));
        auto sum = flows.soFar();
        if (m == progress.minute)   // it still runs
        {
            SlotTrades trades;
            path.trades (m, trades);
            const auto whole = minute;
            minute = { open, open, open, 0, 0 };
            for (int i = 0; i < progress.slots; ++i)
            {
                const auto& trade = trades[static_cast<size_t> (i)];
                if (trade.lots == 0)
                    continue;
                minute.last = trade.price;
                minute.lots += trade.lots;
                minute.amount += trade.amount();
                for (const int price : { trade.price, trade.otherLots > 0 ? trade.otherPrice : trade.price, trade.oddLots > 0 ? trade.oddPrice : trade.price })
                {
                    minute.high = std::max (minute.high, price);
                    minute.low = std::min (minute.low, price);
                }
            }
            if (minute.lots == 0)   // nothing yet: as the minute before ended
                minute.last = minute.high = minute.low = path[m - 1].last;
            if (whole.lots > 0)
            {
                const auto part = partOf (flows.latest(), minute.amount, whole.amount);
                for (size_t i = 0; i < sum.size(); ++i)
                    sum[i] += part[i] - flows.latest()[i];
            }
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
        quote.averagePrice = lots > 0 ? static_cast<double> (amount) / static_cast<double> (lots) / scale.steps : quote.price;
        if (! share.isB())
            setFlows (quote, scale.lot == 100 ? sum : partOf (sum, scale.wholeYuan (amount), amount));
        out.push_back (quote);
    }

    AfterHours before;
    for (int i = 1; share.board == Board::star && i <= present.afterHoursMinutes; ++i)
    {
        const auto sum = quotes.afterHours (share, bar, i);
        v1::HisQuote quote;
        quote.time = midnight + clock_times::afterHours + 60 * (i - 1);
        quote.price = quote.open = quote.high = quote.low = quote.close = scale.price (bar.close);
        quote.averagePrice = out.back().averagePrice;
        quote.afterHoursVolume = sum.volume - before.volume;
        quote.afterHoursAmount = sum.amount - before.amount;
        before = sum;
        out.push_back (quote);
    }
}

void Charts::fillBlockMinutes (const v1::ObjInfo& info, int block, const Present& present, std::vector<v1::HisQuote>& out) const
{
    const auto whole = blocks.moment (block, present.day, present.progress, ShareDays::flows, true);
    const auto minutes = blocks.minutes (block, present.day, present.progress);
    const auto flows = blocks.flowsByMinute (block, present.day, present.progress.minute);
    double weighted = 0, volume = 0;
    int64_t volumeSum = 0, amountSum = 0;
    int open = 0, high = 0, low = 0;
    for (size_t m = 0; m < minutes.size(); ++m)
    {
        auto minute = minutes[m];
        if (m == flows.size())   // it still runs
        {
            minute.volume = whole->volume - volumeSum;
            minute.amount = whole->amount - amountSum;
        }
        volumeSum += minute.volume;
        amountSum += minute.amount;
        weighted += static_cast<double> (minute.last) * static_cast<double> (minute.volume);
        volume += static_cast<double> (minute.volume);
        high = std::max (high, minute.high);
        low = low == 0 ? minute.low : std::min (low, minute.low);

        v1::HisQuote quote;
        quote.time = endOfMinute (present.midnight, static_cast<int> (m));
        quote.price = quote.close = minute.last / 100.0;
        quote.open = std::clamp (m == 0 ? minute.last : open, minute.low, minute.high) / 100.0;
        quote.high = minute.high / 100.0;
        quote.low = minute.low / 100.0;
        quote.volume = minute.volume;
        quote.amount = static_cast<double> (minute.amount);
        quote.averagePrice = volume > 0 ? std::clamp<double> (weighted / volume, low, high) / 100 : quote.price;
        quote.leadingLine = isMainIndex (info.code) ? minute.evenLast / 100.0 : 0;
        setFlows (quote, m < flows.size() ? flows[m] : whole->flows);
        open = minute.last;
        out.push_back (quote);
    }
}

void Charts::fillPastBlockMinutes (const v1::ObjInfo& info, const BlockDay& day, std::vector<v1::HisQuote>& out) const
{
    const auto key = mix (model.mixed (hashText (info.code)), 0x72, static_cast<uint64_t> (day.bar.day));
    const DayPath path (day.bar, key, shares.shape (day.bar.day), DayPath::Kind::index);
    FlowCursor flows (day.flows);
    const auto midnight = midnightOf (day.bar.day);
    const auto& scale = day.bar.scale;
    double weighted = 0, volume = 0, drift = 0;
    int high = 0, low = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const auto& minute = path[m];
        flows.add (minute, path.openOf (m), mix (key, static_cast<uint64_t> (m)));
        weighted += static_cast<double> (minute.last) * minute.lots;
        volume += minute.lots;
        high = std::max (high, minute.high);
        low = low == 0 ? minute.low : std::min (low, minute.low);
        drift += 0.00012 * bellOf (mix (key, 0x11, static_cast<uint64_t> (m)));

        v1::HisQuote quote;
        quote.time = endOfMinute (midnight, m);
        quote.price = quote.close = scale.price (minute.last);
        quote.open = scale.price (path.openOf (m));
        quote.high = scale.price (minute.high);
        quote.low = scale.price (minute.low);
        quote.volume = scale.shares (minute.lots);
        quote.amount = scale.lot == 1 ? scale.yuan (minute.amount) : static_cast<double> (minute.amount);
        quote.averagePrice = std::clamp<double> (volume > 0 ? weighted / volume : minute.last, low, high) / scale.steps;
        if (isMainIndex (info.code))
            quote.leadingLine = std::floor ((quote.price + scale.price (day.bar.previousClose) * drift) * 100 + 0.5) / 100;
        if (day.hasFlows)
            setFlows (quote, flows.soFar());
        out.push_back (quote);
    }
}

MinuteDay Charts::minutes (const v1::ObjInfo& info, const Present& present, int day) const
{
    MinuteDay result;
    if (day > present.day || day <= present.day - minuteDaysKept || (day == present.day && present.progress.minute == 0))
        return result;

    auto at = present;
    if (day < present.day)
    {
        at.progress = wholeDay;
        at.afterHoursMinutes = afterHoursMinutes;
    }
    auto& minutes = result.minutes;
    minutes.reserve (minutesPerDay + afterHoursMinutes);
    double previousClose = 0;
    if (const auto* share = directory.findShare (info.code))
    {
        DayBar bar;
        std::shared_ptr<const DayPath> path;
        if (const auto facts = day == present.day ? shares.facts (*share, day) : DayFacts(); facts.bar.traded)
        {
            bar = facts.bar;
            path = shares.path (*share, bar);
            if (facts.fixed)
                at.progress = wholeDay;
        }
        else if (day < present.day)
        {
            const auto bars = model.days (*share, day, day);
            if (bars.empty() || ! bars[0].traded)
                return result;
            bar = bars[0];
            path = shares.path (*share, bar);
        }
        if (path == nullptr)
            return result;
        previousClose = bar.scale.price (bar.previousClose);
        day = bar.day;
        fillShareMinutes (*share, bar, *path, at, minutes);
    }
    else
    {
        const int block = directory.findBlock (info.code);
        if (day == present.day && blocks.fileOf (block) == nullptr)
        {
            previousClose = blocks.moment (block, day, present.progress, ShareDays::flows, true)->previousClose / 100.0;
            fillBlockMinutes (info, block, present, minutes);
        }
        else
        {
            const auto days = blocks.days (block, blocks.fileOf (block) != nullptr ? 0 : day, present.day);
            const auto found = std::find_if (days.begin(), days.end(), [&] (const BlockDay& d) { return d.bar.day == day || (day == present.day && &d == &days.back()); });
            if (found == days.end() || ! found->bar.traded)
                return result;
            previousClose = found->bar.scale.price (found->bar.previousClose);
            day = found->bar.day;
            fillPastBlockMinutes (info, *found, minutes);
        }
    }
    result.head = { info.code, midnightOf (day), previousClose };
    for (auto& minute : minutes)
    {
        minute.code = info.code;
        minute.name = info.name;
        minute.previousClose = previousClose;
    }
    if (isMainIndex (info.code))
        fillTrend (minutes);
    return result;
}

std::vector<int> Charts::minuteDays (const v1::ObjInfo& info, const Present& present) const
{
    std::vector<int> list;
    for (const auto& day : days (info, present, present.day - minuteDaysKept + 1))
        if (day.bar.traded)
            list.push_back (day.bar.day);
    std::reverse (list.begin(), list.end());
    return list;
}

// --- bars

std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first) const
{
    std::vector<Day> list;
    if (const auto* share = directory.findShare (info.code))
    {
        const bool fixed = model.fixedHistory().daysOf (info.code) != nullptr;
        for (const auto& bar : model.days (*share, first, present.day))
        {
            Day day { bar, {}, false, {} };
            if (bar.day == present.day && ! fixed && bar.traded)   // as far as it has come
            {
                DayFacts facts;
                const auto m = shares.moment (*share, present.day, present.progress, ShareDays::flows, &facts);
                if (! m.opened)
                    continue;
                day.bar.open = m.open;
                day.bar.high = m.high;
                day.bar.low = m.low;
                day.bar.close = m.last;
                day.bar.lots = m.lots;
                day.bar.amount = m.amount;
                day.flows = m.flows;
                day.after = quotes.afterHours (*share, facts.bar, present.afterHoursMinutes);
            }
            else if (bar.traded)
            {
                if (bar.day > present.day - minuteDaysKept)
                    day.flows = model.flowsOf (*share, bar);
                day.after = quotes.afterHours (*share, bar, afterHoursMinutes);
            }
            day.hasFlows = ! share->isB() && bar.traded && bar.day > present.day - minuteDaysKept;
            if (day.hasFlows && bar.scale.lot != 100)
                day.flows = partOf (day.flows, bar.scale.wholeYuan (day.bar.amount), day.bar.amount);
            list.push_back (day);
        }
        return list;
    }

    const int block = directory.findBlock (info.code);
    for (const auto& day : blocks.days (block, first, present.day))
        list.push_back ({ day.bar, day.flows, day.hasFlows, {} });
    if (blocks.fileOf (block) == nullptr && present.progress.minute > 0)
    {
        const auto m = blocks.moment (block, present.day, present.progress, ShareDays::flows, true);
        Day day;
        day.bar.day = present.day;
        day.bar.traded = m->opened;
        day.bar.previousClose = m->previousClose;
        day.bar.open = m->open;
        day.bar.high = m->high;
        day.bar.low = m->low;
        day.bar.close = m->last;
        day.bar.lots = m->volume / 100;
        day.bar.amount = m->amount;
        day.flows = m->flows;
        day.hasFlows = true;
        if (m->opened)
            list.push_back (day);
    }
    return list;
}

std::vector<v1::HisQuote> Charts::dayBars (const v1::ObjInfo& info, const Present& present, int first, Adjustment adjustment) const
{
    const auto all = days (info, present, first);

    // Prices before an ex-rights day are multiplied, or those from it on divided, by what the day took away.
    std::vector<double> factors (all.size(), 1);
    double factor = 1;
    if (adjustment == Adjustment::forward)
        for (size_t i = all.size(); i-- > 0; factor *= all[i].bar.exFactor)
            factors[i] = factor;
    if (adjustment == Adjustment::backward)
        for (size_t i = 0; i < all.size(); ++i)
            factors[i] = factor /= i == 0 ? 1 : all[i].bar.exFactor;

    std::vector<v1::HisQuote> bars;
    bars.reserve (all.size());
    for (size_t i = 0; i < all.size(); ++i)
    {
        const auto& [bar, flows, withFlows, after] = all[i];
        if (! bar.traded)
            continue;
        const auto price = [&] (int steps) { return factors[i] == 1 ? bar.scale.price (steps) : bar.scale.price (steps) * factors[i]; };
        v1::HisQuote quote;
        quote.code = info.code;
        quote.name = info.name;
        quote.time = midnightOf (bar.day);
        quote.price = quote.close = price (bar.close);
        quote.open = price (bar.open);
        quote.high = price (bar.high);
        quote.low = price (bar.low);
        quote.previousClose = price (bar.previousClose);
        quote.volume = bar.scale.shares (bar.lots);
        quote.amount = info.isIndex() && bar.scale.lot == 100 ? static_cast<double> (bar.amount) : bar.scale.yuan (bar.amount);
        quote.afterHoursVolume = after.volume;
        quote.afterHoursAmount = after.amount;
        setAverage (quote, info.isIndex(), factors[i]);
        if (withFlows)
            setFlows (quote, flows);
        bars.push_back (quote);
    }
    return bars;
}

std::vector<v1::HisQuote> Charts::intradayBars (const v1::ObjInfo& info, const Present& present, int minutesEach, int oldest, size_t count, int64_t before, bool& earlier) const
{
    std::vector<std::vector<v1::HisQuote>> parts;   // newest day first
    size_t found = 0;
    earlier = false;
    for (const int day : minuteDays (info, present))
    {
        if (day <= present.day - oldest)
            break;
        if (midnightOf (day) >= before)
            continue;
        if (found > count)
            break;
        const auto minutes = this->minutes (info, present, day).minutes;
        auto& bars = parts.emplace_back();
        v1::HisQuote flowsBefore;
        setFlows (flowsBefore, {});
        for (size_t m = 0; m < std::min<size_t> (minutes.size(), minutesPerDay); ++m)
        {
            auto minute = minutes[m];
            for (const auto field : flowFields)   // of a minute they are the day's so far, of a bar its own
                if (hasFlows (minutes[m]))
                    minute.*field -= flowsBefore.*field;
            if (hasFlows (minutes[m]))
                flowsBefore = minutes[m];
            if (m == 0 || (m > 1 && (m - 1) % static_cast<size_t> (minutesEach) == 0))
                bars.push_back (minute);
            else
                append (bars.back(), minute);
        }
        if (bars.size() == 1 && minutes.size() == 1)
            bars.clear();   // only the auction so far: it belongs to the first bar
        double previousClose = minutes.empty() ? 0 : minutes[0].previousClose;
        for (auto& bar : bars)
        {
            // A bar that still runs already has the time at which it will end.
            const auto second = bar.time - midnightOf (day);
            const auto traded = second <= clock_times::noon ? (second - clock_times::open) / 60 : (second - clock_times::afternoon) / 60 + 120;
            bar.time = endOfMinute (midnightOf (day), static_cast<int> ((traded + minutesEach - 1) / minutesEach * minutesEach));
            bar.previousClose = previousClose;
            previousClose = bar.close;
            bar.dkx = bar.leadingLine = 0;
            setAverage (bar, info.isIndex(), 1);
        }
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= before; });
        found += bars.size();
    }
    std::vector<v1::HisQuote> list;
    list.reserve (found);
    for (size_t i = parts.size(); i-- > 0;)
        list.insert (list.end(), parts[i].begin(), parts[i].end());
    return list;
}

std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, int period, size_t count, int64_t before, Adjustment adjustment, bool& earlier) const
{
    earlier = false;
    if (period < 0 || period > 8)
        return {};
    std::vector<v1::HisQuote> list;
    if (period < 5)
    {
        constexpr int lengths[] = { 1, 5, 15, 30, 60 };
        list = intradayBars (info, present, lengths[period], period == 0 ? oneMinuteDaysKept : minuteDaysKept, count, before, earlier);
        if (adjustment != Adjustment::none)
        {
            // The factor of a day is the one of its day bar.
            const int first = adjustment == Adjustment::backward ? tenYearsBefore (present.day) : present.day - minuteDaysKept;
            const auto plain = dayBars (info, present, first, Adjustment::none), adjusted = dayBars (info, present, first, adjustment);
            size_t day = 0;
            for (auto& bar : list)
            {
                while (day < plain.size() && plain[day].time < beijingMidnight (bar.time))
                    ++day;
                if (day == plain.size() || plain[day].time != beijingMidnight (bar.time) || plain[day].close == adjusted[day].close)
                    continue;
                const double factor = adjusted[day].close / plain[day].close;
                for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
                    *price *= factor;
            }
        }
    }
    else
    {
        const int oldest = model.fixedHistory().daysOf (info.code) != nullptr ? 0 : tenYearsBefore (present.day);
        int first = oldest;
        // Usually a part of the ten years will do: enough for the asked bars, with some days without trade.
        if (const int last = std::min (present.day, dayNumber (before - 1)); period == 5 && adjustment != Adjustment::backward && count < 2000)
            first = std::max (oldest, last - static_cast<int> (count) - 40);
        list = dayBars (info, present, first, adjustment);
        const auto missing = [&] { return std::count_if (list.begin(), list.end(), [&] (const v1::HisQuote& q) { return q.time < before; }) <= static_cast<long> (std::min<size_t> (count, 1000000)); };
        if (first > oldest && missing())
            list = dayBars (info, present, oldest, adjustment);

        if (period > 5)
        {
            std::vector<v1::HisQuote> longer;
            int latest = -1;
            for (const auto& bar : list)
            {
                const int belongsTo = periodOf (bar.time, period);
                if (belongsTo == latest)
                    append (longer.back(), bar);
                else
                    longer.push_back (bar);
                latest = belongsTo;
            }
            for (auto& bar : longer)
                setAverage (bar, info.isIndex() || adjustment != Adjustment::none, 1);
            list = std::move (longer);
        }
        std::erase_if (list, [&] (const v1::HisQuote& bar) { return bar.time >= before; });
    }
    if (list.size() > count)
    {
        earlier = true;
        list.erase (list.begin(), list.end() - static_cast<long> (count));
    }
    return list;
}

} // namespace market
