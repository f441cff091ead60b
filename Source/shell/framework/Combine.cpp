#include "shell/framework/Combine.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UsageRecords.h"
#include "constants/Labels.h"
#include "shell/framework/BaseContent.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

CombineComponent::CombineComponent (const PanelContext& context) : BaseComponent (context), ownContext (context) {}

void CombineComponent::onLoginChanged()
{
    shownGroup.onLoginChanged();
    BaseComponent::onLoginChanged();
}

//======================================================================================================================
// A page file says either which panel each tab shows, or which panel belongs to each kind of security ("AssociateWithStock").
void CombineComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    associations.clear();

    if (settings.hasProperty ("AssociateWithStock"))
    {
        for (const auto& entry : readElements (settings, "AssociateWithStock"))
            associations.emplace (static_cast<SecurityKind> (readInt (entry, "typeStock")), entry);     // the first of a kind counts
        return;
    }

    const auto formerState = getStateToRestore();
    if (! readBool (settings, "minimizeButton"))
        minimizeMode = noMinimizeButton;
    else
        minimizeMode = readBool (formerState, "Minimized") ? minimized : notMinimized;

    setMenuTabBar (settings);
    shownGroup.restore (formerState["Group"].toString());
    contents = readElements (settings, "CombineContent");
    setUpTabs (settings);
}

// The tab bar, with arrows that open menus. It shows the panel as minimised if the user left it so.
void CombineComponent::setMenuTabBar (const juce::var& settings)
{
    const auto description = settings["MenuTabBar"].clone();
    if (auto* object = description.getDynamicObject())
    {
        object->setProperty ("minimized", minimizeMode == minimized);
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
    }
}

// Begins with the tab that was open when the user left the page, or else with the list for which the page is opened.
void CombineComponent::setUpTabs (const juce::var& settings)
{
    if (const auto formerTab = getFormerTab())
    {
        showContentAt (*formerTab);
        selectTab (*formerTab);
        return;
    }
    constexpr int firstTab = 0, recentlyBrowsedTab = 1;
    const bool opensOnRecent = readInt (settings, "typeLinkage") == ComponentParams::recentlyBrowsed;
    showContentAt (opensOnRecent ? recentlyBrowsedTab : firstTab);
}

// The tab that was open when the user left the page. None: the page is opened anew, or the tab is there no more.
std::optional<int> CombineComponent::getFormerTab() const
{
    const int tab = readInt (getStateToRestore(), "Tab", -1);
    return tab >= 0 && tab < contents.size() ? std::optional (tab) : std::nullopt;
}

// For the next time the user comes to the page: the state of the panel on show and, if there are several tabs, which one it was.
juce::var CombineComponent::getPageState() const
{
    auto state = content ? content->getPageState().clone() : juce::var();
    if (contents.size() < 2 || shownContent < 0)
        return state;
    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("Tab", shownContent);
    state.getDynamicObject()->setProperty ("Minimized", minimizeMode == minimized);
    state.getDynamicObject()->setProperty ("Group", shownGroup.getName());
    return state;
}

// Marks the tab without reporting a click, as its panel is shown already.
void CombineComponent::selectTab (int index)
{
    if (tabBar == nullptr || index == tabBar->getCurrentIndex())
        return;
    tabBar->setListener (nullptr);
    tabBar->setCurrentIndex (index);
    tabBar->setListener (this);
}

//======================================================================================================================
// Shows the panel of the tab. If it waits for a command, it stays empty until it is told the group to show.
void CombineComponent::showContentAt (int index, bool waitsForCommand)
{
    const auto settings = contents[index];
    if (! settings.isObject())
        return;

    if (showContent (settings["ContentName"].toString(), settings, waitsForCommand))
        shownContent = index;
    resized();
}

// What panels of later tabs are to restore: order and selected row ("List") were those of the first panel.
static juce::var withoutListState (const juce::var& pageState)
{
    const auto rest = pageState.clone();
    if (auto* object = rest.getDynamicObject())
        object->removeProperty ("List");
    return rest;
}

// Usage records name the list in which a stock was opened. These two lists have names of their own there, the others that of the page.
static juce::String getNameForUsageRecords (const juce::String& panelKind, const juce::String& pageTitle)
{
    if (panelKind == "ReportList")
        return "报价列表"_s;
    if (panelKind == "RelationBlock")
        return "关联报价"_s;
    return pageTitle;
}

