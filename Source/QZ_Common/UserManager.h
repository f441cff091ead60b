// Who uses the program, and who used it before.
#pragma once

#include <vector>

#include <juce_events/juce_events.h>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/CallbackList.h"
#include "constants/AccountLevels.h"

enum class LoginType { none = 0, password = 1, code = 2, visitor = 3, weChat = 4 };
enum class LoginState { nobody = 0, signedIn = 1, visitor = 3 };

struct UserRecord
{
    juce::String userName {}, userId {}, unionId {}, nickName {}, phone {}, portrait {}, token {};
    juce::String loginDetail {}, serviceText {}, longPositionEndTime {}, lastExitTime {};
    LoginType loginType = LoginType::none;
    int  level = account_levels::visitor;                // some accounts have the mark 0x400, too
    int  unreadMessages = 0, unreadNotices = 0;
    bool hasUnreadMessages = false, autoLogin = false;

    bool isComplete() const { return userId.isNotEmpty() && userName.isNotEmpty() && (token.isNotEmpty() || loginType == LoginType::visitor); }
};

UserRecord readUserRecord (const juce::var& data, LoginType loginType);          // from the account server's answer to a login
int editionOfLevel (int level);                          // how addresses and requests number the paid levels; 0: the level isn't paid

class CUserMgr
{
public:
    CUserMgr();                                          // reads the remembered users; nobody is signed in
    ~CUserMgr();

    LoginState getLoginState() const { return state; }
    bool isVisitor() const { return state == LoginState::visitor; }
    bool isSignedIn() const { return state == LoginState::signedIn; }            // not a visitor

    UserRecord* getCurrentUser();                        // the visitor's too; null: nobody
    juce::String getUserId() const { return getUserOrNobody().userId; }
    juce::String getUserName() const { return getUserOrNobody().userName; }
    juce::String getToken() const { return getUserOrNobody().token; }
    void setToken (const juce::String& token);
    int getUserLevel() const;                            // without 0x400; 1 when nobody is signed in
    void setUserLevel (int level);

    void signIn (const UserRecord& user);                // called by changeUser (UserChange.h), which does all that has to happen around it
    void signOut();                                      // leaves the visitor 游客

    const std::vector<UserRecord>& getUsers() const { return users; }            // those remembered, the latest first, without their tokens

    // Asks the server whether the latest user can be signed in by his stored token. If so, the record is ready for changeUser.
    void resumeLogin (std::function<void (bool accepted, const UserRecord& user)> onAnswer);

    juce::String getDeviceId() const { return deviceId; }
    void saveUserList();
    void saveLastExitTime();

    void onMinuteTick (int minute);                      // message counts every minute, token and level every fifth
    void renewTokenAndLevel();                           // asks the server

    using OnLevelChanged = std::function<void (int oldLevel, int newLevel)>;
    int addCallback (OnLevelChanged callback) { return levelCallbacks.add (std::move (callback)); }
    void removeCallback (int id) { levelCallbacks.remove (id); }
    [[nodiscard]] CallbackHandle subscribeToLevelChanges (OnLevelChanged callback) { return levelCallbacks.subscribe (std::move (callback)); }
    [[nodiscard]] CallbackHandle subscribeToNewTokens (std::function<void()> callback) { return tokenCallbacks.subscribe (std::move (callback)); }
    std::function<void()> onMessageCounts;               // unreadMessages, unreadNotices of the current user were read

    JUCE_DECLARE_SINGLETON (CUserMgr, true)

private:
    const UserRecord* findCurrentUser() const;
    const UserRecord& getUserOrNobody() const;
    bool isSignedInAs (const juce::String& userName) const { return isSignedIn() && findCurrentUser()->userName == userName; }
    void readUserList();
    void rememberUser (UserRecord user);
    void updateStoredToken (const UserRecord& user);
    void askServer (const juce::String& path, RequestFields fields, std::function<void (CUserMgr&, UserRecord&, const juce::var& data)> onData);

    LoginState state = LoginState::nobody;
    LoginType lastLoginType = LoginType::none;
    UserRecord visitor;
    std::vector<UserRecord> users;                       // the first is the current one when somebody is signed in
    juce::String deviceId;
    juce::String userOfStoredToken, storedToken;         // what the secret store holds for the latest user; empty: nothing
    juce::String refusedToken;                           // the server refused this token: askServer doesn't send it again
    CallbackList<int, int> levelCallbacks;
    CallbackList<> tokenCallbacks;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CUserMgr)
    JUCE_DECLARE_NON_COPYABLE (CUserMgr)
};

juce::File userFolder();                                 // need not exist: writing a file makes it
