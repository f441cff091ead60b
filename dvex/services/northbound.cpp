// The day of the northbound channels: amounts, and a point each minute. Both speak of the minutes that are over.
#include <dvex/bxzj.h>

#include "market/Northbound.h"
#include "services/Service.h"

namespace
{
using service::Library;
using Minutes = std::vector<market::NorthboundMinute>;
using WriteText = std::function<std::string (const Minutes&)>;

// The minutes of today that are over in one of the two channels.
Minutes minutesOfToday (Library& library, bool shanghai)
{
    const auto channel = shanghai ? market::Channel::shanghai : market::Channel::shenzhen;
    return market::northboundMinutes (library.exchange, library.settings.market.seed, channel);
}

// Tells the program for how much money foreign investors have traded shares today, in Shanghai or in Shenzhen. The
// money that they may bring into the country for this is limited by a daily quota.
std::string amountsOf (const Minutes& minutes)
{
    // Each minute has the sums of the day so far. Before the first one, they are 0.
    const auto today = minutes.empty() ? market::NorthboundMinute() : minutes.back();

    // An order to buy uses up the quota even before somebody sells. So "net_in" is mostly larger than "net_buy".
    const double netBought = today.bought - today.sold, netIn = today.quotaUsed;
    return json::Object { { "used_amt", today.quotaUsed }, { "daily_amount_balance", market::northboundQuota - today.quotaUsed },
                          { "daily_amount_limit", market::northboundQuota }, { "total_amount", today.bought + today.sold },
                          { "buy_amount", today.bought }, { "sell_amount", today.sold },
                          { "net_buy", netBought }, { "net_in", netIn } }.text();
}

// A point of the line that shows how much more foreign investors have bought than sold.
json::Object pointOf (const market::NorthboundMinute& minute)
{
    return { { "unix_trade_time", minute.time }, { "net_buy", minute.bought - minute.sold }, { "net_in", minute.quotaUsed } };
}

// The line of the day so far, the newest point first.
std::string lineOf (const Minutes& minutes)
{
    const auto recordOf = [] (const market::NorthboundMinute& minute) { return json::Object { { "p", pointOf (minute) } }; };
    return json::Object { { "data", service::newestFirst (minutes, recordOf) } }.text();
}

service::Arguments channelName (bool shanghai) { return { shanghai ? "SH" : "SZ" }; }
bool isShanghai (const service::Arguments& channel) { return channel == channelName (true); }
bool hasTradeSince (int64_t time, const Minutes& minutes) { return ! minutes.empty() && minutes.back().time > time; }

// Answers a request on the trade of today in one of the two channels.
void answer (const char* request, bool shanghai, MarketCallback callback, const WriteText& writeAnswer)
{
    const auto compute = [writeAnswer, shanghai] (Library& library) { return writeAnswer (minutesOfToday (library, shanghai)); };
    service::answer (request, channelName (shanghai), service::toTextCallback (std::move (callback), shanghai), compute);
}

// Sends a message to the subscribers of a channel after each minute of trade.
struct MinuteFeed
{
    MinuteFeed (const char* name, WriteText writer)
        : writeMessage (std::move (writer)), feed (name, std::bind_front (&MinuteFeed::pushNewMinute, this)) {}

    void subscribe (bool shanghai, MarketCallback callback) { feed.subscribe (channelName (shanghai), service::toTextCallback (callback, shanghai)); }
    void unsubscribe (bool shanghai) { feed.unsubscribe (channelName (shanghai)); }

    // Looks once a minute whether there was trade in a channel since the last check. If so, its subscribers get a message.
    void pushNewMinute (Library& library, const service::Arguments& channel, service::CheckTimes times)
    {
        constexpr int64_t secondsOfMinute = 60;
        if (! times.hasNewPeriodBegun (secondsOfMinute))
            return;
        const auto minutes = minutesOfToday (library, isShanghai (channel));
        if (hasTradeSince (times.lastCheck, minutes))
            feed.pushToSubscribers (channel, writeMessage (minutes));
    }

    const WriteText writeMessage;
    service::Feed feed;
};

MinuteFeed amountFeed { "bxzj::text", [] (const Minutes& minutes) { return service::nodeMessage ("/bxzj/text", amountsOf (minutes)); } };
MinuteFeed pointFeed { "bxzj::line", [] (const Minutes& minutes) { return service::nodeMessage ("/bxzj/line", pointOf (minutes.back()).text()); } };
}

// Answers with the amounts that foreign investors have traded today through Shanghai or Shenzhen.
void bxzj::getText (bool shanghai, MarketCallback callback) { answer ("bxzj::getText", shanghai, std::move (callback), amountsOf); }
// Sends these amounts after each minute of trade.
void bxzj::subscribeText (bool shanghai, MarketCallback callback) { amountFeed.subscribe (shanghai, std::move (callback)); }
void bxzj::unsubscribeText (bool shanghai) { amountFeed.unsubscribe (shanghai); }

// Answers with a line of how much more foreign investors have bought than sold, minute by minute.
void bxzj::getLine (bool shanghai, MarketCallback callback) { answer ("bxzj::getLine", shanghai, std::move (callback), lineOf); }
// Sends the next point of the line after each minute of trade.
void bxzj::subscribeLine (bool shanghai, MarketCallback callback) { pointFeed.subscribe (shanghai, std::move (callback)); }
void bxzj::unsubscribeLine (bool shanghai) { pointFeed.unsubscribe (shanghai); }
