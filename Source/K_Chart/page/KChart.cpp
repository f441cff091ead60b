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
constexpr int rowHeight = 20, timeAxisHeight = 25, borderWidth = 1;
constexpr int barsOfLargeChart = 100, barsOfSmallChart = 60;
constexpr int minuteTab = 0, firstPeriodTab = 1;         // above the chart
constexpr int tabForEverybody = 0;                       // below the chart, with indicators that need no sign-in

// 1 to 9, also on the number pad; 0 for any other key.
int getDigit (const juce::KeyPress& key)
{
    for (int digit = 1; digit <= 9; ++digit)
        if (key.isKeyCode ('0' + digit) || key.isKeyCode (juce::KeyPress::numberPad0 + digit))
            return digit;
    return 0;
}
}

// Creates a chart that doesn't show a security yet.
QZ_KChart::QZ_KChart (const PanelContext& context) : BaseComponent (context), indicators (pricePane, *this)
{
    params = context.params;
    params.code.clear();
    setWantsKeyboardFocus (true);
    createParts();
    title.onScaleChanged = [this] { cursor->chartMoved(); };
    panes.onArranged = [this] { placeNewsMarks(); cursor->chartMoved(); };
    indicatorChooser.saveSelectedTab = [this] { saveArchive(); };
    rightsChanged = Function_Mgr::getInstance()->subscribeToNewRights ([this] { showPermittedIndicators(); });
}

// Creates what every chart has: the candles, the time axis, the cross-hair, the menus, and what handles the mouse.
void QZ_KChart::createParts()
{
    pricePane.createChildren();
    pricePane.setPeriod (dayBars);
    pricePane.getData().changed.add ([this] (int event) { barsChanged (event); });
    addAndMakeVisible (pricePane);
    timeAxis = std::make_unique<CX_Coordinate> (pricePane.getData());
    addAndMakeVisible (*timeAxis);
    rangeSelection = std::make_unique<AreaOperator> (*this, pricePane);
    cursor = std::make_unique<ChartCursor> (*this, ChartCursor::Parts { pricePane, indicators, title.getLegend(), *timeAxis });
    menus = std::make_unique<ChartMenus> (*this);
    mouse = std::make_unique<ChartMouse> (*this, *menus);
}

QZ_KChart::~QZ_KChart()
{
    auto* usage = UsageRecords::getInstance();
    if (usage != nullptr && isFullChart())
        usage->endAllVisits();
}

// Sets up the chart as its page needs it, with the user's settings and what he saw here last. A chart of indices begins with the first one.
void QZ_KChart::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    readPageSettings (settings);
    if (isFullChart())
        createPartsOfFullChart (settings["TabBarWithBorderLine"]);
    else if (form == Form::indices)
        title.createButtons (Title_Buttons::Form::indexList, *menus);

    restoreArchive (settings);
    restoreViewOfLastVisit();
    savesChanges = true;
    showPeriod();
    resized();
    if (form == Form::indices)
        setStockCode (Title_Buttons::getFirstIndex());
}

static QZ_KChart::Form readForm (const juce::var& settings)
{
    const bool isSmall = settings["isLite"], showsIndices = settings["mainIndexFunction"];
    if (! isSmall)
        return QZ_KChart::Form::full;
    return showsIndices ? QZ_KChart::Form::indices : QZ_KChart::Form::small;
}

// Reads from the settings of a page what kind of chart it needs.
void QZ_KChart::readPageSettings (const juce::var& settings)
{
    form = readForm (settings);
    indicators.isInSmallChart = ! isFullChart();

    // How many bars fit into the chart. A bar stands for a day, for instance.
    pricePane.setVisibleBarCount (form == Form::small ? barsOfSmallChart : barsOfLargeChart);

    // The page may have several charts in a grid, or in a column with other panels.
    isInGrid = settings["isCell"];
    isInColumn = settings["isInColumn"];

    // If the chart stands beside a web page, a button minimizes the chart, so that the web page gets more room.
    const bool hasMinimizeButton = settings["maximizeForWeb"];
    minimizeMode = hasMinimizeButton ? notMinimized : noMinimizeButton;
}

