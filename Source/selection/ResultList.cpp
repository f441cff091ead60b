#include "selection/ResultList.h"

#include <dvex/lookups.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "RankList/GroupedLists.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"
#include "platform/paths/Paths.h"
#include "selection/InfoTip.h"
#include "selection/LastResult.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/Callback.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int headHeight = 20, titleRowHeight = 26;
constexpr int mostSavedStocks = 100;                     // the most that a group may have once a selection is saved to it; by hand it takes more

const auto nothingFoundText = "没有符合条件的股票"_s;

// Fields to sort by: the column's fieldId in constants/Columns.h
enum SortField { unsorted = -1, changePercent = 199, priceEarnings = 258, seatFunds = 500, mainForceFunds = 501, executiveFunds = 502,
                 paperDate = 503, expectedProfit = 510, netMarginBuying = 517, mainForceToday = 1000 };

// What a kind of list shows: the name of its table in the hub, its columns, and the field it is sorted by at first.
struct ListStyle { ListKind kind; const char* name; int tableType; SortField sortField; };

constexpr ListStyle listStyles[] =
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

// The lists of what one kind of funds buys: executives, seats at the exchange, the main force.
struct FundsList { int tableType; SortField sortField; ConstantText pastResultsTitle; };
constexpr FundsList fundsLists[] { { 19, executiveFunds, "高管资金历史表现" }, { 17, seatFunds, "龙虎资金历史表现" }, { 18, mainForceFunds, "主力资金历史表现" } };

// 查看上次结果: shows the shares of the user's last selection in a dialog.
void showLastResult()
{
    const auto rows = readLastSelection();
    if (rows.empty())
        return showInfoTip ("没有上次选股结果"_s);
    CLastSelectStockResult table (rows);
    runComponentInDialog (table, "基本面选股结果"_s, { 360, 400 });
}

enum CellTag { shownAsText = 0, shownAsTick = 1 };       // of quote_data::stUserDefineItem; the tick is missing if the text is "0"

// The table has a column for each kind of buyer: executives of the company, the main force, and traders with a seat at the exchange.
FundsRecord::Buyer getBuyerOfColumn (const std::string& columnKey)
{
    if (columnKey == "GaoGuanZijin")
        return FundsRecord::executives;
    return columnKey == "ZhuLiZiJin" ? FundsRecord::mainForce : FundsRecord::seats;
}

// Shows a tick if the funds that the column is about buy the share.
void fillBuyerCell (const FundsRecord& record, const std::string& columnKey, quote_data::stUserDefineItem& cell)
{
    const bool isBought = (record.buyers & getBuyerOfColumn (columnKey)) != 0;
    cell.tag = shownAsTick;
    cell.texts = { isBought ? "1" : "0" };
}

void fillAmountCell (const FundsRecord& record, quote_data::stUserDefineItem& cell)
{
    cell.tag = shownAsText;
    cell.texts = { juce::String (record.amount, 2) };
}

