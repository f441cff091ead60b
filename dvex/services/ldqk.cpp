// Rotation of who buys.
#include <dvex/ldqk.h>

#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
// New results every five minutes of the exchange's clock.
void watch (service::Library& library, const service::Arguments&, service::Look);
service::Family updates { "ldqk", watch };

void watch (service::Library& library, const service::Arguments& arguments, service::Look look)
{
    const auto& exchange = library.exchange;
    if (look.hasNew (5 * 60) && (exchange.isTrading (look.before) || exchange.isTrading (look.now)))
        updates.push (arguments, service::node ("/ldqk/zijin_bs", std::to_string (look.now * 1000)));
}

json::Value toJson (const market::DayFlags& entry)
{
    return json::Object { { "dt", market::dateText (entry.day) }, { "flag", entry.flags } };
}
}

void ldqk::getHistoryResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getHistoryResult", { code }, std::move (callback), [=] (service::Library& library)
    {
        return service::dataAnswer (service::newestFirst (library.exchange.figures().rotation (code), toJson));
    });
}

void ldqk::getNewestResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getNewestResult", { code }, std::move (callback), [=] (service::Library& library)
    {
        const auto entry = library.exchange.figures().newestRotation (code);
        return service::dataAnswer (entry.day == 0 ? json::Value (json::Object()) : toJson (entry));
    });
}

void ldqk::subscribeUpdate (JsonCallback callback) { updates.subscribe ({}, service::plain (std::move (callback))); }
void ldqk::unsubscribeUpdate() { updates.unsubscribe ({}); }
