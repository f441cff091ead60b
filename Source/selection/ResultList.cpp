#include "selection/ResultList.h"

#include <dvex/lookups.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "RankList/GroupedLists.h"
#include "constants/Tables.h"
#include "platform/paths/Paths.h"
#include "selection/InfoTip.h"
#include "selection/LastResult.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/Callback.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int headHeight = 20, titleRowHeight = 26;
constexpr int mostSavedStocks = 100;                     // the most that a group may have once a selection is saved to it; by hand it takes more

const auto nothingFoundText = "没有符合条件的股票"_s;

// Fields to sort by: the column's fieldId in constants/Columns.h
enum SortField { unsorted = -1, changePercent = 199, priceEarnings = 258, seatFunds = 500, mainForceFunds = 501, executiveFunds = 502,
                 paperDate = 503, expectedProfit = 510, netMarginBuying = 517, mainForceToday = 1000 };

// What a kind of list shows: the name of its table in the hub, its columns, and the field it is sorted by at first.
struct ResultKind { ListKind kind; const char* name; int tableType; SortField sortField; };

constexpr ResultKind resultKinds[] =
{
    { ListKind::conditions, "BasicSelectStockResultList", 10, priceEarnings },
    { ListKind::featureIndicator, "FormulaSelectStockResultList", 11, unsorted },
    { ListKind::fundsRevealed, "FundsSelectStockResultList", 17, unsorted },
    { ListKind::contested, "MixFundsSelectStockResultList", 20, unsorted },
    { ListKind::basic, "TeacherTargerSelectStockResultList", 22, mainForceToday },
    { ListKind::whiteHorse, "TeacherTargerSelectStockResultList", 22, mainForceToday },
    { ListKind::research, "TeacherTargerSelectStockResultList", 21, paperDate },
    { ListKind::forecast, "TeacherTargerSelectStockResultList", 30, expectedProfit },
    { ListKind::combined, "TeacherTargerSelectStockResultList", 31, mainForceToday },
    { ListKind::funds, "TeacherTargerSelectStockResultList", 22, mainForceToday },
    { ListKind::technical, "TeacherTargerSelectStockResultList", 22, mainForceToday },
    { ListKind::choice, "TeacherChoiceSelectStockResultList", 23, mainForceToday },
    { ListKind::signalCombination, "YiJianSanDiaoSelectStockResultList", 24, changePercent },
    { ListKind::holdings, "UniversalPositionList", 29, mainForceToday },
    { ListKind::northbound, "NorthBestSelect", 22, mainForceToday },
    { ListKind::marginTrading, "2MTStrategy", 34, netMarginBuying },
};

// 查看上次结果: shows the shares of the user's last selection in a dialog.
void showLastResult()
{
    const auto rows = readLastSelection();
    if (rows.empty())
        return void (showInfoTip ("没有上次选股结果"_s));
    CLastSelectStockResult table (rows);
    runComponentInDialog (table, "基本面选股结果"_s, { 360, 400 });
}

enum CellTag { shownAsText = 0, shownAsTick = 1 };       // of quote_data::stUserDefineItem; the tick is missing if the text is "0"

// Fills a cell in the list of shares that several kinds of funds buy. Each kind has a column, with a tick if it is among the buyers.
void fillBuyerCell (const FundsRecord& record, const std::string& columnKey, quote_data::stUserDefineItem& cell)
{
    int buyerOfColumn = FundsRecord::seats;
    if (columnKey == "GaoGuanZijin")
        buyerOfColumn = FundsRecord::executives;
    else if (columnKey == "ZhuLiZiJin")
        buyerOfColumn = FundsRecord::mainForce;
    cell.tag = shownAsTick;
    cell.texts = { juce::String (record.buyers & buyerOfColumn) };
}

// The titles of these columns are longer than those of other lists.
template <typename Base> struct WithWholeTitles : Base
{
    using Base::Base;

    // Makes each column wide enough for its whole title, and for the arrow that tells the order.
    void prepareTitles (std::vector<stTableColumn>& columns) override
    {
        constexpr int arrowRoom = 24;
        Base::prepareTitles (columns);
        const auto font = makeYaHeiFont (16.0f);
        for (auto& column : columns)
            column.width = juce::jmax (column.width, getTextWidth (font, column.title) + arrowRoom);

        const auto paperColumn = std::ranges::find (columns, juce::String (researchPaperColumn), &stTableColumn::key);
        if (paperColumn != columns.end())
            paperColumn->width = researchPaperWidth;     // it takes the room that the other columns leave
    }

    // The column that names research papers takes the room that the other columns leave, until the user chooses its width himself.
    void resized() override
    {
        constexpr int tableFrame = 2, leastWidth = 270, largestWidth = 450;
        Base::resized();
        auto& shownTable = this->getTable().getView();
        const auto& layout = shownTable.getColumnLayout();
        const auto& columns = layout.getAll();
        const auto paperColumn = std::ranges::find (columns, juce::String (researchPaperColumn),
                                                    [] (const auto& column) { return column.record.key; });
        if (paperColumn == columns.end())
            return;
        const bool hasUserChosenWidth = paperColumn->width != researchPaperWidth;
        if (hasUserChosenWidth)
            return;
        const int freeRoom = shownTable.getWidth() - tableFrame - CTableView::scrollBarThickness - layout.getTotalWidth();
        researchPaperWidth = juce::jlimit (leastWidth, largestWidth, researchPaperWidth + freeRoom);
        shownTable.setDefaultColumnWidth (paperColumn->id, researchPaperWidth);
    }

private:
    static constexpr const char* researchPaperColumn = "YanBaoBiaoTi";
    int researchPaperWidth = 270;
};
}

