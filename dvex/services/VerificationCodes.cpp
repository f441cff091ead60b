#include "services/VerificationCodes.h"

#include <algorithm>

#include "services/AccountStore.h"

namespace service
{
constexpr int64_t secondsValid = 5 * 60, secondsBetweenCodes = 60, secondsRemembered = 3600;
constexpr size_t codesWithoutPicture = 3;

// Locks the codes while the caller uses them, and removes those that are no longer valid. When phones got codes is forgotten after an hour.
std::unique_lock<std::recursive_mutex> VerificationCodes::lockAndForgetOld()
{
    std::unique_lock lock (mutex);
    const auto now = secondsNow();
    const auto isOver = [now] (const auto& code) { return code.validUntil <= now; };
    std::erase_if (codes, isOver);
    std::erase_if (pictureCodes, isOver);
    std::erase_if (weChatCodes, isOver);
    for (auto& [phone, times] : timesOfCodes)
        std::erase_if (times, [now] (int64_t time) { return time <= now - secondsRemembered; });
    std::erase_if (timesOfCodes, [] (const auto& entry) { return entry.second.empty(); });
    return lock;
}

// Makes the code that a phone gets by text message, to sign in for instance (the `purpose`). False: the phone got a code less than a minute ago.
bool VerificationCodes::issueCode (const std::string& phone, const std::string& purpose)
{
    const auto lock = lockAndForgetOld();
    const auto now = secondsNow();
    auto& times = timesOfCodes[phone];
    if (! times.empty() && times.back() > now - secondsBetweenCodes)
        return false;
    times.push_back (now);
    std::erase_if (codes, [&] (const PhoneCode& code) { return code.phone == phone && code.purpose == purpose; });
    codes.push_back ({ phone, purpose, randomDigits (6), now + secondsValid });
    return true;
}

// True if this is the code that the phone got for this purpose. A code is accepted only once.
bool VerificationCodes::acceptCode (const std::string& phone, const std::string& purpose, const std::string& text)
{
    const auto lock = lockAndForgetOld();
    const auto isThisCode = [&] (const PhoneCode& code) { return code.phone == phone && code.purpose == purpose && code.text == text; };
    return std::erase_if (codes, isThisCode) > 0;
}

// Users get codes by text message, for instance to sign in. After three within an hour, a user must type the digits of a
// picture to get another: a program that asks again and again can't easily read the picture.
bool VerificationCodes::needsPictureCode (const std::string& phone)
{
    const auto lock = lockAndForgetOld();
    const auto timesOfThisPhone = timesOfCodes.find (phone);
    return timesOfThisPhone != timesOfCodes.end() && timesOfThisPhone->second.size() >= codesWithoutPicture;
}

// Makes the digits of the picture that is shown to the owner of this phone. They replace those of an earlier picture.
std::string VerificationCodes::issuePictureCode (const std::string& phone)
{
    const auto lock = lockAndForgetOld();
    std::erase_if (pictureCodes, [&] (const PhoneCode& code) { return code.phone == phone; });
    const auto digits = randomDigits (4);
    pictureCodes.push_back ({ .phone = phone, .purpose = "picture", .text = digits, .validUntil = secondsNow() + secondsValid });
    return digits;
}

// Whether a user has typed the digits that a picture showed him. A user who has asked for many text messages only gets
// another one if he types such digits. This stops programs that ask again and again: they can't easily read a picture.
bool VerificationCodes::acceptPictureCode (const std::string& phone, const std::string& typedDigits)
{
    const auto lock = lockAndForgetOld();
    const auto code = std::ranges::find (pictureCodes, phone, &PhoneCode::phone);
    if (code == pictureCodes.end())
        return false;

    // Right or wrong, each picture allows only one attempt. So nobody can try out all digits.
    const bool isRight = code->text == typedDigits;
    pictureCodes.erase (code);
    return isRight;
}

// Makes a code by which this user can sign in through WeChat, unless he has one. `unionid` is the user's identity at WeChat.
void VerificationCodes::issueWeChatCode (const std::string& unionid, const std::string& userName)
{
    const auto lock = lockAndForgetOld();
    const bool hasCode = std::ranges::find (weChatCodes, userName, &WeChatCode::userName) != weChatCodes.end();
    if (! hasCode)
        weChatCodes.push_back ({ unionid, userName, "wx" + randomText (14), secondsNow() + secondsValid });
}

// Returns the WeChat identity of the user to whom this code belongs, or an empty text if there is no such code. A code is accepted only once.
std::string VerificationCodes::acceptWeChatCode (const std::string& text)
{
    const auto lock = lockAndForgetOld();
    const auto code = std::ranges::find (weChatCodes, text, &WeChatCode::text);
    if (code == weChatCodes.end())
        return {};
    const auto unionid = code->unionid;
    weChatCodes.erase (code);
    return unionid;
}

// The valid codes by which users can sign in through WeChat.
json::Value VerificationCodes::listWeChatCodes()
{
    const auto lock = lockAndForgetOld();
    json::Array records;
    for (const auto& code : weChatCodes)
        records.add (json::Object { { "user", code.userName }, { "wxcode", code.text } });
    return records;
}

// All valid codes. Testers read them here, as no real message is sent.
json::Value VerificationCodes::listAll()
{
    const auto lock = lockAndForgetOld();
    json::Array messages, pictures;
    for (const auto& code : codes)
        messages.add (json::Object { { "phone", code.phone }, { "type", code.purpose }, { "code", code.text } });
    for (const auto& code : pictureCodes)
        pictures.add (json::Object { { "phone", code.phone }, { "picture", code.text } });
    return json::Object { { "messages", messages }, { "pictures", pictures }, { "wechat", listWeChatCodes() } };
}
}
