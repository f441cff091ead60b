// Fans of rays from a corner, forks, and families of equally spaced lines.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
bool isSlanted (const Line& line) { return line.getStartX() != line.getEndX() && line.getStartY() != line.getEndY(); }

void addFan (Figure& figure, const Line& diagonal, std::initializer_list<float> slopes, Figure::Stroke stroke, const FigureChart& chart)
{
    const auto corner = diagonal.getStart(), opposite = diagonal.getEnd();
    for (const float slope : slopes)
        figure.add (extendRay ({ corner, { opposite.x, corner.y + slope * (opposite.y - corner.y) } }, chart), stroke);
}

// Parallels at every multiple of `by` that cross the chart. Its corners tell the first and the last of them.
void addParallels (Figure& figure, const Line& line, Point by, const FigureChart& chart)
{
    constexpr int most = 2000;                           // lines in the whole figure
    const float spacing = by.getDotProduct (by);
    if (spacing < 1)
        return;
    float lowest = FLT_MAX, highest = -FLT_MAX;
    for (const auto& corner : { Point (0, 0), Point (chart.width, 0), Point (0, chart.height), Point (chart.width, chart.height) })
    {
        const float steps = (corner - line.getStart()).getDotProduct (by) / spacing;
        lowest = std::min (lowest, steps);
        highest = std::max (highest, steps);
    }
    const int first = static_cast<int> (std::ceil (lowest)), remaining = most - static_cast<int> (figure.pieces.size());
    const int last = std::min (static_cast<int> (std::floor (highest)), first + remaining);
    for (int step = first; step <= last; ++step)
        if (step != 0)
        {
            const auto moved = by * static_cast<float> (step);
            figure.add (extendToBounds ({ line.getStart() + moved, line.getEnd() + moved }, chart));
        }
}

Point distanceFrom (const Line& line, Point place) { return (place - mirror (place, line)) / 2.0f; }
}

Figure gannAngles (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendRay (line, input.chart));
    if (isSlanted (line))
        addFan (figure, line, { 8, 4, 3, 2, 0.5f, 0.333f, 0.25f, 0.125f }, Figure::Stroke::dashed, input.chart);
    return figure;
}

Figure speedLines (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendRay (line, input.chart));
    if (isSlanted (line))
        addFan (figure, line, { 0.382f, 0.5f, 0.618f }, Figure::Stroke::styled, input.chart);
    return figure;
}

Figure gannBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Line line (a, b), other ({ a.x, b.y }, { b.x, a.y });
    Figure figure;
    figure.add (extendRay (line, input.chart));
    if (! isSlanted (line))
        return figure;
    figure.add (extendRay (other, input.chart));
    figure.addPath ({ a, { b.x, a.y }, b, { a.x, b.y }, a });
    for (const auto& diagonal : { line, other })
        addFan (figure, diagonal, { 4, 2, 0.5f, 0.25f }, Figure::Stroke::dashed, input.chart);
    return figure;
}

Figure andrewsFork (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    figure.add ({ a, b });
    if (input.size() < 3)
        return figure;
    const auto c = input.at (2);
    figure.add ({ b, c });
    if (a == b || b == c)
        return figure;

    // The tines begin on the line through B and C and run away from A.
    const auto middle = (b + c) / 2.0f, along = middle - a;
    figure.add (extendRay ({ a, middle }, input.chart));
    for (const float factor : { -1.0f, 1.0f, -2.0f, -1.5f, -0.5f, 0.5f, 1.5f, 2.0f })
    {
        const auto root = middle + (c - middle) * factor;
        figure.add (extendRay ({ root, root + along }, input.chart), std::abs (factor) == 1.0f ? Figure::Stroke::styled : Figure::Stroke::dashed);
    }
    for (const auto end : { b, c })
        figure.add ({ end, end + (end - middle) }, Figure::Stroke::dashed);
    return figure;
}

Figure quarterChannels (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendToBounds (line, input.chart));
    if (input.size() < 3)
        return figure;
    const auto by = distanceFrom (line, input.at (2));
    for (const float part : { 1.0f, 0.25f, 0.5f, 0.75f })
        if (part == 1.0f || ! by.isOrigin())
            figure.add (extendToBounds ({ line.getStart() + by * part, line.getEnd() + by * part }, input.chart));
    return figure;
}

Figure fence (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (extendToBounds (line, input.chart));
    if (input.size() > 2)
        addParallels (figure, line, distanceFrom (line, input.at (2)), input.chart);
    return figure;
}

Figure gannGrid (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Line line (a, b), mirrored (a, { b.x, 2 * a.y - b.y });
    Figure figure;
    figure.add (extendToBounds (line, input.chart));
    if (! isSlanted (line))
        return figure;
    addParallels (figure, line, distanceFrom (line, mirrored.getEnd()), input.chart);
    figure.add (extendToBounds (mirrored, input.chart));
    addParallels (figure, mirrored, distanceFrom (mirrored, b), input.chart);
    return figure;
}
}
