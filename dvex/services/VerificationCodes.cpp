#include "services/VerificationCodes.h"

#include <algorithm>

#include "services/AccountStore.h"

namespace service
{
constexpr int64_t secondsValid = 5 * 60, secondsBetweenCodes = 60, secondsRemembered = 3600;
constexpr size_t codesWithoutPicture = 3;

// Locks the codes while the caller uses them, and removes those that are no longer valid. Users enter such codes to
// sign in, for instance: they get them by text message, in a picture or from WeChat.
std::unique_lock<std::recursive_mutex> VerificationCodes::lockAndForgetOld()
{
    std::unique_lock lock (mutex);
    const auto now = secondsNow();
    const auto isOver = [now] (const auto& code) { return code.validUntil <= now; };
    std::erase_if (codes, isOver);
    std::erase_if (pictureCodes, isOver);
    std::erase_if (weChatCodes, isOver);

    // It is remembered for an hour when a phone got codes: after several, its owner must type the digits of a picture.
    for (auto& [phone, times] : timesOfCodes)
        std::erase_if (times, [now] (int64_t time) { return time <= now - secondsRemembered; });
    std::erase_if (timesOfCodes, [] (const auto& entry) { return entry.second.empty(); });
    return lock;
}

// Makes a code that a user gets by text message, and types to prove that the phone is his. `purpose` says what for,
// such as signing in. False: there is no new code, as this phone got one less than a minute ago.
bool VerificationCodes::issueCode (const std::string& phone, const std::string& purpose)
{
    const auto lock = lockAndForgetOld();
    const auto now = secondsNow();
    auto& timesOfThisPhone = timesOfCodes[phone];
    if (! timesOfThisPhone.empty() && timesOfThisPhone.back() > now - secondsBetweenCodes)
        return false;

    // Codes are counted: after several within an hour, the user must type the digits of a picture to get another.
    timesOfThisPhone.push_back (now);

    // The new code replaces an earlier one for the same purpose.
    std::erase_if (codes, [&] (const PhoneCode& code) { return code.phone == phone && code.purpose == purpose; });
    codes.push_back ({ .phone = phone, .purpose = purpose, .text = randomDigits (6), .validUntil = now + secondsValid });
    return true;
}

// Whether this is the code that the phone got by text message for this purpose, for instance to sign in.
bool VerificationCodes::acceptCode (const std::string& phone, const std::string& purpose, const std::string& text)
{
    const auto lock = lockAndForgetOld();
    const auto isThisCode = [&] (const PhoneCode& code) { return code.phone == phone && code.purpose == purpose && code.text == text; };

    // The code is removed, so that nobody can use it again.
    return std::erase_if (codes, isThisCode) > 0;
}

// Users get codes by text message, for instance to sign in. After three within an hour, a user must type the digits of a
// picture to get another: a program that asks again and again can't easily read the picture.
bool VerificationCodes::needsPictureCode (const std::string& phone)
{
    // This also forgets the codes that are older than an hour.
    const auto lock = lockAndForgetOld();
    const auto timesOfThisPhone = timesOfCodes.find (phone);
    return timesOfThisPhone != timesOfCodes.end() && timesOfThisPhone->second.size() >= codesWithoutPicture;
}

// Makes the digits of a picture for the owner of this phone. If he has asked for several codes by text message, he must
// type these digits before he gets another one.
std::string VerificationCodes::issuePictureCode (const std::string& phone)
{
    const auto lock = lockAndForgetOld();

    // The digits of an earlier picture are no longer valid.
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

// Makes a code with which this user can sign in through WeChat, unless he already has a valid one. `unionid` is his
// identity at WeChat.
void VerificationCodes::issueWeChatCode (const std::string& unionid, const std::string& userName)
{
    const auto lock = lockAndForgetOld();
    const bool hasCode = std::ranges::find (weChatCodes, userName, &WeChatCode::userName) != weChatCodes.end();
    if (! hasCode)
        weChatCodes.push_back ({ unionid, userName, "wx" + randomText (14), secondsNow() + secondsValid });
}

// Finds out who signs in through WeChat with this code. Returns his identity at WeChat (`unionid`), or an empty text if
// there is no such code.
std::string VerificationCodes::acceptWeChatCode (const std::string& text)
{
    const auto lock = lockAndForgetOld();
    const auto code = std::ranges::find (weChatCodes, text, &WeChatCode::text);
    if (code == weChatCodes.end())
        return {};

    // The code is removed, so that nobody can use it again.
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

// Lists all codes by which users can now prove who they are. The simulated exchange sends no real messages, so whoever
// tries the program reads the codes here.
json::Value VerificationCodes::listAll()
{
    const auto lock = lockAndForgetOld();
    json::Array messages, pictures;

    // Codes that a real exchange would send by text message. The purpose is, for instance, to sign in.
    for (const auto& code : codes)
        messages.add (json::Object { { "phone", code.phone }, { "type", code.purpose }, { "code", code.text } });

    // Digits that a picture shows to the user.
    for (const auto& code : pictureCodes)
        pictures.add (json::Object { { "phone", code.phone }, { "picture", code.text } });
    return json::Object { { "messages", messages }, { "pictures", pictures }, { "wechat", listWeChatCodes() } };
}
}
