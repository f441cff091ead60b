#include "shell/NavigationData.h"

#include <numeric>

#include "QZ_Common/Files.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Pages.h"

namespace
{
constexpr int maximumColumns = 14;
const char* const growthFunction = "10128";              // 成长, which stands at the top, in no group

struct GroupLimit { ConstantText group; int columns; };
constexpr GroupLimit groupLimits[] { { "看势", 4 }, { "观点", 2 }, { "打榜", 4 }, { "选股", 4 } };

// Two entries share a column of the bar.
int countColumns (const MenuItems& entries)
{
    const auto numShown = static_cast<int> (std::ranges::count (entries, true, &stMenuItem::visible));
    return (numShown + 1) / 2;
}

int countAllColumns (const MenuItems& groups)
{
    return std::accumulate (groups.begin(), groups.end(), 0, [] (int sum, const stMenuItem& group) { return sum + countColumns (group.children); });
}

// How many columns the group may have.
int limitOf (const stMenuItem& group)
{
    constexpr int noLimit = std::numeric_limits<int>::max();
    const auto* limit = findRow (groupLimits, &GroupLimit::group, group.menu_name);
    return limit != nullptr ? limit->columns : noLimit;
}

template <typename Items> auto* findByName (Items& items, const juce::String& name)
{
    const auto found = std::find_if (items.begin(), items.end(), [&] (const stMenuItem& item) { return item.menu_name == name; });
    return found == items.end() ? nullptr : &*found;
}

auto findByFunction (const MenuItems& items, const juce::String& function)
{
    return std::ranges::find (items, function, &stMenuItem::funcid);
}

std::set<juce::String> getFunctionsOfUser()
{
    std::set<juce::String> codes;
    for (const auto& function : Function_Mgr::getInstance()->getFunctions())
        codes.insert (function.code);
    return codes;
}

// Those of the functions that no group has an entry for.
std::set<juce::String> findFunctionsWithoutEntry (const MenuItems& groups, std::set<juce::String> functions)
{
    for (const auto& group : groups)
        for (const auto& entry : group.children)
            functions.erase (entry.funcid);
    return functions;
}

// The navigation as it comes, for users of this level. Each row of the table is a group or page at the top, or an entry of the group before it.
MenuItems buildDefaults (int level)
{
    MenuItems groups;
    for (const auto& row : NavigationPageTable)
    {
        const stMenuItem entry { .funcid = row.id,
                                 .menu_name = row.title,
                                 .page_name = row.page,
                                 .extend = row.address,
                                 .important = row.highlightedLevels,
                                 .eventLevel = row.activity,
                                 .visible = (row.levels & level) == level };
        auto& neighbours = row.group ? groups : groups.back().children;
        neighbours.push_back (entry);
    }
    return groups;
}

// The navigation as the user has arranged it. His file only says which entries he sees, and in which order. Everything else comes from the defaults.
MenuItems mergeSaved (const MenuItems& defaults, const MenuItems& saved)
{
    MenuItems merged;
    for (auto group : defaults)
    {
        const auto* savedGroup = findByName (saved, group.menu_name);
        if (savedGroup == nullptr)
            continue;

        const auto defaultEntries = std::exchange (group.children, {});
        for (const auto& savedEntry : savedGroup->children)
            if (const auto* entry = findByName (defaultEntries, savedEntry.menu_name))
            {
                group.children.push_back (*entry);
                group.children.back().visible = savedEntry.visible;
            }
        merged.push_back (std::move (group));
    }
    return merged;
}

// Hides the first entries of a group that has more columns than it may have.
void hideWhatHasNoRoom (stMenuItem& group)
{
    for (auto& entry : group.children)
    {
        if (countColumns (group.children) <= limitOf (group))
            return;
        entry.visible = false;
    }
}

// Keeps the entries that everybody may use. The others join when the user's rights arrive.
MenuItems keepFreeEntries (MenuItems groups)
{
    const auto needsRight = [] (const stMenuItem& item) { return item.needsRight(); };
    std::erase_if (groups, needsRight);
    for (auto& group : groups)
    {
        std::erase_if (group.children, needsRight);
        hideWhatHasNoRoom (group);
    }
    return groups;
}

// The entries of these functions. Those that the user got as a gift are shown, and come last.
MenuItems findEntries (const MenuItems& groups, const std::set<juce::String>& functions)
{
    MenuItems found;
    for (const auto& group : groups)
        std::ranges::copy_if (group.children, std::back_inserter (found), [&] (const auto& entry) { return functions.count (entry.funcid) > 0; });
    for (auto& entry : found)
        if (Function_Mgr::getInstance()->getFunction (entry.funcid).isGift())
            entry.visible = entry.gifted = true;
    std::ranges::stable_partition (found, [] (const auto& entry) { return ! entry.gifted; });
    return found;
}

// Whether both have the same entries in the same order, and hide the same ones.
bool areArrangedAlike (const MenuItems& left, const MenuItems& right)
{
    return std::equal (left.begin(), left.end(), right.begin(), right.end(), [] (const stMenuItem& a, const stMenuItem& b)
    {
        return a.menu_name == b.menu_name && a.visible == b.visible;
    });
}

// What the user's file keeps of the navigation: the order of the entries, and which of them he sees.
juce::var toJson (const MenuItems& items)
{
    juce::Array<juce::var> array;
    for (const auto& item : items)
    {
        juce::NamedValueSet entry { { "menu_name", item.menu_name }, { "visible", item.visible } };
        if (! item.children.empty())
            entry.set ("child", toJson (item.children));
        array.add (makeObject (entry));
    }
    return array;
}
}

