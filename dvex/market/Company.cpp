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
enum Subject : uint64_t { forTraits = 0xf1, forQuarter = 0xf2, forIncome = 0xf3 };

// In what a company differs from others, all its life.
enum Trait : uint64_t { priceEarnings = 1, quality = 3, growth = 5, operatingProfit = 6, dayOfReport = 10,       // 11 to 14: one for each quarter
                        debt = 20, currentLiabilities, currentAssets, fixedAssets, inventories, receivables, reserve, undistributedProfit,
                        cash, grossMargin };

// A random number from 0 to 1 that stays the same for a company.
double randomOf (const Share& share, uint64_t trait) { return randomFraction (share.key, forTraits, trait); }

// A random percentage between two others, always the same for a company. 35 percent is 0.35.
double randomPercent (int from, int to, const Share& share, Trait trait) { return from / 100.0 + (to - from) / 100.0 * randomOf (share, trait); }

const Industry& industryOf (const Share& share)
{
    const bool isKnown = share.industry >= 0;            // not that of B shares
    return isKnown ? industryTable()[static_cast<size_t> (share.industry)] : industryTable().back();
}

bool isBank (const Industry& industry) { return industry.debt > 80; }    // banks earn, and owe, much the same at any time

// How well a company earns compared with others of its industry: around 1. The dearest shares earn best.
double profitabilityOf (const Share& share) { return randomPercent (67, 127, share, Trait::quality) + 0.01 * std::sqrt (share.usualPrice); }

// Losses as parts of the profit that would be usual: of companies that lose money every year, and of others in a single year.
constexpr double lossRatioOfEveryYear = 0.7, lossRatioOfBadYear = 0.9, steadyLossGrowth = 0.12;         // growth: in a year
double fluctuationOf (const Share& share) { return share.scenario == Scenario::loss ? 0.01 : isBank (industryOf (share)) ? 0.02 : 0.16; }
double profitGrowthOf (const Share& share) { return randomPercent (-6, 24, share, Trait::growth); }      // a year
double equityGrowthOf (const Share& share) { return 0.03 + 0.5 * profitGrowthOf (share); }               // in a year with a profit

// Makes up a factor between `from` and `to` percent, by which a figure of a simulated company differs from its usual
// size. It changes slowly from one quarterly report to the next.
double changingPercent (double from, double to, const Share& share, Trait figure, const Report& report)
{
    // Each year has a random number from 0 to 1. With each quarter, it comes closer to that of the next year.
    const double randomThisYear = randomOf (share, randomBits (figure, static_cast<uint64_t> (report.year)));
    const double randomNextYear = randomOf (share, randomBits (figure, static_cast<uint64_t> (report.year + 1)));
    const double random = std::lerp (randomThisYear, randomNextYear, report.quarter / 4.0);

    // The random number 0 gives `from` percent, and 1 gives `to` percent. As a factor, 90 percent are 0.9.
    const double middle = (from + to) / 2 / 100, mostFromMiddle = (to - from) / 2 / 100;
    const double betweenMinus1And1 = 2 * random - 1;
    return middle + mostFromMiddle * betweenMinus1And1;
}

double rounded (double value) { return std::floor (value + 0.5); }
double roundToTenThousandths (double value) { return std::floor (value * 10000 + 0.5) / 10000; }
double percentOf (double part, double whole) { return roundToHundredths (100 * part / whole); }
double growthInPercent (double before, double now) { return (before > 0) == (now > 0) ? percentOf (now - before, std::abs (before)) : dvex::unknown; }
} // namespace

// What an ordinary simulated company like this one earns in a year, as part of the price that its share keeps coming back to.
double Company::earningsYield (const Share& share, int year)
{
    const double priceToEarnings = industryOf (share).priceEarnings * randomPercent (65, 140, share, Trait::priceEarnings);
    return exponential (profitGrowthOf (share) * (year - 2024)) / priceToEarnings;
}

// What an ordinary company like this one earned in 2024, in yuan.
static double usualProfitIn2024 (const Share& share) { return share.usualPrice * share.totalShares * Company::earningsYield (share, 2024); }

// What a simulated company would earn in a year if it hadn't grown since 2024, in yuan. A loss is below 0. The result
// only depends on the year because some companies have bad years, in which they lose money.
static double profitOrLossWithoutGrowth (const Share& share, int year, const DailyModel& model)
{
    // A loss is a fixed part of the profit that would be usual for the company.
    const double profitOfHealthyCompany = usualProfitIn2024 (share);
    if (share.losesEveryYear)
        return profitOfHealthyCompany * -lossRatioOfEveryYear;
    const bool isBadYear = model.losesMoneyIn (share, year);
    return isBadYear ? profitOfHealthyCompany * -lossRatioOfBadYear : profitOfHealthyCompany;
}

