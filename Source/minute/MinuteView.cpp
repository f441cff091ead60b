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

// The indicator 分时冲关 (breakthrough) marks minutes in which the price of a share suddenly rises. If it can't be used
// for `security`, this returns what kind of security that is, such as an index (指数), for a message to the user.
// Otherwise, the text is empty.
juce::String getKindWithoutBreakthrough (const v1::ObjInfo& security)
{
    // A block is a sector, such as all banks. isIndex() is true for it, too, so this comes first.
    if (security.isBlock())
        return "板块"_s;
    if (security.isIndex())
        return "指数"_s;

    // B shares are traded in foreign money.
    return security.checkType (bShare) ? "B股"_s : juce::String();
}

// Whether an indicator is drawn below the price line. 分时冲关 writes its marks at the line itself.
bool hasOwnPane (const juce::String& indicator) { return indicator != breakthroughIndicator; }

// Below its price line, the minute chart has a pane for an indicator, such as the number of traded shares. This makes a
// tab for each indicator that the user can choose for this pane.
std::vector<TabItem> makeIndicatorTabs()
{
    // One indicator needs no pane, because it writes its marks at the price line. Others
    // may not be offered to this user.
    std::vector<TabItem> tabs;
    for (const auto& indicator : minuteIndicators)
        if (hasOwnPane (indicator.name) && isIndicatorListed (indicator.name))
            tabs.push_back ({ .id = indicator.name, .text = juce::String::fromUTF8 (indicator.caption) });
    return tabs;
}

