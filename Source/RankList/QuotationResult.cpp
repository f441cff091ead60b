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

// Lists what a selection has found. If the user comes back to the page, the list is scrolled as he left it, and the same share is selected.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    // An empty list can't be scrolled. The next result goes back to the former place.
    auto formerPlace = codes.empty() ? Place() : takePlaceToBeginWith (model->getRequest().blockId);
    const bool isFormerSelectionListed = std::ranges::find (codes, formerPlace.code.toStdString()) != codes.end();
    if (! isFormerSelectionListed)
        formerPlace.code = {};

    resetToTop (formerPlace.code);                       // This share, or else the first one, is selected as soon as the list is in order.
    listUnsorted (codes);                                // The list needs rows before it can be scrolled.
    goBackTo (formerPlace);
    showInChosenOrder (codes);
}

// Lists these securities before they are in order. The model has no listener meanwhile: otherwise, the first row would be selected too early.
void CQuotationViewWithResult::listUnsorted (const std::vector<std::string>& codes)
{
    sortedBlock = nullptr;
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
        sortedBlock = nullptr;                           // Nothing is left to be sorted.
        model->setStockList (codes);
    }
    else
        showInChosenOrder (codes);
    updateVisibleRows();                                 // Shares that stay in their rows may have newer figures.
}

// Lists a whole block in place of a result. The market data library sorts it without the help of another block.
void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    sortedBlock = nullptr;
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

// The list will be sorted like this block, which contains all that can be listed here. Without such a block, all shares of the market are sorted.
void CQuotationViewWithResult::sortLikeBlock (const juce::String& blockId)
{
    if (blockToSortLike == blockId)
        return;
    blockToSortLike = blockId;
    sortedBlock = nullptr;                               // This was the former block.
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

// Lists these securities in the order that the user has chosen by a column's title.
void CQuotationViewWithResult::showInChosenOrder (const std::vector<std::string>& codes)
{
    const int field = model->getRequest().sortField;
    const bool isGivenByPage = needsValueProvider (field);       // Figures of research, for example, come from the page around this list.
    const bool isGivenByQuotes = ! isGivenByPage && model->isQuoteField (field);
    if (! isGivenByQuotes)
        sortedBlock = nullptr;                           // It is needed only to sort by quotes.
    if (codes.empty())
        return;

    if (isGivenByQuotes)
        sortByQuotes (codes);
    else if (isGivenByPage && model->valueProvider == nullptr)
        model->setStockList (codes);                     // The page hasn't given them yet.
    else
        model->setStockListSorted (codes, field, model->getRequest().descending);
}

// Sorts securities by their quotes. The market data library only sorts whole blocks: it sorts one that contains these securities.
void CQuotationViewWithResult::sortByQuotes (const std::vector<std::string>& codes)
{
    const bool hasSortedBlockArrived = isOrderRequested() && sortedBlock->members->getRow (0) != nullptr;
    if (hasSortedBlockArrived)
        return showInOrderOfBlock (codes);

    // Until the sorted block arrives, the rows stay as they are.
    const auto codesForNow = sortLikeRows (codes, model->getAllRows());
    if (codesForNow != getCodes())
        model->setStockList (codesForNow);
    requestSortedBlock();
}

// True if a block was requested in the order that the user has chosen for this list.
bool CQuotationViewWithResult::isOrderRequested() const
{
    if (sortedBlock == nullptr)
        return false;
    const auto& orderOfBlock = sortedBlock->members->getRequest();
    const auto& chosenOrder = model->getRequest();
    return orderOfBlock.sortField == chosenOrder.sortField && orderOfBlock.descending == chosenOrder.descending;
}

// Has the market data library sort all shares of the market, or the block that was given to sortLikeBlock, by the column that the user has chosen.
void CQuotationViewWithResult::requestSortedBlock()
{
    if (isOrderRequested())
        return sortedBlock->members->reload();           // This asks again only if the library didn't know the block.
    const auto& chosenOrder = model->getRequest();
    sortedBlock = std::make_unique<SortedBlock> (*this);
    auto& members = *sortedBlock->members;
    members.listener = sortedBlock.get();
    members.setActive (isVisible());
    members.request ({ .blockId = blockToSortLike.toStdString(), .sortField = chosenOrder.sortField, .descending = chosenOrder.descending });
}

// Lists securities in the order that they have in the sorted block. What the block lacks, such as indices and unknown codes, follows by code.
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
