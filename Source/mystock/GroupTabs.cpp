#include "mystock/GroupTabs.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UserChange.h"
#include "mystock/MyStockManager.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int addGroupWidth = 30, addStockWidth = 110, rightMargin = 5;
const juce::String groupId = "group:";                   // before the name, in the ids of group tabs

bool isDefault (const GroupName& group) { return group.text.equalsIgnoreCase (getMyStockGroupName()); }
}

class CMyStockTabBarComponent::AddGroupButton : public juce::Button
{
public:
    AddGroupButton() : juce::Button ({}) { setWantsKeyboardFocus (false); }
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        g.setColour (findColour (over ? skin::tabBar::textOver : skin::tabBar::text));
        g.setFont (makeYaHeiFont (25.0f, juce::Font::bold));
        drawText (g, "+", getLocalBounds(), juce::Justification::centred);
    }
};

class CMyStockTabBarComponent::AddStockButton : public juce::Button
{
public:
    AddStockButton() : juce::Button ({}) { setWantsKeyboardFocus (false); }
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const auto circle = juce::Rectangle<float> (1.0f, ((float) getHeight() - 13.0f) * 0.5f, 13.0f, 13.0f);
        g.setColour (findColour (over ? skin::tabBar::textOver : skin::tabBar::text));
        g.drawEllipse (circle, 1.0f);
        g.fillRect (circle.withSizeKeepingCentre (7.0f, 1.0f));
        g.fillRect (circle.withSizeKeepingCentre (1.0f, 7.0f));
        g.setFont (makeYaHeiFont (17.0f));
        drawText (g, "添加自选股"_s, getLocalBounds().withTrimmedLeft (18), juce::Justification::centredLeft);
    }
};

//======================================================================================================================
CMyStockTabBarComponent::CMyStockTabBarComponent (TabBarListener* pageListener, bool withAddButton)
    : CTabBarButtonWithPopupMenu (pageListener), addGroupButton (std::make_unique<DoubleClickCountsOnce<AddGroupButton>>()),
      addStockButton (std::make_unique<AddStockButton>())
{
    addGroupButton->onClick = [this] { createGroup(); };
    addStockButton->onClick = [this]
    {
        finishNaming();
        if (listener != nullptr)
            listener->tabClicked ({ *this, -1, {}, {} }, TabClickKind::addStock);
    };
    addAndMakeVisible (*addGroupButton);
    addChildComponent (*addStockButton);
    addStockButton->setVisible (withAddButton);

    nameEditor.setInputFilter (new CInputMyStockBlockFilter, true);      // the editor owns it
    nameEditor.setJustification (juce::Justification::centred);
    nameEditor.setBorder ({});
    nameEditor.setIndents (2, 0);
    nameEditor.addListener (this);
    addChildComponent (nameEditor);
    addMouseListener (&rightClicks, true);

    changes = getWatchLists().changed.keep ([this] (WatchListChange change, const GroupName& group, const GroupName& previousName)
    {
        groupChanged (change, group, previousName);
    });
    userChanges = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { reloadGroupTabs(); });
    lookAndFeelChanged();
}

CMyStockTabBarComponent::~CMyStockTabBarComponent() { removeMouseListener (&rightClicks); }

void CMyStockTabBarComponent::loadTabs (const juce::var& description)
{
    CTabBarButtonWithPopupMenu::loadTabs (description);
    reloadGroupTabs();
}

void CMyStockTabBarComponent::reloadGroupTabs()
{
    nameEditor.setVisible (false);                       // a name being typed may be the former user's
    nameTip.setVisible (false);
    const auto shown = getCurrentTabText();
    for (int i = getNumTabs(); --i >= 0;)
        if (isGroupTab (i))
            removeTab (i);
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        if (! isDefault (group.name))
            addTab ({ .id = groupId + group.name.text, .text = group.name.text });
    if (getCurrentIndex() < 0 && getNumTabs() > 0)
        markGroup (GroupName (shown));
}

bool CMyStockTabBarComponent::isGroupTab (int index) const { return getTab (index).id.startsWith (groupId); }