// Small charts have neither buttons nor tabs, and the user can't draw in them.
void QZ_KChart::createPartsOfFullChart (const juce::var& periodTabsDescription)
{
    title.createButtons (Title_Buttons::Form::buttons, *menus);
    const bool hasPeriodTabs = periodTabsDescription.isObject();
    if (hasPeriodTabs)
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (periodTabsDescription);
        addAndMakeVisible (*periodTabs);
    }

    UsageRecords::getInstance()->enterPage ("K线浏览"_s);
    pricePane.createDrawingLayer();
    addAndMakeVisible (indicatorChooser.createTabs());
    newsMarks = std::make_unique<InfoLandMine> (pricePane.getData(), pricePane.getCandleView());
    newsMarks->addMouseListener (mouse.get(), false);
    addAndMakeVisible (*newsMarks);
}

// What the chart restores when the user comes back to the page. Overlays are other securities, which are drawn over the candles.
juce::var QZ_KChart::getPageState() const
{
    if (form == Form::small)
        return {};
    if (form == Form::indices)
        return makeObject ({ { "ShownCode", getStockCode() } });
    return makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "PutAside", pricePane.hiddenOverlays },
                         { "Coordinates", pricePane.getPriceAxis().getCoordinateType() }, { "Heights", panes.getHeights() } });
}

void QZ_KChart::restoreViewOfLastVisit()
{
    const auto state = isFullChart() ? getStateToRestore() : juce::var();
    if (! state["Overlays"].isArray())                   // the page is opened for the first time, or the chart is small
        return;
    for (const auto& code : readTexts (state["Overlays"]))
        pricePane.chooseOverlaySecurity (code);
    pricePane.hiddenOverlays = readTexts (state["PutAside"]);
    pricePane.setCoordinateType (state["Coordinates"]);
    panes.restoreHeights (state["Heights"]);
}

// Gives all parts of the chart their places.
void QZ_KChart::resized()
{
    // Some pages give the chart a tab bar of their own, above or below everything else.
    auto area = placeTabBarAndGetRest();

    // At the top, there is a row with buttons at the right and, at the left, tabs for the period that a bar stands for.
    if (form != Form::small)
    {
        const auto restOfRow = title.placeButtonsAndGetRest (area.removeFromTop (rowHeight));
        if (periodTabs != nullptr)
            periodTabs->setBounds (restOfRow);
    }

    // Below it comes the title line. Tabs with indicators are at the bottom.
    title.getLegend().setBounds (area.removeFromTop (rowHeight));
    if (auto* indicatorTabs = indicatorChooser.getTabs())
        indicatorTabs->setBounds (area.removeFromBottom (indicatorTabs->getPreferredHeight()));

    // The time axis is above these tabs. It leaves room for the value axes, which stand at the right edge of the panes.
    const int axisWidth = pricePane.getPriceAxis().getAxisLabelWidth();
    timeAxis->widthOfValueAxes = axisWidth;
    timeAxis->setBounds (area.removeFromBottom (timeAxisHeight));

    // The panes get the rest. The cross-hair moves over them, but not over their axes.
    panes.setArea (area);
    cursor->setArea (area.withTrimmedLeft (borderWidth).withTrimmedRight (axisWidth));
}

void QZ_KChart::placeNewsMarks()
{
    if (newsMarks != nullptr)
        newsMarks->setBounds (pricePane.getChartArea().withHeight (newsMarksHeight) + pricePane.getPosition());
}

int QZ_KChart::getCollapsedHeight() const { return tabBar != nullptr ? tabBar->height + 2 : 0; }
void QZ_KChart::paintOverChildren (juce::Graphics& g) { rangeSelection->paint (g, cursor->getArea()); }

