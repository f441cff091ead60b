#include "selection/indicators/ReportPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "web/WebPanel.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

// The page has a tab for each kind of research papers, and shows when the papers were updated.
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
        allTabs.push_back ({ .id = readText (item, "id"), .text = readText (item, "text") });
    const int tabOfLastVisit = readInt (getStateToRestore(), "curTabIndex", -1);
    showTabs (tabOfLastVisit);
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

// Offers the tabs that the user's rights list. The tab on show stays while he may use it. Otherwise the preferred tab is shown, or the first
// that he may use.
void ReportComponent::showTabs (int preferredTab)
{
    if (tabBar == nullptr)
        return;

    const auto rightTo = [] (const juce::String& id) { return Function_Mgr::getInstance()->checkPermission (id); };
    auto listed = allTabs;
    std::erase_if (listed, [&] (const TabItem& tab) { return rightTo (tab.id) == FunctionRight::notListed; });
    const int firstUsable = tabBar->setTabs (listed);

    const bool isShownTabUsable = rightTo (shownTab) == FunctionRight::usable && tabBar->findTab (shownTab) >= 0;
    if (isShownTabUsable)
        return tabBar->selectTabByName (shownTab);
    if (listed.empty())
        return;

    const bool isPreferredUsable = juce::isPositiveAndBelow (preferredTab, static_cast<int> (listed.size()))
                                   && rightTo (listed[static_cast<size_t> (preferredTab)].id) == FunctionRight::usable;
    const int index = isPreferredUsable ? preferredTab : firstUsable;
    const auto& id = listed[static_cast<size_t> (index)].id;
    tabBar->selectTabByName (id);
    showTab (id, index);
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
    if (! webPage)
        webPage.show ({ .componentName = "WebBrowser_2", .groupName = "研报策略"_s, .stateToRestore = getStateToRestore() }, {},
                      [] (const PanelContext& inner) { return std::make_unique<Web_Component> (inner); });

    const juce::String loadsAgainEachDay ("#newEachDay#"), opensMarkedPaperByReturn ("#takesReturn#");
    const auto address = "#addr#/newYbcl/" + juce::String (index);
    static_cast<Web_Component*> (webPage.get())->setUrlTemplate (address + loadsAgainEachDay + opensMarkedPaperByReturn);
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
