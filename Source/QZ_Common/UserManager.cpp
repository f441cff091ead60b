#include "QZ_Common/UserManager.h"

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/SecretStore.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "platform/paths/Paths.h"

JUCE_IMPLEMENT_SINGLETON (CUserMgr)

namespace
{
constexpr int extraLevelMark = 0x400;                    // some accounts have it beside their level
constexpr auto messageCategory = "80";                   // of the messages that the program shows
constexpr size_t rememberedUsers = 10;

juce::File getUserListFile() { return platform::fileInRunFolder ("UserCustom/set.xml"); }

// The id of this computer. The settings keep it, because the toolkit starts several other programs to find it.
juce::String findDeviceId()
{
    auto& config = *AppConfig::getInstance();
    if (config.getValue ("device_id").toString().isEmpty())
    {
        const auto id = juce::SystemStats::getUniqueDeviceID();
        config.setValue ("device_id", id.isNotEmpty() ? id : juce::Uuid().toString());
    }
    return config.getValue ("device_id").toString();
}

// An answer without a level leaves the user the one that he has.
int readLevel (const juce::var& answer, const UserRecord& user) { return std::max (account_levels::visitor, readInt (answer, "level", user.level)); }
}

// The user, as the account server describes him in its answer to a login.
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

CUserMgr::~CUserMgr() { finishSecrets(); clearSingletonInstance(); }

const UserRecord* CUserMgr::findCurrentUser() const
{
    if (state == LoginState::visitor)
        return &visitor;
    return state == LoginState::signedIn && ! users.empty() ? &users.front() : nullptr;
}

UserRecord* CUserMgr::getCurrentUser() { return const_cast<UserRecord*> (findCurrentUser()); }

// The current user, or an empty record if there is none.
const UserRecord& CUserMgr::getUserOrNobody() const
{
    static const UserRecord nobody;
    const auto* user = findCurrentUser();
    return user != nullptr ? *user : nobody;
}

// Gives the current user a new token. An empty token is ignored.
void CUserMgr::setToken (const juce::String& token)
{
    auto* user = getCurrentUser();
    if (user == nullptr || token.isEmpty() || token == user->token)
        return;
    user->token = token;
    if (isSignedIn())
        updateStoredToken (*user);
    tokenCallbacks.call();
}

int CUserMgr::getUserLevel() const { return getUserOrNobody().level & ~extraLevelMark; }

// Web pages and some answers of the servers have other numbers for the paid levels. 0: the level isn't paid.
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
    const int oldLevel = getUserLevel();                 // getUserLevel leaves out a mark that user->level may contain.
    user->level = level;
    levelCallbacks.call (oldLevel, getUserLevel());
}

void CUserMgr::signIn (const UserRecord& user)
{
    lastLoginType = user.loginType;
    if (user.loginType == LoginType::visitor)
    {
        visitor = user;
        state = LoginState::visitor;
    }
    else
    {
        rememberUser (user);
        state = LoginState::signedIn;
    }
    saveUserList();
}

// Puts the user at the beginning of the list of remembered users. If the list is full, the last user is forgotten.
void CUserMgr::rememberUser (UserRecord user)
{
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
}

// The program goes on with the visitor 游客. The user stays in the list of remembered users, without his token.
void CUserMgr::signOut()
{
    if (isSignedIn())
    {
        auto& user = users.front();
        user.token.clear();
        user.autoLogin = false;
        updateStoredToken (user);
    }
    visitor = { .nickName = "游客"_s, .loginType = LoginType::visitor };
    state = LoginState::visitor;
    saveUserList();
}

// Stores the user's token if he wants to be signed in automatically. Otherwise, his stored token is removed.
void CUserMgr::updateStoredToken (const UserRecord& user)
{
    const auto token = user.autoLogin ? user.token : juce::String();
    const bool isUpToDate = userOfStoredToken == user.userName && storedToken == token;
    if (user.userName.isEmpty() || isUpToDate)
        return;
    userOfStoredToken = user.userName;
    storedToken = token;
    if (token.isNotEmpty())
        storeSecret (user.userName, token);
    else
        removeSecret (user.userName);
}

