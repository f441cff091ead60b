// Fans of rays from a corner, forks, and families of equally spaced lines.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
bool isSlanted (const Line& line) { return line.getStartX() != line.getEndX() && line.getStartY() != line.getEndY(); }

// Rays from the start of the diagonal. Their slopes are multiples of its own slope.
void addFan (Figure& figure, const Line& diagonal, std::initializer_list<float> slopes, Figure::Stroke stroke, const FigureChart& chart)
{
    const auto corner = diagonal.getStart(), opposite = diagonal.getEnd();
    for (const float slope : slopes)
        figure.addLine (extendRay ({ corner, { opposite.x, corner.y + slope * (opposite.y - corner.y) } }, chart), stroke);
}

// The shortest way from the endless line to a place, which is perpendicular to the line.
Point wayFromLine (const Line& line, Point place) { return (place - mirror (place, line)) / 2.0f; }

// Fills the chart with parallels on both sides of a line. spacing: the way from each of them to the next, perpendicular to the line.
void addParallels (Figure& figure, const Line& line, Point spacing, const FigureChart& chart)
{
    const float squaredSpacing = spacing.getDotProduct (spacing);
    if (squaredSpacing < 1)
        return;                                          // less than a pixel apart

    // How many parallels away from the line the corners of the chart lie. On one side of the line, the number is negative.
    float lowest = FLT_MAX, highest = -FLT_MAX;
    for (const auto& corner : { Point (0, 0), Point (chart.width, 0), Point (0, chart.height), Point (chart.width, chart.height) })
    {
        const float parallelsAway = (corner - line.getStart()).getDotProduct (spacing) / squaredSpacing;
        lowest = std::min (lowest, parallelsAway);
        highest = std::max (highest, parallelsAway);
    }

    constexpr int mostLines = 2000;                      // in the whole figure
    const int remaining = mostLines - static_cast<int> (figure.pieces.size());
    const int first = static_cast<int> (std::ceil (lowest)), last = std::min (static_cast<int> (std::floor (highest)), first + remaining);
    for (int number = first; number <= last; ++number)
    {
        const auto distance = spacing * static_cast<float> (number);
        if (number != 0)                                 // 0 is the line itself
            figure.addLine (extendToBounds ({ line.getStart() + distance, line.getEnd() + distance }, chart));
    }
}
}

// A ray from the first point through the second, and others from the first point whose slopes are multiples of its slope.
static Figure rayWithFan (const FigureInput& input, std::initializer_list<float> slopes, Figure::Stroke strokeOfFan)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendRay (line, input.chart));
    if (isSlanted (line))
        addFan (figure, line, slopes, strokeOfFan, input.chart);
    return figure;
}

Figure gannAngles (const FigureInput& input) { return rayWithFan (input, { 8, 4, 3, 2, 0.5f, 0.333f, 0.25f, 0.125f }, Figure::Stroke::dashed); }
Figure speedLines (const FigureInput& input) { return rayWithFan (input, { 0.382f, 0.5f, 0.618f }, Figure::Stroke::userStyle); }

// A box between two opposite corners. Its diagonals go on to the edge of the chart, each with a fan of dashed rays from its start.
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
    if (input.size() < 3)
        return figure;
    const auto c = input.at (2);
    figure.addLine ({ b, c });
    if (a == b || b == c)
        return figure;

    const auto middle = (b + c) / 2.0f, handle = middle - a;
    figure.addLine (extendRay ({ a, middle }, input.chart));

    const auto addTine = [&] (float distance, Figure::Stroke stroke)             // from the middle; B and C have the distance 1
    {
        const auto root = middle + (c - middle) * distance;
        figure.addLine (extendRay ({ root, root + handle }, input.chart), stroke);
    };
    for (const float distance : { -1.0f, 1.0f })
        addTine (distance, Figure::Stroke::userStyle);
    for (const float distance : { -2.0f, -1.5f, -0.5f, 0.5f, 1.5f, 2.0f })
        addTine (distance, Figure::Stroke::dashed);

    // The line through B and C goes on to the outermost tines.
    figure.addLine ({ b, b + (b - middle) }, Figure::Stroke::dashed);
    figure.addLine ({ c, c + (c - middle) }, Figure::Stroke::dashed);
    return figure;
}

// An endless line through the first two points, its parallel through the third, and three more between them at each quarter.
Figure quarterChannels (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.size() < 3)
        return figure;

    const auto wayToThird = wayFromLine (line, input.at (2));
    const auto addParallel = [&] (float part)
    {
        figure.addLine (extendToBounds ({ line.getStart() + wayToThird * part, line.getEnd() + wayToThird * part }, input.chart));
    };
    addParallel (1);
    if (wayToThird.isOrigin())
        return figure;                                   // the third point stands on the line: there is nothing to divide
    for (const float part : { 0.25f, 0.5f, 0.75f })
        addParallel (part);
    return figure;
}

// An endless line through the first two points, and parallels all over the chart. The third point tells how far they are apart.
Figure fence (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (extendToBounds (line, input.chart));
    if (input.size() > 2)
        addParallels (figure, line, wayFromLine (line, input.at (2)), input.chart);
    return figure;
}

// A grid of rhombs all over the chart. Its lines are parallel to the line through both points, and to the mirror image of that line,
// which falls as steeply as the line itself rises. Each side of a rhomb is as long as the way between the points.
Figure gannGrid (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Point mirroredB (b.x, 2 * a.y - b.y);
    const Line line (a, b), crossingLine (a, mirroredB);
    Figure figure (extendToBounds (line, input.chart));
    if (! isSlanted (line))
        return figure;
    addParallels (figure, line, wayFromLine (line, mirroredB), input.chart);
    figure.addLine (extendToBounds (crossingLine, input.chart));
    addParallels (figure, crossingLine, wayFromLine (crossingLine, b), input.chart);
    return figure;
}
}
