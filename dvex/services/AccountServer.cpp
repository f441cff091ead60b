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

// The text of a field that the request must have: without it, the request is refused.
const std::string& need (const Fields& fields, const char* name)
{
    const auto field = fields.find (name);
    if (field == fields.end() || field->second.empty())
        throw missingField;
    return field->second;
}

const std::string& needPhone (const Fields& fields)
{
    const auto& phone = need (fields, "phone");
    if (phone.size() != 11 || phone[0] != '1' || ! std::all_of (phone.begin(), phone.end(), [] (char c) { return c >= '0' && c <= '9'; }))
        throw Refusal { 400, "请输入正确的手机号" };
    return phone;
}

const std::string& needNewPassword (const Fields& fields)
{
    const auto& password = need (fields, "password");
    constexpr size_t leastBytes = 6, mostBytes = 20 * 3;     // a Chinese character has three bytes
    if (password.size() < leastBytes || password.size() > mostBytes)
        throw Refusal { 400, "密码长度应为6至20位" };
    return password;
}

Account accountOfToken (Library& library, const Fields& fields)
{
    if (auto account = library.accounts.byToken (need (fields, "token")))
        return *account;
    throw badToken;
}

// Refuses the request unless it has the verification code that was sent to its phone for this purpose. A code can be used once.
void needCode (Library& library, const Fields& fields, const std::string& purpose)
{
    if (! library.verificationCodes.take (needPhone (fields), purpose, need (fields, "code")))
        throw wrongCode;
}

// What the user reads under 登录记录.
json::Value loginDetail (const Account& account)
{
    const auto since = account.sessions.empty() ? 0 : account.sessions.back().since;
    return json::Object { { "detail", since > 0 ? "最近登录：" + market::timeText (since) : "" } };
}

// What the program learns about its user.
json::Value userRecord (const Library& library, const Account& account, const std::string& token, bool isNew = false)
{
    return json::Object { { "username", account.username }, { "userid", account.userid }, { "phone", account.phone },
                          { "nickName", account.nickName }, { "portrait", account.portrait }, { "unionid", account.unionid },
                          { "token", token }, { "level", account.level },
                          { "unRead_message", account.unreadMessages }, { "unRead_notice", account.unreadNotices },
                          { "duotou_endtime", serviceEnd (library, account) }, { "service", account.adviser },
                          { "login_detail", loginDetail (account) }, { "isNew", isNew } };
}

// The notices that were unread when the user last looked at the message centre, and the announcements on his shares since then.
int countUnread (Library& library, const Account& account)
{
    const auto codes = watchListOf (library, account.userid);
    if (codes.empty())
        return 0;
    const auto newest = library.articles.latest (market::Subject::announcement, 0, 60, codes);
    return account.unreadNotices + static_cast<int> (std::ranges::count_if (newest.articles, [&] (const auto& article)
    {
        return article.time > account.unreadSince;
    }));
}

// Signs the user in on the device that asks. His other devices lose their sign-in, and are told so.
json::Value signIn (Library& library, const Account& account, const Fields& fields, bool isNew = false)
{
    const auto device = fieldOf (fields, "deviceid");
    const auto token = library.accounts.signIn (account.userid, device);
    const auto& deviceName = device;                     // the request gives no other name
    announceSignIn (account.userid, device, deviceName);
    auto present = library.accounts.byUserId (account.userid).value_or (account);
    present.unreadNotices = countUnread (library, present);
    return userRecord (library, present, token, isNew);
}

//==============================================================================
json::Value login (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byName (need (fields, "username"));
    const auto& password = need (fields, "password");
    if (! account || ! AccountStore::isRightPassword (*account, password))
        throw Refusal { 401, "用户名或密码错误" };
    return signIn (library, *account, fields);
}

json::Value loginByCode (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byPhone (needPhone (fields));
    if (! account)
        throw unknownPhone;
    needCode (library, fields, "login");
    return signIn (library, *account, fields);
}

json::Value loginByWeChat (Library& library, const Fields& fields)
{
    const auto unionid = library.verificationCodes.takeWeChat (need (fields, "wxcode"));
    if (unionid.empty())
        throw wrongCode;
    auto account = library.accounts.find ([&] (const Account& a) { return a.unionid == unionid; });
    if (! account)
    {
        Account fresh;
        fresh.unionid = unionid;
        account = library.accounts.create (fresh);
    }

    const bool isNew = account->phone.empty();           // a WeChat user is new until he gives a phone number
    return signIn (library, *account, fields, isNew);
}

// Somebody who looks around without an account. His name follows from his device, so that it stays the same.
json::Value visit (Library& library, const Fields& fields)
{
    Account visitor;
    visitor.username = "visitor_" + hashOf ("visitor " + need (fields, "deviceid")).substr (0, 10);
    visitor.userid = visitor.username;
    visitor.nickName = "游客";
    visitor.level = 1;
    return userRecord (library, visitor, "");
}

