// The columns of a list and the order of its rows.
#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Columns.h"
#include "widgets/Dialogs.h"

void CQuotationViewBase::setTableType (int type)
{
    tableType = type;
    applyColumns (ColumnWidths::usual);
}

// Gives the table the columns of its type. They get their usual widths, or keep those that they have.
void CQuotationViewBase::applyColumns (ColumnWidths widths)
{
    auto columns = CQuotationTitleMgr::getInstance()->getColumns (tableType);
    prepareTitles (columns);

    model->columnCategories = 0;
    for (const auto& column : columns)
        model->columnCategories |= columnCategoryOfKey (column.key);
    if (widths == ColumnWidths::asBefore)
        table.getView().updateColumns (columns);
    else
        table.getView().setColumns (columns);
    markSortColumn();
    updateVisibleRows();
}

// Keeps the user from sorting and moving those columns that only hold check marks.
void CQuotationViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    for (auto& column : columns)
        if (onlyHoldsCheckMarks (column.key))
            column.flags = TableColumns::visible | TableColumns::resizable;
}

bool CQuotationViewBase::onlyHoldsCheckMarks (const juce::String& columnKey) const
{
    return columnFilter && columnCategoryOfKey (columnKey) == researchColumn && columnFilter (columnKey);
}

juce::String CQuotationViewBase::getColumnKey (int columnId) const
{
    const auto* column = table.getView().getColumnLayout().find (columnId);
    return column != nullptr ? column->record.key : juce::String();
}

int CQuotationViewBase::getColumnFieldId (int columnId) const { return fieldOfColumn (getColumnKey (columnId)); }

// Chooses by which field the rows of the next request are sorted. The list won't go back to where the user had scrolled in the former order.
void CQuotationViewBase::setNextOrder (int field, bool descending)
{
    model->prepareOrder (field, descending);
    placeToRestore = {};
}

// The rows of the next request are sorted by this field, the largest values first.
void CQuotationViewBase::setSortField (int field)
{
    constexpr bool descending = true;
    setNextOrder (field, descending);
    markSortColumn();
}

static bool canSortBy (const stTableColumn& column, int field)
{
    return (column.flags & TableColumns::sortable) != 0 && fieldOfColumn (column.key) == field;
}

// Finds the column by which the list is sorted. If several columns hold the same values, it's the one whose title the user has clicked.
int CQuotationViewBase::findSortColumn() const
{
    const int field = model->getRequest().sortField;
    int firstFound = 0;
    for (const auto& column : table.getView().getColumnLayout().getAll())
    {
        if (! canSortBy (column.record, field))
            continue;
        if (column.record.key == clickedTitleKey)
            return column.id;
        if (firstFound == 0)
            firstFound = column.id;
    }
    return firstFound;
}

void CQuotationViewBase::markSortColumn() { table.getView().showSortArrow (findSortColumn(), model->getRequest().descending); }

void CQuotationViewBase::sortOrderChanged (int columnId, bool descending)
{
    clickedTitleKey = getColumnKey (columnId);
    resetToTop();
    sortByColumn (columnId, descending);
}

void CQuotationViewBase::sortByColumn (int columnId, bool descending)
{
    if (const int field = getColumnFieldId (columnId); field != 0)
        model->setSort (field, descending);
}

void CQuotationViewBase::setStageColumnVisible (bool visible) { table.getView().setColumnVisible (table.getView().findKeyColumn(), visible); }

// Sorts the list by the money that flowed into each share in the period that the user has chosen, if it has this column.
void CQuotationViewBase::sortByStageColumn()
{
    const int column = table.getView().findKeyColumn();
    if (column == -1)
        return;

    // The arrow moves to this column even if the list is already sorted by these amounts.
    constexpr bool descending = true;
    table.getView().showSortArrow (column, descending);

    // A list that is already sorted by these amounts keeps its order, and stays where the user has scrolled.
    const bool isSortedByAmounts = getColumnFieldId (column) == model->getRequest().sortField;
    if (! isSortedByAmounts)
        sortOrderChanged (column, descending);
}

// The user has dragged a column to another place: the order is kept for all tables of this type.
void CQuotationViewBase::columnsMoved()
{
    const auto keys = table.getView().getColumnKeys();
    CQuotationTitleMgr::getInstance()->setTitles (tableType, { keys.begin(), keys.end() });
}

void CQuotationViewBase::restoreDefaultColumns()
{
    const SafePointer<CQuotationViewBase> thisList (this);
    const bool isConfirmed = askOkOrCancel ("恢复默认"_s, "确定要恢复默认列表么？"_s) == dialogOk;
    const bool isClosedMeanwhile = thisList == nullptr;
    if (! isConfirmed || isClosedMeanwhile)
        return;
    CQuotationTitleMgr::getInstance()->resetTitles (tableType);
    applyColumns (ColumnWidths::usual);
}
