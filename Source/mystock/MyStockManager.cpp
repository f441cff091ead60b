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
constexpr int levelsWithWatchLists = account_levels::registered | account_levels::trial | account_levels::paid8 | account_levels::paid16
                                     | account_levels::paid32 | account_levels::paid64 | account_levels::paid128;     // visitors have none
constexpr int widestName = 20;                           // in letters; a Chinese character is as wide as two

// The library keeps a copy of each user's groups on this machine. This is the key of the present user's copy. All visitors share one key.
std::string getLocalKey()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isVisitor = CUserMgr::getInstance()->getUserLevel() == account_levels::visitor;
    if (user == nullptr || isVisitor)
        return " ";
    return user->userName.toStdString();
}

int getWidthInLetters (const juce::String& text)
{
    constexpr juce::juce_wchar firstChineseCharacter = 0x2e80;
    int width = 0;
    for (const auto character : text)
        width += character < firstChineseCharacter ? 1 : 2;
    return width;
}
}

CMyStockMgr::CMyStockMgr()
{
    userEnds = subscribeToUserChange (UserChangeStep::userLeaves, [this] { cloud = nullptr; });
    userBegins = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { reload(); });
    reload();
}

CMyStockMgr::~CMyStockMgr()
{
    cloud = nullptr;                                     // it reports changes to this object
    clearSingletonInstance();
}

juce::StringArray CMyStockMgr::getGroupStocks (const GroupName& name) const
{
    const auto* group = findGroup (groups, name);
    return group != nullptr ? group->codes : juce::StringArray();
}

juce::String CMyStockMgr::getGroupCodes (const GroupName& group) const { return getGroupStocks (group).joinIntoString (","); }

bool CMyStockMgr::isMyStock (const juce::String& code) const { return codesOfAllGroups.contains (code.toUpperCase()); }

bool CMyStockMgr::isInGroup (const juce::String& code, const GroupName& name) const
{
    const auto* group = findGroup (groups, name);
    return group != nullptr && code.isNotEmpty() && group->codes.contains (code, true);
}

// Finds the code that stands `step` places further in the group. The first code follows the last.
juce::String CMyStockMgr::getAdjacentStock (const juce::String& code, const GroupName& group, int step) const
{
    const auto codes = getGroupStocks (group);
    const int position = codes.indexOf (code, true);
    if (position < 0)
        return code;
    return codes[juce::negativeAwareModulo (position + step, codes.size())];
}

// Returns `done` if the present user may change watch lists, or else why he may not.
WatchListResult CMyStockMgr::checkUserRight() const
{
    const int levels = CUserMgr::getInstance()->getUserLevel();                  // each level is a bit
    if (levels == account_levels::visitor)
        return WatchListResult::signInNeeded;
    const bool doAllLevelsAllowWatchLists = (levels & ~levelsWithWatchLists) == 0;
    return doAllLevelsAllowWatchLists ? WatchListResult::done : WatchListResult::notAllowed;
}

// Changes which shares are in one of the user's groups (watch lists), and tells everybody who shows the group. The
// function `editCodes` makes the change in the codes of the shares. It returns `done`, or else why it can't.
WatchListResult CMyStockMgr::changeCodes (const GroupName& name, const std::function<WatchListResult (juce::StringArray&)>& editCodes)
{
    if (const auto userRight = checkUserRight(); userRight != WatchListResult::done)
        return userRight;
    auto* group = findGroup (groups, name);
    if (group == nullptr)
        return WatchListResult::noGroup;

    // `editCodes` works on a copy, so the group stays as it is if the change fails.
    auto codes = group->codes;
    const auto result = editCodes (codes);
    if (result == WatchListResult::done && codes != group->codes)
    {
        group->codes = codes;
        saveAndTell (WatchListChange::changed, group->name);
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
        if (codes.size() + added.size() > maxStocks)
            return WatchListResult::full;
        for (int i = added.size() - 1; i >= 0; --i)      // each code goes to the top, so the last code is added first
            if (added[i].isNotEmpty() && ! codes.contains (added[i], true))
                codes.insert (0, added[i]);
        return WatchListResult::done;
    });
}

