#include "K_Chart/pane/ChartView.h"

#include <ranges>

#include "K_Chart/pane/Overlay.h"
#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Text.h"
#include "widgets/Dashes.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14;
constexpr int leftMargin = 10;                           // covered by the handle that folds a part of the page

int pixel (float position) { return static_cast<int> (std::lround (position)); }
}

// A bar has the prices of a day or another period: the first (open), highest (high), lowest (low) and last (close).
// This finds where they stand in a chart. The bar at its left edge has slot 0, and others may lie beside the chart.
template <typename T> _KLINEDATA CK_View<T>::placeBar (const v1::HisQuote& bar, int slot) const
{
    const float centre = this->slots.getCentre (slot), halfBody = this->slots.body / 2;
    const auto pointAt = [this] (float x, double price) { return juce::Point<float> (x, this->scale.getY (price)); };

    // The open stands at the left edge of the bar, and the close at the right one.
    return { .open = bar.open, .high = bar.high, .low = bar.low, .close = bar.close, .previousClose = bar.previousClose, .time = bar.time,
             .openPoint = pointAt (centre - halfBody, bar.open), .highPoint = pointAt (centre, bar.high),
             .lowPoint = pointAt (centre, bar.low), .closePoint = pointAt (centre + halfBody, bar.close) };
}

// Finds the places of all bars on show. A slot without a bar gets an empty one.
template <typename T> void CK_View<T>::relayout()
{
    CBasic_View<T>::relayout();
    bars.clear();
    const int first = this->series.getFirstIndex(), last = this->series.getLastIndex();
    bars.reserve (static_cast<size_t> (std::max (last - first + 1, 0)));
    for (int i = first; i <= last; ++i)
        bars.push_back (placeBar (this->series.getBar (i).value_or (v1::HisQuote()), i - first));
}

template <typename T> int CK_View<T>::indexAtX (float x) const
{
    return bars.empty() ? -1 : std::clamp (this->slots.getSlot (x), 0, static_cast<int> (bars.size()) - 1);
}

// The slot at x, or the first one if x lies left of it. The result is -1 if x lies right of all bars.
template <typename T> int CK_View<T>::indexAt (float x) const
{
    const int slot = std::max (this->slots.getSlot (x), 0);
    return slot < static_cast<int> (bars.size()) ? slot : -1;
}

// Selects the candles if one of them is at the position, and deselects them otherwise. A position above or left of the view changes nothing.
template <typename T> bool CK_View<T>::hitTest (juce::Point<float> position)
{
    const bool isBesideView = position.x < -1 || position.y < -1;
    if (isBesideView)
        return false;
    const int slot = this->slots.getSlot (position.x);
    const bool isOnBar = slot >= 0 && slot < static_cast<int> (bars.size());
    this->selected = isOnBar && bars[static_cast<size_t> (slot)].contains (position);
    return this->selected;
}

// The body between open and close, and the wicks that reach to the high and the low. Narrow candles are only a line.
template <typename T> void CK_View<T>::drawCandle (juce::Graphics& g, const _KLINEDATA& bar, juce::Range<int> pixels) const
{
    const int x = pixels.getStart(), width = pixels.getLength();
    const int high = pixel (bar.highPoint.y), low = pixel (bar.lowPoint.y);
    if (width == 1)
        return g.fillRect (x, high, 1, std::max (low - high, 1));

    const int open = pixel (bar.openPoint.y), close = pixel (bar.closePoint.y);
    const int top = std::min (open, close), bottom = std::max (open, close);
    const juce::Rectangle<int> body (x, top, width, bottom - top + 1);
    if (open != close && styles.isOutlined (bar.isFalling()))
        g.drawRect (body);
    else
        g.fillRect (body);
    const int middle = x + width / 2;
    if (high < top)
        g.fillRect (middle, high, 1, top - high);
    if (low > bottom)
        g.fillRect (middle, bottom + 1, 1, low - bottom);
}

// Paints candles, and names the highest and the lowest price. Candles that lie over those of another security have no names.
template <typename T> void CK_View<T>::paint (juce::Graphics& g)
{
    if (bars.empty() || ! this->scale.isValid())
        return;
    drawCandles (g);
    if (! isOverOtherCandles())
        drawExtremeLabels (g);
    if (this->selected)
        drawSelectionMarks (g);
}

// Draws a candle for each bar. If the bars are too narrow for that, several neighbours share a candle.
template <typename T> void CK_View<T>::drawCandles (juce::Graphics& g) const
{
    const auto rising = this->colour (isOverOtherCandles() ? singleColour : skin::kline::risingCandle);
    const auto falling = this->colour (isOverOtherCandles() ? singleColour : skin::kline::fallingCandle);
    const size_t barsPerCandle = countBarsPerCandle();
    for (size_t first = 0; first < bars.size(); first += barsPerCandle)
    {
        const auto candle = mergeBars (first, std::min (first + barsPerCandle, bars.size()));
        if (candle.isEmpty())
            continue;
        g.setColour (candle.isFalling() ? falling : rising);
        drawCandle (g, candle, this->slots.getPixels (static_cast<int> (first)));
    }
}

