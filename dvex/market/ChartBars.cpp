#include "Charts.h"

#include <algorithm>
#include <tuple>

#include "ChartRecords.h"

namespace market
{
namespace
{
constexpr int weekPeriod = 6, monthPeriod = 7, quarterPeriod = 8;        // after dayPeriod; those before it are parts of a day

int tenYearsBefore (int day) { return firstDayFrom (monthsBefore (midnightOf (day), 120)); }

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
    const double average = isIndex || bar.volume == 0 ? (bar.open + bar.high + bar.low + bar.close) / 4
        : bar.amount / static_cast<double> (bar.volume) * factor;
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

// Which of the longer periods a day belongs to.
int periodOf (int64_t midnight, int period)
{
    if (period == weekPeriod)                            // from Monday on: the first day that is counted was a Thursday
        return static_cast<int> (((midnight + 8 * 3600) / secondsPerDay + 3) / 7);
    const int month = monthNumber (midnight);
    return period == monthPeriod ? month : month / 3;
}

std::vector<v1::HisQuote> joined (const std::vector<v1::HisQuote>& days, int period, bool plainAverage)
{
    std::vector<v1::HisQuote> longer;
    int latest = -1;
    for (const auto& bar : days)
    {
        const int belongsTo = periodOf (bar.time, period);
        if (belongsTo == latest)
            append (longer.back(), bar);
        else
            longer.push_back (bar);
        latest = belongsTo;
    }
    for (auto& bar : longer)
        setAverage (bar, plainAverage, 1);
    return longer;
}
} // namespace

std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const
{
    std::vector<Day> list;
    if (const auto* share = directory.findShare (info.code))
    {
        const bool fixed = model.fixedHistory().daysOf (info.code) != nullptr;
        for (const auto& bar : model.days (*share, first, present.day))
        {
            Day day { bar, {}, false, {} };
            if (bar.day == present.day && ! fixed && bar.traded)   // the present day's bar, as far as the day has come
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
            if (day.hasFlows)
                day.flows = inWholeYuan (day.flows, bar.scale, day.bar.amount);
            list.push_back (day);
        }
        return list;
    }

    const int block = directory.findBlock (info.code);
    for (const auto& day : blocks.days (block, first, present.day, shown))
        list.push_back ({ day.bar, day.flows, day.hasFlows && day.flows != Flows(), {} });
    if (blocks.fileOf (block) == nullptr && present.progress.minute > 0 && last >= present.day)
    {
        const bool wide = shown.first < present.day;     // somebody looks at highest and lowest points
        const auto m = blocks.moment (block, present.day, present.progress, ShareDays::flows, wide);
        auto day = dayOf (*m, present.day);
        if (! wide)
            std::tie (day.bar.low, day.bar.high) = std::minmax (day.bar.open, day.bar.close);
        if (m->opened)
            list.push_back ({ day.bar, day.flows, day.flows != Flows(), {} });           // nothing is known of an index of B shares
    }
    return list;
}

// Each ex-rights day has a factor. Forward: the prices before that day are multiplied by it. Backward: those from that day on are
// divided by it.
class Charts::Adjuster
{
public:
    Adjuster (const Charts& charts, const v1::ObjInfo& info, int oldest, int newest, Adjustment wanted) : adjustment (wanted)
    {
        const auto* share = charts.directory.findShare (info.code);
        if (adjustment == Adjustment::none || share == nullptr)
            return;
        for (const auto& event : charts.model.exRights (*share, oldest + 1, newest))
            for (const auto& bar : charts.model.days (*share, event.day, event.day))
                steps.emplace_back (bar.day, bar.exFactor);
    }

