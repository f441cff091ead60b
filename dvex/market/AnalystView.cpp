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

// Reports count from the beginning of their year, so the last quarter is what came since the report before.
Period quarterOf (const Report& report, const Report& former)
{
    Period quarter = yearToDateOf (report);
    if (report.quarter > 1)
    {
        quarter.income -= former.incomeYearToDate;
        quarter.profit -= former.profitYearToDate;
        quarter.incomeBefore -= former.incomeYearToDateBefore;
        quarter.profitBefore -= former.profitYearToDateBefore;
    }
    return quarter;
}

// The results of some years, newest first: year by year if the newest report is that of a whole year, otherwise quarter by quarter.
static std::vector<Period> periodsOf (const std::vector<Report>& reports)
{
    const bool comparesYears = reports[0].quarter == 4;
    std::vector<Period> periods;
    for (size_t i = 0; i + 1 < reports.size(); ++i)      // the oldest report only shows what the quarter after it brought
    {
        if (! comparesYears)
            periods.push_back (quarterOf (reports[i], reports[i + 1]));
        else if (reports[i].quarter == 4)
            periods.push_back (yearToDateOf (reports[i]));
    }
    return periods;
}

AnalystView::AnalystView (const Exchange& itsExchange, const std::string& itsCode, int64_t itsTime)
    : exchange (itsExchange), code (itsCode), time (itsTime)
{
    industry = exchange.industryOf (code);
    constexpr size_t reportsOfThreeYears = 12;
    reports = exchange.figures().reports (code, time, reportsOfThreeYears + 1);
    if (reports.size() <= reportsOfThreeYears)           // the company is too young to be compared with its past
    {
        reports.clear();
        return;
    }
    yearToDate = yearToDateOf (reports[0]);
    quarter = quarterOf (reports[0], reports[1]);
    periods = periodsOf (reports);
    const auto& lastWholeYear = *std::ranges::find (reports, 4, &Report::quarter);
    wholeYear = yearToDateOf (lastWholeYear);
    wholeYearNumber = lastWholeYear.year;
    expected = findExpected (lastWholeYear);
}

// The newest forecast for the year after `lastYear`, and the one that analysts had published before it.
std::optional<AnalystView::Expected> AnalystView::findExpected (const Report& lastYear) const
{
    std::optional<Expected> newest;
    for (const auto& forecast : exchange.figures().forecasts (code))             // oldest first
    {
        const bool isPublished = forecast.published <= time;
        const bool isForNextYear = yearOf (forecast.year) == lastYear.year;      // forecasts are dated by the year whose results they build on
        const bool isProfitInEitherYear = lastYear.profitYearToDate > 0 || forecast.profit > 0;
        if (! isPublished || ! isForNextYear || ! isProfitInEitherYear)
            continue;
        const double formerForecast = newest ? newest->profit : 0;
        newest = Expected { lastYear.year + 1, forecast.profit, formerForecast, lastYear.profitYearToDate };
    }
    return newest;
}

int64_t AnalystView::published() const { return exchange.figures().publishedOn (code, latest().year, latest().quarter); }

// How the companies of the industry did in the period of the company's latest report: how many earned money, and how fast their profits grew.
AnalystView::Peers AnalystView::peers() const
{
    Peers peers;
    if (industry == nullptr)
        return peers;
    const int quarterOrWholeYear = isYear() ? 0 : latest().quarter;              // 0 stands for the whole year
    std::vector<double> growths;
    for (const auto& [profit, profitYearBefore] : exchange.figures().profits (industry->code, latest().year, quarterOrWholeYear, time))
    {
        ++peers.published;
        peers.earning += profit > 0 ? 1 : 0;
        if (profit > 0 && profitYearBefore > 0)
            growths.push_back (100 * (profit / profitYearBefore - 1));
    }
    peers.compared = growths.size();
    if (! growths.empty())
        peers.growth = medianOf (std::move (growths));
    return peers;
}

const Valuation& AnalystView::valuation() const
{
    if (! itsValuation)
        itsValuation = exchange.figures().valuation (code, time);
    return *itsValuation;
}

double AnalystView::medianPe() const
{
    if (industry == nullptr)
        return 0;
    if (! itsMedianPe)
    {
        const auto ofLastDay = exchange.figures().medianPriceEarnings (industry->code, 1, time);
        itsMedianPe = ofLastDay.empty() ? 0 : ofLastDay[0].value;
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
    const double percentDearer = hasGap() ? gap() : 0;
    return (percentDearer <= -20) - (percentDearer >= 30) - (percentDearer >= 80);
}

// Points that a rating loses because the profit fell in the latest report: one for 5%, and another for 20%.
int AnalystView::latestPoints() const
{
    const double growth = periods[0].growth();
    return -(growth <= -5) - (growth <= -20);
}

// Research houses like most companies that they write about, and hardly ever advise to sell.
Rating AnalystView::rating() const
{
    if (! hasReport())
        return Rating::neutral;
    if (! isProfitable())
        return yearToDate.growth() <= -40 ? Rating::reduce : Rating::neutral;
    const int points = growthPoints() + pricePoints() + latestPoints();
    if (points >= -1)
        return points >= 1 ? Rating::buy : Rating::add;
    return points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
