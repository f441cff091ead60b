#include "services/AccountStore.h"

#include <algorithm>
#include <ctime>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include "runtime/Files.h"
#include "runtime/Json.h"
#include "runtime/Text.h"

namespace service
{
static const std::string folder = "market/accounts", accountsFile = folder + "/accounts.json", samplesFile = folder + "/samples.txt";
constexpr int64_t tokenLife = 30 * 86'400, oldTokenLife = 10 * 60;
constexpr int sampleLevels[] { 2, 4, 8, 16, 32, 64, 128, 1024 + 16 };   // some accounts have 1024 on top of their level

static std::string hexadecimal (const unsigned char* bytes, size_t count)
{
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (size_t i = 0; i < count; ++i)
        text += { digits[bytes[i] >> 4], digits[bytes[i] & 15] };
    return text;
}

// A random text of these letters, each as likely as the others.
static std::string randomFrom (std::string_view letters, size_t length)
{
    std::string text;
    const auto largestFairByte = 256 - 256 % letters.size() - 1;         // larger bytes would make the first letters more likely
    while (text.size() < length)
    {
        unsigned char byte = 0;
        if (RAND_bytes (&byte, 1) != 1)
            throw std::runtime_error ("The system gives no random numbers");
        if (byte <= largestFairByte)
            text += letters[byte % letters.size()];
    }
    return text;
}

std::string randomText (size_t length) { return randomFrom ("abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789", length); }
std::string randomDigits (size_t length) { return randomFrom ("0123456789", length); }

static std::string digestOf (const std::string& text, const EVP_MD* method)
{
    unsigned char hash[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_Digest (text.data(), text.size(), hash, &size, method, nullptr);
    return hexadecimal (hash, size);
}

std::string hashOf (const std::string& text) { return digestOf (text, EVP_sha256()); }
std::string md5Of (const std::string& text) { return digestOf (text, EVP_md5()); }

int64_t secondsNow() { return std::time (nullptr); }

// Slow on purpose: whoever steals the file of accounts can't try many passwords.
static std::string passwordHash (const std::string& password, const std::string& salt)
{
    constexpr int rounds = 200'000;
    unsigned char hash[32];
    PKCS5_PBKDF2_HMAC (password.data(), static_cast<int> (password.size()), reinterpret_cast<const unsigned char*> (salt.data()),
                       static_cast<int> (salt.size()), rounds, EVP_sha256(), sizeof (hash), hash);
    return hexadecimal (hash, sizeof (hash));
}

// Takes equally long wherever the texts differ, so that nobody can guess a password from the time.
static bool isSame (const std::string& a, const std::string& b) { return a.size() == b.size() && CRYPTO_memcmp (a.data(), b.data(), a.size()) == 0; }

bool AccountStore::isRightPassword (const Account& account, const std::string& password)
{
    return ! account.passwordHash.empty() && isSame (passwordHash (password, account.salt), account.passwordHash);
}

static json::Value accountRecord (const Account& account)
{
    json::Array sessions;
    for (const auto& session : account.sessions)
        sessions.add (json::Object { { "token", session.tokenHash }, { "device", session.device },
                                     { "until", session.validUntil }, { "since", session.signInTime } });
    json::Object rights;
    for (const auto& [code, right] : account.rights)
        rights.add (code, right);
    return json::Object {
        { "userid", account.userid }, { "username", account.username }, { "phone", account.phone }, { "nickName", account.nickName },
        { "portrait", account.portrait }, { "unionid", account.unionid }, { "adviser", account.adviser },
        { "salt", account.salt }, { "password", account.passwordHash }, { "level", account.level },
        { "unreadMessages", account.unreadMessages }, { "unreadNotices", account.unreadAnnouncements },
        { "unreadSince", account.lastLookAtAnnouncements }, { "agreement", account.hasAgreementToSign }, { "rights", rights },
        { "sessions", sessions } };
}

static std::string fileText (int64_t lastUserId, const std::vector<Account>& accounts)
{
    json::Array list;
    for (const auto& account : accounts)
        list.add (accountRecord (account));
    return json::Object { { "lastUserId", lastUserId }, { "accounts", list } }.text();
}

static Account readAccount (const rapidjson::Value& entry)
{
    Account account {
        .userid = json::text (entry, "userid"), .username = json::text (entry, "username"), .phone = json::text (entry, "phone"),
        .nickName = json::text (entry, "nickName"), .portrait = json::text (entry, "portrait"), .unionid = json::text (entry, "unionid"),
        .adviser = json::text (entry, "adviser"), .salt = json::text (entry, "salt"), .passwordHash = json::text (entry, "password"),
        .level = static_cast<int> (json::number (entry, "level", Account().level)),
        .unreadMessages = static_cast<int> (json::number (entry, "unreadMessages")),
        .unreadAnnouncements = static_cast<int> (json::number (entry, "unreadNotices")),
        .lastLookAtAnnouncements = json::number (entry, "unreadSince"), .hasAgreementToSign = json::truth (entry, "agreement") };
    if (const auto* rights = json::member (entry, "rights"); rights != nullptr && rights->IsObject())
        for (const auto& right : rights->GetObject())
            if (right.value.IsString())
                account.rights[right.name.GetString()] = right.value.GetString();
    if (const auto* sessions = json::member (entry, "sessions"); sessions != nullptr && sessions->IsArray())
        for (const auto& session : sessions->GetArray())
            account.sessions.push_back ({ json::text (session, "token"), json::text (session, "device"),
                                          json::number (session, "until"), json::number (session, "since") });
    return account;
}

void AccountStore::loadOnce()
{
    if (loaded)
        return;
    loaded = true;
    readAccounts();
    readSamplePasswords();
    makeSamples();
}

static std::string exampleOfValidFile() { return fileText (0, { Account { .rights = { { "*", "" } }, .sessions = { Session() } } }); }

// Reads the accounts of all users from their file. A damaged file is set aside, which means renamed: otherwise it would
// be lost when the accounts are saved the next time.
void AccountStore::readAccounts()
{
    // The file is compared with an example. If a value is of another kind, such as a text in place of a list, the file
    // is set aside, and `root` is null. Without a file, `root` is null, too.
    const auto root = runtime::readOwnJson (accountsFile, exampleOfValidFile());
    if (root.IsNull())
        return;
    lastUserId = json::number (root, "lastUserId");

    // The comparison only looks at values that the file has. If the list of accounts is missing, the file is damaged.
    const auto* list = json::member (root, "accounts");
    if (list == nullptr)
        return runtime::setAside (accountsFile);
    for (const auto& entry : list->GetArray())
        accounts.push_back (readAccount (entry));
}

// Reads the file that saveSamples writes: a phone, a name and a password in each line.
void AccountStore::readSamplePasswords()
{
    for (const auto& line : runtime::split (runtime::readOwnFile (samplesFile).value_or (""), "\n"))
    {
        const auto words = runtime::split (line, " ");
        if (words.size() >= 3)
            samplePasswords[words[0]] = words[2] == "-" ? "" : words[2];
    }
}

// An account of this level to try the program with. The one of level 16 also has an adviser, messages and gifted functions.
static Account sampleAccount (int level)
{
    Account account { .userid = std::to_string (10'000 + level), .username = "demo" + std::to_string (level),
                      .phone = std::to_string (19'900'000'000 + level), .nickName = "体验用户" + std::to_string (level), .level = level };
    if (level == 16)
    {
        account.adviser = "陈老师";
        account.hasAgreementToSign = true;
        account.unreadMessages = 2;
        account.unreadAnnouncements = 3;
        for (const auto* function : { "10118", "10119", "10120" })       // 估值空间 and the indicators that it consists of
            account.rights[function] = "gifted";
    }
    return account;
}

// Gives a sample account a random password. Not only its hash is kept, but also the password itself, so that the user can be told.
void AccountStore::makeUpPassword (Account& account)
{
    const auto password = randomText (12);
    account.salt = randomText (16);
    account.passwordHash = passwordHash (password, account.salt);
    samplePasswords[account.phone] = password;
}

// Makes accounts with which a user can try the program.
void AccountStore::makeSamples()
{
    bool hasNewPasswords = false;
    for (const int level : sampleLevels)
    {
        if (stopping)
            break;
        const auto sample = sampleAccount (level);
        auto account = std::ranges::find (accounts, sample.phone, &Account::phone);
        const bool isNew = account == accounts.end();
        if (isNew)
            account = accounts.insert (accounts.end(), sample);
        if (isNew || ! samplePasswords.contains (sample.phone))
        {
            makeUpPassword (*account);
            hasNewPasswords = true;
        }
    }
    if (! hasNewPasswords)
        return;
    save();
    saveSamples();
}

bool AccountStore::save()
{
    runtime::makeFolder (folder, 0700);
    return runtime::writeFile (accountsFile, fileText (lastUserId, accounts), 0600);
}

// A line for each sample account: phone, name and password. "-" stands for a password that the user has changed.
void AccountStore::saveSamples()
{
    std::string text;
    for (const auto& account : accounts)
        if (const auto sample = samplePasswords.find (account.phone); sample != samplePasswords.end())
            text += account.phone + " " + account.username + " " + (sample->second.empty() ? "-" : sample->second) + "\n";
    runtime::writeFile (samplesFile, text, 0600);
}

Account* AccountStore::findAccount (const std::string& userid)
{
    const auto found = std::ranges::find (accounts, userid, &Account::userid);
    return found == accounts.end() ? nullptr : &*found;
}

std::optional<Account> AccountStore::find (const std::function<bool (const Account&)>& wanted)
{
    std::lock_guard lock (mutex);
    loadOnce();
    const auto found = std::find_if (accounts.begin(), accounts.end(), wanted);
    return found == accounts.end() ? std::nullopt : std::optional (*found);
}

std::optional<Account> AccountStore::byPhone (const std::string& phone) { return find ([&] (auto& a) { return phone != "" && a.phone == phone; }); }

std::optional<Account> AccountStore::byName (const std::string& name)
{
    return find ([&] (const Account& a) { return ! name.empty() && (a.username == name || a.phone == name); });
}

std::optional<Account> AccountStore::byUserId (const std::string& userid) { return find ([&] (const Account& a) { return a.userid == userid; }); }

std::optional<Account> AccountStore::byToken (const std::string& token)
{
    if (token.empty())
        return {};
    const auto hash = hashOf (token);
    const auto now = secondsNow();
    const auto isSessionOfToken = [&] (const Session& session) { return session.tokenHash == hash && session.validUntil > now; };
    return find ([&] (const Account& account) { return std::ranges::any_of (account.sessions, isSessionOfToken); });
}

// Changes an account and saves it. If saving fails, the account stays as it was, and an exception tells so. False: there is no such account.
bool AccountStore::change (const std::string& userid, const std::function<void (Account&)>& apply)
{
    std::lock_guard lock (mutex);
    loadOnce();
    auto* account = findAccount (userid);
    if (account == nullptr)
        return false;
    const auto former = *account;
    apply (*account);
    if (! save())
    {
        *account = former;
        throw std::runtime_error ("The account can't be saved");
    }
    return true;
}

// Changes on which devices a user is signed in. The change holds even if it can't be saved.
void AccountStore::changeSessions (const std::string& userid, const std::function<void (std::vector<Session>&)>& apply)
{
    std::lock_guard lock (mutex);
    loadOnce();
    if (auto* account = findAccount (userid))
    {
        apply (account->sessions);
        save();
    }
}

// Adds an account and saves it. The account gets a user id and, unless it has them, a user name and a nickname.
Account AccountStore::create (Account account)
{
    std::lock_guard lock (mutex);
    loadOnce();
    // The time in seconds serves as the user id. So even if the file of accounts gets lost, nobody gets the id of a former user, and his watch lists.
    lastUserId = std::max (lastUserId + 1, secondsNow());
    account.userid = std::to_string (lastUserId);
    if (account.username.empty())
        account.username = "tw" + account.userid;
    if (account.nickName.empty())
        account.nickName = "用户" + account.userid;
    accounts.push_back (account);
    if (! save())
    {
        accounts.pop_back();
        throw std::runtime_error ("The account can't be saved");
    }
    return account;
}

void AccountStore::remove (const std::string& userid)
{
    std::lock_guard lock (mutex);
    if (std::erase_if (accounts, [&] (const Account& a) { return a.userid == userid; }) > 0)
        save();
}

void AccountStore::setPassword (const std::string& userid, const std::string& password)
{
    const auto salt = randomText (16);
    const auto hash = passwordHash (password, salt);
    change (userid, [&] (Account& account) { account.salt = salt; account.passwordHash = hash; });
    forgetSamplePassword (userid);
}

// The list of sample accounts shows the passwords that were made for them, but never a password that a user has chosen.
void AccountStore::forgetSamplePassword (const std::string& userid)
{
    std::lock_guard lock (mutex);
    const auto* account = findAccount (userid);
    if (account == nullptr || ! samplePasswords.contains (account->phone))
        return;
    samplePasswords[account->phone].clear();
    saveSamples();
}

// Returns the new token. All former tokens of the user are void, so that he is signed in on one device at a time.
std::string AccountStore::signIn (const std::string& userid, const std::string& device)
{
    const auto token = randomText (32);
    const auto now = secondsNow();
    const Session session { .tokenHash = hashOf (token), .device = device, .validUntil = now + tokenLife, .signInTime = now };
    changeSessions (userid, [&] (auto& sessions) { sessions = { session }; });
    return token;
}

// Replaces the token of a sign-in. The old one stays valid for a few minutes, as requests with it may be on their way.
static void replaceToken (std::vector<Session>& sessions, const std::string& oldToken, const std::string& newToken)
{
    const auto now = secondsNow();
    std::erase_if (sessions, [now] (const Session& session) { return session.validUntil <= now; });
    const auto oldSession = std::ranges::find (sessions, hashOf (oldToken), &Session::tokenHash);
    if (oldSession == sessions.end())
        return;
    auto newSession = *oldSession;
    newSession.tokenHash = hashOf (newToken);
    newSession.validUntil = now + tokenLife;
    oldSession->validUntil = std::min (oldSession->validUntil, now + oldTokenLife);
    sessions.push_back (newSession);
}

std::string AccountStore::renewToken (const std::string& token)
{
    const auto account = byToken (token);
    if (! account)
        return {};
    const auto newToken = randomText (32);
    changeSessions (account->userid, [&] (auto& sessions) { replaceToken (sessions, token, newToken); });
    return newToken;
}

// Remembers who uses the program now, unless a later call has already named somebody else.
void AccountStore::setUserOfLatestCall (const std::string& useridOrToken, int callNumber)
{
    auto account = byUserId (useridOrToken);
    if (! account)
        account = byToken (useridOrToken);
    std::lock_guard lock (mutex);
    if (callNumber < latestCallNumber)
        return;
    latestCallNumber = callNumber;
    currentUserId = account ? account->userid : "";
}

// The sample accounts with their passwords. The password is empty if a user has chosen another one.
std::vector<std::pair<Account, std::string>> AccountStore::samples()
{
    std::lock_guard lock (mutex);
    loadOnce();
    std::vector<std::pair<Account, std::string>> result;
    for (const auto& account : accounts)
        if (const auto sample = samplePasswords.find (account.phone); sample != samplePasswords.end())
            result.emplace_back (account, sample->second);
    return result;
}
}
