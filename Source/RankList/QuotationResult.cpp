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

bool isSameOrder (const auto& a, const auto& b) { return a.sortField == b.sortField && a.descending == b.descending; }
}

std::vector<std::string> CQuotationViewWithResult::getCodes() const { return ns_quote::getCodesOf (model->getAllRows()); }

// Lists the given shares, such as those that a search has found, in the order that the user has chosen.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    listAsUserLeftThem (codes);
    showInChosenOrder (codes);
}

// Lists shares that aren't sorted yet. If the user comes back to the page, the list scrolls to where he left it, and
// the share that he had selected will be selected again.
void CQuotationViewWithResult::listAsUserLeftThem (const std::vector<std::string>& codes)
{
    const auto formerPlace = takeFormerPlace (codes);
    const auto& formerlySelectedCode = formerPlace.code;
    listUnsorted (codes, formerlySelectedCode);
    restorePlace (formerPlace);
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
    if (isNewOrderKnown())
        return showInNewOrder (codes);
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

bool CQuotationViewWithResult::isNewOrderKnown() const { return isNewOrderRequested() && sortedBlock->list->getRow (0) != nullptr; }

// Whether the market data library was already asked for the order that the user has chosen.
bool CQuotationViewWithResult::isNewOrderRequested() const
{
    return sortedBlock != nullptr && isSameOrder (sortedBlock->list->getRequest(), model->getRequest());
}

// The user wants this list, such as the result of a search, in another order: by price, for instance. The market data
// library can sort only a whole block, such as all shares. So this requests `sortedBlock`, and when the block arrives,
// the list gets the same order.
void CQuotationViewWithResult::requestNewOrder()
{
    // If the block was already requested in this order, request it again only if the library didn't know the block.
    if (isNewOrderRequested())
        return sortedBlock->askAgainIfBlockWasUnknown();

    const auto& order = model->getRequest();
    sortedBlock = std::make_unique<SortedBlock> (*this);
    sortedBlock->list->request ({ .blockId = blockToSort.toStdString(), .sortField = order.sortField, .descending = order.descending });
}

// Lists securities in the order in which they stand in the sorted block. Those that it lacks follow.
void CQuotationViewWithResult::showInNewOrder (std::vector<std::string> codes)
{
    std::ranges::sort (codes);
    model->setStockList (sortLikeRows (codes, sortedBlock->list->getAllRows()));
}

// The list has appeared or disappeared. While the list is hidden, it gets no new prices.
void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();

    // The list may have the order of `sortedBlock`: a longer list, such as all shares, which the market data library
    // sorts by price, for instance. While this list is hidden, the longer one gets no new prices either.
    if (sortedBlock != nullptr)
        sortedBlock->list->setActive (isVisible());
}