// Replaces the panel on show by the one of this name. False: there is no such panel, and the former one stays.
bool CombineComponent::showContent (const juce::String& name, const juce::var& settings, bool waitsForCommand)
{
    const auto kind = PanelFactory::kindOf (name);
    auto context = ownContext;
    context.componentName = name;
    context.groupName = getNameForUsageRecords (kind, ownContext.groupName);
    context.waitsForCommand = waitsForCommand;

    const bool isFirstPanel = ! content;
    if (! isFirstPanel)
    {
        context.params.code.clear();                     // the first panel has shown the security for which the page was opened
        context.stateToRestore = withoutListState (getStateToRestore());
    }

    // A combination inside this one has no tabs for watch lists, so it is made here and not by the panel factory.
    if (kind == "CombineComponent")
        return content.show (context, settings, [] (const PanelContext& inner) { return std::make_unique<CombineComponent> (inner); });
    return content.show (context, settings);
}

// Shows the panel that the page file has for the present kind of security. If it names none, the neighbour gets the room.
void CombineComponent::showAssociatedContent (const juce::var& entry)
{
    const auto name = entry["ContentName"].toString();
    if (name.isEmpty())
    {
        if (container != nullptr)
            container->onPanelVisibilityChanged (false);
        return;
    }

    showContent (name, entry["Archive"]);
    if (container != nullptr)
        container->onPanelVisibilityChanged (true);
    resized();
}

//======================================================================================================================
// Which panel a security gets, where the page file has one for each kind.
CombineComponent::SecurityKind CombineComponent::getKind (const juce::String& code)
{
    const bool isSector = code.containsIgnoreCase ("qz");                        // as in "QZ885301"
    if (isSector)
        return SecurityKind::block;

    const auto info = findSecurity (code);
    const bool isBShare = info.checkType (bShare);       // B shares get the same panel as an index
    return info.isIndex() || isBShare ? SecurityKind::index : SecurityKind::stock;
}

// The page shows another security. If that is of another kind, another panel may belong to it.
void CombineComponent::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen) || associations.empty())
        return;

    const auto kind = getKind (command.getText ("Code"));
    if (kind == securityKind)
        return;
    securityKind = kind;
    if (const auto entry = associations.find (kind); entry != associations.end())
        showAssociatedContent (entry->second);
}

// Tells the watch list inside which of the user's groups to show. Other panels ignore it.
void CombineComponent::sendGroup (const juce::String& group)
{
    if (content)
        postCommand (ComponentCommand (HubCommand::showGroup).set ("GroupName", group).set ("ComponentName", content->getComponentName()));
}

//======================================================================================================================
void CombineComponent::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (tab.isMinimizeButton())
    {
        toggleMinimized();
    }
    else if (kind == TabClickKind::tab && tab.index >= 0)
    {
        showContentAt (tab.index);
        sendGroup (shownGroup.getName());
    }
    else if (kind == TabClickKind::popupArrow)
    {
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group) { openGroup (index, group); });
    }
}

// The user has chosen a watch-list group in the menu of this tab.
void CombineComponent::openGroup (int tabIndex, const juce::String& group)
{
    if (tabIndex != tabBar->getCurrentIndex())
    {
        showContentAt (tabIndex);
        selectTab (tabIndex);
    }
    tabBar->setTabText (tabIndex, group);
    shownGroup.choose (group);
    sendGroup (group);
}

void CombineComponent::tabChanged (const TabEvent& tab)
{
    if (tab.isMinimizeButton())
        toggleMinimized();
    else if (tab.index >= 0 && tab.text.isNotEmpty())                            // no text: a click beside the tabs
        showContentAt (tab.index);
}

// Folds the panel to its tab bar, or opens it again.
void CombineComponent::toggleMinimized()
{
    minimizeMode = minimizeMode == minimized ? notMinimized : minimized;
    if (content)
        content->setVisible (minimizeMode == notMinimized);                      // else the keys would go to a chart out of sight
    if (container != nullptr)
        container->onPanelLayoutChanged();
}

//======================================================================================================================
CombineComponent* CombineComponent::getNestedCombination() const { return dynamic_cast<CombineComponent*> (content.get()); }

int CombineComponent::getMinimizeMode() const
{
    const auto* nested = getNestedCombination();
    return nested != nullptr ? nested->getMinimizeMode() : minimizeMode;
}

int CombineComponent::getCollapsedHeight() const
{
    if (tabBar != nullptr)
        return tabBar->height + 2;
    const auto* nested = getNestedCombination();
    return nested != nullptr ? nested->getCollapsedHeight() : 0;
}

bool CombineComponent::wantsMinimizeButton() const
{
    const auto* nested = getNestedCombination();
    return nested != nullptr ? nested->wantsMinimizeButton() : minimizeMode != noMinimizeButton;
}

