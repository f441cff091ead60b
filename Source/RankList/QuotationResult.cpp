#include <unordered_set>

#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"

namespace
{
// Puts codes into the order in which the rows stand. Codes without a row follow.
std::vector<std::string> sortLikeRows (const std::vector<std::string>& codes, const std::vector<v1::Minimal>& rows)
{
    std::vector<std::string> sorted;
    std::unordered_set<std::string> unsorted (codes.begin(), codes.end());
    for (const auto& row : rows)
        if (unsorted.erase (row.code) > 0)               // 0: the code of this row isn't among them.
            sorted.push_back (row.code);
    std::ranges::copy_if (codes, std::back_inserter (sorted), [&] (const auto& code) { return unsorted.contains (code); });
    return sorted;
}
}

std::vector<std::string> CQuotationViewWithResult::getCodes() const { return ns_quote::getCodesOf (model->getAllRows()); }

// Lists the shares that a search has found.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    const auto formerPlace = takePlaceAmong (codes);
    resetToTop (formerPlace.code);
    listUnsorted (codes);
    restorePlace (formerPlace);
    showInChosenOrder (codes);
}

// Where the user left the list, and the share that he had selected, if it's among these.
CQuotationViewBase::Place CQuotationViewWithResult::takePlaceAmong (const std::vector<std::string>& codes)
{
    auto place = codes.empty() ? Place() : takePlaceToRestore (model->getRequest().blockId);
    const bool isListed = std::ranges::find (codes, place.code.toStdString()) != codes.end();
    if (! isListed)
        place.code = {};
    return place;
}

// Lists securities in the given order, without selecting any.
void CQuotationViewWithResult::listUnsorted (const std::vector<std::string>& codes)
{
    stopSortingByQuotes();
    model->listener = nullptr;
    model->reset();
    model->setStockList (codes);
    model->listener = this;
    refreshRows();
}

// Lists what the same selection finds now. The user's order and selection stay.
void CQuotationViewWithResult::refreshResultStocks (const std::vector<std::string>& codes)
{
    const bool wasEmpty = model->getNumRows() == 0;
    if (wasEmpty)
        setResultStocks (codes);
    else if (codes.empty())
    {
        stopSortingByQuotes();
        model->setStockList (codes);
    }
    else
        showInChosenOrder (codes);
    updateVisibleRows();                                 // Shares that stay in their rows may have newer figures.
}

// Lists a whole block, such as a sector, in place of a result.
void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    stopSortingByQuotes();
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

// Sorts the list in the same order as this block of the market.
void CQuotationViewWithResult::sortLikeBlock (const juce::String& blockId)
{
    if (blockToSortLike == blockId)
        return;
    blockToSortLike = blockId;
    stopSortingByQuotes();
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)                                      // The list can't be sorted by this column.
        return;
    auto next = model->getRequest();
    next.sortField = field;
    next.descending = descending;
    model->prepareRequest (next);
    showInChosenOrder (getCodes());
}

// Lists securities in the order that the user has chosen by a click on a column's title.
void CQuotationViewWithResult::showInChosenOrder (const std::vector<std::string>& codes)
{
    if (isSortedByQuotes())
        return sortByQuotes (codes);
    stopSortingByQuotes();
    if (! codes.empty())
        sortByOtherFigures (codes);
}

bool CQuotationViewWithResult::isSortedByQuotes() const
{
    const int field = model->getRequest().sortField;
    return ! needsValueProvider (field) && model->isQuoteField (field);
}

// Sorts securities by figures such as a company's profit. Until the figures are known, the given order stays.
void CQuotationViewWithResult::sortByOtherFigures (const std::vector<std::string>& codes)
{
    const auto& order = model->getRequest();
    const bool areFiguresMissing = needsValueProvider (order.sortField) && model->valueProvider == nullptr;
    if (areFiguresMissing)
        model->setStockList (codes);
    else
        model->setStockListSorted (codes, order.sortField, order.descending);
}

// Sorts securities by a figure of their quotes, such as the price. Until the new order arrives, the rows stay as they are.
void CQuotationViewWithResult::sortByQuotes (const std::vector<std::string>& codes)
{
    if (codes.empty())
        return;
    if (hasOrderArrived())
        return showInOrderOfBlock (codes);
    const auto codesForNow = sortLikeRows (codes, model->getAllRows());
    if (codesForNow != getCodes())
        model->setStockList (codesForNow);
    if (isOrderRequested())
        sortedBlock->members->reload();
    else
        requestOrder();
}

bool CQuotationViewWithResult::hasOrderArrived() const { return isOrderRequested() && sortedBlock->members->getRow (0) != nullptr; }

// True if the order that the user has chosen was requested already.
bool CQuotationViewWithResult::isOrderRequested() const
{
    if (sortedBlock == nullptr)
        return false;
    const auto& requested = sortedBlock->members->getRequest();
    const auto& chosen = model->getRequest();
    return requested.sortField == chosen.sortField && requested.descending == chosen.descending;
}

// Requests a block of the market in the order that the user has chosen.
void CQuotationViewWithResult::requestOrder()
{
    const auto& chosen = model->getRequest();
    sortedBlock = std::make_unique<SortedBlock> (*this);
    auto& members = *sortedBlock->members;
    members.listener = sortedBlock.get();
    members.setActive (isVisible());
    members.request ({ .blockId = blockToSortLike.toStdString(), .sortField = chosen.sortField, .descending = chosen.descending });
}

// Lists securities in the order in which they stand in the sorted block. Those that it lacks follow.
void CQuotationViewWithResult::showInOrderOfBlock (std::vector<std::string> codes)
{
    std::ranges::sort (codes);
    model->setStockList (sortLikeRows (codes, sortedBlock->members->getAllRows()));
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (sortedBlock != nullptr)
        sortedBlock->members->setActive (isVisible());
}
