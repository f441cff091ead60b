#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr int edgeWidth = 4, titlePadding = 4, arrowWidth = 7, arrowHeight = 9, arrowGap = 2, dragThreshold = 5;
constexpr float fontHeight = 16.0f;

void drawSortArrow (juce::Graphics& g, juce::Rectangle<int> place, bool pointsDown)
{
    constexpr float lineThickness = 1.2f;
    const auto area = place.toFloat().withSizeKeepingCentre (arrowWidth, arrowHeight);
    const float x = area.getCentreX();
    const auto line = pointsDown ? juce::Line<float> (x, area.getY(), x, area.getBottom())
                                 : juce::Line<float> (x, area.getBottom(), x, area.getY());
    g.drawArrow (line, lineThickness, area.getWidth(), area.getHeight() * 0.5f);
}
}

TableHeader::TableHeader (CTableView& owner) : table (owner), font (makeYaHeiFont (fontHeight)) { setOpaque (true); }

void TableHeader::lookAndFeelChanged() { font = makeYaHeiFont (fontHeight); repaint(); }

// Writes the title of a column, with an arrow if the list is sorted by the column.
void TableHeader::paintTitle (juce::Graphics& g, const TableColumns::Place& place, bool highlighted)
{
    const bool isDragged = highlighted && action == Action::move;
    const auto visiblePart = isDragged ? juce::Range<int> (place.x, place.getRight()) : table.columns.getReadablePart (place);
    if (visiblePart.isEmpty())
        return;
    auto area = juce::Rectangle<int> (visiblePart.getStart(), 0, visiblePart.getLength(), getHeight() - 1).reduced (titlePadding, 0);
    const auto& column = *place.column;
    g.setColour (findColour (highlighted ? skin::list::textHover : skin::list::text));
    if (column.has (TableColumns::sortedAscending) || column.has (TableColumns::sortedDescending))
    {
        drawSortArrow (g, area.removeFromRight (arrowWidth), column.has (TableColumns::sortedDescending));
        area.removeFromRight (arrowGap);
    }
    g.setFont (font);
    drawText (g, column.shownTitle, area, column.record.justification);
}

// Paints the titles of the columns. Those that scroll sideways are painted only beside the frozen ones.
void TableHeader::paint (juce::Graphics& g)
{
    const auto paintTitles = [this, &g] (bool ofFrozenColumns)
    {
        for (const auto& place : table.columns.getPlaces())
            if (place.frozen == ofFrozenColumns)
                paintTitle (g, place, place.column->id == hoveredColumn);
    };
    g.fillAll (findColour (skin::list::header));
    {
        juce::Graphics::ScopedSaveState state (g);
        g.reduceClipRegion (getLocalBounds().withTrimmedLeft (table.columns.getFrozenWidth()));
        paintTitles (false);
    }
    paintTitles (true);
    g.setColour (findColour (skin::list::headerLine));
    g.fillRect (getLocalBounds().removeFromBottom (1));
    if (action == Action::move)
        paintDraggedColumn (g);
}

// Paints the title of a dragged column under the mouse, and a line where the column would go.
void TableHeader::paintDraggedColumn (juce::Graphics& g)
{
    const auto* dragged = table.columns.findPlace (pressedColumn);
    if (dragged == nullptr)
        return;
    g.setColour (findColour (skin::list::textHover));
    g.fillRect (findDropLine() - 1, 0, 2, getHeight());
    constexpr float opacity = 0.85f;
    const int width = dragged->column->width;
    auto underMouse = *dragged;
    underMouse.x = mouseX - width / 2;
    g.setColour (findColour (skin::list::header).withAlpha (opacity));
    g.fillRect (underMouse.x, 0, width, getHeight());
    paintTitle (g, underMouse, true);
}

// The user drags a column (pressedColumn) by its title, and a line shows where it would go. Finds the place of that
// line: at the left of all columns, or at the right of one.
int TableHeader::findDropLine() const
{
    // possibleLines[n] has n columns at its left, not counting the dragged one.
    constexpr int leftOfAll = 0;
    std::vector<int> possibleLines { leftOfAll };
    for (const auto& place : table.columns.getPlaces())
        if (place.column->id != pressedColumn)
            possibleLines.push_back (place.getRight());
    return possibleLines[(size_t) countOtherColumnsLeftOfDrop (mouseX)];
}

// The user can change the width of a column by dragging its right edge. Returns the id of the column whose right edge
// is at x, or 0 if there is none, or none whose width can be changed.
int TableHeader::findResizableAt (int x) const
{
    // The search goes from right to left: of two edges close together, the one further right counts.
    const auto& places = table.columns.getPlaces();
    for (auto place = places.rbegin(); place != places.rend(); ++place)
    {
        const bool isAtEdge = std::abs (x - place->getRight()) <= edgeWidth;

        // Frozen columns stay at the left of the table. The others scroll sideways, and can lie hidden under them.
        const bool isUnderFrozenColumns = ! place->frozen && place->getRight() <= table.columns.getFrozenWidth();
        if (isAtEdge && ! isUnderFrozenColumns && place->column->has (TableColumns::resizable))
            return place->column->id;
    }
    return 0;
}

