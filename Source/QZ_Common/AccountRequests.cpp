#include "QZ_Common/AccountRequests.h"

#include <dvex/account.h>

#include "QZ_Common/Channel.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "constants/Product.h"
#include "constants/Servers.h"

namespace
{
using OnAnswer = std::function<void (const AccountAnswer&)>;

// What is special about a request that needs more than the caller's fields, or isn't sent as a form.
struct SpecialFeatures
{
    int id = 0;
    ConstantText productIdField {};                      // the name of the field that takes the product id
    bool isLogin = false, isSentAsJson = false;
};

constexpr SpecialFeatures specialRequests[] =
{
    { .id = 10001, .isLogin = true }, { .id = 10002, .isLogin = true }, { .id = 10003, .isLogin = true }, { .id = 10004, .isLogin = true },
    { .id = 10013, .productIdField = "catid" }, { .id = 10014, .productIdField = "catid" }, { .id = 10015, .productIdField = "catid" },
    { .id = 10022, .productIdField = "catid" }, { .id = 10023, .productIdField = "catid" }, { .id = 10021, .productIdField = "pid" },
    { .id = 10024, .productIdField = "catid", .isSentAsJson = true },
};

AccountAnswer readAnswer (const std::string& json, dvex::getter_indicator status)
{
    AccountAnswer answer;
    if (status != dvex::getter_indicator::failed)
    {
        const auto content = parseJson (json);
        answer.code = readInt (content, "code");
        answer.message = readText (content, "msg");
        answer.data = readNested (content, "data");
        answer.ok = answer.code == 200;
    }
    if (! answer.ok && answer.message.isEmpty())
        answer.message = "网络异常，请稍后重试！"_s;
    return answer;
}

// Tells the caller that his request can't be sent. He gets the message later, as he would get a server's answer.
void failLater (OnAnswer onAnswer, const juce::String& message)
{
    if (onAnswer)
        juce::MessageManager::callAsync ([onAnswer = std::move (onAnswer), message] { onAnswer ({ .message = message }); });
}

juce::String makeForm (const RequestFields& fields)
{
    juce::StringArray pairs;
    for (auto& [name, value] : fields)
        pairs.add (urlEncode (name) + "=" + urlEncode (value));
    return pairs.joinIntoString ("&");
}

juce::String makeJson (const RequestFields& fields)
{
    juce::NamedValueSet members;
    for (auto& [name, value] : fields)
        members.set (name, value);
    return juce::JSON::toString (makeObject (members), true);
}

// Adds what the server wants to know about the program. A login also names the computer, and the channel from which the program came.
void addFieldsAboutProgram (RequestFields& fields, const SpecialFeatures& features)
{
    if (features.productIdField.isNotEmpty())
        fields.emplace_back (features.productIdField, ProductId);
    if (features.isLogin)
    {
        fields.emplace_back ("deviceid", CUserMgr::getInstance()->getDeviceId());
        fields.emplace_back ("version", ProgramVersion);
        fields.emplace_back ("channel", juce::String (readChannel().id));
    }
}

SpecialFeatures findSpecialFeatures (int id)
{
    const auto* special = findRow (specialRequests, &SpecialFeatures::id, id);
    return special != nullptr ? *special : SpecialFeatures();
}

// Sends a request to the account server, and gives its answer to onAnswer, which may be empty.
void send (const ServerEndpoint& endpoint, const juce::String& path, RequestFields fields, OnAnswer onAnswer)
{
    const auto server = endpoint.base.toString().toStdString();
    if (server.empty())
        return failLater (std::move (onAnswer), "未配置服务器地址"_s);
    const auto features = findSpecialFeatures (endpoint.id);             // An ordinary request has none.
    addFieldsAboutProgram (fields, features);
    const auto content = (features.isSentAsJson ? makeJson (fields) : makeForm (fields)).toStdString();
    const auto takeAnswer = toMessageThread ([onAnswer] (const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (onAnswer)
            onAnswer (readAnswer (json, status));
    });
    getLogger().info ("account request {}", path.toStdString());
    if (features.isLogin)
        dvex::QZdata_postLogin (server, endpoint.port, path.toStdString(), content, takeAnswer);
    else
        dvex::QZdata_post (server, endpoint.port, path.toStdString(), content, takeAnswer);
}
}

void sendAccountRequest (int id, const RequestFields& fields, OnAnswer onAnswer)
{
    if (const auto* endpoint = findRow (RequestEndpoints, &ServerEndpoint::id, id))
        return send (*endpoint, endpoint->path, fields, std::move (onAnswer));
    getLogger().error ("account request {} has no address", id);
    failLater (std::move (onAnswer), "网络异常，请稍后重试！"_s);
}

void sendAccountRequest (const juce::String& path, const RequestFields& fields, OnAnswer onAnswer)
{
    constexpr int noId = 0;
    send ({ noId, AccountApiBaseUrl, 443 }, path, fields, std::move (onAnswer));
}
