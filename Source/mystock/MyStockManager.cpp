#include "mystock/MyStockManager.h"

#include <dvex/lookups.h>

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/AccountLevels.h"
#include "mystock/CloudGroups.h"
#include "shell/framework/PageCommands.h"

JUCE_IMPLEMENT_SINGLETON (CMyStockMgr)

namespace
{
// Visitors have no watch lists of their own.
constexpr int levelsWithWatchLists = account_levels::registered | account_levels::trial | account_levels::paid8 | account_levels::paid16
                                     | account_levels::paid32 | account_levels::paid64 | account_levels::paid128;
constexpr int widestName = 10;                           // Chinese characters

GroupName defaultGroup() { return GroupName (getMyStockGroupName()); }

// Under which the library keeps the copy of the user's groups on this machine. Visitors, and nobody, share one.
std::string getLocalKey()
{
    const std::string sharedKey = " ";
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isVisitor = CUserMgr::getInstance()->getUserLevel() == account_levels::visitor;
    return user != nullptr && ! isVisitor ? user->userName.toStdString() : sharedKey;
}
}

CMyStockMgr::CMyStockMgr()
{
    userEnds = subscribeToUserChange (UserChangeStep::endSubscriptions, [this] { cloud = nullptr; });       // ends the link to the server
    userBegins = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { reload(); });
    reload();
}

CMyStockMgr::~CMyStockMgr()
{
    cloud = nullptr;                                     // it reports changes to this object
    clearSingletonInstance();
}

//==============================================================================
const MyStockGroup* CMyStockMgr::find (const GroupName& name) const
{
    const auto found = std::find_if (groups.begin(), groups.end(), [&] (const MyStockGroup& g) { return g.isNamed (name); });
    return found == groups.end() ? nullptr : &*found;
}

MyStockGroup* CMyStockMgr::find (const GroupName& name) { return const_cast<MyStockGroup*> (std::as_const (*this).find (name)); }

juce::StringArray CMyStockMgr::getGroupStocks (const GroupName& name) const
{
    const auto* group = find (name);
    return group != nullptr ? group->codes : juce::StringArray();
}

juce::String CMyStockMgr::getGroupCodes (const GroupName& group) const { return getGroupStocks (group).joinIntoString (","); }

bool CMyStockMgr::isMyStock (const juce::String& code) const
{
    return allCodes.contains (code.toUpperCase());
}

bool CMyStockMgr::isInGroup (const juce::String& code, const GroupName& name) const
{
    const auto* group = find (name);
    return group != nullptr && code.isNotEmpty() && group->codes.contains (code, true);
}

// The code that stands `step` places behind this one in the group, or before it if `step` is negative. The first code follows the last.
// The code itself is returned if it isn't in the group, or if the step is longer than the group.
juce::String CMyStockMgr::getAdjacentStock (const juce::String& code, const GroupName& group, int step) const
{
    const auto codes = getGroupStocks (group);
    const int position = codes.indexOf (code, true), count = codes.size();
    if (position < 0 || std::abs (step) > count)
        return code;
    return codes[(position + step + count) % count];
}

//==============================================================================
// Whether the present user may change watch lists.
WatchListResult CMyStockMgr::checkUserRight() const
{
    const int level = CUserMgr::getInstance()->getUserLevel();
    if ((level & levelsWithWatchLists) == level)
        return WatchListResult::done;
    return level == account_levels::visitor ? WatchListResult::signInNeeded : WatchListResult::notAllowed;
}

// Changes the codes of a group if the user may do so and the group exists. Everybody who shows the group is told, unless nothing has changed.
WatchListResult CMyStockMgr::changeCodes (const GroupName& name, const std::function<WatchListResult (juce::StringArray&)>& change)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    auto* group = find (name);
    if (group == nullptr)
        return WatchListResult::noGroup;

    auto codes = group->codes;
    const auto result = change (codes);
    if (result == WatchListResult::done && codes != group->codes)
    {
        group->codes = codes;
        const auto exactName = group->name;
        saveAndTell (WatchListChange::changed, exactName, exactName);
    }
    return result;
}

WatchListResult CMyStockMgr::addStock (const juce::String& code, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (codes.contains (code, true))
            return WatchListResult::present;
        if (codes.size() >= maxStocks)
            return WatchListResult::full;
        codes.insert (0, code);
        return WatchListResult::done;
    });
}

