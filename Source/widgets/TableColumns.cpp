#include "widgets/TableColumns.h"

void TableColumns::set (const std::vector<stTableColumn>& records, int allowedFlags)
{
    columns.clear();
    order.clear();
    for (const auto& record : records)
    {
        Column column { record, (int) columns.size() + 1, record.width, record.flags & allowedFlags, record.title };
        if (record.key == "XuHao")                       // the serial number speaks for itself
            column.shownTitle.clear();
        order.push_back (column.id);
        columns.push_back (std::move (column));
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

const TableColumns::Column* TableColumns::find (int id) const
{
    return id >= 1 && id <= (int) columns.size() ? &columns[(size_t) id - 1] : nullptr;
}

void TableColumns::setWidth (int id, int newWidth)
{
    if (find (id) == nullptr)
        return;
    auto& column = columns[(size_t) id - 1];
    column.width = juce::jmax (column.record.minWidth, newWidth);
    const bool hasLimit = column.record.maxWidth > 0;
    if (hasLimit)
        column.width = juce::jmin (column.width, column.record.maxWidth);
}

// The user's choices are kept with the page: they are told by a width that differs from that of the column's record.
void TableColumns::setDefaultWidth (int id, int newWidth)
{
    setWidth (id, newWidth);
    if (find (id) != nullptr)
        columns[(size_t) id - 1].record.width = find (id)->width;
}

void TableColumns::setFlag (int id, Flag flag, bool on)
{
    if (find (id) == nullptr)
        return;
    auto& flags = columns[(size_t) id - 1].flags;
    flags = on ? flags | flag : flags & ~flag;
}

// In the title of this column, and of no other. 0: in none.
void TableColumns::showSortArrow (int id, bool descending)
{
    for (auto& column : columns)
    {
        column.flags &= ~(sortedDescending | sortedAscending);
        if (column.id == id)
            column.flags |= descending ? sortedDescending : sortedAscending;
    }
}

// The position counts only visible columns. Hidden ones keep their place: the column goes right before the visible one that is there now.
void TableColumns::move (int id, int position)
{
    const auto from = std::find (order.begin(), order.end(), id);
    if (from == order.end())
        return;
    order.erase (from);

    auto to = order.begin();
    int numVisibleBefore = 0;
    for (; to != order.end(); ++to)
    {
        const bool isVisible = find (*to)->has (visible);
        if (isVisible && numVisibleBefore == position)
            break;
        numVisibleBefore += isVisible;
    }
    order.insert (to, id);
}

// Places the visible columns from left to right. The first ones, of which there are numFrozen, stand still; the others are moved left by the
// scroll position. If the frozen ones took more than half of the width, little would be left to scroll: then all columns scroll.
void TableColumns::layOut (int availableWidth, int numFrozen, int scrollPosition)
{
    width = availableWidth;
    places.clear();
    totalWidth = 0;
    frozenWidth = 0;

    for (size_t i = 0; i < order.size(); ++i)
        if (const auto* column = find (order[i]); column->has (visible))
        {
            places.push_back ({ column, totalWidth, (int) i < numFrozen });
            totalWidth += column->width;
            if (places.back().frozen)
                frozenWidth = totalWidth;
        }

    const bool areFrozenTooWide = frozenWidth > availableWidth / 2;
    if (areFrozenTooWide)
        frozenWidth = 0;

    const int scrolledBy = juce::jlimit (0, getScrollRange(), scrollPosition);
    for (auto& place : places)
    {
        place.frozen = place.frozen && ! areFrozenTooWide;
        if (! place.frozen)
            place.x -= scrolledBy;
    }
}

// The part of a column that isn't hidden behind the frozen columns or beyond the right edge. Less than half of a number can't be read, and
// would look like another one: then the part is empty.
juce::Range<int> TableColumns::getReadablePart (const Place& place) const
{
    const juce::Range<int> inSight (place.frozen ? 0 : frozenWidth, width);
    const auto part = juce::Range<int> (place.x, place.getRight()).getIntersectionWith (inSight);
    const bool isLessThanHalf = 2 * part.getLength() < place.column->width;
    return place.holdsNumbers() && isLessThanHalf ? juce::Range<int>() : part;
}

int TableColumns::getScrollRange() const
{
    return juce::jmax (0, totalWidth - width);
}

const TableColumns::Place* TableColumns::findPlace (int id) const
{
    for (const auto& place : places)
        if (place.column->id == id)
            return &place;
    return nullptr;
}

// The column that can be seen here. Where others are scrolled behind the frozen columns, that is a frozen one.
const TableColumns::Place* TableColumns::findPlaceAt (int x) const
{
    for (const auto& place : places)
        if (x >= place.x && x < place.getRight() && (place.frozen || x >= frozenWidth))
            return &place;
    return nullptr;
}
