// Rotation of who buys.
#include <dvex/ldqk.h>

#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
void watch (service::Library& library, const service::Arguments&, service::Look);
service::Family updates { "ldqk", watch };

// Tells a subscriber every five minutes during trade that there are new results. The last ones come when trade has just ended.
void watch (service::Library& library, const service::Arguments& arguments, service::Look look)
{
    const auto& exchange = library.exchange;
    constexpr int64_t fiveMinutes = 5 * 60;
    if (look.hasNewPeriodBegun (fiveMinutes) && (exchange.isTrading (look.before) || exchange.isTrading (look.now)))
        updates.pushToSubscribers (arguments, service::nodeMessage ("/ldqk/zijin_bs", std::to_string (look.now * 1000)));
}

json::Value toJson (const market::DayBuyers& entry)
{
    return json::Object { { "dt", market::dateText (entry.day) }, { "flag", entry.flags } };
}
}

// Who bought a share on each past day.
void ldqk::getHistoryResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getHistoryResult", { code }, std::move (callback), [=] (service::Library& library)
    {
        return service::dataAnswer (service::newestFirst (library.exchange.figures().buyersByDay (code), toJson));
    });
}

// Who bought a share by the newest results. An empty answer: there are none.
void ldqk::getNewestResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getNewestResult", { code }, std::move (callback), [=] (service::Library& library)
    {
        const auto entry = library.exchange.figures().buyersOfToday (code);
        const bool hasResult = entry.day != 0;
        return service::dataAnswer (hasResult ? toJson (entry) : json::Value (json::Object()));
    });
}

void ldqk::subscribeUpdate (JsonCallback callback) { updates.subscribe ({}, std::move (callback)); }
void ldqk::unsubscribeUpdate() { updates.unsubscribe ({}); }
