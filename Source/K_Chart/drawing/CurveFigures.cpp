// Circles, arcs, parabolas, waves and spirals.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
constexpr float pi = juce::MathConstants<float>::pi;
constexpr float atRight = 0, atBottom = pi / 2, atLeft = pi, atTop = -pi / 2;    // angles on an ellipse; they run clockwise
constexpr float rightHalf = atTop, lowerHalf = atRight, leftHalf = atBottom, upperHalf = atLeft;      // the angles at which they begin
constexpr float fibonacciRatios[] { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f, 4.236f, 6.853f, 11.088f };

// A polyline that looks like an ellipse, or like the part of it between two angles. Angles begin at the right and run clockwise.
std::vector<Point> ellipsePoints (Point centre, float radiusX, float radiusY, float fromAngle = 0, float toAngle = 2 * pi)
{
    const int steps = juce::jlimit (24, 360, juce::roundToInt (std::max (radiusX, radiusY)));   // a large ellipse needs more to look round
    std::vector<Point> points;
    for (int i = 0; i <= steps; ++i)
    {
        const float angle = fromAngle + (toAngle - fromAngle) * static_cast<float> (i) / static_cast<float> (steps);
        points.emplace_back (centre.x + radiusX * std::cos (angle), centre.y + radiusY * std::sin (angle));
    }
    return points;
}

// The curve y = yAt (x) between two x, with a point for each pixel. It ends a pixel outside the chart.
template <typename Function> Figure plot (float fromX, float toX, const FigureChart& chart, Function yAt)
{
    const float first = std::max (fromX, -1.0f), last = std::min (toX, chart.width + 1);
    std::vector<Point> points;
    for (float x = first; x <= last; ++x)
        points.emplace_back (x, yAt (x));
    return Figure (std::move (points), Figure::Stroke::solid);
}

bool haveSameXOrY (Point a, Point b) { return a.x == b.x || a.y == b.y; }        // then no ellipse fits between them
}

// An ellipse through two points. The first stands straight above or below its centre, and the second beside the centre.
Figure ellipse (const FigureInput& input)
{
    const Point a = input.at (0), b = input.at (1), centre (a.x, b.y);
    if (haveSameXOrY (a, b))
        return {};
    return Figure (ellipsePoints (centre, std::abs (a.x - b.x), std::abs (a.y - b.y)), Figure::Stroke::solid);
}

// Half an ellipse that begins at an angle.
static Figure halfEllipse (float startAngle, Point centre, float radiusX, float radiusY)
{
    return Figure (ellipsePoints (centre, radiusX, radiusY, startAngle, startAngle + pi), Figure::Stroke::solid);
}

// Which half of an ellipse begins at `start` and runs counter-clockwise through `halfway`.
static float chooseHalf (Point start, Point halfway)
{
    const bool goesUp = halfway.y < start.y, goesRight = halfway.x > start.x;
    if (goesUp)
        return goesRight ? rightHalf : upperHalf;
    return goesRight ? lowerHalf : leftHalf;
}

// Draws half an ellipse on the chart. The curve begins at the first point that the user has placed, and runs
// counter-clockwise. The second point is halfway along the curve.
Figure arc (const FigureInput& input)
{
    // No ellipse fits between two points that are straight above or beside each other.
    const auto start = input.at (0), halfway = input.at (1);
    if (haveSameXOrY (start, halfway))
        return {};

    // Each half of an ellipse, such as upperHalf, is stored as the angle at which it begins.
    const float half = chooseHalf (start, halfway);

    // For an upper or lower half, `start` is beside the centre, and `halfway` is straight above or below the centre.
    // For a left or right half, `start` is straight above or below the centre, and `halfway` is beside the centre.
    const bool beginsBesideCentre = half == upperHalf || half == lowerHalf;
    const Point centre = beginsBesideCentre ? Point (halfway.x, start.y) : Point (start.x, halfway.y);
    return halfEllipse (half, centre, std::abs (start.x - halfway.x), std::abs (start.y - halfway.y));
}

// Ellipses around one centre, in sizes of the Fibonacci ratios. The first point is above or below the centre, and the second beside it.
Figure fibonacciEllipses (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (haveSameXOrY (a, b))
        return {};
    const Point centre (a.x, b.y);
    Figure figure (Line (a, centre), Figure::Stroke::dashed);
    figure.addLine ({ centre, b }, Figure::Stroke::dashed);
    for (const float ratio : fibonacciRatios)
        figure.addPath (ellipsePoints (centre, ratio * std::abs (a.x - b.x), ratio * std::abs (a.y - b.y)), Figure::Stroke::solid);
    return figure;
}

// Half circles around the first point: upper halves if the second point is higher, lower halves if it is lower. The largest meets the second point.
Figure arcs (const FigureInput& input)
{
    const auto centre = input.at (0), outermost = input.at (1);
    if (centre.y == outermost.y)
        return {};
    const float largestRadius = centre.getDistanceFrom (outermost);
    const float startAngle = outermost.y < centre.y ? atLeft : atRight;          // each half runs clockwise from there
    Figure figure (Line (centre, outermost), Figure::Stroke::dashed);
    for (const float part : { 0.333f, 0.375f, 0.5f, 0.625f, 0.667f, 1.0f })      // thirds and eighths of the largest radius
        figure.addPath (ellipsePoints (centre, part * largestRadius, part * largestRadius, startAngle, startAngle + pi), Figure::Stroke::solid);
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

// Draws a curve on the chart, a parabola through the three points that the user places. It begins at the leftmost point
// and runs to the right edge of the chart.
Figure curveOfThree (const FigureInput& input)
{
    // Until the third point is placed, a straight line joins the first two.
    if (input.numPoints() < 3)
        return segment (input);

    // No such curve joins points that are straight above each other.
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    if (a.x == b.x || a.x == c.x || b.x == c.x)
        return {};

    // By Newton's interpolation, the straight line from `a` to `b` is bent just so much that it also meets `c`.
    const double slopeToB = (b.y - a.y) / (b.x - a.x), slopeToC = (c.y - a.y) / (c.x - a.x);
    const double curvature = (slopeToC - slopeToB) / (c.x - b.x);
    const auto yAt = [&] (float x) { return static_cast<float> (a.y + (x - a.x) * (slopeToB + curvature * (x - b.x))); };
    return plot (std::min ({ a.x, b.x, c.x }), input.chart.width, input.chart, yAt);
}

// A sine wave over the whole chart. It crosses its middle line at the first point, and has its next crest or trough at the second point.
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

// A logarithmic spiral around the first point, from the second one outwards. With each turn, its radius grows by the golden ratio.
Figure spiral (const FigureInput& input)
{
    const auto centre = input.at (0), start = input.at (1);
    const float startRadius = centre.getDistanceFrom (start), startAngle = std::atan2 (start.y - centre.y, start.x - centre.x);
    Figure figure (Line (centre, start), Figure::Stroke::solid);
    if (startRadius < 1)
        return figure;

    constexpr float radiansPerStep = 0.05f, growthPerRadian = 0.0765872f;        // the logarithm of 1.618, divided by a full turn
    const auto getRadius = [&] (float turned) { return startRadius * std::exp (growthPerRadian * turned); };
    std::vector<Point> points { start };
    for (float turned = radiansPerStep; getRadius (turned) <= input.chart.width; turned += radiansPerStep)
    {
        const float radius = getRadius (turned), angle = startAngle - turned;
        points.emplace_back (centre.x + radius * std::cos (angle), centre.y + radius * std::sin (angle));
    }
    figure.addPath (std::move (points), Figure::Stroke::solid);
    return figure;
}
}
