#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr float fontHeight = 16.0f, changedAlpha = 0.2f;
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
    return { 0, (row - table.firstRow) * table.rowHeight, getWidth(), table.rowHeight };
}

void TableBody::paint (juce::Graphics& g)
{
    const auto clip = g.getClipBounds();
    const int height = table.rowHeight;
    const juce::Range<int> rows (table.firstRow + clip.getY() / height,
                                 juce::jmin (table.getNumRows(), table.firstRow + (clip.getBottom() + height - 1) / height));

    g.fillAll (findColour (skin::list::row));
    const auto line = findColour (skin::list::grid), lineUnderMouse = findColour (skin::list::lineOver),
               divider = findColour (skin::list::text).withAlpha (0.5f), selected = findColour (skin::list::selectedRow);
    for (int row = rows.getStart(); row < rows.getEnd(); ++row)
    {
        auto area = getRowBounds (row);
        if (table.selection.contains (row))
        {
            g.setColour (selected);
            g.fillRect (area);
        }
        g.setColour (row == hoveredRow ? lineUnderMouse : row + 1 == table.rowBelowDivider ? divider : line);
        g.fillRect (area.removeFromBottom (1));
    }

    const auto now = juce::Time::getMillisecondCounter();
    {
        juce::Graphics::ScopedSaveState state (g);
        if (g.reduceClipRegion (getLocalBounds().withTrimmedLeft (table.columns.getFrozenWidth())))
            paintCells (g, rows, false, now);
    }
    paintCells (g, rows, true, now);

    const bool movesRow = dropRow != draggedRow && dropRow != draggedRow + 1;    // dropped above or below itself, the row stays
    if (draggedRow >= 0 && dropRow >= 0 && movesRow)
    {
        g.setColour (lineUnderMouse);
        g.fillRect (getRowBounds (dropRow).withHeight (2).translated (0, -1));
    }
}

