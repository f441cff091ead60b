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
using sharePools::StrategyPool;

constexpr PoolStyle styles[] =                           // the last four: strategy, has dates, has teachers, strategy pool
{
    { Pool::marginTrading, "融资策略", ListKind::marginTrading },
    { Pool::northbound, "北向优选", ListKind::northbound },
    { Pool::publicFunds, "公募持仓榜", ListKind::holdings },
    { Pool::privateFunds, "私募持仓榜", ListKind::holdings },
    { Pool::qfii, "QFII持仓榜", ListKind::holdings },
    { Pool::insurers, "保险持仓榜", ListKind::holdings },
    { Pool::socialSecurity, "社保养老持仓榜", ListKind::holdings },
    { Pool::choice, "精选", ListKind::choice, Conditions::none, "精选股池", false, true, StrategyPool::choice },
    { Pool::funds, "资金面", ListKind::funds, Conditions::signalAndFunds, "资金面", false, true },
    { Pool::technical, "技术面", ListKind::technical, Conditions::signalAndTechnique, "技术面", false, true },
    { Pool::research, "研报", ListKind::research, Conditions::signalAndUsual, "", true, true, StrategyPool::research },
    { Pool::whiteHorse, "白马", ListKind::whiteHorse, Conditions::signalAndUsual, "", false, false, StrategyPool::whiteHorse },
    { Pool::forecast, "预期", ListKind::forecast, Conditions::signalAndUsual, "", false, false, StrategyPool::forecast },
    { Pool::basic, "基础池", ListKind::basic, Conditions::signalAndUsual, "", false, false, StrategyPool::basic },
    { Pool::combined, "综合", ListKind::combined, Conditions::signalAndUsual, "", false, false, StrategyPool::combined },
};

constexpr const char *strategiesColumn = "LeiXing", *paperDateColumn = "YanBaoRiQi", *paperTitleColumn = "YanBaoBiaoTi";

// Columns that show a member of the pool's record as it is.
struct PlainColumn { const char *key, *member; };
constexpr PlainColumn plainColumns[] =
{
    { "NetMarginTradingSellAmt", "netMarginTradingSellAmt" }, { "MarginTradingSellAmtRatio", "marginTradingSellAmtRatio" },
    { "NetMarginTradingSellAmt5", "netMarginTradingSellAmt5" }, { "NetMarginTradingSellAmt10", "netMarginTradingSellAmt10" },
    { "NetMarginTradingSellAmt20", "netMarginTradingSellAmt20" }, { "NetMarginTradingSellAmt30", "netMarginTradingSellAmt30" },
    { "HoldingAll", "endHeldNum" }, { "ZhanLiuTongBi%", "heldRatio" }, { "ZengJianGuShu", "inorderNum" },
    { "YuQiYingShou", "erevenue" }, { "YuQiJingLi", "enet" }, { "YuQiMeiGuShouYi", "eps" }, { "YuQiShiYingLv", "epe" },
    { "TouZiPingJi", "compreRatingCn" }, { paperTitleColumn, "research_title" },
};

constexpr int pastResultsWidth = 160, lineWidth = 1;
constexpr bool fromTop = true;
const juce::Colour orange (0xffff802b);

// Finds a list of the shares that funds hold, by its title. Null: there is none.
const PoolStyle* findFundList (const juce::String& title)
{
    const auto* found = findRow (styles, &PoolStyle::title, title);
    return found != nullptr && found->listKind == ListKind::holdings ? found : nullptr;
}

// The names that the list shows for the strategies that have picked a share. 基础 is shown only if no other strategy has picked it.
std::vector<juce::String> getStrategyNames (int strategies)
{
    enum Strategy { research = 1, basic = 2, whiteHorse = 4, forecast = 8 };
    constexpr int preferred = research | whiteHorse | forecast;
    if ((strategies & preferred) == preferred)
        return { "优选"_s };
    if (strategies == basic)
        return { "基础"_s };

    std::vector<juce::String> names;
    if ((strategies & research) != 0)
        names.push_back ("研报"_s);
    if ((strategies & whiteHorse) != 0)
        names.push_back ("白马"_s);
    if ((strategies & forecast) != 0)
        names.push_back ("预期"_s);
    return names;
}

