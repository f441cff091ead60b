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
sharePools::StrategyPoolRequest makeFundsRequest (const PoolRequest& request)
{
    return { .signal = urlEncodeToStd (request.signal), .conditions = request.fundConditions, .overlays = urlEncodeToStd (request.conditions.joinIntoString (",")) };
}

template <sharePools::StrategyPool type> void askStrategy (const PoolRequest& request, JsonCallback callback)
{
    sharePools::getStrategyPool (type, makeFundsRequest (request), std::move (callback));
}

template <institutionHoldings::PositionType type> void askHoldings (const PoolRequest& request, JsonCallback callback)
{
    institutionHoldings::getResult (type, urlEncodeToStd (request.signal), std::move (callback));
}

void askContested (const PoolRequest& request, JsonCallback callback)
{
    sharePools::getContestedShares (makeFundsRequest (request), std::move (callback), request.largestSumFirst);
}

// Asks for the shares that show a signal today, but didn't show it on the days before.
void askNewSignal (const PoolRequest& request, JsonCallback callback)
{
    constexpr int onlySupportedVariant = 3;
    sharePools::getSharesWithNewSignal (urlEncodeToStd (request.signal), request.blocks, ! request.includesST, request.daysWithoutSignal,
                                        std::move (callback), onlySupportedVariant);
}

// Asks for the shares of the chosen blocks that show all chosen signals.
void askSignalCombination (const PoolRequest& request, JsonCallback callback)
{
    constexpr unsigned firstShare = 1, mostShares = 4000;
    const bool excludesST = ! request.includesST;
    juce::StringArray blocks, signals;
    for (const auto& block : request.blocks)
        blocks.add (juce::String (block));
    for (const auto& signal : request.conditions)
        signals.add (urlEncode (signal));
    oneKeyCombinations::getResult (blocks.joinIntoString (",").toStdString(), signals.joinIntoString (",").toStdString(), excludesST,
                                   std::move (callback), firstShare, mostShares);
}

struct PoolRecord
{
    Pool pool;
    ConstantText nameAtServer;                           // names its update time, and ends the path of its notices
    void (*ask) (const PoolRequest&, JsonCallback);
    ConstantText timeFormat = "%Y-%m-%d %H:%M";
};

using Type = sharePools::StrategyPool;
using Holder = institutionHoldings::PositionType;

constexpr ConstantText fundsNode = "ZiJinQiangChouUpdateFlag";

constexpr PoolRecord table[]
{
    { Pool::executives, fundsNode, askStrategy<Type::executives> }, { Pool::seats, fundsNode, askStrategy<Type::seats> },
    { Pool::mainForce, fundsNode, askStrategy<Type::mainForce> }, { Pool::contested, fundsNode, askContested },
    { Pool::research, "MuBiao_YB", askStrategy<Type::research> }, { Pool::whiteHorse, "MuBiao_BM", askStrategy<Type::whiteHorse> },
    { Pool::forecast, "MuBiao_YQ", askStrategy<Type::forecast> }, { Pool::basic, "MuBiao_JC", askStrategy<Type::basic> },
    { Pool::combined, "MuBiao_ZH", askStrategy<Type::combined> }, { Pool::technical, "MuBiao_JS", askStrategy<Type::technical> },
    { Pool::funds, "MuBiao_ZJ", askStrategy<Type::funds> }, { Pool::choice, "JingXuan", askStrategy<Type::choice>, "%Y-%m-%d" },
    { Pool::featureIndicator, "TeSeZhiBiao", askNewSignal }, { Pool::signalCombination, "yijiansandiao", askSignalCombination },
    { Pool::researchPages, "YanBaoCeLue", nullptr },
    { Pool::marginTrading, "LrclStockPool",
      [] (const PoolRequest& request, JsonCallback callback) { marginTradingPool::getResult (urlEncodeToStd (request.signal), std::move (callback)); } },
    { Pool::northbound, "beixiang",
      [] (const PoolRequest& request, JsonCallback callback) { northboundFunds::getPool (urlEncodeToStd (request.signal), std::move (callback)); } },
    { Pool::publicFunds, "gongmu", askHoldings<Holder::publicFunds> }, { Pool::privateFunds, "simu", askHoldings<Holder::privateFunds> },
    { Pool::qfii, "qfii", askHoldings<Holder::qfii> }, { Pool::insurers, "baoxian", askHoldings<Holder::insurers> },
    { Pool::socialSecurity, "shebao", askHoldings<Holder::socialSecurity> },
};

const PoolRecord& findRecord (Pool pool) { return *findRow (table, &PoolRecord::pool, pool); }

std::string readShareCode (const juce::var& entry)
{
    return readText (entry, entry.hasProperty ("market_code") ? "market_code" : "marketCode").toStdString();
}

// When a research paper on a share came out. Entries of a pool that are no research papers all have the time 0.
int64_t getEntryTime (const juce::var& poolEntry)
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

// When the server last updated a pool of shares, in milliseconds. The northbound pool has an answer of its own; all others share one.
int64_t readUpdateTime (Pool pool, const juce::var& answer)
{
    if (pool == Pool::northbound)
        return readDayAndMinute (answer);
    const juce::Identifier nameOfPool (juce::String (findRecord (pool).nameAtServer));
    return readInt64 (answer, nameOfPool);
}

int64_t readUpdateTime (Pool pool, const NodePush& notice)
{
    return pool == Pool::northbound ? readDayAndMinute (notice.value) : notice.content.getLargeIntValue();
}