// Removes a code from a group. Returns `noGroup` if the group doesn't exist, or doesn't have the code.
WatchListResult CMyStockMgr::removeStock (const juce::String& code, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (! codes.contains (code, true))
            return WatchListResult::noGroup;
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
    return changeCodes (group, [&] (juce::StringArray& codes) { codes = newCodes; return WatchListResult::done; });
}

// Returns `done` if a group can get this name, or else why not. `full` means that the name is too long.
WatchListResult CMyStockMgr::checkGroupName (const GroupName& name) const
{
    if (name.text.isEmpty())
        return WatchListResult::emptyName;
    if (getWidthInLetters (name.text) > widestName)
        return WatchListResult::full;
    return hasGroup (name) ? WatchListResult::present : WatchListResult::done;
}

// A free name for a new group: 新建组1 to 新建组10 in turn. Empty if none of them is free.
juce::String CMyStockMgr::proposeGroupName (const juce::StringArray& otherTakenNames)
{
    for (int tries = 0; tries < maxGroups; ++tries)
    {
        numberInNewGroupName = numberInNewGroupName % maxGroups + 1;
        const auto name = "新建组"_s + juce::String (numberInNewGroupName);
        if (! hasGroup (GroupName (name)) && ! otherTakenNames.contains (name, true))
            return name;
    }
    return {};
}

// Makes a group with a proposed name. Whether the user may have another group is checked first, as each proposal uses up a name.
std::optional<GroupName> CMyStockMgr::createGroup()
{
    if (checkUserRight() != WatchListResult::done || (int) groups.size() >= maxGroups)
        return {};
    const GroupName name (proposeGroupName());
    if (createGroup (name) != WatchListResult::done)
        return {};
    return name;
}

WatchListResult CMyStockMgr::createGroup (const GroupName& name)
{
    if (const auto userRight = checkUserRight(); userRight != WatchListResult::done)
        return userRight;
    if ((int) groups.size() >= maxGroups)
        return WatchListResult::full;
    if (const auto nameResult = checkGroupName (name); nameResult != WatchListResult::done)
        return nameResult;
    groups.push_back ({ name });
    saveAndTell (WatchListChange::created, name);
    return WatchListResult::done;
}

// Deletes a group, which is a list of the user's shares. Returns `done`, or else why that is impossible.
WatchListResult CMyStockMgr::deleteGroup (GroupName name)
{
    if (const auto userRight = checkUserRight(); userRight != WatchListResult::done)
        return userRight;

    // Every user always has the default group.
    if (isDefaultGroup (name.text))
        return WatchListResult::reservedName;
    const auto numDeleted = std::erase_if (groups, [&] (const MyStockGroup& group) { return group.isNamed (name); });
    if (numDeleted == 0)
        return WatchListResult::noGroup;
    saveAndTell (WatchListChange::deleted, name);
    return WatchListResult::done;
}

// Lets pages that know only the old name of a group find its new name.
static void rememberNewName (const juce::String& oldName, const juce::String& newName)
{
    auto& outdatedNames = getWatchLists().replacedNames;
    outdatedNames[oldName] = newName;
    outdatedNames.erase (newName);                       // It may have been the old name of another group.
}

WatchListResult CMyStockMgr::renameGroup (const GroupName& oldName, const GroupName& newName)
{
    if (const auto userRight = checkUserRight(); userRight != WatchListResult::done)
        return userRight;
    if (const auto nameResult = checkGroupName (newName); nameResult != WatchListResult::done)
        return nameResult;
    if (isDefaultGroup (oldName.text))
        return WatchListResult::reservedName;
    auto* group = findGroup (groups, oldName);
    if (group == nullptr)
        return WatchListResult::noGroup;
    const auto exactOldName = group->name;               // oldName may have other capital letters
    group->name = newName;
    rememberNewName (exactOldName.text, newName.text);
    if (cloud != nullptr)
        cloud->userRenamedGroup (exactOldName, newName);
    saveAndTell (WatchListChange::changed, newName, exactOldName);
    return WatchListResult::done;
}

// The user has changed a group: this machine and the server keep that, and everybody who shows groups is told.
void CMyStockMgr::saveAndTell (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    collectCodes();
    saveLocalCopy();
    if (cloud != nullptr)
        cloud->userChangedGroups (groups);
    getWatchLists().changed.call (change, group, previousName);
}

