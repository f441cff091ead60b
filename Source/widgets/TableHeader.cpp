#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr int edgeWidth = 4, titlePadding = 4, dragThreshold = 5;
constexpr float fontHeight = 16.0f, arrowWidth = 7.0f, arrowHeight = 9.0f;

void drawSortArrow (juce::Graphics& g, juce::Rectangle<float> area, bool down)
{
    const float tip = down ? area.getBottom() : area.getY();
    const float start = down ? area.getY() : area.getBottom();
    g.drawArrow ({ area.getCentreX(), start, area.getCentreX(), tip }, 1.2f, area.getWidth(), area.getHeight() * 0.5f);
}
}

TableHeader::TableHeader (CTableView& owner) : table (owner), font (makeYaHeiFont (fontHeight))
{
    setOpaque (true);
}

void TableHeader::lookAndFeelChanged()
{
    font = makeYaHeiFont (fontHeight);
    repaint();
}

// Writes a column's title, with an arrow if the list is sorted by it. The title of a dragged column lies over the others.
void TableHeader::paintTitle (juce::Graphics& g, const TableColumns::Place& place, bool highlighted)
{
    const auto& column = *place.column;
    const bool isDragged = highlighted && action == Action::move;
    const auto part = isDragged ? juce::Range<int> (place.x, place.getRight()) : table.columns.getReadablePart (place);
    if (part.isEmpty())
        return;
    auto area = juce::Rectangle<int> (part.getStart(), 0, part.getLength(), getHeight() - 1).reduced (titlePadding, 0);

    g.setColour (findColour (highlighted ? skin::list::textHover : skin::list::text));
    if (column.has (TableColumns::sortedDescending) || column.has (TableColumns::sortedAscending))
    {
        drawSortArrow (g, area.removeFromRight ((int) arrowWidth).toFloat().withSizeKeepingCentre (arrowWidth, arrowHeight),
                       column.has (TableColumns::sortedDescending));
        area.removeFromRight (2);
    }
    g.setFont (font);
    drawText (g, column.shownTitle, area, column.record.justification);
}

// Paints the titles. Those of columns that scroll sideways come first, and only right of the frozen ones.
void TableHeader::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::list::header));

    const auto& columns = table.columns;
    {
        juce::Graphics::ScopedSaveState state (g);
        g.reduceClipRegion (getLocalBounds().withTrimmedLeft (columns.getFrozenWidth()));
        for (const auto& place : columns.getPlaces())
            if (! place.frozen)
                paintTitle (g, place, place.column->id == hoveredColumn);
    }
    for (const auto& place : columns.getPlaces())
        if (place.frozen)
            paintTitle (g, place, place.column->id == hoveredColumn);

    g.setColour (findColour (skin::list::headerLine));
    g.fillRect (getLocalBounds().removeFromBottom (1));
    if (action == Action::move)
        paintDraggedColumn (g);
}

// Paints the title of a dragged column under the mouse, and a line where the column would go.
void TableHeader::paintDraggedColumn (juce::Graphics& g)
{
    const auto* dragged = table.columns.findPlace (pressedColumn);
    if (dragged == nullptr)                              // the columns were replaced meanwhile
        return;

    int numColumnsBefore = getDropPosition (mouseX), lineX = 0;
    for (const auto& other : table.columns.getPlaces())
    {
        if (other.column->id == pressedColumn || numColumnsBefore == 0)
            continue;
        lineX = other.getRight();
        --numColumnsBefore;
    }
    g.setColour (findColour (skin::list::textHover));
    g.fillRect (lineX - 1, 0, 2, getHeight());

    const int width = dragged->column->width;
    const TableColumns::Place underMouse { dragged->column, mouseX - width / 2, false };
    g.setColour (findColour (skin::list::header).withAlpha (0.85f));
    g.fillRect (underMouse.x, 0, width, getHeight());
    paintTitle (g, underMouse, true);
}

// The column that can be made wider or narrower from here, at its right edge; 0: none. Of two edges that are as close as that, the right one
// counts: so a very narrow column can be made wider again.
int TableHeader::findResizableAt (int x) const
{
    const auto& places = table.columns.getPlaces();
    for (auto place = places.rbegin(); place != places.rend(); ++place)
    {
        const bool isAtEdge = std::abs (x - place->getRight()) <= edgeWidth;
        const bool isEdgeInSight = place->frozen || place->getRight() > table.columns.getFrozenWidth();
        if (isAtEdge && isEdgeInSight && place->column->has (TableColumns::resizable))
            return place->column->id;
    }
    return 0;
}

