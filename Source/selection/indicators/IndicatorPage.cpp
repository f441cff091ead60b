#include "selection/indicators/IndicatorPage.h"

#include "QZ_Common/Activities.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "constants/AccountLevels.h"
#include "constants/Blocks.h"
#include "selection/PastResults.h"
#include "web/WebPanel.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int listWidth = 140, explanationHeight = 130, historyWidth = 180, lineWidth = 1, promotionPicture = 80;
const auto pageTitle = "特色指标选股"_s;
const juce::String wholeMarket (AllSharesBlock);

IndicatorItem readSingleIndicator (const juce::var& page) { return { page.getProperty ("formulaId", "0"), readText (page, "signalFormula") }; }
bool hasPromotionButton (const juce::var& settings) { return readBool (settings, "shareButton"); }
bool isTrialUser() { return CUserMgr::getInstance()->getUserLevel() == account_levels::trial; }

// The indicators, grouped by the state of the market in which they help. Each has the code of the right that the user needs for it.
std::vector<IndicatorGroup> getAllIndicators()
{
    return { { "上涨状态"_s, { { "20040", "放量上攻"_s }, { "20041", "趋势共振"_s } } },
             { "震荡状态"_s, { { "20042", "震荡突破"_s }, { "20043", "探底回升"_s } } },
             { "下跌状态"_s, { { "20044", "趋势反转"_s }, { "20045", "背离反弹"_s } } } };
}

// Reads the conditions that the user had confirmed when he left the page. At first, shares of the whole market are listed.
SelectStockChoices readConditions (const juce::var& pageState)
{
    SelectStockChoices choices { .ranges = readTexts (pageState["range"]), .includeST = readBool (pageState, "isIncludeSt") };
    if (choices.ranges.isEmpty())
        choices.ranges.add (wholeMarket);
    return choices;
}

// An indicator shows a new signal if it showed none on so many days before.
int getDaysBeforeNewSignal (const juce::String& indicator) { return indicator == "多头启动"_s ? 6 : 10; }

const auto historyTip = "1、盘中展示昨日收盘股票，昨日收盘股票的区间涨幅和振幅信息会在当日收盘后更新；\n2、进入历史表现的股票均为当前股池收盘的股票再经过塔恩特殊算法计算进入当前历史表现。"_s;
}

// Creates the page for indicators, which give a signal when the price of a share moves in a certain way. The page
// explains an indicator, and lists the shares that show its signal.
CFormulaSelectStock::CFormulaSelectStock (const PanelContext& context)
    : BaseComponent (context), eventId (context.eventId), indicatorGroups (getAllIndicators()), historyButton ("历史表现"_s)
{
    // The user chooses an indicator from a list. chooseIndicator() can change the selection in this list, so it is
    // called only after the list has dealt with the click.
    indicatorList.onSelect = [this] (const juce::String& indicator) { callLater (*this, [this, indicator] { chooseIndicator (indicator); }); };

    // The list of indicators is still hidden. It stays so if the page is about a single indicator.
    addChildComponent (indicatorList);

    createExplanation();
    createConditions();

    // A second list shows the shares whenever the server sends them.
    results = showListIn (listPanel, { .componentName = getComponentName() + "List", .pageTitle = pageTitle }, ListKind::featureIndicator);
    subscriptions = results->subscribeTo (sharesFromServer);
    createButtons();
}

// Creates the small web page that explains the chosen indicator. showExplanation() later gives it an address.
void CFormulaSelectStock::createExplanation()
{
    const juce::var noSettings;
    const auto makeWebPage = [] (const PanelContext& context) { return std::make_unique<Web_Component> (context); };
    explanation.show ({ .componentName = "WebBrowser", .pageTitle = pageTitle }, noSettings, makeWebPage);

    // When the user selects a share, other panels show that share. The explanation stays as it is.
    explanation.followsOtherPanels = false;
}

// Creates the conditions for the shares that the page lists: the part of the market (range) to which they belong, and
// whether they may be ST shares. ST stands for special treatment: the exchange warns of these companies.
void CFormulaSelectStock::createConditions()
{
    conditions.createRangeRow();
    conditions.createSTRow();
    conditions.onConfirm = [this] { requestShares(); };
    conditions.onRestoreDefault = [this]
    {
        conditions.setCommittedChoices ({ .ranges = { wholeMarket } });
        requestShares();
    };
    addAndMakeVisible (conditions);
}

void CFormulaSelectStock::createButtons()
{
    historyButton.styleAsAction();
    historyButton.setFont (makeYaHeiFont (20.0f));
    historyButton.setEnabled (false);
    historyButton.onClick = [this] { showPastResults ({ .indicator = shownIndicator }, "历史表现"_s, historyTip); };
    addAndMakeVisible (historyButton);

    promotionButton.onClick = [this]
    {
        WebDialog::getInstance()->open (Activities::getInstance()->getEventLink (eventId), { .width = 402, .height = 602 });
    };
    addChildComponent (promotionButton);
}

