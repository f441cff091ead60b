#include "capital/MarginRanking.h"

#include <cmath>
#include <ranges>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

namespace
{
constexpr int sectorColumns = 32, shareColumns = 33;     // sets of columns, as constants/Columns.h lists them
constexpr auto orderOfUpperList = "block_sort_id", orderOfLowerList = "stock_sort_id";         // in the state of the page

bool isAboutMarginTrading (const std::string& message) { return parsePush (message).path.contains ("LrclStockPool"); }

// The request for the figures of all members of a block. A sector is requested by two ids: that of the list that contains it, and its own.
stMarginTradingType makeRequest (const juce::String& block)
{
    const auto listOfSectors = sectorListOfBlock (block);        // empty if the block isn't a sector
    const bool isSector = listOfSectors.isNotEmpty();
    if (isSector)
        return { .blockId = listOfSectors, .memberBlock = block };
    return { .blockId = block };
}
}

CMarginTradingData::CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure)
    : tellOwner (std::move (onChanged)), question ([this] (const juce::var& answer) { readFigures (answer); }, std::move (onFailure)) {}

// Asks for the margin trading figures of all members of a block. If memberBlock names a sector of the block, only this sector's shares are meant.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    latestRequest = wanted;
    figures.clear();
    if (wanted.blockId.isEmpty())
        return question.cancel();                        // Without a block, there is nothing to ask.
    question.ask ([wanted] (JsonCallback callback)
    {
        const auto sortedBy = MarginSortFieldNames[0].name.toStdString();        // Any will do: the order of the answer isn't used.
        constexpr bool descending = true;
        dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(), sortedBy, descending, std::move (callback));
    });
}

// The exchange has answered with the figures of each share or sector. A figure that the answer lacks becomes NaN.
void CMarginTradingData::readFigures (const juce::var& answer)
{
    constexpr int success = 0, noStatus = -1;
    if (readInt (answer, "code", noStatus) != success)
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
    newFigures = poolUpdateFeed().subscribe ([this] (const std::string& message, const std::string&)
    {
        if (isAboutMarginTrading (message))
            refresh();
    });
    resumptions = poolUpdateFeed().resumed.subscribe ([this] { refresh(); });
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { clearFigures(); });
}

void CMarginTradingViewBase::clearFigures() { data.clear(); updateVisibleRows(); }

void CMarginTradingViewBase::figuresArrived() { loading.stopLoading(); showRanking(); updateVisibleRows(); }

// Asks for the figures of all members of a block. The list is empty until figuresArrived() fills it.
void CMarginTradingViewBase::showWhenFiguresArrive (const stMarginTradingType& wanted)
{
    data.request (wanted);
    prepareToSortMembersOf (wanted.getBlockToRank());
    showEmptyListFor (wanted.getBlockToRank());
    if (data.getQuestion().isWaiting())
        loading.startLoading();
    else
        loading.stopLoading();                           // Without a block, nothing was asked for.
}

// Ranks all members of a block, for instance all shares of a sector.
void CMarginTradingViewBase::showMembersOf (const juce::String& block)
{
    searchResult.clear();
    showWhenFiguresArrive (makeRequest (block));
}

// Ranks only these members of the block, as soon as the figures of the block are there.
void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& blockId)
{
    searchResult = codes;                                // showRanking() lists only these.
    if (! data.hasFiguresOf ({ .blockId = blockId }))
        return showWhenFiguresArrive ({ .blockId = blockId });                   // calls showRanking() as soon as the figures are there
    resetToTop();
    showRanking();
}

// Lists all shares or sectors that have margin trading figures. During a search, it lists only those that the search has found.
void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    if (isSearching())
    {
        std::erase_if (codes, [this] (const auto& code) { return std::ranges::find (searchResult, code) == searchResult.end(); });
        if (codes.empty())
            return onNothingFound();
    }
    refreshListedStocks (codes);
}

// The user has clicked the title of a column. Figures on their way will be sorted when they arrive. Figures that failed are asked for again.
void CMarginTradingViewBase::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)                                      // The list can't be sorted by this column.
        return;
    model->prepareOrder (field, descending);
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

void CMarginTradingViewBase::reloadData() { RankingView::reloadData(); refresh(); }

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
    const auto listWholeTab = [this] { showBlock (getCurrentBlock()); };         // A block is the group of shares or sectors that a tab lists.
    searchBar.onSearchEnded = searchBar.onCleared = searchBar.onReset = listWholeTab;
    addAndMakeVisible (searchBar);
}

// The user has clicked a tab, which ends a search.
void CMarginFinancingComponent::showTab (const juce::String& block) { searchBar.showText ({}); showBlock (block); }

// Shows the tab that the user left on this page, with its lists sorted as they were.
void CMarginFinancingComponent::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = getFormerState();
    const auto formerBlock = blockIdOfListKey (state["tab_id"].toString());      // Each tab shows a block.
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getCurrentBlock();
    restoreOrder (block, state);
    restoreListStates (state);                           // also selected rows, scroll positions and widths of columns
    selectTab (block);                                   // only marks the tab
    showBlock (block);                                   // fills the lists
}

// Sorts the lists by the columns that the user had chosen. On a tab without sectors, the shares are the upper list, and there is no lower one.
void CMarginFinancingComponent::restoreOrder (const juce::String& blockId, const juce::var& formerState)
{
    const bool hasSectors = isSectorListBlock (blockId);
    auto& upperList = hasSectors ? getSectorList() : getShareList();
    const int fieldOfUpperList = readInt (formerState, orderOfUpperList);
    const int fieldOfLowerList = readInt (formerState, orderOfLowerList);
    if (fieldOfUpperList != 0)
        upperList.setSortField (fieldOfUpperList);
    if (fieldOfLowerList != 0 && hasSectors)
        getShareList().setSortField (fieldOfLowerList);
}

// What the page needs in order to look the same when the user comes back: its tab, and by which fields its lists are sorted.
juce::var CMarginFinancingComponent::getPageState() const
{
    constexpr int noField = 0;
    const int fieldOfSectors = getSectorList().getModel().getRequest().sortField;
    const int fieldOfShares = getShareList().getModel().getRequest().sortField;
    juce::NamedValueSet state { { "tab_id", listKeyOfBlockId (getCurrentBlock()) } };
    state.set (orderOfUpperList, tabHasSectors() ? fieldOfSectors : fieldOfShares);
    state.set (orderOfLowerList, tabHasSectors() ? fieldOfShares : noField);
    return withListStates (state);
}