// Asks the server whether it still accepts the user's token. If so, onAnswer gets the user with his new token and level.
static void checkToken (const UserRecord& user, const juce::String& token, std::function<void (bool isAccepted, const UserRecord&)> onAnswer)
{
    if (token.isEmpty())
        return onAnswer (false, user);
    sendAccountRequest (TokenAndLevelPath, { { "token", token } }, [user, token, onAnswer] (const AccountAnswer& answer)
    {
        if (answer.isTokenRefused())
            removeSecret (user.userName);
        if (! answer.ok)
            return onAnswer (false, user);
        auto acceptedUser = user;
        const auto newToken = readText (answer.data, "token");
        acceptedUser.token = newToken.isNotEmpty() ? newToken : token;
        acceptedUser.level = readLevel (answer.data, user);
        onAnswer (true, acceptedUser);
    });
}

// Finds out whether the user of the last session can be signed in without his password.
void CUserMgr::resumeLogin (std::function<void (bool, const UserRecord&)> onAnswer)
{
    const auto answerLater = toMessageThread (std::move (onAnswer));
    const auto lastUser = users.empty() ? UserRecord() : users.front();
    const bool wasVisitor = lastLoginType == LoginType::visitor;
    if (wasVisitor || ! lastUser.autoLogin)
        answerLater (false, lastUser);
    else
        readSecret (lastUser.userName, [lastUser, answerLater] (const juce::String& token) { checkToken (lastUser, token, answerLater); });
}

// Null: the file is damaged. The toolkit's parser would crash on thousands of elements within one another.
static std::unique_ptr<juce::XmlElement> parseUserList (const std::string& content)
{
    constexpr auto mostElements = 1000;                  // the program writes no more than a dozen
    if (std::ranges::count (content, '<') > mostElements)
        return nullptr;
    return juce::parseXML (juce::String::createStringFromData (content.data(), static_cast<int> (content.size())));
}

// The texts that the stored list has for each user.
constexpr std::pair<const char*, juce::String UserRecord::*> storedTexts[] {
    { "username", &UserRecord::userName }, { "userid", &UserRecord::userId },     { "phone", &UserRecord::phone },
    { "nickName", &UserRecord::nickName }, { "portrait", &UserRecord::portrait }, { "unionid", &UserRecord::unionId } };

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
        for (const auto& [name, text] : storedTexts)
            user.*text = element->getStringAttribute (name);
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
        updateStoredToken (users.front());               // of the current user
    juce::XmlElement list ("users");
    auto* property = list.createNewChildElement ("property");
    property->setAttribute ("version", juce::String (ProgramVersion));
    property->setAttribute ("userTypeLastLogin", (int) lastLoginType);
    for (auto& user : users)
    {
        auto* element = list.createNewChildElement ("user");
        for (const auto& [name, text] : storedTexts)
            element->setAttribute (name, user.*text);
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

// Asks the account server something about the signed-in user.
void CUserMgr::askServer (const juce::String& path, RequestFields fields, std::function<void (CUserMgr&, UserRecord&, const juce::var& data)> onData)
{
    const auto token = getToken();
    const bool wasRefused = token == refusedToken;
    if (! isSignedIn() || token.isEmpty() || wasRefused)
        return;
    fields.emplace_back ("token", token);
    const auto userName = getCurrentUser()->userName;
    sendAccountRequest (path, fields, [self = juce::WeakReference (this), userName, token, onData] (const AccountAnswer& answer)
    {
        if (self == nullptr || ! self->isSignedInAs (userName))
            return;
        if (answer.isTokenRefused())
            self->refusedToken = token;
        if (answer.ok)
            onData (*self, *self->getCurrentUser(), answer.data);
    });
}

// Asks the server how many messages the user hasn't read, and every fifth minute for his token and level.
void CUserMgr::onMinuteTick (int minute)
{
    askServer (LoginInfoPath, { { "catid", messageCategory } }, [] (CUserMgr& self, UserRecord& user, const juce::var& data)
    {
        user.unreadMessages = readInt (data, "unRead_message");
        user.unreadNotices = readInt (data, "unRead_notice");
        if (user.unreadMessages + user.unreadNotices > 0)
            user.hasUnreadMessages = true;               // until a web page reports them as read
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

// UserCustom/<user>/, or UserCustom/ while nobody is signed in.
juce::File userFolder()
{
    auto* users = CUserMgr::getInstance();
    const auto* user = users != nullptr ? users->getCurrentUser() : nullptr;
    return platform::fileInRunFolder ("UserCustom/" + (user != nullptr ? platform::toFileName (user->userName) : juce::String()));
}