// How many other columns would stand at the left of the dragged one if it were dropped here.
int TableHeader::countOtherColumnsLeftOfDrop (int x) const
{
    int count = 0;
    for (const auto& place : table.columns.getPlaces())
        if (place.column->id != pressedColumn && canDropRightOf (place, x))
            ++count;
    return count;
}

// The user drags a column by its title. Returns whether it would go to the right of the other column if he dropped it
// at x. For that, x must be right of the other column's middle, and that column's right edge must be in sight.
bool TableHeader::canDropRightOf (const TableColumns::Place& other, int x) const
{
    // Frozen columns stay at the left of the table. The others can scroll under them, and don't count there.
    const bool isMouseOverFrozenColumns = x < table.columns.getFrozenWidth();
    if (isMouseOverFrozenColumns && ! other.frozen)
        return false;

    const int middle = other.x + other.column->width / 2;
    return middle < x && other.getRight() <= table.body->getWidth();
}

void TableHeader::setHovered (int columnId)
{
    if (columnId == hoveredColumn)
        return;
    hoveredColumn = columnId;
    repaint();
}

// The mouse shows whether a click would sort the list by the column, or a drag would change the column's width.
void TableHeader::mouseMove (const juce::MouseEvent& event)
{
    setMouseCursor (findResizableAt (event.x) != 0 ? juce::MouseCursor::LeftRightResizeCursor : juce::MouseCursor::NormalCursor);
    const auto* place = table.columns.findPlaceAt (event.x);
    setHovered (place != nullptr && place->column->has (TableColumns::sortable) ? place->column->id : 0);
}

void TableHeader::mouseExit (const juce::MouseEvent&) { setHovered (0); }

// A press on the edge of a column changes the column's width. A press elsewhere is a click, unless the mouse is moved: the column is dragged then.
void TableHeader::mouseDown (const juce::MouseEvent& event)
{
    action = Action::none;
    if (event.mods.isPopupMenu())
        return showContextMenu();
    const int resizableColumn = findResizableAt (event.x);
    if (resizableColumn != 0)
    {
        action = Action::resize;
        pressedColumn = resizableColumn;
        widthBeforeResizing = table.columns.find (resizableColumn)->width;
    }
    else if (const auto* place = table.columns.findPlaceAt (event.x))
    {
        action = Action::click;
        pressedColumn = place->column->id;
    }
}

// The user moves the mouse while he holds the title of a column. If he has pressed its edge, this changes the column's
// width. Otherwise it drags the column to another place, once the mouse has moved far enough.
void TableHeader::mouseDrag (const juce::MouseEvent& event)
{
    // The pressed column is gone if the table has got other columns meanwhile.
    const auto* column = table.columns.find (pressedColumn);
    if (action == Action::none || column == nullptr)
        return;
    if (action == Action::resize)
    {
        table.columns.setWidth (pressedColumn, widthBeforeResizing + event.getDistanceFromDragStartX());
        table.layOutColumns();
        return;
    }

    // After a shorter way, it still counts as a click.
    const bool isFarEnough = std::abs (event.getDistanceFromDragStartX()) > dragThreshold;
    if (action == Action::click && column->has (TableColumns::draggable) && isFarEnough)
        action = Action::move;

    // The title of a dragged column is painted at mouseX.
    mouseX = event.x;
    if (action == Action::move)
        repaint();
}

// The user lets go of a column's title. If he has dragged the column, it gets its new place. If he has only clicked,
// the list is sorted by the column: the largest values first, and the smallest first at the next click.
void TableHeader::mouseUp (const juce::MouseEvent& event)
{
    const auto finished = action;
    action = Action::none;

    // The column is gone if the table has got other columns meanwhile. If it was resized, it already has its new width.
    const auto* column = table.columns.find (pressedColumn);
    if (column == nullptr || finished == Action::none || finished == Action::resize)
        return;
    if (finished == Action::move)
    {
        const auto formerOrder = table.columns.getOrder();
        table.columns.move (pressedColumn, countOtherColumnsLeftOfDrop (event.x));
        table.layOutColumns();
        if (table.columns.getOrder() != formerOrder && table.listener != nullptr)
            table.listener->columnsMoved();
        return;
    }

    // A click doesn't count if the mouse has left the titles before the button was released.
    if (column->has (TableColumns::sortable) && getLocalBounds().contains (event.getPosition()))
    {
        const bool descending = ! column->has (TableColumns::sortedDescending);
        table.showSortArrow (pressedColumn, descending);
        if (table.listener != nullptr)
            table.listener->sortOrderChanged (pressedColumn, descending);
    }
}

// Ends what the user has begun with the mouse, such as dragging a column. A column that he was resizing gets back its width.
bool TableHeader::cancelDrag()
{
    const auto cancelled = action;
    action = Action::none;
    if (cancelled == Action::resize)
    {
        table.columns.setWidth (pressedColumn, widthBeforeResizing);
        table.layOutColumns();
    }
    repaint();
    return cancelled != Action::none;
}

void TableHeader::showContextMenu()
{
    juce::PopupMenu menu;
    menu.addItem ("恢复默认"_s, [safe = juce::Component::SafePointer<CTableView> (&table)]
    {
        if (safe != nullptr && safe->listener != nullptr)
            safe->listener->restoreDefaultColumns();
    });
    menu.showMenuAsync (juce::PopupMenu::Options().withMousePosition());
}
