#include "K_Chart/pane/ChartView.h"

#include "K_Chart/pane/Overlay.h"
#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14;
constexpr int markSize = 4, markEvery = 3;               // the size in pixels, the distance in bars

int pixel (float position) { return static_cast<int> (std::lround (position)); }
}

template <typename T> _KLINEDATA CK_View<T>::layOut (const v1::HisQuote& bar, int slot) const
{
    const float centre = this->slots.getCentre (slot), half = this->slots.body / 2;
    const auto at = [&] (float x, double price) { return juce::Point<float> (x, this->scale.getY (price)); };
    return { bar.open, bar.high, bar.low, bar.close, bar.previousClose, bar.time,
             at (centre - half, bar.open), at (centre, bar.high), at (centre, bar.low), at (centre + half, bar.close) };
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

template <typename T> int CK_View<T>::indexAt (juce::Point<float> position, bool clamp) const
{
    const int slot = this->slots.getSlot (position.x), count = static_cast<int> (bars.size());
    if (slot >= count || count == 0)
        return -1;
    if (clamp)
        return std::max (slot, 0);
    if (slot < 0)
        return -1;
    const auto& bar = bars[static_cast<size_t> (slot)];
    const bool inside = bar.time != 0 && position.x <= bar.closePoint.x && position.y >= bar.highPoint.y && position.y <= bar.lowPoint.y;
    return inside ? slot : -1;
}

template <typename T> bool CK_View<T>::hitTest (juce::Point<float> position)
{
    if (position.x < -1 || position.y < -1)
        return false;
    this->selected = indexAt (position, false) >= 0;
    return this->selected;
}

template <typename T> void CK_View<T>::drawCandle (juce::Graphics& g, const _KLINEDATA& bar, juce::Range<int> pixels) const
{
    const int x = pixels.getStart(), width = pixels.getLength(), middle = x + width / 2;
    const int open = pixel (bar.openPoint.y), close = pixel (bar.closePoint.y), high = pixel (bar.highPoint.y), low = pixel (bar.lowPoint.y);
    const int top = std::min (open, close), bottom = std::max (open, close);

    if (width == 1)
        return g.fillRect (x, high, 1, std::max (low - high, 1));
    if (bottom - top < 1)
        g.fillRect (x, top, width, 1);
    else if (styles.isOutlined (bar.isFalling()))
        g.drawRect (x, top, width, bottom - top + 1);
    else
        g.fillRect (x, top, width, bottom - top + 1);
    if (high < top)
        g.fillRect (middle, high, 1, top - high);
    if (low > bottom)
        g.fillRect (middle, bottom + 1, 1, low - bottom);
}

template <typename T> void CK_View<T>::paint (juce::Graphics& g)
{
    if (bars.empty() || ! this->scale.isValid())
        return;

    const auto rising = this->colour (colourOverride != 0 ? colourOverride : skin::kline::risingCandle);
    const auto falling = this->colour (colourOverride != 0 ? colourOverride : skin::kline::fallingCandle);
    const float step = this->slots.getStep();
    for (size_t i = 0; i < bars.size();)
    {
        // Bars closer than half a pixel are drawn as one, from the highest to the lowest price of them.
        auto bar = bars[i];
        const int slot = static_cast<int> (i);
        for (++i; i < bars.size() && static_cast<float> (static_cast<int> (i) - slot) * step <= 0.5f; ++i)
        {
            const auto& next = bars[i];
            if (next.time == 0)
                continue;
            if (bar.time == 0)
                bar = next;
            bar.close = next.close;
            bar.closePoint = next.closePoint;
            bar.highPoint.y = std::min (bar.highPoint.y, next.highPoint.y);
            bar.lowPoint.y = std::max (bar.lowPoint.y, next.lowPoint.y);
        }
        if (bar.time == 0)
            continue;
        g.setColour (bar.isFalling() ? falling : rising);
        drawCandle (g, bar, this->slots.getPixels (slot));
    }

    if (colourOverride == 0)
        drawExtremeLabels (g);
    if (this->selected)
        drawSelectionMarks (g);
}

template <typename T> void CK_View<T>::drawExtremeLabels (juce::Graphics& g) const
{
    const _KLINEDATA *highest = nullptr, *lowest = nullptr;
    for (const auto& bar : bars)
    {
        if (bar.time == 0)
            continue;
        if (highest == nullptr || bar.highPoint.y < highest->highPoint.y)
            highest = &bar;
        if (lowest == nullptr || bar.lowPoint.y > lowest->lowPoint.y)
            lowest = &bar;
    }
    if (highest == nullptr || this->series.getDecimal() < 0)
        return;

    const auto font = makeYaHeiFont (labelHeight);
    g.setFont (font);
    g.setColour (this->colour (skin::kline::extremeText));
    const auto drawLabel = [&] (juce::Point<float> place, double price, float shift)
    {
        const auto value = formatFixed (price, this->series.getDecimal());
        const int width = getTextWidth (font, "→"_s) + getTextWidth (font, value);
        constexpr int handleWidth = 10;                      // the handle that folds a page's parts may lie on the left edge
        const int x = pixel (place.x), lowestTop = this->bounds.getBottom() - (int) labelHeight;
        const int y = std::min (pixel (place.y - shift * labelHeight), lowestTop);           // low charts have no room below
        const int left = this->getArea().getX();
        const bool right = x - width <= left;
        drawText (g, right ? "←"_s + value : value + "→"_s, right ? std::max (x, left + handleWidth) : x - width, y,
                  width, (int) labelHeight, juce::Justification::centred, true);
    };
    drawLabel (highest->highPoint, highest->high, 0);
    drawLabel (lowest->lowPoint, lowest->low, 0.6f);
}

template <typename T> void CK_View<T>::drawSelectionMarks (juce::Graphics& g) const
{
    g.setColour (this->colour (skin::kline::selectionMarks));
    for (size_t i = 0; i < bars.size(); i += (size_t) this->slots.getMarkDistance (markEvery))
        if (bars[i].time != 0)
            g.fillRect (pixel (bars[i].highPoint.x) - markSize / 2, pixel (bars[i].openPoint.y) - markSize / 2, markSize, markSize);
}

template class CK_View<CK_Data>;
template class CK_View<CShapeOverlay_Data>;

void drawGridLine (juce::Graphics& g, juce::Range<int> x, int y)
{
    constexpr int dash = 3, gap = 4;                     // single rectangles: a dashed line takes a hundred times longer
    for (int left = x.getStart(); left < x.getEnd(); left += dash + gap)
        g.fillRect (left, y, std::min (dash, x.getEnd() - left), 1);
}
