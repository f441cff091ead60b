#include "widgets/TableColumns.h"

// Replaces all columns of a table. Each record describes one: its key, title, width and flags, such as visible or
// sortable. Of the flags, only the allowed ones are kept.
void TableColumns::set (const std::vector<stTableColumn>& records, int allowedFlags)
{
    columns.clear();
    order.clear();
    for (const auto& record : records)
    {
        // Ids begin at 1, as 0 stands for no column.
        const int id = (int) columns.size() + 1;

        // "XuHao" is the column of the row numbers. It needs no title.
        const auto shownTitle = record.key == "XuHao" ? juce::String() : record.title;
        columns.push_back ({ .record = record, .id = id, .width = record.width, .flags = record.flags & allowedFlags, .shownTitle = shownTitle });
        order.push_back (id);
    }
}

// Gives the table other columns, or the same ones in another order. Columns that it had before keep their widths, which
// the user may have chosen.
void TableColumns::setKeepingWidths (const std::vector<stTableColumn>& records, int allowedFlags)
{
    // Flags say what a column can do, such as sort the table. Only the allowed ones are taken from the records.
    const auto formerColumns = std::move (columns);
    set (records, allowedFlags);

    // The key always names the same column. Its id may be another one now.
    for (auto& column : columns)
        for (const auto& former : formerColumns)
            if (former.record.key == column.record.key)
                column.width = former.width;
}

const TableColumns::Column* TableColumns::find (int id) const { return id >= 1 && id <= (int) columns.size() ? &columns[(size_t) id - 1] : nullptr; }

void TableColumns::setWidth (int id, int newWidth)
{
    auto* column = findToChange (id);
    if (column == nullptr)
        return;
    column->width = juce::jmax (column->record.minWidth, newWidth);
    const bool hasLargestWidth = column->record.maxWidth > 0;
    if (hasLargestWidth)
        column->width = juce::jmin (column->width, column->record.maxWidth);
}

// Sets the default width of a column, and gives the column this width. Only widths that differ from the default count
// as chosen by the user, and are kept for his next visit.
void TableColumns::setDefaultWidth (int id, int newWidth)
{
    setWidth (id, newWidth);

    // column->width may differ from newWidth, because setWidth holds it within the column's limits.
    if (auto* column = findToChange (id))
        column->record.width = column->width;
}

void TableColumns::setFlag (int id, Flag flag, bool on)
{
    if (auto* column = findToChange (id))
        column->flags = on ? column->flags | flag : column->flags & ~flag;
}

// Chooses the column whose title has an arrow, because the table is sorted by this column. No other title has one. With
// the id 0, there is no arrow at all.
void TableColumns::showSortArrow (int id, bool descending)
{
    // The table's header draws the arrow that a column's flags ask for.
    for (auto& column : columns)
    {
        column.flags &= ~(sortedDescending | sortedAscending);
        if (column.id == id)
            column.flags |= descending ? sortedDescending : sortedAscending;
    }
}

// The user has dragged a column of the table to another place. `position` tells how many visible columns are to stand
// at its left.
void TableColumns::move (int id, int position)
{
    // `order` has the ids of all columns from left to right. The column is taken out, and put in again below.
    const bool isKnownColumn = std::erase (order, id) > 0;
    if (! isKnownColumn)
        return;

    // Hidden columns are in the order, too, but don't count for the position.
    std::vector<int> visibleColumns;
    for (int other : order)
        if (find (other)->has (visible))
            visibleColumns.push_back (other);

    // The column goes right before the visible one that has this position now. If there is none, it becomes the last.
    if (juce::isPositiveAndBelow (position, (int) visibleColumns.size()))
        order.insert (std::ranges::find (order, visibleColumns[(size_t) position]), id);
    else
        order.push_back (id);
}

// The width of the first columns together, as far as they are visible.
int TableColumns::getWidthOfFirst (size_t numColumns) const
{
    int sum = 0;
    for (size_t i = 0; i < std::min (numColumns, order.size()); ++i)
        if (const auto* column = find (order[i]); column->has (visible))
            sum += column->width;
    return sum;
}

// Places the visible columns from left to right. The first columns of a table may be frozen: they stay where they are
// while the user scrolls the others sideways. `numToFreeze` also counts hidden columns.
void TableColumns::layOut (int availableWidth, int numToFreeze, int scrollPosition)
{
    // If the frozen columns would take more than half of the table, none is frozen.
    const bool isEnoughRoomLeft = getWidthOfFirst ((size_t) numToFreeze) <= availableWidth / 2;
    const int numFrozen = isEnoughRoomLeft ? numToFreeze : 0;
    frozenWidth = getWidthOfFirst ((size_t) numFrozen);
    width = availableWidth;

    // `order` holds the ids of all columns, from left to right.
    places.clear();
    int x = 0;
    for (int i = 0; i < (int) order.size(); ++i)
    {
        const auto* column = find (order[(size_t) i]);
        if (! column->has (visible))
            continue;
        const bool isFrozen = i < numFrozen;
        places.push_back ({ column, isFrozen ? x : x - scrollPosition, isFrozen });
        x += column->width;
    }
}

// Returns the part of a column that can be seen and read, from its left to its right edge. The rest is scrolled out of
// sight. The first columns may be frozen: they never scroll, and hide what is scrolled behind them.
juce::Range<int> TableColumns::getReadablePart (const Place& place) const
{
    const int leftEdge = place.frozen ? 0 : frozenWidth;
    const auto partInSight = juce::Range<int> (place.x, place.getRight()).getIntersectionWith ({ leftEdge, width });

    // The few digits that can be seen in less than half of a column would look like another number.
    const bool isLessThanHalf = 2 * partInSight.getLength() < place.column->width;
    if (place.holdsNumbers() && isLessThanHalf)
        return {};
    return partInSight;
}

const TableColumns::Place* TableColumns::findPlace (int id) const
{
    for (const auto& place : places)
        if (place.column->id == id)
            return &place;
    return nullptr;
}

// Finds the column of the table that the user sees at x, for instance under the mouse. Null: there is none.
const TableColumns::Place* TableColumns::findPlaceAt (int x) const
{
    // The first columns can be frozen: they stay in place while the others are scrolled sideways, and cover them.
    for (const auto& place : places)
    {
        const bool isAtX = x >= place.x && x < place.getRight();
        const bool isCoveredAtX = ! place.frozen && x < frozenWidth;
        if (isAtX && ! isCoveredAtX)
            return &place;
    }
    return nullptr;
}
