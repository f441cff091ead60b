#include "Company.h"

#include <cmath>

#include "Calendar.h"
#include "Clock.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
enum Subject : uint64_t { traits = 0xf1, luckOfQuarter = 0xf2, luckOfIncome = 0xf3 };

// In what a company differs from others, all its life.
enum Trait : uint64_t { priceEarnings = 1, quality = 3, growth = 5, operatingProfit = 6, dayOfReport = 10,       // 11 to 14: one for each quarter
                        debt = 20, currentLiabilities, currentAssets, fixedAssets, inventories, receivables, capitalReserve, undistributedProfit,
                        cash, grossMargin };

// From 0 to 1: where a company stands among all others.
double traitOf (const Share& share, uint64_t trait) { return randomFraction (share.key, traits, trait); }

const Industry& industryOf (const Share& share)
{
    const bool isKnown = share.industry >= 0;            // not that of B shares
    return isKnown ? industryTable()[static_cast<size_t> (share.industry)] : industryTable().back();
}

bool isBank (const Industry& industry) { return industry.debt > 80; }    // banks earn, and owe, much the same at any time

// How well a company earns compared with others of its industry: around 1. The dearest shares earn best.
double profitabilityOf (const Share& share) { return 0.67 + 0.6 * traitOf (share, quality) + 0.01 * std::sqrt (share.usualPrice); }

// Losses as parts of the profit that would be usual: of companies that lose money every year, and of others in a single year.
constexpr double steadyLossRatio = 0.7, singleLossRatio = 0.9;
constexpr double steadyLossGrowth = 0.12;                // a year
double profitGrowthOf (const Share& share) { return -0.06 + 0.3 * traitOf (share, growth); }             // a year

// A factor for a figure of the balance that changes little from one report to the next. The factor is 1 on average, and at most `reach` away from 1.
double slowChange (const Share& share, Trait figure, const Report& report, double reach)
{
    const auto luckAtBeginningOf = [&] (int year) { return traitOf (share, randomBits (figure, static_cast<uint64_t> (year))); };
    const double partOfYear = report.quarter / 4.0;
    const double luck = std::lerp (luckAtBeginningOf (report.year), luckAtBeginningOf (report.year + 1), partOfYear);            // from 0 to 1
    return 1 + reach * (2 * luck - 1);
}

double rounded (double value) { return std::floor (value + 0.5); }
double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }
double roundToTenThousandths (double value) { return std::floor (value * 10000 + 0.5) / 10000; }
} // namespace

// What an ordinary simulated company like this one earns in a year, as part of the price that its share keeps coming back to.
double Company::earningsYield (const Share& share, int year)
{
    const double priceToEarnings = industryOf (share).priceEarnings * (0.65 + 0.75 * traitOf (share, priceEarnings));
    return exponential (profitGrowthOf (share) * (year - 2024)) / priceToEarnings;
}

// What an ordinary company like this one earned in 2024, in yuan.
double Company::usualProfit (const Share& share) const { return share.usualPrice * share.totalShares * earningsYield (share, 2024); }

// Makes up what a simulated company earns in a quarter, in yuan: below 0 if it loses money in that year.
double Company::quarterProfit (const Share& share, int year, int quarter) const
{
    double profitIn2024 = usualProfit (share), yearlyGrowth = profitGrowthOf (share);
    if (share.losesEveryYear)
    {
        profitIn2024 *= -steadyLossRatio;
        yearlyGrowth = steadyLossGrowth;
    }
    else if (model.losesMoneyIn (share, year))
        profitIn2024 *= -singleLossRatio;
    const double growthSince2024 = exponential (yearlyGrowth * (year - 2024));           // a factor
    constexpr double partsOfQuarters[] = { 0.22, 0.26, 0.28, 0.24 };     // of the year's profit
    double usualDeviation = isBank (industryOf (share)) ? 0.02 : 0.16;   // from a smooth growth, as part of the profit
    if (share.scenario == Scenario::loss)                // an example company that shows users a steady loss
        usualDeviation = 0.01;
    const double luck = 1 + usualDeviation * randomNormal (model.seedOf (share), luckOfQuarter, static_cast<uint64_t> (year * 4 + quarter));
    return rounded (profitIn2024 * partsOfQuarters[quarter - 1] * growthSince2024 * luck);
}

// Makes up the day on which a simulated company publishes its report on a quarter, mostly one of the last allowed. Quarter 4 stands for the year.
int64_t Company::publishedOn (const Share& share, int year, int quarter) const
{
    const double partOfTimeUsed = std::sqrt (traitOf (share, dayOfReport + static_cast<uint64_t> (quarter)));     // mostly near 1
    const auto dayBetween = [&] (int64_t first, int64_t last)
    {
        const auto possibleDays = static_cast<double> ((last - first) / secondsPerDay + 1);
        return first + static_cast<int64_t> (partOfTimeUsed * possibleDays) * secondsPerDay;
    };
    if (quarter == 1)
    {
        const auto dayAfterAnnualReport = publishedOn (share, year - 1, 4) + secondsPerDay;
        return dayBetween (std::max (timeOfDate (year, 4, 12), dayAfterAnnualReport), timeOfDate (year, 4, 30));
    }
    if (quarter == 2)
        return dayBetween (timeOfDate (year, 8, 1), timeOfDate (year, 8, 31));
    if (quarter == 3)
        return dayBetween (timeOfDate (year, 10, 10), timeOfDate (year, 10, 31));
    return dayBetween (timeOfDate (year + 1, 3, 5), timeOfDate (year + 1, 4, 28));
}

