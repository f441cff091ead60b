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

namespace
{
constexpr size_t mostGroups = 11;                        // ready-made ones included
constexpr int longestName = 12;
const juce::String noRefusal, noNewEntry;

// The ready-made combinations. Each looks for shares that show all of its signals, and needs the right to its function.
const std::vector<Selector_Group>& getBuiltInGroups()
{
    const auto make = [] (const char* funcId, const juce::String& name, juce::StringArray signals)
    {
        return Selector_Group { .funcId = funcId, .name = name, .conditions = { .ranges = { AllSharesBlock }, .signals = std::move (signals) } };
    };
    const auto turnsPink = "orva蓝变粉"_s, aboveMiddle = "操盘提醒站上中轨"_s, gathered = "底部出击吸筹完毕"_s, fundsEnter = "多空资金开始进场"_s;
    static const std::vector<Selector_Group> groups {
        make ("20046", "蓝变粉"_s, { turnsPink }),
        make ("20047", "二合一"_s, { turnsPink, aboveMiddle }),
        make ("20048", "主升浪"_s, { turnsPink, aboveMiddle, gathered }),
        make ("20049", "一箭三雕"_s, { turnsPink, aboveMiddle, fundsEnter }),
        make ("20050", "蓝粉买点"_s, { turnsPink, fundsEnter, gathered }),
        make ("20051", "短中结合"_s, { turnsPink, "中期彩带蓝变粉"_s }),
    };
    return groups;
}

juce::StringArray sorted (juce::StringArray texts)
{
    texts.sort (false);
    return texts;
}

juce::StringArray splitNames (const juce::String& text)
{
    auto names = juce::StringArray::fromTokens (text, ",", {});
    names.removeEmptyStrings();
    return names;
}

// The server's names: "bkmc" are the sectors to search, "tszb" the signals.
SelectStockChoices readConditions (const juce::var& record)
{
    SelectStockChoices conditions { .ranges = splitNames (readText (record, "bkmc")), .signals = splitNames (readText (record, "tszb")) };
    for (auto& signal : conditions.signals)
        if (signal == "多空资金主力进场"_s)              // the former name of this signal
            signal = "多空资金开始进场"_s;
    conditions.includeST = readBool (record, "isST");
    return conditions;
}

// The server wants names and lists of names as they stand in a web address.
std::string encode (const juce::String& text) { return urlEncode (text).toStdString(); }

bool isAllowedInName (juce::juce_wchar character)
{
    const bool isLatinLetterOrDigit = character < 128 && juce::CharacterFunctions::isLetterOrDigit (character);
    const bool isChinese = character >= 0x4e00 && character <= 0x9fa5;
    return isLatinLetterOrDigit || isChinese || character == '_';
}

// Empty while nobody is logged in.
juce::String getPresentUserId()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userId : juce::String();
}
}

bool Selector_Group::hasConditions (const SelectStockChoices& others) const
{
    return sorted (conditions.ranges) == sorted (others.ranges) && sorted (conditions.signals) == sorted (others.signals)
           && conditions.includeST == others.includeST;
}

//======================================================================================================================
std::shared_ptr<SelectStockGroupMgr> SelectStockGroupMgr::getShared()
{
    static std::weak_ptr<SelectStockGroupMgr> shared;
    auto manager = shared.lock();
    if (manager == nullptr)
        shared = manager = std::shared_ptr<SelectStockGroupMgr> (new SelectStockGroupMgr);
    return manager;
}

SelectStockGroupMgr::SelectStockGroupMgr()
{
    userCallback = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { loadCombinationsOfUser(); });
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this] { changed.call(); });
    loadCombinationsOfUser();
}

SelectStockGroupMgr::~SelectStockGroupMgr() = default;

// Drops the combinations of the former user and asks the server for those of the present one. Nothing happens while he is the same.
void SelectStockGroupMgr::loadCombinationsOfUser()
{
    const auto presentUserId = getPresentUserId();
    if (presentUserId == userId)
        return;

    userId = presentUserId;
    ownCombinations.clear();
    combinationsQuestion.cancel();
    serverChanges = nullptr;

    if (userId.isNotEmpty())
    {
        const auto user = userId.toStdString();
        serverChanges = std::make_unique<JsonFeed> ([user] (auto callback) { oneKeyCombinations::subscribe (user, std::move (callback)); },
                                              [user] { oneKeyCombinations::unsubscribe (user); });
        changesCallback = serverChanges->subscribe ([this] (const std::string& json, const std::string&) { takeServerChange (json); });
        resumptions = serverChanges->resumed.subscribe ([this] { combinationsQuestion.askAgain(); });
        combinationsQuestion.ask ([user] (JsonCallback callback) { oneKeyCombinations::get (user, std::move (callback)); });
    }
    changed.call();
}

//======================================================================================================================
std::vector<Selector_Group> SelectStockGroupMgr::getGroups() const
{
    std::vector<Selector_Group> groups;
    for (const auto& group : getBuiltInGroups())
        if (Function_Mgr::getInstance()->checkPermission (group.funcId) != FunctionRight::notListed)
            groups.push_back (group);
    groups.insert (groups.end(), ownCombinations.begin(), ownCombinations.end());
    return groups;
}

std::optional<Selector_Group> SelectStockGroupMgr::find (const juce::String& entryId) const
{
    for (const auto& group : getGroups())
        if (group.getEntryId() == entryId)
            return group;
    return {};
}

