#include "shell/framework/Combine.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

CombineComponent::CombineComponent (const PanelContext& context)
    : BaseComponent (context), ownContext (context), myStockGroup (getMyStockGroupName())
{
}

//======================================================================================================================
void CombineComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    associations.clear();

    if (settings.hasProperty ("AssociateWithStock"))
    {
        for (const auto& entry : readElements (settings, "AssociateWithStock"))
            associations.emplace (readInt (entry, "typeStock"), entry);          // the first of a kind counts
        return;
    }

    minimizeMode = readBool (settings, "minimizeButton") ? 1 : 0;
    setMenuTabBar (settings);
    contents = readElements (settings, "CombineContent");
    setUpTabs (settings);
}

void CombineComponent::setMenuTabBar (const juce::var& settings)
{
    if (const auto& description = settings["MenuTabBar"]; description.isObject())
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
}

void CombineComponent::setUpTabs (const juce::var& settings)
{
    showContentAt (readInt (settings, "typeLinkage") == 2 ? 1 : 0, true);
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

    if (auto created = createContent (settings["ContentName"].toString(), primary))
        replaceContent (std::move (created), settings);
    if (stockCommand.getText ("Code").isNotEmpty())
        postToSelf (stockCommand);
    resized();
}

// A panel around this one would lose its entry in the hub to a panel of the same name inside.
bool CombineComponent::isNameAround (const juce::String& name) const
{
    for (const juce::Component* outer = this; outer != nullptr; outer = outer->getParentComponent())
        if (const auto* outerPanel = dynamic_cast<const BaseComponent*> (outer); outerPanel != nullptr && outerPanel->getComponentName() == name)
            return true;
    return false;
}

std::unique_ptr<BaseComponent> CombineComponent::createContent (const juce::String& name, bool primary)
{
    if (name.isEmpty())
        return nullptr;

    auto context = ownContext;
    context.componentName = name;
    context.primary = primary;
    while (isNameAround (context.componentName))
        context.componentName << "_x";

    // The former panel leaves the screen first: the new one may have its name.
    if (childPanel != nullptr)
        removeChildComponent (childPanel.get());
    const auto kind = PanelFactory::kindOf (name);
    auto created = kind == "CombineComponent" ? std::make_unique<CombineComponent> (context) : PanelFactory::getInstance()->create (context);
    if (created == nullptr && childPanel != nullptr)
        addAndMakeVisible (*childPanel);
    return created;
}

void CombineComponent::replaceContent (std::unique_ptr<BaseComponent> newPanel, const juce::var& settings)
{
    childPanel = std::move (newPanel);
    addAndMakeVisible (*childPanel);

    const auto ownSettings = settings.clone();
    if (auto* object = ownSettings.getDynamicObject())
        object->setProperty ("mainModule", false);
    childPanel->applyLayoutParams (ownSettings);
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

    if (auto created = createContent (name, true))
    {
        created->container = container;
        replaceContent (std::move (created), entry["Archive"]);
    }
    if (container != nullptr)
        container->onPanelVisibilityChanged (true);
    resized();
}

//======================================================================================================================
CombineComponent::SecurityKind CombineComponent::getKind (const juce::String& code)
{
    if (code.containsIgnoreCase ("qz"))
        return SecurityKind::block;

    constexpr int bShare = 10;
    v1::ObjInfo info;
    v1::QZdata_GetGoodsinfo (info, code.toStdString(), 0);
    return info.isIndex() || info.getType() == bShare ? SecurityKind::index : SecurityKind::stock;
}

void CombineComponent::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);

    if (commandValid && lastCommand.getFunctionNo() == 200)
    {
        stockCommand = lastCommand;
        if (! associations.empty())
        {
            const auto kind = getKind (lastCommand.getText ("Code"));
            if (kind != std::exchange (securityKind, kind))
                if (const auto entry = associations.find (static_cast<int> (kind)); entry != associations.end())
                    showAssociatedContent (entry->second);
        }
    }
    if (childPanel != nullptr)
        childPanel->handleMessage (message);
}

