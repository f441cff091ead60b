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
    bool make (const std::string& phone, const std::string& purpose);      // false: that phone got one within the last minute
    bool take (const std::string& phone, const std::string& purpose, const std::string& code);

    bool needsPicture (const std::string& phone);        // it asked for several codes lately
    std::string makePicture (const std::string& phone);
    bool takePicture (const std::string& phone, const std::string& text);

    void offerWeChat (const std::string& unionid, const std::string& owner);   // unless that owner has a valid code
    std::string takeWeChat (const std::string& code);    // the union id that the code belongs to, or ""

    json::Value list();
    json::Value listWeChat();                            // [{"user", "wxcode"}]

private:
    struct Code { std::string owner, purpose, text; int64_t until = 0; };

    void forgetOld();
    json::Value weChatCodes() const;

    std::mutex mutex;
    std::vector<Code> codes, pictures, weChat;           // weChat: `owner` is the union id, `purpose` the user
    std::map<std::string, std::vector<int64_t>> asked;   // phone -> when it got codes
};
}
