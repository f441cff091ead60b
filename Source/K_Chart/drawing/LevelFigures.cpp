// Price levels and measures of price moves.
#include "K_Chart/drawing/Figures.h"
#include "QZ_Common/Text.h"

namespace figures
{
namespace
{
constexpr float goldenRatios[] { 0.191f, 0.382f, 0.5f, 0.618f, 1.191f, 1.382f, 1.5f, 1.618f, 2.618f };
constexpr float goldenFactors[] { 0.191f, 0.382f, 0.5f, 0.618f, 0.809f, 1.191f, 1.382f, 1.5f, 1.618f, 1.809f, 2.0f, 2.382f, 2.618f };
constexpr float spanRatios[] { 0.236f, 0.382f, 0.5f, 0.618f, 1.382f, 1.5f, 1.618f, 2.0f };
constexpr float percentRatios[] { 0.1f, 0.2f, 0.3f, 0.4f, 1.1f, 1.2f, 1.3f, 1.4f, 1.5f };
constexpr float waveRatios[] { 0.0f, 0.382f, 0.5f, 0.618f, 1.0f, 1.382f, 1.5f, 1.618f, 2.0f, 2.382f, 2.618f };

constexpr float handleWidth = 10;

juce::String ratioText (const FigureInput& input, double ratio, double price)
{
    return formatFixed (ratio, 3) + "(" + input.chart.formatPrice (price) + ")";
}

// The text stands just below the left end of the line, beside the handle that may lie on the chart's edge.
void addLevel (Figure& figure, const Line& line, const juce::String& text, Figure::Stroke stroke)
{
    const auto left = line.getStartX() < line.getEndX() ? line.getStart() : line.getEnd();
    const bool isAtEdge = left.x >= 0 && left.x < handleWidth;
    figure.add (line, stroke);
    if (text.isNotEmpty())
        figure.addLabelAt (text, { isAtEdge ? handleWidth : left.x, left.y });
}

Line levelAt (const FigureInput& input, double price) { return horizontalAt (input.chart.yOfPrice (input.points[0], price), input.chart); }

// Between the bars of the two points, at the height of a price.
Line spanAt (const FigureInput& input, double price)
{
    const float y = input.chart.yOfPrice (input.points[0], price);
    return { input.at (0).x, y, input.at (1).x, y };
}
}

Figure goldenLevels (const FigureInput& input)
{
    Figure figure;
    figure.add (horizontalAt (input.at (0).y, input.chart));
    if (input.size() < 2)
        return figure;
    const double first = input.points[0].price, span = first - input.points[1].price;
    addLevel (figure, horizontalAt (input.at (1).y, input.chart),
              ratioText (input, 1, input.points[1].price), Figure::Stroke::styled);
    if (span != 0)
        for (const float ratio : goldenRatios)
            addLevel (figure, levelAt (input, first - ratio * span), ratioText (input, ratio, first - ratio * span), Figure::Stroke::dashed);
    return figure;
}

Figure goldenMultiples (const FigureInput& input)
{
    const double price = input.points[input.size() - 1].price;
    const float y = input.at (input.size() - 1).y;
    const float left = input.at (0).x, right = input.at (input.size() - 1).x;
    Figure figure;
    addLevel (figure, { left, y, right, y }, input.chart.formatPrice (price), Figure::Stroke::styled);
    for (const float factor : goldenFactors)
    {
        const float height = input.chart.yOfPrice (input.points[0], factor * price);
        addLevel (figure, { left, height, right, height }, ratioText (input, factor, factor * price), Figure::Stroke::dashed);
    }
    return figure;
}

static Figure levelsOfPoints (const FigureInput& input)
{
    Figure figure;
    for (const double price : { input.points[0].price, input.points[1].price })
        addLevel (figure, spanAt (input, price), formatFixed (price, 3), Figure::Stroke::styled);
    return figure;
}

Figure goldenSpan (const FigureInput& input)
{
    if (input.size() < 2)
        return {};
    auto figure = levelsOfPoints (input);
    const double first = input.points[0].price, last = input.points[1].price;
    if (first != last)
        for (const float ratio : spanRatios)
            addLevel (figure, spanAt (input, first - ratio * (first - last)),
                      ratioText (input, ratio, first - ratio * (first - last)), Figure::Stroke::dashed);
    return figure;
}

// The levels are points of their own, which the user can move.
Points addPercentLevels (const FigureInput& input)
{
    auto points = input.points;
    if (points.size() != 2 || points[0].price == points[1].price)
        return points;
    const double first = points[0].price, span = first - points[1].price;
    for (const float ratio : percentRatios)
    {
        auto level = points[0];
        level.price = first - ratio * span;
        level.y = input.chart.yOfPrice (level, level.price);
        points.push_back (level);
    }
    return points;
}

Figure percentLevels (const FigureInput& input)
{
    Figure figure;
    figure.add (horizontalAt (input.at (0).y, input.chart));
    if (input.size() < 2)
        return figure;
    const double first = input.points[0].price, span = first - input.points[1].price;
    addLevel (figure, horizontalAt (input.at (1).y, input.chart),
              ratioText (input, 1, input.points[1].price), Figure::Stroke::styled);
    const auto points = input.placing ? addPercentLevels (input) : input.points;
    for (size_t i = 2; i < points.size(); ++i)
        addLevel (figure, horizontalAt (points[i].y, input.chart),
                  span != 0 ? ratioText (input, (first - points[i].price) / span, points[i].price) : juce::String(),
                  Figure::Stroke::dashed);
    return figure;
}

Figure rangeRuler (const FigureInput& input)
{
    Figure figure;
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const float middle = (a.x + b.x) / 2;
    figure.add ({ a, { b.x, a.y } });
    figure.add ({ { a.x, b.y }, b });
    figure.add ({ middle, a.y, middle, b.y }, Figure::Stroke::dashed);
    const double first = input.points[0].price, difference = input.points[1].price - first;
    figure.addLabelAt (input.chart.formatPrice (difference), { middle, a.y });
    if (first != 0)
        figure.addLabelAt (formatFixed (difference / first * 100, 2) + "%", { middle, b.y - Figure::labelHeight });
    return figure;
}

Figure measureTarget (const FigureInput& input)
{
    if (input.size() < 2)
        return {};
    auto figure = levelsOfPoints (input);
    const double first = input.points[0].price, last = input.points[1].price;
    if (first != last)
        for (const double times : { 1.0, 2.0 })
        {
            const double target = last + times * (last - first);
            addLevel (figure, spanAt (input, target),
                      formatFixed (times * 100, 2) + "%(" + input.chart.formatPrice (target) + ")", Figure::Stroke::dashed);
        }
    return figure;
}

Figure waveRuler (const FigureInput& input)
{
    const auto& points = input.points;
    Figure figure;
    for (size_t i = 1; i < points.size(); ++i)
        figure.add ({ input.at (i - 1), input.at (i) });

    if (points.size() > 2 && points[0].price != points[1].price)
    {
        const double span = points[1].price - points[0].price;
        const auto base = input.at (2);
        float y = base.y;
        for (const float ratio : waveRatios)
        {
            const double price = points[2].price + ratio * span;
            y = input.chart.yOfPrice (points[2], price);
            figure.add ({ base.x - 10, y, base.x + 10, y });
            figure.addLabelAt (formatFixed (ratio * 100, 2) + "% " + input.chart.formatPrice (price), { base.x + 10, y - 3 });
        }
        figure.add ({ base, { base.x, y } });
    }
    for (size_t i = 0; i < points.size(); ++i)
    {
        auto text = input.chart.formatPrice (points[i].price);
        if (i == 2)
            text = points[0].price != points[1].price
                 ? formatFixed ((points[2].price - points[1].price) / (points[1].price - points[0].price) * 100, 2) + "%"
                 : juce::String();
        figure.addLabel (text, { input.at (i).x - 110, input.at (i).y - 3, Figure::labelWidth, Figure::labelHeight },
                         juce::Justification::centredRight);
    }
    return figure;
}

// The tip of the triangle whose angles are 105 degrees at the left point, 45 at the right one and 30 at the tip.
Figure solutionPoint (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure;
    figure.add (line);
    if (line.getStartX() == line.getEndX() || line.getStartY() == line.getEndY())
        return figure;

    const bool forwards = line.getEndX() > line.getStartX();
    const Point left = forwards ? line.getStart() : line.getEnd(), right = forwards ? line.getEnd() : line.getStart();
    const double sine30 = std::sin (juce::MathConstants<double>::pi / 6), length = line.getLength();
    const double fromRight = length * std::sin (juce::degreesToRadians (105.0)) / sine30,
                 fromLeft = length * std::sin (juce::degreesToRadians (45.0)) / sine30;

    // The tip is where the circles with these radii around both points meet; of the two places, the one further right counts.
    const double lx = left.x, ly = left.y, rx = right.x, ry = right.y;
    const double w = (lx - rx) / (ly - ry),
                 c = (fromRight * fromRight - fromLeft * fromLeft + lx * lx - rx * rx + ly * ly - ry * ry) / (2 * (ly - ry));
    const double a = 1 + w * w, b = -2 * (rx + w * (c - ry)), d = rx * rx + juce::square (c - ry) - fromRight * fromRight;
    const double x = (-b + std::sqrt (std::max (0.0, b * b - 4 * a * d))) / (2 * a);
    const Point tip (static_cast<float> (std::trunc (x)), static_cast<float> (std::trunc (c - w * x)));
    figure.add ({ line.getStart(), tip }, Figure::Stroke::dashed);
    figure.add ({ line.getEnd(), tip }, Figure::Stroke::dashed);
    return figure;
}
}
