// Times: periods, ratios and rulers, counted in bars.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
// Negative if the second place is further left.
int countBars (float fromX, float toX, const FigureChart& chart) { return static_cast<int> (std::round ((toX - fromX) / chart.barStep)); }

bool isOnChart (float x, const FigureChart& chart) { return x >= 0 && x <= chart.width; }

// A vertical line from a place down to the lower edge of the chart, with a label at its lower end.
void addLineDownFrom (Figure& figure, Point place, const juce::String& label, const FigureChart& chart,
                      Figure::Stroke stroke = Figure::Stroke::userStyle)
{
    figure.addLine ({ place, { place.x, chart.height } }, stroke);
    figure.addLabelAt (label, { place.x + 1, chart.height - Figure::labelHeight });
}

// A vertical line over the whole chart, with a label at its lower end.
void addVerticalLine (Figure& figure, float x, const juce::String& label, const FigureChart& chart)
{
    addLineDownFrom (figure, { x, 0 }, label, chart);
}

// The period between the first two points.
int countBarsOfPeriod (const FigureInput& input) { return std::abs (countBars (input.at (0).x, input.at (1).x, input.chart)); }

// Vertical lines at the first two points, which show a period. The first is labelled 0, the second with the number of bars between them.
Figure drawFirstTwoLines (const FigureInput& input)
{
    Figure figure;
    addVerticalLine (figure, input.at (0).x, "0", input.chart);
    addVerticalLine (figure, input.at (1).x, juce::String (countBarsOfPeriod (input)), input.chart);
    return figure;
}

struct Distance { float pixels; int bars; };             // the same distance in both units

Distance distanceBetween (float fromX, float toX, const FigureChart& chart) { return { toX - fromX, countBars (fromX, toX, chart) }; }

// Adds vertical lines until one reaches the right edge of the chart. Each is as far from the start as the two lines before it together.
void addFibonacciLines (Figure& figure, float start, Distance previous, Distance latest, const FigureChart& chart)
{
    while (start + latest.pixels < chart.width)
    {
        const Distance next { previous.pixels + latest.pixels, previous.bars + latest.bars };
        addVerticalLine (figure, start + next.pixels, juce::String (next.bars), chart);
        previous = latest;
        latest = next;
    }
}
}

// A vertical line is repeated at equal distances: to the right, or to the left if `distance` is negative. If the line
// (at the x `start`) is far out of view, this skips all repetitions before the chart but the last, and returns its x.
// Example: from -1000, with the distance 300, repetitions stand at -700, -400, -100, 200 ... The result is -100.
static float skipRepetitionsBeforeChart (float start, float distance, const FigureChart& chart)
{
    // Repetitions to the right enter the chart at its left edge (0), and repetitions to the left at its right edge.
    const float edgeOfEntry = distance > 0 ? 0 : chart.width;
    const float repetitionsBeforeChart = std::floor ((edgeOfEntry - start) / distance);

    // If no repetition lies before the chart, the result is the first one.
    const float numberOfRepetition = std::max (1.0f, repetitionsBeforeChart);
    return start + numberOfRepetition * distance;
}

static bool hasNotPassedChart (float x, float distance, const FigureChart& chart) { return distance > 0 ? x < chart.width : x > 0; }

// Repeats a vertical line at equal distances up to the edge of the chart: to the right, or to the left if `distance` is
// negative. `start` is the x of the line itself, which may be out of view.
static void repeatLine (Figure& figure, float start, float distance, const juce::String& label, const FigureChart& chart)
{
    // The first x may be that of the last repetition before the chart, where no line is drawn. The loop ends when x has
    // passed the chart: at the right edge, or at the left edge if `distance` is negative.
    for (float x = skipRepetitionsBeforeChart (start, distance, chart); hasNotPassedChart (x, distance, chart); x += distance)
        if (isOnChart (x, chart))
            addVerticalLine (figure, x, label, chart);
}

// Draws vertical lines at both points, and more at the same distance up to the edge of the chart. Their labels tell this distance in bars.
Figure equalPeriods (const FigureInput& input)
{
    auto figure = drawFirstTwoLines (input);
    const int distanceInBars = countBarsOfPeriod (input);
    const float first = input.at (0).x, second = input.at (1).x;
    if (distanceInBars > 0)
        repeatLine (figure, second, second - first, juce::String (distanceInBars), input.chart);
    return figure;
}

// Vertical lines whose distances grow by the Fibonacci numbers: 1, 2, 3, 5 ... times the first period. Labels tell these distances in bars.
Figure fibonacciPeriods (const FigureInput& input)
{
    auto figure = drawFirstTwoLines (input);
    const int bars = countBarsOfPeriod (input);
    if (bars == 0)
        return figure;
    const float period = input.at (1).x - input.at (0).x;
    float x = input.at (1).x;
    for (const int number : { 1, 2, 3, 5, 8, 13, 21, 34, 55, 89, 144, 233, 377, 610, 987, 1597 })
    {
        x += static_cast<float> (number) * period;
        if (isOnChart (x, input.chart))
            addVerticalLine (figure, x, juce::String (number * bars), input.chart);
    }
    return figure;
}

// Draws vertical lines at three points that the user places on the chart. If the points go from left to right, more
// lines follow. Their distances from the first line grow like the Fibonacci numbers: each is the sum of the last two.
// Example: if the second and the third line are 2 and 3 days from the first, the next are 5, 8 and 13 days from it.
Figure freeFibonacci (const FigureInput& input)
{
    auto figure = drawFirstTwoLines (input);

    // The user hasn't placed the third point yet.
    if (input.numPoints() < 3)
        return figure;

    // Labels tell the distance from the first line in bars. A bar stands for a day, for instance.
    const float first = input.at (0).x, second = input.at (1).x, third = input.at (2).x;
    const auto firstToSecond = distanceBetween (first, second, input.chart), firstToThird = distanceBetween (first, third, input.chart);
    const juce::String labelOfThird (std::abs (firstToThird.bars));
    addVerticalLine (figure, third, labelOfThird, input.chart);

    const bool goFromLeftToRight = 0 < firstToSecond.bars && firstToSecond.bars < firstToThird.bars;
    if (goFromLeftToRight)
        addFibonacciLines (figure, first, firstToSecond, firstToThird, input.chart);
    return figure;
}