void TableBody::paintCells (juce::Graphics& g, juce::Range<int> rows, bool frozen, juce::uint32 now)
{
    const auto clip = g.getClipBounds();
    for (int row = rows.getStart(); row < rows.getEnd(); ++row)
    {
        const auto* content = table.getRow (row);
        if (content == nullptr)
            continue;
        const auto* changes = table.findChanges (*content, now);
        const auto area = getRowBounds (row).withTrimmedBottom (1);

        for (const auto& place : table.columns.getPlaces())
        {
            const size_t index = (size_t) place.column->id - 1;
            if (place.frozen != frozen || place.getRight() <= clip.getX() || place.x >= clip.getRight()
                || index >= content->cells.size() || content->cells[index] == nullptr)
                continue;

            const auto& cell = *content->cells[index];
            const auto part = table.columns.getReadablePart (place);
            if (part.isEmpty())
                continue;
            const auto cellArea = area.withX (part.getStart()).withWidth (part.getLength());
            if (changes != nullptr && table.isChanged (*changes, place.column->id, now))
            {
                g.setColour (cell.textColour.withMultipliedAlpha (changedAlpha));
                g.fillRect (cellArea);
            }
            if (place.holdsNumbers() && part.getLength() < place.column->width && ! cell.fits (font, part.getLength()))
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
    const int row = table.firstRow + juce::jmax (0, y) / table.rowHeight;
    return y >= 0 && row < table.getNumRows() ? row : -1;
}

// The order may change during a double click or a drag, and bring another row under the mouse.
int TableBody::getClickedRow (int rowThen) const
{
    return table.rowOfCode && clickedCode.isNotEmpty() ? table.rowOfCode (clickedCode) : rowThen;
}

int TableBody::getMeantRow (const juce::MouseEvent& event) const
{
    const int row = getRowAt (event.y);
    return event.getNumberOfClicks() > 1 ? getClickedRow (row) : row;
}

int TableBody::getColumnAt (int x) const
{
    const auto* place = table.columns.findPlaceAt (x);
    return place != nullptr ? place->column->id : -1;
}

int TableBody::getDropRow (int y) const
{
    return juce::jlimit (0, table.getNumRows(), table.firstRow + (y + table.rowHeight / 2) / table.rowHeight);
}

void TableBody::setHovered (int row)
{
    if (row == hoveredRow)
        return;
    for (int changed : { hoveredRow, row })
        if (changed >= 0)
            repaint (getRowBounds (changed).removeFromBottom (1));
    hoveredRow = row;
}

void TableBody::updateHover()
{
    if (hoveredRow >= 0)
        hoveredRow = isMouseOver() ? getRowAt (getMouseXYRelative().y) : -1;
}

void TableBody::mouseMove (const juce::MouseEvent& event) { setHovered (getRowAt (event.y)); }

void TableBody::mouseExit (const juce::MouseEvent&)
{
    setHovered (-1);
    clickedCode.clear();                                 // the next double click may begin elsewhere
}

void TableBody::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (! event.mods.isAnyMouseButtonDown())             // else the row is still held, to be dragged
        clickedCode.clear();                             // the next click means the row that comes under the mouse
    Component::mouseWheelMove (event, wheel);            // the table scrolls
}

void TableBody::mouseDown (const juce::MouseEvent& event)
{
    const int row = getMeantRow (event), column = getColumnAt (event.x);
    const juce::Component::SafePointer<CTableView> alive (&table);
    if (event.getNumberOfClicks() == 1)
        clickedCode = table.getRow (row) != nullptr ? table.getRow (row)->code : juce::String();

    if (row < 0)
    {
        if (clickedCode.isEmpty() && table.listener != nullptr)                  // else the row clicked first has left the list
            table.listener->backgroundClicked (event);
        return;
    }

    const bool right = event.mods.isPopupMenu();
    draggedRow = -1;
    if (! right || ! table.selection.contains (row))
        table.choose (row, right ? juce::ModifierKeys() : event.mods);

    if (alive != nullptr && table.listener != nullptr)   // the listener may have closed the list
    {
        if (right)
            table.listener->cellRightClicked (row, column);
        else
            table.listener->cellClicked (row, column);
    }
}

void TableBody::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const int row = getMeantRow (event); row >= 0 && ! event.mods.isPopupMenu() && table.listener != nullptr)
        table.listener->cellDoubleClicked (row, getColumnAt (event.x));
}

void TableBody::mouseDrag (const juce::MouseEvent& event)
{
    if (! table.rowDragEnabled || event.mods.isPopupMenu() || hasGivenUp)
        return;

    if (draggedRow < 0 && std::abs (event.getDistanceFromDragStartY()) > dragThreshold)
    {
        draggedRow = getClickedRow (getRowAt (event.getMouseDownY()));
        rowsAtStart = table.getNumRows();
    }
    if (draggedRow < 0)
        return;

    // Beyond the edges the list scrolls under the held row.
    beginDragAutoRepeat (autoScrollInterval);
    if (event.y < 0 || event.y >= getHeight())
        table.scrollToRow (table.firstRow + (event.y < 0 ? -1 : 1));
    dropRow = getDropRow (juce::jlimit (0, getHeight(), event.y));
    repaint();
}

bool TableBody::giveUpDrag()
{
    if (draggedRow < 0)
        return false;
    draggedRow = -1;
    hasGivenUp = true;
    repaint();
    return true;
}

void TableBody::mouseUp (const juce::MouseEvent&)
{
    hasGivenUp = false;
    int from = std::exchange (draggedRow, -1), to = std::exchange (dropRow, -1);
    if (from < 0 || to < 0)
        return;

    repaint();
    from = getClickedRow (from);
    clickedCode.clear();                                 // the next press means the row that lies there by then, however soon it comes
    if (to > from)                                       // counted without the row itself
        --to;
    if (from >= 0 && to != from && table.getNumRows() == rowsAtStart && table.listener != nullptr)        // else the rows are others now
        table.listener->rowMoved (from, to);
}
