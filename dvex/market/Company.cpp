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
double qualityOf (const Share& share) { return 0.67 + 0.6 * traitOf (share, quality) + 0.01 * std::sqrt (share.priceLevel); }

// Losses as parts of the profit that would be usual: of companies that lose money every year, and of others in a single year.
constexpr double lastingLoss = 0.7, singleLoss = 0.9;
constexpr double lossGrowth = 0.12;                      // a lasting loss becomes larger by this part a year
double profitGrowthOf (const Share& share) { return -0.06 + 0.3 * traitOf (share, growth); }             // a year

// A factor around 1 for a figure of the balance that changes little from one report to the next. It is at most `reach` away from 1.
double driftOf (const Share& share, Trait figure, const Report& report, double reach)
{
    const auto atBeginningOf = [&] (int year) { return traitOf (share, randomBits (figure, static_cast<uint64_t> (year))); };
    const double place = std::lerp (atBeginningOf (report.year), atBeginningOf (report.year + 1), report.quarter / 4.0);         // from 0 to 1
    return 1 + reach * (2 * place - 1);
}

double rounded (double value) { return std::floor (value + 0.5); }
double roundToHundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }
double roundToTenThousandths (double value) { return std::floor (value * 10000 + 0.5) / 10000; }
} // namespace

// What an ordinary company like this one earns in a year, as part of the price that its share keeps coming back to.
double Company::usualYield (const Share& share, int year)
{
    const double priceToEarnings = industryOf (share).priceEarnings * (0.65 + 0.75 * traitOf (share, priceEarnings));
    return exponential (profitGrowthOf (share) * (year - 2024)) / priceToEarnings;
}

// What an ordinary company like this one earned in 2024, in yuan.
double Company::usualProfit (const Share& share) const { return share.priceLevel * share.totalShares * usualYield (share, 2024); }

// What a company earns in a quarter, in yuan: below 0 if it loses money in that year.
double Company::quarterProfit (const Share& share, int year, int quarter) const
{
    double yearlyProfit = usualProfit (share);           // as it would be in 2024
    if (share.losesEveryYear)
        yearlyProfit *= -lastingLoss;
    else if (model.losesMoneyIn (share, year))
        yearlyProfit *= -singleLoss;
    const double yearlyGrowth = share.losesEveryYear ? lossGrowth : profitGrowthOf (share);
    const double growthSince2024 = exponential (yearlyGrowth * (year - 2024));

    double deviation = isBank (industryOf (share)) ? 0.02 : 0.16;        // from what the season usually brings
    if (share.scenario == Scenario::loss)
        deviation = 0.01;                                // users look at this company to see a steady loss
    const double luck = 1 + deviation * randomNormal (model.seedOf (share), luckOfQuarter, static_cast<uint64_t> (year * 4 + quarter));
    constexpr double season[] = { 0.22, 0.26, 0.28, 0.24 };              // parts of the year's profit
    return rounded (yearlyProfit * season[quarter - 1] * growthSince2024 * luck);
}

// The day on which a company publishes its report on a quarter. The report on the fourth quarter is the annual report, due in the next spring.
int64_t Company::publishedOn (const Share& share, int year, int quarter) const
{
    const auto dayBetween = [&] (int64_t first, int64_t last)
    {
        const double part = std::sqrt (traitOf (share, dayOfReport + static_cast<uint64_t> (quarter)));  // most wait until the last days
        return first + static_cast<int64_t> (part * static_cast<double> ((last - first) / secondsPerDay + 1)) * secondsPerDay;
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

// The latest report that a company has published at a time. A newcomer has published none: its report has quarter 0.
Report Company::latestReport (const Share& share, int64_t time) const
{
    if (share.scenario == Scenario::newcomer)
        return {};
    for (int year = yearOf (time);; --year)
        for (int quarter = 4; quarter >= 1; --quarter)
            if (publishedOn (share, year, quarter) <= time)
                return reportOn (share, year, quarter);
}

// The income of a company in a year, or in its first quarters, in yuan. It fits the profit or loss of that time and the industry's usual margin.
static double incomeFor (double profit, const Share& share, int year)
{
    const double usualMargin = industryOf (share).netMargin / 100 * qualityOf (share);                   // profit as part of the income
    const double luck = 0.9 + 0.2 * randomFraction (share.key, luckOfIncome, static_cast<uint64_t> (year));
    return rounded (std::abs (profit) / usualMargin * luck);
}

// What a company reports at the end of a quarter: on the year so far, and on the same quarters of the year before.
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
    report.operatingProfitYearToDate = rounded (report.profitYearToDate * (1.12 + 0.1 * traitOf (share, operatingProfit)));
    report.equity = equityAfter (share, year, lastQuarter);
    return report;
}

// What belongs to the owners of a company at the end of a quarter, in yuan. It is given for the beginning of 2024, and grows or shrinks from there.
double Company::equityAfter (const Share& share, int year, int quarter) const
{
    const double equityIn2024 = 100 * usualProfit (share) / (industryOf (share).equityReturn * qualityOf (share));
    const double yearlyReturn = usualProfit (share) / equityIn2024;      // the usual profit as part of the equity
    const double endOfQuarter = year + 0.25 * quarter;   // in years
    if (share.losesEveryYear)
    {
        // Each loss is larger than the one before by the same part. Such losses add up to an exponential function.
        const double allLosses = lastingLoss * yearlyReturn * (exponential (lossGrowth * (endOfQuarter - 2024)) - 1) / lossGrowth;
        return rounded (equityIn2024 * exponential (-allLosses));
    }

    const double yearlyGrowth = 0.03 + 0.5 * profitGrowthOf (share);
    double growth = yearlyGrowth * (endOfQuarter - 2024);
    for (int each = std::min (year, 2024); each <= std::max (year, 2024); ++each)
        if (model.losesMoneyIn (share, each))            // a loss takes the place of that year's growth
        {
            const double partSince2024 = std::clamp (endOfQuarter - each, 0.0, 1.0) - (each < 2024 ? 1 : 0);     // below 0 for earlier years
            growth -= (yearlyGrowth + singleLoss * yearlyReturn) * partSince2024;
        }
    return rounded (equityIn2024 * exponential (growth));
}

// Which part of all that a company has is owed to others. It changes a little from one report to the next, least for banks.
static double partOwed (const Share& share, const Report& report)
{
    const auto& industry = industryOf (share);
    const double partInIndustry = industry.debt / 100;
    if (isBank (industry))
        return std::min (0.95, partInIndustry * (0.98 + 0.04 * traitOf (share, debt)) * driftOf (share, debt, report, 0.005));
    return std::min (0.95, partInIndustry * (0.6 + 0.65 * traitOf (share, debt)) * driftOf (share, debt, report, 0.1));
}

// Fills in what a company has and owes. Each company has parts of its own, which change a little from one report to the next.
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
    f.inventories = rounded (f.currentAssets * (0.1 + 0.25 * traitOf (share, inventories)) * driftOf (share, inventories, report, 0.3));
    f.receivables = rounded (f.currentAssets * (0.1 + 0.3 * traitOf (share, receivables)) * driftOf (share, receivables, report, 0.3));
    f.capitalReserve = rounded (f.equity * (0.2 + 0.3 * traitOf (share, capitalReserve)) * driftOf (share, capitalReserve, report, 0.05));
    f.reservePerShare = roundToTenThousandths (f.capitalReserve / f.totalShares);
    f.undistributedPerShare = roundToTenThousandths (f.equity * (0.15 + 0.3 * traitOf (share, undistributedProfit)) / f.totalShares);
    f.cashPerShare = roundToTenThousandths (f.equity * (0.03 + 0.15 * traitOf (share, cash)) * driftOf (share, cash, report, 0.8) / f.totalShares);
}

