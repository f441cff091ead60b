#include "shell/framework/Analysis.h"

#include "QZ_Common/Json.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

namespace
{
constexpr int panelWidth = 270;

// In the order of the tabs. typeLinkage tells a list panel which list to show.
struct Entry { const char* name; const char* kind; ConstantText groupName; int typeLinkage; };
constexpr Entry entries[] =
{
    { "LiteQuotationComponent-mystock", "LiteQuotationComponent", "自选股", ComponentParams::watchListGroup },
    { "LiteQuotationComponent-recent", "LiteQuotationComponent", "最近浏览", ComponentParams::recentlyBrowsed },
    { "WebBrowser", "WebBrowser", "专家分析", 0 },
};
constexpr int watchListTab = 0, analysisTab = 2;

bool hasSeveralGroups()
{
    const auto& getGroups = getWatchLists().getGroups;
    return getGroups && getGroups().size() > 1;
}
}

AnalysisComponent::AnalysisComponent (const PanelContext& context) : BaseComponent (context) {}

void AnalysisComponent::onLoginChanged()
{
    shownGroup.onLoginChanged();
    BaseComponent::onLoginChanged();
    sendGroup();                                         // with the new user's shares
}

// Opens on the expert analysis, or, when the user comes back to the page, on the tab that was open when he left it.
void AnalysisComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (const auto& description = settings["MenuTabBar"]; description.isObject())
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);

    const auto formerState = getStateToRestore();
    const auto articleToRead = formerState["ex_URL"].toString();                 // the user has clicked it elsewhere
    url = articleToRead.isNotEmpty() ? articleToRead : settings["url"].toString();
    webPageState = formerState["ColumnPage"];

    const auto formerTab = formerState["ColumnTab"].toString();
    if (tabBar == nullptr || formerTab.isEmpty())
        return showTab (analysisTab);
    tabBar->selectTabByName (formerTab);
    shownGroup.restore (formerState["ColumnGroup"].toString());
    showTab (tabBar->getCurrentIndex());
}

// For when the user comes back to the page: the tab that was open, the group of its list, and where he was in the article.
juce::var AnalysisComponent::getPageState() const
{
    return makeObject ({ { "ex_URL", getStateToRestore()["ex_URL"] },
                         { "ColumnTab", tabBar != nullptr ? tabBar->getCurrentTabName() : juce::String() },
                         { "ColumnGroup", shownGroup.getName() },
                         { "ColumnPage", showsWebPage() ? content->getPageState() : webPageState } });
}

bool AnalysisComponent::showsWebPage() const { return content && content->getComponentName() == entries[analysisTab].name; }

// Shows the list or the web page of this name in place of the present one.
void AnalysisComponent::showPanel (const juce::String& name)
{
    const auto* entry = findRow (entries, &Entry::name, name);
    if (entry == nullptr)
        return;

    const bool isWebPage = entry == &entries[analysisTab];
    const bool isShownAlready = content && content->getComponentName() == name;
    if (isShownAlready && ! isWebPage)
        return;
    if (isShownAlready)
        webPageState = juce::var();                      // a click on the tab that is open leads back to where the web page begins
    else if (showsWebPage())
        webPageState = content->getPageState();          // for when the user comes back to its tab

    const auto group = entry->typeLinkage == ComponentParams::watchListGroup ? shownGroup.getName() : juce::String();
    const PanelContext context { .componentName = name, .groupName = entry->groupName,
                                 .pageParams = [state = webPageState] { return state; },
                                 .params = { .sourceLinkage = group, .typeLinkage = entry->typeLinkage } };
    juce::NamedValueSet settings { { "TypeLinkage", entry->typeLinkage }, { "SourceLinkage", group } };
    if (isWebPage)
        settings.set ("url", url);

    const auto makeKind = [kind = entry->kind] (const PanelContext& inner) { return PanelFactory::getInstance()->create (kind, inner); };
    if (! content.show (context, makeObject (settings), makeKind))
        return;
    if (container != nullptr)
        container->onPanelWidthChanged (panelWidth);
    resized();
}

void AnalysisComponent::showTab (int index)
{
    if (index < 0 || index >= static_cast<int> (std::size (entries)))
        return;
    showPanel (entries[index].name);
    if (index == watchListTab)
        sendGroup();
}

// Tells the list inside which of the user's watch-list groups to show.
void AnalysisComponent::sendGroup()
{
    if (content)
        postToSelf (ComponentCommand (HubCommand::showGroup).set ("GroupName", shownGroup.getName())
                                                            .set ("ComponentName", content->getComponentName()));
}

// A click on a tab shows its panel. Its arrow opens a menu of the watch-list groups, if there are several.
void AnalysisComponent::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::tab)
        showTab (tab.index);
    else if (kind == TabClickKind::popupArrow && hasSeveralGroups())
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group) { openGroup (index, group); });
}

void AnalysisComponent::openGroup (int tabIndex, const juce::String& group)
{
    shownGroup.choose (group);
    tabBar->setTabText (tabIndex, group);
    if (tabIndex == tabBar->getCurrentIndex())
        sendGroup();
    else
        tabBar->setCurrentIndex (tabIndex);              // reports a click, which shows the group
}

void AnalysisComponent::tabChanged (const TabEvent& tab)
{
    const bool isOnTab = tab.text.isNotEmpty();          // else the click was beside the tabs
    if (isOnTab)
        showTab (tab.index);
}

void AnalysisComponent::resized()
{
    content.setBounds (placeTabBar());
}
