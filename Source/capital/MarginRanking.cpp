#include "capital/MarginRanking.h"

#include <cmath>
#include <ranges>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"
#include "constants/Blocks.h"

namespace
{
// Sets of columns, as constants/Columns.h lists them.
constexpr int sectorColumns = 32, shareColumns = 33;
}

CMarginTradingData::CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure)
    : changed (std::move (onChanged)),
      question ([this] (const juce::var& answer) { read (answer); }, std::move (onFailure)) {}

// Asks for the margin trading figures of a block's members. The order of the answer doesn't matter, as the list sorts them itself.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    asked = wanted;
    figures.clear();
    if (wanted.blockId.isEmpty())
        return question.cancel();
    question.ask ([wanted] (JsonCallback callback)
    {
        constexpr bool descending = true;
        const auto anyFigure = MarginSortFieldNames[0].name.toStdString();
        dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(), anyFigure, descending, std::move (callback));
    });
}

// The exchange has answered with the figures of each share or sector. Those that are missing become NaN.
void CMarginTradingData::read (const juce::var& answer)
{
    constexpr int success = 0, noCode = -1;
    if (readInt (answer, "code", noCode) != success)
        return question.askAgainLater();
    std::array<juce::Identifier, numFigures> keys;
    for (size_t i = 0; i < numFigures; ++i)
        keys[i] = juce::String (MarginSortFieldNames[i].name);

    figures.clear();
    for (const auto& element : readElements (answer, "data"))
    {
        const auto code = readText (element, "marketCode");
        if (code.isEmpty())
            continue;
        auto& figuresOfCode = figures[code.toStdString()];
        for (size_t i = 0; i < numFigures; ++i)
            figuresOfCode[i] = readDouble (element, keys[i], std::nan (""));
    }
    changed();
}

std::vector<std::string> CMarginTradingData::getCodes() const
{
    const auto codes = std::views::keys (figures);
    return { codes.begin(), codes.end() };
}

// What a share or sector has in this column. Only columns about margin trading have figures.
std::optional<double> CMarginTradingData::findFigure (const std::string& code, int fieldId) const
{
    const auto* field = std::ranges::find (MarginSortFieldNames, fieldId, &stMarginSortField::fieldId);
    const auto figuresOfCode = figures.find (code);
    if (field == std::end (MarginSortFieldNames) || figuresOfCode == figures.end())
        return std::nullopt;
    const double figure = figuresOfCode->second[(size_t) (field - std::begin (MarginSortFieldNames))];
    return std::isnan (figure) ? std::nullopt : std::optional (figure);
}

//======================================================================================================================
CMarginTradingViewBase::CMarginTradingViewBase (const PanelContext& context)
    : RankingView (context),
      data ([this] { figuresArrived(); }, [this] { figuresFailed(); })
{
    showFailuresOf (data.getQuestion());
    addChildComponent (loading);

    // The exchange makes a pool of shares from these figures. When the pool changes, the figures have changed, so they are asked for again.
    poolNews = poolUpdateFeed().subscribe ([this] (const std::string& json, const std::string&)
    {
        if (parsePush (json).path.contains ("LrclStockPool"))
            refresh();
    });
    resumptions = poolUpdateFeed().resumed.subscribe ([this] { refresh(); });    // such news may have been missed
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
    {
        data.clear();
        updateVisibleRows();
    });
}

void CMarginTradingViewBase::figuresArrived()
{
    loading.stopLoading();
    showRanking();
    updateVisibleRows();
}

// Empties the list, and asks for the figures by which it will be ranked. Without a block it stays empty.
void CMarginTradingViewBase::ask (const stMarginTradingType& wanted)
{
    data.request (wanted);
    if (wanted.blockId.isEmpty())
        loading.stopLoading();
    else
        loading.startLoading();
    emptyUntilRanked (wanted.getRankedBlock());
}

// Ranks all members of a block. If it is a sector that the user has chosen in a list, sectorList is that list.
void CMarginTradingViewBase::showAll (const juce::String& blockId, const juce::String& sectorList)
{
    searchResult.clear();
    const bool isChosenSector = sectorList.isNotEmpty();
    ask (isChosenSector ? stMarginTradingType { .blockId = sectorList, .memberBlock = blockId } : stMarginTradingType { blockId });
}

