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

// Sets the average price of a bar: that of its trades, or for lack of them that of its four prices.
void setAverage (v1::HisQuote& bar, Average kind)
{
    const bool isPricePaidKnown = kind == Average::ofTrades && bar.volume > 0;
    const double average = isPricePaidKnown ? bar.amount / static_cast<double> (bar.volume) : (bar.open + bar.high + bar.low + bar.close) / 4;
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

std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const
{
    const auto* share = directory.findShare (info.code);
    return share != nullptr ? daysOfShare (*share, present, first) : daysOfBlock (directory.findBlock (info.code), present, first, last, shown);
}

// What has been traded of a share today: an empty day before its first trade.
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
        if (bar.traded)
            list.push_back (isWholeDayKnown (share, bar.day, present) ? pastDay (share, bar, present) : dayUntilNow (share, bar, present));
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
    const bool isTodayMissing = blocks.fixedBarsOf (block) == nullptr && present.progress.minute > 0;
    if (isTodayMissing && last >= present.day)
    {
        const bool isTodayShown = shown.first <= present.day && shown.last >= present.day;
        blockDays.push_back (blockDayUntilNow (block, present, isTodayShown));
    }
    std::vector<Day> list;
    for (const auto& day : blockDays)
        list.push_back ({ .bar = day.bar, .flows = day.flows, .hasFlows = day.hasFlows && day.flows != Flows() });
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
    DaySpan daysWithExactRange (int first) const;
    bool showsMinutesOf (int day) const;
    v1::HisQuote barOf (const Day& day) const;
};

// On which days of a chart it must be exact how high and how low an index went.
DaySpan Charts::Question::daysWithExactRange (int first) const
{
    const int last = lastDay();
    if (request.period > dayPeriod)
        return { first, last };
    const auto barCount = static_cast<int> (std::min (request.count, request.barsWithTrueRange));
    if (barCount == 0)
        return {};
    const bool mayTodayHaveNoBar = last == present.day;
    const int dayCount = mayTodayHaveNoBar ? barCount + 1 : barCount;
    return { last - dayCount + 1, last };
}

// Whether a chart shows minutes of a day. Bars of a single minute don't go back as far as others.
bool Charts::Question::showsMinutesOf (int day) const
{
    const int dayCount = request.period == minutePeriod ? 30 : minuteDaysKept;
    return day > present.day - dayCount && midnightOf (day) < request.before;
}

// What the prices of a day are multiplied by, so that dividends and new shares make no jump in a chart.
double Charts::Question::priceFactorOn (int day) const
{
    const bool areOldPricesLowered = request.adjustment == Adjustment::forward;
    const bool areNewPricesRaised = request.adjustment == Adjustment::backward;
    double factor = 1;
    for (const auto& drop : priceDrops)
    {
        const bool isOldPrice = day < drop.day;
        if (isOldPrice && areOldPricesLowered)
            factor *= drop.factor;
        if (! isOldPrice && areNewPricesRaised)
            factor /= drop.factor;
    }
    return factor;
}

static v1::HisQuote quoteOf (const DayBar& bar)
{
    v1::HisQuote quote;
    quote.time = midnightOf (bar.day);
    quote.previousClose = bar.scale.price (bar.previousClose);
    quote.open = bar.scale.price (bar.open);
    quote.high = bar.scale.price (bar.high);
    quote.low = bar.scale.price (bar.low);
    quote.price = quote.close = bar.scale.price (bar.close);
    quote.volume = bar.scale.shares (bar.lots);
    quote.amount = bar.scale.yuan (bar.amount);
    return quote;
}

static void multiplyPrices (v1::HisQuote& bar, double factor)
{
    for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
        *price *= factor;
}

// The bar that a chart shows for a day on which a security was traded, in adjusted prices.
v1::HisQuote Charts::Question::barOf (const Day& day) const
{
    auto quote = quoteOf (day.bar);
    quote.code = info.code;
    quote.name = info.name;
    quote.afterHoursVolume = day.after.volume;
    quote.afterHoursAmount = day.after.amount;
    setAverage (quote, info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
    multiplyPrices (quote, priceFactorOn (day.bar.day));
    if (day.hasFlows)
        setFlows (quote, day.flows);
    return quote;
}

// The bars of all days from `first` on, in adjusted prices.
std::vector<v1::HisQuote> Charts::dayBars (const Question& question, int first) const
{
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days (question.info, question.present, first, question.lastDay(), question.daysWithExactRange (first)))
        if (day.bar.traded)
            bars.push_back (question.barOf (day));
    return bars;
}

