#include "Charts.h"

#include <algorithm>
#include <tuple>

#include "ChartRecords.h"

namespace market
{
namespace
{
constexpr int weekPeriod = 6, monthPeriod = 7, quarterPeriod = 8;        // after dayPeriod; those before it are parts of a day

int tenYearsBefore (int day) { return firstTradingDayFrom (monthsBefore (midnightOf (day), 120)); }

// Makes a bar longer by the one that follows it.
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

// Of a share, the average price of its trades. An index has none: for it, the average of its open, high, low and close.
enum class Average { ofTrades, ofFourPrices };

// `adjustment` is the factor by which the prices of the bar were adjusted.
void setAverage (v1::HisQuote& bar, Average kind, double adjustment = 1)
{
    const double average = kind == Average::ofFourPrices || bar.volume == 0 ? (bar.open + bar.high + bar.low + bar.close) / 4
        : bar.amount / static_cast<double> (bar.volume) * adjustment;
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

// Joins the bars of days to those of weeks, months or quarters.
std::vector<v1::HisQuote> joined (const std::vector<v1::HisQuote>& days, int period, Average kindOfAverage)
{
    std::vector<v1::HisQuote> longer;
    int latest = -1;                                     // the week, month or quarter of the last bar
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
        setAverage (bar, kindOfAverage);
    return longer;
}
} // namespace

std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const
{
    const auto* share = directory.findShare (info.code);
    return share != nullptr ? daysOfShare (*share, present, first) : daysOfBlock (directory.findBlock (info.code), present, first, last, shown);
}

std::vector<Charts::Day> Charts::daysOfShare (const Share& share, const Present& present, int first) const
{
    const bool isFromFile = model.isFromFile (share);
    std::vector<Day> list;
    for (const auto& bar : model.days (share, first, present.day))
    {
        Day day { bar, {}, false, {} };
        const bool isRecent = bar.day > present.day - minuteDaysKept;
        const bool isStillGrowing = bar.day == present.day && ! isFromFile && bar.traded;
        if (isStillGrowing && ! takePresentDay (day, share, present))
            continue;
        if (! isStillGrowing && bar.traded)
        {
            if (isRecent)
                day.flows = model.flowsOf (share, bar);
            day.after = quotes.afterHours (share, bar, afterHoursMinutes);
        }
        day.hasFlows = ! share.isBShare() && bar.traded && isRecent;
        if (day.hasFlows)
            day.flows = inWholeYuan (day.flows, bar.scale, day.bar.amount);
        list.push_back (day);
    }
    return list;
}

// Makes the day's bar what has been traded of a share until now. false: nothing yet.
bool Charts::takePresentDay (Day& day, const Share& share, const Present& present) const
{
    DayFacts facts;
    const auto snapshot = shares.snapshot (share, present.day, present.progress, ShareDays::flows, &facts);
    if (! snapshot.opened)
        return false;
    day.bar.open = snapshot.open;
    day.bar.high = snapshot.high;
    day.bar.low = snapshot.low;
    day.bar.close = snapshot.last;
    day.bar.lots = snapshot.lots;
    day.bar.amount = snapshot.amount;
    day.flows = snapshot.flows;
    day.after = quotes.afterHours (share, facts.bar, present.afterHoursMinutes);
    return true;
}

// The days of an index or a sector until now. True highest and lowest points take long to find: only the days in `shown` have them.
std::vector<Charts::Day> Charts::daysOfBlock (int block, const Present& present, int first, int last, DaySpan shown) const
{
    std::vector<Day> list;
    for (const auto& day : blocks.days (block, first, present.day, shown))
        list.push_back ({ day.bar, day.flows, day.hasFlows && day.flows != Flows(), {} });
    const bool isPresentDayMissing = blocks.fixedBarsOf (block) == nullptr && present.progress.minute > 0 && last >= present.day;
    if (! isPresentDayMissing)
        return list;
    const bool withRange = shown.first < present.day;
    const auto snapshot = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withRange);
    auto day = dayOf (*snapshot, present.day);
    if (! withRange)
        std::tie (day.bar.low, day.bar.high) = std::minmax (day.bar.open, day.bar.close);
    if (snapshot->opened)
        list.push_back ({ day.bar, day.flows, day.flows != Flows(), {} });       // nothing is known of the flows of an index of B shares
    return list;
}

// On an ex-rights day, a share falls by the dividend, or because there are more shares from then on. The factor of such a day makes prices before and
// after it comparable. Forward: the prices before that day are multiplied by it. Backward: those from that day on are divided by it.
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
                exRightsFactors.emplace_back (bar.day, bar.exRightsFactor);
    }

    // What the prices of a day are multiplied by.
    double factorOf (int day) const
    {
        double factor = 1;
        for (const auto& [exRightsDay, itsFactor] : exRightsFactors)
            if (adjustment == Adjustment::forward && exRightsDay > day)
                factor *= itsFactor;
            else if (adjustment == Adjustment::backward && exRightsDay <= day)
                factor /= itsFactor;
        return factor;
    }

private:
    Adjustment adjustment;
    std::vector<std::pair<int, double>> exRightsFactors; // by day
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
        const auto price = [&, &scale = bar.scale] (int inSteps) { return scale.price (inSteps) * factor; };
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
        setAverage (quote, info.isIndex() ? Average::ofFourPrices : Average::ofTrades, factor);
        if (withFlows)
            setFlows (quote, flows);
    }
    return bars;
}

