// Output lines in their styles.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "K_Chart/pane/Dashes.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
using namespace line_styles;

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

// From the zero line, in the colour of the sign.
void paintColourSticks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const float zero = canvas.getY (0);
    canvas.forEachBar ([&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, *line.data))
        {
            g.setColour (getSkinColour (point->y > zero ? skin::kline::fall : skin::kline::rise));
            g.fillRect (std::floor (point->x), std::min (point->y, zero), 1.0f, std::abs (point->y - zero));
        }
    });
}

void paintColumn (juce::Graphics& g, juce::Range<int> pixels, int top, int bottom, bool filled)
{
    const int height = std::max (bottom - top, 1);
    if (filled || height == 1 || pixels.getLength() < 3)
        g.fillRect (pixels.getStart(), top, pixels.getLength(), height);
    else
        g.drawRect (pixels.getStart(), top, pixels.getLength(), height);
}

// In the colour of the chart's bar, with what was traded after the close on top.
void paintVolumeColumns (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const auto& bars = canvas.data.getBars();
    const bool isAmount = canvas.data.isCalled ("AMOUNT");
    const bool withAfterHours = bars.getSecurity().isSciTechInno() && (isAmount || canvas.data.isCalled ("VOL"));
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

        const auto bar = withAfterHours ? bars.getBar (index) : std::nullopt;
        const double extra = ! bar.has_value() ? 0.0 : isAmount ? bar->afterHoursAmount : (double) bar->afterHoursVolume;
        if (extra > 0)
        {
            g.setColour (getSkinColour (isFalling ? skin::kline::lateVolumeFalling : skin::kline::lateVolumeRising));
            paintColumn (g, pixels, top - std::max (1, (int) std::lround (canvas.getY (0) - canvas.getY (extra))), top, isFalling);
        }
    });
}

void paintMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const float half = line.style == dot ? 1.0f : juce::jlimit (2.0f, 8.0f, canvas.slots.body / 2),
                rim = line.style == dot ? 0.0f : getStroke (line) / 2;
    juce::Path path;
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, *line.data);
        if (! point.has_value())
            return;
        const auto box = canvas.keepWhole (juce::Rectangle<float> (2 * half, 2 * half).withCentre (*point).expanded (rim)).reduced (rim);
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

// One path for the whole line; a value without neighbours is a dot, since it would not show otherwise.
void paintPlainLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    juce::Path path;
    std::optional<juce::Point<float>> former;
    bool joined = false;
    const auto finish = [&]
    {
        if (former.has_value() && ! joined)
            g.fillRect (juce::Rectangle<float> (3.0f, 3.0f).withCentre (*former));
        former.reset();
        joined = false;
    };
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, *line.data);
        if (! point.has_value())
            return finish();
        if (former.has_value())
        {
            if (! joined)
                path.startNewSubPath (*former);
            path.lineTo (*point);
            joined = true;
        }
        former = point;
    });
    finish();
    strokeStyled (g, path, line.style, getStroke (line), { 2, 4 });
}

void paintSelection (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const int every = canvas.slots.getMarkDistance (4);
    juce::RectangleList<float> marks;
    for (int bar = canvas.first; bar <= canvas.last; bar += every)
        if (const auto point = canvas.getPoint (bar, *line.data))
            marks.addWithoutMerging (juce::Rectangle<float> (5.0f, 5.0f).withCentre (*point));
    g.setColour (getSkinColour (skin::kline::selectionMarks));
    g.fillRectList (marks);
}
}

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

void paintLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    if (line.thickness < 0)                              // the line is only calculated, not drawn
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
        paintSelection (g, canvas, line);
}
