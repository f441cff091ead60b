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

// A ranking lists the members of a block: the shares of a market, the shares of a sector (such as the banks), or all
// sectors of one kind (such as all industries). This makes the request for figures about the members.
stMarginTradingType makeRequest (const juce::String& block)
{
    // For a sector, the request also names the block of all sectors of its kind. For the shares of the banks, blockId stands
    // for all industries, and memberBlock for the banks.
    const auto allSectorsOfItsKind = sectorListOfBlock (block);
    const bool isSector = allSectorsOfItsKind.isNotEmpty();
    if (isSector)
        return { .blockId = allSectorsOfItsKind, .memberBlock = block };
    return { .blockId = block };
}

// Asks for the figures of a ranking. The exchange sorts them by any column, as the ranking is sorted later.
void askExchange (const stMarginTradingType& wanted, JsonCallback callback)
{
    const auto anyColumn = MarginSortFieldNames[0].name.toStdString();
    constexpr bool descending = true;
    dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(), anyColumn, descending, std::move (callback));
}
}

CMarginTradingData::CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure)
    : tellOwner (std::move (onChanged)), question ([this] (const juce::var& answer) { readFigures (answer); }, std::move (onFailure)) {}

// Asks the exchange for the figures of a ranking about margin trading, which means buying with borrowed money, and
// selling borrowed shares. readFigures() gets the answer.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    latestRequest = wanted;
    figures.clear();
    if (wanted.isEmpty())
        question.cancel();
    else
        question.ask ([wanted] (JsonCallback callback) { askExchange (wanted, std::move (callback)); });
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

// The user has searched for something in a ranking, and this lists only what he has found. The block is the group of
// shares or sectors in which it was found.
void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& blockId)
{
    // showRanking() lists only these.
    searchResult = codes;

    // The exchange sends the figures of the whole block. As soon as they arrive, showRanking() is called.
    if (! data.hasFiguresOf ({ .blockId = blockId }))
        return showWhenFiguresArrive ({ .blockId = blockId });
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

// Builds a page with several tabs, and shows the page as the user left it. Each tab ranks the members of one "block":
// either the shares of a market, for example, or all industries.
void CMarginFinancingComponent::applyLayoutParams (const juce::var& settings)
{
    // The settings are the same for every user, and tell what the page consists of.
    RankingPage::applyLayoutParams (settings);

    // The former state tells what this user had chosen on the page. At his first visit, there is none, and the page
    // begins with its default block.
    const auto formerState = getFormerState();
    const auto formerBlock = blockIdOfListKey (formerState["tab_id"].toString());
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getCurrentBlock();

    // The lists are still empty. Once they are filled, they have the same order, selected rows and scroll positions as
    // before.
    restoreOrder (block, formerState);
    restoreListStates (formerState);

    // selectTab() only marks the tab, and showBlock() fills the lists.
    selectTab (block);
    showBlock (block);
}

// A page ranks shares. On some tabs, a list of sectors (groups of shares, such as an industry) stands above that of the
// shares. When the user comes back to the page, this sorts the lists by the columns that he had chosen.
void CMarginFinancingComponent::restoreOrder (const juce::String& blockId, const juce::var& formerState)
{
    // On a tab without sectors, the shares are the upper list, and there is no lower one.
    const bool hasSectors = isSectorListBlock (blockId);
    auto& upperList = hasSectors ? getSectorList() : getShareList();

    // Each column that can be sorted has the number of a field. 0 means that none is known.
    const int fieldOfUpperList = readInt (formerState, orderOfUpperList);
    const int fieldOfLowerList = readInt (formerState, orderOfLowerList);
    if (fieldOfUpperList != 0)
        upperList.setSortField (fieldOfUpperList);
    if (fieldOfLowerList != 0 && hasSectors)
        getShareList().setSortField (fieldOfLowerList);
}

// Returns what this page needs in order to look the same when the user comes back: the tab, the column by which each
// list is sorted, the selected rows and the scroll positions.
juce::var CMarginFinancingComponent::getPageState() const
{
    juce::NamedValueSet state { { "tab_id", listKeyOfBlockId (getCurrentBlock()) } };

    // sortField is a number that stands for the column by which a list is sorted.
    const int sortFieldOfSectors = getSectorList().getModel().getRequest().sortField;
    const int sortFieldOfShares = getShareList().getModel().getRequest().sortField;

    // Some tabs have two lists: sectors (groups of shares, such as an industry), and below them shares. On the other
    // tabs, the shares are the upper list, and there is no lower one.
    constexpr int noSortField = 0;
    state.set (orderOfUpperList, tabHasSectors() ? sortFieldOfSectors : sortFieldOfShares);
    state.set (orderOfLowerList, tabHasSectors() ? sortFieldOfShares : noSortField);

    // Add the selected rows and the scroll positions.
    return withListStates (state);
}