// Joins the minutes of a day to bars of `minutesEach` minutes. The opening auction belongs to the first bar.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, int minutesEach)
{
    if (minutes.size() == 1)                             // only the auction so far
        return {};
    std::vector<v1::HisQuote> bars;
    v1::HisQuote flowsBefore;                            // of the day up to the minute before
    setFlows (flowsBefore, {});
    for (size_t m = 0; m < std::min<size_t> (minutes.size(), tradingMinutesPerDay); ++m)
    {
        auto minute = minutes[m];
        if (hasFlows (minute))                           // a minute has the flows of the day so far, a bar only its own
        {
            for (const auto field : flowFields)
                minute.*field -= flowsBefore.*field;
            flowsBefore = minutes[m];
        }
        const bool beginsBar = m == 0 || (m > 1 && (m - 1) % static_cast<size_t> (minutesEach) == 0);
        if (beginsBar)
            bars.push_back (minute);
        else
            append (bars.back(), minute);
    }
    return bars;
}

// A bar has the time at which it ends, also while it still runs.
static int64_t endOfBar (int64_t timeOfLastMinute, int64_t midnight, int minutesEach)
{
    const auto second = timeOfLastMinute - midnight;
    const bool isBeforeNoon = second <= clock_times::morningEnd;
    const auto minute = isBeforeNoon ? (second - clock_times::open) / 60 : (second - clock_times::afternoonStart) / 60 + 120;
    const auto lastMinute = (minute + minutesEach - 1) / minutesEach * minutesEach;
    return endOfMinute (midnight, static_cast<int> (lastMinute));
}

// The bars of one day, each of `minutesEach` minutes, in prices adjusted for dividends.
std::vector<v1::HisQuote> Charts::barsWithinDay (const v1::ObjInfo& info, const Present& present, int day, int minutesEach,
    const Adjuster& adjuster) const
{
    const auto dayMinutes = minutes (info, present, day).minutes;
    auto bars = joinMinutes (dayMinutes, minutesEach);
    double previousClose = dayMinutes.empty() ? 0 : dayMinutes[0].previousClose;
    const double factor = adjuster.factorOf (day);
    for (auto& bar : bars)
    {
        bar.time = endOfBar (bar.time, midnightOf (day), minutesEach);
        bar.previousClose = previousClose;
        previousClose = bar.close;
        bar.dkx = bar.leadingLine = 0;                   // only minutes have these lines
        setAverage (bar, info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
        if (factor != 1)
            for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
                *price *= factor;
    }
    return bars;
}

// Bars of some minutes each, ascending: more than are asked for, if the days that are kept have so many.
std::vector<v1::HisQuote> Charts::intradayBars (const v1::ObjInfo& info, const Present& present, const BarRequest& request,
    const Adjuster& adjuster) const
{
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 }, oneMinuteDaysKept = 30;
    const int minutesEach = minutesByPeriod[request.period], daysKept = minutesEach == 1 ? oneMinuteDaysKept : minuteDaysKept;
    std::vector<std::vector<v1::HisQuote>> barsByDay;    // newest day first
    size_t found = 0;
    for (const int day : minuteDays (info, present))
    {
        if (day <= present.day - daysKept || found > request.count)
            break;
        if (midnightOf (day) >= request.before)
            continue;
        auto bars = barsWithinDay (info, present, day, minutesEach, adjuster);
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
        found += bars.size();
        barsByDay.push_back (std::move (bars));
    }
    std::vector<v1::HisQuote> list;
    list.reserve (found);
    for (auto bars = barsByDay.rbegin(); bars != barsByDay.rend(); ++bars)
        list.insert (list.end(), bars->begin(), bars->end());
    return list;
}

// Bars of days, weeks, months or quarters, from the day `oldest` on: more than are asked for, if there are so many.
std::vector<v1::HisQuote> Charts::longBars (const v1::ObjInfo& info, const Present& present, const BarRequest& request, int oldest,
    const Adjuster& adjuster) const
{
    constexpr int daysByPeriod[] = { 1, 5, 23, 66 };
    const int daysEach = daysByPeriod[request.period - dayPeriod];
    const bool isLongerThanDay = request.period > dayPeriod, isShare = directory.findShare (info.code) != nullptr;
    const auto average = info.isIndex() || request.adjustment != Adjustment::none ? Average::ofFourPrices : Average::ofTrades;
    const int last = std::min (present.day, tradingDayNumber (request.before - 1));
    const bool mayLastDayBeMissing = last == present.day;                        // it may not have begun: then one more day before it is shown
    const int daysWithTrueRange = static_cast<int> (std::min (request.count, request.barsWithTrueRange)) + (mayLastDayBeMissing ? 1 : 0);

    const auto barsFrom = [&] (int first)
    {
        const int firstWithTrueRange = isLongerThanDay ? first : last - daysWithTrueRange + 1;
        auto bars = dayBars (info, present, first, last, { firstWithTrueRange, last }, adjuster);
        if (isLongerThanDay)
            bars = joined (bars, request.period, average);
        if (isLongerThanDay && first > oldest && ! bars.empty())
            bars.erase (bars.begin());                   // this week, month or quarter may have begun before `first`
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
        return bars;
    };
    // A part of the history is usually enough. A share may have been suspended meanwhile, so some more days are looked at.
    const int spareDays = isShare ? 70 : daysEach + 1;
    const int first = std::max (oldest, last - static_cast<int> (std::min<size_t> (request.count, 5000)) * daysEach - spareDays);
    auto bars = barsFrom (first);
    if (first == oldest || bars.size() > request.count)
        return bars;
    return barsFrom (oldest);
}

std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const
{
    if (request.period < 0 || request.period > quarterPeriod)
        return {};
    const int oldest = model.fixedHistory().fixedBarsOf (info.code) != nullptr ? 0 : tenYearsBefore (present.day);
    const Adjuster adjuster (*this, info, oldest, present.day, request.adjustment);
    if (request.period < dayPeriod)
        return intradayBars (info, present, request, adjuster);
    return longBars (info, present, request, oldest, adjuster);
}
} // namespace market
