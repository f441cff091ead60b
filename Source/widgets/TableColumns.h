// The columns of a table: their records, and where each stands in the order, widths and scroll position of the moment.
#pragma once

#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

struct stTableColumn
{
    juce::String key {}, title {};
    int  width = 60, minWidth = 30, maxWidth = -1;
    int  justification = juce::Justification::centredRight;
    int  flags = 23;                                     // of TableColumns::Flag: visible, resizable, draggable and sortable
    bool marksChanges = false;                           // a changed price flashes
};

class TableColumns
{
public:
    enum Flag { visible = 1, resizable = 2, draggable = 4, sortable = 16, sortedDescending = 32, sortedAscending = 64 };

    struct Column
    {
        stTableColumn record;
        int id = 0;                                      // position in the records + 1
        int width = 0;
        int flags = 0;
        juce::String shownTitle {};

        bool has (Flag flag) const { return (flags & flag) != 0; }
    };

    struct Place                                         // a column on the screen
    {
        const Column* column;
        int x;
        bool frozen;
        int getRight() const { return x + column->width; }
        bool holdsNumbers() const { return (column->record.justification & juce::Justification::right) != 0; }
    };

    void set (const std::vector<stTableColumn>& records, int allowedFlags);
    void setKeepingWidths (const std::vector<stTableColumn>& records, int allowedFlags); // of columns that were there before
    void setWidth (int id, int width);                   // as the user's choice; held within the column's limits
    void setDefaultWidth (int id, int width);            // the same, but it counts as the width that the column has by itself
    void setFlag (int id, Flag flag, bool on);
    void showSortArrow (int id, bool descending);        // 0: no arrow
    void move (int id, int position);                    // among the visible columns

    // Frozen columns stand still, the others are moved left by the scroll position.
    void layOut (int availableWidth, int numToFreeze, int scrollPosition);
    const std::vector<Place>& getPlaces() const { return places; }        // from left to right, visible ones
    juce::Range<int> getReadablePart (const Place& place) const;          // the part in sight; of a column of numbers at least half, or nothing
    int  getFrozenWidth() const { return frozenWidth; }
    int  getTotalWidth() const { return getWidthOfFirst (order.size()); }
    const Place* findPlace (int id) const;
    const Place* findPlaceAt (int x) const;

    const Column* find (int id) const;                   // null: unknown
    const std::vector<Column>& getAll() const { return columns; }         // by id
    std::vector<int> getOrder() const { return order; }                   // ids from left to right
    bool isEmpty() const { return columns.empty(); }

private:
    Column* findToChange (int id) { return const_cast<Column*> (find (id)); }
    int getWidthOfFirst (size_t numColumns) const;       // of those that are visible

    std::vector<Column> columns;
    std::vector<int> order;
    std::vector<Place> places;
    int frozenWidth = 0, width = 0;
};
