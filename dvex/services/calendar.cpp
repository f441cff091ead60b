// The trading days.
#include <dvex/calendar.h>

#include "market/Calendar.h"
#include "services/Service.h"

namespace
{
void watch (service::Library&, const service::Arguments&, service::Look);
service::Family tradingDays { "calendar", watch };

void pushTradingDays (const market::Exchange& exchange)
{
    constexpr int64_t noon = 12 * 3600;                  // at noon in Beijing, the date is the same there and in UTC
    json::Array days;
    for (const auto midnight : exchange.tradingDays())
        days.add (midnight + noon);
    tradingDays.pushToSubscribers ({}, service::nodeMessage ("/calendar", days.text()));
}

void watch (service::Library& library, const service::Arguments&, service::Look look)
{
    const bool hasNewYearBegun = market::yearOf (look.before) != market::yearOf (look.now);
    if (hasNewYearBegun)
        pushTradingDays (library.exchange);
}
}

// Sends the list of trading days soon, and again in each new year.
void calendar::subscribe (JsonCallback callback)
{
    tradingDays.subscribe ({}, std::move (callback));

    if (const auto library = service::Library::running())
        library->executor.postAfter (library->delay(), [&exchange = library->exchange] { pushTradingDays (exchange); });
}

void calendar::unsubscribe() { tradingDays.unsubscribe ({}); }
