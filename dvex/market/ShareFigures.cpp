#include "ShareFigures.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "Averages.h"
#include "Calendar.h"
#include "Clock.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int mostDaysOfList = 800, mostYearsOfList = 6;
constexpr double sharesPerLot = 100, mostLotsOwedPerShare = 4e-6;
enum Subject : uint64_t { forMarginLoans = 0xd2, forForecasts = 0xd4, forKindsOfBuyers = 0xd5, forShortSales = 0xda, forMarginTrades = 0xdb };

enum BuyerFlag { funds = 1, privateFunds = 2, foreigners = 4, socialSecurity = 8, insurers = 16, marginBuyers = 512 };
constexpr std::array institutions { funds, privateFunds, foreigners, socialSecurity, insurers };

enum Occasion : uint64_t { afterReport, summer, autumn, weeksLater };                    // when analysts write what they expect of a year
constexpr std::array occasions { afterReport, weeksLater, summer, autumn };
constexpr int64_t never = std::numeric_limits<int64_t>::max();

int randomBelow (uint64_t count, uint64_t random) { return static_cast<int> ((random >> 8) % count); }

// Makes up on which day analysts usually write about a company after its annual report.
int64_t usualDayOfForecast (Occasion occasion, int64_t reportDay, uint64_t random)
{
    const int year = yearOf (reportDay);
    if (occasion == afterReport)
        return reportDay + secondsPerDay;
    if (occasion == weeksLater)
        return reportDay + (10 + randomBelow (20, random)) * secondsPerDay;
    if (occasion == summer)
        return timeOfDate (year, 8, 20 + randomBelow (8, random));
    return timeOfDate (year, 11, 5 + randomBelow (8, random));
}

// Makes up on which trading day analysts write one of a year's forecasts: after a company's annual report, weeks later, in summer or in autumn.
int64_t dayOfForecast (Occasion occasion, const Share& share, int64_t reportDay, uint64_t random)
{
    if (occasion == autumn && random % 2 != 0)
        return never;
    const auto usualDay = usualDayOfForecast (occasion, reportDay, random);
    constexpr int firstQuarter = 1;                      // if a company may lose money, analysts wait for its report on this quarter
    const auto earliestDay = share.mayLoseSomeYears ? Company::publishedOn (share, yearOf (reportDay), firstQuarter) + secondsPerDay : 0;
    const auto day = occasion == weeksLater ? std::max (usualDay, earliestDay) : usualDay;       // only this forecast is postponed
    const auto tradingDay = midnightOf (firstTradingDayFrom (day));
    return tradingDay < earliestDay ? never : tradingDay;        // any other forecast isn't written if it would come too early
}

// By what part a profit or loss has grown. Between a profit and a loss, only the sizes are compared.
double growthOf (double before, double now)
{
    const bool isSameSign = (now > 0) == (before > 0);
    return isSameSign ? (now - before) / std::abs (before) : std::abs (now / before) - 1;
}

// Makes up the income that analysts expect along with a profit. It grows more slowly than the profit.
double expectedIncome (const YearFigures& yearBefore, double expectedProfit)
{
    return std::floor (yearBefore.income * (1 + 0.6 * growthOf (yearBefore.profit, expectedProfit)));
}
}

ShareFigures::ShareFigures (const Directory& d, const DailyModel& m, const Company& c, const Buyers& b, const Clock& k)
    : directory (d), model (m), companies (c), buyers (b), clock (k) {}

int ShareFigures::lastFinishedDay() const
{
    const auto present = clock.present();
    return present.time - present.midnight >= clock_times::close ? present.day : present.day - 1;
}

// The first of the latest `count` days up to `last`.
static int firstDayOf (int count, int last) { return std::max (0, last - std::min (count, mostDaysOfList) + 1); }

// The price of a company as a multiple of its profit of four quarters, by the latest report at a time. 0: nothing was published yet.
double ShareFigures::priceEarningsAt (double price, const Share& share, int day, int64_t time) const
{
    const double profit = companies.latestReport (share, time).profitOfFourQuarters;
    return profit != 0 ? price * model.totalShares (share, day) / profit : 0;
}