// Ends the sign-in on this device.
json::Value logout (Library& library, const Fields& fields)
{
    const auto hash = hashOf (need (fields, "token"));
    if (const auto account = library.accounts.byToken (fields.at ("token")))
        library.accounts.changeSessions (account->userid, [&] (auto& sessions)
        {
            std::erase_if (sessions, [&] (const Session& s) { return s.tokenHash == hash; });
        });
    return json::Object();
}

json::Value sendCode (Library& library, const std::string& phone, const std::string& purpose)
{
    if (! library.verificationCodes.make (phone, purpose))
        throw Refusal { 429, "获取验证码过于频繁，请稍后再试" };
    return json::Object { { "wait", 60 }, { "notice", "短信是模拟的：用程序文件夹里的 dvexctl codes 查看" } };
}

json::Value sendRegistrationCode (Library& library, const Fields& fields)
{
    const auto& phone = needPhone (fields);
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
    const auto& phone = needPhone (fields);
    const auto purpose = codePurpose (library, fields, phone);
    if (library.verificationCodes.needsPicture (phone))
        throw Refusal { 410, "请输入图片中的验证码" };
    return sendCode (library, phone, purpose);
}

json::Value sendCodeWithPicture (Library& library, const Fields& fields)
{
    const auto& phone = needPhone (fields);
    const auto purpose = codePurpose (library, fields, phone);
    if (! library.verificationCodes.takePicture (phone, need (fields, "picture")))
        throw Refusal { 410, "图片验证码错误" };
    return sendCode (library, phone, purpose);
}

json::Value registerAccount (Library& library, const Fields& fields)
{
    const auto& phone = needPhone (fields);
    const auto& password = needNewPassword (fields);
    if (library.accounts.byPhone (phone))
        throw takenPhone;
    needCode (library, fields, "register");
    Account account;
    account.phone = phone;
    account = library.accounts.create (account);
    library.accounts.setPassword (account.userid, password);
    return signIn (library, account, fields);
}

// Sets a new password for a user who forgot his. He has to sign in again on all devices.
json::Value recoverPassword (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byPhone (needPhone (fields));
    if (! account)
        throw unknownPhone;
    const auto& password = needNewPassword (fields);
    needCode (library, fields, "forget");
    library.accounts.setPassword (account->userid, password);
    library.accounts.changeSessions (account->userid, [] (auto& sessions) { sessions.clear(); });
    return json::Object();
}

// Ends the sign-ins on other devices, too.
json::Value changePassword (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    const auto& password = needNewPassword (fields);
    if (! AccountStore::isRightPassword (account, need (fields, "old_password")))
        throw Refusal { 401, "原密码错误" };
    library.accounts.setPassword (account.userid, password);
    library.accounts.changeSessions (account.userid, [hash = hashOf (fields.at ("token"))] (auto& sessions)
    {
        // This device may have two tokens, as the old one stays valid for a while after a renewal. Both have the time of the same sign-in.
        const auto own = std::ranges::find (sessions, hash, &Session::tokenHash);
        const auto ownSignInTime = own != sessions.end() ? own->since : 0;
        std::erase_if (sessions, [ownSignInTime] (const Session& s) { return s.since != ownSignInTime; });
    });
    return json::Object();
}

// Adds a phone number to the user's account. If a WeChat user gives the number of an older account, his new account is removed,
// and WeChat signs him in to the older one from now on.
json::Value bindPhone (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    const auto& phone = needPhone (fields);
    const auto owner = library.accounts.byPhone (phone);
    const bool belongsToOther = owner && owner->userid != account.userid;
    if (belongsToOther && ! account.phone.empty())
        throw takenPhone;
    needCode (library, fields, "bind");
    if (belongsToOther)
    {
        library.accounts.change (owner->userid, [&] (Account& a) { a.unionid = account.unionid; });
        library.accounts.remove (account.userid);
        return signIn (library, *library.accounts.byUserId (owner->userid), fields);
    }
    library.accounts.change (account.userid, [&] (Account& a) { a.phone = phone; });
    return userRecord (library, *library.accounts.byUserId (account.userid), fields.at ("token"));
}

json::Value loginInfo (Library& library, const Fields& fields)
{
    const auto account = accountOfToken (library, fields);
    return json::Object { { "unRead_message", account.unreadMessages }, { "unRead_notice", countUnread (library, account) },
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

std::string answerAccountRequest (Library& library, const std::string& path, const std::string& body)
{
    const auto question = path.find ('?');
    const auto plainPath = path.substr (0, question);
    const auto name = plainPath.substr (plainPath.rfind ('/') + 1);
    const auto endpoint = std::find_if (std::begin (endpoints), std::end (endpoints), [&] (const Endpoint& e) { return e.name == name; });
    if (endpoint == std::end (endpoints))
        return refusal (404, "没有这项服务");

    const auto fields = readFields (body, question == std::string::npos ? "" : path.substr (question + 1));
    try
    {
        return json::Object { { "code", 200 }, { "msg", "成功" }, { "data", endpoint->answer (library, fields) } }.text();
    }
    catch (const Refusal& refused)
    {
        return refusal (refused.code, refused.message);
    }
    catch (const std::exception& error)
    {
        runtime::log (name + " failed: " + error.what());
        return refusal (500, "服务器繁忙，请稍后再试");
    }
}
}