void QZ_KChart::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == getStockCode())
        return;

    params.code = code;
    cursor->closeMinuteWindow();
    rangeSelection->cancel();

    auto& data = pricePane.getData();
    pricePane.setStockPeriod (code, data.getPeriod());
    pricePane.getPriceAxis().prefersWholeNumbers = data.getSecurity().isIndex();
    title.showSecurity();
    if (isFullChart())
    {
        UsageRecords::getInstance()->recordStockOnShow ({ code, getStockName() });
        CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getSecurity());
        newsMarks->refresh();
    }
    repaint();
}

void QZ_KChart::setPeriod (int period)
{
    if (! isBarPeriod (period) || period == pricePane.getData().getPeriod())
        return;
    rangeSelection->cancel();
    pricePane.setPeriod (period);
    showPeriod();
}

void QZ_KChart::showPeriod()
{
    refreshNewsMarks();
    if (periodTabs != nullptr)
        periodTabs->setCurrentIndex (firstPeriodTab + getData().getPeriod());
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

// Other bars are on show, or new ones have come (event: a CGraphBasicData::Event). Everything in the chart follows them.
void QZ_KChart::barsChanged (int event)
{
    pricePane.relayout (event);
    title.getLegend().updateLegend();
    for (const auto& pane : indicators.getPanes())
        pane->refresh (event);
    timeAxis->repaint();
    refreshNewsMarks();
    cursor->chartMoved();
    rangeSelection->barsChanged();
}

// Another user has signed in, or the user's account has got another level. This arranges the chart as he has saved it.
void QZ_KChart::onLoginChanged()
{
    title.refreshMyStockButton();

    // Tabs below the chart offer indicators. The saved settings may select another tab than before.
    const int tabBeforeLogin = indicatorChooser.getSelectedTab();
    loadUserSettings();

    // Only one tab is for everybody. If another was selected, the user may have signed in just to see its indicators.
    if (tabBeforeLogin != tabForEverybody)
        indicatorChooser.getTabs()->selectTab (tabBeforeLogin);
}

// Asks again for data that the chart may have missed, for instance while there was no connection.
void QZ_KChart::reloadData()
{
    // A bar stands for a day, for instance. Bars that the chart has already are kept up to date by themselves.
    auto& bars = pricePane.getData();
    if (bars.size() == 0)
        bars.subscribe (bars.getConfiguredBarCount());

    // Some indicators need more data than the bars.
    for (const auto& indicator : pricePane.getIndicators())
        indicator->reloadData();
    for (const auto& pane : indicators.getPanes())
        pane->reloadData();

    // Small charts have no marks for days with news.
    if (newsMarks != nullptr)
        newsMarks->reload();
}

// Does what lists, menus and other pages want from the chart. They send it commands.
void QZ_KChart::commandArrived (const ComponentCommand& command)
{
    // The user can type a number to choose which period a bar of the chart stands for: 91 is a minute, 92 five minutes.
    constexpr int shortcutOfFirstPeriod = 91;
    switch (command.getNumber())
    {
        case HubCommand::stockChosen:           return selectStock (command);
        case HubCommand::changePeriod:          return selectPeriod (command.getInt ("shortcut") - shortcutOfFirstPeriod);

        // The user has changed formulas, which calculate the chart's indicators. Or he has chosen a group of
        // indicators: then the command has a GroupName.
        case HubCommand::formulasChanged:       return showGroupOrUpdateFormulas (command.getText ("GroupName"));

        // The user may have deleted formulas.
        case HubCommand::checkFormulas:         return indicators.updateFormulas();

        // The tabs below the chart offer the formulas that the user has marked as common.
        case HubCommand::commonFormulasChanged: return indicatorChooser.refreshTabs();

        case HubCommand::minimizeChart:         return minimizeOrRestore();
        case HubCommand::showFormula:           return showIndicator (command.getText ("FormulaKey"));
        default: return;
    }
}

// An indicator was chosen on another page. Among the charts of this page, it is for the main one.
void QZ_KChart::showIndicator (const juce::String& name)
{
    if (isMainModule && name.isNotEmpty())
        indicatorChooser.show (name);
}

// If the user has chosen a group of indicators, the main chart of the page shows this group. If he has changed
// formulas, by which indicators are calculated, chosenGroup is empty.
void QZ_KChart::showGroupOrUpdateFormulas (const juce::String& chosenGroup)
{
    const bool mustShowGroup = isMainModule && chosenGroup.isNotEmpty();
    if (mustShowGroup)
        return indicatorChooser.groupChosen (chosenGroup);

    // The chart keeps its indicators, and calculates them by the present formulas. This also happens if a group was
    // chosen, but the chart isn't the main one.
    indicators.updateFormulas();

    // The tabs below the chart offer indicators by their names.
    indicatorChooser.refreshTabs();
}

// Minimizes the chart, so that the web page beside it gets more room, or brings the chart back.
void QZ_KChart::minimizeOrRestore()
{
    if (! isBesideWebPage())
        return;
    minimizeMode = minimizeMode == minimized ? notMinimized : minimized;
    if (container != nullptr)
        container->onPanelLayoutChanged();
}

// Shows the security that was chosen in a list, and the period and the indicator that came with it.
void QZ_KChart::selectStock (const ComponentCommand& command)
{
    rememberSourceList (command);                        // Page Up and Page Down go through this list
    const auto wantedView = command.get ("extend");
    if (wantedView.hasProperty ("Period"))
        selectPeriod (wantedView["Period"]);
    const auto indicator = wantedView["Formula"].toString();
    if (indicator.isNotEmpty())
    {
        deactivatePanes();                               // else the indicator would come into the selected pane
        indicatorChooser.show (indicator);
    }
    const auto code = command.getText ("Code");
    if (code.isNotEmpty() && code != getStockCode())
    {
        setStockCode (code);
        tellLinkedPanels();
    }
}

// On the page of a single security, the panels beside the chart show the same security as the chart.
void QZ_KChart::tellLinkedPanels()
{
    const bool isOnSecurityPage = isMainModule && getComponentName() == "KChart";
    if (isOnSecurityPage)
        postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                                .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

// Shows the next security (step: 1) or the previous one (-1) of the list in which the security on show was chosen.
void QZ_KChart::stepSecurity (int step)
{
    const auto code = getNeighbourStock (params, step);
    if (code.isEmpty() || code == getStockCode())
        return;
    setStockCode (code);                                 // also changes params, which has other neighbours now
    tellLinkedPanels();
    CK_HistoryDataMgr::getInstance()->preload ({ getNeighbourStock (params, step), getNeighbourStock (params, -step) }, getData().getPeriod());
}

void QZ_KChart::handleCommandMessage (int) { title.updateOverlayNames(); }       // the securities over the candles changed

// Shows the period whose tab the user has chosen above the chart. The first tab opens the minutes of the day on another page.
void QZ_KChart::tabChanged (const TabEvent& tab)
{
    const bool isAboveChart = &tab.bar == periodTabs.get();
    if (! isAboveChart || tab.id.isEmpty())
        return;
    if (tab.index == minuteTab)
        minuteTabClicked();
    else
        selectPeriod (tab.index - firstPeriodTab);
}

// The user has clicked the tab for the minutes of the day. They open on another page, so this chart selects the tab of its own period again.
void QZ_KChart::minuteTabClicked()
{
    if (getStockCode().isEmpty())
        return;
    openStockDetail (StockView::minute);
    periodTabs->setCurrentIndex (firstPeriodTab + getData().getPeriod());
}

// Shows the price in each minute of the day, in place of this full chart.
void QZ_KChart::openMinuteView() { openStockDetail (StockView::minute); }

// Opens the page with the full chart of the share or index that this small chart shows.
void QZ_KChart::openFullChart()
{
    // The full chart begins with the period of the small one: what a bar stands for, such as a day. As no formula is
    // given, the full chart keeps its own indicators.
    if (getStockCode().isNotEmpty())
        openStockKLine ({ .sender = getComponentName(), .params = params }, makeKChartParams (getData().getPeriod(), /*formula*/ {}));
}

// Opens the data of the company whose share the chart shows.
void QZ_KChart::openCompanyData()
{
    // Each share has a page with several views. A full chart is one of them, so the page only changes to another view.
    // Smaller charts are on other pages, so the page of the share has to open first.
    if (isFullChart())
        openStockDetail (StockView::companyData);
    else
        openStockF10 ({ .sender = getComponentName(), .params = params });
}

void QZ_KChart::openDrawingTools()
{
    const auto cornerBelowNewsMarks = pricePane.getPosition().translated (0, newsMarksHeight);
    if (auto* drawings = pricePane.getDrawings())
        CDrawLineTools::getInstance()->openOver (*this, *drawings, cornerBelowNewsMarks);
    takeKeyboardForEscape();
}

bool QZ_KChart::hasDrawingTools() const
{
    const auto* palette = CDrawLineTools::getInstanceWithoutCreating();
    return palette != nullptr && palette->isVisible() && palette->getParentComponent() == this;
}

// The mouse wheel leads to the next or the previous share of the list in which the user has chosen the present one.
void QZ_KChart::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    // A grid of charts gets the events of the wheel itself, and turns its pages. The chart has nothing to do.
    if (isInGrid)
        return;

    // The share must not change while the user draws on the chart, or marks a part of the chart.
    const auto* drawings = pricePane.getDrawings();
    const bool isDrawing = drawings != nullptr && drawings->isPlacingLine();
    const bool isMarkingBars = event.mods.isAnyMouseButtonDown();
    if (isDrawing || isMarkingBars)
        return;

    // In a column with other panels, the wheel scrolls the column, to which the toolkit passes the event on.
    if (isInScrollingColumn())
        return BaseComponent::mouseWheelMove (event, wheel);

    // Up leads to the previous share, down to the next one.
    if (wheel.deltaY > 0.0f)
        showNeighbour (-1);
    else if (wheel.deltaY < 0.0f)
        showNeighbour (1);
}

// Shows the next share (`step` is 1) or the previous one (-1) of the list in which the user has chosen the present one.
void QZ_KChart::showNeighbour (int step)
{
    if (isBesideWebPage())
        letWebPageShowNeighbour (step);
    else
        stepSecurity (step);
}

// A web page beside the chart chooses the share for both, and goes to the next or previous one at Page Down or Page Up.
// The window passes these keys on to the web page, so this acts as if the user had pressed one of them.
void QZ_KChart::letWebPageShowNeighbour (int step)
{
    const int key = step < 0 ? juce::KeyPress::pageUpKey : juce::KeyPress::pageDownKey;
    getPeer()->handleKeyPress (juce::KeyPress (key));
}

// Takes the keys while the cross-hair or the drawing tools are open, so that Escape hides these and doesn't leave the page.
void QZ_KChart::takeKeyboardForEscape()
{
    if ((cursor->isCrossHairOn() || hasDrawingTools()) && isShowing() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();
}

// Does what a key is for. False: the chart has no use for it.
bool QZ_KChart::keyPressed (const juce::KeyPress& key)
{
    if (controlKeyPressed (key) || periodKeyPressed (key.getKeyCode()) || stepKeyPressed (key) || viewKeyPressed (key))
        return true;
    if (key == juce::KeyPress::escapeKey)
        return escapePressed();
    return getStockCode().isNotEmpty() && securityKeyPressed (key);
}

// Page Up and Page Down lead to the previous or the next security. In a column of charts, another panel chooses the security.
bool QZ_KChart::stepKeyPressed (const juce::KeyPress& key)
{
    const bool isUp = key == juce::KeyPress::pageUpKey, isDown = key == juce::KeyPress::pageDownKey;
    if (isInColumn || (! isUp && ! isDown))
        return false;
    stepSecurity (isUp ? -1 : 1);
    return true;
}

// Handles Tab, Space, and the keys that zoom or move the cross-hair. False: it is another key.
bool QZ_KChart::viewKeyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::tabKey)
    {
        pricePane.toggleIndicators();
        indicatorChooser.updateTabs();
        return true;
    }
    if (key == juce::KeyPress::spaceKey && cursor->isCrossHairOnCandles())
    {
        cursor->openMinutesUnderCrossHair();
        return true;
    }
    const bool hasCrossHair = form != Form::small;
    const bool isHandled = zoomKeyPressed (key) || (hasCrossHair && cursor->keyPressed (key));
    if (isHandled)
        takeKeyboardForEscape();                         // Left and Right may have shown the cross-hair, which Escape hides
    return isHandled;
}

