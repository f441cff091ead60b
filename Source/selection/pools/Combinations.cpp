#include "selection/pools/Combinations.h"

#include <dvex/yjsd.h>

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Blocks.h"
#include "constants/Literals.h"
#include "widgets/Callback.h"

namespace
{
constexpr size_t mostCombinations = 11;                  // built-in ones included
constexpr int longestName = 12;

// The built-in combinations. A share meets a combination if it shows all of the signals. `funcId` is the right that the user needs for it.
const std::vector<Combination>& getBuiltInCombinations()
{
    static const juce::StringArray allShares { juce::String (AllSharesBlock) };
    static const std::vector<Combination> combinations {
        { .funcId = "20046", .name = "蓝变粉"_s, .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s } } },
        { .funcId = "20047", .name = "二合一"_s, .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s, "操盘提醒站上中轨"_s } } },
        { .funcId = "20048", .name = "主升浪"_s,
          .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s, "操盘提醒站上中轨"_s, "底部出击吸筹完毕"_s } } },
        { .funcId = "20049", .name = "一箭三雕"_s,
          .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s, "操盘提醒站上中轨"_s, "多空资金开始进场"_s } } },
        { .funcId = "20050", .name = "蓝粉买点"_s,
          .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s, "多空资金开始进场"_s, "底部出击吸筹完毕"_s } } },
        { .funcId = "20051", .name = "短中结合"_s, .conditions = { .ranges = allShares, .signals = { "orva蓝变粉"_s, "中期彩带蓝变粉"_s } } },
    };
    return combinations;
}

juce::StringArray splitNames (const juce::String& text)
{
    auto names = juce::StringArray::fromTokens (text, ",", {});
    names.removeEmptyStrings();
    return names;
}

// Reads a combination that the server has kept for the user. "bkmc" are the sectors to search, "tszb" the signals that a share must show.
Combination readCombination (const juce::String& key, const juce::var& record)
{
    auto signals = splitNames (readText (record, "tszb"));
    const auto formerName = "多空资金主力进场"_s, presentName = "多空资金开始进场"_s;     // The signal was renamed.
    for (auto& signal : signals)
        if (signal == formerName)
            signal = presentName;
    return { .key = key, .name = readText (record, "customName"),
             .conditions = { .ranges = splitNames (readText (record, "bkmc")), .signals = signals, .includeST = readBool (record, "isST") } };
}

// Reads an object whose members are combinations. Each member has the combination's key as its name.
std::vector<Combination> readCombinations (const juce::var& records)
{
    std::vector<Combination> combinations;
    if (auto* object = records.getDynamicObject())
        for (const auto& [key, record] : object->getProperties())
            combinations.push_back (readCombination (key.toString(), record));
    return combinations;
}

// The server wants a list of names as it stands in a web address.
std::string encodeList (const juce::StringArray& names) { return urlEncodeToStd (names.joinIntoString (",")); }

// The name of a combination may have Latin letters, digits, Chinese characters and underscores.
bool isAllowedInName (juce::juce_wchar character)
{
    const bool isLatinLetterOrDigit = character < 128 && juce::CharacterFunctions::isLetterOrDigit (character);
    const bool isChinese = character >= 0x4e00 && character <= 0x9fa5;
    return isLatinLetterOrDigit || isChinese || character == '_';
}

// What the user is told when the server has refused a change.
juce::String readReason (const juce::var& answer)
{
    const auto reason = readText (answer, "msg");
    return reason.isNotEmpty() ? reason : "操作失败，请稍后重试"_s;
}
}

bool Selector_Group::hasConditions (const SelectStockChoices& others) const
{
    const auto inAnyOrder = [] (const juce::StringArray& texts) { return std::multiset<juce::String> (texts.begin(), texts.end()); };
    return inAnyOrder (conditions.ranges) == inAnyOrder (others.ranges) && inAnyOrder (conditions.signals) == inAnyOrder (others.signals)
           && conditions.includeST == others.includeST;
}

// Returns the combinations of search conditions. All pages share them, as a second subscription for the same user would
// replace the first. They are loaded for the first page, and dropped with the last.
std::shared_ptr<SelectStockGroupMgr> SelectStockGroupMgr::getShared()
{
    static std::weak_ptr<SelectStockGroupMgr> combinationsInUse;
    auto combinations = combinationsInUse.lock();
    if (combinations == nullptr)
    {
        combinations.reset (new SelectStockGroupMgr);
        combinationsInUse = combinations;
    }
    return combinations;
}

