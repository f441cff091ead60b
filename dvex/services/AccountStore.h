// The accounts of the simulated account server, kept in market/accounts/. Passwords are salted hashes, tokens hashes.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace service
{
struct Session { std::string tokenHash, device; int64_t validUntil = 0, signInTime = 0; };       // a renewed token keeps the time of the sign-in

constexpr int visitorLevel = 1;                          // of somebody who isn't signed in

struct Account
{
    std::string userid, username, phone, nickName, portrait, unionid, adviser;
    std::string salt, passwordHash;
    int  level = 2;                                      // one of the level bits, plus 1024 for some
    int  unreadMessages = 0, unreadAnnouncements = 0;    // when the message centre was looked at last; later announcements come on top
    int64_t lastLookAtAnnouncements = 0;                 // by the exchange's clock
    bool hasAgreementToSign = false;
    std::map<std::string, std::string> rights;           // function code -> usable, listed, gifted, none
    std::vector<Session> sessions;
};

std::string randomText (size_t length);                  // letters and digits, from the system's random source
std::string randomDigits (size_t length);
std::string hashOf (const std::string& text);            // SHA-256, hexadecimal
std::string md5Of (const std::string& text);             // hexadecimal
int64_t     secondsNow();                                // the computer's clock: codes and tokens expire by it

class AccountStore
{
public:
    void load() { std::lock_guard lock (mutex); loadOnce(); }            // makes the sample accounts at the first start; other calls wait for it
    void stop() { stopping = true; }

    std::optional<Account> find (const std::function<bool (const Account&)>& wanted);
    std::optional<Account> byPhone (const std::string& phone);
    std::optional<Account> byName (const std::string& nameOrPhone);
    std::optional<Account> byUserId (const std::string& userid);
    std::optional<Account> byToken (const std::string& token);

    bool change (const std::string& userid, const std::function<void (Account&)>& apply);
    void changeSessions (const std::string& userid, const std::function<void (std::vector<Session>&)>& apply);
    Account create (Account account);                    // gives user id and, if empty, name
    void remove (const std::string& userid);

    static bool isRightPassword (const Account& account, const std::string& password);
    void setPassword (const std::string& userid, const std::string& password);

    std::string signIn (const std::string& userid, const std::string& device);   // a new token; all others are void
    std::string renewToken (const std::string& token);   // the old one stays good for a few minutes

    void setUserOfLatestCall (const std::string& useridOrToken, int callNumber); // of two calls the later one counts, whichever gets through first
    std::string presentUserId() { std::lock_guard lock (mutex); return currentUserId; }                    // or ""

    std::vector<std::pair<Account, std::string>> samples();   // with their passwords; empty when the user changed it

private:
    // Called with the lock.
    void loadOnce();
    void readAccounts();
    void readSamplePasswords();
    void makeSamples();
    void makeUpPassword (Account& account);
    bool save();
    void saveSamples();
    Account* findAccount (const std::string& userid);

    void forgetSamplePassword (const std::string& userid);

    std::mutex mutex;
    bool loaded = false;
    std::atomic<bool> stopping { false };
    int64_t lastUserId = 0;
    std::vector<Account> accounts;
    std::map<std::string, std::string> samplePasswords;  // phone -> password; empty: its user chose another one
    std::string currentUserId;
    int latestCallNumber = 0;                            // of setUserOfLatestCall
};
}