// The user may take shares out of the result of his own conditions.
struct CSelectStockResult::View : WithWholeTitles<CQuotationViewComponent>
{
    using WithWholeTitles::WithWholeTitles;

    void rowsRemoved() override
    {
        CQuotationViewComponent::rowsRemoved();
        runCallback (onRowsRemoved);
    }

    std::function<void()> onRowsRemoved;
};

// A list of picked shares: a strip that tells their number, and their table. The kind of the list says which columns it has.
CSelectStockResult::CSelectStockResult (const PanelContext& context, ListKind itsKind) : BaseComponent (context), kind (itsKind), head (itsKind)
{
    const auto& look = *findRow (resultKinds, &ResultKind::kind, kind);
    const auto settings = makeObject ({ { "QuotationViewType", look.tableType }, { "sortTitleId", look.sortField } });
    panel.show ({ .componentName = look.name, .groupName = getGroupName() }, settings,
                [this] (const PanelContext& tableContext) { return makeTable (tableContext); });
    view = static_cast<CQuotationViewWithResult*> (panel.get());
    showSelectionInPanelsLinkedTo (*this, *view);

    head.onFundsTopChanged = [this] (bool on) { runCallback (onFundsTopChanged, on); };
    if (kind == ListKind::conditions)
    {
        head.addLink ("保存"_s, [this] { saveToGroup(); });
        head.addLink ("查看上次结果"_s, showLastResult);
    }
    addAndMakeVisible (head);
    addChildComponent (cover);
    addChildComponent (spinner);
}

CSelectStockResult::~CSelectStockResult() { writeLastResult(); }

// The table of the shares. Only from the result of his own conditions can the user remove shares.
std::unique_ptr<BaseComponent> CSelectStockResult::makeTable (const PanelContext& context)
{
    if (kind != ListKind::conditions)
        return std::make_unique<WithWholeTitles<CQuotationViewWithResult>> (context);
    auto table = std::make_unique<View> (context);
    table->onRowsRemoved = [this] { updateCount(); };
    return table;
}

// A selection of shares has started: a spinner covers the list until it ends.
void CSelectStockResult::refreshList()
{
    writeLastResult();
    // The shares of the user's own conditions stay below the spinner. They are shown again if the new selection fails.
    if (kind != ListKind::conditions)
        clearResults();
    isRunning = true;
    showsNextFromTop = true;
    head.setNotice ({});
    updateCount();
    cover.setVisible (true);
    spinner.startLoading();
}

// The selection has ended: the spinner and its cover go.
void CSelectStockResult::endRun()
{
    isRunning = false;
    spinner.stopLoading();
    cover.setVisible (false);
}

// Shows the shares that a selection has found. `fromTop` scrolls the list to its first share.
void CSelectStockResult::showStocks (const std::vector<std::string>& codes, bool fromTop)
{
    if (fromTop)
        showsNextFromTop = true;
    endRun();
    head.setNotice ({});
    view->setEmptyNotice (nothingFoundText);
    showRows (codes);
    isUnsaved = kind == ListKind::conditions;
}

// The selection has failed. If there are former shares, they are shown again, and the head says that they aren't the newest.
void CSelectStockResult::showFailure()
{
    endRun();
    updateCount();
    view->setEmptyNotice (getFailureText());
    const bool hasFormerShares = view->getModel().getNumRows() > 0;
    head.setNotice (hasFormerShares ? getFailureText() : juce::String());
}

// Empties the list, without a word on why it is empty.
void CSelectStockResult::clearResults()
{
    endRun();
    view->setEmptyNotice ({});
    head.setNotice ({});
    showRows ({});
    showsNextFromTop = true;
}

// Puts shares into the table. After a new selection they are shown from the top. Otherwise the list is only newer, and the user keeps his place.
void CSelectStockResult::showRows (const std::vector<std::string>& codes)
{
    const bool fromTop = showsNextFromTop;
    showsNextFromTop = false;
    if (fromTop)
        view->setResultStocks (codes);
    else
        view->refreshResultStocks (codes);
    updateCount();
}

