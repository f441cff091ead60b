#include "ShareFigures.h"

#include <algorithm>
#include <cmath>

#include "Averages.h"
#include "Calendar.h"
#include "Clock.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int mostDays = 800, mostYears = 6;              // lists don't go further back
enum Subject : uint64_t { marginPart = 0xd2, forecastError = 0xd4, publishedKinds = 0xd5, shortPart = 0xda, marginTrades = 0xdb };

enum BuyerFlag { funds = 1, privateFunds = 2, foreigners = 4, socialSecurity = 8, insurers = 16, marginBuyers = 512 };
constexpr std::array institutions { funds, privateFunds, foreigners, socialSecurity, insurers };

double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }

enum Occasion : uint64_t { annualReport, summer, autumn, weeksLater };                    // when analysts write what they expect of a year

// Makes up the earliest day on which analysts write what they expect of a year. `annualReportOut` is the day of the report on the year before. Some
// weeks later, they write again, but not before another report that they await.
int64_t earliestForecast (Occasion occasion, int64_t annualReportOut, int64_t awaitedReport, int year, uint64_t random)
{
    const auto randomBelow = [&] (uint64_t count) { return static_cast<int> ((random >> 8) % count); };
    if (occasion == annualReport)
        return annualReportOut + secondsPerDay;
    if (occasion == weeksLater)
        return std::max (annualReportOut + (10 + randomBelow (20)) * secondsPerDay, awaitedReport + secondsPerDay);
    if (occasion == summer)
        return timeOfDate (year, 8, 20 + randomBelow (8));
    return timeOfDate (year, 11, 5 + randomBelow (8));   // in autumn
}

// Makes up the income that analysts expect along with a profit: it grows by 60 percent of what the profit grows by. Where a loss follows a profit, or
// a profit a loss, only their sizes are compared.
double expectedIncome (const YearFigures& yearBefore, double expectedProfit)
{
    const bool turns = (expectedProfit > 0) != (yearBefore.profit > 0);
    const double growthOfProfit = turns ? std::abs (expectedProfit / yearBefore.profit) - 1
                                        : (expectedProfit - yearBefore.profit) / std::abs (yearBefore.profit);
    return std::floor (yearBefore.income * (1 + 0.6 * growthOfProfit));
}
}

ShareFigures::ShareFigures (const Directory& d, const DailyModel& m, const Company& c, const Buyers& b, const Clock& k)
    : directory (d), model (m), company (c), buyers (b), clock (k) {}

int ShareFigures::lastFinishedDay() const
{
    const auto present = clock.present();
    return present.time - present.midnight >= clock_times::close ? present.day : present.day - 1;
}

// The first of the latest `count` days up to `last`.
static int firstDayOf (int count, int last) { return std::max (0, last - std::min (count, mostDays) + 1); }

// The price of a company as a multiple of its profit of four quarters, by the latest report at a time. 0: nothing was published yet.
double ShareFigures::priceEarningsAt (double price, const Share& share, int day, int64_t time) const
{
    const double profit = company.latestReport (share, time).profitOfFourQuarters;
    return profit != 0 ? price * model.totalShares (share, day) / profit : 0;
}

// The ratio of price to earnings on each day from `first` to `last`, the latest day that is over. For the running day, charts multiply the last ratio
// by the change of the price. So the last ratio already counts a report, new shares or a dividend of this morning.
std::vector<DayFigure> ShareFigures::priceEarningsOf (const Share& share, int first, int last) const
{
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, first, clock.present().day))
    {
        const bool isRunningDay = bar.day > last;
        const double price = bar.scale.price (isRunningDay ? bar.previousClose : bar.lastPrice());
        const double ratio = priceEarningsAt (price, share, bar.day, midnightOf (bar.day));
        if (ratio == 0)                                  // the company hasn't published anything yet
            continue;
        if (! isRunningDay)
            list.push_back ({ midnightOf (bar.day), ratio });
        else if (! list.empty())
            list.back().value = ratio;                   // takes the place of the ratio of the day before
    }
    return list;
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