// Shows only what a search has found: these shares or sectors, which are members of the list.
void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    searchResult = codes;
    const bool hasFiguresOfList = data.getRequest() == stMarginTradingType { list } && data.hasFigures();
    if (! hasFiguresOfList)
        return ask ({ list });
    resetToTop();
    showRanking();
}

// Lists everything that has margin trading figures. During a search, only what was searched for.
void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    if (! searchResult.empty())
    {
        const auto wasNotFound = [this] (const std::string& code) { return std::ranges::find (searchResult, code) == searchResult.end(); };
        std::erase_if (codes, wasNotFound);
        if (codes.empty() && onNothingFound)
            return onNothingFound();
    }
    const auto& block = data.getRequest().getRankedBlock();
    const juce::String allShares;
    takeOrderFromBlock (isSectorListBlock (block) ? block : allShares);
    refreshResultStocks (codes);
}

// The user has clicked the title of a column. If its figures haven't come yet, the rows get their new order later.
void CMarginTradingViewBase::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)                                      // the column can't be sorted
        return;
    setOrderOfNextRows (field, descending);
    if (data.hasFigures())
        showRanking();
    if (hasFailed())
        refresh();
}

// The list is ranked by margin trading only: the user can't sort by price ("XianJia") or change ("ZhangFu%").
void CMarginTradingViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == "XianJia" || column.key == "ZhangFu%")
            column.flags &= ~TableColumns::sortable;
}

void CMarginTradingViewBase::reloadData()
{
    RankingView::reloadData();
    refresh();
}

// Asks for newer figures. Those on show stay until the answer comes.
void CMarginTradingViewBase::refresh()
{
    if (data.getRequest().blockId.isEmpty())
        return;
    data.refresh();
    if (! data.hasFigures())
        loading.startLoading();
}

void CMarginTradingViewBase::resized()
{
    RankingView::resized();
    loading.setBounds (getTable().getBounds().withTrimmedTop (26));                             // below the titles
}

//======================================================================================================================
CMarginFinancingComponent::CMarginFinancingComponent (const PanelContext& context)
    : RankingPage (context, [] (const PanelContext& inner) { return std::make_unique<CMarginTradingViewBase> (inner); },
                   { .sectors = sectorColumns, .shares = shareColumns })
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::currentTab); };
    searchBar.onSearchEnded = searchBar.onCleared = searchBar.onReset = [this] { showBlock (getBlockId()); };
    addAndMakeVisible (searchBar);
}

// The user has clicked a tab, which ends a search.
void CMarginFinancingComponent::showTab (const juce::String& block)
{
    searchBar.showText ({});
    showBlock (block);
}

// Shows the tab that the user left on this page, with its lists sorted as they were.
void CMarginFinancingComponent::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = getFormerState();
    const auto formerBlock = blockIdOfListKey (state["tab_id"].toString());
    if (formerBlock.isNotEmpty())
        restoreOrder (formerBlock, state);
    restoreListStates (state);
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getBlockId();
    selectTab (block);
    showBlock (block);
}

// Sorts the lists of a tab as when the user left the page. If the tab has sectors, their list is the upper one, else that of the shares.
void CMarginFinancingComponent::restoreOrder (const juce::String& blockId, const juce::var& formerState)
{
    const bool hasSectors = isSectorListBlock (blockId);
    auto& upperList = hasSectors ? getSectorList() : getShareList();
    if (const int field = readInt (formerState, "block_sort_id"); field != 0)
        upperList.setSortField (field);
    if (const int field = readInt (formerState, "stock_sort_id"); field != 0 && hasSectors)
        getShareList().setSortField (field);
}

// What the page needs in order to look the same when the user comes back: its tab, and the column by which each list is sorted.
juce::var CMarginFinancingComponent::getPageState() const
{
    const int fieldOfSectors = getSectorList().getModel().getRequest().sortField;
    const int fieldOfShares = getShareList().getModel().getRequest().sortField;
    const bool hasSectors = showsSectors();              // else there is only one list
    return withListStates ({ { "tab_id", listKeyOfBlockId (getBlockId()) },
                             { "block_sort_id", hasSectors ? fieldOfSectors : fieldOfShares },
                             { "stock_sort_id", hasSectors ? fieldOfShares : 0 } });
}
