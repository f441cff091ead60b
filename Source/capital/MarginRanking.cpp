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
    : tellOwner (std::move (onChanged)),
      question ([this] (const juce::var& answer) { readFigures (answer); }, std::move (onFailure)) {}

// Asks for the margin trading figures of all members of a block.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    latestRequest = wanted;
    figures.clear();
    if (wanted.blockId.isEmpty())
        return question.cancel();
    question.ask ([wanted] (JsonCallback callback)
    {
        // The list sorts the figures itself, so any order of the answer will do.
        constexpr bool descending = true;
        const auto anyFigure = MarginSortFieldNames[0].name.toStdString();
        dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(), anyFigure, descending, std::move (callback));
    });
}

// The exchange has answered with the figures of each share or sector. A figure that the answer lacks becomes NaN.
void CMarginTradingData::readFigures (const juce::var& answer)
{
    constexpr int success = 0, noStatus = -1;
    const int status = readInt (answer, "code", noStatus);
    if (status != success)
        return question.askAgainLater();
    std::array<juce::Identifier, numFigures> namesOfFigures;
    for (size_t i = 0; i < numFigures; ++i)
        namesOfFigures[i] = juce::String (MarginSortFieldNames[i].name);

    figures.clear();
    for (const auto& element : readElements (answer, "data"))
    {
        const auto code = readText (element, "marketCode");
        if (code.isEmpty())
            continue;
        auto& figuresOfCode = figures[code.toStdString()];
        for (size_t i = 0; i < numFigures; ++i)
            figuresOfCode[i] = readDouble (element, namesOfFigures[i], std::nan (""));
    }
    tellOwner();
}

std::vector<std::string> CMarginTradingData::getCodes() const
{
    const auto codes = std::views::keys (figures);
    return { codes.begin(), codes.end() };
}

// What a share or sector has in the column of this field. Nothing if the exchange hasn't sent it, or if the column isn't about margin trading.
std::optional<double> CMarginTradingData::findFigure (const std::string& code, int fieldId) const
{
    const auto figuresOfCode = figures.find (code);
    if (figuresOfCode == figures.end())
        return std::nullopt;
    for (size_t i = 0; i < numFigures; ++i)
    {
        const double figure = figuresOfCode->second[i];
        if (MarginSortFieldNames[i].fieldId == fieldId && ! std::isnan (figure))
            return figure;
    }
    return std::nullopt;
}

//======================================================================================================================
// A list of shares or sectors that is ranked by margin trading.
CMarginTradingViewBase::CMarginTradingViewBase (const PanelContext& context)
    : RankingView (context), data ([this] { figuresArrived(); }, [this] { figuresFailed(); })
{
    showFailuresOf (data.getQuestion());
    addChildComponent (loading);

    // The exchange picks a pool of shares by the latest margin trading figures. News of this pool means that there are newer figures.
    poolNews = poolUpdateFeed().subscribe ([this] (const std::string& json, const std::string&)
    {
        if (parsePush (json).path.contains ("LrclStockPool"))
            refresh();
    });
    resumptions = poolUpdateFeed().resumed.subscribe ([this] { refresh(); });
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
void CMarginTradingViewBase::requestFigures (const stMarginTradingType& wanted)
{
    data.request (wanted);
    if (wanted.blockId.isEmpty())
        loading.stopLoading();
    else
        loading.startLoading();
    emptyUntilFiguresArrive (wanted.getRankedBlock());
}

// Ranks all members of a block. For the shares of a sector, the exchange also wants to know the list in which this sector stands.
void CMarginTradingViewBase::showAll (const juce::String& blockId)
{
    searchResult.clear();
    const auto listOfSector = sectorListOfBlock (blockId);
    if (listOfSector.isNotEmpty())
        requestFigures ({ .blockId = listOfSector, .memberBlock = blockId });
    else
        requestFigures ({ .blockId = blockId });
}

// Lists only those members of the block that a search has found.
void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& blockId)
{
    searchResult = codes;
    const stMarginTradingType wholeBlock { .blockId = blockId };
    const bool hasFiguresOfBlock = data.getRequest() == wholeBlock && data.hasFigures();
    if (! hasFiguresOfBlock)
        return requestFigures (wholeBlock);
    resetToTop();
    showRanking();
}

// Lists all shares or sectors that have margin trading figures. During a search, it lists only those that the search has found.
void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    const bool isSearching = ! searchResult.empty();
    if (isSearching)
    {
        std::erase_if (codes, [this] (const auto& code) { return std::ranges::find (searchResult, code) == searchResult.end(); });
        if (codes.empty())
            return onNothingFound();
    }
    sortFoundLikeBlock (data.getRequest().getRankedBlock());
    refreshResultStocks (codes);
}

// The user has clicked the title of a column. If the figures haven't come yet, the rows are sorted later.
void CMarginTradingViewBase::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    const bool isSortable = field != 0;
    if (! isSortable)
        return;
    sortLaterBy (field, descending);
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

// Asks for newer figures. The figures on show stay until the answer comes. If there are none, an animation says that they are on their way.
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
    : RankingPage (context, makeList<CMarginTradingViewBase>, { .ofSectors = sectorColumns, .ofShares = shareColumns })
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::currentTab); };
    for (auto* onSearchOver : { &searchBar.onSearchEnded, &searchBar.onCleared, &searchBar.onReset })
        *onSearchOver = [this] { showBlock (getCurrentBlock()); };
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
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getCurrentBlock();
    restoreOrder (block, state);
    restoreListStates (state);
    selectTab (block);
    showBlock (block);
}

// Sorts the lists by the columns that the user had chosen. If the tab has sectors, "block_sort_id" is for them, and otherwise for the shares.
void CMarginFinancingComponent::restoreOrder (const juce::String& blockId, const juce::var& formerState)
{
    const bool hasSectors = isSectorListBlock (blockId);
    const int fieldOfSectors = hasSectors ? readInt (formerState, "block_sort_id") : 0;
    const int fieldOfShares = readInt (formerState, hasSectors ? "stock_sort_id" : "block_sort_id");
    if (fieldOfSectors != 0)
        getSectorList().setSortField (fieldOfSectors);
    if (fieldOfShares != 0)
        getShareList().setSortField (fieldOfShares);
}

// What the page needs in order to look the same when the user comes back: its tab, and the column by which each list is sorted.
juce::var CMarginFinancingComponent::getPageState() const
{
    const int fieldOfSectors = getSectorList().getModel().getRequest().sortField;
    const int fieldOfShares = getShareList().getModel().getRequest().sortField;
    return withListStates ({ { "tab_id", listKeyOfBlockId (getCurrentBlock()) },
                             { "block_sort_id", tabHasSectors() ? fieldOfSectors : fieldOfShares },
                             { "stock_sort_id", tabHasSectors() ? fieldOfShares : 0 } });
}
