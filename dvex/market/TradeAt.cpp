#include "TradeAt.h"

#include <algorithm>
#include <cmath>

#include "ChartRecords.h"
#include "LimitUps.h"
#include "NumberText.h"

namespace market
{
// 1: closed at its upper price limit, -1: at the lower one
static int limitOf (const v1::HisQuote& bar, const v1::ObjInfo& about)
{
    if (about.isIndex() || bar.previousClose <= 0)
        return 0;
    return isLimitUp (bar, about) ? 1 : isLimitDown (bar, about) ? -1 : 0;
}

// How trade stood at a time, and the same whenever it is asked for. Until the close, that holds for shares only: of an index, the open counts.
TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time)
{
    const auto midnight = beijingMidnight (time), second = time - midnight;
    const bool hasOpened = isTradingDay (midnight) && second >= clock_times::open;
    state = ! hasOpened ? State::beforeOpening
          : second >= clock_times::close ? State::closed
          : about.type == securityTypes::share ? State::duringTrade
          : State::atOpening;
    day = midnightOf (tradingDayNumber (hasOpened ? midnight : midnight - 1));
    if (state == State::duringTrade)
        readMinutes (exchange.minutes (about.code, day), about, time);
    else
        readBars (exchange.dayBars (about.code, 1, day + secondsPerDay), about);
}

// Takes the figures of a day from its bar. At the opening, only the first price is known.
void TradeAt::readBars (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& about)
{
    if (bars.empty() || bars[0].previousClose <= 0 || bars[0].time != day)
        return;
    const auto& bar = bars[0];
    hasTrade = true;
    price = state == State::atOpening ? bar.open : bar.close;
    change = 100 * (price / bar.previousClose - 1);
    if (state == State::atOpening)
        return;
    amount = bar.amount;
    mainForceNet = mainForceNetOf (bar);
    limit = limitOf (bar, about);
}

// Takes the figures of a day from its minutes up to a time.
void TradeAt::readMinutes (const MinuteDay& minutes, const v1::ObjInfo& about, int64_t time)
{
    if (minutes.head.time != day)                        // when a file has ended, its last day stays the present one
        return;
    v1::HisQuote soFar;
    for (const auto& minute : minutes.minutes)
        if (minute.time <= time)
        {
            hasTrade = true;
            soFar.close = price = minute.close;
            amount += minute.amount;
            mainForceNet = mainForceNetOf (minute);      // unlike its amount, the money flows of a minute are those of the day so far
        }
    if (! hasTrade)
        return;
    soFar.previousClose = minutes.head.previousClose;
    change = 100 * (price / soFar.previousClose - 1);
    limit = limitOf (soFar, about);
}

Trend::Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& trade)
{
    if (! trade.hasTrade)
        return;
    // The bars end with the day that the article speaks of, or, if it wasn't over, with the day before.
    const bool isOver = trade.isOver();
    const auto bars = exchange.dayBars (about.code, days, isOver ? trade.day + secondsPerDay : trade.day);
    closes = { trade.price };                            // newest first, until all are there
    if (! isOver)
        closes.push_back (trade.price / (1 + trade.change / 100));
    for (auto bar = bars.rbegin(); bar != bars.rend() && closes.size() < days; ++bar)
        closes.push_back (closes.back() * bar->previousClose / bar->close);
    std::ranges::reverse (closes);
    const size_t closesOfBars = closes.size() - (isOver ? 0 : 1);
    firstDay = bars.empty() ? trade.day : bars[bars.size() - std::min (bars.size(), closesOfBars)].time;
    readStreaks (bars, about, trade);
    if (isOver)
        readAmounts (bars, trade);
}

// Counts for how many days in a row the price has gone the same way, and for how many it has been at the same limit.
void Trend::readStreaks (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& about, const TradeAt& trade)
{
    const auto moveBefore = [&] (size_t daysAgo) { return closes[closes.size() - 1 - daysAgo] - closes[closes.size() - 2 - daysAgo]; };
    size_t length = 0;
    while (length + 1 < closes.size() && moveBefore (length) * trade.change > 0)
        ++length;
    streak = static_cast<int> (length) * (trade.change > 0 ? 1 : -1);
    daysAtLimit = trade.limit;
    if (trade.limit == 0)
        return;
    const bool isDayAmongBars = trade.isOver() && ! bars.empty();
    for (auto bar = bars.rbegin() + (isDayAmongBars ? 1 : 0); bar != bars.rend() && limitOf (*bar, about) == trade.limit; ++bar)
        daysAtLimit += trade.limit;
}

// Compares a day that is over, the last of `bars`, with the days before.
void Trend::readAmounts (const std::vector<v1::HisQuote>& bars, const TradeAt& trade)
{
    const auto [lowestClose, highestClose] = std::ranges::minmax (closes);
    highest = closes.size() == days && closes.back() == highestClose;
    lowest = closes.size() == days && closes.back() == lowestClose;
    constexpr size_t daysCompared = 5;
    if (bars.size() <= daysCompared)
        return;
    double usualAmount = 0;                              // the average of the days before
    for (size_t i = bars.size() - 1 - daysCompared; i < bars.size() - 1; ++i)
        usualAmount += bars[i].amount / daysCompared;
    for (size_t i = bars.size() - daysCompared; i < bars.size(); ++i)
        mainForceNet5Days += mainForceNetOf (bars[i]);
    amountRatio = trade.amount / usualAmount;
    amountBefore = bars[bars.size() - 2].amount;
}

double Trend::since (int count) const { return 100 * (closes.back() / closes[closes.size() - 1 - static_cast<size_t> (count)] - 1); }
} // namespace market
