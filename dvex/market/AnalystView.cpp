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

// The results of each of the last twelve quarters, found by subtracting the previous report, as a report covers the whole year to date.
static std::vector<Period> quartersOf (const std::vector<Report>& reports)
{
    std::vector<Period> quarters;
    for (size_t i = 0; i < quartersCompared; ++i)
        quarters.push_back (lastQuarterOf (reports[i], reports[i + 1]));
    return quarters;
}

// Collects the results of the last three whole years, the newest first. Of the reports on twelve quarters, every fourth covers a whole year.
static std::vector<Period> yearsOf (const std::vector<Report>& reports)
{
    std::vector<Period> years;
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

static std::vector<double> profitGrowthsOf (const std::vector<YearOnYear>& companies)
{
    std::vector<double> growths;
    for (const auto& [profit, profitYearBefore] : companies)
        if (profit > 0 && profitYearBefore > 0)
            growths.push_back (100 * (profit / profitYearBefore - 1));
    return growths;
}

// Counts the companies of the same industry that have published a report on the same period, and finds how their profits have grown.
AnalystView::Peers AnalystView::peers() const
{
    if (industry == nullptr)
        return {};
    constexpr int wholeYearOnly = 0;
    const auto companies = exchange.figures().profits (industry->code, latest().year, isReportAnnual() ? wholeYearOnly : latest().quarter, time);
    const auto withProfit = std::ranges::count_if (companies, [] (const YearOnYear& company) { return company.profit > 0; });
    const auto growths = profitGrowthsOf (companies);
    return { .withReport = companies.size(), .withProfit = static_cast<size_t> (withProfit), .withKnownGrowth = growths.size(),
             .medianGrowth = growths.empty() ? 0 : medianOf (growths) };
}

// The price of the share beside earnings and assets, looked up once.
const Valuation& AnalystView::valuation() const
{
    if (! itsValuation)
        itsValuation = exchange.figures().valuation (code, time);
    return *itsValuation;
}

// The median price-earnings ratio in the company's industry, looked up once. 0: there is none.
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

// What a research paper advises to do with the share.
Rating AnalystView::rating() const
{
    if (! hasFinancialReport())
        return Rating::neutral;
    if (! isProfitable())
        return yearToDate.profitGrowth() <= -40 ? Rating::reduce : Rating::neutral;
    const int points = growthPoints() + pricePoints() + reportPoints();
    if (points >= 1)
        return Rating::buy;
    if (points >= -1)
        return Rating::add;
    return points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
