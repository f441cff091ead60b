#include "K_Chart/pane/ChartView.h"

#include "K_Chart/pane/Overlay.h"
#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14;
constexpr int markSize = 4, barsBetweenMarks = 3;        // markSize: pixels

int pixel (float position) { return static_cast<int> (std::lround (position)); }
}

// The bar's place on screen, also when it is out of sight.
template <typename T> _KLINEDATA CK_View<T>::layOut (const v1::HisQuote& bar, int slot) const
{
    const float centre = this->slots.getCentre (slot), halfBody = this->slots.body / 2;
    const auto at = [&] (float x, double price) { return juce::Point<float> (x, this->scale.getY (price)); };
    return { bar.open, bar.high, bar.low, bar.close, bar.previousClose, bar.time,
             at (centre - halfBody, bar.open), at (centre, bar.high), at (centre, bar.low), at (centre + halfBody, bar.close) };
}

template <typename T> void CK_View<T>::relayout()
{
    CBasic_View<T>::relayout();
    bars.clear();
    const int first = this->series.getFirstIndex(), last = this->series.getLastIndex();
    bars.reserve (static_cast<size_t> (std::max (last - first + 1, 0)));
    for (int i = first; i <= last; ++i)
        bars.push_back (layOut (this->series.getBar (i).value_or (v1::HisQuote()), i - first));
}

template <typename T> int CK_View<T>::indexAtX (float x) const
{
    return bars.empty() ? -1 : std::clamp (this->slots.getSlot (x), 0, static_cast<int> (bars.size()) - 1);
}

// The slot of the candle at a position, or -1. With alsoBesideCandle, any height will do, and a place left of all candles means the first one.
template <typename T> int CK_View<T>::indexAt (juce::Point<float> position, bool alsoBesideCandle) const
{
    const int slot = this->slots.getSlot (position.x), count = static_cast<int> (bars.size());
    if (slot >= count || count == 0)
        return -1;
    if (alsoBesideCandle)
        return std::max (slot, 0);
    if (slot < 0)
        return -1;
    const auto& bar = bars[static_cast<size_t> (slot)];
    const float rightEdge = bar.closePoint.x;            // to the right of it lies the gap before the next candle
    const bool isBetweenHighAndLow = position.y >= bar.highPoint.y && position.y <= bar.lowPoint.y;
    const bool isOnCandle = bar.time != 0 && position.x <= rightEdge && isBetweenHighAndLow;
    return isOnCandle ? slot : -1;
}