// The median of the companies' price-earnings ratios on each day. Companies that lose money don't count. `ratiosOf` gives those of one company.
template <typename RatiosOf>
std::vector<DayFigure> ShareFigures::medianByDay (const std::string& industry, int first, int last, const RatiosOf& ratiosOf) const
{
    const int block = directory.findBlock (industry);
    if (block < 0 || last < first)
        return {};
    std::vector<std::vector<double>> ratiosByDay (static_cast<size_t> (last - first + 1));
    for (const int number : directory.memberShares (block))
        for (const auto& [day, ratio] : ratiosOf (directory.shares()[static_cast<size_t> (number)]))
            if (ratio > 0)
                ratiosByDay[static_cast<size_t> (tradingDayNumber (day) - first)].push_back (ratio);
    std::vector<DayFigure> medians;
    for (int day = first; day <= last; ++day)
        if (auto& ratios = ratiosByDay[static_cast<size_t> (day - first)]; ! ratios.empty())
            medians.push_back ({ midnightOf (day), medianOf (std::move (ratios)) });
    return medians;
}

std::vector<DayFigure> ShareFigures::medianPriceEarnings (const std::string& industry, int count) const
{
    const int last = lastFinishedDay(), first = firstDayOf (count, last);
    return medianByDay (industry, first, last, [&] (const Share& share) { return priceEarningsOf (share, first, last); });
}

static int lastDayBefore (int64_t time) { return tradingDayNumber (beijingMidnight (time) - 1); }        // a trading day, before the day of `time`

// The latest reports that a company had published at a time, newest first.
std::vector<Report> ShareFigures::reports (const std::string& code, int64_t time, size_t count) const
{
    std::vector<Report> list;
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return list;
    auto report = company.latestReport (*share, time);
    while (report.quarter > 0 && list.size() < count)
    {
        list.push_back (report);
        const auto published = company.publishedOn (*share, report.year, report.quarter);
        report = company.latestReport (*share, published - 1);           // the report before
    }
    return list;
}

// What a company earned in some quarters of a year, from the first to the last.
static double profitOfQuarters (const Company& company, const Share& share, int year, int first, int last)
{
    double profit = 0;
    for (int quarter = first; quarter <= last; ++quarter)
        profit += company.quarterProfit (share, year, quarter);
    return profit;
}

// Whether a company had published its report on a quarter by a time. Newcomers were listed only lately, and have published nothing yet.
static bool wasPublished (const Company& company, const Share& share, int year, int quarter, int64_t time)
{
    return share.scenario != Scenario::newcomer && company.publishedOn (share, year, quarter) <= time;
}

// What each company of an industry earned in a quarter, and a year earlier, if this was published by `time`. `quarter` 0 is the whole year.
std::vector<YearOnYear> ShareFigures::profits (const std::string& industry, int year, int quarter, int64_t time) const
{
    const int block = directory.findBlock (industry);
    if (block < 0)
        return {};
    const bool isWholeYear = quarter == 0;
    const int firstQuarter = isWholeYear ? 1 : quarter, lastQuarter = isWholeYear ? 4 : quarter;
    std::vector<YearOnYear> list;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        if (wasPublished (company, share, year, lastQuarter, time))
            list.push_back ({ .profit = profitOfQuarters (company, share, year, firstQuarter, lastQuarter),
                              .before = profitOfQuarters (company, share, year - 1, firstQuarter, lastQuarter) });
    }
    return list;
}

std::shared_ptr<v1::Financial> ShareFigures::financial (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? nullptr : company.financial (*share, time);
}

// What a company cost at the close before the day of `time`, compared with what it earned and owned by the reports known at `time`.
Valuation ShareFigures::valuation (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return {};
    const int lastDay = lastDayBefore (time);
    const auto bars = model.days (*share, lastDay, lastDay);
    if (bars.empty())                                    // the share wasn't listed yet
        return {};
    const auto& bar = bars[0];
    const auto report = company.latestReport (*share, time);
    const double price = bar.scale.price (bar.lastPrice()), value = price * model.totalShares (*share, bar.day);
    return { .day = midnightOf (model.latestTradingDay (*share, lastDay)), .price = price, .value = value,
             .pe = report.profitOfFourQuarters != 0 ? value / report.profitOfFourQuarters : 0,
             .pb = report.equity > 0 ? value / report.equity : 0 };
}

