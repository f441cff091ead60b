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

    const bool wasMinimized = callback && readBool (callback(), "Minimized");    // when the page was left
    minimizeMode = ! readBool (settings, "minimizeButton") ? noMinimizeButton : wasMinimized ? minimized : notMinimized;
    setMenuTabBar (settings);
    if (callback)
        shownGroup.restore (callback()["Group"].toString());
    contents = readElements (settings, "CombineContent");
    setUpTabs (settings);
}

void CombineComponent::setMenuTabBar (const juce::var& settings)
{
    const auto description = settings["MenuTabBar"].clone();
    if (auto* object = description.getDynamicObject())
    {
        object->setProperty ("minimized", minimizeMode == minimized);
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
    }
}

void CombineComponent::setUpTabs (const juce::var& settings)
{
    const int saved = getSavedTab();
    const bool recentFirst = readInt (settings, "typeLinkage") == ComponentParams::recentlyBrowsed;
    showContentAt (saved >= 0 ? saved : recentFirst ? 1 : 0);
    if (saved >= 0)
        selectTab (saved);
}

int CombineComponent::getSavedTab() const
{
    const int saved = callback ? readInt (callback(), "Tab", -1) : -1;
    return saved < contents.size() ? saved : -1;
}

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

void CombineComponent::selectTab (int index)
{
    if (tabBar == nullptr || index == tabBar->getCurrentIndex())
        return;
    tabBar->setListener (nullptr);
    tabBar->setCurrentIndex (index);
    tabBar->setListener (this);
}

//======================================================================================================================
void CombineComponent::showContentAt (int index, bool primary)
{
    const auto settings = contents[index];
    if (! settings.isObject())
        return;

    if (showContent (settings["ContentName"].toString(), settings, primary))
        shownContent = index;
    resized();
}

bool CombineComponent::showContent (const juce::String& name, const juce::var& settings, bool primary)
{
    auto context = ownContext;
    context.componentName = name;
    context.primary = primary;
    if (content)
        context.params.code.clear();                     // the page was opened for that security, a later tab wasn't
    if (content && callback)                             // what the page was left with belongs to the first panel
        context.pageParams = [opened = callback]
        {
            const auto others = opened().clone();
            if (auto* object = others.getDynamicObject())
                object->removeProperty ("List");
            return others;
        };

    const auto kind = PanelFactory::kindOf (name);
    if (kind == "ReportList")                            // stocks opened from these lists are recorded under the list's name
        context.groupName = "报价列表"_s;
    else if (kind == "RelationBlock")
        context.groupName = "关联报价"_s;

    PanelFactory::Maker make;
    if (kind == "CombineComponent")
        make = [] (const PanelContext& inner) { return std::make_unique<CombineComponent> (inner); };
    return content.show (context, settings, make);
}

void CombineComponent::showAssociatedContent (const juce::var& entry)
{
    const auto name = entry["ContentName"].toString();
    if (name.isEmpty())
    {
        if (container != nullptr)
            container->onPanelVisibilityChanged (false);
        return;
    }

    showContent (name, entry["Archive"], true);
    if (container != nullptr)
        container->onPanelVisibilityChanged (true);
    resized();
}

//======================================================================================================================
CombineComponent::SecurityKind CombineComponent::getKind (const juce::String& code)
{
    if (code.containsIgnoreCase ("qz"))
        return SecurityKind::block;

    const auto info = findSecurity (code);
    return info.isIndex() || info.checkType (bShare) ? SecurityKind::index : SecurityKind::stock;
}

void CombineComponent::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() != HubCommand::stockChosen || associations.empty())
        return;
    const auto kind = getKind (command.getText ("Code"));
    if (kind != std::exchange (securityKind, kind))
        if (const auto entry = associations.find (kind); entry != associations.end())
            showAssociatedContent (entry->second);
}