// The titles of these columns are longer than those of other lists.
template <typename Base> struct WithWholeTitles : Base
{
    using Base::Base;

    // Makes each column wide enough for its whole title and for the arrow that tells the order. resized() widens the column of research papers.
    void prepareTitles (std::vector<stTableColumn>& columns) override
    {
        constexpr int arrowRoom = 24;
        Base::prepareTitles (columns);
        const auto font = makeYaHeiFont (16.0f);
        for (auto& column : columns)
            column.width = juce::jmax (column.width, getTextWidth (font, column.title) + arrowRoom);

        const auto paperColumn = std::ranges::find (columns, juce::String (researchPaperColumn), &stTableColumn::key);
        if (paperColumn != columns.end())
            paperColumn->width = automaticWidth;
    }

    // Gives the column of research papers the room that the other columns leave, unless the user has chosen its width.
    void resized() override
    {
        Base::resized();
        auto& shownTable = this->getTable().getView();
        const auto& columns = shownTable.getColumnLayout().getAll();
        const auto paperColumn = std::ranges::find_if (columns, [] (const auto& column) { return column.record.key == researchPaperColumn; });
        if (paperColumn == columns.end() || hasUserChosenWidth (*paperColumn))
            return;
        constexpr int tableFrame = 2, leastWidth = 270, largestWidth = 450;
        const int widthOfOthers = shownTable.getColumnLayout().getTotalWidth() - paperColumn->width;
        const int widthOfAll = shownTable.getWidth() - tableFrame - CTableView::scrollBarThickness;
        automaticWidth = juce::jlimit (leastWidth, largestWidth, widthOfAll - widthOfOthers);
        shownTable.setDefaultColumnWidth (paperColumn->id, automaticWidth);
    }

private:
    bool hasUserChosenWidth (const TableColumns::Column& paperColumn) const { return paperColumn.width != automaticWidth; }
    static constexpr const char* researchPaperColumn = "YanBaoBiaoTi";
    int automaticWidth = 270;                            // of that column
};
using TableWithFixedShares = WithWholeTitles<CQuotationViewWithResult>;
}

// The user may take shares out of the result of his own conditions.
struct CSelectStockResult::TableWithRemovableShares : WithWholeTitles<CQuotationViewComponent>
{
    using WithWholeTitles::WithWholeTitles;

    void rowsRemoved() override
    {
        CQuotationViewComponent::rowsRemoved();
        runCallback (onRowsRemoved);
    }

    std::function<void()> onRowsRemoved;
};

// A list of shares that the program has found for the user. `itsKind` tells by what, such as his own conditions. Above
// the table of the shares, a line (`head`) tells how many there are.
CSelectStockResult::CSelectStockResult (const PanelContext& context, ListKind itsKind) : BaseComponent (context), kind (itsKind), head (itsKind)
{
    showTable();

    // The user has entered the conditions himself. He can save the shares in a watch list, or see those that he found
    // the last time.
    if (kind == ListKind::conditions)
    {
        head.addLink ("保存"_s, [this] { saveToGroup(); });
        head.addLink ("查看上次结果"_s, [] { showLastResult(); });
    }
    head.onFundsTopChanged = [this] (bool isOn) { runCallback (onFundsTopChanged, isOn); };
    addAndMakeVisible (head);

    // These two are hidden until the program searches for other shares.
    addChildComponent (coverWhileLoading);
    addChildComponent (spinner);
}

CSelectStockResult::~CSelectStockResult() { saveAsLastResult(); }

// Shows the table of the shares, with the columns and the order that belong to this kind of list.
void CSelectStockResult::showTable()
{
    const auto& style = *findRow (listStyles, &ListStyle::kind, kind);
    const auto settings = makeObject ({ { "QuotationViewType", style.tableType }, { "sortTitleId", style.sortField } });
    tablePanel.show ({ .componentName = style.name, .pageTitle = getPageTitle() }, settings,
                     [this] (const PanelContext& context) { return makeTable (context); });
    view = static_cast<CQuotationViewWithResult*> (tablePanel.get());
    showSelectionInOtherPanels (*this, *view);
}

// Makes the table of the shares. The user can remove shares from it only if his own conditions have found them.
std::unique_ptr<BaseComponent> CSelectStockResult::makeTable (const PanelContext& context)
{
    if (kind != ListKind::conditions)
        return std::make_unique<TableWithFixedShares> (context);
    auto table = std::make_unique<TableWithRemovableShares> (context);
    table->onRowsRemoved = [this] { updateCount(); };
    return table;
}