// Puts the codes at the top of the group, in their order. If there isn't room for all, none is added.
WatchListResult CMyStockMgr::addStocks (const juce::StringArray& added, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (codes.size() + added.size() > maxStocks)     // also counts codes that are in the group already
            return WatchListResult::full;
        for (int i = added.size(); --i >= 0;)            // from the last to the first, as each goes to the top
            if (added[i].isNotEmpty() && ! codes.contains (added[i], true))
                codes.insert (0, added[i]);
        return WatchListResult::done;
    });
}

WatchListResult CMyStockMgr::removeStock (const juce::String& code, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (! codes.contains (code, true))
            return WatchListResult::noGroup;             // also stands for a group without this code
        codes.removeString (code, true);
        return WatchListResult::done;
    });
}

WatchListResult CMyStockMgr::removeStocks (const juce::StringArray& removed, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        for (const auto& code : removed)
            codes.removeString (code, true);
        return WatchListResult::done;
    });
}

WatchListResult CMyStockMgr::setGroupStocks (const juce::StringArray& newCodes, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        codes = newCodes;
        return WatchListResult::done;
    });
}

//==============================================================================
// Whether a group can get this name.
WatchListResult CMyStockMgr::checkGroupName (const GroupName& name) const
{
    if (name.text.isEmpty())
        return WatchListResult::emptyName;
    constexpr juce::juce_wchar firstWideCharacter = 0x2e80;              // Chinese characters are twice as wide as letters
    int width = 0;                                       // in letters
    for (auto character = name.text.getCharPointer(); ! character.isEmpty();)
        width += character.getAndAdvance() < firstWideCharacter ? 1 : 2;
    if (width > 2 * widestName)
        return WatchListResult::full;                    // the name is too long
    if (hasGroup (name))
        return WatchListResult::present;
    return isDefaultGroup (name.text) ? WatchListResult::reservedName : WatchListResult::done;
}

// A free name for a new group: 新建组1 to 新建组10 in turn. Empty if none of them is free.
juce::String CMyStockMgr::proposeGroupName (const juce::StringArray& taken)
{
    for (int tries = 0; tries <= maxGroups; ++tries)
    {
        lastProposedNumber = lastProposedNumber % maxGroups + 1;
        const auto name = "新建组"_s + juce::String (lastProposedNumber);
        if (! hasGroup (GroupName (name)) && ! taken.contains (name, true))
            return name;
    }
    return {};
}

std::optional<GroupName> CMyStockMgr::createGroup()
{
    if (checkUserRight() != WatchListResult::done || (int) groups.size() >= maxGroups)
        return {};
    const GroupName name (proposeGroupName());
    return createGroup (name) == WatchListResult::done ? std::optional (name) : std::nullopt;
}

WatchListResult CMyStockMgr::createGroup (const GroupName& name)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    if ((int) groups.size() >= maxGroups)
        return WatchListResult::full;
    if (const auto check = checkGroupName (name); check != WatchListResult::done)
        return check;
    groups.push_back ({ name });
    saveAndTell (WatchListChange::created, name, name);
    return WatchListResult::done;
}

WatchListResult CMyStockMgr::deleteGroup (const GroupName& group)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    if (isDefaultGroup (group.text))
        return WatchListResult::reservedName;
    const auto name = group;                             // `group` may lie in the element that is erased
    if (std::erase_if (groups, [&] (const MyStockGroup& g) { return g.isNamed (name); }) == 0)
        return WatchListResult::noGroup;
    saveAndTell (WatchListChange::deleted, name, name);
    return WatchListResult::done;
}

WatchListResult CMyStockMgr::renameGroup (const GroupName& oldName, const GroupName& newName)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    if (const auto check = checkGroupName (newName); check != WatchListResult::done)
        return check;
    if (isDefaultGroup (oldName.text))
        return WatchListResult::reservedName;
    auto* group = find (oldName);
    if (group == nullptr)
        return WatchListResult::noGroup;

    const auto former = group->name;
    group->name = newName;

    // A page that the user left knows the group by its former name, and looks up the new one here. The new name must not lead on to another.
    auto& newNames = getWatchLists().newNames;
    newNames.erase (newName.text);
    newNames[former.text] = newName.text;
    if (cloud != nullptr)
        cloud->renamed (former, newName);
    saveAndTell (WatchListChange::changed, GroupName (newName), former);
    return WatchListResult::done;
}