// Whether the user can't save another combination.
bool SelectStockGroupMgr::isLimitReached() const { return getGroups().size() >= mostGroups; }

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
    for (const auto& groups : { getBuiltInGroups(), ownCombinations })
        for (const auto& group : groups)
            if (group.name == name)
                return GroupNameFault::taken;
    return GroupNameFault::none;
}

//======================================================================================================================
// The server's answer with all combinations of the user, by their keys.
void SelectStockGroupMgr::takeAllCombinations (const juce::var& answer)
{
    // The server refuses with an object, too: its members are a code and a text.
    auto* records = answer.getDynamicObject();
    if (records == nullptr || ! std::ranges::all_of (records->getProperties(), [] (const auto& record) { return record.value.isObject(); }))
        return combinationsQuestion.askAgainLater();
    ownCombinations.clear();
    for (const auto& [key, record] : records->getProperties())
        addOrReplace (key.toString(), record);
    changed.call();
}

void SelectStockGroupMgr::addOrReplace (const juce::String& key, const juce::var& record)
{
    Selector_Group group { .key = key, .name = readText (record, "customName"), .conditions = readConditions (record) };
    const auto existing = std::ranges::find (ownCombinations, key, &Selector_Group::key);
    if (existing != ownCombinations.end())
        *existing = std::move (group);
    else
        ownCombinations.push_back (std::move (group));
}

void SelectStockGroupMgr::removeFromList (const juce::String& key)
{
    std::erase_if (ownCombinations, [&] (const Selector_Group& group) { return group.key == key; });
}

// The server tells that combinations of the user were added, changed or deleted, here or on another machine. The path of the
// message ends with the combination's key; without a key the message has all combinations.
void SelectStockGroupMgr::takeServerChange (const std::string& json)
{
    const auto push = parsePush (json);
    if (push.kind == NodePush::none || ! push.path.contains ("YiJianSanDiao"))
        return;

    const auto key = push.path.fromLastOccurrenceOf ("YiJianSanDiao", false, false).trimCharactersAtStart ("/");
    if (push.kind == NodePush::deleted)
        removeFromList (key);
    else if (push.value.isObject() && key.isNotEmpty())
        addOrReplace (key, push.value);
    else if (push.value.isObject())
        for (const auto& [newKey, record] : push.value.getDynamicObject()->getProperties())
            addOrReplace (newKey.toString(), record);

    changed.call();
}

//======================================================================================================================
// A callback for the server's answer to a change of the user's combinations. If the server accepts the change, `changeList` makes it
// in the list here, too, and returns the entry of a new combination. If the server refuses, `finished` gets the reason.
template <typename ChangeList> JsonCallback SelectStockGroupMgr::changeWhenAccepted (Finished finished, ChangeList changeList)
{
    return toMessageThread (getProgramReceiver(), [self = juce::WeakReference (this), finished = std::move (finished),
                                                   changeList = std::move (changeList), userWhoAsked = userId]
        (auto&, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (getPresentUserId() != userWhoAsked)
            return;

        const auto answer = parseJson (json);
        const bool isAccepted = status != dvex::getter_indicator::failed && readInt (answer, "code") == 200;
        if (! isAccepted)
        {
            const auto refusal = readText (answer, "msg");
            return finished (refusal.isNotEmpty() ? refusal : "操作失败，请稍后重试"_s, {});
        }

        // Without an open page there is no list to change: the next page asks the server for it.
        if (self == nullptr)
            return;
        const juce::String newEntryId = changeList (*self, answer);
        self->changed.call();
        if (self != nullptr)
            finished (noRefusal, newEntryId);
    });
}

void SelectStockGroupMgr::add (const juce::String& name, const SelectStockChoices& conditions, Finished finished)
{
    oneKeyCombinations::add (userId.toStdString(), encode (name), encode (conditions.ranges.joinIntoString (",")),
                             encode (conditions.signals.joinIntoString (",")), conditions.includeST,
                             changeWhenAccepted (std::move (finished), [name, conditions] (SelectStockGroupMgr& self, const juce::var& answer)
                             {
                                 const Selector_Group group { .key = readText (answer["data"], "key"), .name = name, .conditions = conditions };
                                 self.removeFromList (group.key);    // the server may have told of the new combination already
                                 self.ownCombinations.push_back (group);
                                 return group.getEntryId();
                             }));
}

void SelectStockGroupMgr::rename (const juce::String& key, const juce::String& newName, Finished finished)
{
    const auto group = std::ranges::find (ownCombinations, key, &Selector_Group::key);
    if (group == ownCombinations.end())
        return finished ("没有这个组合"_s, {});
    const auto& conditions = group->conditions;
    oneKeyCombinations::rename (userId.toStdString(), key.toStdString(), encode (conditions.ranges.joinIntoString (",")),
                                encode (conditions.signals.joinIntoString (",")), encode (newName), conditions.includeST,
                                changeWhenAccepted (std::move (finished), [key, newName] (SelectStockGroupMgr& self, const juce::var&)
                                {
                                    for (auto& entry : self.ownCombinations)
                                        if (entry.key == key)
                                            entry.name = newName;
                                    return noNewEntry;
                                }));
}

void SelectStockGroupMgr::remove (const juce::String& key, Finished finished)
{
    oneKeyCombinations::remove (userId.toStdString(), key.toStdString(), changeWhenAccepted (std::move (finished), [key]
        (SelectStockGroupMgr& self, const juce::var&)
    {
        self.removeFromList (key);
        return noNewEntry;
    }));
}