// A search for shares has started: covers this list with a spinner until it gets the new shares.
void CSelectStockResult::refreshList()
{
    // The user can open the former result later, with 查看上次结果 ("show the last result").
    saveAsLastResult();

    // Several pages have a list of this class. Only on the page where the user searches by his own conditions, the old
    // shares stay below the cover, to be shown again if the search fails. On all other pages, they are removed.
    const bool keepsOldShares = kind == ListKind::conditions;
    if (! keepsOldShares)
        clearResults();
    isNextListShownFromTop = true;
    head.setNotice ({});
    coverWhileLoading.setVisible (true);
    spinner.startLoading();
    updateCount();
}

// Takes the spinner and its cover off the list.
void CSelectStockResult::uncoverList()
{
    coverWhileLoading.setVisible (false);
    spinner.stopLoading();
}

// Shows the shares that a selection has found. The result of the user's own conditions is later written to a file, for 查看上次结果.
void CSelectStockResult::showStocks (const std::vector<std::string>& codes, bool fromTop)
{
    if (fromTop)
        isNextListShownFromTop = true;
    uncoverList();
    head.setNotice ({});
    view->setEmptyNotice (nothingFoundText);
    showRows (codes);
    hasResultToWrite = kind == ListKind::conditions;
}

// The selection has failed. If there are former shares, they are shown again, and the head says that they aren't the newest.
void CSelectStockResult::showFailure()
{
    uncoverList();
    updateCount();
    view->setEmptyNotice (getFailureText());
    const bool hasFormerShares = view->getModel().getNumRows() > 0;
    head.setNotice (hasFormerShares ? getFailureText() : juce::String());
}

// Empties the list. No notice tells the user why.
void CSelectStockResult::clearResults()
{
    uncoverList();
    view->setEmptyNotice ({});
    head.setNotice ({});
    showRows ({});
    isNextListShownFromTop = true;
}

// Puts shares into the table. A new result is shown from the top. If the server has only updated the same result, the user keeps his place.
void CSelectStockResult::showRows (const std::vector<std::string>& codes)
{
    if (isNextListShownFromTop)
        view->setResultStocks (codes);
    else
        view->refreshListedStocks (codes);
    isNextListShownFromTop = false;
    updateCount();
}

// Shows the shares in the order in which the server sends them, or else those first that rise most.
void CSelectStockResult::keepServerOrder (bool keep) { view->setSortField (keep ? unsorted : changePercent); }

// The head tells how many shares are in the list. While a selection runs, there are none to be seen.
void CSelectStockResult::updateCount() { head.setCount (isSelectionRunning() ? 0 : view->getModel().getNumRows()); }

// The panel with the user's conditions tells this list when a selection starts and ends.
void CSelectStockResult::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::selectionStarted))
        selectionStarted (command.get ("isPageReopened"));
    else if (command.is (HubCommand::selectionEnded))
        selectionEnded (command);
}

// A search for shares has started. When the user reopens the page, his last search is repeated, and the list will look as he left it.
void CSelectStockResult::selectionStarted (bool isPageReopened)
{
    if (! isPageReopened)
        takeKeyboard();
    refreshList();
    isListYetToBeRestored = isPageReopened && getStateToRestore()["List"].isObject();
}

// The search with the user's conditions has ended: shows the shares that it has found.
void CSelectStockResult::selectionEnded (const ComponentCommand& command)
{
    if (command.get ("failed"))
        return showFailure();
    foundCodes = toStdStrings (command.getTexts ("codes"));

    // If the user has come back to the page, the shares have the order in which he left them.
    if (isListYetToBeRestored)
        return showInFormerOrder();

    // No panel sends "FoundsTop", so those shares come first whose prices have risen most.
    const bool isSortedByServer = command.get ("FoundsTop");
    keepServerOrder (isSortedByServer);
    showStocks (foundCodes);
}

