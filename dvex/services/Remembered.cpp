#include "services/Remembered.h"

#include <algorithm>
#include <ranges>

#include <dvex/lookups.h>

#include "runtime/Files.h"
#include "runtime/Json.h"
#include "services/Library.h"

namespace service
{
static const std::string rememberedFile = "market/remembered.json";

static Remembered::WatchList readWatchList (const rapidjson::Value& entry)
{
    Remembered::WatchList list { json::text (entry, "name"), {} };
    if (const auto* codes = json::member (entry, "codes"))
        for (const auto& code : codes->GetArray())
            if (code.IsString())
                list.codes.emplace_back (code.GetString());
    return list;
}

// Locks what is remembered while the caller uses it. The file is read at the first call, and set aside if it isn't like the example.
std::unique_lock<std::mutex> Remembered::lockAndLoad()
{
    std::unique_lock lock (mutex);
    if (isLoaded)
        return lock;
    isLoaded = true;
    constexpr auto example = R"({"recent":[{"code":"","name":""}],"groups":{"*":[{"name":"","codes":[""]}]}})";          // "*": any user
    const auto root = readOwnJson (rememberedFile, example);
    if (const auto* securities = json::member (root, "recent"))
        for (const auto& security : securities->GetArray())
            browsed.push_back ({ json::text (security, "code"), json::text (security, "name") });
    if (const auto* users = json::member (root, "groups"))
        for (const auto& [user, lists] : users->GetObject())
            for (const auto& list : lists.GetArray())
                listsByUser[user.GetString()].push_back (readWatchList (list));
    return lock;
}

std::string Remembered::contentOfFile() const
{
    json::Array recent;
    for (const auto& security : browsed)
        recent.add (json::Object { { "code", security.code }, { "name", security.name } });
    json::Object groups;
    for (const auto& [user, lists] : listsByUser)
    {
        json::Array listsOfUser;
        for (const auto& list : lists)
            listsOfUser.add (json::Object { { "name", list.name }, { "codes", json::Array (list.codes) } });
        groups.add (user, listsOfUser);
    }
    return json::Object { { "recent", recent }, { "groups", groups } }.text();
}

// Saves a change soon, together with what else changes until then.
void Remembered::saveAfter (Milliseconds delay)
{
    if (! hasUnsavedChanges)
        executor.postAfter (delay, [this] { save(); });
    hasUnsavedChanges = true;
}

// Writes what the program remembers from one run to the next into a file, if it has changed. Should that fail, it is
// tried again five seconds later.
void Remembered::save()
{
    // Only one thread may write at a time. Otherwise, an older content could replace a newer one.
    const std::lock_guard oneAtATime (savingMutex);
    std::unique_lock lock (mutex);
    if (! hasUnsavedChanges)
        return;
    hasUnsavedChanges = false;
    const auto content = contentOfFile();

    // Other threads can use the data again while the file is written. 0600: nobody but the user may read the file.
    lock.unlock();
    if (writeFile (rememberedFile, content, 0600))
        return;

    // saveAfter() sets hasUnsavedChanges, for which `mutex` must be locked.
    lock.lock();
    saveAfter (Milliseconds (5000));
}

std::vector<v1::Minimal> Remembered::recentlyBrowsed()
{
    const auto lock = lockAndLoad();
    return browsed;
}

void Remembered::setRecentlyBrowsed (std::vector<v1::Minimal> securities)
{
    const auto lock = lockAndLoad();
    browsed = std::move (securities);
    saveAfter (Milliseconds (1000));
}

std::vector<Remembered::WatchList> Remembered::watchListsOf (const std::string& user)
{
    const auto lock = lockAndLoad();
    const auto lists = listsByUser.find (user);
    return lists != listsByUser.end() ? lists->second : std::vector<WatchList>();
}

void Remembered::putWatchList (const std::string& user, const WatchList& list)
{
    const auto lock = lockAndLoad();
    auto& lists = listsByUser[user];
    const auto former = std::ranges::find (lists, list.name, &WatchList::name);
    if (former != lists.end())
        former->codes = list.codes;
    else
        lists.push_back (list);
    saveAfter (Milliseconds (1000));
}

void Remembered::clearWatchLists (const std::string& user)
{
    const auto lock = lockAndLoad();
    if (listsByUser.erase (user) > 0)
        saveAfter (Milliseconds (1000));
}

// The exchange's full record of a security. If the exchange no longer knows the security, the record has only code and name.
static v1::ObjInfo securityRecord (const Library& library, const std::string& code, const std::string& name)
{
    const auto* known = library.exchange.find (code);
    return known != nullptr ? *known : v1::ObjInfo { .code = code, .name = name };
}
}

using service::Library;

// The securities that the user browsed last, at most `max`. Returns how many there are in `out`.
int v1::QZdata_getRecentBrowse (std::vector<ObjInfo>& out, int max)
{
    out.clear();
    if (const auto library = Library::running())
        for (const auto& security : library->remembered.recentlyBrowsed() | std::views::take (std::max (max, 0)))
            out.push_back (service::securityRecord (*library, security.code, security.name));
    return static_cast<int> (out.size());
}

void v1::QZdata_putRecentBrowseInfo (const std::vector<ObjInfo>& securities)
{
    std::vector<Minimal> codesAndNames;
    for (const auto& security : securities)
        codesAndNames.push_back ({ security.code, security.name });
    if (const auto library = Library::running())
        library->remembered.setRecentlyBrowsed (std::move (codesAndNames));
}

// Finds the names of the watch lists that are kept for a user on this machine. In such a list, he has the shares that he
// follows. Returns how many there are.
int v1::QZdata_getMyStockGroups (const std::string& user, std::vector<std::string>& names)
{
    names.clear();
    if (const auto library = Library::running())
        for (const auto& list : library->remembered.watchListsOf (user))
            names.push_back (list.name);
    return static_cast<int> (names.size());
}

// The securities of a user's watch list, at most `max`. Returns how many there are in `out`.
int v1::QZdata_getMyStockInfoWithName (const std::string& user, const std::string& listName, int max, std::vector<ObjInfo>& out)
{
    out.clear();
    const auto library = Library::running();
    const auto lists = library ? library->remembered.watchListsOf (user) : std::vector<service::Remembered::WatchList>();
    const auto list = std::ranges::find (lists, listName, &service::Remembered::WatchList::name);
    if (list != lists.end())
        for (const auto& code : list->codes | std::views::take (std::max (max, 0)))
            out.push_back (service::securityRecord (*library, code, ""));
    return static_cast<int> (out.size());
}

void v1::QZdata_putMyStockInfo (const std::string& user, const std::string& listName, const std::vector<ObjInfo>& securities)
{
    if (const auto library = Library::running())
        library->remembered.putWatchList (user, { listName, market::codesOf (securities) });
}

void v1::QZdata_clearMyStockInfo (const std::string& user)
{
    if (const auto library = Library::running())
        library->remembered.clearWatchLists (user);
}
