// Price levels and measures of price moves.
#include <span>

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
constexpr float moveRatios[] { 0.0f, 0.382f, 0.5f, 0.618f, 1.0f, 1.382f, 1.5f, 1.618f, 2.0f, 2.382f, 2.618f };

constexpr float handleWidth = 10;

// The label of a price level, for instance "0.382(11.24)".
juce::String makeLabel (const FigureInput& input, double ratio, double price)
{
    return formatFixed (ratio, 3) + "(" + input.chart.formatPrice (price) + ")";
}

// The price at a part of the way from the first price to the second: 0 is the first price, 1 is the second, and more lies beyond it.
double getPriceBetween (double first, double second, float ratio) { return first - ratio * (first - second); }

// Adds a horizontal line with a text below its left end. At the edge of the chart, the text leaves room for the handle that moves the line.
void addLevel (Figure& figure, const Line& line, const juce::String& text, Figure::Stroke stroke)
{
    const auto left = line.getStartX() < line.getEndX() ? line.getStart() : line.getEnd();
    const bool beginsAtEdge = left.x >= 0 && left.x < handleWidth;
    figure.addLine (line, stroke);
    if (text.isNotEmpty())
        figure.addLabelAt (text, { beginsAtEdge ? handleWidth : left.x, left.y });
}

// A horizontal line at a price, from the first point's bar to the second point's.
Line horizontalBetweenPoints (const FigureInput& input, double price)
{
    const float y = input.yOf (price);
    return { input.at (0).x, y, input.at (1).x, y };
}

// Horizontal lines over the whole chart at two prices. Ratios count from the first price (0) to the second (1), whose label is "1.000(11.24)".
Figure wideLevelsOfPoints (const FigureInput& input)
{
    Figure figure (horizontalAt (input.at (0).y, input.chart));
    addLevel (figure, horizontalAt (input.at (1).y, input.chart), makeLabel (input, /*ratio*/ 1, input.points[1].price), Figure::Stroke::userStyle);
    return figure;
}

// Draws two short horizontal lines on the chart, each labelled with its price. The user has placed two points: one line
// is at the price of the first point, and the other at the price of the second. Both lines reach from point to point.
Figure shortLevelsOfPoints (const FigureInput& input)
{
    Figure figure;
    for (const double price : { input.points[0].price, input.points[1].price })
        addLevel (figure, horizontalBetweenPoints (input, price), formatFixed (price, 3), Figure::Stroke::userStyle);
    return figure;
}
}

// Draws horizontal lines over the whole chart. Two lines are at the prices that the user has chosen by two points. The
// others are at golden ratios of the way from the first price to the second, some of them beyond it.
Figure goldenLevels (const FigureInput& input)
{
    // These are the lines at both chosen prices.
    auto figure = wideLevelsOfPoints (input);

    // Ratios such as 0.618 are parts of the way from the first price (0) to the second (1). More than 1 lies beyond it.
    const double first = input.points[0].price, second = input.points[1].price;
    if (first != second)
        for (const float ratio : goldenRatios)
        {
            const double price = getPriceBetween (first, second, ratio);
            addLevel (figure, horizontalAt (input.yOf (price), input.chart), makeLabel (input, ratio, price), Figure::Stroke::dashed);
        }
    return figure;
}

// A horizontal line from the first point's bar to the second point, and dashed lines at multiples of the second point's price.
Figure goldenMultiples (const FigureInput& input)
{
    const auto& second = input.points.back();
    const float left = input.points[0].x, right = second.x;
    Figure figure;
    addLevel (figure, { left, second.y, right, second.y }, input.chart.formatPrice (second.price), Figure::Stroke::userStyle);
    for (const float factor : goldenFactors)
    {
        const float y = input.yOf (factor * second.price);
        addLevel (figure, { left, y, right, y }, makeLabel (input, factor, factor * second.price), Figure::Stroke::dashed);
    }
    return figure;
}

// Marks prices on a chart by horizontal lines, which reach from the first point that the user has placed to the second.
Figure goldenSpan (const FigureInput& input)
{
    // One line is at the price of the first point, and one at the price of the second.
    auto figure = shortLevelsOfPoints (input);

    // Dashed lines are at golden ratios of the way from the first price to the second. For the prices 10 and 20, the
    // ratio 0.618 gives a line at 16.18, and the ratio 1.618 a line at 26.18.
    const double first = input.points[0].price, second = input.points[1].price;
    if (first != second)
        for (const float ratio : spanRatios)
        {
            const double price = getPriceBetween (first, second, ratio);
            addLevel (figure, horizontalBetweenPoints (input, price), makeLabel (input, ratio, price), Figure::Stroke::dashed);
        }
    return figure;
}

