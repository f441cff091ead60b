#include "K_Chart/page/RangeSelection.h"

#include "K_Chart/pane/Dashes.h"
#include "QZ_Common/PopupMenu.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int statisticsTop = 100;                       // below the page's top

// Draws a dashed frame around the bars that the user is marking.
void drawDashedFrame (juce::Graphics& g, juce::Rectangle<int> frame, juce::Colour colour)
{
    g.setColour (colour);
    const auto left = frame.withWidth (1), right = frame.withLeft (frame.getRight() - 1);
    const auto top = frame.withHeight (1), bottom = frame.withTop (frame.getBottom() - 1);
    for (const auto& side : { left, right, top, bottom })
        drawDashes (g, side, /*dash*/ 1, /*gap*/ 2);
}

// Draws a pale band, with a dashed line on both sides, over the bars whose statistics are open.
void drawBand (juce::Graphics& g, juce::Rectangle<int> band, juce::Colour colour)
{
    g.setColour (colour.withAlpha (0.1f));
    g.fillRect (band);
    g.setColour (colour.withAlpha (0.7f));
    drawDashes (g, band.withWidth (1), /*dash*/ 2, /*gap*/ 4);
    drawDashes (g, band.withLeft (band.getRight() - 1), /*dash*/ 2, /*gap*/ 4);
}
}

AreaOperator::AreaOperator (juce::Component& owner, CK_MainBlock& candles) : page (owner), pricePane (candles) {}

AreaOperator::~AreaOperator()
{
    if (openStatistics != nullptr)
        endDialog (*openStatistics, dialogClosed);
}

int AreaOperator::findBar (float x) const
{
    const int slot = pricePane.indexAtX (x - (float) pricePane.getX());
    return slot < 0 ? -1 : pricePane.getData().getFirstIndex() + slot;
}

int AreaOperator::getCentreOfBar (int index) const
{
    const int slot = index - pricePane.getData().getFirstIndex();
    const int leftOfCandles = pricePane.getX() + pricePane.getChartArea().getX();
    return (int) ((float) leftOfCandles + pricePane.getCandleView().getSlots().getCentre (slot));
}

// The user presses the mouse on a bar, from which he may drag a range of bars.
void AreaOperator::beginAt (juce::Point<float> position)
{
    cancel();
    startTime = pricePane.getData().getBarTime (findBar (position.x));
    startY = position.y;
}

// The user drags: the range reaches from the bar that he pressed to the bar at this position. On the pressed bar, he may only want to click.
void AreaOperator::dragTo (juce::Point<float> position)
{
    const auto time = pricePane.getData().getBarTime (findBar (position.x));
    const bool isOnBars = startTime > 0 && time > 0;
    const bool mayBeClick = state == State::idle && time == startTime;
    if (! isOnBars || mayBeClick)
        return;
    state = State::dragging;
    endTime = time;
    endY = position.y;
    repaint();
}

// The user releases the mouse. The result tells whether he has marked a range of bars: after a click, nothing is marked.
bool AreaOperator::endAt (juce::Point<float> position)
{
    dragTo (position);
    const bool isRangeMarked = state == State::dragging;
    const bool wasDraggedToLeft = startTime > endTime;
    if (! isRangeMarked)
        cancel();
    else if (wasDraggedToLeft)
        std::swap (startTime, endTime);
    return isRangeMarked;
}

// No range of bars is marked any more.
void AreaOperator::cancel()
{
    startTime = endTime = 0;
    wantsEarlierStart = false;
    if (state == State::idle)
        return;
    state = State::idle;
    repaint();
}

// Asks the user what to do with the bars that he has marked.
void AreaOperator::showMenu()
{
    enum { zoom = 1, rangeStatistics };
    PopupMenu menu (&page);
    menu.addItem (zoom, "放大"_s);
    menu.addItem (rangeStatistics, "区间统计"_s);
    menu.showAsync ({}, page, [this, markedEndTime = endTime] (juce::Component&, int choice)
    {
        const bool isStillMarked = endTime == markedEndTime;
        if (choice == zoom)
            zoomToRange();
        else if (choice == rangeStatistics)
            showRangeStatistics();
        else if (isStillMarked)
            cancel();
    });
}

// The chart shows only the marked bars, in its whole width.
void AreaOperator::zoomToRange()
{
    auto& data = pricePane.getData();
    const int firstSlot = data.indexOfTime (startTime) - data.getFirstIndex();
    const int lastSlot = data.indexOfTime (endTime) - data.getFirstIndex();
    cancel();
    const bool areSeveralBarsOnShow = firstSlot >= 0 && lastSlot > firstSlot;
    if (areSeveralBarsOnShow)
        data.zoomToSlots (firstSlot, lastSlot);
}

// Opens a dialog with figures of the marked bars, and returns when the user closes it. He may have left the page by then.
void AreaOperator::showRangeStatistics()
{
    const bool isRangeMarked = startTime > 0 && endTime > 0;
    if (! isRangeMarked)
        return;
    state = State::statistics;
    repaint();

    QZ_KStatistics content;
    const juce::Component::SafePointer<juce::Component> alive (&page);
    content.onMove = [this, alive] (RangeMove move)
    {
        if (alive != nullptr)
            moveStartOrEnd (move);
    };
    openStatistics = &content;                           // a SafePointer, which becomes null when the dialog is gone
    fillStatistics();

    CQZCommonDialog dialog ("区域统计"_s, &content);
    dialog.setBounds (placeStatistics (dialog.getBounds()));
    dialog.runModal();
    if (alive != nullptr)
        cancel();
}

