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
int countColumns (const MenuItems& entries)
{
    const auto shown = std::count_if (entries.begin(), entries.end(), [] (const stMenuItem& entry) { return entry.visible; });
    return static_cast<int> ((shown + 1) / 2);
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
    const auto needsRight = [] (const stMenuItem& item) { return item.funcid != "0"; };
    std::erase_if (groups, needsRight);
    for (auto& group : groups)
    {
        std::erase_if (group.children, needsRight);
        int shown = 0;
        for (auto entry = group.children.rbegin(); entry != group.children.rend(); ++entry)
            if (entry->visible && (++shown + 1) / 2 > limitOf (group))
                entry->visible = false;
    }
    return groups;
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
    writeJsonFile (file, makeObject ({ { "productid", level }, { "content", toJson (current) } }), { .name = "导航菜单"_s });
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
void CNavigationData::applyFunctionRights()
{
    const auto functions = Function_Mgr::getInstance()->getFunctions();
    if (functions.empty())
        return;

    std::set<juce::String> open;                         // functions without an entry yet
    for (const auto& function : functions)
        open.insert (function.code);

    // One entry for each function, and none for a function that the user doesn't have.
    for (auto& group : current)
        std::erase_if (group.children, [&] (const stMenuItem& entry) { return open.erase (entry.funcid) == 0 && entry.funcid != "0"; });

    MenuItems added, presents;
    for (const auto& group : defaults)
        for (auto entry : group.children)
            if (open.count (entry.funcid) > 0)
            {
                if (Function_Mgr::getInstance()->getFunction (entry.funcid).isPresent())
                {
                    entry.visible = entry.gifted = true;
                    presents.push_back (std::move (entry));
                }
                else
                {
                    added.push_back (std::move (entry));
                }
            }

    std::erase_if (current, [&] (const stMenuItem& group) { return group.funcid != "0" && open.count (group.funcid) == 0; });
    if (open.count (growthFunction) > 0
        && std::none_of (current.begin(), current.end(),
                         [] (const stMenuItem& group) { return group.funcid == growthFunction; }))
    {
        const auto entry = std::find_if (defaults.begin(), defaults.end(), [] (const stMenuItem& group) { return group.funcid == growthFunction; });
        if (const auto position = entry - defaults.begin(); entry != defaults.end() && position <= static_cast<std::ptrdiff_t> (current.size()))
            current.insert (current.begin() + position, *entry);
    }

    const bool hasOwnChoice = loadSavedNavigation().has_value();
    for (const auto* list : { &added, &presents })
        for (const auto& entry : *list)
            placeFunction (entry, ! hasOwnChoice);

    assignMenuIds (current);
    baseline = stored = current;
}

void CNavigationData::placeFunction (const stMenuItem& entry, bool limitGroups)
{
    for (auto& group : current)
    {
        const auto* defaultGroup = findByName (defaults, group.menu_name);
        if (defaultGroup == nullptr
            || std::none_of (defaultGroup->children.begin(), defaultGroup->children.end(),
                             [&] (const stMenuItem& child) { return child.funcid == entry.funcid; }))
            continue;

        if (limitGroups)
            insertEntry (entry, group, [] (const stMenuItem& changed) { return countColumns (changed.children) <= limitOf (changed); });
        else
            insertEntry (entry, group, [this] (const stMenuItem& changed) { return fitsTotalLimit (changed); });
        return;
    }
}

// Where there is no room, the last entry that the user could hide himself makes way.
void CNavigationData::insertEntry (stMenuItem entry, stMenuItem& group, const std::function<bool (const stMenuItem&)>& fits)
{
    if (findByName (group.children, entry.menu_name) != nullptr)
        return;

    auto changed = group;
    changed.children.push_back (entry);
    const bool anyShown = countColumns (group.children) > 0;
    if (fits (changed) || ! anyShown)
    {
        group = std::move (changed);
        return;
    }

    const auto last = std::find_if (group.children.rbegin(), group.children.rend(),
                                    [] (const stMenuItem& child) { return child.visible && ! child.gifted; });
    if (last != group.children.rend())
        std::swap (*last, entry);
    entry.visible = false;
    group.children.push_back (std::move (entry));
}
