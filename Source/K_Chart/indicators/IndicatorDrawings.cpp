// What the drawing functions of the formula language ask for. The comment above each painter names the arguments of its function.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "QZ_Common/Text.h"
#include "constants/Tables.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/LargePictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int iconSheetPicture = 3;                      // all icons side by side, each as wide as it is high

using Canvas = IndicatorCanvas;
using Painter = void (*) (juce::Graphics&, const Canvas&, const FormulaDraw&);

// Draws a path with the pen of a drawing function: plain, dashed or dotted. Its dots are larger than those of an indicator's lines.
void strokeDrawing (juce::Graphics& g, const juce::Path& path, const FormulaDraw& draw)
{
    strokeStyled (g, path, draw.style, getStroke (draw), { 3, 5 });
}

juce::Path joinPoints (const std::vector<juce::Point<float>>& points)
{
    juce::Path path;
    if (! points.empty())
        path.startNewSubPath (points.front());
    for (size_t i = 1; i < points.size(); ++i)
        path.lineTo (points[i]);
    return path;
}

// The top left corner of an icon beside a price. ALIGN1 to ALIGN5 of a formula arrive as -1 to -5; 0 is an icon without ALIGN.
juce::Point<float> placeIcon (juce::Point<float> price, int align, float size, juce::Rectangle<float> pane)
{
    const float centredX = price.x - size / 2;
    switch (align)
    {
        case 0:  return { centredX, price.y - size / 2 };
        case -1: return { centredX, price.y - size };                            // above the price
        case -2: return price;                                                   // to the right, below the price
        case -3: return { price.x, pane.getCentreY() - size / 2 };               // in the middle of the pane
        case -4: return { price.x, pane.getY() };                                // at its top
        case -5: return { price.x, pane.getBottom() - size };                    // at its bottom
        default: return { centredX, price.y };                                   // below the price
    }
}

// DRAWICON (condition, price, number of the icon)
void paintIcons (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto allIcons = getEmbeddedImage (iconSheetPicture);
    const int size = allIcons.getHeight(), number = (int) draw.numbers[0];
    const bool exists = number >= 1 && number * size <= allIcons.getWidth();
    if (! exists)
        return;
    const auto icon = cutPicture (allIcons, { (number - 1) * size, 0, size, size });
    const auto& prices = draw.series[1];
    g.setOpacity (1.0f);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        if (const auto price = canvas.getPoint (bar, prices))
        {
            const auto place = placeIcon (*price, draw.style, (float) size, canvas.area.toFloat());
            const auto box = canvas.moveIntoPane (icon.getBounds().toFloat().withPosition (place));
            g.drawImageAt (icon, juce::roundToInt (box.getX()), juce::roundToInt (box.getY()));
        }
    });
}

// The two points on show that DRAWLINE joins, or fewer if there aren't two. A start condition marks its bar at the start price, an
// end condition at the end price. Bars that meet the end condition count only after one that met the start condition.
std::vector<juce::Point<float>> findLineEnds (const Canvas& canvas, const FormulaDraw& draw)
{
    const auto& startCondition = draw.series[0], &startPrices = draw.series[1], &endCondition = draw.series[2], &endPrices = draw.series[3];
    std::vector<juce::Point<float>> points;
    bool wasStartMet = false;
    for (int bar = 0; bar <= canvas.last && points.size() < 2; ++bar)
    {
        const bool isStart = Canvas::isTrue (startCondition, bar);
        const bool isEnd = wasStartMet && Canvas::isTrue (endCondition, bar);
        wasStartMet = wasStartMet || isStart;
        const bool isOnShow = bar >= canvas.first;
        if (! isOnShow || (! isStart && ! isEnd))
            continue;
        if (const auto point = canvas.getPoint (bar, isEnd ? endPrices : startPrices))
            points.push_back (*point);
    }
    return points;
}

// DRAWLINE (start condition, start price, end condition, end price, whether the line goes on beyond its end)
void paintConnection (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    auto ends = findLineEnds (canvas, draw);
    if (ends.size() < 2)
        return;

    const bool goesOnBeyondEnd = draw.numbers[0] != 0.0;
    if (goesOnBeyondEnd)
    {
        const auto area = canvas.area.toFloat();
        const float diagonal = std::floor (std::hypot (area.getWidth(), area.getHeight()));
        ends[1] = juce::Line<float> (ends[0], ends[1]).getPointAlongLine (diagonal);
    }
    strokeDrawing (g, joinPoints (ends), draw);
}

