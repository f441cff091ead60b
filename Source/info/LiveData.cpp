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

juce::var onlyMember (const juce::var& object)
{
    auto* members = object.getDynamicObject();
    return members != nullptr && ! members->getProperties().isEmpty() ? members->getProperties().getValueAt (0) : juce::var();
}

juce::var onlyElement (const juce::var& list) { return readElements (list)[0]; }         // void if the list is empty
juce::var readLesson (const std::string& message) { return onlyElement (parsePush (message).value); }
}

LiveData::LiveData() : lessonQuestion ([this] (const juce::var& answer) { takeLesson (onlyMember (answer)); }) {}

// Asks for the lesson in the live room of the user, and for the picture that covers it.
void LiveData::request()
{
    const auto roomOfUser = getRoomOfUser();
    if (roomOfUser != room)
        changeRoom (roomOfUser);
    lessonQuestion.ask ([roomOfUser] (JsonCallback callback) { liveLessons::get (std::move (callback), roomOfUser); });
    coverQuestion.ask (liveLessons::getCover);
}

// Drops the lesson of the former room and its recording, and follows the lessons of another room.
void LiveData::changeRoom (const std::string& newRoom)
{
    room = newRoom;
    info = {};
    recordingLoader.cancel();
    if (listener != nullptr)
        listener->onLiveInfo();
    followLessons (getFeedOfRoom (room));
}

// Takes each lesson that the server reports. After an interruption, the server is asked for what was missed.
void LiveData::followLessons (JsonFeed& lessons)
{
    lessonSubscription = lessons.subscribe ([this] (const std::string& message, const std::string&) { takeLesson (readLesson (message)); });
    resumedSubscription = lessons.resumed.subscribe ([this] { lessonQuestion.askAgain(); coverQuestion.askAgain(); });
}

// Takes a message of the server about the lesson in the user's room. A void message brings no news. The listener is called after each message.
void LiveData::takeLesson (const juce::var& lesson)
{
    const bool hasNews = ! lesson.isVoid();
    if (hasNews)
    {
        info = { .title = readText (lesson, "title"), .nickname = readText (lesson, "nickname"),
                 .start = readText (lesson, "start"), .end = readText (lesson, "end"),
                 .status = readInt (lesson, "status", LiveInfo::none), .hasvod = readInt (lesson, "hasvod"), .rid = readInt (lesson, "rid", -1) };
        askForRecording();
    }
    if (listener != nullptr)
        listener->onLiveInfo();
}

// If the lesson is over and was recorded, the address of the recording is asked for.
void LiveData::askForRecording()
{
    recordingLoader.cancel();
    if (info.status != LiveInfo::over || info.hasvod != LiveInfo::recorded)
        return;
    recordingLoader.ask ([path = "/api/getVideo?rid=" + std::to_string (info.rid)] (JsonCallback callback)
    {
        constexpr unsigned httpsPort = 443;
        dvex::QZdata_get (LiveApiBaseUrl.toString().toStdString(), httpsPort, path, std::move (callback));
    });
}

void LiveData::takeCover (const juce::var& answer)
{
    if (listener != nullptr)
        listener->onCover (readText (onlyElement (answer["data"]), "cover"));
}

void LiveData::takeRecording (const juce::var& answer)
{
    if (listener != nullptr && readText (onlyElement (answer["data"]), "url").isNotEmpty())
        listener->onVideoUrl();
}
