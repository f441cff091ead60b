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

juce::String getKindWithoutBreakthrough (const v1::ObjInfo& info)                // empty: 分时冲关 applies
{
    return info.isBlock() ? "板块"_s : info.isIndex() ? "指数"_s : info.checkType (bShare) ? "B股"_s : juce::String();
}

StockText textOf (const Min_Data& data) { return { data.getCode(), data.getName() }; }
}

MinuteView::MinuteView (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.code = {};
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
    watchListCallback = getWatchLists().changed.keep ([this] (auto&&...) { refreshMyStock(); });
    if (auto* rights = Function_Mgr::getInstance())
        rightsCallback = rights->keepCallback ([this] { refreshRights(); });
    timeAxis.refreshDates();
}

MinuteView::~MinuteView()
{
    data.listener = nullptr;
    if (auto* usage = QZBuriedMgr::getInstance(); usage != nullptr && ! isLite)
        usage->leaveAllPages();
}

void MinuteView::applyLayoutParams (const juce::var& settings)
{
    isLite = settings["isLite"];
    onlyIndexStock = settings["onlyIndexStock"];
    isInColumn = settings["isInColumn"];
    pricePane.compactLegend = isLite && settings["onlyMainChart"];
    BaseComponent::applyLayoutParams (settings);

    if (! isLite)
    {
        if (const auto& description = settings["TabBarWithBorderLine"]; description.isObject())
        {
            periodTabs = makeTabBarWithBorderLine (this);
            periodTabs->setName (getComponentName());
            periodTabs->loadTabs (description);
            addAndMakeVisible (*periodTabs);
        }
        QZBuriedMgr::getInstance()->enterPage ("分时浏览"_s);
        tips = std::make_unique<MinuteTips> (data);
        addChildComponent (*tips);
        titleButtons = std::make_unique<M_Title_Button> (static_cast<M_Title_Button::Listener&> (*this));
        addAndMakeVisible (*titleButtons);
        indicatorTabs = std::make_unique<BtnContent>();
        indicatorTabs->owner = this;
        indicatorTabs->drawTopLine = true;
        indicatorTabs->onSelectionChanged = [this] (const juce::String& selected, const juce::String& replaced)
        {
            auto* usage = QZBuriedMgr::getInstance();
            if (replaced.isNotEmpty())
                usage->closePage (replaced);
            usage->enterPage (selected);
            usage->setStockInfo (textOf (data));
        };
        addAndMakeVisible (*indicatorTabs);
    }
    defaults = settings;
    restoreIndicators();
    refreshRights();

    if (const auto code = settings["defaultStock"].toString(); code.isNotEmpty())
        setStockCode (code);

    const auto state = ! isLite ? getStateToRestore() : juce::var();
    setDays (readInt (state, "Days", 1));
    for (const auto& code : readTexts (state["Overlays"]))
        addOverlay (code);
}

juce::var MinuteView::getPageState() const
{
    if (tabBar != nullptr)
        return makeObject ({ { "ShownCode", getStockCode() } });
    return isLite ? juce::var() : makeObject ({ { "Overlays", pricePane.getOverlayCodes() }, { "Days", data.getDays() } });
}

//======================================================================================================================
void MinuteView::addSubPane (const juce::String& indicator)
{
    if (subPanes.size() == maxSubPanes)
        return;
    subPanes.push_back (std::make_unique<SecondBlock> (data, timeAxis, indicator, ! isLite));
    addAndMakeVisible (*subPanes.back());
    crossStar.toFront (false);
}

void MinuteView::resized()
{
    auto area = placeTabBar();
    if (indicatorTabs != nullptr)
        indicatorTabs->setBounds (area.removeFromBottom (indicatorTabs->getPreferredHeight()));
    layoutPanes (area);
    noDataLabel.setBounds (area);
    refreshHover();
}

void MinuteView::layoutPanes (juce::Rectangle<int> area)
{
    timeAxis.setBounds (area.removeFromBottom (timeAxisHeight));
    auto row = area.removeFromTop (titleHeight);
    if (titleButtons != nullptr)
        titleButtons->setBounds (row.removeFromRight (titleButtons->getPreferredWidth()));
    if (periodTabs != nullptr)
    {
        periodTabs->setBounds (row);
        row = area.removeFromTop (titleHeight);
    }
    legend.setBounds (row);
    crossStar.setBounds (area.reduced (axisWidth, 0));
    if (tips != nullptr)
        tips->place (area);

    const auto& [all, price, below] = paneShares[subPanes.size()];
    const double unit = area.getHeight() / (double) all;
    pricePane.setBounds (subPanes.empty() ? area : area.removeFromTop ((int) (price * unit)));
    for (auto& pane : subPanes)
        pane->setBounds (pane == subPanes.back() ? area : area.removeFromTop ((int) (below * unit)));
}

void MinuteView::paintOverChildren (juce::Graphics& g)
{
    if (data.hasFailed())
        drawFailure (g, pricePane.getBounds());
}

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
void MinuteView::setStockCode (const juce::String& code)
{
    const auto shown = onlyIndexStock ? juce::String (v1::QZdata_getIndexStockWithCode (code.toStdString())) : code;
    if (code.isEmpty() || (shown.equalsIgnoreCase (data.getCode()) && data.getHistoryDate() == 0))
        return;
    data.setCode (shown);
    securityChanged();
}

void MinuteView::showHistoryDay (const juce::String& code, int yyyymmdd)
{
    data.setCodeForDate (code, yyyymmdd);
    securityChanged();
}

