#include "shell/framework/Combine.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "constants/Labels.h"
#include "shell/framework/BaseContent.h"
#include "shell/framework/PageCommands.h"

CombineComponent::CombineComponent (const PanelContext& context) : BaseComponent (context), pageContext (context) {}

void CombineComponent::onLoginChanged()
{
    shownGroup.onLoginChanged();
    BaseComponent::onLoginChanged();
}

// Reads from the page file which panels this one can show: one for each tab, or one for each kind of security.
void CombineComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    associations.clear();
    if (! settings.hasProperty ("AssociateWithStock"))
        return makeTabs (settings);
    for (const auto& entry : readElements (settings, "AssociateWithStock"))
        associations.emplace (static_cast<SecurityKind> (readInt (entry, "typeStock")), entry);
}

// Makes the tab bar of this panel, and opens a tab. If the user was here before, he finds the panel as he left it.
void CombineComponent::makeTabs (const juce::var& settings)
{
    const auto formerState = getStateToRestore();

    // With this button, the user can minimise the panel, so that only the tab bar remains. Without it, minimizeMode
    // stays noMinimizeButton.
    const bool hasMinimizeButton = readBool (settings, "minimizeButton");
    if (hasMinimizeButton)
        minimizeMode = readBool (formerState, "Minimized") ? minimized : notMinimized;
    makeTabBar (settings);

    // The user keeps the stocks that he follows in groups. This is the group that he saw last.
    shownGroup.restore (formerState["Group"].toString());
    contents = readElements (settings, "CombineContent");
    showInitialTab (settings);
}

// Makes the tab bar, with arrows that open menus, and with a button that tells whether the panel is minimised.
void CombineComponent::makeTabBar (const juce::var& settings)
{
    const auto description = settings["MenuTabBar"].clone();
    if (auto* object = description.getDynamicObject())
    {
        object->setProperty ("minimized", isMinimized());
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
    }
}

// The tab with the list for which the user has opened the page. The stocks that he has looked at last have a tab of
// their own.
static int getTabOfRequestedList (const juce::var& settings)
{
    constexpr int firstTab = 0, recentlyBrowsedTab = 1;
    const int requestedList = readInt (settings, "typeLinkage");
    return requestedList == ComponentParams::recentlyBrowsed ? recentlyBrowsedTab : firstTab;
}

// Opens the tab that the user left open, or else shows the list for which he has opened the page.
void CombineComponent::showInitialTab (const juce::var& settings)
{
    if (const auto formerTab = getFormerTab())
        openTab (*formerTab);
    else
        showContentAt (getTabOfRequestedList (settings));
}

// The tab that was open when the user left the page. None: the page is opened anew, or the tab is there no more.
std::optional<int> CombineComponent::getFormerTab() const
{
    const int tab = readInt (getStateToRestore(), "Tab", -1);
    return tab >= 0 && tab < contents.size() ? std::optional (tab) : std::nullopt;
}

// Returns what the user finds again when he comes back to the page: the state of the panel that is open inside this one
// and, if this one has several tabs, also what he has chosen in the tab bar.
juce::var CombineComponent::getPageState() const
{
    auto state = content ? content->getPageState().clone() : juce::var();
    const bool hasSeveralTabs = contents.size() > 1;
    if (! content || ! hasSeveralTabs)
        return state;

    // The panel inside may have no state of its own.
    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("Tab", shownTab);
    state.getDynamicObject()->setProperty ("Minimized", isMinimized());

    // The user keeps the stocks that he follows in groups. This is the group on show.
    state.getDynamicObject()->setProperty ("Group", shownGroup.getName());
    return state;
}

// Marks the tab without reporting a click, as its panel is shown already.
void CombineComponent::markTab (int index)
{
    if (tabBar == nullptr || index == tabBar->getCurrentIndex())
        return;
    tabBar->setListener (nullptr);
    tabBar->setCurrentIndex (index);
    tabBar->setListener (this);
}

