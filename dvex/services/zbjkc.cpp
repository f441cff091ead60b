// The live rooms of the user levels, each at another stage of its lesson.
#include <dvex/zbjkc.h>

#include "services/PageFigures.h"

namespace
{
constexpr int live = 1, notBegun = 2, over = 3, none = 4;        // the state of a lesson, as pages know it

constexpr int64_t hour = 3600;

struct Room
{
    int number;
    const char *channel, *title, *teacher;
    int status, hoursUntilStart;                         // counted from the last full hour
    bool isRecorded;
};
constexpr Room rooms[] { { 0, "twkzbj", "盘中热点梳理", "陈知远", live, 0, false },
                         { 1, "TwkZbjFourMarketing", "如何看懂资金流向", "林以安", notBegun, 1, false },
                         { 2, "TwkZbjSixMarketing", "早盘复盘与策略", "周克明", over, -1, false },
                         { 3, "TwkZbjSixService", "强势板块复盘", "许听澜", over, -2, true } };

int64_t makeUniqueId (int64_t hourOfLesson, const Room& room) { return hourOfLesson * 10 + room.number; }

// In a live room, a teacher explains the market to users. The lessons are made up, and each room is always at the same
// stage: in one, the lesson is running, in another, it begins with the next hour, and in the others, it is over.
json::Object lessonOf (const service::Library& library, const std::string& channel)
{
    // If there is no such room, the lesson is empty.
    const auto room = std::ranges::find (rooms, channel, &Room::channel);
    if (room == std::end (rooms))
        return { { "title", "" }, { "nickname", "" }, { "start", "" }, { "end", "" }, { "url", "" }, { "status", none }, { "hasvod", 0 } };

    // A lesson lasts from one full hour to the next.
    const auto presentHour = library.exchange.now() / hour, hourOfLesson = presentHour + room->hoursUntilStart;
    const auto start = hourOfLesson * hour, end = start + hour;

    // "hasvod" tells whether the lesson was recorded. The recording ("rid") has the same number as the lesson ("id").
    const auto lessonId = makeUniqueId (hourOfLesson, *room);
    return { { "title", room->title }, { "nickname", room->teacher }, { "start", market::clockText (start) }, { "end", market::clockText (end) },
             { "url", "http://live.tarnwick.test/room" }, { "status", room->status }, { "hasvod", room->isRecorded ? 1 : 0 },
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
    service::answer ("zbjkc::get", service::ForLog { channel }, std::move (callback),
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
