// Circles, arcs, parabolas, waves and spirals.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
constexpr float pi = juce::MathConstants<float>::pi;
constexpr float fibonacciRatios[] { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f, 4.236f, 6.853f, 11.088f };

// A part of an ellipse; angles run from the right, downwards on the screen.
std::vector<Point> ellipsePoints (Point centre, float a, float b, float from = 0, float to = 2 * pi)
{
    const int steps = juce::jlimit (24, 360, juce::roundToInt (std::max (a, b)));
    std::vector<Point> points;
    for (int i = 0; i <= steps; ++i)
    {
        const float angle = from + (to - from) * static_cast<float> (i) / static_cast<float> (steps);
        points.emplace_back (centre.x + a * std::cos (angle), centre.y + b * std::sin (angle));
    }
    return points;
}

// The figure of a curve that has one value for each x.
template <typename Function> Figure plot (float from, float to, const FigureChart& chart, Function yAt)
{
    std::vector<Point> points;
    for (float x = std::max (from, -1.0f); x <= std::min (to, chart.width + 1); ++x)
        points.emplace_back (x, yAt (x));
    Figure figure;
    if (points.size() > 1)
        figure.addPath (std::move (points), Figure::Stroke::solid);
    return figure;
}

bool isFlat (Point a, Point b) { return a.x == b.x || a.y == b.y; }
}

// Through both points, each at the end of an axis.
Figure ellipse (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    if (! isFlat (a, b))
        figure.addPath (ellipsePoints ({ a.x, b.y }, std::abs (a.x - b.x), std::abs (a.y - b.y)), Figure::Stroke::solid);
    return figure;
}

// Half an ellipse: from the first point counter-clockwise over the second one, a quarter further, to the end of the axis.
Figure arc (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    if (isFlat (a, b))
        return figure;
    const bool above = a.y > b.y, right = b.x > a.x, upright = above == right;
    const Point centre = upright ? Point (a.x, b.y) : Point (b.x, a.y);
    const float from = upright ? (right ? -pi / 2 : pi / 2) : (above ? pi : 0);
    figure.addPath (ellipsePoints (centre, std::abs (a.x - b.x), std::abs (a.y - b.y), from, from + pi), Figure::Stroke::solid);
    return figure;
}

Figure fibonacciEllipses (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Point centre (a.x, b.y);
    Figure figure;
    if (isFlat (a, b))
        return figure;
    figure.add ({ a, centre }, Figure::Stroke::dashed);
    figure.add ({ centre, b }, Figure::Stroke::dashed);
    for (const float ratio : fibonacciRatios)
        figure.addPath (ellipsePoints (centre, ratio * std::abs (a.x - b.x), ratio * std::abs (a.y - b.y)), Figure::Stroke::solid);
    return figure;
}

// Half circles around the first point, on the side of the second.
Figure arcs (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    if (a.y == b.y)
        return figure;
    const float radius = a.getDistanceFrom (b), from = b.y < a.y ? pi : 0;
    figure.add ({ a, b }, Figure::Stroke::dashed);
    for (const float ratio : { 0.333f, 0.375f, 0.5f, 0.625f, 0.667f, 1.0f })
        figure.addPath (ellipsePoints (a, ratio * radius, ratio * radius, from, from + pi), Figure::Stroke::solid);
    return figure;
}

// From its vertex, the first point, over the second one to the edge.
Figure parabola (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (a.x == b.x)
        return {};
    const float factor = (b.y - a.y) / juce::square (b.x - a.x);
    return plot (b.x > a.x ? a.x : 0, b.x > a.x ? input.chart.width : a.x, input.chart, [&] (float x)
    {
        return a.y + factor * juce::square (x - a.x);
    });
}

Figure curveOfThree (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    if (a.x == b.x || a.x == c.x || b.x == c.x)
        return {};
    const double slope = (a.y - b.y) / (a.x - b.x), bend = ((a.y - c.y) / (a.x - c.x) - slope) / (c.x - b.x);
    return plot (std::min ({ a.x, b.x, c.x }), input.chart.width, input.chart, [&] (float x)
    {
        return static_cast<float> (a.y + (x - a.x) * (slope + bend * (x - b.x)));
    });
}

// The second point is a crest or trough, a quarter of a period from the first.
Figure sine (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    if (a.x == b.x)
        return {};
    return plot (0, input.chart.width, input.chart, [&] (float x) { return a.y + (b.y - a.y) * std::sin ((x - a.x) / (b.x - a.x) * pi / 2); });
}

// Grows by the golden ratio with each turn.
Figure spiral (const FigureInput& input)
{
    constexpr float step = 0.05f, growth = 0.0765872f;   // radians; ln (1.618) / 2 pi
    const auto a = input.at (0), b = input.at (1);
    const float radius = a.getDistanceFrom (b), start = std::atan2 (b.y - a.y, b.x - a.x);
    Figure figure;
    figure.add ({ a, b }, Figure::Stroke::solid);
    if (radius < 1)
        return figure;
    std::vector<Point> points { b };
    for (float turned = step;; turned += step)
    {
        const float r = radius * std::exp (growth * turned);
        if (r > input.chart.width)
            break;
        points.emplace_back (a.x + r * std::cos (start - turned), a.y + r * std::sin (start - turned));
    }
    if (points.size() > 1)
        figure.addPath (std::move (points), Figure::Stroke::solid);
    return figure;
}
}
