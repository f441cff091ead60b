#include "QZ_Common/UserManager.h"

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/SecretStore.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "constants/Tables.h"
#include "platform/paths/Paths.h"

JUCE_IMPLEMENT_SINGLETON (CUserMgr)

namespace
{
constexpr int extraLevelMark = 0x400;
constexpr size_t rememberedUsers = 10;

juce::File getUserListFile() { return platform::fileInRunFolder ("UserCustom/set.xml"); }

juce::String findDeviceId()
{
    // Asking the machine starts several other programs, so it is done once. A machine without an id gets one here.
    auto& config = *AppConfig::getInstance();
    if (config.getValue ("device_id").toString().isEmpty())
    {
        const auto id = juce::SystemStats::getUniqueDeviceID();
        config.setValue ("device_id", id.isNotEmpty() ? id : juce::Uuid().toString());
    }
    return config.getValue ("device_id").toString();
}
}

UserRecord readUserRecord (const juce::var& data, LoginType loginType)
{
    UserRecord user;
    user.userName = readText (data, "username");
    user.userId = readText (data, "userid");
    user.unionId = readText (data, "unionid");
    user.nickName = readText (data, "nickName");
    user.phone = readText (data, "phone");
    user.portrait = readText (data, "portrait");
    user.token = readText (data, "token");
    user.loginDetail = readText (readNested (data, "login_detail"), "detail");
    user.serviceText = readText (data, "service");
    user.longPositionEndTime = readText (data, "duotou_endtime");
    user.loginType = loginType;
    user.level = std::max (1, readInt (data, "level", 1));
    user.unreadMessages = readInt (data, "unRead_message");
    user.unreadNotices = readInt (data, "unRead_notice");
    user.hasUnread = user.unreadMessages + user.unreadNotices > 0;
    return user;
}

CUserMgr::CUserMgr() : deviceId (findDeviceId()) { readUserList(); }

CUserMgr::~CUserMgr()
{
    finishSecrets();
    clearSingletonInstance();
}

const UserRecord* CUserMgr::findCurrentUser() const
{
    if (state == LoginState::visitor)
        return &visitor;
    return state == LoginState::signedIn && ! users.empty() ? &users.front() : nullptr;
}

UserRecord* CUserMgr::getCurrentUser() { return const_cast<UserRecord*> (findCurrentUser()); }

juce::String CUserMgr::getToken() const
{
    const auto* user = findCurrentUser();
    return user != nullptr ? user->token : juce::String();
}

void CUserMgr::setToken (const juce::String& token)
{
    auto* user = getCurrentUser();
    if (user == nullptr || token.isEmpty() || token == user->token)
        return;
    user->token = token;
    if (isSignedIn())
        keepToken (*user);
    tokenCallbacks.call();
}

int CUserMgr::getUserLevel() const
{
    const auto* user = findCurrentUser();
    return user != nullptr ? user->level & ~extraLevelMark : 1;
}

int editionOfLevel (int level)
{
    constexpr std::pair<int, int> editions[] { { 8, 6 }, { 16, 3 }, { 32, 4 }, { 64, 5 }, { 128, 66 } };
    const auto* row = findRow (editions, &std::pair<int, int>::first, level);
    return row != nullptr ? row->second : 0;
}

void CUserMgr::setUserLevel (int level)
{
    auto* user = getCurrentUser();
    if (user == nullptr || user->level == level)
        return;
    const int oldLevel = getUserLevel();
    user->level = level;
    levelCallbacks.call (oldLevel, getUserLevel());
}

void CUserMgr::signIn (const UserRecord& newUser)
{
    auto user = newUser;                                 // it may be an element of the list
    lastLoginType = user.loginType;
    if (user.loginType == LoginType::visitor)
    {
        visitor = user;
        state = LoginState::visitor;
        saveUserList();
        return;
    }

    const auto known = std::find_if (users.begin(), users.end(), [&] (auto& other) { return other.userName == user.userName; });
    if (known != users.end())
    {
        if (user.lastExitTime.isEmpty())
            user.lastExitTime = known->lastExitTime;
        users.erase (known);
    }
    users.insert (users.begin(), user);
    while (users.size() > rememberedUsers)
    {
        removeSecret (users.back().userName);
        users.pop_back();
    }

    state = LoginState::signedIn;
    saveUserList();
}

