#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr float fontHeight = 16.0f, highlightAlpha = 0.2f;
constexpr int dragThreshold = 5, autoScrollInterval = 60;
}

TableBody::TableBody (CTableView& owner) : table (owner), font (makeYaHeiFont (fontHeight))
{
    setOpaque (true);
}

void TableBody::lookAndFeelChanged()
{
    font = makeYaHeiFont (fontHeight);
    repaint();
}

juce::Rectangle<int> TableBody::getRowBounds (int row) const
{
    return { 0, (row - table.firstVisibleRow) * table.rowHeight, getWidth(), table.rowHeight };
}

// Paints the rows that need it. Columns that scroll sideways come first, and only right of the frozen ones.
void TableBody::paint (juce::Graphics& g)
{
    const auto clip = g.getClipBounds();
    const int height = table.rowHeight;
    const juce::Range<int> rows (table.firstVisibleRow + clip.getY() / height,
                                 juce::jmin (table.getNumRows(), table.firstVisibleRow + (clip.getBottom() + height - 1) / height));

    g.fillAll (findColour (skin::list::row));
    paintRowLines (g, rows);

    const auto now = juce::Time::getMillisecondCounter();
    {
        juce::Graphics::ScopedSaveState state (g);
        if (g.reduceClipRegion (getLocalBounds().withTrimmedLeft (table.columns.getFrozenWidth())))
            paintCells (g, rows, ColumnKind::scrolling, now);
    }
    paintCells (g, rows, ColumnKind::frozen, now);
    paintDropMark (g);
}

// Fills the selected rows, and draws the line below each row: brighter under the mouse and where two parts of the list meet.
void TableBody::paintRowLines (juce::Graphics& g, juce::Range<int> rows)
{
    const auto line = findColour (skin::list::grid), lineUnderMouse = findColour (skin::list::lineHover),
               divider = findColour (skin::list::text).withAlpha (0.5f), selected = findColour (skin::list::selectedRow);
    for (int row = rows.getStart(); row < rows.getEnd(); ++row)
    {
        auto area = getRowBounds (row);
        if (table.selection.contains (row))
        {
            g.setColour (selected);
            g.fillRect (area);
        }
        const bool isAboveDivider = row + 1 == table.rowBelowDivider;
        g.setColour (row == hoveredRow ? lineUnderMouse : isAboveDivider ? divider : line);
        g.fillRect (area.removeFromBottom (1));
    }
}

// While a row is dragged, a line shows between which rows it would go. There is none where it would stay in its place.
void TableBody::paintDropMark (juce::Graphics& g)
{
    const bool isDragged = draggedRow >= 0 && dropRow >= 0;
    const bool staysInPlace = dropRow == draggedRow || dropRow == draggedRow + 1;        // dropped right above or below itself
    if (! isDragged || staysInPlace)
        return;
    g.setColour (findColour (skin::list::lineHover));
    g.fillRect (getRowBounds (dropRow).withHeight (2).translated (0, -1));
}

// Paints the cells of some rows: of the frozen columns, or of those that scroll sideways and may be hidden behind them in part.
void TableBody::paintCells (juce::Graphics& g, juce::Range<int> rows, ColumnKind kind, juce::uint32 now)
{
    const auto clip = g.getClipBounds();
    const bool paintsFrozen = kind == ColumnKind::frozen;
    for (int row = rows.getStart(); row < rows.getEnd(); ++row)
    {
        const auto* content = table.getRow (row);
        if (content == nullptr)                          // not there yet
            continue;
        const auto* highlights = table.findHighlights (*content, now);
        const auto area = getRowBounds (row).withTrimmedBottom (1);

        for (const auto& place : table.columns.getPlaces())
        {
            const size_t index = (size_t) place.column->id - 1;
            const bool isInClip = place.getRight() > clip.getX() && place.x < clip.getRight();
            if (place.frozen != paintsFrozen || ! isInClip || index >= content->cells.size() || content->cells[index] == nullptr)
                continue;

            const auto& cell = *content->cells[index];
            const auto part = table.columns.getReadablePart (place);
            if (part.isEmpty())
                continue;
            const auto cellArea = area.withX (part.getStart()).withWidth (part.getLength());
            if (highlights != nullptr && table.isHighlighted (*highlights, place.column->id, now))
            {
                g.setColour (cell.textColour.withMultipliedAlpha (highlightAlpha));
                g.fillRect (cellArea);
            }
            const bool isPartlyHidden = part.getLength() < place.column->width;
            if (place.holdsNumbers() && isPartlyHidden && ! cell.fits (font, part.getLength()))
            {
                g.setColour (cell.textColour);           // cut off, the number would read as another one
                g.setFont (font);
                drawText (g, "…"_s, cellArea.reduced (4, 0), juce::Justification::centredRight, false);
                continue;
            }
            cell.paint (g, cellArea, font, juce::Justification (place.column->record.justification));
        }
    }
}

int TableBody::getRowAt (int y) const
{
    const int row = table.firstVisibleRow + juce::jmax (0, y) / table.rowHeight;
    return y >= 0 && row < table.getNumRows() ? row : noRow;
}

// Where the row now stands that was pressed when the double click or drag began: the list may have got a new order since, and another
// row lies under the mouse. noRow if its security has left the list. In lists that keep their order, it is still at its former place.
int TableBody::findPressedRow (int rowThen) const
{
    return table.rowOfCode && codeOfPressedRow.isNotEmpty() ? table.rowOfCode (codeOfPressedRow) : rowThen;
}

