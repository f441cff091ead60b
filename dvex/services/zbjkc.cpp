// The live rooms of the user levels, each at another stage of its lesson.
#include <dvex/zbjkc.h>

#include "market/ArticleReporter.h"
#include "services/PageFigures.h"

namespace
{
enum Status { live = 1, notBegun = 2, over = 3, none = 4 };

constexpr int64_t hour = 3600;

struct Room
{
    const char* channel;
    const char* title;
    const char* teacher;
    Status status;
    bool recorded;
    int beginsIn;                                        // hours after the last full hour
};
constexpr Room rooms[] { { "twkzbj", "盘中热点梳理", "陈知远", live, false, 0 },
                         { "TwkZbjFourMarketing", "如何看懂资金流向", "林以安", notBegun, false, 1 },
                         { "TwkZbjSixMarketing", "早盘复盘与策略", "周克明", over, false, -1 },
                         { "TwkZbjSixService", "强势板块复盘", "许听澜", over, true, -2 } };

// The present lesson in a live room. An unknown room has a lesson without content.
json::Object lessonOf (const service::Library& library, const std::string& channel)
{
    const auto room = std::ranges::find (rooms, channel, &Room::channel);
    if (room == std::end (rooms))
        return { { "title", "" }, { "nickname", "" }, { "start", "" }, { "end", "" }, { "url", "" }, { "status", int { none } }, { "hasvod", 0 } };

    const auto lastFullHour = library.exchange.now() / hour * hour;
    const auto start = lastFullHour + room->beginsIn * hour, end = start + hour;
    const auto roomNumber = room - rooms, lessonId = start / hour * 10 + roomNumber;
    return { { "title", room->title }, { "nickname", room->teacher }, { "start", market::clockText (start) }, { "end", market::clockText (end) },
             { "url", "http://live.tarnwick.test/room" }, { "status", int { room->status } }, { "hasvod", int { room->recorded } },
             { "id", lessonId }, { "rid", lessonId } };
}

// Each hour has another lesson. Subscriptions name the room by its channel.
service::Feed lessons { "zbjkc", [] (service::Library& library, const service::Arguments& subscription, service::CheckTimes times)
{
    const auto& channel = subscription.front();
    if (times.hasNewPeriodBegun (hour))
        lessons.pushToSubscribers (subscription, service::nodeMessage ("/zbj/" + channel, "[" + lessonOf (library, channel).text() + "]"));
} };

// The live room that users of this level see.
const char* channelFor (const std::string& userLevel)
{
    constexpr std::pair<const char*, const char*> channelsByLevel[] { { "3", "TwkZbjFourMarketing" }, { "4", "TwkZbjSixMarketing" },
                                                                      { "5", "TwkZbjSixMarketing" }, { "66", "TwkZbjSixService" } };
    for (const auto& [level, channel] : channelsByLevel)
        if (userLevel == level)
            return channel;
    return "twkzbj";
}
}

// For the page of a live room: the lesson that users of this level see, with the seconds since it began.
json::Value service::makeLesson (Library& library, const std::string& userLevel)
{
    const auto secondsSinceStart = library.exchange.now() % hour;        // lessons begin with the hour
    return lessonOf (library, channelFor (userLevel)).add ("seconds", secondsSinceStart);
}

void liveLessons::get (JsonCallback callback, const std::string& channel)
{
    service::answer ("zbjkc::get", { channel }, std::move (callback),
                     [channel] (service::Library& library) { return json::Object { { "lesson", lessonOf (library, channel) } }.text(); });
}

void liveLessons::subscribe (JsonCallback callback, const std::string& channel) { lessons.subscribe ({ channel }, std::move (callback)); }
void liveLessons::unsubscribe (const std::string& channel) { lessons.unsubscribe ({ channel }); }

void liveLessons::getCover (JsonCallback callback)
{
    service::answer ("zbjkc::getCover", {}, std::move (callback), [] (service::Library&)
    {
        const json::Object cover { { "cover", "https://static.tarnwick.test/live/cover.png" } };
        return json::Object { { "data", json::Array().add (cover) } }.text();
    });
}
