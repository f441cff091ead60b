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
        bar.*field = areFlowsKnown ? bar.*field + next.*field : unknownFlow;
}

// Of a share, the average price of its trades. An index has none: for it, the average of its open, high, low and close.
enum class Average { ofTrades, ofFourPrices };

// Sets the average price that a chart shows for a bar. `adjustment` is the factor by which the prices of the bar were adjusted.
void setAverage (v1::HisQuote& bar, Average kind, double adjustment = 1)
{
    double average = (bar.open + bar.high + bar.low + bar.close) / 4;
    if (kind == Average::ofTrades && bar.volume > 0)
        average = bar.amount / static_cast<double> (bar.volume) * adjustment;
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

// The number of the week, month or quarter that a day belongs to.
int calendarPeriodOf (int64_t midnight, int period)
{
    if (period == weekPeriod)
    {
        static const auto anyMonday = timeOfDate (1969, 12, 29);
        return static_cast<int> ((midnight - anyMonday) / (7 * secondsPerDay));
    }
    const int month = monthNumber (midnight);
    return period == monthPeriod ? month : month / 3;
}

// Joins the bars of days to bars of weeks, months or quarters.
std::vector<v1::HisQuote> joinDays (const std::vector<v1::HisQuote>& days, int period, Average kindOfAverage)
{
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days)
    {
        const bool isInSamePeriod = ! bars.empty() && calendarPeriodOf (day.time, period) == calendarPeriodOf (bars.back().time, period);
        if (isInSamePeriod)
            append (bars.back(), day);
        else
            bars.push_back (day);
    }
    for (auto& bar : bars)
        setAverage (bar, kindOfAverage);
    return bars;
}
} // namespace

// The days of a security from `first` on. An index or a sector has them at least up to `last`, and true highest and lowest points on days in `shown`.
std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const
{
    const auto* share = directory.findShare (info.code);
    return share != nullptr ? daysOfShare (*share, present, first) : daysOfBlock (directory.findBlock (info.code), present, first, last, shown);
}

// The bar of the present day as it is now.
static DayBar barUntilNow (DayBar bar, const ShareSnapshot& now)
{
    bar.open = now.open;
    bar.high = now.high;
    bar.low = now.low;
    bar.close = now.last;
    bar.lots = now.lots;
    bar.amount = now.amount;
    return bar;
}

// Adds a day on which a share was traded to the days of a chart. The present day is added as it is now, and only after the share's first trade.
void Charts::addDayOfShare (const Share& share, const DayBar& bar, const Present& present, std::vector<Day>& list) const
{
    Day day { .bar = bar, .hasFlows = ! share.isBShare() && bar.day > present.day - flowDays };
    const bool isStillTraded = bar.day == present.day && ! model.isFromFile (share);     // a file only has whole days
    if (isStillTraded)
    {
        const auto now = shares.snapshot (share, present.day, present.progress, ShareDays::flows);
        if (! now.opened)
            return;
        day.bar = barUntilNow (bar, now);
        day.flows = now.flows;
    }
    else if (day.hasFlows)
        day.flows = model.flowsOf (share, bar);
    if (day.hasFlows)                                    // until here, they are counted in price steps times lots
        day.flows = inWholeYuan (day.flows, bar.scale, day.bar.amount);
    day.after = quotes.afterHours (share, bar, isStillTraded ? present.afterHoursMinutes : afterHoursMinutes);
    list.push_back (day);
}

// The days from `first` to now on which a share was traded.
std::vector<Charts::Day> Charts::daysOfShare (const Share& share, const Present& present, int first) const
{
    std::vector<Day> list;
    for (const auto& bar : model.days (share, first, present.day))
        if (bar.traded)
            addDayOfShare (share, bar, present, list);
    return list;
}

// The present day of an index or a sector as it is now. To find its true highest and lowest points takes long: without them, it has open and close.
BlockDay Charts::blockDayUntilNow (int block, const Present& present, bool withTrueRange) const
{
    const auto now = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withTrueRange);
    auto today = dayOf (*now, present.day);
    if (! withTrueRange)
    {
        today.bar.high = std::max (today.bar.open, today.bar.close);
        today.bar.low = std::min (today.bar.open, today.bar.close);
    }
    return today;
}

