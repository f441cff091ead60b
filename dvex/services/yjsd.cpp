// One-key combinations, kept in market/accounts/combinations.json, and the shares that meet one.
#include <dvex/yjsd.h>

#include <algorithm>
#include <atomic>
#include <ranges>
#include <unordered_set>

#include "services/Command.h"
#include "services/Pools.h"
#include "services/UserLists.h"

namespace service
{
namespace
{
Family changes { "yjsd" };

struct Combination { std::string key, name, ranges, signals; bool includeST = false; };
using Combinations = std::vector<Combination>;

json::Object recordOf (const Combination& c)
{
    return { { "customName", c.name }, { "bkmc", c.ranges }, { "tszb", c.signals }, { "isST", c.includeST } };
}

Combinations::iterator findKey (Combinations& list, const std::string& key)
{
    return std::find_if (list.begin(), list.end(), [&] (const Combination& c) { return c.key == key; });
}

bool isTaken (const Combinations& list, const Combination& wanted)
{
    return std::any_of (list.begin(), list.end(), [&] (const Combination& c) { return c.name == wanted.name && c.key != wanted.key; });
}

UserLists<Combination>& store()
{
    static UserLists<Combination> instance ({
        .file = "market/accounts/combinations.json",
        .write = [] (const Combination& c) { return recordOf (c).add ("key", c.key); },
        .read = [] (const rapidjson::Value& entry) -> Combination
        {
            return { json::text (entry, "key"), json::text (entry, "customName"), json::text (entry, "bkmc"),
                     json::text (entry, "tszb"), json::truth (entry, "isST") };
        },
        .samples = [] (Library&) -> Combinations { return { { "1715328000123", "趋势优选", "qz_1_sec_8", "orva蓝变粉,量能黄金放量金柱", false } }; },
    });
    return instance;
}

// The time in milliseconds; never the same twice.
std::string newKey (const Combinations& list)
{
    static std::atomic<int64_t> last { 0 };
    int64_t key = std::max (last + 1, secondsNow() * 1000);
    for (const auto& combination : list)
        key = std::max<int64_t> (key, std::atoll (combination.key.c_str()) + 1);
    last = key;
    return std::to_string (key);
}

// Tells the program that a combination was added, changed or deleted. A key is also the time at which the combination was added.
void announce (const std::string& userId, const Combination& combination, NodeEvent event)
{
    const auto path = "/" + userId + "/YiJianSanDiao";
    if (event == NodeEvent::created)
    {
        changes.pushToSubscribers ({ userId }, nodeMessage (path, json::Object { { combination.key, recordOf (combination) } }.text(), event));
        return;
    }
    const auto content = event == NodeEvent::deleted ? "" : recordOf (combination).add ("addTime", combination.key).text();
    changes.pushToSubscribers ({ userId }, nodeMessage (path + "/" + combination.key, content, event));
}

std::string refused (ChangeResult result)
{
    const auto* message = result == notSignedIn ? "请先登录"
                        : result == notFound    ? "没有这个组合"
                        : result == nameTaken   ? "该组合名称已存在"
                                                : "组合名称不能为空";
    return refusal (result, message);
}

// Adds a combination that has no key yet, and gives it one. Replaces the combination with the same key otherwise.
ChangeResult put (Library& library, const std::string& userId, Combination& combination)
{
    if (userId.empty())
        return notSignedIn;
    if (combination.name.empty())
        return invalidName;
    const bool isNew = combination.key.empty();
    const auto result = store().change (library, userId, [&] (Combinations& list)
    {
        const auto found = findKey (list, combination.key);
        if (! isNew && found == list.end())
            return notFound;
        if (isTaken (list, combination))
            return nameTaken;
        if (isNew)
        {
            combination.key = newKey (list);
            list.push_back (combination);
        }
        else
            *found = combination;
        return accepted;
    });
    if (result == accepted)
        announce (userId, combination, isNew ? NodeEvent::created : NodeEvent::changed);
    return result;
}

ChangeResult removeKey (Library& library, const std::string& userId, const std::string& key)
{
    const auto result = userId.empty() ? notSignedIn : store().change (library, userId, [&] (Combinations& list)
    {
        return std::erase_if (list, [&] (const Combination& c) { return c.key == key; }) > 0 ? accepted : notFound;
    });
    if (result == accepted)
        announce (userId, { .key = key }, NodeEvent::deleted);
    return result;
}

const Command elsewhere { "elsewhere combination", "<name> [<signals> [<ranges>]]",
                          "another device adds or changes a combination (signals joined by \",\"), or deletes it", 1,
                          [] (Library& library, const Arguments& words) -> json::Value
{
    const auto userId = library.accounts.presentUserId();
    if (userId.empty())
        throw CommandError ("Nobody is signed in");
    auto list = store().read (library, userId);
    const auto found = std::find_if (list.begin(), list.end(), [&] (const Combination& c) { return c.name == words[0]; });
    Combination combination = found != list.end() ? *found : Combination { {}, words[0], "qz_1_sec_8", "orva蓝变粉" };
    if (words.size() == 1 && found != list.end())
        removeKey (library, userId, combination.key);
    else
    {
        if (words.size() > 1)
            combination.signals = words[1];
        if (words.size() > 2)
            combination.ranges = words[2];
        put (library, userId, combination);
    }
    return json::Object { { "userid", userId }, { "key", combination.key } };
} };
}
}

