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

// Finds points on an ellipse, or on the part of it between two angles. The angles begin at the right and run clockwise.
// Joined by straight lines, the points look like a curve.
std::vector<Point> ellipsePoints (Point centre, float radiusX, float radiusY, float fromAngle = 0, float toAngle = 2 * pi)
{
    // A large ellipse needs more steps to look round.
    const int steps = juce::jlimit (24, 360, juce::roundToInt (std::max (radiusX, radiusY)));
    std::vector<Point> points;
    for (int i = 0; i <= steps; ++i)
    {
        const float angle = fromAngle + (toAngle - fromAngle) * static_cast<float> (i) / static_cast<float> (steps);
        points.emplace_back (centre.x + radiusX * std::cos (angle), centre.y + radiusY * std::sin (angle));
    }
    return points;
}

// Draws the curve y = yAt (x) from one x to another, with a point for each pixel. Parts that are more than a pixel
// outside the chart are left out.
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

// Draws an ellipse through the user's two points. The first one is straight above or below its centre, and the second
// one straight left or right of it.
Figure ellipse (const FigureInput& input)
{
    const Point first = input.at (0), second = input.at (1), centre (first.x, second.y);

    // If they have the same x or y, no ellipse fits between them.
    if (haveSameXOrY (first, second))
        return {};
    const float radiusX = std::abs (first.x - second.x), radiusY = std::abs (first.y - second.y);
    return Figure (ellipsePoints (centre, radiusX, radiusY), Figure::Stroke::solid);
}

// Half an ellipse that begins at an angle.
static Figure halfEllipse (float startAngle, Point centre, float radiusX, float radiusY)
{
    return Figure (ellipsePoints (centre, radiusX, radiusY, startAngle, startAngle + pi), Figure::Stroke::solid);
}

// Draws half an ellipse on the chart. The curve begins at the first point that the user has placed, and runs
// counter-clockwise. The second point is halfway along the curve.
Figure arc (const FigureInput& input)
{
    // No ellipse fits between two points that are straight above or beside each other.
    const auto start = input.at (0), halfway = input.at (1);
    if (haveSameXOrY (start, halfway))
        return {};

    const float radiusX = std::abs (start.x - halfway.x), radiusY = std::abs (start.y - halfway.y);
    const bool goesUp = halfway.y < start.y, goesRight = halfway.x > start.x;
    const Point centreBesideStart (halfway.x, start.y), centreAboveOrBelowStart (start.x, halfway.y);

    // From the start up to the right: a curve like ")", from its lower end. The centre is straight above the start.
    if (goesUp && goesRight)
        return halfEllipse (rightHalf, centreAboveOrBelowStart, radiusX, radiusY);

    // From the start up to the left: an arch, from its right end. The centre is straight left of the start.
    if (goesUp)
        return halfEllipse (upperHalf, centreBesideStart, radiusX, radiusY);

    // From the start down to the right: a bowl, from its left end. The centre is straight right of the start.
    if (goesRight)
        return halfEllipse (lowerHalf, centreBesideStart, radiusX, radiusY);

    // From the start down to the left: a curve like "(", from its upper end. The centre is straight below the start.
    return halfEllipse (leftHalf, centreAboveOrBelowStart, radiusX, radiusY);
}

// Draws ellipses around one centre on a chart. Their sizes are the Fibonacci ratios, such as 0.618 and 1.618, at which
// some traders expect prices to turn. The ellipse of size 1 goes through the two points that the user has placed.
Figure fibonacciEllipses (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (haveSameXOrY (a, b))
        return {};

    // The first point is above or below the centre, and the second beside it. Dashed lines join the centre to both.
    const Point centre (a.x, b.y);
    Figure figure (Line (a, centre), Figure::Stroke::dashed);
    figure.addLine ({ centre, b }, Figure::Stroke::dashed);
    const float radiusX = std::abs (a.x - b.x), radiusY = std::abs (a.y - b.y);
    for (const float ratio : fibonacciRatios)
        figure.addPath (ellipsePoints (centre, ratio * radiusX, ratio * radiusY), Figure::Stroke::solid);
    return figure;
}

