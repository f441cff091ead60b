// The shares that northbound investors bought most of.
#include <dvex/bxzj.h>

#include "market/Buyers.h"
#include "services/Pools.h"

namespace service
{
namespace
{
// When the list was computed. The stamp is in milliseconds.
json::Object timeOf (int64_t stamp)
{
    const auto text = market::timeText (stamp / 1000);               // "2024-05-10 10:30:00"
    return { { "date", text.substr (0, 10) }, { "time", text.substr (11, 5) } };
}

PoolUpdates updates { "bxzj::update", { "beixiang" }, [] (int64_t stamp) { return timeOf (stamp).text(); } };
Pool northbound { "beixiang", [] (Library& library, int64_t time) { return itemsOf (library.exchange.buyers().northboundChoice (time)); } };
}
}

using namespace service;

// Of the shares that northbound investors bought most of, those for which an indicator gave this signal lately.
void bxzj::getYouXuan (const std::string& signal, JsonCallback callback)
{
    answer ("bxzj::getYouXuan", ForLog { runtime::decoded (signal) }, std::move (callback),
            [=] (Library& library) { return northbound.itemsAsJson (library, signal); });
}

void bxzj::getUpdate (JsonCallback callback)
{
    answer ("bxzj::getUpdate", {}, std::move (callback),
            [] (Library& library) { return timeOf (northbound.updateTimeInMilliseconds (library)).text(); });
}

void bxzj::subscribeUpdate (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void bxzj::unsubscribeUpdate() { updates.unsubscribe(); }