// Settings name the indicators that a chart shows below its price line, such as the number of traded shares. Each
// indicator has several names there, and this returns those that the program itself uses.
juce::StringArray findPaneIndicators (const juce::StringArray& namesInSettings)
{
    juce::StringArray indicators;
    for (const auto& anyName : namesInSettings)
    {
        // Leave out unknown names, and the indicator that writes its marks at the price line instead.
        const auto indicator = findMinuteIndicator (anyName);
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

// Builds the chart as `settings` describe it, which come from the file of its page. A small chart has no buttons or
// menus. A full chart again shows the days and overlays (other securities over the price line) of the last visit.
void MinuteView::applyLayoutParams (const juce::var& settings)
{
    isSmallChart = settings["isLite"];

    // With the setting onlyIndexStock, the chart shows the stock index that a share belongs to, in place of the share.
    showsIndexOfSecurity = settings["onlyIndexStock"];
    isInScrollingColumn = settings["isInColumn"];
    pageSettings = settings;
    pricePane.compactLegend = isForPricesOnly();
    BaseComponent::applyLayoutParams (settings);
    if (! isSmallChart)
        addControlsOfFullChart (settings);

    // Add the indicators that the user chose last, or else those of the settings. They are lines or bars that are
    // calculated from the trades, and his account may not have the right to all of them.
    restoreArchive (settings);
    refreshRights();
    if (const auto code = settings["defaultStock"].toString(); code.isNotEmpty())
        setStockCode (code);
    if (isSmallChart)
        return;

    const auto daysAndOverlays = getStateToRestore();
    setDays (readInt (daysAndOverlays, "Days", 1));
    for (const auto& code : readTexts (daysAndOverlays["Overlays"]))
        addOverlay (code);
}

// Adds what small charts don't have: tabs above and below the chart, buttons, and a box with figures.
void MinuteView::addControlsOfFullChart (const juce::var& settings)
{
    // The tabs above lead to charts of other periods, with a candle for each day or week, for instance.
    if (const auto& description = settings["TabBarWithBorderLine"]; description.isObject())
    {
        periodTabs = makeTabBarWithBorderLine (this);
        periodTabs->setName (getComponentName());
        periodTabs->loadTabs (description);
        addAndMakeVisible (*periodTabs);
    }

    // The usage records say which pages the user visits, and count this chart as one.
    UsageRecords::getInstance()->enterPage ("分时浏览"_s);

    // The box stays hidden until the user turns on the cross-hair, as it shows the figures at that place.
    tips = std::make_unique<MinuteTips> (data);
    addChildComponent (*tips);

    // Listener is a private base class, which make_unique() couldn't convert to.
    titleButtons = std::make_unique<M_Title_Button> (static_cast<M_Title_Button::Listener&> (*this));
    addAndMakeVisible (*titleButtons);

    // The tabs below choose an indicator: lines or bars that are calculated from the trades.
    indicatorTabs = std::make_unique<BtnContent>();
    indicatorTabs->owner = this;
    indicatorTabs->drawTopLine = true;
    indicatorTabs->onSelectionChanged = [this] (const juce::String& selected, const juce::String& replaced)
    {
        // Each indicator counts as a page, too.
        auto* usage = UsageRecords::getInstance();
        if (replaced.isNotEmpty())
            usage->closePage (replaced);
        usage->enterPage (selected);
        usage->recordStockOnShow ({ data.getCode(), data.getName() });
    };
    addAndMakeVisible (*indicatorTabs);
}

// When the user comes back to a page, its chart shows the same as before. This returns what the chart needs for that.
juce::var MinuteView::getPageState() const
{
    // A chart with tabs for several stock indices, as on the home page, remembers which index or share is on show.
    const bool hasIndexTabs = tabBar != nullptr;
    if (hasIndexTabs)
        return makeObject ({ { "ShownCode", getStockCode() } });

    // Other small charts show what is chosen in another panel.
    if (isSmallChart)
        return {};

    // Overlays are other securities, such as shares, whose prices the user has laid over the chart as lines.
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

// Places the parts of the chart after a change of its size. Each takes its room from `area`, and the panes with the
// lines get the rest. Small charts don't have all parts.
void MinuteView::resized()
{
    auto area = placeTabBarAndGetRest();
    if (indicatorTabs != nullptr)
        indicatorTabs->setBounds (area.removeFromBottom (indicatorTabs->getPreferredHeight()));

    // The notice that there are no data covers the time axis, too.
    noDataLabel.setBounds (area);
    timeAxis.setBounds (area.removeFromBottom (timeAxisHeight));
    area = placeTitleAndGetRest (area);

    // This draws the cross-hair over all panes, but not over the axes at their left and right.
    crossStar.setBounds (area.reduced (axisWidth, 0));

    // A small box has the figures at the cross-hair.
    if (tips != nullptr)
        tips->place (area);
    layoutPanes (area);
    refreshCrossHair();
}

// Places the legend (the security's name and figures) and the buttons at the top of the chart, and the tabs for other
// periods if there are any. Returns the area below them.
juce::Rectangle<int> MinuteView::placeTitleAndGetRest (juce::Rectangle<int> area)
{
    auto topRow = area.removeFromTop (titleHeight);
    if (titleButtons != nullptr)
        titleButtons->setBounds (topRow.removeFromRight (titleButtons->getPreferredWidth()));

    // Tabs take the place beside the buttons, so that the legend needs a row of its own.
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

// Shows the live day (the current one) of a security. Some charts show a stock index instead, which tells how the
// prices of many shares move together, so that the user can compare the security with it.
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

// The chart shows another security, such as a share, or another day than before. This updates all that
// stands around its price line.
void MinuteView::securityOrDayChanged()
{
    showCrossHair (false);
    legend.setTitle (data.getName());

    // A pane with the number of traded shares (the volume) shows the money paid for them if the security is an index.
    matchVolumeIndicator();

    // A chart can have tabs for some indices. If it shows one of these now, the tab of this index is on.
    showIndexTab();

    // `params` still names the security that was shown before.
    const auto& formerCode = params.code;
    if (formerCode != data.getCode())
        otherSecurityChosen();
}

// The chart shows another security, such as a share, than before. This updates all that depends on it,
// also in other panels of the page.
void MinuteView::otherSecurityChosen()
{
    params.code = data.getCode();

    // The user can lay lines of other securities over the price line. A line that would repeat it now is hidden.
    pricePane.securityChanged();

    // Remember that the user has looked at this security. Small charts don't count, as
    // they mostly follow another panel.
    if (! isSmallChart)
        recordVisit();

    // The button adds the security to the user's watch list, or removes it.
    refreshMyStockButton();

    // In the main panel of a page, the chart decides what the others show. They also learn from which list the user has
    // chosen the security, so that he can go on to the next one there.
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

// Computes and places all lines of the chart anew. This is needed when new prices have come, when the chart shows other
// days or another security, and when the user may use other indicators than before.
void MinuteView::refreshChart()
{
    // Indicators are computed from the trade, such as the average price. Choose those that belong to the price line.
    pricePane.setupFormulaLines();
    showOrHideBreakthroughIndicator();

    // The time axis comes first, because the lines are placed by it.
    timeAxis.refreshDates();
    pricePane.dataChanged();
    for (auto& pane : subPanes)
        pane->dataChanged();

    // The figures at the cross-hair may have changed, too.
    refreshCrossHair();
    refreshLegends();
}

// Below the price line, the upper pane usually shows the volume: how many shares are traded in each minute. For an
// index, which stands for many different shares, it shows the amount of money that is paid for them.
void MinuteView::matchVolumeIndicator()
{
    if (subPanes.empty())
        return;

    // If the user has chosen something else for this pane, it stays.
    auto& upperPane = *subPanes.front();
    const bool isIndex = data.getInfo().isIndex();
    if (isIndex && upperPane.getFormulaName() == volumeIndicator)
        upperPane.setFormula (amountIndicator);
    if (! isIndex && upperPane.getFormulaName() == amountIndicator)
        upperPane.setFormula (volumeIndicator);
    refreshIndicatorTabs();
}

// Shows or hides the cross-hair, and the box with the figures at its place (`tips`), which small charts don't have.
void MinuteView::showCrossHair (bool isOn)
{
    crossStar.setVisible (isOn);
    if (tips != nullptr)
        tips->setVisible (isOn);

    // The axes name a time and a price: those at the mouse, or those to which the arrow keys have moved the cross-hair.
    // Only the latter disappear together with the cross-hair.
    if (! isOn && isCrossHairMovedByKeys)
        hideAxisValues();

    // The legends show the figures at the cross-hair, or else the latest ones.
    refreshLegends();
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

// Shows an indicator in the chart: lines, bars or texts that are calculated from the trades. Returns false if there is
// none of this name, or if the user's account or the security can't have it.
bool MinuteView::showIndicator (const juce::String& anyName)
{
    // The right may still be unknown. The indicator then gets its place, but shows nothing until the right is known.
    const auto name = findMinuteIndicator (anyName);
    const auto right = getIndicatorRight (name);
    if (right == FunctionRight::notListed || right == FunctionRight::notUsable)
        return false;

    // 分时冲关 (breakthrough) writes its texts at the price line. All others have panes below.
    if (name == breakthroughIndicator)
        return turnOnBreakthrough();

    // The lowest pane changes its indicator. If there is no pane yet, one is added, and resized() finds room for it.
    if (subPanes.empty())
        addSubPane (name);
    else
        subPanes.back()->setFormula (name);
    refreshIndicatorTabs();
    resized();

    // Remember the choice for the user's next visit.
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

// Shows the indicators with these names in panes below the price line, for instance those of the user's last visit. An
// indicator shows figures that are calculated from the trade, such as averages.
void MinuteView::restorePanes (const juce::StringArray& names)
{
    subPanes.clear();
    const auto indicators = findPaneIndicators (names);

    // If the user can choose an indicator by tabs, the chart shows only one at a time: the one added last.
    if (indicatorTabs == nullptr)
        addUsablePanes (indicators);
    else if (! indicators.isEmpty())
        addSubPane (indicators[indicators.size() - 1]);

    // Without any other indicator, the chart shows the volume, which is the number of traded shares.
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

// The user's account may use other indicators than before, such as the one that shows how much money flows into a
// share. This updates the chart, its buttons and its tabs.
void MinuteView::refreshRights()
{
    // A pane whose indicator the account may not use shows a notice instead.
    for (auto& pane : subPanes)
        pane->refreshRight();
    refreshChart();

    // Small charts have no buttons, and no tabs that choose an indicator.
    if (titleButtons != nullptr)
        titleButtons->refreshRights();
    if (indicatorTabs != nullptr)
        indicatorTabs->setContent (makeIndicatorTabs());
    refreshIndicatorTabs();

    // The buttons may need more room than before, or less.
    resized();
}

// Updates the chart after another user has signed in, or after the rights of the user have changed.
void MinuteView::onLoginChanged()
{
    // A full chart shows the indicators that this user has chosen. A small chart keeps those that it has.
    if (! isSmallChart)
    {
        restoreArchive (pageSettings);

        // A stock index has no volume. In place of it, the chart shows how much money changed hands.
        matchVolumeIndicator();
    }
    refreshRights();

    // This button says whether the security is in the user's watch list.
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
