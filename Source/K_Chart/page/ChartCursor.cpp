#include "K_Chart/page/ChartCursor.h"

ChartCursor::ChartCursor (juce::Component& owner, const Parts& parts)
    : page (owner), chart (parts), bars (parts.pricePane.getData()), barInfoWindow (bars)
{
    page.addChildComponent (crossHair);
    page.addChildComponent (barInfoWindow);
}

void ChartCursor::setArea (juce::Rectangle<int> panes) { crossHair.setBounds (panes); chartMoved(); }
void ChartCursor::toFront() { crossHair.toFront (false); barInfoWindow.toFront (false); }

// Keeps the cross-hair on its bar, or the labels under the mouse, when the chart has moved.
void ChartCursor::chartMoved()
{
    if (isCrossHairOn())
        placeCrossHair (findBarOfCrossHair(), getCrossHairPosition());
    else if (areAxisLabelsOn)
        updateAxisLabels (page.getMouseXYRelative());
}

// Which of the bars on show the cross-hair marks. If its bar was scrolled out of sight, it marks the one that is at its place now.
int ChartCursor::findBarOfCrossHair() const
{
    const int slot = getCrossHairSlot();
    const bool isOnShow = slot >= 0 && slot <= getLastSlot();
    return isOnShow ? slot : findSlotAt (getCrossHairPosition());
}

// The cross-hair follows the mouse over the panes. Without a cross-hair, the labels on the axes follow the mouse.
void ChartCursor::mouseMoved (juce::Point<int> mouse)
{
    if (! isCrossHairOn())
        return updateAxisLabels (mouse);
    if (! getArea().contains (mouse))                    // beside the panes
        return;
    isCrossHairMovedByMouse = true;
    placeCrossHair (findSlotAt (mouse.toFloat()), mouse.toFloat());
}

int ChartCursor::getLastSlot() const { return bars.getLastIndex() - bars.getFirstIndex(); }
int ChartCursor::stopAtEdge (int slot) const { return juce::jlimit (0, std::max (getLastSlot(), 0), slot); }
juce::Point<float> ChartCursor::getCrossHairPosition() const { return page.getLocalPoint (&crossHair, crossHair.getPosition()); }

bool ChartCursor::isCrossHairOnCandles() const
{
    return isCrossHairOn() && chart.pricePane.getBounds().expanded (0, 1).contains (getCrossHairPosition().roundToInt());
}

void ChartCursor::showCrossHair()
{
    isCrossHairMovedByMouse = true;
    const auto mouse = page.getMouseXYRelative().toFloat();
    openCrossHair (findSlotAt (mouse), mouse);
}

// For a key: the cross-hair stands at the close of the bar in that slot.
void ChartCursor::showCrossHairOn (int slot) { isCrossHairMovedByMouse = false; openCrossHair (slot, getCrossHairPosition()); }

// Shows the cross-hair on the bar in that slot, and a window with the bar's figures. Without bars, nothing opens.
void ChartCursor::openCrossHair (int slot, juce::Point<float> position)
{
    if (getLastSlot() < 0)
        return;
    const auto cornerBelowNewsMarks = getArea().getPosition().translated (0, newsMarksHeight);
    if (! isCrossHairOn())
        barInfoWindow.setTopLeftPosition (cornerBelowNewsMarks);
    crossHair.setVisible (true);
    barInfoWindow.setVisible (true);
    toFront();
    placeCrossHair (slot, position);
}

void ChartCursor::hideCrossHair()
{
    constexpr int nowhere = -1;
    crossHair.setVisible (false);
    barInfoWindow.setVisible (false);
    bars.setCrossHairSlot (nowhere);
    hideAxisLabels();
    updateLegends();
}

// Moves the cross-hair by some bars: to the right, or to the left if `numBars` is negative. A bar stands for a day, for
// instance. If the cross-hair would leave the chart, it stops at the edge, and the chart scrolls by `numBars`.
void ChartCursor::moveCrossHair (int numBars)
{
    // The cross-hair no longer stands at the height of the mouse, but at the last price of its bar.
    isCrossHairMovedByMouse = false;

    // Slots are the places of the bars on show, counted from the left.
    const int wantedSlot = getCrossHairSlot() + numBars;
    const bool isBeyondEdge = wantedSlot != stopAtEdge (wantedSlot);
    if (isBeyondEdge)
    {
        // The cross-hair goes to the edge first, because scrolling updates the values of the bar under the cross-hair.
        bars.setCrossHairSlot (stopAtEdge (wantedSlot));
        bars.scrollBy (numBars);
    }

    // Put the cross-hair on the bar in this slot. If the slot has no bar, the cross-hair stays at its present position.
    const auto presentPosition = getCrossHairPosition();
    placeCrossHair (stopAtEdge (wantedSlot), presentPosition);
}

// Left and Right move the cross-hair, or bring it when it is off. Home and End take it to the first and the last bar on show.
bool ChartCursor::keyPressed (const juce::KeyPress& key)
{
    const bool isWithCtrl = key.getModifiers() == juce::ModifierKeys (juce::ModifierKeys::ctrlModifier);
    const int numBars = isWithCtrl ? 10 : 1;
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::leftKey)
        stepCrossHair (-numBars);
    else if (code == juce::KeyPress::rightKey)
        stepCrossHair (numBars);
    else if (code == juce::KeyPress::homeKey && isCrossHairOn())
        showCrossHairOn (0);
    else if (code == juce::KeyPress::endKey && isCrossHairOn())
        showCrossHairOn (getLastSlot());
    else
        return false;
    return true;
}

