// The list of entries at the left of a page, and the tab bar described by JSON.
#include "Probe.h"

#include "shell/framework/JsonTabBar.h"
#include "shell/framework/Sidebar.h"

namespace
{
// Without a user only "qzp" codes may be used: 2 is left out. 4 is a heading.
const juce::String entries = R"({"current":0,"FUNCLIST":[{"id":"qzp_1","title":"一","function":"one"},{"id":"99999","title":"二","function":"two"},
    {"id":"qzp_3","title":"三","function":"three"},{"id":"qzp_4","title":"组","child":[{"id":"qzp_5","title":"五","function":"five"}]}]})"_s;

struct SidebarTest : testing::Test
{
    SidebarTest()
    {
        sidebar.setSize (100, 600);
        sidebar.onItemSelected = [this] (const juce::String& function, const juce::String&)
        {
            reported.add (function);
            return ! refuses;
        };
        sidebar.applyLayoutParams (juce::JSON::parse (entries));
    }

    CSideBarComponentHorizontal sidebar { PanelContext { .componentName = "Sidebar" } };
    juce::StringArray reported;
    bool refuses = false;
};
}

TEST_F (SidebarTest, PositionsHoldForHiddenEntriesAndHeadings)
{
    EXPECT_EQ (sidebar.getSelectedId(), "qzp_1");
    EXPECT_EQ (sidebar.findItem ("qzp_5"), 4);
    sidebar.selectItem (1);                              // not on show
    EXPECT_EQ (sidebar.getSelectedIndex(), 0);
    sidebar.selectItem (sidebar.findItem ("qzp_5"));
    EXPECT_EQ (sidebar.getSelectedTitle(), "五"_s);
    sidebar.selectItemByTitle ("三"_s);
    EXPECT_EQ (reported.joinIntoString (","), "one,five,three");
}

TEST_F (SidebarTest, RefusedChoiceLeavesNoTrace)
{
    refuses = true;
    sidebar.selectItem (2);
    EXPECT_EQ (sidebar.getSelectedId(), "qzp_1");
    EXPECT_FALSE (sidebar.goBack());
}

TEST_F (SidebarTest, GoesBackThroughTheLastTen)
{
    for (int i = 0; i < 13; ++i)
        sidebar.selectItem (i % 2 == 0 ? 2 : 4);
    EXPECT_EQ (sidebar.getPreviousId(), "qzp_5");
    int steps = 0;
    while (sidebar.goBack())
        ++steps;
    EXPECT_EQ (steps, 10);
}

TEST_F (SidebarTest, KeepsItsEntryWhenRightsChange)
{
    sidebar.selectItem (2);
    reported.clear();
    sidebar.refreshSelection();
    EXPECT_EQ (sidebar.getSelectedId(), "qzp_3");
    EXPECT_TRUE (reported.isEmpty());
}

TEST_F (SidebarTest, OpensPagesWithoutAnOwner)
{
    Probe mainContent { PanelContext { .componentName = "MAINCOMPONENT" } };
    sidebar.onItemSelected = {};
    sidebar.handleMessage (CallsMessage (ComponentCommand (200).set ("Code", "SH600000").toJson()));
    sidebar.selectItem (2);
    ASSERT_TRUE (waitUntil ([&] { return ! mainContent.commands.empty(); }));
    EXPECT_EQ (mainContent.lastCommand.getText ("Page"), "three.json");
    EXPECT_EQ (mainContent.lastCommand.getText ("Code"), "SH600000");
}

TEST (JsonTabBar, PlacesItsEntriesAtEachEdge)
{
    const auto objects = juce::String (R"("objects":[{"id":"1","name":"a"},{"name":"b","childs":[{"name":"c"},{"name":"d"}]},)"
                                       R"({"name":"e"},{"name":"f"},{"name":"g"},{"name":"h"}]})");
    const auto place = [&] (const juce::String& keys, int entry)
    {
        TabBarControl bar { juce::String() };
        bar.setConfig (juce::JSON::parse ("{" + keys + objects));
        bar.setSize (500, 300);
        return bar.getEntry (entry).getBounds();
    };
    EXPECT_EQ (place (R"("position":0,)", 4), juce::Rectangle<int> (400, 0, 100, 30));
    EXPECT_EQ (place (R"("position":0,)", 5).getWidth(), 0);
    EXPECT_EQ (place (R"("position":1,)", 1), juce::Rectangle<int> (100, 270, 100, 30));
    EXPECT_EQ (place (R"("position":2,"style":1,)", 1), juce::Rectangle<int> (0, 30, 30, 88));
    EXPECT_EQ (place (R"("position":3,)", 2), juce::Rectangle<int> (400, 118, 100, 30));
}
