#include "stock/SingleStockInfo.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int numTabsOfIndex = 3;
const char* const chosenTabSetting = "stock_column_tab";                         // the same tab opens beside the next chart, too
constexpr int minContentHeight = 200, scrolledContentHeight = 270;
constexpr int noTab = -1;
constexpr const char* allowedKinds[] { "MinuteView", "TimeDetailLite", "PriceDetailLite", "KChart", "FinancialView", "WebBrowser" };
}

// Lies behind the panels, and scrolls with them. Its grey shows in the gaps between them as lines.
class SingleVarietyInformation::Layer : public juce::Component
{
public:
    Layer() { setOpaque (true); }
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colour (0xff585858)); }
};

SingleVarietyInformation::SingleVarietyInformation (const PanelContext& context)
    : BaseComponent (context), orders ({ .componentName = "PanKouList" }), figures ({ .componentName = "CommodityInfo" }),
      layer (std::make_unique<Layer>())
{
    // These two panels ignore clicks, so that keys still go to the chart beside them.
    orders.setInterceptsMouseClicks (false, false);
    figures.setInterceptsMouseClicks (false, false);

    viewport.onScrolled = [this] { placeContent(); };
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (5);
    viewport.setViewedComponent (layer.get(), false);
    addAndMakeVisible (viewport);
    layer->addAndMakeVisible (orders);
    layer->addAndMakeVisible (figures);
}

SingleVarietyInformation::~SingleVarietyInformation() { viewport.setViewedComponent (nullptr, false); }

// The page file says which tabs there are, and which panel each of them shows.
void SingleVarietyInformation::applyLayoutParams (const juce::var& settings)
{
    tabDescription = settings["TabBar"];
    contents = readElements (settings, "CombineContent");
    BaseComponent::applyLayoutParams (settings);
    if (tabBar != nullptr)
        selectTabChosenLast();
    setVisible (isVisible());                            // makes the panel of this tab, if the column is on show already
}

void SingleVarietyInformation::selectTabChosenLast()
{
    tabBar->selectTabByName (UserSettings::getInstance()->getValue (chosenTabSetting).toString());
}

// The user has chosen another security in a list or chart: the column shows its figures.
void SingleVarietyInformation::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;
    if (command.get ("StockList").isArray())
        params.stockList = command.getTexts ("StockList");                       // for panels that other tabs will open
    showFiguresOf (command.getText ("Code"));                                    // the panel of the open tab gets the same command by itself
}

void SingleVarietyInformation::setStockCode (const juce::String& code)
{
    showFiguresOf (code);
    if (content)
        content->setStockCode (params.code);
}

// Shows the order book and the figures of this security. An index has no order book, and fewer tabs than a share.
void SingleVarietyInformation::showFiguresOf (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;

    const bool isIndex = findSecurity (code).isIndex();
    if (isIndex != showsIndex)
        changeTabs (isIndex);
    orders.setStockCode (code);
    figures.setStockCode (code);
    resized();
}

// Called when an index takes the place of a share in this column, or a share that of an index. An index has fewer tabs and no order book.
void SingleVarietyInformation::changeTabs (bool isForIndex)
{
    showsIndex = isForIndex;
    orders.setVisible (isVisible() && ! isForIndex);
    if (tabBar == nullptr)
        return;

    const auto description = tabDescription.clone();
    auto* tabs = description["item"].getArray();
    if (isForIndex && tabs != nullptr && tabs->size() > numTabsOfIndex)
        tabs->resize (numTabsOfIndex);                   // the other tabs are about a company
    tabBar->loadTabs (description);
    selectTabChosenLast();
    showPanelOfCurrentTab();
}

void SingleVarietyInformation::showPanelOfCurrentTab()
{
    if (! isVisible())
        return;
    const int tab = tabBar != nullptr ? tabBar->getCurrentIndex() : 0;
    showPanelOfTab (std::max (0, tab));
}

