// The trading days.
#include <dvex/calendar.h>

#include "services/Service.h"

static service::Family tradingDays { "calendar" };

void calendar::subscribe (JsonCallback callback)
{
    tradingDays.subscribe ({}, service::plain (std::move (callback)));

    const auto library = service::Library::running();
    if (! library)
        return;
    library->executor.postAfter (library->delay(), [&exchange = library->exchange]
    {
        constexpr int64_t noon = 12 * 3600;              // so that both the UTC day and the Beijing date are right
        json::Array days;
        for (const auto midnight : exchange.tradingDays())
            days.add (midnight + noon);
        tradingDays.push ({}, service::node ("/calendar", days.text()));
    });
}

void calendar::unsubscribe() { tradingDays.unsubscribe ({}); }
