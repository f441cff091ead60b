// The exchange's trading days, and the moment when another one begins.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LiveObject.h"

class TradeCalendar_Mgr
{
public:
    TradeCalendar_Mgr();
    ~TradeCalendar_Mgr() { clearSingletonInstance(); }

    void subscribe();                                    // a second call does nothing

    // Noon of each trading day from the day of one time to the day of the other, both included. Empty before the first answer.
    std::vector<int64_t> getTradingDays (int64_t from, int64_t to) const;

    // The exchange has its first quote of another day. What belongs to the former day is dropped then; the page on show asks
    // for the new data a moment later, by BaseComponent::reloadData.
    CallbackList<> dayBegan;

    JUCE_DECLARE_SINGLETON (TradeCalendar_Mgr, false)

private:
    void readTradingDays (const std::string& json);
    void indexQuoteArrived (int64_t time);

    std::vector<int64_t> noonsOfTradingDays;             // ascending
    bool isSubscribed = false;
    JsonFeed feedOfTradingDays;
    int64_t dayOfLatestQuote = 0;                        // 0: there was none yet
    LiveObject<IFullQuoteStock> indexQuotes;

    JUCE_DECLARE_NON_COPYABLE (TradeCalendar_Mgr)
};
