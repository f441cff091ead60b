#include <gtest/gtest.h>

#include "RealClicks.h"
#include "widgets/TreeList.h"

namespace
{
struct Listener : CTreeList::CListener
{
    void itemSelectionChanged (bool selected, CTreeListItem& item) override { if (selected) chosen = item.getText(); }
    juce::String chosen;
};

bool isOpen (CTreeList& tree, int group) { return tree.getRootItem()->getSubItem (group)->isOpen(); }
}

TEST (TreeList, RowsFollowTheNodesAndOneGroupIsOpen)
{
    auto root = makeTreeItemNode ({}, true, 1);
    for (const auto* name : { "A", "B", "C" })
    {
        auto group = makeTreeItemNode (name, name[0] != 'B', 2, {}, name[0] == 'C', false);
        group.appendChild (makeTreeItemNode (name + juce::String ("1"), false, 3), nullptr);
        root.appendChild (group, nullptr);
    }
    Listener listener;
    CTreeList tree;
    tree.listener = &listener;
    tree.allowsOnlyOneOpenGroup = true;
    tree.setSize (300, 600);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
    EXPECT_EQ (tree.getNumRowsInTree(), 5);

    auto child = makeTreeItemNode ("A2", false, 3);
    root.getChild (0).appendChild (child, nullptr);
    EXPECT_EQ (tree.getNumRowsInTree(), 6);
    EXPECT_TRUE (tree.selectItemByText ("A2"));
    EXPECT_EQ (listener.chosen, "A2");
    EXPECT_EQ (tree.getSelectedText(), "A2");
    EXPECT_FALSE (tree.selectItemByText ("D"));
    tree.selectFirstLeaf();
    EXPECT_EQ (tree.getSelectedText(), "A1");

    const auto now = juce::Time::getCurrentTime();
    const juce::MouseEvent click { juce::Desktop::getInstance().getMainMouseSource(), {}, juce::ModifierKeys::leftButtonModifier,
                                   0, 0, 0, 0, 0, &tree, &tree, now, {}, now, 1, false };
    tree.getRootItem()->getSubItem (1)->itemClicked (click);
    EXPECT_FALSE (isOpen (tree, 0));
    EXPECT_TRUE (isOpen (tree, 1));
    EXPECT_TRUE (isOpen (tree, 2)) << "a fixed one stays";
}

TEST (TreeList, ADoubleClickOpensTheGroupThatMovesAway)
{
    auto root = makeTreeItemNode ({}, true, 1);
    for (const auto* name : { "A", "B", "C", "D" })
    {
        auto group = makeTreeItemNode (name, name[0] == 'A', 2);
        for (const auto* entry : { "1", "2" })
            group.appendChild (makeTreeItemNode (name + juce::String (entry), false, 3), nullptr);
        root.appendChild (group, nullptr);
    }
    const platform::DesktopWindows windows;
    CTreeList tree;
    tree.allowsOnlyOneOpenGroup = true;
    tree.setSize (300, 600);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
    tree.addToDesktop (0);
    tree.setVisible (true);
    auto* wanted = tree.getRootItem()->getSubItem (1);
    ASSERT_TRUE (waitUntil ([&] { return wanted->getItemPosition (true).getY() == 3 * tree.rowHeight; }));

    const auto place = wanted->getItemPosition (true).getCentre();
    for (const int milliseconds : { 0, 150 })
        sendClick (tree, place, milliseconds);
    EXPECT_TRUE (isOpen (tree, 1));
    EXPECT_EQ (tree.getSelectedText(), "B");
}

TEST (TreeList, TheEntryUnderTheMouseLightsUp)
{
    auto root = makeTreeItemNode ({}, true, 1), group = makeTreeItemNode ("A", true, 2);
    group.appendChild (makeTreeItemNode ("A1", false, 3), nullptr);
    root.appendChild (group, nullptr);
    CTreeList tree;
    tree.setSize (300, 600);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
    tree.addToDesktop (0);
    tree.setVisible (true);
    auto* entry = tree.getRootItem()->getSubItem (0)->getSubItem (0);
    ASSERT_TRUE (waitUntil ([&] { return tree.getItemAt (entry->getItemPosition (true).getCentreY()) == entry; }));
    const int inside = entry->getItemPosition (true).getCentreY(), above = inside - tree.rowHeight;

    const auto rightOfText = [&] { return tree.createComponentSnapshot (tree.getLocalBounds()).getPixelAt (250, inside); };
    const auto move = [&] (int y)
    {
        tree.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, juce::Point (100, y).toFloat(), {}, 0, 0,
                                          juce::Time::currentTimeMillis());
    };
    const auto dark = rightOfText();
    for (const bool isWanted : { false, true })
    {
        tree.highlightsEntryUnderMouse = isWanted;
        move (inside);
        EXPECT_EQ (rightOfText() != dark, isWanted);
        move (above);
        EXPECT_EQ (rightOfText(), dark);
    }
}
