#include "AnalystView.h"

#include <algorithm>
#include <array>

#include "Averages.h"

namespace market
{
const char* nameOf (Rating rating) { return std::array { "减持", "中性", "增持", "买入" }[static_cast<size_t> (rating)]; }
Period yearSoFar (const Report& report) { return { report.incomeOfYear, report.profitOfYear, report.incomeOfYearBefore, report.profitOfYearBefore }; }

// Reports count from the beginning of their year, so the last quarter is what came since the report before.
Period quarterOf (const Report& report, const Report& former)
{
    Period quarter = yearSoFar (report);
    if (report.quarter > 1)
    {
        quarter.income -= former.incomeOfYear;
        quarter.profit -= former.profitOfYear;
        quarter.incomeBefore -= former.incomeOfYearBefore;
        quarter.profitBefore -= former.profitOfYearBefore;
    }
    return quarter;
}

AnalystView::AnalystView (const Exchange& itsExchange, const std::string& itsCode, int64_t itsTime)
    : exchange (itsExchange), code (itsCode), time (itsTime)
{
    constexpr size_t quarters = 12;
    industry = exchange.industryOf (code);
    reports = exchange.figures().reports (code, time, quarters + 1);
    if (reports.size() <= quarters)                      // the company is too young to be compared with its past
    {
        reports.clear();
        return;
    }
    soFar = yearSoFar (reports[0]);
    quarter = quarterOf (reports[0], reports[1]);
    for (size_t i = 0; i < quarters; ++i)
        if (! isYear())
            periods.push_back (quarterOf (reports[i], reports[i + 1]));
        else if (reports[i].quarter == 4)
            periods.push_back (yearSoFar (reports[i]));

    const auto& lastYear = *std::ranges::find (reports, 4, &Report::quarter);
    wholeYear = yearSoFar (lastYear);
    wholeYearNumber = lastYear.year;
    expected = findExpected (lastYear);
}

// The newest forecast for the year after `lastYear`, and the one that analysts had published before it.
std::optional<AnalystView::Expected> AnalystView::findExpected (const Report& lastYear) const
{
    std::optional<Expected> newest;
    for (const auto& forecast : exchange.figures().forecasts (code))             // oldest first
    {
        const bool buildsOnLastYear = yearOf (forecast.year) == lastYear.year;
        const bool isProfitInEitherYear = lastYear.profitOfYear > 0 || forecast.profit > 0;
        if (forecast.published > time || ! buildsOnLastYear || ! isProfitInEitherYear)
            continue;
        const double formerForecast = newest ? newest->profit : 0;
        newest = Expected { lastYear.year + 1, forecast.profit, formerForecast, lastYear.profitOfYear };
    }
    return newest;
}

int64_t AnalystView::published() const { return exchange.figures().publishedOn (code, latest().year, latest().quarter); }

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
        peers.earning += profit > 0;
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
    if (! itsMedianPe)
    {
        const auto ratios = industry != nullptr ? exchange.figures().medianPriceEarnings (industry->code, 1, time) : std::vector<DayFigure>();
        itsMedianPe = ratios.empty() ? 0 : ratios[0].value;
    }
    return *itsMedianPe;
}

int AnalystView::growthPoints() const
{
    const double growth = ratedGrowth();
    return growth >= 20 ? 2 : growth >= 8 ? 1 : growth < -5 ? -1 : 0;
}

int AnalystView::pricePoints() const
{
    const double price = hasGap() ? gap() : 0;
    return price <= -20 ? 1 : price >= 80 ? -2 : price >= 30 ? -1 : 0;
}

int AnalystView::latestPoints() const
{
    const double growth = periods[0].growth();
    return growth <= -20 ? -2 : growth <= -5 ? -1 : 0;
}

// Research houses like most companies that they write about, and hardly ever advise to sell.
Rating AnalystView::rating() const
{
    if (! hasReport())
        return Rating::neutral;
    if (! earns())
        return soFar.growth() <= -40 ? Rating::reduce : Rating::neutral;
    const int points = growthPoints() + pricePoints() + latestPoints();
    return points >= 1 ? Rating::buy : points >= -1 ? Rating::add : points >= -4 ? Rating::neutral : Rating::reduce;
}
} // namespace market
