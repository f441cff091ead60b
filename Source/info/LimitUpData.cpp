#include "info/LimitUpData.h"

#include <dvex/ztzb.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
// The server's row about a share that reached its price limit or broke away from it. Rows without a number are left out.
std::optional<LimitUp_StockRecord> readStock (const juce::var& row)
{
    constexpr int noNumber = -1;
    const int rowNumber = readInt (row, "rowNum", noNumber);
    if (rowNumber < 0)
        return {};

    const auto code = readText (row, "stockCode");
    const auto daysAtLimit = readText (row, "combat");   // a number, or a text of the server's own
    const bool isNumber = daysAtLimit.getIntValue() > 0;
    return LimitUp_StockRecord { .tradeDateTime = readInt64 (row, "tradeDateTime"), .stockCode = code, .name = findName (code),
                                 .status = readText (row, "status"),
                                 .combat = isNumber ? juce::String (daysAtLimit.getIntValue()) + "连板"_s : daysAtLimit,
                                 .incRatio = readDouble (row, "incRatio"), .rowNum = rowNumber };
}

// The server's row about a sector with limit-ups. Incomplete rows are left out.
std::optional<LimitUp_BlockRecord> readBlock (const juce::var& row)
{
    constexpr int missing = -1;
    LimitUp_BlockRecord sector { .indexCode = readText (row, "indexCode"),
                                 .limitUpCounter = readInt (row, "limitUpCounter", missing),
                                 .naturalLimitUpCounter = readInt (row, "naturalLimitUpCounter", missing),
                                 .burstCounter = readInt (row, "burstCounter", missing),
                                 .leaderStock = readText (row, "leaderStock") };
    const bool hasCodes = sector.indexCode.isNotEmpty() && sector.leaderStock.isNotEmpty();
    const bool hasCounts = sector.limitUpCounter >= 0 && sector.naturalLimitUpCounter >= 0 && sector.burstCounter >= 0;
    if (! hasCodes || ! hasCounts)
        return {};
    sector.name = findName (sector.indexCode);
    sector.leaderName = findName (sector.leaderStock);
    return sector;
}

// Adds the server's rows to a list of records. A row replaces the record that has the same key.
template <typename Record, typename Key>
void addOrReplace (std::vector<Record>& records, const juce::var& rows, std::optional<Record> (*readRow) (const juce::var&), Key Record::*key)
{
    auto* members = rows.getDynamicObject();
    if (members == nullptr)
        return;
    for (const auto& member : members->getProperties())
    {
        const auto record = readRow (member.value);
        if (! record)
            continue;
        const auto former = std::ranges::find (records, std::invoke (key, *record), key);
        if (former != records.end())
            *former = *record;
        else
            records.push_back (*record);
    }
}
}

// The lists become empty when a new day begins at the exchange.
LimitUp_InfoData::LimitUp_InfoData()
    : newDaySubscription (TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
      {
          stocks.clear();
          blocks.clear();
          tellListener();
      }))
{
}

void LimitUp_InfoData::requestStockList()
{
    static JsonFeed changes { limitUpShares::subscribe, limitUpShares::unsubscribe };
    askAndFollow (changes, limitUpShares::get);
}

void LimitUp_InfoData::requestBlockList()
{
    static JsonFeed changes { limitUpShares::subscribeUpdate, limitUpShares::unsubscribeUpdate };
    listsSectors = true;
    askAndFollow (changes, limitUpShares::getList);
}

// Asks for the whole list once, and then takes in the rows that the server sends when something changes.
void LimitUp_InfoData::askAndFollow (JsonFeed& changes, LibraryQuestion::Call askForWholeList)
{
    changesSubscription = changes.subscribe ([this] (const std::string& json, const std::string&)
    {
        const bool isMeantForOthers = json.find ("\"command\":8") != std::string::npos;
        if (isMeantForOthers)
            return;
        const auto data = readNested (parseJson (json), "data");
        if (readBool (data, "success"))
            mergeRows (readNested (data, "nodeContent"));
    });
    resumedSubscription = changes.resumed.subscribe ([this] { wholeList.askAgain(); });
    wholeList.ask (std::move (askForWholeList));
}

void LimitUp_InfoData::takeWholeList (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    stocks.clear();
    blocks.clear();
    mergeRows (rows);
}

// Takes new and changed rows into the list of sectors or shares. The other rows stay.
void LimitUp_InfoData::mergeRows (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    if (listsSectors)
    {
        const auto mostLimitUpsFirst = [] (const auto& sector) { return std::pair (-sector.limitUpCounter, sector.indexCode); };
        addOrReplace (blocks, rows, readBlock, &LimitUp_BlockRecord::indexCode);
        std::ranges::sort (blocks, {}, mostLimitUpsFirst);
        for (size_t i = 0; i < blocks.size(); ++i)
            blocks[i].serialNo = static_cast<int> (i) + 1;
    }
    else
    {
        const auto latestFirst = std::greater();         // the latest share has the highest number
        addOrReplace (stocks, rows, readStock, &LimitUp_StockRecord::rowNum);
        std::ranges::sort (stocks, latestFirst, &LimitUp_StockRecord::rowNum);
    }
    tellListener();
}

void LimitUp_InfoData::tellListener()
{
    if (listener != nullptr)
        listener->limitUpDataChanged();
}