// Makes up what a simulated company earns in a quarter of a year, in yuan. A loss is below 0.
double Company::quarterProfit (const Share& share, int year, int quarter) const
{
    // Companies that lose money every year lose more each time, all at the same rate.
    const double yearlyGrowth = share.losesEveryYear ? steadyLossGrowth : profitGrowthOf (share);
    const double growthSince2024 = exponential (yearlyGrowth * (year - 2024));

    // By chance, the profit or loss is a little larger or smaller than usual.
    const auto numberOfQuarter = static_cast<uint64_t> (year * 4 + quarter);
    const double randomFactor = 1 + fluctuationOf (share) * randomNormal (model.seedOf (share), forQuarter, numberOfQuarter);

    // Which part of a year's profit each of the four quarters brings.
    constexpr double partsOfYear[] = { 0.22, 0.26, 0.28, 0.24 };
    const double profitWithoutGrowth = profitOrLossWithoutGrowth (share, year, model) * partsOfYear[quarter - 1];
    return rounded (profitWithoutGrowth * growthSince2024 * randomFactor);
}

// The first and the last day on which a company may publish its report on a quarter.
static std::pair<int64_t, int64_t> daysToPublish (const Share& share, int year, int quarter)
{
    if (quarter == 4)
        return { timeOfDate (year + 1, 3, 5), timeOfDate (year + 1, 4, 28) };
    if (quarter == 3)
        return { timeOfDate (year, 10, 10), timeOfDate (year, 10, 31) };
    if (quarter == 2)
        return { timeOfDate (year, 8, 1), timeOfDate (year, 8, 31) };
    const auto dayAfterAnnualReport = Company::publishedOn (share, year - 1, 4) + secondsPerDay;
    return { std::max (timeOfDate (year, 4, 12), dayAfterAnnualReport), timeOfDate (year, 4, 30) };
}

// Makes up the day on which a simulated company publishes its report on a quarter. Most reports come late.
int64_t Company::publishedOn (const Share& share, int year, int quarter)
{
    const auto [firstDay, lastDay] = daysToPublish (share, year, quarter);
    const auto possibleDays = static_cast<double> ((lastDay - firstDay) / secondsPerDay + 1);
    const double random = randomOf (share, Trait::dayOfReport + static_cast<uint64_t> (quarter)), lateness = std::sqrt (random);
    return firstDay + static_cast<int64_t> (lateness * possibleDays) * secondsPerDay;
}

// The latest report that a simulated company has published at a time. If there is none, its quarter is 0.
Report Company::latestReport (const Share& share, int64_t time) const
{
    if (share.scenario == Scenario::newcomer)
        return {};
    for (int year = yearOf (time); year > 0; --year)
        for (int quarter = 4; quarter > 0; --quarter)
            if (publishedOn (share, year, quarter) <= time)
                return reportOn (share, year, quarter);
    return {};
}

// Makes up the income from which a simulated company made this profit or loss in a year, or in its first quarters: all in yuan.
static double incomeFor (double profitOrLoss, const Share& share, int year)
{
    const double usualMargin = industryOf (share).netMargin / 100 * profitabilityOf (share);             // profit as part of the income
    const double luck = 0.9 + 0.2 * randomFraction (share.key, forIncome, static_cast<uint64_t> (year));
    return rounded (std::abs (profitOrLoss) / usualMargin * luck);
}

// Which part of a year lies between the beginning of 2024 and `time`. If `time` is earlier, the part is below 0.
static double partOfYearSince2024 (int year, double time) { return std::clamp<double> (time, year, year + 1) - std::clamp (2024, year, year + 1); }

// What a company loses in some years if its yearly loss grows steadily.
static double sumOfGrowingLosses (double yearlyLoss, double growth, double years) { return yearlyLoss * (exponential (growth * years) - 1) / growth; }

// How far the equity of a company grows from the beginning of 2024 to `time`, as a logarithm, if it grows in good
// years and shrinks in bad ones.
static double growthWithBadYears (const Share& share, double growthInGoodYear, double lossInBadYear, double time, const DailyModel& model)
{
    // At first, all years count as good ones. Then each bad year gets a loss in place of its growth. For a time before
    // 2024, all signs are reversed, as going back in time undoes growth and losses.
    double growth = growthInGoodYear * (time - 2024);
    const auto [firstYear, lastYear] = std::minmax ({ 2024, static_cast<int> (time) });
    for (int year = firstYear; year <= lastYear; ++year)
        if (model.losesMoneyIn (share, year))
            growth -= (growthInGoodYear + lossInBadYear) * partOfYearSince2024 (year, time);
    return growth;
}

