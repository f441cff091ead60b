// Fans of rays from a corner, forks, and families of equally spaced lines.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
bool isSlanted (const Line& line) { return line.getStartX() != line.getEndX() && line.getStartY() != line.getEndY(); }

// Adds rays from the start of a diagonal. Each is steeper or flatter than the diagonal by one of the factors.
void addFan (Figure& figure, const Line& diagonal, std::initializer_list<float> slopeFactors, Figure::Stroke stroke, const FigureChart& chart)
{
    const auto corner = diagonal.getStart(), opposite = diagonal.getEnd();
    for (const float factor : slopeFactors)
        figure.addLine (extendRay ({ corner, { opposite.x, corner.y + factor * (opposite.y - corner.y) } }, chart), stroke);
}

Line moved (const Line& line, Point way) { return { line.getStart() + way, line.getEnd() + way }; }
Point getShortestWay (const Line& line, Point place) { return (place - mirror (place, line)) / 2.0f; }
Point mirrorAtHeight (float height, Point point) { return { point.x, 2 * height - point.y }; }
bool isShorterThanPixel (Point way) { return way.getDotProduct (way) < 1; }
float measureInSteps (Point from, Point to, Point step) { return (to - from).getDotProduct (step) / step.getDotProduct (step); }

// A line on the chart gets parallels at equal distances. They are numbered 1, 2, 3 ... on one side of the line, and -1,
// -2, -3 ... on the other. This finds the lowest and the highest number on the chart. `step` is the way from each
// parallel to the next one.
std::pair<int, int> findParallelsOnChart (const Line& line, Point step, const FigureChart& chart)
{
    const Point start = line.getStart(), topLeft, topRight (chart.width, 0), bottomLeft (0, chart.height), bottomRight (chart.width, chart.height);

    // Measure how many steps each corner of the chart is away from the line: 2.4, for instance, is between the
    // parallels 2 and 3. The rest of the chart lies between the lowest and the highest of these four numbers.
    const auto numbersOfCorners = { measureInSteps (start, topLeft, step), measureInSteps (start, topRight, step),
                                    measureInSteps (start, bottomLeft, step), measureInSteps (start, bottomRight, step) };
    const float lowest = std::min (numbersOfCorners), highest = std::max (numbersOfCorners);
    return { static_cast<int> (std::ceil (lowest)), static_cast<int> (std::floor (highest)) };
}

// Fills the chart with parallels of a line at equal distances. The parallel next to the line passes through a given point.
void addParallels (Figure& figure, const Line& line, Point point, const FigureChart& chart)
{
    const auto step = getShortestWay (line, point);
    if (isShorterThanPixel (step))
        return;
    const auto [first, last] = findParallelsOnChart (line, step, chart);
    const int roomForLines = 2000 - static_cast<int> (figure.pieces.size());
    for (int number = first; number <= std::min (last, first + roomForLines); ++number)
        if (number != 0)                                 // 0 is the line itself
            figure.addLine (extendToBounds (moved (line, step * static_cast<float> (number)), chart));
}
}

// A ray from the first point through the second, and a fan of steeper and flatter rays from the first point.
static Figure rayWithFan (const FigureInput& input, std::initializer_list<float> slopeFactors, Figure::Stroke strokeOfFan)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendRay (line, input.chart));
    if (isSlanted (line))
        addFan (figure, line, slopeFactors, strokeOfFan, input.chart);
    return figure;
}

Figure gannAngles (const FigureInput& input) { return rayWithFan (input, { 8, 4, 3, 2, 0.5f, 0.333f, 0.25f, 0.125f }, Figure::Stroke::dashed); }
Figure speedLines (const FigureInput& input) { return rayWithFan (input, { 0.382f, 0.5f, 0.618f }, Figure::Stroke::userStyle); }

// A box with rays along both diagonals. Around each of these stand dashed rays that are 4 times, twice, half and a quarter as steep.
Figure gannBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Line diagonal (a, b), otherDiagonal ({ a.x, b.y }, { b.x, a.y });
    Figure figure (extendRay (diagonal, input.chart));
    if (! isSlanted (diagonal))
        return figure;                                   // The box would have no width or no height.
    figure.addLine (extendRay (otherDiagonal, input.chart));
    figure.addPath ({ a, { b.x, a.y }, b, { a.x, b.y }, a });        // the box
    for (const auto& each : { diagonal, otherDiagonal })
        addFan (figure, each, { 4, 2, 0.5f, 0.25f }, Figure::Stroke::dashed, input.chart);
    return figure;
}

