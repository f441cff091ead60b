// Straight lines, and lines fitted to the bars under them.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
Figure segment (const FigureInput& input) { return Figure (Line (input.at (0), input.lastPoint())); }

// An endless line through both points.
Figure straight (const FigureInput& input) { return Figure (extendToBounds ({ input.at (0), input.at (1) }, input.chart)); }

// Draws an arrow from the user's first point to his second one: a line with a filled triangle as its head.
Figure arrow (const FigureInput& input)
{
    constexpr float headSize = 10;
    const Line wholeArrow (input.at (0), input.at (1));
    const float length = wholeArrow.getLength();

    // The line ends where the head begins.
    Figure figure (wholeArrow.withShortenedEnd (std::min (headSize, length)), Figure::Stroke::solid);
    if (length > 0)
    {
        // The head has its tip at the end of the arrow, and a corner on each side of the line.
        const float startOfHead = length - headSize;
        const auto rightCorner = wholeArrow.getPointAlongLine (startOfHead, headSize / 2);
        const auto leftCorner = wholeArrow.getPointAlongLine (startOfHead, -headSize / 2);
        figure.addPath ({ wholeArrow.getEnd(), rightCorner, leftCorner }, Figure::Stroke::solid, Figure::Fill::lineColour);
    }
    return figure;
}

// From the first point through the second one to the edge of the chart.
Figure ray (const FigureInput& input) { return Figure (extendRay ({ input.at (0), input.at (1) }, input.chart)); }

// An endless line through the first two points, and its parallel through the third.
Figure parallel (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.numPoints() > 2)
        figure.addLine (extendToBounds (parallelThrough (line, input.at (2)), input.chart));
    return figure;
}

// Draws a channel, between whose edges a price moves: an endless line through the user's first two points, and a
// parallel on each side of it.
Figure priceChannel (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));

    // One parallel passes through his third point, and the other one is as far away on the opposite side.
    if (input.numPoints() > 2)
        for (const auto place : { input.at (2), mirror (input.at (2), line) })
            figure.addLine (extendToBounds (parallelThrough (line, place), input.chart));
    return figure;
}

Figure horizontal (const FigureInput& input) { return Figure (horizontalAt (input.lastPoint().y, input.chart)); }
Figure vertical (const FigureInput& input) { return Figure (verticalAt (input.lastPoint().x, input.chart)); }

// On screen, the highest bar has the smallest y.
const _KLINEDATA& findHighestBar (const Bars& bars) { return *std::ranges::min_element (bars, {}, [] (const auto& bar) { return bar.highPoint.y; }); }
const _KLINEDATA& findLowestBar (const Bars& bars) { return *std::ranges::max_element (bars, {}, [] (const auto& bar) { return bar.lowPoint.y; }); }

namespace
{
// Moves a line up or down until it meets a place. If the place is left or right of the line, the endless continuation
// of the line meets it.
Line movedVerticallyTo (const Line& line, Point place)
{
    // An upright line has no single height at the place, so the height of its start counts.
    const auto start = line.getStart(), way = line.getEnd() - start;
    const float yAtPlace = way.x != 0 ? start.y + (place.x - start.x) * way.y / way.x : start.y;
    const float shift = place.y - yAtPlace;
    return { start.translated (0, shift), line.getEnd().translated (0, shift) };
}

// Computes the standard deviation of a value of the bars: how far it usually is from its mean. Each bar on the chart
// shows the prices of a day or another period. The value is, for instance, how high on screen the highest price stands.
template <typename Function> float getStandardDeviation (const Bars& bars, Function getValue)
{
    const auto count = static_cast<double> (bars.size());
    double sum = 0, sumOfSquares = 0;
    for (const auto& bar : bars)
        sum += getValue (bar);
    const double mean = sum / count;
    for (const auto& bar : bars)
        sumOfSquares += juce::square (getValue (bar) - mean);
    return static_cast<float> (std::sqrt (sumOfSquares / count));
}

enum class Side { above, below };

// Draws a channel, between whose edges a price rises or falls. One edge is a ray through the user's two points. The
// other one is parallel to it, and passes through the highest or the lowest price between these points.
Figure channel (const FigureInput& input, Side side)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendRay (line, input.chart));

    // Each bar shows the prices of a day or another period. A single bar isn't enough for the other edge.
    const auto bars = barsAlong (line, input.chart);
    if (bars.size() < 2)
        return figure;
    const auto outermostPoint = side == Side::above ? findHighestBar (bars).highPoint : findLowestBar (bars).lowPoint;
    const auto otherEdge = movedVerticallyTo (line, outermostPoint);
    figure.addLine (extendRay (otherEdge, input.chart));
    return figure;
}

float getCentreX (const _KLINEDATA& bar) { return bar.highPoint.x; }             // closePoint stands at the right edge of its bar

struct RegressionLine
{
    double centreX = 0, centreY = 0, slope = 0;

    float getY (float x) const { return static_cast<float> (centreY + slope * (x - centreX)); }
};

