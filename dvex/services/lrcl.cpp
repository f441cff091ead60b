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
StampFeed stamps { "lrcl", { "LrclStockPool" } };

Pool margin { "LrclStockPool", [] (Library& library, int64_t time)
{
    const auto& exchange = library.exchange;
    std::vector<PoolItem> items;
    for (const auto& code : allShares (library.exchange))
    {
        auto days = exchange.figures().marginTrading (code, 45);             // enough for 30 up to that time
        std::erase_if (days, [=] (const auto& day) { return day.day + market::secondsPerDay > time; });          // figures appear the next morning
        if (days.size() < 30 || ! std::all_of (days.end() - 3, days.end(), [] (const auto& day) { return day.netBuying > 0; }))
            continue;
        const auto bars = exchange.dayBars (code, 20, time, market::Adjustment::forward);
        if (bars.size() < 20 || market::averageClose (bars, 1) <= market::averageClose (bars, 20))
            continue;

        const auto bought = [&] (int count)
        {
            double total = 0;
            for (auto day = days.end() - count; day != days.end(); ++day)
                total += day->netBuying;
            return total;
        };
        const auto traded = std::ranges::find (bars, days.back().day, &v1::HisQuote::time);
        const double amount = traded != bars.end() ? traded->amount : 0;
        items.push_back ({ code, json::Object { { "marketCode", code }, { "netMarginTradingSellAmt", bought (1) },
                                                { "marginTradingSellAmtRatio", amount > 0 ? std::round (10000 * bought (1) / amount) / 100 : 0.0 },
                                                { "netMarginTradingSellAmt5", bought (5) }, { "netMarginTradingSellAmt10", bought (10) },
                                                { "netMarginTradingSellAmt20", bought (20) }, { "netMarginTradingSellAmt30", bought (30) } } });
    }
    return items;
} };
}
}

using namespace service;

void lrcl::getResult (const std::string& signal, JsonCallback callback)
{
    answer ("lrcl::getResult", { runtime::decoded (signal) }, std::move (callback), [=] (Library& library)
    {
        return dataAnswer (margin.choose (library, signal));
    });
}

void lrcl::getUpdateTime (JsonCallback callback)
{
    answer ("lrcl::getUpdateTime", {}, std::move (callback),
            [] (Library& library) { return json::Object { { margin.node, margin.stamp (library) } }.text(); });
}

void lrcl::subscribeUpdate (JsonCallback callback) { stamps.subscribe (std::move (callback)); }
void lrcl::unsubscribeUpdate() { stamps.unsubscribe(); }
