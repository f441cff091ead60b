// Output lines in their styles.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "K_Chart/pane/Dashes.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
using namespace line_styles;

// STICK: a thin line from the bottom of the pane up to each value.
void paintSticks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const int bottom = canvas.area.getBottom();
    canvas.forEachBar ([&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, *line.data))
            if (const int y = (int) point->y; y < bottom)
                g.fillRect ((int) point->x, y, 1, bottom - y);
    });
}

// COLORSTICK: a thin line from 0 to each value, in one colour above 0 and another below, as for MACD.
void paintColourSticks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const float zeroY = canvas.getY (0);
    canvas.forEachBar ([&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, *line.data))
        {
            const bool isBelowZero = point->y > zeroY;
            g.setColour (getSkinColour (isBelowZero ? skin::kline::fall : skin::kline::rise));
            g.fillRect (std::floor (point->x), std::min (point->y, zeroY), 1.0f, std::abs (point->y - zeroY));
        }
    });
}

// A column of the volume, as wide as the candle above it. Filled or as a frame; a frame needs room for something inside.
void paintColumn (juce::Graphics& g, juce::Range<int> pixels, int top, int bottom, bool filled)
{
    const int height = std::max (bottom - top, 1);
    const bool hasRoomInside = height > 1 && pixels.getLength() >= 3;
    if (filled || ! hasRoomInside)
        g.fillRect (pixels.getStart(), top, pixels.getLength(), height);
    else
        g.drawRect (pixels.getStart(), top, pixels.getLength(), height);
}

// VOLSTICK: columns of volume or amount in the colours of the candles. What some shares trade after the close stands on top of them.
void paintVolumeColumns (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const auto& bars = canvas.data.getBars();
    const bool isAmount = canvas.data.isNamed ("AMOUNT");
    const bool showsAfterHours = bars.getSecurity().isSciTechInno() && (isAmount || canvas.data.isNamed ("VOL"));
    const int bottom = canvas.area.getBottom();

    canvas.forEachBar ([&] (int index)
    {
        const auto point = canvas.getPoint (index, *line.data);
        if (! point.has_value())
            return;
        const bool isFalling = bars.barDirection (index) < 0;
        const auto pixels = canvas.getPixels (index);
        const int top = (int) std::lround (point->y);
        g.setColour (getSkinColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        paintColumn (g, pixels, top, bottom, isFalling);

        const auto bar = showsAfterHours ? bars.getBar (index) : std::nullopt;
        if (! bar.has_value())
            return;
        const double afterHours = isAmount ? bar->afterHoursAmount : (double) bar->afterHoursVolume;
        if (afterHours > 0)
        {
            const int height = std::max (1, (int) std::lround (canvas.getY (0) - canvas.getY (afterHours)));
            g.setColour (getSkinColour (isFalling ? skin::kline::afterHoursFalling : skin::kline::afterHoursRising));
            paintColumn (g, pixels, top - height, top, isFalling);
        }
    });
}

// CROSSDOT, CIRCLEDOT, POINTDOT: a mark at each value. Crosses and circles are as wide as a candle, within limits.
void paintMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const bool isDot = line.style == dot;
    const float radius = isDot ? 1.0f : juce::jlimit (2.0f, 8.0f, canvas.slots.body / 2);
    const float penOutside = isDot ? 0.0f : getStroke (line) / 2;                // half of the pen's width lies beyond the radius
    juce::Path path;
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, *line.data);
        if (! point.has_value())
            return;
        const auto mark = juce::Rectangle<float> (2 * radius, 2 * radius).withCentre (*point);
        const auto box = canvas.moveIntoPane (mark.expanded (penOutside)).reduced (penOutside);
        if (line.style == cross)
        {
            path.addLineSegment ({ box.getTopLeft(), box.getBottomRight() }, getStroke (line));
            path.addLineSegment ({ box.getBottomLeft(), box.getTopRight() }, getStroke (line));
        }
        else
            path.addEllipse (box);
    });
    if (line.style == circle)
        g.strokePath (path, juce::PathStrokeType (getStroke (line)));
    else
        g.fillPath (path);
}

// Joins the values of neighbouring bars. A value whose neighbours have none is drawn as a dot.
void paintPlainLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    juce::Path path;                                     // a single one for all pieces is much faster
    std::optional<juce::Point<float>> formerPoint;
    bool isFormerPointInPath = false;
    const auto endPiece = [&]
    {
        if (formerPoint.has_value() && ! isFormerPointInPath)
            g.fillRect (juce::Rectangle<float> (3.0f, 3.0f).withCentre (*formerPoint));
        formerPoint.reset();
        isFormerPointInPath = false;
    };
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, *line.data);
        if (! point.has_value())
            return endPiece();
        if (formerPoint.has_value())
        {
            if (! isFormerPointInPath)
                path.startNewSubPath (*formerPoint);
            path.lineTo (*point);
            isFormerPointInPath = true;
        }
        formerPoint = point;
    });
    endPiece();
    strokeStyled (g, path, line.style, getStroke (line), { 2, 4 });
}

// Small squares along a line that the user has selected.
void paintSelectionMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    constexpr int usualDistance = 4;                     // in bars; more when there are many on show
    const int barsBetweenMarks = canvas.slots.getMarkDistance (usualDistance);
    juce::RectangleList<float> marks;
    for (int bar = canvas.first; bar <= canvas.last; bar += barsBetweenMarks)
        if (const auto point = canvas.getPoint (bar, *line.data))
            marks.addWithoutMerging (juce::Rectangle<float> (5.0f, 5.0f).withCentre (*point));
    g.setColour (getSkinColour (skin::kline::selectionMarks));
    g.fillRectList (marks);
}
}

// Draws a path in a line style of formulas: plain, dashed or dotted. dotAndGap: the lengths of a dot and of the gap behind it.
void strokeStyled (juce::Graphics& g, const juce::Path& path, int style, float thickness, std::initializer_list<float> dotAndGap)
{
    const juce::PathStrokeType stroke (thickness, juce::PathStrokeType::mitered, juce::PathStrokeType::butt);
    if (path.isEmpty())
        return;
    switch (style)
    {
        case dashes:        return strokeDashes (g, path, stroke, { 8, 4 });
        case dots:          return strokeDashes (g, path, stroke, dotAndGap);
        case dashesAndDots: return strokeDashes (g, path, stroke, { 2, 4, 8, 4 });
        default:            strokeLine (g, path, stroke);
    }
}

// Paints an output line of an indicator in the style that its formula gives it.
void paintLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    const bool isOnlyCalculated = line.thickness < 0;    // the formula hides it
    if (isOnlyCalculated)
        return;
    g.setColour (colour);
    switch (line.style)
    {
        case stick:        paintSticks (g, canvas, line); break;
        case colourStick:  paintColourSticks (g, canvas, line); break;
        case volumeColumn: paintVolumeColumns (g, canvas, line); break;
        case lineAndStick: paintPlainLine (g, canvas, line); paintSticks (g, canvas, line); break;
        case cross:
        case circle:
        case dot:          paintMarks (g, canvas, line); break;
        default:           paintPlainLine (g, canvas, line); break;
    }
    if (canvas.selected)
        paintSelectionMarks (g, canvas, line);
}
