// What the drawing functions of the formula language ask for. `series` and `numbers` are their arguments, each in order.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/LargePictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int iconSheet = 3;

using Canvas = IndicatorCanvas;
using Painter = void (*) (juce::Graphics&, const Canvas&, const FormulaDraw&);

juce::Point<float> below (juce::Point<float> point, float y) { return { point.x, y }; }

// Dots are larger than those of output lines.
void strokeDrawing (juce::Graphics& g, const juce::Path& path, const FormulaDraw& draw)
{
    strokeStyled (g, path, draw.style, getStroke (draw), { 3, 5 });
}

// ALIGN arrives as its negative. Without one the icon stands in the middle of its bar: beside the bar, it would seem to
// belong to a later one when many are on show.
juce::Point<float> placeIcon (juce::Point<float> point, int align, float size, juce::Rectangle<float> area)
{
    switch (align)
    {
        case 0:  return point.translated (-size / 2, -size / 2);
        case -1: return point.translated (-size / 2, -size);
        case -2: return point;
        case -3: return below (point, area.getCentreY() - size / 2);
        case -4: return below (point, area.getY());
        case -5: return below (point, area.getBottom() - size);
        default: return point.translated (-size / 2, 0);
    }
}

void paintIcons (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto sheet = getEmbeddedImage (iconSheet);
    const int size = sheet.getHeight(), number = (int) draw.numbers[0];
    if (number < 1 || number * size > sheet.getWidth())
        return;
    const auto icon = cutPicture (sheet, { (number - 1) * size, 0, size, size });
    g.setOpacity (1.0f);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, draw.series[1]))
        {
            const auto place = placeIcon (*point, draw.style, (float) size, canvas.area.toFloat());
            const auto box = canvas.keepWhole (icon.getBounds().toFloat().withPosition (place));
            g.drawImageAt (icon, juce::roundToInt (box.getX()), juce::roundToInt (box.getY()));
        }
    });
}

// DRAWLINE joins the first two marked bars on show. The second condition marks bars only once the first one has been met.
void paintConnection (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    std::optional<juce::Point<float>> start, end;
    bool started = false;
    for (int bar = 0; bar <= canvas.last && ! end.has_value(); ++bar)
    {
        const bool isStart = Canvas::isTrue (draw.series[0], bar), isEnd = started && Canvas::isTrue (draw.series[2], bar);
        started = started || isStart;
        if (bar < canvas.first || (! isStart && ! isEnd))
            continue;
        (start.has_value() ? end : start) = canvas.getPoint (bar, draw.series[isEnd ? 3 : 1]);
    }
    if (! start.has_value() || ! end.has_value())
        return;

    juce::Line<float> line (*start, *end);
    if (draw.numbers[0] != 0.0)                          // the line goes on beyond its end
    {
        const auto area = canvas.area.toFloat();
        line = { *start, line.getPointAlongLine (std::floor (std::hypot (area.getWidth(), area.getHeight()))) };
    }
    juce::Path path;
    path.startNewSubPath (line.getStart());
    path.lineTo (line.getEnd());
    strokeDrawing (g, path, draw);
}

// POLYLINE joins the marked bars, also with the nearest ones beside the range on show.
void paintPolyline (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto findMarked = [&] (int bar, int step)
    {
        while (bar >= 0 && bar < draw.series[0].size && ! Canvas::isTrue (draw.series[0], bar))
            bar += step;
        return bar;
    };
    juce::Path path;
    bool begun = false;                                  // a path with a start alone calls itself empty
    const int end = findMarked (canvas.last + 1, 1);
    for (int bar = findMarked (canvas.first - 1, -1); bar <= end; ++bar)
    {
        const auto point = Canvas::isTrue (draw.series[0], bar) ? canvas.getPoint (bar, draw.series[1]) : std::nullopt;
        if (! point.has_value())
            continue;
        if (std::exchange (begun, true))
            path.lineTo (*point);
        else
            path.startNewSubPath (*point);
    }
    strokeDrawing (g, path, draw);
}

// PARTLINE leads to each marked bar from the bar before it.
void paintParts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    juce::Path path;
    std::optional<juce::Point<float>> former;
    bool open = false;
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, draw.series[1]);
        if (former.has_value() && point.has_value() && Canvas::isTrue (draw.series[0], bar))
        {
            if (! open)
                path.startNewSubPath (*former);
            path.lineTo (*point);
            open = true;
        }
        else
            open = false;
        former = point;
    });
    strokeDrawing (g, path, draw);
}

