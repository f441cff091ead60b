#include "K_Chart/page/KChart.h"

#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/ChartMouse.h"
#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "formula/FormulaStore.h"
#include "shell/framework/MainContent.h"
#include "shell/framework/PageCommands.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int titleRowHeight = 20, timeAxisHeight = 25, newsHeight = 18;
constexpr int barsOfPage = 100, barsOfSmallChart = 60;
constexpr int firstPeriodTab = 1;                        // the tab before it is 分时

int numberOf (const juce::KeyPress& key)                 // 1 to 9, also of the number pad; 0 none
{
    const int code = key.getKeyCode();
    if (code >= '1' && code <= '9')
        return code - '0';
    if (code > juce::KeyPress::numberPad0 && code <= juce::KeyPress::numberPad9)
        return code - juce::KeyPress::numberPad0;
    return 0;
}
}

QZ_KChart::QZ_KChart (const PanelContext& context) : BaseComponent (context), indicators (pricePane, *this, *this)
{
    params = context.params;
    params.code = {};
    setWantsKeyboardFocus (true);

    pricePane.createChildren();
    pricePane.setPeriod (dayBars);
    pricePane.getData().changed.add ([this] (int event) { barsChanged (event); });
    addAndMakeVisible (pricePane);

    timeAxis = std::make_unique<CX_Coordinate> (pricePane.getData());
    addAndMakeVisible (*timeAxis);
    range = std::make_unique<AreaOperator> (*this, pricePane);
    cursor = std::make_unique<ChartCursor> (*this, ChartCursor::Parts { pricePane, indicators, title.getLegend(), *timeAxis });
    menus = std::make_unique<ChartMenus> (*this);
    mouse = std::make_unique<ChartMouse> (*this, *menus);
    title.onScaleChanged = [this] { cursor->chartMoved(); };
    panes.onArranged = [this]
    {
        placeNewsMarks();
        cursor->chartMoved();
    };
    chooser.onTabChosen = [this] { saveArchive(); };
    rightsChanged = Function_Mgr::getInstance()->keepCallback ([this]
    {
        indicators.rightsChanged();
        chooser.updateTabs();
    });
}

QZ_KChart::~QZ_KChart()
{
    isReady = false;                                     // nothing is saved any more: it isn't the user who takes the panes away
    if (auto* usage = QZBuriedMgr::getInstance(); usage != nullptr && isFull())
        usage->leaveAllPages();
}

void QZ_KChart::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    form = ! settings["isLite"] ? Form::full : settings["mainIndexFunction"] ? Form::indices : Form::small;
    indicators.isLite = ! isFull();
    isCell = settings["isCell"];
    isInColumn = settings["isInColumn"];
    minimizeMode = settings["maximizeForWeb"] ? 1 : 0;   // 1: beside a web page, 2: folded to make room for it

    if (form != Form::small)
        title.createButtons (isFull() ? Title_Buttons::Form::buttons : Title_Buttons::Form::indexList, *menus);
    if (const auto& description = settings["TabBarWithBorderLine"]; description.isObject() && isFull())
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (description);
        addAndMakeVisible (*periodTabs);
    }

    pricePane.setVisibleBarCount (form == Form::small ? barsOfSmallChart : barsOfPage);
    if (isFull())
    {
        QZBuriedMgr::getInstance()->enterPage ("K线浏览"_s);
        pricePane.createDrawingLayer();
        addAndMakeVisible (chooser.createTabs());
        newsMarks = std::make_unique<InfoLandMine> (pricePane.getData(), pricePane.getView());
        newsMarks->addMouseListener (mouse.get(), false);
        addAndMakeVisible (*newsMarks);
    }
    restoreArchive (settings);
    // What getPageState gave when the page was left.
    if (const auto state = isFull() ? getStateToRestore() : juce::var(); state["Overlays"].isArray())
    {
        for (const auto& code : readTexts (state["Overlays"]))
            pricePane.chooseOverlaySecurity (code);
        pricePane.rememberedOverlays = readTexts (state["PutAside"]);
        pricePane.setCoordinateType (state["Coordinates"]);
        panes.restoreHeights (state["Heights"]);
    }
    isReady = true;
    periodChanged();
    resized();
    if (form == Form::indices)
        setStockCode (Title_Buttons::getFirstIndex());
}

