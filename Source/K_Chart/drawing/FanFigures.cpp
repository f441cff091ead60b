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

// Parallels stand 1, 2, 3 ... steps from a line, and -1, -2, -3 ... on its other side. Finds the lowest and the highest number on the chart.
std::pair<int, int> findParallelsOnChart (const Line& line, Point step, const FigureChart& chart)
{
    const Point start = line.getStart(), topLeft, topRight (chart.width, 0), bottomLeft (0, chart.height), bottomRight (chart.width, chart.height);
    // Of all points on the chart, a corner has the lowest number, and another one the highest.
    const auto stepsToCorners = { measureInSteps (start, topLeft, step), measureInSteps (start, topRight, step),
                                  measureInSteps (start, bottomLeft, step), measureInSteps (start, bottomRight, step) };
    return { static_cast<int> (std::ceil (std::min (stepsToCorners))), static_cast<int> (std::floor (std::max (stepsToCorners))) };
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

// Adds parallel rays at equal distances. Those that begin at b and c look as the user has chosen, and the others are dashed.
static void addParallelRays (Figure& figure, Point direction, Point b, Point c, const FigureChart& chart)
{
    const auto middle = (b + c) / 2.0f, middleToC = c - middle;
    for (const float factor : { -1.0f, 1.0f, -2.0f, -1.5f, -0.5f, 0.5f, 1.5f, 2.0f })
    {
        const auto start = middle + middleToC * factor;
        const bool beginsAtBOrC = std::abs (factor) == 1;
        figure.addLine (extendRay ({ start, start + direction }, chart), beginsAtBOrC ? Figure::Stroke::userStyle : Figure::Stroke::dashed);
    }
}

// A ray from the first point through the middle between the other two, with parallels on both sides. It looks like a fork.
Figure andrewsFork (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure (Line (a, b));                         // This line stays when the third point is there.
    if (input.numPoints() < 3)
        return figure;
    const auto c = input.at (2);
    figure.addLine ({ b, c });
    if (a == b || b == c)
        return figure;
    const auto middle = (b + c) / 2.0f;
    figure.addLine (extendRay ({ a, middle }, input.chart));
    addParallelRays (figure, middle - a, b, c, input.chart);
    figure.addLine ({ b, b + (b - middle) }, Figure::Stroke::dashed);                // lengthens the line from c to b by half
    figure.addLine ({ c, c + (c - middle) }, Figure::Stroke::dashed);                // lengthens the line from b to c by half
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

// An endless line through the first two points, and parallels all over the chart. The third point tells how far they are apart.
Figure fence (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.numPoints() > 2)
        addParallels (figure, line, input.at (2), input.chart);
    return figure;
}

// Fills the chart with diamonds. The user places the left or right corner of one diamond, and then its upper or lower corner.
Figure gannGrid (const FigureInput& input)
{
    const auto first = input.at (0), second = input.at (1), mirrored = mirrorAtHeight (first.y, second);  // mirrored: below if second is above
    const Line sideToSecond (first, second), sideToMirrored (first, mirrored);
    Figure figure (extendToBounds (sideToSecond, input.chart));
    if (! isSlanted (sideToSecond))
        return figure;
    addParallels (figure, sideToSecond, mirrored, input.chart);      // One of these is the opposite side, which begins at `mirrored`.
    figure.addLine (extendToBounds (sideToMirrored, input.chart));
    addParallels (figure, sideToMirrored, second, input.chart);      // One of these is the opposite side, which begins at `second`.
    return figure;
}
}
