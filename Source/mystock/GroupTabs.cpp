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
const juce::String groupIdPrefix = "group:";             // before the name, in the ids of group tabs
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
        constexpr int noTab = -1;
        if (listener != nullptr)
            listener->tabClicked ({ *this, noTab, {}, {} }, TabClickKind::addStock);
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

    changes = getWatchLists().changed.subscribe ([this] (WatchListChange change, const GroupName& group, const GroupName& previousName)
    {
        groupChanged (change, group, previousName);
    });
    userChanges = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { reloadGroupTabs(); });
    lookAndFeelChanged();
}

CMyStockTabBarComponent::~CMyStockTabBarComponent() { removeMouseListener (&rightClicks); }

void CMyStockTabBarComponent::loadTabs (const juce::var& description)
{
    CTabBarButtonWithPopupMenu::loadTabs (description);
    reloadGroupTabs();
}

// Makes the tabs of the present user's groups anew. The tab that was on stays on if there is still one of that name.
void CMyStockTabBarComponent::reloadGroupTabs()
{
    nameEditor.setVisible (false);                       // the former user may have been typing a name
    nameTip.setVisible (false);
    const auto formerTabText = getCurrentTabText();
    for (int i = getNumTabs(); --i >= 0;)
        if (isGroupTab (i))
            removeTab (i);
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        if (! isDefaultGroup (group.name.text))
            addTab ({ .id = groupIdPrefix + group.name.text, .text = group.name.text });
    const bool wasCurrentTabRemoved = getCurrentIndex() < 0;
    if (wasCurrentTabRemoved && getNumTabs() > 0)
        markGroup (GroupName (formerTabText));
}

bool CMyStockTabBarComponent::isGroupTab (int index) const { return getTab (index).id.startsWith (groupIdPrefix); }

// Each group that the user made has a tab of its own. The default group has a fixed tab, which bears its name.
int CMyStockTabBarComponent::findGroupTab (const GroupName& group) const
{
    for (int i = 0; i < getNumTabs(); ++i)
    {
        const auto& tab = getTab (i);
        const bool isTabOfGroup = isGroupTab (i) ? tab.id.equalsIgnoreCase (groupIdPrefix + group.text)
                                                 : isDefaultGroup (group.text) && tab.text == getMyStockGroupName();
        if (isTabOfGroup)
            return i;
    }
    return -1;
}

// The list shows this group now, so its tab is turned on. A group that has no tab any more is replaced by the default group.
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
    const auto clickedId = getTab (index).id;
    finishNaming();
    const bool isAlreadyShown = clickedId == getCurrentTabName();
    if (rightClicks.isButtonDown && isAlreadyShown)
        return;                                          // a right click opens the tab's menu, and the list keeps its order and marked row
    CTabBarButtonWithPopupMenu::handleTabClick (index);
}

// Tells the page which list the clicked tab stands for.
void CMyStockTabBarComponent::tellListener (int index)
{
    const bool listsRecentShares = index == 0;           // what the user looked at; nothing can be added there
    addStockButton->setVisible (! listsRecentShares);
    if (! isGroupTab (index))
        return CTabBarButtonWithPopupMenu::tellListener (index);
    if (listener != nullptr)
        listener->tabClicked (makeEvent (index), TabClickKind::watchListGroup);
}

// A group was made, deleted or renamed, here or on another device of the user: the tabs follow.
void CMyStockTabBarComponent::groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    if (change == WatchListChange::created)
    {
        addTab ({ .id = groupIdPrefix + group.text, .text = group.text });
        const int newTab = findGroupTab (group);
        const bool wasMadeHere = ! CMyStockMgr::getInstance()->isChangedElsewhere();
        if (newTab >= 0 && wasMadeHere)
            handleTabClick (newTab);                     // the user goes to what he made
        return;
    }

    const int index = findGroupTab (previousName);
    if (index < 0)
        return;
    if (change == WatchListChange::deleted && isGroupTab (index))
        removeGroupTab (index);
    else if (group.text != previousName.text)
        changeTab (index, groupIdPrefix + group.text, group.text);
}

