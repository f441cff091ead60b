// Activities for users.
#include <dvex/tkhd.h>

#include "services/Service.h"

static service::Feed activities { "tkhd" };

enum Status { notBegun = 1, running = 2, over = 3 };

static json::Value recordOf (int activity, Status status)
{
    const auto number = std::to_string (activity);
    return json::Object { { "eventId", "E" + number }, { "number", activity }, { "status", int { status } },
                          { "link", "https://web.tarnwick.test/hot_detail?id=" + number } };
}

// Answers with three activities, which are the same for each user.
void userActivities::get (const std::string& userid, JsonCallback callback)
{
    service::answer ("tkhd::get", service::ForLog { userid }, std::move (callback), [] (service::Library&)
    {
        return service::dataAnswer (json::Array().add (recordOf (1024, running)).add (recordOf (1025, notBegun)).add (recordOf (1018, over)));
    });
}

void userActivities::subscribe (JsonCallback callback) { activities.subscribe ({}, std::move (callback)); }
void userActivities::unsubscribe() { activities.unsubscribe ({}); }
