#include "K_Chart/page/ChartCursor.h"

namespace
{
constexpr int newsMarksHeight = 18;
constexpr int barsOfBigStep = 10;                        // with Ctrl
}

ChartCursor::ChartCursor (juce::Component& owner, const Parts& parts)
    : page (owner), chart (parts), data (parts.pricePane.getData()), barInfoWindow (data)
{
    page.addChildComponent (crossHair);
    page.addChildComponent (barInfoWindow);
}

void ChartCursor::setArea (juce::Rectangle<int> panes)
{
    crossHair.setBounds (panes);
    chartMoved();
}

void ChartCursor::toFront()
{
    crossHair.toFront (false);
    barInfoWindow.toFront (false);
}

// Other bars are on show, or they stand elsewhere. The cross-hair goes with its bar; without one, the labels tell what the mouse is on now.
void ChartCursor::chartMoved()
{
    if (isCrossHairOn())
    {
        const auto formerPlace = getCrossHairPosition();
        const int slotOfBar = data.getAnchorOffset();
        const bool isBarOnShow = slotOfBar >= 0 && slotOfBar <= getLastSlot();
        return placeCrossHair (isBarOnShow ? slotOfBar : findSlotAt (formerPlace), formerPlace);
    }
    if (! showsLabels)
        return;
    const auto mouse = page.getMouseXYRelative();
    if (hasLabelsFor (mouse))
        showAxisLabels (mouse.toFloat());
    else
        hideLabels();
}

// Whether the axes have labels for this position of the mouse: over the panes or the time axis.
bool ChartCursor::hasLabelsFor (juce::Point<int> mouse) const { return getArea().contains (mouse) || chart.timeAxis.getBounds().contains (mouse); }

// The cross-hair follows the mouse over the panes; beside them it stays on its bar. Without a cross-hair, the labels follow.
void ChartCursor::mouseMoved (juce::Point<int> position)
{
    const bool isOverPanes = getArea().contains (position);
    if (isCrossHairOn() && ! isOverPanes)
        return;
    if (isCrossHairOn())
    {
        followsMouse = true;
        placeCrossHair (findSlotAt (position.toFloat()), position.toFloat());
    }
    else if (hasLabelsFor (position))
        showLabels (position.toFloat());
    else
        hideLabels();
}

int ChartCursor::getLastSlot() const { return data.getLastIndex() - data.getFirstIndex(); }
juce::Point<float> ChartCursor::getCrossHairPosition() const { return page.getLocalPoint (&crossHair, crossHair.getPosition()); }

bool ChartCursor::isCrossHairOnCandles() const
{
    return isCrossHairOn() && chart.pricePane.getBounds().expanded (0, 1).contains (getCrossHairPosition().roundToInt());
}

void ChartCursor::showCrossHair()
{
    followsMouse = true;
    const auto mouse = page.getMouseXYRelative().toFloat();
    openCrossHair (findSlotAt (mouse), mouse);
}

// For a key: the cross-hair stands at the close of the bar in that slot.
void ChartCursor::showCrossHairOn (int slot)
{
    followsMouse = false;
    openCrossHair (slot, getCrossHairPosition());
}

// Shows the cross-hair on the bar in that slot, and the window with the bar's figures. Without bars, nothing opens.
void ChartCursor::openCrossHair (int slot, juce::Point<float> position)
{
    if (getLastSlot() < 0)
        return;
    if (! isCrossHairOn())                               // the user may have dragged a window that is open already
        barInfoWindow.setTopLeftPosition (getArea().getPosition().translated (0, newsMarksHeight));
    crossHair.setVisible (true);
    barInfoWindow.setVisible (true);
    toFront();
    placeCrossHair (slot, position);
}

void ChartCursor::hideCrossHair()
{
    crossHair.setVisible (false);
    barInfoWindow.setVisible (false);
    data.setAnchorOffset (-1);                           // no bar is under the cross-hair
    hideLabels();
}

// Moves the cross-hair by so many bars, to the left if the number is below 0. At the edge it stays, and the chart scrolls instead.
void ChartCursor::moveCrossHair (int bars)
{
    const auto limitToBars = [this] (int slot) { return juce::jlimit (0, std::max (getLastSlot(), 0), slot); };
    followsMouse = false;
    const int wantedSlot = data.getAnchorOffset() + bars;
    const bool isBeyondEdge = wantedSlot != limitToBars (wantedSlot);
    data.setAnchorOffset (limitToBars (wantedSlot));
    if (isBeyondEdge)
        data.scrollBy (bars);                            // more bars may be on show afterwards
    placeCrossHair (limitToBars (wantedSlot), getCrossHairPosition());
}

