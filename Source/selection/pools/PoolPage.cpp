#include "selection/pools/PoolPage.h"

#include "QZ_Common/Json.h"
#include "constants/Literals.h"
#include "constants/Tables.h"
#include "selection/pools/Introduction.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
using Conditions = PoolStyle::Conditions;
using Past = sharePools::StrategyPool;

constexpr PoolStyle styles[] =                           // the last four: strategy, has dates, names authors, past results
{
    { Pool::marginTrading, "融资策略", ListKind::marginTrading },
    { Pool::northbound, "北向优选", ListKind::northbound },
    { Pool::publicFunds, "公募持仓榜", ListKind::holdings },
    { Pool::privateFunds, "私募持仓榜", ListKind::holdings },
    { Pool::qfii, "QFII持仓榜", ListKind::holdings },
    { Pool::insurers, "保险持仓榜", ListKind::holdings },
    { Pool::socialSecurity, "社保养老持仓榜", ListKind::holdings },
    { Pool::choice, "精选", ListKind::choice, Conditions::none, "精选股池", false, true, Past::choice },
    { Pool::funds, "资金面", ListKind::funds, Conditions::signalAndFunds, "资金面", false, true },
    { Pool::technical, "技术面", ListKind::technical, Conditions::signalAndTechnique, "技术面", false, true },
    { Pool::research, "研报", ListKind::research, Conditions::signalAndOverlay, "", true, true, Past::research },
    { Pool::whiteHorse, "白马", ListKind::whiteHorse, Conditions::signalAndOverlay, "", false, false, Past::whiteHorse },
    { Pool::forecast, "预期", ListKind::forecast, Conditions::signalAndOverlay, "", false, false, Past::forecast },
    { Pool::basic, "基础池", ListKind::basic, Conditions::signalAndOverlay, "", false, false, Past::basic },
    { Pool::combined, "综合", ListKind::combined, Conditions::signalAndOverlay, "", false, false, Past::combined },
};

// Columns that show a member of the pool's record as it is.
constexpr std::pair<const char*, const char*> columnMembers[] =
{
    { "NetMarginTradingSellAmt", "netMarginTradingSellAmt" }, { "MarginTradingSellAmtRatio", "marginTradingSellAmtRatio" },
    { "NetMarginTradingSellAmt5", "netMarginTradingSellAmt5" }, { "NetMarginTradingSellAmt10", "netMarginTradingSellAmt10" },
    { "NetMarginTradingSellAmt20", "netMarginTradingSellAmt20" }, { "NetMarginTradingSellAmt30", "netMarginTradingSellAmt30" },
    { "HoldingAll", "endHeldNum" }, { "ZhanLiuTongBi%", "heldRatio" }, { "ZengJianGuShu", "inorderNum" },
    { "YuQiYingShou", "erevenue" }, { "YuQiJingLi", "enet" }, { "YuQiMeiGuShouYi", "eps" }, { "YuQiShiYingLv", "epe" },
    { "TouZiPingJi", "compreRatingCn" }, { "YanBaoBiaoTi", "research_title" },
};

constexpr int pastResultsWidth = 160;

// The strategies that have picked a share, as users read them. A share that three strategies agree on is 优选 instead. 基础 is told
// only if no other strategy has picked the share.
juce::StringArray getStrategyTags (int strategies)
{
    enum Strategy { research = 1, basic = 2, whiteHorse = 4, forecast = 8 };
    constexpr int preferred = research | whiteHorse | forecast;
    if ((strategies & preferred) == preferred)
        return { "优选"_s };

    juce::StringArray tags;
    if ((strategies & research) != 0)
        tags.add ("研报"_s);
    if ((strategies & whiteHorse) != 0)
        tags.add ("白马"_s);
    if ((strategies & forecast) != 0)
        tags.add ("预期"_s);
    if (strategies == basic)
        tags.add ("基础"_s);
    return tags;
}

std::string getShareCode (const juce::var& record) { return readText (record, "market_code").toStdString(); }

// The day of the research paper for which a share was picked. The server tells it in milliseconds.
Day getPaperDay (const juce::var& record) { return toDay (readInt64 (record, "research_create_timestamp") / 1000); }
}

const PoolStyle& findPoolStyle (Pool pool) { return *findRow (styles, &PoolStyle::pool, pool); }

