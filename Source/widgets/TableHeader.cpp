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

void TableHeader::paintTitle (juce::Graphics& g, const TableColumns::Place& place, bool highlighted)
{
    const auto& column = *place.column;
    const bool isHeld = highlighted && action == Action::move;           // then it lies over the others
    const auto part = isHeld ? juce::Range<int> (place.x, place.getRight()) : table.columns.getReadablePart (place);
    if (part.isEmpty())
        return;
    auto area = juce::Rectangle<int> (part.getStart(), 0, part.getLength(), getHeight() - 1).reduced (titlePadding, 0);

    g.setColour (findColour (highlighted ? skin::list::textOver : skin::list::text));
    if (column.has (TableColumns::sortedDescending) || column.has (TableColumns::sortedAscending))
    {
        drawSortArrow (g, area.removeFromRight ((int) arrowWidth).toFloat().withSizeKeepingCentre (arrowWidth, arrowHeight),
                       column.has (TableColumns::sortedDescending));
        area.removeFromRight (2);
    }
    g.setFont (font);
    drawText (g, column.shownTitle, area, column.record.justification);
}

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
        if (const auto* place = columns.findPlace (activeColumn))
        {
            // The column under the mouse, and a line where it would go.
            int position = getDropPosition (dragX), lineX = 0;
            for (const auto& other : columns.getPlaces())
                if (other.column->id != activeColumn && position-- > 0)
                    lineX = other.getRight();
            g.setColour (findColour (skin::list::textOver));
            g.fillRect (lineX - 1, 0, 2, getHeight());

            const TableColumns::Place ghost { place->column, dragX - place->column->width / 2, false };
            g.setColour (findColour (skin::list::header).withAlpha (0.85f));
            g.fillRect (ghost.x, 0, place->column->width, getHeight());
            paintTitle (g, ghost, true);
        }
}

int TableHeader::findResizableAt (int x) const
{
    const auto& places = table.columns.getPlaces();
    for (auto place = places.rbegin(); place != places.rend(); ++place)
        if (std::abs (x - place->getRight()) <= edgeWidth && place->column->has (TableColumns::resizable)
            && (place->frozen || place->getRight() > table.columns.getFrozenWidth()))
            return place->column->id;
    return 0;
}

int TableHeader::getDropPosition (int x) const
{
    int position = 0;
    const bool isFrozenPart = x < table.columns.getFrozenWidth();                // columns scrolled away below it don't count
    for (const auto& place : table.columns.getPlaces())
        if (place.column->id != activeColumn && (place.frozen || ! isFrozenPart) && place.x + place.column->width / 2 < x
            && place.getRight() <= table.body->getWidth())                       // behind one that is cut, the column would be out of sight
            ++position;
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

void TableHeader::mouseDown (const juce::MouseEvent& event)
{
    action = Action::none;
    if (event.mods.isPopupMenu())
    {
        showContextMenu();
        return;
    }

    activeColumn = findResizableAt (event.x);
    if (activeColumn != 0)
    {
        action = Action::resize;
        widthAtStart = table.columns.find (activeColumn)->width;
    }
    else if (const auto* place = table.columns.findPlaceAt (event.x))
    {
        action = Action::click;
        activeColumn = place->column->id;
    }
}

void TableHeader::mouseDrag (const juce::MouseEvent& event)
{
    const auto* column = table.columns.find (activeColumn);
    if (action == Action::none || column == nullptr)     // the columns may have been replaced meanwhile
        return;

    if (action == Action::resize)
    {
        table.columns.setWidth (activeColumn, widthAtStart + event.getDistanceFromDragStartX());
        table.layOutColumns();
        return;
    }
    if (action == Action::click && column->has (TableColumns::draggable) && std::abs (event.getDistanceFromDragStartX()) > dragThreshold)
        action = Action::move;
    dragX = event.x;
    if (action == Action::move)
        repaint();
}

void TableHeader::mouseUp (const juce::MouseEvent& event)
{
    const auto finished = std::exchange (action, Action::none);
    const auto* column = table.columns.find (activeColumn);
    if (column == nullptr || finished == Action::none || finished == Action::resize)
        return;

    if (finished == Action::move)
    {
        const auto former = table.columns.getOrder();
        table.columns.move (activeColumn, getDropPosition (event.x));
        table.layOutColumns();
        if (table.columns.getOrder() != former && table.listener != nullptr)
            table.listener->columnsMoved();
    }
    else if (column->has (TableColumns::sortable) && getLocalBounds().contains (event.getPosition()))
    {
        const bool descending = ! column->has (TableColumns::sortedDescending);
        table.showSortArrow (activeColumn, descending);
        if (table.listener != nullptr)
            table.listener->sortOrderChanged (activeColumn, descending);
    }
}

bool TableHeader::giveUpDrag()
{
    const auto former = std::exchange (action, Action::none);
    if (former == Action::resize)
    {
        table.columns.setWidth (activeColumn, widthAtStart);
        table.layOutColumns();
    }
    repaint();
    return former != Action::none;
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
