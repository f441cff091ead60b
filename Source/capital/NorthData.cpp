#include "capital/NorthData.h"

#include <functional>

#include <dvex/lookups.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
using namespace northboundFunds;
using NorthFeed = DataFeed<std::string, bool>;
constexpr bool inShanghai = true, inShenzhen = false;

// The news of what foreign investors have bought and sold today, in Shanghai or in Shenzhen.
NorthFeed& getFeedOfAmounts (const NorthChannel& channel)
{
    static NorthFeed shanghai { [] (auto callback) { subscribeText (inShanghai, callback); }, [] { unsubscribeText (inShanghai); } };
    static NorthFeed shenzhen { [] (auto callback) { subscribeText (inShenzhen, callback); }, [] { unsubscribeText (inShenzhen); } };
    return channel.isShanghai ? shanghai : shenzhen;
}

// Foreign investors trade through two channels, which lead to the exchanges in Shanghai and in Shenzhen. This feed
// brings the news of what they buy and sell each minute through one channel.
NorthFeed& getFeedOfMinutes (const NorthChannel& channel)
{
    // The exchange calls the news of each minute a "line". Each feed subscribes to this news when it gets its first
    // listener, and unsubscribes when the last listener leaves.
    static NorthFeed shanghai { [] (auto callback) { subscribeLine (inShanghai, callback); }, [] { unsubscribeLine (inShanghai); } };
    static NorthFeed shenzhen { [] (auto callback) { subscribeLine (inShenzhen, callback); }, [] { unsubscribeLine (inShenzhen); } };
    return channel.isShanghai ? shanghai : shenzhen;
}

// Passes an answer of the exchange on, without the channel that it is about.
MarketCallback withoutChannel (JsonCallback callback)
{
    return [callback] (const std::string& json, bool, dvex::getter_indicator status) { callback (json, {}, status); };
}

auto requestForAmounts (NorthChannel channel) { return [=] (JsonCallback callback) { getText (channel.isShanghai, withoutChannel (callback)); }; }

// The content of a message that the exchange has sent by itself; void if the message reports a failure.
juce::var contentOf (const std::string& json)
{
    const auto data = readNested (parseJson (json), "data");
    return readBool (data, "success", true) ? readNested (data, "nodeContent") : juce::var();
}

// Makes a listener for a feed, which gives `take` the content of each message. The channel isn't passed on, as all
// messages of a feed are about the same one.
template <typename Take> auto passContentTo (Take take)
{
    return [take] (const std::string& message, bool /*isShanghai*/) { take (contentOf (message)); };
}

// The day's quota of a channel, and what was bought and sold. An amount that the exchange hasn't sent is 0.
NorthAmounts readAmounts (const juce::var& object)
{
    const auto amount = [&] (const char* key) { return readDouble (object, key); };
    return { .used = amount ("used_amt"), .balance = amount ("daily_amount_balance"), .limit = amount ("daily_amount_limit"),
             .total = amount ("total_amount"), .bought = amount ("buy_amount"), .sold = amount ("sell_amount"),
             .netBuy = amount ("net_buy"), .netIn = amount ("net_in") };
}
}

//======================================================================================================================
// Foreign investors trade through two channels, which lead to the exchanges in Shanghai and in Shenzhen. This object
// tells onAmounts how much they have bought and sold through one channel today, and each change of that.
NorthAmountUpdates::NorthAmountUpdates (const NorthChannel& itsChannel, std::function<void (const NorthAmounts&)> onAmounts)
    : channel (itsChannel), tellAmounts (std::move (onAmounts))
{
    // The subscription comes first, so that no change is missed.
    subscribeToChanges();
    question.ask (requestForAmounts (channel));
}

// Lets the exchange report each change of the amounts. After a lost connection, the amounts are asked for once more.
void NorthAmountUpdates::subscribeToChanges()
{
    auto& feed = getFeedOfAmounts (channel);
    changes = feed.subscribe (passContentTo ([this] (const juce::var& newAmounts) { changeArrived (newAmounts); }));
    reconnections = feed.resumed.subscribe ([this] { reload(); });
}

void NorthAmountUpdates::changeArrived (const juce::var& newAmounts)
{
    if (newAmounts.isObject())
        tellAmounts (readAmounts (newAmounts));
}

void NorthAmountUpdates::answerArrived (const juce::var& answer)
{
    if (answer.isObject())
        tellAmounts (readAmounts (answer));
    else
        question.askAgainLater();
}

//======================================================================================================================
// Foreign investors trade through two channels, which lead to the exchanges in Shanghai and in Shenzhen. A chart shows
// what they buy through one channel on a day. This object collects the amounts for it, minute by minute.
NorthChartData::NorthChartData (const NorthChannel& itsChannel)
    : channel (itsChannel), question ([this] (const juce::var& answer) { dayArrived (answer); })
{
    // When another trading day begins, the minutes of the former one are dropped.
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { startDayIfNew (dvex::marketTime()); });

    // The exchange sends each new minute by itself.
    auto& feed = getFeedOfMinutes (channel);
    pushes = feed.subscribe (passContentTo ([this] (const juce::var& minute) { minuteArrived (minute); }));

    // The earlier minutes have to be asked for: now, and after a lost connection.
    resumptions = feed.resumed.subscribe ([this] { ask(); });
    ask();
}

// Asks for all minutes of the day so far.
void NorthChartData::ask()
{
    question.ask ([this] (JsonCallback callback) { northboundFunds::getLine (channel.isShanghai, withoutChannel (callback)); });
}

// The exchange has answered with all minutes of the day so far, as a list like [{ "any name": { ... } }, { "any name": { ... } }].
void NorthChartData::dayArrived (const juce::var& answer)
{
    if (! answer["data"].isArray())
        return question.askAgainLater();
    for (const auto& element : readElements (answer, "data"))
    {
        auto* wrapper = element.getDynamicObject();
        if (wrapper != nullptr && ! wrapper->getProperties().isEmpty())
            addPoint (wrapper->getProperties().getValueAt (0));
    }
    onChanged();
}

// The exchange has sent the amounts of one minute. If earlier minutes are missing, all minutes of the day are asked for again.
void NorthChartData::minuteArrived (const juce::var& point)
{
    if (! addPoint (point))
        return;
    onChanged();
    if (lacksMinutes())
        question.askAgain();
}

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
    if (! isComplete || getBeijingDate (time) < dateOnShow)
        return false;
    startDayIfNew (time);
    points[getStartOfMinute (time)] = { readDouble (object, "net_buy"), readDouble (object, "net_in") };
    return true;
}

// Whether the minute before the latest one is missing. Earlier gaps were noticed when they arose. 13:01 is the first minute after the break at noon.
bool NorthChartData::lacksMinutes() const
{
    constexpr int startOfMorning = 930, startOfAfternoon = 1301, secondsPerMinute = 60;
    const auto latestMinute = points.rbegin()->first;
    const int timeOfDay = getBeijingTimeOfDay (latestMinute);
    if (points.size() == 1)                              // the only minute must be the first of the day
        return timeOfDay != startOfMorning;
    return timeOfDay != startOfAfternoon && ! points.contains (latestMinute - secondsPerMinute);
}

// The chart shows one day. As soon as anything of a new day comes, the minutes of the day before go.
void NorthChartData::startDayIfNew (int64_t time)
{
    const int date = getBeijingDate (time);
    if (date <= dateOnShow)
        return;
    dateOnShow = date;
    const bool hadPoints = ! points.empty();
    points.clear();
    if (hadPoints)
        onChanged();
}
