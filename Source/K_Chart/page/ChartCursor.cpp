#include "K_Chart/page/ChartCursor.h"

ChartCursor::ChartCursor (juce::Component& owner, const Parts& parts)
    : page (owner), chart (parts), bars (parts.pricePane.getData()), barInfoWindow (bars)
{
    page.addChildComponent (crossHair);
    page.addChildComponent (barInfoWindow);
}

void ChartCursor::setArea (juce::Rectangle<int> panes) { crossHair.setBounds (panes); chartMoved(); }
void ChartCursor::toFront() { crossHair.toFront (false); barInfoWindow.toFront (false); }

// The chart has scrolled, zoomed or changed its size. The cross-hair stays on its bar, which shows the prices of a day,
// for instance. If it is off, the labels on the axes tell the time and the value that are under the mouse now.
void ChartCursor::chartMoved()
{
    if (isCrossHairOn())
        placeCrossHair (findBarOfCrossHair(), getCrossHairPosition());
    else if (areAxisLabelsOn)
        updateAxisLabels (page.getMouseXYRelative());
}

// The cross-hair marks one bar of the chart, which shows the prices of a day, for instance. This finds the slot of that
// bar: its number among the bars on show, counted from the left.
int ChartCursor::findBarOfCrossHair() const
{
    const int slot = getCrossHairSlot();
    const bool isOnShow = slot >= 0 && slot <= getLastSlot();

    // If its bar was scrolled out of sight, the cross-hair marks the one that is at its place now.
    return isOnShow ? slot : findSlotAt (getCrossHairPosition());
}