// POLYLINE (condition, price) joins the bars that meet the condition, also the nearest ones to the left and right of those on show.
void paintPolyline (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto& condition = draw.series[0], &prices = draw.series[1];
    int firstBar = canvas.first - 1, lastBar = canvas.last + 1;
    while (firstBar >= 0 && ! Canvas::isTrue (condition, firstBar))
        --firstBar;
    while (lastBar < condition.size && ! Canvas::isTrue (condition, lastBar))
        ++lastBar;

    std::vector<juce::Point<float>> points;
    for (int bar = firstBar; bar <= lastBar; ++bar)
        if (Canvas::isTrue (condition, bar))
            if (const auto point = canvas.getPoint (bar, prices))
                points.push_back (*point);
    strokeDrawing (g, joinPoints (points), draw);
}

// PARTLINE (condition, price) draws a line to each bar that meets the condition, from the bar before it.
void paintParts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto& condition = draw.series[0], &prices = draw.series[1];
    juce::Path path;
    std::optional<juce::Point<float>> formerPoint;
    bool isFormerPointInPath = false;
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, prices);
        const bool isJoined = formerPoint.has_value() && point.has_value() && Canvas::isTrue (condition, bar);
        if (isJoined)
        {
            if (! isFormerPointInPath)
                path.startNewSubPath (*formerPoint);
            path.lineTo (*point);
        }
        isFormerPointInPath = isJoined;
        formerPoint = point;
    });
    strokeDrawing (g, path, draw);
}

// The width that STICKLINE is given for a bar, in tenths of a candle's width. Without a width, or with -1, it is that of a candle.
double getStickWidth (const CDataArray& widths, int bar)
{
    constexpr double likeCandle = -1.0, candleWidth = 10.0, widest = 1.0e5;
    const double given = widths.getValue (bar);
    return given == likeCandle || given <= invalidValue ? candleWidth : std::min (given, widest);          // NOLINT: exactly -1
}

// STICKLINE (condition, price, other price, width, whether it is hollow) draws a stick between two prices of a bar.
void paintSticksBetweenPrices (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto from = canvas.getPoint (bar, draw.series[1]), to = canvas.getPoint (bar, draw.series[2]);
        if (! from.has_value() || ! to.has_value())
            return;

        const float top = std::min (from->y, to->y), height = std::abs (from->y - to->y);
        const double width = getStickWidth (draw.series[3], bar);
        const bool isThinLine = width <= 1.0;
        if (isThinLine)
            return g.fillRect (std::floor (from->x), top, 1.0f, height);

        // Between equal prices the stick is a level line, as thick as the formula says.
        const int leastHeight = height < 0.05f ? juce::roundToInt (getStroke (draw)) : 1;
        const auto candle = canvas.getPixels (bar);
        const int pixelWidth = std::max (1, juce::roundToInt (candle.getLength() * width / 10.0));
        const juce::Rectangle<int> stick (candle.getStart() + (candle.getLength() - pixelWidth) / 2, juce::roundToInt (top) - leastHeight / 2,
                                          pixelWidth, std::max (leastHeight, juce::roundToInt (height)));
        const bool isFilled = draw.numbers[0] < 1.0, isTooLowForFrame = stick.getHeight() == leastHeight;
        if (isFilled || isTooLowForFrame)
            return g.fillRect (stick);

        {
            juce::Graphics::ScopedSaveState state (g);
            g.setColour (getSkinColour (skin::window::background));              // a hollow stick hides what lies behind
            g.fillRect (stick);
        }
        g.drawRect (stick);
    });
}

// DRAWTEXT (condition, price, text)
void paintTexts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (draw.text);
    const auto& prices = draw.series[1];
    const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
    g.setFont (font);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        if (const auto price = canvas.getPoint (bar, prices))
            drawText (g, text, canvas.moveIntoPane (box.withCentre (*price)), juce::Justification::centredBottom, true);
    });
}

// DRAWNUMBER (condition, price, number, decimals) writes the number above the price.
void paintNumbers (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    const auto font = makeYaHeiFont (18.0f);
    const auto& prices = draw.series[1], &numbers = draw.series[2];
    const int decimals = (int) draw.numbers[0];
    g.setFont (font);
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto price = canvas.getPoint (bar, prices);
        const double number = numbers.getValue (bar);
        const bool hasNumber = std::abs (number) < DBL_MAX;
        if (! price.has_value() || ! hasNumber)
            return;
        const auto text = formatFixed (number, decimals);
        const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
        drawText (g, text, canvas.moveIntoPane (box.withCentre (*price).withBottomY (price->y)), juce::Justification::centred, true);
    });
}

