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
constexpr int heldDays = 800, yearsBack = 6;
enum Subject : uint64_t { marginPart = 0xd2, forecastError = 0xd4, publishedKinds = 0xd5, shortPart = 0xda, marginTrades = 0xdb };

enum BuyerFlag { funds = 1, privateFunds = 2, foreigners = 4, socialSecurity = 8, insurers = 16, marginBuyers = 512 };
constexpr std::array buyersThatPublishByQuarter { funds, privateFunds, foreigners, socialSecurity, insurers };

double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }

// When analysts write what they expect of a year.
enum Occasion : uint64_t { annualReport, summer, autumn, weeksLater };

// The earliest day for it: after the annual report on the year before, some weeks later, and after the reports of summer and autumn.
int64_t earliestForecast (Occasion occasion, const YearFigures& yearBefore, int year, uint64_t random)
{
    const auto someDays = [&] (uint64_t most) { return static_cast<int> ((random >> 8) % most); };
    switch (occasion)
    {
        case annualReport: return yearBefore.published + secondsPerDay;
        case weeksLater:   return yearBefore.published + (10 + someDays (20)) * secondsPerDay;
        case summer:       return timeOfDate (year, 8, 20 + someDays (8));
        case autumn:       break;
    }
    return timeOfDate (year, 11, 5 + someDays (8));
}

// The income grows or falls with the profit, but less. Between a profit and a loss, only their sizes are compared.
double expectedIncome (const YearFigures& yearBefore, double expectedProfit)
{
    const bool changesSign = (expectedProfit > 0) != (yearBefore.profit > 0);
    const double growth = changesSign ? std::abs (expectedProfit / yearBefore.profit) - 1
                                      : (expectedProfit - yearBefore.profit) / std::abs (yearBefore.profit);
    return std::floor (yearBefore.income * (1 + 0.6 * growth));
}
}

ShareFigures::ShareFigures (const Directory& d, const DailyModel& m, const Company& c, const Buyers& b, const Clock& k)
    : directory (d), model (m), company (c), buyers (b), clock (k)
{
}

int ShareFigures::lastFinishedDay() const
{
    const auto present = clock.present();
    return present.time - present.midnight >= clock_times::close ? present.day : present.day - 1;
}

// --- valuation

// The ratio of price to earnings from `first` to `last`. Charts move the newest one with today's price: it has this morning's report and dividend.
std::vector<DayFigure> ShareFigures::priceEarningsOf (const Share& share, int first, int last) const
{
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, first, clock.present().day))
    {
        const auto report = company.latestReport (share, midnightOf (bar.day));
        if (report.quarter == 0 || report.profitOfFourQuarters == 0)
            continue;
        const bool isToday = bar.day > last;
        const double price = bar.scale.price (isToday ? bar.previousClose : bar.lastPrice());
        const double ratio = price * model.totalShares (share, bar.day) / report.profitOfFourQuarters;
        if (! isToday)
            list.push_back ({ midnightOf (bar.day), ratio });
        else if (! list.empty())
            list.back().value = ratio;
    }
    return list;
}

std::vector<DayFigure> ShareFigures::priceEarnings (const std::string& code, int count) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isBShare() || count <= 0)
        return {};
    const int last = lastFinishedDay();
    return priceEarningsOf (*share, std::max (0, last - std::min (count, heldDays) + 1), last);
}

// The median over the companies of an industry on each day. Companies that lose money don't count. `ratiosOfMember` gives the ratios of one company.
template <typename RatiosOf>
std::vector<DayFigure> ShareFigures::medianByDay (const std::string& industry, int first, int last, const RatiosOf& ratiosOfMember) const
{
    const int block = directory.findBlock (industry);
    if (block < 0 || last < first)
        return {};
    std::vector<std::vector<double>> ratiosByDay (static_cast<size_t> (last - first + 1));
    for (const int number : directory.memberShares (block))
        for (const auto& [day, ratio] : ratiosOfMember (directory.shares()[static_cast<size_t> (number)]))
            if (ratio > 0)
                ratiosByDay[static_cast<size_t> (tradingDayNumber (day) - first)].push_back (ratio);

    std::vector<DayFigure> list;
    for (size_t i = 0; i < ratiosByDay.size(); ++i)
        if (! ratiosByDay[i].empty())
            list.push_back ({ midnightOf (first + static_cast<int> (i)), medianOf (std::move (ratiosByDay[i])) });
    return list;
}

std::vector<DayFigure> ShareFigures::medianPriceEarnings (const std::string& industry, int count) const
{
    const int last = lastFinishedDay(), first = std::max (0, last - std::min (count, heldDays) + 1);
    return medianByDay (industry, first, last, [&] (const Share& share) { return priceEarningsOf (share, first, last); });
}