// Lists ask isMyStock for each row, so the codes of all groups are collected once.
void CMyStockMgr::collectCodes()
{
    codesOfAllGroups.clear();
    for (const auto& group : groups)
        for (const auto& code : group.codes)
            codesOfAllGroups.insert (code.toUpperCase());
}

void CMyStockMgr::saveLocalCopy()
{
    v1::QZdata_clearMyStockInfo (localKey);
    for (const auto& group : groups)
    {
        std::vector<v1::ObjInfo> securities;
        for (const auto& code : group.codes)
            securities.push_back ({ .code = code.toStdString() });
        v1::QZdata_putMyStockInfo (localKey, group.name.text.toStdString(), securities);
    }
}

// Loads the watch lists of the user who has just signed in or out.
void CMyStockMgr::reload()
{
    forgetFormerUser();
    loadLocalCopy();
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool hasGroupsOnServer = CUserMgr::getInstance()->isSignedIn() && user != nullptr && user->userId.isNotEmpty();
    if (hasGroupsOnServer)
        connectToServer (user->userId);
    collectCodes();
}

// Ends the connection to the former user's groups on the server, and forgets which of his groups were renamed.
void CMyStockMgr::forgetFormerUser()
{
    cloud = nullptr;
    getWatchLists().replacedNames.clear();

    // New groups get names with a number, such as 新建组2 (new group 2). For the next user, the numbers begin anew.
    numberInNewGroupName = 1;
}

// Keeps the user's watch lists the same on this machine and on the server.
void CMyStockMgr::connectToServer (const juce::String& userId)
{
    cloud = std::make_unique<CloudGroups> (userId, groups, [this] (const auto& newGroups) { applyServerGroups (newGroups); });
    groups = cloud->getGroups();
}

void CMyStockMgr::loadLocalCopy()
{
    localKey = getLocalKey();
    groups = { MyStockGroup { getDefaultGroup() } };     // The default group always exists, even if it isn't stored.
    std::vector<std::string> names;
    v1::QZdata_getMyStockGroups (localKey, names);
    for (const auto& name : names)
        loadGroup (name);                                // adds the group, or fills the default group
}

// Reads a group from the copy on this machine, in which the default group may be called "__default".
void CMyStockMgr::loadGroup (const std::string& storedName)
{
    const bool isDefault = storedName == "__default";
    const auto name = isDefault ? getDefaultGroup() : GroupName (juce::String (storedName));
    if (name.text.isEmpty())
        return;
    if (! hasGroup (name))
        groups.push_back ({ name });
    constexpr int noLimit = std::numeric_limits<int>::max();
    std::vector<v1::ObjInfo> securities;
    v1::QZdata_getMyStockInfoWithName (localKey, storedName, noLimit, securities);
    auto& codes = findGroup (groups, name)->codes;
    codes.clear();
    for (const auto& security : securities)
        if (! security.code.empty())
            codes.add (juce::String (security.code));
}

// The server has sent the user's groups (watch lists), which he may have changed on another device. Takes them over,
// and tells the listeners, such as lists on the screen, what has changed.
void CMyStockMgr::applyServerGroups (std::vector<MyStockGroup> newGroups)
{
    const auto formerGroups = groups;
    groups = newGroups;
    collectCodes();
    saveLocalCopy();

    // By `changedElsewhere`, listeners can tell these changes from those that the user makes in this program.
    const juce::ScopedValueSetter<bool> trueUntilReturn (changedElsewhere, true);

    // Listeners get the present and the former name of a group, which are the same here.
    const auto tell = [] (WatchListChange change, const GroupName& name) { getWatchLists().changed.call (change, name, name); };

    // A listener may change `groups`. So the loops go through copies, which stay the same.
    for (const auto& group : formerGroups)
        if (findGroup (newGroups, group.name) == nullptr)
            tell (WatchListChange::deleted, group.name);
    for (const auto& group : newGroups)
    {
        const auto* formerGroup = findGroup (formerGroups, group.name);
        if (formerGroup == nullptr)
            tell (WatchListChange::created, group.name);
        else if (formerGroup->codes != group.codes)
            tell (WatchListChange::changed, group.name);
    }
}
