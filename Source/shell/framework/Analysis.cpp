#include "shell/framework/Analysis.h"

#include "QZ_Common/Json.h"
#include "constants/Literals.h"
#include "shell/framework/PageCommands.h"

namespace
{
constexpr int panelWidth = 270;

enum Tab { watchListTab, recentTab, webPageTab };
constexpr const char* panelsOfTabs[] { "LiteQuotationComponent-mystock", "LiteQuotationComponent-recent", "WebBrowser" };
juce::String getPanelOfTab (int index) { return juce::isPositiveAndBelow (index, std::ssize (panelsOfTabs)) ? panelsOfTabs[index] : ""; }

bool hasSeveralGroups() { return getWatchListGroups().size() > 1; }
}

AnalysisComponent::AnalysisComponent (const PanelContext& context) : BaseComponent (context) {}

void AnalysisComponent::onLoginChanged()
{
    shownGroup.onLoginChanged();                         // If the new user has no group of this name, his default group takes its place.
    BaseComponent::onLoginChanged();
    content.showGroup (shownGroup.getName());
}

// Shows the tab that the user left open, or else the web page with expert analyses.
void AnalysisComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (settings["MenuTabBar"].isObject())
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), settings["MenuTabBar"]);

    const auto lastVisit = getStateToRestore();
    const auto articleUrl = lastVisit["ex_URL"].toString(), openTab = lastVisit["ColumnTab"].toString();
    webPageUrl = articleUrl.isNotEmpty() ? articleUrl : settings["url"].toString(); // for when the web page is shown, now or later
    webPageStateWhenLeft = lastVisit["ColumnPage"];
    if (tabBar != nullptr && openTab.isNotEmpty())
        returnToTab (openTab, lastVisit["ColumnGroup"].toString());
    else
        showWebPage();
}

// Opens the tab that the user left open, with the group of the watch list that he saw.
void AnalysisComponent::returnToTab (const juce::String& tab, const juce::String& group)
{
    tabBar->selectTabByName (tab);
    shownGroup.restore (group);
    showPanel (getPanelOfTab (tabBar->getCurrentIndex()));
}

// What the user finds again when he comes back to the page.
juce::var AnalysisComponent::getPageState() const
{
    return makeObject ({ { "ex_URL", getStateToRestore()["ex_URL"] },            // the article for which the page was opened
                         { "ColumnTab", tabBar != nullptr ? tabBar->getCurrentTabName() : juce::String() },
                         { "ColumnGroup", shownGroup.getName() },                // the group of the watch list
                         { "ColumnPage", showsWebPage() ? content->getPageState() : webPageStateWhenLeft } }); // how far he has read
}

bool AnalysisComponent::showsWebPage() const { return content && content->getComponentName() == panelsOfTabs[webPageTab]; }

// Shows a list of securities, unless it is on show already.
void AnalysisComponent::showList (const PanelContext& list)
{
    if (content && content->getComponentName() == list.componentName)
        return;
    if (showsWebPage())
        webPageStateWhenLeft = content->getPageState();
    replacePanel ("LiteQuotationComponent", list, {});
}

// Shows the web page with expert analyses as the user left it. If he is looking at it already, it opens anew.
void AnalysisComponent::showWebPage()
{
    const auto formerState = showsWebPage() ? juce::var() : webPageStateWhenLeft;
    const PanelContext webPage { .componentName = panelsOfTabs[webPageTab], .pageTitle = "专家分析"_s, .stateToRestore = formerState };
    replacePanel ("WebBrowser", webPage, makeObject ({ { "url", webPageUrl } }));
}

void AnalysisComponent::replacePanel (const juce::String& kind, const PanelContext& context, const juce::var& settings)
{
    const auto make = [kind] (const auto& panelContext) { return PanelFactory::getInstance()->create (kind, panelContext); };
    if (! content.show (context, settings, make))
        return;                                          // The panel can't be made, and the former one stays.
    if (container != nullptr)
        container->setPanelWidth (panelWidth);           // This part of the page is equally wide for all panels.
    resized();
}

// Shows the watch list, the securities that the user has looked at last, or the web page with expert analyses.
void AnalysisComponent::showPanel (const juce::String& name)
{
    if (name == panelsOfTabs[watchListTab])
        showWatchList (shownGroup.getName());
    else if (name == panelsOfTabs[recentTab])
        showList ({ .componentName = name, .pageTitle = "最近浏览"_s, .params = { .typeLinkage = ComponentParams::recentlyBrowsed } });
    else if (name == panelsOfTabs[webPageTab])
        showWebPage();
}

// Shows a group of the user's watch list.
void AnalysisComponent::showWatchList (const juce::String& group)
{
    showList ({ .componentName = panelsOfTabs[watchListTab], .pageTitle = "自选股"_s,
                .params = { .sourceLinkage = group, .typeLinkage = ComponentParams::watchListGroup } });
    content.showGroup (group);                           // A watch list that was open already still shows its former group.
}

// A click on a tab shows its panel. Its arrow opens a menu of the watch-list groups, if there are several.
void AnalysisComponent::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::tab)
        showPanel (getPanelOfTab (tab.index));
    else if (kind == TabClickKind::popupArrow && hasSeveralGroups())
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group) { openGroup (index, group); });
}

void AnalysisComponent::openGroup (int tabIndex, const juce::String& group)
{
    shownGroup.choose (group);
    tabBar->setTabText (tabIndex, group);
    if (tabIndex == tabBar->getCurrentIndex())
        content.showGroup (shownGroup.getName());
    else
        tabBar->setCurrentIndex (tabIndex);              // This counts as a click on the tab, which shows the group.
}

// Shows the panel of the tab that the user has clicked.
void AnalysisComponent::tabChanged (const TabEvent& tab)
{
    if (! tab.isClickBesideTabs())
        showPanel (getPanelOfTab (tab.index));
}

void AnalysisComponent::resized() { content.setBounds (placeTabBarAndGetRest()); }
