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

bool ChartMouse::isForDrawings (const juce::MouseEvent& event) const { return event.eventComponent == chart.getPricePane().getDrawings(); }

void ChartMouse::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).getPosition();
    if (std::exchange (lastPosition, position) == position)
        return;

    for (const auto& pane : chart.getIndicators().getPanes())
        if (pane->getBounds().contains (position))
            pane->mouseMove (event.getEventRelativeTo (pane.get()));
        else
            pane->mouseExit (event.getEventRelativeTo (pane.get()));
    const bool onBorder = chart.getPanes().findBorder (position.y) > 0;
    chart.setMouseCursor (onBorder ? juce::MouseCursor::UpDownResizeCursor : juce::MouseCursor::NormalCursor);
    chart.getCursor().mouseMoved (position);
}

void ChartMouse::mouseExit (const juce::MouseEvent&)
{
    const auto mouse = chart.getMouseXYRelative();       // may still be on a button of a pane
    if (! (chart.reallyContains (mouse, true) && chart.getPanes().getArea().contains (mouse)))
        chart.getCursor().mouseLeft();
}

void ChartMouse::mouseDown (const juce::MouseEvent& event)
{
    if (event.eventComponent != &chart)
        chart.mouseDown (event);                         // the page's keys go to the chart
    chart.keepKeyboard();
    if (isForDrawings (event))
        for (const auto& indicator : chart.getPricePane().getIndicators())
            indicator->selectLine (false);
    if (const auto* drawings = chart.getPricePane().getDrawings(); isForDrawings (event) || (drawings != nullptr && drawings->isEditingLine()))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    auto& indicators = chart.getIndicators();
    if (const int index = chart.getPanes().findPane (position.toInt()); index >= 0)
    {
        auto& pane = *indicators.getPanes()[(size_t) index];
        pane.mouseDown (event.getEventRelativeTo (&pane));
        indicators.select (&pane);
    }
    else if (index == ChartPanes::candles)
    {
        chart.getPricePane().mouseDown (event.getEventRelativeTo (&chart.getPricePane()));
        indicators.select (nullptr);
    }
    draggedBorder = event.mods.isLeftButtonDown() ? chart.getPanes().findBorder ((int) position.y) : 0;
    if (draggedBorder == 0 && event.mods.isLeftButtonDown() && chart.getCursor().getArea().toFloat().contains (position))
        chart.getRange().beginAt (position);
    else
        chart.getRange().cancel();                       // a range whose menu is open: the release of this press would extend it
}

void ChartMouse::mouseDrag (const juce::MouseEvent& event)
{
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    if (draggedBorder > 0)
        return chart.getPanes().dragBorder (draggedBorder, (int) position.y);
    if (event.mods.isLeftButtonDown())
        chart.getRange().dragTo (position);
    if (chart.getCursor().isCrossHairOn())
        mouseMove (event);
}

void ChartMouse::mouseUp (const juce::MouseEvent& event)
{
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (&chart).position;
    if (event.mods.isPopupMenu())
        menus.showAt (position.toInt());
    else if (std::exchange (draggedBorder, 0) == 0 && chart.getRange().endAt (position))
        chart.getRange().showMenu();
}

// ---------------------------------------------------------------------------------------------------------------------
// Double click

void ChartMouse::toggleCrossHair()
{
    auto& cursor = chart.getCursor();
    cursor.isCrossHairOn() ? cursor.hideCrossHair() : cursor.showCrossHair();
    chart.keepKeyboard();
}

void ChartMouse::mouseDoubleClick (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (&chart).position;
    if (isForDrawings (event) || ! event.mods.isLeftButtonDown() || ! chart.getCursor().getArea().toFloat().contains (position))
        return;
    if (isThirdClick (event))
        return;
    if (chart.getForm() == QZ_KChart::Form::indices)
        return toggleCrossHair();
    if (chart.getForm() == QZ_KChart::Form::small)
        return chart.openSecurity();
    if (const int pane = chart.getPanes().findPane (position.toInt()); pane >= 0)
        chart.getPanes().toggleEnlarged (pane);
    else if (pane == ChartPanes::candles)
        candlesDoubleClicked (position);
}

// The candle itself opens its day; beside it, but in its column, the cross-hair comes and goes.
void ChartMouse::candlesDoubleClicked (juce::Point<float> position)
{
    auto& pane = chart.getPricePane();
    const auto& view = pane.getView();
    const auto onView = position - (pane.getPosition() + pane.getChartArea().getPosition()).toFloat();
    const int slot = view.getSlots().getSlot (onView.x);
    if (slot < 0 || slot >= (int) view.getBars().size())
        return;
    const auto& bar = view.getBars()[(size_t) slot];
    if (onView.y >= bar.highPoint.y && onView.y <= bar.lowPoint.y)
        chart.getCursor().openMinutes (slot);
    else
        toggleCrossHair();
}