// A minute with its own money flows. In a chart of minutes, they are counted from the opening on.
static v1::HisQuote withOwnFlows (v1::HisQuote minute, const v1::HisQuote& minuteBefore)
{
    if (hasFlows (minute))
        for (const auto field : flowFields)
            minute.*field -= minuteBefore.*field;
    return minute;
}

// Joins the minutes of a day to longer bars. The first bar also has the opening auction, which is the first of the minutes.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, size_t minutesPerBar)
{
    if (minutes.size() < 2)
        return {};
    std::vector<v1::HisQuote> bars { minutes[0] };
    for (size_t m = 1; m < minutes.size() && m < tradingMinutesPerDay; ++m)
    {
        const auto minute = withOwnFlows (minutes[m], minutes[m - 1]);
        const bool isBarFull = m > bars.size() * minutesPerBar;
        if (isBarFull)
            bars.push_back (minute);
        else
            append (bars.back(), minute);
    }
    return bars;
}

// The bars of one day, each of some minutes, in adjusted prices.
std::vector<v1::HisQuote> Charts::barsWithinDay (const Question& question, int day) const
{
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 };
    const int minutesPerBar = minutesByPeriod[question.request.period];
    auto bars = joinMinutes (minutes (question.info, question.present, day).minutes, static_cast<size_t> (minutesPerBar));
    for (size_t i = 1; i < bars.size(); ++i)
        bars[i].previousClose = bars[i - 1].close;
    const double priceFactor = question.priceFactorOn (day);
    int lastMinute = 0;
    for (auto& bar : bars)
    {
        lastMinute += minutesPerBar;
        bar.time = endOfMinute (midnightOf (day), lastMinute);
        bar.dkx = bar.leadingLine = 0;
        setAverage (bar, question.info.isIndex() ? Average::ofFourPrices : Average::ofTrades);
        multiplyPrices (bar, priceFactor);
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= question.request.before; });
    return bars;
}

// Bars of some minutes each, with some earlier ones than asked for if there are any.
std::vector<v1::HisQuote> Charts::intradayBars (const Question& question) const
{
    std::vector<std::vector<v1::HisQuote>> newestDayFirst;
    size_t barCount = 0;
    for (const int day : minuteDays (question.info, question.present))
        if (question.showsMinutesOf (day) && barCount <= question.request.count)
        {
            newestDayFirst.push_back (barsWithinDay (question, day));
            barCount += newestDayFirst.back().size();
        }
    std::vector<v1::HisQuote> bars;
    bars.reserve (barCount);
    for (auto& barsOfDay : std::views::reverse (newestDayFirst))
        std::ranges::move (barsOfDay, std::back_inserter (bars));
    return bars;
}

// Bars of days, weeks, months or quarters from `first` on.
std::vector<v1::HisQuote> Charts::longBarsFrom (int first, const Question& question) const
{
    const auto& request = question.request;
    auto bars = dayBars (question, first);
    if (request.period > dayPeriod)
    {
        const bool arePricesThosePaid = request.adjustment == Adjustment::none && ! question.info.isIndex();
        bars = joinDays (bars, request.period, arePricesThosePaid ? Average::ofTrades : Average::ofFourPrices);
    }
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return bar.time >= request.before; });
    return bars;
}

// Estimates on which day the bars of a chart begin. It is rather too early than too late.
int Charts::estimateFirstDay (const Question& question) const
{
    constexpr int mostDaysPerBar[] = { 1, 5, 23, 66 };   // of a day, a week, a month and a quarter
    constexpr int daysOfSuspension = 70;                 // on which a share may not have been traded
    constexpr size_t mostBars = 5000;
    const int barCount = static_cast<int> (std::min (question.request.count, mostBars));
    const int daysPerBar = mostDaysPerBar[question.request.period - dayPeriod];
    const bool isShare = directory.findShare (question.info.code) != nullptr;
    return question.lastDay() - barCount * daysPerBar - (isShare ? daysOfSuspension : daysPerBar + 1);
}

// Bars of days, weeks, months or quarters, with some earlier ones than asked for if there are any.
std::vector<v1::HisQuote> Charts::longBars (const Question& question) const
{
    const int firstDay = estimateFirstDay (question);
    if (firstDay <= question.oldestDay)
        return longBarsFrom (question.oldestDay, question);
    auto bars = longBarsFrom (firstDay, question);
    const bool mayFirstBeIncomplete = question.request.period > dayPeriod && ! bars.empty();
    if (mayFirstBeIncomplete)
        bars.erase (bars.begin());
    const bool areEnough = bars.size() > question.request.count;
    if (! areEnough)
        bars = longBarsFrom (question.oldestDay, question);
    return bars;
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