// How far a share moved for its holders, who also get dividends and new shares, in percent: from the close before one day to that before another.
double ShareFigures::change (const std::string& code, int64_t from, int64_t time) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return 0;
    const auto bars = model.days (*share, std::max (0, lastDayBefore (from)), lastDayBefore (time), DailyModel::Content::closesOnly);
    double comparablePrice = bars.empty() ? 0 : bars[0].lastPrice();     // the first close, lowered as the price falls on ex-rights days
    for (size_t i = 1; i < bars.size(); ++i)
        comparablePrice *= bars[i].exRightsFactor;
    return comparablePrice > 0 ? 100 * (bars.back().lastPrice() / comparablePrice - 1) : 0;
}

int64_t ShareFigures::publishedOn (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? 0 : company.publishedOn (*share, year, quarter);
}

// The ratio of price to earnings on the latest `count` days before the day of `time`. Reports that came out since count for the last of these days.
std::vector<DayFigure> ShareFigures::priceEarningsBefore (int64_t time, const Share& share, int count) const
{
    const int last = lastDayBefore (time);
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, firstDayOf (count, last), last, DailyModel::Content::closesOnly))
    {
        const auto timeOfReports = bar.day == last ? time : midnightOf (bar.day);
        const double ratio = priceEarningsAt (bar.scale.price (bar.lastPrice()), share, bar.day, timeOfReports);
        if (ratio != 0)
            list.push_back ({ midnightOf (bar.day), ratio });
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
    const int last = lastDayBefore (time);
    return medianByDay (industry, firstDayOf (count, last), last, [&] (const Share& share) { return priceEarningsBefore (time, share, count); });
}

// What foreign investors held of a share through Stock Connect on each day. It is published the next morning.
std::vector<DayHolding> ShareFigures::northbound (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isInStockConnect)
        return {};
    const int lastPublished = clock.present().day - 1;
    const double circulatingToday = model.circulatingShares (*share, lastPublished);
    std::vector<DayHolding> list;
    for (int day = std::max (model.listedDay (*share), firstDayOf (mostDays, lastPublished)); day <= lastPublished; ++day)
        list.push_back (holdingOn (*share, day, circulatingToday));
    return list;
}

// How much of a company foreign investors held at the end of a day: a percentage, and the shares that this would be today. The company may have given
// its holders new shares since, which would otherwise look like purchases.
DayHolding ShareFigures::holdingOn (const Share& share, int day, double circulatingToday) const
{
    const double partHeld = buyers.northboundPart (share, day);
    return { midnightOf (day), std::floor (partHeld * circulatingToday), roundToHundredths (partHeld * 100) };
}

// What foreign investors held of a share through Stock Connect on the latest day that is published, and how this has changed.
std::optional<HoldingFigures> ShareFigures::newestHolding (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const int lastPublished = clock.present().day - 1;
    if (share == nullptr || ! share->isInStockConnect || lastPublished < model.listedDay (*share))
        return std::nullopt;
    const int firstDay = model.listedDay (*share);
    const double circulating = model.circulatingShares (*share, lastPublished);
    const auto newest = holdingOn (*share, lastPublished, circulating);
    const double sharesDayBefore = lastPublished > firstDay ? holdingOn (*share, lastPublished - 1, circulating).shares : 0;
    HoldingFigures figures { .shares = newest.shares, .bought = newest.shares - sharesDayBefore, .ratio = newest.percent,
                             .ratioOfAll = roundToHundredths (100 * newest.shares / model.totalShares (*share, lastPublished)) };
    for (size_t i = 0; i < holdingPeriods.size(); ++i)   // 1, 5, 10, 20 and 30 days
    {
        const int day = lastPublished - holdingPeriods[i];
        const bool wasListed = day >= firstDay;
        figures.changes[i] = wasListed ? roundToHundredths (newest.percent - holdingOn (*share, day, circulating).percent) : dvex::unknown;
    }
    return figures;
}

// Makes up how many yuan investors owe that they borrowed to buy a share: 1.3 to 2.4 times what is usually traded of it in a day.
double ShareFigures::marginBalance (const Share& share, const DayBar& bar) const
{
    const double daysOfTrade = 1.3 + 1.1 * slowlyChangingFraction (model.seedOf (share), marginPart, bar.day);
    return std::floor (DailyModel::usualTurnover (share) * daysOfTrade * share.usualValue());
}

