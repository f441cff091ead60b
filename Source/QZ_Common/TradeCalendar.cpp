#include "QZ_Common/TradeCalendar.h"

#include <dvex/calendar.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"

JUCE_IMPLEMENT_SINGLETON (TradeCalendar_Mgr)

// Knows the trading days, on which the stock exchange is open, and notices when a new one begins.
// For that, it follows the quotes (latest prices) of the Shanghai index SH000001, because each quote has its time.
TradeCalendar_Mgr::TradeCalendar_Mgr()
    : feedOfTradingDays (calendar::subscribe, calendar::unsubscribe),
      indexQuotes ("SH000001", [this] (auto& message) { const auto quote = IFullQuoteStock::to_dyna (message); indexQuoteArrived (quote.time); })
{
}

// Notices when a new trading day begins, on which the stock exchange is open: the Shanghai index then has its first
// quote (latest price) of that day. dayBegan tells the parts of the program that must drop the data of the day before.
void TradeCalendar_Mgr::indexQuoteArrived (int64_t time)
{
    const auto day = getBeijingDayNumber (time), formerDay = dayOfLatestQuote;
    dayOfLatestQuote = day;

    // The first quote since the program started doesn't tell whether its day has just begun.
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

// Shares are traded on some days only, not at weekends, for example. The exchange has sent the list of all trading
// days. Each is given by the time of its noon.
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

// Lists the trading days, on which the stock exchange is open. `from` is any time on the first day that counts,
// and `to` any time on the last one. Each trading day is given by the time of its noon.
std::vector<int64_t> TradeCalendar_Mgr::getTradingDays (int64_t from, int64_t to) const
{
    const auto firstDay = getBeijingDayNumber (from), lastDay = getBeijingDayNumber (to);
    std::vector<int64_t> noonsInRange;
    for (const auto noon : noonsOfTradingDays)
        if (getBeijingDayNumber (noon) >= firstDay && getBeijingDayNumber (noon) <= lastDay)
            noonsInRange.push_back (noon);
    return noonsInRange;
}