    double factorOf (int day) const
    {
        double factor = 1;
        for (const auto& [exDay, step] : steps)
            if (adjustment == Adjustment::forward && exDay > day)
                factor *= step;
            else if (adjustment == Adjustment::backward && exDay <= day)
                factor /= step;
        return factor;
    }

private:
    Adjustment adjustment;
    std::vector<std::pair<int, double>> steps;
};

std::vector<v1::HisQuote> Charts::dayBars (const v1::ObjInfo& info, const Present& present, int first, int last,
    DaySpan shown, const Adjuster& adjuster) const
{
    std::vector<v1::HisQuote> bars;
    for (const auto& [bar, flows, withFlows, after] : days (info, present, first, last, shown))
    {
        if (! bar.traded)
            continue;
        const double factor = adjuster.factorOf (bar.day);
        const auto price = [&, &scale = bar.scale] (int steps) { return scale.price (steps) * factor; };
        auto& quote = bars.emplace_back();
        quote.code = info.code;
        quote.name = info.name;
        quote.time = midnightOf (bar.day);
        quote.price = quote.close = price (bar.close);
        quote.open = price (bar.open);
        quote.high = price (bar.high);
        quote.low = price (bar.low);
        quote.previousClose = price (bar.previousClose);
        quote.volume = bar.scale.shares (bar.lots);
        quote.amount = bar.scale.yuan (bar.amount);
        quote.afterHoursVolume = after.volume;
        quote.afterHoursAmount = after.amount;
        setAverage (quote, info.isIndex(), factor);
        if (withFlows)
            setFlows (quote, flows);
    }
    return bars;
}

std::vector<v1::HisQuote> Charts::intradayBars (const v1::ObjInfo& info, const Present& present, int minutesEach, int oldest,
    size_t count, int64_t before, const Adjuster& adjuster) const
{
    std::vector<std::vector<v1::HisQuote>> parts;   // newest day first
    size_t found = 0;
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
            if (hasFlows (minute))   // a minute has the flows of the day so far, a bar only its own
            {
                for (const auto field : flowFields)
                    minute.*field -= flowsBefore.*field;
                flowsBefore = minutes[m];
            }
            const bool beginsBar = m == 0 || (m > 1 && (m - 1) % static_cast<size_t> (minutesEach) == 0);      // the auction belongs to the first
            if (beginsBar)
                bars.push_back (minute);
            else
                append (bars.back(), minute);
        }
        if (minutes.size() == 1)   // only the auction so far
            bars.clear();
        double previousClose = minutes.empty() ? 0 : minutes[0].previousClose;
        for (auto& bar : bars)
        {
            // A bar that still runs already has the time at which it will end.
            const auto second = bar.time - midnightOf (day);
            const auto minute = second <= clock_times::noon ? (second - clock_times::open) / 60
                                                            : (second - clock_times::afternoon) / 60 + 120;
            bar.time = endOfMinute (midnightOf (day), static_cast<int> ((minute + minutesEach - 1) / minutesEach * minutesEach));
            bar.previousClose = previousClose;
            previousClose = bar.close;
            bar.dkx = bar.leadingLine = 0;
            setAverage (bar, info.isIndex(), 1);
        }
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= before; });
        if (const double factor = adjuster.factorOf (day); factor != 1)
            for (auto& bar : bars)
                for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
                    *price *= factor;
        found += bars.size();
    }
    std::vector<v1::HisQuote> list;
    list.reserve (found);
    for (size_t i = parts.size(); i-- > 0;)
        list.insert (list.end(), parts[i].begin(), parts[i].end());
    return list;
}

std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, int period, size_t count,
    int64_t before, Adjustment adjustment, bool& earlier, size_t ranges) const
{
    earlier = false;
    if (period < 0 || period > quarterPeriod)
        return {};
    const int oldest = model.fixedHistory().daysOf (info.code) != nullptr ? 0 : tenYearsBefore (present.day);
    const Adjuster adjuster (*this, info, oldest, present.day, adjustment);
    std::vector<v1::HisQuote> list;
    if (period < dayPeriod)
    {
        constexpr int lengths[] = { 1, 5, 15, 30, 60 }, oneMinuteDaysKept = 30;
        list = intradayBars (info, present, lengths[period], period == 0 ? oneMinuteDaysKept : minuteDaysKept, count, before,
            adjuster);
    }
    else
    {
        // Usually a part of the ten years will do: enough for the asked bars, with some days without trade, which blocks don't have.
        constexpr int daysEach[] = { 1, 5, 23, 66 };
        const int spare = directory.findShare (info.code) != nullptr ? 70 : daysEach[period - dayPeriod] + 1;
        const int last = std::min (present.day, dayNumber (before - 1));
        for (int first = std::max (oldest, last - static_cast<int> (std::min<size_t> (count, 5000))
            * daysEach[period - dayPeriod] - spare);; first = oldest)
        {
            // Blocks trade every day, but the present day may not have begun.
            const int shown = period > dayPeriod ? first : last + (last < present.day ? 1 : 0) - static_cast<int> (std::min (count, ranges));
            list = dayBars (info, present, first, last, { shown, last }, adjuster);
            if (period > dayPeriod)
                list = joined (list, period, info.isIndex() || adjustment != Adjustment::none);
            if (period > dayPeriod && first > oldest && ! list.empty())
                list.erase (list.begin());   // this week, month or quarter may have begun before `first`
            std::erase_if (list, [&] (const v1::HisQuote& bar) { return bar.time >= before; });
            if (first == oldest || list.size() > count)
                break;
        }
    }
    if (list.size() > count)
    {
        earlier = true;
        list.erase (list.begin(), list.end() - static_cast<long> (count));
    }
    return list;
}

} // namespace market
