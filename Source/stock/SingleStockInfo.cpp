#include "stock/SingleStockInfo.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int indexTabs = 3;                                                     // an index has no more: the other tabs are about a company
const char* const tabArchive = "stock_column_tab";                               // the one chosen last counts beside the next chart, too
constexpr int minContentHeight = 200, scrolledContentHeight = 270;
constexpr const char* contentKinds[] { "MinuteView", "TimeDetailLite", "PriceDetailLite", "KChart", "FinancialView", "WebBrowser" };
}

// Shows through between the panels as lines.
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
    orders.setInterceptsMouseClicks (false, false);                              // a click on figures leaves the keyboard with the chart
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

void SingleVarietyInformation::applyLayoutParams (const juce::var& settings)
{
    tabDescription = settings["TabBar"];
    contents = readElements (settings, "CombineContent");
    BaseComponent::applyLayoutParams (settings);
    if (tabBar != nullptr)
        tabBar->selectTabByName (CustomMgr::getInstance()->getValue (tabArchive).toString());
    setVisible (isVisible());
}

//======================================================================================================================
void SingleVarietyInformation::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() != HubCommand::stockChosen)
        return;
    if (command.get ("StockList").isArray())
        params.stockList = command.getTexts ("StockList");                       // for the panels of the other tabs
    followSecurity (command.getText ("Code"));                                   // the panel of the tab gets the command itself
}

void SingleVarietyInformation::setStockCode (const juce::String& code)
{
    followSecurity (code);
    if (content)
        content->setStockCode (params.code);
}

// Which panels and tabs there are depends on the kind of security.
void SingleVarietyInformation::followSecurity (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;

    if (const bool isIndex = findSecurity (code).isIndex(); isIndex != showsIndex)
        showTabsFor (isIndex);
    orders.setStockCode (code);
    figures.setStockCode (code);
    resized();
}

void SingleVarietyInformation::showTabsFor (bool index)
{
    showsIndex = index;
    orders.setVisible (isVisible() && ! index);
    if (tabBar == nullptr)
        return;

    const auto description = tabDescription.clone();
    if (auto* tabs = description["item"].getArray(); tabs != nullptr && index && tabs->size() > indexTabs)
        tabs->resize (indexTabs);
    tabBar->loadTabs (description);
    tabBar->selectTabByName (CustomMgr::getInstance()->getValue (tabArchive).toString());
    showCurrentContent();
}

void SingleVarietyInformation::showCurrentContent()
{
    if (isVisible())
        showContent (tabBar != nullptr ? std::max (0, tabBar->getCurrentIndex()) : 0);
}

void SingleVarietyInformation::showContent (int tab)
{
    const auto settings = contents[tab].clone();
    const auto name = readText (settings, "ContentName");
    const auto kind = PanelFactory::kindOf (name);
    if (tab == shownTab || std::ranges::none_of (contentKinds, [&] (const char* known) { return kind == known; }))
        return;

    settings.getDynamicObject()->setProperty ("isInColumn", true);               // the wheel over the content scrolls the column
    if (! content.show ({ .componentName = name, .groupName = getGroupName(), .params = params }, settings))
        return;
    layer->addAndMakeVisible (*content.get());                                   // the content scrolls with the other panels
    content->setStockCode (params.code);
    shownTab = tab;
    resized();
}

void SingleVarietyInformation::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty())
        return;
    CustomMgr::getInstance()->setValue (tabArchive, tab.id);
    showContent (tab.index);
    if (isShowing())
        viewport.grabKeyboardFocus();                    // Escape leads back to the former tab; all other keys go on to the chart
}

bool SingleVarietyInformation::keyPressed (const juce::KeyPress& key)
{
    return key == juce::KeyPress (juce::KeyPress::escapeKey) && tabBar != nullptr && tabBar->selectPreviousTab();
}

//======================================================================================================================
void SingleVarietyInformation::reloadData()
{
    BaseComponent::reloadData();
    orders.reloadData();
    figures.reloadData();
}

void SingleVarietyInformation::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    orders.setVisible (shouldBeVisible && ! showsIndex);
    figures.setVisible (shouldBeVisible);
    if (shouldBeVisible)
        return showCurrentContent();
    content.clear();                                                             // hidden charts and web pages would go on working
    shownTab = -1;
}

void SingleVarietyInformation::resized()
{
    viewport.setBounds (placeTabBar());

    const int fixedHeight = (showsIndex ? 0 : orders.getPreferredHeight() + 1) + figures.getPreferredHeight() + 1;
    const bool scrolls = viewport.getHeight() - fixedHeight < minContentHeight;
    const int height = scrolls ? fixedHeight + scrolledContentHeight : viewport.getHeight();
    layer->setSize (viewport.getWidth() - (scrolls ? viewport.getScrollBarThickness() : 0), height);

    auto area = layer->getLocalBounds();
    if (! showsIndex)
    {
        orders.setBounds (area.removeFromTop (orders.getPreferredHeight()));
        area.removeFromTop (1);
    }
    figures.setBounds (area.removeFromTop (figures.getPreferredHeight()));
    area.removeFromTop (1);
    contentArea = area;
    placeContent();
}

// What scrolls by itself ends where the column is cut off: its last rows would stay out of sight.
void SingleVarietyInformation::placeContent()
{
    auto area = contentArea;
    if (const auto kind = content ? PanelFactory::kindOf (content->getComponentName()) : juce::String(); kind != "MinuteView" && kind != "KChart")
        area.setBottom (juce::jlimit (area.getY(), area.getBottom(), viewport.getViewArea().getBottom()));
    content.setBounds (area);
}
