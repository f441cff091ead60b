#include "K_Chart/page/RangeSelection.h"

#include "QZ_Common/PopupMenu.h"
#include "widgets/Dashes.h"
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
    if (openStatistics == nullptr)
        return;
    openStatistics->onMove = nullptr;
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
    if (! isRangeMarked)
        cancel();
    else if (startTime > endTime)
        std::swap (startTime, endTime);
    return isRangeMarked;
}

// No range of bars is marked any more.
void AreaOperator::cancel()
{
    startTime = endTime = 0;
    isWaitingForEarlierBar = false;
    if (state == State::idle)
        return;
    state = State::idle;
    repaint();
}

// The user has marked some bars of a chart by dragging over them. A bar shows the prices of a day or another period.
// A menu asks what to do with the marked ones: 放大 (zoom in on them) or 区间统计 (show statistics of them).
void AreaOperator::showMenu()
{
    enum { zoom = 1, rangeStatistics };
    PopupMenu menu (&page);
    menu.addItem (zoom, "放大"_s);
    menu.addItem (rangeStatistics, "区间统计"_s);

    // The function is called after the menu has closed, and only if the page is still there.
    menu.showAsync ({}, page, [this, endWhenMenuOpened = endTime] (juce::Component&, int choice)
    {
        // If the user chooses nothing, the bars aren't marked any more. But he may have closed the menu by a press
        // beside it, and this press may already have begun to mark other bars.
        const bool areOtherBarsMarkedNow = endTime != endWhenMenuOpened;
        if (choice == zoom)
            zoomToRange();
        else if (choice == rangeStatistics)
            showRangeStatistics();
        else if (! areOtherBarsMarkedNow)
            cancel();
    });
}

// The chart shows only the marked bars, in its whole width.
void AreaOperator::zoomToRange()
{
    auto& data = pricePane.getData();
    const int firstSlot = data.indexOfTime (startTime) - data.getFirstIndex();
    const int lastSlot = data.indexOfTime (endTime) - data.getFirstIndex();
    cancel();                                            // the bars are no longer marked when the chart shows only them
    const bool areSeveralBarsOnShow = firstSlot >= 0 && lastSlot > firstSlot;
    if (areSeveralBarsOnShow)
        data.zoomToSlots (firstSlot, lastSlot);
}

// Shows the statistics of the marked bars. When the user closes them, the bars aren't marked any more.
void AreaOperator::showRangeStatistics()
{
    const bool isRangeMarked = startTime > 0 && endTime > 0;
    if (! isRangeMarked)
        return;
    state = State::statistics;
    const juce::Component::SafePointer<juce::Component> openPage (&page);
    runStatisticsDialog();
    if (openPage != nullptr)
        cancel();
}

// Shows a dialog with the statistics of the marked bars, until the user closes it or leaves the page.
void AreaOperator::runStatisticsDialog()
{
    QZ_KStatistics statistics;
    statistics.onMove = [this] (RangeMove move) { moveStartOrEnd (move); };
    openStatistics = juce::Component::SafePointer<QZ_KStatistics> (&statistics);
    showRangeAndStatistics();                            // fills openStatistics
    CQZCommonDialog dialog ("区域统计"_s, &statistics);
    dialog.setBounds (placeStatistics (dialog.getBounds()));
    dialog.runModal();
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

// Moves the start or the end of the marked range by one bar, as the user has clicked on an arrow in the open statistics.
void AreaOperator::moveStartOrEnd (RangeMove move)
{
    if (state != State::statistics)
        return;
    switch (move)
    {
        case RangeMove::startEarlier: return moveToNeighbour (startTime, -1);
        case RangeMove::startLater:   return moveStartLater();
        case RangeMove::endEarlier:   return moveEndEarlier();
        case RangeMove::endLater:     return moveToNeighbour (endTime, 1);
    }
}

// Moves the start of the marked range to the next bar, unless only one bar is marked.
void AreaOperator::moveStartLater()
{
    isWaitingForEarlierBar = false;                      // the start no longer moves to an earlier bar that is still being loaded
    if (startTime != endTime)
        moveToNeighbour (startTime, 1);
}

// Moves the start or the end of the marked range to the bar before (-1) or after it (1). An earlier bar may have to be loaded first.
void AreaOperator::moveToNeighbour (int64_t& startOrEnd, int direction)
{
    auto& data = pricePane.getData();
    const int neighbour = data.indexOfTime (startOrEnd) + direction;
    isWaitingForEarlierBar = neighbour < 0 && data.hasEarlierBars();
    if (isWaitingForEarlierBar)
        return data.loadBackTo (startOrEnd - 1);
    if (neighbour < 0 || neighbour >= data.size())
        return;
    startOrEnd = data.getBarTime (neighbour);
    keepInSight (neighbour);
    showRangeAndStatistics();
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

// Shows which bars are marked now, on the chart and in the open dialog with their statistics.
void AreaOperator::showRangeAndStatistics()
{
    repaint();
    const auto& data = pricePane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (openStatistics == nullptr || first < 0 || last < first)
        return;
    const auto& bars = data.getBars();
    openStatistics->show ({ bars.begin() + first, bars.begin() + last + 1 }, data.getSecurity());
}

// Updates the marked range after the bars of the chart have changed. If it waits for an earlier bar to start at, it tries again.
void AreaOperator::barsChanged()
{
    if (state == State::idle)
        return;
    const bool areMarkedBarsGone = pricePane.getData().indexOfTime (startTime) < 0;
    if (areMarkedBarsGone)
        cancelDrag();
    else if (isWaitingForEarlierBar)
        moveStartOrEnd (RangeMove::startEarlier);
    else
        showRangeAndStatistics();
}

// The user marks bars of a chart, such as days, by dragging over them. This is the rectangle on the page that he has
// dragged. It is empty if no bars are marked, or if they are no longer in the chart.
juce::Rectangle<int> AreaOperator::getMarkedArea() const
{
    const auto& data = pricePane.getData();
    const int startBar = data.indexOfTime (startTime), endBar = data.indexOfTime (endTime);
    if (state == State::idle || startBar < 0 || endBar < 0)
        return {};

    // He may have dragged in any direction: the rectangle lies between any two opposite corners.
    juce::Rectangle<int> area ({ getCentreOfBar (startBar), (int) startY }, { getCentreOfBar (endBar), (int) endY });

    // While statistics of the bars are open, the marked area is as high as the page.
    if (state == State::statistics)
        area = area.withY (0).withHeight (page.getHeight());

    // The pixels at the right and the bottom edge belong to it, too.
    return area.withSize (area.getWidth() + 1, area.getHeight() + 1);
}

void AreaOperator::repaint() { page.repaint (paintedArea.getUnion (getMarkedArea())); }

// Paints a dashed frame around the bars over which the user is dragging, or a pale band over the bars whose statistics are open.
void AreaOperator::paint (juce::Graphics& g, juce::Rectangle<int> panes)
{
    paintedArea = getMarkedArea();
    if (paintedArea.isEmpty())
        return;
    juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (panes);
    const auto band = panes.withX (paintedArea.getX()).withWidth (paintedArea.getWidth());
    if (state == State::dragging)
        drawDashedFrame (g, paintedArea, page.findColour (skin::kline::dragFrame));
    else
        drawBand (g, band, page.findColour (skin::kline::rangeBand));
}
