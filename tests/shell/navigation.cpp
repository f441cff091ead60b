// The navigation by level and rights, with the user's own choice, and the system menu.
#include "Shell.h"

#include "QZ_Common/FunctionRights.h"
#include "constants/Pages.h"
#include "shell/MenuProperty.h"
#include "shell/NavigationData.h"

namespace
{
juce::StringArray allFunctions()
{
    juce::StringArray codes;
    for (const auto& row : NavigationPageTable)
        if (row.id != "0")
            codes.add (row.id);
    return codes;
}

const stMenuItem& groupOf (const juce::String& name)
{
    for (const auto& group : CNavigationData::getInstance()->getNavigation())
        if (group.menu_name == name)
            return group;
    throw std::runtime_error (("no group " + name).toStdString());
}

int countShown (const stMenuItem& group)
{
    return static_cast<int> (std::ranges::count_if (group.children, [] (const auto& entry) { return entry.visible; }));
}

int countColumns()
{
    int columns = 0;
    for (const auto& group : CNavigationData::getInstance()->getNavigation())
        columns += (countShown (group) + 1) / 2;
    return columns;
}

stMenuItem* findEntry (MenuItems& entries, bool visible)
{
    const auto found = std::ranges::find_if (entries, [&] (const auto& entry) { return entry.visible == visible; });
    return found == entries.end() ? nullptr : &*found;
}

class Navigation : public ShellTest
{
protected:
    void SetUp() override
    {
        fileInRunFolder ("UserCustom/navigation_menu_vip_6.json").deleteFile();
        giveRights (allFunctions());
    }

    static CNavigationData& data() { return *CNavigationData::getInstance(); }

    static bool showOneMore (const juce::String& name)
    {
        auto children = groupOf (name).children;
        auto* hidden = findEntry (children, false);
        EXPECT_NE (hidden, nullptr) << name;
        hidden->visible = true;
        return data().editGroup (name, children);
    }
};
}

TEST_F (Navigation, OffersWhatTheLevelShowsWithinItsColumns)
{
    data().loadMenus (1);
    EXPECT_EQ (countColumns(), 7);
    data().loadMenus (128);
    EXPECT_EQ (countColumns(), 14);

    EXPECT_FALSE (showOneMore ("看势"_s)) << "a fifteenth column";
    EXPECT_TRUE (showOneMore ("打榜"_s));
    EXPECT_EQ (countColumns(), 14);
}

TEST_F (Navigation, KeepsTheUsersChoice)
{
    data().loadMenus (128);
    auto children = groupOf ("打榜"_s).children;
    std::ranges::reverse (children);
    const auto hidden = std::ranges::find_if (children, [] (const auto& entry) { return entry.visible; });
    hidden->visible = false;
    const auto name = hidden->menu_name;
    ASSERT_TRUE (data().editGroup ("打榜"_s, children));

    const auto expectKept = [&] (const char* when)
    {
        const auto& kept = groupOf ("打榜"_s).children;
        ASSERT_EQ (kept.size(), children.size()) << when;
        for (size_t i = 0; i < kept.size(); ++i)
        {
            EXPECT_EQ (kept[i].menu_name, children[i].menu_name) << when;
            EXPECT_EQ (kept[i].visible, children[i].visible) << when;
        }
    };
    data().loadMenus (128);
    expectKept ("after a start");

    // A right that goes takes its entry along, and brings it back to its place.
    auto fewer = allFunctions();
    fewer.removeString ("10135");
    giveRights (fewer);
    EXPECT_TRUE (std::ranges::none_of (groupOf ("打榜"_s).children, [] (const auto& entry) { return entry.funcid == "10135"; }));
    giveRights (allFunctions());
    expectKept ("after a change of rights");
}

TEST_F (Navigation, RightsMayChangeWhileAGroupIsEdited)
{
    data().loadMenus (128);
    auto children = groupOf ("打榜"_s).children;
    const auto hidden = findEntry (children, true)->menu_name;
    findEntry (children, true)->visible = false;

    auto fewer = allFunctions();
    const auto lost = children.back().funcid;
    fewer.removeString (lost);
    giveRights (fewer);
    ASSERT_TRUE (data().editGroup ("打榜"_s, children));

    for (const auto& entry : groupOf ("打榜"_s).children)
    {
        EXPECT_NE (entry.funcid, lost);
        EXPECT_FALSE (entry.menu_name == hidden && entry.visible);
    }
}

TEST_F (Navigation, ADamagedFileIsNoNavigation)
{
    for (const auto* text : { "{ broken", "[]", "null", "{\"content\":[]}" })
    {
        fileInRunFolder ("UserCustom/navigation_menu_vip_6.json").replaceWithText (text);
        data().loadMenus (1);
        EXPECT_EQ (countColumns(), 7) << text;
    }
}

TEST_F (Navigation, AnEntryThatTheFileNamesTwiceStaysOnce)
{
    fileInRunFolder ("UserCustom/navigation_menu_vip_6.json").replaceWithText (
        R"({"productid":128,"content":[{"menu_name":"看势","child":[{"menu_name":"陆股通","visible":true},{"menu_name":"陆股通","visible":true}]}]})"_s);
    data().loadMenus (128);
    const auto& entries = groupOf ("看势"_s).children;
    ASSERT_EQ (entries.front().menu_name, "陆股通"_s) << "the file's order";
    EXPECT_EQ (std::ranges::count (entries, "陆股通"_s, &stMenuItem::menu_name), 1);
}

TEST_F (Navigation, EntriesAreFoundByTheirPlace)
{
    data().loadMenus (128);
    const auto& group = data().getNavigation()[3];
    EXPECT_EQ (group.children[1].id, 204);
    EXPECT_EQ (data().findParentById (204).menu_name, group.menu_name);
    EXPECT_EQ (data().findParentById (4).id, -1);
    EXPECT_EQ (data().findParentById (0).id, -1);
}

TEST_F (Navigation, TheSystemMenuHidesWhatTheUserHasNot)
{
    auto& menu = *MenuPropery::getInstance();
    const auto find = [&] (const juce::String& name)
    {
        std::function<bool (const MenuItems&)> search = [&] (const MenuItems& items)
        {
            return std::ranges::any_of (items, [&] (const auto& item) { return item.menu_name == name || search (item.children); });
        };
        return search (menu.buildVisibleMenu());
    };
    EXPECT_EQ (menu.buildVisibleMenu().size(), 10u);
    EXPECT_TRUE (find ("龙虎榜"_s));
    giveRights ({ "10114" });
    EXPECT_FALSE (find ("龙虎榜"_s));
    EXPECT_TRUE (find ("资金博弈"_s));
    EXPECT_TRUE (find ("历史涨跌统计"_s));
}