void CUserMgr::signOut()
{
    if (auto* user = getCurrentUser(); user != nullptr && isSignedIn())
    {
        user->token.clear();
        user->autoLogin = false;
        keepToken (*user);
    }
    visitor = { .nickName = "游客"_s, .loginType = LoginType::visitor };
    state = LoginState::visitor;
    saveUserList();
}

void CUserMgr::keepToken (const UserRecord& user)
{
    const auto token = user.autoLogin ? user.token : juce::String();
    const std::pair wanted (user.userName, token);
    if (user.userName.isEmpty() || std::exchange (keptToken, wanted) == wanted)
        return;
    if (token.isNotEmpty())
        storeSecret (user.userName, token);
    else
        removeSecret (user.userName);
}

void CUserMgr::resumeLogin (std::function<void (bool, const UserRecord&)> onAnswer)
{
    auto answer = toMessageThread (*this, [onAnswer] (CUserMgr&, bool accepted, const UserRecord& user) { onAnswer (accepted, user); });
    if (users.empty() || ! users.front().autoLogin || lastLoginType == LoginType::visitor)
        return answer (false, users.empty() ? UserRecord() : users.front());

    readSecret (users.front().userName, [answer, user = users.front()] (const juce::String& token) mutable
    {
        if (token.isEmpty())
            return answer (false, user);

        sendAccountRequest (PowerPath, { { "token", token } }, [answer, user, token] (const AccountAnswer& power) mutable
        {
            if (power.code == 401)
                removeSecret (user.userName);
            if (power.ok)
            {
                const auto renewed = readText (power.data, "token");
                user.token = renewed.isEmpty() ? token : renewed;
                user.level = std::max (1, readInt (power.data, "level", user.level));
            }
            answer (power.ok, user);
        });
    });
}

void CUserMgr::readUserList()
{
    const auto file = getUserListFile();
    const auto content = readOwnFile (file);
    if (! content)
        return;

    // The parser calls itself for every element inside another, until the program has no room left. This list has a dozen in all.
    constexpr auto mostElements = 1000;
    const auto list = std::ranges::count (*content, '<') > mostElements ? nullptr
                    : juce::parseXML (juce::String::createStringFromData (content->data(), static_cast<int> (content->size())));
    if (list == nullptr || ! list->hasTagName ("users"))
        return setFileAside (file);

    if (const auto* property = list->getChildByName ("property"))
        lastLoginType = (LoginType) property->getIntAttribute ("userTypeLastLogin");

    for (const auto* element : list->getChildWithTagNameIterator ("user"))
    {
        UserRecord user;
        user.userName = element->getStringAttribute ("username");
        user.userId = element->getStringAttribute ("userid");
        user.phone = element->getStringAttribute ("phone");
        user.nickName = element->getStringAttribute ("nickName");
        user.portrait = element->getStringAttribute ("portrait");
        user.unionId = element->getStringAttribute ("unionid");
        user.loginType = (LoginType) element->getIntAttribute ("type");
        user.level = element->getIntAttribute ("level", 1);
        user.autoLogin = element->getBoolAttribute ("auto_login");
        user.unreadMessages = element->getIntAttribute ("unRead_message");
        user.unreadNotices = element->getIntAttribute ("unRead_notice");
        user.lastExitTime = element->getStringAttribute ("last_exit");
        if (user.userName.isNotEmpty() && users.size() < rememberedUsers)
            users.push_back (user);
    }
}

