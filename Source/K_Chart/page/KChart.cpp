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
constexpr int minuteTab = 0, firstPeriodTab = 1;

// 1 to 9, also on the number pad; 0 for any other key.
int getDigit (const juce::KeyPress& key)
{
    for (int digit = 1; digit <= 9; ++digit)
        if (key.isKeyCode ('0' + digit) || key.isKeyCode (juce::KeyPress::numberPad0 + digit))
            return digit;
    return 0;
}
}

QZ_KChart::QZ_KChart (const PanelContext& context) : BaseComponent (context), indicators (pricePane, *this, *this)
{
    params = context.params;
    params.code = {};                                    // until setStockCode() shows a security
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
    chooser.saveSelectedTab = [this] { saveArchive(); };
    rightsChanged = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        indicators.showChoice();
        chooser.updateTabs();
    });
}

QZ_KChart::~QZ_KChart()
{
    areChangesByUser = false;                            // the panes go with the chart
    auto* usage = UsageRecords::getInstance();
    if (usage != nullptr && isFullChart())
        usage->leaveAllPages();
}

QZ_KChart::Form QZ_KChart::readForm (const juce::var& settings)
{
    if (! settings["isLite"])
        return Form::full;
    return settings["mainIndexFunction"] ? Form::indices : Form::small;
}

// Makes the chart that the page's settings describe, as the user has arranged and left it.
void QZ_KChart::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    form = readForm (settings);
    indicators.isLite = ! isFullChart();
    isCell = settings["isCell"];
    isInColumn = settings["isInColumn"];
    const bool canGiveRoomToWebPage = settings["maximizeForWeb"];
    minimizeMode = canGiveRoomToWebPage ? notMinimized : noMinimizeButton;

    if (form != Form::small)
        title.createButtons (isFullChart() ? Title_Buttons::Form::buttons : Title_Buttons::Form::indexList, *menus);
    pricePane.setVisibleBarCount (form == Form::small ? barsOfSmallChart : barsOfPage);
    if (isFullChart())
        createPartsOfFullChart (settings["TabBarWithBorderLine"]);

    restoreArchive (settings);
    if (isFullChart())
        restorePageState (getStateToRestore());
    areChangesByUser = true;                             // from now on
    periodChanged();
    resized();
    if (form == Form::indices)
        setStockCode (Title_Buttons::getFirstIndex());
}

void QZ_KChart::createPartsOfFullChart (const juce::var& periodTabsDescription)
{
    if (periodTabsDescription.isObject())
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (periodTabsDescription);
        addAndMakeVisible (*periodTabs);
    }

    UsageRecords::getInstance()->enterPage ("K线浏览"_s);
    pricePane.createDrawingLayer();
    addAndMakeVisible (chooser.createTabs());
    newsMarks = std::make_unique<InfoLandMine> (pricePane.getData(), pricePane.getCandleView());
    newsMarks->addMouseListener (mouse.get(), false);
    addAndMakeVisible (*newsMarks);
}

// What comes back with the page: on the home page its index, in a full chart the securities laid over it, its scale and the heights of panes.
juce::var QZ_KChart::getPageState() const
{
    if (form == Form::small)
        return {};
    if (form == Form::indices)
        return makeObject ({ { "ShownCode", getStockCode() } });
    return makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "PutAside", pricePane.overlaysPutAside },
                         { "Coordinates", pricePane.getPriceAxis().getCoordinateType() }, { "Heights", panes.getHeights() } });
}

void QZ_KChart::restorePageState (const juce::var& state)
{
    if (! state["Overlays"].isArray())
        return;
    for (const auto& code : readTexts (state["Overlays"]))
        pricePane.chooseOverlaySecurity (code);
    pricePane.overlaysPutAside = readTexts (state["PutAside"]);
    pricePane.setCoordinateType (state["Coordinates"]);
    panes.restoreHeights (state["Heights"]);
}

void QZ_KChart::resized()
{
    auto area = placeTabBarAndGetRest();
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

int QZ_KChart::getCollapsedHeight() const { return tabBar != nullptr ? tabBar->height + 2 : 0; }
void QZ_KChart::paintOverChildren (juce::Graphics& g) { range->paint (g, cursor->getArea()); }

// ---- Security, period and display -----------------------------------------------------------------------------------

void QZ_KChart::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == getStockCode())
        return;

    params.code = code;
    cursor->closeMinuteWindow();
    range->cancel();

    auto& data = pricePane.getData();
    pricePane.setStockPeriod (code, data.getPeriod());
    pricePane.getPriceAxis().wholeNumbers = data.getSecurity().isIndex();
    title.showSecurity();
    if (isFullChart())
    {
        UsageRecords::getInstance()->recordStockOnShow ({ code, getStockName() });
        CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getSecurity());
        newsMarks->refresh();                            // those of the former security go at once
    }
    repaint();
}

