#include "K_Chart/page/RangeSelection.h"

#include "QZ_Common/PopupMenu.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int statisticsTop = 100;                       // below the page's top

// Draws a dashed line, which is given as a rectangle one pixel wide or one pixel high.
void drawDashes (juce::Graphics& g, juce::Rectangle<int> line, int dashLength, int gap)
{
    const bool isUpright = line.getHeight() > line.getWidth();
    const auto cutOff = [&line, isUpright] (int length) { return isUpright ? line.removeFromTop (length) : line.removeFromLeft (length); };
    while (! line.isEmpty())
    {
        g.fillRect (cutOff (dashLength));
        cutOff (gap);
    }
}

// What the user is marking, or has marked, has a dashed frame.
void drawFrame (juce::Graphics& g, juce::Rectangle<int> frame, juce::Colour colour)
{
    g.setColour (colour);
    const auto right = frame.withLeft (frame.getRight() - 1), bottom = frame.withTop (frame.getBottom() - 1);
    for (const auto& side : { frame.withWidth (1), right, frame.withHeight (1), bottom })
        drawDashes (g, side, 1, 2);
}

// The bars of open statistics lie in a pale band with a dashed line on both sides.
void drawBand (juce::Graphics& g, juce::Rectangle<int> band, juce::Colour colour)
{
    g.setColour (colour.withAlpha (0.1f));
    g.fillRect (band);
    g.setColour (colour.withAlpha (0.7f));
    drawDashes (g, band.withWidth (1), 2, 4);
    drawDashes (g, band.withLeft (band.getRight() - 1), 2, 4);
}
}

AreaOperator::AreaOperator (juce::Component& owner, CK_MainBlock& pricePane) : page (owner), pane (pricePane) {}

AreaOperator::~AreaOperator()
{
    if (openStatistics != nullptr)
        endDialog (*openStatistics, dialogClosed);
}

int AreaOperator::indexAt (float x) const
{
    const int slot = pane.indexAtX (x - (float) pane.getX());
    return slot < 0 ? -1 : pane.getData().getFirstIndex() + slot;
}

float AreaOperator::getX (int index) const
{
    return (float) (pane.getX() + pane.getChartArea().getX()) + pane.getCandleView().getSlots().getCentre (index - pane.getData().getFirstIndex());
}

// A press on the panes, from which the user may drag a range.
void AreaOperator::beginAt (juce::Point<float> position)
{
    cancel();
    startTime = pane.getData().getBarTime (indexAt (position.x));
    startY = position.y;
}

// The range reaches from the pressed bar to the one at this position. While the mouse is still on the pressed bar, it may be a click.
void AreaOperator::dragTo (juce::Point<float> position)
{
    const auto time = pane.getData().getBarTime (indexAt (position.x));
    const bool isOnBars = startTime > 0 && time > 0;
    const bool mayBeClick = state == State::idle && time == startTime;
    if (! isOnBars || mayBeClick)
        return;
    state = State::dragging;
    endTime = time;
    endY = position.y;
    repaint();
}

// The release of the mouse. True: a range is marked. After a click there is none.
bool AreaOperator::endAt (juce::Point<float> position)
{
    dragTo (position);
    if (state != State::dragging)
    {
        cancel();                                        // forgets the pressed bar
        return false;
    }
    if (startTime > endTime)                             // the user has dragged to the left
    {
        std::swap (startTime, endTime);
        std::swap (startY, endY);
    }
    return true;
}

void AreaOperator::cancel()
{
    startTime = endTime = 0;
    isStartWaitingForBar = false;
    if (state == State::idle)
        return;
    state = State::idle;
    repaint();
}

// Asks what to do with the marked range. Without a choice, it is no longer marked.
void AreaOperator::showMenu()
{
    enum { rangeStatistics = 17, zoom = 18 };
    PopupMenu menu (&page);
    menu.addItem (zoom, "放大"_s);
    menu.addItem (rangeStatistics, "区间统计"_s);
    menu.showAsync ({}, page, [this, markedEndTime = endTime] (juce::Component&, int id)
    {
        if (id == zoom)
            return zoomToRange();
        if (id == rangeStatistics)
            return showRangeStatistics();
        if (endTime == markedEndTime)                    // else the press that closed the menu has begun the next range
            cancel();
    });
}

// The marked bars take the whole width of the chart.
void AreaOperator::zoomToRange()
{
    auto& data = pane.getData();
    const int firstSlot = data.indexOfTime (startTime) - data.getFirstIndex();
    const int lastSlot = data.indexOfTime (endTime) - data.getFirstIndex();
    cancel();
    if (firstSlot >= 0 && lastSlot > firstSlot)
        data.zoomToSlots (firstSlot, lastSlot);
}

