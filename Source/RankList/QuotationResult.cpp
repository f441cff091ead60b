#include <unordered_set>

#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Blocks.h"
#include "constants/Columns.h"

CQuotationViewWithResult::~CQuotationViewWithResult() = default;

void CQuotationViewWithResult::setResultStocks (const std::vector<std::string>& codes)
{
    market = nullptr;
    resetToTop();
    model->listener = nullptr;                           // the first row is chosen once they are in order
    model->reset();
    model->setStockList (codes);
    model->listener = this;
    refreshRows (false);
    sortResult();
}

void CQuotationViewWithResult::sortByColumn (int columnId, bool forwards)
{
    const int field = getColumnFieldId (columnId);
    if (field == 0)
        return;
    auto next = model->getBlock();
    next.sortField = field;
    next.descending = forwards;
    model->prepare (next);
    sortResult();
}

void CQuotationViewWithResult::sortResult()
{
    market = nullptr;
    if (model->getNumRows() == 0)
        return;

    const int field = model->getBlock().sortField;
    const bool descending = model->getBlock().descending;
    const int category = columnCategoryOfField (field);
    if (field == 0 || field == -1)
        refreshRows (true);
    else if (category == researchColumn || category == marginColumn)
    {
        std::vector<std::string> codes;
        if (const int column = findSortColumn(); localSorter && column > 0)
            codes = localSorter (column, descending);
        if (codes.empty())
            refreshRows (true);
        else
            model->setStockList (codes);
    }
    else if (field < 0)
        model->sortRows (field, descending);
    else
    {
        market = std::make_unique<Market> (*this);
        market->model->listener = market.get();
        market->model->setActive (isVisible());
        market->model->request ({ .blockId = AllSharesBlock.toStdString(), .sortField = field, .descending = descending });
    }
}

// What the market's order lacks, such as indices and codes that nobody knows, follows by code.
void CQuotationViewWithResult::takeMarketOrder()
{
    std::vector<std::string> codes, others;
    for (const auto& row : model->getAllRows())
        others.push_back (row.code);
    std::ranges::sort (others);

    std::unordered_set<std::string> wanted (others.begin(), others.end());
    for (const auto& row : market->model->getAllRows())
        if (wanted.erase (row.code) > 0)
            codes.push_back (row.code);
    std::ranges::copy_if (others, std::back_inserter (codes), [&] (const auto& code) { return wanted.contains (code); });
    model->setStockList (codes);
}

void CQuotationViewWithResult::visibilityChanged()
{
    CQuotationViewBase::visibilityChanged();
    if (market != nullptr)
        market->model->setActive (isVisible());
}