JUCE_IMPLEMENT_SINGLETON (CNavigationData)

CNavigationData::CNavigationData()
{
    // The user has got other rights. The navigation is built from his file again, so that an entry that comes back stands where he had put it.
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        loadMenus (level);
        if (onChanged)
            onChanged();
    });
}

CNavigationData::~CNavigationData() { clearSingletonInstance(); }

// The order and choice of entries that the user has saved. None: he has never changed the navigation, or his file is damaged.
std::optional<MenuItems> CNavigationData::loadSavedNavigation() const
{
    constexpr auto expectedShape = R"({"content":[{"child":[{}]}]})";            // groups with their entries
    const auto json = readJsonFile (file, expectedShape);
    if (! json.isObject() || ! json.hasProperty ("productid"))
        return {};
    return readMenuItems (json["content"]);
}

// Builds the navigation for the current user, who has this level.
void CNavigationData::loadMenus (int userLevel)
{
    level = userLevel;
    file = userFolder().getChildFile ("navigation_menu_vip_6.json");
    defaults = buildDefaults (level);

    const auto saved = loadSavedNavigation();
    current = saved ? mergeSaved (defaults, *saved) : keepFreeEntries (defaults);
    assignMenuIds (current);
    navigationToRestore = current;
    applyFunctionRights();
}

// Writes how the user has arranged the navigation. "productid" is his level.
void CNavigationData::saveMenus()
{
    writeJsonFile (file, makeObject ({ { "productid", level }, { "content", toJson (current) } }), { .nameForUser = "导航菜单"_s });
}

// The group that the entry with this number stands in. An empty one: there is no such entry, or it stands at the top.
stMenuItem CNavigationData::findParentById (int id) const
{
    const auto path = findMenuPath (current, id);        // the entry itself, then its group
    return path.size() > 1 ? path[1] : stMenuItem();
}

// Whether the whole navigation has room for the group as the user wants to change it.
bool CNavigationData::fitsTotalLimit (const stMenuItem& changedGroup) const
{
    auto changed = current;
    if (auto* group = findByName (changed, changedGroup.menu_name))
        group->children = changedGroup.children;
    return countAllColumns (changed) <= maximumColumns;
}

// The user has chosen which entries of a group he sees, and in which order. False: the navigation has no room for so many.
bool CNavigationData::editGroup (const juce::String& groupName, const MenuItems& children)
{
    auto* group = findByName (current, groupName);
    if (group == nullptr)
        return true;                                     // the whole group has gone, and there is nothing to change

    auto edited = *group;
    edited.children.clear();
    for (const auto& child : children)
        if (const auto* entry = findByName (group->children, child.menu_name))   // his rights may have taken the entry away meanwhile
        {
            edited.children.push_back (*entry);
            edited.children.back().visible = child.visible;
        }
    for (const auto& entry : group->children)            // and may have brought new ones, which come last
        if (findByName (children, entry.menu_name) == nullptr)
            edited.children.push_back (entry);

    if (! fitsTotalLimit (edited))
        return false;
    const bool hasChanged = ! areArrangedAlike (edited.children, group->children);
    *group = std::move (edited);
    if (hasChanged)
        saveMenus();
    return true;
}

