// What an analyst knows of a company at some time: its results, its price, what is expected of it, and how others in its industry do.
#pragma once

#include <optional>

#include "Exchange.h"
#include "ShareFigures.h"

namespace market
{
// A quarter, or a year. The changes are percent; that of a loss is above 0 when the loss became smaller, and NaN between a profit and a loss.
struct Period
{
    double income = 0, profit = 0, incomeYearBefore = 0, profitYearBefore = 0;

    bool   changedSign() const { return (profit > 0) != (profitYearBefore > 0); }                // from a profit to a loss, or back
    bool   isProfitGrowthKnown() const { return ! changedSign(); }
    double profitGrowth() const { return changedSign() ? dvex::unknown : 100 * (profit - profitYearBefore) / std::abs (profitYearBefore); }
    double incomeGrowth() const { return 100 * (income / incomeYearBefore - 1); }
    double margin() const { return 100 * profit / income; }
    double marginYearBefore() const { return 100 * profitYearBefore / incomeYearBefore; }
};

Period yearToDateOf (const Report& report);
Period lastQuarterOf (const Report& report, const Report& previousReport);

enum class Rating { reduce, neutral, add, buy };
const char* nameOf (Rating rating);                      // "减持"

class AnalystView
{
public:
    AnalystView (const Exchange& exchange, const std::string& code, int64_t time);

    bool hasFinancialReport() const { return ! reports.empty(); }                // else there is only a valuation
    bool isProfitable() const { return latest().profitYearToDate > 0; }
    const Report& latest() const { return reports.front(); }
    bool isReportAnnual() const { return latest().quarter == 4; }                // the latest report is that of a year
    bool isWithinYear() const { return latest().quarter == 2 || latest().quarter == 3; }         // its latest quarter isn't the whole year so far
    int64_t published() const { return exchange.figures().publishedOn (code, latest().year, latest().quarter); }
    std::vector<Period> periods;                         // newest first: quarters, or years where the latest report is that of a year
    Period yearToDate, lastQuarter;                      // of its year up to the latest report; of its last quarter alone
    Period lastWholeYear;                                // the newest one with a report
    int    lastWholeYearNumber = 0;

    struct Expected
    {
        int    year = 0;
        double profit = 0, formerForecast = 0, profitOfYearBefore = 0;           // formerForecast: what they expected earlier, 0: nothing

        bool   changesSign() const { return (profit > 0) != (profitOfYearBefore > 0); }
        double profitGrowth() const { return changesSign() ? dvex::unknown : 100 * (profit / profitOfYearBefore - 1); }
    };
    std::optional<Expected> profitForecast;              // of the first year without a report; none where a loss follows a loss

    struct Peers { size_t withReport = 0, withProfit = 0, withKnownGrowth = 0; double medianGrowth = 0; };       // withKnownGrowth: with two profits
    Peers peers() const;                                 // its industry in the same period, the company included

    const Valuation& valuation() const;
    double medianPe() const;                             // of its industry; 0: none
    double percentAboveMedianPe() const { return 100 * (valuation().pe / medianPe() - 1); }      // below 0: the share is cheaper
    bool   isPriceToEarningsMeaningful() const { return valuation().pe > 0 && ! hasLossAndProfit(); }
    bool   isPeComparable() const { return isPriceToEarningsMeaningful() && medianPe() > 0; }
    bool   hasLossAndProfit() const { return (yearToDate.profit > 0) != (lastWholeYear.profit > 0); }           // then their sum says little

    // The growth of the expected profit or, without a forecast, of the profit so far. Between a profit and a loss it isn't known, and not rated.
    double ratedGrowth() const { return profitForecast ? profitForecast->profitGrowth() : yearToDate.profitGrowth(); }
    Rating rating() const;
    int    growthPoints() const, pricePoints() const, reportPoints() const;      // what the rating adds up
    const v1::stBlock* industry = nullptr;

private:
    std::optional<Expected> findProfitForecast (const Report& lastYear) const;

    const Exchange& exchange;
    const std::string code;
    const int64_t time;
    std::vector<Report> reports;                         // newest first
    mutable std::optional<Valuation> itsValuation;
    mutable std::optional<double> itsMedianPe;
};
} // namespace market