// Left and Right move the cross-hair, or bring it when it is off. Home and End take it to the first and the last bar on show.
bool ChartCursor::keyPressed (const juce::KeyPress& key)
{
    const bool isWithCtrl = key.getModifiers() == juce::ModifierKeys (juce::ModifierKeys::ctrlModifier);
    const int bars = isWithCtrl ? barsOfBigStep : 1;
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::leftKey)
        stepCrossHair (-bars);
    else if (code == juce::KeyPress::rightKey)
        stepCrossHair (bars);
    else if (code == juce::KeyPress::homeKey && isCrossHairOn())
        showCrossHairOn (0);
    else if (code == juce::KeyPress::endKey && isCrossHairOn())
        showCrossHairOn (getLastSlot());
    else
        return false;
    return true;
}

// Moves the cross-hair by so many bars, to the left if the number is below 0. If it is off, it starts from the day whose minutes are open
// in a window. Without that window, it only appears, at the edge of the chart from which the next step leads on.
void ChartCursor::stepCrossHair (int bars)
{
    const int slotOfMinuteWindow = findSlotOfMinuteWindow();
    if (! isCrossHairOn() && slotOfMinuteWindow >= 0)
        showCrossHairOn (slotOfMinuteWindow);

    if (isCrossHairOn())
        moveCrossHair (bars);
    else
        showCrossHairOn (bars < 0 ? getLastSlot() : 0);
    if (isMinuteWindowOpen())
        openMinutesUnderCrossHair();
}

// Where the day stands whose minutes are open in a window. Below 0: the window is closed, or its day is out of sight.
int ChartCursor::findSlotOfMinuteWindow() const
{
    if (! isMinuteWindowOpen())
        return -1;
    const int slot = data.indexOfTime (minuteWindow.getTime()) - data.getFirstIndex();
    return slot <= getLastSlot() ? slot : -1;
}

// Shows the minutes of the day in that slot, in a window. Nothing opens where there is no bar.
void ChartCursor::openMinuteWindow (int slot)
{
    const auto time = data.getBarTime (data.getFirstIndex() + slot);
    if (slot >= 0 && time > 0)
        minuteWindow.show (data.getCode(), time);
}

int ChartCursor::findSlotAt (juce::Point<float> position) const { return chart.pricePane.indexAtX (position.x - (float) chart.pricePane.getX()); }

// Puts the cross-hair on the bar in that slot: at the height of the mouse while it follows that, else at the close. Without a bar: at the position.
void ChartCursor::placeCrossHair (int slot, juce::Point<float> position)
{
    data.setAnchorOffset (slot);
    auto place = position;
    const auto closeOfBar = chart.pricePane.pointOfIndex (slot);
    const bool hasBar = closeOfBar.x >= 0;
    if (hasBar)
    {
        const auto closeOnPage = page.getLocalPoint (&chart.pricePane, closeOfBar);
        place = followsMouse ? position.withX (closeOnPage.x) : closeOnPage;
    }
    crossHair.setPosition (crossHair.getLocalPoint (&page, place));
    barInfoWindow.update();
    showLabels (place);
}

// Shows the time and the value at the position on the axes, and in the titles of the panes the indicators' values there.
void ChartCursor::showLabels (juce::Point<float> position)
{
    showAxisLabels (position);
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
        pane->refreshLegend();
}

// Shows the time at the position on the time axis, and over the candles also the price there.
void ChartCursor::showAxisLabels (juce::Point<float> position)
{
    showsLabels = true;
    chart.timeAxis.showCursorTimeAt (position.x - (float) chart.timeAxis.getX());

    auto& priceAxis = chart.pricePane.getPriceAxis();
    if (chart.pricePane.getBounds().contains (position.toInt()))
        priceAxis.showCursorValueAt (priceAxis.getLocalPoint (&page, position));
    else
        priceAxis.hideCursorValue();

    // An indicator's pane shows a label by itself when the mouse moves over it. Only the labels of the other panes have to go.
    for (const auto& pane : chart.indicators.getPanes())
        if (! pane->getBounds().contains (position.toInt()))
            pane->hideVernier();
}

// Takes the labels off the axes. The titles of the panes then show the values of the newest bar on show.
void ChartCursor::hideLabels()
{
    showsLabels = false;
    chart.timeAxis.hideCursorTime();
    chart.pricePane.getPriceAxis().hideCursorValue();
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
    {
        pane->hideVernier();
        pane->refreshLegend();
    }
}
