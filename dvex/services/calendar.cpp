// The trading days.
#include <dvex/calendar.h>

#include "market/Calendar.h"
#include "services/Service.h"

namespace
{
// Lists all trading days for the program. Each day is given as its noon in Beijing, as this has the same date in UTC.
std::string tradingDaysMessage (const market::Exchange& exchange)
{
    constexpr int64_t secondsUntilNoon = 12 * 3600;
    json::Array days;
    for (const auto midnight : exchange.tradingDays())
        days.add (midnight + secondsUntilNoon);
    return service::nodeMessage ("/calendar", days.text());
}

// The subscriber gets the trading days again when a new year has begun.
service::Feed tradingDays { "calendar", [] (service::Library& library, const service::Arguments& subscription, service::CheckTimes times)
{
    if (market::yearOf (times.lastCheck) != market::yearOf (times.now))
        tradingDays.pushToSubscribers (subscription, tradingDaysMessage (library.exchange));
} };
}

// Lets the program know on which days the exchange is open. The callback gets the list of these trading days after a
// short delay, as from a real server, and again whenever it changes.
void calendar::subscribe (JsonCallback callback)
{
    // The feed `tradingDays` sends the list whenever it changes. A new callback replaces the former one.
    tradingDays.subscribe (service::Arguments(), std::move (callback));
    if (const auto library = service::Library::running())
    {
        const auto sendPresentList = [&exchange = library->exchange]
        {
            tradingDays.pushToSubscribers (service::Arguments(), tradingDaysMessage (exchange));
        };
        library->executor.postAfter (library->simulatedDelay(), sendPresentList);
    }
}

void calendar::unsubscribe() { tradingDays.unsubscribe ({}); }
