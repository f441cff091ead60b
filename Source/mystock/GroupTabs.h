// The tabs of the page 自选股: the fixed ones of its layout, one for each group that the user made, "+" and 添加自选股.
#pragma once

#include "mystock/GroupNames.h"
#include "widgets/TabBars.h"

class CMyStockTabBarComponent : public CTabBarButtonWithPopupMenu, private juce::TextEditor::Listener
{
public:
    CMyStockTabBarComponent (TabBarListener* listener, bool withAddButton);
    ~CMyStockTabBarComponent() override;

    void loadTabs (const juce::var& description) override;
    void reloadGroupTabs();
    void markGroup (const GroupName& group);             // turns the group's tab on; the listener isn't told

    void lookAndFeelChanged() override;

protected:
    void tellListener (int index) override;
    void handleTabClick (int index) override;
    int  getWidthOfAddedButtons() const override;
    void placeAddedButtons (juce::Rectangle<int> areaBehindTabs) override;

private:
    class AddGroupButton;
    class AddStockButton;
    struct RightClicks : juce::MouseListener             // on tabs
    {
        explicit RightClicks (CMyStockTabBarComponent& owner) : tabBar (owner) {}
        void mouseDown (const juce::MouseEvent& event) override { isRightButtonDown = event.mods.isPopupMenu(); }
        void mouseUp (const juce::MouseEvent&) override;
        CMyStockTabBarComponent& tabBar;
        bool isRightButtonDown = false;
    };

    int  findGroupTab (const GroupName& group) const;
    bool isGroupTab (int index) const;
    void groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName);
    void removeGroupTab (int index);
    void createGroup();
    void showGroupTabMenu (int index);
    bool isNameTaken (const juce::String& name) const;
    void addStockClicked();

    // Typing a new group's name into its tab
    void startNaming (const GroupName& group);
    void finishNaming();
    void placeNameEditor();
    void hideNameEditor() { nameEditor.setVisible (false); nameTip.setVisible (false); }
    void endNaming() { namedGroup = GroupName(); hideNameEditor(); }
    bool isBeingNamed (int index) const { return namedGroup.text.equalsIgnoreCase (getTab (index).text); }
    void textEditorReturnKeyPressed (juce::TextEditor&) override { finishNaming(); }
    void textEditorEscapeKeyPressed (juce::TextEditor&) override;
    void textEditorFocusLost (juce::TextEditor&) override;

    std::unique_ptr<juce::Button> addGroupButton, addStockButton;
    CCustomTextEditor nameEditor;
    CInputMyStockBlockTip nameTip;
    GroupName namedGroup;                                // whose name is being typed
    RightClicks rightClicks { *this };
    CallbackHandle changes, userChanges;
};