// VERTLINE (condition) draws a line from the top of the pane to its bottom.
void paintVerticals (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    juce::Path path;
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const float x = std::floor (canvas.getX (bar)) + 0.5f;                   // the middle of a pixel, so that the line is sharp
        path.startNewSubPath (x, (float) canvas.area.getY());
        path.lineTo (x, (float) canvas.area.getBottom());
    });
    strokeDrawing (g, path, draw);
}

struct PricePair { juce::Point<float> first, second; };

// Where the two prices of a bar stand between which FILLRGN and DRAWBAND fill an area. None: one of the prices is missing.
std::optional<PricePair> getPricePair (const Canvas& canvas, const FormulaDraw& draw, int bar)
{
    const auto first = canvas.getPoint (bar, draw.series[1]), second = canvas.getPoint (bar, draw.series[2]);
    if (! first.has_value() || ! second.has_value())
        return {};
    return PricePair { *first, *second };
}

// Moves both prices by so many pixels to the right.
PricePair moveSideways (const PricePair& pair, float distance)
{
    return { pair.first.translated (distance, 0), pair.second.translated (distance, 0) };
}

// Neighbouring bars that meet a drawing's condition, all with both prices.
struct MarkedBars
{
    std::optional<PricePair> before;                     // the prices of the bar before them
    std::vector<PricePair> pairs;
};

// The groups of neighbouring bars on show over which FILLRGN or DRAWBAND fills an area.
std::vector<MarkedBars> findMarkedBars (const Canvas& canvas, const FormulaDraw& draw)
{
    std::vector<MarkedBars> groups;
    std::optional<PricePair> formerPair;
    bool isFormerMarked = false;
    canvas.forEachBar ([&] (int bar)
    {
        const auto pair = getPricePair (canvas, draw, bar);
        const bool isMarked = pair.has_value() && Canvas::isTrue (draw.series[0], bar);
        if (isMarked && ! isFormerMarked)
            groups.push_back ({ formerPair, {} });
        if (isMarked)
            groups.back().pairs.push_back (*pair);
        formerPair = pair;
        isFormerMarked = isMarked;
    });
    return groups;
}

// Fills the area between two lines. Its outline runs along the first prices to the right, and back along the second prices.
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

// FILLRGN (condition, price, other price) fills the area between the prices. It begins one bar earlier, so that neighbouring areas touch.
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

// DRAWBAND (condition, price, other price) fills the area between the prices, over the whole width of the first and the last bar.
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