// Shows the panel of the tab. With waitsForCommand, the panel stays empty until a command tells it which group to show.
void CombineComponent::showContentAt (int tabIndex, bool waitsForCommand)
{
    const auto settings = contents[tabIndex];
    if (! settings.isObject())
        return;
    if (showContent (settings["ContentName"].toString(), settings, waitsForCommand))
        shownTab = tabIndex;
    resized();
}

// The state of a page without "List": the order and the selected row of one of its lists mean nothing to another list.
static juce::var withoutListState (const juce::var& pageState)
{
    const auto rest = pageState.clone();
    if (auto* object = rest.getDynamicObject())
        object->removeProperty ("List");
    return rest;
}

// Usage records tell in which list the user has opened a stock. Two lists have names of their own there. All other lists go by the title of the page.
static juce::String getTitleForUsageRecords (const juce::String& panelKind, const juce::String& pageTitle)
{
    if (panelKind == "ReportList")
        return "报价列表"_s;
    if (panelKind == "RelationBlock")
        return "关联报价"_s;
    return pageTitle;
}

// Makes a panel with tabs inside another one. Unlike the outer panel, it has no tabs for watch lists.
static std::unique_ptr<BaseComponent> makePanelWithPlainTabs (const PanelContext& context) { return std::make_unique<CombineComponent> (context); }

// Returns the function that makes a panel inside this one. An empty function stands for the usual way. A panel that has
// tabs itself gets none for the user's own lists of stocks.
static PanelFactory::Maker chooseMaker (const juce::String& panelName)
{
    const bool hasTabs = PanelFactory::kindOf (panelName) == "CombineComponent";
    return hasTabs ? PanelFactory::Maker (makePanelWithPlainTabs) : PanelFactory::Maker();
}

// Shows the panel called `name` inside this one. False: there is no such panel, and the former one stays. With
// `waitsForCommand`, the new panel stays empty until a command tells it what to show.
bool CombineComponent::showContent (const juce::String& name, const juce::var& settings, bool waitsForCommand)
{
    auto context = makeContext (name);
    context.waitsForCommand = waitsForCommand;
    return content.show (context, settings, chooseMaker (name));
}

// What a new panel begins with. Only the first one begins with the page's security, and with a list as the user left it.
PanelContext CombineComponent::makeContext (const juce::String& panelName) const
{
    auto context = pageContext;
    context.componentName = panelName;
    context.pageTitle = getTitleForUsageRecords (PanelFactory::kindOf (panelName), pageContext.pageTitle);
    const bool isFirstPanel = content.get() == nullptr;
    if (! isFirstPanel)
    {
        context.params.code.clear();
        context.stateToRestore = withoutListState (pageContext.stateToRestore);
    }
    return context;
}

// The user has chosen another kind of security, for instance a market index after a share. This shows the panel that
// the page file names for it. If it names none, the page hides the place of the panel.
void CombineComponent::showAssociatedContent (const juce::var& entryInPageFile)
{
    const auto name = entryInPageFile["ContentName"].toString();
    const bool hasPanel = name.isNotEmpty();

    // "Archive" holds the settings of the panel.
    if (hasPanel)
        showContent (name, entryInPageFile["Archive"]);
    if (container != nullptr)
        container->onPanelVisibilityChanged (hasPanel);
    resized();
}

// A page file can name a panel for each of these kinds of security. B shares get the same panel as indices.
CombineComponent::SecurityKind CombineComponent::getKind (const juce::String& code)
{
    const bool isSector = code.containsIgnoreCase ("qz");                        // as in "QZ885301"
    if (isSector)
        return SecurityKind::sector;
    const auto security = findSecurity (code);
    const bool isIndexOrBShare = security.isIndex() || security.checkType (bShare);
    return isIndexOrBShare ? SecurityKind::index : SecurityKind::stock;
}

// The page shows another security. If the security is of another kind, the page file may name another panel for it.
void CombineComponent::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen) || associations.empty())
        return;
    const auto kind = getKind (command.getText ("Code"));
    if (kind == securityKind)
        return;
    securityKind = kind;
    if (const auto association = associations.find (kind); association != associations.end())
        showAssociatedContent (association->second);
}