// By which factor the equity of a simulated company (the money that belongs to its owners) changes from the beginning
// of 2024 to `time`, which may also be earlier. 2025.5 is the middle of 2025.
static double equityGrowthSince2024 (const Share& share, double equityIn2024, double time, const DailyModel& model)
{
    // What such a company usually earns in a year, as a part of its equity.
    const double profitPerEquity = usualProfitIn2024 (share) / equityIn2024;

    // The growth of all years is added up, and exponential() makes a factor of the sum. Two years with a growth of 0.1
    // each make 0.2, which is a factor of 1.22. Losses count as negative growth.
    if (share.losesEveryYear)
        return exponential (-sumOfGrowingLosses (lossRatioOfEveryYear * profitPerEquity, steadyLossGrowth, time - 2024));
    return exponential (growthWithBadYears (share, equityGrowthOf (share), lossRatioOfBadYear * profitPerEquity, time, model));
}

// Makes up the equity of a simulated company at the end of a quarter, in yuan: the money that belongs to its owners.
static double equityAfter (const Share& share, int year, int quarter, const DailyModel& model)
{
    // The equity of 2024 is computed from the profit of 2024. If the profit is 10 percent of the equity, the equity is
    // 10 times the profit.
    const double profitInPercentOfEquity = industryOf (share).equityReturn * profitabilityOf (share);
    const double equityIn2024 = 100 * usualProfitIn2024 (share) / profitInPercentOfEquity;

    // A time is a year with a fraction: the second quarter of 2025 ends at 2025.5.
    const double endOfQuarter = year + quarter / 4.0;
    return rounded (equityIn2024 * equityGrowthSince2024 (share, equityIn2024, endOfQuarter, model));
}

// What a simulated company earns from one quarter of a year to another, in yuan.
double Company::profitOf (const Share& share, int year, int firstQuarter, int lastQuarter) const
{
    double profit = 0;
    for (int quarter = firstQuarter; quarter <= lastQuarter; ++quarter)
        profit += quarterProfit (share, year, quarter);
    return profit;
}

// Makes up what a simulated company reports at the end of a quarter: on the year so far, and on the same quarters of the year before.
Report Company::reportOn (const Share& share, int year, int quarter) const
{
    Report report { .year = year, .quarter = quarter };
    report.profitYearToDate = profitOf (share, year, 1, quarter);
    report.profitYearToDateBefore = profitOf (share, year - 1, 1, quarter);
    const double profitInRestOfYearBefore = profitOf (share, year - 1, quarter + 1, 4);
    report.profitOfFourQuarters = report.profitYearToDate + profitInRestOfYearBefore;
    report.incomeYearToDate = incomeFor (report.profitYearToDate, share, year);
    report.incomeYearToDateBefore = incomeFor (report.profitYearToDateBefore, share, year - 1);
    report.operatingProfitYearToDate = rounded (report.profitYearToDate * randomPercent (112, 122, share, Trait::operatingProfit));
    report.equity = equityAfter (share, year, quarter, model);
    return report;
}

// Makes up which part of all that it has (its assets) a simulated company owes to others. Banks differ little in this.
static double partOwed (const Share& share, const Report& report)
{
    const auto& industry = industryOf (share);

    // Each company has a fixed factor by which it differs from what is usual in its industry: a bank one from 0.98 to 1.02.
    const double factorOfCompany = isBank (industry) ? randomPercent (98, 102, share, Trait::debt)
                                                     : randomPercent (60, 125, share, Trait::debt);

    // Its debt also changes a little from report to report.
    const double changeOverTime = isBank (industry) ? changingPercent (99.5, 100.5, share, Trait::debt, report)
                                                    : changingPercent (90, 110, share, Trait::debt, report);
    const double usualPart = industry.debt / 100;
    return std::min (0.95, usualPart * factorOfCompany * changeOverTime);
}

