#include "K_Chart/page/ChartCursor.h"

namespace
{
constexpr int belowNewsMarks = 18;
constexpr int bigStep = 10;                              // bars, with Ctrl
}

ChartCursor::ChartCursor (juce::Component& owner, const Parts& parts)
    : page (owner), chart (parts), data (parts.pricePane.getData()), barWindow (data)
{
    page.addChildComponent (crossHair);
    page.addChildComponent (barWindow);
}

void ChartCursor::setArea (juce::Rectangle<int> panes)
{
    crossHair.setBounds (panes);
    chartMoved();
}

void ChartCursor::toFront()
{
    crossHair.toFront (false);
    barWindow.toFront (false);
}

void ChartCursor::chartMoved()
{
    if (isCrossHairOn())
    {
        const int slot = data.getAnchorOffset();
        const bool isThere = slot >= 0 && slot <= getLastSlot();
        standOn (isThere ? slot : findSlot (getPosition()), getPosition());      // once other bars are on show, the cross-hair keeps its place
    }
    else if (const auto mouse = page.getMouseXYRelative(); showsLabels && hasLabelsFor (mouse))
        showAxisLabels (mouse.toFloat());
    else if (showsLabels)
        hideLabels();
}

// ---------------------------------------------------------------------------------------------------------------------
// Mouse

bool ChartCursor::hasLabelsFor (juce::Point<int> mouse) const { return getArea().contains (mouse) || chart.timeAxis.getBounds().contains (mouse); }

void ChartCursor::mouseMoved (juce::Point<int> position)
{
    if (! isCrossHairOn())
        return hasLabelsFor (position) ? showLabels (position.toFloat()) : hideLabels();
    if (! getArea().contains (position))
        return;                                          // the cross-hair stays on its bar
    isAtMouse = true;
    standOn (findSlot (position.toFloat()), position.toFloat());
}

void ChartCursor::mouseLeft()
{
    if (! isCrossHairOn())
        hideLabels();
}

// ---------------------------------------------------------------------------------------------------------------------
// Cross-hair

int ChartCursor::getLastSlot() const { return data.getLastIndex() - data.getFirstIndex(); }
juce::Point<float> ChartCursor::getPosition() const { return page.getLocalPoint (&crossHair, crossHair.getPosition()); }

bool ChartCursor::isOnCandles() const { return isCrossHairOn() && chart.pricePane.getBounds().expanded (0, 1).contains (getPosition().roundToInt()); }

void ChartCursor::showCrossHair (int slot)
{
    if (getLastSlot() < 0)
        return;
    if (! isCrossHairOn())                               // the user may have dragged a window that is open already
        barWindow.setTopLeftPosition (getArea().getPosition().translated (0, belowNewsMarks));
    crossHair.setVisible (true);
    barWindow.setVisible (true);
    toFront();
    isAtMouse = slot == atMouse;
    const auto mouse = page.getMouseXYRelative().toFloat();
    standOn (isAtMouse ? findSlot (mouse) : std::min (slot, getLastSlot()), mouse);
}

void ChartCursor::hideCrossHair()
{
    crossHair.setVisible (false);
    barWindow.setVisible (false);
    data.setAnchorOffset (-1);
    hideLabels();
}

void ChartCursor::moveCrossHair (int bars)
{
    const auto clamp = [this] (int slot) { return juce::jlimit (0, std::max (getLastSlot(), 0), slot); };
    const int slot = data.getAnchorOffset() + bars;
    isAtMouse = false;
    data.setAnchorOffset (clamp (slot));
    if (slot != data.getAnchorOffset())
        data.scrollBy (bars);
    standOn (clamp (slot), getPosition());
}

bool ChartCursor::keyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode(), last = getLastSlot();
    if (code == juce::KeyPress::leftKey || code == juce::KeyPress::rightKey)
    {
        const int step = key.getModifiers() == juce::ModifierKeys (juce::ModifierKeys::ctrlModifier) ? bigStep : 1;
        const int opened = minutes.isOpen() ? data.indexOfTime (minutes.getTime()) - data.getFirstIndex() : -1;
        if (! isCrossHairOn() && opened >= 0 && opened <= last)
            showCrossHair (opened);                      // the step begins at the day whose minutes are open
        if (! isCrossHairOn())
            showCrossHair (code == juce::KeyPress::leftKey ? last : 0);
        else
            moveCrossHair (code == juce::KeyPress::leftKey ? -step : step);
        if (minutes.isOpen())
            openMinutes();
        return true;
    }
    const bool isJump = isCrossHairOn() && (code == juce::KeyPress::homeKey || code == juce::KeyPress::endKey);
    if (isJump)
        showCrossHair (code == juce::KeyPress::homeKey ? 0 : last);
    return isJump;
}

void ChartCursor::openMinutes (int slot)
{
    if (const auto time = data.getBarTime (data.getFirstIndex() + slot); slot >= 0 && time > 0)
        minutes.show (data.getCode(), time);
}

int ChartCursor::findSlot (juce::Point<float> position) const { return chart.pricePane.indexAtX (position.x - (float) chart.pricePane.getX()); }

void ChartCursor::standOn (int slot, juce::Point<float> position)
{
    data.setAnchorOffset (slot);
    if (const auto bar = chart.pricePane.pointOfIndex (slot); bar.x >= 0)
    {
        const auto onPage = page.getLocalPoint (&chart.pricePane, bar);
        position = isAtMouse ? position.withX (onPage.x) : onPage;
    }
    crossHair.setPosition (crossHair.getLocalPoint (&page, position));
    barWindow.update();
    showLabels (position);
}

// ---------------------------------------------------------------------------------------------------------------------
// Labels

void ChartCursor::showLabels (juce::Point<float> position)
{
    showAxisLabels (position);
    chart.legend.updateLegend();
    for (const auto& pane : chart.indicators.getPanes())
        pane->refreshLegend();
}

void ChartCursor::showAxisLabels (juce::Point<float> position)
{
    showsLabels = true;
    chart.timeAxis.showCursorTimeAt (position.x - (float) chart.timeAxis.getX());
    auto& axis = chart.pricePane.getPriceAxis();
    if (chart.pricePane.getBounds().contains (position.toInt()))
        axis.showCursorValueAt (axis.getLocalPoint (&page, position));
    else
        axis.hideCursorValue();
    for (const auto& pane : chart.indicators.getPanes())
        if (! pane->getBounds().contains (position.toInt()))
            pane->hideVernier();
}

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
