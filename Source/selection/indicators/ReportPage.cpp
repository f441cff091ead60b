#include "selection/indicators/ReportPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "web/WebPanel.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

ReportComponent::ReportComponent (const PanelContext& context) : BaseComponent (context)
{
    time.setFont (makeYaHeiFont (17.0f));
    time.setBorderSize ({ 0, 0, 0, 10 });
    time.setJustificationType (juce::Justification::centredRight);
    time.setText ("- - - 00:00更新"_s, juce::dontSendNotification);
    addAndMakeVisible (time);
    callbacks.push_back (papers.updateTimeChanged.keep ([this] { time.setText (papers.getUpdateTime() + "更新"_s, juce::dontSendNotification); }));
    lookAndFeelChanged();
}

void ReportComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto& item : readElements (settings["TabBar"], "item"))
        tabs.push_back ({ readText (item, "id"), readText (item, "text") });
    keptIndex = readInt (getStateToRestore(), "curTabIndex", -1);
    showTabs();
    callbacks.push_back (Function_Mgr::getInstance()->keepCallback ([this] { showTabs(); }));
}

void ReportComponent::refreshSelection() { showTabs(); }

void ReportComponent::reloadData()
{
    BaseComponent::reloadData();
    papers.reload();
}

juce::var ReportComponent::getPageState() const
{
    if (tabBar == nullptr)
        return {};
    auto state = page ? page.get()->getPageState() : juce::var();
    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("curTabIndex", tabBar->getCurrentIndex());
    return state;
}

// The tab on show stays while it may be used.
void ReportComponent::showTabs()
{
    if (tabBar == nullptr)
        return;
    const auto rightTo = [] (const juce::String& id) { return Function_Mgr::getInstance()->checkPermission (id); };
    std::vector<TabItem> listed;
    for (const auto& tab : tabs)
        if (rightTo (tab.id) != FunctionRight::notListed)
            listed.push_back ({ .id = tab.id, .text = tab.text });
    const int firstUsable = tabBar->setTabs (listed);
    const int kept = std::exchange (keptIndex, -1);
    const bool isKeptUsable = kept >= 0 && kept < static_cast<int> (listed.size())
                              && rightTo (listed[static_cast<size_t> (kept)].id) == FunctionRight::usable;
    if (rightTo (shownTab) == FunctionRight::usable && tabBar->findTab (shownTab) >= 0)
        tabBar->selectTabByName (shownTab);
    else if (! listed.empty())
    {
        const int index = isKeptUsable ? kept : firstUsable;
        const auto& id = listed[static_cast<size_t> (index)].id;
        tabBar->selectTabByName (id);
        showTab (id, index);
    }
}

void ReportComponent::tabChanged (const TabEvent& tab)
{
    showTab (tab.id, tab.index);
    if (tab.id.isNotEmpty() && tab.id != shownTab)
        tabBar->selectTabByName (shownTab);              // a tab that can't be used isn't marked either
}

void ReportComponent::showTab (const juce::String& id, int index)
{
    if (id.isEmpty() || Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::notUsable)
        return;
    shownTab = id;
    if (! page)
        page.show ({ .componentName = "WebBrowser_2", .groupName = "研报策略"_s, .pageParams = callback }, {},
                   [] (const PanelContext& inner) { return std::make_unique<Web_Component> (inner); });
    static_cast<Web_Component*> (page.get())->setUrlTemplate ("#addr#/newYbcl/" + juce::String (index) + "#newEachDay##takesReturn#");
    resized();
}

void ReportComponent::resized()
{
    page.setBounds (placeTabBar());
    if (tabBar != nullptr)
    {
        constexpr int timeWidth = 200;
        time.setBounds (tabBar->getBounds().removeFromRight (timeWidth));
        tabBar->setBounds (tabBar->getBounds().withTrimmedRight (timeWidth));
    }
}

void ReportComponent::lookAndFeelChanged() 
{
    time.setColour (juce::Label::textColourId, findColour (skin::selection::text));
    time.setColour (juce::Label::backgroundColourId, findColour (skin::tabBar::background));
}

void ReportComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