// Creates the store of combinations. A combination is a search for shares that the user can repeat. Some come with the
// program. Those that he has saved himself are loaded now, and again whenever another user signs in.
SelectStockGroupMgr::SelectStockGroupMgr()
{
    userCallback = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { loadCombinationsOfUser(); });

    // The user's rights decide which of the built-in combinations are listed.
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this] { listChanged.call(); });

    loadCombinationsOfUser();
}

// A combination is a search for shares that the user has saved at the server. If another user has signed in, this drops
// the combinations of the former user, and loads those of the new one.
void SelectStockGroupMgr::loadCombinationsOfUser()
{
    const auto presentUserId = CUserMgr::getInstance()->getUserId();
    if (presentUserId == userId)
        return;

    // Drops the combinations of the former user, also those that the server is just sending, and the news about them.
    userId = presentUserId;
    ownCombinations.clear();
    combinationsLoader.cancel();
    feedOfChanges = nullptr;

    // The id is empty if nobody is signed in.
    if (userId.isNotEmpty())
        followServer();
    listChanged.call();
}

// The feed through which the server tells each change of a user's combinations.
static std::unique_ptr<JsonFeed> createFeedOfChanges (const std::string& user)
{
    return std::make_unique<JsonFeed> ([user] (JsonFeed::Callback callback) { oneKeyCombinations::subscribe (user, std::move (callback)); },
                                       [user] { oneKeyCombinations::unsubscribe (user); });
}

// Loads the searches for shares that the user has saved at the server, his combinations. From now on, the server also
// tells of each change, even if he makes it on another machine.
void SelectStockGroupMgr::followServer()
{
    const auto user = userId.toStdString();
    feedOfChanges = createFeedOfChanges (user);
    changesCallback = feedOfChanges->subscribe ([this] (const std::string& json, const std::string&) { takeServerChange (json); });

    // After an interruption, changes may have been missed: all combinations are loaded again.
    resumptionCallback = feedOfChanges->resumed.subscribe ([this] { reload(); });

    // Loads all combinations now. combinationsLoader passes the answer to takeAllCombinations(). The loader keeps this
    // function, to send the same request again after a failure or in reload().
    combinationsLoader.ask ([user] (JsonCallback onAnswer) { oneKeyCombinations::get (user, std::move (onAnswer)); });
}

// The combinations that the user may see.
std::vector<Combination> SelectStockGroupMgr::getGroups() const
{
    std::vector<Combination> combinations;
    for (const auto& combination : getBuiltInCombinations())
        if (Function_Mgr::getInstance()->checkPermission (combination.funcId) != FunctionRight::notListed)
            combinations.push_back (combination);
    combinations.insert (combinations.end(), ownCombinations.begin(), ownCombinations.end());
    return combinations;
}

std::optional<Combination> SelectStockGroupMgr::find (const juce::String& entryId) const
{
    for (const auto& combination : getGroups())
        if (combination.getEntryId() == entryId)
            return combination;
    return {};
}

bool SelectStockGroupMgr::isLimitReached() const { return getGroups().size() >= mostCombinations; }

// What is wrong with a name that the user has typed for a combination.
GroupNameFault SelectStockGroupMgr::checkName (const juce::String& name) const
{
    if (name.isEmpty())
        return GroupNameFault::empty;
    if (name.length() > longestName)
        return GroupNameFault::badFormat;
    for (const auto character : name)
        if (! isAllowedInName (character))
            return GroupNameFault::badFormat;
    for (const auto& combinations : { getBuiltInCombinations(), ownCombinations })
        for (const auto& combination : combinations)
            if (combination.name == name)
                return GroupNameFault::taken;
    return GroupNameFault::none;
}

// Shows the combinations that the server has sent, or asks again later if it has refused.
void SelectStockGroupMgr::takeAllCombinations (const juce::var& answer)
{
    const auto isCombination = [] (const auto& member) { return member.value.isObject(); };
    auto* object = answer.getDynamicObject();
    const bool isRefusal = object == nullptr || ! std::ranges::all_of (object->getProperties(), isCombination);
    if (isRefusal)
        return combinationsLoader.askAgainLater();

    ownCombinations = readCombinations (answer);
    listChanged.call();
}

void SelectStockGroupMgr::addOrReplace (const Combination& combination)
{
    const auto existing = std::ranges::find (ownCombinations, combination.key, &Combination::key);
    if (existing != ownCombinations.end())
        *existing = combination;
    else
        ownCombinations.push_back (combination);
}

void SelectStockGroupMgr::removeFromList (const juce::String& key)
{
    std::erase_if (ownCombinations, [&] (const Combination& combination) { return combination.key == key; });
}