void CUserMgr::saveUserList()
{
    if (isSignedIn())
        keepToken (users.front());

    juce::XmlElement list ("users");
    auto* property = list.createNewChildElement ("property");
    property->setAttribute ("version", juce::String (ProgramVersion));
    property->setAttribute ("userTypeLastLogin", (int) lastLoginType);

    for (auto& user : users)
    {
        auto* element = list.createNewChildElement ("user");
        element->setAttribute ("username", user.userName);
        element->setAttribute ("userid", user.userId);
        element->setAttribute ("phone", user.phone);
        element->setAttribute ("nickName", user.nickName);
        element->setAttribute ("portrait", user.portrait);
        element->setAttribute ("unionid", user.unionId);
        element->setAttribute ("type", (int) user.loginType);
        element->setAttribute ("level", user.level);
        element->setAttribute ("auto_login", user.autoLogin ? 1 : 0);
        element->setAttribute ("unRead_message", user.unreadMessages);
        element->setAttribute ("unRead_notice", user.unreadNotices);
        element->setAttribute ("last_exit", user.lastExitTime);
    }
    writeOwnFile (getUserListFile(), list.toString().toStdString(), { .ownerOnly = true });
}

void CUserMgr::saveLastExitTime()
{
    if (auto* user = getCurrentUser(); user != nullptr)
        user->lastExitTime = juce::Time::getCurrentTime().formatted ("%Y-%m-%d %H:%M:%S");
    saveUserList();
}

// Asks for the signed-in user. The answer is dropped when somebody else has signed in; a refused token is not asked with again.
void CUserMgr::askServer (const juce::String& path, RequestFields fields, std::function<void (CUserMgr&, UserRecord&, const juce::var& data)> onData)
{
    const auto token = getToken();
    if (! isSignedIn() || token.isEmpty() || token == refusedToken)
        return;

    fields.emplace_back ("token", token);
    sendAccountRequest (path, fields, [weak = juce::WeakReference<CUserMgr> (this), token, name = getCurrentUser()->userName, onData]
        (const AccountAnswer& answer)
    {
        if (weak == nullptr || ! weak->isSignedIn() || weak->getCurrentUser()->userName != name)
            return;
        if (answer.code == 401)
            weak->refusedToken = token;
        if (answer.ok)
            onData (*weak, *weak->getCurrentUser(), answer.data);
    });
}

void CUserMgr::onMinuteTick (int minute)
{
    askServer (LoginInfoPath, { { "catid", "80" } }, [] (CUserMgr& self, UserRecord& user, const juce::var& data)
    {
        user.unreadMessages = readInt (data, "unRead_message");
        user.unreadNotices = readInt (data, "unRead_notice");
        user.hasUnread |= user.unreadMessages + user.unreadNotices > 0;          // until a page reports them as read
        user.loginDetail = readText (readNested (data, "login_detail"), "detail");
        if (self.onMessageCounts)
            self.onMessageCounts();
    });

    if (minute % 5 == 0)
        requestPower();
}

void CUserMgr::requestPower()
{
    askServer (PowerPath, {}, [] (CUserMgr& self, UserRecord& user, const juce::var& data)
    {
        self.setToken (readText (data, "token"));
        self.setUserLevel (std::max (1, readInt (data, "level", user.level)));
    });
}

int CUserMgr::addCallback (std::function<void (int, int)> onLevelChanged) { return levelCallbacks.add (std::move (onLevelChanged)); }

void CUserMgr::removeCallback (int id) { levelCallbacks.remove (id); }

CallbackHandle CUserMgr::keepCallback (std::function<void (int, int)> onLevelChanged) { return levelCallbacks.keep (std::move (onLevelChanged)); }

CallbackHandle CUserMgr::keepTokenCallback (std::function<void()> onTokenRenewed) { return tokenCallbacks.keep (std::move (onTokenRenewed)); }

juce::File userFolder()
{
    auto* users = CUserMgr::getInstance();
    const auto* user = users != nullptr ? users->getCurrentUser() : nullptr;
    return platform::fileInRunFolder ("UserCustom/" + (user != nullptr ? platform::toFileName (user->userName) : juce::String()));
}
