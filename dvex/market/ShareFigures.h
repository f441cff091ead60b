// What is known of a share day by day besides its trades: valuation, holdings, margin trading, forecasts and who bought it.
#pragma once

#include <optional>

#include "Buyers.h"
#include "Company.h"

namespace market
{
class Clock;

struct DayFigure   { int64_t day = 0; double value = 0; };               // day: Beijing midnight
struct DayHolding  { int64_t day = 0; double shares = 0, percent = 0; }; // percent: of the circulating shares; shares: later bonus shares included
struct DayMargin   { int64_t day = 0; double netBuying = 0, balance = 0; };

// Margin trading of a share or sector on its last day: yuan and shares.
struct MarginFigures
{
    double balance = 0, bought = 0, repaid = 0, net5Days = 0, net10Days = 0, net20Days = 0, net30Days = 0;
    double shortBalance = 0, sold = 0, covered = 0;      // the last two: shares
    double amount = 0, volume = 0;                       // of all trades, not only those on margin

    double net() const { return bought - repaid; }
    double netSold() const { return sold - covered; }
    MarginFigures& operator+= (const MarginFigures& other);
};

// What northbound investors hold of a share: the changes are percentage points. NaN: it was not listed then.
struct HoldingFigures { double shares = 0, bought = 0, percent = 0, percentOfAll = 0; std::array<double, 5> changes {}; };
inline constexpr std::array daysOfHoldingChanges { 1, 5, 10, 20, 30 };

struct YearOnYear  { double profit = 0, before = 0; };                  // before: a year earlier
struct YearFigures { int64_t lastDay = 0, published = 0; double profit = 0, income = 0; };         // lastDay: of the year
inline int yearOfForecast (const YearFigures& forecast) { return yearOf (forecast.lastDay) + 1; }  // it builds on the year before
struct DayBuyers   { int64_t day = 0; int flags = 0; };                  // flags: ShareFigures::buyersByDay
struct Valuation   { int64_t day = 0; double price = 0, value = 0, pe = 0, pb = 0; };    // day: of its last trade; value: of all shares, yuan

class ShareFigures
{
public:
    ShareFigures (const Directory& directory, const DailyModel& model, const Company& company, const Buyers& buyers, const Clock& clock);

    // All ascending, up to the last finished day.
    std::vector<DayFigure>  priceEarnings (const std::string& code, int count) const;    // the price as a multiple of four quarters' profit
    std::vector<DayFigure>  medianPriceEarnings (const std::string& industry, int count) const;          // of its members that earn money
    std::vector<DayHolding> northbound (const std::string& code) const;                  // Stock Connect shares only
    std::vector<DayMargin>  marginTrading (const std::string& code, int days = 800) const;               // shares of the margin list only

    std::optional<MarginFigures>  newestMargin (const std::string& code) const;          // of a share, not of a sector
    std::optional<HoldingFigures> newestHolding (const std::string& code) const;

    std::shared_ptr<v1::Financial> yearBefore (const std::string& code) const;
    // As the report tells on its day, also before that: the company knows first.
    auto ofQuarter (const std::string& code, int year, int quarter) const { return financial (code, publishedOn (code, year, quarter)); }
    std::vector<YearFigures> yearlyResults (const std::string& code) const;
    std::vector<YearFigures> forecasts (const std::string& code) const;                  // lastDay: of the results they build on

    // For what is written at some time, and reads the same ever after: reports published until then, and prices up to the close before that day.
    std::vector<Report> reports (const std::string& code, int64_t time, size_t count) const;             // newest first
    std::shared_ptr<v1::Financial> financial (const std::string& code, int64_t time) const;
    std::vector<YearOnYear> profits (const std::string& industry, int year, int quarter, int64_t time) const;
    Valuation valuation (const std::string& code, int64_t time) const;
    double  change (const std::string& code, int64_t from, int64_t to) const;
    int64_t publishedOn (const std::string& code, int year, int quarter) const;
    std::vector<DayFigure> priceEarnings (const std::string& code, int count, int64_t time) const;
    std::vector<DayFigure> medianPriceEarnings (const std::string& industry, int count, int64_t time) const;

    // 1 funds, 2 private funds, 4 abroad, 8 social security, 16 insurers, 32 northbound, 64 seats, 128 main force, 256 executives, 512 on margin
    std::vector<DayBuyers> buyersByDay (const std::string& code, int days = 800) const;
    DayBuyers buyersOfToday (const std::string& code) const;

private:
    int lastFinishedDay() const;
    double priceEarningsAt (double price, const Share& share, int day, int64_t time) const;
    void addPriceEarnings (const Share& share, const DayBar& bar, int64_t timeOfReports, std::vector<DayFigure>& list) const;
    double ratioBeforeOpening (const Share& share, const DayBar& today) const;
    void useNewestProfit (const Share& share, const DayBar& today, DayFigure& yesterday) const;
    std::vector<DayFigure> priceEarningsOf (const Share& share, int first, int last) const;
    std::vector<DayFigure> priceEarningsBefore (int64_t time, const Share& share, int count) const;
    template <typename RatiosOf>
    std::vector<DayFigure> medianByDay (const std::string& industry, const RatiosOf& ratiosOf) const;
    void addForecasts (const Share& share, const YearFigures& results, std::vector<YearFigures>& list) const;
    DayHolding holdingOn (const Share& share, int day, double latestCirculatingShares) const;
    double marginBalance (const Share& share, const DayBar& bar) const;
    std::vector<DayFigure> debtByDay (const Share& share, int first, int last) const;
    MarginFigures borrowedMoney (const Share& share, const std::vector<DayBar>& days, uint64_t random) const;
    MarginFigures borrowedShares (const Share& share, const std::vector<DayBar>& days, uint64_t random) const;
    int kindsOfBuyers (const Share& share, const DayBar& bar, int64_t time) const;

    const Directory& directory;
    const DailyModel& model;
    const Company& companies;
    const Buyers& buyers;
    const Clock& clock;
};

} // namespace market
