#include "selection/indicators/IndicatorPage.h"

#include "QZ_Common/Activities.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "constants/Blocks.h"
#include "selection/PastResults.h"
#include "web/WebPanel.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int listWidth = 140, explanationHeight = 130, historyWidth = 180, activityPicture = 80;
constexpr int runningActivity = 2, endedActivity = 3, trialLevel = 4;
constexpr int usualDays = 10, bullStartDays = 6;         // so many days without the signal, and it counts as new
const auto pageTitle = "特色指标选股"_s, bullStart = "多头启动"_s;
const juce::String wholeMarket (AllSharesBlock);

// The indicators, grouped by the state of the market in which they help. Each has the number of the right to use it.
const std::vector<IndicatorGroup>& allIndicators()
{
    static const std::vector<IndicatorGroup> groups { { "上涨状态"_s, { { "20040", "放量上攻"_s }, { "20041", "趋势共振"_s } } },
                                                      { "震荡状态"_s, { { "20042", "震荡突破"_s }, { "20043", "探底回升"_s } } },
                                                      { "下跌状态"_s, { { "20044", "趋势反转"_s }, { "20045", "背离反弹"_s } } } };
    return groups;
}

const auto historyTip = "1、盘中展示昨日收盘股票，昨日收盘股票的区间涨幅和振幅信息会在当日收盘后更新；\n2、进入历史表现的股票均为当前股池收盘的股票再经过塔恩特殊算法计算进入当前历史表现。"_s;
}

CFormulaSelectStock::CFormulaSelectStock (const PanelContext& context)
    : BaseComponent (context), eventId (context.eventId), indicatorGroups (allIndicators()), historyButton ("历史表现"_s)
{
    indicators.onSelect = [this] (const juce::String& indicator)
    {
        callLater (*this, [this, indicator]              // once the list has marked it
        {
            if (isUsable (indicator))
                showIndicator (indicator);
            indicators.mark (shownIndicator);            // an indicator that can't be used isn't marked either
        });
    };
    addChildComponent (indicators);

    explanation.show ({ .componentName = "WebBrowser", .groupName = pageTitle }, {},
                      [] (const PanelContext& inner) { return std::make_unique<Web_Component> (inner); });
    explanation.followsCommands = false;

    conditions.createRangeRow();
    conditions.createSTRow();
    conditions.onConfirm = [this] { requestShares(); };
    conditions.onRestoreDefault = [this] { restoreDefault(); };
    addAndMakeVisible (conditions);

    listPanel.show ({ .componentName = getComponentName() + "List", .groupName = pageTitle }, {}, [] (const PanelContext& inner)
    {
        return std::make_unique<CSelectStockResult> (inner, ListKind::featureIndicator);
    });
    list = static_cast<CSelectStockResult*> (listPanel.get());

    historyButton.styleAsAction();
    historyButton.setFont (makeYaHeiFont (20.0f));
    historyButton.setEnabled (false);
    historyButton.onClick = [this] { showPastResults ({ .indicator = shownIndicator }, "历史表现"_s, historyTip); };
    addAndMakeVisible (historyButton);

    callbacks = list->subscribeTo (shares);
}

CFormulaSelectStock::~CFormulaSelectStock() { leaveUsagePage(); }

// Ends the record of how long the user has looked at the indicator on show.
void CFormulaSelectStock::leaveUsagePage()
{
    if (auto* records = UsageRecords::getInstance(); records != nullptr && shownIndicator.isNotEmpty())
    {
        records->recordStockOnShow ({ getStockCode(), getStockName() });
        records->leaveAllPages();
    }
}

void CFormulaSelectStock::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // A page for a single indicator has no list to choose from.
    const IndicatorItem onlyIndicator { .formulaId = readText (settings, "formulaId"), .name = readText (settings, "signalFormula") };
    if (onlyIndicator.name.isNotEmpty())
        indicatorGroups = { IndicatorGroup { .items = { onlyIndicator } } };
    else
        indicators.setVisible (true);

    stateToRestore = getStateToRestore();
    callbacks.push_back (Function_Mgr::getInstance()->subscribeToNewRights ([this] { offerUsableIndicators(); }));
    offerUsableIndicators();

    const bool isTrial = CUserMgr::getInstance()->getUserLevel() == trialLevel;
    if (readBool (settings, "shareButton") && eventId.isNotEmpty() && isTrial)
    {
        callbacks.push_back (Activities::getInstance()->subscribeToChanges ([this] (const juce::String& id, int state)
        {
            if (id == eventId)
                showActivityButton (state);
        }));
        showActivityButton (Activities::getInstance()->getEventState (eventId));
    }
}

void CFormulaSelectStock::reloadData()
{
    BaseComponent::reloadData();
    if (shownIndicator.isNotEmpty())
        shares.reload();
}

juce::var CFormulaSelectStock::getPageState() const
{
    if (shownIndicator.isEmpty())
        return stateToRestore;
    const auto& committed = conditions.getCommittedChoices();
    constexpr bool isFundsTop = true;                    // the list always begins with what the main force buys most
    return makeObject ({ { "eventId", eventId }, { "curFormula", shownIndicator },
                         { "isIncludeSt", committed.includeST }, { "isFundsTop", isFundsTop },
                         { "range", committed.ranges }, { "List", list->getShareList().getListState() } });
}

//======================================================================================================================
bool CFormulaSelectStock::isUsable (const juce::String& indicator) const
{
    for (const auto& group : indicatorGroups)
        for (const auto& item : group.items)
            if (item.name == indicator)
                return item.formulaId.isEmpty() || Function_Mgr::getInstance()->checkPermission (item.formulaId) == FunctionRight::usable;
    return false;
}

