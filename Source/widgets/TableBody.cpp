#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr float fontHeight = 16.0f, highlightAlpha = 0.2f;
constexpr int dragThreshold = 5, autoScrollInterval = 60;
}

TableBody::TableBody (CTableView& owner) : table (owner), font (makeYaHeiFont (fontHeight)) { setOpaque (true); }

void TableBody::lookAndFeelChanged() { font = makeYaHeiFont (fontHeight); repaint(); }

juce::Rectangle<int> TableBody::getRowBounds (int row) const
{
    return { 0, (row - table.firstVisibleRow) * table.rowHeight, getWidth(), table.rowHeight };
}

// Paints the rows within the clip region. Columns that scroll sideways are painted only beside the frozen columns.
void TableBody::paint (juce::Graphics& g)
{
    const auto clip = g.getClipBounds();
    const int first = table.firstVisibleRow + clip.getY() / table.rowHeight;
    const int end = table.firstVisibleRow + (clip.getBottom() + table.rowHeight - 1) / table.rowHeight;
    const juce::Range<int> rows (first, juce::jmin (table.getNumRows(), end));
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

// Fills the selected rows, and draws a line below each row. The line is brighter under the mouse, and where two parts of the list meet.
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
        g.setColour (line);
        if (row == hoveredRow)
            g.setColour (lineUnderMouse);
        else if (row + 1 == table.rowBelowDivider)
            g.setColour (divider);
        g.fillRect (area.removeFromBottom (1));
    }
}

// While a row is dragged, draws a line between the two rows where the dragged row would go. No line shows where it would stay in its place.
void TableBody::paintDropMark (juce::Graphics& g)
{
    const bool isRowDragged = draggedRow >= 0 && rowBelowDrop >= 0;
    const bool isOverOwnPlace = rowBelowDrop == draggedRow || rowBelowDrop == draggedRow + 1;
    if (! isRowDragged || isOverOwnPlace)
        return;
    g.setColour (findColour (skin::list::lineHover));
    g.fillRect (getRowBounds (rowBelowDrop).withHeight (2).translated (0, -1));
}

// Paints the cells of some rows: either those in the frozen columns, which stay in their place, or those in the columns
// that scroll sideways. `now` is the time in milliseconds, as changed prices are highlighted for a moment.
void TableBody::paintCells (juce::Graphics& g, juce::Range<int> rows, ColumnKind kind, juce::uint32 now)
{
    const bool paintsFrozen = kind == ColumnKind::frozen;
    const auto rangeToPaint = g.getClipBounds().getHorizontalRange();
    for (int row = rows.getStart(); row < rows.getEnd(); ++row)
    {
        // The content of a row that has just come into sight may still be on its way.
        const auto* content = table.getRow (row);
        if (content == nullptr)
            continue;

        // If this is nullptr, no price in the row is highlighted.
        const auto* security = table.findShownSecurity (content->code);
        for (const auto& place : table.columns.getPlaces())
        {
            const int columnId = place.column->id;
            const auto* cell = content->findCell (columnId);
            if (cell == nullptr || place.frozen != paintsFrozen || ! rangeToPaint.intersects ({ place.x, place.getRight() }))
                continue;
            const bool isHighlighted = security != nullptr && table.isHighlighted (*security, columnId, now);
            paintCell (g, row, place, *cell, isHighlighted);
        }
    }
}

// Paints a cell, or dots in place of a number that doesn't fit.
void TableBody::paintCell (juce::Graphics& g, int row, const TableColumns::Place& place, const CCellBase& cell, bool isHighlighted)
{
    const auto visiblePart = table.columns.getReadablePart (place);
    if (visiblePart.isEmpty())
        return;
    const auto area = getRowBounds (row).withTrimmedBottom (1).withX (visiblePart.getStart()).withWidth (visiblePart.getLength());
    if (isHighlighted)
    {
        g.setColour (cell.textColour.withMultipliedAlpha (highlightAlpha));
        g.fillRect (area);
    }
    if (isNumberCutOff (place, cell, area.getWidth()))
        paintDots (g, area, cell.textColour);
    else
        cell.paint (g, area, font, juce::Justification (place.column->record.justification));
}

bool TableBody::isNumberCutOff (const TableColumns::Place& place, const CCellBase& cell, int visibleWidth) const
{
    return place.holdsNumbers() && visibleWidth < place.column->width && ! cell.fits (font, visibleWidth);
}

void TableBody::paintDots (juce::Graphics& g, juce::Rectangle<int> area, juce::Colour colour)
{
    g.setColour (colour);
    g.setFont (font);
    drawText (g, "…"_s, area.reduced (4, 0), juce::Justification::centredRight, false);
}

int TableBody::getRowAt (int y) const
{
    const int row = table.firstVisibleRow + juce::jmax (0, y) / table.rowHeight;
    return y >= 0 && row < table.getNumRows() ? row : noRow;
}

// Where a row that the user holds or double-clicks stands now, as the list may have got another order. noRow: it has left the list.
int TableBody::findPresentRow (int formerRow) const
{
    const bool keepsPlace = ! table.rowOfCode || codeOfFirstClick.isEmpty();
    return keepsPlace ? formerRow : table.rowOfCode (codeOfFirstClick);
}

// The row that the user has clicked. The second click of a double click is for the same row as the first one, even if that row has moved meanwhile.
int TableBody::findClickedRow (const juce::MouseEvent& event) const
{
    const int rowUnderMouse = getRowAt (event.y);
    return event.getNumberOfClicks() > 1 ? findPresentRow (rowUnderMouse) : rowUnderMouse;
}

int TableBody::getColumnAt (int x) const
{
    const auto* place = table.columns.findPlaceAt (x);
    return place != nullptr ? place->column->id : -1;
}

