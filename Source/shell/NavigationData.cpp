#include "shell/NavigationData.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Pages.h"

namespace
{
constexpr int maximumColumns = 14;
const juce::String growthFunction = "10128";             // 成长, which stands at the top, in no group

struct GroupLimit { ConstantText group; int columns; };
constexpr GroupLimit groupLimits[] { { "看势", 4 }, { "观点", 2 }, { "打榜", 4 }, { "选股", 4 } };

// How many columns the visible entries take in the navigation bar. Two entries share a column.
int countColumns (const MenuItems& entries)
{
    const auto numShown = static_cast<int> (std::ranges::count (entries, true, &stMenuItem::visible));
    return (numShown + 1) / 2;
}

// Whether a group takes no more columns in the navigation bar than it may take.
bool isWithinLimitOfGroup (const stMenuItem& group)
{
    const auto* limit = findRow (groupLimits, &GroupLimit::group, group.menu_name);
    return limit == nullptr || countColumns (group.children) <= limit->columns;
}

template <typename Items> auto* findByName (Items& items, const juce::String& name)
{
    const auto found = std::find_if (items.begin(), items.end(), [&] (const stMenuItem& item) { return item.menu_name == name; });
    return found == items.end() ? nullptr : &*found;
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

// Whether users of this account level see an entry. All bits of their level must be among those of the entry.
bool isVisibleAtLevel (const stNavigationPage& entry, int level) { return (entry.levels & level) == level; }

stMenuItem makeEntry (const stNavigationPage& entry, int level)
{
    return { .funcid = entry.id, .menu_name = entry.title, .page_name = entry.page, .extend = entry.address,
             .important = entry.highlightedLevels, .eventLevel = entry.activity, .visible = isVisibleAtLevel (entry, level) };
}

// Builds the navigation with which users of this account level begin. In the table, each group stands before its entries.
MenuItems buildDefaults (int level)
{
    MenuItems groups;
    for (const auto& row : NavigationPageTable)
        if (row.group)
            groups.push_back (makeEntry (row, level));
        else
            groups.back().children.push_back (makeEntry (row, level));
    return groups;
}

// Puts entries into the order of the user's choice, and shows or hides each as he wants. Entries that his choice doesn't name are left out.
MenuItems arrange (const MenuItems& entries, const MenuItems& choice)
{
    MenuItems arranged;
    for (const auto& chosen : choice)
        if (const auto* entry = findByName (entries, chosen.menu_name))
        {
            arranged.push_back (*entry);
            arranged.back().visible = chosen.visible;
        }
    return arranged;
}

// Arranges entries as the user has chosen. Those that his choice doesn't name come last.
MenuItems arrangeAll (const MenuItems& entries, const MenuItems& choice)
{
    auto arranged = arrange (entries, choice);
    for (const auto& entry : entries)
        if (findByName (choice, entry.menu_name) == nullptr)
            arranged.push_back (entry);
    return arranged;
}

// The groups that the user has saved, in the default order. Each contains the entries that he has saved in it, in his own order.
MenuItems mergeSaved (const MenuItems& defaults, const MenuItems& saved)
{
    MenuItems merged;
    for (auto group : defaults)
        if (const auto* savedGroup = findByName (saved, group.menu_name))
        {
            group.children = arrange (group.children, savedGroup->children);
            merged.push_back (std::move (group));
        }
    return merged;
}

// If a group takes more columns than it may take, its first entries are hidden until the others fit.
void hideWhatHasNoRoom (stMenuItem& group)
{
    for (auto& entry : group.children)
    {
        if (isWithinLimitOfGroup (group))
            return;
        entry.visible = false;
    }
}

// Keeps the entries that everybody may use. The others join when the user's rights arrive.
MenuItems keepEntriesForEverybody (MenuItems groups)
{
    const auto needsRight = [] (const stMenuItem& item) { return item.needsRight(); };
    std::erase_if (groups, needsRight);
    for (auto& group : groups)
    {
        std::erase_if (group.children, needsRight);
        hideWhatHasNoRoom (group);                       // The entries left may still need more columns than the group may have.
    }
    return groups;
}

// The entries of these functions. Functions that the user got as a gift come last, and their entries are always visible.
MenuItems findEntriesOf (const std::set<juce::String>& functions, const MenuItems& groups)
{
    MenuItems found;
    for (const auto& group : groups)
        std::ranges::copy_if (group.children, std::back_inserter (found), [&] (const auto& entry) { return functions.contains (entry.funcid); });
    for (auto& entry : found)
    {
        entry.gifted = Function_Mgr::getInstance()->getFunction (entry.funcid).isGift();
        entry.visible = entry.visible || entry.gifted;
    }
    std::ranges::stable_partition (found, [] (const auto& entry) { return ! entry.gifted; });
    return found;
}

// Whether two lists have the same entries in the same order, and the same entries are hidden.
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

// Loads the menus again whenever the user's rights change.
CNavigationData::CNavigationData()
{
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        loadMenus (accountLevel);                        // The user's file tells where he had put the entries that come back.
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
    const bool wasSaved = json.hasProperty ("productid");                        // saveMenus always writes this property
    return wasSaved ? std::optional (readMenuItems (json["content"])) : std::nullopt;
}

// Loads the entries of the navigation bar for the current user. They lead to pages of the program, and depend on the
// level of his account, on his rights, and on how he has arranged the bar himself.
void CNavigationData::loadMenus (int userLevel)
{
    accountLevel = userLevel;
    file = userFolder().getChildFile ("navigation_menu_vip_6.json");
    defaults = buildDefaults (accountLevel);

    // A user who has never arranged the bar begins with the entries that need no right.
    const auto arrangementOfUser = loadSavedNavigation();
    isArrangedByUser = arrangementOfUser.has_value();
    current = isArrangedByUser ? mergeSaved (defaults, *arrangementOfUser) : keepEntriesForEverybody (defaults);

    // Add the entries that he has a right to, and remove those that he has no right to any more.
    applyFunctionRights();
    assignMenuIds (current);

    // When he arranges the bar, he can return to this state.
    navigationBeforeChanges = current;
}

// Writes how the user has arranged the navigation. "productid" is the level of his account.
void CNavigationData::saveMenus()
{
    writeJsonFile (file, makeObject ({ { "productid", accountLevel }, { "content", toJson (current) } }), { .nameForUser = "导航菜单"_s });
}

// The group that the entry with this number stands in. An empty one: there is no such entry, or it stands at the top.
stMenuItem CNavigationData::findParentById (int id) const
{
    const auto path = findMenuPath (current, id);        // the entry itself, then its group
    return path.size() > 1 ? path[1] : stMenuItem();
}

// The navigation bar consists of groups, whose entries stand in columns. A group is about to change. This tells whether
// the bar still has room for all columns then.
bool CNavigationData::fitsTotalLimit (const stMenuItem& changedGroup) const
{
    // This is only a copy of the bar, in which the changed group takes the place of the present one.
    auto navigation = current;
    if (auto* group = findByName (navigation, changedGroup.menu_name))
        group->children = changedGroup.children;

    int numColumns = 0;
    for (const auto& group : navigation)
        numColumns += countColumns (group.children);
    return numColumns <= maximumColumns;
}

// The user has chosen which entries of a group he sees in the navigation bar, and in which order. This applies his
// choice and saves it. False: the bar has no room for so many entries, and all stays as it was.
bool CNavigationData::editGroup (const juce::String& groupName, const MenuItems& choice)
{
    // Without this group, there is nothing to do, and nothing that lacks room.
    auto* group = findByName (current, groupName);
    if (group == nullptr)
        return true;

    auto editedGroup = *group;
    editedGroup.children = arrangeAll (group->children, choice);
    if (! fitsTotalLimit (editedGroup))
        return false;

    if (! areArrangedAlike (editedGroup.children, group->children))
    {
        *group = std::move (editedGroup);
        saveMenus();
    }
    return true;
}

//======================================================================================================================
// Removes the entries that the user has no right to, and adds those that he has got a right to.
void CNavigationData::applyFunctionRights()
{
    const auto functions = getFunctionsOfUser();
    const bool haveRightsArrived = ! functions.empty();  // every user has a right to some functions
    if (! haveRightsArrived)
        return;
    removeEntriesWithoutRight (functions);
    removeRepeatedEntries();
    addMissingEntries (functions);
}

// Removes the groups and entries that the user has no right to.
void CNavigationData::removeEntriesWithoutRight (const Functions& functions)
{
    const auto isForbidden = [&] (const stMenuItem& item) { return item.needsRight() && ! functions.contains (item.funcid); };
    std::erase_if (current, isForbidden);
    for (auto& group : current)
        std::erase_if (group.children, isForbidden);
}

// If the user's file names an entry more than once, only the first one stays.
void CNavigationData::removeRepeatedEntries()
{
    Functions seen;
    for (auto& group : current)
        for (const auto& entry : std::exchange (group.children, {}))
            if (seen.insert (entry.funcid).second)
                group.children.push_back (entry);
}

// Adds to the navigation bar what it lacks: an entry for each function of the program that the user has a right to.
void CNavigationData::addMissingEntries (const Functions& functions)
{
    // The growth page (成长) stands beside the groups of entries, and not in one of them.
    if (functions.contains (growthFunction))
        addGrowthPageIfMissing();

    const auto missingFunctions = findFunctionsWithoutEntry (current, functions);
    for (const auto& entry : findEntriesOf (missingFunctions, defaults))
        addToItsGroup (entry);
}

// Adds the growth page (成长) at its default position, unless the navigation has it already, or is too short to have this position.
void CNavigationData::addGrowthPageIfMissing()
{
    const bool isThere = std::ranges::find (current, growthFunction, &stMenuItem::funcid) != current.end();
    const auto page = std::ranges::find (defaults, growthFunction, &stMenuItem::funcid);
    if (isThere || page == defaults.end())
        return;
    const auto position = page - defaults.begin();
    if (position <= std::ssize (current))
        current.insert (current.begin() + position, *page);
}

// Adds an entry to the group that has it in the defaults.
void CNavigationData::addToItsGroup (const stMenuItem& entry)
{
    for (const auto& defaultGroup : defaults)
    {
        const bool hasEntry = findByName (defaultGroup.children, entry.menu_name) != nullptr;
        auto* group = findByName (current, defaultGroup.menu_name);
        if (hasEntry && group != nullptr)
            insertEntry (entry, *group);
    }
}

// The last visible entry that the user didn't get as a gift.
static stMenuItem* findEntryToReplace (MenuItems& entries)
{
    const auto isReplaceable = [] (const stMenuItem& entry) { return entry.visible && ! entry.gifted; };
    const auto found = std::find_if (entries.rbegin(), entries.rend(), isReplaceable);
    return found != entries.rend() ? &*found : nullptr;
}

// Adds an entry to a group of the navigation bar. If there isn't room for all, one entry is hidden. The user can make
// it visible again when he arranges the group.
void CNavigationData::insertEntry (const stMenuItem& entry, stMenuItem& group)
{
    auto& entries = group.children;
    if (hasRoomFor (entry, group))
        return entries.push_back (entry);

    // The new entry takes the place of a visible one, which is hidden. If none can be replaced, the new one is hidden.
    auto entryToHide = entry;
    if (auto* replacedEntry = findEntryToReplace (entries))
    {
        entryToHide = *replacedEntry;
        *replacedEntry = entry;
    }

    // The hidden entry comes last.
    entryToHide.visible = false;
    entries.push_back (entryToHide);
}

// Tells whether a group of the navigation bar has room for another entry.
bool CNavigationData::hasRoomFor (const stMenuItem& entry, const stMenuItem& group) const
{
    // A group that shows no entries always has room for one.
    if (countColumns (group.children) == 0)
        return true;
    auto groupWithEntry = group;
    groupWithEntry.children.push_back (entry);

    // If the user has arranged the bar himself, a group may grow as long as all groups together fit into the bar.
    if (isArrangedByUser)
        return fitsTotalLimit (groupWithEntry);

    // Otherwise, some groups have a limit of their own.
    return isWithinLimitOfGroup (groupWithEntry);
}
