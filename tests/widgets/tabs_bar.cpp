#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Mouse.h"
#include "widgets/TabBars.h"

using testing::ElementsAre;

namespace
{
struct TabReports : testing::Test, TabBarListener
{
    void tabChanged (const TabEvent& tab) override { reports.push_back ("changed " + juce::String (tab.index) + " " + tab.id + " " + tab.text); }
    void tabClicked (const TabEvent& tab, TabClickKind kind) override
    {
        reports.push_back ("clicked " + juce::String ((int) kind) + " " + juce::String (tab.index) + " " + tab.text);
    }
    bool wantsMinimizeButton() const override { return minimizable; }

    std::vector<juce::String> take() { return std::exchange (reports, {}); }

    std::vector<juce::String> reports;
    bool minimizable = false;
};

juce::var makeFiveTabs()
{
    return juce::JSON::parse (R"({"height":24,"current":"a","item":[
        {"id":"a","text":"A"},{"id":"b","text":"B"},{"id":"c","text":"C"},{"id":"d","text":"D","menu":true},{"id":"e","text":"E"}]})");
}

juce::Point<int> centreOfTab (CTabBarComponent& bar, int index)
{
    return bar.getLocalArea (nullptr, bar.getTabScreenBounds (index)).getCentre();
}
}

TEST_F (TabReports, GoesBackThroughItsHistory)
{
    CTabBarComponent bar (this);
    bar.loadTabs (makeFiveTabs());
    EXPECT_THAT (take(), ElementsAre()) << "loading reports nothing";
    EXPECT_EQ (bar.height, 24);

    for (int index : { 1, 3, 2, 2, 9 })
        bar.setCurrentIndex (index);
    EXPECT_THAT (take(), ElementsAre ("changed 1 b B", "changed 3 d D", "changed 2 c C")) << "the current tab does not report again";

    for (bool expected : { true, true, true, false })
        EXPECT_EQ (bar.selectPreviousTab(), expected);
    EXPECT_THAT (take(), ElementsAre ("changed 3 d D", "changed 1 b B", "changed 0 a A"));

    bar.reportsClicksOnCurrentTab = true;
    bar.setCurrentIndex (0);
    EXPECT_THAT (take(), ElementsAre ("changed 0 a A"));
}

TEST_F (TabReports, CaptionsChangeAndComeBack)
{
    CTabBarComponent bar (this);
    bar.loadTabs (makeFiveTabs());
    bar.setTabTexts ({ "1", "", "3", "4", "5", "6", "7" });
    EXPECT_EQ (bar.getCurrentTabText(), "1");
    bar.selectTabByName ("b");
    EXPECT_EQ (bar.getCurrentTabText(), "B") << "an empty text changes nothing";
    bar.renameCurrentTab ("X");
    EXPECT_EQ (bar.getCurrentTabName(), "b");
    bar.restoreTabTexts();
    EXPECT_EQ (bar.getCurrentTabText(), "B");

    bar.turnOffCurrentTab();
    EXPECT_EQ (bar.getCurrentIndex(), -1);
    EXPECT_TRUE (bar.addTab ({ .id = "f", .text = "F" }));
    EXPECT_FALSE (bar.addTab ({ .id = "f", .text = "G" }));
    EXPECT_FALSE (bar.addTab ({ .id = "g" }));
    EXPECT_THAT (take(), ElementsAre ());
}

TEST_F (TabReports, CurrentTabStaysInView)
{
    CTabBarComponent bar (this);
    bar.loadTabs (makeFiveTabs());
    bar.setCurrentIndex (1);
    bar.setSize (120, 24);
    EXPECT_FALSE (bar.getTabScreenBounds (0).isEmpty()) << "there is room for both";
    EXPECT_TRUE (bar.getTabScreenBounds (4).isEmpty());
    bar.setCurrentIndex (4);
    EXPECT_FALSE (bar.getTabScreenBounds (4).isEmpty());
    EXPECT_LE (centreOfTab (bar, 4).x, 120 - 32);
    EXPECT_TRUE (bar.getTabScreenBounds (0).isEmpty());

    bar.setSize (500, 24);
    EXPECT_FALSE (bar.getTabScreenBounds (0).isEmpty()) << "all fit again";
}

TEST_F (TabReports, MenuTabsTellTabFromArrow)
{
    minimizable = true;
    CTabBarButtonWithPopupMenu bar (this);
    bar.loadTabs (makeFiveTabs());
    bar.setSize (500, 24);

    bar.setCurrentIndex (3);
    const int arrow = bar.getLocalArea (nullptr, bar.getTabScreenBounds (3)).getRight() + 7;
    bar.buttonClicked (&findButtonAt (bar, { arrow, 12 }));
    findButtonAt (bar, { 490, 12 }).onClick();
    EXPECT_THAT (take(), ElementsAre ("clicked 0 3 D", "clicked 1 3 D", "clicked 0 -1 minimized"));

    bar.renameTab ("A", "Z");
    EXPECT_EQ (bar.getCurrentTabText(), "D") << "only the current tab shows a watch-list group";
    bar.renameTab ("D", "Z");
    EXPECT_EQ (bar.getCurrentTabText(), "Z");
}

TEST_F (TabReports, GroupsHaveOneTabOnEach)
{
    CGroupTabBarComponent bar (this);
    bar.loadTabs (juce::JSON::parse (R"({"item":[{"id":"a","text":"A","groupid":1},{"id":"b","text":"B","groupid":1},
                                                 {"id":"c","text":"C","groupid":2},{"id":"d","text":"D","groupid":2},{"id":"e","text":"E"}]})"));
    bar.setSize (500, 24);
    const auto isOn = [&bar] (int index) { return findButtonAt (bar, centreOfTab (bar, index)).getToggleState(); };

    for (int index : { 1, 3, 3, 4 })
        bar.setCurrentIndex (index);
    EXPECT_EQ (take().size(), 4u) << "each click reports";
    std::vector<bool> on;
    for (int i = 0; i < 5; ++i)
        on.push_back (isOn (i));
    EXPECT_THAT (on, ElementsAre (false, true, false, true, false));
}