// The dialog with the statistics opens at the end of the marked range, within the screen.
juce::Rectangle<int> AreaOperator::placeStatistics (juce::Rectangle<int> dialog) const
{
    const int endOfRange = getCentreOfBar (pricePane.getData().indexOfTime (endTime));
    const auto place = page.getScreenPosition() + juce::Point<int> (endOfRange, statisticsTop);
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (place);
    const auto screen = display != nullptr ? display->userArea : page.getScreenBounds();
    return dialog.withPosition (place).constrainedWithin (screen);
}

// Moves the start or the end of the marked range by one bar. At least one bar stays marked.
void AreaOperator::moveStartOrEnd (RangeMove move)
{
    if (move == RangeMove::startLater)
        wantsEarlierStart = false;
    const bool makesShorter = move == RangeMove::startLater || move == RangeMove::endEarlier;
    const bool isSingleBar = startTime == endTime;
    if (state != State::statistics || (isSingleBar && makesShorter))
        return;
    switch (move)
    {
        case RangeMove::startEarlier: return moveToNeighbour (startTime, -1);
        case RangeMove::startLater:   return moveToNeighbour (startTime, 1);
        case RangeMove::endEarlier:   return moveToNeighbour (endTime, -1);
        case RangeMove::endLater:     return moveToNeighbour (endTime, 1);
    }
}

// Moves the start or the end of the marked range to the bar before (-1) or after it (1). If that bar isn't loaded yet, it is loaded first.
void AreaOperator::moveToNeighbour (int64_t& startOrEnd, int direction)
{
    auto& data = pricePane.getData();
    const int neighbour = data.indexOfTime (startOrEnd) + direction;
    const bool mustBeLoaded = neighbour < 0 && data.hasEarlierBars();
    wantsEarlierStart = mustBeLoaded;
    if (mustBeLoaded)
        return data.loadBackTo (startOrEnd - 1);
    const bool isThere = neighbour >= 0 && neighbour < data.size();
    if (! isThere)
        return;
    startOrEnd = data.getBarTime (neighbour);
    keepInSight (neighbour);
    fillStatistics();
    repaint();
}

// The marked range now starts or ends at this bar. If the bar is out of sight, the chart shows one bar more on that side.
void AreaOperator::keepInSight (int index)
{
    auto& data = pricePane.getData();
    if (index < data.getFirstIndex())
        data.widenVisible (/*left*/ 1, /*right*/ 0);
    else if (index > data.getLastIndex())
        data.widenVisible (/*left*/ 0, /*right*/ 1);
}

// The open dialog shows the figures of the bars that are marked now.
void AreaOperator::fillStatistics()
{
    const auto& data = pricePane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (openStatistics == nullptr || first < 0 || last < first)
        return;
    const auto& bars = data.getBars();
    openStatistics->show ({ bars.begin() + first, bars.begin() + last + 1 }, data.getSecurity());
}

// Updates the marked range after the chart has loaded bars.
void AreaOperator::barsChanged()
{
    const bool isRangeGone = pricePane.getData().indexOfTime (startTime) < 0;
    if (isRangeGone && state == State::dragging)
        cancel();
    if (isRangeGone || state == State::idle)
        return;
    if (wantsEarlierStart)
        return moveStartOrEnd (RangeMove::startEarlier);
    fillStatistics();
    repaint();
}

// The place of the marked range on the page. While the user drags, the height follows the mouse. Open statistics have the height of the page.
juce::Rectangle<int> AreaOperator::getMarkedArea() const
{
    const auto& data = pricePane.getData();
    const int startIndex = data.indexOfTime (startTime), endIndex = data.indexOfTime (endTime);
    if (state == State::idle || startIndex < 0 || endIndex < 0)
        return {};
    const int top = state == State::dragging ? (int) startY : 0;
    const int bottom = state == State::dragging ? (int) endY : page.getHeight();
    const juce::Rectangle<int> area ({ getCentreOfBar (startIndex), top }, { getCentreOfBar (endIndex), bottom });
    return area.withSize (area.getWidth() + 1, area.getHeight() + 1);            // both corners belong to the area
}

void AreaOperator::repaint() { page.repaint (paintedArea.getUnion (getMarkedArea())); }

// Paints a dashed frame around the bars that the user marks. While their statistics are open, the bars have a band over all panes instead.
void AreaOperator::paint (juce::Graphics& g, juce::Rectangle<int> panes)
{
    paintedArea = getMarkedArea();
    if (paintedArea.isEmpty())
        return;
    juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (panes);
    if (state == State::dragging)
        return drawDashedFrame (g, paintedArea, page.findColour (skin::kline::dragFrame));
    const auto band = paintedArea.withY (panes.getY()).withHeight (panes.getHeight());
    drawBand (g, band, page.findColour (skin::kline::rangeBand));
}