// --- as it was known at some time

static int dayBefore (int64_t time) { return tradingDayNumber (beijingMidnight (time) - 1); }    // the last one that was over on that morning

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
        const auto formerPublished = report.quarter > 1 ? company.publishedOn (*share, report.year, report.quarter - 1)
                                                        : company.publishedOn (*share, report.year - 1, 4);
        report = company.latestReport (*share, formerPublished);
    }
    return list;
}

// What each company of an industry earned in a quarter (0: in the whole year), and a year earlier, if that was published by `time`.
std::vector<YearOnYear> ShareFigures::profits (const std::string& industry, int year, int quarter, int64_t time) const
{
    std::vector<YearOnYear> list;
    const bool isWholeYear = quarter == 0;
    const int firstQuarter = isWholeYear ? 1 : quarter, lastQuarter = isWholeYear ? 4 : quarter;
    const int block = directory.findBlock (industry);
    if (block < 0)
        return list;
    for (const int number : directory.memberShares (block))
    {
        const auto& share = directory.shares()[static_cast<size_t> (number)];
        if (share.scenario == Scenario::newcomer || company.publishedOn (share, year, lastQuarter) > time)
            continue;
        auto& [profit, yearBefore] = list.emplace_back();
        for (int each = firstQuarter; each <= lastQuarter; ++each)
        {
            profit += company.quarterProfit (share, year, each);
            yearBefore += company.quarterProfit (share, year - 1, each);
        }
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
    const int last = dayBefore (time);
    const auto bars = share == nullptr || last < 0 ? std::vector<DayBar>() : model.days (*share, last, last);
    if (bars.empty())
        return {};
    const auto& bar = bars.back();
    const auto report = company.latestReport (*share, time);
    Valuation valuation { .day = midnightOf (model.latestTradingDay (*share, last)),
                          .price = bar.scale.price (bar.lastPrice()) };
    valuation.value = valuation.price * model.totalShares (*share, bar.day);
    valuation.pe = report.profitOfFourQuarters != 0 ? valuation.value / report.profitOfFourQuarters : 0;
    valuation.pb = report.equity > 0 ? valuation.value / report.equity : 0;
    return valuation;
}

// How far the price moved for its holders, in percent: from the close before one day to the close before another.
double ShareFigures::change (const std::string& code, int64_t from, int64_t time) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return 0;
    const auto bars = model.days (*share, std::max (0, dayBefore (from)), dayBefore (time), DailyModel::Content::closesOnly);
    double comparablePrice = bars.empty() ? 0 : bars[0].lastPrice();
    for (size_t i = 1; i < bars.size(); ++i)
        comparablePrice *= bars[i].exRightsFactor;
    return comparablePrice > 0 ? 100 * (bars.back().lastPrice() / comparablePrice - 1) : 0;
}

int64_t ShareFigures::publishedOn (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? 0 : company.publishedOn (*share, year, quarter);
}

// The ratio of price to earnings on the `count` days before that of `time`. The newest one includes the reports of that morning.
std::vector<DayFigure> ShareFigures::priceEarningsBefore (int64_t time, const Share& share, int count) const
{
    const int last = dayBefore (time);
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, std::max (0, last - count + 1), last, DailyModel::Content::closesOnly))
    {
        const auto report = company.latestReport (share, bar.day == last ? time : midnightOf (bar.day));
        if (report.quarter == 0 || report.profitOfFourQuarters == 0)
            continue;
        const double value = bar.scale.price (bar.lastPrice()) * model.totalShares (share, bar.day);
        list.push_back ({ midnightOf (bar.day), value / report.profitOfFourQuarters });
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
    const int last = dayBefore (time), first = std::max (0, last - count + 1);
    return medianByDay (industry, first, last, [&] (const Share& share) { return priceEarningsBefore (time, share, count); });
}

// --- holdings and margin trading

// What foreign investors held of a share through Stock Connect on each day. It is published the next morning.
std::vector<DayHolding> ShareFigures::northbound (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayHolding> list;
    if (share == nullptr || ! share->isInStockConnect)
        return list;
    const int lastPublished = clock.present().day - 1;
    const double circulating = model.circulatingShares (*share, lastPublished);
    for (int day = std::max (model.listedDay (*share), lastPublished - heldDays + 1); day <= lastPublished; ++day)
        list.push_back (holdingOn (*share, day, circulating));
    return list;
}

DayHolding ShareFigures::holdingOn (const Share& share, int day, double circulating) const
{
    const double part = buyers.northboundPart (share, day);
    return { midnightOf (day), std::floor (part * circulating), roundToHundredths (part * 100) };
}

