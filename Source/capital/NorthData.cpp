#include "capital/NorthData.h"

#include <dvex/lookups.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
using NorthFeed = DataFeed<std::string, bool>;

// The amounts of one channel as the exchange sends them. All panels share the subscription.
NorthFeed& amountFeed (bool shanghai)
{
    static NorthFeed feeds[]                             // first that of Shenzhen, then that of Shanghai
    {
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeText (false, std::move (callback)); },
          [] { northboundFunds::unsubscribeText (false); } },
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeText (true, std::move (callback)); },
          [] { northboundFunds::unsubscribeText (true); } }
    };
    return feeds[shanghai];
}

// The points of one channel's chart as the exchange sends them, one each minute.
NorthFeed& lineFeed (bool shanghai)
{
    static NorthFeed feeds[]                             // first that of Shenzhen, then that of Shanghai
    {
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeLine (false, std::move (callback)); },
          [] { northboundFunds::unsubscribeLine (false); } },
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeLine (true, std::move (callback)); },
          [] { northboundFunds::unsubscribeLine (true); } }
    };
    return feeds[shanghai];
}

// The exchange answers these questions with a flag that nobody here needs. This leaves it out.
MarketCallback forMarket (JsonCallback callback)
{
    return [callback = std::move (callback)] (const std::string& json, bool, dvex::getter_indicator status) { callback (json, {}, status); };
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
    return NorthAmounts { amount ("used_amt"), amount ("daily_amount_balance"), amount ("daily_amount_limit"), amount ("total_amount"),
                          amount ("buy_amount"), amount ("sell_amount"), amount ("net_buy"), amount ("net_in") };
}

//======================================================================================================================
NorthAmountData::NorthAmountData (const NorthChannel& itsChannel, std::function<void (const NorthAmounts&)> onAmounts)
    : channel (itsChannel), show (std::move (onAmounts)), question ([this] (const juce::var& answer)
      {
          if (const auto amounts = readNorthAmounts (answer))
              show (*amounts);
          else
              question.askAgainLater();
      })
{
    // Changes are subscribed before the present amounts are asked for. So none is missed in between.
    auto& feed = amountFeed (channel.shanghai);
    pushes = feed.keepCallback ([this] (const std::string& json, bool)
    {
        if (const auto amounts = readNorthAmounts (contentOf (json)))
            show (*amounts);
    });
    renewed = feed.renewed.keep ([this] { ask(); });
    ask();
}

void NorthAmountData::ask()
{
    question.ask ([shanghai = channel.shanghai] (JsonCallback callback)
    {
        northboundFunds::getText (shanghai, forMarket (std::move (callback)));
    });
}

//======================================================================================================================
NorthChartData::NorthChartData (const NorthChannel& itsChannel)
    : channel (itsChannel), question ([this] (const juce::var& answer)
      {
          if (! answer["data"].isArray())
              return question.askAgainLater();
          for (const auto& element : readElements (answer, "data"))
              if (auto* object = element.getDynamicObject(); object != nullptr && object->getProperties().size() > 0)
                  addPoint (object->getProperties().getValueAt (0));                  // { "p": the point }
          tellListener();
      })
{
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.keep ([this] { startDay (dvex::marketTime()); });
    auto& feed = lineFeed (channel.shanghai);
    pushes = feed.keepCallback ([this] (const std::string& json, bool)
    {
        if (! addPoint (contentOf (json)))
            return;
        tellListener();
        if (lacksMinutes())
            question.askAgain();
    });
    renewed = feed.renewed.keep ([this] { ask(); });
    ask();
}

void NorthChartData::ask()
{
    question.ask ([shanghai = channel.shanghai] (JsonCallback callback)
    {
        northboundFunds::getLine (shanghai, forMarket (std::move (callback)));
    });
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
    return time != firstAfterNoonBreak && latest->first - std::next (latest)->first > 60;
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
