#include "K_Chart/page/KChart.h"

#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int titleRowHeight = 20, timeAxisHeight = 25, newsHeight = 18;
constexpr int barsOfPage = 100, barsOfSmallChart = 60;

juce::StringArray readTexts (const juce::var& list)
{
    juce::StringArray texts;
    if (const auto* array = list.getArray())
        for (const auto& text : *array)
            texts.add (text.toString());
    return texts;
}
}

QZ_KChart::QZ_KChart (const PanelContext& context) : BaseComponent (context), indicators (pricePane, *this, *this)
{
    params = context.params;
    params.code = {};
    setWantsKeyboardFocus (true);

    pricePane.listener = this;
    legend.listener = this;
    minuteDialog.onArrowKey = [this] (const juce::KeyPress& key) { arrowKeyPressed (key); };
    pricePane.createChildren();
    pricePane.setPeriod (dayBars);
    pricePane.getData().changed.add ([this] (int event) { barsChanged (event); });
    pricePane.addMouseListener (this, true);
    addAndMakeVisible (pricePane);
    addAndMakeVisible (legend);

    timeAxis = std::make_unique<CX_Coordinate> (pricePane.getData());
    addAndMakeVisible (*timeAxis);
    range = std::make_unique<AreaOperator> (*this, pricePane);
    cursor = std::make_unique<ChartCursor> (*this, ChartCursor::Parts { pricePane, indicators, legend, *timeAxis });
    rightsChanged = Function_Mgr::getInstance()->keepCallback ([this]
    {
        indicators.rightsChanged();
        updateFormulaTools();
    });
}

QZ_KChart::~QZ_KChart()
{
    isReady = false;                                     // what is taken down isn't what the user made
    pricePane.removeMouseListener (this);
    if (auto* usage = QZBuriedMgr::getInstance(); usage != nullptr && ! isLite)
        usage->leavePage (true);
}

void QZ_KChart::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    isLite = indicators.isLite = settings["isLite"];
    isCell = settings["isCell"];
    isInColumn = settings["isInColumn"];
    hasIndexList = isLite && settings["mainIndexFunction"];
    minimizeMode = settings["maximizeForWeb"] ? 1 : 0;

    if (! isLite || hasIndexList)
    {
        titleButtons = std::make_unique<Title_Buttons> (isLite ? Title_Buttons::Form::indexList : Title_Buttons::Form::buttons, static_cast<Title_Buttons::Listener&> (*this));
        titleButtons->setButtonVisible (ChartButton::drawLines, ! isLite);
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
        formulaTools = std::make_unique<CK_FormulaTools>();
        formulaTools->listener = this;
        formulaWindows.onCommonChanged = [this] { formulaTools->refreshTabs(); };
        addAndMakeVisible (*formulaTools);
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
    legend.setBounds (area.removeFromTop (titleRowHeight));
    if (formulaTools != nullptr)
        formulaTools->setBounds (area.removeFromBottom (formulaTools->getPreferredHeight()));

    timeAxis->reservedRight = axisWidth;
    timeAxis->setBounds (area.removeFromBottom (timeAxisHeight));
    paneArea = { area.getY(), area.getBottom() };
    layoutPanes();
    cursor->setArea (area.withTrimmedLeft (1).withTrimmedRight (axisWidth));
}

void QZ_KChart::layoutPanes()
{
    const auto& panes = indicators.getPanes();
    paneLayout.setCount ((int) panes.size());
    const auto places = paneLayout.getPanes (paneArea);
    pricePane.setBounds (0, places[0].getStart(), getWidth(), places[0].getLength());
    for (size_t i = 0; i < panes.size(); ++i)
        panes[i]->setBounds (0, places[i + 1].getStart(), getWidth(), places[i + 1].getLength());
    if (newsMarks != nullptr)
        newsMarks->setBounds (pricePane.getChartArea().withHeight (newsHeight) + pricePane.getPosition());
}

int QZ_KChart::getCollapsedHeight() const { return tabBar != nullptr ? tabBar->height + 2 : 0; }

void QZ_KChart::paintOverChildren (juce::Graphics& g) { range->paint (g, cursor->getArea()); }

// ---------------------------------------------------------------------------------------------------------------------
// Security, period and display

void QZ_KChart::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == getStockCode())
        return;

    params.code = code;
    minuteDialog.close();
    range->cancel();

    auto& data = pricePane.getData();
    pricePane.setStockPeriod (code, data.getPeriod());
    pricePane.getPriceAxis().wholeNumbers = data.getSecurity().isIndex();
    legend.setCaption (getStockName());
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
    legend.setSubCaption (KlinePeriodNames[period]);
}

void QZ_KChart::setAdjustMode (int mode)
{
    if (mode < notAdjusted || mode > adjustedBackward)
        return;
    pricePane.setAdjustMode (mode);
    saveArchive();
}