// Before which row a dragged one would go if it were dropped here: the nearest line between two rows counts.
int TableBody::findRowBelowDrop (int y) const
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

void TableBody::mouseExit (const juce::MouseEvent&) { setHovered (noRow); forgetClickedRow(); }

// Scrolls the table. A click before and one after that are for different rows, and so are no double click: the clicked
// row is forgotten, unless the user still holds it.
void TableBody::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool isRowHeld = event.mods.isAnyMouseButtonDown();
    if (! isRowHeld)
        forgetClickedRow();
    juce::Component::mouseWheelMove (event, wheel);
}

// The user has pressed a mouse button on the table. A click on a row selects the row.
void TableBody::mouseDown (const juce::MouseEvent& event)
{
    const int row = findClickedRow (event);

    // Both clicks of a double click count for the row of the first click, even if the rows move in between. So only a
    // first click is remembered: its row, or that it was on no row.
    const bool isFirstClick = event.getNumberOfClicks() == 1;
    if (isFirstClick)
        rememberClickedRow (row);

    // If the click is on no row, `row` is negative.
    if (row < 0)
        return reportBackgroundClick (event);

    // A row that is still being dragged stays where it was.
    stopDragging();
    clickRow (row, getColumnAt (event.x), event.mods);
}

// Selects a row, and tells the listener that the row was clicked.
void TableBody::clickRow (int row, int column, const juce::ModifierKeys& modifiers)
{
    // The listener hears of the selection, too, and may close the table then.
    const juce::Component::SafePointer<CTableView> tableIfAlive (&table);
    selectClickedRow (row, modifiers);
    if (tableIfAlive == nullptr || table.listener == nullptr)
        return;

    const bool isRightClick = modifiers.isPopupMenu();
    if (isRightClick)
        table.listener->cellRightClicked (row, column);
    else
        table.listener->cellClicked (row, column);
}

void TableBody::rememberClickedRow (int row) { codeOfFirstClick = table.getRow (row) != nullptr ? table.getRow (row)->code : juce::String(); }

// Tells the listener about a click below the last row, unless it is the second click of a double click that began on a row.
void TableBody::reportBackgroundClick (const juce::MouseEvent& event)
{
    const bool beganOnRow = codeOfFirstClick.isNotEmpty();
    if (! beganOnRow && table.listener != nullptr)
        table.listener->backgroundClicked (event);
}

// Selects a row. A right click on one of several selected rows leaves all of them selected.
void TableBody::selectClickedRow (int row, const juce::ModifierKeys& modifiers)
{
    if (! modifiers.isPopupMenu())
        table.chooseRow (row, modifiers);
    else if (! table.selection.contains (row))
        table.chooseRow (row, juce::ModifierKeys());
}

void TableBody::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const int row = findClickedRow (event); row >= 0 && ! event.mods.isPopupMenu() && table.listener != nullptr)
        table.listener->cellDoubleClicked (row, getColumnAt (event.x));
}

// Lets the user drag a row to another place. The row is dragged once the mouse has moved far enough.
void TableBody::mouseDrag (const juce::MouseEvent& event)
{
    if (! table.rowDragEnabled || event.mods.isPopupMenu() || isDragCancelled)
        return;
    const bool hasMovedFarEnough = std::abs (event.getDistanceFromDragStartY()) > dragThreshold;
    if (! isDragging() && hasMovedFarEnough)
        beginDrag (getRowAt (event.getMouseDownY()));
    if (isDragging())
        dragTo (event.y);
}

// Begins to drag the row on which the user has pressed the mouse button. The row may have moved since then.
void TableBody::beginDrag (int pressedRow) { draggedRow = findPresentRow (pressedRow); numRowsAtDragStart = table.getNumRows(); }

// Marks where the dragged row would go. While the mouse is above or below the list, the list scrolls.
void TableBody::dragTo (int mouseY)
{
    beginDragAutoRepeat (autoScrollInterval);
    if (mouseY < 0)
        table.scrollToRow (table.firstVisibleRow - 1);
    else if (mouseY >= getHeight())
        table.scrollToRow (table.firstVisibleRow + 1);
    rowBelowDrop = findRowBelowDrop (juce::jlimit (0, getHeight(), mouseY));
    repaint();
}

// The dragged row stays where it was, and isn't dragged again until the mouse button is released. Returns false if no row is dragged.
bool TableBody::cancelDrag()
{
    if (! isDragging())
        return false;
    draggedRow = noRow;
    isDragCancelled = true;
    repaint();
    return true;
}

// Drops the dragged row, if there is one.
void TableBody::mouseUp (const juce::MouseEvent&)
{
    const int dropped = draggedRow, rowBelow = rowBelowDrop;
    draggedRow = rowBelowDrop = noRow;
    isDragCancelled = false;
    if (dropped >= 0 && rowBelow >= 0)
        dropRow (dropped, rowBelow);
}

// The user has dragged a row of the table, and dropped it right above another one.
// This asks the listener to move it there.
void TableBody::dropRow (int rowAtDragStart, int rowBelow)
{
    // The rows may have changed their order since he began to drag. This finds where the dragged one stands now.
    const int from = findPresentRow (rowAtDragStart);
    forgetClickedRow();
    repaint();

    // If rows were added or removed meanwhile, the place may not be the one that he meant.
    const bool wereRowsAddedOrRemoved = from < 0 || table.getNumRows() != numRowsAtDragStart;
    if (wereRowsAddedOrRemoved || table.listener == nullptr)
        return;

    // When the row leaves its old place, the rows below that place move up by one.
    const bool movesDown = rowBelow > from;
    const int to = movesDown ? rowBelow - 1 : rowBelow;
    if (to != from)
        table.listener->rowMoved (from, to);
}