// How many yuan investors had borrowed at the end of each day to buy a share, and by how much that had changed since the day before.
std::vector<DayMargin> ShareFigures::marginTrading (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return {};
    const int last = clock.present().day - 1, first = firstDayOf (days, last);
    std::vector<DayMargin> list;
    double balance = 0;                                  // 0: there was no day with trade yet
    for (const auto& bar : model.days (*share, std::max (0, first - 1), last))               // the day before shows how the first one changed
    {
        const double balanceBefore = balance;
        if (bar.traded)                                  // while a share is suspended, nobody borrows or repays
            balance = marginBalance (*share, bar);
        if (balanceBefore > 0)
            list.push_back ({ midnightOf (bar.day), balance - balanceBefore, balance });
    }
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

// The latest days of a share up to `last`. Nobody borrows or repays during a suspension: its days are given like the day before, but without trade.
static std::vector<DayBar> daysOfMargin (const DailyModel& model, const Share& share, int last)
{
    constexpr int daysEnough = 60;                       // thirty days, and the last trade before a suspension
    auto bars = model.days (share, std::max (0, last - daysEnough + 1), last);
    bars.erase (bars.begin(), std::ranges::find_if (bars, &DayBar::traded));
    for (size_t i = 1; i < bars.size(); ++i)
        if (! bars[i].traded)
        {
            bars[i] = bars[i - 1];
            bars[i].lots = bars[i].amount = 0;
        }
    return bars;
}

// Makes up how many yuan investors borrowed on the last day to buy a share, and how many they repaid. The difference is what their debt has grown by.
static void addBorrowedMoney (double growthOfDebt, uint64_t random, MarginFigures& figures)
{
    const double partOfTrade = 0.03 + 0.05 * randomFraction (random);    // 3 to 8 percent of all trade is bought on margin, and as much repaid
    const double boughtAndRepaid = std::floor (figures.amount * partOfTrade);
    figures.bought = boughtAndRepaid + std::max (growthOfDebt, 0.0);
    figures.repaid = boughtAndRepaid + std::max (-growthOfDebt, 0.0);
}

// Makes up what investors traded with borrowed money ("on margin") and with borrowed shares on the latest day that is over, and what they owe since.
std::optional<MarginFigures> ShareFigures::newestMargin (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return std::nullopt;
    const auto bars = daysOfMargin (model, *share, clock.present().day - 1);
    if (bars.size() < 2)
        return std::nullopt;
    const auto &lastDay = bars.back(), &dayBefore = bars[bars.size() - 2];
    auto figures = borrowedMoney (*share, bars);
    figures.amount = lastDay.scale.yuan (lastDay.amount);
    figures.volume = static_cast<double> (lastDay.scale.shares (lastDay.lots));
    const double growthOfDebt = figures.balance - marginBalance (*share, dayBefore);
    const auto random = randomBits (model.seedOf (*share), marginTrades, static_cast<uint64_t> (lastDay.day));
    addBorrowedMoney (growthOfDebt, random, figures);
    addBorrowedShares (*share, dayBefore.day, lastDay, randomBits (random), figures);
    return figures;
}

// How many yuan investors owe that they borrowed to buy a share, and by how much this has grown in the latest 5, 10, 20 and 30 of these days.
MarginFigures ShareFigures::borrowedMoney (const Share& share, const std::vector<DayBar>& bars) const
{
    const double balance = marginBalance (share, bars.back());
    const auto increaseIn = [&] (size_t days)
    {
        const size_t daysKnown = std::min (days, bars.size() - 1);       // fewer for a new share
        return balance - marginBalance (share, bars[bars.size() - 1 - daysKnown]);
    };
    return { .balance = balance, .net5Days = increaseIn (5), .net10Days = increaseIn (10), .net20Days = increaseIn (20), .net30Days = increaseIn (30) };
}

// Makes up how many borrowed shares investors sold on the last day, and how many they bought back ("covered") and returned. The difference is what
// their debt in shares has grown by since the day before.
void ShareFigures::addBorrowedShares (const Share& share, int dayBefore, const DayBar& lastDay, uint64_t random, MarginFigures& figures) const
{
    const double mostLots = model.circulatingShares (share, lastDay.day) * 4e-6;         // of 100 shares: 0.04 percent of the company
    const auto owedOn = [&] (int day) { return 100 * std::floor (mostLots * slowlyChangingFraction (model.seedOf (share), shortPart, day)); };
    const double sharesOwed = owedOn (lastDay.day), increase = sharesOwed - owedOn (dayBefore);
    const double mostLotsCovered = figures.volume * 2e-5;                                // 0.2 percent of all trade
    const double soldAndCovered = 100 * std::floor (mostLotsCovered * randomFraction (random));
    figures.sold = soldAndCovered + std::max (increase, 0.0);
    figures.covered = soldAndCovered + std::max (-increase, 0.0);
    figures.shortBalance = std::floor (sharesOwed * lastDay.scale.price (lastDay.close));
}

// What a company reported a year earlier on the quarter of its latest report; null if it hasn't published anything.
std::shared_ptr<v1::Financial> ShareFigures::yearBefore (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return nullptr;
    const auto latest = company.latestReport (*share, clock.now());
    return latest.quarter > 0 ? ofQuarter (code, latest.year - 1, latest.quarter) : nullptr;
}

// Profit and income of the latest years whose annual report is out, oldest first.
std::vector<YearFigures> ShareFigures::yearlyResults (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare() || share->scenario == Scenario::newcomer)
        return {};
    const auto now = clock.now();
    std::vector<YearFigures> list;
    for (int year = yearOf (now) - mostYears; year < yearOf (now); ++year)
    {
        const auto published = company.publishedOn (*share, year, 4);    // the report on the fourth quarter is the annual one
        if (published > now)
            continue;
        const auto report = company.latestReport (*share, published);
        list.push_back ({ timeOfDate (year, 12, 31), published, report.profitYearToDate, report.incomeYearToDate });
    }
    return list;
}

