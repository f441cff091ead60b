// Shares that investors buy on credit three days running while they rise.
#include <dvex/lrcl.h>

#include <algorithm>

#include "market/Averages.h"
#include "market/ShareFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
PoolUpdates updates { "lrcl", { "LrclStockPool" } };

Pool boughtOnCredit { "LrclStockPool", [] (Library& library, int64_t time)
{
    const auto& exchange = library.exchange;
    PoolItems items;
    for (const auto& code : allShareCodes (library.exchange))
    {
        auto days = exchange.figures().marginTrading (code, 45);             // enough for 30 up to that time
        std::erase_if (days, [=] (const auto& day) { return day.day + market::secondsPerDay > time; });          // figures appear the next morning
        const auto isBought = [] (const auto& day) { return day.netBuying > 0; };
        if (days.size() < 30 || ! std::all_of (days.end() - 3, days.end(), isBought))
            continue;
        const auto bars = exchange.dayBars (code, 20, time, market::Adjustment::forward);
        const double close = market::averageClose (bars, 1);             // rounded as the average is
        const bool isRising = bars.size() >= 20 && close > market::averageClose (bars, 20);
        if (! isRising)
            continue;

        const auto boughtInDays = [&] (int count)
        {
            double total = 0;
            for (auto day = days.end() - count; day != days.end(); ++day)
                total += day->netBuying;
            return total;
        };
        const auto traded = std::ranges::find (bars, days.back().day, &v1::HisQuote::time);
        const double amount = traded != bars.end() ? traded->amount : 0;
        const double percentOfTrade = amount > 0 ? std::round (10000 * boughtInDays (1) / amount) / 100 : 0.0;
        items.push_back ({ code, json::Object {
            { "marketCode", code }, { "netMarginTradingSellAmt", boughtInDays (1) }, { "marginTradingSellAmtRatio", percentOfTrade },
            { "netMarginTradingSellAmt5", boughtInDays (5) }, { "netMarginTradingSellAmt10", boughtInDays (10) },
            { "netMarginTradingSellAmt20", boughtInDays (20) }, { "netMarginTradingSellAmt30", boughtInDays (30) } } });
    }
    return items;
} };
}
}

using namespace service;

// Of the rising shares that investors buy on credit, those for which an indicator gave this signal lately.
void lrcl::getResult (const std::string& encodedSignal, JsonCallback callback)
{
    answer ("lrcl::getResult", ForLog { runtime::decoded (encodedSignal) }, std::move (callback),
            [=] (Library& library) { return dataAnswer (boughtOnCredit.itemsWithSignals (library, encodedSignal)); });
}

void lrcl::getUpdateTime (JsonCallback callback)
{
    answer ("lrcl::getUpdateTime", {}, std::move (callback),
            [] (Library& library) { return json::Object { { boughtOnCredit.name, boughtOnCredit.updateTimeInMilliseconds (library) } }.text(); });
}

void lrcl::subscribeUpdate (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void lrcl::unsubscribeUpdate() { updates.unsubscribe(); }