// The day of the research paper for which a share was picked. The server tells it in milliseconds.
Day getPaperDay (const juce::var& record) { return toDay (readInt64 (record, "research_create_timestamp") / 1000); }

// The days on which research papers were published, for the user to choose one.
std::set<Day> getDaysOfResearchPapers (const std::vector<juce::var>& records)
{
    std::set<Day> days;
    for (const auto& record : records)
        days.insert (getPaperDay (record));
    return days;
}
}

const PoolStyle& findPoolStyle (Pool pool) { return *findRow (styles, &PoolStyle::pool, pool); }

// Creates a page that lists the shares of one pool.
PoolPage::PoolPage (const PanelContext& context, const PoolStyle& itsStyle) : BaseComponent (context), style (itsStyle)
{
    if (style.strategy.isNotEmpty())
    {
        introduction = std::make_unique<CTeacherChoiceIntroduce> (style.strategy);
        addAndMakeVisible (*introduction);
    }
    if (style.conditions != Conditions::none)
        createConditions();
    createShareList();
    if (style.hasPastResults())
        offerPastResults();
}

// Creates the list of the pool's shares.
void PoolPage::createShareList()
{
    results = showListIn (listPanel, { .componentName = getComponentName() + "List", .pageTitle = style.title }, style.listKind);
    auto& shareList = results->getShareList();
    shareList.getModel().valueProvider = [this] (auto& code, auto& columnKey, auto& cell) { return fillCell (code, columnKey, cell); };
    shareList.doubleClickHook = [this] (auto& code, auto& columnKey) { return openResearchPaperIfClicked (code, columnKey); };
    shareList.codeColourHook = [this] (auto& code, auto& colour) { if (isBoughtByFunds (code)) colour = orange; };
}

bool PoolPage::isBoughtByFunds (const juce::String& code) const { return readInt (findRecord (code.toStdString()), "zjjmQc") > 0; }

// Adds the button 历史表现 (past results). It opens a window with the shares that the server picked for this page on
// earlier days, and tells how their prices have changed since.
void PoolPage::offerPastResults()
{
    // Called at each click, as the user may have chosen other conditions since the last one.
    const auto getSource = [this]
    {
        PastResultsSource source { .pool = style.strategyPool, .kind = style.listKind };
        if (conditions != nullptr)
            source.conditions = conditions->getCommittedChoices().furtherConditions;
        return source;
    };

    // On the page about margin trading (buying shares with borrowed money), the button stands beside the conditions.
    // On all other pages, it belongs to the list.
    if (style.listKind == ListKind::marginTrading)
    {
        pastResultsButton = std::make_unique<CHvButton> ("历史表现"_s);
        pastResultsButton->styleAsAction();
        pastResultsButton->setFont (makeYaHeiFont (20.0f));
        pastResultsButton->onClick = [getSource] { openPastResults (getSource(), "历史表现"_s); };
        addAndMakeVisible (*pastResultsButton);
    }
    else
        results->offerPastResults (getSource);
}

void PoolPage::createConditions()
{
    if (style.hasDates)
    {
        datedConditions = new CTargetSelectStockCondition;
        datedConditions->onDateChanged = [this] { showShares (fromTop); };
        conditions.reset (datedConditions);
    }
    else
        conditions = std::make_unique<CSelectStockCondition>();

    constexpr bool allowsOneOnly = true;
    conditions->createConditionRow (allowsOneOnly);
    createFurtherConditions();
    if (style.listKind != ListKind::marginTrading)
        conditions->setRestoreText ("清空已选"_s);
    conditions->onConfirm = [this] { requestShares(); };
    conditions->onRestoreDefault = [this] { clearConditions(); };
    addAndMakeVisible (*conditions);
}

