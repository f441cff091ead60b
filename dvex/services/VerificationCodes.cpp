#include "services/VerificationCodes.h"

#include <algorithm>

#include "services/AccountStore.h"

namespace service
{
constexpr int64_t codeLife = 5 * 60, pauseBetweenCodes = 60, watchedTime = 3600;
constexpr size_t codesWithoutPicture = 3;

// Removes the codes that are no longer valid, and requests for codes that are older than an hour.
void VerificationCodes::forgetOld()
{
    const auto now = secondsNow();
    for (auto* list : { &codes, &pictures, &weChat })
        std::erase_if (*list, [now] (const Code& code) { return code.until <= now; });
    for (auto& [phone, times] : asked)
        std::erase_if (times, [now] (int64_t time) { return time <= now - watchedTime; });
    std::erase_if (asked, [] (const auto& entry) { return entry.second.empty(); });
}

// Makes the code that is sent to this phone. False: the last one was sent less than a minute ago.
bool VerificationCodes::make (const std::string& phone, const std::string& purpose)
{
    std::lock_guard lock (mutex);
    forgetOld();
    const auto now = secondsNow();
    auto& times = asked[phone];
    if (! times.empty() && times.back() > now - pauseBetweenCodes)
        return false;
    times.push_back (now);
    std::erase_if (codes, [&] (const Code& code) { return code.owner == phone && code.purpose == purpose; });
    codes.push_back ({ phone, purpose, randomDigits (6), now + codeLife });
    return true;
}

// True if this is the code that was sent to the phone for this purpose. A code is valid only once.
bool VerificationCodes::take (const std::string& phone, const std::string& purpose, const std::string& text)
{
    std::lock_guard lock (mutex);
    forgetOld();
    return std::erase_if (codes, [&] (const Code& code) { return code.owner == phone && code.purpose == purpose && code.text == text; }) > 0;
}

// Who has asked for several codes within an hour must first type the text of a picture.
bool VerificationCodes::needsPicture (const std::string& phone)
{
    std::lock_guard lock (mutex);
    forgetOld();
    const auto times = asked.find (phone);
    return times != asked.end() && times->second.size() >= codesWithoutPicture;
}

std::string VerificationCodes::makePicture (const std::string& phone)
{
    std::lock_guard lock (mutex);
    forgetOld();
    std::erase_if (pictures, [&] (const Code& code) { return code.owner == phone; });
    pictures.push_back ({ phone, "picture", randomDigits (4), secondsNow() + codeLife });
    return pictures.back().text;
}

bool VerificationCodes::takePicture (const std::string& phone, const std::string& text)
{
    std::lock_guard lock (mutex);
    forgetOld();
    const auto picture = std::find_if (pictures.begin(), pictures.end(), [&] (const Code& code) { return code.owner == phone; });
    if (picture == pictures.end())
        return false;
    const bool right = picture->text == text;
    pictures.erase (picture);                            // a wrong text needs a new picture
    return right;
}

// Makes a code by which this user can sign in through WeChat, unless there is one. `unionid` is the user's identity at WeChat.
// The code is kept under this identity, with the user's name as its purpose.
void VerificationCodes::offerWeChat (const std::string& unionid, const std::string& userName)
{
    std::lock_guard lock (mutex);
    forgetOld();
    if (std::none_of (weChat.begin(), weChat.end(), [&] (const Code& code) { return code.purpose == userName; }))
        weChat.push_back ({ unionid, userName, "wx" + randomText (14), secondsNow() + codeLife });
}

// The WeChat identity of the user to whom this code belongs; empty if there is no such code. A code is valid only once.
std::string VerificationCodes::takeWeChat (const std::string& text)
{
    std::lock_guard lock (mutex);
    forgetOld();
    const auto code = std::find_if (weChat.begin(), weChat.end(), [&] (const Code& c) { return c.text == text; });
    if (code == weChat.end())
        return {};
    const auto unionid = code->owner;
    weChat.erase (code);
    return unionid;
}

// The codes for signing in through WeChat. Each has the user's name as its purpose.
json::Value VerificationCodes::weChatCodes() const
{
    json::Array result;
    for (const auto& code : weChat)
        result.add (json::Object { { "user", code.purpose }, { "wxcode", code.text } });
    return result;
}

json::Value VerificationCodes::listWeChat()
{
    std::lock_guard lock (mutex);
    forgetOld();
    return weChatCodes();
}

// All valid codes, for testers. No real message is sent.
json::Value VerificationCodes::list()
{
    std::lock_guard lock (mutex);
    forgetOld();
    json::Array messages, pictureTexts;
    for (const auto& code : codes)
        messages.add (json::Object { { "phone", code.owner }, { "type", code.purpose }, { "code", code.text } });
    for (const auto& code : pictures)
        pictureTexts.add (json::Object { { "phone", code.owner }, { "picture", code.text } });
    return json::Object { { "messages", messages }, { "pictures", pictureTexts }, { "wechat", weChatCodes() } };
}
}
