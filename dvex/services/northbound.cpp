// The day of the northbound channels: amounts, and a point each minute. Both speak of the minutes that are over.
#include <dvex/bxzj.h>

#include "market/Northbound.h"
#include "services/Service.h"

namespace
{
using service::Library;

std::vector<market::NorthboundMinute> minutesOf (Library& library, bool shanghai)
{
    return market::northboundMinutes (library.exchange, library.settings.market.seed, shanghai);
}

json::Value amountsOf (const std::vector<market::NorthboundMinute>& minutes)
{
    const auto now = minutes.empty() ? market::NorthboundMinute() : minutes.back();
    return json::Object { { "used_amt", now.used }, { "daily_amount_balance", market::northboundLimit - now.used },
                          { "daily_amount_limit", market::northboundLimit }, { "total_amount", now.bought + now.sold },
                          { "buy_amount", now.bought }, { "sell_amount", now.sold },
                          { "net_buy", now.bought - now.sold }, { "net_in", now.used } };
}

json::Value pointOf (const market::NorthboundMinute& minute)
{
    return json::Object { { "unix_trade_time", minute.time }, { "net_buy", minute.bought - minute.sold }, { "net_in", minute.used } };
}

service::Arguments nameOf (bool shanghai) { return { shanghai ? "SH" : "SZ" }; }

// A family that pushes each minute once to each channel.
struct Minutes
{
    using Write = std::function<std::string (const std::vector<market::NorthboundMinute>&)>;

    Minutes (const char* name, Write writer)
        : write (std::move (writer)),
          feed (name, [this] (Library& library, const service::Arguments& arguments, service::Look look)
                      { watch (library, arguments, look); }) {}

    void watch (Library& library, const service::Arguments& arguments, service::Look look)
    {
        if (! look.hasNew (60))                                  // nothing can have changed
            return;
        const auto minutes = minutesOf (library, arguments == nameOf (true));
        if (! minutes.empty() && minutes.back().time > look.before)
            feed.push (arguments, write (minutes));
    }

    const Write write;
    service::Family feed;
};

Minutes texts { "bxzj::text", [] (const auto& minutes) { return service::node ("/bxzj/text", amountsOf (minutes).text); } };
Minutes lines { "bxzj::line", [] (const auto& minutes) { return service::node ("/bxzj/line", pointOf (minutes.back()).text); } };
}

void bxzj::getText (bool shanghai, MarketCallback callback)
{
    service::answer ("bxzj::getText", nameOf (shanghai), service::forMarket (std::move (callback), shanghai),
                     [=] (Library& library) { return amountsOf (minutesOf (library, shanghai)).text; });
}
void bxzj::subscribeText (bool shanghai, MarketCallback callback)
{
    texts.feed.subscribe (nameOf (shanghai), service::forMarket (std::move (callback), shanghai));
}
void bxzj::unsubscribeText (bool shanghai) { texts.feed.unsubscribe (nameOf (shanghai)); }

void bxzj::getLine (bool shanghai, MarketCallback callback)
{
    service::answer ("bxzj::getLine", nameOf (shanghai), service::forMarket (std::move (callback), shanghai), [=] (Library& library)
    {
        return json::Object { { "data", service::newestFirst (minutesOf (library, shanghai), [] (const auto& minute)
                                        { return json::Object { { "p", pointOf (minute) } }; }) } }.text();
    });
}
void bxzj::subscribeLine (bool shanghai, MarketCallback callback)
{
    lines.feed.subscribe (nameOf (shanghai), service::forMarket (std::move (callback), shanghai));
}
void bxzj::unsubscribeLine (bool shanghai) { lines.feed.unsubscribe (nameOf (shanghai)); }
