// A tree whose rows mirror the nodes of a juce::ValueTree: the owner edits the nodes, and the rows follow.
#pragma once

#include <memory>

#include <juce_data_structures/juce_data_structures.h>
#include <juce_gui_basics/juce_gui_basics.h>

// A node of the tree. Level 2 is a group, level 3 an entry in it. A fixed group stays open. `extra` belongs to the owner.
juce::ValueTree makeTreeItemNode (const juce::String& text, bool open, int level, const juce::var& extra = {},
                                  bool fixState = false, bool canSelected = true);

class CTreeList;

class CTreeListItem : public juce::TreeViewItem, private juce::ValueTree::Listener
{
public:
    explicit CTreeListItem (const juce::ValueTree& node);
    ~CTreeListItem() override;

    juce::String getText() const { return node["text"].toString(); }
    int          getLevel() const { return node["level"]; }
    juce::var    getExtra() const { return node["extra"]; }
    bool         isFixState() const { return node["fixState"]; }
    const juce::ValueTree& getState() const { return node; }
    CTreeList*   getList() const;

    // A derived row returns one of its own kind here.
    virtual std::unique_ptr<CTreeListItem> createChildItem (const juce::ValueTree& child) { return std::make_unique<CTreeListItem> (child); }

    bool mightContainSubItems() override { return node.getNumChildren() > 0; }
    juce::String getUniqueName() const override { return getText(); }
    bool canBeSelected() const override { return node.getProperty ("canSelected", true); }
    int  getItemHeight() const override;
    void itemOpennessChanged (bool isNowOpen) override;
    void paintItem (juce::Graphics& g, int width, int height) override;
    void itemClicked (const juce::MouseEvent& event) override;                   // opens or closes a group
    void itemDoubleClicked (const juce::MouseEvent& event) override;
    void itemSelectionChanged (bool isNowSelected) override;

private:
    friend class CTreeList;

    void takeOpennessFromNode();                         // only when the row is fully constructed and in the tree
    void rebuildSubItems();
    void childrenChanged (const juce::ValueTree& parent);
    void valueTreePropertyChanged (juce::ValueTree& changed, const juce::Identifier&) override;
    void valueTreeChildAdded (juce::ValueTree& parent, juce::ValueTree&) override { childrenChanged (parent); }
    void valueTreeChildRemoved (juce::ValueTree& parent, juce::ValueTree&, int) override { childrenChanged (parent); }
    void valueTreeChildOrderChanged (juce::ValueTree& parent, int, int) override { childrenChanged (parent); }

    juce::ValueTree node;

    JUCE_DECLARE_NON_COPYABLE (CTreeListItem)
};

// Its root doesn't show. A listener must not delete the row it is told of: change the nodes on the next turn of the message loop.
class CTreeList : public juce::TreeView
{
public:
    class CListener
    {
    public:
        virtual ~CListener() = default;
        virtual void itemClicked (const juce::MouseEvent& /*event*/, CTreeListItem& /*item*/) {}
        virtual void itemSelectionChanged (bool /*isSelected*/, CTreeListItem& /*item*/) {}
        virtual void itemUnderMouseChanged() {}
    };

    CTreeList();
    ~CTreeList() override;

    void setRoot (std::unique_ptr<CTreeListItem> newRoot);

    juce::String getSelectedText() const;                // empty: none
    bool selectItemByText (const juce::String& text);    // the first one in the tree; false: there is none, or it is in a closed group
    void selectFirstLeaf();
    void closeOtherGroups (const CTreeListItem& item);

    int   rowHeight = 30;
    float fontHeight = 20.0f;
    bool  allowsOnlyOneOpenGroup = false;                // opening a group closes the others
    bool  highlightsEntryUnderMouse = false;
    CListener* listener = nullptr;

    bool isHighlightedUnderMouse (const CTreeListItem& item) const { return highlightsEntryUnderMouse && &item == itemUnderMouse; }

    void lookAndFeelChanged() override;

private:
    struct MouseOverRows final : juce::MouseListener
    {
        explicit MouseOverRows (CTreeList& itsList) : list (itsList) {}
        void mouseMove (const juce::MouseEvent& event) override;
        void mouseExit (const juce::MouseEvent& event) override;
        CTreeList& list;
    };

    void setItemUnderMouse (const juce::TreeViewItem* item);

    std::unique_ptr<CTreeListItem> root;
    MouseOverRows mouseOverRows { *this };
    const juce::TreeViewItem* itemUnderMouse = nullptr;  // only to compare: it may be gone
};