//======================================================================================================================
PoolPage::PoolPage (const PanelContext& context, const PoolStyle& itsStyle) : BaseComponent (context), style (itsStyle)
{
    if (const juce::String strategy (style.strategy); strategy.isNotEmpty())
    {
        introduction = std::make_unique<CTeacherChoiceIntroduce> (style.strategy);
        addAndMakeVisible (*introduction);
    }
    if (style.conditions != Conditions::none)
        createConditions();

    listPanel.show ({ .componentName = getComponentName() + "List", .groupName = style.title }, {}, [this] (const PanelContext& inner)
    {
        return std::make_unique<CExtendSelectStockResult> (inner, style.listKind);
    });
    list = static_cast<CExtendSelectStockResult*> (listPanel.get());
    offerPastResults();
    auto& view = list->getShareList();
    view.getModel().valueProvider = [this] (const std::string& code, const std::string& key, quote_data::stUserDefineItem& item)
    {
        return provideValue (code, key, item);
    };
    view.codeColourHook = [this] (const juce::String& code, juce::Colour& colour)
    {
        const bool isBoughtByFunds = readInt (findRecord (code.toStdString()), "zjjmQc") > 0;
        if (isBoughtByFunds)
            colour = juce::Colour (0xffff802b);
    };
    view.doubleClickHook = [this] (const juce::String& code, const juce::String& key)
    {
        if (key != "YanBaoBiaoTi")                       // only the title of a research paper leads to a page of its own
            return false;
        if (const auto address = readText (findRecord (code.toStdString()), "research_pdf_pc"); address.isNotEmpty())
            WebDialog::getInstance()->showUrl (address);
        return true;
    };
}

PoolPage::~PoolPage() = default;

// The button for the past results of the pool: beside the conditions for 融资策略, otherwise in the head of the list.
void PoolPage::offerPastResults()
{
    if (style.listKind == ListKind::marginTrading)
    {
        pastResultsButton = std::make_unique<CHvButton> ("历史表现"_s);
        pastResultsButton->styleAsAction();
        pastResultsButton->setFont (makeYaHeiFont (20.0f));
        pastResultsButton->onClick = [] { openPastResults ({ .kind = ListKind::marginTrading }, "历史表现"_s); };
        addAndMakeVisible (*pastResultsButton);
    }
    else if (style.listKind == ListKind::northbound)
        list->offerPastResults ([] { return PastResultsSource { .kind = ListKind::northbound }; });
    else if (style.pastResults)
        list->offerPastResults ([this]
        {
            return PastResultsSource { .pool = style.pastResults,
                                       .conditions = conditions != nullptr ? conditions->getCommittedChoices().overlays
                                                                           : juce::StringArray() };
        });
}

// The rows of conditions over the list; which ones there are depends on the pool.
void PoolPage::createConditions()
{
    if (style.hasDates)
    {
        auto withDate = std::make_unique<CTargetSelectStockCondition>();
        datedConditions = withDate.get();
        datedConditions->onDateChanged = [this] { showShares (true); };
        conditions = std::move (withDate);
    }
    else
        conditions = std::make_unique<CSelectStockCondition>();

    if (style.conditions == Conditions::signalAndTechnique)
        conditions->setToggleCellWidth (185);
    conditions->createConditionRow (true);
    if (style.conditions == Conditions::signalAndOverlay)
    {
        conditions->createOverlayRow (true);
        conditions->setOverlayPerLine();
    }
    else if (style.conditions == Conditions::signalAndFunds)
        conditions->createOverlayRow (true, { { "快速增持"_s }, { "火速增持"_s }, { "极速增持"_s } });
    else if (style.conditions == Conditions::signalAndTechnique)
        conditions->createOverlayRow (false, { { "顺藤摸瓜"_s }, { "空中加油"_s } });
    if (style.listKind != ListKind::marginTrading)
        conditions->setRestoreText ("清空已选"_s);
    conditions->onConfirm = [this] { requestShares(); };
    conditions->onRestoreDefault = [this] { clearConditions(); };
    addAndMakeVisible (*conditions);
}

//======================================================================================================================
void PoolPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // One page serves all lists of what funds hold. The layout says by its title which of these lists is wanted.
    auto pool = style.pool;
    const auto* wantedList = findRow (styles, &PoolStyle::title, settings["realName"].toString());
    const bool isListOfHoldings = wantedList != nullptr && wantedList->listKind == ListKind::holdings;
    if (isListOfHoldings && style.listKind == ListKind::holdings)
    {
        holdingsTitle = wantedList->title;
        pool = wantedList->pool;
    }

    poolData = std::make_unique<PoolData> (pool);
    dataCallbacks.clear();
    dataCallbacks.push_back (poolData->changed.subscribe ([this] { showShares(); }));
    dataCallbacks.push_back (poolData->failed.subscribe ([this] { list->showFailure(); }));
    dataCallbacks.push_back (poolData->updateTimeChanged.subscribe ([this] { list->setUpdateTime (poolData->getUpdateTime()); }));
    restoreState();
    requestShares();
}

// Brings back the conditions and the place in the list with which the user has left the page.
void PoolPage::restoreState()
{
    const auto state = getStateToRestore();
    const bool isOfThisList = readText (state, "name") == holdingsTitle;
    if (! state.isObject() || ! isOfThisList)
        return;

    list->getShareList().restoreListState (state["List"]);
    if (conditions == nullptr)
        return;

    SelectStockChoices choices;
    if (const auto signal = readText (state, "formula"); signal.isNotEmpty())
        choices.signals.add (signal);
    choices.overlays = readTexts (state["overlay"]);
    conditions->setCommittedChoices (choices);
    if (datedConditions != nullptr)
        datedConditions->setDate (toDay (readText (state, "reportDate")));
}