//======================================================================================================================
// Brings the navigation in step with the functions that the user has a right to.
void CNavigationData::applyFunctionRights()
{
    const auto functions = getFunctionsOfUser();
    const bool haveRightsArrived = ! functions.empty();  // each user has some
    if (! haveRightsArrived)
        return;

    removeEntriesWithoutRight (functions);
    addMissingEntries (functions);
    assignMenuIds (current);
    navigationToRestore = current;
}

// Removes what the user has no right to. If several entries lead to the same function, only the first one stays.
void CNavigationData::removeEntriesWithoutRight (const Functions& functions)
{
    std::erase_if (current, [&] (const stMenuItem& page) { return page.needsRight() && ! functions.contains (page.funcid); });
    Functions seen;
    for (auto& group : current)
        std::erase_if (group.children, [&] (const stMenuItem& entry)
        {
            const bool isFirst = seen.insert (entry.funcid).second;
            return entry.needsRight() && ! (isFirst && functions.contains (entry.funcid));
        });
}

// Adds what the user has a right to, and what isn't in the navigation yet.
void CNavigationData::addMissingEntries (const Functions& functions)
{
    if (functions.contains (growthFunction))
        addGrowthPage();
    const auto hasRoom = getRoomRule();
    for (const auto& entry : findEntries (defaults, findFunctionsWithoutEntry (current, functions)))
        addToItsGroup (entry, hasRoom);
}

// 成长 stands at the top, between the groups. If it isn't there, it gets the place that it has in the defaults.
void CNavigationData::addGrowthPage()
{
    const bool isThere = findByFunction (current, growthFunction) != current.end();
    const auto page = findByFunction (defaults, growthFunction);
    if (isThere || page == defaults.end())
        return;
    const auto position = page - defaults.begin();
    if (position <= std::ssize (current))
        current.insert (current.begin() + position, *page);
}

// The rule by which a group has room for an entry. If the user has arranged the navigation himself, only its whole length is limited.
CNavigationData::RoomRule CNavigationData::getRoomRule() const
{
    if (loadSavedNavigation().has_value())
        return [this] (const stMenuItem& changedGroup) { return fitsTotalLimit (changedGroup); };
    return [] (const stMenuItem& changedGroup) { return countColumns (changedGroup.children) <= limitOf (changedGroup); };
}

// Adds an entry to the group that has it in the defaults.
void CNavigationData::addToItsGroup (const stMenuItem& entry, const RoomRule& hasRoom)
{
    for (auto& group : current)
    {
        const auto* defaultGroup = findByName (defaults, group.menu_name);
        if (defaultGroup != nullptr && findByFunction (defaultGroup->children, entry.funcid) != defaultGroup->children.end())
            return insertEntry (entry, group, hasRoom);
    }
}

// Adds an entry to a group. If there is no room, the last entry that the user could hide himself is hidden for it, or else the new one.
void CNavigationData::insertEntry (const stMenuItem& entry, stMenuItem& group, const RoomRule& hasRoom)
{
    if (findByName (group.children, entry.menu_name) != nullptr)
        return;

    auto changed = group;
    changed.children.push_back (entry);
    const bool isEmpty = countColumns (group.children) == 0;
    if (isEmpty || hasRoom (changed))
    {
        group = std::move (changed);
        return;
    }

    auto hiddenEntry = entry;
    const auto lastToHide = std::find_if (group.children.rbegin(), group.children.rend(),
                                          [] (const stMenuItem& child) { return child.visible && ! child.gifted; });
    if (lastToHide != group.children.rend())
        std::swap (*lastToHide, hiddenEntry);
    hiddenEntry.visible = false;
    group.children.push_back (std::move (hiddenEntry));
}
