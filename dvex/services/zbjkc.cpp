// The live rooms of the user levels, each at another stage of its lesson.
#include <dvex/zbjkc.h>

#include "services/PageFigures.h"

namespace
{
enum Status { live = 1, notBegun = 2, over = 3, none = 4 };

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

// The present lesson of the live room with this channel. An unknown channel has a lesson without content.
json::Object lessonOf (const service::Library& library, const std::string& channel)
{
    const auto room = std::ranges::find_if (rooms, [&] (const Room& entry) { return entry.channel == channel; });
    if (room == std::end (rooms))
        return { { "title", "" }, { "nickname", "" }, { "start", "" }, { "end", "" }, { "url", "" }, { "status", int { none } }, { "hasvod", 0 } };

    const auto start = library.exchange.now() / 3600 * 3600 + room->beginsIn * 3600;
    const auto clock = [] (int64_t time) { return market::timeText (time).substr (11, 5); };
    const auto number = start / 3600 * 10 + (room - rooms);
    return { { "title", room->title }, { "nickname", room->teacher }, { "start", clock (start) }, { "end", clock (start + 3600) },
             { "url", "http://live.tarnwick.test/room" }, { "status", int { room->status } }, { "hasvod", int { room->recorded } },
             { "id", number }, { "rid", number } };
}

// A new lesson every hour.
void watch (service::Library& library, const service::Arguments& arguments, service::CheckTimes times);
service::Feed lessons { "zbjkc", watch };

// Pushes the room's lesson when a new hour begins. The only argument is the room's channel.
void watch (service::Library& library, const service::Arguments& arguments, service::CheckTimes times)
{
    constexpr int64_t hour = 3600;
    if (times.hasNewPeriodBegun (hour))
    {
        const auto& channel = arguments.front();
        lessons.pushToSubscribers (arguments, service::nodeMessage ("/zbj/" + channel, "[" + lessonOf (library, channel).text() + "]"));
    }
}
}

// For the page of a live room: the lesson, with the seconds since it began. `level` is the user's level as in the page's address.
// The level decides which room the user sees. Each room has a channel, by which its lesson is found.
json::Value service::makeLesson (Library& library, const std::string& level)
{
    const auto* channel = level == "66"                ? "TwkZbjSixService"
                        : level == "5" || level == "4" ? "TwkZbjSixMarketing"
                        : level == "3"                 ? "TwkZbjFourMarketing"
                                                       : "twkzbj";
    return lessonOf (library, channel).add ("seconds", library.exchange.now() % 3600);
}

void zbjkc::get (JsonCallback callback, const std::string& channel)
{
    service::answer ("zbjkc::get", { channel }, std::move (callback), [channel] (service::Library& library)
    {
        return json::Object { { "lesson", lessonOf (library, channel) } }.text();
    });
}

void zbjkc::subscribe (JsonCallback callback, const std::string& channel) { lessons.subscribe ({ channel }, std::move (callback)); }
void zbjkc::unsubscribe (const std::string& channel) { lessons.unsubscribe ({ channel }); }

void zbjkc::getCover (JsonCallback callback)
{
    service::answer ("zbjkc::getCover", {}, std::move (callback), [] (service::Library&)
    {
        const json::Object cover { { "cover", "https://static.tarnwick.test/live/cover.png" } };
        return json::Object { { "data", json::Array().add (cover) } }.text();
    });
}
