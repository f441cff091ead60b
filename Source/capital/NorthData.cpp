#include "capital/NorthData.h"

#include <functional>

#include <dvex/lookups.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
using NorthFeed = DataFeed<std::string, bool>;

// What the exchange sends about one channel by itself. All panels share the subscription.
template <auto subscribe, auto unsubscribe> NorthFeed& feedOf (const NorthChannel& channel)
{
    static NorthFeed shanghai { std::bind_front (subscribe, true), std::bind_front (unsubscribe, true) };
    static NorthFeed shenzhen { std::bind_front (subscribe, false), std::bind_front (unsubscribe, false) };
    return channel.shanghai ? shanghai : shenzhen;
}

// A question about one channel. The exchange names the channel in its answer, too, which nobody here needs.
LibraryQuestion::Call questionAbout (const NorthChannel& channel, void (*askExchange) (bool shanghai, MarketCallback callback))
{
    return [shanghai = channel.shanghai, askExchange] (JsonCallback callback)
    {
        askExchange (shanghai, [callback = std::move (callback)] (const std::string& json, bool, dvex::getter_indicator status)
        {
            callback (json, {}, status);
        });
    };
}

// The content of a message that the exchange has sent by itself; void if the message reports a failure.
juce::var contentOf (const std::string& json)
{
    const auto data = readNested (parseJson (json), "data");
    return readBool (data, "success", true) ? readNested (data, "nodeContent") : juce::var();
}
}

std::optional<NorthAmounts> readNorthAmounts (const juce::var& object)
{
    if (! object.isObject())
        return std::nullopt;
    const auto amount = [&] (const char* key) { return readDouble (object, key); };
    return NorthAmounts { .used = amount ("used_amt"), .balance = amount ("daily_amount_balance"), .limit = amount ("daily_amount_limit"),
                          .total = amount ("total_amount"), .bought = amount ("buy_amount"), .sold = amount ("sell_amount"),
                          .netBuy = amount ("net_buy"), .netIn = amount ("net_in") };
}

//======================================================================================================================
NorthAmountData::NorthAmountData (const NorthChannel& itsChannel, std::function<void (const NorthAmounts&)> onAmounts)
    : channel (itsChannel), tellAmounts (std::move (onAmounts)), question ([this] (const juce::var& answer)
      {
          if (! amountsArrived (answer))
              question.askAgainLater();
      })
{
    // Changes are subscribed before the present amounts are asked for. So none is missed in between.
    auto& feed = feedOf<northboundFunds::subscribeText, northboundFunds::unsubscribeText> (channel);
    pushes = feed.subscribe ([this] (const std::string& json, bool) { amountsArrived (contentOf (json)); });
    resumptions = feed.resumed.subscribe ([this] { ask(); });
    ask();
}

// Returns false if the exchange has sent something that isn't amounts.
bool NorthAmountData::amountsArrived (const juce::var& object)
{
    const auto amounts = readNorthAmounts (object);
    if (amounts)
        tellAmounts (*amounts);
    return amounts.has_value();
}

void NorthAmountData::ask() { question.ask (questionAbout (channel, northboundFunds::getText)); }

//======================================================================================================================
NorthChartData::NorthChartData (const NorthChannel& itsChannel)
    : channel (itsChannel), question ([this] (const juce::var& answer) { dayArrived (answer); })
{
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { startDay (dvex::marketTime()); });
    auto& feed = feedOf<northboundFunds::subscribeLine, northboundFunds::unsubscribeLine> (channel);
    pushes = feed.subscribe ([this] (const std::string& json, bool) { minuteArrived (contentOf (json)); });
    resumptions = feed.resumed.subscribe ([this] { ask(); });
    ask();
}

// The exchange has answered with all points of the day so far. Each is wrapped in an object: { "p": the point }.
void NorthChartData::dayArrived (const juce::var& answer)
{
    if (! answer["data"].isArray())
        return question.askAgainLater();
    for (const auto& element : readElements (answer, "data"))
    {
        auto* wrapper = element.getDynamicObject();
        if (wrapper != nullptr && wrapper->getProperties().size() > 0)
            addPoint (wrapper->getProperties().getValueAt (0));
    }
    tellListener();
}

// The exchange has sent the point of one minute. If minutes before are missing, the whole day is asked for again.
void NorthChartData::minuteArrived (const juce::var& point)
{
    if (! addPoint (point))
        return;
    tellListener();
    if (lacksMinutes())
        question.askAgain();
}

void NorthChartData::ask() { question.ask (questionAbout (channel, northboundFunds::getLine)); }

// Asks again at once if no answer has come so far.
void NorthChartData::reload()
{
    if (question.isWaiting())
        question.askAgain();
}

// Adds the amounts of one minute. Returns false if they are incomplete, or of a day that is over.
bool NorthChartData::addPoint (const juce::var& object)
{
    const auto time = readInt64 (object, "unix_trade_time");
    const bool isComplete = time > 0 && object.hasProperty ("net_buy") && object.hasProperty ("net_in");
    if (! isComplete || getBeijingDate (time) < firstDate)
        return false;
    startDay (time);
    points[time / 60 * 60] = { readDouble (object, "net_buy"), readDouble (object, "net_in") };
    return true;
}

// Whether minutes just before the latest one are missing, for instance because the computer was asleep.
bool NorthChartData::lacksMinutes() const
{
    constexpr int firstMinute = 930, firstAfterNoonBreak = 1301;                 // 09:30 and 13:01
    const auto latest = points.rbegin();
    const int time = getBeijingTimeOfDay (latest->first);
    if (points.size() == 1)
        return time != firstMinute;
    const auto secondLatest = std::next (latest);
    return time != firstAfterNoonBreak && latest->first - secondLatest->first > 60;
}

// The chart shows one day. Points of earlier days go as soon as anything of a new day comes.
void NorthChartData::startDay (int64_t time)
{
    const int date = getBeijingDate (time);
    if (date <= firstDate)
        return;
    firstDate = date;
    const auto numErased = std::erase_if (points, [date] (const auto& point) { return getBeijingDate (point.first) < date; });
    if (numErased > 0)
        tellListener();
}

void NorthChartData::tellListener()
{
    if (onChanged)
        onChanged();
}
