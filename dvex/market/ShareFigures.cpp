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

int64_t tradingDayFrom (int64_t time) { return midnightOf (firstTradingDayFrom (time)); }

// Analysts are careful with a company that may lose money: they wait for its report on the first quarter. Tells when
// they write a forecast that is usually written on `usualDay`, if they still do.
int64_t dayOfCarefulForecast (Occasion occasion, const Share& share, int year, int64_t usualDay)
{
    constexpr int firstQuarter = 1;
    const auto dayAfterReport = Company::publishedOn (share, year, firstQuarter) + secondsPerDay;
    if (usualDay >= dayAfterReport)
        return usualDay;

    const bool isPostponed = occasion == weeksLater;
    return isPostponed ? tradingDayFrom (dayAfterReport) : never;
}

// Makes up on which trading day analysts write what they expect a company to earn. They do so on up to four occasions
// in a year, which begin with the company's annual report.
int64_t dayOfForecast (Occasion occasion, const Share& share, int64_t reportDay, uint64_t random)
{
    // Only half of the forecasts in autumn are written.
    if (occasion == autumn && random % 2 != 0)
        return never;

    const auto usualDay = tradingDayFrom (usualDayOfForecast (occasion, reportDay, random));

    // If a company may lose money, analysts wait for its report on the first quarter before they write a forecast.
    return share.mayLoseSomeYears ? dayOfCarefulForecast (occasion, share, yearOf (reportDay), usualDay) : usualDay;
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

// Finds the price-earnings ratio of a share on each day from `first` to `lastFinished`, the latest day whose trade is
// over. The ratio is the price of all shares as a multiple of what the company earned in four quarters.
std::vector<DayFigure> ShareFigures::priceEarningsOf (const Share& share, int first, int lastFinished) const
{
    const auto daysUntilToday = model.days (share, first, clock.present().day);
    std::vector<DayFigure> ratios;
    for (const auto& day : daysUntilToday)
        if (day.day <= lastFinished)
            addPriceEarnings (share, day, midnightOf (day.day), ratios);

    // While today's trade isn't over, the list ends with yesterday. Charts then estimate today's ratio from
    // yesterday's, so yesterday's ratio must be computed with the newest profit, even if the company published it only
    // this morning.
    const bool endsWithYesterday = ! ratios.empty() && daysUntilToday.back().day > lastFinished;
    if (endsWithYesterday)
        useNewestProfit (share, daysUntilToday.back(), ratios.back());
    return ratios;
}

// Charts estimate today's ratio from yesterday's. So if the company has published a new profit since yesterday, the
// ratio of yesterday is computed from the new profit.
void ShareFigures::useNewestProfit (const Share& share, const DayBar& today, DayFigure& yesterday) const
{
    const double ratio = ratioBeforeOpening (share, today);
    if (ratio != 0)
        yesterday.value = ratio;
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

// Finds what all shares of a company together cost on the trading day before `time`. This is also given as a multiple
// of what the company earned in four quarters (`pe`), and of its equity: what it owns, less its debts (`pb`).
Valuation ShareFigures::valuation (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return {};
    const int dayBefore = lastDayBefore (time);
    const auto bars = model.days (*share, dayBefore, dayBefore);
    if (bars.empty())
        return {};

    // If the share wasn't traded on that day, its last price is some days older.
    const double price = bars[0].units.priceToYuan (bars[0].lastPrice());
    const double value = price * model.totalShares (*share, dayBefore);

    // A figure is 0 if the company has published no report yet.
    const auto report = companies.latestReport (*share, time);
    const auto multipleOf = [&] (double figure) { return figure != 0 ? value / figure : 0; };

    // `day` is the day of this price.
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

// Finds the price-earnings ratio of a share on the latest `count` trading days before `time`. The ratio is the price of
// all shares as a multiple of what the company earned in four quarters.
std::vector<DayFigure> ShareFigures::priceEarningsBefore (int64_t time, const Share& share, int count) const
{
    const int lastDay = lastDayBefore (time), firstDay = firstDayOf (count, lastDay);
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, firstDay, lastDay, DailyModel::Content::closesOnly))
    {
        // The ratio of a day counts the reports that were published by its beginning. Only the last ratio also counts
        // newer reports, up to `time`.
        const auto timeOfReports = bar.day == lastDay ? time : midnightOf (bar.day);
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

// Finds how much of a company foreign investors owned at the end of each day until yesterday. They buy through Hong
// Kong, from where their money goes north ("northbound"), and only the shares of a list, Stock Connect.
std::vector<DayHolding> ShareFigures::northbound (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isInStockConnect)
        return {};
    const int yesterday = clock.present().day - 1;
    const int firstDay = std::max (model.listedDay (*share), firstDayOf (mostDaysOfList, yesterday));

    // Foreign investors own a part of the circulating shares (those that can be traded), such as 2%. For every day,
    // this part is multiplied by yesterday's number of shares. Otherwise, if a company gave each owner a second share
    // for free, foreign investors would seem to have bought many.
    const double circulatingShares = model.circulatingShares (*share, yesterday);
    std::vector<DayHolding> list;
    for (int day = firstDay; day <= yesterday; ++day)
        list.push_back (holdingOn (*share, day, circulatingShares));
    return list;
}

// Finds how many shares of a company foreign investors owned at the end of a day, and how many percent this was of its
// circulating shares (those that can be traded). A company may give new shares to all its owners. So that these don't
// look like purchases, all days are computed with the number of circulating shares that there are now.
DayHolding ShareFigures::holdingOn (const Share& share, int day, double latestCirculatingShares) const
{
    // Before its first day at the exchange, nobody could buy the share: the percentage is unknown (NaN).
    if (day < model.listedDay (share))
        return { .percent = dvex::unknown };
    const double partHeld = buyers.northboundPart (share, day);
    return { .day = midnightOf (day), .shares = std::floor (partHeld * latestCirculatingShares), .percent = roundToHundredths (partHeld * 100) };
}

// Finds how much of a company foreign investors owned at the end of yesterday, and how this has changed within some
// days. They may only buy the shares of a list, Stock Connect.
std::optional<HoldingFigures> ShareFigures::newestHolding (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const int yesterday = clock.present().day - 1;
    if (share == nullptr || ! share->isInStockConnect || yesterday < model.listedDay (*share))
        return std::nullopt;

    // Foreign investors own a part of the circulating shares (those that can be traded), such as 2%. For every day,
    // this part is multiplied by yesterday's number of shares. Otherwise, if a company gave each owner a second share
    // for free, foreign investors would seem to have bought many.
    const double circulatingShares = model.circulatingShares (*share, yesterday);
    const auto newest = holdingOn (*share, yesterday, circulatingShares);
    const auto dayBefore = holdingOn (*share, yesterday - 1, circulatingShares);
    HoldingFigures figures { .shares = newest.shares, .bought = newest.shares - dayBefore.shares, .percent = newest.percent };
    figures.percentOfAll = roundToHundredths (100 * newest.shares / model.totalShares (*share, yesterday));

    // A change from 3 to 5 percent is 2. If the share wasn't at the exchange yet on the earlier day, holdingOn() gives
    // NaN as the earlier percentage, and the change is NaN, too.
    for (size_t i = 0; i < figures.changes.size(); ++i)
    {
        const auto earlier = holdingOn (*share, yesterday - daysOfHoldingChanges[i], circulatingShares);
        figures.changes[i] = roundToHundredths (newest.percent - earlier.percent);
    }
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

// Margin trading means to buy a share with borrowed money. Finds how many yuan investors owed for this at the end of
// each of the latest days, and by how much their debt had grown since the day before.
std::vector<DayMargin> ShareFigures::marginTrading (const std::string& code, int days) const
{
    // Only the shares of the margin list can be bought with borrowed money.
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return {};

    // Each day is compared with the one before, so one more day is needed.
    const int yesterday = clock.present().day - 1, firstDay = firstDayOf (days, yesterday), dayBefore = std::max (0, firstDay - 1);
    const auto debts = debtByDay (*share, dayBefore, yesterday);
    std::vector<DayMargin> list;
    for (size_t i = 1; i < debts.size(); ++i)
        list.push_back ({ .day = debts[i].day, .netBuying = debts[i].value - debts[i - 1].value, .balance = debts[i].value });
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

// A day on which a share isn't traded. It repeats the day before, so that the debts made up from it stay the same.
static DayBar dayWithoutTrade (DayBar dayBefore)
{
    dayBefore.lots = dayBefore.amount = 0;
    return dayBefore;
}

// Gets the latest 60 days of a share up to `last`, without those before its first trade.
static std::vector<DayBar> latestDays (const DailyModel& model, const Share& share, int last)
{
    auto days = model.days (share, firstDayOf (60, last), last);
    days.erase (days.begin(), std::ranges::find_if (days, &DayBar::traded));
    for (size_t i = 1; i < days.size(); ++i)
        if (! days[i].traded)
            days[i] = dayWithoutTrade (days[i - 1]);
    return days;
}

// Makes up how much investors traded of a share yesterday with borrowed money and with borrowed shares, and what they
// owe. Whoever expects the price to fall borrows shares and sells them, to buy them back for less.
std::optional<MarginFigures> ShareFigures::newestMargin (const std::string& code) const
{
    // Only the shares of the margin list can be traded in this way.
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return std::nullopt;

    // What investors owe is compared with the day before, so at least two days are needed.
    const int yesterday = clock.present().day - 1;
    const auto days = latestDays (model, *share, yesterday);
    if (days.size() < 2)
        return std::nullopt;
    const auto random = randomBits (model.seedOf (*share), forMarginTrades, static_cast<uint64_t> (days.back().day));

    // Each of the two functions fills in its own figures, and leaves the others at 0: the sum has all of them.
    auto figures = borrowedMoney (*share, days, random);
    const auto otherRandom = randomBits (random);
    figures += borrowedShares (*share, days, otherRandom);
    return figures;
}

static const DayBar& barDaysAgo (size_t count, const std::vector<DayBar>& days) { return days[days.size() - 1 - std::min (count, days.size() - 1)]; }

// Makes up how much money investors borrowed on the last of `days` to buy a share, how much they paid back, and how
// their debt has grown. All sums are in yuan.
MarginFigures ShareFigures::borrowedMoney (const Share& share, const std::vector<DayBar>& days, uint64_t random) const
{
    // The amount is what all buyers paid for the share on the last day, also with money of their own.
    const auto& lastDay = days.back();
    const double debt = marginBalance (share, lastDay), amount = lastDay.units.amountToYuan (lastDay.amount);

    // Of this, 3 to 8 percent was borrowed and paid back on the same day, which doesn't change the debt.
    const double borrowedAndRepaid = std::floor (amount * (0.03 + 0.05 * randomFraction (random)));

    // If the debt has grown since the day before, more was borrowed. If it has shrunk, more was paid back.
    const double debtBefore = marginBalance (share, barDaysAgo (1, days));
    const double newDebt = std::max (debt - debtBefore, 0.0), settledDebt = std::max (debtBefore - debt, 0.0);

    // Within some days, the debt may also have shrunk: then its growth is below 0.
    const auto growthIn = [&] (size_t dayCount) { return debt - marginBalance (share, barDaysAgo (dayCount, days)); };
    return { .balance = debt, .bought = borrowedAndRepaid + newDebt, .repaid = borrowedAndRepaid + settledDebt,
             .net5Days = growthIn (5), .net10Days = growthIn (10), .net20Days = growthIn (20), .net30Days = growthIn (30), .amount = amount };
}

// Makes up how many borrowed shares investors owe at the end of a day.
static double sharesOwed (int day, double circulatingShares, uint64_t seed)
{
    return sharesPerLot * std::floor (circulatingShares * mostLotsOwedPerShare * slowlyChangingFraction (seed, forShortSales, day));
}

// Makes up how many borrowed shares are both sold and returned on a day: up to 20 lots for each million traded shares.
static double sharesSoldAndReturned (double tradedShares, uint64_t random)
{
    constexpr double mostLotsPerTradedShare = 20.0 / 1000000;
    return std::floor (tradedShares * mostLotsPerTradedShare * randomFraction (random)) * sharesPerLot;
}

// Whoever expects a price to fall can borrow shares, sell them, and buy others later to return them. Makes up how many
// borrowed shares were sold and how many returned on the last of `days`, and the value of all that are still owed.
MarginFigures ShareFigures::borrowedShares (const Share& share, const std::vector<DayBar>& days, uint64_t random) const
{
    const auto &lastDay = days.back(), &dayBefore = barDaysAgo (1, days);
    const double circulatingShares = model.circulatingShares (share, lastDay.day);
    const double owed = sharesOwed (lastDay.day, circulatingShares, model.seedOf (share));
    const double owedBefore = sharesOwed (dayBefore.day, circulatingShares, model.seedOf (share));

    // If 500 shares are owed, and 300 were owed the day before, 200 more were sold than returned.
    const double moreSold = std::max (owed - owedBefore, 0.0), moreReturned = std::max (owedBefore - owed, 0.0);

    // Even if no more shares are owed than the day before, 100 may have been sold and 100 returned: `soldAndReturned`.
    const double tradedShares = static_cast<double> (lastDay.units.lotsToShares (lastDay.lots));
    const double soldAndReturned = sharesSoldAndReturned (tradedShares, random);
    return { .shortBalance = std::floor (owed * lastDay.units.priceToYuan (lastDay.close)),
             .sold = soldAndReturned + moreSold, .covered = soldAndReturned + moreReturned, .volume = tradedShares };
}

// What a company reported a year earlier on the quarter of its latest report; null if it hasn't published anything.
std::shared_ptr<v1::Financial> ShareFigures::yearBefore (const std::string& code) const
{
    const auto latest = reports (code, clock.now(), 1);
    return latest.empty() ? nullptr : ofQuarter (code, latest[0].year - 1, latest[0].quarter);
}

// What a company earned in each of the latest years, the oldest first. A year counts once its annual report is
// published. B shares, which are traded in foreign currency, have no such figures, nor have newcomers to the exchange.
std::vector<YearFigures> ShareFigures::yearlyResults (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare() || share->scenario == Scenario::newcomer)
        return {};
    const auto now = clock.now();
    std::vector<YearFigures> list;
    for (int year = yearOf (now) - mostYearsOfList; year < yearOf (now); ++year)
    {
        // The annual report is the one on the fourth quarter.
        constexpr int fourthQuarter = 4;
        const auto published = companies.publishedOn (*share, year, fourthQuarter);
        if (published > now)
            continue;

        // When it is published, it is the latest report, and its "year to date" is the whole year.
        const auto annualReport = companies.latestReport (*share, published);
        list.push_back ({ .lastDay = timeOfDate (year, 12, 31), .published = published,
                          .profit = annualReport.profitYearToDate, .income = annualReport.incomeYearToDate });
    }
    return list;
}

// Makes up what analysts expect a company to earn in the year after the reported one. They write this on several
// occasions, such as in summer. Each forecast is the profit that the simulation already knows, with a small error.
void ShareFigures::addForecasts (const Share& share, const YearFigures& annualReport, std::vector<YearFigures>& list) const
{
    const int nextYear = yearOf (annualReport.lastDay) + 1, firstQuarter = 1, lastQuarter = 4;
    const double simulatedProfit = companies.profitOf (share, nextYear, firstQuarter, lastQuarter);
    for (const auto occasion : occasions)
    {
        // Each forecast has a number of its own. The random bits follow from it, so they are the same at every call.
        const auto numberOfForecast = static_cast<uint64_t> (nextYear) * occasions.size() + occasion;
        const auto random = randomBits (share.key, forForecasts, numberOfForecast);

        // Leave out forecasts that aren't written by now.
        const auto dayOfWriting = dayOfForecast (occasion, share, annualReport.published, random);
        if (dayOfWriting > clock.now())
            continue;

        // The error is mostly below 4 percent.
        const double expectedProfit = std::floor (simulatedProfit * (1 + 0.04 * randomNormal (random)));

        // A forecast is listed under the reported year on which it builds, not under the year that it speaks of.
        list.push_back ({ .lastDay = annualReport.lastDay, .published = dayOfWriting,
                          .profit = expectedProfit, .income = expectedIncome (annualReport, expectedProfit) });
    }
}

// Analysts publish how much they expect a company to earn in a year. Lists these forecasts for the latest years.
std::vector<YearFigures> ShareFigures::forecasts (const std::string& code) const
{
    // Some companies are followed by no analyst.
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isForecast)
        return {};

    // When a company has published the results of a year, analysts forecast the next year. So addForecasts() gets the
    // results of 2025, for example, and adds the forecasts for 2026.
    std::vector<YearFigures> allForecasts;
    for (const auto& resultsOfYear : yearlyResults (code))
        addForecasts (*share, resultsOfYear, allForecasts);
    return allForecasts;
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
