#include "Login/LoginFlow.h"

#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"

void LoginFlow::signIn (int request, const RequestFields& fields, LoginType type, bool autoLogin, std::function<void (const Result&)> onResult)
{
    juce::String wanted (request);
    for (const auto& [name, value] : fields)
        if (name != "password" && name != "code")
            wanted << " " << value;
    if (isWaitingForMarket && wanted == enteredAs)
        return waitForConnection (std::move (onResult));

    const int latest = number.next();
    sendAccountRequest (request, fields, [self = juce::WeakReference (this), latest, type, autoLogin, wanted, onResult] (const AccountAnswer& answer)
    {
        if (self == nullptr || ! self->number.isLatest (latest))
            return;
        if (! answer.ok)
            return onResult ({ .code = answer.code, .message = answer.message });

        auto user = readUserRecord (answer.data, type);
        user.autoLogin = autoLogin;
        self->enteredAs = wanted;
        self->enter (user, onResult);
    });
}

void LoginFlow::enter (const UserRecord& user, std::function<void (const Result&)> onResult)
{
    changeUser (user);
    waitForConnection (std::move (onResult));
}

void LoginFlow::waitForConnection (std::function<void (const Result&)> onResult)
{
    isWaitingForMarket = true;
    waitForMarketConnection ([self = juce::WeakReference (this), latest = number.next(), onResult] (bool connected)
    {
        if (self == nullptr || ! self->number.isLatest (latest))
            return;
        self->isWaitingForMarket = ! connected;
        onResult ({ .ok = connected, .message = connected ? juce::String() : "行情服务器连接异常！"_s });
    });
}
