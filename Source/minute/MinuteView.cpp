#include "minute/MinuteView.h"

#include <dvex/lookups.h>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Fonts.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int timeAxisHeight = 25, titleHeight = 20;
constexpr size_t maxSubPanes = 3;

// Heights of the price pane and of each indicator pane, in tenths of the whole. The number of indicator panes chooses the row.
struct PaneHeights { int ofPricePane, ofIndicatorPane; };
constexpr PaneHeights heightsInTenths[] = { { 10, 0 }, { 7, 3 }, { 6, 2 }, { 4, 2 } };

// Names the kind of a security for which the indicator 分时冲关 (breakthrough) can't be used. For all other securities, the text is empty.
juce::String getKindWithoutBreakthrough (const v1::ObjInfo& info)
{
    if (info.isBlock())
        return "板块"_s;
    if (info.isIndex())
        return "指数"_s;
    return info.checkType (bShare) ? "B股"_s : juce::String();
}

// Whether an indicator is drawn below the price line. 分时冲关 writes its marks at the line itself.
bool hasOwnPane (const juce::String& indicator) { return indicator != breakthroughIndicator; }

// A tab for each indicator that can be chosen for the pane below the price line.
std::vector<TabItem> makeIndicatorTabs()
{
    std::vector<TabItem> tabs;
    for (const auto& indicator : minuteIndicators)
        if (hasOwnPane (indicator.name) && isIndicatorListed (indicator.name))
            tabs.push_back ({ .id = indicator.name, .text = juce::String::fromUTF8 (indicator.caption) });
    return tabs;
}

// Finds the indicators with these names that are drawn below the price line. Unknown names are left out.
juce::StringArray findPaneIndicators (const juce::StringArray& names)
{
    juce::StringArray indicators;
    for (const auto& name : names)
    {
        const auto indicator = findMinuteIndicator (name);
        if (indicator.isNotEmpty() && hasOwnPane (indicator))
            indicators.add (indicator);
    }
    return indicators;
}
}

MinuteView::MinuteView (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.code = {};                                    // no security is on show yet
    setWantsKeyboardFocus (true);
    addAndMakeVisible (timeAxis);
    addAndMakeVisible (pricePane);
    addAndMakeVisible (legend);
    addChildComponent (crossStar);
    addChildComponent (noDataLabel);

    noDataLabel.setText ("抱歉,暂时没有该日的历史分时数据"_s, juce::dontSendNotification);
    noDataLabel.setFont (makeYaHeiFont (20.0f));
    noDataLabel.setJustificationType (juce::Justification::centred);
    noDataLabel.setInterceptsMouseClicks (false, false);
    noDataLabel.setAlwaysOnTop (true);
    lookAndFeelChanged();

    data.listener = this;
    crossStar.listener = this;
    pricePane.onOverlaysChanged = [this]
    {
        if (titleButtons != nullptr)
            titleButtons->setOverlayButtonOn (pricePane.getNumOverlays() > 0);
        refreshCrossHair();
        refreshLegends();
    };
    watchListCallback = getWatchLists().changed.subscribe ([this] (auto&&...) { refreshMyStockButton(); });
    if (auto* rights = Function_Mgr::getInstance())
        rightsCallback = rights->subscribeToNewRights ([this] { refreshRights(); });
    timeAxis.refreshDates();
}

MinuteView::~MinuteView()
{
    data.listener = nullptr;
    if (auto* usage = UsageRecords::getInstance(); usage != nullptr && ! isSmallChart)
        usage->endAllVisits();                           // the usage records count a full chart and its indicators as pages that the user visits
}

