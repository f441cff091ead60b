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

// The shortest way from the endless line to a place, which is perpendicular to the line.
Point getPerpendicular (const Line& line, Point place) { return (place - mirror (place, line)) / 2.0f; }

// Fills the chart with parallels on both sides of a line. spacing: the way from each parallel to the next, perpendicular to the line.
void addParallels (Figure& figure, const Line& line, Point spacing, const FigureChart& chart)
{
    const float squaredSpacing = spacing.getDotProduct (spacing);
    const bool isLessThanAPixel = squaredSpacing < 1;
    if (isLessThanAPixel)
        return;

    // The parallels are numbered: the line itself is 0, and those on one side are negative. The corners of the chart tell which numbers cross it.
    const auto findNumberAt = [&] (float x, float y) { return (Point (x, y) - line.getStart()).getDotProduct (spacing) / squaredSpacing; };
    const auto [lowest, highest] = std::minmax ({ findNumberAt (0, 0), findNumberAt (chart.width, 0),
                                                  findNumberAt (0, chart.height), findNumberAt (chart.width, chart.height) });

    constexpr int mostLinesOfFigure = 2000;              // more would take long to paint
    const int mostParallels = mostLinesOfFigure - static_cast<int> (figure.pieces.size());
    const int first = static_cast<int> (std::ceil (lowest));
    const int last = std::min (static_cast<int> (std::floor (highest)), first + mostParallels);
    for (int number = first; number <= last; ++number)
    {
        const auto distance = spacing * static_cast<float> (number);
        if (number != 0)
            figure.addLine (extendToBounds ({ line.getStart() + distance, line.getEnd() + distance }, chart));
    }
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

// A box between two opposite corners. Its diagonals go on to the edge of the chart, each with a fan of steeper and flatter dashed rays.
Figure gannBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Line diagonal (a, b), otherDiagonal ({ a.x, b.y }, { b.x, a.y });
    Figure figure (extendRay (diagonal, input.chart));
    if (! isSlanted (diagonal))
        return figure;
    figure.addLine (extendRay (otherDiagonal, input.chart));
    figure.addPath ({ a, { b.x, a.y }, b, { a.x, b.y }, a });
    for (const auto& each : { diagonal, otherDiagonal })
        addFan (figure, each, { 4, 2, 0.5f, 0.25f }, Figure::Stroke::dashed, input.chart);
    return figure;
}

// Andrews' pitchfork. Its handle runs from point A through the middle between B and C. The tines are parallel to the handle and begin
// on the line through B and C.
Figure andrewsFork (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure (Line (a, b));
    if (input.numPoints() < 3)
        return figure;
    const auto c = input.at (2);
    figure.addLine ({ b, c });
    if (a == b || b == c)
        return figure;

    const auto middle = (b + c) / 2.0f, handle = middle - a, fromMiddleToC = c - middle;
    figure.addLine (extendRay ({ a, middle }, input.chart));

    const auto addTine = [&] (float distance, Figure::Stroke stroke)             // distance from the handle: 1 at C, -1 at B
    {
        const auto root = middle + fromMiddleToC * distance;
        figure.addLine (extendRay ({ root, root + handle }, input.chart), stroke);
    };
    for (const float distance : { -1.0f, 1.0f })
        addTine (distance, Figure::Stroke::userStyle);
    for (const float distance : { -2.0f, -1.5f, -0.5f, 0.5f, 1.5f, 2.0f })
        addTine (distance, Figure::Stroke::dashed);

    // The line through B and C goes on to the outermost tines.
    figure.addLine ({ b, b + (b - middle) }, Figure::Stroke::dashed);
    figure.addLine ({ c, c + fromMiddleToC }, Figure::Stroke::dashed);
    return figure;
}

// An endless line through the first two points, its parallel through the third, and three more between them at each quarter.
Figure quarterChannels (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.numPoints() < 3)
        return figure;

    const auto wayToThird = getPerpendicular (line, input.at (2));
    const auto addParallel = [&] (float part)
    {
        figure.addLine (extendToBounds ({ line.getStart() + wayToThird * part, line.getEnd() + wayToThird * part }, input.chart));
    };
    addParallel (1);
    const bool hasRoomBetween = ! wayToThird.isOrigin();
    if (hasRoomBetween)
        for (const float part : { 0.25f, 0.5f, 0.75f })
            addParallel (part);
    return figure;
}

// An endless line through the first two points, and parallels all over the chart. The third point tells how far they are apart.
Figure fence (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.numPoints() > 2)
        addParallels (figure, line, getPerpendicular (line, input.at (2)), input.chart);
    return figure;
}

// A grid of rhombs all over the chart. One side of a rhomb is the line between both points, the next side is its upside-down mirror image.
Figure gannGrid (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Point mirroredB (b.x, 2 * a.y - b.y);
    const Line line (a, b), mirroredLine (a, mirroredB);
    Figure figure (extendToBounds (line, input.chart));
    if (! isSlanted (line))
        return figure;
    addParallels (figure, line, getPerpendicular (line, mirroredB), input.chart);
    figure.addLine (extendToBounds (mirroredLine, input.chart));
    addParallels (figure, mirroredLine, getPerpendicular (mirroredLine, b), input.chart);
    return figure;
}
}