void QZ_KChart::setPeriod (int period)
{
    if (! isBarPeriod (period) || period == pricePane.getData().getPeriod())
        return;
    range->cancel();
    pricePane.setPeriod (period);
    periodChanged();
}

// The marks of news, the tabs and the title follow the chart's period.
void QZ_KChart::periodChanged()
{
    const int period = pricePane.getData().getPeriod();
    if (newsMarks != nullptr)
        newsMarks->refresh();
    const int tab = firstPeriodTab + period;
    if (periodTabs != nullptr && tab < periodTabs->getNumTabs())
        periodTabs->setCurrentIndex (tab);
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
    if (newsMarks != nullptr)
        newsMarks->refresh();
    cursor->chartMoved();
    range->barsChanged();
}

// Another user has signed in: the chart is arranged as he left it. Only the tab of indicators stays, where one may have asked him to sign in.
void QZ_KChart::onLoginChanged()
{
    title.refreshMyStockButton();
    const int formerTab = chooser.getSelectedTab();
    restoreArrangement();
    auto* tabs = chooser.getTabs();
    if (tabs != nullptr && formerTab > 0)
        tabs->selectTab (formerTab);
}

// The connection is back.
void QZ_KChart::reloadData()
{
    auto& bars = pricePane.getData();
    if (bars.size() == 0)                                // bars that are there go on by themselves
        bars.subscribe (bars.getConfiguredBarCount());
    for (const auto* list : { &pricePane.getIndicators(), &indicators.getPanes() })
        for (const auto& indicator : *list)
            indicator->reloadData();
    if (newsMarks != nullptr)
        newsMarks->reload();
}

// ---- Commands -------------------------------------------------------------------------------------------------------

// Does what lists, menus and other pages want from the chart.
void QZ_KChart::commandArrived (const ComponentCommand& command)
{
    constexpr int shortcutOfFirstPeriod = 91;
    switch (command.getNumber())
    {
        case HubCommand::stockChosen:           return selectStock (command);
        case HubCommand::changePeriod:          return selectPeriod (command.getInt ("shortcut") - shortcutOfFirstPeriod);
        case HubCommand::formulasChanged:       return formulasChanged (command.getText ("GroupName"));
        case HubCommand::checkFormulas:         return indicators.storeChanged();
        case HubCommand::commonFormulasChanged: return chooser.refreshTabs();
        case HubCommand::maximizeChart:         return exchangeRoomWithWebPage();
        case HubCommand::showFormula:           return showIndicator (command.getText ("FormulaKey"));
        default: return;
    }
}

// An indicator was chosen on another page. Among the charts of this page, it is for the main one.
void QZ_KChart::showIndicator (const juce::String& name)
{
    if (isMainModule && name.isNotEmpty())
        chooser.show (name);
}

// Formulas were changed, or a group of indicators was chosen on another page. Among the charts of this page, the group is for the main one.
void QZ_KChart::formulasChanged (const juce::String& chosenGroup)
{
    if (isMainModule && chosenGroup.isNotEmpty())
        return chooser.groupChosen (chosenGroup);
    indicators.storeChanged();
    chooser.refreshTabs();
}

// The web page beside the chart takes the chart's room, or gives it back.
void QZ_KChart::exchangeRoomWithWebPage()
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
    rememberSourceList (command);
    const auto extend = command.get ("extend");
    if (extend.hasProperty ("Period"))
        selectPeriod (extend["Period"]);
    const auto indicator = extend["Formula"].toString();
    if (indicator.isNotEmpty())
    {
        deactivatePanes();                               // else the indicator would come into the selected pane, not where it belongs
        chooser.show (indicator);
    }
    const auto code = command.getText ("Code");
    if (code.isNotEmpty() && code != getStockCode())
    {
        setStockCode (code);
        tellLinkedPanels();
    }
}

