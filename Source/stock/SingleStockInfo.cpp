#include "stock/SingleStockInfo.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int numTabsOfIndex = 3, noTab = -1, gapBetweenPanels = 1;
const char* const chosenTabSetting = "stock_column_tab";                         // the same tab opens beside the next chart, too
}

// Makes the column beside a chart, which tells more about the share on show. From above, it has the `orders` of buyers
// and sellers, `figures` such as the highest price of the day, and a panel that the user chooses by a tab.
SingleVarietyInformation::SingleVarietyInformation (const PanelContext& context)
    : BaseComponent (context), orders ({ .componentName = "PanKouList" }), figures ({ .componentName = "CommodityInfo" })
{
    // These two panels ignore clicks, so that keys still go to the chart beside them.
    orders.setInterceptsMouseClicks (false, false);
    figures.setInterceptsMouseClicks (false, false);

    // If the column is too low for its panels, they scroll together.
    constexpr bool vertically = true, horizontally = false, deletesViewedPart = false;
    viewport.setScrollBarsShown (vertically, horizontally);
    viewport.setScrollBarThickness (5);
    viewport.setViewedComponent (&scrolledPart, deletesViewedPart);
    addAndMakeVisible (viewport);
    scrolledPart.addAndMakeVisible (orders);
    scrolledPart.addAndMakeVisible (figures);

    // The panel of the open tab may be a list, which ends at the lower edge of the column's visible part. Scrolling the
    // column moves this edge along the list, so the list needs another height.
    viewport.onScrolled = [this] { placeTabPanel(); };
}

SingleVarietyInformation::~SingleVarietyInformation() { viewport.setViewedComponent (nullptr, false); }

// The page file says which tabs there are, and which panel each of them shows.
void SingleVarietyInformation::applyLayoutParams (const juce::var& settings)
{
    tabDescription = settings["TabBar"];
    settingsOfTabPanels = readElements (settings, "CombineContent");
    BaseComponent::applyLayoutParams (settings);
    if (tabBar != nullptr)
        selectTabChosenLast();
    showPanelOfCurrentTab();
}

// Selects the tab that the user has chosen last, in this column or on another page.
void SingleVarietyInformation::selectTabChosenLast()
{
    tabBar->selectTabByName (UserSettings::getInstance()->getValue (chosenTabSetting).toString());
}

// The user has chosen another security in a list or chart. This column beside the chart now shows the figures of the
// security. The panel of the open tab gets the same command by itself.
void SingleVarietyInformation::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    // Keep the list from which the user has chosen the security. When he opens another tab below the figures, the panel
    // of that tab is made with `params`, and he can step through the list there.
    if (command.get ("StockList").isArray())
        params.stockList = command.getTexts ("StockList");
    showFiguresOf (command.getText ("Code"));
}

void SingleVarietyInformation::setStockCode (const juce::String& code)
{
    const auto codeToShow = code.isNotEmpty() ? code : params.code;              // An empty code means the security on show.
    showFiguresOf (codeToShow);
    if (tabPanel)
        tabPanel->setStockCode (codeToShow);
}

// Shows the order book and the figures of this security. An index has no order book, and fewer tabs than a share.
void SingleVarietyInformation::showFiguresOf (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;
    const bool isIndex = findSecurity (code).isIndex();
    if (isIndex != showsIndex)
    {
        showsIndex = isIndex;
        orders.setVisible (isVisible() && ! isIndex);
        loadTabs();
    }
    orders.setStockCode (code);
    figures.setStockCode (code);
    resized();
}

// Loads the tabs for a share or for an index. An index has only the first tabs, as the others are about a company.
void SingleVarietyInformation::loadTabs()
{
    if (tabBar == nullptr)
        return;
    const auto description = tabDescription.clone();
    auto* tabs = description["item"].getArray();
    if (showsIndex && tabs != nullptr)
        tabs->removeRange (numTabsOfIndex, tabs->size());
    tabBar->loadTabs (description);
    selectTabChosenLast();
    showPanelOfCurrentTab();
}

// Shows the panel of the tab that is selected, or of the first tab if none is.
void SingleVarietyInformation::showPanelOfCurrentTab()
{
    if (! isVisible())
        return;
    const int selectedTab = tabBar != nullptr ? tabBar->getCurrentIndex() : noTab;
    showPanelOfTab (selectedTab != noTab ? selectedTab : 0);
}