void paintBars (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto from = canvas.getPoint (bar, draw.series[1]), to = canvas.getPoint (bar, draw.series[2]);
        if (! from.has_value() || ! to.has_value())
            return;

        const double given = draw.series[3].getValue (bar),                      // in tenths of a candle's width
                     width = given == -1.0 || given <= invalidValue ? 10.0 : std::min (given, 1.0e5);      // NOLINT: a marker
        const float top = std::min (from->y, to->y), height = std::abs (from->y - to->y);
        if (width <= 1.0)
            return g.fillRect (std::floor (from->x), top, 1.0f, height);

        const auto pixels = canvas.getPixels (bar);
        const int wide = std::max (1, juce::roundToInt (pixels.getLength() * width / 10.0));
        const int thick = height < 0.05f ? juce::roundToInt (getStroke (draw)) : 1;          // a bar between equal prices is a line
        const juce::Rectangle<int> box (pixels.getStart() + (pixels.getLength() - wide) / 2, juce::roundToInt (top) - thick / 2,
                                        wide, std::max (thick, juce::roundToInt (height)));
        const bool isFilled = draw.numbers[0] < 1.0, isLine = box.getHeight() == thick;
        if (isFilled || isLine)
            return g.fillRect (box);
        {
            juce::Graphics::ScopedSaveState state (g);
            g.setColour (getSkinColour (skin::window::background));
            g.fillRect (box);
        }
        g.drawRect (box);
    });
}

void paintTexts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (draw.text);
    const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
    g.setFont (font);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, draw.series[1]))
            drawText (g, text, canvas.keepWhole (box.withCentre (*point)), juce::Justification::centredBottom, true);
    });
}

void paintNumbers (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto font = makeYaHeiFont (18.0f);
    g.setFont (font);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto point = canvas.getPoint (bar, draw.series[1]);
        const double number = draw.series[2].getValue (bar);
        if (! point.has_value() || ! (std::abs (number) < DBL_MAX))
            return;
        const auto text = formatFixed (number, (int) draw.numbers[0]);
        const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
        drawText (g, text, canvas.keepWhole (box.withCentre (*point).withBottomY (point->y)), juce::Justification::centred, true);
    });
}

void paintVerticals (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    juce::Path path;
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const float x = std::floor (canvas.getX (bar)) + 0.5f;
        path.startNewSubPath (x, (float) canvas.area.getY());
        path.lineTo (x, (float) canvas.area.getBottom());
    });
    strokeDrawing (g, path, draw);
}

// Where the two prices of a bar stand, between which an area is filled.
struct PricePair { juce::Point<float> first, second; };

std::optional<PricePair> getPricePair (const Canvas& canvas, const FormulaDraw& draw, int bar)
{
    const auto first = canvas.getPoint (bar, draw.series[1]), second = canvas.getPoint (bar, draw.series[2]);
    if (! first.has_value() || ! second.has_value())
        return {};
    return PricePair { *first, *second };
}

PricePair moveSideways (const PricePair& pair, float distance)
{
    return { pair.first.translated (distance, 0), pair.second.translated (distance, 0) };
}

// Marked bars side by side, all with both prices.
struct MarkedBars
{
    std::optional<PricePair> before;                     // of the bar before them
    std::vector<PricePair> pairs;
};

std::vector<MarkedBars> findMarkedBars (const Canvas& canvas, const FormulaDraw& draw)
{
    std::vector<MarkedBars> groups;
    std::optional<PricePair> former;
    bool isFormerMarked = false;
    canvas.forEachBar ([&] (int bar)
    {
        const auto pair = getPricePair (canvas, draw, bar);
        const bool isMarked = pair.has_value() && Canvas::isTrue (draw.series[0], bar);
        if (isMarked && ! isFormerMarked)
            groups.push_back ({ former, {} });
        if (isMarked)
            groups.back().pairs.push_back (*pair);
        former = pair;
        isFormerMarked = isMarked;
    });
    return groups;
}

// Along the first prices to the right, and back along the second ones.
void fillBetween (juce::Graphics& g, const std::vector<PricePair>& pairs)
{
    if (pairs.size() < 2)
        return;
    juce::Path outline;
    outline.startNewSubPath (pairs.front().first);
    for (const auto& pair : pairs)
        outline.lineTo (pair.first);
    for (auto pair = pairs.rbegin(); pair != pairs.rend(); ++pair)
        outline.lineTo (pair->second);
    outline.closeSubPath();
    g.fillPath (outline);
}

// FILLRGN fills the area between two prices over the marked bars. It begins at the bar before them, so that neighbours of
// different colours touch.
void paintRegion (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    for (const auto& marked : findMarkedBars (canvas, draw))
    {
        auto pairs = marked.pairs;
        if (marked.before.has_value())
            pairs.insert (pairs.begin(), *marked.before);
        fillBetween (g, pairs);
    }
}

// DRAWBAND fills the area between two prices over the marked bars, and half a slot beside them.
void paintBand (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const float halfSlot = canvas.slots.getStep() / 2;
    for (const auto& marked : findMarkedBars (canvas, draw))
    {
        auto pairs = marked.pairs;
        pairs.insert (pairs.begin(), moveSideways (marked.pairs.front(), -halfSlot));
        pairs.push_back (moveSideways (marked.pairs.back(), halfSlot));
        fillBetween (g, pairs);
    }
}