// The row that a click is for. The second click of a double click is for the row of the first one, even if that has moved meanwhile.
int TableBody::getMeantRow (const juce::MouseEvent& event) const
{
    const int row = getRowAt (event.y);
    return event.getNumberOfClicks() > 1 ? findPressedRow (row) : row;
}

int TableBody::getColumnAt (int x) const
{
    const auto* place = table.columns.findPlaceAt (x);
    return place != nullptr ? place->column->id : -1;
}

// Before which row a dragged one would go if it were dropped here: the nearest line between two rows counts.
int TableBody::getDropRow (int y) const
{
    return juce::jlimit (0, table.getNumRows(), table.firstVisibleRow + (y + table.rowHeight / 2) / table.rowHeight);
}

// The line below the row under the mouse is brighter.
void TableBody::setHovered (int row)
{
    if (row == hoveredRow)
        return;
    for (int changed : { hoveredRow, row })
        if (changed >= 0)
            repaint (getRowBounds (changed).removeFromBottom (1));
    hoveredRow = row;
}

// After the list was scrolled, another row lies under the mouse, though that hasn't moved.
void TableBody::updateHover()
{
    if (hoveredRow >= 0)
        hoveredRow = isMouseOver() ? getRowAt (getMouseXYRelative().y) : noRow;
}

void TableBody::mouseMove (const juce::MouseEvent& event) { setHovered (getRowAt (event.y)); }

void TableBody::mouseExit (const juce::MouseEvent&)
{
    setHovered (noRow);
    codeOfPressedRow.clear();                            // a click after the mouse has come back is for the row that is under it by then
}

void TableBody::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool mayBeDragging = event.mods.isAnyMouseButtonDown();
    if (! mayBeDragging)
        codeOfPressedRow.clear();                        // a click after scrolling is for the row that has come under the mouse
    Component::mouseWheelMove (event, wheel);            // the table scrolls
}

// Selects the row and tells the listener, who may open a menu for the right button.
void TableBody::mouseDown (const juce::MouseEvent& event)
{
    const int row = getMeantRow (event), column = getColumnAt (event.x);
    if (event.getNumberOfClicks() == 1)
        codeOfPressedRow = table.getRow (row) != nullptr ? table.getRow (row)->code : juce::String();

    if (row < 0)
    {
        const bool hasPressedRowLeft = codeOfPressedRow.isNotEmpty();    // between the clicks of a double click
        if (! hasPressedRowLeft && table.listener != nullptr)
            table.listener->backgroundClicked (event);
        return;
    }

    const juce::Component::SafePointer<CTableView> tableIfAlive (&table);
    const bool isRightButton = event.mods.isPopupMenu();
    draggedRow = noRow;
    if (! isRightButton)
        table.chooseRow (row, event.mods);
    else if (! table.selection.contains (row))           // a menu is for all selected rows, if it is opened on one of them
        table.chooseRow (row, {});

    if (tableIfAlive == nullptr || table.listener == nullptr)    // the listener may have closed the list
        return;
    if (isRightButton)
        table.listener->cellRightClicked (row, column);
    else
        table.listener->cellClicked (row, column);
}

void TableBody::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const int row = getMeantRow (event); row >= 0 && ! event.mods.isPopupMenu() && table.listener != nullptr)
        table.listener->cellDoubleClicked (row, getColumnAt (event.x));
}

// Drags a row to another place in the list, once the mouse has moved far enough from where it was pressed.
void TableBody::mouseDrag (const juce::MouseEvent& event)
{
    if (! table.rowDragEnabled || event.mods.isPopupMenu() || isDragCancelled)
        return;

    if (draggedRow < 0 && std::abs (event.getDistanceFromDragStartY()) > dragThreshold)
    {
        draggedRow = findPressedRow (getRowAt (event.getMouseDownY()));          // the list may have got a new order since the press
        numRowsAtDragStart = table.getNumRows();
    }
    if (draggedRow < 0)
        return;

    // Beyond the edges the list scrolls under the held row.
    beginDragAutoRepeat (autoScrollInterval);
    if (event.y < 0)
        table.scrollToRow (table.firstVisibleRow - 1);
    else if (event.y >= getHeight())
        table.scrollToRow (table.firstVisibleRow + 1);
    dropRow = getDropRow (juce::jlimit (0, getHeight(), event.y));
    repaint();
}

bool TableBody::cancelDrag()
{
    if (draggedRow < 0)
        return false;
    draggedRow = noRow;
    isDragCancelled = true;
    repaint();
    return true;
}

// Drops the dragged row, if there is one. If rows were added or removed meanwhile, its new place would be a wrong one: it stays.
void TableBody::mouseUp (const juce::MouseEvent&)
{
    isDragCancelled = false;
    const int heldRow = std::exchange (draggedRow, noRow), rowBelowDrop = std::exchange (dropRow, noRow);
    if (heldRow < 0 || rowBelowDrop < 0)
        return;

    repaint();
    const int from = findPressedRow (heldRow);
    codeOfPressedRow.clear();                            // the next press, however soon it comes, is for the row that lies there by then
    const int to = rowBelowDrop > from ? rowBelowDrop - 1 : rowBelowDrop;        // counted without the row itself
    const bool hasSameLength = table.getNumRows() == numRowsAtDragStart;
    if (from >= 0 && to != from && hasSameLength && table.listener != nullptr)
        table.listener->rowMoved (from, to);
}