// The latest report that a simulated company has published at a time. A newcomer has published none: its report has quarter 0.
Report Company::latestReport (const Share& share, int64_t time) const
{
    if (share.scenario == Scenario::newcomer)
        return {};
    for (int year = yearOf (time);; --year)
        for (int quarter = 4; quarter >= 1; --quarter)
            if (publishedOn (share, year, quarter) <= time)
                return reportOn (share, year, quarter);
}

// Makes up the income from which a simulated company made this profit or loss in a year, or in its first quarters: all in yuan.
static double incomeFor (double profitOrLoss, const Share& share, int year)
{
    const double usualMargin = industryOf (share).netMargin / 100 * profitabilityOf (share);             // profit as part of the income
    const double luck = 0.9 + 0.2 * randomFraction (share.key, luckOfIncome, static_cast<uint64_t> (year));
    return rounded (std::abs (profitOrLoss) / usualMargin * luck);
}

// Makes up what a simulated company reports at the end of a quarter: on the year so far, and on the same quarters of the year before.
Report Company::reportOn (const Share& share, int year, int lastQuarter) const
{
    Report report { .year = year, .quarter = lastQuarter };
    for (int quarter = 1; quarter <= lastQuarter; ++quarter)
    {
        report.profitYearToDate += quarterProfit (share, year, quarter);
        report.profitYearToDateBefore += quarterProfit (share, year - 1, quarter);
    }
    report.profitOfFourQuarters = report.profitYearToDate;
    for (int quarter = lastQuarter + 1; quarter <= 4; ++quarter)
        report.profitOfFourQuarters += quarterProfit (share, year - 1, quarter);
    report.incomeYearToDate = incomeFor (report.profitYearToDate, share, year);
    report.incomeYearToDateBefore = incomeFor (report.profitYearToDateBefore, share, year - 1);
    const double operatingProfitPerYuan = 1.12 + 0.1 * traitOf (share, operatingProfit);         // of profit, from which taxes are taken off
    report.operatingProfitYearToDate = rounded (report.profitYearToDate * operatingProfitPerYuan);
    report.equity = equityAfter (share, year, lastQuarter);
    return report;
}

// Makes up how much a simulated company's equity grows from the beginning of 2024 to `time`, as a logarithm. 2025.5 is the middle of 2025.
double Company::equityGrowthSince2024 (const Share& share, double returnOnEquity, double time) const
{
    const double years = time - 2024;                    // below 0, if it's earlier: then growth is taken back
    if (share.losesEveryYear)                            // all losses together, each year's being larger than the last
        return -(steadyLossRatio * returnOnEquity * (exponential (steadyLossGrowth * years) - 1) / steadyLossGrowth);
    const double yearlyGrowth = 0.03 + 0.5 * profitGrowthOf (share), yearlyLoss = singleLossRatio * returnOnEquity;
    double growth = yearlyGrowth * years;
    const int yearOfTime = static_cast<int> (time);
    for (int year = std::min (yearOfTime, 2024); year <= std::max (yearOfTime, 2024); ++year)
        if (model.losesMoneyIn (share, year))            // the loss takes the place of this year's growth
        {
            const double start = std::clamp (2024, year, year + 1), end = std::clamp<double> (time, year, year + 1);     // within this year
            growth -= (yearlyGrowth + yearlyLoss) * (end - start);
        }
    return growth;
}

// Makes up a simulated company's equity at the end of a quarter, in yuan: what belongs to its owners. It follows from that of the beginning of 2024.
double Company::equityAfter (const Share& share, int year, int quarter) const
{
    const double equityIn2024 = 100 * usualProfit (share) / (industryOf (share).equityReturn * profitabilityOf (share));
    const double returnOnEquity = usualProfit (share) / equityIn2024;
    const double endOfQuarter = year + 0.25 * quarter;   // in years
    return rounded (equityIn2024 * exponential (equityGrowthSince2024 (share, returnOnEquity, endOfQuarter)));
}

// Makes up which part of all that a simulated company has is owed to others. It changes a little from one report to the next, least for banks.
static double partOwed (const Share& share, const Report& report)
{
    const auto& industry = industryOf (share);
    const double comparedWithIndustry = isBank (industry) ? 0.98 + 0.04 * traitOf (share, debt) : 0.6 + 0.65 * traitOf (share, debt);
    const double change = slowChange (share, debt, report, isBank (industry) ? 0.005 : 0.1);
    return std::min (0.95, industry.debt / 100 * comparedWithIndustry * change);
}

