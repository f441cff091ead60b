#include "K_Chart/K_Chart/KChart.h"

#include "K_Chart/K_Chart/BarPeriods.h"
#include "K_Chart/K_Chart/HistoryBars.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int titleRowHeight = 20, timeAxisHeight = 25, newsHeight = 18;
constexpr int barsOfPage = 100, barsOfSmallChart = 60;
}

QZ_KChart::QZ_KChart (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.code = {};
    setWantsKeyboardFocus (true);

    pricePane.listener = this;
    pricePane.createChildren();
    pricePane.setPeriod (dayBars);
    pricePane.getData().changed.add ([this] (int event) { barsChanged (event); });
    pricePane.addMouseListener (this, true);
    addAndMakeVisible (pricePane);

    timeAxis = std::make_unique<CX_Coordinate> (pricePane.getData());
    addAndMakeVisible (*timeAxis);
    range = std::make_unique<AreaOperator> (*this, pricePane);
    barWindow = std::make_unique<CQZ_ReticleView> (pricePane.getData());
    crossHair.listener = this;
    addChildComponent (crossHair);
    addChildComponent (*barWindow);
}

QZ_KChart::~QZ_KChart()
{
    pricePane.removeMouseListener (this);
    if (auto* usage = QZBuriedMgr::getInstance(); usage != nullptr && ! isLite)
        usage->leavePage (true);
}

void QZ_KChart::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    isLite = settings["isLite"];
    hasIndexList = isLite && settings["mainIndexFunction"];
    minimizeMode = settings["maximizeForWeb"] ? 1 : 0;

    if (! isLite || hasIndexList)
    {
        titleButtons = std::make_unique<Title_Buttons> (isLite ? Title_Buttons::Form::indexList : Title_Buttons::Form::buttons, static_cast<Title_Buttons::Listener&> (*this));
        titleButtons->setButtonVisible (ChartButton::drawLines, pricePane.getDrawings() != nullptr);
        titleButtons->setButtonVisible (ChartButton::indicatorParams, false);
        titleButtons->setButtonVisible (ChartButton::overlay, getWatchLists().showStockSelectDialog != nullptr);
        titleButtons->setButtonVisible (ChartButton::myStock, getWatchLists().addStocks != nullptr);
        addAndMakeVisible (*titleButtons);
    }
    if (const auto& description = settings["TabBarWithBorderLine"]; description.isObject() && ! isLite)
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (description);
        addAndMakeVisible (*periodTabs);
    }

    pricePane.setVisibleBarCount (isLite && ! hasIndexList ? barsOfSmallChart : barsOfPage);
    if (! isLite)
    {
        QZBuriedMgr::getInstance()->enterPage ("K线浏览"_s);
        pricePane.createDrawingLayer();
        newsMarks = std::make_unique<InfoLandMine> (pricePane.getData(), pricePane.getView());
        newsMarks->addMouseListener (this, false);
        addAndMakeVisible (*newsMarks);
    }
    watchListsChanged = getWatchLists().changed.keep ([this] (auto&&...) { refreshMyStock(); });
    restoreArchive (settings);
    isReady = true;
    periodChanged();
    resized();
    if (hasIndexList)
        setStockCode (Title_Buttons::getFirstIndex());
}

// ---------------------------------------------------------------------------------------------------------------------
// Layout

void QZ_KChart::resized()
{
    auto area = placeTabBar();
    const int axisWidth = pricePane.getPriceAxis().getAxisLabelWidth();
    if (titleButtons != nullptr || periodTabs != nullptr)
    {
        auto row = area.removeFromTop (titleRowHeight);
        if (titleButtons != nullptr)
            titleButtons->setBounds (row.removeFromRight (std::min (titleButtons->getPreferredWidth(), row.getWidth())));
        if (periodTabs != nullptr)
            periodTabs->setBounds (row);
    }
    area.removeFromTop (titleRowHeight);

    timeAxis->reservedRight = axisWidth;
    timeAxis->setBounds (area.removeFromBottom (timeAxisHeight));
    paneArea = { area.getY(), area.getBottom() };
    layoutPanes();
    crossHair.setBounds (area.withTrimmedLeft (1).withTrimmedRight (axisWidth));
    placeCrossHair();
}

void QZ_KChart::layoutPanes()
{
    const auto panes = paneLayout.getPanes (paneArea);
    pricePane.setBounds (0, panes[0].getStart(), getWidth(), panes[0].getLength());
    if (newsMarks != nullptr)
        newsMarks->setBounds (pricePane.getChartArea().withHeight (newsHeight) + pricePane.getPosition());
}

int QZ_KChart::getCollapsedHeight() const { return tabBar != nullptr ? tabBar->height + 2 : 0; }

void QZ_KChart::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    const juce::String period = KlinePeriodNames[pricePane.getData().getPeriod()];
    g.setFont (makeYaHeiFont (14.0f));
    g.setColour (findColour (skin::kline::legendCaption));
    g.drawText (getStockName() + "  " + period, 4, pricePane.getY() - titleRowHeight, getWidth() - 8, titleRowHeight, juce::Justification::centredLeft, true);
}

void QZ_KChart::paintOverChildren (juce::Graphics& g) { range->paint (g, crossHair.getBounds()); }

// ---------------------------------------------------------------------------------------------------------------------
// Security, period and display

