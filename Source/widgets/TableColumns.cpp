#include "widgets/TableColumns.h"

void TableColumns::set (const std::vector<stTableColumn>& records, int mask, bool keepWidths)
{
    std::vector<Column> former;
    former.swap (columns);
    order.clear();

    for (const auto& record : records)
    {
        Column column { record, (int) columns.size() + 1, record.width, record.flags & mask, record.title };
        if (record.key == "XuHao")                       // the serial number speaks for itself
            column.shownTitle.clear();

        if (keepWidths)
            for (const auto& old : former)
                if (old.record.key == record.key)
                    column.width = old.width;

        order.push_back (column.id);
        columns.push_back (std::move (column));
    }
}

const TableColumns::Column* TableColumns::find (int id) const
{
    return id >= 1 && id <= (int) columns.size() ? &columns[(size_t) id - 1] : nullptr;
}

void TableColumns::setWidth (int id, int newWidth, bool byUser)
{
    if (find (id) == nullptr)
        return;
    auto& column = columns[(size_t) id - 1];
    column.width = juce::jmax (column.record.minWidth, newWidth);
    if (column.record.maxWidth > 0)
        column.width = juce::jmin (column.width, column.record.maxWidth);
    if (! byUser)
        column.record.width = column.width;              // a width that differs from it counts as the user's choice
}

void TableColumns::setFlag (int id, Flag flag, bool on)
{
    if (find (id) == nullptr)
        return;
    auto& flags = columns[(size_t) id - 1].flags;
    flags = on ? flags | flag : flags & ~flag;
}

void TableColumns::showSortArrow (int id, bool descending)
{
    for (auto& column : columns)
    {
        column.flags &= ~(sortedDescending | sortedAscending);
        if (column.id == id)
            column.flags |= descending ? sortedDescending : sortedAscending;
    }
}

void TableColumns::move (int id, int position)
{
    const auto from = std::find (order.begin(), order.end(), id);
    if (from == order.end())
        return;
    order.erase (from);

    // Hidden columns keep their place: the column goes before the one that is visible at the position.
    auto to = order.begin();
    for (int numVisible = 0; to != order.end(); ++to)
        if (find (*to)->has (visible) && numVisible++ == position)
            break;
    order.insert (to, id);
}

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

    const bool tooWide = frozenWidth > availableWidth / 2;      // little would be left to scroll
    if (tooWide)
        frozenWidth = 0;

    const int moved = juce::jlimit (0, getScrollRange(), scrollPosition);
    for (auto& place : places)
    {
        place.frozen = place.frozen && ! tooWide;
        if (! place.frozen)
            place.x -= moved;
    }
}

juce::Range<int> TableColumns::getReadablePart (const Place& place) const
{
    const auto part = juce::Range<int> (place.x, place.getRight()).getIntersectionWith ({ place.frozen ? 0 : frozenWidth, width });
    return place.holdsNumbers() && 2 * part.getLength() < place.column->width ? juce::Range<int>() : part;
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

const TableColumns::Place* TableColumns::findPlaceAt (int x) const
{
    // Frozen columns come first and cover the others.
    for (const auto& place : places)
        if (x >= place.x && x < place.getRight() && (place.frozen || x >= frozenWidth))
            return &place;
    return nullptr;
}