// The panels beside the chart of a single security follow it.
void QZ_KChart::tellLinkedPanels()
{
    if (isMainModule && getComponentName() == "KChart")
        postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                                .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

// To the next security of the list from which the chart was opened (1), or to the one before (-1).
void QZ_KChart::stepSecurity (int step)
{
    const auto code = getNeighbourStock (params, step);
    if (code.isEmpty() || code == getStockCode())
        return;
    setStockCode (code);
    tellLinkedPanels();
    // The user may go on, or back again: the bars of both neighbours are fetched before he does.
    CK_HistoryDataMgr::getInstance()->preload ({ getNeighbourStock (params, step), getNeighbourStock (params, -step) }, getData().getPeriod());
}

void QZ_KChart::handleCommandMessage (int) { title.updateOverlayNames(); }       // the securities over the candles changed

// The user has chosen a tab above the chart: that of its minutes (分时) or of a period.
void QZ_KChart::tabChanged (const TabEvent& tab)
{
    const bool isTabOfChart = &tab.bar == periodTabs.get() && tab.id.isNotEmpty();
    if (! isTabOfChart || ! areChangesByUser)
        return;
    if (tab.index >= firstPeriodTab)
        selectPeriod (tab.index - firstPeriodTab);
    else if (tab.index == minuteTab && getStockCode().isNotEmpty())
    {
        openStockDetail (StockView::minute);
        periodTabs->setCurrentIndex (firstPeriodTab + getData().getPeriod());    // the right tab for when the user comes back
    }
}

// A full chart gives way to the minutes of its security, a small one to the page with its K-lines.
void QZ_KChart::openSecurity()
{
    if (isFullChart())
        openStockDetail (StockView::minute);
    else if (getStockCode().isNotEmpty())
        openStockKLine ({ .sender = getComponentName(), .params = params }, makeKChartParams (getData().getPeriod(), {}));
}

void QZ_KChart::openCompanyData()
{
    if (isFullChart())
        openStockDetail (StockView::companyData);
    else
        openStockF10 ({ .sender = getComponentName(), .params = params });
}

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

// ---- Wheel and keys -------------------------------------------------------------------------------------------------

// The wheel steps through the securities, as Page Up and Page Down do, unless what lies around the chart needs it.
void QZ_KChart::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const auto* drawings = pricePane.getDrawings();
    const bool isPlacingDrawing = drawings != nullptr && drawings->isPlacingLine();
    if (isPlacingDrawing || event.mods.isAnyMouseButtonDown())                   // what the user draws or marks belongs to this security
        return;

    if (isInColumn && ! isBesideWebPage())
        return BaseComponent::mouseWheelMove (event, wheel);                     // scrolls the column
    const bool hasTurned = wheel.deltaY != 0.0f;         // NOLINT: exactly 0 when nothing turned
    if (isCell || ! hasTurned)                           // isCell: the grid around the chart turns its pages
        return;

    const bool isUp = wheel.deltaY > 0.0f;
    if (isBesideWebPage())                               // the web page steps by these keys, and the chart follows it
        getPeer()->handleKeyPress (juce::KeyPress (isUp ? juce::KeyPress::pageUpKey : juce::KeyPress::pageDownKey));
    else
        stepSecurity (isUp ? -1 : 1);
}

// Takes the keys while the cross-hair or the drawing tools are open, so that Escape hides these and doesn't leave the page.
void QZ_KChart::keepKeyboard()
{
    if ((cursor->isCrossHairOn() || hasDrawingTools()) && isShowing() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();
}

// Does what a key is for. False: the chart has no use for it.
bool QZ_KChart::keyPressed (const juce::KeyPress& key)
{
    if (controlKeyPressed (key) || periodKeyPressed (key.getKeyCode()))
        return true;
    if (key == juce::KeyPress::escapeKey)
        return escapePressed();

    const bool mayStep = ! isInColumn;                   // there, another panel chooses the security
    if (viewKeyPressed (key))
        keepKeyboard();
    else if (key == juce::KeyPress::pageUpKey && mayStep)
        stepSecurity (-1);
    else if (key == juce::KeyPress::pageDownKey && mayStep)
        stepSecurity (1);
    else if (key == juce::KeyPress::spaceKey && cursor->isCrossHairOnCandles())
        cursor->openMinutesUnderCrossHair();
    else if (key == juce::KeyPress::tabKey)
    {
        pricePane.keyPressed (key);                      // shows or hides the indicators over the candles
        chooser.updateTabs();
    }
    else
        return getStockCode().isNotEmpty() && securityKeyPressed (key);
    return true;
}

// Up and Down zoom. Left, Right, Home and End move the cross-hair, which small charts don't have.
bool QZ_KChart::viewKeyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::upKey || code == juce::KeyPress::downKey)
    {
        pricePane.keyPressed (key);
        return true;
    }
    return form != Form::small && cursor->keyPressed (key);
}

