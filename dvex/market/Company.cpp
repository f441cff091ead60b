#include "Company.h"

#include <algorithm>
#include <cmath>

#include "Calendar.h"
#include "Clock.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
double valueOf (const Share& share, uint64_t subject) { return unitOf (mix (share.key, 0xf1, subject)); }

const Industry& industryOf (const Share& share)
{
    return share.industry >= 0 ? industryTable()[static_cast<size_t> (share.industry)] : industryTable().back();
}

bool isBank (const Industry& industry) { return industry.debt > 80; }    // banks earn, and owe, much the same at any time

// Within its industry; the dearest shares earn best.
double qualityOf (const Share& share) { return 0.67 + 0.6 * valueOf (share, 3) + 0.01 * std::sqrt (share.priceLevel); }
constexpr double lossGrowth = 0.12;                      // of a loss, a year, where one follows the other
constexpr double lastingLoss = 0.7, singleLoss = 0.9;    // parts of the usual profit
double growthOf (const Share& share) { return -0.06 + 0.3 * valueOf (share, 5); }       // of the profit, a year

// What changes little from one report to the next: around 1, at most so far away from it.
double driftOf (const Share& share, uint64_t subject, const Report& report, double reach)
{
    const auto at = [&] (int year) { return valueOf (share, mix (subject, static_cast<uint64_t> (year))); };
    return 1 + reach * (2 * std::lerp (at (report.year), at (report.year + 1), report.quarter / 4.0) - 1);
}

double rounded (double value) { return std::floor (value + 0.5); }
double hundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }
double tenThousandths (double value) { return std::floor (value * 10000 + 0.5) / 10000; }
} // namespace

double Company::usualYield (const Share& share, int year)
{
    return exponential (growthOf (share) * (year - 2024)) / (industryOf (share).priceEarnings * (0.65 + 0.75 * valueOf (share, 1)));
}

double Company::usualProfit (const Share& share) const { return share.priceLevel * share.total * usualYield (share, 2024); }

double Company::quarterProfit (const Share& share, int year, int quarter) const
{
    constexpr double season[] = { 0.22, 0.26, 0.28, 0.24 };
    const double profit = (share.loses ? -lastingLoss : model.loses (share, year) ? -singleLoss : 1) * usualProfit (share);
    const double noise = 1 + (share.story == Story::loss ? 0.01 : isBank (industryOf (share)) ? 0.02 : 0.16)
        * bellOf (mix (model.mixed (share.key), 0xf2, static_cast<uint64_t> (year * 4 + quarter)));
    const double level = exponential ((share.loses ? lossGrowth : growthOf (share)) * (year - 2024));
    return rounded (profit * season[quarter - 1] * level * noise);
}

int64_t Company::publishedOn (const Share& share, int year, int quarter) const
{
    // Most wait until the last days. The first quarter's report is never there before that of the year.
    const auto between = [&] (int64_t first, int64_t last)
    {
        const double place = std::sqrt (valueOf (share, 10 + static_cast<uint64_t> (quarter)));
        return first + static_cast<int64_t> (place * static_cast<double> ((last - first) / secondsPerDay + 1)) * secondsPerDay;
    };
    switch (quarter)
    {
        case 1:  return between (std::max (timeOfDate (year, 4, 12), publishedOn (share, year - 1, 4) + secondsPerDay), timeOfDate (year, 4, 30));
        case 2:  return between (timeOfDate (year, 8, 1), timeOfDate (year, 8, 31));
        case 3:  return between (timeOfDate (year, 10, 10), timeOfDate (year, 10, 31));
        default: return between (timeOfDate (year + 1, 3, 5), timeOfDate (year + 1, 4, 28));
    }
}

Report Company::latestReport (const Share& share, int64_t time) const
{
    Report report;
    if (share.story == Story::newcomer)
        return report;
    report.year = yearOf (time);
    report.quarter = 4;
    while (publishedOn (share, report.year, report.quarter) > time)
        if (--report.quarter == 0)
        {
            report.quarter = 4;
            --report.year;
        }

    for (int q = 1; q <= 4; ++q)
    {
        const double now = quarterProfit (share, report.year, q), before = quarterProfit (share, report.year - 1, q);
        report.profitOfYear += q <= report.quarter ? now : 0;
        report.profitOfYearBefore += q <= report.quarter ? before : 0;
        report.profitOfFourQuarters += q <= report.quarter ? now : before;
    }
    const double part = industryOf (share).netMargin / 100 * qualityOf (share);
    const auto incomeOf = [&] (double profit, int year)
    { return rounded (std::abs (profit) / part * (0.9 + 0.2 * unitOf (mix (share.key, 0xf3, static_cast<uint64_t> (year))))); };
    report.incomeOfYear = incomeOf (report.profitOfYear, report.year);
    report.incomeOfYearBefore = incomeOf (report.profitOfYearBefore, report.year - 1);
    report.operatingOfYear = rounded (report.profitOfYear * (1.12 + 0.1 * valueOf (share, 6)));

    const double years = report.year - 2024 + 0.25 * report.quarter;
    const double equity = 100 * usualProfit (share) / (industryOf (share).equityReturn * qualityOf (share));           // of the beginning of 2024
    const double profit = usualProfit (share) / equity, growth = 0.03 + 0.5 * growthOf (share);                         // parts of it, a year
    double change = share.loses ? -lastingLoss * profit * (exponential (lossGrowth * years) - 1) / lossGrowth : growth * years;
    // A year of loss eats up some of the equity, as far as it has passed. The equity of the beginning of 2024 is given, whatever was lost before.
    for (int year = std::min (report.year, 2024); share.mayLose && year <= std::max (report.year, 2024); ++year)
        if (model.loses (share, year))
        {
            const double passed = std::clamp (2024 + years - year, 0.0, 1.0), passedBefore2024 = year < 2024 ? 1 : 0;
            change -= (growth + singleLoss * profit) * (passed - passedBefore2024);
        }
    report.equity = rounded (equity * exponential (change));
    return report;
}