// Adds the price-earnings ratio of a day to a list: its last price, compared with the profit that was published by `timeOfReports`, if any.
void ShareFigures::addPriceEarnings (const Share& share, const DayBar& bar, int64_t timeOfReports, std::vector<DayFigure>& list) const
{
    const double ratio = priceEarningsAt (bar.units.priceToYuan (bar.lastPrice()), share, bar.day, timeOfReports);
    if (ratio != 0)
        list.push_back ({ midnightOf (bar.day), ratio });
}

// The price-earnings ratio on each day from `first` to the last finished one.
std::vector<DayFigure> ShareFigures::priceEarningsOf (const Share& share, int first, int lastFinished) const
{
    const auto days = model.days (share, first, clock.present().day);                    // up to today, even if today isn't finished
    std::vector<DayFigure> list;
    for (const auto& bar : days)
        if (bar.day <= lastFinished)
            addPriceEarnings (share, bar, midnightOf (bar.day), list);
    // Until today is finished, charts compute its ratio from yesterday's, which must therefore include the reports published this morning.
    if (! list.empty() && days.back().day > lastFinished)        // `days` ends with today, `list` with yesterday
        if (const double ratioThisMorning = ratioBeforeOpening (share, days.back()); ratioThisMorning != 0)
            list.back().value = ratioThisMorning;
    return list;
}

// The price-earnings ratio of a share before a day's opening: the close of the day before, compared with the profit published by midnight.
double ShareFigures::ratioBeforeOpening (const Share& share, const DayBar& today) const
{
    return priceEarningsAt (today.units.priceToYuan (today.previousClose), share, today.day, midnightOf (today.day));
}

// The ratio of price to earnings on the latest `count` days that are over.
std::vector<DayFigure> ShareFigures::priceEarnings (const std::string& code, int count) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare() || count <= 0)
        return {};
    const int last = lastFinishedDay();
    return priceEarningsOf (*share, firstDayOf (count, last), last);
}

// The median of the price-earnings ratios in an industry on each day, without companies that lose money.
template <typename RatiosOf>
std::vector<DayFigure> ShareFigures::medianByDay (const std::string& industry, const RatiosOf& ratiosOf) const
{
    const int block = directory.findBlock (industry);
    if (block < 0)
        return {};
    std::map<int64_t, std::vector<double>> ratiosByDay;
    for (const int number : directory.memberShares (block))
        for (const auto& [day, ratio] : ratiosOf (directory.shares()[static_cast<size_t> (number)]))
            if (ratio > 0)
                ratiosByDay[day].push_back (ratio);
    std::vector<DayFigure> medians;
    for (auto& [day, ratios] : ratiosByDay)
        medians.push_back ({ day, medianOf (std::move (ratios)) });
    return medians;
}

std::vector<DayFigure> ShareFigures::medianPriceEarnings (const std::string& industry, int count) const
{
    const int last = lastFinishedDay(), first = firstDayOf (count, last);
    return medianByDay (industry, [&] (const Share& share) { return priceEarningsOf (share, first, last); });
}

static int lastDayBefore (int64_t time) { return tradingDayNumber (beijingMidnight (time) - 1); }        // a trading day, before the day of `time`

// The latest reports that a company had published at a time, newest first.
std::vector<Report> ShareFigures::reports (const std::string& code, int64_t time, size_t count) const
{
    const auto* share = directory.findShare (code);
    std::vector<Report> list;
    while (share != nullptr && list.size() < count)
    {
        const auto report = companies.latestReport (*share, time);
        if (report.quarter == 0)
            break;
        list.push_back (report);
        time = companies.publishedOn (*share, report.year, report.quarter) - 1;
    }
    return list;
}

