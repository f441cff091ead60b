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

// This machine keeps a copy of each user's groups, which are lists of shares. Returns the key under which the copy of
// the present user is stored.
std::string getLocalKey()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isVisitor = CUserMgr::getInstance()->getUserLevel() == account_levels::visitor;

    // Visitors, who have no account, share one key.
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

// Finds the share that stands `step` places behind another one in a group, which is a list of the user's shares. A
// negative step leads to those before it. After the last share, the first one follows again.
juce::String CMyStockMgr::getAdjacentStock (const juce::String& code, const GroupName& group, int step) const
{
    const auto codes = getGroupStocks (group);
    constexpr bool ignoresCase = true;
    const int position = codes.indexOf (code, ignoresCase);

    // A share that isn't in the group has no neighbours there.
    if (position < 0)
        return code;
    return codes[juce::negativeAwareModulo (position + step, codes.size())];
}

// Finds out whether the user may change watch lists: his lists of the shares that he follows. This depends on the level
// of his account. Returns `done` if he may, or else why he may not.
WatchListResult CMyStockMgr::checkUserRight() const
{
    const int level = CUserMgr::getInstance()->getUserLevel();
    if (level == account_levels::visitor)
        return WatchListResult::signInNeeded;

    // Each level is a bit of its own, and levelsWithWatchLists has the bits of all levels that may do so.
    const bool mayChangeWatchLists = (level & ~levelsWithWatchLists) == 0;
    return mayChangeWatchLists ? WatchListResult::done : WatchListResult::notAllowed;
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

// Puts shares at the top of a group, which is a list of the user's shares. If there isn't room for all, none is added.
WatchListResult CMyStockMgr::addStocks (const juce::StringArray& added, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (codes.size() + added.size() > maxStocks)
            return WatchListResult::full;

        // Each code goes to the top, so the last one is added first. Codes that are there already don't move.
        constexpr bool ignoresCase = true;
        for (int i = added.size() - 1; i >= 0; --i)
            if (added[i].isNotEmpty() && ! codes.contains (added[i], ignoresCase))
                codes.insert (0, added[i]);
        return WatchListResult::done;
    });
}

// Removes a share from one of the user's groups, which are lists of shares. Returns `noGroup` if there is no such
// group, or if the share isn't in it.
WatchListResult CMyStockMgr::removeStock (const juce::String& code, const GroupName& group)
{
    // changeCodes passes the group's codes to this function, and stores them if it returns `done`.
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        constexpr bool ignoreCase = true;
        if (! codes.contains (code, ignoreCase))
            return WatchListResult::noGroup;
        codes.removeString (code, ignoreCase);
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

// Returns `done` if the user can give this name to a group, which is a list of his shares, or else why not: `full`
// means that the name is too long, and `present` that a group has it already.
WatchListResult CMyStockMgr::checkGroupName (const GroupName& name) const
{
    if (name.text.isEmpty())
        return WatchListResult::emptyName;
    if (getWidthInLetters (name.text) > widestName)
        return WatchListResult::full;
    return hasGroup (name) ? WatchListResult::present : WatchListResult::done;
}

// Proposes a name for a new group, which is a list of the user's shares: 新建组1 (new group 1) to 新建组10 in turn. The
// result is empty if none of them is free. `otherTakenNames` are names that groups will soon have.
juce::String CMyStockMgr::proposeGroupName (const juce::StringArray& otherTakenNames)
{
    for (int tries = 0; tries < maxGroups; ++tries)
    {
        // The number after 10 is 1.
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

// The user has renamed a group, which is a list of his shares. Some pages may still know only its old name. They find
// the new one in `replacedNames`.
static void rememberNewName (const juce::String& oldName, const juce::String& newName)
{
    auto& outdatedNames = getWatchLists().replacedNames;
    outdatedNames[oldName] = newName;

    // The new name may have been the old name of another group. It is no longer outdated.
    outdatedNames.erase (newName);
}

// Gives a group, which is a list of the user's shares, a new name. Returns `done`, or else why that is impossible.
WatchListResult CMyStockMgr::renameGroup (const GroupName& oldName, const GroupName& newName)
{
    if (const auto userRight = checkUserRight(); userRight != WatchListResult::done)
        return userRight;
    if (const auto nameResult = checkGroupName (newName); nameResult != WatchListResult::done)
        return nameResult;

    // The default group, which every user has, keeps its name.
    if (isDefaultGroup (oldName.text))
        return WatchListResult::reservedName;
    auto* group = findGroup (groups, oldName);
    if (group == nullptr)
        return WatchListResult::noGroup;

    // The group is also found if oldName has other capital letters than its name.
    const auto exactOldName = group->name;
    group->name = newName;
    rememberNewName (exactOldName.text, newName.text);

    // `cloud` keeps the groups on the server. It must know the new name before saveAndTell gives it the changed groups.
    // Otherwise, it would take the group for a new one, and the old one for deleted.
    if (cloud != nullptr)
        cloud->userRenamedGroup (exactOldName, newName);
    saveAndTell (WatchListChange::changed, newName, exactOldName);
    return WatchListResult::done;
}

// Called after the user has changed one of his groups, which are lists of shares. Stores all groups on this machine and
// on the server, and tells every part of the program that shows groups.
void CMyStockMgr::saveAndTell (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    // Lists use these codes to look up quickly whether a share is in any group.
    collectCodes();
    saveLocalCopy();

    // Only users who have signed in have their groups on the server, too.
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

// Loads the groups of the present user, which are his lists of shares, after somebody has signed in or out.
void CMyStockMgr::reload()
{
    forgetFormerUser();

    // The copy on this machine is there at once. If the user has an account, the groups on the server follow later.
    loadLocalCopy();
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool hasGroupsOnServer = CUserMgr::getInstance()->isSignedIn() && user != nullptr && user->userId.isNotEmpty();
    if (hasGroupsOnServer)
        connectToServer (user->userId);

    // The codes of all groups together make it fast to find out whether a share is in any group.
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

// Loads the user's groups, which are lists of shares, from the copy on this machine.
void CMyStockMgr::loadLocalCopy()
{
    localKey = getLocalKey();

    // Every user has the default group, even if it isn't stored.
    groups = { MyStockGroup { getDefaultGroup() } };
    std::vector<std::string> names;
    v1::QZdata_getMyStockGroups (localKey, names);

    // loadGroup adds a group with its shares. The default group is there already, and only gets its shares.
    for (const auto& name : names)
        loadGroup (name);
}

// Reads one of the user's groups, which are lists of shares, from the copy that is stored on this machine.
void CMyStockMgr::loadGroup (const std::string& storedName)
{
    // The default group may be stored under a name of its own.
    const bool isDefault = storedName == "__default";
    const auto name = isDefault ? getDefaultGroup() : GroupName (juce::String (storedName));
    if (name.text.isEmpty())
        return;

    // The default group is there from the beginning, and is only filled.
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
