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
constexpr int extraLevelMark = 0x400;                    // some accounts have it beside their level
constexpr auto messageCategory = "80";                   // of the messages that the program shows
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

// An answer without a level leaves the user the one that he has.
int readLevel (const juce::var& answer, const UserRecord& user)
{
    return std::max (account_levels::visitor, readInt (answer, "level", user.level));
}
}

// From the account server's answer to a login.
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
    user.level = readLevel (data, user);
    user.unreadMessages = readInt (data, "unRead_message");
    user.unreadNotices = readInt (data, "unRead_notice");
    user.hasUnreadMessages = user.unreadMessages + user.unreadNotices > 0;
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

// For the current user. An empty token is no answer: the former one stays.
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
    return user != nullptr ? user->level & ~extraLevelMark : account_levels::visitor;
}

// Web addresses and some answers of the servers number the paid levels in a way of their own. 0: it isn't one of them.
int editionOfLevel (int level)
{
    switch (level)
    {
        case account_levels::paid8:   return 6;
        case account_levels::paid16:  return 3;
        case account_levels::paid32:  return 4;
        case account_levels::paid64:  return 5;
        case account_levels::paid128: return 66;
        default:                      return 0;
    }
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

// The user becomes the first of the remembered ones. A visitor isn't remembered.
void CUserMgr::signIn (const UserRecord& newUser)
{
    auto user = newUser;                                 // a copy: newUser may be an element of the list, which changes
    lastLoginType = user.loginType;
    if (user.loginType == LoginType::visitor)
    {
        visitor = user;
        state = LoginState::visitor;
        saveUserList();
        return;
    }

    const auto formerRecord = std::find_if (users.begin(), users.end(), [&] (auto& other) { return other.userName == user.userName; });
    if (formerRecord != users.end())
    {
        if (user.lastExitTime.isEmpty())
            user.lastExitTime = formerRecord->lastExitTime;
        users.erase (formerRecord);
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

// The program goes on with the visitor 游客. Who was signed in stays in the list of remembered users, without his token.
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

// The secret store keeps the token only for users who want to be signed in automatically.
void CUserMgr::keepToken (const UserRecord& user)
{
    const auto token = user.autoLogin ? user.token : juce::String();
    const std::pair tokenToKeep (user.userName, token);
    if (user.userName.isEmpty() || tokenToKeep == keptToken)
        return;

    keptToken = tokenToKeep;
    if (token.isNotEmpty())
        storeSecret (user.userName, token);
    else
        removeSecret (user.userName);
}

// The user of the last session is signed in again if the server still accepts his token, which the secret store has kept.
void CUserMgr::resumeLogin (std::function<void (bool, const UserRecord&)> onAnswer)
{
    auto answer = toMessageThread (*this, [onAnswer] (CUserMgr&, bool accepted, const UserRecord& user) { onAnswer (accepted, user); });
    const auto lastUser = users.empty() ? UserRecord() : users.front();
    if (! lastUser.autoLogin || lastLoginType == LoginType::visitor)
        return answer (false, lastUser);

    readSecret (lastUser.userName, [answer, lastUser] (const juce::String& token)
    {
        if (token.isEmpty())
            return answer (false, lastUser);

        sendAccountRequest (TokenAndLevelPath, { { "token", token } }, [answer, lastUser, token] (const AccountAnswer& reply)
        {
            const bool isTokenRefused = reply.code == 401;
            if (isTokenRefused)
                removeSecret (lastUser.userName);

            auto user = lastUser;
            if (reply.ok)
            {
                const auto newToken = readText (reply.data, "token");
                user.token = newToken.isEmpty() ? token : newToken;
                user.level = readLevel (reply.data, user);
            }
            answer (reply.ok, user);
        });
    });
}

// Null: it is damaged. The parser calls itself for every element inside another, until the program has no room left, but the list has
// no more than a dozen elements.
static std::unique_ptr<juce::XmlElement> parseUserList (const std::string& content)
{
    constexpr auto mostElements = 1000;
    if (std::ranges::count (content, '<') > mostElements)
        return nullptr;
    return juce::parseXML (juce::String::createStringFromData (content.data(), static_cast<int> (content.size())));
}

void CUserMgr::readUserList()
{
    const auto file = getUserListFile();
    const auto content = readOwnFile (file);
    if (! content)
        return;

    const auto list = parseUserList (*content);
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
        keepToken (users.front());                       // the current user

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
        const bool isStillThere = weak != nullptr && weak->isSignedIn() && weak->getCurrentUser()->userName == name;
        if (! isStillThere)
            return;
        const bool isTokenRefused = answer.code == 401;
        if (isTokenRefused)
            weak->refusedToken = token;
        if (answer.ok)
            onData (*weak, *weak->getCurrentUser(), answer.data);
    });
}

// Reads how many messages the user hasn't seen, and every fifth minute his token and level.
void CUserMgr::onMinuteTick (int minute)
{
    askServer (LoginInfoPath, { { "catid", messageCategory } }, [] (CUserMgr& self, UserRecord& user, const juce::var& data)
    {
        user.unreadMessages = readInt (data, "unRead_message");
        user.unreadNotices = readInt (data, "unRead_notice");
        user.hasUnreadMessages |= user.unreadMessages + user.unreadNotices > 0;  // until a page reports them as read
        user.loginDetail = readText (readNested (data, "login_detail"), "detail");
        if (self.onMessageCounts)
            self.onMessageCounts();
    });

    if (minute % 5 == 0)
        renewTokenAndLevel();
}

void CUserMgr::renewTokenAndLevel()
{
    askServer (TokenAndLevelPath, {}, [] (CUserMgr& self, UserRecord& user, const juce::var& data)
    {
        self.setToken (readText (data, "token"));
        self.setUserLevel (readLevel (data, user));
    });
}

int CUserMgr::addCallback (std::function<void (int, int)> onLevelChanged) { return levelCallbacks.add (std::move (onLevelChanged)); }

void CUserMgr::removeCallback (int id) { levelCallbacks.remove (id); }

CallbackHandle CUserMgr::subscribeToLevelChanges (std::function<void (int, int)> onLevelChanged)
{
    return levelCallbacks.subscribe (std::move (onLevelChanged));
}

CallbackHandle CUserMgr::subscribeToNewTokens (std::function<void()> onTokenRenewed) { return tokenCallbacks.subscribe (std::move (onTokenRenewed)); }

// UserCustom/<user>/, or UserCustom/ while nobody is signed in.
juce::File userFolder()
{
    auto* users = CUserMgr::getInstance();
    const auto* user = users != nullptr ? users->getCurrentUser() : nullptr;
    return platform::fileInRunFolder ("UserCustom/" + (user != nullptr ? platform::toFileName (user->userName) : juce::String()));
}
