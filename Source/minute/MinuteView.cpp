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

// Heights of the price pane and of each pane below it, in parts of the whole.
struct PaneShares { int all, price, below; };
constexpr PaneShares paneShares[] = { { 1, 1, 0 }, { 10, 7, 3 }, { 5, 3, 1 }, { 5, 2, 1 } };

// The kind of a security that 分时冲关 isn't made for, as users are told. Empty: it can be used.
juce::String getKindWithoutBreakthrough (const v1::ObjInfo& info)
{
    return info.isBlock() ? "板块"_s : info.isIndex() ? "指数"_s : info.checkType (bShare) ? "B股"_s : juce::String();
}

StockText textOf (const MinuteData& data) { return { data.getCode(), data.getName() }; }
}

MinuteView::MinuteView (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.code = {};                                    // that of the security on show: none yet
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
    pricePane.onLegendChanged = [this]
    {
        refreshHover();                                  // an overlay changes the scale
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
    if (auto* usage = UsageRecords::getInstance(); usage != nullptr && ! isLite)
        usage->leaveAllPages();
}

void MinuteView::applyLayoutParams (const juce::var& settings)
{
    isLite = settings["isLite"];
    showsIndexOfSecurity = settings["onlyIndexStock"];
    isInScrollingColumn = settings["isInColumn"];
    pricePane.compactLegend = isLite && settings["onlyMainChart"];
    BaseComponent::applyLayoutParams (settings);

    if (! isLite)
        addControlsOfFullForm (settings);
    pageSettings = settings;
    restoreIndicators();
    refreshRights();

    if (const auto code = settings["defaultStock"].toString(); code.isNotEmpty())
        setStockCode (code);

    const auto state = ! isLite ? getStateToRestore() : juce::var();
    setDays (readInt (state, "Days", 1));
    for (const auto& code : readTexts (state["Overlays"]))
        addOverlay (code);
}

void MinuteView::addControlsOfFullForm (const juce::var& settings)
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
        usage->recordStockOnShow (textOf (data));
    };
    addAndMakeVisible (*indicatorTabs);
}

// What the user finds again when he returns to the page. A chart with tabs for the indices keeps only its security.
juce::var MinuteView::getPageState() const
{
    if (tabBar != nullptr)
        return makeObject ({ { "ShownCode", getStockCode() } });
    return isLite ? juce::var() : makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "Days", data.getNumDays() } });
}

//======================================================================================================================
// Adds a pane for this indicator below the others. At most three have room.
void MinuteView::addSubPane (const juce::String& indicator)
{
    if (subPanes.size() == maxSubPanes)
        return;
    const bool withLessons = ! isLite;
    subPanes.push_back (std::make_unique<SecondBlock> (data, timeAxis, indicator, withLessons));
    addAndMakeVisible (*subPanes.back());
    crossStar.toFront (false);
}

void MinuteView::resized()
{
    auto area = placeTabBarAndGetRest();
    if (indicatorTabs != nullptr)
        indicatorTabs->setBounds (area.removeFromBottom (indicatorTabs->getPreferredHeight()));
    layoutPanes (area);
    noDataLabel.setBounds (area);
    refreshHover();
}