// F8 and [ choose the next longer period, and after the longest one the shortest. ] chooses the next shorter one.
bool QZ_KChart::periodKeyPressed (int keyCode)
{
    const int period = getData().getPeriod();
    constexpr int numPeriods = quarterBars + 1;
    if (keyCode == juce::KeyPress::F8Key || keyCode == '[')
        selectPeriod ((period + 1) % numPeriods);
    else if (keyCode == ']')
        selectPeriod (period - 1);                       // before the first period: nothing happens
    else
        return false;
    return true;
}

// Ends what the user began last: a drag, or the tools, the minutes or the cross-hair, of which each press closes one.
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

// Delete takes away the selected drawing or indicator. Without one, it takes the security out of 自选股, as Insert puts it in.
bool QZ_KChart::securityKeyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    const bool hasCompany = ! getData().getSecurity().isIndex();
    if (key == juce::KeyPress::deleteKey)
        return pricePane.keyPressed (key) || menus->changeMyStock (GroupChange::remove);
    if (key == juce::KeyPress::insertKey)
        return menus->changeMyStock (GroupChange::add);
    if (key == juce::KeyPress::returnKey || code == juce::KeyPress::F5Key)
        openSecurity();
    else if (code == juce::KeyPress::F10Key && isFullChart() && hasCompany)
        openCompanyData();
    else
        return false;
    return true;
}

// Gives up the range that the user is marking, or the drawing that he is placing or moving.
void QZ_KChart::giveUpDrag()
{
    range->cancel();
    if (auto* drawings = pricePane.getDrawings())
    {
        drawings->deselect();
        drawings->relayoutLines();                       // a moved one is where it was before
    }
}

// Alt with a digit: so many panes, that of the candles included. Ctrl with N, V or B: how prices are adjusted for rights and dividends.
bool QZ_KChart::controlKeyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    const int numPanes = getDigit (key);
    if (modifiers.isAltDown() && numPanes > 0 && isFullChart())
    {
        setPaneCount (numPanes - 1);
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

// ---- What the user made ---------------------------------------------------------------------------------------------

// Keeps how the user has arranged the chart. Only a full chart with a name for its arrangement does.
void QZ_KChart::saveArchive()
{
    if (! isFullChart() || archiveName.isEmpty() || ! areChangesByUser)
        return;
    const auto styles = pricePane.getCandleStyles();
    UserSettings::getInstance()->setValue (archiveName, makeObject ({
        { "Period", getData().getPeriod() }, { "recoverRight", getData().getAdjustMode() }, { "FormulaGroup", chooser.getSelectedTab() },
        { "MainChart", indicators.getChoice().main }, { "SubChart", indicators.getChoice().below },
        { "YinKStyle", styles.falling }, { "YangKStyle", styles.rising } }));
}

// The defaults are for a user who hasn't arranged the chart himself.
void QZ_KChart::restoreArchive (const juce::var& newDefaults)
{
    defaults = newDefaults;
    restoreArrangement();
}

// Arranges the chart as saveArchive() has kept it for the user, else by the defaults. Small charts have fixed indicators.
void QZ_KChart::restoreArrangement()
{
    const juce::ScopedValueSetter<bool> restoring (areChangesByUser, false);
    juce::var state;
    if (isFullChart() && archiveName.isNotEmpty())
        state = UserSettings::getInstance()->getValue (archiveName);
    if (! state.isObject())
        state = defaults;

    if (state.hasProperty ("Period"))
        setPeriod (state["Period"]);
    if (state.hasProperty ("recoverRight"))
        pricePane.setAdjustMode (juce::jlimit<int> (notAdjusted, adjustedBackward, state["recoverRight"]));
    CandleStyles styles;                                 // the usual ones, not those of a former user
    if (state.hasProperty ("YinKStyle") && state.hasProperty ("YangKStyle"))
        styles = { .falling = state["YinKStyle"], .rising = state["YangKStyle"] };
    setCandleStyles (styles);

    if (isFullChart())
        indicators.restore ({ readTexts (state["MainChart"]), readTexts (state["SubChart"]) });
    else
        indicators.restore ({ { "MA" }, form == Form::indices ? juce::StringArray() : juce::StringArray { "VOL" } });
    chooser.updateTabs();
    chooser.selectTab (state["FormulaGroup"]);
}

// Shows a formula. One that the store lacks is still being written: it is only a preview, which ends with the next formula or with null.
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