// Makes the panel that belongs to this tab, in place of the former tab's panel.
void SingleVarietyInformation::showPanelOfTab (int tab)
{
    if (tab == shownTab)
        return;
    const auto settings = contents[tab].clone();
    const auto name = readText (settings, "ContentName");
    const auto kind = PanelFactory::kindOf (name);
    const bool isAllowedHere = std::ranges::any_of (allowedKinds, [&] (const char* allowedKind) { return kind == allowedKind; });
    if (! isAllowedHere)
        return;

    settings.getDynamicObject()->setProperty ("isInColumn", true);               // the wheel scrolls the column instead of the chart
    const bool isMade = content.show ({ .componentName = name, .groupName = getGroupName(), .params = params }, settings);
    if (! isMade)
        return;
    layer->addAndMakeVisible (*content.get());           // the panel scrolls together with the figures above it
    content->setStockCode (params.code);
    shownTab = tab;
    resized();
}

// The user has chosen a tab. It will open beside the next chart, too.
void SingleVarietyInformation::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty())
        return;
    UserSettings::getInstance()->setValue (chosenTabSetting, tab.id);
    showPanelOfTab (tab.index);
    if (isShowing())
        viewport.grabKeyboardFocus();                    // so that Escape leads back to the former tab; other keys still reach the chart
}

// Escape leads back to the tab that was open before.
bool SingleVarietyInformation::keyPressed (const juce::KeyPress& key)
{
    const bool isEscape = key == juce::KeyPress (juce::KeyPress::escapeKey);
    return isEscape && tabBar != nullptr && tabBar->selectPreviousTab();
}

void SingleVarietyInformation::reloadData()
{
    BaseComponent::reloadData();
    orders.reloadData();
    figures.reloadData();
}

// While the column is hidden, the panel of its tab doesn't exist: a chart or web page there would go on working.
void SingleVarietyInformation::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    orders.setVisible (shouldBeVisible && ! showsIndex);
    figures.setVisible (shouldBeVisible);
    if (shouldBeVisible)
        return showPanelOfCurrentTab();
    content.clear();
    shownTab = noTab;
}

// From top to bottom: the order book (an index has none), the figures, and the panel of the open tab.
// Where too little height would be left for that panel, the whole column scrolls.
void SingleVarietyInformation::resized()
{
    viewport.setBounds (placeTabBarAndGetRest());

    constexpr int gap = 1;
    const int heightOfOrders = showsIndex ? 0 : orders.getPreferredHeight() + gap;
    const int heightOfFigures = figures.getPreferredHeight() + gap;
    const int heightAboveContent = heightOfOrders + heightOfFigures;
    const bool needsScrolling = viewport.getHeight() - heightAboveContent < minContentHeight;
    if (needsScrolling)
        layer->setSize (viewport.getWidth() - viewport.getScrollBarThickness(), heightAboveContent + scrolledContentHeight);
    else
        layer->setSize (viewport.getWidth(), viewport.getHeight());

    auto area = layer->getLocalBounds();
    if (! showsIndex)
        orders.setBounds (area.removeFromTop (heightOfOrders).withTrimmedBottom (gap));
    figures.setBounds (area.removeFromTop (heightOfFigures).withTrimmedBottom (gap));
    contentArea = area;
    placeContent();
}

// Places the panel of the open tab below the figures. Charts keep their height, and the column scrolls to their lower end.
// Lists and web pages scroll by themselves, so they end at the window's edge: otherwise their last rows could never be seen.
void SingleVarietyInformation::placeContent()
{
    const auto kind = content ? PanelFactory::kindOf (content->getComponentName()) : juce::String();
    const bool isChart = kind == "MinuteView" || kind == "KChart";
    const int edgeOfWindow = viewport.getViewArea().getBottom();                 // as far as the column is scrolled now
    auto area = contentArea;
    if (! isChart)
        area.setBottom (std::clamp (edgeOfWindow, area.getY(), area.getBottom()));
    content.setBounds (area);
}