std::shared_ptr<v1::Financial> Company::financial (const Share& share, int64_t time) const
{
    const auto report = latestReport (share, time);
    if (report.quarter == 0)
        return nullptr;

    auto record = std::make_shared<v1::Financial>();
    auto& f = *record;
    const int day = presentAt (time).day;                // the day of the quotes
    f.code = share.info->code;
    f.name = share.info->name;
    f.totalShares = model.total (share, day);
    f.CirculateEquityA = share.isB() ? 0 : model.circulating (share, day);
    f.CirculateEquityB = share.isB() ? model.circulating (share, day) : 0;
    f.equity = report.equity;
    f.basicEps = tenThousandths (report.profitOfYear / f.totalShares);
    f.netAssetsPerShare = tenThousandths (f.equity / f.totalShares);
    f.roe = hundredths (100 * report.profitOfYear / f.equity);

    const auto& industry = industryOf (share);
    const double usualDebt = industry.debt / 100 * (isBank (industry) ? 0.98 + 0.04 * valueOf (share, 20) : 0.6 + 0.65 * valueOf (share, 20));
    const double debt = std::min (0.95, usualDebt * driftOf (share, 20, report, isBank (industry) ? 0.005 : 0.1));
    f.totalLiabilities = rounded (f.equity * debt / (1 - debt));
    f.totalAssets = f.equity + f.totalLiabilities;
    f.debtRatio = hundredths (100 * f.totalLiabilities / f.totalAssets);
    f.currentLiabilities = rounded (f.totalLiabilities * (0.6 + 0.35 * valueOf (share, 21)));
    f.longTermLiabilities = f.totalLiabilities - f.currentLiabilities;
    f.currentAssets = rounded (f.totalAssets * (0.35 + 0.35 * valueOf (share, 22)));
    f.fixedAssets = rounded ((f.totalAssets - f.currentAssets) * (0.4 + 0.4 * valueOf (share, 23)));
    f.inventories = rounded (f.currentAssets * (0.1 + 0.25 * valueOf (share, 24)) * driftOf (share, 24, report, 0.3));
    f.receivables = rounded (f.currentAssets * (0.1 + 0.3 * valueOf (share, 25)) * driftOf (share, 25, report, 0.3));
    f.capitalReserve = rounded (f.equity * (0.2 + 0.3 * valueOf (share, 26)) * driftOf (share, 26, report, 0.05));
    f.reservePerShare = tenThousandths (f.capitalReserve / f.totalShares);
    f.undistributedPerShare = tenThousandths (f.equity * (0.15 + 0.3 * valueOf (share, 27)) / f.totalShares);
    f.cashPerShare = tenThousandths (f.equity * (0.03 + 0.15 * valueOf (share, 28)) * driftOf (share, 28, report, 0.8) / f.totalShares);

    f.netMargin = hundredths (100 * report.profitOfYear / report.incomeOfYear);
    f.operatingMargin = hundredths (100 * report.operatingOfYear / report.incomeOfYear);
    if (industry.grossMargin > 0)
        f.grossMargin = hundredths (std::clamp (
            industry.grossMargin * (0.8 + 0.4 * valueOf (share, 29)) * qualityOf (share) * driftOf (share, 29, report, 0.1),
            std::max (2.0, f.operatingMargin + 2), 93.0));
    if ((report.profitOfYear > 0) == (report.profitOfYearBefore > 0))       // between a profit and a loss, a percentage says nothing
        f.profitGrowth = hundredths (100 * (report.profitOfYear - report.profitOfYearBefore) / std::abs (report.profitOfYearBefore));
    f.incomeGrowth = hundredths (100 * (report.incomeOfYear / report.incomeOfYearBefore - 1));

    constexpr const char* ends[] = { "03-31", "06-30", "09-30", "12-31" };
    auto more = std::make_shared<dvex::FinSupplement>();
    more->code = f.code;
    more->period = std::to_string (report.year) + "-" + ends[report.quarter - 1];
    more->primeOperationIncome = report.incomeOfYear;
    more->operatingProfit = report.operatingOfYear;
    more->netProfit = report.profitOfYear;
    f.supplement (std::move (more));
    return record;
}

} // namespace market