// The keys Up and Down zoom the chart in and out. Returns whether the key was one of them.
bool QZ_KChart::zoomKeyPressed (const juce::KeyPress& key)
{
    // The chart zooms only if Ctrl, Alt and Shift are up. Otherwise, these comparisons are false.
    if (key == juce::KeyPress::upKey)
        pricePane.getData().zoomIn();
    if (key == juce::KeyPress::downKey)
        pricePane.getData().zoomOut();

    // Up and Down count as handled even with Ctrl, Alt or Shift, which isKeyCode() ignores.
    return key.isKeyCode (juce::KeyPress::upKey) || key.isKeyCode (juce::KeyPress::downKey);
}

// F8 and [ choose the next longer period, and after the longest one the shortest. ] chooses the next shorter one, and stops at the shortest.
bool QZ_KChart::periodKeyPressed (int keyCode)
{
    const int period = getData().getPeriod();
    constexpr int shortest = minuteBars, longest = quarterBars;
    if (keyCode == juce::KeyPress::F8Key || keyCode == '[')
        selectPeriod (period == longest ? shortest : period + 1);
    else if (keyCode == ']')
        selectPeriod (std::max (period - 1, shortest));
    else
        return false;
    return true;
}

// Escape ends a drag. Otherwise, each press closes one thing: the drawing tools, the window with the minutes of a day, or the cross-hair.
bool QZ_KChart::escapePressed()
{
    if (isMouseButtonDownAnywhere())
        giveUpDrag();
    else if (hasDrawingTools())
        CDrawLineTools::getInstance()->setVisible (false);
    else if (cursor->isMinuteWindowOpen())
        cursor->closeMinuteWindow();
    else if (cursor->isCrossHairOn())
        cursor->hideCrossHair();
    else
        return false;
    return true;
}

