#include "minute/MinuteIndicatorView.h"

#include "widgets/Dashes.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

MinuteIndicatorBaseView::MinuteIndicatorBaseView (const BasicXCoordinate& time, const BasicYCoodinate& value)
    : timeAxis (time), valueAxis (value)
{
    setInterceptsMouseClicks (false, false);
    setOpaque (true);
    cachePaintedContent (*this);                         // a cross-hair that moves over the lines doesn't paint them anew
}

// Draws a part of the minute chart, which shows the prices of a day minute by minute: first the grid and the
// frame, then the lines or columns of the chart itself.
void MinuteIndicatorBaseView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    drawGrid (g);
    g.setColour (findColour (skin::minute::grid));
    g.drawRect (getLocalBounds());

    // This comes last, because a column at the last minute covers a part of the frame.
    drawContent (g);
}

// Draws a line of the grid behind a chart. The line is given as a rectangle that is one pixel wide or one pixel high.
static void drawGridLine (juce::Graphics& g, juce::Rectangle<int> line, bool isDashed)
{
    // Upright lines have longer dashes.
    const bool isUpright = line.getHeight() > line.getWidth();
    const int dash = isUpright ? 4 : 3, gap = isUpright ? 5 : 4;
    if (isDashed)
        drawDashes (g, line, dash, gap);
    else
        g.fillRect (line);
}

// Draws a grid line at each marked value and time.
void MinuteIndicatorBaseView::drawGrid (juce::Graphics& g)
{
    g.setColour (findColour (skin::minute::grid));
    for (const auto& value : valueAxis.getMarks())
        if (value.drawLine)
            drawGridLine (g, { 0, (int) value.position, getWidth(), 1 }, value.dashed);
    for (const auto& day : timeAxis.getDays())
    {
        if (day.drawLine)
            drawGridLine (g, { timeAxis.xInPane (day), 0, 1, getHeight() }, day.dashed);
        for (const auto& time : day.getMarksBetweenEnds())
            if (hasGridLine (time))
                drawGridLine (g, { timeAxis.xInPane (time), 0, 1, getHeight() }, time.dashed);
    }
}

// Draws a line of a chart through all of its points. Those without a value are left out.
void drawCurve (juce::Graphics& g, const ScreenPoints& points, juce::Colour colour)
{
    juce::Path path;
    bool hasPoints = false;
    for (const auto& [x, y] : points)
    {
        if (y == notDrawn)
            continue;
        if (hasPoints)
            path.lineTo ((float) x, (float) y);
        else
            path.startNewSubPath ((float) x, (float) y);
        hasPoints = true;
    }

    // A single point makes no line. It becomes a small square, so that it is visible.
    g.setColour (colour);
    const auto bounds = path.getBounds();
    const bool isSinglePoint = hasPoints && bounds.getWidth() == 0;
    if (isSinglePoint)
        g.fillRect (bounds.expanded (2));
    g.strokePath (path, juce::PathStrokeType (1.0f));
}

// Draws a stick for each minute, which reaches from the zero line up or down to the minute's value. Sticks above the
// line have another colour than those below it.
void drawSticks (juce::Graphics& g, const QZFormulaLine& line, double yOfZero, juce::Colour colourAbove, juce::Colour colourBelow)
{
    juce::RectangleList<float> sticksAbove, sticksBelow;
    for (size_t i = 0; i < line.points.size(); ++i)
    {
        const auto [x, y] = line.points[i];
        const double value = line.values[i];
        if (y == notDrawn || value == 0)
            continue;

        // A stick is one pixel wide. It begins at a whole pixel, as it would look blurred otherwise.
        const auto left = (float) std::trunc (x), top = (float) std::min (y, yOfZero), bottom = (float) std::max (y, yOfZero);
        auto& sticks = value > 0 ? sticksAbove : sticksBelow;
        sticks.addWithoutMerging ({ left, top, 1.0f, bottom - top });
    }
    g.setColour (colourAbove);
    g.fillRectList (sticksAbove);
    g.setColour (colourBelow);
    g.fillRectList (sticksBelow);
}

// Draws a bar for each minute, from the bottom of the pane up to the minute's value, such as the number of traded
// shares. `colourIdOf` tells the colour of a minute's bar.
void drawVolumeBars (juce::Graphics& g, const QZFormulaLine& line, const std::function<int (size_t)>& colourIdOf, const juce::Component& pane)
{
    // Collect the bars of each colour, since it is faster to draw them together.
    const auto bottom = (float) pane.getHeight();
    std::map<int, juce::RectangleList<float>> barsByColour;
    for (size_t minute = 0; minute < line.points.size(); ++minute)
    {
        const auto [x, y] = line.points[minute];
        const bool hasHeight = y != notDrawn && line.values[minute] > 0 && y < bottom;
        if (! hasHeight)
            continue;

        // A bar is one pixel wide. It begins at a whole pixel, as it would look blurred otherwise.
        const auto left = (float) std::trunc (x), top = (float) y, height = (float) (bottom - y);
        barsByColour[colourIdOf (minute)].addWithoutMerging ({ left, top, 1.0f, height });
    }
    for (const auto& [colourId, bars] : barsByColour)
    {
        g.setColour (pane.findColour (colourId));
        g.fillRectList (bars);
    }
}

// The colour of a minute's volume tells whether the price fell in that minute.
int getVolumeColourId (const QZFormulaLine& volumes, size_t minute)
{
    const auto& prices = volumes.values2;
    return minute > 0 && minute < prices.size() && prices[minute] < prices[minute - 1] ? skin::minute::fall : skin::minute::rise;
}
