#include "Charts.h"

#include <algorithm>
#include <ranges>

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
    const bool areFlowsKnown = hasFlows (bar) && hasFlows (next);
    for (const auto field : flowFields)
        bar.*field = areFlowsKnown ? bar.*field + next.*field : -DBL_MAX;
}

// Of a share, the average price of its trades. An index has none: for it, the average of its open, high, low and close.
enum class Average { ofTrades, ofFourPrices };

// `adjustment` is the factor by which the prices of the bar were adjusted.
void setAverage (v1::HisQuote& bar, Average kind, double adjustment = 1)
{
    double average = (bar.open + bar.high + bar.low + bar.close) / 4;
    if (kind == Average::ofTrades && bar.volume > 0)
        average = bar.amount / static_cast<double> (bar.volume) * adjustment;
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

// The number of the week, month or quarter that a day belongs to.
int periodOf (int64_t midnight, int period)
{
    if (period == weekPeriod)
    {
        const auto daysSince1970 = (midnight + 8 * 3600) / secondsPerDay;        // Beijing is 8 hours ahead
        return static_cast<int> ((daysSince1970 + 3) / 7);                       // a week begins on Monday, but 1970 began on a Thursday
    }
    const int month = monthNumber (midnight);
    return period == monthPeriod ? month : month / 3;
}

// Joins the bars of days to those of weeks, months or quarters.
std::vector<v1::HisQuote> joined (const std::vector<v1::HisQuote>& days, int period, Average kindOfAverage)
{
    std::vector<v1::HisQuote> longer;
    int latest = -1;                                     // the week, month or quarter of the last bar
    for (const auto& day : days)
    {
        const int number = periodOf (day.time, period);
        if (number == latest)
            append (longer.back(), day);
        else
            longer.push_back (day);
        latest = number;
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

// The days on which a share was traded, the present one as far as it has come.
std::vector<Charts::Day> Charts::daysOfShare (const Share& share, const Present& present, int first) const
{
    const bool isFromFile = model.isFromFile (share);
    std::vector<Day> list;
    for (const auto& bar : model.days (share, first, present.day))
    {
        if (! bar.traded)
            continue;
        Day day { .bar = bar };
        day.hasFlows = ! share.isBShare() && bar.day > present.day - minuteDaysKept;
        const bool isOver = bar.day < present.day || isFromFile;
        if (isOver)
        {
            day.flows = day.hasFlows ? model.flowsOf (share, bar) : Flows();
            day.after = quotes.afterHours (share, bar, afterHoursMinutes);
        }
        else if (! takePresentDay (day, share, present))
            continue;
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
    const bool withRange = shown.first <= present.day && shown.last >= present.day;
    const auto snapshot = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withRange);
    if (! snapshot->opened)
        return list;
    auto bar = dayOf (*snapshot, present.day).bar;
    if (! withRange)
    {
        bar.high = std::max (bar.open, bar.close);
        bar.low = std::min (bar.open, bar.close);
    }
    list.push_back ({ bar, snapshot->flows, snapshot->flows != Flows(), {} });   // nothing is known of the flows of an index of B shares
    return list;
}

// Which bars somebody asks for, and what their prices are adjusted by.
struct Charts::Question
{
    const v1::ObjInfo& info;
    const Present& present;
    const BarRequest& request;
    int oldestDay = 0;                                   // there are no bars before it
    std::vector<std::pair<int, double>> exRightsFactors; // by day: the reference price as a part of the close before
    int lastDay() const { return std::min (present.day, tradingDayNumber (request.before - 1)); }
    double factorOf (int day) const;
};

// What the prices of a day are multiplied by, so that dividends and new shares make no jump in a chart.
double Charts::Question::factorOf (int day) const
{
    double factor = 1;
    for (const auto& [exRightsDay, exRightsFactor] : exRightsFactors)
    {
        const bool isBefore = day < exRightsDay;
        if (isBefore && request.adjustment == Adjustment::forward)       // lowers the prices before each ex-rights day
            factor *= exRightsFactor;
        if (! isBefore && request.adjustment == Adjustment::backward)    // raises the prices from each ex-rights day on
            factor /= exRightsFactor;
    }
    return factor;
}

// The day bars of a security in adjusted prices. Days without trade have none.
std::vector<v1::HisQuote> Charts::dayBars (const Question& question, int first, int last, DaySpan shown) const
{
    const auto& info = question.info;
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days (info, question.present, first, last, shown))
    {
        const auto& bar = day.bar;
        if (! bar.traded)
            continue;
        const double factor = question.factorOf (bar.day);
        const auto adjusted = [&] (int price) { return bar.scale.price (price) * factor; };
        auto& quote = bars.emplace_back();
        quote.code = info.code;
        quote.name = info.name;
        quote.time = midnightOf (bar.day);
        quote.previousClose = adjusted (bar.previousClose);
        quote.open = adjusted (bar.open);
        quote.high = adjusted (bar.high);
        quote.low = adjusted (bar.low);
        quote.price = quote.close = adjusted (bar.close);
        quote.volume = bar.scale.shares (bar.lots);
        quote.amount = bar.scale.yuan (bar.amount);
        quote.afterHoursVolume = day.after.volume;
        quote.afterHoursAmount = day.after.amount;
        setAverage (quote, info.isIndex() ? Average::ofFourPrices : Average::ofTrades, factor);
        if (day.hasFlows)
            setFlows (quote, day.flows);
    }
    return bars;
}

// Joins the minutes of a day to bars of `minutesEach` minutes.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, size_t minutesEach)
{
    std::vector<v1::HisQuote> bars;
    if (minutes.size() < 2)                              // only the opening auction so far
        return bars;
    for (size_t m = 0; m < std::min<size_t> (minutes.size(), tradingMinutesPerDay); ++m)
    {
        auto minute = minutes[m];
        if (m > 0 && hasFlows (minute))                  // a minute has the flows of the day so far, a bar only its own
            for (const auto field : flowFields)
                minute.*field -= minutes[m - 1].*field;
        const size_t place = m == 0 ? 0 : (m - 1) / minutesEach;         // the auction belongs to the first bar
        if (place == bars.size())
            bars.push_back (minute);
        else
            append (bars.back(), minute);
    }
    return bars;
}

// The bars of one day, each of `minutesEach` minutes, in adjusted prices.
std::vector<v1::HisQuote> Charts::barsWithinDay (const Question& question, int day, int minutesEach) const
{
    const auto& info = question.info;
    const auto dayMinutes = minutes (info, question.present, day).minutes;
    auto bars = joinMinutes (dayMinutes, static_cast<size_t> (minutesEach));
    const double factor = question.factorOf (day);
    double previousClose = dayMinutes.empty() ? 0 : dayMinutes[0].previousClose;
    int lastMinute = 0;
    for (auto& bar : bars)
    {
        lastMinute += minutesEach;
        bar.time = endOfMinute (midnightOf (day), lastMinute);           // also while the bar still runs
        bar.previousClose = previousClose;
        previousClose = bar.close;
        bar.dkx = bar.leadingLine = 0;                   // only minutes have these lines
        setAverage (bar, info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
        for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
            *price *= factor;
    }
    return bars;
}

// Bars of some minutes each, ascending: more than are asked for, if the days that are kept have so many.
std::vector<v1::HisQuote> Charts::intradayBars (const Question& question) const
{
    const auto& request = question.request;
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 }, oneMinuteDaysKept = 30;
    const int minutesEach = minutesByPeriod[request.period];
    const int daysKept = minutesEach == 1 ? oneMinuteDaysKept : minuteDaysKept;
    std::vector<std::vector<v1::HisQuote>> barsByDay;    // newest day first
    size_t barCount = 0;
    for (const int day : minuteDays (question.info, question.present))
    {
        if (day <= question.present.day - daysKept || barCount > request.count)
            break;
        if (midnightOf (day) >= request.before)
            continue;
        auto bars = barsWithinDay (question, day, minutesEach);
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
        barCount += bars.size();
        barsByDay.push_back (std::move (bars));
    }
    std::vector<v1::HisQuote> list;
    list.reserve (barCount);
    for (const auto& bars : std::views::reverse (barsByDay))
        list.insert (list.end(), bars.begin(), bars.end());
    return list;
}

// The bars of days, weeks, months or quarters from the day `first` on.
std::vector<v1::HisQuote> Charts::longBarsFrom (int first, const Question& question) const
{
    const auto& request = question.request;
    const int last = question.lastDay();
    std::vector<v1::HisQuote> bars;
    if (request.period == dayPeriod)
    {
        const int count = static_cast<int> (std::min (request.count, request.barsWithTrueRange));
        const int spareDay = last == question.present.day ? 1 : 0;       // the present day may not have begun: then one more before it is shown
        const DaySpan newestDays { last - count + 1 - spareDay, last };
        bars = dayBars (question, first, last, count > 0 ? newestDays : DaySpan());
    }
    else
    {
        const bool haveAverage = ! question.info.isIndex() && request.adjustment == Adjustment::none;
        bars = joined (dayBars (question, first, last, { first, last }), request.period, haveAverage ? Average::ofTrades : Average::ofFourPrices);
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
    return bars;
}

// Bars of days, weeks, months or quarters: more than are asked for, if there are so many.
std::vector<v1::HisQuote> Charts::longBars (const Question& question) const
{
    const auto& request = question.request;
    constexpr int daysByPeriod[] = { 1, 5, 23, 66 };     // trading days of a day, a week, a month and a quarter: no more than these
    const int daysEach = daysByPeriod[request.period - dayPeriod];
    const bool isShare = directory.findShare (question.info.code) != nullptr;
    const int spareDays = isShare ? 70 : daysEach + 1;   // a share may have been suspended for some time
    const int count = static_cast<int> (std::min<size_t> (request.count, 5000));
    const int first = question.lastDay() - count * daysEach - spareDays;
    if (first > question.oldestDay)                      // a part of the history is usually enough
    {
        auto bars = longBarsFrom (first, question);
        if (request.period > dayPeriod && ! bars.empty())
            bars.erase (bars.begin());                   // this week, month or quarter may have begun before `first`
        if (bars.size() > request.count)
            return bars;
    }
    return longBarsFrom (question.oldestDay, question);
}

// The bars that are asked for, and, if there are any, some before them.
std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const
{
    if (request.period < 0 || request.period > quarterPeriod)
        return {};
    const bool isFromFile = model.fixedHistory().fixedBarsOf (info.code) != nullptr;
    Question question { info, present, request, isFromFile ? 0 : tenYearsBefore (present.day), {} };
    const auto* share = directory.findShare (info.code);
    if (share != nullptr && request.adjustment != Adjustment::none)
        for (const auto& exRights : model.exRights (*share, question.oldestDay + 1, present.day))
            for (const auto& bar : model.days (*share, exRights.day, exRights.day))
                question.exRightsFactors.emplace_back (bar.day, bar.exRightsFactor);
    return request.period < dayPeriod ? intradayBars (question) : longBars (question);
}
} // namespace market
