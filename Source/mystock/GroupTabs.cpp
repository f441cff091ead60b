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

static constexpr int addGroupWidth = 30, addStockWidth = 110, rightMargin = 5;
static const juce::String groupIdPrefix = "group:";      // before the name, in the ids of group tabs

static TabItem makeGroupTab (const GroupName& group) { return { .id = groupIdPrefix + group.text, .text = group.text }; }

class CMyStockTabBarComponent::AddGroupButton : public juce::Button
{
public:
    AddGroupButton() : juce::Button ({}) { setWantsKeyboardFocus (false); }
    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        g.setColour (findColour (over ? skin::tabBar::textHover : skin::tabBar::text));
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
        g.setColour (findColour (over ? skin::tabBar::textHover : skin::tabBar::text));
        g.drawEllipse (circle, 1.0f);
        g.fillRect (circle.withSizeKeepingCentre (7.0f, 1.0f));
        g.fillRect (circle.withSizeKeepingCentre (1.0f, 7.0f));
        g.setFont (makeYaHeiFont (17.0f));
        drawText (g, "添加自选股"_s, getLocalBounds().withTrimmedLeft (18), juce::Justification::centredLeft);
    }
};

CMyStockTabBarComponent::CMyStockTabBarComponent (TabBarListener* pageListener, bool withAddButton)
    : CTabBarButtonWithPopupMenu (pageListener), addGroupButton (std::make_unique<DoubleClickCountsOnce<AddGroupButton>>()),
      addStockButton (std::make_unique<AddStockButton>())
{
    addGroupButton->onClick = [this] { createGroup(); };
    addStockButton->onClick = [this] { addStockClicked(); };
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
    changes = getWatchLists().changed.subscribe (std::bind_front (&CMyStockTabBarComponent::groupChanged, this));
    userChanges = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { reloadGroupTabs(); });
    lookAndFeelChanged();
}

CMyStockTabBarComponent::~CMyStockTabBarComponent() { removeMouseListener (&rightClicks); }

void CMyStockTabBarComponent::loadTabs (const juce::var& description)
{
    CTabBarButtonWithPopupMenu::loadTabs (description);
    reloadGroupTabs();
}

// Makes the tabs of the present user's groups anew. The current tab stays on if the present user has a group of the same name, too.
void CMyStockTabBarComponent::reloadGroupTabs()
{
    hideNameEditor();
    const auto formerTabText = getCurrentTabText();
    for (int i = getNumTabs() - 1; i >= 0; --i)
        if (isGroupTab (i))
            removeTab (i);
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        if (! isDefaultGroup (group.name.text))
            addTab (makeGroupTab (group.name));
    const bool wasCurrentTabRemoved = getCurrentIndex() < 0;
    if (wasCurrentTabRemoved && getNumTabs() > 0)
        markGroup (GroupName (formerTabText));
}

bool CMyStockTabBarComponent::isGroupTab (int index) const { return getTab (index).id.startsWith (groupIdPrefix); }

static bool isTabOfGroup (const TabItem& tab, const GroupName& group)
{
    const bool areBothDefault = isDefaultGroup (tab.text) && isDefaultGroup (group.text);
    return areBothDefault || tab.id.equalsIgnoreCase (groupIdPrefix + group.text);
}

// Finds the tab of a group. Returns -1 if there is none.
int CMyStockTabBarComponent::findGroupTab (const GroupName& group) const
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOfGroup (getTab (i), group))
            return i;
    return -1;
}

// Turns on the tab of the group that the list shows now, or the default group's tab if it has none. The button that adds shares appears.
void CMyStockTabBarComponent::markGroup (const GroupName& group)
{
    int index = findGroupTab (group);
    if (index < 0)
        index = findGroupTab (getDefaultGroup());
    if (index >= 0 && index != getCurrentIndex())
        markAsCurrent (index);
    addStockButton->setVisible (true);
}

// Called when the user clicks a tab: the page shows the list that belongs to it. A click on the tab that is already on
// loads its list again.
void CMyStockTabBarComponent::handleTabClick (int index)
{
    // If he was typing a new name into a tab, it is taken over first.
    finishNaming();

    // A right click is meant for the menu of the tab. It doesn't load the same list again, which would lose its order and
    // its selected row.
    const bool isAlreadyOn = index == getCurrentIndex();
    if (rightClicks.isRightButtonDown && isAlreadyOn)
        return;
    CTabBarButtonWithPopupMenu::handleTabClick (index);
}