// Builds a chart of prices by the minute. The `settings` come from a file that describes the page of the chart. They
// tell whether this is a small chart, which has no buttons and menus, or a full one.
void MinuteView::applyLayoutParams (const juce::var& settings)
{
    isSmallChart = settings["isLite"];

    // With the setting onlyIndexStock, the chart shows the stock index that a share belongs to, in place of the share.
    showsIndexOfSecurity = settings["onlyIndexStock"];
    isInScrollingColumn = settings["isInColumn"];
    pageSettings = settings;

    // In a small chart that shows nothing but prices, the figures above the price line have no captions.
    pricePane.compactLegend = isForPricesOnly();
    BaseComponent::applyLayoutParams (settings);
    if (! isSmallChart)
        addControlsOfFullChart (settings);

    // Add indicators, which are lines or bars that are calculated from the trades: those that the user chose last, or
    // else those of the settings. refreshRights() hides indicators that his account may not see.
    restoreArchive (settings);
    refreshRights();

    if (const auto code = settings["defaultStock"].toString(); code.isNotEmpty())
        setStockCode (code);
    if (isSmallChart)
        return;

    // If the user comes back to the page, the full chart shows as many days as when he left, and the same overlays:
    // other securities, whose prices are drawn over the price line.
    const auto daysAndOverlays = getStateToRestore();
    setDays (readInt (daysAndOverlays, "Days", 1));
    for (const auto& code : readTexts (daysAndOverlays["Overlays"]))
        addOverlay (code);
}

// Adds what small charts don't have: tabs of periods above the chart, tabs of indicators below it, buttons, and a box with figures.
void MinuteView::addControlsOfFullChart (const juce::var& settings)
{
    if (const auto& description = settings["TabBarWithBorderLine"]; description.isObject())
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (description);
        addAndMakeVisible (*periodTabs);
    }
    UsageRecords::getInstance()->enterPage ("分时浏览"_s);
    tips = std::make_unique<MinuteTips> (data);
    addChildComponent (*tips);
    titleButtons = std::make_unique<M_Title_Button> (static_cast<M_Title_Button::Listener&> (*this));
    addAndMakeVisible (*titleButtons);

    indicatorTabs = std::make_unique<BtnContent>();
    indicatorTabs->owner = this;
    indicatorTabs->drawTopLine = true;
    indicatorTabs->onSelectionChanged = [this] (const juce::String& selected, const juce::String& replaced)
    {
        auto* usage = UsageRecords::getInstance();       // each indicator counts as a page
        if (replaced.isNotEmpty())
            usage->closePage (replaced);
        usage->enterPage (selected);
        usage->recordStockOnShow ({ data.getCode(), data.getName() });
    };
    addAndMakeVisible (*indicatorTabs);
}

// What the chart shows again when the user returns to the page.
juce::var MinuteView::getPageState() const
{
    const bool hasIndexTabs = tabBar != nullptr;
    if (hasIndexTabs)
        return makeObject ({ { "ShownCode", getStockCode() } });
    if (isSmallChart)
        return {};
    return makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "Days", data.getNumDays() } });
}

// Adds a pane for each of these indicators that the account may use.
void MinuteView::addUsablePanes (const juce::StringArray& indicators)
{
    for (const auto& indicator : indicators)
        if (getIndicatorRight (indicator) == FunctionRight::usable)
            addSubPane (indicator);
}

// Adds a pane for this indicator below the others. At most three have room.
void MinuteView::addSubPane (const juce::String& indicator)
{
    if (subPanes.size() == maxSubPanes)
        return;
    subPanes.push_back (std::make_unique<SecondBlock> (data, timeAxis, indicator, ! isSmallChart));
    addAndMakeVisible (*subPanes.back());
    crossStar.toFront (false);
}

void MinuteView::resized()
{
    auto area = placeTabBarAndGetRest();
    if (indicatorTabs != nullptr)
        indicatorTabs->setBounds (area.removeFromBottom (indicatorTabs->getPreferredHeight()));
    noDataLabel.setBounds (area);                        // covers the time axis, too
    timeAxis.setBounds (area.removeFromBottom (timeAxisHeight));
    area = placeTitleAndGetRest (area);
    crossStar.setBounds (area.reduced (axisWidth, 0));   // draws the cross-hair
    if (tips != nullptr)
        tips->place (area);
    layoutPanes (area);
    refreshCrossHair();
}

// Places the legend and the buttons at the top of the chart. Tabs of periods take a row above the legend. Returns the area below.
juce::Rectangle<int> MinuteView::placeTitleAndGetRest (juce::Rectangle<int> area)
{
    auto topRow = area.removeFromTop (titleHeight);
    if (titleButtons != nullptr)
        titleButtons->setBounds (topRow.removeFromRight (titleButtons->getPreferredWidth()));
    if (periodTabs != nullptr)
        periodTabs->setBounds (topRow);
    legend.setBounds (periodTabs == nullptr ? topRow : area.removeFromTop (titleHeight));
    return area;
}

