#include "selection/PoolData.h"

#include <dvex/bxzj.h>
#include <dvex/jgcc.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"

namespace
{
std::string encode (const juce::String& text) { return urlEncode (text).toStdString(); }

sharePools::StrategyPoolRequest makeFundsRequest (const PoolRequest& request)
{
    return { .signal = encode (request.signal), .conditions = request.fundConditions, .overlays = encode (request.conditions.joinIntoString (",")) };
}

template <sharePools::StrategyPool type> void askStrategy (const PoolRequest& request, JsonCallback callback)
{
    sharePools::getStrategyPool (type, makeFundsRequest (request), std::move (callback));
}

template <institutionHoldings::PositionType type> void askHoldings (const PoolRequest& request, JsonCallback callback)
{
    institutionHoldings::getResult (type, encode (request.signal), std::move (callback));
}

void askContested (const PoolRequest& request, JsonCallback callback)
{
    sharePools::getContestedShares (makeFundsRequest (request), std::move (callback), request.byFunds);
}

void askFeatureIndicator (const PoolRequest& request, JsonCallback callback)
{
    constexpr int variant = 3;                           // the only one there is
    if (request.days < 0)
        sharePools::getSharesWithSignal (encode (request.signal), request.blocks, ! request.withST, std::move (callback));
    else
        sharePools::getSharesWithNewSignal (encode (request.signal), request.blocks, ! request.withST, request.days, std::move (callback), variant);
}

void askOneKey (const PoolRequest& request, JsonCallback callback)
{
    constexpr unsigned first = 1, count = 4000;
    juce::StringArray ranges, signals;
    for (const auto& block : request.blocks)
        ranges.add (juce::String (block));
    for (const auto& signal : request.conditions)
        signals.add (urlEncode (signal));
    oneKeyCombinations::getResult (ranges.joinIntoString (",").toStdString(), signals.joinIntoString (",").toStdString(), ! request.withST,
                                   std::move (callback), first, count);
}

struct PoolRow
{
    Pool pool;
    ConstantText node;                                   // names its update time, and ends the path of its notices
    void (*ask) (const PoolRequest&, JsonCallback);
    ConstantText timeFormat = "%Y-%m-%d %H:%M";
};

using Type = sharePools::StrategyPool;
using Holder = institutionHoldings::PositionType;

constexpr ConstantText fundsNode = "ZiJinQiangChouUpdateFlag";

constexpr PoolRow table[]
{
    { Pool::executives, fundsNode, askStrategy<Type::executives> },
    { Pool::seats, fundsNode, askStrategy<Type::seats> },
    { Pool::mainForce, fundsNode, askStrategy<Type::mainForce> },
    { Pool::contested, fundsNode, askContested },
    { Pool::research, "MuBiao_YB", askStrategy<Type::research> },
    { Pool::whiteHorse, "MuBiao_BM", askStrategy<Type::whiteHorse> },
    { Pool::forecast, "MuBiao_YQ", askStrategy<Type::forecast> },
    { Pool::basic, "MuBiao_JC", askStrategy<Type::basic> },
    { Pool::combined, "MuBiao_ZH", askStrategy<Type::combined> },
    { Pool::technical, "MuBiao_JS", askStrategy<Type::technical> },
    { Pool::funds, "MuBiao_ZJ", askStrategy<Type::funds> },
    { Pool::choice, "JingXuan", askStrategy<Type::choice>, "%Y-%m-%d" },
    { Pool::featureIndicator, "TeSeZhiBiao", askFeatureIndicator },
    { Pool::oneKey, "yijiansandiao", askOneKey },
    { Pool::researchPages, "YanBaoCeLue", nullptr },
    { Pool::marginTrading, "LrclStockPool",
      [] (const PoolRequest& request, JsonCallback callback) { marginTradingPool::getResult (encode (request.signal), std::move (callback)); } },
    { Pool::northbound, "beixiang",
      [] (const PoolRequest& request, JsonCallback callback) { northboundFunds::getPool (encode (request.signal), std::move (callback)); } },
    { Pool::publicFunds, "gongmu", askHoldings<Holder::publicFunds> },
    { Pool::privateFunds, "simu", askHoldings<Holder::privateFunds> },
    { Pool::qfii, "qfii", askHoldings<Holder::qfii> },
    { Pool::insurers, "baoxian", askHoldings<Holder::insurers> },
    { Pool::socialSecurity, "shebao", askHoldings<Holder::socialSecurity> },
};

const PoolRow& rowOf (Pool pool) { return *findRow (table, &PoolRow::pool, pool); }

int64_t timeOfPaper (const juce::var& item)              // 0: the item isn't a research paper
{
    static const juce::Identifier key ("research_create_timestamp");
    return readInt64 (item, key);
}

// The northbound pool tells day and minute in place of milliseconds.
int64_t readDayAndMinute (const juce::var& answer)
{
    const auto parts = juce::StringArray::fromTokens (readText (answer, "date") + "-" + readText (answer, "time"), "-:", {});
    if (parts.size() < 5)
        return 0;
    return juce::Time (parts[0].getIntValue(), parts[1].getIntValue() - 1, parts[2].getIntValue(),
                       parts[3].getIntValue(), parts[4].getIntValue()).toMilliseconds();
}

// The server has a service of its own for the northbound pool.
JsonFeed& getNoticeFeed (Pool pool) { return pool == Pool::northbound ? northboundStampFeed() : poolStampFeed(); }
auto getUpdateTimeRequest (Pool pool) { return pool == Pool::northbound ? northboundFunds::getUpdate : sharePools::getUpdateTimes; }
}

