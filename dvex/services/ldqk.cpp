// Rotation of who buys.
#include <dvex/ldqk.h>

#include "market/ShareFigures.h"
#include "services/Service.h"

namespace
{
// The subscriber hears every five minutes during trade, and once more after its end, that there are new results.
service::Feed updates { "ldqk", [] (service::Library& library, const service::Arguments& subscription, service::CheckTimes times)
{
    constexpr int64_t fiveMinutes = 5 * 60;
    const bool wasTrading = library.exchange.isTrading (times.lastCheck) || library.exchange.isTrading (times.now);
    if (times.hasNewPeriodBegun (fiveMinutes) && wasTrading)
        updates.pushToSubscribers (subscription, service::nodeMessage ("/ldqk/zijin_bs", std::to_string (times.now * 1000)));
} };

json::Value toJson (const market::DayBuyers& entry) { return json::Object { { "dt", market::dateText (entry.day) }, { "flag", entry.flags } }; }
}

// Which kinds of investors bought a share on each past day.
void ldqk::getHistoryResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getHistoryResult", service::ForLog { code }, std::move (callback), [=] (service::Library& library)
    {
        return service::dataAnswer (service::newestFirst (library.exchange.figures().buyersByDay (code), toJson));
    });
}

// Which kinds of investors have bought a share today. An empty answer: there are no results yet.
void ldqk::getNewestResult (const std::string& code, JsonCallback callback)
{
    service::answer ("ldqk::getNewestResult", service::ForLog { code }, std::move (callback), [=] (service::Library& library)
    {
        const auto buyers = library.exchange.figures().buyersOfToday (code);
        const bool areKnown = buyers.day != 0;
        return service::dataAnswer (areKnown ? toJson (buyers) : json::Object());
    });
}

void ldqk::subscribeUpdate (JsonCallback callback) { updates.subscribe ({}, std::move (callback)); }
void ldqk::unsubscribeUpdate() { updates.unsubscribe ({}); }
