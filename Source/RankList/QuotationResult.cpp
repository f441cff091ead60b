#include <unordered_set>

#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Blocks.h"

namespace
{
// Puts codes into the order in which the rows stand. Codes without a row follow.
std::vector<std::string> sortLikeRows (const std::vector<std::string>& codes, const std::vector<v1::Minimal>& rows)
{
    std::vector<std::string> sorted;
    std::unordered_set<std::string> unsorted (codes.begin(), codes.end());
    for (const auto& row : rows)
    {
        const bool isWanted = unsorted.erase (row.code) > 0;
        if (isWanted)
            sorted.push_back (row.code);
    }
    std::ranges::copy_if (codes, std::back_inserter (sorted), [&] (const auto& code) { return unsorted.contains (code); });
    return sorted;
}
}

std::vector<std::string> CQuotationViewWithResult::getCodes() const { return ns_quote::getCodesOf (model->getAllRows()); }

// Lists what a selection has found, from the top. A page that the user comes back to selects the same share as when he left.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    sortedMarket = nullptr;
    Place place;
    if (! codes.empty())                                 // an empty result leaves the place for the next one
        place = takePlaceToRestore (model->getRequest().blockId);
    const bool isFormerSelectionListed = std::ranges::find (codes, place.code.toStdString()) != codes.end();
    resetToTop (isFormerSelectionListed ? place.code : juce::String());
    if (! place.isSelectionInSight)
        scrollsToSelection = false;                      // the user had scrolled away from the selected share

    // A change of the model's list selects its first row. These rows aren't in order yet, so that this list doesn't hear of the change.
    model->listener = nullptr;
    model->reset();
    model->setStockList (codes);
    model->listener = this;

    refreshRows();
    getTable().getView().scrollToRow (place.firstRow);
    if (isFormerSelectionListed)
        showInLinkedPanels (place.code);
    showInChosenOrder (codes);
}

// Lists what the same selection finds now. The user's order and selection stay.
void CQuotationViewWithResult::refreshResultStocks (const std::vector<std::string>& codes)
{
    const bool wasEmpty = model->getNumRows() == 0;
    if (wasEmpty)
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
    if (orderingBlock == blockId)
        return;
    orderingBlock = blockId;
    sortedMarket = nullptr;
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    const bool isSortable = field != 0;
    if (! isSortable)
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
    const bool isByQuotes = field > 0 && ! needsValueProvider (field) && ! isCompanyField (field);
    if (! isByQuotes)
        sortedMarket = nullptr;
    if (codes.empty())
        return;

    const bool areValuesMissing = needsValueProvider (field) && ! model->valueProvider;    // the page around this list hasn't fetched them
    if (isByQuotes)
        followMarketOrder (codes);
    else if (areValuesMissing)
        model->setStockList (codes);
    else
        model->setStockListSorted (codes, field, model->getRequest().descending);
}

// Sorts securities by a field of their quotes. Only rows on screen have quotes, so the list follows the library's order of the whole market.
void CQuotationViewWithResult::followMarketOrder (const std::vector<std::string>& codes)
{
    const bool isOrderRequested = isMarketOrderRequested();
    const bool hasOrderArrived = isOrderRequested && sortedMarket->model->getRow (0) != nullptr;
    if (hasOrderArrived)
        return showInMarketOrder (codes);

    // Until the market's order arrives, the rows stay in the order that they have now.
    const auto codesForNow = sortLikeRows (codes, model->getAllRows());
    if (codesForNow != getCodes())
        model->setStockList (codesForNow);
    if (isOrderRequested)
        sortedMarket->model->reload();                   // asks again only if the library didn't know the block yet
    else
        requestMarketOrder();
}

bool CQuotationViewWithResult::isMarketOrderRequested() const
{
    if (sortedMarket == nullptr)
        return false;
    const auto& requested = sortedMarket->model->getRequest();
    const auto& chosen = model->getRequest();
    return requested.sortField == chosen.sortField && requested.descending == chosen.descending;
}

// Has the market data library sort all shares, or a smaller block with all that can be listed here, by the field that the user has chosen.
void CQuotationViewWithResult::requestMarketOrder()
{
    const auto block = orderingBlock.isEmpty() ? juce::String (AllSharesBlock) : orderingBlock;
    const auto& chosen = model->getRequest();
    sortedMarket = std::make_unique<SortedMarket> (*this);
    sortedMarket->model->listener = sortedMarket.get();
    sortedMarket->model->setActive (isVisible());
    sortedMarket->model->request ({ .blockId = block.toStdString(), .sortField = chosen.sortField, .descending = chosen.descending });
}

// Lists securities in the order of the whole market. What the market's order lacks, such as indices and unknown codes, follows by code.
void CQuotationViewWithResult::showInMarketOrder (std::vector<std::string> codes)
{
    std::ranges::sort (codes);
    model->setStockList (sortLikeRows (codes, sortedMarket->model->getAllRows()));
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (sortedMarket != nullptr)
        sortedMarket->model->setActive (isVisible());
}
