#include "minute/MinuteIndicatorView.h"

#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

MinuteIndicatorBaseView::MinuteIndicatorBaseView (const BasicXCoordinate& time, const BasicYCoodinate& value)
    : timeAxis (time), valueAxis (value)
{
    setInterceptsMouseClicks (false, false);
    setOpaque (true);
    cachePaintedContent (*this);                                 // the cross-hair passes over it
}

void MinuteIndicatorBaseView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    drawGrid (g);
    g.setColour (findColour (skin::minute::grid));
    g.drawRect (getLocalBounds());
    drawContent (g);                                     // the bar of 15:00 stands on the frame
}

void MinuteIndicatorBaseView::drawGrid (juce::Graphics& g)
{
    // Single rectangles: dashed lines, and lists of rectangles, take the toolkit many times as long.
    g.setColour (findColour (skin::minute::grid));
    const auto drawVertical = [&] (const AxisMark& mark)
    {
        for (int y = 0; y < getHeight(); y += 9)
            g.fillRect ((int) (mark.position - timeAxis.getLeftMargin()), y, 1, mark.dashed ? 4 : 9);
    };

    for (const auto& mark : valueAxis.getMarks())
        if (mark.drawLine)
            for (int x = 0; x < getWidth(); x += 7)
                g.fillRect (x, (int) mark.position, mark.dashed ? 3 : 7, 1);
    for (const auto& day : timeAxis.getDays())
    {
        if (day.drawLine)
            drawVertical (day);
        for (size_t i = 1; i + 1 < day.marks.size(); ++i)
            if (day.marks[i].drawLine || ! skipsUnflaggedTimeMarks())
                drawVertical (day.marks[i]);
    }
}

void drawCurve (juce::Graphics& g, const ScreenPoints& points, juce::Colour colour)
{
    juce::Path path;
    bool started = false;
    for (const auto& [x, y] : points)
    {
        if (y == noPoint)
            continue;
        if (std::exchange (started, true))
            path.lineTo ((float) x, (float) y);
        else
            path.startNewSubPath ((float) x, (float) y);
    }
    g.setColour (colour);
    if (const auto drawn = path.getBounds(); started && drawn.getWidth() == 0)
        g.fillRect (drawn.expanded (2));                 // the price of the auction, until 09:31
    g.strokePath (path, juce::PathStrokeType (1.0f));
}

void drawSticks (juce::Graphics& g, const QZFormulaLine& line, double zero, juce::Colour above, juce::Colour below)
{
    juce::RectangleList<float> up, down;
    for (size_t i = 0; i < line.points.size(); ++i)
    {
        const auto [x, y] = line.points[i];
        if (y == noPoint || line.values[i] == 0)
            continue;
        const auto top = (float) std::min (y, zero), bottom = (float) std::max (y, zero);
        (line.values[i] > 0 ? up : down).addWithoutMerging ({ (float) (int) x, top, 1.0f, bottom - top });
    }
    g.setColour (above);
    g.fillRectList (up);
    g.setColour (below);
    g.fillRectList (down);
}

void drawVolumeBars (juce::Graphics& g, const QZFormulaLine& line, int bottom, const std::function<int (size_t)>& colourIdOf,
                     const juce::Component& colours)
{
    std::map<int, juce::RectangleList<float>> bars;
    for (size_t i = 0; i < line.points.size(); ++i)
        if (const auto [x, y] = line.points[i]; y != noPoint && line.values[i] > 0 && y < bottom)
            bars[colourIdOf (i)].addWithoutMerging ({ (float) (int) x, (float) y, 1.0f, (float) (bottom - y) });
    for (const auto& [colourId, rectangles] : bars)
    {
        g.setColour (colours.findColour (colourId));
        g.fillRectList (rectangles);
    }
}

int getVolumeColourId (const QZFormulaLine& line, size_t index)
{
    const auto& prices = line.values2;
    return index > 0 && index < prices.size() && prices[index] < prices[index - 1] ? skin::minute::fall : skin::minute::rise;
}
