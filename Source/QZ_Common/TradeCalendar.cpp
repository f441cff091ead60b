#include "QZ_Common/TradeCalendar.h"

#include <dvex/calendar.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"

JUCE_IMPLEMENT_SINGLETON (TradeCalendar_Mgr)

// Follows the Shanghai index (SH000001), because the time of its quotes tells when a new trading day begins.
TradeCalendar_Mgr::TradeCalendar_Mgr()
    : feedOfTradingDays (calendar::subscribe, calendar::unsubscribe),
      indexQuotes ("SH000001", [this] (auto& message) { const auto quote = IFullQuoteStock::to_dyna (message); indexQuoteArrived (quote.time); })
{
}

// A trading day begins with the first quote that the Shanghai index has on this day.
void TradeCalendar_Mgr::indexQuoteArrived (int64_t time)
{
    const auto day = getBeijingDayNumber (time), formerDay = dayOfLatestQuote;
    dayOfLatestQuote = day;
    const bool hadQuoteBefore = formerDay != 0;
    if (hadQuoteBefore && day > formerDay)
        dayBegan.call();
}

void TradeCalendar_Mgr::subscribe()
{
    if (isSubscribed)
        return;
    isSubscribed = true;
    feedOfTradingDays.addCallback ([this] (const std::string& json, const std::string&) { readTradingDays (json); });
}

// The exchange sends the list of all trading days. A day is given by the time of its noon.
void TradeCalendar_Mgr::readTradingDays (const std::string& json)
{
    const auto list = parsePush (json).value;
    if (! list.isArray())
        return;

    noonsOfTradingDays.clear();
    for (auto& noon : readElements (list))
        noonsOfTradingDays.push_back ((juce::int64) noon);
    std::sort (noonsOfTradingDays.begin(), noonsOfTradingDays.end());
}

// The noon of each trading day from the day of one time to the day of another time, both days included.
std::vector<int64_t> TradeCalendar_Mgr::getTradingDays (int64_t from, int64_t to) const
{
    const auto firstDay = getBeijingDayNumber (from), lastDay = getBeijingDayNumber (to);
    std::vector<int64_t> result;
    for (const auto noon : noonsOfTradingDays)
        if (getBeijingDayNumber (noon) >= firstDay && getBeijingDayNumber (noon) <= lastDay)
            result.push_back (noon);
    return result;
}