// The days of an index or a sector from `first` on, also the present one if `last` reaches it. Those in `shown` have true highest and lowest points.
std::vector<Charts::Day> Charts::daysOfBlock (int block, const Present& present, int first, int last, DaySpan shown) const
{
    auto blockDays = blocks.days (block, first, present.day, shown);
    const bool hasPresentDay = blocks.fixedBarsOf (block) != nullptr;    // a file has it, too
    const bool hasTradeBegun = present.progress.minute > 0;
    if (! hasPresentDay && hasTradeBegun && last >= present.day)
    {
        const bool isPresentDayShown = shown.first <= present.day && shown.last >= present.day;
        const auto today = blockDayUntilNow (block, present, isPresentDayShown);
        if (today.bar.traded)
            blockDays.push_back (today);
    }

    std::vector<Day> list;
    for (const auto& day : blockDays)
        list.push_back ({ .bar = day.bar, .flows = day.flows, .hasFlows = day.hasFlows && day.flows != Flows() });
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
    double priceFactorOn (int day) const;
    DaySpan daysWithTrueRange() const;
    v1::HisQuote barOf (const Day& day) const;
};

// The newest days of a chart of days: of an index or a sector, only these get true highest and lowest points, which take long to find.
DaySpan Charts::Question::daysWithTrueRange() const
{
    const int last = lastDay();
    const auto dayCount = static_cast<int> (std::min (request.count, request.barsWithTrueRange));
    const int first = last - dayCount + 1;
    const bool mayLastBarBeMissing = last == present.day;                // the present day has none before its trade begins
    const bool isOneMoreNeeded = dayCount > 0 && mayLastBarBeMissing;    // so that there are enough bars without it
    return { isOneMoreNeeded ? first - 1 : first, last };
}

// What the prices of a day are multiplied by, so that dividends and new shares make no jump in a chart.
double Charts::Question::priceFactorOn (int day) const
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

// Sets the prices of a day's bar for a chart. They are multiplied by `factor`, so that dividends and new shares make no jump.
static void setAdjustedPrices (v1::HisQuote& quote, const DayBar& bar, double factor)
{
    const auto adjusted = [&] (int price) { return bar.scale.price (price) * factor; };
    quote.previousClose = adjusted (bar.previousClose);
    quote.open = adjusted (bar.open);
    quote.high = adjusted (bar.high);
    quote.low = adjusted (bar.low);
    quote.price = quote.close = adjusted (bar.close);
}

// The bar that a chart shows for a day on which a security was traded, in adjusted prices.
v1::HisQuote Charts::Question::barOf (const Day& day) const
{
    const auto& bar = day.bar;
    const double factor = priceFactorOn (bar.day);
    v1::HisQuote quote;
    quote.code = info.code;
    quote.name = info.name;
    quote.time = midnightOf (bar.day);
    setAdjustedPrices (quote, bar, factor);
    quote.volume = bar.scale.shares (bar.lots);
    quote.amount = bar.scale.yuan (bar.amount);
    quote.afterHoursVolume = day.after.volume;
    quote.afterHoursAmount = day.after.amount;
    setAverage (quote, info.isIndex() ? Average::ofFourPrices : Average::ofTrades, factor);
    if (day.hasFlows)
        setFlows (quote, day.flows);
    return quote;
}

// The bars of days, in adjusted prices, from `first` on. An index or a sector only has true highest and lowest points on days in `shown`.
std::vector<v1::HisQuote> Charts::dayBars (const Question& question, int first, DaySpan shown) const
{
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days (question.info, question.present, first, question.lastDay(), shown))
        if (day.bar.traded)
            bars.push_back (question.barOf (day));
    return bars;
}

