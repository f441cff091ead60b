#include "Charts.h"

#include <algorithm>
#include <deque>

#include "ChartRecords.h"

namespace market
{
namespace
{
constexpr int minutePeriod = 0, weekPeriod = 6, monthPeriod = 7, quarterPeriod = 8;

int tenYearsBefore (int day) { return firstTradingDayFrom (monthsBefore (midnightOf (day), 120)); }
int firstDayInCharts (const FixedHistory& files, const std::string& code, int today) { return files.fixedBarsOf (code) ? 0 : tenYearsBefore (today); }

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

// Sets the average price of a bar, which stands for a minute, a day or a longer time in a chart. Index points, and
// prices that were changed by an adjustment, were never paid by anybody: they get the average of the bar's four prices.
void setAveragePrice (v1::HisQuote& bar, const v1::ObjInfo& security, Adjustment adjustment = Adjustment::none)
{
    const bool werePricesPaid = ! security.isIndex() && adjustment == Adjustment::none && bar.volume > 0;
    const double averageOfFourPrices = (bar.open + bar.high + bar.low + bar.close) / 4;
    const double average = werePricesPaid ? bar.amount / static_cast<double> (bar.volume) : averageOfFourPrices;

    // Amounts and volumes may be rounded, which must not move the average out of the bar.
    bar.averagePrice = std::clamp (average, bar.low, bar.high);
}

// The running number of the week, month or quarter that a day belongs to.
int calendarPeriodOf (int64_t midnight, int period)
{
    static const auto firstMonday = timeOfDate (1969, 12, 29);
    if (period == weekPeriod)
        return static_cast<int> ((midnight - firstMonday) / (7 * secondsPerDay));
    const int monthsSinceYear0 = monthNumber (midnight);
    return period == quarterPeriod ? monthsSinceYear0 / 3 : monthsSinceYear0;
}

// Joins the bars of days to bars of weeks, months or quarters, and sets their average prices.
std::vector<v1::HisQuote> joinDays (const std::vector<v1::HisQuote>& days, const v1::ObjInfo& security, int period, Adjustment adjustment)
{
    std::vector<v1::HisQuote> bars;
    for (const auto& day : days)
        if (! bars.empty() && calendarPeriodOf (day.time, period) == calendarPeriodOf (bars.back().time, period))
            append (bars.back(), day);
        else
            bars.push_back (day);
    for (auto& bar : bars)
        setAveragePrice (bar, security, adjustment);
    return bars;
}
} // namespace

std::vector<Charts::Day> Charts::days (const v1::ObjInfo& info, const Present& now, int first, bool withToday, DaySpan exactDays) const
{
    const auto* share = directory.findShare (info.code);
    return share != nullptr ? daysOfShare (*share, now, first) : daysOfBlock (directory.findBlock (info.code), now, first, withToday, exactDays);
}

// What has been traded of a share today up to now. The exchange is simulated: `simulatedDay` is the whole day up to its
// close, which is made up beforehand.
Charts::Day Charts::dayUntilNow (const Share& share, const DayBar& simulatedDay, const Present& present) const
{
    const auto now = shares.snapshot (share, present.day, present.progress, ShareDays::withFlows);
    if (! now.opened)
        return {};

    // Prices and volumes are whole numbers, which are counted in these units.
    const Units& units = simulatedDay.units;
    const DayBar barUntilNow { .day = present.day, .traded = true, .units = units, .previousClose = simulatedDay.previousClose,
                               .open = now.open, .high = now.high, .low = now.low, .close = now.last, .lots = now.lots, .amount = now.amount };

    // The flows tell how much money came in and went out through small and large orders, if that is known.
    return { .bar = barUntilNow, .flows = flowsInYuan (now, units), .hasFlows = areFlowsKnown (share, present.day, present),
             .afterHours = quotes.afterHours (share, simulatedDay, present.afterHoursMinutes) };
}

// What was traded of a share on a past day, and how much money flowed into and out of it if this is wanted.
Charts::Day Charts::pastDay (const Share& share, const DayBar& bar, bool withFlows) const
{
    Day day { .bar = bar, .hasFlows = withFlows };
    day.afterHours = quotes.afterHours (share, bar, afterHoursMinutesPerDay);
    if (withFlows)
        day.flows = flowsInYuan (model.flowsOf (share, bar), bar);
    return day;
}

// The days from `first` to now on which a share was traded.
std::vector<Charts::Day> Charts::daysOfShare (const Share& share, const Present& present, int first) const
{
    std::vector<Day> list;
    for (const auto& bar : model.days (share, first, present.day))
        if (bar.traded && isDayOver (share, bar.day, present))
            list.push_back (pastDay (share, bar, areFlowsKnown (share, bar.day, present)));
        else if (bar.traded)
            list.push_back (dayUntilNow (share, bar, present));
    return list;
}

// What an index has done today. Its highest and lowest points take long to find, so open and close can take their place.
static BlockDay blockDayUntilNow (const BlockDays& blocks, int indexOrSector, const Present& present, bool withHighAndLow)
{
    const auto now = blocks.snapshot (indexOrSector, present.day, present.progress, ShareDays::withFlows, withHighAndLow);
    auto today = dayOf (*now, present.day);
    if (! withHighAndLow)
    {
        today.bar.high = std::max (today.bar.open, today.bar.close);
        today.bar.low = std::min (today.bar.open, today.bar.close);
    }
    return today;
}

static bool includes (DaySpan days, int day) { return day >= days.first && day <= days.last; }
static bool hasPricesOfToday (const BlockDays& b, int block, const Present& now) { return ! b.isFromFile (block) && now.progress.minute > 0; }

// The days of a block (an index or a sector) from `first` to yesterday or, if wanted, to today. Exact highs and lows
// take long to find: only `exactDays` have them.
std::vector<Charts::Day> Charts::daysOfBlock (int indexOrSector, const Present& present, int first, bool withToday, DaySpan exactDays) const
{
    // These are the days that are over. Today is made separately, unless the block comes from a file.
    auto blockDays = blocks.days (indexOrSector, first, present.day, exactDays);
    if (withToday && hasPricesOfToday (blocks, indexOrSector, present))
        blockDays.push_back (blockDayUntilNow (blocks, indexOrSector, present, includes (exactDays, present.day)));

    // The flows tell how much money came in and went out through small and large orders.
    std::vector<Day> list;
    for (const auto& day : blockDays)
        list.push_back ({ .bar = day.bar, .flows = day.flows, .hasFlows = hasKnownFlows (day) });
    return list;
}

struct PriceDrop { int day = 0; double remainingPart = 1; };     // of the price, after a dividend or new shares

// Which bars somebody asks for, and how dividends changed their prices.
struct Charts::Question
{
    const v1::ObjInfo& info;
    const Present& present;
    const BarRequest& request;
    int firstDayWithBar = 0;
    std::vector<PriceDrop> dropsAfterDividends;
    int lastDay() const { return std::min (present.day, tradingDayNumber (request.before - 1)); }
    int firstOfPastDays (int count) const { return std::min (present.day - 1, lastDay()) - count + 1; }  // of the latest ones before today
    bool isEnough (size_t barCount) const { return barCount > request.count; }           // one more tells that there are earlier ones
    double priceFactorOn (int day) const;
    DaySpan daysWithExactHighAndLow (int firstDay) const;
    bool showsMinutesOf (int day) const;
    v1::HisQuote barOf (const Day& day) const;
};

// Finds the days on which a chart needs the exact highest and lowest points of an index. They take long to find, so the
// caller says for how many bars he needs them: `barsWithHighAndLow`.
DaySpan Charts::Question::daysWithExactHighAndLow (int firstDay) const
{
    // A bar for a week needs the exact points of all its days, as its highest point is the highest one of them all.
    const bool areBarsLongerThanDay = request.period > dayPeriod;
    if (areBarsLongerThanDay)
        return { firstDay, lastDay() };

    // Each bar is a day. If the caller needs no exact points, the result is empty.
    const auto pastDayCount = static_cast<int> (std::min (request.count, request.barsWithHighAndLow));
    if (pastDayCount == 0)
        return {};

    // The caller only counts days before today. If the chart also shows today, today is added.
    return { firstOfPastDays (pastDayCount), lastDay() };
}

// Whether a chart shows minutes of a day. Bars of a single minute don't go back as far as others.
bool Charts::Question::showsMinutesOf (int day) const
{
    const int dayCount = request.period == minutePeriod ? 30 : minuteDaysKept;
    return day > present.day - dayCount && midnightOf (day) < request.before;
}

// What the prices of a day are multiplied by, so that a chart doesn't fall when a dividend lowers the price of a share.
double Charts::Question::priceFactorOn (int day) const
{
    const bool areOldPricesLowered = request.adjustment == Adjustment::forward, areNewPricesRaised = request.adjustment == Adjustment::backward;
    double factor = 1;
    for (const auto& drop : dropsAfterDividends)
    {
        const bool isOldPrice = day < drop.day;
        if (isOldPrice && areOldPricesLowered)
            factor *= drop.remainingPart;
        if (! isOldPrice && areNewPricesRaised)
            factor /= drop.remainingPart;
    }
    return factor;
}

static void multiplyPrices (v1::HisQuote& bar, double factor)
{
    for (auto* price : { &bar.price, &bar.open, &bar.high, &bar.low, &bar.close, &bar.averagePrice, &bar.previousClose })
        *price *= factor;
}

// Makes the bar that a chart shows for a day.
v1::HisQuote Charts::Question::barOf (const Day& day) const
{
    const auto& trade = day.bar;
    v1::HisQuote bar;
    bar.code = info.code;
    bar.name = info.name;
    bar.time = midnightOf (trade.day);
    bar.previousClose = trade.units.priceToYuan (trade.previousClose);
    bar.open = trade.units.priceToYuan (trade.open);
    bar.high = trade.units.priceToYuan (trade.high);
    bar.low = trade.units.priceToYuan (trade.low);
    bar.price = bar.close = trade.units.priceToYuan (trade.close);
    bar.volume = trade.units.lotsToShares (trade.lots);
    bar.amount = trade.units.amountToYuan (trade.amount);
    bar.afterHoursVolume = day.afterHours.volume;
    bar.afterHoursAmount = day.afterHours.amount;
    if (day.hasFlows)
        setFlows (bar, day.flows);
    setAveragePrice (bar, info);
    multiplyPrices (bar, priceFactorOn (trade.day));
    return bar;
}

// Makes a bar for each trading day of a share, an index or a sector from `firstDay` on: the day's prices, and how much
// was traded. The exact highest and lowest points of an index take long to find, so only `exactDays` have them.
std::vector<v1::HisQuote> Charts::dayBars (const Question& question, int firstDay) const
{
    std::vector<v1::HisQuote> bars;

    // Today's bar of an index takes extra work, so it is left out if the chart ends earlier. All other days from
    // `firstDay` on are made in any case, and the caller removes those after the end of the chart.
    const bool withToday = question.lastDay() == question.present.day;
    const DaySpan exactDays = question.daysWithExactHighAndLow (firstDay);
    for (const auto& day : days (question.info, question.present, firstDay, withToday, exactDays))
        if (day.bar.traded)
            bars.push_back (question.barOf (day));
    return bars;
}

// Each minute of a chart tells how much money has flowed in and out since the opening. This takes off what had flowed by
// the end of the minute before, so that only the money of this single minute is left.
static v1::HisQuote withFlowsOfSingleMinute (v1::HisQuote minute, const v1::HisQuote& minuteBefore)
{
    // There are several totals, for example of large purchases: `flowFields` points to their members. Those of B shares
    // are never known.
    if (hasFlows (minute))
        for (const auto field : flowFields)
            minute.*field -= minuteBefore.*field;
    return minute;
}

// Joins the minutes of a day to the longer bars of a chart. Minute 0 is the opening auction, which finds the first
// price of the day, and belongs to the first bar. With five minutes per bar, the first bar has minutes 0 to 5, and the
// next 6 to 10.
static std::vector<v1::HisQuote> joinMinutes (const std::vector<v1::HisQuote>& minutes, size_t minutesPerBar)
{
    // The auction alone doesn't make a bar.
    if (minutes.size() < 2)
        return {};
    std::vector<v1::HisQuote> bars { minutes[0] };
    size_t lastMinuteOfBar = minutesPerBar;

    // The usual trade ends with minute 240. Some shares are also traded later, which this chart leaves out.
    for (size_t m = 1; m < minutes.size() && m < tradingMinutesPerDay; ++m)
    {
        // In `minutes`, purchases and sales are counted since the opening: for example, 500 yuan after one minute and
        // 700 yuan after the next one. But a bar adds up what was traded in each single minute: here, 200 yuan.
        const auto minute = withFlowsOfSingleMinute (minutes[m], minutes[m - 1]);
        if (m <= lastMinuteOfBar)
            append (bars.back(), minute);
        else
        {
            bars.push_back (minute);
            bars.back().previousClose = minutes[m - 1].close;
            lastMinuteOfBar += minutesPerBar;
        }
    }
    return bars;
}

static void keepBarsBefore (int64_t time, std::vector<v1::HisQuote>& bars) { std::erase_if (bars, [&] (auto& bar) { return bar.time >= time; }); }

// Makes the bars of one day, each of which covers 1 to 60 minutes.
std::vector<v1::HisQuote> Charts::barsWithinDay (const Question& question, int day) const
{
    constexpr int minutesByPeriod[] = { 1, 5, 15, 30, 60 };
    const int minutesPerBar = minutesByPeriod[question.request.period];
    const auto chart = minutes (question.info, question.present, day);
    auto bars = joinMinutes (chart.minutes, static_cast<size_t> (minutesPerBar));
    const double priceFactor = question.priceFactorOn (day);
    int lastMinute = 0;
    for (auto& bar : bars)
    {
        lastMinute += minutesPerBar;
        bar.time = endOfMinute (midnightOf (day), lastMinute);
        bar.dkx = bar.leadingLine = 0;                   // lines of the minute chart, which other charts don't show
        setAveragePrice (bar, question.info);
        multiplyPrices (bar, priceFactor);
    }
    keepBarsBefore (question.request.before, bars);
    return bars;
}

// Makes bars of some minutes each, day by day from the newest one back until there are enough.
std::vector<v1::HisQuote> Charts::intradayBars (const Question& question) const
{
    std::deque<std::vector<v1::HisQuote>> barsByDay;
    size_t barCount = 0;
    for (const int day : minuteDays (question.info, question.present))
    {
        if (question.isEnough (barCount))
            break;
        if (! question.showsMinutesOf (day))
            continue;
        barsByDay.push_front (barsWithinDay (question, day));
        barCount += barsByDay.front().size();
    }
    std::vector<v1::HisQuote> bars;
    bars.reserve (barCount);
    for (auto& barsOfDay : barsByDay)
        std::ranges::move (barsOfDay, std::back_inserter (bars));
    return bars;
}

// Makes bars of days, weeks, months or quarters from a day on.
std::vector<v1::HisQuote> Charts::longBarsFrom (int firstDay, const Question& question) const
{
    const auto& request = question.request;
    auto bars = dayBars (question, firstDay);
    if (request.period > dayPeriod)
        bars = joinDays (bars, question.info, request.period, request.adjustment);
    keepBarsBefore (request.before, bars);
    return bars;
}

// How many trading days a bar of a chart covers at most: it shows a day, a week, a month or a quarter.
static int mostDaysPerBar (int period)
{
    constexpr int mostDays[] = { 1, 5, 23, 66 };
    return mostDays[period - dayPeriod];
}

// How many bars a chart asks for. Without the limit, a very large number would overflow an `int`.
static int limitedBarCount (const BarRequest& request) { return static_cast<int> (std::min<size_t> (request.count, 5000)); }

// How many days a chart needs in reserve. Trade in a share may have been suspended for some time. An index only needs
// one bar more, which tells whether there are earlier ones, and a day in place of today, which may have no prices yet.
static int spareDays (bool isShare, int daysPerBar) { return isShare ? 70 : daysPerBar + 1; }

// Estimates from which trading day on a chart has as many bars as it asks for. The estimate is rather too early than
// too late: needless bars cost little time, but with too few, the caller has to begin again with the whole history.
int Charts::estimateFirstDay (const Question& question) const
{
    const int daysPerBar = mostDaysPerBar (question.request.period);
    const int daysOfAllBars = limitedBarCount (question.request) * daysPerBar;
    const bool isShare = directory.findShare (question.info.code) != nullptr;
    return question.lastDay() - daysOfAllBars - spareDays (isShare, daysPerBar);
}

// Removes the first week, month or quarter, as the days may begin in the middle of it.
static void removeIncompleteFirstBar (std::vector<v1::HisQuote>& bars, int period)
{
    if (period > dayPeriod && ! bars.empty())
        bars.erase (bars.begin());
}

// Makes bars of days, weeks, months or quarters: only the newest ones if these are enough, or else all.
std::vector<v1::HisQuote> Charts::longBars (const Question& question) const
{
    const int firstDay = estimateFirstDay (question);
    if (firstDay > question.firstDayWithBar)
    {
        auto newestBars = longBarsFrom (firstDay, question);
        removeIncompleteFirstBar (newestBars, question.request.period);
        if (question.isEnough (newestBars.size()))
            return newestBars;
    }
    return longBarsFrom (question.firstDayWithBar, question);
}

// Finds when dividends and new shares lowered the price of a share after the first day of its chart.
static std::vector<PriceDrop> findDropsAfterDividends (const DailyModel& model, const Share& share, int firstDay, int lastDay)
{
    std::vector<PriceDrop> drops;
    for (const auto& payout : model.exRights (share, firstDay + 1, lastDay))
        drops.push_back ({ .day = payout.day, .remainingPart = findDay (model, share, payout.day).exRightsFactor });
    return drops;
}

// Makes the bars that a chart asks for: each shows the prices of some minutes, a day, a week, a month or a quarter. The
// result may have more bars than `request.count`, which tells the caller that the chart can go further back.
std::vector<v1::HisQuote> Charts::barsAndSomeEarlier (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const
{
    if (request.period < 0 || request.period > quarterPeriod)
        return {};
    const int firstDayWithBar = firstDayInCharts (model.fixedHistory(), info.code, present.day);
    Question question { .info = info, .present = present, .request = request, .firstDayWithBar = firstDayWithBar, .dropsAfterDividends = {} };

    // When a company pays a dividend, its share price drops by as much. An adjusted chart doesn't show these drops.
    const auto* share = directory.findShare (info.code);
    if (share != nullptr && request.adjustment != Adjustment::none)
        question.dropsAfterDividends = findDropsAfterDividends (model, *share, firstDayWithBar, present.day);

    // Both functions return more than `request.count` bars, or all that there are.
    const bool areBarsShorterThanDay = request.period < dayPeriod;
    return areBarsShorterThanDay ? intradayBars (question) : longBars (question);
}
} // namespace market
