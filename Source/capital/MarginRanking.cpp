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
    // The exchange finds a sector only within the block of all sectors of its kind. So for the shares of the banks,
    // blockId stands for all industries, and memberBlock for the banks.
    const auto allSectorsOfItsKind = sectorListOfBlock (block);
    const bool isSector = allSectorsOfItsKind.isNotEmpty();
    if (isSector)
        return { .blockId = allSectorsOfItsKind, .memberBlock = block };
    return { .blockId = block };
}
}

CMarginTradingData::CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure)
    : tellOwner (std::move (onChanged)), question ([this] (const juce::var& answer) { readFigures (answer); }, std::move (onFailure)) {}

// Asks the exchange for figures about margin trading, which means buying with borrowed money, and selling borrowed
// shares. `wanted` tells which shares or sectors (groups of shares, such as an industry) the figures are about.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    latestRequest = wanted;
    figures.clear();

    // Without a group, there is nothing to ask. An answer that is still on its way is ignored.
    if (wanted.blockId.isEmpty())
        return question.cancel();

    // Three requests are possible:
    // - blockId names a group of shares, such as a market. The answer has figures for each share of the group.
    // - blockId stands for all sectors of a kind, such as all industries. The answer has figures for each industry.
    // - memberBlock also names one industry, such as banking. The answer has figures for each share of that industry.
    // readFigures() gets the answer.
    question.ask ([wanted] (JsonCallback callback)
    {
        // The exchange wants to know how to sort its answer. Any order will do, as the list is sorted later.
        const auto sortedBy = MarginSortFieldNames[0].name.toStdString();
        constexpr bool descending = true;
        dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(), sortedBy, descending, std::move (callback));
    });
}

