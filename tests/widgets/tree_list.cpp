#include <gtest/gtest.h>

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
    tree.oneGroupOpen = true;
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
    const juce::MouseEvent click { juce::Desktop::getInstance().getMainMouseSource(), {}, juce::ModifierKeys::leftButtonModifier, 0, 0, 0, 0, 0, &tree, &tree, now, {}, now, 1, false };
    tree.getRootItem()->getSubItem (1)->itemClicked (click);
    EXPECT_FALSE (isOpen (tree, 0));
    EXPECT_TRUE (isOpen (tree, 1));
    EXPECT_TRUE (isOpen (tree, 2)) << "a fixed one stays";
}
