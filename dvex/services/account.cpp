// Requests to the account server and rights of an account.
#include <dvex/account.h>
#include <dvex/sso.h>
#include <dvex/yhqx.h>

#include <algorithm>
#include <bit>

#include "services/AccountServer.h"
#include "services/Command.h"
#include "services/FunctionRights.h"
#include "services/WebFiles.h"

namespace service
{
static Feed rightsChanged { "yhqx" }, signInElsewhere { "sso" };

// Tells the user's other devices that he signed in on this one.
void announceSignIn (const std::string& userid, const std::string& device, const std::string& deviceName)
{
    const auto isOtherDevice = [&] (const Arguments& userAndDevice) { return userAndDevice[0] == userid && userAndDevice[1] != device; };
    signInElsewhere.pushToAllSubscribers (nodeMessage ("/sso/" + userid, deviceName), isOtherDevice);
}

// Tells the program that its user's account has changed. The program asks for his rights and his level again.
static void announceAccountChange (const Account& account)
{
    rightsChanged.pushToSubscribers ({ account.userid }, nodeMessage ("/power/" + account.userid, std::to_string (account.level)));
}

// Sends a request to the account server, for instance to sign in. The address (`base`) tells whether this is a real
// server or the simulated one, which is a part of this program.
static void post (const std::string& nameForLog, const std::string& base, unsigned port, const std::string& path,
                  const std::string& body, JsonCallback callback, std::chrono::seconds timeLimit)
{
    // The log doesn't get the query at the end of the path, nor the body: they may hold secrets.
    const Arguments argumentsForLog { base, runtime::withoutQuery (path) };

    // Simulated and real servers answer with a text. `textCallback` passes this text on to `callback` as JSON.
    auto textCallback = toTextCallback (std::move (callback));

    // The simulated server is a part of `Library`. answer() calls findAnswer() later, on another thread, and then calls
    // textCallback() with the text that findAnswer() has returned.
    if (isSimulatedHost (base))
    {
        auto findAnswer = [path, body] (Library& library) { return answerAccountRequest (library, path, body); };
        return answer (nameForLog, argumentsForLog, std::move (textCallback), std::move (findAnswer), Library::Server::account);
    }

    // For a real server, the body is either JSON or a form (name=value&...).
    const bool isJson = body.starts_with ('{');
    const HttpRequest request { .url = runtime::httpAddress (base, port, path), .body = body, .json = isJson, .limit = timeLimit };
    sendToWebServer (nameForLog, argumentsForLog, request, std::move (textCallback));
}

// What a user may do with a function. An adviser may have decided that. Otherwise the level decides whether he can use it, or only sees it listed.
std::string rightOf (const Account& account, const FunctionRight& function)
{
    const auto decidedRight = account.rights.find (std::string (function.code));
    if (decidedRight != account.rights.end())
        return decidedRight->second;
    const bool isForHisLevel = (function.levels & account.level) != 0;
    return isForHisLevel ? "usable" : "listed";
}

// Lists the functions that a user sees in the program, such as indicators, as the account server sends them. Those that
// he can't use are disabled.
static std::string listFunctions (const Account& account)
{
    // Numbers that the account server uses for the kind of a function, for a click on it, and for how the user got it.
    constexpr int typeIndicator = 0, clickOpensLink = 1, notGiven = 1, givenByAdviser = 2;
    json::Array list;
    for (const auto& function : functionRights)
    {
        const auto right = rightOf (account, function);
        const bool isHidden = right == "none", isGift = right == "gifted", isDisabled = right == "listed";
        if (isHidden)
            continue;

        // A user who can't use the function sees this page about it. "#addr#" stands for the program's web server.
        const auto link = "#addr#/function?code=" + std::string (function.code);
        list.add (json::Object { { "code", function.code }, { "name", function.name }, { "ptype", typeIndicator },
                                 { "pfrom", isGift ? givenByAdviser : notGiven }, { "disabled", isDisabled }, { "clickType", clickOpensLink },
                                 { "link", link }, { "phone", "" } });
    }
    return dataAnswer (list);
}

static Account presentAccount (Library& library)
{
    if (const auto account = library.accounts.byUserId (library.accounts.presentUserId()))
        return *account;
    throw CommandError ("Nobody is signed in");
}

// Simulates two people who scan the WeChat code to sign in: somebody new, and somebody who has an account.
void offerWeChatCodes (Library& library)
{
    library.verificationCodes.issueWeChatCode ("wechat-newcomer-" + randomText (6), "somebody new");
    const auto usesWeChat = [] (const Account& account) { return ! account.unionid.empty(); };
    if (const auto weChatUser = library.accounts.find (usesWeChat))
        library.verificationCodes.issueWeChatCode (weChatUser->unionid, weChatUser->username);
}

// Gives the present user an agreement to sign, or marks it as signed.
static json::Value setAgreement (Library& library, bool hasToSign)
{
    const auto account = presentAccount (library);
    library.accounts.change (account.userid, [hasToSign] (Account& a) { a.hasAgreementToSign = hasToSign; });
    announceAccountChange (account);
    return json::Object { { "userid", account.userid }, { "agreement", hasToSign } };
}

static const Command accountCommands[] {
    { "accounts", "", "sample accounts with their passwords", 0, [] (Library& library, const Arguments&) -> json::Value
      {
          json::Array list;
          for (const auto& [account, password] : library.accounts.samples())
              list.add (json::Object { { "phone", account.phone }, { "username", account.username }, { "level", account.level },
                                       { "password", password.empty() ? "(changed by its user)" : password } });
          return list;
      } },
    { "codes", "", "verification codes that are valid now", 0, [] (Library& library, const Arguments&)
      { offerWeChatCodes (library); return library.verificationCodes.listAll(); } },
    { "elsewhere login", "", "the present user signs in on another device", 0, [] (Library& library, const Arguments&) -> json::Value
      {
          const auto account = presentAccount (library);
          library.accounts.signIn (account.userid, "elsewhere");
          announceSignIn (account.userid, "elsewhere", "手机客户端");
          return json::Object { { "userid", account.userid } };
      } },
    { "user", "<phone> level=<n>", "changes the level of an account", 2, [] (Library& library, const Arguments& words) -> json::Value
      {
          const auto account = library.accounts.byPhone (words[0]);
          const auto wanted = options (words, 1);
          if (! account)
              throw CommandError ("No account has the phone " + words[0]);
          if (! wanted.contains ("level"))
              throw CommandError ("level=<n> is missing");
          const auto level = numberFrom (wanted.at ("level"), "The level");
          const auto levelBit = level & ~int64_t { 1024 };         // some levels have 1024 on top
          if (levelBit < 1 || levelBit > 128 || ! std::has_single_bit (static_cast<uint64_t> (levelBit)))
              throw CommandError ("The level is 1, 2, 4 ... 128, with or without 1024 added");
          library.accounts.change (account->userid, [level] (Account& a) { a.level = static_cast<int> (level); });
          announceAccountChange (*library.accounts.byUserId (account->userid));
          return json::Object { { "userid", account->userid }, { "level", level } };
      } },
    { "right", "<code>=usable, listed, gifted or none", "changes a right of the present user", 1,
      [] (Library& library, const Arguments& words) -> json::Value
      {
          const auto account = presentAccount (library);
          const auto rights = options (words, 0);
          for (const auto& [code, right] : rights)
          {
              const bool known = std::any_of (std::begin (functionRights), std::end (functionRights), [&] (const auto& f) { return f.code == code; });
              if (! known || (right != "usable" && right != "listed" && right != "gifted" && right != "none"))
                  throw CommandError ("Unknown: " + code + "=" + right);
          }
          library.accounts.change (account.userid, [&] (Account& a) { for (const auto& [code, right] : rights) a.rights[code] = right; });
          announceAccountChange (account);
          return json::Object { { "userid", account.userid } };
      } },
    { "agreement=0", "", "the present user has signed the agreement", 0, [] (Library& lib, const Arguments&) { return setAgreement (lib, false); } },
    { "agreement=1", "", "the present user has an agreement to sign", 0, [] (Library& lib, const Arguments&) { return setAgreement (lib, true); } },
};
}

