#include "TradeAt.h"

#include <cmath>

#include "ChartRecords.h"
#include "NumberText.h"

namespace market
{
std::string moneyText (double yuan)
{
    const double size = std::abs (yuan);
    return size >= 1e8 ? fixedText (size / 1e8, 2) + "亿元" : fixedText (size / 1e4, 0) + "万元";
}

TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time)
{
    const auto midnight = beijingMidnight (time), second = time - midnight;
    const bool begun = isTradingDay (midnight) && second >= clock_times::open;
    state = ! begun ? State::before : second >= clock_times::close ? State::closed : about.type == 9 ? State::running : State::opened;
    day = midnightOf (dayNumber (begun ? midnight : midnight - 1));
    if (state == State::running)
        readMinutes (exchange.minutes (about.code, day), time);
    else
        readBars (exchange.bars (about.code, dayPeriod, 1, day + secondsPerDay, Adjustment::none, nullptr, 0));
}

std::string TradeAt::move() const
{
    const auto percent = fixedText (std::abs (change), 2) + "%";
    if (state == State::opened)
        return percent == "0.00%" ? "平开" : (change > 0 ? "高开" : "低开") + percent;
    return percent == "0.00%" ? "平盘" : (change > 0 ? "涨" : "跌") + percent;
}

std::string TradeAt::moveOfItsTime() const
{
    constexpr const char* times[] { "前一交易日", "", "盘中", "收" };
    return known ? times[static_cast<size_t> (state)] + move() : "受关注";
}

void TradeAt::readBars (const std::vector<v1::HisQuote>& bars)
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
}

void TradeAt::readMinutes (const MinuteDay& minutes, int64_t time)
{
    if (minutes.head.time != day)                        // when a file has ended, its last day stays the present one
        return;
    for (const auto& minute : minutes.minutes)
        if (minute.time <= time)
        {
            known = true;
            price = minute.close;
            amount += minute.amount;
            mainNet = mainNetOf (minute);
        }
    change = known ? 100 * (price / minutes.head.previousClose - 1) : 0;
}
} // namespace market