// Shows the shares in the order in which the server sends them, or else those first that rise most.
void CSelectStockResult::keepServerOrder (bool keep) { view->setSortField (keep ? unsorted : changePercent); }

// The head tells how many shares are in the list. While a selection runs, there are none to be seen.
void CSelectStockResult::updateCount() { head.setCount (isRunning ? 0 : view->getModel().getNumRows()); }

// The panel with the user's conditions tells that a selection has started or ended. Lists of other kinds hear from their page.
void CSelectStockResult::commandArrived (const ComponentCommand& command)
{
    if (kind != ListKind::conditions)
        return;
    if (command.is (HubCommand::selectionStarted))
        selectionStarted (command.get ("isPageReopened"));
    else if (command.is (HubCommand::selectionEnded))
        selectionEnded (command);
}

// The user has started a selection. Or he has come back to the page, which repeats his last selection to show its result as he left it.
void CSelectStockResult::selectionStarted (bool isPageReopened)
{
    if (! isPageReopened)
        takeKeyboard();                                  // the next keys are for the shares found
    refreshList();
    listStateToRestore = isPageReopened ? getStateToRestore()["List"] : juce::var();
}

// Shows the shares that fulfil the user's conditions. If he has just come back to the page, the list looks as he left it.
void CSelectStockResult::selectionEnded (const ComponentCommand& command)
{
    if (command.get ("failed"))
        return showFailure();
    if (! command.get ("codes").isArray())
        return;

    foundCodes = toStdStrings (command.getTexts ("codes"));
    auto shownCodes = foundCodes;
    const bool isPageReopened = listStateToRestore.isObject();
    if (! isPageReopened)
        keepServerOrder (command.get ("FoundsTop"));
    else if (! foundCodes.empty())
    {
        const auto removedCodes = readTexts (getStateToRestore()["Removed"]);    // by the user
        std::erase_if (shownCodes, [&] (const auto& code) { return removedCodes.contains (juce::String (code)); });
        const auto listState = std::exchange (listStateToRestore, {});
        view->restoreListState (listState);
    }
    showStocks (shownCodes);
}

// What is kept for when the user comes back to the page: order and place of the list, and which shares he has removed from it.
juce::var CSelectStockResult::getPageState() const
{
    const bool isStillToBeRestored = listStateToRestore.isObject();              // the user leaves before the result is there again
    if (isStillToBeRestored)
        return makeObject ({ { "List", listStateToRestore }, { "Removed", getStateToRestore()["Removed"] } });
    if (kind != ListKind::conditions || isRunning || view->getModel().getNumRows() == 0)
        return {};

    std::set<std::string> shownCodes;
    for (const auto& row : view->getModel().getAllRows())
        shownCodes.insert (row.code);
    juce::Array<juce::var> removedCodes;
    for (const auto& code : foundCodes)
        if (! shownCodes.contains (code))
            removedCodes.add (juce::String (code));
    return makeObject ({ { "List", view->getListState() }, { "Removed", removedCodes } });
}

// Shows the shares of a pool whenever they change, as long as the caller keeps the handles.
std::vector<CallbackHandle> CSelectStockResult::follow (PoolData& pool)
{
    const auto showTime = [this, &pool] { setUpdateTime (pool.getUpdateTime()); };
    std::vector<CallbackHandle> handles;
    handles.push_back (pool.changed.subscribe ([this, &pool, showTime]
    {
        showStocks (pool.getCodes());
        showTime();
    }));
    handles.push_back (pool.failed.subscribe ([this] { showFailure(); }));
    handles.push_back (pool.updateTimeChanged.subscribe (showTime));
    return handles;
}

// 保存: adds the shares of the list to a watch list that the user chooses.
void CSelectStockResult::saveToGroup()
{
    if (isRunning)                                       // below the spinner, the list still has the shares of the former selection
        return;
    juce::StringArray codes;
    for (const auto& row : view->getModel().getAllRows())
        codes.add (juce::String (row.code));
    if (codes.isEmpty())
        return;
    if (CUserMgr::getInstance()->isVisitor())
        return requestLoginDialog ("自选股"_s);

    const SafePointer self (this);
    const auto group = getWatchLists().chooseGroup();
    if (self == nullptr || group.text.isEmpty())
        return;
    if (getWatchLists().getGroupStocks (group).size() + codes.size() > mostSavedStocks)
    {
        showInfoTip ("超出自选股数量限制！"_s);
        return;
    }

    changeGroupAndReport (*this, codes, group, GroupChange::add);
}