// Joins the minutes of a day to bars of `minutesEach` minutes. Minute 0 is the opening auction, and belongs to the first bar.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, size_t minutesEach)
{
    std::vector<v1::HisQuote> bars;
    if (minutes.size() < 2)                              // no bar begins before the first minute after the auction
        return bars;
    for (size_t m = 0; m < minutes.size() && m < tradingMinutesPerDay; ++m)      // some shares also have minutes after the close
    {
        auto minute = minutes[m];
        if (m > 0 && hasFlows (minute))                  // a minute has the money flows of the day so far, but a bar only its own
            for (const auto field : flowFields)
                minute.*field -= minutes[m - 1].*field;
        const size_t numberOfBar = m == 0 ? 0 : (m - 1) / minutesEach;
        if (numberOfBar == bars.size())                  // its first minute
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
    const double factor = question.priceFactorOn (day);
    double previousClose = dayMinutes.empty() ? 0 : dayMinutes[0].previousClose;
    int lastMinute = 0;
    for (auto& bar : bars)
    {
        lastMinute += minutesEach;
        bar.time = endOfMinute (midnightOf (day), lastMinute);
        bar.previousClose = previousClose;
        previousClose = bar.close;
        bar.dkx = bar.leadingLine = 0;                   // only a chart of minutes has these lines
        setAverage (bar, info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
        for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
            *price *= factor;
    }
    return bars;
}

// Bars of some minutes each. They may begin earlier than asked for: with one bar more, the caller sees that there are earlier ones.
std::vector<v1::HisQuote> Charts::intradayBars (const Question& question) const
{
    const auto& request = question.request;
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 };
    const int minutesEach = minutesByPeriod[request.period];
    const int daysWithBars = minutesEach == 1 ? 30 : minuteDaysKept;     // bars of a single minute don't go back as far as others
    std::vector<std::vector<v1::HisQuote>> barsByDay;    // the newest day first
    size_t barCount = 0;
    for (const int day : minuteDays (question.info, question.present))
    {
        if (midnightOf (day) >= request.before)          // too new
            continue;
        const bool isTooOld = day <= question.present.day - daysWithBars;
        const bool areEnough = barCount > request.count;
        if (isTooOld || areEnough)
            break;
        auto& bars = barsByDay.emplace_back (barsWithinDay (question, day, minutesEach));
        std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
        barCount += bars.size();
    }

    std::vector<v1::HisQuote> list;
    list.reserve (barCount);
    for (const auto& bars : std::views::reverse (barsByDay))
        list.insert (list.end(), bars.begin(), bars.end());
    return list;
}

// Bars of days, weeks, months or quarters from `first` on, that end before the time that is asked for.
std::vector<v1::HisQuote> Charts::longBarsFrom (int first, const Question& question) const
{
    const auto& request = question.request;
    std::vector<v1::HisQuote> bars;
    if (request.period == dayPeriod)
        bars = dayBars (question, first, question.daysWithTrueRange());
    else
    {
        const bool arePricesAdjusted = request.adjustment != Adjustment::none;   // but not the money paid: divided by volume, it gives another price
        const auto average = arePricesAdjusted || question.info.isIndex() ? Average::ofFourPrices : Average::ofTrades;
        const DaySpan allDays { first, question.lastDay() };
        bars = joinDays (dayBars (question, first, allDays), request.period, average);
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
    return bars;
}

// Bars of days, weeks, months or quarters: at least one more than asked for, if there are earlier ones. A part of the history usually has enough.
std::vector<v1::HisQuote> Charts::longBars (const Question& question) const
{
    const auto& request = question.request;
    constexpr int mostDaysByPeriod[] = { 1, 5, 23, 66 };                 // trading days in a day, a week, a month and a quarter
    const int daysPerBar = mostDaysByPeriod[request.period - dayPeriod];
    const bool isShare = directory.findShare (question.info.code) != nullptr;
    const int spareDays = isShare ? 70 : daysPerBar + 1; // a share may have been suspended for some time
    const int barCount = static_cast<int> (std::min<size_t> (request.count, 5000));      // there are never more
    const int startOfPart = question.lastDay() - barCount * daysPerBar - spareDays;
    if (startOfPart > question.oldestDay)
    {
        auto bars = longBarsFrom (startOfPart, question);
        if (request.period > dayPeriod && ! bars.empty())
            bars.erase (bars.begin());                   // this week, month or quarter may have begun before the part
        if (bars.size() > request.count)
            return bars;
    }
    return longBarsFrom (question.oldestDay, question);
}

// The bars that are asked for. If there are earlier ones, some of them are given, too.
std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const
{
    if (request.period < 0 || request.period > quarterPeriod)
        return {};
    const bool isFromFile = model.fixedHistory().fixedBarsOf (info.code) != nullptr;     // then its bars go back as far as the file
    const int oldestDay = isFromFile ? 0 : tenYearsBefore (present.day);
    Question question { info, present, request, oldestDay, {} };
    const auto* share = directory.findShare (info.code);
    const bool isAdjusted = share != nullptr && request.adjustment != Adjustment::none;  // so that a dividend makes no jump in the chart
    const auto daysOfExRights = isAdjusted ? model.exRights (*share, oldestDay + 1, present.day) : std::vector<ExRights>();
    for (const auto& exRights : daysOfExRights)
    {
        const auto barOfDay = model.days (*share, exRights.day, exRights.day);
        if (! barOfDay.empty())
            question.exRightsFactors.emplace_back (exRights.day, barOfDay[0].exRightsFactor);
    }
    return request.period < dayPeriod ? intradayBars (question) : longBars (question);
}
} // namespace market
