// Activities for users.
#include <dvex/tkhd.h>

#include "services/Service.h"

static service::Feed activities { "tkhd" };

void tkhd::get (const std::string& userid, JsonCallback callback)
{
    service::answer ("tkhd::get", { userid }, std::move (callback), [] (service::Library&)
    {
        struct Activity { const char* id; int number, status; const char* link; };
        enum Status { notBegun = 1, running = 2, over = 3 };
        constexpr Activity list[] { { "E1024", 1024, running, "https://web.tarnwick.test/hot_detail?id=1024" },
                                    { "E1025", 1025, notBegun, "https://web.tarnwick.test/hot_detail?id=1025" },
                                    { "E1018", 1018, over, "https://web.tarnwick.test/hot_detail?id=1018" } };
        json::Array data;
        for (const auto& activity : list)
            data.add (json::Object { { "eventId", activity.id }, { "number", activity.number },
                                     { "status", static_cast<int> (activity.status) }, { "link", activity.link } });
        return service::dataAnswer (data);
    });
}

void tkhd::subscribe (JsonCallback callback) { activities.subscribe ({}, std::move (callback)); }
void tkhd::unsubscribe() { activities.unsubscribe ({}); }