// Handles the keys for the share or index on the chart: Delete, Insert, Enter, F5 and F10.
// Returns false if the chart has no use for the key.
bool QZ_KChart::securityKeyPressed (const juce::KeyPress& key)
{
    // Insert adds the share to the user's watch list, which names the shares that he follows. Delete removes the share
    // from the list or, if a drawing or an indicator is selected on the chart, removes that instead.
    if (key == juce::KeyPress::deleteKey)
        return pricePane.removeSelectedDrawingOrIndicator() || menus->changeMyStock (GroupChange::remove);
    if (key == juce::KeyPress::insertKey)
        return menus->changeMyStock (GroupChange::add);

    // Enter only works alone. F5 and F10 also work with Ctrl, Alt or Shift, because getKeyCode() doesn't tell of these.
    const bool isEnter = key == juce::KeyPress::returnKey;
    const bool isF5 = key.getKeyCode() == juce::KeyPress::F5Key, isF10 = key.getKeyCode() == juce::KeyPress::F10Key;
    const bool hasCompany = ! getData().getSecurity().isIndex();
    if ((isEnter || isF5) && isFullChart())
        openMinuteView();
    else if (isEnter || isF5)
        openFullChart();
    else if (isF10 && isFullChart() && hasCompany)
        openCompanyData();
    else
        return false;
    return true;
}

