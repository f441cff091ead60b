#include "QZ_Common/TradeCalendar.h"

#include <dvex/calendar.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"

JUCE_IMPLEMENT_SINGLETON (TradeCalendar_Mgr)

// Another trading day has begun when the Shanghai index, SH000001, has its first quote of it.
TradeCalendar_Mgr::TradeCalendar_Mgr()
    : feed (calendar::subscribe, calendar::unsubscribe), indexQuotes ("SH000001", [this] (const norvek::GluedQuote& quote)
      {
          const auto formerDay = std::exchange (dayOfLatestQuote, getBeijingDayNumber (IFullQuoteStock::to_dyna (quote).time));
          const bool isFirstQuote = formerDay == 0;
          if (! isFirstQuote && dayOfLatestQuote > formerDay)
              dayBegan.call();
      })
{
}

TradeCalendar_Mgr::~TradeCalendar_Mgr() { clearSingletonInstance(); }

void TradeCalendar_Mgr::subscribe()
{
    if (isSubscribed)
        return;
    isSubscribed = true;
    feed.addCallback ([this] (const std::string& json, const std::string&) { readDays (json); });
}

void TradeCalendar_Mgr::readDays (const std::string& json)
{
    const auto list = parsePush (json).value;
    if (! list.isArray())
        return;

    days.clear();
    for (auto& day : readElements (list))
        days.push_back ((juce::int64) day);              // a text is read as a number too
    std::sort (days.begin(), days.end());
}

// Both days are included, whatever the time of day that is given for them.
std::vector<int64_t> TradeCalendar_Mgr::getTradingDays (int64_t from, int64_t to) const
{
    std::vector<int64_t> result;
    std::copy_if (days.begin(), days.end(), std::back_inserter (result),
                  [first = getBeijingDayNumber (from), last = getBeijingDayNumber (to)] (int64_t day)
    {
        return getBeijingDayNumber (day) >= first && getBeijingDayNumber (day) <= last;
    });
    return result;
}