// Lists the indicators that the user's rights allow, when the page is opened and when his rights have changed. The indicator on show
// stays while he may use it. Otherwise the indicator of his last visit is shown, or the first that he may use.
void CFormulaSelectStock::offerUsableIndicators()
{
    std::vector<IndicatorGroup> listed;
    juce::String firstUsable;
    for (auto group : indicatorGroups)
    {
        std::erase_if (group.items, [] (const IndicatorItem& item)
        {
            return item.formulaId.isNotEmpty()
                   && Function_Mgr::getInstance()->checkPermission (item.formulaId) == FunctionRight::notListed;
        });
        for (const auto& item : group.items)
            if (firstUsable.isEmpty() && isUsable (item.name))
                firstUsable = item.name;
        if (! group.items.empty())
            listed.push_back (group);
    }
    indicators.setTable (listed);

    if (! isUsable (shownIndicator))
    {
        const auto indicatorOfLastVisit = readText (stateToRestore, "curFormula");
        if (shownIndicator.isEmpty() && isUsable (indicatorOfLastVisit))
            showIndicator (indicatorOfLastVisit);
        else if (firstUsable.isNotEmpty())
            showIndicator (firstUsable);
        else if (shownIndicator.isNotEmpty())
            showNoIndicator();
    }
    indicators.mark (shownIndicator);
}

// Shows what an indicator means and the shares with its signal. The first indicator gets the conditions of the last visit.
void CFormulaSelectStock::showIndicator (const juce::String& indicator)
{
    leaveUsagePage();
    shownIndicator = indicator;
    UsageRecords::getInstance()->enterPage (shownIndicator);

    SelectStockChoices choices { .ranges = readTexts (stateToRestore["range"]), .includeST = readBool (stateToRestore, "isIncludeSt") };
    if (choices.ranges.isEmpty())
        choices.ranges.add (wholeMarket);
    conditions.setCommittedChoices (choices);

    historyButton.setEnabled (true);
    const bool isTrial = CUserMgr::getInstance()->getUserLevel() == trialLevel;
    const auto address = "#addr#/tszbComponent?tszbName=" + urlEncode (shownIndicator) + "&pid=" + (isTrial ? "1" : "0");
    static_cast<Web_Component*> (explanation.get())->setUrlTemplate (address + "#newEachDay#");       // the mark: it loads again each day

    requestShares();
    list->getShareList().restoreListState (stateToRestore["List"]);
    stateToRestore = juce::var();
}

// The user has lost the right to the last indicator: the page is empty, and keeps its conditions until he may use an indicator again.
void CFormulaSelectStock::showNoIndicator()
{
    stateToRestore = getPageState();
    leaveUsagePage();
    shownIndicator.clear();
    shares.cancelRequest();
    list->clearResults();
    historyButton.setEnabled (false);
}

// Asks for the shares with a new signal of the indicator. If the user has chosen no range, the last confirmed one is used and marked.
void CFormulaSelectStock::requestShares()
{
    if (shownIndicator.isEmpty())
        return;

    auto choices = conditions.getChoices();
    if (choices.ranges.isEmpty())
    {
        choices.ranges = conditions.getCommittedChoices().ranges;
        conditions.setChoices (choices);
    }

    const int daysWithoutSignal = shownIndicator == bullStart ? bullStartDays : usualDays;
    list->keepServerOrder (true);                        // the server sends first what the main force buys most
    list->refreshList();
    shares.request ({ .signal = shownIndicator, .blocks = toStdStrings (choices.ranges), .includesST = choices.includeST,
                      .daysWithoutSignal = daysWithoutSignal });
}

void CFormulaSelectStock::restoreDefault()
{
    conditions.setCommittedChoices ({ .ranges = { wholeMarket } });
    requestShares();
}

//======================================================================================================================
// The button that opens an activity for trial users shows while the activity runs.
void CFormulaSelectStock::showActivityButton (int state)
{
    if (state == runningActivity && activityButton == nullptr)
    {
        activityButton = std::make_unique<juce::ImageButton>();
        const auto picture = findPicture (activityPicture);
        const auto over = juce::Colours::black.withAlpha (0.1f);
        activityButton->setImages (false, true, false, picture, 1.0f, {}, picture, 1.0f, over, picture, 1.0f, over);
        activityButton->onClick = [this]
        {
            WebDialog::getInstance()->open (Activities::getInstance()->getEventLink (eventId), { .width = 402, .height = 602 });
        };
        addChildComponent (*activityButton);
        resized();
    }

    const bool isStateKnown = state == runningActivity || state == endedActivity;
    if (activityButton != nullptr && isStateKnown)
        activityButton->setVisible (state == runningActivity);
}

void CFormulaSelectStock::resized()
{
    auto area = getLocalBounds();
    if (indicators.isVisible())
        indicators.setBounds (area.removeFromLeft (listWidth));
    explanation.setBounds (area.removeFromTop (explanationHeight));
    area.removeFromTop (1);

    const int height = conditions.setBoundsForWidth (area.getX(), area.getY(), area.getWidth() - historyWidth);
    areaOfHistoryButton = area.removeFromTop (height).removeFromRight (historyWidth);
    historyButton.setBounds (areaOfHistoryButton.withSizeKeepingCentre (100, 40));
    area.removeFromTop (1);
    listPanel.setBounds (area);
    if (activityButton != nullptr)                       // in the bottom right corner, over the list
    {
        const auto picture = findPicture (activityPicture);
        activityButton->setBounds (area.getRight() - picture.getWidth() - 10, area.getBottom() - picture.getHeight() - 10,
                                   picture.getWidth(), picture.getHeight());
    }
}

void CFormulaSelectStock::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    g.setColour (findColour (skin::window::background));
    g.fillRect (areaOfHistoryButton);
}