void QZ_KChart::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == getStockCode())
        return;

    params.code = code;
    minuteDialog.close();
    range->cancel();
    hideCrossHair();

    auto& data = pricePane.getData();
    pricePane.setStockPeriod (code, data.getPeriod());
    pricePane.getPriceAxis().wholeNumbers = data.getSecurity().isIndex();
    if (titleButtons != nullptr)
        titleButtons->showIndex (code);
    if (! isLite)
    {
        QZBuriedMgr::getInstance()->setStockInfo ({ code, getStockName() });
        CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getSecurity());
        refreshMyStock();
        newsMarks->refresh();                            // those of the former security go at once
    }
    repaint();
}

void QZ_KChart::selectPeriod (int period)
{
    setPeriod (period);
    saveArchive();
}

void QZ_KChart::setPeriod (int period)
{
    if (! isBarPeriod (period) || period == pricePane.getData().getPeriod())
        return;
    range->cancel();
    hideCrossHair();
    pricePane.setPeriod (period);
    periodChanged();
}

void QZ_KChart::periodChanged()
{
    const int period = pricePane.getData().getPeriod();
    if (newsMarks != nullptr)
        newsMarks->refresh();
    if (periodTabs != nullptr && period + 1 < periodTabs->getNumTabs())
        periodTabs->setCurrentIndex (period + 1);        // reports back what is already shown
    if (titleButtons != nullptr)
        titleButtons->setButtonVisible (ChartButton::adjustMode, period == dayBars);
    repaint();
}

void QZ_KChart::setAdjustMode (int mode)
{
    if (mode < notAdjusted || mode > adjustedBackward)
        return;
    pricePane.setAdjustMode (mode);
    saveArchive();
}

void QZ_KChart::setPaneCount (int) {}

void QZ_KChart::mainFormulaShown (CFormula_Data&) {}

void QZ_KChart::barsChanged (int event)
{
    pricePane.relayout (event);
    timeAxis->repaint();
    if (newsMarks != nullptr)
        newsMarks->refresh();
    placeCrossHair();
    range->barsChanged();
}

void QZ_KChart::onLoginChanged() { refreshMyStock(); }

void QZ_KChart::reloadData()
{
    auto& data = pricePane.getData();
    if (getStockCode().isNotEmpty())
        data.subscribe (data.getBarCount());
}

// ---------------------------------------------------------------------------------------------------------------------
// Commands

void QZ_KChart::commandArrived (const ComponentCommand& command)
{
    constexpr int firstShortcut = 91;                    // of the periods
    switch (command.getFunctionNo())
    {
        case HubCommand::stockChosen:  return selectStock (command);
        case HubCommand::changePeriod: return selectPeriod (command.getInt ("shortcut") - firstShortcut);
        case HubCommand::maximizeChart:
            if (minimizeMode == 0)
                return;
            minimizeMode = minimizeMode == 1 ? 2 : 1;    // the page beside the chart gets its room
            if (container != nullptr)
                container->onPanelLayoutChanged();
            return;
        default: return;
    }
}

void QZ_KChart::selectStock (const ComponentCommand& command)
{
    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");
    if (command.get ("StockList").isArray())
        params.stockList = command.getTexts ("StockList");
    if (const auto extend = command.get ("extend"); extend.hasProperty ("Period"))
        selectPeriod (extend["Period"]);

    if (const auto code = command.getText ("Code"); code.isNotEmpty() && code != getStockCode())
    {
        setStockCode (code);
        tellOthers();
    }
}

void QZ_KChart::tellOthers()
{
    if (isMainModule && getComponentName() == "KChart")
        postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(), .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

void QZ_KChart::stepSecurity (int step)
{
    const auto code = getNeighbourStock (params, step);
    if (code.isEmpty() || code == getStockCode())
        return;
    setStockCode (code);
    tellOthers();
    CK_HistoryDataMgr::getInstance()->askAhead ({ getNeighbourStock (params, step), getNeighbourStock (params, -step) }, getData().getPeriod());
}

void QZ_KChart::handleCommandMessage (int) { repaint(); }

void QZ_KChart::tabChanged (const TabEvent& tab)
{
    if (periodTabs == nullptr || &tab.bar != periodTabs.get() || ! isReady)
        return;
    if (tab.index >= 1)
        selectPeriod (tab.index - 1);
    else if (tab.index == 0 && getStockCode().isNotEmpty())
        openStockDetail (StockView::minute);
}

// ---------------------------------------------------------------------------------------------------------------------
// What the user made

void QZ_KChart::saveArchive()
{
    if (isLite || archiveName.isEmpty() || ! isReady)
        return;
    const auto& data = pricePane.getData();
    const auto styles = pricePane.getCandleStyles();
    auto state = CustomMgr::getInstance()->getValue (archiveName);
    if (! state.isObject())
        state = juce::JSON::parse ("{}");
    auto& values = *state.getDynamicObject();
    values.setProperty ("Period", data.getPeriod());
    values.setProperty ("recoverRight", data.getAdjustMode());
    values.setProperty ("YinKStyle", styles.falling);
    values.setProperty ("YangKStyle", styles.rising);
    CustomMgr::getInstance()->setValue (archiveName, state);
}

void QZ_KChart::restoreArchive (const juce::var& defaults)
{
    auto state = ! isLite && archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (! state.isObject())
        state = defaults;
    if (state.hasProperty ("Period"))
        setPeriod (state["Period"]);
    if (state.hasProperty ("recoverRight"))
        pricePane.setAdjustMode (juce::jlimit<int> (notAdjusted, adjustedBackward, state["recoverRight"]));
    if (state.hasProperty ("YinKStyle") && state.hasProperty ("YangKStyle"))
        pricePane.setCandleStyles ({ state["YinKStyle"], state["YangKStyle"] });
}
