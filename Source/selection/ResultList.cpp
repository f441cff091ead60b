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
    { ListKind::oneKey, "YiJianSanDiaoSelectStockResultList", 24, changePercent },
    { ListKind::holdings, "UniversalPositionList", 29, mainForceToday },
    { ListKind::northbound, "NorthBestSelect", 22, mainForceToday },
    { ListKind::marginTrading, "2MTStrategy", 34, netMarginBuying },
};

void showLastResult()
{
    const auto rows = readLastSelection();
    if (rows.empty())
        return void (showInfoTip ("没有上次选股结果"_s));
    CLastSelectStockResult table (rows);
    runComponentInDialog (table, "基本面选股结果"_s, { 360, 400 });
}

// The titles of these columns are longer than those of other lists. The column of research papers takes the room that is left.
template <typename Base> struct WithWholeTitles : Base
{
    using Base::Base;

    void prepareTitles (std::vector<stTableColumn>& columns) override
    {
        Base::prepareTitles (columns);
        const auto font = makeYaHeiFont (16.0f);
        for (auto& column : columns)                     // 24: room for the arrow that tells the order
            column.width = column.key == paperColumn ? paperWidth : juce::jmax (column.width, getTextWidth (font, column.title) + 24);
    }

    void resized() override
    {
        Base::resized();
        auto& shownTable = this->getTable().getView();
        const auto& columns = shownTable.getColumnLayout();
        const auto paper = std::ranges::find (columns.getAll(), juce::String (paperColumn), [] (const auto& column) { return column.record.key; });
        if (paper == columns.getAll().end() || paper->width != paperWidth)       // the user has chosen another width
            return;
        const int room = shownTable.getWidth() - 2 - CTableView::scrollBarThickness - columns.getTotalWidth();
        paperWidth = juce::jlimit (270, 450, paperWidth + room);
        shownTable.setDefaultColumnWidth (paper->id, paperWidth);
    }

private:
    static constexpr const char* paperColumn = "YanBaoBiaoTi";
    int paperWidth = 270;
};
}

// The user may take shares out of the result of his own conditions.
struct CSelectStockResult::View : WithWholeTitles<CQuotationViewComponent>
{
    using WithWholeTitles::WithWholeTitles;

    void rowsRemoved() override
    {
        CQuotationViewComponent::rowsRemoved();
        if (onRowsRemoved != nullptr)
            onRowsRemoved();
    }

    std::function<void()> onRowsRemoved;
};

