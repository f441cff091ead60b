#include "services/Remembered.h"

#include <algorithm>

#include <dvex/lookups.h>

#include "runtime/Files.h"
#include "runtime/Json.h"
#include "services/Library.h"

namespace service
{
static const std::string rememberedFile = "market/remembered.json";

// Reads the file when it is first needed.
void Remembered::load()
{
    if (loaded)
        return;
    loaded = true;

    // The file must have the structure of this example: one browsed security, and for any user one group with one code.
    const Group groupWithOneCode { "", { std::string() } };
    const auto example = textOf ({ v1::Minimal() }, { { "*", std::vector { groupWithOneCode } } });
    const auto root = readOwnJson (rememberedFile, example);
    if (const auto* list = json::member (root, "recent"))
        for (const auto& entry : list->GetArray())
            browsed.push_back ({ json::text (entry, "code"), json::text (entry, "name") });

    if (const auto* byUser = json::member (root, "groups"))
        for (const auto& [user, list] : byUser->GetObject())
            for (const auto& entry : list.GetArray())
            {
                Group group { json::text (entry, "name"), {} };
                if (const auto* codes = json::member (entry, "codes"))
                    for (const auto& code : codes->GetArray())
                        if (code.IsString())
                            group.codes.emplace_back (code.GetString());
                users[user.GetString()].push_back (std::move (group));
            }
}

std::string Remembered::textOf (const std::vector<v1::Minimal>& browsed, const std::map<std::string, std::vector<Group>>& users)
{
    json::Array recentList;
    for (const auto& security : browsed)
        recentList.add (json::Object { { "code", security.code }, { "name", security.name } });
    json::Object byUser;
    for (const auto& [user, list] : users)
    {
        json::Array groupList;
        for (const auto& group : list)
            groupList.add (json::Object { { "name", group.name }, { "codes", json::Array (group.codes) } });
        byUser.add (user, groupList);
    }
    return json::Object { { "recent", recentList }, { "groups", byUser } }.text();
}

// Something was changed. It is saved after a second, together with what changes until then.
void Remembered::changed()
{
    const bool willBeSaved = unsaved;
    unsaved = true;
    if (! willBeSaved)
        executor.postAfter (Milliseconds (1000), [this] { save(); });
}

void Remembered::save()
{
    std::lock_guard oneAtATime (saving);
    std::string content;
    {
        std::lock_guard lock (mutex);
        if (! unsaved)
            return;
        unsaved = false;
        content = textOf (browsed, users);
    }
    if (writeFile (rememberedFile, content, 0600))
        return;

    // The file can't be written now. Unless a change came meanwhile, which will save everything, this is tried again.
    std::lock_guard lock (mutex);
    const bool willBeSaved = unsaved;
    unsaved = true;
    if (! willBeSaved)
        executor.postAfter (Milliseconds (5000), [this] { save(); });
}

std::vector<v1::Minimal> Remembered::recent()
{
    std::lock_guard lock (mutex);
    load();
    return browsed;
}

void Remembered::setRecent (std::vector<v1::Minimal> securities)
{
    std::lock_guard lock (mutex);
    load();
    browsed = std::move (securities);
    changed();
}

std::vector<Remembered::Group> Remembered::groups (const std::string& user)
{
    std::lock_guard lock (mutex);
    load();
    const auto found = users.find (user);
    return found == users.end() ? std::vector<Group>() : found->second;
}

void Remembered::putGroup (const std::string& user, const Group& group)
{
    std::lock_guard lock (mutex);
    load();
    auto& list = users[user];
    const auto found = std::find_if (list.begin(), list.end(), [&] (const Group& g) { return g.name == group.name; });
    if (found == list.end())
        list.push_back (group);
    else
        found->codes = group.codes;
    changed();
}

void Remembered::clearGroups (const std::string& user)
{
    std::lock_guard lock (mutex);
    load();
    if (users.erase (user) > 0)
        changed();
}

// The exchange's full record of a security. If the exchange no longer knows the security, the record has only code and name.
static v1::ObjInfo securityRecord (const Library& library, const std::string& code, const std::string& name)
{
    if (const auto* known = library.exchange.find (code))
        return *known;
    v1::ObjInfo record;
    record.code = code;
    record.name = name;
    return record;
}
}

using service::Library;

int v1::QZdata_getRecentBrowse (std::vector<ObjInfo>& out, int max)
{
    out.clear();
    if (const auto library = Library::running())
        for (const auto& security : library->remembered.recent())
            if (static_cast<int> (out.size()) < max)
                out.push_back (service::securityRecord (*library, security.code, security.name));
    return static_cast<int> (out.size());
}

void v1::QZdata_putRecentBrowseInfo (const std::vector<ObjInfo>& securities)
{
    std::vector<Minimal> list;
    for (const auto& security : securities)
        list.push_back ({ security.code, security.name });
    if (const auto library = Library::running())
        library->remembered.setRecent (std::move (list));
}

int v1::QZdata_getMyStockGroups (const std::string& key, std::vector<std::string>& names)
{
    names.clear();
    if (const auto library = Library::running())
        for (const auto& group : library->remembered.groups (key))
            names.push_back (group.name);
    return static_cast<int> (names.size());
}

int v1::QZdata_getMyStockInfoWithName (const std::string& key, const std::string& groupName, int max, std::vector<ObjInfo>& out)
{
    out.clear();
    if (const auto library = Library::running())
        for (const auto& group : library->remembered.groups (key))
            if (group.name == groupName)
                for (const auto& code : group.codes)
                    if (static_cast<int> (out.size()) < max)
                        out.push_back (service::securityRecord (*library, code, ""));
    return static_cast<int> (out.size());
}

void v1::QZdata_putMyStockInfo (const std::string& key, const std::string& groupName, const std::vector<ObjInfo>& securities)
{
    service::Remembered::Group group { groupName, {} };
    for (const auto& security : securities)
        group.codes.push_back (security.code);
    if (const auto library = Library::running())
        library->remembered.putGroup (key, group);
}

void v1::QZdata_clearMyStockInfo (const std::string& key)
{
    if (const auto library = Library::running())
        library->remembered.clearGroups (key);
}