// The server tells that the user has changed his combinations, the searches for shares that he has saved. He may have
// done so on another machine, so the list here is changed in the same way.
void SelectStockGroupMgr::takeServerChange (const std::string& json)
{
    // The server keeps the combinations in this folder. Messages about other folders don't matter here.
    const juce::String folderOfCombinations ("YiJianSanDiao");
    const auto change = parsePush (json);
    if (! change.path.contains (folderOfCombinations))
        return;

    // A path such as "YiJianSanDiao/17" is about the combination with the key 17. If the path ends with the folder, the
    // message contains several combinations, each with its key.
    const auto key = change.path.fromLastOccurrenceOf (folderOfCombinations, false, false).trimCharactersAtStart ("/");
    const bool hasSeveralCombinations = key.isEmpty();

    // With an empty key, removeFromList() removes nothing.
    if (change.kind == NodePush::deleted)
        removeFromList (key);
    else if (hasSeveralCombinations)
        for (const auto& combination : readCombinations (change.value))
            addOrReplace (combination);
    else if (change.value.isObject())
        addOrReplace (readCombination (key, change.value));

    listChanged.call();
}

// When the user changes his list of saved searches, the server is asked first. Returns a function that takes the
// server's answer: it calls `changeList` if the server has accepted the change, or else `onRefused`.
JsonCallback SelectStockGroupMgr::changeWhenAccepted (std::function<void (const juce::var& answer)> changeList, OnRefused onRefused)
{
    const auto takeAnswer = [self = juce::WeakReference (this), userWhoAsked = userId, changeList, onRefused] (auto& json, auto&, auto status)
    {
        // If another user has signed in since, the answer doesn't concern him.
        if (CUserMgr::getInstance()->getUserId() != userWhoAsked)
            return;

        // The user may have closed all pages with the list by now. Then `self` is null, and there is no list to change.
        // But he still learns that the server has refused his change.
        const auto answer = parseJson (json);
        if (! isAccepted (answer, status))
            runCallback (onRefused, readReason (answer));
        else if (self != nullptr)
            changeList (answer);
    };

    // The answer arrives on another thread, but only the message thread may change what is on the screen.
    return toMessageThread (takeAnswer);
}

// Stores a new combination of conditions at the server. When the server has accepted it, it is added to the list here.
void SelectStockGroupMgr::add (const juce::String& name, const SelectStockChoices& conditions, OnSaved onSaved, OnRefused onRefused)
{
    const auto addToList = [this, name, conditions, onSaved] (const juce::var& answer)
    {
        const auto keyFromServer = readText (answer["data"], "key");
        const Combination combination { .key = keyFromServer, .name = name, .conditions = conditions };
        addOrReplace (combination);
        listChanged.call();
        runCallback (onSaved, combination.getEntryId());
    };
    oneKeyCombinations::add (userId.toStdString(), urlEncodeToStd (name), encodeList (conditions.ranges), encodeList (conditions.signals),
                             conditions.includeST, changeWhenAccepted (addToList, onRefused));
}

// Renames a combination, a search for shares that the user has saved. The server is asked first. When it has accepted
// the new name, the list here gets it, too.
void SelectStockGroupMgr::rename (const juce::String& key, const juce::String& newName, OnRefused onRefused)
{
    // The user may have deleted the combination on another machine. Then he is told that it doesn't exist.
    const auto combination = std::ranges::find (ownCombinations, key, &Combination::key);
    if (combination == ownCombinations.end())
        return onRefused ("没有这个组合"_s);

    // By the time of the answer, the list may have changed, so the combination is looked for again.
    const auto renameInList = [this, key, newName] (const juce::var&)
    {
        for (auto& own : ownCombinations)
            if (own.key == key)
                own.name = newName;
        listChanged.call();
    };

    // The server wants the conditions together with the new name.
    const auto& conditions = combination->conditions;
    oneKeyCombinations::rename (userId.toStdString(), key.toStdString(), encodeList (conditions.ranges), encodeList (conditions.signals),
                                urlEncodeToStd (newName), conditions.includeST, changeWhenAccepted (renameInList, onRefused));
}

// Removes a combination at the server. When the server has accepted this, it is removed from the list here.
void SelectStockGroupMgr::remove (const juce::String& key, std::function<void()> onRemoved, OnRefused onRefused)
{
    const auto removeFromListHere = [this, key, onRemoved] (const juce::var&)
    {
        removeFromList (key);
        listChanged.call();
        runCallback (onRemoved);
    };
    oneKeyCombinations::remove (userId.toStdString(), key.toStdString(), changeWhenAccepted (removeFromListHere, onRefused));
}