// Fills in how much of its income a company keeps, and how profit and income have grown since the year before: all in percent.
static void fillMarginsAndGrowth (v1::Financial& f, const Share& share, const Report& report)
{
    f.netMargin = roundToHundredths (100 * report.profitYearToDate / report.incomeYearToDate);
    f.operatingMargin = roundToHundredths (100 * report.operatingProfitYearToDate / report.incomeYearToDate);
    const auto& industry = industryOf (share);
    const bool sellsGoods = industry.grossMargin > 0;    // unlike banks
    if (sellsGoods)
    {
        const double margin = industry.grossMargin * (0.8 + 0.4 * traitOf (share, grossMargin)) * qualityOf (share)
                            * driftOf (share, grossMargin, report, 0.1);
        const double leastMargin = std::max (2.0, f.operatingMargin + 2);
        f.grossMargin = roundToHundredths (std::clamp (margin, leastMargin, 93.0));
    }
    const bool isComparable = (report.profitYearToDate > 0) == (report.profitYearToDateBefore > 0); // between profit and loss, percent say nothing
    if (isComparable)
        f.profitGrowth = roundToHundredths (100 * (report.profitYearToDate - report.profitYearToDateBefore)
                                            / std::abs (report.profitYearToDateBefore));
    f.incomeGrowth = roundToHundredths (100 * (report.incomeYearToDate / report.incomeYearToDateBefore - 1));
}

// The company's figures as its latest report gives them at a time; null if it has published none.
std::shared_ptr<v1::Financial> Company::financial (const Share& share, int64_t time) const
{
    const auto report = latestReport (share, time);
    if (report.quarter == 0)
        return nullptr;

    auto record = std::make_shared<v1::Financial>();
    auto& f = *record;
    f.code = share.info->code;
    f.name = share.info->name;
    const int dayOfQuotes = presentAt (time).day;
    f.totalShares = model.totalShares (share, dayOfQuotes);
    f.CirculateEquityA = share.isBShare() ? 0 : model.circulatingShares (share, dayOfQuotes);
    f.CirculateEquityB = share.isBShare() ? model.circulatingShares (share, dayOfQuotes) : 0;
    f.equity = report.equity;
    f.basicEps = roundToTenThousandths (report.profitYearToDate / f.totalShares);        // earnings per share
    f.netAssetsPerShare = roundToTenThousandths (f.equity / f.totalShares);
    f.roe = roundToHundredths (100 * report.profitYearToDate / f.equity);        // return on equity
    fillBalance (f, share, report);
    fillMarginsAndGrowth (f, share, report);

    constexpr const char* endsOfQuarters[] = { "03-31", "06-30", "09-30", "12-31" };
    auto more = std::make_shared<dvex::FinSupplement>();
    more->code = f.code;
    more->period = std::to_string (report.year) + "-" + endsOfQuarters[report.quarter - 1];
    more->primeOperationIncome = report.incomeYearToDate;
    more->operatingProfit = report.operatingProfitYearToDate;
    more->netProfit = report.profitYearToDate;
    f.supplement (std::move (more));
    return record;
}

} // namespace market