// Tells the page which tab was clicked, so that it shows the tab's list of shares.
// Some tabs stand for the user's groups, which are his watch lists.
void CMyStockTabBarComponent::tellListener (int index)
{
    // The first tab lists what the user looked at last. He can't add shares there, so the button for that is hidden.
    constexpr int recentlyViewedTab = 0;
    addStockButton->setVisible (index != recentlyViewedTab);
    if (! isGroupTab (index))
        CTabBarButtonWithPopupMenu::tellListener (index);
    else if (listener != nullptr)
        listener->tabClicked (makeEvent (index), TabClickKind::watchListGroup);
}

// 添加自选股: the page lets the user add shares to the group on show.
void CMyStockTabBarComponent::addStockClicked()
{
    finishNaming();
    const TabEvent noTab { .bar = *this, .index = -1, .id = {}, .text = {} };
    if (listener != nullptr)
        listener->tabClicked (noTab, TabClickKind::addStock);
}

// Each of the user's groups, which are his watch lists, has a tab. Called when a group was made, deleted, renamed,
// or got other shares, here or on another device of the user.
void CMyStockTabBarComponent::groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    // A group that the user has just made here is opened at once.
    if (change == WatchListChange::created)
    {
        addTab (makeGroupTab (group));
        const int newTab = findGroupTab (group);
        const bool wasMadeHere = ! CMyStockMgr::getInstance()->isChangedElsewhere();
        if (newTab >= 0 && wasMadeHere)
            handleTabClick (newTab);
        return;
    }

    // The tab still has the previous name of the group.
    const int index = findGroupTab (previousName);
    if (index < 0)
        return;

    // Remove or rename the tab. If the group only got other shares, the tab stays as it is.
    const bool wasRenamed = group.text != previousName.text;
    if (change == WatchListChange::deleted)
        removeGroupTab (index);
    else if (wasRenamed)
        changeTab (index, makeGroupTab (group).id, group.text);
}

// Removes the tab of a group that was deleted. If this tab was on, the default group's tab is turned on.
void CMyStockTabBarComponent::removeGroupTab (int index)
{
    if (isBeingNamed (index))
        endNaming();
    const bool wasOn = index == getCurrentIndex();
    removeTab (index);
    if (wasOn)
        markGroup (getDefaultGroup());
}

