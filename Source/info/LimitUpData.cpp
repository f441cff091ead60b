#include "info/LimitUpData.h"

#include <dvex/ztzb.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
JsonFeed& stockFeed()
{
    static JsonFeed feed { limitUpShares::subscribe, limitUpShares::unsubscribe };
    return feed;
}
JsonFeed& blockFeed()
{
    static JsonFeed feed { limitUpShares::subscribeUpdate, limitUpShares::unsubscribeUpdate };
    return feed;
}

// Nothing: the row has no number, by which it could be replaced later.
std::optional<LimitUp_StockRecord> readStock (const juce::var& row)
{
    LimitUp_StockRecord stock { .tradeDateTime = readInt64 (row, "tradeDateTime"), .stockCode = readText (row, "stockCode"),
                                .status = readText (row, "status"), .combat = readText (row, "combat"),
                                .incRatio = readDouble (row, "incRatio"), .rowNum = readInt (row, "rowNum", -1) };
    if (stock.rowNum < 0)
        return {};
    const int daysAtLimit = stock.combat.getIntValue();
    if (daysAtLimit > 0)
        stock.combat = juce::String (daysAtLimit) + "连板"_s;
    stock.name = findName (stock.stockCode);
    return stock;
}

// A sector with limit-ups. Nothing: the row is incomplete.
std::optional<LimitUp_BlockRecord> readBlock (const juce::var& row)
{
    LimitUp_BlockRecord block { .indexCode = readText (row, "indexCode"),
                                .limitUpCounter = readInt (row, "limitUpCounter", -1),
                                .naturalLimitUpCounter = readInt (row, "naturalLimitUpCounter", -1),
                                .burstCounter = readInt (row, "burstCounter", -1),
                                .leaderStock = readText (row, "leaderStock") };
    if (block.indexCode.isEmpty() || block.leaderStock.isEmpty()
        || std::min ({ block.limitUpCounter, block.naturalLimitUpCounter, block.burstCounter }) < 0)
        return {};
    block.name = findName (block.indexCode);
    block.leaderName = findName (block.leaderStock);
    return block;
}

// Puts the rows among the present ones; a row with the same key is replaced.
template <typename Record, typename Key>
void merge (std::vector<Record>& records, const juce::var& rows,
            std::optional<Record> (*readRow) (const juce::var&), Key Record::*key)
{
    if (auto* members = rows.getDynamicObject())
        for (const auto& member : members->getProperties())
            if (auto record = readRow (member.value))
            {
                const auto sameKey = std::ranges::find (records, (*record).*key, key);
                if (sameKey != records.end())
                    *sameKey = std::move (*record);
                else
                    records.push_back (std::move (*record));
            }
}
}

LimitUp_InfoData::LimitUp_InfoData()
    : newDay (TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
      {
          stocks.clear();
          blocks.clear();
          tellListener();
      }))
{
}

void LimitUp_InfoData::requestStockList() { askAndFollow (stockFeed(), limitUpShares::get); }

void LimitUp_InfoData::requestBlockList()
{
    listsSectors = true;
    askAndFollow (blockFeed(), limitUpShares::getList);
}

// Asks for the whole list once, and then takes in the rows that the server sends when something changes.
void LimitUp_InfoData::askAndFollow (JsonFeed& feed, LibraryQuestion::Call call)
{
    pushes = feed.subscribe ([this] (const std::string& json, const std::string&)
    {
        if (json.find ("\"command\":8") != std::string::npos)                    // these messages aren't meant for the lists
            return;
        const auto data = readNested (parseJson (json), "data");
        if (readBool (data, "success"))
            mergeRows (readNested (data, "nodeContent"));
    });
    resumptions = feed.resumed.subscribe ([this] { question.askAgain(); });
    question.ask (std::move (call));
}

void LimitUp_InfoData::takeWholeList (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    stocks.clear();
    blocks.clear();
    mergeRows (rows);
}

// Takes new and changed rows into the list; the others stay. Sectors are sorted by their limit-ups, shares by the time.
void LimitUp_InfoData::mergeRows (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    if (listsSectors)
    {
        merge (blocks, rows, readBlock, &LimitUp_BlockRecord::indexCode);
        std::ranges::sort (blocks, {}, [] (const auto& block) { return std::pair (-block.limitUpCounter, block.indexCode); });
        for (size_t i = 0; i < blocks.size(); ++i)
            blocks[i].serialNo = static_cast<int> (i) + 1;
    }
    else
    {
        merge (stocks, rows, readStock, &LimitUp_StockRecord::rowNum);
        std::ranges::sort (stocks, std::greater(), &LimitUp_StockRecord::rowNum);
    }
    tellListener();
}

void LimitUp_InfoData::tellListener()
{
    if (listener != nullptr)
        listener->limitUpDataChanged();
}