// Whether a company had published its report on a quarter by a time. Newcomers were listed only lately, and have published nothing yet.
static bool wasPublished (const Company& companies, const Share& share, int year, int quarter, int64_t time)
{
    return share.scenario != Scenario::newcomer && companies.publishedOn (share, year, quarter) <= time;
}

// What each company of an industry earned in a quarter, and a year earlier, if this was published by `time`. `quarter` 0 is the whole year.
std::vector<YearOnYear> ShareFigures::profits (const std::string& industry, int year, int quarter, int64_t time) const
{
    const int block = directory.findBlock (industry);
    if (block < 0)
        return {};
    const int firstQuarter = quarter == 0 ? 1 : quarter, lastQuarter = quarter == 0 ? 4 : quarter;
    std::vector<YearOnYear> list;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        if (wasPublished (companies, share, year, lastQuarter, time))
            list.push_back ({ .profit = companies.profitOf (share, year, firstQuarter, lastQuarter),
                              .before = companies.profitOf (share, year - 1, firstQuarter, lastQuarter) });
    }
    return list;
}

std::shared_ptr<v1::Financial> ShareFigures::financial (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? nullptr : companies.financial (*share, time);
}

// What a company cost on the day before `time`, also as a multiple of what it earned and owned, and on which day it was last traded.
Valuation ShareFigures::valuation (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return {};
    const int dayBefore = lastDayBefore (time);
    const auto bars = model.days (*share, dayBefore, dayBefore);
    if (bars.empty())
        return {};
    const double price = bars[0].units.priceToYuan (bars[0].lastPrice());                // that of the latest trade, which may be some days older
    const double value = price * model.totalShares (*share, dayBefore);
    const auto report = companies.latestReport (*share, time);
    const auto multipleOf = [&] (double figure) { return figure != 0 ? value / figure : 0; };
    return { .day = midnightOf (model.latestTradingDay (*share, dayBefore)), .price = price, .value = value,
             .pe = multipleOf (report.profitOfFourQuarters), .pb = multipleOf (report.equity) };
}

// By how many percent a share gained between two times. The price at the start is lowered by the dividends paid since.
double ShareFigures::change (const std::string& code, int64_t from, int64_t to) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return 0;
    const auto days = model.days (*share, std::max (0, lastDayBefore (from)), lastDayBefore (to), DailyModel::Content::closesOnly);
    double startPrice = days.empty() ? 0 : days[0].lastPrice();
    for (const auto& laterDay : days | std::views::drop (1))
        startPrice *= laterDay.exRightsFactor;
    return startPrice > 0 ? 100 * (days.back().lastPrice() / startPrice - 1) : 0;
}

int64_t ShareFigures::publishedOn (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? 0 : companies.publishedOn (*share, year, quarter);
}

// The price-earnings ratio of a share on the latest days before `time`.
std::vector<DayFigure> ShareFigures::priceEarningsBefore (int64_t time, const Share& share, int count) const
{
    const int lastDay = lastDayBefore (time), firstDay = firstDayOf (count, lastDay);
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, firstDay, lastDay, DailyModel::Content::closesOnly))
    {
        const auto timeOfReports = bar.day == lastDay ? time : midnightOf (bar.day);     // the last ratio counts all reports known at `time`
        addPriceEarnings (share, bar, timeOfReports, list);
    }
    return list;
}

std::vector<DayFigure> ShareFigures::priceEarnings (const std::string& code, int count, int64_t time) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? std::vector<DayFigure>() : priceEarningsBefore (time, *share, count);
}

std::vector<DayFigure> ShareFigures::medianPriceEarnings (const std::string& industry, int count, int64_t time) const
{
    return medianByDay (industry, [&] (const Share& share) { return priceEarningsBefore (time, share, count); });
}

// What foreign investors owned of a share at the end of each day.
std::vector<DayHolding> ShareFigures::northbound (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isInStockConnect)
        return {};
    const int yesterday = clock.present().day - 1, first = std::max (model.listedDay (*share), firstDayOf (mostDaysOfList, yesterday));
    const double circulatingShares = model.circulatingShares (*share, yesterday);
    std::vector<DayHolding> list;
    for (int day = first; day <= yesterday; ++day)
        list.push_back (holdingOn (*share, day, circulatingShares));
    return list;
}