// What foreign investors held of a share through Stock Connect on the latest day that is published, and how this has changed.
std::optional<HoldingFigures> ShareFigures::newestHolding (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const int lastPublished = clock.present().day - 1;
    if (share == nullptr || ! share->isInStockConnect || lastPublished < model.listedDay (*share))
        return std::nullopt;
    const int listed = model.listedDay (*share);
    const double circulating = model.circulatingShares (*share, lastPublished);
    const auto newest = holdingOn (*share, lastPublished, circulating);
    const auto dayBefore = lastPublished > listed ? holdingOn (*share, lastPublished - 1, circulating) : DayHolding();
    HoldingFigures figures { newest.shares, newest.shares - dayBefore.shares, newest.percent,
                             roundToHundredths (100 * newest.shares / model.totalShares (*share, lastPublished)) };
    for (size_t i = 0; i < holdingPeriods.size(); ++i)
    {
        const int then = lastPublished - holdingPeriods[i];
        figures.changes[i] = then >= listed ? roundToHundredths (newest.percent - holdingOn (*share, then, circulating).percent) : dvex::unknown;
    }
    return figures;
}

// How many yuan investors have borrowed to buy a share. It changes by a small part of the usual trade a day, and not by new shares for old ones.
double ShareFigures::marginBalance (const Share& share, const DayBar& bar) const
{
    const double part = DailyModel::usualTurnover (share) * (1.3 + 1.1 * slowlyChangingFraction (model.seedOf (share), marginPart, bar.day));
    return std::floor (part * share.usualValue());
}

