#include "selection/indicators/ReportPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "web/WebPanel.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

ReportComponent::ReportComponent (const PanelContext& context) : BaseComponent (context)
{
    timeLabel.setFont (makeYaHeiFont (17.0f));
    timeLabel.setBorderSize ({ 0, 0, 0, 10 });
    timeLabel.setJustificationType (juce::Justification::centredRight);
    timeLabel.setText ("- - - 00:00更新"_s, juce::dontSendNotification);
    addAndMakeVisible (timeLabel);
    callbacks.push_back (papers.updateTimeChanged.subscribe ([this]
    {
        timeLabel.setText (papers.getUpdateTime() + "更新"_s, juce::dontSendNotification);
    }));
    lookAndFeelChanged();
}

void ReportComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto& item : readElements (settings["TabBar"], "item"))
        allTabs.push_back ({ readText (item, "id"), readText (item, "text") });
    tabOfLastVisit = readInt (getStateToRestore(), "curTabIndex", -1);
    showTabs();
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

// Offers the tabs that the user's rights list. The tab on show stays while he may use it. Otherwise the tab of his last visit is shown, or
// the first that he may use.
void ReportComponent::showTabs()
{
    if (tabBar == nullptr)
        return;

    const auto rightTo = [] (const juce::String& id) { return Function_Mgr::getInstance()->checkPermission (id); };
    std::vector<TabItem> listed;
    for (const auto& tab : allTabs)
        if (rightTo (tab.id) != FunctionRight::notListed)
            listed.push_back ({ .id = tab.id, .text = tab.text });
    const int firstUsable = tabBar->setTabs (listed);

    const bool isLastVisitedUsable = tabOfLastVisit >= 0 && tabOfLastVisit < static_cast<int> (listed.size())
                                     && rightTo (listed[static_cast<size_t> (tabOfLastVisit)].id) == FunctionRight::usable;
    const int wantedTab = isLastVisitedUsable ? tabOfLastVisit : firstUsable;
    tabOfLastVisit = -1;                                 // it counts only when the page is opened

    const bool isShownTabUsable = rightTo (shownTab) == FunctionRight::usable && tabBar->findTab (shownTab) >= 0;
    if (isShownTabUsable)
        tabBar->selectTabByName (shownTab);
    else if (! listed.empty())
    {
        const auto& id = listed[static_cast<size_t> (wantedTab)].id;
        tabBar->selectTabByName (id);
        showTab (id, wantedTab);
    }
}

// The user has clicked a tab. If he has no right to it, the tab on show is marked again.
void ReportComponent::tabChanged (const TabEvent& tab)
{
    showTab (tab.id, tab.index);
    const bool isRefused = tab.id.isNotEmpty() && tab.id != shownTab;
    if (isRefused)
        tabBar->selectTabByName (shownTab);
}

// Loads the web page of a tab, unless the user has no right to it.
void ReportComponent::showTab (const juce::String& id, int index)
{
    if (id.isEmpty() || Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::notUsable)
        return;
    shownTab = id;
    if (! webPage)
        webPage.show ({ .componentName = "WebBrowser_2", .groupName = "研报策略"_s, .pageParams = callback }, {},
                   [] (const PanelContext& inner) { return std::make_unique<Web_Component> (inner); });

    // The marks at the end tell the panel that the page loads again each day, and that Return opens what is marked in it.
    static_cast<Web_Component*> (webPage.get())->setUrlTemplate ("#addr#/newYbcl/" + juce::String (index) + "#newEachDay##takesReturn#");
    resized();
}

void ReportComponent::resized()
{
    webPage.setBounds (placeTabBarAndGetRest());
    if (tabBar != nullptr)
    {
        constexpr int timeWidth = 200;
        timeLabel.setBounds (tabBar->getBounds().removeFromRight (timeWidth));
        tabBar->setBounds (tabBar->getBounds().withTrimmedRight (timeWidth));
    }
}

void ReportComponent::lookAndFeelChanged()
{
    timeLabel.setColour (juce::Label::textColourId, findColour (skin::selection::text));
    timeLabel.setColour (juce::Label::backgroundColourId, findColour (skin::tabBar::background));
}

void ReportComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