// Lets the cross-hair, which marks a place on the chart, follow the mouse. If it is off, only the labels on the axes
// follow the mouse.
void ChartCursor::mouseMoved (juce::Point<int> mouse)
{
    if (! isCrossHairOn())
        return updateAxisLabels (mouse);

    // Outside the panes, which show prices and indicators, the cross-hair stays where it was.
    if (! getArea().contains (mouse))
        return;

    // From now on, it stands at the height of the mouse. When keys move it, it stands at the last price of a bar.
    isCrossHairMovedByMouse = true;
    const int barUnderMouse = findSlotAt (mouse.toFloat());
    placeCrossHair (barUnderMouse, mouse.toFloat());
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

// Shows the cross-hair on a bar of the chart, and a window with the figures of this bar: the prices of a day, for
// instance. `slot` is the number of the bar on screen; the leftmost one is 0. A chart without bars shows neither.
void ChartCursor::openCrossHair (int slot, juce::Point<float> position)
{
    if (getLastSlot() < 0)
        return;

    // The window opens below the marks for news. If it is open already, it stays where the user has dragged it.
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

// Moves the cross-hair, which marks one bar of the chart. Left and Right lead to other bars, and also bring the
// cross-hair when it is off. Home and End lead to the first and the last bar on show. False: it is another key.
bool ChartCursor::keyPressed (const juce::KeyPress& key)
{
    // With Ctrl, Left and Right take larger steps.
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
    // The user may have opened a small window with the minutes of a day. Then a hidden cross-hair appears on this day,
    // and makes its step from there.
    if (! isCrossHairOn())
        showCrossHairOnDayOfMinuteWindow();

    // Without this window, or if its day is out of view, a hidden cross-hair appears at an edge of the chart, and makes
    // no step yet. For a step to the left, it appears at the right edge.
    const int slotAtEdge = numBars < 0 ? getLastSlot() : 0;
    if (isCrossHairOn())
        moveCrossHair (numBars);
    else
        showCrossHairOn (slotAtEdge);

    // The small window now shows the minutes of the day under the cross-hair.
    if (isMinuteWindowOpen())
        openMinutesUnderCrossHair();
}

// The user can open a window with the prices of each minute of a day. While it is open, this shows the cross-hair on
// the bar of the chart that stands for this day.
void ChartCursor::showCrossHairOnDayOfMinuteWindow()
{
    // The slot is below 0 if there is no such window, or if the bar is out of sight.
    const int slot = findOpenDay();
    if (slot >= 0)
        showCrossHairOn (slot);
}

// The user can open a window with the prices of each minute of a day. This finds the bar of the chart that stands for
// this day, and returns its slot: its number among the bars on show, from the left. -1: there is none.
int ChartCursor::findOpenDay() const
{
    if (! isMinuteWindowOpen())
        return -1;
    const int slot = bars.indexOfTime (minuteWindow.getTime()) - bars.getFirstIndex();
    const bool isOnShow = slot >= 0 && slot <= getLastSlot();
    return isOnShow ? slot : -1;
}

// Opens a window with the prices of a past day, minute by minute. `slot` is the number of the day's bar in the chart;
// the leftmost one on screen is 0. Nothing opens where there is no bar.
void ChartCursor::openMinuteWindow (int slot)
{
    // The time is 0 if there is no bar.
    const auto time = bars.getBarTime (bars.getFirstIndex() + slot);
    const bool hasBar = slot >= 0 && time > 0;
    if (hasBar)
        minuteWindow.show (bars.getCode(), time);
}

int ChartCursor::findSlotAt (juce::Point<float> position) const { return chart.pricePane.indexAtX (position.x - (float) chart.pricePane.getX()); }

// Puts the cross-hair on a bar of the chart. The slot is the number of this bar among those on show, from the left.
void ChartCursor::placeCrossHair (int slot, juce::Point<float> position)
{
    bars.setCrossHairSlot (slot);

    // The cross-hair stands in the middle of the bar. Its height is that of the position, unless keys move it.
    const auto placeOnPage = findPlaceOnBar (slot, position);
    crossHair.setPosition (crossHair.getLocalPoint (&page, placeOnPage));

    // All that tells the values at the cross-hair follows: a small window, the labels on the axes, and the legends.
    barInfoWindow.update();
    showAxisLabels (placeOnPage);
    updateLegends();
}

// Finds the place for the cross-hair on a bar of the chart, which shows the prices of a day, for instance. The slot is
// the number of this bar among those on show, from the left.
juce::Point<float> ChartCursor::findPlaceOnBar (int slot, juce::Point<float> mouse) const
{
    // The close is the last price of the bar. Its x is -1 if there is no bar in this slot.
    const auto closeInPane = chart.pricePane.pointOfIndex (slot);
    const bool hasBar = closeInPane.x >= 0;
    if (! hasBar)
        return mouse;

    // The mouse moves the cross-hair to any height, and keys move it from close to close.
    const auto close = page.getLocalPoint (&chart.pricePane, closeInPane);
    return isCrossHairMovedByMouse ? mouse.withX (close.x) : close;
}

// While the mouse is over the chart, labels on the axes tell the time and the value there.
void ChartCursor::updateAxisLabels (juce::Point<int> mouse)
{
    // getArea() is all that stands above the time axis: the prices, and the curves computed from them.
    const bool isOverChart = getArea().contains (mouse) || chart.timeAxis.getBounds().contains (mouse);
    if (isOverChart)
        showAxisLabels (mouse.toFloat());
    else
        hideAxisLabels();
}

// Shows labels on the axes of the chart that tell the time and the price at a position on the page.
void ChartCursor::showAxisLabels (juce::Point<float> positionOnPage)
{
    areAxisLabelsOn = true;
    chart.timeAxis.showCursorTimeAt (chart.timeAxis.getLocalPoint (&page, positionOnPage).x);
    auto& priceAxis = chart.pricePane.getPriceAxis();
    const bool isOverPrices = chart.pricePane.getBounds().contains (positionOnPage.toInt());
    if (isOverPrices)
        priceAxis.showCursorValueAt (priceAxis.getLocalPoint (&page, positionOnPage));
    else
        priceAxis.hideCursorValue();

    // Each pane below the prices labels its own axis while the mouse is over it. This hides the labels of all others.
    hideLabelsOfOtherPanes (positionOnPage);
}

// Below its prices, a chart has panes with curves computed from them. Each pane has an axis, on which a label (the
// vernier) tells the value at the height of the mouse. This hides the labels of all panes but the one at `position`.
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

// Updates the legends, which name the indicators in the chart with their values. Indicators are curves computed from
// the prices. The values are those at the cross-hair or, without one, at the right end of the chart.
void ChartCursor::updateLegends()
{
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
        pane->refreshLegend();
}
