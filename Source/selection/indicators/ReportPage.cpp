#include "selection/indicators/ReportPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "web/WebPanel.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

// Creates the text that tells when the research papers were updated.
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

// Reads the tabs of the page from its settings, and opens the one that the user saw last. His rights decide which tabs
// are shown.
void ReportComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto& item : readElements (settings["TabBar"], "item"))
        allTabs.push_back ({ .id = readText (item, "id"), .text = readText (item, "text") });

    // -1: the page doesn't know of an earlier visit.
    const int tabOfLastVisit = readInt (getStateToRestore(), "curTabIndex", -1);
    showTabs (tabOfLastVisit);

    // If the rights change later, the open tab stays open if possible.
    callbacks.push_back (Function_Mgr::getInstance()->subscribeToNewRights ([this] { showTabs(); }));
}

void ReportComponent::refreshSelection() { showTabs(); }

void ReportComponent::reloadData() { BaseComponent::reloadData(); papers.reload(); }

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

// Offers the tabs that the user may see. If he may no longer use the tab on show, another one opens.
void ReportComponent::showTabs (int tabOfLastVisit)
{
    if (tabBar == nullptr)
        return;
    tabBar->setTabs (findVisibleTabs());
    if (isUsable (shownTab))
        tabBar->selectTabByName (shownTab);
    else
        chooseTab (tabOfLastVisit);
}

// Opens the tab of the user's last visit if he may still use it, or else the tab that the bar has selected.
void ReportComponent::chooseTab (int tabOfLastVisit)
{
    const auto tabs = findVisibleTabs();
    const bool isStillThere = juce::isPositiveAndBelow (tabOfLastVisit, static_cast<int> (tabs.size()));
    if (isStillThere && isUsable (tabs[static_cast<size_t> (tabOfLastVisit)].id))
        tabBar->selectTabByName (tabs[static_cast<size_t> (tabOfLastVisit)].id);
    showTab (tabBar->getCurrentTabName(), tabBar->getCurrentIndex());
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
void ReportComponent::tabChanged (const TabEvent& tab) { showTab (tab.id, tab.index); tabBar->selectTabByName (shownTab); }

// The address of a web page that has new figures each day, and in which the Return key opens what is marked.
static juce::String getAddressOfTab (int index) { return "#addr#/newYbcl/" + juce::String (index) + "#newEachDay##takesReturn#"; }

// Opens a tab, unless the user has no right to it. All tabs share one web panel, which loads another address for each.
void ReportComponent::showTab (const juce::String& id, int index)
{
    if (id.isEmpty() || Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::notUsable)
        return;
    shownTab = id;

    // The first tab creates the web panel. `stateToRestore` tells how the user left the web page on his last visit, such
    // as how far down he had scrolled. It only counts if the panel first loads the same web page.
    const juce::var noSettings;
    const auto makePage = [] (const PanelContext& context) { return std::make_unique<Web_Component> (context); };
    if (! webPage)
        webPage.show ({ .componentName = "WebBrowser_2", .pageTitle = "研报策略"_s, .stateToRestore = getStateToRestore() }, noSettings, makePage);

    static_cast<Web_Component*> (webPage.get())->setUrlTemplate (getAddressOfTab (index));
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
