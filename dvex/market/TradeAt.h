// How a security or a sector had been traded when something was written about it. It is the same whenever that is read.
#pragma once

#include "Exchange.h"

namespace market
{
struct TradeAt
{
    enum class State { beforeOpening, onlyOpeningKnown, duringTrade, closed };   // before the opening, the figures are those of the day before

    TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time);

    void setPrice (double newPrice, double closeBefore) { price = newPrice; change = 100 * (price / closeBefore - 1); }
    bool isDayOver() const { return state == State::closed || state == State::beforeOpening; }
    double closeOfLastFinishedDay() const { return isDayOver() ? price : price / (1 + change / 100); }
    int64_t endOfLastFinishedDay() const { return isDayOver() ? day + secondsPerDay : day; }

    State state;
    bool hasTrade = false;                               // on that day
    int64_t day = 0;                                     // Beijing midnight of the day that the figures speak of
    double change = 0, price = 0, amount = 0, mainForceNet = 0;                  // change in percent
    int limitReached = 0;                                // of a share: 1 at its upper price limit, -1 at the lower one
};

// What the days before make of it.
struct Trend
{
    static constexpr size_t mostDays = 60;

    Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& latestTrade);

    double since (int days) const;                       // percent; it needs as many closes
    double ofStreak() const { return since (std::abs (streak)); }

    std::vector<double> closes;                          // up to the price that the article speaks of, ex-rights days evened out
    int64_t firstDay = 0;                                // of the first one
    // Days in a row on which the price rose, below 0 fell; was at its upper limit, below 0 the lower one.
    int  streak = 0, daysAtLimit = 0;
    bool isHighest = false, isLowest = false;            // the latest of these closes, when the day was over
    // What was traded on the day, compared with the average of the five days before; what was traded the day before. 0: the day isn't over.
    double amountRatio = 0, amountBefore = 0, mainForceNet5Days = 0;

private:
    void findCloses (const std::vector<v1::HisQuote>& finishedDays, const TradeAt& trade);
    void addClosesBackwards (const std::vector<v1::HisQuote>& finishedDays, double newestClose);
    void findStreak (double latestChange);
    void countDaysAtLimit (const std::vector<v1::HisQuote>& finishedDays, const v1::ObjInfo& about, const TradeAt& trade);
    void compareLatestCloseWithOthers();
    void compareAmountOfDay (std::span<const v1::HisQuote> days);
};
} // namespace market