// Gives up the range that the user is marking, or the drawing that he is placing or moving.
void QZ_KChart::giveUpDrag()
{
    rangeSelection->cancel();
    if (auto* drawings = pricePane.getDrawings())
    {
        drawings->deselect();
        drawings->relayoutLines();                       // a drawing that was being moved goes back
    }
}

// Alt with a digit sets the number of panes, that of the candles included. Ctrl with N, V or B sets how prices are adjusted for dividends.
bool QZ_KChart::controlKeyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    const int numPanes = getDigit (key);
    if (modifiers.isAltDown() && numPanes > 0 && isFullChart())
    {
        setPaneCount (/*panesBelow*/ numPanes - 1);
        return true;
    }
    if (modifiers.isAltDown() || ! modifiers.isCtrlDown())
        return false;
    switch (juce::CharacterFunctions::toLowerCase ((juce::juce_wchar) key.getKeyCode()))
    {
        case 'n': setAdjustMode (notAdjusted); return true;
        case 'v': setAdjustMode (adjustedForward); return true;
        case 'b': setAdjustMode (adjustedBackward); return true;
        default:  return false;
    }
}

// Saves how the user has arranged the chart. Small charts aren't saved, and neither are charts whose page gives no name for the saved arrangement.
void QZ_KChart::saveArchive()
{
    if (! isFullChart() || archiveName.isEmpty() || ! savesChanges)
        return;
    const auto styles = pricePane.getCandleStyles();
    UserSettings::getInstance()->setValue (archiveName, makeObject ({
        { "Period", getData().getPeriod() }, { "recoverRight", getData().getAdjustMode() }, { "FormulaGroup", indicatorChooser.getSelectedTab() },
        { "MainChart", indicators.getSavedIndicators().overCandles }, { "SubChart", indicators.getSavedIndicators().below },
        { "YinKStyle", styles.falling }, { "YangKStyle", styles.rising } }));
}

