// The day of the northbound channels: amounts, and a point each minute. Both speak of the minutes that are over.
#include <dvex/bxzj.h>

#include "market/Northbound.h"
#include "services/Service.h"

namespace
{
using service::Library;

// The minutes of today that are over in one of the two channels.
std::vector<market::NorthboundMinute> minutesOf (Library& library, bool shanghai)
{
    const auto channel = shanghai ? market::Channel::shanghai : market::Channel::shenzhen;
    return market::northboundMinutes (library.exchange, library.settings.market.seed, channel);
}

// What northbound investors have bought and sold today, and how much of the day's limit is left. The latest minute has the sums since the opening.
json::Value amountsOf (const std::vector<market::NorthboundMinute>& minutes)
{
    const auto today = minutes.empty() ? market::NorthboundMinute() : minutes.back();
    return json::Object { { "used_amt", today.quotaUsed }, { "daily_amount_balance", market::northboundQuota - today.quotaUsed },
                          { "daily_amount_limit", market::northboundQuota }, { "total_amount", today.bought + today.sold },
                          { "buy_amount", today.bought }, { "sell_amount", today.sold },
                          { "net_buy", today.bought - today.sold }, { "net_in", today.quotaUsed } };
}

// A point of the line: what was bought less what was sold until this minute, and how much of the day's limit that used.
json::Value pointOf (const market::NorthboundMinute& minute)
{
    return json::Object { { "unix_trade_time", minute.time }, { "net_buy", minute.bought - minute.sold }, { "net_in", minute.quotaUsed } };
}

// Requests and subscriptions name the channel by its stock exchange.
service::Arguments channelName (bool shanghai) { return { shanghai ? "SH" : "SZ" }; }

// Sends a message to the subscribers of a channel whenever a minute of trade is over.
struct MinuteFeed
{
    using WriteMessage = std::function<std::string (const std::vector<market::NorthboundMinute>&)>;

    MinuteFeed (const char* name, WriteMessage writer)
        : writeMessage (std::move (writer)),
          subscriptions (name, [this] (Library& library, const service::Arguments& channel, service::CheckTimes times)
                               { pushNewMinute (library, channel, times); }) {}

    // Sends a message to the subscribers of a channel if a minute of trade has ended since the last check, some seconds ago.
    void pushNewMinute (Library& library, const service::Arguments& channel, service::CheckTimes times)
    {
        constexpr int64_t secondsOfMinute = 60;
        if (! times.hasNewPeriodBegun (secondsOfMinute))
            return;
        const bool isShanghai = channel.front() == "SH";
        const auto minutes = minutesOf (library, isShanghai);
        const bool hasNewMinuteOfTrade = ! minutes.empty() && minutes.back().time > times.lastCheck;
        if (hasNewMinuteOfTrade)
            subscriptions.pushToSubscribers (channel, writeMessage (minutes));
    }

    const WriteMessage writeMessage;
    service::Feed subscriptions;
};

MinuteFeed amountFeed { "bxzj::text", [] (const auto& minutes) { return service::nodeMessage ("/bxzj/text", amountsOf (minutes).text); } };
MinuteFeed pointFeed { "bxzj::line", [] (const auto& minutes) { return service::nodeMessage ("/bxzj/line", pointOf (minutes.back()).text); } };
}

// Today's northbound amounts in the channel through Shanghai or Shenzhen.
void bxzj::getText (bool shanghai, MarketCallback callback)
{
    service::answer ("bxzj::getText", channelName (shanghai), service::toTextCallback (std::move (callback), shanghai),
                     [=] (Library& library) { return amountsOf (minutesOf (library, shanghai)).text; });
}

// Sends these amounts again after each minute of trade.
void bxzj::subscribeText (bool shanghai, MarketCallback callback)
{
    amountFeed.subscriptions.subscribe (channelName (shanghai), service::toTextCallback (std::move (callback), shanghai));
}
void bxzj::unsubscribeText (bool shanghai) { amountFeed.subscriptions.unsubscribe (channelName (shanghai)); }

// Answers with the line of today's northbound money: a point for each minute that is over, the newest first.
void bxzj::getLine (bool shanghai, MarketCallback callback)
{
    service::answer ("bxzj::getLine", channelName (shanghai), service::toTextCallback (std::move (callback), shanghai), [=] (Library& library)
    {
        const auto wrappedPoint = [] (const market::NorthboundMinute& minute) { return json::Object { { "p", pointOf (minute) } }; };
        return json::Object { { "data", service::newestFirst (minutesOf (library, shanghai), wrappedPoint) } }.text();
    });
}

// Sends the next point of the line after each minute of trade.
void bxzj::subscribeLine (bool shanghai, MarketCallback callback)
{
    pointFeed.subscriptions.subscribe (channelName (shanghai), service::toTextCallback (std::move (callback), shanghai));
}
void bxzj::unsubscribeLine (bool shanghai) { pointFeed.subscriptions.unsubscribe (channelName (shanghai)); }