// Adds the eight prongs of a figure like a fork: parallel lines, four on each side of the middle between `b` and `c`.
// The two prongs that begin at `b` and `c` look as the user has chosen, and the others are dashed.
static void addProngs (Figure& figure, Point direction, Point b, Point c, const FigureChart& chart)
{
    // Counted from the middle, `b` stands at -1, and `c` at 1. The outermost prongs begin twice as far out.
    const auto middle = (b + c) / 2.0f, middleToC = c - middle;
    for (const float place : { -1.0f, 1.0f, -2.0f, -1.5f, -0.5f, 0.5f, 1.5f, 2.0f })
    {
        const auto start = middle + middleToC * place;
        const bool beginsAtBOrC = std::abs (place) == 1;
        figure.addLine (extendRay ({ start, start + direction }, chart), beginsAtBOrC ? Figure::Stroke::userStyle : Figure::Stroke::dashed);
    }
}

// Draws a figure like a fork on the chart, from three points that the user places. Its handle runs from the first point
// through the middle between the other two. Its eight prongs are parallels of the handle, four on each side.
Figure andrewsFork (const FigureInput& input)
{
    // Until the third point is placed, there is only a line between the first two. It stays afterwards.
    const auto a = input.at (0), b = input.at (1);
    Figure figure (Line (a, b));
    if (input.numPoints() < 3)
        return figure;

    // Two points in the same place make no fork.
    const auto c = input.at (2);
    figure.addLine ({ b, c });
    if (a == b || b == c)
        return figure;

    const auto middle = (b + c) / 2.0f;
    figure.addLine (extendRay ({ a, middle }, input.chart));
    addProngs (figure, middle - a, b, c, input.chart);

    // The outermost prongs begin beyond `b` and `c`, twice as far from the middle. Dashed lines lead there.
    figure.addLine ({ b, b + (b - middle) }, Figure::Stroke::dashed);
    figure.addLine ({ c, c + (c - middle) }, Figure::Stroke::dashed);
    return figure;
}

// An endless line through the first two points, its parallel through the third, and three more between them at each quarter.
Figure quarterChannels (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.numPoints() < 3)
        return figure;
    const auto wayToThird = getShortestWay (line, input.at (2));
    figure.addLine (extendToBounds (moved (line, wayToThird), input.chart));
    if (! wayToThird.isOrigin())
        for (const float part : { 0.25f, 0.5f, 0.75f })
            figure.addLine (extendToBounds (moved (line, wayToThird * part), input.chart));
    return figure;
}

// Draws an endless line, and parallels of the line all over the chart. The nearest one passes through a given point.
static void addLineAndParallels (Figure& figure, const Line& line, Point pointOnNearest, const FigureChart& chart)
{
    figure.addLine (extendToBounds (line, chart));
    addParallels (figure, line, pointOnNearest, chart);
}

// An endless line through the first two points, and parallels all over the chart. The third point tells how far they are apart.
Figure fence (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    if (input.numPoints() < 3)
        return Figure (extendToBounds (line, input.chart));
    Figure figure;
    addLineAndParallels (figure, line, input.at (2), input.chart);
    return figure;
}

// Fills the chart with a grid of diamonds. The user places the left or right corner of one diamond, and then its upper
// or lower corner.
Figure gannGrid (const FigureInput& input)
{
    // A diamond without width or height is only a line.
    const auto corner = input.at (0), nextCorner = input.at (1);
    const Line side (corner, nextCorner);
    if (! isSlanted (side))
        return Figure (extendToBounds (side, input.chart));

    // For example, the user has placed the left and the upper corner. Then otherNextCorner is the lower corner.
    const auto otherNextCorner = mirrorAtHeight (corner.y, nextCorner);

    // Draw the line from the left to the upper corner, and parallels. The nearest passes through the lower corner.
    Figure figure;
    addLineAndParallels (figure, side, otherNextCorner, input.chart);

    // Draw the line from the left to the lower corner, and parallels. The nearest passes through the upper corner.
    addLineAndParallels (figure, { corner, otherNextCorner }, nextCorner, input.chart);
    return figure;
}
}