// Makes up what a simulated company owes and owns, in yuan.
static void fillDebtsAndAssets (v1::Financial& f, const Share& share, const Report& report)
{
    const double owedPart = partOwed (share, report), ownPart = 1 - owedPart;
    f.totalLiabilities = rounded (f.equity * owedPart / ownPart);
    f.totalAssets = f.equity + f.totalLiabilities;
    f.debtRatio = percentOf (f.totalLiabilities, f.totalAssets);
    f.currentLiabilities = rounded (f.totalLiabilities * randomPercent (60, 95, share, Trait::currentLiabilities));
    f.longTermLiabilities = f.totalLiabilities - f.currentLiabilities;
    f.currentAssets = rounded (f.totalAssets * randomPercent (35, 70, share, Trait::currentAssets));
    f.fixedAssets = rounded ((f.totalAssets - f.currentAssets) * randomPercent (40, 80, share, Trait::fixedAssets));
    const double usualInventories = f.currentAssets * randomPercent (10, 35, share, Trait::inventories);
    f.inventories = rounded (usualInventories * changingPercent (70, 130, share, Trait::inventories, report));
    const double usualReceivables = f.currentAssets * randomPercent (10, 40, share, Trait::receivables);
    f.receivables = rounded (usualReceivables * changingPercent (70, 130, share, Trait::receivables, report));
}

// Makes up the reserves, the undistributed profit and the cash of a simulated company, in yuan.
static void fillReserves (v1::Financial& f, const Share& share, const Report& report)
{
    const double usualReserve = f.equity * randomPercent (20, 50, share, Trait::reserve);
    f.capitalReserve = rounded (usualReserve * changingPercent (95, 105, share, Trait::reserve, report));
    f.reservePerShare = roundToTenThousandths (f.capitalReserve / f.totalShares);
    f.undistributedPerShare = roundToTenThousandths (f.equity * randomPercent (15, 45, share, Trait::undistributedProfit) / f.totalShares);
    const double usualCash = f.equity * randomPercent (3, 18, share, Trait::cash);
    f.cashPerShare = roundToTenThousandths (usualCash * changingPercent (20, 180, share, Trait::cash, report) / f.totalShares);
}

// Makes up the gross margin of a simulated company: which part of its income is left after the cost of the goods that
// it sells, in percent. It is close to what is usual in the industry.
static double makeUpGrossMargin (const Share& share, const Report& report, double operatingMargin)
{
    const double usualMargin = industryOf (share).grossMargin * randomPercent (80, 120, share, Trait::grossMargin) * profitabilityOf (share);
    const double margin = usualMargin * changingPercent (90, 110, share, Trait::grossMargin, report);

    // The operating margin is what is left after all other costs of the business, too: it must be smaller.
    const double lowest = std::max (2.0, operatingMargin + 2), highest = 93;
    return roundToHundredths (std::clamp (margin, lowest, highest));
}

// Fills in the profit margins and the growth of a simulated company, in percent.
static void fillMarginsAndGrowth (v1::Financial& f, const Share& share, const Report& report)
{
    f.netMargin = percentOf (report.profitYearToDate, report.incomeYearToDate);
    f.operatingMargin = percentOf (report.operatingProfitYearToDate, report.incomeYearToDate);
    const bool sellsGoods = industryOf (share).grossMargin > 0;
    if (sellsGoods)
        f.grossMargin = makeUpGrossMargin (share, report, f.operatingMargin);
    f.profitGrowth = growthInPercent (report.profitYearToDateBefore, report.profitYearToDate);
    f.incomeGrowth = roundToHundredths (100 * (report.incomeYearToDate / report.incomeYearToDateBefore - 1));  // unlike profit, never below 0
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

// Collects the figures of a simulated company as its latest report gives them at a time. Null if it has published none.
std::shared_ptr<v1::Financial> Company::financial (const Share& share, int64_t time) const
{
    const auto report = latestReport (share, time);
    if (report.quarter == 0)
        return nullptr;
    auto record = std::make_shared<v1::Financial>();
    auto& figures = *record;
    figures.code = share.info->code;
    figures.name = share.info->name;

    // Circulating shares are those that can be traded: A shares in yuan, B shares in foreign money.
    const int today = presentAt (time).day;
    figures.totalShares = model.totalShares (share, today);
    figures.CirculateEquityA = share.isBShare() ? 0 : model.circulatingShares (share, today);
    figures.CirculateEquityB = share.isBShare() ? model.circulatingShares (share, today) : 0;

    // Equity is the money that belongs to the owners. `basicEps`: earnings per share; `roe`: return on equity.
    figures.equity = report.equity;
    figures.basicEps = roundToTenThousandths (report.profitYearToDate / figures.totalShares);
    figures.netAssetsPerShare = roundToTenThousandths (figures.equity / figures.totalShares);
    figures.roe = percentOf (report.profitYearToDate, figures.equity);
    fillDebtsAndAssets (figures, share, report);
    fillReserves (figures, share, report);
    fillMarginsAndGrowth (figures, share, report);

    // Attaches the sums of money from which the margins were computed, such as the income since the year began.
    figures.supplement (supplementOf (share, report));
    return record;
}

} // namespace market