// The user has clicked the tab bar of this panel: a tab, the button that minimises the panel, or the arrow on a tab.
// His watch list has the stocks that he follows, divided into groups. The arrow opens a menu of these groups.
void CombineComponent::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (tab.isMinimizeButton())
        toggleMinimized();
    else if (kind == TabClickKind::popupArrow)
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group) { openGroup (index, group); });
    else if (kind == TabClickKind::tab)
    {
        showContentAt (tab.index);

        // If the tab contains the watch list, the list shows the group that the user saw last.
        showGroupInWatchList (shownGroup.getName());
    }
}

// The user has chosen a watch-list group in the menu of this tab.
void CombineComponent::openGroup (int tabIndex, const juce::String& group)
{
    if (tabIndex != tabBar->getCurrentIndex())
        openTab (tabIndex);
    tabBar->setTabText (tabIndex, group);
    shownGroup.choose (group);
    showGroupInWatchList (group);
}

// Called by tab bars without menus, also for a click beside the tabs, which has no text.
void CombineComponent::tabChanged (const TabEvent& tab)
{
    if (tab.isMinimizeButton())
        toggleMinimized();
    else if (tab.text.isNotEmpty())
        showContentAt (tab.index);
}

void CombineComponent::toggleMinimized()
{
    minimizeMode = isMinimized() ? notMinimized : minimized;
    if (content)
        content->setVisible (minimizeMode == notMinimized);                      // A panel out of sight must not get the user's keys.
    if (container != nullptr)
        container->onPanelLayoutChanged();
}

// The panel inside can be a combination of panels, too.
const CombineComponent& CombineComponent::getInnermostCombination() const
{
    const auto* nested = dynamic_cast<const CombineComponent*> (content.get());
    return nested != nullptr ? nested->getInnermostCombination() : *this;
}

int CombineComponent::getCollapsedHeight() const
{
    constexpr int marginOfTabBar = 2;
    if (tabBar != nullptr)
        return tabBar->height + marginOfTabBar;
    return content ? content->getCollapsedHeight() : 0;
}

// Each page has a main panel, such as a list of stocks. True: the keyboard is in the main panel, and this panel shows
// each stock that the user chooses in the main panel. A click in this panel then leaves the keyboard in the main panel.
bool CombineComponent::followsPanelWithKeyboard() const
{
    // A page is divided into parts. `mainPanel` is null if the part with the keyboard doesn't contain the main panel.
    const auto* partWithKeyboard = BaseContent::getPartWithKeyboard();
    const auto* mainPanel = partWithKeyboard != nullptr ? partWithKeyboard->findActiveComponent() : nullptr;

    // By the command stockChosen, a panel tells its subscribers which stock the user has chosen.
    return mainPanel != nullptr && isSubscribed (HubCommand::stockChosen, mainPanel->getComponentName());
}

// Tells the toolkit where the keyboard goes in this panel. Null: it stays where it is.
std::unique_ptr<juce::ComponentTraverser> CombineComponent::createKeyboardFocusTraverser()
{
    return followsPanelWithKeyboard() ? nullptr : BaseComponent::createKeyboardFocusTraverser();
}

// Whether the panel inside gets the key. Other keys are for the page: letters, for instance, begin a search for a security.
static bool isForContent (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    static const int keysWithoutModifier[] = { Key::F5Key, Key::F10Key, Key::upKey, Key::downKey, Key::returnKey, Key::pageUpKey,
                                               Key::pageDownKey, Key::insertKey, Key::deleteKey };

    if (key.isKeyCode (Key::leftKey) || key.isKeyCode (Key::rightKey))
        return true;
    return ! key.getModifiers().isAnyModifierKeyDown() && std::ranges::find (keysWithoutModifier, key.getKeyCode()) != std::end (keysWithoutModifier);
}

