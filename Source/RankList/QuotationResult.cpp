#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Blocks.h"

namespace
{
// Puts codes into the order in which the rows stand. Those that have no row yet follow.
void sortLikeRows (std::vector<std::string>& codes, const std::vector<v1::Minimal>& rows)
{
    std::unordered_map<std::string, int> rowOfCode;
    for (const auto& row : rows)
        rowOfCode.emplace (row.code, static_cast<int> (rowOfCode.size()));
    std::ranges::stable_sort (codes, {}, [&] (const auto& code)
    {
        const auto row = rowOfCode.find (code);
        return row != rowOfCode.end() ? row->second : std::numeric_limits<int>::max();
    });
}
}

CQuotationViewWithResult::~CQuotationViewWithResult() = default;

std::vector<std::string> CQuotationViewWithResult::getCodes() const { return ns_quote::getCodesOf (model->getAllRows()); }

// Lists what a selection has found, from the top. A page that the user comes back to selects the same share as when he left.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    sortedMarket = nullptr;
    const auto place = codes.empty() ? Place() : takePlaceToRestore (model->getBlock().blockId);
    const bool isSelectionListed = std::ranges::find (codes, place.code.toStdString()) != codes.end();
    resetToTop (isSelectionListed ? place.code : juce::String());
    if (! place.showsSelection)
        scrollsToSelection = false;

    model->listener = nullptr;                           // so that no row is selected before they are in order
    model->reset();
    model->setStockList (codes);
    model->listener = this;
    refreshRows();
    getTable().getView().scrollToRow (place.firstRow);
    if (isSelectionListed)
        showInLinkedPanels (place.code);
    showInChosenOrder (codes);
}

// Lists what the same selection finds now. The user's order and selection stay.
void CQuotationViewWithResult::refreshResultStocks (const std::vector<std::string>& codes)
{
    if (model->getNumRows() == 0)
        setResultStocks (codes);
    else if (codes.empty())
    {
        sortedMarket = nullptr;
        model->setStockList (codes);
    }
    else
        showInChosenOrder (codes);
    updateVisibleRows();                                 // rows may stand where they stood, with newer figures
}

void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    sortedMarket = nullptr;
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

void CQuotationViewWithResult::takeOrderFromBlock (const juce::String& blockId)
{
    if (std::exchange (orderingBlock, blockId) != blockId)
        sortedMarket = nullptr;
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    const bool isSortable = field != 0;
    if (! isSortable)
        return;
    auto next = model->getBlock();
    next.sortField = field;
    next.descending = descending;
    model->prepareRequest (next);
    showInChosenOrder (getCodes());
}

// Lists these securities in the order that the user has chosen by a column's title.
void CQuotationViewWithResult::showInChosenOrder (const std::vector<std::string>& codes)
{
    const int field = model->getBlock().sortField;
    const bool isByQuotes = field > 0 && ! needsValueProvider (field) && ! isCompanyField (field);
    if (! isByQuotes)
        sortedMarket = nullptr;
    if (codes.empty())
        return;

    const bool areValuesMissing = needsValueProvider (field) && ! model->valueProvider;
    if (isByQuotes)
        followMarketOrder (codes);
    else if (areValuesMissing)
        model->setStockList (codes);
    else
        model->setStockListSorted (codes, field, model->getBlock().descending);
}

// Only the rows on screen have quotes. To sort a list by quotes all the same, it takes the order of the whole market, which the market data
// library keeps up to date.
void CQuotationViewWithResult::followMarketOrder (std::vector<std::string> codes)
{
    const auto chosen = model->getBlock();
    const bool isOrderRequested = sortedMarket != nullptr && sortedMarket->model->getBlock().sortField == chosen.sortField
                               && sortedMarket->model->getBlock().descending == chosen.descending;
    const bool hasOrderArrived = isOrderRequested && sortedMarket->model->getRow (0) != nullptr;
    if (hasOrderArrived)
        return showInMarketOrder (std::move (codes));

    sortLikeRows (codes, model->getAllRows());           // until the market's order is here
    if (codes != getCodes())
        model->setStockList (codes);
    if (isOrderRequested)
        return sortedMarket->model->reload();            // asks again only if the library didn't know the block yet

    sortedMarket = std::make_unique<SortedMarket> (*this);
    sortedMarket->model->listener = sortedMarket.get();
    sortedMarket->model->setActive (isVisible());
    sortedMarket->model->request ({ .blockId = (orderingBlock.isEmpty() ? juce::String (AllSharesBlock) : orderingBlock).toStdString(),
                                    .sortField = chosen.sortField, .descending = chosen.descending });
}

// Lists securities in the order of the whole market. What the market's order lacks, such as indices and unknown codes, follows by code.
void CQuotationViewWithResult::showInMarketOrder (std::vector<std::string> codes)
{
    std::unordered_set<std::string> codesWithoutPlace (codes.begin(), codes.end());
    std::vector<std::string> sorted;
    for (const auto& row : sortedMarket->model->getAllRows())
        if (const bool isListed = codesWithoutPlace.erase (row.code) > 0; isListed)
            sorted.push_back (row.code);

    std::ranges::sort (codes);
    std::ranges::copy_if (codes, std::back_inserter (sorted), [&] (const auto& code) { return codesWithoutPlace.contains (code); });
    model->setStockList (sorted);
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (sortedMarket != nullptr)
        sortedMarket->model->setActive (isVisible());
}
