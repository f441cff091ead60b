#include "selection/pools/Combinations.h"

#include <dvex/yjsd.h>

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/ProgramReceiver.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Literals.h"

namespace
{
constexpr size_t mostGroups = 11;                        // ready-made ones included

const std::vector<Selector_Group>& getBuiltInGroups()
{
    const auto make = [] (const char* funcId, const juce::String& name, juce::StringArray signals)
    {
        return Selector_Group { .funcId = funcId, .name = name, .conditions = { .ranges = { "qz_1_sec_8" }, .signals = std::move (signals) } };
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

SelectStockChoices readConditions (const juce::var& record)
{
    SelectStockChoices conditions { .ranges = splitNames (readText (record, "bkmc")), .signals = splitNames (readText (record, "tszb")) };
    for (auto& signal : conditions.signals)
        if (signal == "多空资金主力进场"_s)              // its former name
            signal = "多空资金开始进场"_s;
    conditions.includeST = readBool (record, "isST");
    return conditions;
}

std::string encode (const juce::String& text) { return urlEncode (text).toStdString(); }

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
    userCallback = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { followUser(); });
    rightsCallback = Function_Mgr::getInstance()->keepCallback ([this] { changed.call(); });
    followUser();
}

SelectStockGroupMgr::~SelectStockGroupMgr() = default;

void SelectStockGroupMgr::followUser()
{
    const auto id = getPresentUserId();
    if (id == userId)
        return;
    userId = id;
    own.clear();
    list.cancel();
    changes = nullptr;
    if (userId.isNotEmpty())
    {
        const auto user = userId.toStdString();
        changes = std::make_unique<JsonFeed> ([user] (auto callback) { oneKeyCombinations::subscribe (user, std::move (callback)); },
                                              [user] { oneKeyCombinations::unsubscribe (user); });
        changesCallback = changes->keepCallback ([this] (const std::string& json, const std::string&) { readPush (json); });
        renewedCallback = changes->renewed.keep ([this] { list.askAgain(); });
        list.ask ([user] (JsonCallback callback) { oneKeyCombinations::get (user, std::move (callback)); });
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
    groups.insert (groups.end(), own.begin(), own.end());
    return groups;
}

std::optional<Selector_Group> SelectStockGroupMgr::find (const juce::String& entryId) const
{
    for (const auto& group : getGroups())
        if (group.getEntryId() == entryId)
            return group;
    return {};
}

bool SelectStockGroupMgr::isFull() const { return getGroups().size() >= mostGroups; }

GroupNameFault SelectStockGroupMgr::checkName (const juce::String& name) const
{
    if (name.isEmpty())
        return GroupNameFault::empty;
    const auto isAllowed = [] (juce::juce_wchar c)
    {
        return c == '_' || (c < 128 && juce::CharacterFunctions::isLetterOrDigit (c)) || (c >= 0x4e00 && c <= 0x9fa5);
    };
    for (auto character = name.getCharPointer(); ! character.isEmpty();)
        if (! isAllowed (character.getAndAdvance()))
            return GroupNameFault::badCharacters;
    if (name.length() > 12)
        return GroupNameFault::badCharacters;
    for (const auto& groups : { getBuiltInGroups(), own })
        for (const auto& group : groups)
            if (group.name == name)
                return GroupNameFault::taken;
    return GroupNameFault::none;
}

//======================================================================================================================
void SelectStockGroupMgr::readAll (const juce::var& answer)
{
    auto* records = answer.getDynamicObject();
    if (records == nullptr || ! std::ranges::all_of (records->getProperties(), [] (const auto& record) { return record.value.isObject(); }))
        return list.askAgainLater();                     // a refusal, which has a code and a text
    own.clear();
    for (const auto& [key, record] : records->getProperties())
        put (key.toString(), record);
    changed.call();
}

void SelectStockGroupMgr::put (const juce::String& key, const juce::var& record)
{
    Selector_Group group { .key = key, .name = readText (record, "customName"), .conditions = readConditions (record) };
    const auto known = std::ranges::find (own, key, &Selector_Group::key);
    if (known != own.end())
        *known = std::move (group);
    else
        own.push_back (std::move (group));
}

void SelectStockGroupMgr::erase (const juce::String& key)
{
    std::erase_if (own, [&] (const Selector_Group& group) { return group.key == key; });
}

void SelectStockGroupMgr::readPush (const std::string& json)
{
    const auto push = parseNode (json);
    if (push.kind == NodePush::none || ! push.path.contains ("YiJianSanDiao"))
        return;
    const auto key = push.path.fromLastOccurrenceOf ("YiJianSanDiao", false, false).trimCharactersAtStart ("/");
    if (push.kind == NodePush::deleted)
        erase (key);
    else if (const auto& content = push.value; content.isObject() && key.isNotEmpty())
        put (key, content);
    else if (content.isObject())                         // all combinations
        for (const auto& [newKey, record] : content.getDynamicObject()->getProperties())
            put (newKey.toString(), record);
    changed.call();
}

//======================================================================================================================
// The answer to a change: it may come after the user has left, or his page, or after the push that tells of it.
template <typename Apply> JsonCallback SelectStockGroupMgr::answerTo (Finished finished, Apply apply)
{
    return toMessageThread (getProgramReceiver(), [self = juce::WeakReference (this), finished = std::move (finished),
                                                   apply = std::move (apply), user = userId]
        (auto&, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (getPresentUserId() != user)
            return;
        const auto answer = parseJson (json);
        if (status == dvex::getter_indicator::failed || readInt (answer, "code") != 200)
        {
            const auto refusal = readText (answer, "msg");
            return finished (refusal.isNotEmpty() ? refusal : "操作失败，请稍后重试"_s, {});
        }
        if (self == nullptr)
            return;                                      // the next page reads the list anew
        const juce::String entryId = apply (*self, answer);
        self->changed.call();
        if (self != nullptr)
            finished ({}, entryId);
    });
}

void SelectStockGroupMgr::add (const juce::String& name, const SelectStockChoices& conditions, Finished finished)
{
    oneKeyCombinations::add (userId.toStdString(), encode (name), encode (conditions.ranges.joinIntoString (",")),
                             encode (conditions.signals.joinIntoString (",")), conditions.includeST,
                             answerTo (std::move (finished), [name, conditions] (SelectStockGroupMgr& self, const juce::var& answer)
                             {
                                 const Selector_Group group { .key = readText (answer["data"], "key"), .name = name, .conditions = conditions };
                                 self.erase (group.key);
                                 self.own.push_back (group);
                                 return group.getEntryId();
                             }));
}

void SelectStockGroupMgr::rename (const juce::String& key, const juce::String& newName, Finished finished)
{
    const auto group = std::ranges::find (own, key, &Selector_Group::key);
    if (group == own.end())
        return finished ("没有这个组合"_s, {});
    const auto& conditions = group->conditions;
    oneKeyCombinations::rename (userId.toStdString(), key.toStdString(), encode (conditions.ranges.joinIntoString (",")),
                                encode (conditions.signals.joinIntoString (",")), encode (newName), conditions.includeST,
                                answerTo (std::move (finished), [key, newName] (SelectStockGroupMgr& self, const juce::var&)
                                {
                                    for (auto& entry : self.own)
                                        if (entry.key == key)
                                            entry.name = newName;
                                    return juce::String();
                                }));
}

void SelectStockGroupMgr::remove (const juce::String& key, Finished finished)
{
    oneKeyCombinations::remove (userId.toStdString(), key.toStdString(), answerTo (std::move (finished), [key]
        (SelectStockGroupMgr& self, const juce::var&)
    {
        self.erase (key);
        return juce::String();
    }));
}
