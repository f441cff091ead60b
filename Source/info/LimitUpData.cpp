#include "info/LimitUpData.h"

#include <dvex/ztzb.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
// On each day, the price of a share can rise only up to a limit. Reads the server's row about a share that has reached
// its limit, or has fallen below it again. Returns nothing if the row has no number.
std::optional<LimitUp_StockRecord> readStock (const juce::var& row)
{
    const int rowNumber = readInt (row, "rowNum", -1);
    if (rowNumber < 0)
        return {};

    const auto code = readText (row, "stockCode");

    // On how many days in a row the share has reached its limit: "3" is shown as "3连板", and a text without a number as it is.
    const auto daysAtLimit = readText (row, "combat");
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
                                 .burstCounter = readInt (row, "burstCounter", missing), .leaderStock = readText (row, "leaderStock") };
    const bool hasCodes = sector.indexCode.isNotEmpty() && sector.leaderStock.isNotEmpty();
    const bool hasCounts = sector.limitUpCounter >= 0 && sector.naturalLimitUpCounter >= 0 && sector.burstCounter >= 0;
    if (! hasCodes || ! hasCounts)
        return {};
    sector.name = findName (sector.indexCode);
    sector.leaderName = findName (sector.leaderStock);
    return sector;
}

// Adds a record to the list, or replaces the one that has the same key.
template <typename Record> void addOrReplace (std::vector<Record>& records, const Record& newRecord)
{
    const int row = findRow (records, newRecord.getKey());
    if (row < 0)
        return records.push_back (newRecord);
    records[static_cast<size_t> (row)] = newRecord;
}

// Adds the rows that the server has sent to a list.
template <typename Record> void addRows (std::vector<Record>& records, const juce::var& rows, std::optional<Record> (*readRow) (const juce::var&))
{
    auto* rowsByName = rows.getDynamicObject();
    if (rowsByName == nullptr)
        return;
    for (const auto& [name, row] : rowsByName->getProperties())
        if (const auto record = readRow (row))
            addOrReplace (records, *record);
}

// The sector with the most shares at their price limit comes first.
void updateSectors (std::vector<LimitUp_BlockRecord>& sectors, const juce::var& changedRows)
{
    addRows (sectors, changedRows, readBlock);
    std::ranges::sort (sectors, [] (const LimitUp_BlockRecord& a, const LimitUp_BlockRecord& b)
    {
        return a.limitUpCounter != b.limitUpCounter ? a.limitUpCounter > b.limitUpCounter : a.indexCode < b.indexCode;
    });
    int place = 0;
    for (auto& sector : sectors)
        sector.serialNo = ++place;
}

// The latest share has the highest number, and comes first.
void updateShares (std::vector<LimitUp_StockRecord>& shares, const juce::var& changedRows)
{
    addRows (shares, changedRows, readStock);
    std::ranges::sort (shares, [] (const LimitUp_StockRecord& a, const LimitUp_StockRecord& b) { return a.rowNum > b.rowNum; });
}

// The changes that the server reports. All panels share a subscription.
JsonFeed& getShareChanges() { static JsonFeed changes { limitUpShares::subscribe, limitUpShares::unsubscribe }; return changes; }
JsonFeed& getSectorChanges() { static JsonFeed changes { limitUpShares::subscribeUpdate, limitUpShares::unsubscribeUpdate }; return changes; }

bool isForOtherPrograms (const std::string& message) { return message.find ("\"command\":8") != std::string::npos; }
}

// The lists become empty when a new day begins at the exchange.
LimitUp_InfoData::LimitUp_InfoData()
{
    newDaySubscription = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
    {
        stocks.clear();
        blocks.clear();
        tellListener();
    });
}

void LimitUp_InfoData::requestStockList() { loadAndUpdate (getShareChanges(), limitUpShares::get); }

// Loads the list of sectors that have shares at their price limit, and keeps it up to date.
void LimitUp_InfoData::requestBlockList() { listsSectors = true; loadAndUpdate (getSectorChanges(), limitUpShares::getList); }

// Loads the whole list, and then keeps it up to date.
void LimitUp_InfoData::loadAndUpdate (JsonFeed& changes, LibraryQuestion::Call loadWholeList)
{
    changesSubscription = changes.subscribe ([this] (const std::string& message, const std::string&) { takeChanges (message); });
    resumedSubscription = changes.resumed.subscribe ([this] { askAgain(); });
    wholeList.ask (std::move (loadWholeList));
}

// Takes over the rows that have changed.
void LimitUp_InfoData::takeChanges (const std::string& message)
{
    if (isForOtherPrograms (message))
        return;
    const auto data = readNested (parseJson (message), "data");
    if (readBool (data, "success"))
        mergeRows (readNested (data, "nodeContent"));
}

void LimitUp_InfoData::takeWholeList (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    stocks.clear();
    blocks.clear();
    mergeRows (rows);
}

// Updates the list with the rows that the server has sent.
void LimitUp_InfoData::mergeRows (const juce::var& rows)
{
    if (! rows.isObject())
        return;
    if (listsSectors)
        updateSectors (blocks, rows);
    else
        updateShares (stocks, rows);
    tellListener();
}

void LimitUp_InfoData::tellListener() { if (listener != nullptr) listener->limitUpDataChanged(); }