// From the top: title row, price pane, indicator panes, time axis.
void MinuteView::layoutPanes (juce::Rectangle<int> area)
{
    timeAxis.setBounds (area.removeFromBottom (timeAxisHeight));
    auto titleRow = area.removeFromTop (titleHeight);
    if (titleButtons != nullptr)
        titleButtons->setBounds (titleRow.removeFromRight (titleButtons->getPreferredWidth()));
    if (periodTabs != nullptr)                           // they take the title row, and the legend goes below
    {
        periodTabs->setBounds (titleRow);
        titleRow = area.removeFromTop (titleHeight);
    }
    legend.setBounds (titleRow);
    crossStar.setBounds (area.reduced (axisWidth, 0));
    if (tips != nullptr)
        tips->place (area);

    const auto& [numParts, partsOfPricePane, partsOfSubPane] = paneShares[subPanes.size()];
    const double heightOfPart = area.getHeight() / (double) numParts;
    pricePane.setBounds (subPanes.empty() ? area : area.removeFromTop ((int) (partsOfPricePane * heightOfPart)));
    for (auto& pane : subPanes)
        pane->setBounds (pane == subPanes.back() ? area : area.removeFromTop ((int) (partsOfSubPane * heightOfPart)));       // the last one: the rest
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

//======================================================================================================================
// Shows the live day of a security. Some charts show the index that a share belongs to instead.
void MinuteView::setStockCode (const juce::String& code)
{
    const auto codeToShow = showsIndexOfSecurity ? juce::String (v1::QZdata_getIndexStockWithCode (code.toStdString())) : code;
    const bool isShownAlready = codeToShow.equalsIgnoreCase (data.getCode()) && data.isShowingLiveDay();
    if (code.isEmpty() || isShownAlready)
        return;
    data.setCode (codeToShow);
    securityChanged();
}

void MinuteView::showHistoryDay (const juce::String& code, int yyyymmdd)
{
    data.setCodeForDate (code, yyyymmdd);
    securityChanged();
}

// The data have another security, or another day of the same one. Title, lists and linked panels follow.
void MinuteView::securityChanged()
{
    showCrossHair (false);
    legend.setTitle (data.getName());
    matchVolumeIndicator();
    showIndexTab();

    if (params.code == data.getCode())                   // only the day is another
        return;
    params.code = data.getCode();
    pricePane.securityChanged();
    if (titleButtons != nullptr)
        titleButtons->setOverlayButtonOn (pricePane.getNumOverlays() > 0);
    refreshLegends();
    if (! isLite)
    {
        if (! data.getInfo().code.empty())
            CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getInfo());
        UsageRecords::getInstance()->recordStockOnShow (textOf (data));
        refreshMyStockButton();
    }
    if (isMainModule)
        postOpenStockCommand ({ .sender = getComponentName(), .code = params.code,
                                .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

void MinuteView::setDays (int days)
{
    if (days < 1 || days > MinuteData::maxDays || isLite)   // a small chart has room for one day
        return;
    showCrossHair (false);
    data.setDays (days);
    pricePane.setOverlayDays (days);
}

// The data have new minutes, other days or another security, or they failed.
void MinuteView::minDataChanged()
{
    pricePane.setupFormulaLines();
    applyBreakthrough();
    timeAxis.refreshDates();
    pricePane.dataChanged();
    for (auto& pane : subPanes)
        pane->dataChanged();
    refreshHover();
    refreshLegends();
}

// Indices have no volume, but an amount. So the upper indicator pane changes from one to the other with the kind of security.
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

//======================================================================================================================
void MinuteView::showCrossHair (bool on)
{
    crossStar.setVisible (on);
    if (tips != nullptr)
        tips->setVisible (on);
    if (! on && isHoverSetByKeys)                        // with the mouse, the axes go on showing the values under it
        hideHover();
    refreshLegends();
}

void MinuteView::crossStarMoved() { refreshLegends(); }

// Legends show the figures at the cross-hair, or the latest ones without it.
void MinuteView::refreshLegends()
{
    const auto time = getCrossHairTime();
    legend.setItems (pricePane.buildLegend (time));
    for (auto& pane : subPanes)
        pane->showLegendAt (time);
    if (tips != nullptr && tips->isVisible())
        tips->update (time);
}

//======================================================================================================================
// Shows an indicator by any of its names. False: there is none, or the account or the security can't have it.
bool MinuteView::showIndicator (const juce::String& anyName)
{
    const auto name = findMinuteIndicator (anyName);
    const auto right = getIndicatorRight (name);
    if (name.isEmpty() || right == IndicatorRight::notListed || right == IndicatorRight::notUsable)
        return false;
    if (name == breakthroughIndicator)
        return turnOnBreakthrough();

    if (subPanes.empty())
        addSubPane (name);
    else
        subPanes.back()->setFormula (name);
    refreshIndicatorTabs();
    resized();
    saveArchive();
    return true;
}

// 分时冲关 writes its marks at the price line. False: it isn't made for this kind of security.
bool MinuteView::turnOnBreakthrough()
{
    if (const auto kind = getKindWithoutBreakthrough (data.getInfo()); kind.isNotEmpty())
    {
        showBubbleOver (*this, "本指标不适用于"_s + kind);
        return false;
    }
    wantsBreakthrough = true;
    minDataChanged();
    saveArchive();
    return isBreakthroughOn();
}

// 分时冲关 is on when the user chose it, the account has it and it can be used for the security.
void MinuteView::applyBreakthrough()
{
    pricePane.showFormula (breakthroughIndicator, wantsBreakthrough && getIndicatorRight (breakthroughIndicator) == IndicatorRight::usable
                                                  && getKindWithoutBreakthrough (data.getInfo()).isEmpty());
    if (titleButtons != nullptr)
        titleButtons->showBreakthrough (isBreakthroughOn());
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

// Shows the indicators that the user chose last, or those of the page. Only a chart that has no room for panes stays without one.
void MinuteView::restoreIndicators()
{
    subPanes.clear();
    restoreArchive (pageSettings);
    const bool hasRoomForPanes = ! pricePane.compactLegend;
    if (subPanes.empty() && hasRoomForPanes)
        addSubPane (volumeIndicator);
}

// Reads the indicators that the user chose last. Without a choice, and in the small form, they are those of the page's settings.
void MinuteView::restoreArchive (const juce::var& otherwise)
{
    const bool keepsChoice = archiveName.isNotEmpty() && ! isLite;
    auto state = keepsChoice ? UserSettings::getInstance()->getValue (archiveName) : juce::var();
    if (! state.isObject())
        state = otherwise;

    for (const auto& savedName : readTexts (state["SubChart"]))
    {
        const auto name = findMinuteIndicator (savedName);
        if (name.isEmpty() || name == breakthroughIndicator)
            continue;
        if (isLite && getIndicatorRight (name) != IndicatorRight::usable)
            continue;                                    // small charts have no room for a notice
        if (! isLite)
            subPanes.clear();                            // a full chart has one pane: the last choice
        addSubPane (name);
    }
    wantsBreakthrough = findMinuteIndicator (state["MainChart"].toString()) == breakthroughIndicator;
}

// Keeps the indicators that the user has chosen for his next visit.
void MinuteView::saveArchive()
{
    if (isLite || archiveName.isEmpty())
        return;
    juce::Array<juce::var> names;
    for (const auto& pane : subPanes)
        names.add (pane->getFormulaName());
    juce::NamedValueSet state { { "SubChart", names } };
    if (wantsBreakthrough)
        state.set ("MainChart", breakthroughIndicator);
    UserSettings::getInstance()->setValue (archiveName, makeObject (state));
}

//======================================================================================================================
// The rights of the account have come or changed: shows what it may use, and offers what is listed.
void MinuteView::refreshRights()
{
    for (auto& pane : subPanes)
        pane->refreshRight();
    minDataChanged();                                    // 分时冲关 comes or goes
    if (titleButtons != nullptr)
        titleButtons->refreshRights();
    if (indicatorTabs != nullptr)
    {
        std::vector<TabItem> tabs;
        for (const auto& [name, caption, code] : minuteIndicators)
            if (isIndicatorListed (name) && juce::String (name) != breakthroughIndicator)
                tabs.push_back ({ .id = name, .text = juce::String::fromUTF8 (caption) });
        indicatorTabs->setContent (tabs);
        refreshIndicatorTabs();
    }
    resized();
}

void MinuteView::onLoginChanged()
{
    if (! isLite)                                        // another user has chosen other indicators
    {
        restoreIndicators();
        matchVolumeIndicator();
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
    if (const auto& isInGroup = getWatchLists().isInGroup; isOffered (isInGroup) && titleButtons != nullptr)
        titleButtons->showInWatchList (isInGroup (getStockCode(), GroupName (getMyStockGroupName())));
}

// Another panel has chosen a security, a day or an indicator, or the user is another.
void MinuteView::commandArrived (const ComponentCommand& command)
{
    const auto code = command.getText ("Code");
    switch (command.getNumber())
    {
        case HubCommand::stockChosen:
            rememberSourceList (command);
            if (const auto time = command.getInt64 ("Time"); time > 0 && code.isNotEmpty())
                showHistoryDay (code, getBeijingDate (time));
            else
                setStockCode (code);
            if (const auto formula = command.get ("extend")["Formula"].toString(); formula.isNotEmpty())
                showIndicator (formula);                 // only now: the former security may not have this indicator
            break;
        case HubCommand::showFormula:
            if (isMainModule)
                showIndicator (command.getText ("FormulaKey"));
            break;
        case HubCommand::showHistoryMinutes:
            if (const int date = command.getInt ("HistoryDate", -1); date > 0 && code.isNotEmpty())
                showHistoryDay (code, date);
            break;
        case HubCommand::userChanged:
            refreshRights();
            break;
        default: break;
    }
}