CSelectStockResult::CSelectStockResult (const PanelContext& context, ListKind itsKind) : BaseComponent (context), kind (itsKind), head (itsKind)
{
    const auto& row = *findRow (resultKinds, &ResultKind::kind, kind);
    const auto settings = makeObject ({ { "QuotationViewType", row.tableType }, { "sortTitleId", row.sortField } });
    panel.show ({ .componentName = row.name, .groupName = getGroupName() }, settings,
                [&] (const PanelContext& inner) -> std::unique_ptr<BaseComponent>
    {
        if (kind != ListKind::conditions)
            return std::make_unique<WithWholeTitles<CQuotationViewWithResult>> (inner);
        auto own = std::make_unique<View> (inner);
        own->onRowsRemoved = [this] { countRows(); };
        return own;
    });
    view = static_cast<CQuotationViewWithResult*> (panel.get());
    sendSelectionInNameOf (*this, *view);

    head.onFundsTopChanged = [this] (bool on)
    {
        if (onFundsTopChanged)
            onFundsTopChanged (on);
    };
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

//======================================================================================================================
void CSelectStockResult::refreshList()
{
    writeLastResult();
    // The user's own selection isn't repeated by itself if it fails, and its shares may be unsaved.
    if (kind != ListKind::conditions)
        clearResults();
    isRunning = startsFromTop = true;
    head.setNotice ({});
    countRows();
    cover.setVisible (true);
    spinner.startLoading();
}

void CSelectStockResult::endRun()
{
    isRunning = false;
    spinner.stopLoading();
    cover.setVisible (false);
}

void CSelectStockResult::showStocks (const std::vector<std::string>& codes, bool fromTop)
{
    startsFromTop |= fromTop;
    endRun();
    head.setNotice ({});
    view->setEmptyNotice (nothingFoundText);
    showRows (codes);
    isUnsaved = kind == ListKind::conditions;
}

void CSelectStockResult::showFailure()
{
    endRun();
    countRows();
    view->setEmptyNotice (getFailureText());
    head.setNotice (view->getModel().getNumRows() == 0 ? juce::String() : getFailureText());
}

void CSelectStockResult::clearResults()
{
    endRun();
    view->setEmptyNotice ({});
    head.setNotice ({});
    showRows ({});
    startsFromTop = true;
}

void CSelectStockResult::showRows (const std::vector<std::string>& codes)
{
    if (std::exchange (startsFromTop, false))
        view->setResultStocks (codes);
    else
        view->refreshResultStocks (codes);
    countRows();
}

void CSelectStockResult::setServerOrder (bool keep) { view->setSortField (keep ? unsorted : changePercent); }

void CSelectStockResult::countRows() { head.setCount (isRunning ? 0 : view->getModel().getNumRows()); }

void CSelectStockResult::commandArrived (const ComponentCommand& command)
{
    if (kind != ListKind::conditions)
        return;
    if (command.getFunctionNo() == HubCommand::selectionStarted)
    {
        const bool comesBack = command.get ("comesBack");
        if (! comesBack)
            takeKeyboard();                              // the next keys are for the shares found
        refreshList();
        leftState = comesBack ? getStateToRestore()["List"] : juce::var();
    }
    else if (command.getFunctionNo() == HubCommand::selectionEnded)
    {
        if (command.get ("failed"))
            return showFailure();
        if (! command.get ("codes").isArray())
            return;
        auto codes = foundCodes = toStdStrings (command.getTexts ("codes"));
        if (! leftState.isObject())
            setServerOrder (command.get ("FoundsTop"));
        else if (! codes.empty())
        {
            std::erase_if (codes, [removed = readTexts (getStateToRestore()["Removed"])] (const auto& code)
            {
                return removed.contains (juce::String (code));
            });
            view->restoreListState (std::exchange (leftState, {}));
        }
        showStocks (codes);
    }
}

juce::var CSelectStockResult::getPageState() const
{
    if (leftState.isObject())                            // the page is left again before its result is there
        return makeObject ({ { "List", leftState }, { "Removed", getStateToRestore()["Removed"] } });
    if (kind != ListKind::conditions || isRunning || view->getModel().getNumRows() == 0)
        return {};

    std::set<std::string> shown;
    for (const auto& row : view->getModel().getAllRows())
        shown.insert (row.code);
    juce::Array<juce::var> removed;                      // by the user
    for (const auto& code : foundCodes)
        if (! shown.contains (code))
            removed.add (juce::String (code));
    return makeObject ({ { "List", view->getListState() }, { "Removed", removed } });
}

std::vector<CallbackHandle> CSelectStockResult::follow (PoolData& pool)
{
    const auto showTime = [this, &pool] { setUpdateTime (pool.getUpdateTime()); };
    std::vector<CallbackHandle> handles;
    handles.push_back (pool.changed.keep ([this, &pool, showTime]
    {
        showStocks (pool.getCodes());
        showTime();
    }));
    handles.push_back (pool.failed.keep ([this] { showFailure(); }));
    handles.push_back (pool.updateTimeChanged.keep (showTime));
    return handles;
}

//======================================================================================================================
void CSelectStockResult::saveToGroup()
{
    juce::StringArray codes;
    for (const auto& row : view->getModel().getAllRows())
        codes.add (juce::String (row.code));
    if (codes.isEmpty() || isRunning)                    // the former shares, out of sight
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

    changeGroupOf (*this, codes, group, GroupChange::add);
}

// The file holds the selection before the one on show, in the form that other programs of the user know.
void CSelectStockResult::writeLastResult()
{
    if (! std::exchange (isUnsaved, false))
        return;
    const auto today = juce::Time (dvex::marketTime() * 1000).formatted ("%Y/%m/%d");
    juce::String text;
    for (const auto& row : view->getModel().getAllRows())
        text << juce::String (row.name) << "," << juce::String (row.code) << "," << today << "\r\r\n";
    writeOwnFile (platform::fileInRunFolder ("UserCustom/SelectStockCode"), text.toStdString());
}

// While a selection runs, or when it has found nothing, there is no share to open, and the frame would open any.
bool CSelectStockResult::keyPressed (const juce::KeyPress& key)
{
    const bool opensShare = key == juce::KeyPress (juce::KeyPress::returnKey) || key == juce::KeyPress (juce::KeyPress::F5Key);
    return (opensShare && (isRunning || view->getModel().getNumRows() == 0)) || BaseComponent::keyPressed (key);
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

void CExtendSelectStockResult::setFundsType (int type)
{
    struct FundsList { int tableType; SortField sortField; };
    static constexpr FundsList fundsLists[] = { { 19, executiveFunds }, { 17, seatFunds }, { 18, mainForceFunds } };

    if (std::exchange (fundsType, type) != type)
    {
        showHistoryButton();
        getView().setTableType (fundsLists[type].tableType);
    }
    getView().setSortField (fundsLists[type].sortField);
}

void CExtendSelectStockResult::offerPastResults (std::function<PastResultsSource()> getSource)
{
    getPastSource = std::move (getSource);
    showHistoryButton();
}

void CExtendSelectStockResult::showHistoryButton()
{
    static const juce::String names[] = { "高管资金历史表现"_s, "龙虎资金历史表现"_s, "主力资金历史表现"_s };
    if (getPastSource != nullptr)
        getHead().setHistoryButton (fundsType >= 0 ? names[fundsType] : "历史表现"_s, [this]
        {
            openPastResults (getPastSource(),
                             kind == ListKind::fundsRevealed || kind == ListKind::contested ? "资金揭秘"_s : "策略精选"_s);
        });
}

void openPastResults (const PastResultsSource& source, const juce::String& title)
{
    showPastResults (source, title, "1、盘中展示昨日收盘股票，昨日收盘股票的区间涨幅和振幅信息会在当日收盘后更新；\n"
                                    "2、进入历史表现的股票均为当前股池收盘的股票，盘中更新股票不展示在历史表现。"_s);
}

void CExtendSelectStockResult::showFundsStocks (const FundsTable& newTable, const std::vector<std::string>& codes)
{
    table = newTable;
    const auto find = [this] (const juce::String& code) -> const FundsRecord*
    {
        const auto found = table.find (code);
        return found != table.end() ? &found->second : nullptr;
    };
    const bool showsFlags = kind == ListKind::contested;
    auto& list = getView();
    list.getModel().valueProvider = [find, showsFlags] (const std::string& code, const std::string& key, quote_data::stUserDefineItem& item)
    {
        const auto* record = find (juce::String (code));
        if (record == nullptr)
            return false;
        const int buyer = key == "GaoGuanZijin" ? FundsRecord::executives : key == "ZhuLiZiJin" ? FundsRecord::mainForce : FundsRecord::seats;
        item.tag = showsFlags ? 1 : 0;
        item.texts = { showsFlags ? juce::String (record->buyers & buyer) : juce::String (record->amount, 2) };
        return true;
    };
    list.codeColourHook = [find] (const juce::String& code, juce::Colour& colour)
    {
        if (const auto* record = find (code); record != nullptr && record->isInStrategy)
            colour = juce::Colour (0xffff802b);
    };
    showStocks (codes);
}
