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

// Other bars are on show, or the same ones in other places. The cross-hair goes with its bar; labels tell what the mouse is on now.
void ChartCursor::chartMoved()
{
    if (isCrossHairOn())
    {
        const auto place = getCrossHairPosition();
        const int slotOfItsBar = data.getAnchorOffset();
        const bool isBarOnShow = slotOfItsBar >= 0 && slotOfItsBar <= getLastSlot();
        placeCrossHair (isBarOnShow ? slotOfItsBar : findSlotAt (place), place);
    }
    else if (const auto mouse = page.getMouseXYRelative(); showsLabels && hasLabelsFor (mouse))
        showAxisLabels (mouse.toFloat());
    else if (showsLabels)
        hideLabels();
}

bool ChartCursor::hasLabelsFor (juce::Point<int> mouse) const { return getArea().contains (mouse) || chart.timeAxis.getBounds().contains (mouse); }

// The cross-hair follows the mouse over the panes; beside them it stays on its bar. Without a cross-hair, the labels follow.
void ChartCursor::mouseMoved (juce::Point<int> position)
{
    const bool isOverPanes = getArea().contains (position);
    if (isCrossHairOn() && isOverPanes)
    {
        followsMouse = true;
        placeCrossHair (findSlotAt (position.toFloat()), position.toFloat());
    }
    else if (! isCrossHairOn() && hasLabelsFor (position))
        showLabels (position.toFloat());
    else if (! isCrossHairOn())
        hideLabels();
}

void ChartCursor::mouseLeft()
{
    if (! isCrossHairOn())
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

void ChartCursor::showCrossHairOn (int slot)
{
    followsMouse = false;
    openCrossHair (slot, getCrossHairPosition());
}

// With the window of its bar's figures. Without bars, nothing opens.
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

// By a key. Beyond the edge, the chart scrolls by as many bars, and the cross-hair stays at the edge.
void ChartCursor::moveCrossHair (int bars)
{
    const auto limitToBars = [this] (int slot) { return juce::jlimit (0, std::max (getLastSlot(), 0), slot); };
    followsMouse = false;
    const int wantedSlot = data.getAnchorOffset() + bars;
    const bool isBeyondEdge = wantedSlot != limitToBars (wantedSlot);
    data.setAnchorOffset (limitToBars (wantedSlot));
    if (isBeyondEdge)
        data.scrollBy (bars);
    placeCrossHair (limitToBars (wantedSlot), getCrossHairPosition());
}

// Left and Right move the cross-hair, or bring it when it is off. Home and End take it to the first and the last bar on show.
bool ChartCursor::keyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::leftKey || code == juce::KeyPress::rightKey)
    {
        const bool isWithCtrl = key.getModifiers() == juce::ModifierKeys (juce::ModifierKeys::ctrlModifier);
        const int bars = isWithCtrl ? barsOfBigStep : 1;
        stepCrossHair (code == juce::KeyPress::leftKey ? -bars : bars);
        return true;
    }

    const bool isJump = isCrossHairOn() && (code == juce::KeyPress::homeKey || code == juce::KeyPress::endKey);
    if (isJump)
        showCrossHairOn (code == juce::KeyPress::homeKey ? 0 : getLastSlot());
    return isJump;
}

// By Left (bars below 0) or Right. The first step only brings the cross-hair, at the edge where its way begins. While the minutes of
// a day are open, the way begins at that day instead, and the minutes follow the cross-hair.
void ChartCursor::stepCrossHair (int bars)
{
    if (const int slotOfMinutes = findSlotOfMinuteWindow(); slotOfMinutes >= 0 && ! isCrossHairOn())
        showCrossHairOn (slotOfMinutes);
    if (isCrossHairOn())
        moveCrossHair (bars);
    else
        showCrossHairOn (bars < 0 ? getLastSlot() : 0);
    if (isMinuteWindowOpen())
        openMinuteWindow();
}

// Below 0: the window is closed, or its day is out of sight.
int ChartCursor::findSlotOfMinuteWindow() const
{
    if (! isMinuteWindowOpen())
        return -1;
    const int slot = data.indexOfTime (minuteWindow.getTime()) - data.getFirstIndex();
    return slot <= getLastSlot() ? slot : -1;
}

void ChartCursor::openMinuteWindow (int slot)
{
    if (const auto time = data.getBarTime (data.getFirstIndex() + slot); slot >= 0 && time > 0)
        minuteWindow.show (data.getCode(), time);
}

int ChartCursor::findSlotAt (juce::Point<float> position) const { return chart.pricePane.indexAtX (position.x - (float) chart.pricePane.getX()); }

// On the bar in that slot: at the height of the mouse while the cross-hair follows it, else at the close. Without a bar: at the position.
void ChartCursor::placeCrossHair (int slot, juce::Point<float> position)
{
    data.setAnchorOffset (slot);
    if (const auto closeOfBar = chart.pricePane.pointOfIndex (slot); closeOfBar.x >= 0)
    {
        const auto closeOnPage = page.getLocalPoint (&chart.pricePane, closeOfBar);
        position = followsMouse ? position.withX (closeOnPage.x) : closeOnPage;
    }
    crossHair.setPosition (crossHair.getLocalPoint (&page, position));
    barInfoWindow.update();
    showLabels (position);
}

// The time and the value on the axes, and in the legends the indicators' values there.
void ChartCursor::showLabels (juce::Point<float> position)
{
    showAxisLabels (position);
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
        pane->refreshLegend();
}

// The time, and the value on the axis of the pane at that position.
void ChartCursor::showAxisLabels (juce::Point<float> position)
{
    showsLabels = true;
    chart.timeAxis.showCursorTimeAt (position.x - (float) chart.timeAxis.getX());
    auto& priceAxis = chart.pricePane.getPriceAxis();
    if (chart.pricePane.getBounds().contains (position.toInt()))
        priceAxis.showCursorValueAt (priceAxis.getLocalPoint (&page, position));
    else
        priceAxis.hideCursorValue();

    // An indicator's pane shows its own label when the mouse moves over it.
    for (const auto& pane : chart.indicators.getPanes())
        if (! pane->getBounds().contains (position.toInt()))
            pane->hideVernier();
}

// The legends then show the values of the newest bar on show.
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