// Escape leads back to the former tab. Other keys are for the panel inside, unless this panel is minimised.
bool CombineComponent::keyPressed (const juce::KeyPress& key)
{
    const bool isEscape = key.isKeyCode (juce::KeyPress::escapeKey) && ! key.getModifiers().isAnyModifierKeyDown();
    if (isEscape)
    {
        const bool isFormerTabBack = tabBar != nullptr && tabBar->selectPreviousTab();
        if (isFormerTabBack)
            grabKeyboardFocus();
        return isFormerTabBack;
    }
    return isForContent (key) && ! isMinimized() && BaseComponent::keyPressed (key);
}

void CombineComponent::resized()
{
    const auto area = placeTabBarAndGetRest();
    content.setBounds (isMinimized() ? juce::Rectangle<int>() : area);
}

// Opens the tab that the user left open, or else the tab with the list for which he has opened the page.
void CombineComponentEx::showInitialTab (const juce::var& settings)
{
    // "typeLinkage" is the kind of the list for which the page was opened, such as the user's own lists.
    const int requestedList = readInt (settings, "typeLinkage", ComponentParams::noList);

    // The user can add stocks to his own lists by a button. The list of recently browsed stocks fills itself.
    const bool hasAddButton = requestedList != ComponentParams::recentlyBrowsed;
    makeMyStockTabBar (settings["MyStockTabBar"], hasAddButton);

    // If findInitialTab() finds no tab, the first one opens. A new tab bar has marked its first tab already.
    constexpr int firstTab = 0;
    const auto tab = findInitialTab (requestedList);
    if (tab)
        markTab (*tab);
    showContentAt (tab.value_or (firstTab));
}

// The tab that the user left open, or else the tab with the list for which he has opened the page, if there is one.
std::optional<int> CombineComponentEx::findInitialTab (int requestedList) const
{
    const auto formerTab = getFormerTab();
    return formerTab ? formerTab : findTabOfList (requestedList);
}

// The tab with this kind of list. None: the page was opened for no list.
std::optional<int> CombineComponentEx::findTabOfList (int kindOfList) const
{
    if (kindOfList == ComponentParams::noList)
        return {};
    return findTabOf (kindOfList == ComponentParams::recentlyBrowsed ? "RecentBrowseList" : "MyStockList");
}

// A watch list holds the stocks that the user wants to keep an eye on, in groups that he has named. This makes a tab
// bar with a tab for each group and, with showsAddButton, a button to add stocks.
void CombineComponentEx::makeMyStockTabBar (const juce::var& description, bool showsAddButton)
{
    // The description is in the page file, if the page has such a bar.
    if (! description.isObject())
        return;

    // If the program has no watch lists, the function makeTabBar isn't set, and the bar gets no tabs for groups.
    const auto& makeBarWithGroups = getWatchLists().makeTabBar;
    const bool hasWatchLists = makeBarWithGroups != nullptr;
    auto newBar = hasWatchLists ? makeBarWithGroups (this, showsAddButton) : std::make_unique<CTabBarButtonWithPopupMenu> (this);
    setTabBar (std::move (newBar), description);
}

// The last tab that shows this panel; the first tab when none does.
int CombineComponentEx::findTabOf (const juce::String& panelName) const
{
    for (int i = contents.size() - 1; i > 0; --i)
        if (contents[i]["ContentName"] == panelName)
            return i;
    return 0;
}

// The user has clicked the tab bar above his watch list, which holds the stocks that he follows. He keeps them in
// groups, and each group has a tab. A button adds stocks to the group on show.
void CombineComponentEx::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::watchListGroup)
    {
        // The watch list loads no stocks before it is told the group.
        constexpr bool beginsEmpty = true;
        showContentAt (findTabOf ("MyStockList"), beginsEmpty);
        showGroupInWatchList (tab.text);
    }
    else if (kind == TabClickKind::addStock)
        postCommand (ComponentCommand (HubCommand::addStocks));
    else
        CombineComponent::tabClicked (tab, kind);
    recordTabUse (tab.text);
}

// The operator wants to know how often reports and announcements are looked at on the page 全景图.
void CombineComponentEx::recordTabUse (const juce::String& tabText) const
{
    if (tabText == "研报"_s || tabText == "公告"_s)
        countHomePageClick ("功能点击"_s, tabText);
}