// Draws half circles on the chart around the first point that the user has placed. The largest one meets the second
// point. They are upper halves if the second point is higher than the first, and lower halves if it is lower.
Figure arcs (const FigureInput& input)
{
    const auto centre = input.at (0), outermost = input.at (1);
    if (centre.y == outermost.y)
        return {};

    // Each half circle runs clockwise: an upper one from the left, a lower one from the right.
    const float largestRadius = centre.getDistanceFrom (outermost);
    const float startAngle = outermost.y < centre.y ? atLeft : atRight;
    Figure figure (Line (centre, outermost), Figure::Stroke::dashed);

    // The other radii are thirds and eighths of the largest one.
    for (const float part : { 0.333f, 0.375f, 0.5f, 0.625f, 0.667f, 1.0f })
        figure.addPath (ellipsePoints (centre, part * largestRadius, part * largestRadius, startAngle, startAngle + pi), Figure::Stroke::solid);
    return figure;
}

// Draws one half of a parabola on the chart. It begins at its turning point (`vertex`), the first point that the user
// has placed, and runs through the second point to the edge of the chart.
Figure parabola (const FigureInput& input)
{
    // No such curve joins two points that are straight above each other.
    const auto vertex = input.at (0), secondPoint = input.at (1);
    if (vertex.x == secondPoint.x)
        return {};

    const float factor = (secondPoint.y - vertex.y) / juce::square (secondPoint.x - vertex.x);
    const auto yAt = [&] (float x) { return vertex.y + factor * juce::square (x - vertex.x); };
    const bool runsRight = secondPoint.x > vertex.x;
    return runsRight ? plot (vertex.x, input.chart.width, input.chart, yAt) : plot (0, vertex.x, input.chart, yAt);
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

// Draws a sine wave over the whole chart, from two points that the user has placed. The wave crosses its middle line at
// the first point, and has its next crest or trough at the second.
Figure sine (const FigureInput& input)
{
    const auto middle = input.at (0), crest = input.at (1);
    if (middle.x == crest.x)
        return {};
    return plot (0, input.chart.width, input.chart, [&] (float x)
    {
        // From the middle line to the crest, a wave takes a quarter of its period.
        const float quarterPeriods = (x - middle.x) / (crest.x - middle.x);
        return middle.y + (crest.y - middle.y) * std::sin (quarterPeriods * pi / 2);
    });
}

// Draws a spiral on the chart around the first point that the user has placed, from the second point outwards.
// With each turn, its radius grows by the golden ratio, 1.618.
Figure spiral (const FigureInput& input)
{
    // A straight line joins the two points. If they are less than a pixel apart, there is no spiral.
    const auto centre = input.at (0), start = input.at (1);
    const float startRadius = centre.getDistanceFrom (start), startAngle = std::atan2 (start.y - centre.y, start.x - centre.x);
    Figure figure (Line (centre, start), Figure::Stroke::solid);
    if (startRadius < 1)
        return figure;

    // The growth is the logarithm of 1.618, divided by the radians of a full turn.
    constexpr float radiansPerStep = 0.05f, growthPerRadian = 0.0765872f;
    const auto getRadius = [&] (float radiansTurned) { return startRadius * std::exp (growthPerRadian * radiansTurned); };

    // The spiral ends when its radius is as large as the chart is wide.
    std::vector<Point> points { start };
    for (float radiansTurned = radiansPerStep; getRadius (radiansTurned) <= input.chart.width; radiansTurned += radiansPerStep)
    {
        const float radius = getRadius (radiansTurned), angle = startAngle - radiansTurned;
        points.emplace_back (centre.x + radius * std::cos (angle), centre.y + radius * std::sin (angle));
    }
    figure.addPath (std::move (points), Figure::Stroke::solid);
    return figure;
}
}
