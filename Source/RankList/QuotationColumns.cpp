// The columns of a list and the order of its rows.
#include "RankList/ColumnTitles.h"
#include "RankList/QuotationView.h"
#include "constants/Columns.h"
#include "widgets/Dialogs.h"

void CQuotationViewBase::setTableType (int type)
{
    tableType = type;
    applyColumns (false);
}

void CQuotationViewBase::applyColumns (bool keepWidths)
{
    auto columns = CQuotationTitleMgr::getInstance()->getColumns (tableType);
    prepareTitles (columns);

    model->columnCategories = 0;
    for (const auto& column : columns)
        model->columnCategories |= columnCategoryOfKey (column.key);

    if (keepWidths)
        table.getView().updateColumns (columns);
    else
        table.getView().setColumns (columns);
    markSortColumn();
    updateVisibleRows();
}

void CQuotationViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    if (columnFilter)
        for (auto& column : columns)
            if (columnCategoryOfKey (column.key) == researchColumn && columnFilter (column.key))
                column.flags = TableColumns::visible | TableColumns::resizable;
}

juce::String CQuotationViewBase::getColumnKey (int columnId) const
{
    const auto* column = table.getView().getColumnLayout().find (columnId);
    return column != nullptr ? column->record.key : juce::String();
}

int CQuotationViewBase::getColumnFieldId (int columnId) const { return fieldOfColumn (getColumnKey (columnId)); }

void CQuotationViewBase::setSortField (int field, bool markColumn)
{
    auto next = model->getBlock();
    next.sortField = field;
    next.descending |= markColumn;
    model->prepareRequest (next);
    placeToRestore = {};                                        // the place in the former order
    if (markColumn)
        markSortColumn();
}

// Several columns may show the sorted field: the one that was clicked has the mark, else the first.
int CQuotationViewBase::findSortColumn() const
{
    const int field = model->getBlock().sortField;
    int found = 0;
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if ((column.record.flags & TableColumns::sortable) != 0 && fieldOfColumn (column.record.key) == field
            && (found == 0 || column.record.key == sortColumnKey))
            found = column.id;
    return found;
}

void CQuotationViewBase::markSortColumn() { table.getView().showSortArrow (findSortColumn(), model->getBlock().descending); }

void CQuotationViewBase::sortOrderChanged (int columnId, bool descending)
{
    sortColumnKey = getColumnKey (columnId);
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

void CQuotationViewBase::sortByStageColumn()
{
    const int column = table.getView().findKeyColumn();
    if (column < 0)
        return;
    table.getView().showSortArrow (column, true);
    if (getColumnFieldId (column) != model->getBlock().sortField)
        sortOrderChanged (column, true);
}

void CQuotationViewBase::columnsMoved()
{
    const auto keys = table.getView().getColumnKeys();
    CQuotationTitleMgr::getInstance()->setTitles (tableType, { keys.begin(), keys.end() });
}

void CQuotationViewBase::restoreDefaultColumns()
{
    const SafePointer<CQuotationViewBase> alive (this);
    if (askOkOrCancel ("恢复默认"_s, "确定要恢复默认列表么？"_s) != dialogOk || alive == nullptr)
        return;
    CQuotationTitleMgr::getInstance()->resetTitles (tableType);
    applyColumns (false);
}