// How many shares of a company foreign investors owned at the end of a day, also in percent. This is unknown before the company was listed.
// All days are computed with the same number of circulating shares, the latest one. Otherwise, new shares would look like purchases.
DayHolding ShareFigures::holdingOn (const Share& share, int day, double latestCirculatingShares) const
{
    if (day < model.listedDay (share))
        return { .percent = dvex::unknown };
    const double partHeld = buyers.northboundPart (share, day);
    return { .day = midnightOf (day), .shares = std::floor (partHeld * latestCirculatingShares), .percent = roundToHundredths (partHeld * 100) };
}

// What foreign investors own of a share, and how this has changed.
std::optional<HoldingFigures> ShareFigures::newestHolding (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const int yesterday = clock.present().day - 1;
    if (share == nullptr || ! share->isInStockConnect || yesterday < model.listedDay (*share))
        return std::nullopt;
    const double circulatingShares = model.circulatingShares (*share, yesterday);
    const auto newest = holdingOn (*share, yesterday, circulatingShares), dayBefore = holdingOn (*share, yesterday - 1, circulatingShares);
    HoldingFigures figures { .shares = newest.shares, .bought = newest.shares - dayBefore.shares, .percent = newest.percent };
    figures.percentOfAll = roundToHundredths (100 * newest.shares / model.totalShares (*share, yesterday));
    for (size_t i = 0; i < figures.changes.size(); ++i)
        figures.changes[i] = roundToHundredths (newest.percent - holdingOn (*share, yesterday - daysOfHoldingChanges[i], circulatingShares).percent);
    return figures;
}

// Makes up how many yuan investors owe that they borrowed to buy a share: 1.3 to 2.4 times what is usually traded of it in a day.
double ShareFigures::marginBalance (const Share& share, const DayBar& bar) const
{
    const double daysOfTrade = 1.3 + 1.1 * slowlyChangingFraction (model.seedOf (share), forMarginLoans, bar.day);
    return std::floor (DailyModel::usualTurnover (share) * daysOfTrade * share.usualValue());
}

// How many yuan investors owed for a share at the end of each day, from the first day on which it was traded.
std::vector<DayFigure> ShareFigures::debtByDay (const Share& share, int first, int last) const
{
    std::vector<DayFigure> debts;
    for (const auto& bar : model.days (share, first, last))
        if (bar.traded || ! debts.empty())               // a day without trade has the debt of the day before, if there is one
            debts.push_back ({ midnightOf (bar.day), bar.traded ? marginBalance (share, bar) : debts.back().value });
    return debts;
}

// How many yuan investors owed for a share at the end of each day, and by how much this had grown since the day before.
std::vector<DayMargin> ShareFigures::marginTrading (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return {};
    const int yesterday = clock.present().day - 1, firstDay = firstDayOf (days, yesterday);
    const auto debts = debtByDay (*share, std::max (0, firstDay - 1), yesterday);        // the first day is compared with the one before
    std::vector<DayMargin> list;
    for (size_t i = 1; i < debts.size(); ++i)
        list.push_back ({ debts[i].day, debts[i].value - debts[i - 1].value, debts[i].value });
    return list;
}

MarginFigures& MarginFigures::operator+= (const MarginFigures& other)
{
    for (const auto figure : { &MarginFigures::balance, &MarginFigures::bought, &MarginFigures::repaid, &MarginFigures::net5Days,
                               &MarginFigures::net10Days, &MarginFigures::net20Days, &MarginFigures::net30Days, &MarginFigures::shortBalance,
                               &MarginFigures::sold, &MarginFigures::covered, &MarginFigures::amount, &MarginFigures::volume })
        this->*figure += other.*figure;
    return *this;
}

