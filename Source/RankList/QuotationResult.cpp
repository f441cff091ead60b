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

// Lists what a selection has found. If the user comes back to the page, the list is scrolled as he left it, and the same share is selected.
void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    Place formerPlace;
    if (! codes.empty())                                 // An empty list can't be scrolled. The next result goes back to the former place.
        formerPlace = takePlaceToRestore (model->getRequest().blockId);
    const bool isFormerSelectionListed = std::ranges::find (codes, formerPlace.code.toStdString()) != codes.end();
    if (! isFormerSelectionListed)
        formerPlace.code = {};

    resetToTop (formerPlace.code);
    listWithoutSelecting (codes);
    goBackTo (formerPlace);
    showInChosenOrder (codes);
}

// Lists these securities before they are in order. If the model told this list of the change, the list would select its first row too early.
void CQuotationViewWithResult::listWithoutSelecting (const std::vector<std::string>& codes)
{
    marketOrder = nullptr;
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
        marketOrder = nullptr;
        model->setStockList (codes);
    }
    else
        showInChosenOrder (codes);
    updateVisibleRows();                                 // Shares that stay in their rows may have newer figures.
}

void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    marketOrder = nullptr;
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

// The list will be sorted like this block, which contains all that can be listed here. Without such a block, all shares of the market are sorted.
void CQuotationViewWithResult::sortLikeBlock (const juce::String& blockId)
{
    if (blockToSortLike == blockId)
        return;
    blockToSortLike = blockId;
    marketOrder = nullptr;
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
    if (codes.empty())
        return;

    const int field = model->getRequest().sortField;
    const bool areValuesMissing = needsValueProvider (field) && model->valueProvider == nullptr; // The page around this list gives them later.
    if (! areValuesMissing && model->isQuoteField (field))
        return followMarketOrder (codes);

    marketOrder = nullptr;
    if (areValuesMissing)
        model->setStockList (codes);
    else
        model->setStockListSorted (codes, field, model->getRequest().descending);
}

// Sorts securities by a value of their quotes. As only rows on screen have quotes, the list takes over the library's order of the whole market.
void CQuotationViewWithResult::followMarketOrder (const std::vector<std::string>& codes)
{
    const bool isOrderRequested = isMarketOrderRequested();
    if (isOrderRequested && marketOrder->hasArrived())
        return showInMarketOrder (codes);

    // Until the market's order arrives, the rows stay in the order that they have now.
    const auto codesForNow = sortLikeRows (codes, model->getAllRows());
    if (codesForNow != getCodes())
        model->setStockList (codesForNow);
    if (isOrderRequested)
        marketOrder->requestAgainIfRefused();
    else
        requestMarketOrder();
}

bool CQuotationViewWithResult::isMarketOrderRequested() const
{
    if (marketOrder == nullptr)
        return false;
    const auto& requested = marketOrder->model->getRequest();
    const auto& chosen = model->getRequest();
    return requested.sortField == chosen.sortField && requested.descending == chosen.descending;
}

// Has the market data library sort the whole market, or the block that was given to sortLikeBlock, by the column that the user has chosen.
void CQuotationViewWithResult::requestMarketOrder()
{
    const auto& chosen = model->getRequest();
    marketOrder = std::make_unique<MarketOrder> (*this);
    marketOrder->model->listener = marketOrder.get();
    marketOrder->model->setActive (isVisible());
    marketOrder->model->request ({ .blockId = blockToSortLike.toStdString(), .sortField = chosen.sortField, .descending = chosen.descending });
}

// Lists securities in the order of the whole market. What the market's order lacks, such as indices and unknown codes, follows by code.
void CQuotationViewWithResult::showInMarketOrder (std::vector<std::string> codes)
{
    std::ranges::sort (codes);
    model->setStockList (sortLikeRows (codes, marketOrder->model->getAllRows()));
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (marketOrder != nullptr)
        marketOrder->model->setActive (isVisible());
}