// Arranges the chart as the user has saved it or, if he hasn't, as the settings of its page say.
// Only the arrangement of full charts is saved.
void QZ_KChart::loadUserSettings()
{
    // The chart saves whatever the user changes. What is restored here mustn't count as a change.
    const juce::ScopedValueSetter<bool> pauseUntilAllIsRestored (savesChanges, false);

    juce::var state;
    if (isFullChart() && archiveName.isNotEmpty())
        state = UserSettings::getInstance()->getValue (archiveName);
    if (! state.isObject())
        state = defaults;

    // The period is what a bar of the chart stands for, such as a day. `recoverRight` tells how prices are adjusted for
    // dividends: a share loses value when its company pays one.
    if (state.hasProperty ("Period"))
        setPeriod (state["Period"]);
    if (state.hasProperty ("recoverRight"))
        pricePane.setAdjustMode (juce::jlimit<int> (notAdjusted, adjustedBackward, state["recoverRight"]));

    // Users choose how the candles of falling ("Yin") and rising ("Yang") prices look. Until then, these look as usual.
    CandleStyles styles;
    if (state.hasProperty ("YinKStyle") && state.hasProperty ("YangKStyle"))
        styles = { .falling = state["YinKStyle"], .rising = state["YangKStyle"] };
    setCandleStyles (styles);

    // Only the user of a full chart can choose indicators. Small charts always show the average price ("MA") and the
    // volume ("VOL"), and charts of indices only the average.
    switch (form)
    {
        case Form::full:    indicators.restore ({ .overCandles = readTexts (state["MainChart"]), .below = readTexts (state["SubChart"]) }); break;
        case Form::small:   indicators.restore ({ .overCandles = { "MA" }, .below = { "VOL" } }); break;
        case Form::indices: indicators.restore ({ .overCandles = { "MA" } }); break;
    }

    // The tabs below the chart offer indicators.
    indicatorChooser.updateTabs();
    indicatorChooser.selectTab (state["FormulaGroup"]);
}

// Shows a formula, also one that is still being written. Null ends the preview of such a formula.
bool QZ_KChart::showFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
    {
        indicators.endPreview();
        return false;
    }
    const bool isStored = CFormulaMgr::getInstance()->getFormula (formula->getName()) == formula;
    return isStored ? indicators.showAndSelect (formula) : indicators.preview (*formula);
}

// An indicator isn't for visitors. Only a chart in the main window asks the user to sign in.
void QZ_KChart::signInNeeded (const juce::String& reason)
{
    if (findMainContentComponent (*this) != nullptr)
        requestLoginDialog (reason);
}