// Where the server tells that a pool has been updated. The northbound pool has a service of its own.
JsonFeed& getNoticeFeed (Pool pool) { return pool == Pool::northbound ? northboundUpdateFeed() : poolUpdateFeed(); }

// The question when a pool was updated last. The northbound pool has a service of its own.
auto getUpdateTimeRequest (Pool pool) { return pool == Pool::northbound ? northboundFunds::getUpdate : sharePools::getUpdateTimes; }
}

// A pool is a list of shares that the server picks by a rule. This asks when the server last updated the pool, and
// listens to its notices of later updates. The shares themselves are only asked for in request().
PoolData::PoolData (Pool whichPool)
    : pool (whichPool),
      listQuestion ([this] (const juce::var& answer) { takeList (answer); }, [this] { failed.call(); }),
      updateTimeQuestion ([this] (const juce::var& answer) { takeUpdateTime (answer); })
{
    auto& feed = getNoticeFeed (pool);
    notices = feed.subscribe ([this] (const std::string& json, const std::string&) { takeNotice (parsePush (json)); });

    // While the connection was interrupted, notices may have been missed.
    reconnections = feed.resumed.subscribe ([this] { checkForMissedNotices(); });
    updateTimeQuestion.ask (getUpdateTimeRequest (pool));
}

// Asks the server for the shares of the pool that fulfil the request.
void PoolData::request (PoolRequest newRequest)
{
    current = std::move (newRequest);
    listQuestion.ask ([this] (JsonCallback callback) { findRecord (pool).ask (current, std::move (callback)); });
}

// Asks for the shares again, and for the update time, as notices of the server may have been missed.
void PoolData::reload()
{
    checkForMissedNotices();
    listQuestion.askAgain();
}

// The server has answered with the shares of this pool, a list that it picks by a rule. They replace the former ones,
// and everybody who shows the pool is told.
void PoolData::takeList (const juce::var& answer)
{
    // An answer without a code counts as a success.
    constexpr int success = 200;
    const auto data = readNested (answer, "data");
    const bool hasServerFailed = readInt (answer, "code", success) != success;
    if (hasServerFailed || data.isVoid())
        return listQuestion.askAgainLater();

    // For some pools, the data is the list itself. For others, it contains the list.
    replaceEntries (data.isArray() ? readElements (data) : readElements (data, "list"));
    hasList = true;

    // The user sees when this list was updated. The server tells the time separately.
    shownUpdateTime = latestUpdateTime;
    changed.call();
}

// Takes over the entries that the server has sent. A share can have several; the newest come first.
void PoolData::replaceEntries (const juce::Array<juce::var>& entries)
{
    codes.clear();
    newestEntryOfShare.clear();
    allEntries.clear();
    for (const auto& entry : entries)
        addEntry (entry);
    std::ranges::stable_sort (allEntries, std::greater(), getEntryTime);
}

// Adds an entry about a share. A share can have several entries.
void PoolData::addEntry (const juce::var& entry)
{
    const auto code = readShareCode (entry);
    if (code.empty())
        return;
    allEntries.push_back (entry);
    const auto [newestEntry, isNewShare] = newestEntryOfShare.try_emplace (code, entry);
    if (isNewShare)
        codes.push_back (code);
    else if (getEntryTime (entry) > getEntryTime (newestEntry->second))
        newestEntry->second = entry;
}

// Loads the list again if the server has updated it in the meantime.
void PoolData::takeUpdateTime (const juce::var& answer)
{
    const auto updateTime = readUpdateTime (pool, answer);
    const bool isFirstTime = latestUpdateTime == 0;
    if (! isFirstTime && updateTime > latestUpdateTime)
        listQuestion.askAgain();
    setLatestUpdateTime (updateTime);
}

// Loads the list again if the server says that it has changed.
void PoolData::takeNotice (const NodePush& notice)
{
    const bool isAboutThisPool = notice.path.contains (juce::String (findRecord (pool).nameAtServer));
    if (! isAboutThisPool)
        return;
    const auto updateTime = readUpdateTime (pool, notice);
    if (! isNewUpdate (updateTime))
        return;
    listQuestion.askAgain();
    setLatestUpdateTime (updateTime);
}

// Can the list have changed at this time? Times of northbound funds are rounded to minutes, so the same time may be a new update.
bool PoolData::isNewUpdate (int64_t updateTime) const { return pool == Pool::northbound || updateTime > latestUpdateTime; }

// The server has told when it last updated this pool, which is a list of shares that are picked by a rule. Remembers
// this time. The user sees it at once, or together with the updated list.
void PoolData::setLatestUpdateTime (int64_t updateTime)
{
    // 0: the server hasn't told the time.
    if (updateTime <= 0 || updateTime == latestUpdateTime)
        return;
    latestUpdateTime = updateTime;

    // The user already sees a list, and when that list was updated. Both stay until the updated list arrives.
    if (hasListWithTime())
        return;

    // The user has no list yet, or doesn't know when it was updated. So this time is shown at once.
    shownUpdateTime = updateTime;
    updateTimeChanged.call();
}

// What the server says of a share of the pool; of several research papers, the newest.
juce::var PoolData::getItem (const std::string& code) const
{
    const auto entry = newestEntryOfShare.find (code);
    return entry != newestEntryOfShare.end() ? entry->second : juce::var();
}

// When the server picked the shares of this list. Empty: the server hasn't told this yet.
juce::String PoolData::getUpdateTime() const
{
    if (shownUpdateTime == 0)
        return {};
    return juce::Time (shownUpdateTime).formatted (juce::String (findRecord (pool).timeFormat));
}