// Makes up what analysts have written so far about the year after `yearBefore`, and lists it under `yearBefore`. About a company that loses money in
// some years, they always write after its report on the first quarter only: otherwise, their silence would tell of a loss.
void ShareFigures::addForecasts (const Share& share, const YearFigures& yearBefore, std::vector<YearFigures>& list) const
{
    const int year = yearOf (yearBefore.year) + 1;
    const auto awaitedReport = share.mayLoseSomeYears ? company.publishedOn (share, year, 1) : 0;        // 0: they don't wait
    const double profit = profitOfQuarters (company, share, year, 1, 4); // what the company will earn: forecasts come near it
    for (const auto occasion : { annualReport, weeksLater, summer, autumn })
    {
        const auto random = randomBits (share.key, forecastError, static_cast<uint64_t> (year) * 4 + occasion);
        const auto earliest = earliestForecast (occasion, yearBefore.published, awaitedReport, year, random);
        const auto published = midnightOf (firstTradingDayFrom (earliest));
        const bool isTooEarly = published <= awaitedReport, isStillToCome = published > clock.now();
        const bool isLeftOut = occasion == autumn && random % 2 != 0;    // in half of all autumns, nobody writes
        if (isTooEarly || isStillToCome || isLeftOut)
            continue;
        const double error = 0.04 * randomNormal (random), expectedProfit = std::floor (profit * (1 + error));
        list.push_back ({ yearBefore.year, published, expectedProfit, expectedIncome (yearBefore, expectedProfit) });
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

// Which kinds of buyers a share had on a day, as far as this is published at a time: a sum of flags. Makes up that investors bought on margin on one
// day in 60, and some institution on one day in 40.
int ShareFigures::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return 0;
    int flags = buyers.flagsOf (share, bar, time);
    const auto random = randomBits (model.seedOf (share), publishedKinds, static_cast<uint64_t> (bar.day));
    const bool hasMarginBuyers = share.isOnMarginList && random % 60 == 0, hasInstitution = random % 40 == 1;
    if (hasMarginBuyers)
        flags |= marginBuyers;
    if (hasInstitution)
        flags |= institutions[(random >> 16) % institutions.size()];       // funds, insurers or others
    return flags;
}

// The latest days on which some kind of buyer bought a share, without the present day.
std::vector<DayBuyers> ShareFigures::buyersByDay (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare())
        return {};
    const auto present = clock.present();
    const int last = present.day - 1;
    std::vector<DayBuyers> list;
    for (const auto& bar : model.days (*share, firstDayOf (days, last), last))
        if (const int flags = flagsOf (*share, bar, present.time); flags != 0)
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
    return bars.empty() ? DayBuyers() : DayBuyers { midnightOf (present.day), flagsOf (*share, bars[0], present.time) };
}
} // namespace market
