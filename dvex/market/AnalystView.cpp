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

// The results of a report's last quarter alone. Reports cover the whole year to date, so what the previous report covered is subtracted.
Period lastQuarterOf (const Report& report, const Report& previousReport)
{
    const Period yearToDate = yearToDateOf (report), untilPreviousReport = yearToDateOf (previousReport);
    if (report.quarter == 1)                             // the year has only this quarter yet; the previous report is that of the last year
        return yearToDate;
    return { .income = yearToDate.income - untilPreviousReport.income,
             .profit = yearToDate.profit - untilPreviousReport.profit,
             .incomeYearBefore = yearToDate.incomeYearBefore - untilPreviousReport.incomeYearBefore,
             .profitYearBefore = yearToDate.profitYearBefore - untilPreviousReport.profitYearBefore };
}

constexpr size_t quartersCompared = 12, reportsNeeded = quartersCompared + 1;    // the oldest quarter is compared with the report before it

static std::vector<Period> quartersOf (const std::vector<Report>& reports)
{
    std::vector<Period> quarters;
    for (size_t i = 0; i < quartersCompared; ++i)
        quarters.push_back (lastQuarterOf (reports[i], reports[i + 1]));
    return quarters;
}

static std::vector<Period> yearsOf (const std::vector<Report>& reports)
{
    std::vector<Period> years;
    for (size_t i = 0; i < quartersCompared; ++i)
        if (reports[i].quarter == 4)
            years.push_back (yearToDateOf (reports[i]));
    return years;
}

// Collects the results of a company that has published reports for three years.
AnalystView::AnalystView (const Exchange& itsExchange, const std::string& itsCode, int64_t itsTime)
    : industry (itsExchange.industryOf (itsCode)), exchange (itsExchange), code (itsCode), time (itsTime)
{
    auto newestReports = exchange.figures().reports (code, time, reportsNeeded);
    if (newestReports.size() < reportsNeeded)
        return;
    reports = std::move (newestReports);
    yearToDate = yearToDateOf (reports[0]);
    quarter = lastQuarterOf (reports[0], reports[1]);
    periods = isYear() ? yearsOf (reports) : quartersOf (reports);
    const auto& lastYear = *std::ranges::find (reports, 4, &Report::quarter);
    wholeYear = yearToDateOf (lastYear);
    wholeYearNumber = lastYear.year;
    expected = findExpected (lastYear);
}

// What analysts expect a company to earn in the year after its last yearly report, unless that is one more loss.
std::optional<AnalystView::Expected> AnalystView::findExpected (const Report& lastYear) const
{
    std::optional<Expected> newest;
    for (const auto& [lastReportedDay, published, profit, income] : exchange.figures().forecasts (code))
    {
        const bool isForNextYear = yearOf (lastReportedDay) == lastYear.year;
        const bool isOneMoreLoss = lastYear.profitYearToDate <= 0 && profit <= 0;
        if (published > time || ! isForNextYear || isOneMoreLoss)
            continue;
        const double formerForecast = newest ? newest->profit : 0;
        newest = { .year = lastYear.year + 1, .profit = profit, .formerForecast = formerForecast, .profitOfYearBefore = lastYear.profitYearToDate };
    }
    return newest;
}

int64_t AnalystView::published() const { return exchange.figures().publishedOn (code, latest().year, latest().quarter); }

static std::vector<double> profitGrowthsOf (const std::vector<YearOnYear>& companies)
{
    std::vector<double> growths;
    for (const auto& [profit, profitYearBefore] : companies)
        if (profit > 0 && profitYearBefore > 0)
            growths.push_back (100 * (profit / profitYearBefore - 1));
    return growths;
}

// How the companies of the same industry did in the period of the latest report.
AnalystView::Peers AnalystView::peers() const
{
    if (industry == nullptr)
        return {};
    constexpr int allQuarters = 0;
    const int quarterCompared = isYear() ? allQuarters : latest().quarter;
    const auto companies = exchange.figures().profits (industry->code, latest().year, quarterCompared, time);
    const auto earning = std::ranges::count_if (companies, [] (const YearOnYear& company) { return company.profit > 0; });
    const auto growths = profitGrowthsOf (companies);
    return { .published = companies.size(), .earning = static_cast<size_t> (earning), .compared = growths.size(),
             .growth = growths.empty() ? 0 : medianOf (growths) };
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
int AnalystView::latestPoints() const
{
    const double growth = periods[0].growth();
    return -(growth <= -5) - (growth <= -20);
}

// What a research paper advises to do with the share.
Rating AnalystView::rating() const
{
    if (! hasReport())
        return Rating::neutral;
    if (! isProfitable())
        return yearToDate.growth() <= -40 ? Rating::reduce : Rating::neutral;
    const int points = growthPoints() + pricePoints() + latestPoints();
    if (points >= 1)
        return Rating::buy;
    if (points >= -1)
        return Rating::add;
    return points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