// How many yuan investors had borrowed at the end of each day to buy a share, and by how much that had changed.
std::vector<DayMargin> ShareFigures::marginTrading (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayMargin> list;
    if (share == nullptr || ! share->isOnMarginList)
        return list;
    const int last = clock.present().day - 1;
    double balance = 0;                                      // 0: there was no day with trade yet
    for (const auto& bar : model.days (*share, std::max (0, last - std::min (days, heldDays)), last))
    {
        const double balanceBefore = balance;
        if (bar.traded)                                      // while a share is suspended, what was lent stays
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

// The latest days of a share, from one with trade on. In a suspension, what was lent stays: each day is like the one before, without trade.
static std::vector<DayBar> daysOfMargin (const DailyModel& model, const Share& share, int last)
{
    constexpr int daysEnough = 60;                           // thirty days, and the last trade before a suspension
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

// How much was bought of a share with borrowed money, and how many borrowed shares were sold, on the last day.
std::optional<MarginFigures> ShareFigures::newestMargin (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isOnMarginList)
        return std::nullopt;
    const auto bars = daysOfMargin (model, *share, clock.present().day - 1);
    if (bars.size() < 2)
        return std::nullopt;
    const auto& bar = bars.back();
    MarginFigures figures { .balance = marginBalance (*share, bar), .amount = bar.scale.yuan (bar.amount),
                            .volume = static_cast<double> (bar.scale.shares (bar.lots)) };
    const auto balanceBefore = [&] (size_t days) { return marginBalance (*share, bars[bars.size() - 1 - std::min (days, bars.size() - 1)]); };
    const auto netOf = [&] (size_t days) { return figures.balance - balanceBefore (days); };
    figures.net5Days = netOf (5);
    figures.net10Days = netOf (10);
    figures.net20Days = netOf (20);
    figures.net30Days = netOf (30);

    const auto random = randomBits (model.seedOf (*share), marginTrades, static_cast<uint64_t> (bar.day));
    const double net = netOf (1), boughtAndRepaid = std::floor (figures.amount * (0.03 + 0.05 * randomFraction (random)));
    figures.bought = boughtAndRepaid + std::max (net, 0.0);
    figures.repaid = figures.bought - net;

    const double circulating = model.circulatingShares (*share, bar.day);
    const auto borrowedShares = [&] (const DayBar& day)
    {
        return 100 * std::floor (circulating * 4e-6 * std::max (0.0, slowlyChangingFraction (model.seedOf (*share), shortPart, day.day)));
    };
    const double netSold = borrowedShares (bar) - borrowedShares (bars[bars.size() - 2]);
    const double soldAndCovered = 100 * std::floor (figures.volume * 2e-5 * randomFraction (randomBits (random)));
    figures.sold = soldAndCovered + std::max (netSold, 0.0);
    figures.covered = figures.sold - netSold;
    figures.shortBalance = std::floor (borrowedShares (bar) * bar.scale.price (bar.close));
    return figures;
}

// --- results and forecasts

// What a company had published a year before its latest report, for the same quarter.
std::shared_ptr<v1::Financial> ShareFigures::yearBefore (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const auto latest = share != nullptr ? company.latestReport (*share, clock.now()) : Report();
    return latest.quarter > 0 ? ofQuarter (code, latest.year - 1, latest.quarter) : nullptr;
}

std::shared_ptr<v1::Financial> ShareFigures::ofQuarter (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share != nullptr ? company.financial (*share, company.publishedOn (*share, year, quarter)) : nullptr;
}

// Profit and income of the latest years whose annual report is out, oldest first.
std::vector<YearFigures> ShareFigures::yearlyResults (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    std::vector<YearFigures> list;
    if (share == nullptr || share->isBShare() || share->scenario == Scenario::newcomer)
        return list;
    const int thisYear = yearOf (clock.now());
    for (int year = thisYear - yearsBack; year < thisYear; ++year)
    {
        const auto published = company.publishedOn (*share, year, 4);
        if (published > clock.now())
            continue;
        const auto report = company.latestReport (*share, published);
        if (report.quarter == 4)
            list.push_back ({ timeOfDate (year, 12, 31), published, report.profitYearToDate, report.incomeYearToDate });
    }
    return list;
}

// Adds what analysts have written so far about the year after `yearBefore`. If the company may turn from a profit to a loss, they wait for the report
// on the first quarter, which shows it. They do so in every year: else a missing forecast would tell that it will turn.
void ShareFigures::addForecasts (const Share& share, const YearFigures& yearBefore, std::vector<YearFigures>& list) const
{
    const int year = yearOf (yearBefore.year) + 1;
    const auto awaitedReport = share.mayLoseSomeYears ? company.publishedOn (share, year, 1) : 0;
    double profit = 0;
    for (int quarter = 1; quarter <= 4; ++quarter)
        profit += company.quarterProfit (share, year, quarter);
    const auto& days = allTradingDays();
    for (const auto occasion : { annualReport, weeksLater, summer, autumn })
    {
        const auto random = randomBits (share.key, forecastError, static_cast<uint64_t> (year) * 4 + occasion);
        const bool isLeftOut = occasion == autumn && (random & 1) != 0;
        auto earliest = earliestForecast (occasion, yearBefore, year, random);
        if (occasion == weeksLater)
            earliest = std::max (earliest, awaitedReport + secondsPerDay);
        const auto published = std::ranges::lower_bound (days, earliest);
        if (isLeftOut || published == days.end() || *published > clock.now() || *published <= awaitedReport)
            continue;
        const double error = 0.04 * randomNormal (random), expected = std::floor (profit * (1 + error));
        list.push_back ({ yearBefore.year, *published, expected, expectedIncome (yearBefore, expected) });
    }
}

// What analysts expected of the latest years. One company in ten is followed by nobody.
std::vector<YearFigures> ShareFigures::forecasts (const std::string& code) const
{
    std::vector<YearFigures> list;
    const auto* share = directory.findShare (code);
    if (share != nullptr && share->isForecast)
        for (const auto& yearBefore : yearlyResults (code))
            addForecasts (*share, yearBefore, list);
    return list;
}

// --- who bought a share

// Which kinds of buyers were there on a day, as far as it is known at a time: a sum of flags.
int ShareFigures::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return 0;
    int flags = buyers.flagsOf (share, bar, time);
    const auto random = randomBits (model.seedOf (share), publishedKinds, static_cast<uint64_t> (bar.day));
    if (share.isOnMarginList && random % 60 == 0)
        flags |= marginBuyers;
    if (random % 40 == 1)
        flags |= buyersThatPublishByQuarter[(random >> 16) % buyersThatPublishByQuarter.size()];
    return flags;
}

// The latest days that are over on which some kind of buyer was there.
std::vector<DayBuyers> ShareFigures::buyersByDay (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayBuyers> list;
    if (share == nullptr || share->isBShare())
        return list;
    const auto present = clock.present();
    const int last = present.day - 1;
    for (const auto& bar : model.days (*share, std::max (0, last - std::min (days, heldDays) + 1), last))
        if (const int flags = flagsOf (*share, bar, present.time); flags != 0)
            list.push_back ({ midnightOf (bar.day), flags });
    return list;
}

DayBuyers ShareFigures::buyersOfToday (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const auto present = clock.present();
    const int today = present.day;
    const auto bars = share == nullptr || share->isBShare() ? std::vector<DayBar>() : model.days (*share, today, today);
    return bars.empty() ? DayBuyers() : DayBuyers { midnightOf (today), flagsOf (*share, bars.front(), present.time) };
}

} // namespace market