juce::var PoolPage::getPageState() const
{
    juce::NamedValueSet state { { "List", list->getShareList().getListState() } };
    if (conditions != nullptr)
    {
        state.set ("formula", conditions->getCommittedCondition());
        state.set ("overlay", conditions->getCommittedChoices().overlays);
    }
    if (holdingsTitle.isNotEmpty())
        state.set ("name", holdingsTitle);
    if (datedConditions != nullptr)
        state.set ("reportDate", toText (datedConditions->getDate()));
    return makeObject (state);
}

void PoolPage::reloadData()
{
    BaseComponent::reloadData();
    if (poolData != nullptr)
        poolData->reload();
}

void PoolPage::showWarmPrompt (std::function<void()> onClick)
{
    // For strategies with named authors, the notice leads to them.
    list->showWarmPrompt (style.namesAuthors ? showTeacherInfoDialog : std::move (onClick));
}

//======================================================================================================================
// Asks for the shares of the pool that meet the chosen conditions.
void PoolPage::requestShares()
{
    const auto choices = conditions != nullptr ? conditions->getChoices() : SelectStockChoices();
    const juce::String signal = choices.signals[0];      // at most one can be chosen; empty: none is
    list->refreshList();
    poolData->request ({ .signal = signal, .conditions = choices.overlays });
}

// 清空已选: after a question, no condition and no date is chosen.
void PoolPage::clearConditions()
{
    const bool isDateChosen = ! getChosenDate().is_not_a_date();
    const bool isNothingChosen = conditions->getChoices() == SelectStockChoices() && ! isDateChosen;
    if (isNothingChosen)
        return;
    const SafePointer self (this);
    if (! confirmClearing() || self == nullptr)
        return;
    conditions->setCommittedChoices ({});
    if (datedConditions != nullptr)
        datedConditions->setDate ({});
    requestShares();
}

// No day: the user has chosen none, or the pool has no dates.
Day PoolPage::getChosenDate() const { return datedConditions != nullptr ? datedConditions->getDate() : Day(); }

// What the server tells about a share of the pool: its newest record, or the one of the day that the user has chosen. Void: there is none.
juce::var PoolPage::findRecord (const std::string& code) const
{
    if (poolData == nullptr)
        return {};
    const auto day = getChosenDate();
    if (day.is_not_a_date())
        return poolData->getItem (code);
    for (const auto& item : poolData->getItems())
        if (getShareCode (item) == code && getPaperDay (item) == day)
            return item;
    return {};
}

// Lists the shares of the pool. If the user has chosen a day, only shares with a record of that day are listed.
void PoolPage::showShares (bool fromTop)
{
    auto codes = poolData->getCodes();
    if (datedConditions != nullptr)
    {
        std::set<Day> daysWithRecords;
        for (const auto& item : poolData->getItems())
            daysWithRecords.insert (getPaperDay (item));
        datedConditions->setAllowedDays (daysWithRecords);

        const auto hasNoRecordThatDay = [this] (const std::string& code) { return findRecord (code).isVoid(); };
        if (! getChosenDate().is_not_a_date())
            std::erase_if (codes, hasNoRecordThatDay);
    }

    list->showStocks (codes, fromTop);
    list->setUpdateTime (poolData->getUpdateTime());
}

// The cell of a column that only this pool has. False: the column has nothing to show for the share.
bool PoolPage::provideValue (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item) const
{
    const auto record = findRecord (code);
    if (record.isVoid())
        return false;
    item.tag = 0;                                        // texts; 1 would be a tick
    if (columnKey == "LeiXing")
        for (const auto& tag : getStrategyTags (readInt (record, "flag")))
            item.texts.push_back (tag);
    else if (columnKey == "YanBaoRiQi")
    {
        item.texts.push_back (toText (getPaperDay (record)));
        item.sortValue = readDouble (record, "research_create_timestamp");       // so that the newest comes first also within a day
    }
    else
        for (const auto& [column, member] : columnMembers)
            if (columnKey == column)
                item.texts.push_back (readText (record, member));
    return ! item.texts.empty();
}

//======================================================================================================================
void PoolPage::resized()
{
    auto area = getLocalBounds();
    if (introduction != nullptr)
    {
        introduction->setBounds (area.removeFromTop (CTeacherChoiceIntroduce::height));
        area.removeFromTop (1);
    }
    if (conditions != nullptr)
    {
        int conditionsWidth = area.getWidth();
        if (pastResultsButton != nullptr)
        {
            conditionsWidth -= pastResultsWidth;
            pastResultsButton->setBounds (area.getX() + conditionsWidth + 20, area.getY() + 18, 100, 28);
        }
        const int conditionsHeight = conditions->setBoundsForWidth (area.getX(), area.getY(), conditionsWidth);
        area.removeFromTop (conditionsHeight + 1);
    }
    listPanel.setBounds (area);
}

void PoolPage::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    if (pastResultsButton != nullptr)
    {
        const auto areaOfButton = conditions->getBounds().withX (conditions->getRight()).withWidth (pastResultsWidth);
        g.setColour (findColour (skin::window::background));
        g.fillRect (areaOfButton);
    }
}