void CombineComponent::showGroup (const juce::String& group)
{
    if (content)
        postToSelf (ComponentCommand (HubCommand::showGroup).set ("GroupName", group).set ("ComponentName", content->getComponentName()));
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
        showGroup (shownGroup.getName());
    }
    else if (kind == TabClickKind::popupArrow)
    {
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group)
        {
            if (index != tabBar->getCurrentIndex())
                showContentAt (index);
            selectTab (index);
            tabBar->setTabText (index, group);
            shownGroup.choose (group);
            showGroup (group);
        });
    }
}

void CombineComponent::tabChanged (const TabEvent& tab)
{
    if (tab.isMinimizeButton())
        toggleMinimized();
    else if (tab.index >= 0 && tab.text.isNotEmpty())                            // no text: a click beside the tabs
        showContentAt (tab.index);
}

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

// Charts leave the keyboard to the list that they follow: without a traverser, nothing in here takes it. Once a chart is clicked, its own
// part is the one in use.
std::unique_ptr<juce::ComponentTraverser> CombineComponent::createKeyboardFocusTraverser()
{
    const auto* inUse = BaseContent::getKeyboardContainer();
    const auto* list = inUse != nullptr ? inUse->findActiveComponent() : nullptr;
    const bool followsList = list != nullptr && isSubscribed (HubCommand::stockChosen, list->getComponentName());
    return followsList ? nullptr : BaseComponent::createKeyboardFocusTraverser();
}

bool CombineComponent::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    static const int plainKeys[] = { Key::F5Key, Key::F10Key, Key::upKey, Key::downKey, Key::returnKey, Key::pageUpKey, Key::pageDownKey,
                                     Key::insertKey, Key::deleteKey };

    const bool plain = ! key.getModifiers().isAnyModifierKeyDown();
    if (plain && key.isKeyCode (Key::escapeKey))
    {
        if (tabBar == nullptr || ! tabBar->selectPreviousTab())
            return false;
        grabKeyboardFocus();                             // for the list that is back
        return true;
    }

    const bool handedOn = key.isKeyCode (Key::leftKey) || key.isKeyCode (Key::rightKey)
                       || (plain && std::ranges::find (plainKeys, key.getKeyCode()) != std::end (plainKeys));
    return handedOn && minimizeMode != minimized && BaseComponent::keyPressed (key);
}

void CombineComponent::resized()
{
    const auto area = placeTabBar();
    content.setBounds (minimizeMode == minimized ? juce::Rectangle<int>() : area);
}

//======================================================================================================================
void CombineComponentEx::setUpTabs (const juce::var& settings)
{
    // Recently browsed securities and the watch list share a page; how it was opened says which comes first.
    const auto typeLinkage = readInt (settings, "typeLinkage", -1);
    const bool recentFirst = typeLinkage == ComponentParams::recentlyBrowsed;

    if (const auto& description = settings["MyStockTabBar"]; description.isObject())
    {
        const auto& make = getWatchLists().makeTabBar;
        setTabBar (make ? make (this, ! recentFirst) : std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
    }

    const int saved = getSavedTab();
    int first = std::max (0, saved);
    if (saved < 0 && typeLinkage != -1)
        for (int i = 0; i < contents.size(); ++i)
            if (contents[i]["ContentName"] == (recentFirst ? "RecentBrowseList" : "MyStockList"))
                first = i;

    if (typeLinkage != -1 || saved >= 0)
        selectTab (first);                                                       // afterwards the list marks its group's tab
    showContentAt (first);
}

void CombineComponentEx::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::watchListGroup)
    {
        constexpr int watchList = 1;                                             // in mystock.json, the page with a tab for each group
        showContentAt (watchList, false);
        showGroup (tab.text);
    }
    else if (kind == TabClickKind::addStock)
    {
        postToSelf (ComponentCommand (HubCommand::addStocks));
    }
    else
    {
        CombineComponent::tabClicked (tab, kind);
    }

    if (getGroupName() == "全景图"_s && (tab.text == "研报"_s || tab.text == "公告"_s))
    {
        reportElementClick ({ .page = "pc首页"_s, .element = "全景图"_s, .firstModule = "功能点击"_s, .secondModule = tab.text });
        reportPageView (tab.text);
    }
}