// The button "+": makes a group with a proposed name, over which the user can type another name.
void CMyStockTabBarComponent::createGroup()
{
    finishNaming();
    auto* manager = CMyStockMgr::getInstance();
    const auto userRight = manager->checkUserRight();
    if (userRight == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
    if (userRight != WatchListResult::done)
        return;
    if (const auto newGroup = manager->createGroup())
        startNaming (*newGroup);
    else
        showQZMessageBox ("提示"_s, "最多只能创建9个组合，谢谢！"_s);
}

bool CMyStockTabBarComponent::isNameTaken (const juce::String& name) const
{
    for (int i = 0; i < getNumTabs(); ++i)
        if (getTab (i).text.equalsIgnoreCase (name))
            return true;
    return false;
}

// Lets the user type a name into the group's tab.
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

// The user types the name of a group, which is one of his watch lists, right into its tab.
// Puts the text field for that over the tab, and a hint (`nameTip`) above or below the tab bar.
void CMyStockTabBarComponent::placeNameEditor()
{
    if (! nameEditor.isVisible())
        return;
    const auto visiblePart = getTabBounds (findGroupTab (namedGroup)).getIntersection (getLocalBounds());
    nameEditor.setBounds (visiblePart);
    nameEditor.toFront (false);

    // The hint lies outside the bar, in the component around it. It stands below the bar if there is no room above.
    constexpr int gap = 2;
    const int yAbove = getY() - nameTip.getHeight() - gap;
    nameTip.setTopLeftPosition (getX() + visiblePart.getX(), yAbove >= 0 ? yAbove : getBottom() + gap);

    // The tabs can be scrolled. Without the tab in sight, there is no hint.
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

// The group gets the name that the user has typed into its tab, unless the field is empty or another tab has that name.
void CMyStockTabBarComponent::finishNaming()
{
    if (! nameEditor.isVisible())
        return;
    const auto group = namedGroup;
    const GroupName newName (nameEditor.getText());
    endNaming();
    if (newName.text.isNotEmpty() && ! isNameTaken (newName.text))
        CMyStockMgr::getInstance()->renameGroup (group, newName);
}

// A right click on the tab of a group opens a menu. Groups are the user's watch lists.
void CMyStockTabBarComponent::RightClicks::mouseUp (const juce::MouseEvent& event)
{
    isRightButtonDown = false;

    // If the user has moved the mouse while he held the button down, no menu opens. It does open after a long press, which
    // mouseWasClicked() wouldn't count as a click.
    const bool wasRightClick = event.mods.isPopupMenu() && ! event.source.hasMovedSignificantlySincePressed();

    // The text field in which the user types the name of a group has a menu of its own.
    const bool wasInTextField = event.eventComponent == &tabBar.nameEditor;
    if (! wasRightClick || wasInTextField)
        return;

    // The menu opens after this event. The tabs may have changed by then, so the tab is found again by its id.
    const auto clickedPoint = event.getEventRelativeTo (&tabBar).getPosition();
    for (int i = 0; i < tabBar.getNumTabs(); ++i)
        if (tabBar.isGroupTab (i) && tabBar.getTabBounds (i).contains (clickedPoint))
            callLater (tabBar, [&bar = tabBar, id = tabBar.getTab (i).id] { bar.showGroupTabMenu (bar.findTab (id)); });
}

// Opens the menu of a tab that stands for one of the user's groups, which are his watch lists.
// There, he can delete or rename the group.
void CMyStockTabBarComponent::showGroupTabMenu (int index)
{
    // The group may have been deleted since the click.
    if (index < 0)
        return;
    enum { remove = 1, rename = 2 };
    const GroupName group (getTab (index).text);
    PopupMenu menu (this);
    menu.addItem (remove, "删除"_s);
    menu.addItem (rename, "板块改名"_s);

    // This tab bar may be gone by the time the user has chosen, or has answered a question.
    const SafePointer<CMyStockTabBarComponent> thisBar (this);
    const int chosen = menu.show();
    if (chosen == remove && askOkOrCancel ("提示"_s, "确定要删除所选的自选股板块？"_s) == dialogOk)
        CMyStockMgr::getInstance()->deleteGroup (group);
    else if (chosen == rename && thisBar != nullptr)
    {
        // The group's own name doesn't count as taken.
        const auto isTaken = [thisBar, group] (const auto& text) { return thisBar != nullptr && text != group.text && thisBar->isNameTaken (text); };
        const auto name = askForGroupName (group.text, isTaken);
        if (name.isNotEmpty())
            CMyStockMgr::getInstance()->renameGroup (group, GroupName (name));
    }
}

int CMyStockTabBarComponent::getWidthOfAddedButtons() const { return addGroupWidth + addStockWidth + rightMargin; }

// Places the buttons "+" and 添加自选股 behind the tabs, and the field for a group's name.
void CMyStockTabBarComponent::placeAddedButtons (juce::Rectangle<int> areaBehindTabs)
{
    addGroupButton->setBounds (areaBehindTabs.removeFromLeft (addGroupWidth));
    addStockButton->setBounds (areaBehindTabs.withTrimmedRight (rightMargin).removeFromRight (addStockWidth));
    placeNameEditor();
}

void CMyStockTabBarComponent::lookAndFeelChanged()
{
    CTabBarButtonWithPopupMenu::lookAndFeelChanged();
    const auto text = findColour (skin::tabBar::text);
    nameEditor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    nameEditor.setColour (juce::TextEditor::highlightedTextColourId, juce::Colours::white);
    nameEditor.setColour (juce::TextEditor::highlightColourId, findColour (skin::tabBar::tabOn));
    nameEditor.setColour (juce::TextEditor::outlineColourId, {});
    nameEditor.setColour (juce::TextEditor::focusedOutlineColourId, {});
    nameEditor.setColour (juce::CaretComponent::caretColourId, text);
    nameEditor.applyColourToAllText (text);
}