// The latest 60 days of a share from its first trade on. A day without trade becomes a copy of the day before, but with nothing traded.
// Even the date is copied: what investors owe for a share is made up from the date, and must stay the same on a day without trade.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int last)
{
    auto bars = model.days (share, firstDayOf (60, last), last);
    bars.erase (bars.begin(), std::ranges::find_if (bars, &DayBar::traded));
    for (size_t i = 1; i < bars.size(); ++i)
        if (! bars[i].traded)
        {
            bars[i] = bars[i - 1];
            bars[i].lots = bars[i].amount = 0;
        }
    return bars;
}

// Makes up what investors traded with borrowed money and borrowed shares on the previous trading day, and what they owe.
std::optional<MarginFigures> ShareFigures::newestMargin (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return std::nullopt;
    const auto days = latestDays (model, *share, clock.present().day - 1);
    if (days.size() < 2)                                 // what investors owe is compared with the day before
        return std::nullopt;
    const auto random = randomBits (model.seedOf (*share), forMarginTrades, static_cast<uint64_t> (days.back().day));
    auto figures = borrowedMoney (*share, days, random);
    figures += borrowedShares (*share, days, randomBits (random));                       // with another random number
    return figures;
}

static const DayBar& barDaysAgo (size_t count, const std::vector<DayBar>& days) { return days[days.size() - 1 - std::min (count, days.size() - 1)]; }

// Makes up how many yuan investors borrowed and repaid on the last day to trade a share, and how their debt has grown.
MarginFigures ShareFigures::borrowedMoney (const Share& share, const std::vector<DayBar>& days, uint64_t random) const
{
    const double debt = marginBalance (share, days.back()), amount = days.back().units.amountToYuan (days.back().amount);
    const auto growthIn = [&] (size_t count) { return debt - marginBalance (share, barDaysAgo (count, days)); };
    const double borrowedAndRepaid = std::floor (amount * (0.03 + 0.05 * randomFraction (random)));    // both on the last day
    const double debtBefore = marginBalance (share, barDaysAgo (1, days));
    const double newDebt = std::max (debt - debtBefore, 0.0), settledDebt = std::max (debtBefore - debt, 0.0);
    return { .balance = debt, .bought = borrowedAndRepaid + newDebt, .repaid = borrowedAndRepaid + settledDebt,
             .net5Days = growthIn (5), .net10Days = growthIn (10), .net20Days = growthIn (20), .net30Days = growthIn (30), .amount = amount };
}

// Makes up how many borrowed shares investors owe at the end of a day.
static double sharesOwed (int day, double circulatingShares, uint64_t seed)
{
    return sharesPerLot * std::floor (circulatingShares * mostLotsOwedPerShare * slowlyChangingFraction (seed, forShortSales, day));
}

// Makes up how many borrowed shares investors sold and returned on the last day, and what they owe.
MarginFigures ShareFigures::borrowedShares (const Share& share, const std::vector<DayBar>& days, uint64_t random) const
{
    const auto &today = days.back(), &dayBefore = barDaysAgo (1, days);
    const double circulatingShares = model.circulatingShares (share, today.day);
    const double owed = sharesOwed (today.day, circulatingShares, model.seedOf (share));
    const double owedBefore = sharesOwed (dayBefore.day, circulatingShares, model.seedOf (share));
    const double soldButNotReturned = std::max (owed - owedBefore, 0.0), returnedFromEarlierSales = std::max (owedBefore - owed, 0.0);
    const double volume = static_cast<double> (today.units.lotsToShares (today.lots));
    const double mostLots = volume * 0.00002;            // 0.2% of all shares traded, in lots of 100
    const double soldAndReturned = std::floor (mostLots * randomFraction (random)) * sharesPerLot;    // whole lots, both on the last day
    return { .shortBalance = std::floor (owed * today.units.priceToYuan (today.close)),
             .sold = soldAndReturned + soldButNotReturned, .covered = soldAndReturned + returnedFromEarlierSales, .volume = volume };
}