// KLINE (open, high, low, close) draws candles of a formula's own prices, each in the colour of the chart's candle at that bar.
void paintCandles (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    canvas.forEachMarked (draw, [&] (int bar)
    {
        std::array<float, 4> places {};
        for (size_t i = 0; i < places.size(); ++i)
        {
            const auto point = canvas.getPoint (bar, draw.series[i]);
            if (! point.has_value())
                return;
            places[i] = std::round (point->y);
        }
        const auto [open, high, low, close] = places;
        const bool isFalling = canvas.data.getBars().barDirection (bar) < 0;
        const auto pixels = canvas.getPixels (bar);
        const float top = std::min (open, close), bottom = std::max (open, close), middle = (float) (pixels.getStart() + pixels.getLength() / 2);
        g.setColour (getSkinColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        g.fillRect (middle, high, 1.0f, top - high);
        g.fillRect (middle, bottom, 1.0f, low - bottom);
        const juce::Rectangle<float> body ((float) pixels.getStart(), top, (float) pixels.getLength(), std::max (bottom - top, 1.0f));
        if (canvas.styles.isOutlined (isFalling) && body.getHeight() > 1 && body.getWidth() > 2)
            g.drawRect (body);
        else
            g.fillRect (body);
    });
}

// A colour that a formula gives as the number 0xRRGGBB.
juce::Colour getGroundColour (double number)
{
    return juce::Colour (0xff000000 | ((uint32_t) std::max (0.0, number) & 0xffffff)).withAlpha (0.5f);
}

// DRAWGBK (condition, colour, other colour, direction) fills the background if the first bar on show meets the condition.
void paintGround (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    if (! Canvas::isTrue (draw.series[0], canvas.first))
        return;
    const auto& firstColours = draw.series[1];           // one for each bar, unless the formula gives a single number
    const double firstColour = firstColours.isValid() ? firstColours.getValue (canvas.first) : draw.numbers[0];
    const bool changesDownwards = draw.numbers[2] != 0.0;
    const auto area = canvas.area.toFloat();
    g.setGradientFill ({ getGroundColour (firstColour), area.getTopLeft(),
                         getGroundColour (draw.numbers[1]), changesDownwards ? area.getBottomLeft() : area.getTopRight(), false });
    g.fillRect (canvas.area);
}

// How many pixels it is to the end of a thousandth of the length. The thousandths are numbered from 0.
int measureThousandths (double number, int length)
{
    const double limited = std::clamp (number, -1000.0, 2000.0);                 // far outside the pane, all places are alike
    return (int) ((limited + 1) * length / 1000);
}

// PLANELINEEX (condition, left, right, height) draws a level line across the pane if the first bar on show meets the condition.
void paintPlaneLine (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    if (! Canvas::isTrue (draw.series[0], canvas.first))
        return;
    const auto area = canvas.area;
    const int from = area.getX() + measureThousandths (draw.series[1].getValue (canvas.first), area.getWidth());
    const int to = area.getX() + measureThousandths (draw.series[2].getValue (canvas.first), area.getWidth());
    const int y = area.getBottom() - measureThousandths (draw.numbers[0], area.getHeight());
    g.fillRect ((float) std::min (from, to), (float) y - std::floor (draw.thickness / 2), (float) std::abs (to - from), draw.thickness);
}

// DRAWSL (condition, price, slope, number of bars, direction) draws sloping lines. Without a number of bars they cross the pane.
void paintSlopes (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& draw)
{
    enum { rightOnly = 0, leftOnly = 1, bothWays = 2 };
    const int direction = (int) draw.numbers[0];
    const auto& prices = draw.series[1], &slopes = draw.series[2], &lengths = draw.series[3];
    const float barStep = canvas.slots.getStep();
    juce::Path path;
    canvas.forEachMarked (draw, [&] (int bar)
    {
        const auto start = canvas.getPoint (bar, prices);
        const double price = prices.getValue (bar), slope = slopes.getValue (bar);
        if (! start.has_value() || slope <= invalidValue)
            return;
        const double givenLength = lengths.getValue (bar);
        const float length = givenLength > 0 ? (float) givenLength : (float) canvas.area.getWidth() / barStep;
        const auto addLineTo = [&] (float barsToTheRight)
        {
            path.startNewSubPath (*start);
            path.lineTo (start->x + barsToTheRight * barStep, canvas.getY (price + barsToTheRight * slope));
        };
        if (direction == leftOnly || direction == bothWays)
            addLineTo (-length);
        if (direction != leftOnly)
            addLineTo (length);
    });
    strokeDrawing (g, path, draw);
}

struct DrawingKind { int drawCode; Painter paint; bool standsAtPrices = true, isDrawnWithPen = false; };

constexpr DrawingKind drawingKinds[] {
    { draw_codes::icons, paintIcons },                               { draw_codes::connection, paintConnection, true, true },
    { draw_codes::polyline, paintPolyline, true, true },             { draw_codes::sticks, paintSticksBetweenPrices },
    { draw_codes::texts, paintTexts },                               { draw_codes::numbers, paintNumbers },
    { draw_codes::verticalLines, paintVerticals, false, true },      { draw_codes::partLines, paintParts, true, true },
    { draw_codes::region, paintRegion },                             { draw_codes::candles, paintCandles },
    { draw_codes::background, paintGround, false },                  { draw_codes::slopes, paintSlopes, true, true },
    { draw_codes::planeLine, paintPlaneLine, false, true },          { draw_codes::dottedRegion, paintRegion },
    { draw_codes::band, paintBand }
};
}

// Paints what one drawing function of an indicator's formula asks for, such as DRAWICON or STICKLINE.
void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& draw, juce::Colour colour)
{
    const auto* kind = findRow (drawingKinds, &DrawingKind::drawCode, draw.drawCode);
    if (kind == nullptr)                                 // the chart doesn't show it
        return;
    const bool hasNoPlace = kind->standsAtPrices && ! canvas.hasRange();
    const bool isPenOff = kind->isDrawnWithPen && draw.thickness < 0;            // the formula hides the line
    if (hasNoPlace || isPenOff)
        return;
    g.setColour (colour);
    kind->paint (g, canvas, draw);
}