// The default group has the fixed tab of that name.
int CMyStockTabBarComponent::findGroupTab (const GroupName& group) const
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (isGroupTab (i) ? getTab (i).id.substring (groupId.length()).equalsIgnoreCase (group.text)
                           : isDefault (group) && getTab (i).text == getMyStockGroupName())
            return i;
    return -1;
}

void CMyStockTabBarComponent::markGroup (const GroupName& group)
{
    int index = findGroupTab (group);
    if (index < 0)
        index = findGroupTab (GroupName (getMyStockGroupName()));
    if (index >= 0 && index != getCurrentIndex())
        markAsCurrent (index);
    addStockButton->setVisible (true);
}

//======================================================================================================================
void CMyStockTabBarComponent::handleTabClick (int index)
{
    const auto clicked = getTab (index).id;
    finishNaming();
    if (rightClicks.isPressed && clicked == getCurrentTabName())
        return;                                          // the right click opens a menu; the list on show keeps its order and mark
    CTabBarButtonWithPopupMenu::handleTabClick (index);
}

void CMyStockTabBarComponent::tellListener (int index)
{
    addStockButton->setVisible (index > 0);              // the first tab lists what was looked at
    if (! isGroupTab (index))
        return CTabBarButtonWithPopupMenu::tellListener (index);
    if (listener != nullptr)
        listener->tabClicked (makeEvent (index), TabClickKind::watchListGroup);
}

void CMyStockTabBarComponent::groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    const int index = findGroupTab (previousName);
    if (change == WatchListChange::created)
    {
        addTab ({ .id = groupId + group.text, .text = group.text });
        if (const int added = findGroupTab (group); added >= 0 && ! CMyStockMgr::getInstance()->isChangedElsewhere())
            handleTabClick (added);                      // the user goes to what he made
    }
    else if (index >= 0 && change == WatchListChange::deleted && isGroupTab (index))
    {
        if (namedGroup.text.equalsIgnoreCase (group.text))
        {
            namedGroup = GroupName();
            nameEditor.setVisible (false);
            nameTip.setVisible (false);
        }
        const bool shown = index == getCurrentIndex();
        removeTab (index);
        if (shown)
            markGroup (GroupName (getMyStockGroupName()));
    }
    else if (index >= 0 && group.text != previousName.text)
    {
        changeTab (index, groupId + group.text, group.text);
    }
}

void CMyStockTabBarComponent::createGroup()
{
    finishNaming();
    const auto right = CMyStockMgr::getInstance()->checkUserRight();
    if (right == WatchListResult::signInNeeded)
        return requestLoginDialog ("自选股"_s);
    if (right != WatchListResult::done)
        return;
    if (const auto group = CMyStockMgr::getInstance()->createGroup())
        startNaming (*group);
    else
        showQZMessageBox ("提示"_s, "最多只能创建9个组合，谢谢！"_s);
}

bool CMyStockTabBarComponent::isNameTaken (const juce::String& name, const juce::String& except) const
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (name != except && getTab (i).text.equalsIgnoreCase (name))
            return true;
    return false;
}

//======================================================================================================================
void CMyStockTabBarComponent::startNaming (const GroupName& group)
{
    namedGroup = group;
    nameEditor.setText (group.text, false);
    nameEditor.setVisible (true);
    if (auto* parent = getParentComponent())
        parent->addChildComponent (nameTip);
    placeNameEditor();
    nameEditor.grabKeyboardFocus();
    nameEditor.selectAll();
}

void CMyStockTabBarComponent::placeNameEditor()
{
    if (! nameEditor.isVisible())
        return;
    const auto place = getTabBounds (findGroupTab (namedGroup)).getIntersection (getLocalBounds());      // empty when scrolled away
    nameEditor.setBounds (place);
    nameEditor.toFront (false);
    const int y = getY() >= 22 ? getY() - 22 : getBottom() + 2;          // a bar at the top edge has no room above
    nameTip.setTopLeftPosition (getX() + place.getX(), y);
    nameTip.setVisible (! place.isEmpty());
    nameTip.toFront (false);
}

void CMyStockTabBarComponent::textEditorEscapeKeyPressed (juce::TextEditor&)
{
    nameEditor.setText (namedGroup.text, false);
    finishNaming();
}