// The place of the bar that is nearest to x. The points that the user has set lie on bars, too.
static float findNearestBar (float x, const FigureInput& input)
{
    const float someBar = input.at (0).x, barStep = input.chart.barStep;
    return someBar + std::round ((x - someBar) / barStep) * barStep;
}

// Draws lines at two points, and at Fibonacci ratios of the time between them. The first line tells this time in bars, each other line its ratio.
Figure fibonacciTimes (const FigureInput& input)
{
    const auto start = input.at (0), end = input.at (1);
    Figure figure;
    const auto addLine = [&] (float x, const juce::String& label)
    {
        figure.addLine ({ x, start.y, x, end.y });
        figure.addLabelAt (label, { x + 1, start.y - Figure::labelHeight });
    };
    const int timeInBars = countBars (start.x, end.x, input.chart);
    addLine (start.x, juce::String (timeInBars));
    addLine (end.x, "1");
    if (timeInBars == 0)
        return figure;
    for (const juce::String ratio : { "0.382", "0.618", "1.382", "1.618", "2", "2.382", "2.618", "4.236", "6.853", "11.088" })
        addLine (findNearestBar (start.x + ratio.getFloatValue() * (end.x - start.x), input), ratio);
    return figure;
}

// Vertical lines 4, 9, 16 ... 324 bars after the point: at the square numbers.
Figure squarePeriods (const FigureInput& input)
{
    const float start = input.lastPoint().x;
    Figure figure;
    addVerticalLine (figure, start, "0", input.chart);
    for (int root = 2; root <= 18; ++root)
    {
        const int bars = root * root;
        const float x = start + static_cast<float> (bars) * input.chart.barStep;
        if (isOnChart (x, input.chart))
            addVerticalLine (figure, x, juce::String (bars), input.chart);
    }
    return figure;
}

// Vertical lines at both points, joined by a horizontal line that says how many bars lie between them.
Figure timeRuler (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure (verticalAt (a.x, input.chart));
    figure.addLine (verticalAt (b.x, input.chart));
    figure.addLine ({ a, { b.x, a.y } });
    figure.addLabel (formatBarCount (countBarsOfPeriod (input)),
                     { (a.x + b.x - Figure::labelWidth) / 2, a.y - Figure::labelHeight, Figure::labelWidth, Figure::labelHeight },
                     juce::Justification::centred);
    return figure;
}

// Adds a line from one point to the next, and writes below the second one how many bars lie between them.
static void addPeriod (Figure& figure, Point from, Point to, const FigureChart& chart)
{
    addLineDownFrom (figure, to, juce::String (std::abs (countBars (from.x, to.x, chart))), chart);
    figure.addLine ({ from, to });
}

// The user has marked a period on the chart, and the `start` of a second one. This adds dashed lines where the second
// period may end. Periods are counted in bars, each of which stands for a day, for instance.
static void addForecast (Figure& figure, Point start, int barsOfFirstPeriod, const FigureChart& chart)
{
    // The second period may last 0.382 to 2.618 times as long as the first. If the user has marked the first period
    // from right to left, its number of bars is negative, and the second period leads to the left, too.
    auto possibleEnd = start;
    for (const float ratio : { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f })
    {
        const int bars = static_cast<int> (std::round (static_cast<float> (barsOfFirstPeriod) * ratio));
        possibleEnd.x = start.x + static_cast<float> (bars) * chart.barStep;
        addLineDownFrom (figure, possibleEnd, juce::String (std::abs (bars)), chart, Figure::Stroke::dashed);
    }

    // A horizontal line joins the dashed lines. It leads from `start` to the farthest possible end, the last one above.
    figure.addLine ({ start, possibleEnd }, Figure::Stroke::dashed);
}

// Draws a ruler for time on the chart. It counts the bars between three points that the user places, and shows where a
// period like the first may end if it begins at the third point. A bar stands for a day, for instance.
Figure periodRuler (const FigureInput& input)
{
    const auto first = input.at (0), second = input.at (1);
    Figure figure;
    addLineDownFrom (figure, first, "0", input.chart);
    addPeriod (figure, first, second, input.chart);

    // The user hasn't placed the third point yet.
    if (input.numPoints() < 3)
        return figure;

    const auto third = input.at (2);
    addPeriod (figure, second, third, input.chart);

    // Without a distance between the first two points, there is no period that could be repeated.
    if (first.x != second.x)
        addForecast (figure, third, countBars (first.x, second.x, input.chart), input.chart);
    return figure;
}

// Vertical lines at both points, and one as far on the other side of the first.
Figure symmetricTimes (const FigureInput& input)
{
    const float axis = input.at (0).x, second = input.at (1).x;
    Figure figure (verticalAt (axis, input.chart));
    for (const float x : { second, 2 * axis - second })
        figure.addLine (verticalAt (x, input.chart));
    return figure;
}

// The line between both points, a vertical axis through the first one, and the mirror image of the line, which goes on to the edge of the chart.
Figure symmetricAngle (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const Point mirroredB (2 * a.x - b.x, b.y);
    Figure figure (Line (a, b));
    figure.addLine ({ a, { a.x, b.y } });
    figure.addLine (extendRay ({ a, mirroredB }, input.chart));
    return figure;
}
}
