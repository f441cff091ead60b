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

// Draws the grid, the frame and the indicator. The indicator comes last, as the bar of the last minute stands on the frame.
void MinuteIndicatorBaseView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    drawGrid (g);
    g.setColour (findColour (skin::minute::grid));
    g.drawRect (getLocalBounds());
    drawContent (g);
}

// Draws a line of the grid, which is given as a rectangle one pixel wide or one pixel high. Upright lines have longer dashes.
static void drawGridLine (juce::Graphics& g, juce::Rectangle<int> line, bool isDashed)
{
    const bool isUpright = line.getHeight() > line.getWidth();
    if (isDashed)
        drawDashes (g, line, /*dash*/ isUpright ? 4 : 3, /*gap*/ isUpright ? 5 : 4);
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

// Draws a line through all points that have a value, or a small square if there is only one.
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
    g.setColour (colour);
    const auto bounds = path.getBounds();
    const bool isSinglePoint = hasPoints && bounds.getWidth() == 0;
    if (isSinglePoint)
        g.fillRect (bounds.expanded (2));
    g.strokePath (path, juce::PathStrokeType (1.0f));
}

// A stick for each minute, from the zero line up or down to its value.
void drawSticks (juce::Graphics& g, const QZFormulaLine& line, double yOfZero, juce::Colour above, juce::Colour below)
{
    juce::RectangleList<float> sticksAbove, sticksBelow;
    for (size_t i = 0; i < line.points.size(); ++i)
    {
        const auto [x, y] = line.points[i];
        const double value = line.values[i];
        if (y == notDrawn || value == 0)
            continue;
        const auto left = (float) std::trunc (x), top = (float) std::min (y, yOfZero), bottom = (float) std::max (y, yOfZero);
        auto& sticks = value > 0 ? sticksAbove : sticksBelow;
        sticks.addWithoutMerging ({ left, top, 1.0f, bottom - top });
    }
    g.setColour (above);
    g.fillRectList (sticksAbove);
    g.setColour (below);
    g.fillRectList (sticksBelow);
}

// A bar for each minute, from the bottom of the pane up to its value. Bars of the same colour are drawn together, which is faster.
void drawVolumeBars (juce::Graphics& g, const QZFormulaLine& line, const std::function<int (size_t)>& colourIdOf, const juce::Component& pane)
{
    const auto bottom = (float) pane.getHeight();
    std::map<int, juce::RectangleList<float>> barsByColour;
    for (size_t minute = 0; minute < line.points.size(); ++minute)
    {
        const auto [x, y] = line.points[minute];
        const bool hasHeight = y != notDrawn && line.values[minute] > 0 && y < bottom;
        if (hasHeight)
            barsByColour[colourIdOf (minute)].addWithoutMerging ({ (float) std::trunc (x), (float) y, 1.0f, (float) (bottom - y) });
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