void CMyStockTabBarComponent::textEditorFocusLost (juce::TextEditor&)
{
    if (! nameEditor.hasKeyboardFocus (true))            // the toolkit tells this a moment later: the next group may be being named
        finishNaming();
}

// A name that can't be taken leaves the group with the one it has.
void CMyStockTabBarComponent::finishNaming()
{
    if (! nameEditor.isVisible())
        return;
    const auto group = std::exchange (namedGroup, GroupName());
    const auto text = nameEditor.getText();
    nameEditor.setVisible (false);
    nameTip.setVisible (false);
    if (text.isNotEmpty() && text != group.text && ! isNameTaken (text, group.text))
        CMyStockMgr::getInstance()->renameGroup (group, GroupName (text));
}

//======================================================================================================================
void CMyStockTabBarComponent::RightClicks::mouseUp (const juce::MouseEvent& event)
{
    isPressed = false;                                   // the clicked tab has heard of it before
    if (! event.mods.isPopupMenu() || event.source.hasMovedSignificantlySincePressed())          // however long it was held
        return;
    if (event.eventComponent == &owner.nameEditor)
        return;                                          // it has a menu of its own
    const auto place = event.getEventRelativeTo (&owner).getPosition();
    for (int i = 0; i < owner.getNumTabs(); ++i)
        if (owner.isGroupTab (i) && owner.getTabBounds (i).contains (place))
        {
            // After the click has chosen the tab.
            callLater (owner, [&bar = owner, id = owner.getTab (i).id] { bar.showGroupTabMenu (bar.findTab (id)); });
            return;
        }
}

void CMyStockTabBarComponent::showGroupTabMenu (int index)
{
    if (index < 0)
        return;
    enum { remove = 1, rename = 2 };
    const GroupName group (getTab (index).text);
    CBuryPopupMenu menu (this);
    menu.addItem (remove, "删除"_s);
    menu.addItem (rename, "板块改名"_s);

    const SafePointer<CMyStockTabBarComponent> alive (this);
    const int chosen = menu.show();
    if (chosen == remove)
    {
        if (askOkOrCancel ("提示"_s, "确定要删除所选的自选股板块？"_s) == dialogOk)
            CMyStockMgr::getInstance()->deleteGroup (group);
    }
    else if (chosen == rename && alive != nullptr)
    {
        const auto name = askForGroupName (group.text, [alive, group] (const juce::String& text)
        {
            return alive != nullptr && alive->isNameTaken (text, group.text);
        });
        if (name.isNotEmpty())
            CMyStockMgr::getInstance()->renameGroup (group, GroupName (name));
    }
}

//======================================================================================================================
int CMyStockTabBarComponent::getExtraWidth() const { return addGroupWidth + addStockWidth + rightMargin; }

void CMyStockTabBarComponent::placeExtras (juce::Rectangle<int> rest)
{
    if (addGroupButton == nullptr)                       // while the base is being built
        return;
    addGroupButton->setBounds (rest.removeFromLeft (addGroupWidth));
    addStockButton->setBounds (rest.withTrimmedRight (rightMargin).removeFromRight (addStockWidth));
    placeNameEditor();
}

void CMyStockTabBarComponent::resized()
{
    CTabBarButtonWithPopupMenu::resized();
    placeNameEditor();
}

void CMyStockTabBarComponent::lookAndFeelChanged()
{
    CTabBarButtonWithPopupMenu::lookAndFeelChanged();
    const auto text = findColour (skin::tabBar::text);
    nameEditor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    nameEditor.setColour (juce::TextEditor::textColourId, text);
    nameEditor.setColour (juce::TextEditor::highlightedTextColourId, juce::Colours::white);
    nameEditor.setColour (juce::TextEditor::highlightColourId, findColour (skin::tabBar::tabOn));
    nameEditor.setColour (juce::TextEditor::outlineColourId, {});
    nameEditor.setColour (juce::TextEditor::focusedOutlineColourId, {});
    nameEditor.setColour (juce::CaretComponent::caretColourId, text);
    nameEditor.applyColourToAllText (text);
}
