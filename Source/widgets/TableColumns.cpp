#include "widgets/TableColumns.h"

// Replaces all columns. Their ids are 1, 2, 3 and so on. Of a column's flags, such as visible or sortable, only the allowed ones are kept.
void TableColumns::set (const std::vector<stTableColumn>& records, int allowedFlags)
{
    columns.clear();
    order.clear();
    for (const auto& record : records)
    {
        const int id = (int) columns.size() + 1;
        const bool holdsRowNumbers = record.key == "XuHao";              // these need no title
        columns.push_back ({ .record = record, .id = id, .width = record.width, .flags = record.flags & allowedFlags,
                             .shownTitle = holdsRowNumbers ? juce::String() : record.title });
        order.push_back (id);
    }
}

// Columns that were there before keep their widths, which the user may have chosen.
void TableColumns::setKeepingWidths (const std::vector<stTableColumn>& records, int allowedFlags)
{
    const auto former = std::move (columns);
    set (records, allowedFlags);
    for (auto& column : columns)
        for (const auto& old : former)
            if (old.record.key == column.record.key)
                column.width = old.width;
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

// Sets a width that doesn't count as the user's choice. A width counts as his choice if it differs from that in the record.
void TableColumns::setDefaultWidth (int id, int newWidth)
{
    setWidth (id, newWidth);
    if (auto* column = findToChange (id))
        column->record.width = column->width;
}

void TableColumns::setFlag (int id, Flag flag, bool on)
{
    if (auto* column = findToChange (id))
        column->flags = on ? column->flags | flag : column->flags & ~flag;
}

// Shows an arrow in the title of the column by which the list is sorted, and in no other title. With the id 0, no title has an arrow.
void TableColumns::showSortArrow (int id, bool descending)
{
    for (auto& column : columns)
    {
        column.flags &= ~(sortedDescending | sortedAscending);
        if (column.id == id)
            column.flags |= descending ? sortedDescending : sortedAscending;
    }
}

// Moves a column to another place among the visible columns. At position 0, it becomes the first of them.
void TableColumns::move (int id, int position)
{
    if (std::erase (order, id) == 0)
        return;
    std::vector<int> visibleColumns;
    for (int other : order)
        if (find (other)->has (visible))
            visibleColumns.push_back (other);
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

// Places the visible columns from left to right. The first numToFreeze columns, hidden ones included, never scroll if there is room.
void TableColumns::layOut (int availableWidth, int numToFreeze, int scrollPosition)
{
    const bool isEnoughRoomLeft = getWidthOfFirst ((size_t) numToFreeze) <= availableWidth / 2;
    const int numFrozen = isEnoughRoomLeft ? numToFreeze : 0;
    frozenWidth = getWidthOfFirst ((size_t) numFrozen);
    width = availableWidth;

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

// The part of a column that is in sight. Less than half of a number isn't shown, as it would look like another number.
juce::Range<int> TableColumns::getReadablePart (const Place& place) const
{
    const int leftEdge = place.frozen ? 0 : frozenWidth;
    const auto partInSight = juce::Range<int> (place.x, place.getRight()).getIntersectionWith ({ leftEdge, width });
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

// The column that can be seen at x. Columns that are scrolled behind the frozen ones can't be seen there.
const TableColumns::Place* TableColumns::findPlaceAt (int x) const
{
    for (const auto& place : places)
        if (x >= place.x && x < place.getRight() && (place.frozen || x >= frozenWidth))
            return &place;
    return nullptr;
}