// Makes up what a simulated company has and owes. Each company has its own traits, from 0 to 1: with 0.6 + 0.35 * trait, a part is 60 to 95 percent.
static void fillBalance (v1::Financial& f, const Share& share, const Report& report)
{
    const double owed = partOwed (share, report);
    f.totalLiabilities = rounded (f.equity * owed / (1 - owed));
    f.totalAssets = f.equity + f.totalLiabilities;
    f.debtRatio = roundToHundredths (100 * f.totalLiabilities / f.totalAssets);
    f.currentLiabilities = rounded (f.totalLiabilities * (0.6 + 0.35 * traitOf (share, currentLiabilities)));
    f.longTermLiabilities = f.totalLiabilities - f.currentLiabilities;
    f.currentAssets = rounded (f.totalAssets * (0.35 + 0.35 * traitOf (share, currentAssets)));
    f.fixedAssets = rounded ((f.totalAssets - f.currentAssets) * (0.4 + 0.4 * traitOf (share, fixedAssets)));
    f.inventories = rounded (f.currentAssets * (0.1 + 0.25 * traitOf (share, inventories)) * slowChange (share, inventories, report, 0.3));
    f.receivables = rounded (f.currentAssets * (0.1 + 0.3 * traitOf (share, receivables)) * slowChange (share, receivables, report, 0.3));
    f.capitalReserve = rounded (f.equity * (0.2 + 0.3 * traitOf (share, capitalReserve)) * slowChange (share, capitalReserve, report, 0.05));
    f.reservePerShare = roundToTenThousandths (f.capitalReserve / f.totalShares);
    f.undistributedPerShare = roundToTenThousandths (f.equity * (0.15 + 0.3 * traitOf (share, undistributedProfit)) / f.totalShares);
    f.cashPerShare = roundToTenThousandths (f.equity * (0.03 + 0.15 * traitOf (share, cash)) * slowChange (share, cash, report, 0.8) / f.totalShares);
}

// Fills in how much of its income a simulated company keeps, and how profit and income have grown since the year before: all in percent.
static void fillMarginsAndGrowth (v1::Financial& f, const Share& share, const Report& report)
{
    f.netMargin = roundToHundredths (100 * report.profitYearToDate / report.incomeYearToDate);
    f.operatingMargin = roundToHundredths (100 * report.operatingProfitYearToDate / report.incomeYearToDate);
    const auto& industry = industryOf (share);
    const bool sellsGoods = industry.grossMargin > 0;    // unlike banks
    if (sellsGoods)
    {
        const double margin = industry.grossMargin * (0.8 + 0.4 * traitOf (share, grossMargin)) * profitabilityOf (share)
                            * slowChange (share, grossMargin, report, 0.1);
        const double leastMargin = std::max (2.0, f.operatingMargin + 2);        // the operating margin has further costs taken off
        f.grossMargin = roundToHundredths (std::clamp (margin, leastMargin, 93.0));
    }
    const bool isProfit = report.profitYearToDate > 0, wasProfit = report.profitYearToDateBefore > 0;
    if (isProfit == wasProfit)                           // a change from profit to loss can't be told in percent
        f.profitGrowth = roundToHundredths (100 * (report.profitYearToDate - report.profitYearToDateBefore)
                                            / std::abs (report.profitYearToDateBefore));
    f.incomeGrowth = roundToHundredths (100 * (report.incomeYearToDate / report.incomeYearToDateBefore - 1));
}

// The sums of money behind the ratios in a simulated company's report.
static std::shared_ptr<dvex::FinSupplement> supplementOf (const Share& share, const Report& report)
{
    constexpr const char* endsOfQuarters[] = { "03-31", "06-30", "09-30", "12-31" };
    auto supplement = std::make_shared<dvex::FinSupplement>();
    supplement->code = share.info->code;
    supplement->period = std::to_string (report.year) + "-" + endsOfQuarters[report.quarter - 1];
    supplement->primeOperationIncome = report.incomeYearToDate;
    supplement->operatingProfit = report.operatingProfitYearToDate;
    supplement->netProfit = report.profitYearToDate;
    return supplement;
}

// The figures of a simulated company as its latest report gives them at a time; null if it has published none.
std::shared_ptr<v1::Financial> Company::financial (const Share& share, int64_t time) const
{
    const auto report = latestReport (share, time);
    if (report.quarter == 0)
        return nullptr;
    auto record = std::make_shared<v1::Financial>();
    auto& f = *record;
    f.code = share.info->code;
    f.name = share.info->name;
    const int today = presentAt (time).day;
    f.totalShares = model.totalShares (share, today);
    f.CirculateEquityA = share.isBShare() ? 0 : model.circulatingShares (share, today);
    f.CirculateEquityB = share.isBShare() ? model.circulatingShares (share, today) : 0;
    f.equity = report.equity;
    f.basicEps = roundToTenThousandths (report.profitYearToDate / f.totalShares);        // earnings per share
    f.netAssetsPerShare = roundToTenThousandths (f.equity / f.totalShares);
    f.roe = roundToHundredths (100 * report.profitYearToDate / f.equity);        // return on equity
    fillBalance (f, share, report);
    fillMarginsAndGrowth (f, share, report);
    f.supplement (supplementOf (share, report));
    return record;
}

} // namespace market
