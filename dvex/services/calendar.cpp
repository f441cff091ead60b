// The trading days.
#include <dvex/calendar.h>

#include "market/Calendar.h"
#include "services/Service.h"

namespace
{
void sendTradingDays (const market::Exchange& exchange);

// The subscriber gets the trading days again when a new year has begun.
service::Feed tradingDays { "calendar", [] (service::Library& library, const service::Arguments&, service::CheckTimes times)
{
    if (market::yearOf (times.lastCheck) != market::yearOf (times.now))
        sendTradingDays (library.exchange);
} };

// Sends the list of all trading days to the subscriber. Each day is sent as its noon in Beijing, as this has the same date in UTC.
void sendTradingDays (const market::Exchange& exchange)
{
    constexpr int64_t secondsUntilNoon = 12 * 3600;
    json::Array days;
    for (const auto midnight : exchange.tradingDays())
        days.add (midnight + secondsUntilNoon);
    tradingDays.pushToSubscribers ({}, service::nodeMessage ("/calendar", days.text()));
}
}

// Sends the program the list of trading days soon, and again whenever it changes.
void calendar::subscribe (JsonCallback callback)
{
    tradingDays.subscribe ({}, std::move (callback));
    if (const auto library = service::Library::running())
        library->executor.postAfter (library->delay(), [&exchange = library->exchange] { sendTradingDays (exchange); });
}

void calendar::unsubscribe() { tradingDays.unsubscribe ({}); }