//==============================================================================
int CMyStockMgr::addCallback (std::function<void (WatchListChange, const GroupName&, const GroupName&)> onChanged)
{
    return getWatchLists().changed.add (std::move (onChanged));
}

void CMyStockMgr::removeCallback (int id) { getWatchLists().changed.remove (id); }

// The user has changed a group: this machine and the server keep that, and everybody who shows groups is told.
void CMyStockMgr::saveAndTell (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    saveLocalCopy();
    if (cloud != nullptr)
        cloud->changed (groups);
    getWatchLists().changed.call (change, group, previousName);
}

// For isMyStock, which lists ask for each row.
void CMyStockMgr::rememberAllCodes()
{
    allCodes.clear();
    for (const auto& group : groups)
        for (const auto& code : group.codes)
            allCodes.insert (code.toUpperCase());
}

void CMyStockMgr::saveLocalCopy()
{
    rememberAllCodes();
    v1::QZdata_clearMyStockInfo (localKey);
    for (const auto& group : groups)
    {
        std::vector<v1::ObjInfo> records (static_cast<size_t> (group.codes.size()));
        for (size_t i = 0; i < records.size(); ++i)
            records[i].code = group.codes[(int) i].toStdString();
        v1::QZdata_putMyStockInfo (localKey, group.name.text.toStdString(), records);
    }
}

// Takes the present user's groups from the copy on this machine. If he is signed in, they are then kept the same as on the server.
void CMyStockMgr::reload()
{
    cloud = nullptr;                                     // ends the connection of the former user
    localKey = getLocalKey();
    lastProposedNumber = 1;
    getWatchLists().newNames.clear();
    loadLocalCopy();

    auto* users = CUserMgr::getInstance();
    if (users->isSignedIn() && users->getCurrentUser() != nullptr && users->getCurrentUser()->userId.isNotEmpty())
        cloud = std::make_unique<CloudGroups> (users->getCurrentUser()->userId, groups,
                                               [this] (const auto& newGroups) { applyServerGroups (newGroups); });
    rememberAllCodes();
}

void CMyStockMgr::loadLocalCopy()
{
    groups = { { defaultGroup() } };
    std::vector<std::string> names;
    v1::QZdata_getMyStockGroups (localKey, names);
    for (const auto& name : names)
        loadGroup (name);
}

// Reads a group from the copy on this machine, where the default group has a name of its own.
void CMyStockMgr::loadGroup (const std::string& storedName)
{
    const auto name = storedName == "__default" ? defaultGroup() : GroupName (juce::String (storedName));
    if (name.text.isEmpty())
        return;
    std::vector<v1::ObjInfo> records;
    v1::QZdata_getMyStockInfoWithName (localKey, storedName, std::numeric_limits<int>::max(), records);
    if (! hasGroup (name))
        groups.push_back ({ name });
    auto& codes = find (name)->codes;
    codes.clear();
    for (const auto& record : records)                   // also codes that the exchange doesn't know today
        if (! record.code.empty())
            codes.add (juce::String (record.code));
}

// The server or another device has changed the user's groups. Listeners are told of each group that was deleted, made or changed.
void CMyStockMgr::applyServerGroups (const std::vector<MyStockGroup>& newGroups)
{
    const auto formerGroups = std::exchange (groups, newGroups);
    saveLocalCopy();

    const juce::ScopedValueSetter<bool> whileListenersAreTold (changedElsewhere, true);
    auto& listeners = getWatchLists().changed;
    const auto findIn = [] (const std::vector<MyStockGroup>& list, const MyStockGroup& group)
    {
        return std::find_if (list.begin(), list.end(), [&] (const MyStockGroup& g) { return g.isNamed (group.name); });
    };
    const auto currentGroups = groups;                   // a copy, as a listener may change the groups
    for (const auto& group : formerGroups)
        if (findIn (currentGroups, group) == currentGroups.end())
            listeners.call (WatchListChange::deleted, group.name, group.name);
    for (const auto& group : currentGroups)
    {
        const auto former = findIn (formerGroups, group);
        if (former == formerGroups.end())
            listeners.call (WatchListChange::created, group.name, group.name);
        else if (former->codes != group.codes)
            listeners.call (WatchListChange::changed, group.name, group.name);
    }
}