void CombineComponent::showGroup (const juce::String& group)
{
    if (childPanel != nullptr)
        postToSelf (ComponentCommand (404).set ("GroupName", group).set ("ComponentName", childPanel->getComponentName()));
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
        showContentAt (tab.index, true);
        showGroup (myStockGroup);
    }
    else if (kind == TabClickKind::popupArrow)
    {
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group)
        {
            if (index != tabBar->getCurrentIndex())
                showContentAt (index, true);
            selectTab (index);
            tabBar->setTabText (index, group);
            myStockGroup = group;
            showGroup (group);
        });
    }
}

void CombineComponent::tabChanged (const TabEvent& tab)
{
    if (tab.isMinimizeButton())
        toggleMinimized();
    else if (tab.index >= 0 && tab.text.isNotEmpty())                            // without a text: beside the tabs
        showContentAt (tab.index, true);
}

void CombineComponent::toggleMinimized()
{
    minimizeMode = minimizeMode == 2 ? 1 : 2;
    if (container != nullptr)
        container->onPanelLayoutChanged();
}

//======================================================================================================================
CombineComponent* CombineComponent::getNestedCombination() const { return dynamic_cast<CombineComponent*> (childPanel.get()); }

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
    return nested != nullptr ? nested->wantsMinimizeButton() : minimizeMode > 0;
}

void CombineComponent::onLoginChanged()
{
    if (childPanel != nullptr)
        childPanel->onLoginChanged();
}

void CombineComponent::reloadData()
{
    if (childPanel != nullptr)
        childPanel->reloadData();
}

bool CombineComponent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    return childPanel != nullptr && childPanel->showFormula (formula);
}

juce::String CombineComponent::getStockCode() const { return childPanel != nullptr ? childPanel->getStockCode() : juce::String(); }
juce::String CombineComponent::getStockName() const { return childPanel != nullptr ? childPanel->getStockName() : juce::String(); }
const ComponentParams& CombineComponent::getComponentParams() { return childPanel != nullptr ? childPanel->getComponentParams() : params; }

void CombineComponent::setVisible (bool shouldBeVisible)
{
    if (childPanel != nullptr)
        childPanel->setVisible (shouldBeVisible);
    BaseComponent::setVisible (shouldBeVisible);
}

bool CombineComponent::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    static const int plainKeys[] = { Key::F5Key, Key::F10Key, Key::upKey, Key::downKey, Key::returnKey, Key::pageUpKey, Key::pageDownKey,
                                     Key::insertKey, Key::deleteKey };

    const bool plain = ! key.getModifiers().isAnyModifierKeyDown();
    if (plain && key.isKeyCode (Key::escapeKey))
        return tabBar != nullptr && tabBar->selectPreviousTab();

    const bool handedOn = key.isKeyCode (Key::leftKey) || key.isKeyCode (Key::rightKey)
                       || (plain && std::ranges::find (plainKeys, key.getKeyCode()) != std::end (plainKeys));
    return handedOn && childPanel != nullptr && childPanel->keyPressed (key);
}

void CombineComponent::resized()
{
    const auto area = placeTabBar();
    if (childPanel != nullptr)
        childPanel->setBounds (minimizeMode == 2 ? juce::Rectangle<int>() : area);
}

//======================================================================================================================
void CombineComponentEx::setUpTabs (const juce::var& settings)
{
    // Recently browsed securities and the watch list share a page; how it was opened says which comes first.
    const auto typeLinkage = readInt (settings, "typeLinkage", -1);
    const bool recentFirst = typeLinkage == 2;

    if (const auto& description = settings["MyStockTabBar"]; description.isObject())
    {
        const auto& make = getWatchLists().makeTabBar;
        setTabBar (make ? make (this, ! recentFirst) : std::make_unique<CTabBarButtonWithPopupMenu> (this), description);
    }

    int first = 0;
    if (typeLinkage != -1)
        for (int i = 0; i < contents.size(); ++i)
            if (contents[i]["ContentName"] == (recentFirst ? "RecentBrowseList" : "MyStockList"))
                first = i;

    showContentAt (first, true);
    if (typeLinkage != -1)
        selectTab (first);
}

void CombineComponentEx::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::watchListGroup)
    {
        showContentAt (1, false);
        showGroup (tab.text);
    }
    else if (kind == TabClickKind::addStock)
    {
        postToSelf (ComponentCommand (407));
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
