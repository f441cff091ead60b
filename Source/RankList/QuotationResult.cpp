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

// Lists the given shares, such as those that a search has found. If the user comes back to the page, the list scrolls
// to where he left it, and selects the share that he had selected.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    // Find out how far the user had scrolled the list, and which share he had selected (formerPlace.code).
    const auto formerPlace = takeFormerPlace (codes);

    // List the shares as they come. The former share is selected later, when the list has been sorted.
    listUnsorted (codes, formerPlace.code);

    // Scroll to the former place at once.
    restorePlace (formerPlace);

    // Sort the list as the user has chosen.
    showInChosenOrder (codes);
}

// Where the user had scrolled to when he left the page, and the share that he had selected, if it's still listed.
CQuotationViewBase::Place CQuotationViewWithResult::takeFormerPlace (const std::vector<std::string>& codes)
{
    if (codes.empty())
        return {};
    auto place = takePlaceToRestore (model->getRequest().blockId);
    const bool isListed = std::ranges::find (codes, place.code.toStdString()) != codes.end();
    if (! isListed)
        place.code = {};
    return place;
}

// Lists securities that aren't in order yet. The security codeToSelect is selected as soon as they are sorted.
void CQuotationViewWithResult::listUnsorted (const std::vector<std::string>& codes, const juce::String& codeToSelect)
{
    resetToTop (codeToSelect);                           // scrolls to the top, and remembers which security to select
    forgetOrderByQuotes();
    model->reset();
    listSelectingNone (codes);
    refreshRows();
}

// Lists what the same search finds now. The user's order and selection stay.
void CQuotationViewWithResult::refreshListedStocks (const std::vector<std::string>& codes)
{
    const bool wasEmpty = model->getNumRows() == 0;
    if (wasEmpty)
        setResultStocks (codes);
    else if (codes.empty())
        clearResult();
    else
        showInChosenOrder (codes);
    updateVisibleRows();
}

// Lists a whole block, such as a sector, in place of a result.
void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    forgetOrderByQuotes();
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

// The market data library can only sort whole blocks, such as a sector or all shares, but no search result. This
// chooses the block in whose order the search result is listed.
void CQuotationViewWithResult::setBlockToSort (const juce::String& blockId)
{
    if (blockToSort == blockId)
        return;
    blockToSort = blockId;

    // The order that is known so far is that of the former block.
    forgetOrderByQuotes();
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)                                      // The list can't be sorted by this column.
        return;
    model->prepareOrder (field, descending);
    showInChosenOrder (getCodes());
}

// Lists securities in the order that the user has chosen: by their quotes, such as the price, or by other figures, such
// as a company's profit.
void CQuotationViewWithResult::showInChosenOrder (const std::vector<std::string>& codes)
{
    if (isSortedByQuotes())
        return sortByQuotes (codes);

    // If the list was sorted by quotes before, the market data library still sends a new order whenever prices change.
    // This ends here, also for an empty list.
    forgetOrderByQuotes();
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

// Sorts securities by their quotes, such as the price. The market data library finds the order, which takes a moment.
// Until then, the securities keep their present order.
void CQuotationViewWithResult::sortByQuotes (const std::vector<std::string>& codes)
{
    if (codes.empty())
        return;

    // The library sorts a whole block, such as all shares of a market, and this list takes its order from the block. If
    // the block is sorted already, this list can be sorted at once.
    if (hasNewOrderArrived())
        return showInNewOrder (codes);

    // Otherwise, keep the present order, and ask the library to sort the block. Its answer will call showInNewOrder().
    keepPresentOrder (codes);
    requestNewOrder();
}

// Lists securities in the order of the present rows. New ones follow at the end.
void CQuotationViewWithResult::keepPresentOrder (const std::vector<std::string>& codes)
{
    const auto codesInPresentOrder = sortLikeRows (codes, model->getAllRows());
    if (codesInPresentOrder != getCodes())
        model->setStockList (codesInPresentOrder);
}

bool CQuotationViewWithResult::hasNewOrderArrived() const { return isNewOrderRequested() && sortedBlock->list->getRow (0) != nullptr; }

// Whether the market data library was asked to sort by the field that the user has chosen, and in the same direction.
bool CQuotationViewWithResult::isNewOrderRequested() const
{
    if (sortedBlock == nullptr)
        return false;
    const auto &usersOrder = model->getRequest(), &librarysOrder = sortedBlock->list->getRequest();
    return librarysOrder.sortField == usersOrder.sortField && librarysOrder.descending == usersOrder.descending;
}

// The market data library can't sort a search result, only whole blocks, such as a sector or all shares. Asks it to
// sort a block as the user has chosen. This `sortedBlock` isn't shown: the search result only takes its order.
void CQuotationViewWithResult::requestNewOrder()
{
    // If the library was already asked for this order, there is usually nothing to do but wait for the answer. Only if
    // the library has answered that it doesn't know the block, reload() asks again.
    if (isNewOrderRequested())
        return sortedBlock->list->reload();

    const auto& usersOrder = model->getRequest();
    sortedBlock = std::make_unique<SortedBlock> (*this);
    sortedBlock->list->request ({ .blockId = blockToSort.toStdString(), .sortField = usersOrder.sortField, .descending = usersOrder.descending });
}

// Lists securities in the order in which they stand in the sorted block. Those that it lacks follow.
void CQuotationViewWithResult::showInNewOrder (std::vector<std::string> codes)
{
    std::ranges::sort (codes);
    model->setStockList (sortLikeRows (codes, sortedBlock->list->getAllRows()));
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (sortedBlock != nullptr)
        sortedBlock->list->setActive (isVisible());
}