// Opens a tab of this column, which stands beside a chart: makes the panel that belongs to the tab, in place of the
// former tab's panel.
void SingleVarietyInformation::showPanelOfTab (int tab)
{
    if (tab == shownTab)
        return;

    const auto settings = settingsOfTabPanels[tab].clone();
    const auto name = readText (settings, "ContentName");

    // Only these kinds of panels are allowed in the column.
    static const juce::StringArray allowedKinds { "MinuteView", "TimeDetailLite", "PriceDetailLite", "KChart", "FinancialView", "WebBrowser" };
    if (! allowedKinds.contains (PanelFactory::kindOf (name)))
        return;

    // If the panel is a chart, this lets the mouse wheel scroll the column instead of the chart.
    settings.getDynamicObject()->setProperty ("isInColumn", true);
    const bool isMade = tabPanel.show ({ .componentName = name, .pageTitle = getPageTitle(), .params = params }, settings);
    if (! isMade)
        return;

    // The panel scrolls together with the figures above it.
    scrolledPart.addAndMakeVisible (*tabPanel.get());
    tabPanel->setStockCode (params.code);
    shownTab = tab;
    resized();
}

// The user has clicked on a tab of this column, which stands beside a chart. The column shows the panel of the tab.
void SingleVarietyInformation::tabChanged (const TabEvent& tab)
{
    // The click was beside the tabs.
    if (tab.id.isEmpty())
        return;

    // The same tab will be open beside the next chart, too.
    UserSettings::getInstance()->setValue (chosenTabSetting, tab.id);
    showPanelOfTab (tab.index);

    // With the keyboard here, the Escape key leads back to the former tab.
    if (isShowing())
        viewport.grabKeyboardFocus();
}

// Escape leads back to the tab that was open before.
bool SingleVarietyInformation::keyPressed (const juce::KeyPress& key)
{
    const bool isEscape = key == juce::KeyPress (juce::KeyPress::escapeKey);
    return isEscape && tabBar != nullptr && tabBar->selectPreviousTab();
}

void SingleVarietyInformation::reloadData()
{
    BaseComponent::reloadData();                         // reloads the panel of the open tab
    orders.reloadData();
    figures.reloadData();
}

// While the column is hidden, the panel of the open tab doesn't exist: a chart or web page there would go on working.
void SingleVarietyInformation::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    orders.setVisible (shouldBeVisible && ! showsIndex);
    figures.setVisible (shouldBeVisible);
    if (shouldBeVisible)
    {
        showPanelOfCurrentTab();
        return;
    }
    tabPanel.clear();
    shownTab = noTab;
}

// Places the parts of this column, which stands beside a chart: at the top the waiting orders to buy or sell a share,
// then the figures of the share, and below them the panel of the open tab. If the column is too low, they scroll.
void SingleVarietyInformation::resized()
{
    viewport.setBounds (placeTabBarAndGetRest());

    // An index can't be bought or sold, so it has no orders.
    constexpr int minHeightOfTabPanel = 200, heightOfTabPanelWhenScrolling = 270;
    const int heightOfOrders = showsIndex ? 0 : orders.getPreferredHeight() + gapBetweenPanels;
    const int heightOfFigures = figures.getPreferredHeight() + gapBetweenPanels;
    const int heightAboveTabPanel = heightOfOrders + heightOfFigures;

    // `viewport` is the visible part of the column, and `scrolledPart` has all of its content.
    const bool needsScrolling = viewport.getHeight() - heightAboveTabPanel < minHeightOfTabPanel;
    if (needsScrolling)
        scrolledPart.setSize (viewport.getWidth() - viewport.getScrollBarThickness(), heightAboveTabPanel + heightOfTabPanelWhenScrolling);
    else
        scrolledPart.setSize (viewport.getWidth(), viewport.getHeight());

    auto area = scrolledPart.getLocalBounds();
    if (! showsIndex)
        orders.setBounds (area.removeFromTop (heightOfOrders).withTrimmedBottom (gapBetweenPanels));
    figures.setBounds (area.removeFromTop (heightOfFigures).withTrimmedBottom (gapBetweenPanels));
    placeTabPanel();
}

// Beside a chart, a column shows figures of the same share and, below them, the panel of the open tab: a list, a web
// page or another chart. This function places that panel. If the column is too low for all its parts, it scrolls.
void SingleVarietyInformation::placeTabPanel()
{
    // While the column is hidden, no tab has a panel.
    if (tabPanel.get() == nullptr)
        return;

    const auto areaBelowFigures = scrolledPart.getLocalBounds().withTop (figures.getBottom() + gapBetweenPanels);
    const auto kind = PanelFactory::kindOf (tabPanel->getComponentName());
    const bool isChart = kind == "MinuteView" || kind == "KChart";

    // A list or web page has a scroll bar of its own, and ends at the lower edge of the column's visible part. If it
    // went on below, the user would have to scroll the column, too, to see the last line of the list.
    const int endOfVisiblePart = std::clamp (viewport.getViewArea().getBottom(), areaBelowFigures.getY(), areaBelowFigures.getBottom());
    tabPanel.setBounds (isChart ? areaBelowFigures : areaBelowFigures.withBottom (endOfVisiblePart));
}