// Tells the toolkit which part of this panel gets the keyboard. Null: none, as charts leave the keyboard to the list that they follow, until the
// user clicks on one of them.
std::unique_ptr<juce::ComponentTraverser> CombineComponent::createKeyboardFocusTraverser()
{
    const auto* partWithKeys = BaseContent::getPartWithKeyboard();
    const auto* listInUse = partWithKeys != nullptr ? partWithKeys->findActiveComponent() : nullptr;
    const bool followsListInUse = listInUse != nullptr && isSubscribed (HubCommand::stockChosen, listInUse->getComponentName());
    return followsListInUse ? nullptr : BaseComponent::createKeyboardFocusTraverser();
}

// Keys that the panel inside gets. The others are for the page: letters, for instance, begin a search for a security.
static bool isForContent (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    static const int keysWithoutModifier[] = { Key::F5Key, Key::F10Key, Key::upKey, Key::downKey, Key::returnKey, Key::pageUpKey,
                                               Key::pageDownKey, Key::insertKey, Key::deleteKey };

    if (key.isKeyCode (Key::leftKey) || key.isKeyCode (Key::rightKey))
        return true;
    return ! key.getModifiers().isAnyModifierKeyDown() && std::ranges::find (keysWithoutModifier, key.getKeyCode()) != std::end (keysWithoutModifier);
}

// Escape leads back to the tab before. Other keys are for the panel inside, unless that is minimised.
bool CombineComponent::keyPressed (const juce::KeyPress& key)
{
    const bool isEscape = key.isKeyCode (juce::KeyPress::escapeKey) && ! key.getModifiers().isAnyModifierKeyDown();
    if (isEscape)
    {
        if (tabBar == nullptr || ! tabBar->selectPreviousTab())
            return false;
        grabKeyboardFocus();                             // for the list that is back
        return true;
    }
    return isForContent (key) && minimizeMode != minimized && BaseComponent::keyPressed (key);
}

void CombineComponent::resized()
{
    const auto area = placeTabBarAndGetRest();
    content.setBounds (minimizeMode == minimized ? juce::Rectangle<int>() : area);
}

//======================================================================================================================
// Recently browsed securities and the watch list share a page. How it is opened says which of them comes first.
void CombineComponentEx::setUpTabs (const juce::var& settings)
{
    const int listKind = readInt (settings, "typeLinkage", ComponentParams::noList);
    const bool opensOnRecent = listKind == ComponentParams::recentlyBrowsed;
    const bool hasAddButton = ! opensOnRecent;           // shares are added to the watch list
    makeMyStockTabBar (settings["MyStockTabBar"], hasAddButton);

    const auto formerTab = getFormerTab();
    if (! formerTab && listKind == ComponentParams::noList)
    {
        showContentAt (0);
        return;
    }

    const int tabOfList = findTabOf (opensOnRecent ? "RecentBrowseList" : "MyStockList");
    const int firstTab = formerTab.value_or (tabOfList);
    selectTab (firstTab);                                // before its panel is made, as the watch list then marks the tab of its group
    showContentAt (firstTab);
}

// The bar with a tab for each group of the watch list. Where watch lists aren't offered, it is a plain one.
void CombineComponentEx::makeMyStockTabBar (const juce::var& description, bool withAddButton)
{
    if (! description.isObject())
        return;
    const auto& makeGroupTabs = getWatchLists().makeTabBar;
    setTabBar (makeGroupTabs ? makeGroupTabs (this, withAddButton) : std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
}

// The last tab that shows this panel; the first tab when none does.
int CombineComponentEx::findTabOf (const juce::String& panelName) const
{
    for (int i = contents.size(); --i > 0;)
        if (contents[i]["ContentName"] == panelName)
            return i;
    return 0;
}

// The tab bar of the watch lists also has a tab for each group, and a button that adds a share to the group on show.
void CombineComponentEx::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::watchListGroup)
    {
        constexpr int watchListTab = 1;                  // in mystock.json
        constexpr bool waitsForGroup = true;
        showContentAt (watchListTab, waitsForGroup);
        sendGroup (tab.text);
    }
    else if (kind == TabClickKind::addStock)
    {
        postCommand (ComponentCommand (HubCommand::addStocks));
    }
    else
    {
        CombineComponent::tabClicked (tab, kind);
    }
    recordTabUse (tab.text);
}

// The operator wants to know how often reports and announcements are looked at on the page 全景图.
void CombineComponentEx::recordTabUse (const juce::String& tabText) const
{
    if (getGroupName() != "全景图"_s || (tabText != "研报"_s && tabText != "公告"_s))
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = "全景图"_s, .firstModule = "功能点击"_s, .secondModule = tabText });
    reportPageView (tabText);
}