// What a company reported a year earlier on the quarter of its latest report; null if it hasn't published anything.
std::shared_ptr<v1::Financial> ShareFigures::yearBefore (const std::string& code) const
{
    const auto latest = reports (code, clock.now(), 1);
    return latest.empty() ? nullptr : ofQuarter (code, latest[0].year - 1, latest[0].quarter);
}

// Profit and income of the latest years whose annual report is out, oldest first.
std::vector<YearFigures> ShareFigures::yearlyResults (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare() || share->scenario == Scenario::newcomer)
        return {};
    const auto now = clock.now();
    std::vector<YearFigures> list;
    for (int year = yearOf (now) - mostYearsOfList; year < yearOf (now); ++year)
    {
        const auto published = companies.publishedOn (*share, year, 4);    // the report on the fourth quarter is the annual one
        if (published > now)
            continue;
        const auto report = companies.latestReport (*share, published);
        list.push_back ({ timeOfDate (year, 12, 31), published, report.profitYearToDate, report.incomeYearToDate });
    }
    return list;
}

// Makes up what analysts expected of the year after a company's annual report.
void ShareFigures::addForecasts (const Share& share, const YearFigures& report, std::vector<YearFigures>& list) const
{
    const int nextYear = yearOf (report.lastDay) + 1, firstQuarter = 1, lastQuarter = 4;
    const double simulatedProfit = companies.profitOf (share, nextYear, firstQuarter, lastQuarter);
    for (const auto occasion : occasions)
    {
        const auto numberOfForecast = static_cast<uint64_t> (nextYear) * occasions.size() + occasion;    // different for each forecast
        const auto random = randomBits (share.key, forForecasts, numberOfForecast);
        const auto day = dayOfForecast (occasion, share, report.published, random);
        if (day > clock.now())
            continue;
        const double profit = std::floor (simulatedProfit * (1 + 0.04 * randomNormal (random)));
        list.push_back ({ .lastDay = report.lastDay,     // of the reported year, on which the forecast builds
                          .published = day, .profit = profit, .income = expectedIncome (report, profit) });
    }
}

// What analysts expected of each of the latest years. Some companies are followed by no analyst.
std::vector<YearFigures> ShareFigures::forecasts (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isForecast)
        return {};
    std::vector<YearFigures> list;
    for (const auto& results : yearlyResults (code))
        addForecasts (*share, results, list);
    return list;
}

static int makeUpInstitution (uint64_t random) { return random % 40 == 1 ? institutions[(random >> 16) % institutions.size()] : 0; }
static int makeUpMarginBuyers (const Share& share, uint64_t random) { return share.isOnMarginList && random % 60 == 0 ? marginBuyers : 0; }

// Invents which kinds of buyers a share had on a day, as a sum of flags.
int ShareFigures::kindsOfBuyers (const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return 0;
    const auto random = randomBits (model.seedOf (share), forKindsOfBuyers, static_cast<uint64_t> (bar.day));
    return buyers.flagsOf (share, bar, time) | makeUpInstitution (random) | makeUpMarginBuyers (share, random);
}

// The days before today on which funds, executives or other special buyers bought a share, as far as known by now. B shares have no such figures.
std::vector<DayBuyers> ShareFigures::buyersByDay (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare())
        return {};
    const auto present = clock.present();
    const int last = present.day - 1;
    std::vector<DayBuyers> list;
    for (const auto& bar : model.days (*share, firstDayOf (days, last), last))
        if (const int flags = kindsOfBuyers (*share, bar, present.time); flags != 0)
            list.push_back ({ midnightOf (bar.day), flags });
    return list;
}

// Which kinds of buyers a share has on the present day. Nothing is known of B shares.
DayBuyers ShareFigures::buyersOfToday (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare())
        return {};
    const auto present = clock.present();
    const auto bars = model.days (*share, present.day, present.day);
    return bars.empty() ? DayBuyers() : DayBuyers { midnightOf (present.day), kindsOfBuyers (*share, bars[0], present.time) };
}
} // namespace market
