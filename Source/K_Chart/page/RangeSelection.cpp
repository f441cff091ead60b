#include "K_Chart/page/RangeSelection.h"

#include "QZ_Common/PopupMenu.h"
#include "widgets/Dashes.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int statisticsTop = 100;                       // below the page's top

// Draws a dashed frame around the part of a chart over which the user is dragging the mouse.
void drawDashedFrame (juce::Graphics& g, juce::Rectangle<int> frame, juce::Colour colour)
{
    g.setColour (colour);

    // Each side is a rectangle that is one pixel wide.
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

// The user marks bars of a chart, such as days, by dragging over them. The marked range reaches from the bar that he
// has pressed to the one at this position.
void AreaOperator::dragTo (juce::Point<float> position)
{
    // A time of 0 means that there is no bar.
    const auto time = pricePane.getData().getBarTime (findBar (position.x));
    const bool isOnBars = startTime > 0 && time > 0;

    // As long as the mouse hasn't left the pressed bar, the user may only want to click.
    const bool mayBeClick = state == State::idle && time == startTime;
    if (! isOnBars || mayBeClick)
        return;
    state = State::dragging;
    endTime = time;
    endY = position.y;
    repaint();
}

// The user releases the mouse after a drag over the bars of the chart, which marks them, or after a mere click. Returns
// whether bars are marked now.
bool AreaOperator::endAt (juce::Point<float> position)
{
    dragTo (position);
    const bool isRangeMarked = state == State::dragging;

    // A drag from right to left ends at the earlier bar, so start and end are swapped.
    if (! isRangeMarked)
        cancel();
    else if (startTime > endTime)
        std::swap (startTime, endTime);
    return isRangeMarked;
}

// The bars that the user has marked in the chart by dragging the mouse over them aren't marked any more.
void AreaOperator::cancel()
{
    startTime = endTime = 0;
    isWaitingForEarlierBar = false;

    // Nothing was marked on screen.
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

// The user has marked some bars of a chart, such as days. He wants to see only these, in the whole width of the chart.
void AreaOperator::zoomToRange()
{
    // Slots count the bars on show from the left.
    auto& data = pricePane.getData();
    const int firstSlot = data.indexOfTime (startTime) - data.getFirstIndex();
    const int lastSlot = data.indexOfTime (endTime) - data.getFirstIndex();

    // The bars needn't be marked any more. The slots had to be found before, because this forgets the marked range.
    cancel();

    // Nothing more happens if the first of them is out of sight, or if there is only one.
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

// Shows statistics of the bars, such as days, that the user has marked in a chart.
// This only returns when he has closed the dialog, or left the page.
void AreaOperator::runStatisticsDialog()
{
    // With arrows in the dialog, he can move the start or the end of the marked range by one bar.
    QZ_KStatistics statistics;
    statistics.onMove = [this] (RangeMove move) { moveStartOrEnd (move); };

    // showRangeAndStatistics() finds the statistics by this pointer, and fills them.
    openStatistics = juce::Component::SafePointer<QZ_KStatistics> (&statistics);
    showRangeAndStatistics();
    CQZCommonDialog dialog ("区域统计"_s, &statistics);
    dialog.setBounds (placeStatistics (dialog.getBounds()));

    // If the user has left the page meanwhile, this object is gone afterwards. So nothing may follow here.
    dialog.runModal();
}

// The user has marked some bars of a chart, such as days, and wants to see statistics of them.
// The dialog for these opens at the last marked bar, but never reaches out of the screen.
juce::Rectangle<int> AreaOperator::placeStatistics (juce::Rectangle<int> dialog) const
{
    const int xOfLastBar = getCentreOfBar (pricePane.getData().indexOfTime (endTime));
    const auto place = page.getScreenPosition() + juce::Point<int> (xOfLastBar, statisticsTop);

    // If no screen is connected, the page takes its place.
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (place);
    const auto screen = display != nullptr ? display->userArea : page.getScreenBounds();
    return dialog.withPosition (place).constrainedWithin (screen);
}

// The user has marked a range of bars in the chart, and a dialog shows statistics of it. The arrows there move the
// start or the end of the range by one bar.
void AreaOperator::moveStartOrEnd (RangeMove move)
{
    if (state != State::statistics)
        return;

    // -1 stands for the bar before, 1 for the next one. If the range gets shorter, at least one bar stays marked.
    switch (move)
    {
        case RangeMove::startEarlier: return moveToNeighbour (startTime, -1);
        case RangeMove::startLater:   return moveStartLater();
        case RangeMove::endEarlier:   return moveEndEarlier();
        case RangeMove::endLater:     return moveToNeighbour (endTime, 1);
    }
}

// The user has marked a range of bars in a chart, such as days. He lets it begin one bar later.
void AreaOperator::moveStartLater()
{
    // He may have asked for an earlier bar before, which is still being loaded. It is no longer needed.
    isWaitingForEarlierBar = false;

    // At least one bar stays marked.
    if (startTime != endTime)
        moveToNeighbour (startTime, 1);
}

// The user has marked a range of bars in a chart, such as days. This moves its start or its end by one bar: to an
// earlier one (`direction` is -1) or to a later one (1). `startOrEnd` is the time of the bar there.
void AreaOperator::moveToNeighbour (int64_t& startOrEnd, int direction)
{
    auto& data = pricePane.getData();
    const int neighbour = data.indexOfTime (startOrEnd) + direction;

    // Bars are counted from the oldest that is loaded. If an earlier one is needed, it has to be loaded first, and
    // barsChanged() tries again then.
    isWaitingForEarlierBar = neighbour < 0 && data.hasEarlierBars();
    if (isWaitingForEarlierBar)
        return data.loadBackTo (startOrEnd - 1);

    // There is no bar before the very first one, or after the newest.
    if (neighbour < 0 || neighbour >= data.size())
        return;
    startOrEnd = data.getBarTime (neighbour);
    keepInSight (neighbour);
    showRangeAndStatistics();
}

// The user has marked a range of bars in a chart, such as days, and has moved its start or its end to the next bar.
// If this bar is out of sight, the chart shows one bar more on that side.
void AreaOperator::keepInSight (int indexOfBar)
{
    auto& data = pricePane.getData();
    if (indexOfBar < data.getFirstIndex())
        data.widenVisible (/*left*/ 1, /*right*/ 0);
    else if (indexOfBar > data.getLastIndex())
        data.widenVisible (/*left*/ 0, /*right*/ 1);
}

// The user has marked a range of bars in the chart. Shows the present range there, and in the dialog with its
// statistics if that is open.
void AreaOperator::showRangeAndStatistics()
{
    repaint();

    // The index is -1 if the chart has no such bar.
    const auto& data = pricePane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (openStatistics == nullptr || first < 0 || last < first)
        return;

    const auto& bars = data.getBars();
    openStatistics->show ({ bars.begin() + first, bars.begin() + last + 1 }, data.getSecurity());
}

// The user has marked a range of bars in a chart, such as days. The chart has new bars now, or shows others than
// before, so this updates the range.
void AreaOperator::barsChanged()
{
    if (state == State::idle)
        return;

    // If the marked bars are gone, this ends a drag. Open statistics stay as they are.
    // If the range is to begin at an earlier bar that had to be loaded first, this tries again.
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

// Shows over the chart which of its bars, such as days, the user has marked. During the drag, there is a dashed frame
// around them. While their statistics are open, they lie under a pale band.
void AreaOperator::paint (juce::Graphics& g, juce::Rectangle<int> panes)
{
    // repaint() needs this area later, to remove what is painted now.
    paintedArea = getMarkedArea();
    if (paintedArea.isEmpty())
        return;

    // Nothing is painted over the axes beside the panes.
    juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (panes);

    // The band is as high as all panes together.
    const auto band = panes.withX (paintedArea.getX()).withWidth (paintedArea.getWidth());
    if (state == State::dragging)
        drawDashedFrame (g, paintedArea, page.findColour (skin::kline::dragFrame));
    else
        drawBand (g, band, page.findColour (skin::kline::rangeBand));
}
