#include "selection/indicators/IndicatorPage.h"

#include "QZ_Common/Activities.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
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
constexpr int usualDays = 10, longStartDays = 6;         // so many days without the signal, and it counts as new
const auto pageTitle = "特色指标选股"_s, longStart = "多头启动"_s, allShares = "qz_1_sec_8"_s;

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
    : BaseComponent (context), eventId (context.eventId), table (allIndicators()), historyButton ("历史表现"_s)
{
    indicators.onSelect = [this] (const juce::String& indicator)
    {
        callLater (*this, [this, indicator]              // once the list has marked it
        {
            if (isUsable (indicator))
                choose (indicator);
            indicators.mark (chosen);                    // an indicator that can't be used isn't marked either
        });
    };
    addChildComponent (indicators);

    explanation.show ({ .componentName = "WebBrowser", .groupName = pageTitle }, {},
                      [] (const PanelContext& inner) { return std::make_unique<Web_Component> (inner); });
    explanation.followsCommands = false;

    conditions.createRangeRow();
    conditions.createSTRow();
    conditions.onConfirm = [this] { request(); };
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
    historyButton.onClick = [this] { showPastResults ({ .indicator = chosen }, "历史表现"_s, historyTip); };
    addAndMakeVisible (historyButton);

    callbacks = list->follow (data);
}

CFormulaSelectStock::~CFormulaSelectStock() { leaveUsagePage(); }

void CFormulaSelectStock::leaveUsagePage()
{
    if (auto* records = QZBuriedMgr::getInstance(); records != nullptr && chosen.isNotEmpty())
    {
        records->setStockInfo ({ getStockCode(), getStockName() });
        records->leaveAllPages();
    }
}

void CFormulaSelectStock::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (const auto signal = readText (settings, "signalFormula"); signal.isNotEmpty())
        table = { { {}, { { readText (settings, "formulaId"), signal } } } };
    else
        indicators.setVisible (true);

    kept = getStateToRestore();
    callbacks.push_back (Function_Mgr::getInstance()->keepCallback ([this] { rightsChanged(); }));
    rightsChanged();

    if (readBool (settings, "shareButton") && eventId.isNotEmpty() && CUserMgr::getInstance()->getUserLevel() == trialLevel)
    {
        callbacks.push_back (QZEvent_Mgr::getInstance()->keepCallback ([this] (const juce::String& id, int state)
        {
            if (id == eventId)
                showActivityButton (state);
        }));
        showActivityButton (QZEvent_Mgr::getInstance()->getEventState (eventId));
    }
}

void CFormulaSelectStock::reloadData()
{
    BaseComponent::reloadData();
    if (chosen.isNotEmpty())
        data.reload();
}

juce::var CFormulaSelectStock::getPageState() const
{
    if (chosen.isEmpty())
        return kept;
    const auto& committed = conditions.getCommittedChoices();
    return makeObject ({ { "eventId", eventId }, { "curFormula", chosen }, { "isIncludeSt", committed.includeST }, { "isFundsTop", true },
                         { "range", committed.ranges }, { "List", list->getView().getListState() } });
}

//======================================================================================================================
bool CFormulaSelectStock::isUsable (const juce::String& indicator) const
{
    for (const auto& group : table)
        for (const auto& item : group.items)
            if (item.name == indicator)
                return item.formulaId.isEmpty() || Function_Mgr::getInstance()->checkPermission (item.formulaId) == FunctionRight::usable;
    return false;
}

// Rights may come after the page. The indicator on show stays while it may be used.
void CFormulaSelectStock::rightsChanged()
{
    std::vector<IndicatorGroup> listed;
    juce::String firstUsable;
    for (auto group : table)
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

    if (const auto wanted = readText (kept, "curFormula"); chosen.isEmpty() && isUsable (wanted))
        choose (wanted);
    else if (! isUsable (chosen) && firstUsable.isNotEmpty())
        choose (firstUsable);
    else if (chosen.isNotEmpty() && ! isUsable (chosen))
        chooseNothing();
    indicators.mark (chosen);
}

void CFormulaSelectStock::choose (const juce::String& indicator)
{
    leaveUsagePage();
    chosen = indicator;
    QZBuriedMgr::getInstance()->enterPage (chosen);

    SelectStockChoices choices { .ranges = readTexts (kept["range"]), .includeST = readBool (kept, "isIncludeSt") };
    if (choices.ranges.isEmpty())
        choices.ranges.add (allShares);
    conditions.setChoices (choices, true);

    historyButton.setEnabled (true);
    const bool isTrial = CUserMgr::getInstance()->getUserLevel() == trialLevel;
    static_cast<Web_Component*> (explanation.get())->setUrlTemplate ("#addr#/tszbComponent?tszbName=" + urlEncode (chosen)
                                                                     + "&pid=" + (isTrial ? "1" : "0") + "#newEachDay#");
    request();
    list->getView().restoreListState (kept["List"]);
    kept = juce::var();
}

// The right to the last usable indicator was withdrawn.
void CFormulaSelectStock::chooseNothing()
{
    kept = getPageState();
    leaveUsagePage();
    chosen.clear();
    data.forget();
    list->clearResults();
    historyButton.setEnabled (false);
}

void CFormulaSelectStock::request()
{
    if (chosen.isEmpty())
        return;
    auto choices = conditions.getChoices();
    if (choices.ranges.isEmpty())
    {
        choices.ranges = conditions.getCommittedChoices().ranges;
        conditions.setChoices (choices, false);
    }
    list->setServerOrder (true);                         // the server sends first what the main force buys most
    list->refreshList();
    data.request ({ .signal = chosen, .blocks = toStdStrings (choices.ranges), .withST = choices.includeST,
                    .days = chosen == longStart ? longStartDays : usualDays });
}

void CFormulaSelectStock::restoreDefault()
{
    conditions.setChoices ({ .ranges = { allShares } }, true);
    request();
}

//======================================================================================================================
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
            WebDialog::getInstance()->open (QZEvent_Mgr::getInstance()->getEventLink (eventId), { .width = 402, .height = 602 });
        };
        addChildComponent (*activityButton);
        resized();
    }
    if (activityButton != nullptr && (state == runningActivity || state == endedActivity))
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
    strip = area.removeFromTop (height).removeFromRight (historyWidth);
    historyButton.setBounds (strip.withSizeKeepingCentre (100, 40));
    area.removeFromTop (1);
    listPanel.setBounds (area);
    if (const auto picture = findPicture (activityPicture); activityButton != nullptr)
        activityButton->setBounds (area.getRight() - picture.getWidth() - 10, area.getBottom() - picture.getHeight() - 10,
                                   picture.getWidth(), picture.getHeight());
}

void CFormulaSelectStock::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    g.setColour (findColour (skin::window::background));
    g.fillRect (strip);
}