// An arrow key moves the cross-hair by some bars: to the right, or to the left if `numBars` is negative.
// A bar stands for a day, for instance. If the cross-hair is hidden, the key makes it appear.
void ChartCursor::stepCrossHair (int numBars)
{
    // A small window can show the prices of a single day, minute by minute. If the cross-hair is hidden, it starts from
    // this day. Without such a window, or if the day is out of sight, it appears at an edge of the chart.
    const bool hasStart = isCrossHairOn() || showCrossHairOnDayOfMinuteWindow();
    if (hasStart)
        moveCrossHair (numBars);
    else
        showCrossHairAtEdge (/*isRightEdge*/ numBars < 0);

    // If the window is open, it changes to the day that is now under the cross-hair.
    if (isMinuteWindowOpen())
        openMinutesUnderCrossHair();
}

void ChartCursor::showCrossHairAtEdge (bool isRightEdge) { showCrossHairOn (isRightEdge ? getLastSlot() : 0); }

// If a window shows the minutes of a day, the cross-hair appears on the bar of this day.
// False: there is no such window, or the bar is out of sight.
bool ChartCursor::showCrossHairOnDayOfMinuteWindow()
{
    const int slot = findOpenDay();
    if (slot < 0)
        return false;
    showCrossHairOn (slot);
    return true;
}

// Which of the bars on show is the day whose minutes are open in a window. The leftmost is 0. -1: the window is closed, or the day is out of sight.
int ChartCursor::findOpenDay() const
{
    if (! isMinuteWindowOpen())
        return -1;
    const int slot = bars.indexOfTime (minuteWindow.getTime()) - bars.getFirstIndex();
    return slot >= 0 && slot <= getLastSlot() ? slot : -1;
}

// Opens a window with the minutes of the day in that slot. Nothing opens where there is no bar.
void ChartCursor::openMinuteWindow (int slot)
{
    const auto time = bars.getBarTime (bars.getFirstIndex() + slot);
    const bool hasBar = slot >= 0 && time > 0;
    if (hasBar)
        minuteWindow.show (bars.getCode(), time);
}

int ChartCursor::findSlotAt (juce::Point<float> position) const { return chart.pricePane.indexAtX (position.x - (float) chart.pricePane.getX()); }

// Puts the cross-hair on the bar in that slot. The window with the bar's figures, the labels on the axes and the titles of the panes follow.
void ChartCursor::placeCrossHair (int slot, juce::Point<float> position)
{
    bars.setCrossHairSlot (slot);
    const auto place = findPlaceOnBar (slot, position);
    crossHair.setPosition (crossHair.getLocalPoint (&page, place));
    barInfoWindow.update();
    showAxisLabels (place);
    updateLegends();
}

// The place for the cross-hair on a bar: at the height of the mouse or, if keys move the cross-hair, at the close.
juce::Point<float> ChartCursor::findPlaceOnBar (int slot, juce::Point<float> mouse) const
{
    const auto closeInPane = chart.pricePane.pointOfIndex (slot);
    const bool hasBar = closeInPane.x >= 0;
    if (! hasBar)
        return mouse;
    const auto close = page.getLocalPoint (&chart.pricePane, closeInPane);
    return isCrossHairMovedByMouse ? mouse.withX (close.x) : close;
}

// While the mouse is over the panes or the time axis, labels on the axes tell the time and the value there.
void ChartCursor::updateAxisLabels (juce::Point<int> mouse)
{
    const bool isOverChart = getArea().contains (mouse) || chart.timeAxis.getBounds().contains (mouse);
    if (isOverChart)
        showAxisLabels (mouse.toFloat());
    else
        hideAxisLabels();
}

// Shows labels on the axes for a position on the page: its time and, if it is over the candles, its price.
void ChartCursor::showAxisLabels (juce::Point<float> positionOnPage)
{
    areAxisLabelsOn = true;
    chart.timeAxis.showCursorTimeAt (chart.timeAxis.getLocalPoint (&page, positionOnPage).x);
    auto& priceAxis = chart.pricePane.getPriceAxis();
    if (chart.pricePane.getBounds().contains (positionOnPage.toInt()))
        priceAxis.showCursorValueAt (priceAxis.getLocalPoint (&page, positionOnPage));
    else
        priceAxis.hideCursorValue();
    hideLabelsOfOtherPanes (positionOnPage);
}

// Each indicator shows the value under the mouse on its own axis. This hides the values of the panes that the mouse has left.
void ChartCursor::hideLabelsOfOtherPanes (juce::Point<float> position)
{
    for (const auto& pane : chart.indicators.getPanes())
        if (! pane->getBounds().contains (position.toInt()))
            pane->hideVernier();
}

void ChartCursor::hideAxisLabels()
{
    areAxisLabelsOn = false;
    chart.timeAxis.hideCursorTime();
    chart.pricePane.getPriceAxis().hideCursorValue();
    for (const auto& pane : chart.indicators.getPanes())
        pane->hideVernier();
}

// The legends tell the indicators' values at the bar under the cross-hair. Without a cross-hair, they tell those at the last bar on show.
void ChartCursor::updateLegends()
{
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
        pane->refreshLegend();
}
