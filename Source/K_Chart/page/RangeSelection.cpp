#include "K_Chart/page/RangeSelection.h"

#include "QZ_Common/PopupMenu.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int statisticsTop = 100;                       // below the page's top

// line: a rectangle one pixel wide or high.
void drawDashes (juce::Graphics& g, juce::Rectangle<int> line, int dashLength, int gap)
{
    const bool isUpright = line.getHeight() > line.getWidth();
    const int start = isUpright ? line.getY() : line.getX(), end = isUpright ? line.getBottom() : line.getRight();
    for (int place = start; place < end; place += dashLength + gap)
    {
        const int length = std::min (dashLength, end - place);
        g.fillRect (isUpright ? line.withY (place).withHeight (length) : line.withX (place).withWidth (length));
    }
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
    return (float) (pane.getX() + pane.getChartArea().getX()) + pane.getView().getSlots().getCentre (index - pane.getData().getFirstIndex());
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
        cancel();                                        // else the next release, of a press beside the chart, would mark a range from here
        return false;
    }
    if (startTime > endTime)
    {
        std::swap (startTime, endTime);
        std::swap (startY, endY);
    }
    return true;
}

void AreaOperator::cancel()
{
    startTime = endTime = 0;
    waitsForEarlierBar = false;
    if (state == State::idle)
        return;
    state = State::idle;
    repaint();
}

// Asks what to do with the marked range. Without a choice, it is no longer marked.
void AreaOperator::showMenu()
{
    enum { rangeStatistics = 17, zoom = 18 };
    CBuryPopupMenu menu (&page);
    menu.addItem (zoom, "放大"_s);
    menu.addItem (rangeStatistics, "区间统计"_s);
    menu.showAsync ({}, page, [this, endOfMenusRange = endTime] (juce::Component&, int id)
    {
        const bool hasNextRangeBegun = endTime != endOfMenusRange;               // by the press that closed the menu
        if (id == zoom)
            zoomToRange();
        else if (id == rangeStatistics)
            showRangeStatistics();
        else if (! hasNextRangeBegun)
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
            moveEnd (move);
    };
    openStatistics = &content;                           // a SafePointer: it is null once this function has returned
    fillStatistics();

    CQZCommonDialog dialog ("区域统计"_s, &content);
    const int endOfRange = (int) getX (pane.getData().indexOfTime (endTime));
    const auto place = page.getScreenPosition() + juce::Point<int> (endOfRange, statisticsTop);
    const auto display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (place);
    dialog.setBounds (dialog.getBounds().withPosition (place).constrainedWithin (display != nullptr ? display->userArea : page.getScreenBounds()));

    dialog.runModal();
    if (alive != nullptr)
        cancel();
}

// An arrow in the statistics was clicked: the start or the end of the range moves by one bar.
void AreaOperator::moveEnd (RangeMove move)
{
    auto& data = pane.getData();
    const bool movesStart = move == RangeMove::startEarlier || move == RangeMove::startLater;
    const bool goesBack = move == RangeMove::startEarlier || move == RangeMove::endEarlier;
    auto& movedTime = movesStart ? startTime : endTime;
    const int newIndex = data.indexOfTime (movedTime) + (goesBack ? -1 : 1);
    waitsForEarlierBar = newIndex < 0 && data.hasEarlierBars();
    if (waitsForEarlierBar)
        return data.loadBackTo (movedTime - 1);          // barsChanged() goes on

    const auto newTime = data.getBarTime (newIndex);
    const bool isThereBar = newTime > 0;
    const bool wouldBeEmpty = movesStart ? newTime > endTime : newTime < startTime;
    if (! isThereBar || wouldBeEmpty)
        return;

    movedTime = newTime;
    if (newIndex < data.getFirstIndex())                 // the chart shows one bar more, so that the range stays in sight
        data.widenVisible (1, 0);
    else if (newIndex > data.getLastIndex())
        data.widenVisible (0, 1);
    fillStatistics();
    repaint();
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
    if (isRangeGone)
    {
        if (state == State::dragging)
            cancel();
        return;
    }
    if (waitsForEarlierBar)
    {
        waitsForEarlierBar = false;
        return moveEnd (RangeMove::startEarlier);
    }
    fillStatistics();
    repaint();
}

// In the page's coordinates. While the statistics are open, the marked range is as high as the page. Empty: nothing is marked.
juce::Rectangle<int> AreaOperator::getArea() const
{
    const auto& data = pane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (state == State::idle || first < 0 || last < 0)
        return {};
    const auto [left, right] = std::minmax ({ (int) getX (first), (int) getX (last) });
    const auto [top, bottom] = state == State::dragging ? std::minmax ({ (int) startY, (int) endY }) : std::pair (0, page.getHeight());
    return juce::Rectangle<int>::leftTopRightBottom (left, top, right + 1, bottom + 1);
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
    {
        const auto frame = paintedArea;
        g.setColour (page.findColour (skin::kline::dragFrame));
        drawDashes (g, frame.withWidth (1), 1, 2);
        drawDashes (g, frame.withLeft (frame.getRight() - 1), 1, 2);
        drawDashes (g, frame.withHeight (1), 1, 2);
        drawDashes (g, frame.withTop (frame.getBottom() - 1), 1, 2);
        return;
    }

    const auto colour = page.findColour (skin::kline::rangeBand);
    const auto band = paintedArea.withY (panes.getY()).withHeight (panes.getHeight());
    g.setColour (colour.withAlpha (0.1f));
    g.fillRect (band);
    g.setColour (colour.withAlpha (0.7f));
    drawDashes (g, band.withWidth (1), 2, 4);
    drawDashes (g, band.withLeft (band.getRight() - 1), 2, 4);
}