// Adds further price levels to the two that the user has placed.
Points completePercentLevels (const FigureInput& input)
{
    auto levels = input.points;
    const double first = levels[0].price, second = levels[1].price;
    if (first == second)
        return levels;
    for (const float ratio : percentRatios)
    {
        auto level = levels[0];
        level.price = getPriceBetween (first, second, ratio);
        level.y = input.yOf (level.price);
        levels.push_back (level);
    }
    return levels;
}

// The label of a price level: 0 is the first price that the user has chosen, 1 is the second.
static juce::String describeLevel (const FigureInput& input, double price)
{
    const double first = input.points[0].price, second = input.points[1].price;
    return first != second ? makeLabel (input, (first - price) / (first - second), price) : juce::String();
}

// Draws horizontal lines on the chart at two prices that the user has chosen, and dashed ones at prices calculated from
// these: at 10% to 40% of the way from the first to the second, and at 110% to 150%, beyond the second.
Figure percentLevels (const FigureInput& input)
{
    // These are the lines at the two chosen prices.
    auto figure = wideLevelsOfPoints (input);

    // A finished drawing also stores the calculated points. They stand behind the two that the user has placed.
    const auto allPoints = input.isBeingPlaced ? completePercentLevels (input) : input.points;
    for (const auto& calculated : std::span (allPoints).subspan (2))
        addLevel (figure, horizontalAt (calculated.y, input.chart), describeLevel (input, calculated.price), Figure::Stroke::dashed);
    return figure;
}

// Two horizontal lines at the prices of the points, and between them the difference of these prices, also in percent.
Figure rangeRuler (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const float middle = (a.x + b.x) / 2;
    Figure figure (Line (a, { b.x, a.y }));
    figure.addLine ({ { a.x, b.y }, b });
    figure.addLine ({ middle, a.y, middle, b.y }, Figure::Stroke::dashed);
    const double first = input.points[0].price, difference = input.points[1].price - first;
    figure.addLabelAt (input.chart.formatPrice (difference), { middle, a.y });
    if (first != 0)
        figure.addLabelAt (formatFixed (difference / first * 100, 2) + "%", { middle, b.y - Figure::labelHeight });
    return figure;
}

// Price levels at both points, and at two targets: where the price will be if it moves on by the same difference once or twice.
Figure measureTarget (const FigureInput& input)
{
    auto figure = shortLevelsOfPoints (input);
    const double first = input.points[0].price, second = input.points[1].price;
    if (first != second)
        for (const double times : { 1.0, 2.0 })
        {
            const double target = second + times * (second - first);
            const auto text = formatFixed (times * 100, 2) + "%(" + input.chart.formatPrice (target) + ")";
            addLevel (figure, horizontalBetweenPoints (input, target), text, Figure::Stroke::dashed);
        }
    return figure;
}

// Adds a scale to three points on the chart, which shows how far the price may go on from the third one. On this scale,
// 100% is as far as the price has moved from the first point to the second.
static void addWaveScale (Figure& figure, const FigureInput& input)
{
    constexpr float halfWidthOfMark = 10, textAboveMark = 3;
    const double firstMove = input.points[1].price - input.points[0].price;
    const auto scaleStart = input.at (2);
    float scaleEndY = scaleStart.y;
    for (const float ratio : moveRatios)
    {
        // Each mark is a short horizontal line with a text such as "50.00% 11.24" at its right end.
        const double price = input.points[2].price + ratio * firstMove;
        const float y = input.yOf (price), markRight = scaleStart.x + halfWidthOfMark;
        figure.addLine ({ scaleStart.x - halfWidthOfMark, y, markRight, y });
        figure.addLabelAt (formatFixed (ratio * 100, 2) + "% " + input.chart.formatPrice (price), { markRight, y - textAboveMark });
        scaleEndY = y;
    }

    // The last ratio is the largest, so the vertical line of the scale ends at its mark.
    figure.addLine ({ scaleStart, { scaleStart.x, scaleEndY } });
}

static void addLabelLeftOf (Figure& figure, Point point, const juce::String& text)
{
    constexpr float gap = 10, textRise = 3;
    const auto topLeft = point - Point (Figure::labelWidth + gap, textRise);
    figure.addLabel (text, { topLeft.x, topLeft.y, Figure::labelWidth, Figure::labelHeight }, juce::Justification::centredRight);
}

