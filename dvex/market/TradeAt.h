// How trade in a security or sector had gone when something was written about it: so far, on the day that had closed, or on the
// trading day before. It is the same whenever that is read.
#pragma once

#include "Exchange.h"

namespace market
{
std::string moneyText (double yuan);                     // "1.25亿元"; without a sign

struct TradeAt
{
    enum class State { before, opened, running, closed };                        // opened: only the first price is looked at

    TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time);

    std::string move() const;                            // "涨3.05%"
    std::string moveOfItsTime() const;                   // "收涨3.05%"
    std::string flow() const { return std::string (mainNet > 0 ? "流入" : "流出") + moneyText (mainNet); }
    bool hasLargeFlow() const { return mainNet >= 5e7 || mainNet <= -5e7; }

    State state;
    bool known = false;                                  // it was traded on that day
    int64_t day = 0;                                     // Beijing midnight of the day that the figures speak of
    double change = 0, price = 0, amount = 0, mainNet = 0;                       // change in percent

private:
    void readBars (const std::vector<v1::HisQuote>& bars);
    void readMinutes (const MinuteDay& minutes, int64_t time);
};
} // namespace market
