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
const char* const growthFunction = "10128";              // a page of its own at the top

struct GroupLimit { ConstantText group; int columns; };
constexpr GroupLimit groupLimits[] { { "看势", 4 }, { "观点", 2 }, { "打榜", 4 }, { "选股", 4 } };

// Two entries share a column.
int columnsOf (int shownEntries) { return (shownEntries + 1) / 2; }

int countColumns (const MenuItems& entries)
{
    return columnsOf (static_cast<int> (std::ranges::count (entries, true, &stMenuItem::visible)));
}

int countAllColumns (const MenuItems& groups)
{
    return std::accumulate (groups.begin(), groups.end(), 0, [] (int sum, const stMenuItem& group) { return sum + countColumns (group.children); });
}

int limitOf (const stMenuItem& group)
{
    const auto* limit = findRow (groupLimits, &GroupLimit::group, group.menu_name);
    return limit != nullptr ? limit->columns : std::numeric_limits<int>::max();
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

std::set<juce::String> findFunctionsWithoutEntry (const MenuItems& groups, std::set<juce::String> functions)
{
    for (const auto& group : groups)
        for (const auto& entry : group.children)
            functions.erase (entry.funcid);
    return functions;
}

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
        (row.group ? groups : groups.back().children).push_back (entry);
    }
    return groups;
}

// The saved file holds order and visibility; everything else comes from the defaults.
MenuItems mergeSaved (const MenuItems& defaults, const MenuItems& saved)
{
    MenuItems merged;
    for (auto group : defaults)
    {
        const auto* savedGroup = findByName (saved, group.menu_name);
        if (savedGroup == nullptr)
            continue;

        const auto known = std::exchange (group.children, {});
        for (const auto& savedEntry : savedGroup->children)
            if (const auto* entry = findByName (known, savedEntry.menu_name))
            {
                group.children.push_back (*entry);
                group.children.back().visible = savedEntry.visible;
            }
        merged.push_back (std::move (group));
    }
    return merged;
}