juce::var QZ_KChart::getPageState() const
{
    if (! isFull())
        return form == Form::indices ? makeObject ({ { "ShownCode", getStockCode() } }) : juce::var();
    return makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "PutAside", pricePane.rememberedOverlays },
                         { "Coordinates", pricePane.getPriceAxis().getCoordinateType() }, { "Heights", panes.getHeights() } });
}

// ---------------------------------------------------------------------------------------------------------------------
// Layout

void QZ_KChart::resized()
{
    auto area = placeTabBar();
    const int axisWidth = pricePane.getPriceAxis().getAxisLabelWidth();
    if (form != Form::small)
    {
        auto row = area.removeFromTop (titleRowHeight);
        title.placeButtons (row);
        if (periodTabs != nullptr)
            periodTabs->setBounds (row);
    }
    title.getLegend().setBounds (area.removeFromTop (titleRowHeight));
    if (auto* tabs = chooser.getTabs())
        tabs->setBounds (area.removeFromBottom (tabs->getPreferredHeight()));

    timeAxis->reservedRight = axisWidth;
    timeAxis->setBounds (area.removeFromBottom (timeAxisHeight));
    panes.setArea (area);
    cursor->setArea (area.withTrimmedLeft (1).withTrimmedRight (axisWidth));
}

void QZ_KChart::placeNewsMarks()
{
    if (newsMarks != nullptr)
        newsMarks->setBounds (pricePane.getChartArea().withHeight (newsHeight) + pricePane.getPosition());
}

void QZ_KChart::panesChanged()
{
    cursor->toFront();
    panes.arrange();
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
    cursor->closeMinutes();
    range->cancel();

    auto& data = pricePane.getData();
    pricePane.setStockPeriod (code, data.getPeriod());
    pricePane.getPriceAxis().wholeNumbers = data.getSecurity().isIndex();
    title.showSecurity();
    if (isFull())
    {
        QZBuriedMgr::getInstance()->setStockInfo ({ code, getStockName() });
        CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getSecurity());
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
    if (periodTabs != nullptr && firstPeriodTab + period < periodTabs->getNumTabs())
        periodTabs->setCurrentIndex (firstPeriodTab + period);                   // reports back what is already shown
    title.showPeriod();
}

void QZ_KChart::setAdjustMode (int mode)
{
    if (mode < notAdjusted || mode > adjustedBackward)
        return;
    pricePane.setAdjustMode (mode);
    saveArchive();
}

void QZ_KChart::setCandleStyles (CandleStyles styles)
{
    pricePane.setCandleStyles (styles);
    for (const auto& pane : indicators.getPanes())
        pane->setBarStyles (styles);
    saveArchive();
}

void QZ_KChart::barsChanged (int event)
{
    pricePane.relayout (event);
    title.getLegend().updateLegend();
    for (const auto& pane : indicators.getPanes())
        pane->refresh (event);
    timeAxis->repaint();
    if (newsMarks != nullptr)
        newsMarks->refresh();
    cursor->chartMoved();
    range->barsChanged();
}

void QZ_KChart::onLoginChanged()
{
    title.refreshMyStock();
    const int tab = chooser.getSelectedTab();
    restoreArchive (defaults);
    if (auto* tabs = chooser.getTabs(); tabs != nullptr && tab > 0)
        tabs->selectTab (tab);                           // an indicator there may have asked him to sign in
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
                chooser.show (name);
            return;
        case HubCommand::formulasChanged:
            if (const auto group = command.getText ("GroupName"); isMainModule && group.isNotEmpty())
                return chooser.groupChosen (group);
            indicators.storeChanged();
            return chooser.refreshTabs();
        case HubCommand::checkFormulas: return indicators.storeChanged();
        case HubCommand::commonFormulasChanged: return chooser.refreshTabs();
        case HubCommand::maximizeChart:
            if (minimizeMode == 0)
                return;
            minimizeMode = minimizeMode == 1 ? 2 : 1;    // the web page gets the chart's room, or gives it back
            if (container != nullptr)
                container->onPanelLayoutChanged();
            return;
        default: return;
    }
}

void QZ_KChart::selectStock (const ComponentCommand& command)
{
    rememberSourceList (command);
    const auto extend = command.get ("extend");
    if (extend.hasProperty ("Period"))
        selectPeriod (extend["Period"]);
    if (const auto formula = extend["Formula"].toString(); formula.isNotEmpty())
    {
        deactivatePanes();                               // the formula goes where it belongs, not into the marked pane
        chooser.show (formula);
    }

    if (const auto code = command.getText ("Code"); code.isNotEmpty() && code != getStockCode())
    {
        setStockCode (code);
        tellOthers();
    }
}