// How many of the other visible columns would stand before the dragged one if it were dropped here.
int TableHeader::getDropPosition (int x) const
{
    const bool isOverFrozenColumns = x < table.columns.getFrozenWidth();
    int position = 0;
    for (const auto& place : table.columns.getPlaces())
    {
        const bool isHidden = isOverFrozenColumns && ! place.frozen;             // scrolled away behind the frozen columns
        const bool isCutOff = place.getRight() > table.body->getWidth();         // after this one, the dropped column would be out of sight
        const int middle = place.x + place.column->width / 2;
        if (place.column->id != pressedColumn && ! isHidden && ! isCutOff && middle < x)
            ++position;
    }
    return position;
}

void TableHeader::setHovered (int columnId)
{
    if (columnId != hoveredColumn)
    {
        hoveredColumn = columnId;
        repaint();
    }
}

// The mouse shows whether a click would sort the list by the column, or a drag would change the column's width.
void TableHeader::mouseMove (const juce::MouseEvent& event)
{
    setMouseCursor (findResizableAt (event.x) != 0 ? juce::MouseCursor::LeftRightResizeCursor : juce::MouseCursor::NormalCursor);
    const auto* place = table.columns.findPlaceAt (event.x);
    setHovered (place != nullptr && place->column->has (TableColumns::sortable) ? place->column->id : 0);
}

void TableHeader::mouseExit (const juce::MouseEvent&)
{
    setHovered (0);
}

// At a column's edge, the column gets another width. Elsewhere it is a click as long as the mouse keeps still, and otherwise moves the column.
void TableHeader::mouseDown (const juce::MouseEvent& event)
{
    action = Action::none;
    if (event.mods.isPopupMenu())
    {
        showContextMenu();
        return;
    }

    pressedColumn = findResizableAt (event.x);
    if (pressedColumn != 0)
    {
        action = Action::resize;
        widthBeforeResizing = table.columns.find (pressedColumn)->width;
    }
    else if (const auto* place = table.columns.findPlaceAt (event.x))
    {
        action = Action::click;
        pressedColumn = place->column->id;
    }
}

// Gives the held column another width, or moves it, depending on where it was pressed.
void TableHeader::mouseDrag (const juce::MouseEvent& event)
{
    const auto* column = table.columns.find (pressedColumn);
    if (action == Action::none || column == nullptr)     // the columns may have been replaced meanwhile
        return;

    if (action == Action::resize)
    {
        table.columns.setWidth (pressedColumn, widthBeforeResizing + event.getDistanceFromDragStartX());
        table.layOutColumns();
        return;
    }
    const bool isFarEnough = std::abs (event.getDistanceFromDragStartX()) > dragThreshold;
    if (action == Action::click && column->has (TableColumns::draggable) && isFarEnough)
        action = Action::move;
    mouseX = event.x;
    if (action == Action::move)
        repaint();
}

// Drops a column that was dragged, or sorts the list by the one that was clicked: the largest first, and the smallest first at the next click.
void TableHeader::mouseUp (const juce::MouseEvent& event)
{
    const auto finished = std::exchange (action, Action::none);
    const auto* column = table.columns.find (pressedColumn);
    if (column == nullptr || finished == Action::none || finished == Action::resize)
        return;

    if (finished == Action::move)
    {
        const auto formerOrder = table.columns.getOrder();
        table.columns.move (pressedColumn, getDropPosition (event.x));
        table.layOutColumns();
        if (table.columns.getOrder() != formerOrder && table.listener != nullptr)
            table.listener->columnsMoved();
    }
    else if (column->has (TableColumns::sortable) && getLocalBounds().contains (event.getPosition()))
    {
        const bool descending = ! column->has (TableColumns::sortedDescending);
        table.showSortArrow (pressedColumn, descending);
        if (table.listener != nullptr)
            table.listener->sortOrderChanged (pressedColumn, descending);
    }
}

// Escape was pressed: the column that is held keeps its place and its former width. False: none is held.
bool TableHeader::cancelDrag()
{
    const auto cancelled = std::exchange (action, Action::none);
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
