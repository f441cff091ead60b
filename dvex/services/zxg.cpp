// Cloud watch lists, kept in market/accounts/watchlists.json.
#include <dvex/zxg.h>

#include <algorithm>

#include "services/Command.h"
#include "services/UserLists.h"

namespace service
{
namespace
{
Feed changes { "zxg" };

struct WatchList { std::string name; std::vector<std::string> codes; };
using WatchLists = std::vector<WatchList>;

WatchLists::iterator find (WatchLists& lists, const std::string& name) { return std::ranges::find (lists, name, &WatchList::name); }

WatchList& findOrAdd (WatchLists& lists, const std::string& name)
{
    const auto list = find (lists, name);
    return list != lists.end() ? *list : lists.emplace_back (WatchList { name, {} });
}

// The watch lists that the sample account has at first. One of them is long.
WatchLists makeSamples (Library& library)
{
    constexpr size_t longLength = 200;
    auto manyShares = library.exchange.codesOfSameKind ("SH600000");
    manyShares.resize (std::min (manyShares.size(), longLength));
    return { { "自选股", { "SH600000", "SZ000001", "SH600519" } }, { "长线", { "SZ000002" } }, { "观察", std::move (manyShares) } };
}

UserLists<WatchList>& savedWatchLists()
{
    static UserLists<WatchList> instance ({
        .file = "market/accounts/watchlists.json",
        .writeEntry = [] (const WatchList& list) { return json::Object { { "name", list.name }, { "codes", runtime::joined (list.codes, ",") } }; },
        .readEntry = [] (const rapidjson::Value& entry)
                     { return WatchList { json::text (entry, "name"), runtime::split (json::text (entry, "codes"), ",") }; },
        .makeSamples = makeSamples,
    });
    return instance;
}

bool isValidName (const std::string& name) { return ! name.empty() && name.find_first_of (" /\\") == std::string::npos; }
std::string refuseUnknownList() { return refusal (notFound, "没有这个板块"); }

// Changes the watch lists of a user. Each list has a name, and holds shares that he follows. `edit` makes the change,
// and returns the answer that the callback gets.
void changeWatchLists (const std::string& call, const runtime::Arguments& arguments, JsonCallback callback,
                       std::function<std::string (WatchLists& lists, const std::string& name)> edit)
{
    // `arguments` begins with the user's id and the name of a list. The name is encoded as in a web form, with
    // "%E8%87%AA" for "自".
    const auto userId = arguments[0], name = runtime::decoded (arguments[1]);

    // The simulated server (the library) makes the change later, on another thread. `call` and `arguments` are recorded
    // for testers.
    answerChange (call, arguments, std::move (callback), [userId, name, edit = std::move (edit)] (Library& library)
    {
        if (userId.empty())
            return refusal (notSignedIn, "请先登录");
        if (! isValidName (name))
            return refusal (invalidName, "板块名称无效");

        // Reads the lists of the user, has `edit` change them, and saves them.
        return savedWatchLists().change (library, userId, [&] (WatchLists& lists) { return edit (lists, name); });
    });
}

const Command elsewhere { "elsewhere group", "<name> [codes]", "another device sets a watch list (codes joined by \",\") or deletes it", 1,
                          [] (Library& library, const Arguments& words) -> json::Value
{
    const auto userId = library.accounts.presentUserId();
    if (userId.empty())
        throw CommandError ("Nobody is signed in");
    const auto& name = words[0];
    const bool mustDelete = words.size() == 1;
    const auto codes = mustDelete ? Arguments() : runtime::split (words[1], ",");
    const auto event = savedWatchLists().change (library, userId, [&] (WatchLists& lists)
    {
        const auto list = find (lists, name);
        const bool exists = list != lists.end();
        if (mustDelete && ! exists)
            throw CommandError ("There is no group " + name);
        if (mustDelete)
        {
            lists.erase (list);
            return NodeEvent::deleted;
        }
        findOrAdd (lists, name).codes = codes;
        return exists ? NodeEvent::changed : NodeEvent::created;
    });
    changes.pushToSubscribers ({ userId }, nodeMessage ("/" + userId + "/OptionalStock/" + name, runtime::joined (codes, ","), event));
    return json::Object { { "userid", userId }, { "group", name }, { "codes", codes.size() } };
} };
}
}

