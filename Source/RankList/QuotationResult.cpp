#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Blocks.h"

namespace
{
void sortAsShown (std::vector<std::string>& codes, const std::vector<v1::Minimal>& rows)           // new ones follow
{
    std::unordered_map<std::string, int> places;
    for (const auto& row : rows)
        places.emplace (row.code, static_cast<int> (places.size()));
    std::ranges::stable_sort (codes, {}, [&] (const auto& code)
    {
        const auto place = places.find (code);
        return place != places.end() ? place->second : std::numeric_limits<int>::max();
    });
}
}

CQuotationViewWithResult::~CQuotationViewWithResult() = default;

std::vector<std::string> CQuotationViewWithResult::getCodes() const
{
    std::vector<std::string> codes;
    for (const auto& row : model->getAllRows())
        codes.push_back (row.code);
    return codes;
}

void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    market = nullptr;
    const auto place = codes.empty() ? Place() : takePlaceToRestore (model->getBlock().blockId);
    const bool isMarked = std::ranges::find (codes, place.code.toStdString()) != codes.end();
    resetToTop (isMarked ? place.code : juce::String());
    scrollToSelection &= place.showsMark;
    model->listener = nullptr;                           // the first row is chosen once the rows are in order
    model->reset();
    model->setStockList (codes);
    model->listener = this;
    refreshRows (false);
    getTable().getView().scrollToRow (place.firstRow);
    if (isMarked)
        showInLinkedPanels (place.code);
    arrange (codes);
}

void CQuotationViewWithResult::refreshResultStocks (const std::vector<std::string>& codes)
{
    if (model->getNumRows() == 0)
        setResultStocks (codes);
    else if (codes.empty())
    {
        market = nullptr;
        model->setStockList (codes);
    }
    else
        arrange (codes);
    updateVisibleRows();                                 // rows may stand where they stood, with newer figures
}

void CQuotationViewWithResult::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    market = nullptr;
    CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
}

void CQuotationViewWithResult::takeOrderFromBlock (const juce::String& blockId)
{
    if (std::exchange (marketBlock, blockId) != blockId)
        market = nullptr;
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool descending)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)
        return;
    auto next = model->getBlock();
    next.sortField = field;
    next.descending = descending;
    model->prepareRequest (next);
    arrange (getCodes());
}

void CQuotationViewWithResult::arrange (std::vector<std::string> codes)
{
    const int field = model->getBlock().sortField;
    const bool descending = model->getBlock().descending;
    const bool isMarketOrder = field > 0 && ! isProvidedField (field) && ! isCompanyField (field);
    if (! isMarketOrder)
        market = nullptr;
    if (codes.empty())
        return;
    if (isProvidedField (field) && ! model->valueProvider)                       // nobody has the values
        return model->setStockList (codes);
    if (! isMarketOrder)
        return model->setStockListSorted (codes, field, descending);

    const bool isAsked = market != nullptr && market->model->getBlock().sortField == field && market->model->getBlock().descending == descending;
    if (isAsked && market->model->getRow (0) != nullptr)
        return showInMarketOrder (std::move (codes));
    sortAsShown (codes, model->getAllRows());            // until the market's order is here
    if (codes != getCodes())
        model->setStockList (codes);
    if (isAsked)
        return market->model->reload();                  // the order is on its way, unless the library didn't know the block yet
    market = std::make_unique<Market> (*this);
    market->model->listener = market.get();
    market->model->setActive (isVisible());
    market->model->request ({ .blockId = (marketBlock.isEmpty() ? juce::String (AllSharesBlock) : marketBlock).toStdString(),
                              .sortField = field, .descending = descending });
}

void CQuotationViewWithResult::takeMarketOrder() { showInMarketOrder (getCodes()); }

// What the market's order lacks, such as indices and codes that nobody knows, follows by code.
void CQuotationViewWithResult::showInMarketOrder (std::vector<std::string> shown)
{
    std::unordered_set<std::string> others (shown.begin(), shown.end());
    std::vector<std::string> codes;
    for (const auto& row : market->model->getAllRows())
        if (others.erase (row.code) > 0)
            codes.push_back (row.code);
    std::ranges::sort (shown);
    std::ranges::copy_if (shown, std::back_inserter (codes), [&] (const auto& code) { return others.contains (code); });
    model->setStockList (codes);
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (market != nullptr)
        market->model->setActive (isVisible());
}
