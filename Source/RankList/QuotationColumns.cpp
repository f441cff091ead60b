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

// Gives the table the columns of its type, in the order that the user has dragged them into.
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

// Columns that only say yes or no, by a tick, can't be sorted: columnFilter tells which of the research columns these are.
void CQuotationViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    constexpr int flagsWithoutSorting = TableColumns::visible | TableColumns::resizable;
    if (columnFilter)
        for (auto& column : columns)
            if (columnCategoryOfKey (column.key) == researchColumn && columnFilter (column.key))
                column.flags = flagsWithoutSorting;
}

juce::String CQuotationViewBase::getColumnKey (int columnId) const
{
    const auto* column = table.getView().getColumnLayout().find (columnId);
    return column != nullptr ? column->record.key : juce::String();
}

int CQuotationViewBase::getColumnFieldId (int columnId) const { return fieldOfColumn (getColumnKey (columnId)); }

// Orders the list that is asked for next. The place where the user left the list is forgotten, as it belongs to the former order.
void CQuotationViewBase::setNextOrder (int field, bool descending)
{
    auto next = model->getRequest();
    next.sortField = field;
    next.descending = descending;
    model->prepareRequest (next);
    placeToRestore = {};
}

void CQuotationViewBase::setSortField (int field)
{
    constexpr bool descending = true;
    setNextOrder (field, descending);
    markSortColumn();
}

// The column whose title shows the arrow of the list's order; 0 for none. Where several columns have the sorted field, it's the one that was
// clicked, or else the first.
int CQuotationViewBase::findSortColumn() const
{
    const int field = model->getRequest().sortField;
    int firstFound = 0;
    for (const auto& column : table.getView().getColumnLayout().getAll())
    {
        const bool isSortable = (column.record.flags & TableColumns::sortable) != 0;
        if (! isSortable || fieldOfColumn (column.record.key) != field)
            continue;
        if (column.record.key == clickedTitleKey)
            return column.id;
        if (firstFound == 0)
            firstFound = column.id;
    }
    return firstFound;
}

void CQuotationViewBase::markSortColumn() { table.getView().showSortArrow (findSortColumn(), model->getRequest().descending); }

// The user has clicked on the title of a column.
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

void CQuotationViewBase::setStageColumnVisible (bool visible)
{
    table.getView().setColumnVisible (table.getView().findKeyColumn(), visible);
}

// Sorts the list by the money that flowed into each share during the period that the user has chosen, the largest amount first.
void CQuotationViewBase::sortByStageColumn()
{
    const int amountOfPeriod = table.getView().findKeyColumn();
    const bool hasColumn = amountOfPeriod >= 0;
    if (! hasColumn)
        return;
    constexpr bool descending = true;
    table.getView().showSortArrow (amountOfPeriod, descending);
    if (getColumnFieldId (amountOfPeriod) != model->getRequest().sortField)
        sortOrderChanged (amountOfPeriod, descending);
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
