#include "selection/indicators/ReportPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "web/WebPanel.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

// Shows when the research papers were updated. The page gets its tabs from the page file, in applyLayoutParams.
ReportComponent::ReportComponent (const PanelContext& context) : BaseComponent (context)
{
    timeLabel.setFont (makeYaHeiFont (17.0f));
    timeLabel.setBorderSize ({ 0, 0, 0, 10 });
    timeLabel.setJustificationType (juce::Justification::centredRight);
    timeLabel.setText ("- - - 00:00更新"_s, juce::dontSendNotification);
    addAndMakeVisible (timeLabel);
    const auto showUpdateTime = [this] { timeLabel.setText (papers.getUpdateTime() + "更新"_s, juce::dontSendNotification); };
    callbacks.push_back (papers.updateTimeChanged.subscribe (showUpdateTime));
    lookAndFeelChanged();
}

void ReportComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto& item : readElements (settings["TabBar"], "item"))
        allTabs.push_back ({ .id = readText (item, "id"), .text = readText (item, "text") });
    showTabs (readInt (getStateToRestore(), "curTabIndex", -1));
    callbacks.push_back (Function_Mgr::getInstance()->subscribeToNewRights ([this] { showTabs(); }));
}

void ReportComponent::refreshSelection() { showTabs(); }

void ReportComponent::reloadData()
{
    BaseComponent::reloadData();
    papers.reload();
}

// What the web page wants to keep, and the tab that is on.
juce::var ReportComponent::getPageState() const
{
    if (tabBar == nullptr)
        return {};
    auto state = webPage ? webPage.get()->getPageState() : juce::var();
    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("curTabIndex", tabBar->getCurrentIndex());
    return state;
}

// Offers the tabs that the user may see. The page on show stays if he may still use it.
void ReportComponent::showTabs (int tabOfLastVisit)
{
    if (tabBar == nullptr)
        return;
    tabBar->setTabs (findVisibleTabs());
    const bool canPageStay = isUsable (shownTab);
    if (canPageStay)
        return tabBar->selectTabByName (shownTab);
    selectTabIfUsable (tabOfLastVisit);
    showTab (tabBar->getCurrentTabName(), tabBar->getCurrentIndex());
}

void ReportComponent::selectTabIfUsable (int index)
{
    if (! juce::isPositiveAndBelow (index, tabBar->getNumTabs()))
        return;
    const auto id = findVisibleTabs()[static_cast<size_t> (index)].id;
    if (isUsable (id))
        tabBar->selectTabByName (id);
}

std::vector<TabItem> ReportComponent::findVisibleTabs() const
{
    auto tabs = allTabs;
    std::erase_if (tabs, [] (const TabItem& tab) { return Function_Mgr::getInstance()->checkPermission (tab.id) == FunctionRight::notListed; });
    return tabs;
}

bool ReportComponent::isUsable (const juce::String& id) const
{
    return tabBar->findTab (id) >= 0 && Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable;
}

// The user has clicked a tab. If he has no right to it, the tab on show is marked again.
void ReportComponent::tabChanged (const TabEvent& tab)
{
    showTab (tab.id, tab.index);
    tabBar->selectTabByName (shownTab);
}

// Loads the web page of a tab, unless the user has no right to it.
void ReportComponent::showTab (const juce::String& id, int index)
{
    if (id.isEmpty() || Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::notUsable)
        return;
    shownTab = id;
    const auto makePage = [] (const PanelContext& context) { return std::make_unique<Web_Component> (context); };
    if (! webPage)
        webPage.show ({ .componentName = "WebBrowser_2", .groupName = "研报策略"_s, .stateToRestore = getStateToRestore() }, {}, makePage);
    const auto address = "#addr#/newYbcl/" + juce::String (index) + "#newEachDay##takesReturn#";
    static_cast<Web_Component*> (webPage.get())->setUrlTemplate (address);
    resized();
}

void ReportComponent::resized()
{
    constexpr int timeWidth = 200;
    webPage.setBounds (placeTabBarAndGetRest());
    if (tabBar == nullptr)
        return;
    auto areaOfTabs = tabBar->getBounds();
    timeLabel.setBounds (areaOfTabs.removeFromRight (timeWidth));
    tabBar->setBounds (areaOfTabs);
}

void ReportComponent::lookAndFeelChanged()
{
    timeLabel.setColour (juce::Label::textColourId, findColour (skin::selection::text));
    timeLabel.setColour (juce::Label::backgroundColourId, findColour (skin::tabBar::background));
}

void ReportComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
