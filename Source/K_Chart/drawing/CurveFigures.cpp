// Circles, arcs, parabolas, waves and spirals.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
constexpr float pi = juce::MathConstants<float>::pi;
constexpr float atRight = 0, atBottom = pi / 2, atLeft = pi, atTop = -pi / 2;    // angles on an ellipse; they run clockwise
constexpr float fibonacciRatios[] { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f, 4.236f, 6.853f, 11.088f };

// A polyline that looks like an ellipse, or like the part of it between two angles. Angles begin at the right and run clockwise.
std::vector<Point> ellipsePoints (Point centre, float radiusX, float radiusY, float fromAngle = 0, float toAngle = 2 * pi)
{
    const int steps = juce::jlimit (24, 360, juce::roundToInt (std::max (radiusX, radiusY)));
    std::vector<Point> points;
    for (int i = 0; i <= steps; ++i)
    {
        const float angle = fromAngle + (toAngle - fromAngle) * static_cast<float> (i) / static_cast<float> (steps);
        points.emplace_back (centre.x + radiusX * std::cos (angle), centre.y + radiusY * std::sin (angle));
    }
    return points;
}

// The curve y = yAt (x) between two x, with a point for each pixel. Where it leaves the chart, it ends a pixel beyond the edge.
template <typename Function> Figure plot (float fromX, float toX, const FigureChart& chart, Function yAt)
{
    std::vector<Point> points;
    for (float x = std::max (fromX, -1.0f); x <= std::min (toX, chart.width + 1); ++x)
        points.emplace_back (x, yAt (x));
    return points.size() > 1 ? Figure (std::move (points), Figure::Stroke::solid) : Figure();
}

bool isLevelOrUpright (Point a, Point b) { return a.x == b.x || a.y == b.y; }    // then no ellipse fits between them
}

// An ellipse whose axes are level and upright. Each of the two points stands at the end of one axis.
Figure ellipse (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (isLevelOrUpright (a, b))
        return {};
    const Point centre (a.x, b.y);
    return Figure (ellipsePoints (centre, std::abs (a.x - b.x), std::abs (a.y - b.y)), Figure::Stroke::solid);
}

// Half an ellipse, counter-clockwise from the first point. The second point is the middle of its way.
Figure arc (const FigureInput& input)
{
    const auto start = input.at (0), middle = input.at (1);
    if (isLevelOrUpright (start, middle))
        return {};

    // The way goes up and to the right from the bottom of an ellipse, and down and to the left from its top.
    const bool goesUp = middle.y < start.y, goesRight = middle.x > start.x;
    const bool beginsAtTopOrBottom = goesUp == goesRight;                        // else at the right or left
    const Point centre = beginsAtTopOrBottom ? Point (start.x, middle.y) : Point (middle.x, start.y);
    float end = 0;                                       // opposite the start; from there, the arc is drawn clockwise
    if (beginsAtTopOrBottom)
        end = goesUp ? atTop : atBottom;
    else
        end = goesUp ? atLeft : atRight;
    return Figure (ellipsePoints (centre, std::abs (start.x - middle.x), std::abs (start.y - middle.y), end, end + pi), Figure::Stroke::solid);
}

// Ellipses around a common centre, each larger by a Fibonacci ratio. That with the ratio 1 passes through both points, at the ends of
// its axes.
Figure fibonacciEllipses (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (isLevelOrUpright (a, b))
        return {};
    const Point centre (a.x, b.y);
    Figure figure (Line (a, centre), Figure::Stroke::dashed);
    figure.addLine ({ centre, b }, Figure::Stroke::dashed);
    for (const float ratio : fibonacciRatios)
        figure.addPath (ellipsePoints (centre, ratio * std::abs (a.x - b.x), ratio * std::abs (a.y - b.y)), Figure::Stroke::solid);
    return figure;
}

// Half circles above or below the first point, towards the second. The largest one passes as far away as the second point stands.
Figure arcs (const FigureInput& input)
{
    const auto centre = input.at (0), outside = input.at (1);
    if (centre.y == outside.y)
        return {};
    const float radius = centre.getDistanceFrom (outside), start = outside.y < centre.y ? atLeft : atRight;
    Figure figure (Line (centre, outside), Figure::Stroke::dashed);
    for (const float ratio : { 0.333f, 0.375f, 0.5f, 0.625f, 0.667f, 1.0f })
        figure.addPath (ellipsePoints (centre, ratio * radius, ratio * radius, start, start + pi), Figure::Stroke::solid);
    return figure;
}

// One branch of a parabola: from its vertex, the first point, through the second one to the edge of the chart.
Figure parabola (const FigureInput& input)
{
    const auto vertex = input.at (0), through = input.at (1);
    if (vertex.x == through.x)
        return {};
    const float factor = (through.y - vertex.y) / juce::square (through.x - vertex.x);
    const auto yAt = [&] (float x) { return vertex.y + factor * juce::square (x - vertex.x); };
    return through.x > vertex.x ? plot (vertex.x, input.chart.width, input.chart, yAt) : plot (0, vertex.x, input.chart, yAt);
}

// The parabola through three points, in Newton's form: y = a.y + (x - a.x) * (slope from a to b + bend * (x - b.x)).
Figure curveOfThree (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    if (a.x == b.x || a.x == c.x || b.x == c.x)
        return {};
    const double slopeToB = (a.y - b.y) / (a.x - b.x), slopeToC = (a.y - c.y) / (a.x - c.x);
    const double bend = (slopeToC - slopeToB) / (c.x - b.x);
    return plot (std::min ({ a.x, b.x, c.x }), input.chart.width, input.chart, [&] (float x)
    {
        return static_cast<float> (a.y + (x - a.x) * (slopeToB + bend * (x - b.x)));
    });
}

// A sine wave over the whole chart. It passes its middle at the first point and has a crest or trough at the second, a quarter of a
// period away.
Figure sine (const FigureInput& input)
{
    const auto middle = input.at (0), crest = input.at (1);
    if (middle.x == crest.x)
        return {};
    return plot (0, input.chart.width, input.chart, [&] (float x)
    {
        const float quarterPeriods = (x - middle.x) / (crest.x - middle.x);
        return middle.y + (crest.y - middle.y) * std::sin (quarterPeriods * pi / 2);
    });
}

// A logarithmic spiral around the first point, from the second one outwards. With each turn, it gets farther away by the golden ratio.
Figure spiral (const FigureInput& input)
{
    constexpr float step = 0.05f, growth = 0.0765872f;   // radians; ln (1.618) / 2 pi
    const auto centre = input.at (0), start = input.at (1);
    const float startRadius = centre.getDistanceFrom (start), startAngle = std::atan2 (start.y - centre.y, start.x - centre.x);
    Figure figure (Line (centre, start), Figure::Stroke::solid);
    if (startRadius < 1)
        return figure;

    std::vector<Point> points { start };
    const auto radiusAfter = [&] (float turned) { return startRadius * std::exp (growth * turned); };
    float turned = step, radius = radiusAfter (turned);
    while (radius <= input.chart.width)
    {
        points.emplace_back (centre.x + radius * std::cos (startAngle - turned), centre.y + radius * std::sin (startAngle - turned));
        turned += step;
        radius = radiusAfter (turned);
    }
    if (points.size() > 1)
        figure.addPath (std::move (points), Figure::Stroke::solid);
    return figure;
}
}
