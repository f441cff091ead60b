#include "TradeAt.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "ChartRecords.h"
#include "LimitUps.h"

namespace market
{
// At which price limit of the day a share stands: 1 for the upper one, -1 for the lower one, 0 for none.
static int limitReached (const v1::HisQuote& bar, const v1::ObjInfo& about)
{
    if (about.isIndex() || bar.previousClose <= 0)
        return 0;
    if (isLimitUp (bar, about))
        return 1;
    return isLimitDown (bar, about) ? -1 : 0;
}

// What was traded of a share up to a time, from the minutes of its day. An empty record if there are none.
static v1::HisQuote barUntil (int64_t time, const std::vector<v1::HisQuote>& minutes)
{
    v1::HisQuote bar;
    double amount = 0;
    for (const auto& minute : minutes)
        if (minute.time <= time)
        {
            bar = minute;                                // its money flows are those of the day so far, but its amount is its own
            amount += minute.amount;
        }
    bar.amount = amount;
    return bar;
}

// How far the latest trading day had gone when an article was written. During the day, an article on an index or a sector counts only the opening
// price: minutes of these are soon deleted, but the article must read the same for ever.
static TradeAt::State stateAt (int64_t time, int64_t latestDay, const v1::ObjInfo& about)
{
    if (latestDay != beijingMidnight (time))
        return TradeAt::State::beforeOpening;
    if (time >= latestDay + clock_times::close)
        return TradeAt::State::closed;
    return about.type == securityTypes::share ? TradeAt::State::duringTrade : TradeAt::State::atOpening;
}

// The prices and the trade of a security on a day, or on the latest day before on which it was traded. An empty record if there is none.
static v1::HisQuote latestDayBar (const Exchange& exchange, const std::string& code, int64_t day)
{
    const auto bars = exchange.dayBars (code, 1, day + secondsPerDay);
    return bars.empty() ? v1::HisQuote() : bars[0];
}

// Finds how a security or a sector had been traded when an article about it was written.
TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time)
{
    day = midnightOf (tradingDayNumber (time - clock_times::open));      // the latest day that had opened
    state = stateAt (time, day, about);
    const auto bar = state == State::duringTrade ? barUntil (time, exchange.minutes (about.code, day).minutes)
                                                 : latestDayBar (exchange, about.code, day);
    hasTrade = beijingMidnight (bar.time) == day && bar.previousClose > 0;       // after a suspension began, the latest bar is older
    if (! hasTrade)
        return;
    price = state == State::atOpening ? bar.open : bar.close;
    change = 100 * (price / bar.previousClose - 1);
    if (state == State::atOpening)
        return;
    amount = bar.amount;
    mainForceNet = mainForceNetOf (bar);
    limit = limitReached (bar, about);
}

// Finds how the price of a security had moved on the days before an article about it was written.
Trend::Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& trade)
{
    if (! trade.hasTrade)
        return;
    const auto endOfBars = trade.isOver() ? trade.day + secondsPerDay : trade.day;
    const auto bars = exchange.dayBars (about.code, days, endOfBars);
    findCloses (bars, trade);
    findStreaks (bars, about, trade);
    if (trade.isOver())
        compareWithDaysBefore (bars, trade);
}

// Collects the closes of up to 60 days before an article was written, and the price that it speaks of. Each close is found from the one after it and
// the change between them, so that there is no gap where a dividend was paid.
void Trend::findCloses (const std::vector<v1::HisQuote>& bars, const TradeAt& trade)
{
    closes = { trade.price };                            // newest first, until all are there
    if (! trade.isOver())                                // the running day has no bar yet: the close before follows from its change
        closes.push_back (trade.price / (1 + trade.change / 100));
    auto bar = bars.rbegin();                            // the bar of each day tells the close before that day
    for (; bar != bars.rend() && closes.size() < days; ++bar)
        closes.push_back (closes.back() * bar->previousClose / bar->close);
    std::ranges::reverse (closes);
    firstDay = trade.day;
    if (! bars.empty())                                  // the first close of a young share is from before its first bar: then, this bar counts
        firstDay = bar != bars.rend() ? bar->time : bars.front().time;
}

// Counts for how many days in a row the price has risen, and has been at its upper limit. Days of falls, and at the lower limit, are counted below 0.
void Trend::findStreaks (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& about, const TradeAt& trade)
{
    const auto movedSameWay = [&] (size_t day) { return (closes[day] - closes[day - 1]) * trade.change > 0; };
    for (size_t day = closes.size() - 1; day > 0 && movedSameWay (day); --day)
        streak += trade.change > 0 ? 1 : -1;
    if (trade.limit == 0)
        return;
    const auto isAtSameLimit = [&] (const v1::HisQuote& bar) { return limitReached (bar, about) == trade.limit; };
    const auto barsAtLimit = std::ranges::distance (bars | std::views::reverse | std::views::take_while (isAtSameLimit));
    const int daysWithoutBar = trade.isOver() ? 0 : 1;   // the day of the article has no bar until it is over
    daysAtLimit = trade.limit * (static_cast<int> (barsAtLimit) + daysWithoutBar);
}

// Compares the close and the trade of a day that is over, the last of `bars`, with the days before.
void Trend::compareWithDaysBefore (const std::vector<v1::HisQuote>& bars, const TradeAt& trade)
{
    const auto [lowestClose, highestClose] = std::ranges::minmax (closes);
    const bool areAllDaysKnown = closes.size() == days;
    isHighest = areAllDaysKnown && closes.back() == highestClose;
    isLowest = areAllDaysKnown && closes.back() == lowestClose;
    constexpr size_t daysCompared = 5;
    if (bars.size() <= daysCompared)
        return;
    const auto daysBefore = std::span (bars).last (daysCompared + 1).first (daysCompared);       // without the last bar, the day itself
    double averageAmount = 0;
    for (const auto& bar : daysBefore)
        averageAmount += bar.amount / daysCompared;
    amountRatio = trade.amount / averageAmount;
    amountBefore = daysBefore.back().amount;
    for (const auto& bar : std::span (bars).last (daysCompared))
        mainForceNet5Days += mainForceNetOf (bar);
}

double Trend::since (int count) const { return 100 * (closes.back() / closes[closes.size() - 1 - static_cast<size_t> (count)] - 1); }
} // namespace market