using runtime::masked;

void dvex::QZdata_post (const std::string& base, unsigned port, const std::string& path, const std::string& body, JsonCallback callback)
{
    service::post ("dvex::QZdata_post", base, port, path, body, std::move (callback), std::chrono::seconds (5));
}

void dvex::QZdata_postLogin (const std::string& base, unsigned port, const std::string& path, const std::string& body, JsonCallback callback)
{
    service::post ("dvex::QZdata_postLogin", base, port, path, body, std::move (callback), std::chrono::seconds (15));
}

// The functions that an account may use. Without a token, those of a visitor.
void dvex::QZdata_getPermission (const std::string& token, const std::string& deviceId, JsonCallback callback)
{
    service::answer ("dvex::QZdata_getPermission", service::ForLog { masked (token), deviceId }, std::move (callback), [token] (auto& library)
    {
        if (token.empty())
            return service::listFunctions ({ .level = service::visitorLevel });
        const auto account = library.accounts.byToken (token);
        return account ? service::listFunctions (*account) : service::refusal (401, "登录已失效，请重新登录");
    });
}

// Whether an agreement waits for the user's signature.
void dvex::QZdata_hasAgreement (const std::string& token, const std::string& userName, const std::string& phone, JsonCallback callback)
{
    service::answer ("dvex::QZdata_hasAgreement", service::ForLog { masked (token), userName, phone }, std::move (callback), [token] (auto& library)
    {
        const auto account = library.accounts.byToken (token);
        if (! account)
            return service::refusal (401, "登录已失效，请重新登录");
        return json::Object { { "code", 200 }, { "message", json::Object { { "is_sign", account->hasAgreementToSign } } } }.text();
    });
}

// Tells the program when the rights of a user change.
void yhqx::subscribe (const std::string& userid, JsonCallback callback) { service::rightsChanged.subscribe ({ userid }, std::move (callback)); }
void yhqx::unsubscribe (const std::string& userid) { service::rightsChanged.unsubscribe ({ userid }); }

// Tells the program when the user signs in on another device.
void sso::subscribe (const std::string& userid, const std::string& deviceId, JsonCallback callback)
{
    service::signInElsewhere.subscribe ({ userid, deviceId }, std::move (callback));
}
void sso::unsubscribe (const std::string& userid, const std::string& deviceId) { service::signInElsewhere.unsubscribe ({ userid, deviceId }); }