// The user has come back to this page, which has repeated his last search for shares. Shows the found shares in the
// order in which he left them, without those that he had removed from the list.
void CSelectStockResult::showInFormerOrder()
{
    // If nothing is found this time, isListYetToBeRestored stays true. This tells getPageState(), which is called when
    // the user leaves the page, to keep the former order for his next visit.
    if (foundCodes.empty())
        return showStocks ({});
    isListYetToBeRestored = false;

    const auto lastVisit = getStateToRestore();
    const auto removedCodes = readTexts (lastVisit["Removed"]);
    auto codesToShow = foundCodes;
    std::erase_if (codesToShow, [&] (const auto& code) { return removedCodes.contains (juce::String (code)); });

    // This tells the table how to sort the shares that it gets next.
    view->restoreListState (lastVisit["List"]);
    showStocks (codesToShow);
}

// Returns what is needed to show this list of shares as it is now when the user comes back to the page: its order and
// the selected share ("List"), and which shares he has removed from it.
juce::var CSelectStockResult::getPageState() const
{
    // Several pages have a list of this class. Only the list for the user's own conditions is restored.
    if (kind != ListKind::conditions)
        return {};

    // The user has come back and leaves again before the list has shown any shares. So what was kept at his last visit
    // is kept once more.
    if (isListYetToBeRestored)
    {
        const auto lastVisit = getStateToRestore();
        return makeObject ({ { "List", lastVisit["List"] }, { "Removed", lastVisit["Removed"] } });
    }

    // An empty list has no order or selected share to keep.
    if (! showsShares())
        return {};
    return makeObject ({ { "List", view->getListState() }, { "Removed", findRemovedCodes() } });
}

// The shares that the user's conditions have found, but that he has removed from the list.
juce::Array<juce::var> CSelectStockResult::findRemovedCodes() const
{
    std::set<std::string> shownCodes;
    for (const auto& row : view->getModel().getAllRows())
        shownCodes.insert (row.code);
    juce::Array<juce::var> removedCodes;
    for (const auto& code : foundCodes)
        if (! shownCodes.contains (code))
            removedCodes.add (juce::String (code));
    return removedCodes;
}

// Shows the shares of a pool whenever they change, as long as the caller keeps the handles.
std::vector<CallbackHandle> CSelectStockResult::subscribeTo (PoolData& pool)
{
    const auto showTime = [this, &pool] { setUpdateTime (pool.getUpdateTime()); };
    std::vector<CallbackHandle> handles;
    handles.push_back (pool.changed.subscribe ([this, &pool, showTime] { showStocks (pool.getCodes()); showTime(); }));
    handles.push_back (pool.updateTimeChanged.subscribe (showTime));
    handles.push_back (pool.failed.subscribe ([this] { showFailure(); }));
    return handles;
}

// 保存: adds the shares of the list to a watch list that the user chooses.
void CSelectStockResult::saveToGroup()
{
    const auto codes = view->getAllCodes();
    if (isSelectionRunning() || codes.isEmpty())
        return;
    if (CUserMgr::getInstance()->isVisitor())
        return requestLoginDialog ("自选股"_s);
    const SafePointer self (this);
    const auto group = getWatchLists().chooseGroup();
    if (self == nullptr || group.text.isEmpty())
        return;
    if (getWatchLists().getGroupStocks (group).size() + codes.size() > mostSavedStocks)
        return showInfoTip ("超出自选股数量限制！"_s);
    changeGroupAndReport (*this, codes, group, GroupChange::add);
}

// Before the list loses its shares, it writes them to the file that 查看上次结果 shows. Other programs, too, read this file with its doubled "\r".
void CSelectStockResult::saveAsLastResult()
{
    if (! hasResultToWrite)
        return;
    hasResultToWrite = false;

    const auto today = juce::Time (dvex::marketTime() * 1000).formatted ("%Y/%m/%d");
    juce::String text;
    for (const auto& row : view->getModel().getAllRows())
        text << juce::String (row.name) << "," << juce::String (row.code) << "," << today << "\r\r\n";
    writeOwnFile (platform::fileInRunFolder ("UserCustom/SelectStockCode"), text.toStdString());
}

