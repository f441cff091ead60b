#include "services/AccountServer.h"

#include <algorithm>

#include "runtime/Log.h"
#include "services/UserLists.h"

namespace service
{
using runtime::Fields, runtime::fieldOf;

namespace
{
struct Refusal { int code; std::string message; };

const Refusal missingField { 400, "请求信息不完整" }, badToken { 401, "登录已失效，请重新登录" }, wrongCode { 410, "验证码错误或已过期" },
              unknownPhone { 404, "该手机号尚未注册" }, takenPhone { 409, "该手机号已注册" };

const std::string& requiredField (const Fields& fields, const char* name)
{
    const auto field = fields.find (name);
    if (field == fields.end() || field->second.empty())
        throw missingField;
    return field->second;
}

const std::string& requiredPhone (const Fields& fields)
{
    const auto& phone = requiredField (fields, "phone");
    const bool hasOnlyDigits = phone.find_first_not_of ("0123456789") == std::string::npos;
    if (phone.size() != 11 || phone[0] != '1' || ! hasOnlyDigits)
        throw Refusal { 400, "请输入正确的手机号" };
    return phone;
}

const std::string& requiredNewPassword (const Fields& fields)
{
    const auto& password = requiredField (fields, "password");
    constexpr size_t leastBytes = 6, mostBytes = 20 * 3;     // a Chinese character has three bytes
    if (password.size() < leastBytes || password.size() > mostBytes)
        throw Refusal { 400, "密码长度应为6至20位" };
    return password;
}

Account accountOfToken (Library& library, const Fields& fields)
{
    if (auto account = library.accounts.byToken (requiredField (fields, "token")))
        return *account;
    throw badToken;
}

// Refuses the request unless it has the verification code that was sent to its phone for this purpose. A code can be used once.
void checkCode (Library& library, const Fields& fields, const std::string& purpose)
{
    if (! library.verificationCodes.acceptCode (requiredPhone (fields), purpose, requiredField (fields, "code")))
        throw wrongCode;
}

// What the user reads under 登录记录.
json::Value loginDetail (const Account& account)
{
    const auto lastSignIn = account.sessions.empty() ? 0 : account.sessions.back().signInTime;
    return json::Object { { "detail", lastSignIn > 0 ? "最近登录：" + market::timeText (lastSignIn) : "" } };
}

// What the program learns about its user. A visitor has no token.
json::Value userRecord (const Library& library, const Account& account, const std::string& token)
{
    const bool hasSignedIn = ! token.empty();
    const bool isNew = hasSignedIn && account.phone.empty();             // a user who came by WeChat, and hasn't given a phone number yet
    return json::Object {
        { "username", account.username }, { "userid", account.userid }, { "phone", account.phone }, { "nickName", account.nickName },
        { "portrait", account.portrait }, { "unionid", account.unionid }, { "token", token }, { "level", account.level },
        { "unRead_message", account.unreadMessages }, { "unRead_notice", account.unreadAnnouncements },
        { "duotou_endtime", serviceEnd (library, account) }, { "service", account.adviser },
        { "login_detail", loginDetail (account) }, { "isNew", isNew } };
}

// How many announcements on his shares the user hasn't read: those that he left unread at his last look at the messages, and those since.
int countUnreadAnnouncements (Library& library, const Account& account)
{
    const auto watchedShares = watchListOf (library, account.userid);
    if (watchedShares.empty())
        return 0;
    constexpr size_t first = 0, mostCounted = 60;
    const auto latest = library.articles.latest (market::Subject::announcement, first, mostCounted, watchedShares);
    const auto isNew = [&] (const auto& article) { return article.time > account.lastLookAtAnnouncements; };
    return account.unreadAnnouncements + static_cast<int> (std::ranges::count_if (latest.articles, isNew));
}

// Signs a user in on the device that sends the request. He can only be signed in on one device at a time, so any other
// one loses its sign-in, and is told so.
json::Value signIn (Library& library, const Account& account, const Fields& fieldsOfRequest)
{
    const auto device = fieldOf (fieldsOfRequest, "deviceid");
    const auto token = library.accounts.signIn (account.userid, device);

    // The other devices are told the name of this one. The request gives no other name than the id.
    const auto& deviceName = device;
    announceSignIn (account.userid, device, deviceName);

    // Read the account again, because it now also tells of this sign-in.
    auto signedInAccount = library.accounts.byUserId (account.userid).value_or (account);
    signedInAccount.unreadAnnouncements = countUnreadAnnouncements (library, signedInAccount);
    return userRecord (library, signedInAccount, token);
}

json::Value login (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byName (requiredField (fields, "username"));
    const auto& password = requiredField (fields, "password");
    if (! account || ! AccountStore::isRightPassword (*account, password))
        throw Refusal { 401, "用户名或密码错误" };
    return signIn (library, *account, fields);
}

json::Value loginByCode (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byPhone (requiredPhone (fields));
    if (! account)
        throw unknownPhone;
    checkCode (library, fields, "login");
    return signIn (library, *account, fields);
}

// Signs a user in who has scanned a code with WeChat. Who does so for the first time gets an account.
json::Value loginByWeChat (Library& library, const Fields& fields)
{
    const auto weChatId = library.verificationCodes.acceptWeChatCode (requiredField (fields, "wxcode"));
    if (weChatId.empty())
        throw wrongCode;
    if (const auto account = library.accounts.find ([&] (const Account& a) { return a.unionid == weChatId; }))
        return signIn (library, *account, fields);
    return signIn (library, library.accounts.create ({ .unionid = weChatId }), fields);
}

// Lets somebody look around without an account. His name is made from the id of his device, so that it stays the same.
json::Value visit (Library& library, const Fields& fields)
{
    const auto hashOfDevice = hashOf ("visitor " + requiredField (fields, "deviceid"));
    const auto name = "visitor_" + hashOfDevice.substr (0, 10);
    const Account visitor { .userid = name, .username = name, .nickName = "游客", .level = visitorLevel };

    // He gets no token, as he isn't signed in.
    return userRecord (library, visitor, "");
}

json::Value logout (Library& library, const Fields& fields)
{
    const auto& token = requiredField (fields, "token");
    const auto isSessionOfToken = [hash = hashOf (token)] (const Session& session) { return session.tokenHash == hash; };
    if (const auto account = library.accounts.byToken (token))
        library.accounts.changeSessions (account->userid, [&] (auto& sessions) { std::erase_if (sessions, isSessionOfToken); });
    return json::Object();
}

// Sends a verification code to a phone, at most once a minute.
json::Value sendCode (Library& library, const std::string& phone, const std::string& purpose)
{
    if (! library.verificationCodes.issueCode (phone, purpose))
        throw Refusal { 429, "获取验证码过于频繁，请稍后再试" };
    return json::Object { { "wait", 60 }, { "notice", "短信是模拟的：用程序文件夹里的 dvexctl codes 查看" } };
}

json::Value sendRegistrationCode (Library& library, const Fields& fields)
{
    const auto& phone = requiredPhone (fields);
    if (library.accounts.byPhone (phone))
        throw takenPhone;
    return sendCode (library, phone, "register");
}

// What the user wants a verification code for: to sign in, to set a forgotten password, or to add a phone to his account.
std::string codePurpose (Library& library, const Fields& fields, const std::string& phone)
{
    const auto type = fieldOf (fields, "type");
    const auto purpose = type.empty() ? "login" : type;
    if (purpose != "login" && purpose != "forget" && purpose != "bind")
        throw missingField;
    if (purpose != "bind" && ! library.accounts.byPhone (phone))
        throw unknownPhone;
    return purpose;
}

// Sends a verification code. After several codes, the user first has to type the digits of a picture.
json::Value sendPlainCode (Library& library, const Fields& fields)
{
    const auto& phone = requiredPhone (fields);
    const auto purpose = codePurpose (library, fields, phone);
    if (library.verificationCodes.needsPictureCode (phone))
        throw Refusal { 410, "请输入图片中的验证码" };
    return sendCode (library, phone, purpose);
}

json::Value sendCodeWithPicture (Library& library, const Fields& fields)
{
    const auto& phone = requiredPhone (fields);
    const auto purpose = codePurpose (library, fields, phone);
    if (! library.verificationCodes.acceptPictureCode (phone, requiredField (fields, "picture")))
        throw Refusal { 410, "图片验证码错误" };
    return sendCode (library, phone, purpose);
}

json::Value registerAccount (Library& library, const Fields& fields)
{
    const auto& phone = requiredPhone (fields);
    const auto& password = requiredNewPassword (fields);
    if (library.accounts.byPhone (phone))
        throw takenPhone;
    checkCode (library, fields, "register");
    const auto account = library.accounts.create ({ .phone = phone });
    library.accounts.setPassword (account.userid, password);
    return signIn (library, account, fields);
}

// Sets a new password for a user who forgot his. He has to sign in again on all devices.
json::Value recoverPassword (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byPhone (requiredPhone (fields));
    if (! account)
        throw unknownPhone;
    const auto& password = requiredNewPassword (fields);
    checkCode (library, fields, "forget");
    library.accounts.setPassword (account->userid, password);
    library.accounts.changeSessions (account->userid, [] (auto& sessions) { sessions.clear(); });
    return json::Object();
}

// Changes the password of a user, who then has to sign in again on his other devices.
json::Value changePassword (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    const auto& newPassword = requiredNewPassword (fields);
    if (! AccountStore::isRightPassword (account, requiredField (fields, "old_password")))
        throw Refusal { 401, "原密码错误" };
    library.accounts.setPassword (account.userid, newPassword);

    // End the sessions of all other devices. This device may have two sessions: now and then, a new session replaces
    // the old one, which stays valid for some minutes. Both have the time of the same sign-in.
    const auto thisSession = std::ranges::find (account.sessions, hashOf (fields.at ("token")), &Session::tokenHash);
    const auto isOnOtherDevice = [&] (const Session& session) { return session.signInTime != thisSession->signInTime; };
    library.accounts.changeSessions (account.userid, [&] (auto& sessions) { std::erase_if (sessions, isOnOtherDevice); });
    return json::Object();
}

// Brings a user back to his older account. He came through the messenger WeChat, got a new account, and then gave the
// phone number of the older one, which he has just proved to be his. The new account is removed.
json::Value returnToOlderAccount (Library& library, const Account& newAccount, const Account& olderAccount, const Fields& fields)
{
    // `unionid` is his identity at WeChat. From now on, it leads to the older account.
    library.accounts.change (olderAccount.userid, [&] (Account& account) { account.unionid = newAccount.unionid; });
    library.accounts.remove (newAccount.userid);
    return signIn (library, *library.accounts.byUserId (olderAccount.userid), fields);
}

// Adds a phone number to the user's account. If he has an older account with this number, he returns to that one.
json::Value bindPhone (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    const auto& phone = requiredPhone (fields);
    const auto accountWithPhone = library.accounts.byPhone (phone);
    const bool isTaken = accountWithPhone && accountWithPhone->userid != account.userid;

    // Only an account without a number can be given up for an older one.
    if (isTaken && ! account.phone.empty())
        throw takenPhone;

    // The user must know the code that was sent to this phone. This proves that the number is his.
    checkCode (library, fields, "bind");
    if (isTaken)
        return returnToOlderAccount (library, account, *accountWithPhone, fields);
    library.accounts.change (account.userid, [&] (Account& changedAccount) { changedAccount.phone = phone; });
    return userRecord (library, *library.accounts.byUserId (account.userid), fields.at ("token"));
}

json::Value loginInfo (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    return json::Object { { "unRead_message", account.unreadMessages }, { "unRead_notice", countUnreadAnnouncements (library, account) },
                          { "login_detail", loginDetail (account) } };
}

json::Value tokenAndLevel (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    return json::Object { { "token", library.accounts.renewToken (fields.at ("token")) }, { "level", account.level } };
}

json::Value checkUpdate (Library&, const Fields&) { throw Refusal { 503, "没有更新服务器，无法检查新版本" }; }

struct Endpoint { std::string_view name; json::Value (*answer) (Library&, const Fields&); };
constexpr Endpoint endpoints[] {
    { "login", login }, { "loginByCode", loginByCode }, { "wx_login", loginByWeChat }, { "no_login", visit }, { "logout", logout },
    { "reg_send_code", sendRegistrationCode }, { "sms", sendPlainCode }, { "send_ms", sendCodeWithPicture }, { "register", registerAccount },
    { "forget_pass", recoverPassword }, { "edit_pass", changePassword }, { "bind_phone", bindPhone }, { "login_info", loginInfo },
    { "get_power", tokenAndLevel }, { "checkUpdate", checkUpdate } };
}

std::string serviceEnd (const Library& library, const Account& account)
{
    return account.level < 4 ? "" : std::to_string (market::yearOf (library.exchange.now()) + 1) + "-12-31";
}

// A request has its fields in the body, as JSON or as a form, and in the address behind the question mark.
static Fields readFields (const std::string& body, const std::string& query)
{
    Fields fields;
    if (body.starts_with ('{'))
    {
        const auto root = json::parse (body);
        if (root.IsObject())
            for (const auto& member : root.GetObject())
                fields[member.name.GetString()] = json::text (root, member.name.GetString());
    }
    else
        fields = runtime::formFields (body);
    fields.merge (runtime::formFields (query));
    return fields;
}

// Answers a request to the simulated account server. The last part of the path names what the program wants.
std::string answerAccountRequest (Library& library, const std::string& path, const std::string& body)
{
    const auto pathWithoutQuery = runtime::withoutQuery (path);
    const auto name = pathWithoutQuery.substr (pathWithoutQuery.rfind ('/') + 1);
    const auto* endpoint = std::ranges::find (endpoints, name, &Endpoint::name);
    if (endpoint == std::end (endpoints))
        return refusal (404, "没有这项服务");

    const auto fields = readFields (body, runtime::queryOf (path));
    try { return json::Object { { "code", 200 }, { "msg", "成功" }, { "data", endpoint->answer (library, fields) } }.text(); }
    catch (const Refusal& refused) { return refusal (refused.code, refused.message); }
    catch (const std::exception& error)
    {
        runtime::log (name + " failed: " + error.what());
        return refusal (500, "服务器繁忙，请稍后再试");
    }
}
}