void QZ_KChart::tellOthers()
{
    if (isMainModule && getComponentName() == "KChart")
        postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                                .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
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

void QZ_KChart::handleCommandMessage (int) { title.showOverlays(); }             // the securities over the candles changed

void QZ_KChart::tabChanged (const TabEvent& tab)
{
    if (&tab.bar != periodTabs.get() || tab.id.isEmpty() || ! isReady)           // no id: beside the tabs
        return;
    if (tab.index >= firstPeriodTab)
        selectPeriod (tab.index - firstPeriodTab);
    else if (tab.index == 0 && getStockCode().isNotEmpty())
    {
        openStockDetail (StockView::minute);
        periodTabs->setCurrentIndex (firstPeriodTab + getData().getPeriod());    // the right tab for when the user comes back
    }
}

void QZ_KChart::openSecurity()
{
    if (isFull())
        openStockDetail (StockView::minute);
    else if (getStockCode().isNotEmpty())
        openStockKLine ({ .sender = getComponentName(), .params = params }, makeKChartParams (getData().getPeriod(), {}));
}

void QZ_KChart::openCompanyData()
{
    if (isFull())
        openStockDetail (StockView::companyData);
    else
        openStockF10 ({ .sender = getComponentName(), .params = params });
}

// ---------------------------------------------------------------------------------------------------------------------
// Drawing

void QZ_KChart::openDrawingTools()
{
    if (auto* drawings = pricePane.getDrawings())
        CDrawLineTools::getInstance()->openOver (*this, *drawings, pricePane.getPosition().translated (0, newsHeight));
    keepKeyboard();
}

bool QZ_KChart::hasDrawingTools() const
{
    const auto* palette = CDrawLineTools::getInstanceWithoutCreating();
    return palette != nullptr && palette->isVisible() && palette->getParentComponent() == this;
}

// ---------------------------------------------------------------------------------------------------------------------
// Wheel and keys

void QZ_KChart::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const auto* drawings = pricePane.getDrawings();
    if (event.mods.isAnyMouseButtonDown() || (drawings != nullptr && drawings->isPlacingLine()))
        return;                                          // what is being marked or drawn belongs to this security
    const bool followsPage = minimizeMode > 0;           // the web page above steps, and the chart with it
    if (isInColumn && ! followsPage)
        return BaseComponent::mouseWheelMove (event, wheel);
    if (wheel.deltaY == 0.0f || isCell)                  // NOLINT: exactly 0 when nothing turned
        return;
    if (followsPage)
        getPeer()->handleKeyPress (juce::KeyPress (wheel.deltaY > 0.0f ? juce::KeyPress::pageUpKey : juce::KeyPress::pageDownKey));
    else
        stepSecurity (wheel.deltaY > 0.0f ? -1 : 1);
}

// So that Escape hides the cross-hair or the tools, and doesn't leave the page.
void QZ_KChart::keepKeyboard()
{
    if ((cursor->isCrossHairOn() || hasDrawingTools()) && isShowing() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();
}

bool QZ_KChart::keyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    const bool isZoom = code == juce::KeyPress::upKey || code == juce::KeyPress::downKey;
    if (isZoom)
        pricePane.keyPressed (key);
    if (isZoom || (form != Form::small && cursor->keyPressed (key)))
        return keepKeyboard(), true;
    if (controlKeyPressed (key))
        return true;

    const int period = getData().getPeriod();
    if (! isInColumn && (key == juce::KeyPress::pageUpKey || key == juce::KeyPress::pageDownKey))
        return stepSecurity (key == juce::KeyPress::pageUpKey ? -1 : 1), true;
    if (code == juce::KeyPress::F8Key || code == '[')
        return selectPeriod ((period + 1) % (quarterBars + 1)), true;
    if (code == ']')
        return selectPeriod (period - 1), true;
    if (key == juce::KeyPress::escapeKey && isMouseButtonDownAnywhere())
        return giveUpDrag(), true;
    if (key == juce::KeyPress::escapeKey && hasDrawingTools())
        return CDrawLineTools::getInstance()->setVisible (false), true;
    if (key == juce::KeyPress::escapeKey && cursor->hasMinutes())
        return cursor->closeMinutes(), true;
    if (key == juce::KeyPress::escapeKey && cursor->isCrossHairOn())
        return cursor->hideCrossHair(), true;
    if (key == juce::KeyPress::spaceKey && cursor->isOnCandles())
        return cursor->openMinutes(), true;
    if (key == juce::KeyPress::tabKey)
        return pricePane.keyPressed (key), chooser.updateTabs(), true;

    if (getStockCode().isEmpty())
        return false;
    if (key == juce::KeyPress::deleteKey && pricePane.keyPressed (key))
        return true;
    if (key == juce::KeyPress::insertKey)
        return menus->changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::add);
    if (key == juce::KeyPress::deleteKey)
        return menus->changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::remove);
    if (key == juce::KeyPress::returnKey || code == juce::KeyPress::F5Key)
        return openSecurity(), true;
    if (code == juce::KeyPress::F10Key && isFull() && ! getData().getSecurity().isIndex())
        return openCompanyData(), true;
    return false;
}

