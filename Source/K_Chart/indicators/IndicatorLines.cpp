// Output lines in their styles.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "widgets/Dashes.h"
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
        const auto point = canvas.getPoint (bar, *line.data);
        if (point.has_value() && (int) point->y < bottom)
            g.fillRect ((int) point->x, (int) point->y, 1, bottom - (int) point->y);
    });
}

// COLORSTICK: a thin line from 0 to each value, as for MACD. Above 0 it has the colour of rising prices, below 0 that of falling prices.
void paintColourSticks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const float zeroY = canvas.getY (0);
    canvas.forEachBar ([&] (int bar)
    {
        const auto point = canvas.getPoint (bar, *line.data);
        if (! point.has_value())
            return;
        const bool isBelowZero = point->y > zeroY;
        g.setColour (getSkinColour (isBelowZero ? skin::kline::fall : skin::kline::rise));
        g.fillRect (std::floor (point->x), std::min (point->y, zeroY), 1.0f, std::abs (point->y - zeroY));
    });
}

// Paints a column, either filled or as an outline. A column that is too small for an outline is filled, too.
void paintColumn (juce::Graphics& g, juce::Range<int> pixels, int top, int bottom, bool isFilled)
{
    const juce::Rectangle<int> column (pixels.getStart(), top, pixels.getLength(), std::max (bottom - top, 1));
    const bool isTooSmallForOutline = column.getHeight() < 2 || column.getWidth() < 3;
    if (isFilled || isTooSmallForOutline)
        g.fillRect (column);
    else
        g.drawRect (column);
}

// Some shares can still be traded for a while after the exchange has closed. For each bar of the chart (a day,
// for instance), a column shows what was traded. This function adds the trades after the close as a piece on top of it.
void paintTradesAfterClose (juce::Graphics& g, const IndicatorCanvas& canvas, int indexOfBar, int topOfColumn)
{
    // The indicator AMOUNT shows how much money was paid, and VOL how many shares were traded.
    const auto bar = canvas.indicator.getBars().getBar (indexOfBar).value_or (v1::HisQuote());
    const double traded = canvas.indicator.isNamed ("AMOUNT") ? bar.afterHoursAmount : (double) bar.afterHoursVolume;
    const bool hasTrades = traded > 0;
    if (! hasTrades)
        return;

    // Even the smallest piece is one pixel high.
    const int height = std::max (1, (int) std::lround (canvas.getY (0) - canvas.getY (traded)));

    // Where the price fell, the piece is filled.
    const bool isFalling = canvas.isFalling (indexOfBar);
    g.setColour (getSkinColour (isFalling ? skin::kline::afterHoursFalling : skin::kline::afterHoursRising));
    paintColumn (g, canvas.getPixels (indexOfBar), topOfColumn - height, topOfColumn, isFalling);
}

