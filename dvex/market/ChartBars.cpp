#include "Charts.h"

#include <algorithm>
#include <ranges>

#include "ChartRecords.h"

namespace market
{
namespace
{
constexpr int minutePeriod = 0, weekPeriod = 6, monthPeriod = 7, quarterPeriod = 8;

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

enum class Average { ofTrades, ofFourPrices };

// Sets the average price of a bar whose other prices were multiplied by a factor.
void setAverage (v1::HisQuote& bar, Average kind, double priceFactor = 1)
{
    const bool isPricePaidKnown = kind == Average::ofTrades && bar.volume > 0;
    const double average = isPricePaidKnown ? bar.amount / static_cast<double> (bar.volume) * priceFactor
                                            : (bar.open + bar.high + bar.low + bar.close) / 4;
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

// The number of the week, month or quarter that a day belongs to.
int calendarPeriodOf (int64_t midnight, int period)
{
    static const auto anyMonday = timeOfDate (1969, 12, 29);
    if (period == weekPeriod)
        return static_cast<int> ((midnight - anyMonday) / (7 * secondsPerDay));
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

// The days of a share or an index from `first` on.
std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const
{
    const auto* share = directory.findShare (info.code);
    return share != nullptr ? daysOfShare (*share, present, first) : daysOfBlock (directory.findBlock (info.code), present, first, last, shown);
}

// What has been traded of a share today.
Charts::Day Charts::dayUntilNow (const Share& share, const DayBar& barAtClose, const Present& present) const
{
    const auto now = shares.snapshot (share, present.day, present.progress, ShareDays::flows);
    if (! now.opened)
        return {};
    Day day { .bar = barAtClose, .flows = inWholeYuan (now.flows, barAtClose.scale, now.amount), .hasFlows = ! share.isBShare() };
    day.bar.open = now.open;
    day.bar.high = now.high;
    day.bar.low = now.low;
    day.bar.close = now.last;
    day.bar.lots = now.lots;
    day.bar.amount = now.amount;
    day.after = quotes.afterHours (share, barAtClose, present.afterHoursMinutes);
    return day;
}

// What was traded of a share on a day that is over.
Charts::Day Charts::pastDay (const Share& share, const DayBar& bar, const Present& present) const
{
    Day day { .bar = bar, .hasFlows = ! share.isBShare() && bar.day > present.day - flowDays };
    if (day.hasFlows)
        day.flows = inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
    day.after = quotes.afterHours (share, bar, afterHoursMinutesPerDay);
    return day;
}

// The days from `first` to now on which a share was traded.
std::vector<Charts::Day> Charts::daysOfShare (const Share& share, const Present& present, int first) const
{
    std::vector<Day> list;
    for (const auto& bar : model.days (share, first, present.day))
    {
        if (! bar.traded)
            continue;
        const bool isOver = bar.day < present.day || model.isFromFile (share);
        const auto day = isOver ? pastDay (share, bar, present) : dayUntilNow (share, bar, present);
        if (day.bar.traded)
            list.push_back (day);
    }
    return list;
}

// What an index has done today. If its highest and lowest points aren't wanted, open and close take their place.
BlockDay Charts::blockDayUntilNow (int block, const Present& present, bool withHighAndLow) const
{
    const auto now = blocks.snapshot (block, present.day, present.progress, ShareDays::flows, withHighAndLow);
    auto today = dayOf (*now, present.day);
    if (! withHighAndLow)
    {
        today.bar.high = std::max (today.bar.open, today.bar.close);
        today.bar.low = std::min (today.bar.open, today.bar.close);
    }
    return today;
}

// The days of an index from `first` to `last`. How high and how low it went is exact on the days that are shown.
std::vector<Charts::Day> Charts::daysOfBlock (int block, const Present& present, int first, int last, DaySpan shown) const
{
    auto blockDays = blocks.days (block, first, present.day, shown);
    const bool isFromFile = blocks.fixedBarsOf (block) != nullptr;
    const bool hasTradeBegun = present.progress.minute > 0;
    if (last >= present.day && hasTradeBegun && ! isFromFile)
    {
        const bool isTodayShown = shown.first <= present.day && shown.last >= present.day;
        blockDays.push_back (blockDayUntilNow (block, present, isTodayShown));
    }
    std::vector<Day> list;
    for (const auto& [bar, flows, hasFlows, isComplete] : blockDays)
        list.push_back ({ .bar = bar, .flows = flows, .hasFlows = hasFlows && flows != Flows() });
    return list;
}

struct PriceDrop { int day = 0; double factor = 1; };    // after a dividend or new shares

// Which bars somebody asks for, and what their prices are adjusted by.
struct Charts::Question
{
    const v1::ObjInfo& info;
    const Present& present;
    const BarRequest& request;
    int oldestDay = 0;                                   // there are no bars before it
    std::vector<PriceDrop> priceDrops;
    int lastDay() const { return std::min (present.day, tradingDayNumber (request.before - 1)); }
    double priceFactorOn (int day) const;
    DaySpan daysWithTrueRange() const;
    v1::HisQuote barOf (const Day& day) const;
};

// The newest days of a chart, on which the highest and lowest points of an index have to be exact.
DaySpan Charts::Question::daysWithTrueRange() const
{
    const auto dayCount = static_cast<int> (std::min (request.count, request.barsWithTrueRange));
    if (dayCount == 0)
        return {};
    const int last = lastDay(), first = last - dayCount + 1;
    const bool mayLastBarBeMissing = last == present.day;
    return { mayLastBarBeMissing ? first - 1 : first, last };
}

// What the prices of a day are multiplied by, so that dividends and new shares make no jump in a chart.
double Charts::Question::priceFactorOn (int day) const
{
    double factor = 1;
    for (const auto& drop : priceDrops)
    {
        const bool isBeforeDrop = day < drop.day;
        if (isBeforeDrop && request.adjustment == Adjustment::forward)
            factor *= drop.factor;
        if (! isBeforeDrop && request.adjustment == Adjustment::backward)
            factor /= drop.factor;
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

// The bars of all days from `first` on, in adjusted prices.
std::vector<v1::HisQuote> Charts::dayBars (const Question& question, int first, DaySpan shown) const
{
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days (question.info, question.present, first, question.lastDay(), shown))
        if (day.bar.traded)
            bars.push_back (question.barOf (day));
    return bars;
}

// Turns the money flows since the morning into those of a single minute.
static void subtractFlows (v1::HisQuote& minute, const v1::HisQuote& minuteBefore)
{
    if (hasFlows (minute))
        for (const auto field : flowFields)
            minute.*field -= minuteBefore.*field;
}

// Joins the minutes of a day to longer bars. The first one begins with the opening auction.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, size_t minutesEach)
{
    if (minutes.size() < 2)
        return {};
    const auto& openingAuction = minutes[0];
    std::vector<v1::HisQuote> bars { openingAuction };
    for (size_t m = 1; m < minutes.size() && m < tradingMinutesPerDay; ++m)
    {
        auto minute = minutes[m];
        subtractFlows (minute, minutes[m - 1]);
        const size_t barNumber = (m - 1) / minutesEach;
        if (barNumber < bars.size())
            append (bars[barNumber], minute);
        else
            bars.push_back (minute);
    }
    return bars;
}

// The bars of one day, each of some minutes, in adjusted prices.
std::vector<v1::HisQuote> Charts::barsWithinDay (const Question& question, int day) const
{
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 };
    const int minutesEach = minutesByPeriod[question.request.period];
    auto bars = joinMinutes (minutes (question.info, question.present, day).minutes, static_cast<size_t> (minutesEach));
    const double priceFactor = question.priceFactorOn (day);
    int lastMinute = 0;
    double previousClose = bars.empty() ? 0 : bars[0].previousClose;
    for (auto& bar : bars)
    {
        lastMinute += minutesEach;
        bar.time = endOfMinute (midnightOf (day), lastMinute);
        bar.previousClose = previousClose;
        previousClose = bar.close;
        bar.dkx = bar.leadingLine = 0;
        setAverage (bar, question.info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
        for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
            *price *= priceFactor;
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= question.request.before; });
    return bars;
}

// Bars of some minutes each, with some earlier ones than asked for if there are any.
std::vector<v1::HisQuote> Charts::intradayBars (const Question& question) const
{
    const auto& request = question.request;
    const int daysWithBars = request.period == minutePeriod ? 30 : minuteDaysKept;
    const int firstDay = question.present.day - daysWithBars + 1;
    std::vector<std::vector<v1::HisQuote>> newestDayFirst;
    size_t barCount = 0;
    for (const int day : minuteDays (question.info, question.present))
    {
        const bool isInTime = day >= firstDay && midnightOf (day) < request.before;
        if (! isInTime || barCount > request.count)
            continue;
        newestDayFirst.push_back (barsWithinDay (question, day));
        barCount += newestDayFirst.back().size();
    }
    std::vector<v1::HisQuote> list;
    list.reserve (barCount);
    for (const auto& bars : std::views::reverse (newestDayFirst))
        list.insert (list.end(), bars.begin(), bars.end());
    return list;
}

// Bars of days, weeks, months or quarters from `first` on.
std::vector<v1::HisQuote> Charts::longBarsFrom (int first, const Question& question) const
{
    const auto& request = question.request;
    const bool isOfDays = request.period == dayPeriod;
    auto bars = dayBars (question, first, isOfDays ? question.daysWithTrueRange() : DaySpan { first, question.lastDay() });
    if (! isOfDays)
    {
        const bool showsPricesPaid = request.adjustment == Adjustment::none && ! question.info.isIndex();
        bars = joinDays (bars, request.period, showsPricesPaid ? Average::ofTrades : Average::ofFourPrices);
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
    return bars;
}

// Estimates on which day the bars of a chart begin. It is rather too early than too late.
int Charts::estimateFirstDay (const Question& question) const
{
    constexpr int mostDaysByPeriod[] = { 1, 5, 23, 66 };
    const int daysPerBar = mostDaysByPeriod[question.request.period - dayPeriod];
    constexpr size_t mostBars = 5000;
    const int barCount = static_cast<int> (std::min (question.request.count, mostBars));
    const bool mayBeSuspended = directory.findShare (question.info.code) != nullptr;
    const int spareDays = mayBeSuspended ? 70 : daysPerBar + 1;
    return question.lastDay() - barCount * daysPerBar - spareDays;
}

// Bars of days, weeks, months or quarters, with some earlier ones than asked for if there are any.
std::vector<v1::HisQuote> Charts::longBars (const Question& question) const
{
    const int firstDay = estimateFirstDay (question);
    if (firstDay > question.oldestDay)
    {
        auto bars = longBarsFrom (firstDay, question);
        const bool mayFirstBeIncomplete = question.request.period > dayPeriod && ! bars.empty();
        if (mayFirstBeIncomplete)
            bars.erase (bars.begin());
        if (bars.size() > question.request.count)
            return bars;
    }
    return longBarsFrom (question.oldestDay, question);
}

// Finds when dividends and new shares lowered the price of a share.
static std::vector<PriceDrop> findPriceDrops (const DailyModel& model, const Share& share, int first, int last)
{
    std::vector<PriceDrop> drops;
    for (const auto& payout : model.exRights (share, first, last))
        for (const auto& bar : model.days (share, payout.day, payout.day))
            drops.push_back ({ payout.day, bar.exRightsFactor });
    return drops;
}

// The bars of a chart, with some earlier ones than asked for if there are any.
std::vector<v1::HisQuote> Charts::bars (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const
{
    if (request.period < 0 || request.period > quarterPeriod)
        return {};
    const bool isFromFile = model.fixedHistory().fixedBarsOf (info.code) != nullptr;
    const int oldestDay = isFromFile ? 0 : tenYearsBefore (present.day);
    Question question { info, present, request, oldestDay, {} };
    const auto* share = directory.findShare (info.code);
    if (share != nullptr && request.adjustment != Adjustment::none)
        question.priceDrops = findPriceDrops (model, *share, oldestDay + 1, present.day);
    return request.period < dayPeriod ? intradayBars (question) : longBars (question);
}
} // namespace market