void QZ_KChart::barsChanged (int event)
{
    pricePane.relayout (event);
    legend.updateLegend();
    for (const auto& pane : indicators.getPanes())
        pane->refresh (event);
    timeAxis->repaint();
    if (newsMarks != nullptr)
        newsMarks->refresh();
    cursor->chartMoved();
    range->barsChanged();
}

void QZ_KChart::mainScaleChanged()
{
    legend.updateLegend();
    cursor->chartMoved();
}

void QZ_KChart::onLoginChanged()
{
    refreshMyStock();
    restoreArchive (juce::var (defaults));                                       // a copy: it is replaced on the way
}

void QZ_KChart::reloadData()
{
    if (auto& data = pricePane.getData(); data.size() == 0)                      // else the subscription goes on by itself
        data.subscribe (data.getConfiguredBarCount());
    for (const auto* list : { &pricePane.getIndicators(), &indicators.getPanes() })
        for (const auto& indicator : *list)
            indicator->reloadData();
    if (newsMarks != nullptr)
        newsMarks->reload();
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
        case HubCommand::showFormula:
            if (const auto name = command.getText ("FormulaKey"); isMainModule && name.isNotEmpty())
                showFormulaOrGroup (name);
            return;
        case HubCommand::formulasChanged:
            if (const auto group = command.getText ("GroupName"); isMainModule && group.isNotEmpty())
                return groupChosen (group);
            return indicators.storeChanged();
        case HubCommand::checkFormulas: return indicators.storeChanged();
        case HubCommand::commonFormulasChanged:
            if (formulaTools != nullptr)
                formulaTools->refreshTabs();
            return;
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
    const auto extend = command.get ("extend");
    if (extend.hasProperty ("Period"))
        selectPeriod (extend["Period"]);
    if (const auto formula = extend["Formula"].toString(); formula.isNotEmpty())
        showFormulaOrGroup (formula);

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

void QZ_KChart::handleCommandMessage (int)               // the securities over the candles changed
{
    std::vector<Title_Legend::Item> items;
    for (const auto& [name, colourId] : pricePane.getOverlayLegend())
        items.push_back ({ name, colourId });
    legend.setItems (items);
}

void QZ_KChart::tabChanged (const TabEvent& tab)
{
    if (&tab.bar != periodTabs.get() || tab.id.isEmpty() || ! isReady)           // no id: beside the tabs
        return;
    if (tab.index >= 1)
        selectPeriod (tab.index - 1);
    else if (tab.index == 0 && getStockCode().isNotEmpty())
    {
        openStockDetail (StockView::minute);
        periodTabs->setCurrentIndex (getData().getPeriod() + 1);                 // when the user comes back
    }
}

// ---------------------------------------------------------------------------------------------------------------------
// What the user made

void QZ_KChart::saveArchive()
{
    if (isLite || archiveName.isEmpty() || ! isReady)
        return;
    const auto styles = pricePane.getCandleStyles();
    const auto state = juce::JSON::parse ("{}");
    auto& values = *state.getDynamicObject();
    values.setProperty ("Period", getData().getPeriod());
    values.setProperty ("recoverRight", getData().getAdjustMode());
    values.setProperty ("FormulaGroup", formulaTools != nullptr ? formulaTools->getSelectedIndex() : 0);
    values.setProperty ("MainChart", indicators.getChoice().main);
    values.setProperty ("SubChart", indicators.getChoice().below);
    values.setProperty ("YinKStyle", styles.falling);
    values.setProperty ("YangKStyle", styles.rising);
    CustomMgr::getInstance()->setValue (archiveName, state);
}

void QZ_KChart::restoreArchive (const juce::var& newDefaults)
{
    defaults = juce::var (newDefaults);                  // it may be the same
    const juce::ScopedValueSetter<bool> restoring (isReady, false);
    auto state = ! isLite && archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (! state.isObject())
        state = defaults;

    if (state.hasProperty ("Period"))
        setPeriod (state["Period"]);
    if (state.hasProperty ("recoverRight"))
        pricePane.setAdjustMode (juce::jlimit<int> (notAdjusted, adjustedBackward, state["recoverRight"]));
    if (state.hasProperty ("YinKStyle") && state.hasProperty ("YangKStyle"))
        pricePane.setCandleStyles ({ state["YinKStyle"], state["YangKStyle"] });

    if (isLite)
        indicators.restore ({ { "MA" }, hasIndexList ? juce::StringArray() : juce::StringArray { "VOL" } });
    else
        indicators.restore ({ readTexts (state["MainChart"]), readTexts (state["SubChart"]) });
    updateFormulaTools();
    if (formulaTools != nullptr)
        formulaTools->selectTab (state["FormulaGroup"]);
}
