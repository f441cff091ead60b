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

// The results that an analyst compares, newest first: year by year if the newest report is that of a whole year, otherwise quarter by quarter.
static std::vector<Period> periodsOf (const std::vector<Report>& reports)
{
    const bool comparesYears = reports[0].quarter == 4;  // the newest report
    std::vector<Period> periods;
    for (size_t i = 0; i + 1 < reports.size(); ++i)
    {
        const auto &report = reports[i], &previousReport = reports[i + 1];
        if (! comparesYears)
            periods.push_back (lastQuarterOf (report, previousReport));
        else if (report.quarter == 4)
            periods.push_back (yearToDateOf (report));
    }
    return periods;
}

// Collects what simulated research papers say of a company's results in the last three years. The reports of a younger company are left aside.
AnalystView::AnalystView (const Exchange& itsExchange, const std::string& itsCode, int64_t itsTime)
    : industry (itsExchange.industryOf (itsCode)), exchange (itsExchange), code (itsCode), time (itsTime)
{
    constexpr size_t reportsNeeded = 13;                 // twelve quarters, and the report before them
    reports = exchange.figures().reports (code, time, reportsNeeded);            // newest first
    if (reports.size() < reportsNeeded)
    {
        reports.clear();
        return;
    }
    yearToDate = yearToDateOf (reports[0]);
    quarter = lastQuarterOf (reports[0], reports[1]);
    periods = periodsOf (reports);
    const auto& lastWholeYear = *std::ranges::find (reports, 4, &Report::quarter);
    wholeYear = yearToDateOf (lastWholeYear);
    wholeYearNumber = lastWholeYear.year;
    expected = findExpected (lastWholeYear);
}

// What analysts expect a company to earn in the year after `lastYear`: their newest forecast, and the one before. A loss after a loss isn't told.
std::optional<AnalystView::Expected> AnalystView::findExpected (const Report& lastYear) const
{
    std::optional<Expected> newest;
    for (const auto& forecast : exchange.figures().forecasts (code))             // oldest first
    {
        const bool buildsOnLastYear = yearOf (forecast.year) == lastYear.year;   // forecasts are dated by the year before the expected one
        const bool isLossAfterLoss = lastYear.profitYearToDate <= 0 && forecast.profit <= 0;
        if (forecast.published > time || ! buildsOnLastYear || isLossAfterLoss)
            continue;
        const double formerForecast = newest ? newest->profit : 0;
        newest = Expected { .year = lastYear.year + 1, .profit = forecast.profit, .formerForecast = formerForecast,
                            .profitOfYearBefore = lastYear.profitYearToDate };
    }
    return newest;
}

int64_t AnalystView::published() const { return exchange.figures().publishedOn (code, latest().year, latest().quarter); }

// How the company's industry did in the period of its latest report: how many companies earned money, and the median growth of their profits.
AnalystView::Peers AnalystView::peers() const
{
    Peers peers;
    if (industry == nullptr)
        return peers;
    const int quarterCompared = isYear() ? 0 : latest().quarter;         // 0 asks for the whole year
    std::vector<double> growths;
    for (const auto& [profit, profitYearBefore] : exchange.figures().profits (industry->code, latest().year, quarterCompared, time))
    {
        ++peers.published;
        if (profit > 0)
            ++peers.earning;
        if (profit > 0 && profitYearBefore > 0)
            growths.push_back (100 * (profit / profitYearBefore - 1));
    }
    peers.compared = growths.size();
    if (! growths.empty())
        peers.growth = medianOf (std::move (growths));
    return peers;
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

// What a simulated research paper advises to do with a share. Like real ones, it hardly ever advises to sell: 0 points are enough for "add".
Rating AnalystView::rating() const
{
    if (! hasReport())
        return Rating::neutral;
    if (! isProfitable())
        return yearToDate.growth() <= -40 ? Rating::reduce : Rating::neutral;            // -40: the loss has grown by 40%
    const int points = growthPoints() + pricePoints() + latestPoints();  // from 3 for a cheap share that grows fast to -5
    if (points >= 1)
        return Rating::buy;
    if (points >= -1)
        return Rating::add;
    return points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
