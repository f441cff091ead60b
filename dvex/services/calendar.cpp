// The trading days.
#include <dvex/calendar.h>

#include "market/Calendar.h"
#include "services/Service.h"

namespace
{
// The list grows with each new year.
void watch (service::Library&, const service::Arguments&, service::Look);
service::Family tradingDays { "calendar", watch };

void push (const market::Exchange& exchange)
{
    constexpr int64_t noon = 12 * 3600;                  // so that both the UTC day and the Beijing date are right
    json::Array days;
    for (const auto midnight : exchange.tradingDays())
        days.add (midnight + noon);
    tradingDays.push ({}, service::node ("/calendar", days.text()));
}

void watch (service::Library& library, const service::Arguments&, service::Look look)
{
    if (market::yearOf (look.before) != market::yearOf (look.now))
        push (library.exchange);
}
}

void calendar::subscribe (JsonCallback callback)
{
    tradingDays.subscribe ({}, service::plain (std::move (callback)));

    if (const auto library = service::Library::running())
        library->executor.postAfter (library->delay(), [&exchange = library->exchange] { push (exchange); });
}

void calendar::unsubscribe() { tradingDays.unsubscribe ({}); }