void MinuteView::securityChanged()
{
    showCrossHair (false);
    const bool isAnother = std::exchange (params.code, data.getCode()) != data.getCode();
    legend.setTitle (data.getName());
    matchVolumeIndicator();
    showIndexTab();
    if (! isAnother)
        return;

    pricePane.securityChanged();
    if (titleButtons != nullptr)
        titleButtons->showOverlays (pricePane.getNumOverlays() > 0);
    refreshLegends();
    if (! isLite)
    {
        if (! data.getInfo().code.empty())
            CRecentBrowseDataMgr::getInstance()->addRecentBrowse (data.getInfo());
        QZBuriedMgr::getInstance()->setStockInfo (textOf (data));
        refreshMyStock();
    }
    if (isMainModule)
        postOpenStockCommand ({ .sender = getComponentName(), .code = params.code,
                                .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

void MinuteView::setDays (int days)
{
    if (days < 1 || days > Min_Data::maxDays || isLite)
        return;
    showCrossHair (false);
    data.setDays (days);
    pricePane.setOverlayDays (days);
}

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

void MinuteView::matchVolumeIndicator()
{
    if (subPanes.empty())
        return;
    auto& pane = *subPanes.front();
    const auto [wanted, unwanted] = data.getInfo().isIndex() ? std::pair ("CJE", "VOL") : std::pair ("VOL", "CJE");
    if (pane.getFormulaName() == unwanted)
        pane.setFormula (wanted);
    refreshIndicatorTabs();
}

//======================================================================================================================
void MinuteView::showCrossHair (bool on)
{
    crossStar.setVisible (on);
    if (tips != nullptr)
        tips->setVisible (on);
    if (! on && followsLine)                             // keys brought the values at the axes, too
        hideHover();
    refreshLegends();
}

void MinuteView::crossStarMoved() { refreshLegends(); }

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
bool MinuteView::showIndicator (const juce::String& anyName)
{
    const auto name = findMinuteIndicator (anyName);
    const auto right = getIndicatorRight (name);
    if (name.isEmpty() || right == IndicatorRight::notListed || right == IndicatorRight::notUsable)
        return false;

    if (name != breakthrough)
    {
        if (subPanes.empty())
            addSubPane (name);
        else
            subPanes.back()->setFormula (name);
        refreshIndicatorTabs();
        resized();
        saveArchive();
        return true;
    }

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

// 分时冲关 is on when the user chose it, the account has it and it applies to the security.
void MinuteView::applyBreakthrough()
{
    if (wantsBreakthrough && getIndicatorRight (breakthrough) == IndicatorRight::usable && getKindWithoutBreakthrough (data.getInfo()).isEmpty())
        pricePane.addFormula (breakthrough);
    else
        pricePane.removeFormula (breakthrough);
    if (titleButtons != nullptr)
        titleButtons->showBreakthrough (isBreakthroughOn());
}

void MinuteView::btnContentClicked (const juce::String& indicator)
{
    showIndicator (indicator);
    refreshIndicatorTabs();                              // also the old choice, after a refusal
}

void MinuteView::refreshIndicatorTabs()
{
    if (indicatorTabs != nullptr)
        indicatorTabs->updateToggles ({ getSubIndicator() });
}

juce::String MinuteView::getSubIndicator() const { return subPanes.empty() ? juce::String() : subPanes.back()->getFormulaName(); }

void MinuteView::restoreIndicators()
{
    subPanes.clear();
    restoreArchive (defaults);
    if (subPanes.empty() && ! pricePane.compactLegend)
        addSubPane ("VOL");
}

void MinuteView::restoreArchive (const juce::var& otherwise)
{
    auto state = archiveName.isNotEmpty() && ! isLite ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (! state.isObject())
        state = otherwise;
    if (const auto* names = state["SubChart"].getArray())
        for (const auto& entry : *names)
            if (const auto name = findMinuteIndicator (entry.toString()); name.isNotEmpty() && name != breakthrough)
            {
                if (! isLite)
                    subPanes.clear();                    // a full chart has one pane: the last choice
                else if (getIndicatorRight (name) != IndicatorRight::usable)
                    continue;                            // small charts have no room for a notice
                addSubPane (name);
            }
    wantsBreakthrough = findMinuteIndicator (state["MainChart"].toString()) == breakthrough;
}

void MinuteView::saveArchive()
{
    if (isLite || archiveName.isEmpty())
        return;
    juce::Array<juce::var> names;
    for (const auto& pane : subPanes)
        names.add (pane->getFormulaName());
    juce::NamedValueSet state { { "SubChart", names } };
    if (wantsBreakthrough)
        state.set ("MainChart", breakthrough);
    CustomMgr::getInstance()->setValue (archiveName, makeObject (state));
}

//======================================================================================================================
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
            if (isIndicatorListed (name) && juce::String (name) != breakthrough)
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
    refreshMyStock();
}

void MinuteView::reloadData()
{
    data.reload();
    pricePane.reloadOverlays();
}

void MinuteView::refreshMyStock()
{
    if (const auto& isInGroup = getWatchLists().isInGroup; isInGroup && titleButtons != nullptr)
        titleButtons->showInWatchList (isInGroup (getStockCode(), GroupName (getMyStockGroupName())));
}

void MinuteView::commandArrived (const ComponentCommand& command)
{
    const auto code = command.getText ("Code");
    switch (command.getFunctionNo())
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
