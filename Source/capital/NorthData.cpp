#include "capital/NorthData.h"

#include <dvex/lookups.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
using NorthFeed = DataFeed<std::string, bool>;

// One subscription for each channel, whoever listens.
NorthFeed& amountFeed (bool shanghai)
{
    static NorthFeed feeds[]
    {
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeText (false, std::move (callback)); },
          [] { northboundFunds::unsubscribeText (false); } },
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeText (true, std::move (callback)); },
          [] { northboundFunds::unsubscribeText (true); } }
    };
    return feeds[shanghai];
}
NorthFeed& lineFeed (bool shanghai)
{
    static NorthFeed feeds[]
    {
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeLine (false, std::move (callback)); },
          [] { northboundFunds::unsubscribeLine (false); } },
        { [] (NorthFeed::Callback callback) { northboundFunds::subscribeLine (true, std::move (callback)); },
          [] { northboundFunds::unsubscribeLine (true); } }
    };
    return feeds[shanghai];
}

MarketCallback forMarket (JsonCallback callback)
{
    return [callback = std::move (callback)] (const std::string& json, bool, dvex::getter_indicator status) { callback (json, {}, status); };
}

// What a push holds; void when it reports no success.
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
    // First the changes, then what there is, so that nothing falls between the two.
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
                  add (object->getProperties().getValueAt (0));                  // { "p": the point }
          changed();
      })
{
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.keep ([this] { startDay (dvex::marketTime()); });
    auto& feed = lineFeed (channel.shanghai);
    pushes = feed.keepCallback ([this] (const std::string& json, bool)
    {
        if (! add (contentOf (json)))
            return;
        changed();
        if (misses())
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

void NorthChartData::reload()
{
    if (question.isWaiting())
        question.askAgain();
}

bool NorthChartData::add (const juce::var& object)
{
    const auto time = readInt64 (object, "unix_trade_time");
    if (time <= 0 || ! object.hasProperty ("net_buy") || ! object.hasProperty ("net_in") || getBeijingDate (time) < firstDate)
        return false;
    startDay (time);
    points[time / 60 * 60] = { readDouble (object, "net_buy"), readDouble (object, "net_in") };
    return true;
}

// Whether minutes before the latest one never arrived: the machine slept, or the page came back.
bool NorthChartData::misses() const
{
    const auto latest = points.rbegin();
    const int time = getBeijingTimeOfDay (latest->first);
    if (points.size() == 1)
        return time != 930;
    return time != 1301 && latest->first - std::next (latest)->first > 60;       // 1301: the first after the break at noon
}

void NorthChartData::startDay (int64_t time)
{
    const int date = getBeijingDate (time);
    if (date <= firstDate)
        return;
    firstDate = date;
    if (std::erase_if (points, [date] (const auto& point) { return getBeijingDate (point.first) < date; }) > 0)
        changed();
}

void NorthChartData::changed()
{
    if (onChanged)
        onChanged();
}