// Margin trading means buying with borrowed money, and selling borrowed shares. The exchange has answered with several
// figures about it for each share or sector (a group of shares).
void CMarginTradingData::readFigures (const juce::var& answer)
{
    // Any other status is an error.
    constexpr int success = 0, noStatus = -1;
    if (readInt (answer, "code", noStatus) != success)
        return question.askAgainLater();

    // Make the names by which the figures are found in the answer. They are the same for all shares.
    std::array<juce::Identifier, numFigures> namesOfFigures;
    for (size_t i = 0; i < numFigures; ++i)
        namesOfFigures[i] = juce::String (MarginSortFieldNames[i].name);

    figures.clear();
    for (const auto& element : readElements (answer, "data"))
    {
        const auto code = readText (element, "marketCode");
        if (code.isEmpty())
            continue;

        // A figure that the answer lacks becomes NaN ("not a number").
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

// A ranking of shares has columns about margin trading, which means buying with borrowed money, and selling borrowed
// shares. This finds the figure of a share for one column. The column is given by the number of its field.
std::optional<double> CMarginTradingData::findFigure (const std::string& code, int fieldId) const
{
    const auto figuresOfCode = figures.find (code);
    if (figuresOfCode == figures.end())
        return std::nullopt;

    // MarginSortFieldNames tells to which field each figure belongs. A figure that the exchange hasn't sent is NaN.
    for (size_t i = 0; i < numFigures; ++i)
    {
        const double figure = figuresOfCode->second[i];
        if (MarginSortFieldNames[i].fieldId == fieldId && ! std::isnan (figure))
            return figure;
    }

    // The column may also be about something else, such as the price.
    return std::nullopt;
}

//======================================================================================================================
// Makes a list that ranks shares or sectors by margin trading, which means buying with borrowed
// money, and selling borrowed shares.
CMarginTradingViewBase::CMarginTradingViewBase (const PanelContext& context)
    : RankingView (context), data ([this] { figuresArrived(); }, [this] { figuresFailed(); })
{
    // If the exchange can't send the figures, the list says so. While they are on their way, it shows an animation.
    showFailuresOf (data.getQuestion());
    addChildComponent (loading);

    // The exchange tells when it has newer figures, also about other subjects.
    newFigures = poolUpdateFeed().subscribe ([this] (const std::string& message, const std::string&)
    {
        if (isAboutMarginTrading (message))
            refresh();
    });

    // After an interruption, such a message may have been missed.
    resumptions = poolUpdateFeed().resumed.subscribe ([this] { refresh(); });

    // On a new trading day, the former figures no longer count.
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { clearFigures(); });
}

void CMarginTradingViewBase::clearFigures() { data.clear(); updateVisibleRows(); }

void CMarginTradingViewBase::figuresArrived() { loading.stopLoading(); showRanking(); updateVisibleRows(); }

// This list ranks the shares of a group, called a block, by margin trading: buying with borrowed money, and selling
// borrowed shares. This asks for their figures. The list is empty until figuresArrived() fills it.
void CMarginTradingViewBase::showWhenFiguresArrive (const stMarginTradingType& wanted)
{
    data.request (wanted);
    prepareToSortMembersOf (wanted.getBlockToRank());
    showEmptyListFor (wanted.getBlockToRank());

    // An animation shows that the figures are on their way. Without a block, nothing was asked for.
    if (data.getQuestion().isWaiting())
        loading.startLoading();
    else
        loading.stopLoading();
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

// Lists all shares for which the exchange has sent figures about margin trading (buying with borrowed money, and
// selling borrowed shares). If the user has searched for something, only what was found is listed.
void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    if (isSearching())
    {
        const auto wasNotFound = [this] (const auto& code) { return std::ranges::find (searchResult, code) == searchResult.end(); };
        std::erase_if (codes, wasNotFound);

        // If there are no figures for what was found, the page says that nothing was found, in place of this list.
        if (codes.empty())
            return onNothingFound();
    }
    refreshListedStocks (codes);
}

// The user has clicked the title of a column, and the list is sorted by it. Figures that are still on their way will be
// sorted when they arrive.
void CMarginTradingViewBase::sortByColumn (int columnId, bool descending)
{
    // Some columns have no field by which the list can be sorted.
    const int field = getColumnFieldId (columnId);
    if (field == 0)
        return;

    model->prepareOrder (field, descending);
    if (data.hasFigures())
        showRanking();

    // If the exchange has failed to send the figures, the click also asks for them again.
    if (hasFailed())
        refresh();
}

// This list ranks shares by margin trading: buying with borrowed money, and selling borrowed shares. The user can sort
// it by the figures about that, but not by price ("XianJia") or by how much the price has changed ("ZhangFu%").
void CMarginTradingViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == "XianJia" || column.key == "ZhangFu%")
            column.flags &= ~TableColumns::sortable;
}

void CMarginTradingViewBase::reloadData() { RankingView::reloadData(); refresh(); }

// This list ranks shares by margin trading: buying with borrowed money, and selling borrowed shares. The exchange may
// have newer figures, so this asks for them. Those on show stay until the answer comes.
void CMarginTradingViewBase::refresh()
{
    // As long as no group of shares is listed, there is nothing to ask for.
    if (data.getRequest().blockId.isEmpty())
        return;
    data.refresh();

    // Without any figures on show, an animation tells that they are on their way.
    if (! data.hasFigures())
        loading.startLoading();
}

void CMarginTradingViewBase::resized()
{
    RankingView::resized();
    loading.setBounds (getTable().getBounds().withTrimmedTop (26));                             // below the titles
}

//======================================================================================================================
// A page that ranks shares by margin trading, which means buying with borrowed money, and selling borrowed shares. Each
// tab lists one block, which is a group of shares, or of sectors such as industries.
CMarginFinancingComponent::CMarginFinancingComponent (const PanelContext& context)
    : RankingPage (context, makeList<CMarginTradingViewBase>, { .ofSectors = sectorColumns, .ofShares = shareColumns })
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::currentTab); };

    // When the user leaves a search, the tab lists its whole block again.
    const auto listWholeTab = [this] { showBlock (getCurrentBlock()); };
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
