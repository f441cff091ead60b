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

TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time)
{
    const auto midnight = beijingMidnight (time), second = time - midnight;
    const bool begun = isTradingDay (midnight) && second >= clock_times::open;
    state = ! begun ? State::before
          : second >= clock_times::close ? State::closed
          : about.type == securityTypes::share ? State::running
          : State::opened;
    day = midnightOf (dayNumber (begun ? midnight : midnight - 1));
    if (state == State::running)
        readMinutes (exchange.minutes (about.code, day), about, time);
    else
        readBars (exchange.dayBars (about.code, 1, day + secondsPerDay), about);
}

void TradeAt::readBars (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& about)
{
    if (bars.empty() || bars[0].previousClose <= 0 || bars[0].time != day)
        return;
    const auto& bar = bars[0];
    known = true;
    price = state == State::opened ? bar.open : bar.close;
    change = 100 * (price / bar.previousClose - 1);
    if (state == State::opened)
        return;
    amount = bar.amount;
    mainNet = mainNetOf (bar);
    limit = limitOf (bar, about);
}

void TradeAt::readMinutes (const MinuteDay& minutes, const v1::ObjInfo& about, int64_t time)
{
    if (minutes.head.time != day)                        // when a file has ended, its last day stays the present one
        return;
    v1::HisQuote soFar;
    for (const auto& minute : minutes.minutes)
        if (minute.time <= time)
        {
            known = true;
            soFar.close = price = minute.close;
            amount += minute.amount;
            mainNet = mainNetOf (minute);
        }
    soFar.previousClose = minutes.head.previousClose;
    change = known ? 100 * (price / soFar.previousClose - 1) : 0;
    limit = known ? limitOf (soFar, about) : 0;
}

Trend::Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& trade)
{
    if (! trade.known)
        return;
    const bool isOver = trade.isOver();
    const auto bars = exchange.dayBars (about.code, days, isOver ? trade.day + secondsPerDay : trade.day);
    closes = { trade.price };
    if (! isOver)
        closes.push_back (trade.price / (1 + trade.change / 100));
    for (auto bar = bars.rbegin(); bar != bars.rend() && closes.size() < days; ++bar)
        closes.push_back (closes.back() * bar->previousClose / bar->close);
    std::ranges::reverse (closes);
    const size_t past = closes.size() - (isOver ? 0 : 1);                        // closes that `bars` may have
    first = bars.empty() ? trade.day : bars[bars.size() - std::min (bars.size(), past)].time;

    const auto moveBefore = [&] (size_t back) { return closes[closes.size() - 1 - back] - closes[closes.size() - 2 - back]; };
    size_t length = 0;
    while (length + 1 < closes.size() && moveBefore (length) * trade.change > 0)
        ++length;
    streak = static_cast<int> (length) * (trade.change > 0 ? 1 : -1);
    limits = trade.limit;
    for (auto bar = bars.rbegin() + (isOver && ! bars.empty() ? 1 : 0);
         limits != 0 && bar != bars.rend() && limitOf (*bar, about) == trade.limit; ++bar)
        limits += trade.limit;
    if (! isOver)
        return;
    const auto [low, high] = std::ranges::minmax (closes);
    highest = closes.size() == days && closes.back() == high;
    lowest = closes.size() == days && closes.back() == low;
    if (bars.size() < 6)
        return;
    double amount = 0;
    for (size_t i = bars.size() - 6; i < bars.size(); ++i)
    {
        amount += i + 1 < bars.size() ? bars[i].amount / 5 : 0;
        mainNet5 += i + 6 > bars.size() ? mainNetOf (bars[i]) : 0;
    }
    ratio = trade.amount / amount;
    amountBefore = bars[bars.size() - 2].amount;
}

double Trend::since (int count) const { return 100 * (closes.back() / closes[closes.size() - 1 - static_cast<size_t> (count)] - 1); }
} // namespace market
