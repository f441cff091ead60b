// How trade in a security or sector had gone when something was written about it: so far, on the day that had closed, or on the
// trading day before. It is the same whenever that is read.
#pragma once

#include "Exchange.h"

namespace market
{
struct TradeAt
{
    enum class State { before, opened, running, closed };                        // opened: only the first price is looked at

    TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time);

    bool isOver() const { return state == State::closed || state == State::before; }

    State state;
    bool known = false;                                  // it was traded on that day
    int64_t day = 0;                                     // Beijing midnight of the day that the figures speak of
    double change = 0, price = 0, amount = 0, mainNet = 0;                       // change in percent
    int limit = 0;                                       // of a share: 1 at its upper price limit, -1 at the lower one

private:
    void readBars (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& about);
    void readMinutes (const MinuteDay& minutes, const v1::ObjInfo& about, int64_t time);
};

// What the days before make of it.
struct Trend
{
    static constexpr size_t days = 60;

    Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& trade);

    double since (int days) const;                       // percent; it needs as many closes
    double ofStreak() const { return since (std::abs (streak)); }

    std::vector<double> closes;                          // up to the price that the article speaks of, ex-rights days evened out
    int64_t first = 0;                                   // the day of the first one
    // Days in a row on which the price rose, below 0 fell; was at its upper limit, below 0 the lower one.
    int  streak = 0, limits = 0;
    bool highest = false, lowest = false;                // of all these closes, when the day was over
    double ratio = 0, amountBefore = 0, mainNet5 = 0;    // its amount, compared with the five days before; 0: the day isn't over
};
} // namespace market