using namespace service;

void yjsd::get (const std::string& userId, JsonCallback callback)
{
    answer ("yjsd::get", { userId }, std::move (callback), [userId] (Library& library)
    {
        json::Object all;
        if (! userId.empty())
            for (const auto& combination : store().read (library, userId))
                all.add (combination.key, recordOf (combination));
        return all.text();
    });
}

void yjsd::subscribe (const std::string& userId, JsonCallback callback) { changes.subscribe ({ userId }, std::move (callback)); }
void yjsd::unsubscribe (const std::string& userId) { changes.unsubscribe ({ userId }); }

void yjsd::add (const std::string& userId, const std::string& name, const std::string& ranges, const std::string& signals,
                bool includeST, JsonCallback callback)
{
    const Combination wanted { {}, runtime::decoded (name), runtime::decoded (ranges), runtime::decoded (signals), includeST };
    answer ("yjsd::add", { userId, wanted.name, wanted.ranges, wanted.signals }, std::move (callback), once ([=] (Library& library)
    {
        auto combination = wanted;
        const auto result = put (library, userId, combination);
        return result == accepted ? dataAnswer (json::Object { { "key", combination.key } }) : refused (result);
    }));
}

void yjsd::remove (const std::string& userId, const std::string& key, JsonCallback callback)
{
    answer ("yjsd::remove", { userId, key }, std::move (callback), once ([=] (Library& library)
    {
        const auto result = removeKey (library, userId, key);
        return result == accepted ? successAnswer() : refused (result);
    }));
}

void yjsd::rename (const std::string& userId, const std::string& key, const std::string& ranges, const std::string& signals, const std::string& name,
                   bool includeST, JsonCallback callback)
{
    const Combination wanted { key, runtime::decoded (name), runtime::decoded (ranges), runtime::decoded (signals), includeST };
    answer ("yjsd::rename", { userId, key, wanted.ranges, wanted.signals, wanted.name }, std::move (callback), once ([=] (Library& library)
    {
        auto combination = wanted;
        const auto result = key.empty() ? notFound : put (library, userId, combination);
        return result == accepted ? successAnswer() : refused (result);
    }));
}

// The shares of these blocks that gave all the wanted signals. `first` is the number of the first wanted share, counted from 1.
void yjsd::getResult (const std::string& blockIds, const std::string& conditions, bool excludeST, JsonCallback callback,
                      unsigned first, unsigned count)
{
    answer ("yjsd::getResult", { blockIds, runtime::decoded (conditions), excludeST ? "excludeST" : "" }, std::move (callback), [=] (Library& library)
    {
        const auto signals = readSignals (conditions);
        const auto picks = PickTable::at (library, Pool::find ("yijiansandiao")->computedAt (library) / 1000);
        const auto isWanted = [&] (const std::string& code)
        {
            const auto* info = library.exchange.find (code);
            return info != nullptr && ! (excludeST && info->name.find ("ST") != std::string::npos)
                && std::ranges::all_of (signals, [&] (auto signal) { return picks->gaveSignal (code, signal); });
        };
        std::unordered_set<std::string> seen;
        std::vector<std::string> codes;
        for (const auto& id : runtime::split (blockIds, ","))
            if (const auto* block = library.exchange.findBlock (id))
                for (const auto& code : block->members)
                    if (isWanted (code) && seen.insert (code).second)
                        codes.push_back (code);

        json::Array list;
        for (const auto& code : codes | std::views::drop (std::max (1u, first) - 1) | std::views::take (count))
            list.add (json::Object { { "marketCode", code } });
        return listAnswer (list);
    });
}
