// Codes that a user has to show: by text message, in a picture, or from WeChat. They live five minutes and count once.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/Json.h"

namespace service
{
class VerificationCodes
{
public:
    bool issueCode (const std::string& phone, const std::string& purpose); // false: that phone got one within the last minute
    bool acceptCode (const std::string& phone, const std::string& purpose, const std::string& text);

    bool needsPictureCode (const std::string& phone);    // it asked for several codes lately
    std::string issuePictureCode (const std::string& phone);
    bool acceptPictureCode (const std::string& phone, const std::string& text);

    void issueWeChatCode (const std::string& unionid, const std::string& userName);        // unless that user has a valid code
    std::string acceptWeChatCode (const std::string& text);      // the union id that the code belongs to, or ""

    json::Value listAll();
    json::Value listWeChatCodes();                       // [{"user", "wxcode"}]

private:
    struct PhoneCode { std::string phone, purpose, text; int64_t validUntil = 0; };
    struct WeChatCode { std::string unionid, userName, text; int64_t validUntil = 0; };

    std::unique_lock<std::recursive_mutex> lockAndForgetOld();

    std::recursive_mutex mutex;                          // listAll() calls listWeChatCodes()
    std::vector<PhoneCode> codes, pictureCodes;
    std::vector<WeChatCode> weChatCodes;
    std::map<std::string, std::vector<int64_t>> timesOfCodes;    // when each phone got codes
};
}