// The server picks the shares of a pool anew on each trading day. When it did so last is asked for here and after each loss of the connection;
// in between, notices tell it.
PoolData::PoolData (Pool whichPool)
    : pool (whichPool),
      listQuestion ([this] (const juce::var& answer) { takeList (answer); }, [this] { failed.call(); }),
      updateTimeQuestion ([this] (const juce::var& answer) { takeUpdateTime (answer); })
{
    auto& feed = getNoticeFeed (pool);
    notices = feed.keepCallback ([this] (const std::string& json, const std::string&) { takeNotice (parseNode (json)); });
    reconnections = feed.renewed.keep ([this] { updateTimeQuestion.askAgain(); });
    updateTimeQuestion.ask (getUpdateTimeRequest (pool));
}

void PoolData::request (PoolRequest newRequest)
{
    current = std::move (newRequest);
    listQuestion.ask ([this] (JsonCallback callback) { rowOf (pool).ask (current, std::move (callback)); });
}

void PoolData::reload()
{
    updateTimeQuestion.askAgain();
    listQuestion.askAgain();
}

void PoolData::takeList (const juce::var& answer)
{
    const auto data = readNested (answer, "data");
    if (readInt (answer, "code", 200) != 200 || data.isVoid())
        return listQuestion.askAgainLater();

    codes.clear();
    items.clear();
    all.clear();
    for (const auto& item : data.isArray() ? readElements (data) : readElements (data, "list"))
    {
        const auto code = item.hasProperty ("market_code") ? readText (item, "market_code") : readText (item, "marketCode");
        if (code.isEmpty())
            continue;
        all.push_back (item);
        auto& newest = items[code.toStdString()];
        if (newest.isVoid())
            codes.push_back (code.toStdString());
        if (newest.isVoid() || timeOfPaper (item) > timeOfPaper (newest))
            newest = item;
    }
    std::ranges::stable_sort (all, std::greater(), timeOfPaper);
    listTime = latestUpdate;
    isListed = true;
    changed.call();
}

void PoolData::takeUpdateTime (const juce::var& answer)
{
    const juce::Identifier node (juce::String (rowOf (pool).node));
    const auto newest = pool == Pool::northbound ? readDayAndMinute (answer) : readInt64 (answer, node);
    const bool isMissed = latestUpdate > 0 && newest > latestUpdate;             // the pool changed while no notices came
    if (isMissed)
        listQuestion.askAgain();
    setLatestUpdate (newest);
}

void PoolData::takeNotice (const NodePush& push)
{
    if (! push.path.contains (juce::String (rowOf (pool).node)))
        return;
    const bool isNorthbound = pool == Pool::northbound;
    const auto newest = isNorthbound ? readDayAndMinute (push.value) : push.content.getLargeIntValue();
    if (newest <= latestUpdate && ! isNorthbound)                                // the northbound list can be newer within the same minute
        return;
    listQuestion.askAgain();
    setLatestUpdate (newest);
}

void PoolData::setLatestUpdate (int64_t newTime)
{
    const bool isNew = newTime > 0 && std::exchange (latestUpdate, newTime) != newTime;
    const bool hasOwnTime = isListed && listTime > 0;    // the list on show keeps it until the newer one comes
    if (! isNew || hasOwnTime)
        return;
    listTime = latestUpdate;
    updateTimeChanged.call();                            // may destroy this object
}

juce::var PoolData::getItem (const std::string& code) const
{
    const auto item = items.find (code);
    return item != items.end() ? item->second : juce::var();
}

juce::String PoolData::getUpdateTime() const
{
    return listTime > 0 ? juce::Time (listTime).formatted (juce::String (rowOf (pool).timeFormat)) : juce::String();
}
