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

// Sets up the narrow panel beside the charts of a share. Its tabs show lists of shares, and a web page by experts.
void AnalysisComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (settings["MenuTabBar"].isObject())
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), settings["MenuTabBar"]);
    const auto initialState = getStateToRestore();
    prepareWebPage (settings["url"].toString(), initialState);

    // The panel begins with the tab that the user left open.
    const auto tab = initialState["ColumnTab"].toString();
    if (tabBar != nullptr && tab.isNotEmpty())
        returnToTab (tab, initialState["ColumnGroup"].toString());
    else
        showWebPage();
}

// Chooses the web page of this panel: the article for which the user has opened the page around it, or else the usual
// web page. It will look as he left it.
void AnalysisComponent::prepareWebPage (const juce::String& usualAddress, const juce::var& initialState)
{
    const auto chosenArticle = initialState["ex_URL"].toString();
    webPageUrl = chosenArticle.isNotEmpty() ? chosenArticle : usualAddress;
    webPageStateWhenLeft = initialState["ColumnPage"];
}

// Opens the tab that the user left open, with the group of the watch list that he saw.
void AnalysisComponent::returnToTab (const juce::String& tab, const juce::String& group)
{
    tabBar->selectTabByName (tab);
    shownGroup.restore (group);
    showPanel (getPanelOfTab (tabBar->getCurrentIndex()));
}

// Collects what the user finds again in this panel when he comes back to the page. Its tabs show lists of shares, or a
// web page with the analyses of experts.
juce::var AnalysisComponent::getPageState() const
{
    // The address of the article for which the page was opened, if any.
    const auto articleUrl = getStateToRestore()["ex_URL"];
    const auto openTab = tabBar != nullptr ? tabBar->getCurrentTabName() : juce::String();

    // The user can have several lists of shares, called groups. This is the one that he saw last.
    const auto shownGroupName = shownGroup.getName();

    // How far he has read the web page, now or when he left it for another tab.
    const auto webPageState = showsWebPage() ? content->getPageState() : webPageStateWhenLeft;
    return makeObject ({ { "ex_URL", articleUrl }, { "ColumnTab", openTab }, { "ColumnGroup", shownGroupName }, { "ColumnPage", webPageState } });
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

// Shows the web page with the analyses of experts, as the user left it. If it is on show already, it opens anew.
void AnalysisComponent::showWebPage()
{
    const auto stateToRestore = showsWebPage() ? juce::var() : webPageStateWhenLeft;
    const PanelContext webPage { .componentName = panelsOfTabs[webPageTab], .pageTitle = "专家分析"_s, .stateToRestore = stateToRestore };
    replacePanel ("WebBrowser", webPage, makeObject ({ { "url", webPageUrl } }));
}

// Shows another panel below the tabs. `kind` names its class: a "LiteQuotationComponent", for instance, is a list.
void AnalysisComponent::replacePanel (const juce::String& kind, const PanelContext& context, const juce::var& settings)
{
    const auto makePanel = [kind] (const auto& panelContext) { return PanelFactory::getInstance()->create (kind, panelContext); };

    // If the new panel can't be made, the former one stays.
    const bool isReplaced = content.show (context, settings, makePanel);
    if (isReplaced)
        makeRoomForPanel();
}

// Has the page around make room for a new panel below the tabs. All these panels have the same width.
void AnalysisComponent::makeRoomForPanel()
{
    if (container != nullptr)
        container->onPanelWidthChanged (panelWidth);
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
