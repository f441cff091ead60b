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
    showGroup();                                         // with the new user's shares
}

void AnalysisComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (const auto& description = settings["MenuTabBar"]; description.isObject())
        setTabBar (std::make_unique<CTabBarButtonWithPopupMenu> (this), description);

    const auto opened = callback ? callback() : juce::var();
    const auto given = opened["ex_URL"].toString(), leftTab = opened["ColumnTab"].toString();
    url = given.isNotEmpty() ? given : settings["url"].toString();
    pageState = opened["ColumnPage"];
    if (tabBar == nullptr || leftTab.isEmpty())
        return showTab (analysisTab);
    tabBar->selectTabByName (leftTab);
    shownGroup.restore (opened["ColumnGroup"].toString());
    showTab (tabBar->getCurrentIndex());
}

juce::var AnalysisComponent::getPageState() const
{
    return makeObject ({ { "ex_URL", callback ? callback()["ex_URL"] : juce::var() },
                         { "ColumnTab", tabBar != nullptr ? tabBar->getCurrentTabName() : juce::String() },
                         { "ColumnGroup", shownGroup.getName() },
                         { "ColumnPage", showsWebPage() ? content->getPageState() : pageState } });
}

bool AnalysisComponent::showsWebPage() const { return content && content->getComponentName() == entries[analysisTab].name; }

void AnalysisComponent::showPanel (const juce::String& name)
{
    const auto* entry = findRow (entries, &Entry::name, name);
    if (entry == nullptr)
        return;

    const bool isShown = content && content->getComponentName() == name;
    if (showsWebPage())                                  // a click on the page's own tab leads back to its beginning
        pageState = isShown ? juce::var() : content->getPageState();
    else if (isShown)
        return;
    PanelContext context { .componentName = name, .groupName = entry->groupName, .pageParams = [state = pageState] { return state; },
                           .params = { .typeLinkage = entry->typeLinkage } };
    if (entry->typeLinkage == ComponentParams::watchListGroup)
        context.params.sourceLinkage = shownGroup.getName();
    juce::NamedValueSet settings { { "TypeLinkage", entry->typeLinkage }, { "SourceLinkage", context.params.sourceLinkage } };
    if (entry == &entries[analysisTab])
        settings.set ("url", url);

    if (! content.show (context, makeObject (settings),
                        [kind = entry->kind] (const PanelContext& inner) { return PanelFactory::getInstance()->create (kind, inner); }))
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
        showGroup();
}

void AnalysisComponent::showGroup()
{
    if (content)
        postToSelf (ComponentCommand (HubCommand::showGroup).set ("GroupName", shownGroup.getName())
                                                            .set ("ComponentName", content->getComponentName()));
}

void AnalysisComponent::tabClicked (const TabEvent& tab, TabClickKind kind)
{
    if (kind == TabClickKind::tab)
        showTab (tab.index);
    else if (kind == TabClickKind::popupArrow && hasSeveralGroups())
        showGroupMenu (*this, tab, [this, index = tab.index] (const juce::String& group)
        {
            shownGroup.choose (group);
            tabBar->setTabText (index, group);
            if (index == tabBar->getCurrentIndex())
                showGroup();
            else
                tabBar->setCurrentIndex (index);                                 // reports a click, which shows the group
        });
}

void AnalysisComponent::tabChanged (const TabEvent& tab)
{
    if (tab.text.isNotEmpty())
        showTab (tab.index);
}

void AnalysisComponent::resized()
{
    content.setBounds (placeTabBar());
}
