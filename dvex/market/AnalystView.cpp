#include "AnalystView.h"

#include <algorithm>
#include <array>

#include "Averages.h"

namespace market
{
const char* nameOf (Rating rating) { return std::array { "减持", "中性", "增持", "买入" }[static_cast<size_t> (rating)]; }
Period yearToDateOf (const Report& report)
{
    return { report.incomeYearToDate, report.profitYearToDate, report.incomeYearToDateBefore, report.profitYearToDateBefore };
}

// Finds the results of a report's last quarter alone, and those of the same quarter a year before. Each report covers
// the whole year so far ("year to date"), so what the previous report covered is subtracted.
Period lastQuarterOf (const Report& report, const Report& previousReport)
{
    const Period yearToDate = yearToDateOf (report), untilPreviousReport = yearToDateOf (previousReport);

    // The year has only this quarter so far. The previous report is on the year before: nothing is subtracted.
    if (report.quarter == 1)
        return yearToDate;
    return { .income = yearToDate.income - untilPreviousReport.income,
             .profit = yearToDate.profit - untilPreviousReport.profit,
             .incomeYearBefore = yearToDate.incomeYearBefore - untilPreviousReport.incomeYearBefore,
             .profitYearBefore = yearToDate.profitYearBefore - untilPreviousReport.profitYearBefore };
}

static bool isYearly (const Report& report) { return report.quarter == 4; }      // the report on the fourth quarter covers the whole year
constexpr size_t quartersCompared = 12, reportsNeeded = quartersCompared + 1;    // the oldest quarter is compared with the report before it

// Finds what a company earned in each of the last twelve quarters. `reports` has the newest first, and one more than
// that. Each report covers the whole year so far, so what the one before it covered is subtracted.
static std::vector<Period> quartersOf (const std::vector<Report>& reports)
{
    std::vector<Period> quarters;
    for (size_t i = 0; i < quartersCompared; ++i)
    {
        const auto &report = reports[i], &previousReport = reports[i + 1];
        quarters.push_back (lastQuarterOf (report, previousReport));
    }
    return quarters;
}

// Collects a company's results in each of the last three whole years, the newest first. Companies report each quarter,
// always on the whole year so far, so the report on the fourth quarter covers a whole year.
static std::vector<Period> yearsOf (const std::vector<Report>& reports)
{
    std::vector<Period> years;

    // The reports on the last twelve quarters
    for (const auto& report : std::span (reports).first (quartersCompared))
        if (isYearly (report))
            years.push_back (yearToDateOf (report));
    return years;
}

// Collects what an analyst knows of a company's results at a time. Companies report each quarter, always on the whole
// year so far. With fewer reports than `reportsNeeded` (three years and a quarter), the results stay empty.
AnalystView::AnalystView (const Exchange& itsExchange, const std::string& itsCode, int64_t itsTime)
    : industry (itsExchange.industryOf (itsCode)), exchange (itsExchange), code (itsCode), time (itsTime)
{
    auto newestFirst = exchange.figures().reports (code, time, reportsNeeded);
    if (newestFirst.size() < reportsNeeded)
        return;
    reports = std::move (newestFirst);

    // If the latest report is on a whole year, years are compared with each other, otherwise quarters.
    periods = isYearly (latest()) ? yearsOf (reports) : quartersOf (reports);
    yearToDate = yearToDateOf (latest());
    lastQuarter = lastQuarterOf (latest(), reports[1]);

    // There always is a yearly report, as every fourth one covers a whole year.
    const auto& yearlyReport = *std::ranges::find_if (reports, isYearly);
    lastWholeYear = yearToDateOf (yearlyReport);
    lastWholeYearNumber = yearlyReport.year;
    profitForecast = findProfitForecast (yearlyReport);
}

// Whether analysts made a forecast from this yearly report, and there is a profit in the report or in the forecast.
static bool isUsefulAfter (const Report& yearlyReport, const YearFigures& forecast)
{
    const int yearOfTheirReport = yearOf (forecast.lastDay);
    return yearOfTheirReport == yearlyReport.year && (yearlyReport.profitYearToDate > 0 || forecast.profit > 0);
}

// Finds what analysts expect a company to earn in the year after its last yearly report, and what they expected before.
// The result is empty if there is no useful forecast.
std::optional<AnalystView::Expected> AnalystView::findProfitForecast (const Report& yearlyReport) const
{
    // The profits that were forecast by `time`, the latest one last. To expect a loss after a loss isn't useful.
    std::vector<double> expectedProfits;
    for (const auto& forecast : exchange.figures().forecasts (code))
        if (forecast.published <= time && isUsefulAfter (yearlyReport, forecast))
            expectedProfits.push_back (forecast.profit);
    if (expectedProfits.empty())
        return {};

    // 0 means that there was no forecast before the latest one.
    const double formerForecast = expectedProfits.size() > 1 ? expectedProfits[expectedProfits.size() - 2] : 0;
    return Expected { .year = yearlyReport.year + 1, .profit = expectedProfits.back(), .formerForecast = formerForecast,
                      .profitOfYearBefore = yearlyReport.profitYearToDate };
}

// By how many percent the profits of some companies have grown within a year. Companies that lost money in one of the
// two years are left out: between a loss and a profit, there is no percentage.
static std::vector<double> profitGrowthsOf (const std::vector<YearOnYear>& companies)
{
    std::vector<double> growths;
    for (const auto& [profit, profitYearBefore] : companies)
        if (profit > 0 && profitYearBefore > 0)
            growths.push_back (100 * (profit / profitYearBefore - 1));
    return growths;
}

// Finds how the company's industry does: how many companies have reported on the same quarter or year as this one, how
// many of them made a profit, and by how many percent their profits have grown within a year.
AnalystView::Peers AnalystView::peers() const
{
    if (industry == nullptr)
        return {};

    // After an annual report, whole years are compared, otherwise single quarters.
    constexpr int wholeYear = 0;
    const int quarter = isReportAnnual() ? wholeYear : latest().quarter;
    const auto companies = exchange.figures().profits (industry->code, latest().year, quarter, time);
    const auto withProfit = std::ranges::count_if (companies, [] (const YearOnYear& company) { return company.profit > 0; });

    // The growth is only known of companies with a profit in both years.
    const auto growths = profitGrowthsOf (companies);
    return { .withReport = companies.size(), .withProfit = static_cast<size_t> (withProfit), .withKnownGrowth = growths.size(),
             .medianGrowth = growths.empty() ? 0 : medianOf (growths) };
}

// How expensive the share is: its price, also compared with what the company earns and owns. This is looked up when it
// is first needed, and then kept.
const Valuation& AnalystView::valuation() const
{
    if (! itsValuation)
        itsValuation = exchange.figures().valuation (code, time);
    return *itsValuation;
}

// How many yearly profits a company of this industry usually costs: the median of all price-earnings ratios (pe), or 0
// if there is none. It is looked up when it is first needed, and then kept.
double AnalystView::medianPe() const
{
    if (industry == nullptr)
        return 0;
    if (! itsMedianPe)
    {
        constexpr int lastDayOnly = 1;
        const auto medians = exchange.figures().medianPriceEarnings (industry->code, lastDayOnly, time);
        itsMedianPe = medians.empty() ? 0 : medians[0].value;
    }
    return *itsMedianPe;
}

// Points for a rating: one if the profit grows by 8%, and another if it grows by 20%. A fall takes one away.
int AnalystView::growthPoints() const
{
    const double growth = ratedGrowth();
    return (growth >= 8) + (growth >= 20) - (growth < -5);
}

// Points for a rating: one if the share is 20% cheaper than others of its industry, measured by earnings. A dear share loses one or two.
int AnalystView::pricePoints() const
{
    const double percentDearer = isPeComparable() ? percentAboveMedianPe() : 0;
    return (percentDearer <= -20) - (percentDearer >= 30) - (percentDearer >= 80);
}

// Points that a rating loses because the profit fell in the latest report: one for 5%, and another for 20%.
int AnalystView::reportPoints() const
{
    const double growth = periods[0].profitGrowth();
    return -(growth <= -5) - (growth <= -20);
}

// What a research paper advises to do with the share: `buy` it, `add` some to those that one has, keep them
// (`neutral`), or `reduce` their number.
Rating AnalystView::rating() const
{
    // Too little is known of the company.
    if (! hasFinancialReport())
        return Rating::neutral;

    // A company that loses money is `neutral` at best. If its loss has grown by 40 percent in a year, it isn't.
    if (! isProfitable())
        return yearToDate.profitGrowth() <= -40 ? Rating::reduce : Rating::neutral;

    // What speaks for the share gives points, and what speaks against it takes some away.
    const int points = growthPoints() + pricePoints() + reportPoints();
    if (points >= 1)
        return Rating::buy;
    if (points >= -1)
        return Rating::add;
    return points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
