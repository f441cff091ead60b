#include "K_Chart/page/ChartMouse.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/KChart.h"
#include "widgets/DoubleClicks.h"

static bool isDrawingToolInUse (const CLine_Manager* drawings) { return drawings != nullptr && drawings->isEditingLine(); }
static bool isLeftDoubleClick (const juce::MouseEvent& event) { return event.mods.isLeftButtonDown() && ! isThirdClick (event); }

// Finds a pane by its number: -1 (ChartPanes::candles) is the pane of the candles, and 0, 1, ... are those below it.
static juce::Component& getPane (QZ_KChart& chart, int number)
{
    if (number == ChartPanes::candles)
        return chart.getPricePane();
    return *chart.getIndicators().getPanes()[(size_t) number];
}

ChartMouse::ChartMouse (QZ_KChart& owner, ChartMenus& chartMenus) : chart (owner), menus (chartMenus)
{
    chart.addMouseListener (this, false);
    chart.getPricePane().addMouseListener (this, true);  // for lines drawn there
}

ChartMouse::~ChartMouse() { chart.getPricePane().removeMouseListener (this); chart.removeMouseListener (this); }

// The lines that the user has drawn take the mouse where there is one of them, or while a new one is placed.
bool ChartMouse::isTakenByDrawings (const juce::MouseEvent& event) const { return event.eventComponent == chart.getPricePane().getDrawings(); }

// The mouse has moved over the chart. The cross-hair follows, and the panes of the chart learn where the mouse is.
void ChartMouse::mouseMove (const juce::MouseEvent& event)
{
    // The toolkit also reports a mouse at rest when something changes under it.
    const auto position = event.getEventRelativeTo (&chart).getPosition();
    if (position == lastPosition)
        return;
    lastPosition = position;

    // The panes below the candles let the mouse through to the chart, so the chart tells them where it is.
    for (const auto& pane : chart.getIndicators().getPanes())
        if (pane->getBounds().contains (position))
            pane->mouseMove (event.getEventRelativeTo (pane.get()));
        else
            pane->mouseExit (event.getEventRelativeTo (pane.get()));

    // The user can drag the border between two panes.
    const bool isOnBorder = chart.getPaneLayout().findBorder (position.y) != PaneLayout::noBorder;
    chart.setMouseCursor (isOnBorder ? juce::MouseCursor::UpDownResizeCursor : juce::MouseCursor::NormalCursor);

    // Move the cross-hair or, if it is hidden, the labels on the axes.
    chart.getCursor().mouseMoved (position);
}

// The mouse has left the chart, or has only gone to a button of one of its panes.
void ChartMouse::mouseExit (const juce::MouseEvent&)
{
    const auto mouse = chart.getMouseXYRelative();
    const bool isStillOverPanes = chart.reallyContains (mouse, true) && chart.getPaneLayout().getArea().contains (mouse);
    if (! isStillOverPanes)
        chart.getCursor().mouseLeft();
}

// The user has pressed the mouse on the chart. This selects the pane under the mouse.
// He may also begin to drag the border of the pane, or to mark a part of the chart.
void ChartMouse::mouseDown (const juce::MouseEvent& event)
{
    giveKeyboardToChart (event);

    // Drawings on the chart handle a press themselves. While the user has a drawing tool, other presses do nothing.
    if (isTakenByDrawings (event))
        chart.getPricePane().deselectIndicators();
    else if (! isDrawingToolInUse (chart.getPricePane().getDrawings()))
    {
        selectPaneAt (event);
        beginDrag (event);
    }
}

// After a press of the mouse on the chart, or on one of its parts, the user's next keys go to the chart.
void ChartMouse::giveKeyboardToChart (const juce::MouseEvent& press)
{
    // The chart's mouseDown() takes the keyboard, unless the user is typing a text elsewhere.
    // After a press on the chart itself, and not on one of its parts, the toolkit has called mouseDown() already.
    if (press.eventComponent != &chart)
        chart.mouseDown (press);

    // Escape can hide the cross-hair and the drawing tools. While one of these is on show, the chart takes the keyboard
    // even if the user is typing a text elsewhere.
    chart.takeKeyboardForEscape();
}

// Selects the pane that the user has pressed, and the line of an indicator if there is one under the mouse.
void ChartMouse::selectPaneAt (const juce::MouseEvent& event)
{
    const int number = chart.getPaneLayout().findPane (event.getEventRelativeTo (&chart).position.toInt());
    if (number == ChartPanes::none)
        return;
    auto& pane = getPane (chart, number);
    pane.mouseDown (event.getEventRelativeTo (&pane));   // selects the line
    chart.getIndicators().selectPane (&pane);
}