// Handles a key in this list of shares. Return and F5 open the page of the selected share.
bool CSelectStockResult::keyPressed (const juce::KeyPress& key)
{
    // Without shares, these keys do nothing. If this returned false, the page would open some other share.
    const bool opensShare = key == juce::KeyPress (juce::KeyPress::returnKey) || key == juce::KeyPress (juce::KeyPress::F5Key);
    if (opensShare && ! showsShares())
        return true;
    return BaseComponent::keyPressed (key);
}

void CSelectStockResult::resized()
{
    auto area = getLocalBounds();
    head.setBounds (area.removeFromTop (headHeight));
    tablePanel.setBounds (area);
    area.removeFromTop (titleRowHeight);                 // the spinner leaves the titles of the columns in sight
    coverWhileLoading.setBounds (area);
    spinner.setBounds (area);
}

// Shows the purchases of executives (0), of seats at the exchange (1) or of the main force (2). The largest purchases come first.
void CExtendSelectStockResult::setFundsType (int type)
{
    if (type != fundsType)
    {
        fundsType = type;
        historyButtonText = fundsLists[type].pastResultsTitle;
        showHistoryButton();
        getShareList().setTableType (fundsLists[type].tableType);
    }
    getShareList().setSortField (fundsLists[type].sortField);
}

// Adds the button 历史表现. When the user clicks it, `getSource` says whose picks the window of past results shows.
void CExtendSelectStockResult::offerPastResults (std::function<PastResultsSource()> getSource)
{
    getPastResultsSource = std::move (getSource);
    showHistoryButton();
}

// Shows the button that opens the window of past results. It lists shares that were picked on earlier days, and how far
// each rose afterwards.
void CExtendSelectStockResult::showHistoryButton()
{
    // For lists of what certain investors buy ("contested": what any kind of them buys), the window has another title.
    const bool isAboutBuyers = kind == ListKind::fundsRevealed || kind == ListKind::contested;
    const auto windowTitle = isAboutBuyers ? "资金揭秘"_s : "策略精选"_s;
    getHead().setHistoryButton (historyButtonText, [this, windowTitle] { openPastResults (getPastResultsSource(), windowTitle); });
}

// Opens the window of past results of a pool, with a tip on which shares they contain.
void openPastResults (const PastResultsSource& source, const juce::String& title)
{
    showPastResults (source, title, "1、盘中展示昨日收盘股票，昨日收盘股票的区间涨幅和振幅信息会在当日收盘后更新；\n"
                                    "2、进入历史表现的股票均为当前股池收盘的股票，盘中更新股票不展示在历史表现。"_s);
}

// Shows the shares that certain investors buy, such as the executives of companies. `newPurchases` tells for each share
// who buys it, or for how much.
void CExtendSelectStockResult::showFundsStocks (const FundsTable& newPurchases, const std::vector<std::string>& codes)
{
    // The table calls fillPurchaseCell for each cell about purchases. That function looks them up in `purchases`.
    purchases = newPurchases;
    getShareList().getModel().valueProvider = std::bind_front (&CExtendSelectStockResult::fillPurchaseCell, this);

    // The code of a share is orange if a strategy has picked the share, too.
    getShareList().codeColourHook = [this] (const juce::String& code, juce::Colour& colour)
    {
        const auto purchase = purchases.find (code);
        if (purchase != purchases.end() && purchase->second.isInStrategy)
            colour = juce::Colour (0xffff802b);
    };
    showStocks (codes);
}

// Fills a table cell with what is known of the funds that buy a share. False: no funds buy it.
bool CExtendSelectStockResult::fillPurchaseCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const
{
    const auto purchase = purchases.find (juce::String (code));
    if (purchase == purchases.end())
        return false;
    const bool showsBuyers = kind == ListKind::contested;
    if (showsBuyers)
        fillBuyerCell (purchase->second, columnKey, cell);
    else
        fillAmountCell (purchase->second, cell);
    return true;
}
