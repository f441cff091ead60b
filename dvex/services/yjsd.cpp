// One-key combinations, kept in market/accounts/combinations.json, and the shares that meet one.
#include <dvex/yjsd.h>

#include <algorithm>
#include <ranges>
#include <unordered_set>

#include "services/Command.h"
#include "services/Pools.h"
#include "services/UserLists.h"

namespace service
{
namespace
{
Feed changes { "yjsd" };

constexpr auto blockOfAllShares = "qz_1_sec_8";

// A user's own choice of shares: those of some blocks (the ranges) that gave some signals. Block ids and signals are joined by ",".
struct Combination { std::string key, name, ranges, signals; bool includeST = false; };
using Combinations = std::vector<Combination>;

// All that the user has chosen. The key, by which the program knows the combination, is no part of this.
json::Object contentOf (const Combination& combination)
{
    return { { "customName", combination.name }, { "bkmc", combination.ranges }, { "tszb", combination.signals }, { "isST", combination.includeST } };
}

// The searches for shares that users have saved, kept in a file. Such a "combination" names the ranges to search (such
// as an industry), and the signals that a share must have given. A signal is a pattern in its latest prices and trade.
UserLists<Combination>& savedCombinations()
{
    static UserLists<Combination> instance ({
        .file = "market/accounts/combinations.json",
        .writeEntry = [] (const Combination& combination) { return contentOf (combination).add ("key", combination.key); },

        // In the file, "bkmc" are the ranges, and "tszb" the signals.
        // "isST" is whether to search shares with "ST" in their names, too: they may be removed from the exchange.
        .readEntry = [] (const rapidjson::Value& entry) -> Combination
        {
            return { .key = json::text (entry, "key"), .name = json::text (entry, "customName"), .ranges = json::text (entry, "bkmc"),
                     .signals = json::text (entry, "tszb"), .includeST = json::truth (entry, "isST") };
        },

        // The sample account has one combination from the beginning. A key is the time of saving, in milliseconds.
        .makeSamples = [] (Library&) -> Combinations
                       { return { { .key = "1715328000123", .name = "趋势优选", .ranges = blockOfAllShares, .signals = "orva蓝变粉,量能黄金放量金柱" } }; },
    });
    return instance;
}

// A key for a new combination: the present time in milliseconds, or a later one if a combination already has it.
std::string newKey (const Combinations& combinations)
{
    static int64_t lastKey = 0;
    int64_t key = std::max (lastKey + 1, secondsNow() * 1000);
    for (const auto& combination : combinations)
        key = std::max<int64_t> (key, std::atoll (combination.key.c_str()) + 1);
    lastKey = key;
    return std::to_string (key);
}

// Tells all devices of a user that one of his combinations (saved searches for shares) was added, changed or deleted.
// For the devices, the server's data are a tree, in which each combination is a node below a common parent.
void announce (const std::string& userId, const Combination& combination, NodeEvent event)
{
    const auto parentNode = "/" + userId + "/YiJianSanDiao", node = parentNode + "/" + combination.key;
    std::string message;

    // A new combination is sent as a part of the parent node, under its key. The key is also the time when the
    // combination was added.
    if (event == NodeEvent::created)
        message = nodeMessage (parentNode, json::Object { { combination.key, contentOf (combination) } }.text(), event);

    // A changed combination is sent as its own node, with its key as "addTime".
    else if (event == NodeEvent::changed)
        message = nodeMessage (node, contentOf (combination).add ("addTime", combination.key).text(), event);

    // A deleted combination has no content.
    else
        message = nodeMessage (node, "", event);
    changes.pushToSubscribers ({ userId }, message);
}

// Tells the program why a change wasn't made, in words for the user.
std::string refusalFor (ChangeResult reason)
{
    const std::map<ChangeResult, const char*> messages { { notSignedIn, "请先登录" }, { invalidName, "组合名称不能为空" },
                                                         { notFound, "没有这个组合" }, { nameTaken, "该组合名称已存在" } };
    return refusal (reason, messages.at (reason));
}

// Saves a combination (a user's own search for shares), and tells his devices. Without a key, the combination is new
// and gets one. With a key, it replaces the one that has this key.
ChangeResult saveCombination (Library& library, const std::string& userId, Combination& combination)
{
    if (userId.empty())
        return notSignedIn;
    if (combination.name.empty())
        return invalidName;

    const bool isNew = combination.key.empty();
    const auto result = savedCombinations().change (library, userId, [&] (Combinations& combinationsOfUser)
    {
        // Another device of the user may have deleted the combination meanwhile.
        const auto former = std::ranges::find (combinationsOfUser, combination.key, &Combination::key);
        if (! isNew && former == combinationsOfUser.end())
            return notFound;

        // No two combinations may have the same name, but a changed one may keep its own.
        const auto hasSameName = [&] (const Combination& other) { return other.name == combination.name && other.key != combination.key; };
        if (std::ranges::any_of (combinationsOfUser, hasSameName))
            return nameTaken;

        if (isNew)
        {
            combination.key = newKey (combinationsOfUser);
            combinationsOfUser.push_back (combination);
        }
        else
            *former = combination;
        return accepted;
    });

    if (result == accepted)
        announce (userId, combination, isNew ? NodeEvent::created : NodeEvent::changed);
    return result;
}

ChangeResult deleteCombination (Library& library, const std::string& userId, const std::string& key)
{
    if (userId.empty())
        return notSignedIn;
    const auto result = savedCombinations().change (library, userId, [&] (Combinations& combinations)
    {
        const auto deletedCount = std::erase_if (combinations, [&] (const Combination& each) { return each.key == key; });
        return deletedCount > 0 ? accepted : notFound;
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
    const auto combinations = savedCombinations().read (library, userId);
    const auto former = std::ranges::find (combinations, words[0], &Combination::name);
    const bool exists = former != combinations.end();
    Combination combination = exists ? *former : Combination { {}, words[0], blockOfAllShares, "orva蓝变粉" };
    if (words.size() == 1 && exists)
        deleteCombination (library, userId, combination.key);
    else
    {
        if (words.size() > 1)
            combination.signals = words[1];
        if (words.size() > 2)
            combination.ranges = words[2];
        saveCombination (library, userId, combination);
    }
    return json::Object { { "userid", userId }, { "key", combination.key } };
} };

// The codes of all shares in these blocks, each of them once.
std::vector<std::string> membersOf (const market::Exchange& exchange, const std::string& blockIds)
{
    std::vector<std::string> codes;
    std::unordered_set<std::string> known;
    for (const auto& id : runtime::split (blockIds, ","))
        if (const auto* block = exchange.findBlock (id))
            for (const auto& code : block->members)
                if (known.insert (code).second)
                    codes.push_back (code);
    return codes;
}

// Finds the shares in some blocks that gave all of the wanted signals within the last five days. A block is a group of
// shares, such as an industry. A signal is a pattern in the latest prices and trade of a share.
std::vector<std::string> findShares (Library& library, const std::string& blockIds, const std::string& encodedSignals, bool excludeST)
{
    const std::function<bool (const std::string& code)> gaveAllSignals = signalCondition (library, timeOfLatestSignals (library), encodedSignals);
    auto codes = membersOf (library.exchange, blockIds);
    std::erase_if (codes, [&] (const std::string& code)
    {
        const auto* share = library.exchange.find (code);

        // "ST" in a name warns that the share may be removed from the exchange.
        const bool isExcluded = share == nullptr || (excludeST && share->name.find ("ST") != std::string::npos);
        return isExcluded || ! gaveAllSignals (code);
    });
    return codes;
}
}
}

using namespace service;

// Answers with the combinations of the user, by their keys. A combination is a search that he has saved: it finds the
// shares of some groups that lately gave some signals, such as a turn of their average price.
void oneKeyCombinations::get (const std::string& userId, JsonCallback callback)
{
    answer ("yjsd::get", ForLog { userId }, std::move (callback), [userId] (Library& library)
    {
        // A visitor has no combinations.
        const bool isSignedIn = ! userId.empty();
        json::Object combinationsByKey;
        if (isSignedIn)
            for (const auto& combination : savedCombinations().read (library, userId))
                combinationsByKey.add (combination.key, contentOf (combination));
        return combinationsByKey.text();
    });
}

void oneKeyCombinations::subscribe (const std::string& userId, JsonCallback callback) { changes.subscribe ({ userId }, std::move (callback)); }
void oneKeyCombinations::unsubscribe (const std::string& userId) { changes.unsubscribe ({ userId }); }

// Saves a new combination for a user, and answers with its key. A combination is a search for shares: it names the
// ranges to search (such as an industry), and the signals (patterns in prices and trade) that a share must have given.
void oneKeyCombinations::add (const std::string& userId, const std::string& name, const std::string& ranges, const std::string& signals,
                              bool includeST, JsonCallback callback)
{
    const Combination wanted { .key = {}, .name = runtime::decoded (name), .ranges = runtime::decoded (ranges),
                               .signals = runtime::decoded (signals), .includeST = includeST };
    answerChange ("yjsd::add", ForLog { userId, wanted.name, wanted.ranges, wanted.signals }, std::move (callback), [=] (Library& library)
    {
        // saveCombination() writes the new key into this copy.
        auto combination = wanted;
        const auto result = saveCombination (library, userId, combination);
        return result == accepted ? dataAnswer (json::Object { { "key", combination.key } }) : refusalFor (result);
    });
}

void oneKeyCombinations::remove (const std::string& userId, const std::string& key, JsonCallback callback)
{
    answerChange ("yjsd::remove", ForLog { userId, key }, std::move (callback), [=] (Library& library)
    {
        const auto result = deleteCombination (library, userId, key);
        return result == accepted ? successAnswer() : refusalFor (result);
    });
}

// Changes a combination, which is a user's own search for shares. Despite its name, this function changes not only the
// name, but also the ranges to search (such as an industry), and the signals that a share must have given.
void oneKeyCombinations::rename (const std::string& userId, const std::string& key, const std::string& ranges, const std::string& signals,
                                 const std::string& name, bool includeST, JsonCallback callback)
{
    const Combination wanted { key, runtime::decoded (name), runtime::decoded (ranges), runtime::decoded (signals), includeST };

    // answerChange() writes the values in ForLog into the log. Later, another thread runs the code after [=], and
    // `callback` gets the result.
    answerChange ("yjsd::rename", ForLog { userId, key, wanted.ranges, wanted.signals, wanted.name }, std::move (callback), [=] (Library& library)
    {
        // Without a key, saveCombination() would add a new combination.
        if (key.empty())
            return refusalFor (notFound);

        // saveCombination() needs a combination that it may change, and `wanted` is constant.
        auto combination = wanted;
        const auto result = saveCombination (library, userId, combination);
        return result == accepted ? successAnswer() : refusalFor (result);
    });
}

// Finds the shares in some blocks (such as an industry) that gave all of the wanted signals lately (patterns in prices
// and trade). Answers with at most `count` of them, from number `first` on. They are counted from 1.
void oneKeyCombinations::getResult (const std::string& blockIds, const std::string& encodedSignals, bool excludeST, JsonCallback callback,
                                    unsigned first, unsigned count)
{
    const ForLog loggedArguments { blockIds, runtime::decoded (encodedSignals), excludeST ? "excludeST" : "" };
    answer ("yjsd::getResult", loggedArguments, std::move (callback), [=] (Library& library)
    {
        const auto codes = findShares (library, blockIds, encodedSignals, excludeST);

        // A wrong 0 counts as 1, as the unsigned number 0 - 1 would be huge.
        const auto skippedCount = std::max (1u, first) - 1;
        json::Array list;
        for (const auto& code : codes | std::views::drop (skippedCount) | std::views::take (count))
            list.add (json::Object { { "marketCode", code } });
        return listAnswer (list);
    });
}