// The codes in the standard watch list of a user, 自选股.
std::vector<std::string> service::watchListOf (Library& library, const std::string& userId)
{
    auto lists = savedWatchLists().read (library, userId);
    const auto standardList = find (lists, "自选股");
    return standardList != lists.end() ? standardList->codes : std::vector<std::string>();
}

using namespace service;

void cloudWatchLists::get (const std::string& userId, JsonCallback callback)
{
    answer ("zxg::get", ForLog { userId }, std::move (callback), [userId] (Library& library)
    {
        const bool isSignedIn = ! userId.empty();
        json::Object codesByName;
        if (isSignedIn)
            for (const auto& list : savedWatchLists().read (library, userId))
                codesByName.add (list.name, runtime::joined (list.codes, ","));
        return dataAnswer (json::serialized (codesByName));
    });
}

void cloudWatchLists::subscribe (const std::string& userId, JsonCallback callback) { changes.subscribe ({ userId }, std::move (callback)); }
void cloudWatchLists::unsubscribe (const std::string& userId) { changes.unsubscribe ({ userId }); }

// Adds an empty watch list, in which the user can keep shares that he follows. If he already has a list of this name, it
// stays as it is.
void cloudWatchLists::add (const std::string& userId, const std::string& encodedName, JsonCallback callback)
{
    // changeWatchLists() decodes the name, calls this function with the user's lists, and then saves them.
    changeWatchLists ("zxg::add", { userId, encodedName }, std::move (callback), [] (WatchLists& lists, const std::string& name)
    {
        findOrAdd (lists, name);
        return successAnswer();
    });
}

void cloudWatchLists::remove (const std::string& userId, const std::string& list, JsonCallback callback)
{
    changeWatchLists ("zxg::remove", { userId, list }, std::move (callback), [] (WatchLists& lists, const std::string& name)
    {
        const auto removedCount = std::erase_if (lists, [&] (const WatchList& each) { return each.name == name; });
        return removedCount > 0 ? successAnswer() : refuseUnknownList();
    });
}

// Renames a watch list: one of the user's lists of shares that he follows. The callback gets the answer, which says
// whether this was possible.
void cloudWatchLists::rename (const std::string& userId, const std::string& encodedNewName, const std::string& encodedOldName, JsonCallback callback)
{
    // Both names are encoded as in a web form. changeWatchLists() decodes the new name, and passes it on as
    // `newName`. The old name must be decoded here.
    changeWatchLists ("zxg::rename", { userId, encodedNewName, encodedOldName }, std::move (callback),
                      [oldName = runtime::decoded (encodedOldName)] (WatchLists& lists, const std::string& newName)
    {
        const auto list = find (lists, oldName);
        if (list == lists.end())
            return refuseUnknownList();

        // The user has another list with the new name.
        if (newName != oldName && find (lists, newName) != lists.end())
            return refusal (nameTaken, "存在同名板块");
        list->name = newName;
        return successAnswer();
    });
}

// Replaces the codes in a watch list of the user. If he has no list of this name, he gets one.
void cloudWatchLists::replace (const std::string& userId, const std::string& rawName, const std::vector<std::string>& codes, JsonCallback callback)
{
    changeWatchLists ("zxg::replace", { userId, rawName, runtime::joined (codes, ",") }, std::move (callback),
                      [codes] (WatchLists& listsOfUser, const std::string& decodedName)
    {
        findOrAdd (listsOfUser, decodedName).codes = codes;
        return successAnswer();
    });
}