// Bars that stand closer than half a pixel share a candle.
template <typename T> size_t CK_View<T>::countBarsPerCandle() const
{
    size_t count = 1;
    while (count < bars.size() && static_cast<float> (count) * this->slots.getStep() <= 0.5f)
        ++count;
    return count;
}

// A chart shows the prices of each day, or of another period, as a candle. If there are too many, neighbours share one.
// This makes it, from the first price (open) of the bar `first` to the last price (close) of the bar before `end`.
template <typename T> _KLINEDATA CK_View<T>::mergeBars (size_t first, size_t end) const
{
    _KLINEDATA candle;
    for (size_t i = first; i < end; ++i)
    {
        const auto& bar = bars[i];
        if (bar.isEmpty())
            continue;
        if (candle.isEmpty())
            candle = bar;

        // Only what is drawn is merged: the points, and the close, which decides on the colour.
        // On screen, y is 0 at the top, so the highest point has the smallest y.
        candle.highPoint.y = std::min (candle.highPoint.y, bar.highPoint.y);
        candle.lowPoint.y = std::max (candle.lowPoint.y, bar.lowPoint.y);
        candle.close = bar.close;
        candle.closePoint = bar.closePoint;
    }
    return candle;
}

// A chart shows the prices of each day, or of another period, as a bar. This names the highest and the lowest price of
// all, each beside the end of its bar.
template <typename T> void CK_View<T>::drawExtremeLabels (juce::Graphics& g) const
{
    auto shownBars = bars | std::views::filter ([] (const _KLINEDATA& bar) { return ! bar.isEmpty(); });
    if (shownBars.empty())
        return;
    const auto& highest = *std::ranges::max_element (shownBars, {}, &_KLINEDATA::high);
    const auto& lowest = *std::ranges::min_element (shownBars, {}, &_KLINEDATA::low);
    g.setColour (this->colour (skin::kline::extremeText));
    drawPriceLabel (g, highest.high, pixel (highest.highPoint.x), pixel (highest.highPoint.y));

    // The label of the lowest price begins higher up, or else it would lie below the bar.
    constexpr float heightAboveLow = 0.6f * labelHeight;
    drawPriceLabel (g, lowest.low, pixel (lowest.lowPoint.x), pixel (lowest.lowPoint.y - heightAboveLow));
}

// A chart shows the prices of each day as a candle, and names the highest and the lowest of all. This writes one of
// them to the left of its candle, with an arrow towards it. If there is no room, the price stands on the right.
template <typename T> void CK_View<T>::drawPriceLabel (juce::Graphics& g, double price, int candleX, int textTop) const
{
    const auto font = makeYaHeiFont (labelHeight);
    const auto text = formatFixed (price, this->series.getDecimal());
    const int width = getTextWidth (font, "→"_s) + getTextWidth (font, text), height = (int) labelHeight;

    // The label never reaches below the chart.
    const int leftEdge = this->getArea().getX(), lowestTop = this->bounds.getBottom() - height;
    const int top = std::min (textTop, lowestTop);

    g.setFont (font);
    const int leftOfCandle = candleX - width;
    const bool hasRoomOnLeft = leftOfCandle > leftEdge;
    if (hasRoomOnLeft)
        return drawText (g, text + "→"_s, leftOfCandle, top, width, height, juce::Justification::centred, true);

    // A handle covers the first pixels of the chart (leftMargin). The text mustn't begin under the handle.
    const int rightOfCandle = std::max (candleX, leftEdge + leftMargin);
    drawText (g, "←"_s + text, rightOfCandle, top, width, height, juce::Justification::centred, true);
}

// Shows that the candles are selected: every third one has a small square at its open. When many bars are on show, fewer have one.
template <typename T> void CK_View<T>::drawSelectionMarks (juce::Graphics& g) const
{
    constexpr int size = 4, usualDistance = 3;           // in pixels, and in bars
    const auto distance = static_cast<size_t> (this->slots.getMarkDistance (usualDistance));
    g.setColour (this->colour (skin::kline::selectionMarks));
    for (size_t slot = 0; slot < bars.size(); slot += distance)
    {
        const auto& bar = bars[slot];
        const int middleOfCandle = pixel (bar.highPoint.x), yOfOpen = pixel (bar.openPoint.y);
        if (! bar.isEmpty())
            g.fillRect (middleOfCandle - size / 2, yOfOpen - size / 2, size, size);
    }
}

template class CK_View<CK_Data>;
template class CK_View<CShapeOverlay_Data>;

void drawGridLine (juce::Graphics& g, juce::Range<int> x, int y) { drawDashes (g, { x.getStart(), y, x.getLength(), 1 }, 3, 4); }
