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

// The label of a level, for instance "0.382(11.24)".
juce::String ratioText (const FigureInput& input, double ratio, double price)
{
    return formatFixed (ratio, 3) + "(" + input.chart.formatPrice (price) + ")";
}

// Adds a level line with a text just below its left end. Where the line begins at the chart's edge, the text leaves room for the
// handle by which the user moves the line.
void addLevel (Figure& figure, const Line& line, const juce::String& text, Figure::Stroke stroke)
{
    const auto left = line.getStartX() < line.getEndX() ? line.getStart() : line.getEnd();
    const bool isAtEdge = left.x >= 0 && left.x < handleWidth;
    figure.addLine (line, stroke);
    if (text.isNotEmpty())
        figure.addLabelAt (text, { isAtEdge ? handleWidth : left.x, left.y });
}

// A level line at a price, from the first point's bar to the second point's.
Line spanAt (const FigureInput& input, double price)
{
    const float y = input.yOf (price);
    return { input.at (0).x, y, input.at (1).x, y };
}

// Short level lines at the prices of both points.
Figure levelsOfPoints (const FigureInput& input)
{
    Figure figure;
    for (const double price : { input.points[0].price, input.points[1].price })
        addLevel (figure, spanAt (input, price), formatFixed (price, 3), Figure::Stroke::userStyle);
    return figure;
}
}

// Levels as wide as the chart at the golden ratios between the first price (ratio 0) and the second one (ratio 1), and beyond it.
Figure goldenLevels (const FigureInput& input)
{
    Figure figure (horizontalAt (input.at (0).y, input.chart));
    if (input.size() < 2)
        return figure;
    const double first = input.points[0].price, second = input.points[1].price, span = first - second;
    addLevel (figure, horizontalAt (input.at (1).y, input.chart), ratioText (input, 1, second), Figure::Stroke::userStyle);
    if (span != 0)
        for (const float ratio : goldenRatios)
        {
            const double price = first - ratio * span;
            addLevel (figure, horizontalAt (input.yOf (price), input.chart), ratioText (input, ratio, price), Figure::Stroke::dashed);
        }
    return figure;
}

// A level at the price of the points, which both stand at the same height, and others at multiples of this price.
Figure goldenMultiples (const FigureInput& input)
{
    const double price = input.points.back().price;
    const float left = input.at (0).x, right = input.last().x, y = input.last().y;
    Figure figure;
    addLevel (figure, { left, y, right, y }, input.chart.formatPrice (price), Figure::Stroke::userStyle);
    for (const float factor : goldenFactors)
    {
        const float levelY = input.yOf (factor * price);
        addLevel (figure, { left, levelY, right, levelY }, ratioText (input, factor, factor * price), Figure::Stroke::dashed);
    }
    return figure;
}

// Levels between the bars of both points: at their prices, and at the golden ratios of the way from the first price to the second.
Figure goldenSpan (const FigureInput& input)
{
    if (input.size() < 2)
        return {};
    auto figure = levelsOfPoints (input);
    const double first = input.points[0].price, second = input.points[1].price;
    if (first != second)
        for (const float ratio : spanRatios)
        {
            const double price = first - ratio * (first - second);
            addLevel (figure, spanAt (input, price), ratioText (input, ratio, price), Figure::Stroke::dashed);
        }
    return figure;
}

// Adds a point for each level that follows from the two prices that the user has chosen: 10%, 20% ... of the way from the first to the
// second. As points, the user can move these levels one by one.
Points addPercentLevels (const FigureInput& input)
{
    auto points = input.points;
    const bool isFinished = points.size() != 2;
    if (isFinished || points[0].price == points[1].price)
        return points;
    const double first = points[0].price, span = first - points[1].price;
    for (const float ratio : percentRatios)
    {
        auto level = points[0];
        level.price = first - ratio * span;
        level.y = input.yOf (level.price);
        points.push_back (level);
    }
    return points;
}

// Levels at the prices of all points. Each says how far it is on the way from the first price to the second.
Figure percentLevels (const FigureInput& input)
{
    Figure figure (horizontalAt (input.at (0).y, input.chart));
    if (input.size() < 2)
        return figure;
    const double first = input.points[0].price, second = input.points[1].price, span = first - second;
    addLevel (figure, horizontalAt (input.at (1).y, input.chart), ratioText (input, 1, second), Figure::Stroke::userStyle);

    const auto points = input.isBeingPlaced ? addPercentLevels (input) : input.points;       // a finished drawing has all of them
    for (size_t i = 2; i < points.size(); ++i)
    {
        const auto text = span != 0 ? ratioText (input, (first - points[i].price) / span, points[i].price) : juce::String();
        addLevel (figure, horizontalAt (points[i].y, input.chart), text, Figure::Stroke::dashed);
    }
    return figure;
}

// Two level lines at the prices of the points, and between them the difference of these prices, also in percent.
Figure rangeRuler (const FigureInput& input)
{
    Figure figure;
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const float middle = (a.x + b.x) / 2;
    figure.addLine ({ a, { b.x, a.y } });
    figure.addLine ({ { a.x, b.y }, b });
    figure.addLine ({ middle, a.y, middle, b.y }, Figure::Stroke::dashed);
    const double first = input.points[0].price, difference = input.points[1].price - first;
    figure.addLabelAt (input.chart.formatPrice (difference), { middle, a.y });
    if (first != 0)
        figure.addLabelAt (formatFixed (difference / first * 100, 2) + "%", { middle, b.y - Figure::labelHeight });
    return figure;
}