// Draws how much was traded as a column for each bar of the chart. A bar stands for a day, a week or another period,
// and the look of its column tells whether the price rose or fell in that time.
void paintVolumeColumns (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    // Only shares of the market for science and technology are also traded after the close of the exchange.
    const bool isAmountOrVolume = canvas.indicator.isNamed ("AMOUNT") || canvas.indicator.isNamed ("VOL");
    const bool showsTradesAfterClose = isAmountOrVolume && canvas.indicator.getBars().getSecurity().isSciTechInno();

    canvas.forEachBar ([&] (int bar)
    {
        const auto pointOfValue = canvas.getPoint (bar, *line.data);
        if (! pointOfValue.has_value())
            return;

        // Where the price fell, the column is filled.
        const int top = (int) std::lround (pointOfValue->y);
        const bool isFalling = canvas.isFalling (bar);
        g.setColour (getSkinColour (isFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        paintColumn (g, canvas.getPixels (bar), top, canvas.area.getBottom(), isFalling);
        if (showsTradesAfterClose)
            paintTradesAfterClose (g, canvas, bar, top);
    });
}

void paintDots (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    juce::Path dots;
    canvas.forEachBar ([&] (int bar)
    {
        if (const auto point = canvas.getPoint (bar, *line.data))
            dots.addEllipse (canvas.moveIntoPane (juce::Rectangle<float> (2.0f, 2.0f).withCentre (*point)));
    });
    g.fillPath (dots);
}

// Moves a square inside the pane, together with the pen that draws along its edge.
juce::Rectangle<float> moveIntoPane (const IndicatorCanvas& canvas, juce::Rectangle<float> square, float penThickness)
{
    const auto squareWithPen = square.expanded (penThickness / 2);
    return canvas.moveIntoPane (squareWithPen).reduced (penThickness / 2);
}

// Makes a square around each value on show. The squares are about as wide as a candle.
std::vector<juce::Rectangle<float>> makeSquares (const IndicatorCanvas& canvas, const FormulaLine& line)
{
    constexpr float smallest = 4, largest = 16;
    const float widthOfCandle = canvas.slots.body, width = juce::jlimit (smallest, largest, widthOfCandle);
    std::vector<juce::Rectangle<float>> squares;
    canvas.forEachBar ([&] (int bar)
    {
        if (const auto centre = canvas.getPoint (bar, *line.data))
            squares.push_back (moveIntoPane (canvas, juce::Rectangle<float> (width, width).withCentre (*centre), getPenThickness (line)));
    });
    return squares;
}

void paintCircles (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    juce::Path circles;
    for (const auto& square : makeSquares (canvas, line))
        circles.addEllipse (square);
    g.strokePath (circles, juce::PathStrokeType (getPenThickness (line)));
}

void paintCrosses (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    juce::Path crosses;
    for (const auto& square : makeSquares (canvas, line))
    {
        crosses.addLineSegment ({ square.getTopLeft(), square.getBottomRight() }, getPenThickness (line));
        crosses.addLineSegment ({ square.getBottomLeft(), square.getTopRight() }, getPenThickness (line));
    }
    g.fillPath (crosses);
}

// Draws the values of an indicator as a line from bar to bar. A bar of the chart stands for a day, for instance.
// The line breaks at bars without a value. A single value between two such bars is drawn as a small square.
void paintPlainLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    // All pieces of the line are collected in one path, because drawing them at once is much faster.
    juce::Path allPieces;
    std::vector<juce::Point<float>> piece;
    const auto endPiece = [&]
    {
        if (piece.size() == 1)
            g.fillRect (juce::Rectangle<float> (3.0f, 3.0f).withCentre (piece.front()));

        // Adds nothing if there are fewer than two points.
        addLine (allPieces, piece);
        piece.clear();
    };

    canvas.forEachBar ([&] (int bar)
    {
        if (const auto pointOfValue = canvas.getPoint (bar, *line.data))
            piece.push_back (*pointOfValue);
        else
            endPiece();
    });
    endPiece();

    // If the formula asks for a dotted line, its dots are 2 pixels long, with gaps of 4 pixels.
    strokeStyled (g, allPieces, line.style, getPenThickness (line), { 2, 4 });
}

// Marks a line that the user has selected with small squares, 4 bars apart. When many bars are on show, the squares stand further apart.
void paintSelectionMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line)
{
    const int barsBetweenMarks = canvas.slots.getMarkDistance (4);
    juce::RectangleList<float> marks;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; bar += barsBetweenMarks)
        if (const auto point = canvas.getPoint (bar, *line.data))
            marks.addWithoutMerging (juce::Rectangle<float> (5.0f, 5.0f).withCentre (*point));
    g.setColour (getSkinColour (skin::kline::selectionMarks));
    g.fillRectList (marks);
}
}

// Adds a line through the points to the path. A single point adds nothing.
void addLine (juce::Path& path, const std::vector<juce::Point<float>>& points)
{
    if (points.size() < 2)
        return;
    path.startNewSubPath (points.front());
    for (size_t i = 1; i < points.size(); ++i)
        path.lineTo (points[i]);
}

// Draws a path in the line style that a formula asks for. Dashes, dots and the gaps behind them are given by their lengths in pixels.
void strokeStyled (juce::Graphics& g, const juce::Path& path, int style, float thickness, std::initializer_list<float> dotAndGap)
{
    if (path.isEmpty())
        return;
    const juce::PathStrokeType stroke (thickness, juce::PathStrokeType::mitered, juce::PathStrokeType::butt);
    switch (style)
    {
        case dashes:        strokeDashes (g, path, stroke, { 8, 4 }); break;
        case dots:          strokeDashes (g, path, stroke, dotAndGap); break;
        case dashesAndDots: strokeDashes (g, path, stroke, { 2, 4, 8, 4 }); break;
        default:            strokeLine (g, path, stroke); break;
    }
}

// Paints an output line of an indicator in the style that its formula gives it.
void paintLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    if (isHidden (line))
        return;
    g.setColour (colour);
    switch (line.style)
    {
        case stick:        paintSticks (g, canvas, line); break;
        case colourStick:  paintColourSticks (g, canvas, line); break;
        case volumeColumn: paintVolumeColumns (g, canvas, line); break;
        case lineAndStick: paintPlainLine (g, canvas, line); paintSticks (g, canvas, line); break;
        case dot:          paintDots (g, canvas, line); break;
        case cross:        paintCrosses (g, canvas, line); break;
        case circle:       paintCircles (g, canvas, line); break;
        default:           paintPlainLine (g, canvas, line); break;
    }
    if (canvas.isLineSelected)
        paintSelectionMarks (g, canvas, line);
}
