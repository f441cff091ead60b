#include "K_Chart/page/RangeSelection.h"

#include "QZ_Common/PopupMenu.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int statisticsTop = 100;                       // below the page's top

void drawDashes (juce::Graphics& g, juce::Rectangle<int> line, int on, int off)
{
    const bool upright = line.getHeight() > line.getWidth();
    const int from = upright ? line.getY() : line.getX(), to = upright ? line.getBottom() : line.getRight();
    for (int at = from; at < to; at += on + off)
    {
        const int length = std::min (on, to - at);
        g.fillRect (upright ? line.withY (at).withHeight (length) : line.withX (at).withWidth (length));
    }
}
}

AreaOperator::AreaOperator (juce::Component& owner, CK_MainBlock& pricePane) : page (owner), pane (pricePane) {}

AreaOperator::~AreaOperator()
{
    if (statistics != nullptr)
        endDialog (*statistics, dialogClosed);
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

void AreaOperator::beginAt (juce::Point<float> position)
{
    cancel();
    startTime = pane.getData().getBarTime (indexAt (position.x));
    startY = position.y;
}

void AreaOperator::dragTo (juce::Point<float> position)
{
    const auto time = pane.getData().getBarTime (indexAt (position.x));
    if (startTime <= 0 || time <= 0 || (state == State::idle && time == startTime))
        return;
    state = State::dragging;
    endTime = time;
    endY = position.y;
    repaint();
}

bool AreaOperator::endAt (juce::Point<float> position)
{
    dragTo (position);
    if (state != State::dragging)
        return cancel(), false;                          // only a click: its start is forgotten, as the next release may belong to a press elsewhere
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
    waitsForEarlier = false;
    if (std::exchange (state, State::idle) != State::idle)
        repaint();
}

void AreaOperator::showMenu()
{
    enum { rangeStatistics = 17, zoom = 18 };
    CBuryPopupMenu menu (&page);
    menu.addItem (zoom, "放大"_s);
    menu.addItem (rangeStatistics, "区间统计"_s);
    menu.showAsync ({}, page, [this, shownEnd = endTime] (juce::Component&, int id)
    {
        if (id == zoom)
            zoomToRange();
        else if (id == rangeStatistics)
            showRangeStatistics();
        else if (endTime == shownEnd)                    // else the press that closed the menu has begun the next range
            cancel();
    });
}

void AreaOperator::zoomToRange()
{
    auto& data = pane.getData();
    const int first = data.indexOfTime (startTime) - data.getFirstIndex(), last = data.indexOfTime (endTime) - data.getFirstIndex();
    cancel();
    if (first >= 0 && last > first)
        data.zoomToSlots (first, last);
}

//======================================================================================================================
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
    statistics = &content;
    fillStatistics();

    CQZCommonDialog dialog ("区域统计"_s, &content);
    const auto screen = page.getScreenPosition() + juce::Point<int> ((int) getX (pane.getData().indexOfTime (endTime)), statisticsTop);
    const auto display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (screen);
    dialog.setBounds (dialog.getBounds().withPosition (screen).constrainedWithin (display != nullptr ? display->userArea : page.getScreenBounds()));

    dialog.runModal();
    if (alive != nullptr)
        cancel();
}

void AreaOperator::moveEnd (RangeMove move)
{
    auto& data = pane.getData();
    const bool start = move == RangeMove::startEarlier || move == RangeMove::startLater;
    const int step = move == RangeMove::startEarlier || move == RangeMove::endEarlier ? -1 : 1;
    auto& time = start ? startTime : endTime;
    const int next = data.indexOfTime (time) + step;
    waitsForEarlier = next < 0 && data.hasEarlierBars();
    if (waitsForEarlier)
        return data.loadBackTo (time - 1);

    const auto moved = data.getBarTime (next);
    if (moved <= 0 || (start ? moved > endTime : moved < startTime))             // no such bar, or nothing would be left
        return;

    time = moved;
    if (const int index = data.indexOfTime (moved); index < data.getFirstIndex())
        data.widenVisible (1, 0);
    else if (index > data.getLastIndex())
        data.widenVisible (0, 1);
    fillStatistics();
    repaint();
}

void AreaOperator::fillStatistics()
{
    const auto& data = pane.getData();
    const int first = data.indexOfTime (startTime), last = data.indexOfTime (endTime);
    if (statistics == nullptr || first < 0 || last < first)
        return;
    const auto& bars = data.getBars();
    statistics->show ({ bars.begin() + first, bars.begin() + last + 1 }, data.getSecurity());
}

void AreaOperator::barsChanged()
{
    if (state == State::idle)
        return;
    if (pane.getData().indexOfTime (startTime) < 0)      // the bars are those of another security or period
    {
        if (state == State::dragging)
            cancel();
        return;
    }
    if (std::exchange (waitsForEarlier, false))
        return moveEnd (RangeMove::startEarlier);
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

void AreaOperator::repaint() { page.repaint (painted.getUnion (getArea())); }

void AreaOperator::paint (juce::Graphics& g, juce::Rectangle<int> panes)
{
    painted = getArea();
    if (painted.isEmpty())
        return;

    juce::Graphics::ScopedSaveState saved (g);
    g.reduceClipRegion (panes);
    if (state == State::dragging)
    {
        g.setColour (page.findColour (skin::kline::dragFrame));
        drawDashes (g, painted.withWidth (1), 1, 2);
        drawDashes (g, painted.withLeft (painted.getRight() - 1), 1, 2);
        drawDashes (g, painted.withHeight (1), 1, 2);
        drawDashes (g, painted.withTop (painted.getBottom() - 1), 1, 2);
        return;
    }

    const auto colour = page.findColour (skin::kline::rangeBand);
    const auto band = painted.withY (panes.getY()).withHeight (panes.getHeight());
    g.setColour (colour.withAlpha (0.1f));
    g.fillRect (band);
    g.setColour (colour.withAlpha (0.7f));
    drawDashes (g, band.withWidth (1), 2, 4);
    drawDashes (g, band.withLeft (band.getRight() - 1), 2, 4);
}
