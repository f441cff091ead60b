#include "info/LiveData.h"

#include <dvex/http.h>
#include <dvex/zbjkc.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"

namespace
{
// The server's name of the live room for the user's level. The higher levels have rooms of their own; all others share one.
std::string getRoomOfUser()
{
    using namespace account_levels;
    switch (CUserMgr::getInstance()->getUserLevel())
    {
        case paid128: return "TwkZbjSixService";
        case paid64:
        case paid32:  return "TwkZbjSixMarketing";
        case paid16:  return "TwkZbjFourMarketing";
        default:      return "twkzbj";
    }
}

// The server's news about the lessons of a room. All panels share a subscription.
JsonFeed& getFeedOfRoom (const std::string& room)
{
    static std::map<std::string, std::unique_ptr<JsonFeed>> feeds;
    auto& feed = feeds[room];
    if (feed == nullptr)
        feed = std::make_unique<JsonFeed> ([room] (JsonFeed::Callback callback) { liveLessons::subscribe (std::move (callback), room); },
                                           [room] { liveLessons::unsubscribe (room); });
    return *feed;
}

juce::var firstMember (const juce::var& object)
{
    auto* members = object.getDynamicObject();
    return members != nullptr && ! members->getProperties().isEmpty() ? members->getProperties().getValueAt (0) : juce::var();
}

juce::var firstElement (const juce::var& list)
{
    const auto elements = readElements (list);
    return elements.isEmpty() ? juce::var() : elements[0];
}
}

LiveData::LiveData()
    : lesson ([this] (const juce::var& answer) { takeLesson (firstMember (answer)); }),
      cover ([this] (const juce::var& answer) { takeCover (answer); }),
      recording ([this] (const juce::var& answer) { takeRecording (answer); })
{
}

void LiveData::request()
{
    const auto roomOfUser = getRoomOfUser();
    const bool isOtherRoom = roomOfUser != room;
    room = roomOfUser;
    if (isOtherRoom)                                     // the lesson of the former room goes, even if the new one has none
    {
        info = {};
        if (listener != nullptr)
            listener->onLiveInfo();
    }

    auto& feed = getFeedOfRoom (room);
    pushes = feed.subscribe ([this] (const std::string& json, const std::string&) { takeLesson (firstElement (parsePush (json).value)); });
    resumptions = feed.resumed.subscribe ([this]
    {
        lesson.askAgain();
        cover.askAgain();
    });
    recording.cancel();
    lesson.ask ([room = room] (JsonCallback callback) { liveLessons::get (std::move (callback), room); });
    cover.ask (liveLessons::getCover);
}

// The server has described the lesson in the user's room. If it is over and was recorded, the address of the recording is asked for.
void LiveData::takeLesson (const juce::var& entry)
{
    if (! entry.isVoid())
    {
        info = { .title = readText (entry, "title"), .nickname = readText (entry, "nickname"),
                 .start = readText (entry, "start"), .end = readText (entry, "end"),
                 .status = readInt (entry, "status", LiveInfo::none),
                 .hasvod = readInt (entry, "hasvod"), .rid = readInt (entry, "rid", -1) };
        recording.cancel();
        const bool isRecorded = info.hasvod == 1;
        if (info.status == LiveInfo::over && isRecorded)
            recording.ask ([path = "/api/getVideo?rid=" + std::to_string (info.rid)] (JsonCallback callback)
            {
                constexpr unsigned port = 443;
                dvex::QZdata_get (LiveApiBaseUrl.toString().toStdString(), port, path, std::move (callback));
            });
    }
    if (listener != nullptr)
        listener->onLiveInfo();
}

void LiveData::takeCover (const juce::var& answer)
{
    if (listener != nullptr)
        listener->onCover (readText (firstElement (answer["data"]), "cover"));
}

void LiveData::takeRecording (const juce::var& answer)
{
    if (listener != nullptr && readText (firstElement (answer["data"]), "url").isNotEmpty())
        listener->onVideoUrl();
}
