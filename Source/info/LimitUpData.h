// The day's limit-ups, share by share or by sector, for one panel. What several panels subscribe to is shared.
#pragma once

#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/LibraryQuestion.h"

struct LimitUp_StockRecord
{
    int64_t      tradeDateTime = 0;                      // seconds
    juce::String stockCode {}, name {};
    juce::String status {};                              // "涨停" or "炸板", perhaps with more behind it
    juce::String combat {};                              // "3连板"
    double       incRatio = 0;                           // percent
    int          rowNum = -1;
    int          getKey() const { return rowNum; }
};

struct LimitUp_BlockRecord
{
    int          serialNo = 0;                           // its place, from 1
    juce::String indexCode {}, name {};
    int          limitUpCounter = 0, naturalLimitUpCounter = 0, burstCounter = 0;
    juce::String leaderStock {}, leaderName {};
    const juce::String& getKey() const { return indexCode; }
};

// The row of a share or sector in its list, or -1 if it isn't listed.
template <typename Record, typename Key> int findRow (const std::vector<Record>& records, const Key& key)
{
    const auto found = std::ranges::find (records, key, &Record::getKey);
    return found != records.end() ? static_cast<int> (found - records.begin()) : -1;
}

class LimitUp_InfoData
{
public:
    struct CListener
    {
        virtual ~CListener() = default;
        virtual void limitUpDataChanged() = 0;           // also when the data couldn't be had
    };

    LimitUp_InfoData();

    // One of the two, once.
    void requestStockList();
    void requestBlockList();
    void askAgain() { wholeList.askAgain(); }            // after the connection came back or another day began

    bool hasFailed() const { return wholeList.hasFailed(); }

    const std::vector<LimitUp_StockRecord>& getStocks() const { return stocks; }         // the latest first
    const std::vector<LimitUp_BlockRecord>& getBlocks() const { return blocks; }         // most limit-ups first

    CListener* listener = nullptr;

private:
    void loadAndUpdate (JsonFeed& changes, LibraryQuestion::Call loadWholeList);
    void takeChanges (const std::string& message);
    void takeWholeList (const juce::var& rows);
    void mergeRows (const juce::var& rows);
    void tellListener();

    bool listsSectors = false;
    std::vector<LimitUp_StockRecord> stocks;
    std::vector<LimitUp_BlockRecord> blocks;

    LibraryQuestion wholeList { [this] (const juce::var& rows) { takeWholeList (rows); }, [this] { tellListener(); } };
    CallbackHandle changesSubscription, resumedSubscription, newDaySubscription;

    JUCE_DECLARE_NON_COPYABLE (LimitUp_InfoData)
};
