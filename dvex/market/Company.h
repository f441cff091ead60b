// What companies publish: quarterly results and the balance that goes with them.
#pragma once

#include "DailyModel.h"

namespace market
{
// Figures of the share's latest published report at some time.
struct Report
{
    int    year = 0, quarter = 0;          // quarter 0: nothing published
    double profitYearToDate = 0, profitYearToDateBefore = 0, profitOfFourQuarters = 0;   // before: in the same part of the year before
    double incomeYearToDate = 0, incomeYearToDateBefore = 0, operatingProfitYearToDate = 0;
    double equity = 0;
};

class Company
{
public:
    explicit Company (const DailyModel& dailyModel) : model (dailyModel) {}

    Report latestReport (const Share& share, int64_t time) const;
    double quarterProfit (const Share& share, int year, int quarter) const;      // quarter 1 to 4
    double profitOf (const Share& share, int year, int firstQuarter, int lastQuarter) const;
    static int64_t publishedOn (const Share& share, int year, int quarter);
    std::shared_ptr<v1::Financial> financial (const Share& share, int64_t time) const;
    static double earningsYield (const Share& share, int year);

private:
    Report reportOn (const Share& share, int year, int quarter) const;

    const DailyModel& model;
};

} // namespace market