// On some pages, the user can narrow the list of shares by further conditions. This creates the row in which he chooses
// them: the usual ones, or the page's own.
void PoolPage::createFurtherConditions()
{
    constexpr bool allowsOneOnly = true, allowsSeveral = false;
    if (style.conditions == Conditions::signalAndUsual)
    {
        conditions->createOverlayRow (allowsOneOnly);
        conditions->setOverlayPerLine();
    }
    else if (style.conditions == Conditions::signalAndFunds)
        conditions->createOverlayRow (allowsOneOnly, { { "快速增持"_s }, { "火速增持"_s }, { "极速增持"_s } });
    else if (style.conditions == Conditions::signalAndTechnique)
    {
        // The width counts only for rows that are created afterwards.
        conditions->setToggleCellWidth (185);
        conditions->createOverlayRow (allowsSeveral, { { "顺藤摸瓜"_s }, { "空中加油"_s } });
    }
}

// Shows the pool of this page, or the list of fund shares that the settings name.
void PoolPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (const auto* fundList = findFundList (settings["realName"].toString()))
    {
        nameOfList = fundList->title;
        followPool (fundList->pool);
    }
    else
        followPool (style.pool);
    restoreState();
    requestShares();
}

// Shows the shares of a pool whenever the server sends them.
void PoolPage::followPool (Pool pool)
{
    poolData = std::make_unique<PoolData> (pool);
    dataCallbacks.push_back (poolData->changed.subscribe ([this] { showShares(); }));
    dataCallbacks.push_back (poolData->failed.subscribe ([this] { results->showFailure(); }));
    dataCallbacks.push_back (poolData->updateTimeChanged.subscribe ([this] { results->setUpdateTime (poolData->getUpdateTime()); }));
}

// Restores the list and its conditions as the user left them, unless the page showed another list then.
void PoolPage::restoreState()
{
    const auto state = getStateToRestore();
    if (! state.isObject() || readText (state, "name") != nameOfList)
        return;
    results->getShareList().restoreListState (state["List"]);
    if (conditions != nullptr)
        restoreConditions (state);
}

// Restores the conditions that the user had chosen for the listed shares: a signal that their prices must show, and
// further ones. On some pages, he can also choose the day of a research paper.
void PoolPage::restoreConditions (const juce::var& state)
{
    SelectStockChoices choices { .furtherConditions = readTexts (state["overlay"]) };
    if (const auto signal = readText (state, "formula"); signal.isNotEmpty())
        choices.signals.add (signal);
    conditions->setCommittedChoices (choices);

    // This is the same panel as `conditions`, or null if it has no field for the day.
    if (datedConditions != nullptr)
        datedConditions->setDate (toDay (readText (state, "reportDate")));
}

// Returns what is kept for the user's next visit to the page: the state of the list of shares, and what he has chosen
// to narrow it.
juce::var PoolPage::getPageState() const
{
    juce::NamedValueSet state { { "List", results->getShareList().getListState() } };

    // "formula" is a signal that the shares must show, and "overlay" are further conditions. Some pages offer neither.
    if (conditions != nullptr)
    {
        state.set ("formula", conditions->getCommittedCondition());
        state.set ("overlay", conditions->getCommittedChoices().furtherConditions);
    }

    // Some pages can show one of several lists, and on some, the user can choose a day.
    if (nameOfList.isNotEmpty())
        state.set ("name", nameOfList);
    if (style.hasDates)
        state.set ("reportDate", toText (getChosenDay()));
    return makeObject (state);
}

void PoolPage::reloadData()
{
    BaseComponent::reloadData();
    if (poolData != nullptr)
        poolData->reload();
}

// Shows the notice on risks below the list. If the pool's strategy has teachers, a click on the notice tells who they are.
void PoolPage::showWarmPrompt (std::function<void()> onClick)
{
    results->showWarmPrompt (style.hasTeachers ? showTeacherInfoDialog : std::move (onClick));
}