// Places the price pane, and the indicator panes below it. The lowest pane takes what rounding leaves.
void MinuteView::layoutPanes (juce::Rectangle<int> area)
{
    const double tenth = area.getHeight() / 10.0;
    const auto& tenths = heightsInTenths[subPanes.size()];
    pricePane.setBounds (area.removeFromTop ((int) (tenths.ofPricePane * tenth)));
    for (auto& pane : subPanes)
    {
        const bool isLowest = pane == subPanes.back();
        pane->setBounds (isLowest ? area : area.removeFromTop ((int) (tenths.ofIndicatorPane * tenth)));
    }
}

void MinuteView::paintOverChildren (juce::Graphics& g)
{
    if (data.hasFailed())
        drawFailure (g, pricePane.getBounds());
}

// A hidden chart gets no new minutes.
void MinuteView::visibilityChanged()
{
    data.setActive (isVisible());
    pricePane.setOverlaysActive (isVisible());
}

void MinuteView::lookAndFeelChanged()
{
    noDataLabel.setColour (juce::Label::backgroundColourId, findColour (skin::window::background));
    noDataLabel.setColour (juce::Label::textColourId, findColour (skin::minute::axisText));
}

// Shows the live day of a security. Some charts show the index that a share belongs to instead.
void MinuteView::setStockCode (const juce::String& code)
{
    const auto codeToShow = showsIndexOfSecurity ? juce::String (v1::QZdata_getIndexStockWithCode (code.toStdString())) : code;
    const bool isShownAlready = codeToShow.equalsIgnoreCase (data.getCode()) && data.isShowingLiveDay();
    if (code.isEmpty() || isShownAlready)
        return;
    data.setCode (codeToShow);
    securityOrDayChanged();
}

void MinuteView::showHistoryDay (const juce::String& code, int yyyymmdd)
{
    data.setCodeForDate (code, yyyymmdd);
    securityOrDayChanged();
}

// Updates the chart after a change of its security or day.
void MinuteView::securityOrDayChanged()
{
    showCrossHair (false);
    legend.setTitle (data.getName());
    matchVolumeIndicator();                              // an index has no volume, and shows the amount instead
    showIndexTab();
    const auto& formerCode = params.code;
    if (formerCode != data.getCode())
        otherSecurityChosen();
}