// The left button begins to drag the border between two panes, or to mark a range of bars. Any other press ends the marking of a range.
void ChartMouse::beginDrag (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).position;
    const bool isLeftButton = event.mods.isLeftButtonDown();
    draggedBorder = isLeftButton ? chart.getPaneLayout().findBorder ((int) position.y) : PaneLayout::noBorder;

    const bool isOnPanes = chart.getCursor().getArea().toFloat().contains (position);
    if (isLeftButton && isOnPanes && draggedBorder == PaneLayout::noBorder)
        chart.getRangeSelection().beginAt (position);
    else
        chart.getRangeSelection().cancel();
}

// Drags the border between two panes if the user has pressed one. Otherwise, marks a range of bars, and the cross-hair follows the mouse.
void ChartMouse::mouseDrag (const juce::MouseEvent& event)
{
    if (isTakenByDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    if (draggedBorder != PaneLayout::noBorder)
        return chart.getPaneLayout().dragBorder (draggedBorder, (int) position.y);
    if (event.mods.isLeftButtonDown())
        chart.getRangeSelection().dragTo (position);
    if (chart.getCursor().isCrossHairOn())
        mouseMove (event);
}

// The right button opens the menu of a pane. The left button ends the drag of a border, or marks a range of bars and opens a menu for that range.
void ChartMouse::mouseUp (const juce::MouseEvent& event)
{
    if (isTakenByDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    if (event.mods.isPopupMenu())
        return menus.showAt (position.toInt());
    if (draggedBorder != PaneLayout::noBorder)
    {
        draggedBorder = PaneLayout::noBorder;
        return;
    }
    const bool isRangeMarked = chart.getRangeSelection().endAt (position);
    if (isRangeMarked)
        chart.getRangeSelection().showMenu();
}

void ChartMouse::toggleCrossHair()
{
    auto& cursor = chart.getCursor();
    if (cursor.isCrossHairOn())
        return cursor.hideCrossHair();
    cursor.showCrossHair();
    chart.takeKeyboardForEscape();                       // Escape hides the cross-hair
}

// The user has double-clicked the chart. What this does depends on the form of the chart.
void ChartMouse::mouseDoubleClick (const juce::MouseEvent& event)
{
    // What the user has drawn on the chart handles the mouse itself. Beside the panes, a double click does nothing.
    const auto position = event.getEventRelativeTo (&chart).position;
    const bool isOnPanes = chart.getCursor().getArea().toFloat().contains (position);
    if (isTakenByDrawings (event) || ! isOnPanes || ! isLeftDoubleClick (event))
        return;

    switch (chart.getForm())
    {
        // On the page with market indices, this shows or hides the cross-hair, which marks a time and a price.
        case QZ_KChart::Form::indices: return toggleCrossHair();

        // A small chart opens the page with the full chart.
        case QZ_KChart::Form::small: return chart.openFullChart();

        // On the full chart, this depends on the pane under the mouse: the prices, or an indicator below them.
        case QZ_KChart::Form::full: return paneDoubleClicked (position);
    }
}

void ChartMouse::paneDoubleClicked (juce::Point<float> position)
{
    const int pane = chart.getPaneLayout().findPane (position.toInt());
    if (pane == ChartPanes::candles)
        candlesDoubleClicked (position);
    else if (pane != ChartPanes::none)
        chart.getPaneLayout().toggleEnlarged (pane);
}

// A double click on a candle opens the minutes of its day. Above or below a candle, it shows or hides the cross-hair.
void ChartMouse::candlesDoubleClicked (juce::Point<float> position)
{
    auto& pane = chart.getPricePane();
    const auto cornerOfCandles = pane.getPosition() + pane.getChartArea().getPosition();
    const auto click = position - cornerOfCandles.toFloat();
    const auto& candles = pane.getCandleView().getBars();
    const int slot = pane.getCandleView().getSlots().getSlot (click.x);
    if (slot < 0 || slot >= (int) candles.size())
        return;
    const auto& candle = candles[(size_t) slot];
    const bool isOnCandle = click.y >= candle.highPoint.y && click.y <= candle.lowPoint.y;
    if (isOnCandle)
        chart.getCursor().openMinuteWindow (slot);
    else
        toggleCrossHair();
}
