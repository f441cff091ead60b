// The exchange's trading days.
#pragma once

#include <vector>

#include <boost/date_time/gregorian/gregorian_types.hpp>
#include <juce_core/juce_core.h>

#include "QZ_Common/DataFeed.h"

int64_t getBeijingDay (int64_t seconds);                 // both since 1970

class TradeCalendar_Mgr
{
public:
    TradeCalendar_Mgr();
    ~TradeCalendar_Mgr();

    void subscribe();                                    // a second call does nothing

    // Noon of each trading day from the day of one time to the day of the other, both included. Empty before the first answer.
    std::vector<int64_t> getTradingDays (int64_t from, int64_t to) const;
    bool isTradingDay (boost::gregorian::date day) const;                        // before the first answer: every weekday

    JUCE_DECLARE_SINGLETON (TradeCalendar_Mgr, true)

private:
    void readDays (const std::string& json);

    std::vector<int64_t> days;                           // ascending
    bool isSubscribed = false;
    DataFeed<std::string, std::string> feed;

    JUCE_DECLARE_NON_COPYABLE (TradeCalendar_Mgr)
};