// The group is gone. If its list was on show, that of the default group takes its place.
void CMyStockTabBarComponent::removeGroupTab (int index)
{
    const bool isBeingNamed = namedGroup.text.equalsIgnoreCase (getTab (index).text);
    if (isBeingNamed)
    {
        namedGroup = GroupName();
        nameEditor.setVisible (false);
        nameTip.setVisible (false);
    }
    const bool wasShown = index == getCurrentIndex();
    removeTab (index);
    if (wasShown)
        markGroup (GroupName (getMyStockGroupName()));
}

// The button "+": makes a group with a proposed name, over which the user can type another one.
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

// Whether another group has this name. The group that gets the name may also keep its own.
bool CMyStockTabBarComponent::isNameTaken (const juce::String& name, const juce::String& ownName) const
{
    if (name == ownName)
        return false;
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTab (i).text.equalsIgnoreCase (name))
            return true;
    return false;
}

//======================================================================================================================
// Lets the user type a name into the group's tab.
void CMyStockTabBarComponent::startNaming (const GroupName& group)
{
    namedGroup = group;
    nameEditor.setText (group.text, false);
    nameEditor.setVisible (true);
    if (auto* parent = getParentComponent())
        parent->addChildComponent (nameTip);             // outside of this bar, which has no room for the hint
    placeNameEditor();
    nameEditor.grabKeyboardFocus();
    nameEditor.selectAll();
}

// The field for a group's name covers the group's tab. A hint stands above the bar, or below if the bar is at the top edge.
void CMyStockTabBarComponent::placeNameEditor()
{
    if (! nameEditor.isVisible())
        return;
    const auto visiblePart = getTabBounds (findGroupTab (namedGroup)).getIntersection (getLocalBounds());
    nameEditor.setBounds (visiblePart);
    nameEditor.toFront (false);

    constexpr int gap = 2;
    const int yAbove = getY() - nameTip.getHeight() - gap;
    nameTip.setTopLeftPosition (getX() + visiblePart.getX(), yAbove >= 0 ? yAbove : getBottom() + gap);
    const bool isScrolledAway = visiblePart.isEmpty();
    nameTip.setVisible (! isScrolledAway);
    nameTip.toFront (false);
}

// Escape leaves the group with the name that it has.
void CMyStockTabBarComponent::textEditorEscapeKeyPressed (juce::TextEditor&)
{
    nameEditor.setText (namedGroup.text, false);
    finishNaming();
}

// The toolkit reports the loss of the keyboard a moment late. If the user names the next group by then, the field has the keyboard again.
void CMyStockTabBarComponent::textEditorFocusLost (juce::TextEditor&)
{
    if (! nameEditor.hasKeyboardFocus (true))
        finishNaming();
}

// The group gets the name that the user has typed into its tab. If that is empty or another group's, the group keeps the name it has.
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
// A right click on a group's tab opens a menu. A long press counts, too; a drag doesn't.
void CMyStockTabBarComponent::RightClicks::mouseUp (const juce::MouseEvent& event)
{
    isButtonDown = false;                                // handleTabClick, which asks for this, was called before
    if (! event.mods.isPopupMenu() || event.source.hasMovedSignificantlySincePressed())
        return;
    if (event.eventComponent == &owner.nameEditor)
        return;                                          // the text field has a menu of its own
    const auto place = event.getEventRelativeTo (&owner).getPosition();
    for (int i = 0; i < owner.getNumTabs(); ++i)
        if (owner.isGroupTab (i) && owner.getTabBounds (i).contains (place))
        {
            // The click first turns the tab on, then the menu opens.
            callLater (owner, [&bar = owner, id = owner.getTab (i).id] { bar.showGroupTabMenu (bar.findTab (id)); });
            return;
        }
}

// The menu of a group's tab: the group can be deleted or renamed.
void CMyStockTabBarComponent::showGroupTabMenu (int index)
{
    if (index < 0)
        return;                                          // the group was deleted meanwhile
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
    if (addGroupButton == nullptr)
        return;                                          // the base class calls this from its constructor, when there are no buttons yet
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