// Writes the shares of the list to the file that 查看上次结果 shows. Other programs read it, too, and expect the doubled "\r" in its lines.
void CSelectStockResult::writeLastResult()
{
    if (! isUnsaved)
        return;
    isUnsaved = false;
    const auto today = juce::Time (dvex::marketTime() * 1000).formatted ("%Y/%m/%d");
    juce::String text;
    for (const auto& row : view->getModel().getAllRows())
        text << juce::String (row.name) << "," << juce::String (row.code) << "," << today << "\r\r\n";
    writeOwnFile (platform::fileInRunFolder ("UserCustom/SelectStockCode"), text.toStdString());
}

// Return and F5 open the marked share. Without shares, they are ignored here: the window around this panel would open some other share.
bool CSelectStockResult::keyPressed (const juce::KeyPress& key)
{
    const bool opensShare = key == juce::KeyPress (juce::KeyPress::returnKey) || key == juce::KeyPress (juce::KeyPress::F5Key);
    const bool showsShares = ! isRunning && view->getModel().getNumRows() > 0;
    return (opensShare && ! showsShares) || BaseComponent::keyPressed (key);
}

void CSelectStockResult::resized()
{
    auto area = getLocalBounds();
    head.setBounds (area.removeFromTop (headHeight));
    panel.setBounds (area);
    area.removeFromTop (titleRowHeight);                 // the titles of the columns stay on show
    cover.setBounds (area);
    spinner.setBounds (area);
}

//======================================================================================================================
CExtendSelectStockResult::CExtendSelectStockResult (const PanelContext& context, ListKind itsKind) : CSelectStockResult (context, itsKind) {}

// Says whose purchases the list shows: 0 those of executives, 1 of seats at the exchange, 2 of the main force. The largest amounts come first.
void CExtendSelectStockResult::setFundsType (int type)
{
    struct FundsList { int tableType; SortField sortField; };
    static constexpr FundsList fundsLists[] = { { 19, executiveFunds }, { 17, seatFunds }, { 18, mainForceFunds } };

    const bool isOtherType = type != fundsType;
    fundsType = type;
    if (isOtherType)
    {
        showHistoryButton();
        getShareList().setTableType (fundsLists[type].tableType);
    }
    getShareList().setSortField (fundsLists[type].sortField);
}

// Adds the button 历史表现. When the user clicks it, `getSource` says whose picks the window of past results shows.
void CExtendSelectStockResult::offerPastResults (std::function<PastResultsSource()> getSource)
{
    getPastSource = std::move (getSource);
    showHistoryButton();
}

// The button that opens past results. Its text names the kind of funds, if the list shows only one.
void CExtendSelectStockResult::showHistoryButton()
{
    if (getPastSource == nullptr)
        return;
    static const juce::String textsByFundsType[] = { "高管资金历史表现"_s, "龙虎资金历史表现"_s, "主力资金历史表现"_s };
    const bool isOfOneKindOfFunds = fundsType >= 0;
    getHead().setHistoryButton (isOfOneKindOfFunds ? textsByFundsType[fundsType] : "历史表现"_s, [this]
    {
        const bool isFundsPage = kind == ListKind::fundsRevealed || kind == ListKind::contested;
        openPastResults (getPastSource(), isFundsPage ? "资金揭秘"_s : "策略精选"_s);
    });
}

// Opens the window of past results of a pool, with a tip on which shares they contain.
void openPastResults (const PastResultsSource& source, const juce::String& title)
{
    showPastResults (source, title, "1、盘中展示昨日收盘股票，昨日收盘股票的区间涨幅和振幅信息会在当日收盘后更新；\n"
                                    "2、进入历史表现的股票均为当前股池收盘的股票，盘中更新股票不展示在历史表现。"_s);
}

// Shows the shares that funds buy: with the amount, or with a tick for each kind of funds. A share that a strategy picks, too, is orange.
void CExtendSelectStockResult::showFundsStocks (const FundsTable& newTable, const std::vector<std::string>& codes)
{
    table = newTable;
    const auto findRecord = [this] (const juce::String& code) -> const FundsRecord*
    {
        const auto found = table.find (code);
        return found != table.end() ? &found->second : nullptr;
    };
    const bool showsBuyers = kind == ListKind::contested;
    auto& list = getShareList();
    list.getModel().valueProvider = [findRecord, showsBuyers] (const std::string& code, const std::string& columnKey,
                                                               quote_data::stUserDefineItem& cell)
    {
        const auto* record = findRecord (juce::String (code));
        if (record == nullptr)
            return false;
        if (showsBuyers)
            fillBuyerCell (*record, columnKey, cell);
        else
        {
            cell.tag = shownAsText;
            cell.texts = { juce::String (record->amount, 2) };
        }
        return true;
    };
    list.codeColourHook = [findRecord] (const juce::String& code, juce::Colour& colour)
    {
        const auto* record = findRecord (code);
        if (record != nullptr && record->isInStrategy)
            colour = juce::Colour (0xffff802b);
    };
    showStocks (codes);
}