// In the colour of the chart's bar.
void paintCandles (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    canvas.forEachMarked (draw, [&] (int bar)
    {
        std::array<float, 4> y {};                       // open, high, low, close
        for (size_t i = 0; i < y.size(); ++i)
        {
            const auto point = canvas.getPoint (bar, draw.series[i]);
            if (! point.has_value())
                return;
            y[i] = std::round (point->y);
        }
        const bool isFalling = canvas.data.getBars().barDirection (bar) < 0;
        const auto pixels = canvas.getPixels (bar);
        const float top = std::min (y[0], y[3]), bottom = std::max (y[0], y[3]), middle = (float) (pixels.getStart() + pixels.getLength() / 2);
        g.setColour (getSkinColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        g.fillRect (middle, y[1], 1.0f, top - y[1]);
        g.fillRect (middle, bottom, 1.0f, y[2] - bottom);
        const juce::Rectangle<float> body ((float) pixels.getStart(), top, (float) pixels.getLength(), std::max (bottom - top, 1.0f));
        if (canvas.styles.isOutlined (isFalling) && body.getHeight() > 1 && body.getWidth() > 2)
            g.drawRect (body);
        else
            g.fillRect (body);
    });
}

void paintGround (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    if (! Canvas::isTrue (draw.series[0], canvas.first))
        return;
    // Colours are 0xRRGGBB. The first may have come as a series.
    const double first = draw.series[1].isValid() ? draw.series[1].getValue (canvas.first) : draw.numbers[0];
    const auto colour = [] (double number) { return juce::Colour (0xff000000 | ((uint32_t) std::max (0.0, number) & 0xffffff)).withAlpha (0.5f); };
    const auto area = canvas.area.toFloat();
    const bool downwards = draw.numbers[2] != 0.0;
    g.setGradientFill ({ colour (first), area.getTopLeft(), colour (draw.numbers[1]), downwards ? area.getBottomLeft() : area.getTopRight(), false });
    g.fillRect (canvas.area);
}

// Places in thousandths of the area, whatever its bars and values. Far outside it, all places are alike.
void paintPlaneLine (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    if (! Canvas::isTrue (draw.series[0], canvas.first))
        return;
    const auto place = [] (double thousandths, int length) { return (int) ((std::clamp (thousandths, -1000.0, 2000.0) + 1) * length / 1000); };
    const auto area = canvas.area;
    const int from = area.getX() + place (draw.series[1].getValue (canvas.first), area.getWidth());
    const int to = area.getX() + place (draw.series[2].getValue (canvas.first), area.getWidth());
    const int y = area.getBottom() - place (draw.numbers[0], area.getHeight());
    g.fillRect ((float) std::min (from, to), (float) y - std::floor (draw.thickness / 2), (float) std::abs (to - from), draw.thickness);
}

void paintSlopes (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    enum { leftOnly = 1, bothWays = 2 };
    const int direction = (int) draw.numbers[0];
    juce::Path path;
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto start = canvas.getPoint (bar, draw.series[1]);
        const double price = draw.series[1].getValue (bar), slope = draw.series[2].getValue (bar);
        if (! start.has_value() || slope <= invalidValue)
            return;
        const double given = draw.series[3].getValue (bar);
        const float bars = given > 0 ? (float) given : (float) canvas.area.getWidth() / canvas.slots.getStep();
        const auto add = [&] (float way)
        {
            path.startNewSubPath (*start);
            path.lineTo (start->x + way * bars * canvas.slots.getStep(), canvas.getY (price + way * bars * slope));
        };
        if (direction == leftOnly || direction == bothWays)
            add (-1);
        if (direction != leftOnly)
            add (1);
    });
    strokeDrawing (g, path, draw);
}

enum Needs { range = 1, thickness = 2 };                 // thickness: a negative one hides what is drawn with a pen

struct Entry { int drawCode; Painter paint; int needs; };

constexpr Entry painters[] {
    { 1, paintIcons, range }, { 2, paintConnection, range | thickness }, { 3, paintPolyline, range | thickness }, { 4, paintBars, range },
    { 5, paintTexts, range }, { 12, paintNumbers, range }, { 13, paintVerticals, thickness }, { 14, paintParts, range | thickness },
    { 15, paintRegion, range }, { 19, paintCandles, range }, { 20, paintGround, 0 }, { 22, paintSlopes, range | thickness },
    { 27, paintPlaneLine, thickness }, { 28, paintRegion, range }, { 29, paintBand, range }
};
}

void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& draw, juce::Colour colour)
{
    for (const auto& entry : painters)
        if (entry.drawCode == draw.drawCode && (canvas.hasRange() || (entry.needs & range) == 0)
            && (draw.thickness >= 0 || (entry.needs & thickness) == 0))
        {
            g.setColour (colour);
            entry.paint (g, canvas, draw);
        }
}