// Updates all that depends on the security of the chart, also in other panels.
void MinuteView::otherSecurityChosen()
{
    params.code = data.getCode();
    pricePane.securityChanged();
    if (! isSmallChart)
        recordVisit();
    refreshMyStockButton();
    const bool leadsOtherPanels = isMainModule;
    if (leadsOtherPanels)
        postOpenStockCommand ({ .sender = getComponentName(), .code = params.code,
                                .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

// Adds the security to those that the user has looked at.
void MinuteView::recordVisit()
{
    if (data.isKnownSecurity())
        CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getInfo());
    UsageRecords::getInstance()->recordStockOnShow ({ data.getCode(), data.getName() });
}

// Shows so many days side by side. A small chart has room for one day.
void MinuteView::setDays (int days)
{
    const bool isPossible = days >= 1 && days <= MinuteData::maxDays && ! isSmallChart;
    if (! isPossible)
        return;
    showCrossHair (false);
    data.setDays (days);
    pricePane.setOverlayDays (days);
}

// Calculates and lays out everything anew: there are new minutes, other days or another security, or the user may use other indicators.
void MinuteView::refreshChart()
{
    pricePane.setupFormulaLines();
    showOrHideBreakthroughIndicator();
    timeAxis.refreshDates();
    pricePane.dataChanged();
    for (auto& pane : subPanes)
        pane->dataChanged();
    refreshCrossHair();
    refreshLegends();
}

// Indices have no volume, but an amount. So the upper indicator pane shows the amount of an index, and the volume of other securities.
void MinuteView::matchVolumeIndicator()
{
    if (subPanes.empty())
        return;
    auto& pane = *subPanes.front();
    const bool isIndex = data.getInfo().isIndex();
    if (isIndex && pane.getFormulaName() == volumeIndicator)
        pane.setFormula (amountIndicator);
    if (! isIndex && pane.getFormulaName() == amountIndicator)
        pane.setFormula (volumeIndicator);
    refreshIndicatorTabs();
}

// Shows or hides the cross-hair: two lines that cross at a minute and a price. The figures of this minute stand in a
// box, `tips`, which small charts don't have.
void MinuteView::showCrossHair (bool isOn)
{
    crossStar.setVisible (isOn);
    if (tips != nullptr)
        tips->setVisible (isOn);

    // If the user has moved the cross-hair by the arrow keys, its time and its price also stand at the edges of the
    // chart. When the cross-hair is hidden, hide this time and this price, too.
    if (! isOn)
        hideAxisValuesOfArrowKeys();

    // The figures above the lines are those at the cross-hair, or else the latest ones.
    refreshLegends();
}

// If the arrow keys have moved the cross-hair, the axes name its time and price, which this hides. Otherwise, the axes
// name the time and the price at the mouse, which stay.
void MinuteView::hideAxisValuesOfArrowKeys()
{
    if (isCrossHairMovedByKeys)
        hideAxisValues();
}

// Legends show the figures at the cross-hair, or the latest figures without a cross-hair.
void MinuteView::refreshLegends()
{
    const auto time = getCrossHairTime();
    legend.setItems (pricePane.buildLegend (time));
    for (auto& pane : subPanes)
        pane->showLegendAt (time);
    if (tips != nullptr && tips->isVisible())
        tips->update (time);
}

// Shows an indicator by any of its names. False: there is none, or the account or the security can't have it.
bool MinuteView::showIndicator (const juce::String& anyName)
{
    const auto name = findMinuteIndicator (anyName);
    const auto right = getIndicatorRight (name);
    if (right == FunctionRight::notListed || right == FunctionRight::notUsable)
        return false;
    if (name == breakthroughIndicator)
        return turnOnBreakthrough();
    if (subPanes.empty())
        addSubPane (name);
    else
        subPanes.back()->setFormula (name);
    refreshIndicatorTabs();
    resized();                                           // there may be a new pane
    saveArchive();
    return true;
}

// Turns on 分时冲关 (breakthrough), which marks minutes in which the price of a share suddenly rises. Returns
// whether the chart shows it now.
bool MinuteView::turnOnBreakthrough()
{
    // It isn't made for an index, for instance. The user is told so.
    const auto unsuitableKind = getKindWithoutBreakthrough (data.getInfo());
    if (unsuitableKind.isNotEmpty())
    {
        showBubbleOver (*this, "本指标不适用于"_s + unsuitableKind);
        return false;
    }

    // Remember the choice, also for the user's next visit.
    isBreakthroughChosen = true;
    refreshChart();
    saveArchive();

    // If the program hasn't learned yet what the user's account may use, the marks appear only later.
    return isBreakthroughOn();
}

// Shows or hides the indicator 分时冲关 (breakthrough). It writes a mark at the price line when the price climbs while
// unusually many shares are traded.
void MinuteView::showOrHideBreakthroughIndicator()
{
    const bool mayBeUsed = isBreakthroughChosen && getIndicatorRight (breakthroughIndicator) == FunctionRight::usable;

    // If the indicator isn't made for this kind of security, getKindWithoutBreakthrough() names the kind.
    const bool suitsSecurity = getKindWithoutBreakthrough (data.getInfo()).isEmpty();
    const bool isShown = mayBeUsed && suitsSecurity;
    pricePane.showFormula (breakthroughIndicator, isShown);

    // The button of the indicator tells whether the marks are shown. A small chart has no buttons.
    if (titleButtons != nullptr)
        titleButtons->showBreakthrough (isShown);
}

// The user clicked on the tab of an indicator. After a refusal, the tab of the former one is on again.
void MinuteView::btnContentClicked (const juce::String& indicator)
{
    showIndicator (indicator);
    refreshIndicatorTabs();
}

void MinuteView::refreshIndicatorTabs()
{
    if (indicatorTabs != nullptr)
        indicatorTabs->updateToggles ({ getSubIndicator() });
}

juce::String MinuteView::getSubIndicator() const { return subPanes.empty() ? juce::String() : subPanes.back()->getFormulaName(); }

// Shows the indicators that the user chose last in this chart, or else those that its page has by default. An indicator
// is calculated from the trades, and drawn in the main chart or in a pane below.
void MinuteView::restoreArchive (const juce::var& pageDefaults)
{
    const auto lastChoice = remembersIndicators() ? UserSettings::getInstance()->getValue (archiveName) : juce::var();
    const auto& indicators = lastChoice.isObject() ? lastChoice : pageDefaults;

    // In the main chart, only 分时冲关 (breakthrough) can be chosen.
    isBreakthroughChosen = findMinuteIndicator (indicators["MainChart"].toString()) == breakthroughIndicator;
    restorePanes (readTexts (indicators["SubChart"]));
}

// Shows indicators below the price line, or the volume if there are none. A chart with tabs for indicators shows only the one added last.
void MinuteView::restorePanes (const juce::StringArray& names)
{
    subPanes.clear();
    const auto indicators = findPaneIndicators (names);
    if (indicatorTabs == nullptr)
        addUsablePanes (indicators);
    else if (! indicators.isEmpty())
        addSubPane (indicators[indicators.size() - 1]);
    if (subPanes.empty() && ! isForPricesOnly())
        addSubPane (volumeIndicator);
}

// Saves which indicators the user has chosen, so that the chart shows them again on his next visit.
void MinuteView::saveArchive()
{
    if (! remembersIndicators())
        return;

    // Each pane below the prices shows one indicator.
    juce::Array<juce::var> names;
    for (const auto& pane : subPanes)
        names.add (pane->getFormulaName());
    juce::NamedValueSet state { { "SubChart", names } };

    // The indicator 分时冲关 (breakthrough) has no pane of its own: it marks sudden rises at the price line.
    if (isBreakthroughChosen)
        state.set ("MainChart", breakthroughIndicator);
    UserSettings::getInstance()->setValue (archiveName, makeObject (state));
}

// Updates the chart, its buttons and its tabs after a change of what the account may use.
void MinuteView::refreshRights()
{
    for (auto& pane : subPanes)
        pane->refreshRight();
    refreshChart();
    if (titleButtons != nullptr)
        titleButtons->refreshRights();
    if (indicatorTabs != nullptr)
        indicatorTabs->setContent (makeIndicatorTabs());
    refreshIndicatorTabs();
    resized();
}

// Updates the chart for another user. A small chart keeps its indicators, and a large one shows those that this user has chosen.
void MinuteView::onLoginChanged()
{
    if (! isSmallChart)
    {
        restoreArchive (pageSettings);
        matchVolumeIndicator();                          // an index has no volume, and shows the amount instead
    }
    refreshRights();
    refreshMyStockButton();
}

void MinuteView::reloadData()
{
    data.reload();
    pricePane.reloadOverlays();
}

// The button in the title says whether the security is in the user's watch list.
void MinuteView::refreshMyStockButton()
{
    if (const auto& isInGroup = getWatchLists().isInGroup; isInGroup != nullptr && titleButtons != nullptr)
        titleButtons->showInWatchList (isInGroup (getStockCode(), getDefaultGroup()));
}

// Carries out a command from another part of the program. For instance, the user has chosen a security in a list, and
// the chart beside the list is to show it.
void MinuteView::commandArrived (const ComponentCommand& command)
{
    const auto code = command.getText ("Code");
    const int date = command.getInt ("HistoryDate", -1);
    if (command.is (HubCommand::stockChosen))
    {
        const auto time = command.getInt64 ("Time");
        const auto indicator = command.get ("extend")["Formula"].toString();

        // Page Up and Page Down will lead through the list in which the security was chosen.
        rememberSourceList (command);

        // A time stands for the whole day to which it belongs. Without one, the chart shows the current day.
        if (time > 0 && code.isNotEmpty())
            showHistoryDay (code, getBeijingDate (time));
        else
            setStockCode (code);
        if (indicator.isNotEmpty())
            showIndicator (indicator);
    }
    else if (command.is (HubCommand::showHistoryMinutes) && date > 0 && code.isNotEmpty())
        showHistoryDay (code, date);
    else if (command.is (HubCommand::showFormula) && isMainModule)
    {
        // Only the main chart of a page follows this command.
        showIndicator (command.getText ("FormulaKey"));
    }
    else if (command.is (HubCommand::userChanged))
        refreshRights();
}
