// Straight lines, and lines fitted to the bars under them.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
Figure segment (const FigureInput& input) { return Figure (Line (input.at (0), input.lastPoint())); }

// An endless line through both points.
Figure straight (const FigureInput& input) { return Figure (extendToBounds ({ input.at (0), input.at (1) }, input.chart)); }

// A line with a filled triangle as its head. The tip is the second point.
Figure arrow (const FigureInput& input)
{
    constexpr float headSize = 10;
    const Line whole (input.at (0), input.at (1));
    const float length = whole.getLength();
    Figure figure (whole.withShortenedEnd (std::min (headSize, length)), Figure::Stroke::solid);
    if (length > 0)
    {
        const auto leftCorner = whole.getPointAlongLine (length - headSize, headSize / 2);
        const auto rightCorner = whole.getPointAlongLine (length - headSize, -headSize / 2);
        figure.addPath ({ whole.getEnd(), leftCorner, rightCorner }, Figure::Stroke::solid, Figure::Fill::lineColour);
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

// An endless line through the first two points, and a parallel on each side of it. The third point tells how far away they are.
Figure priceChannel (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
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

// The standard deviation of a value of the bars, for instance of their highest prices.
template <typename Function> float getStandardDeviation (const Bars& bars, Function getValue)
{
    const auto count = static_cast<double> (bars.size());
    double sum = 0, squares = 0;
    for (const auto& bar : bars)
        sum += getValue (bar);
    const double mean = sum / count;
    for (const auto& bar : bars)
        squares += juce::square (getValue (bar) - mean);
    return static_cast<float> (std::sqrt (squares / count));
}

enum class Side { above, below };

// A ray through both points, and its parallel through the highest or the lowest price between the two points.
Figure channel (const FigureInput& input, Side side)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendRay (line, input.chart));
    const auto bars = barsAlong (line, input.chart);
    if (bars.size() < 2)
        return figure;
    const auto outermost = side == Side::above ? findHighestBar (bars).highPoint : findLowestBar (bars).lowPoint;
    figure.addLine (extendRay (movedVerticallyTo (line, outermost), input.chart));
    return figure;
}

float getCentreX (const _KLINEDATA& bar) { return bar.highPoint.x; }             // closePoint stands at the right edge of its bar

struct RegressionLine
{
    double centreX = 0, centreY = 0, slope = 0;

    float getY (float x) const { return static_cast<float> (centreY + slope * (x - centreX)); }
};

// The regression line: the straight line that lies nearest to the closing prices on screen (least squares). It passes through their centre.
RegressionLine findRegressionLine (const Bars& bars)
{
    RegressionLine line;
    for (const auto& bar : bars)
        line.centreY += bar.closePoint.y / static_cast<double> (bars.size());
    const double firstX = getCentreX (bars.front()), lastX = getCentreX (bars.back());
    line.centreX = (firstX + lastX) / 2;

    double products = 0, squares = 0;
    for (const auto& bar : bars)
    {
        const double x = getCentreX (bar) - line.centreX;
        products += (bar.closePoint.y - line.centreY) * x;
        squares += juce::square (x);
    }
    if (squares > 0)
        line.slope = products / squares;
    return line;
}
}

// Moves both ends of a drawing onto the regression line of the bars between them: one end to the first bar, the other to the last.
void fitRegression (Points& points, const FigureChart& chart)
{
    const auto bars = barsAlong ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart);
    if (bars.size() < 2)
        return;

    const auto line = findRegressionLine (bars);
    const auto moveToBar = [&] (KeyPoint& point, const _KLINEDATA& bar)
    {
        point.x = getCentreX (bar);
        point.y = line.getY (point.x);
        point.time = bar.time;
        point.barsAhead = 0;
        point.price = chart.priceAt ({ point.x, point.y });
    };
    const bool isDrawnLeftwards = points[0].x > points[1].x;
    auto& left = points[isDrawnLeftwards ? 1 : 0];
    auto& right = points[isDrawnLeftwards ? 0 : 1];
    moveToBar (left, bars.front());
    moveToBar (right, bars.back());
}

// fitRegression() has moved both points onto the regression line of their bars, so this line joins them.
static Line getRegressionLine (const FigureInput& input) { return { input.at (0), input.lastPoint() }; }

// The regression line of the bars between both points. While the user places the points, solid vertical lines mark them.
Figure regression (const FigureInput& input)
{
    Figure figure (getRegressionLine (input));
    if (input.isBeingPlaced)
        for (const auto point : { input.at (0), input.at (1) })
            figure.addLine (verticalAt (point.x, input.chart), Figure::Stroke::solid);
    return figure;
}

// Two parallels of a line: one through the highest price of the bars between its ends, and one through their lowest price.
static std::vector<Line> findEdgesOfBand (const Line& line, const FigureChart& chart)
{
    const auto bars = barsAlong (line, chart);
    if (bars.empty())
        return {};
    return { movedVerticallyTo (line, findHighestBar (bars).highPoint), movedVerticallyTo (line, findLowestBar (bars).lowPoint) };
}

// The regression line of the bars between both points, a parallel through their highest price, and a parallel through their lowest price.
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

// The regression line between two parallels. All three go on to the edge of the chart as dashes.
Figure regressionChannel (const FigureInput& input)
{
    auto figure = regression (input);
    const auto edges = findEdgesOfBand (getRegressionLine (input), input.chart);
    for (const auto& edge : edges)
        figure.addLine (edge);
    addDashesBeyond (figure, getRegressionLine (input), input.chart);
    for (const auto& edge : edges)
        addDashesBeyond (figure, edge, input.chart);
    return figure;
}

// The regression line between two parallels: one standard deviation of the highs above it, and one of the lows below it.
Figure deviationChannel (const FigureInput& input)
{
    auto figure = regression (input);
    const auto regressionLine = getRegressionLine (input);
    const auto bars = barsAlong (regressionLine, input.chart);
    if (bars.size() < 2)
        return figure;

    const float deviationOfHighs = getStandardDeviation (bars, [] (const auto& bar) { return bar.highPoint.y; });
    const float deviationOfLows = getStandardDeviation (bars, [] (const auto& bar) { return bar.lowPoint.y; });
    for (const float shiftDown : { -deviationOfHighs, deviationOfLows })
        figure.addLine ({ regressionLine.getStart().translated (0, shiftDown), regressionLine.getEnd().translated (0, shiftDown) });
    return figure;
}

Figure risingChannel (const FigureInput& input) { return channel (input, Side::above); }
Figure fallingChannel (const FigureInput& input) { return channel (input, Side::below); }
}
