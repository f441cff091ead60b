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
    sharePools::getContestedShares (makeFundsRequest (request), std::move (callback), request.largestSumFirst);
}

// Asks for the shares that show the signal today. With a number of days: only if they hadn't shown it for so many days before.
void askFeatureIndicator (const PoolRequest& request, JsonCallback callback)
{
    constexpr int onlyVariant = 3;                       // the server knows no other
    const auto signal = encode (request.signal);
    const bool excludesST = ! request.withST;
    if (request.daysWithoutSignal.has_value())
        sharePools::getSharesWithNewSignal (signal, request.blocks, excludesST, *request.daysWithoutSignal, std::move (callback), onlyVariant);
    else
        sharePools::getSharesWithSignal (signal, request.blocks, excludesST, std::move (callback));
}

// Asks for the shares of the chosen blocks that show all chosen signals.
void askSignalCombination (const PoolRequest& request, JsonCallback callback)
{
    constexpr unsigned firstShare = 1, mostShares = 4000;
    juce::StringArray ranges, signals;
    for (const auto& block : request.blocks)
        ranges.add (juce::String (block));
    for (const auto& signal : request.conditions)
        signals.add (urlEncode (signal));
    oneKeyCombinations::getResult (ranges.joinIntoString (",").toStdString(), signals.joinIntoString (",").toStdString(), ! request.withST,
                                   std::move (callback), firstShare, mostShares);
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
    { Pool::signalCombination, "yijiansandiao", askSignalCombination },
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

// When a research paper on a share came out. Entries of a pool that are no research papers all have the time 0.
int64_t getPaperTime (const juce::var& poolEntry)
{
    static const juce::Identifier key ("research_create_timestamp");
    return readInt64 (poolEntry, key);
}

// The time at which the northbound pool was updated, in milliseconds. Its "date" is like "2024-05-10" and its "time" like "10:30".
int64_t readDayAndMinute (const juce::var& answer)
{
    const auto parts = juce::StringArray::fromTokens (readText (answer, "date") + "-" + readText (answer, "time"), "-:", {});
    const bool isComplete = parts.size() >= 5;
    if (! isComplete)
        return 0;
    const int year = parts[0].getIntValue(), month = parts[1].getIntValue(), day = parts[2].getIntValue();
    const int hour = parts[3].getIntValue(), minute = parts[4].getIntValue();
    return juce::Time (year, month - 1, day, hour, minute).toMilliseconds();     // the toolkit counts months from 0
}

// Where the server tells that a pool has been updated. The northbound pool has a service of its own.
JsonFeed& getNoticeFeed (Pool pool) { return pool == Pool::northbound ? northboundUpdateFeed() : poolUpdateFeed(); }

// The question when a pool was updated last. The northbound pool has a service of its own.
auto getUpdateTimeRequest (Pool pool) { return pool == Pool::northbound ? northboundFunds::getUpdate : sharePools::getUpdateTimes; }
}

// The server sends a notice when it has updated a pool. Notices may be missed, so we also ask for the last update: now, and after a reconnection.
PoolData::PoolData (Pool whichPool)
    : pool (whichPool),
      listQuestion ([this] (const juce::var& answer) { takeList (answer); }, [this] { failed.call(); }),
      updateTimeQuestion ([this] (const juce::var& answer) { takeUpdateTime (answer); })
{
    auto& feed = getNoticeFeed (pool);
    notices = feed.subscribe ([this] (const std::string& json, const std::string&) { takeNotice (parsePush (json)); });
    resumptions = feed.resumed.subscribe ([this] { updateTimeQuestion.askAgain(); });
    updateTimeQuestion.ask (getUpdateTimeRequest (pool));
}

// Asks the server for the shares of the pool that fulfil the request.
void PoolData::request (PoolRequest newRequest)
{
    current = std::move (newRequest);
    listQuestion.ask ([this] (JsonCallback callback) { rowOf (pool).ask (current, std::move (callback)); });
}

// The connection is back: notices of the server may have been missed.
void PoolData::reload()
{
    updateTimeQuestion.askAgain();
    listQuestion.askAgain();
}

// Takes the shares of the pool from the server's answer. A pool of research papers has an entry for each paper, so a share can have several.
void PoolData::takeList (const juce::var& answer)
{
    constexpr int success = 200;
    const auto data = readNested (answer, "data");
    if (readInt (answer, "code", success) != success || data.isVoid())
        return listQuestion.askAgainLater();

    codes.clear();
    newestEntries.clear();
    allEntries.clear();
    for (const auto& entry : data.isArray() ? readElements (data) : readElements (data, "list"))
    {
        const auto code = entry.hasProperty ("market_code") ? readText (entry, "market_code") : readText (entry, "marketCode");
        if (code.isEmpty())
            continue;
        allEntries.push_back (entry);

        auto& newestOfShare = newestEntries[code.toStdString()];
        const bool isFirstOfShare = newestOfShare.isVoid();
        if (isFirstOfShare)
            codes.push_back (code.toStdString());
        if (isFirstOfShare || getPaperTime (entry) > getPaperTime (newestOfShare))
            newestOfShare = entry;
    }
    std::ranges::stable_sort (allEntries, std::greater(), getPaperTime);
    listTime = lastPoolUpdate;
    hasList = true;
    changed.call();
}

// The server tells when it updated the pool last. If that was after the update that we know of, a notice was missed, and the list is old.
void PoolData::takeUpdateTime (const juce::var& answer)
{
    const juce::Identifier node (juce::String (rowOf (pool).node));
    const auto updateTime = pool == Pool::northbound ? readDayAndMinute (answer) : readInt64 (answer, node);
    const bool wasNoticeMissed = lastPoolUpdate > 0 && updateTime > lastPoolUpdate;
    if (wasNoticeMissed)
        listQuestion.askAgain();
    setLastPoolUpdate (updateTime);
}

// The server has updated a pool, perhaps this one: then its list is asked for again.
void PoolData::takeNotice (const NodePush& notice)
{
    const bool isOfThisPool = notice.path.contains (juce::String (rowOf (pool).node));
    if (! isOfThisPool)
        return;

    // The northbound pool tells only the minute of its update, and may be updated twice within a minute.
    const bool isNorthbound = pool == Pool::northbound;
    const auto updateTime = isNorthbound ? readDayAndMinute (notice.value) : notice.content.getLargeIntValue();
    const bool isKnown = updateTime <= lastPoolUpdate && ! isNorthbound;
    if (isKnown)
        return;
    listQuestion.askAgain();
    setLastPoolUpdate (updateTime);
}

// The server has updated the pool. The list that is here keeps its own time until the newer list comes, unless it has no time yet.
void PoolData::setLastPoolUpdate (int64_t updateTime)
{
    const bool isNew = updateTime > 0 && updateTime != lastPoolUpdate;
    if (! isNew)
        return;
    lastPoolUpdate = updateTime;

    const bool hasListItsTime = hasList && listTime > 0;
    if (hasListItsTime)
        return;
    listTime = updateTime;
    updateTimeChanged.call();                            // may destroy this object
}

// What the server says of a share of the pool; of several research papers, the newest.
juce::var PoolData::getItem (const std::string& code) const
{
    const auto entry = newestEntries.find (code);
    return entry != newestEntries.end() ? entry->second : juce::var();
}

// When the server picked the shares of this list; empty until that is known.
juce::String PoolData::getUpdateTime() const
{
    const bool isTimeKnown = listTime > 0;
    return isTimeKnown ? juce::Time (listTime).formatted (juce::String (rowOf (pool).timeFormat)) : juce::String();
}