// The range that is being marked, or the drawing that is being placed or moved.
void QZ_KChart::giveUpDrag()
{
    range->cancel();
    if (auto* drawings = pricePane.getDrawings())
    {
        drawings->deselect();
        drawings->relayoutLines();
    }
}

bool QZ_KChart::controlKeyPressed (const juce::KeyPress& key)
{
    if (key.getModifiers().isAltDown())
    {
        const int numPanes = isFull() ? numberOf (key) : 0;
        if (numPanes > 0)
            setPaneCount (numPanes - 1);                 // without that of the candles
        return numPanes > 0;
    }
    if (! key.getModifiers().isCtrlDown())
        return false;
    switch (juce::CharacterFunctions::toLowerCase ((juce::juce_wchar) key.getKeyCode()))
    {
        case 'n': setAdjustMode (notAdjusted); return true;
        case 'v': setAdjustMode (adjustedForward); return true;
        case 'b': setAdjustMode (adjustedBackward); return true;
        default:  return false;
    }
}

// ---------------------------------------------------------------------------------------------------------------------
// What the user made

void QZ_KChart::saveArchive()
{
    if (! isFull() || archiveName.isEmpty() || ! isReady)
        return;
    const auto styles = pricePane.getCandleStyles();
    CustomMgr::getInstance()->setValue (archiveName, makeObject ({
        { "Period", getData().getPeriod() }, { "recoverRight", getData().getAdjustMode() }, { "FormulaGroup", chooser.getSelectedTab() },
        { "MainChart", indicators.getChoice().main }, { "SubChart", indicators.getChoice().below },
        { "YinKStyle", styles.falling }, { "YangKStyle", styles.rising } }));
}

void QZ_KChart::restoreArchive (const juce::var& newDefaults)
{
    defaults = juce::var (newDefaults);                  // copied first, should newDefaults be `defaults` itself
    const juce::ScopedValueSetter<bool> restoring (isReady, false);
    auto state = isFull() && archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (! state.isObject())
        state = defaults;

    if (state.hasProperty ("Period"))
        setPeriod (state["Period"]);
    if (state.hasProperty ("recoverRight"))
        pricePane.setAdjustMode (juce::jlimit<int> (notAdjusted, adjustedBackward, state["recoverRight"]));
    const bool hasStyles = state.hasProperty ("YinKStyle") && state.hasProperty ("YangKStyle");
    setCandleStyles (hasStyles ? CandleStyles { state["YinKStyle"], state["YangKStyle"] } : CandleStyles());       // not those of a former user

    if (! isFull())
        indicators.restore ({ { "MA" }, form == Form::indices ? juce::StringArray() : juce::StringArray { "VOL" } });
    else
        indicators.restore ({ readTexts (state["MainChart"]), readTexts (state["SubChart"]) });
    chooser.updateTabs();
    chooser.selectTab (state["FormulaGroup"]);
}

// ---------------------------------------------------------------------------------------------------------------------
// Indicators

bool QZ_KChart::showFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return indicators.endPreview(), false;
    return CFormulaMgr::getInstance()->getFormula (formula->getName()) == formula ? indicators.show (formula, true) : indicators.preview (*formula);
}

void QZ_KChart::indicatorsChosen()
{
    chooser.updateTabs();
    saveArchive();
}

void QZ_KChart::signInNeeded (const juce::String& reason)
{
    if (findMainContentComponent (*this) != nullptr)
        requestLoginDialog (reason);
}
