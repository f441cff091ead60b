#include "mystock/MyStockManager.h"

#include <dvex/lookups.h>

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "mystock/CloudGroups.h"
#include "shell/framework/PageCommands.h"

JUCE_IMPLEMENT_SINGLETON (CMyStockMgr)

namespace
{
constexpr int visitorLevel = 1, allowedLevels = 254;     // bits: all but visitors
constexpr int widestName = 10;                           // Chinese characters

GroupName defaultGroup() { return GroupName (getMyStockGroupName()); }

std::string copyKeyOfUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr && CUserMgr::getInstance()->getUserLevel() != visitorLevel ? user->userName.toStdString() : " ";
}
}

CMyStockMgr::CMyStockMgr()
{
    userEnds = keepUserChangeCallback (UserChangeStep::endSubscriptions, [this] { cloud = nullptr; });
    userBegins = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { reload(); });
    reload();
}

CMyStockMgr::~CMyStockMgr()
{
    cloud = nullptr;
    clearSingletonInstance();
}

//==============================================================================
const MyStockGroup* CMyStockMgr::find (const GroupName& name) const
{
    const auto found = std::find_if (groups.begin(), groups.end(), [&] (const MyStockGroup& g) { return g.isCalled (name); });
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

juce::String CMyStockMgr::getAdjacentStock (const juce::String& code, const GroupName& group, int step) const
{
    const auto codes = getGroupStocks (group);
    const int position = codes.indexOf (code, true), count = codes.size();
    return position < 0 || std::abs (step) > count ? code : codes[((position + step) % count + count) % count];
}

//==============================================================================
WatchListResult CMyStockMgr::checkUserRight() const
{
    const int level = CUserMgr::getInstance()->getUserLevel();
    if ((level & allowedLevels) == level)
        return WatchListResult::done;
    return level == visitorLevel ? WatchListResult::signInNeeded : WatchListResult::notAllowed;
}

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
        tell (WatchListChange::changed, exactName, exactName);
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

WatchListResult CMyStockMgr::addStocks (const juce::StringArray& added, const GroupName& group)
{
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        if (codes.size() + added.size() > maxStocks)     // codes that are there already count too
            return WatchListResult::full;
        for (int i = added.size(); --i >= 0;)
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
    return changeCodes (group, [&] (juce::StringArray& codes)
    {
        codes = newCodes;
        return WatchListResult::done;
    });
}

//==============================================================================
WatchListResult CMyStockMgr::checkGroupName (const GroupName& name) const
{
    if (name.text.isEmpty())
        return WatchListResult::emptyName;
    int width = 0;                                       // in halves of a Chinese character
    for (auto character = name.text.getCharPointer(); ! character.isEmpty();)
        width += character.getAndAdvance() < 0x2e80 ? 1 : 2;
    if (width > 2 * widestName)
        return WatchListResult::full;                    // the name is too long
    if (hasGroup (name))
        return WatchListResult::present;
    return name.text.equalsIgnoreCase (getMyStockGroupName()) ? WatchListResult::reservedName : WatchListResult::done;
}

juce::String CMyStockMgr::proposeGroupName (const juce::StringArray& taken)
{
    for (int tries = 0; tries <= maxGroups; ++tries)
    {
        lastNumber = lastNumber % maxGroups + 1;
        const auto name = "新建组"_s + juce::String (lastNumber);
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
    tell (WatchListChange::created, name, name);
    return WatchListResult::done;
}

WatchListResult CMyStockMgr::deleteGroup (const GroupName& group)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    if (defaultGroup().text.equalsIgnoreCase (group.text))
        return WatchListResult::reservedName;
    const auto name = group;                             // `group` may lie in the element that is erased
    if (std::erase_if (groups, [&] (const MyStockGroup& g) { return g.isCalled (name); }) == 0)
        return WatchListResult::noGroup;
    tell (WatchListChange::deleted, name, name);
    return WatchListResult::done;
}

WatchListResult CMyStockMgr::renameGroup (const GroupName& oldName, const GroupName& newName)
{
    if (const auto right = checkUserRight(); right != WatchListResult::done)
        return right;
    if (const auto check = checkGroupName (newName); check != WatchListResult::done)
        return check;
    if (defaultGroup().text.equalsIgnoreCase (oldName.text))
        return WatchListResult::reservedName;
    auto* group = find (oldName);
    if (group == nullptr)
        return WatchListResult::noGroup;

    const auto former = group->name;
    group->name = newName;
    auto& newNames = getWatchLists().newNames;
    newNames.erase (newName.text);                       // no circles
    newNames[former.text] = newName.text;
    if (cloud != nullptr)
        cloud->renamed (former, newName);
    tell (WatchListChange::changed, GroupName (newName), former);
    return WatchListResult::done;
}

//==============================================================================
int CMyStockMgr::addCallback (std::function<void (WatchListChange, const GroupName&, const GroupName&)> onChanged)
{
    return getWatchLists().changed.add (std::move (onChanged));
}

void CMyStockMgr::removeCallback (int id) { getWatchLists().changed.remove (id); }

void CMyStockMgr::tell (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    saveLocalCopy();
    if (cloud != nullptr)
        cloud->changed (groups);
    getWatchLists().changed.call (change, group, previousName);
}

void CMyStockMgr::collectCodes()
{
    allCodes.clear();
    for (const auto& group : groups)
        for (const auto& code : group.codes)
            allCodes.insert (code.toUpperCase());
}

void CMyStockMgr::saveLocalCopy()
{
    collectCodes();
    v1::QZdata_clearMyStockInfo (localKey);
    for (const auto& group : groups)
    {
        std::vector<v1::ObjInfo> records (static_cast<size_t> (group.codes.size()));
        for (size_t i = 0; i < records.size(); ++i)
            records[i].code = group.codes[(int) i].toStdString();
        v1::QZdata_putMyStockInfo (localKey, group.name.text.toStdString(), records);
    }
}

void CMyStockMgr::reload()
{
    cloud = nullptr;
    localKey = copyKeyOfUser();
    lastNumber = 1;
    getWatchLists().newNames.clear();
    groups = { { defaultGroup() } };

    std::vector<std::string> names;
    v1::QZdata_getMyStockGroups (localKey, names);
    for (const auto& stored : names)
    {
        const auto name = stored == "__default" ? defaultGroup() : GroupName (juce::String (stored));
        if (name.text.isEmpty())
            continue;
        std::vector<v1::ObjInfo> records;
        v1::QZdata_getMyStockInfoWithName (localKey, stored, std::numeric_limits<int>::max(), records);
        if (! hasGroup (name))
            groups.push_back ({ name });
        auto& codes = find (name)->codes;
        codes.clear();
        for (const auto& record : records)               // also codes that the exchange doesn't know today
            if (! record.code.empty())
                codes.add (juce::String (record.code));
    }

    auto* users = CUserMgr::getInstance();
    if (users->isSignedIn() && users->getCurrentUser() != nullptr && users->getCurrentUser()->userId.isNotEmpty())
        cloud = std::make_unique<CloudGroups> (users->getCurrentUser()->userId, groups,
                                               [this] (const auto& newGroups) { applyServerGroups (newGroups); });
    collectCodes();
}

// Tells each difference once, so that only those who show a changed group do something.
void CMyStockMgr::applyServerGroups (const std::vector<MyStockGroup>& newGroups)
{
    const auto former = std::exchange (groups, newGroups);
    saveLocalCopy();

    const juce::ScopedValueSetter<bool> elsewhere (changedElsewhere, true);
    auto& callbacks = getWatchLists().changed;
    const auto findIn = [] (const std::vector<MyStockGroup>& list, const MyStockGroup& group)
    {
        return std::find_if (list.begin(), list.end(), [&] (const MyStockGroup& g) { return g.isCalled (group.name); });
    };
    const auto current = groups;                         // a listener may change them
    for (const auto& group : former)
        if (findIn (current, group) == current.end())
            callbacks.call (WatchListChange::deleted, group.name, group.name);
    for (const auto& group : current)
    {
        const auto known = findIn (former, group);
        if (known == former.end())
            callbacks.call (WatchListChange::created, group.name, group.name);
        else if (known->codes != group.codes)
            callbacks.call (WatchListChange::changed, group.name, group.name);
    }
}
