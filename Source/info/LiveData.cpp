#include "info/LiveData.h"

#include <dvex/http.h>
#include <dvex/zbjkc.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"

namespace
{
std::string roomOfUser()
{
    switch (CUserMgr::getInstance()->getUserLevel())
    {
        case 128: return "TwkZbjSixService";
        case 64:
        case 32:  return "TwkZbjSixMarketing";
        case 16:  return "TwkZbjFourMarketing";
        default:  return "twkzbj";
    }
}

JsonFeed& feedOfRoom (const std::string& room)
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
    : lesson ([this] (const juce::var& answer) { read (firstMember (answer)); }),
      cover ([this] (const juce::var& answer) { readCover (answer); }),
      recording ([this] (const juce::var& answer) { readRecording (answer); })
{
}

void LiveData::request()
{
    if (const auto present = roomOfUser(); std::exchange (room, present) != present)
    {
        info = {};                                       // an empty answer would leave the former room's lesson
        if (listener != nullptr)
            listener->onLiveInfo();
    }
    auto& feed = feedOfRoom (room);
    pushes = feed.keepCallback ([this] (const std::string& json, const std::string&) { read (firstElement (parseNode (json).value)); });
    renewals = feed.renewed.keep ([this]
    {
        lesson.askAgain();
        cover.askAgain();
    });
    recording.cancel();
    lesson.ask ([room = room] (JsonCallback callback) { liveLessons::get (std::move (callback), room); });
    cover.ask (liveLessons::getCover);
}

void LiveData::read (const juce::var& entry)
{
    if (! entry.isVoid())
    {
        info = { .title = readText (entry, "title"), .nickname = readText (entry, "nickname"),
                 .start = readText (entry, "start"), .end = readText (entry, "end"),
                 .status = readInt (entry, "status", LiveInfo::none),
                 .hasvod = readInt (entry, "hasvod"), .rid = readInt (entry, "rid", -1) };
        recording.cancel();
        if (info.status == LiveInfo::over && info.hasvod == 1)
            recording.ask ([path = "/api/getVideo?rid=" + std::to_string (info.rid)] (JsonCallback callback)
            {
                constexpr unsigned port = 443;
                dvex::QZdata_get (LiveApiBaseUrl.toString().toStdString(), port, path, std::move (callback));
            });
    }
    if (listener != nullptr)
        listener->onLiveInfo();
}

void LiveData::readCover (const juce::var& answer)
{
    if (listener != nullptr)
        listener->onCover (readText (firstElement (answer["data"]), "cover"));
}

void LiveData::readRecording (const juce::var& answer)
{
    if (listener != nullptr && readText (firstElement (answer["data"]), "url").isNotEmpty())
        listener->onVideoUrl();
}