// Measures the waves between three points, and shows where the next wave may end.
Figure waveRuler (const FigureInput& input)
{
    const auto& points = input.points;
    Figure figure;
    for (size_t i = 1; i < points.size(); ++i)
        figure.addLine ({ input.at (i - 1), input.at (i) });

    const double firstWave = points[1].price - points[0].price;
    const bool canCompareWaves = points.size() > 2 && firstWave != 0;
    if (canCompareWaves)
        addWaveScale (figure, input);
    addLabelLeftOf (figure, input.at (0), input.chart.formatPrice (points[0].price));
    addLabelLeftOf (figure, input.at (1), input.chart.formatPrice (points[1].price));
    if (canCompareWaves)
    {
        const double secondWave = points[2].price - points[1].price;
        addLabelLeftOf (figure, input.at (2), formatFixed (secondWave / firstWave * 100, 2) + "%");
    }
    return figure;
}

// The larger solution of the equation a * x * x + b * x + c = 0.
static double findLargerSolution (double a, double b, double c) { return (-b + std::sqrt (std::max (0.0, b * b - 4 * a * c))) / (2 * a); }

namespace
{
struct Circle { juce::Point<double> centre; double radius; };

// A line whose y becomes less by `slope` for each pixel to the right. On the screen, it rises, as y grows downwards.
struct FallingLine
{
    double heightAtZero, slope;
    double getY (double x) const { return heightAtZero - slope * x; }
};

// Finds the straight line through both places where two circles cross. Their centres must have different heights.
FallingLine findLineThroughCrossings (const Circle& first, const Circle& second)
{
    // The points of a circle fulfil (x - centre.x)² + (y - centre.y)² = radius². The equation of the first circle less
    // that of the second one is the equation of the line.
    const double x1 = first.centre.x, y1 = first.centre.y, x2 = second.centre.x, y2 = second.centre.y;
    const double radius1 = first.radius, radius2 = second.radius;
    const double slope = (x1 - x2) / (y1 - y2);
    const double heightAtZero = (radius2 * radius2 - radius1 * radius1 + x1 * x1 - x2 * x2 + y1 * y1 - y2 * y2) / (2 * (y1 - y2));
    return { heightAtZero, slope };
}

// Of the two places where a line crosses a circle, finds the one farther right.
juce::Point<double> findCrossingFartherRight (const FallingLine& line, const Circle& circle)
{
    // The points of the circle fulfil (x - centre.x)² + (y - centre.y)² = radius², and those of the line fulfil
    // y = heightAtZero - slope * x. Where both cross, (x - centreX)² + (height - slope * x)² = radius².
    const double height = line.heightAtZero - circle.centre.y, centreX = circle.centre.x;

    // Multiplied out, this equation becomes a * x² + b * x + c = 0.
    const double a = 1 + line.slope * line.slope;
    const double b = -2 * (centreX + line.slope * height);
    const double c = centreX * centreX + juce::square (height) - circle.radius * circle.radius;
    const double x = findLargerSolution (a, b, c);
    return { x, line.getY (x) };
}

// Of the two places where two circles cross, finds the one farther right. Their centres must have different heights.
juce::Point<double> findCrossingFartherRight (const Circle& first, const Circle& second)
{
    return findCrossingFartherRight (findLineThroughCrossings (first, second), second);
}
}

// Finds the third corner of a triangle that has 105 degrees at its left corner and 45 degrees at its right corner.
// Two places fit, one on each side of the line between the given corners. This is the one farther right.
static Point findThirdCorner (Point left, Point right)
{
    // The angles of a triangle are 180 degrees together, so 30 degrees remain for the third corner.
    const double sineAtLeft = std::sin (juce::degreesToRadians (105.0)), sineAtRight = std::sin (juce::degreesToRadians (45.0));
    const double sineAtThird = std::sin (juce::MathConstants<double>::pi / 6);

    // Each side is proportional to the sine of the opposite angle: leftToThird, for example, to the sine at the right.
    const float leftToRight = left.getDistanceFrom (right);
    const double leftToThird = leftToRight * sineAtRight / sineAtThird, rightToThird = leftToRight * sineAtLeft / sineAtThird;

    // The third corner is where a circle around the left corner crosses a circle around the right corner.
    const auto corner = findCrossingFartherRight (Circle { left.toDouble(), leftToThird }, Circle { right.toDouble(), rightToThird });
    return { static_cast<float> (std::trunc (corner.x)), static_cast<float> (std::trunc (corner.y)) };
}

// A triangle with fixed angles. The user places two corners. If their line is horizontal or vertical, only this line is shown.
Figure triangleWithFixedAngles (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure (Line (a, b));
    if (a.x == b.x || a.y == b.y)
        return figure;
    const auto thirdCorner = a.x < b.x ? findThirdCorner (a, b) : findThirdCorner (b, a);
    figure.addLine ({ a, thirdCorner }, Figure::Stroke::dashed);
    figure.addLine ({ b, thirdCorner }, Figure::Stroke::dashed);
    return figure;
}
}
