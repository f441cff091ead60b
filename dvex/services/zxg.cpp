// Cloud watch lists, kept in market/accounts/watchlists.json.
#include <dvex/zxg.h>

#include <algorithm>

#include "services/Command.h"
#include "services/UserLists.h"

namespace service
{
namespace
{
Family changes { "zxg" };

struct Group { std::string name; std::vector<std::string> codes; };
using Groups = std::vector<Group>;

Groups::iterator find (Groups& groups, const std::string& name)
{
    return std::find_if (groups.begin(), groups.end(), [&] (const Group& g) { return g.name == name; });
}

Groups makeSamples (Library& library)
{
    Group longList { "观察", {} };
    for (const auto& code : library.exchange.codesOfSameKind ("SH600000"))
        if (longList.codes.size() < 200)
            longList.codes.push_back (code);
    return { { "自选股", { "SH600000", "SZ000001", "SH600519" } }, { "长线", { "SZ000002" } }, std::move (longList) };
}

UserLists<Group>& store()
{
    static UserLists<Group> instance ({
        .file = "market/accounts/watchlists.json",
        .write = [] (const Group& group) { return json::Object { { "name", group.name }, { "codes", runtime::joined (group.codes, ",") } }; },
        .read = [] (const rapidjson::Value& entry) -> Group
        {
            return { json::text (entry, "name"), runtime::split (json::text (entry, "codes"), ",") };
        },
        .samples = makeSamples,
    });
    return instance;
}

std::string pathOf (const std::string& userId, const std::string& group) { return "/" + userId + "/OptionalStock/" + group; }

// Answers a request to change a user's watch lists. The arguments begin with the user and the encoded name of a list.
// `apply` makes the change and gets this name decoded.
void request (const std::string& call, const runtime::Arguments& arguments, JsonCallback callback,
              std::function<ChangeResult (Groups&, const std::string& group)> apply)
{
    answer (call, arguments, std::move (callback), once ([arguments, apply = std::move (apply)] (Library& library)
    {
        const auto& userId = arguments[0];
        const auto group = runtime::decoded (arguments[1]);
        if (userId.empty())
            return refusal (notSignedIn, "请先登录");
        if (group.empty() || group.find_first_of (" /\\") != std::string::npos)
            return refusal (invalidName, "板块名称无效");
        const auto result = store().change (library, userId, [&] (Groups& groups) { return apply (groups, group); });
        return result == accepted ? successAnswer() : refusal (result, result == nameTaken ? "存在同名板块" : "没有这个板块");
    }));
}

const Command elsewhere { "elsewhere group", "<name> [codes]", "another device sets a watch list (codes joined by \",\") or deletes it", 1,
                          [] (Library& library, const Arguments& words) -> json::Value
{
    const auto userId = library.accounts.presentUserId();
    if (userId.empty())
        throw CommandError ("Nobody is signed in");
    const auto codes = words.size() > 1 ? runtime::split (words[1], ",") : Arguments();
    const auto event = store().change (library, userId, [&] (Groups& groups)
    {
        const auto found = find (groups, words[0]);
        const bool known = found != groups.end();
        if (words.size() == 1)
        {
            if (! known)
                throw CommandError ("There is no group " + words[0]);
            groups.erase (found);
            return NodeEvent::deleted;
        }
        if (known)
            found->codes = codes;
        else
            groups.push_back ({ words[0], codes });
        return known ? NodeEvent::changed : NodeEvent::created;
    });
    changes.pushToSubscribers ({ userId }, nodeMessage (pathOf (userId, words[0]), runtime::joined (codes, ","), event));
    return json::Object { { "userid", userId }, { "group", words[0] }, { "codes", codes.size() } };
} };
}
}

// The codes in the standard watch list of a user, 自选股.
std::vector<std::string> service::watchListOf (Library& library, const std::string& userId)
{
    auto groups = store().read (library, userId);
    const auto own = find (groups, "自选股");
    return own != groups.end() ? own->codes : std::vector<std::string>();
}

using namespace service;

void zxg::get (const std::string& userId, JsonCallback callback)
{
    answer ("zxg::get", { userId }, std::move (callback), [userId] (Library& library)
    {
        json::Object groups;
        if (! userId.empty())
            for (const auto& group : store().read (library, userId))
                groups.add (group.name, runtime::joined (group.codes, ","));
        return dataAnswer (json::serialized (groups));
    });
}

void zxg::subscribe (const std::string& userId, JsonCallback callback) { changes.subscribe ({ userId }, std::move (callback)); }
void zxg::unsubscribe (const std::string& userId) { changes.unsubscribe ({ userId }); }

void zxg::add (const std::string& userId, const std::string& group, JsonCallback callback)
{
    request ("zxg::add", { userId, group }, std::move (callback), [] (Groups& groups, const std::string& name)
    {
        if (find (groups, name) == groups.end())
            groups.push_back ({ name, {} });
        return accepted;
    });
}

void zxg::remove (const std::string& userId, const std::string& group, JsonCallback callback)
{
    request ("zxg::remove", { userId, group }, std::move (callback), [] (Groups& groups, const std::string& name)
    {
        return std::erase_if (groups, [&] (const Group& g) { return g.name == name; }) > 0 ? accepted : notFound;
    });
}

void zxg::rename (const std::string& userId, const std::string& newGroup, const std::string& oldGroup, JsonCallback callback)
{
    request ("zxg::rename", { userId, newGroup, oldGroup }, std::move (callback),
             [oldName = runtime::decoded (oldGroup)] (Groups& groups, const std::string& name)
    {
        const auto found = find (groups, oldName);
        if (found == groups.end())
            return notFound;
        if (name != oldName && find (groups, name) != groups.end())
            return nameTaken;
        found->name = name;
        return accepted;
    });
}

void zxg::replace (const std::string& userId, const std::string& group, const std::vector<std::string>& codes, JsonCallback callback)
{
    request ("zxg::replace", { userId, group, runtime::joined (codes, ",") }, std::move (callback), [codes] (Groups& groups, const std::string& name)
    {
        if (const auto found = find (groups, name); found != groups.end())
            found->codes = codes;
        else
            groups.push_back ({ name, codes });
        return accepted;
    });
}