CFormulaSelectStock::~CFormulaSelectStock() { leaveUsagePage(); }

// The user leaves the page, or goes on to another indicator, a rule that finds shares. The usage statistics learn that
// his visit is over, and which share he looked at last.
void CFormulaSelectStock::leaveUsagePage()
{
    // When the program ends, the records may be gone before the page.
    auto* records = UsageRecords::getInstance();
    if (records == nullptr || shownIndicator.isEmpty())
        return;
    records->recordStockOnShow ({ getStockCode(), getStockName() });
    records->endAllVisits();
}

// Fills the page when it opens. It offers several indicators, which give a signal when the price of a share moves in a
// certain way, or only the one that its settings name.
void CFormulaSelectStock::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // So far, indicatorGroups contains all indicators.
    const auto singleIndicator = readSingleIndicator (settings);
    indicatorList.setVisible (singleIndicator.name.isEmpty());
    if (singleIndicator.name.isNotEmpty())
        indicatorGroups = { IndicatorGroup { .items = { singleIndicator } } };

    // From this, offerIndicators() reads which indicator the user saw last.
    stateOfLastVisit = getStateToRestore();

    // The user's rights decide which indicators are offered, and can change later.
    subscriptions.push_back (Function_Mgr::getInstance()->subscribeToNewRights ([this] { offerIndicators(); }));
    offerIndicators();

    if (hasPromotionButton (settings))
        offerPromotionToTrialUsers();
}

// Shows trial users a button for a current promotion.
void CFormulaSelectStock::offerPromotionToTrialUsers()
{
    if (eventId.isEmpty() || ! isTrialUser())
        return;
    subscriptions.push_back (Activities::getInstance()->subscribeToChanges ([this] (const juce::String&, int) { showOrHidePromotion(); }));
    showOrHidePromotion();
}

void CFormulaSelectStock::reloadData()
{
    BaseComponent::reloadData();
    if (shownIndicator.isNotEmpty())
        sharesFromServer.reload();
}

// Returns what the page needs to look the same on the user's next visit: the indicator by which it finds shares, the
// conditions that the shares must fulfil, and the state of their list.
juce::var CFormulaSelectStock::getPageState() const
{
    // If the page shows no indicator, because the user has no right to any, the state from before is kept.
    if (shownIndicator.isEmpty())
        return stateOfLastVisit;

    // "isIncludeSt" tells whether ST shares are listed, too, of which the exchange warns. Nothing reads "isFundsTop".
    const auto& confirmed = conditions.getCommittedChoices();
    return makeObject ({ { "eventId", eventId }, { "curFormula", shownIndicator }, { "isIncludeSt", confirmed.includeST }, { "isFundsTop", true },
                         { "range", confirmed.ranges }, { "List", results->getShareList().getListState() } });
}

// Lists the indicators, and shows one that the user may use.
void CFormulaSelectStock::offerIndicators()
{
    indicatorList.setTable (findListedIndicators());
    if (! isUsable (shownIndicator))
        showUsableIndicator();
    indicatorList.mark (shownIndicator);
}

// The indicators that the user may see.
std::vector<IndicatorGroup> CFormulaSelectStock::findListedIndicators() const
{
    auto groups = indicatorGroups;
    for (auto& group : groups)
        std::erase_if (group.items, [] (const IndicatorItem& indicator)
        {
            return Function_Mgr::getInstance()->checkPermission (indicator.neededRight) == FunctionRight::notListed;
        });
    std::erase_if (groups, [] (const IndicatorGroup& group) { return group.items.empty(); });
    return groups;
}

bool CFormulaSelectStock::isUsable (const juce::String& indicator) const
{
    for (const auto& group : indicatorGroups)
        for (const auto& item : group.items)
            if (item.name == indicator)
                return Function_Mgr::getInstance()->checkPermission (item.neededRight) == FunctionRight::usable;
    return false;
}

// Shows the indicator of the user's last visit, or else the first that he may use.
void CFormulaSelectStock::showUsableIndicator()
{
    const auto indicatorOfLastVisit = readText (stateOfLastVisit, "curFormula");
    if (isUsable (indicatorOfLastVisit))
        return showIndicator (indicatorOfLastVisit);

    for (const auto& group : indicatorGroups)
        for (const auto& indicator : group.items)
            if (isUsable (indicator.name))
                return showIndicator (indicator.name);

    if (shownIndicator.isNotEmpty())
        showNoIndicator();
}

