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

static std::string hexadecimal (const unsigned char* bytes, size_t count)
{
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (size_t i = 0; i < count; ++i)
        (text += digits[bytes[i] >> 4]) += digits[bytes[i] & 15];
    return text;
}

// A random text of these letters, each as likely as the others.
static std::string randomFrom (std::string_view letters, size_t length)
{
    std::string text;
    const auto fairBytes = 256 - 256 % letters.size();   // larger bytes would favour the first letters
    while (text.size() < length)
    {
        unsigned char byte = 0;
        if (RAND_bytes (&byte, 1) != 1)
            throw std::runtime_error ("The system gives no random numbers");
        if (byte < fairBytes)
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
static bool sameText (const std::string& a, const std::string& b)
{
    return a.size() == b.size() && CRYPTO_memcmp (a.data(), b.data(), a.size()) == 0;
}

bool AccountStore::isRightPassword (const Account& account, const std::string& password)
{
    return ! account.passwordHash.empty() && sameText (passwordHash (password, account.salt), account.passwordHash);
}

//==============================================================================
// An account as it stands in the file.
static json::Value accountRecord (const Account& account)
{
    json::Array sessions;
    for (const auto& session : account.sessions)
        sessions.add (json::Object { { "token", session.tokenHash }, { "device", session.device },
                                     { "until", session.until }, { "since", session.since } });
    json::Object rights;
    for (const auto& [code, right] : account.rights)
        rights.add (code, right);
    return json::Object { { "userid", account.userid }, { "username", account.username }, { "phone", account.phone },
                          { "nickName", account.nickName }, { "portrait", account.portrait }, { "unionid", account.unionid },
                          { "adviser", account.adviser }, { "salt", account.salt }, { "password", account.passwordHash },
                          { "level", account.level }, { "unreadMessages", account.unreadMessages }, { "unreadNotices", account.unreadNotices },
                          { "unreadSince", account.unreadSince }, { "agreement", account.agreement },
                          { "rights", rights }, { "sessions", sessions } };
}

// The file of accounts.
static std::string fileText (int64_t lastUserId, const std::vector<Account>& accounts)
{
    json::Array list;
    for (const auto& account : accounts)
        list.add (accountRecord (account));
    return json::Object { { "lastUserId", lastUserId }, { "accounts", list } }.text();
}

static Account readAccount (const rapidjson::Value& entry)
{
    Account account;
    const std::pair<const char*, std::string*> texts[] {
        { "userid", &account.userid }, { "username", &account.username }, { "phone", &account.phone }, { "nickName", &account.nickName },
        { "portrait", &account.portrait }, { "unionid", &account.unionid }, { "adviser", &account.adviser },
        { "salt", &account.salt }, { "password", &account.passwordHash } };
    for (const auto& [name, target] : texts)
        *target = json::text (entry, name);
    account.level = static_cast<int> (json::number (entry, "level", 2));
    account.unreadMessages = static_cast<int> (json::number (entry, "unreadMessages"));
    account.unreadNotices = static_cast<int> (json::number (entry, "unreadNotices"));
    account.unreadSince = json::number (entry, "unreadSince");
    account.agreement = json::truth (entry, "agreement");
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

void AccountStore::load()
{
    std::lock_guard lock (mutex);
    loadLocked();
}

// Reads the accounts once, before they are first needed. The caller holds the lock.
void AccountStore::loadLocked()
{
    if (loaded)
        return;
    loaded = true;

    // The file is read only if its structure is that of this example, which has one of each thing that the file may hold.
    Account example;
    example.rights["*"];
    example.sessions.emplace_back();
    const auto root = runtime::readOwnJson (accountsFile, fileText (0, { example }));
    if (const auto* list = json::member (root, "accounts"))
        for (const auto& entry : list->GetArray())
            accounts.push_back (readAccount (entry));
    else if (! root.IsNull())                            // the file has no accounts: it is kept under another name
        runtime::setAside (accountsFile);
    lastUserId = json::number (root, "lastUserId");
    for (const auto& line : runtime::split (runtime::readOwnFile (samplesFile).value_or (""), "\n"))
        if (const auto words = runtime::split (line, " "); words.size() >= 3)
            samplePasswords[words[0]] = words[2] == "-" ? "" : words[2];
    makeSamples();
}

// One account for each level to try the program with. Its password is random, and written to a file for the user.
void AccountStore::makeSamples()
{
    bool made = false;
    constexpr int levelWithExtra = 1024 + 16;
    for (const int level : { 2, 4, 8, 16, 32, 64, 128, levelWithExtra })
    {
        if (stopping)                                    // each password takes a while to encrypt, and the program ends
            break;
        const auto number = std::to_string (level);
        const auto samplePhone = std::to_string (19'900'000'000 + level);
        auto entry = std::find_if (accounts.begin(), accounts.end(), [&] (const Account& a) { return a.phone == samplePhone; });
        if (entry != accounts.end() && samplePasswords.contains (samplePhone))
            continue;

        if (entry == accounts.end())
        {
            Account account;
            account.userid = std::to_string (10'000 + level);
            account.username = "demo" + number;
            account.phone = samplePhone;
            account.nickName = "体验用户" + number;
            account.level = level;
            if (level == 16)
            {
                account.adviser = "陈老师";
                account.agreement = true;
                account.unreadMessages = 2;
                account.unreadNotices = 3;
                for (const auto* right : { "10118", "10119", "10120" })          // 估值空间 and the indicators that it consists of
                    account.rights[right] = "gifted";
            }
            entry = accounts.insert (accounts.end(), std::move (account));
        }
        const auto password = randomText (12);
        entry->salt = randomText (16);
        entry->passwordHash = passwordHash (password, entry->salt);
        samplePasswords[samplePhone] = password;
        made = true;
    }
    if (made)
    {
        save();
        saveSamples();
    }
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

//==============================================================================
Account* AccountStore::findLocked (const std::string& userid)
{
    const auto found = std::find_if (accounts.begin(), accounts.end(), [&] (const Account& a) { return a.userid == userid; });
    return found == accounts.end() ? nullptr : &*found;
}

std::optional<Account> AccountStore::find (const std::function<bool (const Account&)>& wanted)
{
    std::lock_guard lock (mutex);
    loadLocked();
    const auto found = std::find_if (accounts.begin(), accounts.end(), wanted);
    return found == accounts.end() ? std::nullopt : std::optional (*found);
}

std::optional<Account> AccountStore::byPhone (const std::string& phone)
{
    return find ([&] (const Account& a) { return ! phone.empty() && a.phone == phone; });
}

std::optional<Account> AccountStore::byName (const std::string& name)
{
    return find ([&] (const Account& a) { return ! name.empty() && (a.username == name || a.phone == name); });
}

std::optional<Account> AccountStore::byUserId (const std::string& userid)
{
    return find ([&] (const Account& a) { return a.userid == userid; });
}

std::optional<Account> AccountStore::byToken (const std::string& token)
{
    if (token.empty())
        return {};
    return find ([hash = hashOf (token), now = secondsNow()] (const Account& a)
    {
        return std::any_of (a.sessions.begin(), a.sessions.end(), [&] (const Session& s) { return s.tokenHash == hash && s.until > now; });
    });
}

// Changes an account and saves it. If it can't be saved, it stays as it was. False: there is no such account.
bool AccountStore::change (const std::string& userid, const std::function<void (Account&)>& apply)
{
    std::lock_guard lock (mutex);
    loadLocked();
    auto* account = findLocked (userid);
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
    loadLocked();
    if (auto* account = findLocked (userid))
    {
        apply (account->sessions);
        save();
    }
}

Account AccountStore::create (Account account)
{
    std::lock_guard lock (mutex);
    loadLocked();
    // A user id is the time in seconds. So it is never given again, even if the file of accounts gets lost: the lists of its first owner
    // are still there.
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
    const auto hash = passwordHash (password, salt);     // takes long, and so comes before the lock
    change (userid, [&] (Account& account)
    {
        account.salt = salt;
        account.passwordHash = hash;
    });

    std::lock_guard lock (mutex);
    const auto* account = findLocked (userid);
    const bool isSample = account != nullptr && samplePasswords.contains (account->phone);
    if (isSample)
    {
        samplePasswords[account->phone].clear();         // a password that somebody chose is written nowhere
        saveSamples();
    }
}

// Returns the new token. All former ones of the user are void, so that he is signed in on one device at a time.
std::string AccountStore::signIn (const std::string& userid, const std::string& device)
{
    const auto token = randomText (32);
    changeSessions (userid, [&] (auto& sessions) { sessions = { { hashOf (token), device, secondsNow() + tokenLife, secondsNow() } }; });
    return token;
}

// Returns a new token for the same sign-in. The old one stays valid for a few minutes: requests with it may be on their way.
std::string AccountStore::renewToken (const std::string& token)
{
    const auto account = byToken (token);
    if (! account)
        return {};
    const auto fresh = randomText (32);
    changeSessions (account->userid, [&, old = hashOf (token), now = secondsNow()] (auto& sessions)
    {
        std::erase_if (sessions, [now] (const Session& s) { return s.until <= now; });
        const auto session = std::find_if (sessions.begin(), sessions.end(), [&] (const Session& s) { return s.tokenHash == old; });
        if (session == sessions.end())
            return;
        session->until = std::min (session->until, now + oldTokenLife);
        sessions.push_back ({ hashOf (fresh), session->device, now + tokenLife, session->since });
    });
    return fresh;
}

// Calls are numbered, as they may get here in another order. The latest one counts.
void AccountStore::setPresentUser (const std::string& useridOrToken, int call)
{
    auto account = byUserId (useridOrToken);
    if (! account)
        account = byToken (useridOrToken);
    std::lock_guard lock (mutex);
    if (call < presentCall)
        return;
    presentCall = call;
    present = account ? account->userid : "";
}

std::string AccountStore::presentUserId()
{
    std::lock_guard lock (mutex);
    return present;
}

// The sample accounts with their passwords. A password that its user changed is empty.
std::vector<std::pair<Account, std::string>> AccountStore::samples()
{
    std::lock_guard lock (mutex);
    loadLocked();
    std::vector<std::pair<Account, std::string>> result;
    for (const auto& account : accounts)
        if (const auto sample = samplePasswords.find (account.phone); sample != samplePasswords.end())
            result.emplace_back (account, sample->second);
    return result;
}
}