// Levels at the prices of both points, and at two targets: where the price will be if it moves on by the same difference once or twice.
Figure measureTarget (const FigureInput& input)
{
    if (input.size() < 2)
        return {};
    auto figure = levelsOfPoints (input);
    const double first = input.points[0].price, second = input.points[1].price;
    if (first != second)
        for (const double times : { 1.0, 2.0 })
        {
            const double target = second + times * (second - first);
            const auto text = formatFixed (times * 100, 2) + "%(" + input.chart.formatPrice (target) + ")";
            addLevel (figure, spanAt (input, target), text, Figure::Stroke::dashed);
        }
    return figure;
}

// An upright scale at the third point of a wave ruler. It marks where the next wave ends if it is as high as the first one (100%), and if
// it is a part or a multiple of that.
static void addWaveScale (Figure& figure, const FigureInput& input)
{
    constexpr float halfMark = 10, textRise = 3;
    const double firstWave = input.points[1].price - input.points[0].price;
    const auto base = input.at (2);
    float lastMarkY = base.y;
    for (const float ratio : waveRatios)
    {
        const double price = input.points[2].price + ratio * firstWave;
        const float y = input.yOf (price);
        figure.addLine ({ base.x - halfMark, y, base.x + halfMark, y });
        figure.addLabelAt (formatFixed (ratio * 100, 2) + "% " + input.chart.formatPrice (price), { base.x + halfMark, y - textRise });
        lastMarkY = y;
    }
    figure.addLine ({ base, { base.x, lastMarkY } });
}

// Measures waves: a line through the three points, and at the third one a scale for the next wave. The first two points are labelled
// with their prices. The third one says how high the second wave is, in percent of the first.
Figure waveRuler (const FigureInput& input)
{
    const auto& points = input.points;
    Figure figure;
    for (size_t i = 1; i < points.size(); ++i)
        figure.addLine ({ input.at (i - 1), input.at (i) });

    const auto addLabelBefore = [&] (size_t point, const juce::String& text)
    {
        constexpr float gap = 10, textRise = 3;
        const auto place = input.at (point) - juce::Point<float> (Figure::labelWidth + gap, textRise);
        figure.addLabel (text, { place.x, place.y, Figure::labelWidth, Figure::labelHeight }, juce::Justification::centredRight);
    };
    const bool hasWavesToCompare = points.size() > 2 && points[0].price != points[1].price;
    if (hasWavesToCompare)
        addWaveScale (figure, input);
    for (size_t i = 0; i < std::min<size_t> (points.size(), 2); ++i)
        addLabelBefore (i, input.chart.formatPrice (points[i].price));
    if (hasWavesToCompare)
    {
        const double firstWave = points[1].price - points[0].price, secondWave = points[2].price - points[1].price;
        addLabelBefore (2, formatFixed (secondWave / firstWave * 100, 2) + "%");
    }
    return figure;
}

// Where two circles cross; of the two places, the one further right. The centres have different heights.
static juce::Point<double> findRightCrossing (juce::Point<double> centre1, double radius1, juce::Point<double> centre2, double radius2)
{
    const double x1 = centre1.x, y1 = centre1.y, x2 = centre2.x, y2 = centre2.y;

    // Both places lie on the line y = offset - slope * x.
    const double slope = (x1 - x2) / (y1 - y2);
    const double offset = (radius2 * radius2 - radius1 * radius1 + x1 * x1 - x2 * x2 + y1 * y1 - y2 * y2) / (2 * (y1 - y2));

    // In the equation of the second circle, this y leaves a quadratic equation for x: a * x * x + b * x + c = 0.
    const double a = 1 + slope * slope, b = -2 * (x2 + slope * (offset - y2)), c = x2 * x2 + juce::square (offset - y2) - radius2 * radius2;
    const double x = (-b + std::sqrt (std::max (0.0, b * b - 4 * a * c))) / (2 * a);
    return { x, offset - slope * x };
}

// A triangle over the line between both points. Its angles are 105 degrees at the left point, 45 at the right one and 30 at the tip.
Figure solutionPoint (const FigureInput& input)
{
    const Line line (input.at (0), input.at (1));
    Figure figure (line);
    if (line.getStartX() == line.getEndX() || line.getStartY() == line.getEndY())
        return figure;                                   // only a slanted line gets a triangle

    // The law of sines: the sides are to each other as the sines of the angles opposite to them.
    const bool goesRight = line.getEndX() > line.getStartX();
    const auto left = goesRight ? line.getStart() : line.getEnd(), right = goesRight ? line.getEnd() : line.getStart();
    const double length = line.getLength(), sineAtTip = std::sin (juce::MathConstants<double>::pi / 6);
    const double rightToTip = length * std::sin (juce::degreesToRadians (105.0)) / sineAtTip;
    const double leftToTip = length * std::sin (juce::degreesToRadians (45.0)) / sineAtTip;
    const auto crossing = findRightCrossing (left.toDouble(), leftToTip, right.toDouble(), rightToTip);

    const Point tip (static_cast<float> (std::trunc (crossing.x)), static_cast<float> (std::trunc (crossing.y)));   // on a whole pixel
    figure.addLine ({ line.getStart(), tip }, Figure::Stroke::dashed);
    figure.addLine ({ line.getEnd(), tip }, Figure::Stroke::dashed);
    return figure;
}
}