// The page lists the shares of a pool, which the server has picked by a rule. Asks for those of them that also fulfil
// the user's conditions.
void PoolPage::requestShares()
{
    const auto chosen = conditions != nullptr ? conditions->getChoices() : SelectStockChoices();

    // The user can choose one signal at most. If there is none, [0] is an empty text.
    const juce::String signal = chosen.signals[0];

    // Empty the list until the new shares arrive.
    results->refreshList();
    poolData->request ({ .signal = signal, .conditions = chosen.furtherConditions });
}

// Clears the conditions, if the user confirms this.
void PoolPage::clearConditions()
{
    const bool isNothingChosen = conditions->getChoices() == SelectStockChoices() && ! isDayChosen();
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

// Finds the record of a share: the newest, or the one whose research paper is of the day that the user has chosen. Void: there is none.
juce::var PoolPage::findRecord (const std::string& code) const
{
    if (! isDayChosen())
        return poolData->getItem (code);
    for (const auto& record : poolData->getItems())
        if (readText (record, "market_code") == code.c_str() && getPaperDay (record) == getChosenDay())
            return record;
    return {};
}

// Lists the shares of the pool, or only those with a research paper of the day that the user has chosen.
void PoolPage::showShares (bool scrollsToTop)
{
    auto codes = poolData->getCodes();
    if (isDayChosen())
        std::erase_if (codes, [this] (const std::string& code) { return ! isOfChosenDay (code); });

    results->showStocks (codes, scrollsToTop);
    results->setUpdateTime (poolData->getUpdateTime());
    if (datedConditions != nullptr)                      // the panel in which the user can choose a day, if the page has one
        datedConditions->setAllowedDays (getDaysOfResearchPapers (poolData->getItems()));
}

// Fills a table cell with what the server tells of a share that it has picked, such as a research paper about it.
// Returns false if there is nothing to show.
bool PoolPage::fillCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const
{
    const auto record = findRecord (code);
    if (record.isVoid())
        return false;

    // "flag" tells which strategies have picked the share. Most columns just show a member of the record as it is.
    if (columnKey == strategiesColumn)
        cell.texts = getStrategyNames (readInt (record, "flag"));
    else if (columnKey == paperDateColumn)
    {
        // The cell shows only the day, but the exact time also puts the papers of one day in order.
        cell.texts = { toText (getPaperDay (record)) };
        cell.sortValue = readDouble (record, "research_create_timestamp");
    }
    else if (const auto* column = findRow (plainColumns, &PlainColumn::key, columnKey))
        cell.texts = { readText (record, column->member) };
    return ! cell.texts.empty();
}

// A double click on the title of a research paper opens the paper. False: the user has clicked another column.
bool PoolPage::openResearchPaperIfClicked (const juce::String& code, const juce::String& columnKey) const
{
    if (columnKey != paperTitleColumn)
        return false;
    if (const auto address = readText (findRecord (code.toStdString()), "research_pdf_pc"); address.isNotEmpty())
        WebDialog::getInstance()->showUrl (address);
    return true;
}

void PoolPage::resized()
{
    auto area = getLocalBounds();
    if (introduction != nullptr)
    {
        introduction->setBounds (area.removeFromTop (CTeacherChoiceIntroduce::height));
        area.removeFromTop (lineWidth);
    }
    if (conditions != nullptr)
    {
        const int widthOfButton = pastResultsButton != nullptr ? pastResultsWidth : 0;
        const int height = conditions->setBoundsForWidth (area.getX(), area.getY(), area.getWidth() - widthOfButton);
        if (pastResultsButton != nullptr)
            pastResultsButton->setBounds (conditions->getRight() + 20, area.getY() + 18, 100, 28);
        area.removeFromTop (height + lineWidth);
    }
    listPanel.setBounds (area);
}

void PoolPage::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    if (conditions != nullptr)
    {
        const auto stripOfConditionsAndButton = conditions->getBounds().withRight (getWidth());
        g.setColour (findColour (skin::window::background));
        g.fillRect (stripOfConditionsAndButton);
    }
}