// Selects the candles if one of them is at the position, and deselects them otherwise.
template <typename T> bool CK_View<T>::hitTest (juce::Point<float> position)
{
    const bool isBesideView = position.x < -1 || position.y < -1;
    if (isBesideView)                                    // the selection stays
        return false;
    this->selected = indexAt (position, false) >= 0;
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

// Candles, the labels of the highest and the lowest price, and the marks that show a selection.
template <typename T> void CK_View<T>::paint (juce::Graphics& g)
{
    if (bars.empty() || ! this->scale.isValid())
        return;

    const bool hasOneColour = colourOverride != 0;       // a security laid over the chart
    const auto rising = this->colour (hasOneColour ? colourOverride : skin::kline::risingCandle);
    const auto falling = this->colour (hasOneColour ? colourOverride : skin::kline::fallingCandle);
    size_t barsPerCandle = 1;                            // bars closer than half a pixel share a candle
    while (barsPerCandle < bars.size() && static_cast<float> (barsPerCandle) * this->slots.getStep() <= 0.5f)
        ++barsPerCandle;

    for (size_t slot = 0; slot < bars.size(); slot += barsPerCandle)
    {
        const auto candle = mergeBars (slot, std::min (slot + barsPerCandle, bars.size()));
        if (candle.time == 0)                            // no bar is in these slots
            continue;
        g.setColour (candle.isFalling() ? falling : rising);
        drawCandle (g, candle, this->slots.getPixels (static_cast<int> (slot)));
    }

    if (! hasOneColour)
        drawExtremeLabels (g);
    if (this->selected)
        drawSelectionMarks (g);
}

// One candle for the bars in several slots, from the first open to the last close. In a slot without a bar, the time is 0.
template <typename T> _KLINEDATA CK_View<T>::mergeBars (size_t first, size_t end) const
{
    auto merged = bars[first];
    for (size_t i = first + 1; i < end; ++i)
    {
        const auto& bar = bars[i];
        if (bar.time == 0)
            continue;
        if (merged.time == 0)
            merged = bar;
        merged.close = bar.close;
        merged.closePoint = bar.closePoint;
        merged.highPoint.y = std::min (merged.highPoint.y, bar.highPoint.y);
        merged.lowPoint.y = std::max (merged.lowPoint.y, bar.lowPoint.y);
    }
    return merged;
}

// Names the highest and the lowest price on show, each beside its bar.
template <typename T> void CK_View<T>::drawExtremeLabels (juce::Graphics& g) const
{
    const _KLINEDATA *highest = nullptr, *lowest = nullptr;
    for (const auto& bar : bars)
    {
        if (bar.time == 0)                               // no bar in this slot
            continue;
        if (highest == nullptr || bar.highPoint.y < highest->highPoint.y)
            highest = &bar;
        if (lowest == nullptr || bar.lowPoint.y > lowest->lowPoint.y)
            lowest = &bar;
    }
    const bool hasPrices = this->series.getDecimal() >= 0;
    if (highest == nullptr || ! hasPrices)
        return;

    constexpr float lift = 0.6f * labelHeight;           // so that the lowest price stands beside the end of the wick, not below it
    g.setColour (this->colour (skin::kline::extremeText));
    drawPriceLabel (g, highest->high, { pixel (highest->highPoint.x), pixel (highest->highPoint.y) });
    drawPriceLabel (g, lowest->low, { pixel (lowest->lowPoint.x), pixel (lowest->lowPoint.y - lift) });
}

// Writes a price to the left of a place, with an arrow that points at the place. Without room there, the price stands to the right.
template <typename T> void CK_View<T>::drawPriceLabel (juce::Graphics& g, double price, juce::Point<int> place) const
{
    const auto font = makeYaHeiFont (labelHeight);
    const auto value = formatFixed (price, this->series.getDecimal());
    const int width = getTextWidth (font, "→"_s) + getTextWidth (font, value);
    auto text = value + "→"_s;
    int x = place.x - width;
    const int leftEdge = this->getArea().getX();
    if (x <= leftEdge)
    {
        constexpr int handleWidth = 10;                  // the handle that folds a part of the page may lie on the left edge
        text = "←"_s + value;
        x = std::max (place.x, leftEdge + handleWidth);
    }
    const int lowestTop = this->bounds.getBottom() - (int) labelHeight;
    g.setFont (font);
    drawText (g, text, x, std::min (place.y, lowestTop), width, (int) labelHeight, juce::Justification::centred, true);
}

// Small squares on every few candles show that the candles are selected.
template <typename T> void CK_View<T>::drawSelectionMarks (juce::Graphics& g) const
{
    g.setColour (this->colour (skin::kline::selectionMarks));
    for (size_t i = 0; i < bars.size(); i += (size_t) this->slots.getMarkDistance (barsBetweenMarks))
        if (bars[i].time != 0)
            g.fillRect (pixel (bars[i].highPoint.x) - markSize / 2, pixel (bars[i].openPoint.y) - markSize / 2, markSize, markSize);
}

template class CK_View<CK_Data>;
template class CK_View<CShapeOverlay_Data>;

// A dashed line, drawn as single rectangles: the toolkit's own dashes take a hundred times longer.
void drawGridLine (juce::Graphics& g, juce::Range<int> x, int y)
{
    constexpr int dash = 3, gap = 4;
    for (int left = x.getStart(); left < x.getEnd(); left += dash + gap)
        g.fillRect (left, y, std::min (dash, x.getEnd() - left), 1);
}