// Shows the indicator that the user has clicked, if he may use it.
void CFormulaSelectStock::chooseIndicator (const juce::String& indicator)
{
    if (isUsable (indicator))
        showIndicator (indicator);
    indicatorList.mark (shownIndicator);
}

// Shows an indicator, which is a rule that finds shares to buy: an explanation, and the shares that it has found.
void CFormulaSelectStock::showIndicator (const juce::String& indicator)
{
    // The usage statistics count each indicator as a page of its own.
    leaveUsagePage();
    shownIndicator = indicator;
    UsageRecords::getInstance()->enterPage (shownIndicator);
    showExplanation();

    // Now there is an indicator whose past results this button can show.
    historyButton.setEnabled (true);

    // The first indicator gets the conditions that the user chose on his last visit. They are forgotten at once, so all
    // others get the usual ones.
    listShares (std::exchange (stateOfLastVisit, {}));
}

// Lists the shares that the chosen indicator has found. An indicator is a rule that finds shares to buy. `lastVisit`
// has the conditions and the order in which the user left the list. If `lastVisit` is empty, the usual ones are taken.
void CFormulaSelectStock::listShares (const juce::var& lastVisit)
{
    conditions.setCommittedChoices (readConditions (lastVisit));
    requestShares();

    // This comes last, because requestShares() gives the list its usual order.
    results->getShareList().restoreListState (lastVisit["List"]);
}

void CFormulaSelectStock::showExplanation()
{
    const auto address = "#addr#/tszbComponent?tszbName=" + urlEncode (shownIndicator) + "&pid=" + (isTrialUser() ? "1" : "0") + "#newEachDay#";
    static_cast<Web_Component*> (explanation.get())->setUrlTemplate (address);
}

// Empties the page when the user may no longer use any indicator.
void CFormulaSelectStock::showNoIndicator()
{
    stateOfLastVisit = getPageState();
    leaveUsagePage();
    shownIndicator.clear();
    sharesFromServer.cancelRequest();
    results->clearResults();
    historyButton.setEnabled (false);
}

// Asks the server for the shares to list: those whose prices show the signal of the chosen indicator today, but didn't
// show it on the days before.
void CFormulaSelectStock::requestShares()
{
    // The user may have no right to any indicator.
    if (shownIndicator.isEmpty())
        return;

    // If the user has chosen no part of the market to search, his last choice counts.
    const auto choices = conditions.completeChoices();

    // The list keeps the order in which the server sends the shares. refreshList() empties it until they arrive.
    results->keepServerOrder (true);
    results->refreshList();

    // ST: whether the user also wants shares that the exchange warns of.
    sharesFromServer.request ({ .signal = shownIndicator, .blocks = toStdStrings (choices.ranges), .includesST = choices.includeST,
                                .daysWithoutSignal = getDaysBeforeNewSignal (shownIndicator) });
}

// Shows a picture while a promotion for trial users runs. A click on the picture opens the promotion.
void CFormulaSelectStock::showOrHidePromotion()
{
    enum { running = 2, ended = 3 };
    const int state = Activities::getInstance()->getEventState (eventId);
    if (state == running)
    {
        constexpr bool takesSizeOfPicture = true, scalesPicture = true, keepsProportions = false;
        constexpr float opaque = 1.0f;
        const auto picture = findPicture (promotionPicture);
        const juce::Colour noShade, shade = juce::Colours::black.withAlpha (0.1f);
        promotionButton.setImages (takesSizeOfPicture, scalesPicture, keepsProportions,
                                   picture, opaque, noShade, picture, opaque, shade, picture, opaque, shade);
        promotionButton.setVisible (true);
        resized();
    }
    else if (state == ended)
        promotionButton.setVisible (false);
}

void CFormulaSelectStock::resized()
{
    auto area = getLocalBounds();
    if (indicatorList.isVisible())
        indicatorList.setBounds (area.removeFromLeft (listWidth));
    explanation.setBounds (area.removeFromTop (explanationHeight));
    area.removeFromTop (lineWidth);

    const int conditionsHeight = conditions.setBoundsForWidth (area.getX(), area.getY(), area.getWidth() - historyWidth);
    const auto areaBesideConditions = area.removeFromTop (conditionsHeight).removeFromRight (historyWidth);
    historyButton.setBounds (areaBesideConditions.withSizeKeepingCentre (100, 40));
    area.removeFromTop (lineWidth);
    listPanel.setBounds (area);

    const auto cornerOfList = area.reduced (10).getBottomRight();
    promotionButton.setTopLeftPosition (cornerOfList - juce::Point (promotionButton.getWidth(), promotionButton.getHeight()));
}

void CFormulaSelectStock::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    const auto stripOfConditionsAndButton = conditions.getBounds().withRight (getWidth());
    g.setColour (findColour (skin::window::background));
    g.fillRect (stripOfConditionsAndButton);
}