// Opens a dialog with figures of the marked bars, and waits until it is closed. The page may be gone then.
void AreaOperator::showRangeStatistics()
{
    if (startTime <= 0 || endTime <= 0)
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
    openStatistics = &content;                           // a SafePointer, which becomes null when this function returns
    fillStatistics();

    CQZCommonDialog dialog ("区域统计"_s, &content);
    dialog.setBounds (placeStatistics (dialog.getBounds()));
    dialog.runModal();
    if (alive != nullptr)
        cancel();
}

// The dialog opens at the end of the marked range, within the screen.
juce::Rectangle<int> AreaOperator::placeStatistics (juce::Rectangle<int> dialog) const
{
    const int endOfRange = (int) getX (pane.getData().indexOfTime (endTime));
    const auto place = page.getScreenPosition() + juce::Point<int> (endOfRange, statisticsTop);
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (place);
    const auto screen = display != nullptr ? display->userArea : page.getScreenBounds();
    return dialog.withPosition (place).constrainedWithin (screen);
}

// An arrow in the open statistics was clicked: the start or the end of the range moves on by one bar.
void AreaOperator::moveStartOrEnd (RangeMove move)
{
    const bool wouldBeEmpty = startTime == endTime && (move == RangeMove::startLater || move == RangeMove::endEarlier);
    if (wouldBeEmpty || state != State::statistics)      // when the chart shows another security, nothing is marked any more
        return;

    auto& data = pane.getData();
    const bool movesStart = move == RangeMove::startEarlier || move == RangeMove::startLater;
    const bool goesBack = move == RangeMove::startEarlier || move == RangeMove::endEarlier;
    auto& movedTime = movesStart ? startTime : endTime;
    const int newIndex = data.indexOfTime (movedTime) + (goesBack ? -1 : 1);
    // An earlier bar may have to be loaded. When it has come, barsChanged() moves the start.
    isStartWaitingForBar = newIndex < 0 && data.hasEarlierBars();
    if (isStartWaitingForBar)
        return data.loadBackTo (movedTime - 1);

    const auto newTime = data.getBarTime (newIndex);
    if (newTime <= 0)                                    // there is no such bar
        return;
    movedTime = newTime;
    keepInSight (newIndex);
    fillStatistics();
    repaint();
}

// The chart shows one bar more if the range now reaches out of it.
void AreaOperator::keepInSight (int index)
{
    auto& data = pane.getData();
    if (index < data.getFirstIndex())
        data.widenVisible (1, 0);
    else if (index > data.getLastIndex())
        data.widenVisible (0, 1);
}

// The open dialog shows the figures of the bars that are marked now.
void AreaOperator::fillStatistics()
{
    const auto& data = pane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (openStatistics == nullptr || first < 0 || last < first)
        return;
    const auto& bars = data.getBars();
    openStatistics->show ({ bars.begin() + first, bars.begin() + last + 1 }, data.getSecurity());
}

// New bars have come, or those of another security or period: then nothing is marked any more, but open statistics keep their figures.
void AreaOperator::barsChanged()
{
    if (state == State::idle)
        return;
    const bool isRangeGone = pane.getData().indexOfTime (startTime) < 0;
    if (isRangeGone && state == State::dragging)
        return cancel();
    if (isRangeGone)
        return;

    if (isStartWaitingForBar)                            // an arrow was clicked, and the earlier bar had to be loaded
        return moveStartOrEnd (RangeMove::startEarlier);
    fillStatistics();
    repaint();
}

// The place of the marked range on the page. While the statistics are open, it is as high as the page. Empty: nothing is marked.
juce::Rectangle<int> AreaOperator::getArea() const
{
    const auto& data = pane.getData();
    const int startIndex = data.indexOfTime (startTime), endIndex = data.indexOfTime (endTime);
    if (state == State::idle || startIndex < 0 || endIndex < 0)
        return {};
    const auto width = juce::Range<int>::between ((int) getX (startIndex), (int) getX (endIndex));           // the user may drag to the left
    juce::Range<int> height (0, page.getHeight());
    if (state == State::dragging)
        height = juce::Range<int>::between ((int) startY, (int) endY);
    return { width.getStart(), height.getStart(), width.getLength() + 1, height.getLength() + 1 };
}

void AreaOperator::repaint() { page.repaint (paintedArea.getUnion (getArea())); }

// A dashed frame shows what is marked. While the statistics are open, it is a band over all panes.
void AreaOperator::paint (juce::Graphics& g, juce::Rectangle<int> panes)
{
    paintedArea = getArea();
    if (paintedArea.isEmpty())
        return;

    juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (panes);
    if (state == State::dragging)
        return drawFrame (g, paintedArea, page.findColour (skin::kline::dragFrame));

    const auto band = paintedArea.withY (panes.getY()).withHeight (panes.getHeight());
    drawBand (g, band, page.findColour (skin::kline::rangeBand));
}