// What needs no right; the other entries join when the rights arrive.
MenuItems keepFreeEntries (MenuItems groups)
{
    const auto needsRight = [] (const stMenuItem& item) { return item.needsRight(); };
    std::erase_if (groups, needsRight);
    for (auto& group : groups)
    {
        std::erase_if (group.children, needsRight);
        int shown = 0;
        for (auto entry = group.children.rbegin(); entry != group.children.rend(); ++entry)      // of too many, the last ones stay
            if (entry->visible && columnsOf (++shown) > limitOf (group))
                entry->visible = false;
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

bool areSame (const MenuItems& left, const MenuItems& right)
{
    return std::equal (left.begin(), left.end(), right.begin(), right.end(), [] (const stMenuItem& a, const stMenuItem& b)
    {
        return a.menu_name == b.menu_name && a.visible == b.visible && areSame (a.children, b.children);
    });
}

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
    rightsCallback = Function_Mgr::getInstance()->keepCallback ([this]
    {
        if (areSame (stored, current))
            loadMenus (level);                           // an entry that comes back stands where the user had put it
        else
            applyFunctionRights();
        if (onChanged)
            onChanged();
    });
}

CNavigationData::~CNavigationData()
{
    clearSingletonInstance();
}

std::optional<MenuItems> CNavigationData::loadSavedNavigation() const
{
    const auto json = readJsonFile (file, R"({"content":[{"child":[{}]}]})");
    if (! json.isObject() || ! json.hasProperty ("productid"))
        return {};
    return readMenuItems (json["content"]);
}

void CNavigationData::loadMenus (int userLevel)
{
    level = userLevel;
    file = userFolder().getChildFile ("navigation_menu_vip_6.json");
    defaults = buildDefaults (level);

    const auto saved = loadSavedNavigation();
    current = saved ? mergeSaved (defaults, *saved) : keepFreeEntries (defaults);
    assignMenuIds (current);
    baseline = stored = current;
    applyFunctionRights();
}

void CNavigationData::saveMenus()
{
    if (file == juce::File() || areSame (stored, current))
        return;
    stored = current;
    writeJsonFile (file, makeObject ({ { "productid", level }, { "content", toJson (current) } }), { .nameForUser = "导航菜单"_s });
}

stMenuItem CNavigationData::findParentById (int id) const
{
    const auto path = findMenuPath (current, id);
    return path.size() > 1 ? path[1] : stMenuItem();
}

bool CNavigationData::fitsTotalLimit (const stMenuItem& changedGroup) const
{
    auto changed = current;
    if (auto* group = findByName (changed, changedGroup.menu_name))
        group->children = changedGroup.children;
    return countAllColumns (changed) <= maximumColumns;
}

bool CNavigationData::editGroup (const juce::String& groupName, const MenuItems& children)
{
    auto* group = findByName (current, groupName);
    if (group == nullptr)
        return true;

    auto edited = *group;
    edited.children.clear();
    for (const auto& child : children)
        if (const auto* entry = findByName (group->children, child.menu_name))   // a change of rights may have taken the entry away meanwhile
        {
            edited.children.push_back (*entry);
            edited.children.back().visible = child.visible;
        }
    for (const auto& entry : group->children)
        if (findByName (children, entry.menu_name) == nullptr)
            edited.children.push_back (entry);

    if (! fitsTotalLimit (edited))
        return false;
    *group = std::move (edited);
    saveMenus();
    return true;
}

//======================================================================================================================
// Brings the navigation in step with the functions that the user has a right to.
void CNavigationData::applyFunctionRights()
{
    const auto functions = getFunctionsOfUser();
    if (functions.empty())
        return;                                          // everybody has some: they haven't arrived yet

    removeEntriesWithoutRight (functions);
    addMissingEntries (functions);
    assignMenuIds (current);
    baseline = stored = current;
}

// Of several entries for the same function, one stays.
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

void CNavigationData::addMissingEntries (const Functions& functions)
{
    if (functions.contains (growthFunction))
        addGrowthPage();
    const auto hasRoom = getRoomRule();
    for (const auto& entry : findEntries (defaults, findFunctionsWithoutEntry (current, functions)))
        addToItsGroup (entry, hasRoom);
}

// At its place in the defaults, unless it is there.
void CNavigationData::addGrowthPage()
{
    if (findByFunction (current, growthFunction) != current.end())
        return;
    const auto page = findByFunction (defaults, growthFunction);
    if (const auto position = page - defaults.begin(); page != defaults.end() && position <= std::ssize (current))
        current.insert (current.begin() + position, *page);
}

// Who has arranged the navigation himself may fill it as he likes. Otherwise each group has a limit of its own.
CNavigationData::RoomRule CNavigationData::getRoomRule() const
{
    if (loadSavedNavigation().has_value())
        return [this] (const stMenuItem& changedGroup) { return fitsTotalLimit (changedGroup); };
    return [] (const stMenuItem& changedGroup) { return countColumns (changedGroup.children) <= limitOf (changedGroup); };
}

void CNavigationData::addToItsGroup (const stMenuItem& entry, const RoomRule& hasRoom)
{
    for (auto& group : current)
    {
        const auto* defaultGroup = findByName (defaults, group.menu_name);
        if (defaultGroup != nullptr && findByFunction (defaultGroup->children, entry.funcid) != defaultGroup->children.end())
            return insertEntry (entry, group, hasRoom);
    }
}

// Where there is no room, the last entry that the user could hide himself makes way.
void CNavigationData::insertEntry (stMenuItem entry, stMenuItem& group, const RoomRule& hasRoom)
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

    const auto lastToHide = std::find_if (group.children.rbegin(), group.children.rend(),
                                          [] (const stMenuItem& child) { return child.visible && ! child.gifted; });
    if (lastToHide != group.children.rend())
        std::swap (*lastToHide, entry);                  // from here on, entry is the one that made way
    entry.visible = false;
    group.children.push_back (std::move (entry));
}