// Finds the regression line: the straight line that lies nearest to the closing prices on screen (least squares). Each
// bar shows the prices of a day or another period, and the closing price is the last one of them.
RegressionLine findRegressionLine (const Bars& bars)
{
    // The line passes through the centre of all closing prices: their mean height, in the middle of the bars.
    RegressionLine line;
    for (const auto& bar : bars)
        line.centreY += bar.closePoint.y / static_cast<double> (bars.size());
    const double firstX = getCentreX (bars.front()), lastX = getCentreX (bars.back());
    line.centreX = (firstX + lastX) / 2;

    // Its slope follows from the distances of the closing prices from this centre.
    double sumOfProducts = 0, sumOfSquares = 0;
    for (const auto& bar : bars)
    {
        const double xFromCentre = getCentreX (bar) - line.centreX;
        sumOfProducts += (bar.closePoint.y - line.centreY) * xFromCentre;
        sumOfSquares += juce::square (xFromCentre);
    }

    // With a single bar, the line stays horizontal.
    if (sumOfSquares > 0)
        line.slope = sumOfProducts / sumOfSquares;
    return line;
}
}

// Moves the user's two points onto the regression line: the straight line that lies nearest to the closing (last)
// prices of the bars between them. Each bar shows the prices of a day or another period.
void fitRegression (Points& points, const FigureChart& chart)
{
    const auto bars = barsAlong ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart);
    if (bars.size() < 2)
        return;

    // A point also knows the time of its bar, and its price. barsAhead is only for points right of the newest bar.
    const auto line = findRegressionLine (bars);
    const auto moveToBar = [&] (KeyPoint& point, const _KLINEDATA& bar)
    {
        point.x = getCentreX (bar);
        point.y = line.getY (point.x);
        point.time = bar.time;
        point.barsAhead = 0;
        point.price = chart.priceAt ({ point.x, point.y });
    };

    // The bars run from left to right, but the user may have drawn from right to left.
    const bool isDrawnLeftwards = points[0].x > points[1].x;
    auto& left = points[isDrawnLeftwards ? 1 : 0];
    auto& right = points[isDrawnLeftwards ? 0 : 1];
    moveToBar (left, bars.front());
    moveToBar (right, bars.back());
}

// fitRegression() has moved both points onto the regression line of their bars, so this line joins them.
static Line getRegressionLine (const FigureInput& input) { return { input.at (0), input.lastPoint() }; }

// Draws the regression line between the user's two points: the straight line that lies nearest to the closing (last)
// prices there.
Figure regression (const FigureInput& input)
{
    Figure figure (getRegressionLine (input));

    // While he places the points, solid vertical lines mark them.
    if (input.isBeingPlaced)
        for (const auto point : { input.at (0), input.at (1) })
            figure.addLine (verticalAt (point.x, input.chart), Figure::Stroke::solid);
    return figure;
}

// Finds the edges of a band around a line on the chart. Both are parallel to the line: one passes through the highest
// price between the ends of the line, and one through the lowest.
static std::vector<Line> findEdgesOfBand (const Line& line, const FigureChart& chart)
{
    // Each bar shows the prices of a day or another period.
    const auto bars = barsAlong (line, chart);
    if (bars.empty())
        return {};
    const auto upperEdge = movedVerticallyTo (line, findHighestBar (bars).highPoint);
    const auto lowerEdge = movedVerticallyTo (line, findLowestBar (bars).lowPoint);
    return { upperEdge, lowerEdge };
}

// Draws the regression line between the user's two points: the straight line that lies nearest to the closing prices
// there. Two parallels make it a band: one passes through the highest price, and one through the lowest.
Figure regressionBand (const FigureInput& input)
{
    auto figure = regression (input);
    for (const auto& edge : findEdgesOfBand (getRegressionLine (input), input.chart))
        figure.addLine (edge);
    return figure;
}

static void addDashesBeyond (Figure& figure, const Line& line, const FigureChart& chart)
{
    if (line.getLength() > 0)
        figure.addLine ({ line.getEnd(), extendRay (line, chart).getEnd() }, Figure::Stroke::dashed);
}

// Draws the regression line between the user's two points: the straight line that lies nearest to the closing (last)
// prices there. Two parallels make it a channel: one passes through the highest price, and one through the lowest.
Figure regressionChannel (const FigureInput& input)
{
    auto figure = regression (input);
    const auto edges = findEdgesOfBand (getRegressionLine (input), input.chart);
    for (const auto& edge : edges)
        figure.addLine (edge);

    // All three lines go on to the edge of the chart as dashes.
    addDashesBeyond (figure, getRegressionLine (input), input.chart);
    for (const auto& edge : edges)
        addDashesBeyond (figure, edge, input.chart);
    return figure;
}

// Draws the regression line, the straight line that fits the prices between two points best, and a parallel on each
// side. The parallels are one standard deviation away, which shows how much the prices vary.
Figure deviationChannel (const FigureInput& input)
{
    // Each bar of the chart shows the prices of one period, such as a day. A single bar has no deviation.
    auto figure = regression (input);
    const auto regressionLine = getRegressionLine (input);
    const auto bars = barsAlong (regressionLine, input.chart);
    if (bars.size() < 2)
        return figure;

    // The upper parallel goes by the highest price of each bar, the lower one by the lowest price.
    const float deviationOfHighs = getStandardDeviation (bars, [] (const auto& bar) { return bar.highPoint.y; });
    const float deviationOfLows = getStandardDeviation (bars, [] (const auto& bar) { return bar.lowPoint.y; });
    for (const float shiftDown : { -deviationOfHighs, deviationOfLows })
        figure.addLine ({ regressionLine.getStart().translated (0, shiftDown), regressionLine.getEnd().translated (0, shiftDown) });
    return figure;
}

Figure risingChannel (const FigureInput& input) { return channel (input, Side::above); }
Figure fallingChannel (const FigureInput& input) { return channel (input, Side::below); }
}
