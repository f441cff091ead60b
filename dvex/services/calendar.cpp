// The trading days.
#include <dvex/calendar.h>

#include "market/Calendar.h"
#include "services/Service.h"

namespace
{
// The list grows with each new year.
void watch (service::Library&, const service::Arguments&);
service::Family tradingDays { "calendar", watch };

void push (const market::Exchange& exchange)
{
    constexpr int64_t noon = 12 * 3600;                  // so that both the UTC day and the Beijing date are right
    json::Array days;
    for (const auto midnight : exchange.tradingDays())
        days.add (midnight + noon);
    tradingDays.push ({}, service::node ("/calendar", days.text()));
}

void watch (service::Library& library, const service::Arguments&)
{
    static std::atomic<int> latest { 0 };
    const int year = market::yearOf (library.exchange.now()), former = latest.exchange (year);
    if (former != 0 && former != year)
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
