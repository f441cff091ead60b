#include "K_Chart/page/ChartMouse.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/KChart.h"
#include "widgets/DoubleClicks.h"

ChartMouse::ChartMouse (QZ_KChart& owner, ChartMenus& chartMenus) : chart (owner), menus (chartMenus)
{
    chart.addMouseListener (this, false);
    chart.getPricePane().addMouseListener (this, true);  // for lines drawn there
}

ChartMouse::~ChartMouse()
{
    chart.getPricePane().removeMouseListener (this);
    chart.removeMouseListener (this);
}

// The lines that the user has drawn take the mouse where there is one of them, or while a new one is placed.
bool ChartMouse::isTakenByDrawings (const juce::MouseEvent& event) const { return event.eventComponent == chart.getPricePane().getDrawings(); }

// The panes let the mouse through to the chart, which tells each of them whether the mouse is over it.
void ChartMouse::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).getPosition();
    if (position == lastPosition)
        return;
    lastPosition = position;

    for (const auto& pane : chart.getIndicators().getPanes())
        if (pane->getBounds().contains (position))
            pane->mouseMove (event.getEventRelativeTo (pane.get()));
        else
            pane->mouseExit (event.getEventRelativeTo (pane.get()));
    const bool isOnBorder = chart.getPanes().findBorder (position.y) != PaneLayout::noBorder;
    chart.setMouseCursor (isOnBorder ? juce::MouseCursor::UpDownResizeCursor : juce::MouseCursor::NormalCursor);
    chart.getCursor().mouseMoved (position);
}

// The mouse left the chart itself. It may only have gone to a button of a pane.
void ChartMouse::mouseExit (const juce::MouseEvent&)
{
    const auto mouse = chart.getMouseXYRelative();
    const bool isStillOverPanes = chart.reallyContains (mouse, true) && chart.getPanes().getArea().contains (mouse);
    if (! isStillOverPanes)
        chart.getCursor().mouseLeft();
}

// A press selects the pane there, and begins to drag a border or to mark a range of bars, unless it is meant for drawings.
void ChartMouse::mouseDown (const juce::MouseEvent& event)
{
    if (event.eventComponent != &chart)
        chart.mouseDown (event);                         // a press on a part inside gives the keyboard to the chart, too
    chart.keepKeyboard();

    if (isTakenByDrawings (event))
    {
        for (const auto& indicator : chart.getPricePane().getIndicators())
            indicator->setLineSelected (false);          // the Delete key is meant for the drawing now
        return;
    }
    const auto* drawings = chart.getPricePane().getDrawings();
    const bool isDrawingToolInUse = drawings != nullptr && drawings->isEditingLine();
    if (isDrawingToolInUse)
        return;
    selectPaneAt (event);
    beginDrag (event);
}

// The pane that was pressed also gets the press itself, which may be on the line of its indicator.
void ChartMouse::selectPaneAt (const juce::MouseEvent& event)
{
    const int number = chart.getPanes().findPane (event.getEventRelativeTo (&chart).position.toInt());
    if (number == ChartPanes::none)
        return;
    if (number == ChartPanes::candles)
    {
        chart.getPricePane().mouseDown (event.getEventRelativeTo (&chart.getPricePane()));
        return chart.getIndicators().select (&chart.getPricePane());
    }
    auto& pane = *chart.getIndicators().getPanes()[(size_t) number];
    pane.mouseDown (event.getEventRelativeTo (&pane));
    chart.getIndicators().select (&pane);
}

// Begins to drag the border between two panes, or else a range of bars.
void ChartMouse::beginDrag (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).position;
    const bool isLeftButton = event.mods.isLeftButtonDown();
    draggedBorder = isLeftButton ? chart.getPanes().findBorder ((int) position.y) : PaneLayout::noBorder;

    const bool isOnPanes = chart.getCursor().getArea().toFloat().contains (position);
    if (isLeftButton && isOnPanes && draggedBorder == PaneLayout::noBorder)
        chart.getRangeSelection().beginAt (position);
    else
        chart.getRangeSelection().cancel();              // the menu of a marked range may be open: the release of this press would extend it
}

// Goes on with the drag of a border, or with marking a range of bars.
void ChartMouse::mouseDrag (const juce::MouseEvent& event)
{
    if (isTakenByDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    if (draggedBorder != PaneLayout::noBorder)
        return chart.getPanes().dragBorder (draggedBorder, (int) position.y);
    if (event.mods.isLeftButtonDown())
        chart.getRangeSelection().dragTo (position);
    if (chart.getCursor().isCrossHairOn())
        mouseMove (event);                               // the cross-hair goes along
}

// Ends the drag of a border, or that of a range, whose menu opens then. The right button opens the menu of the pane.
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
        cursor.hideCrossHair();
    else
        cursor.showCrossHair();
    chart.keepKeyboard();
}

// A double click brings the cross-hair on the chart of the indices, opens the security of another small chart, and enlarges a pane of a full one.
void ChartMouse::mouseDoubleClick (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).position;
    const bool isOnPanes = chart.getCursor().getArea().toFloat().contains (position);
    if (isTakenByDrawings (event) || ! event.mods.isLeftButtonDown() || ! isOnPanes)
        return;
    if (isThirdClick (event))                            // it would undo what the double click has done
        return;

    if (chart.getForm() == QZ_KChart::Form::indices)
        return toggleCrossHair();
    if (chart.getForm() == QZ_KChart::Form::small)
        return chart.openSecurity();
    const int pane = chart.getPanes().findPane (position.toInt());
    if (pane == ChartPanes::candles)
        candlesDoubleClicked (position);
    else if (pane != ChartPanes::none)
        chart.getPanes().toggleEnlarged (pane);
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
