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
void addLineDownFrom (Figure& figure, Point place, const juce::String& label, Figure::Stroke stroke, const FigureChart& chart)
{
    figure.addLine ({ place, { place.x, chart.height } }, stroke);
    figure.addLabelAt (label, { place.x + 1, chart.height - Figure::labelHeight });
}

// A vertical line over the whole chart, with a label at its lower end.
void addVerticalLine (Figure& figure, float x, const juce::String& label, const FigureChart& chart)
{
    addLineDownFrom (figure, { x, 0 }, label, Figure::Stroke::userStyle, chart);
}

// The period between the first two points.
int countBarsOfPeriod (const FigureInput& input) { return std::abs (countBars (input.at (0).x, input.at (1).x, input.chart)); }

// Vertical lines at the first two points, which show a period. The first is labelled 0, the second with the number of bars between them.
Figure markPeriod (const FigureInput& input)
{
    Figure figure;
    addVerticalLine (figure, input.at (0).x, "0", input.chart);
    addVerticalLine (figure, input.at (1).x, juce::String (countBarsOfPeriod (input)), input.chart);
    return figure;
}
}

// Lines follow a start, each a period after the line before; a negative period leads to the left. Finds the first of these lines that may be in view.
// When the user has scrolled far away from the start, thousands of lines before the chart are skipped.
static float skipLinesBeforeChart (float start, float period, const FigureChart& chart)
{
    const float edgeTowardsStart = period > 0 ? 0 : chart.width;
    const float periodsToEdge = std::floor ((edgeTowardsStart - start) / period);            // negative if the start is in view
    return start + std::max (1.0f, periodsToEdge) * period;
}

// Vertical lines that repeat the period between both points, on to the edge of the chart. All are labelled with the bars of this period.
Figure equalPeriods (const FigureInput& input)
{
    const auto& chart = input.chart;
    auto figure = markPeriod (input);
    const int bars = countBarsOfPeriod (input);
    if (bars == 0)
        return figure;

    const float second = input.at (1).x, period = second - input.at (0).x;
    const auto isBeforeLastEdge = [&] (float x) { return period > 0 ? x < chart.width : x > 0; };
    for (float x = skipLinesBeforeChart (second, period, chart); isBeforeLastEdge (x); x += period)
        if (isOnChart (x, chart))
            addVerticalLine (figure, x, juce::String (bars), chart);
    return figure;
}

// Vertical lines whose distances grow by the Fibonacci numbers: 1, 2, 3, 5 ... times the first period. Labels tell these distances in bars.
Figure fibonacciPeriods (const FigureInput& input)
{
    auto figure = markPeriod (input);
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

// Vertical lines at three points and beyond, labelled with their distance from the first point. Each further distance is the sum of the two
// distances before it, as with the Fibonacci numbers. Lines only follow if each of the three points is farther right than the one before.
Figure freeFibonacci (const FigureInput& input)
{
    auto figure = markPeriod (input);
    if (input.numPoints() < 3)
        return figure;
    struct Distance { float pixels; int bars; };
    const float start = input.at (0).x, third = input.at (2).x;
    Distance previous { input.at (1).x - start, countBarsOfPeriod (input) };
    Distance latest { third - start, std::abs (countBars (start, third, input.chart)) };
    addVerticalLine (figure, third, juce::String (latest.bars), input.chart);

    const bool isSecondFartherRight = previous.pixels >= 0 && previous.bars > 0;
    const bool isThirdFartherRight = latest.pixels >= 0 && latest.bars > previous.bars;
    if (! isSecondFartherRight || ! isThirdFartherRight)
        return figure;

    while (start + latest.pixels < input.chart.width)
    {
        const Distance next { previous.pixels + latest.pixels, previous.bars + latest.bars };
        previous = latest;
        latest = next;
        addVerticalLine (figure, start + latest.pixels, juce::String (latest.bars), input.chart);
    }
    return figure;
}

// Vertical lines at both points, and at golden ratios of the time between them. The first line is labelled with the number of bars of this time,
// each other line with its ratio. All lines stand on bars, so the places of the ratios are rounded.
Figure fibonacciTimes (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    const auto addLine = [&] (float x, const juce::String& label)
    {
        figure.addLine ({ x, a.y, x, b.y });
        figure.addLabelAt (label, { x + 1, a.y - Figure::labelHeight });
    };
    const int bars = countBars (a.x, b.x, input.chart);
    addLine (a.x, juce::String (bars));
    addLine (b.x, "1");
    if (bars == 0)
        return figure;
    for (const juce::String ratio : { "0.382", "0.618", "1.382", "1.618", "2", "2.382", "2.618", "4.236", "6.853", "11.088" })
    {
        const float exactX = a.x + ratio.getFloatValue() * (b.x - a.x);
        const float wholeBars = std::round ((exactX - a.x) / input.chart.barStep);
        addLine (a.x + wholeBars * input.chart.barStep, ratio);
    }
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

// Measures two periods between three points, in bars. Dashed lines mark where the next period may end: at parts and multiples of the first one.
Figure periodRuler (const FigureInput& input)
{
    using Stroke = Figure::Stroke;
    const auto& chart = input.chart;
    const auto a = input.at (0), b = input.at (1);
    const int firstPeriod = countBarsOfPeriod (input);
    Figure figure;
    addLineDownFrom (figure, a, "0", Stroke::userStyle, chart);
    addLineDownFrom (figure, b, juce::String (firstPeriod), Stroke::userStyle, chart);
    figure.addLine ({ a, b });
    if (input.numPoints() < 3)
        return figure;

    const auto c = input.at (2);
    const int secondPeriod = std::abs (countBars (b.x, c.x, chart));
    addLineDownFrom (figure, c, juce::String (secondPeriod), Stroke::userStyle, chart);
    figure.addLine ({ b, c });
    if (a.x == b.x)
        return figure;

    const bool goesLeft = a.x > b.x;
    const float wayToNextBar = goesLeft ? -chart.barStep : chart.barStep;
    float lastMarkX = c.x;
    for (const float ratio : { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f })
    {
        const int bars = static_cast<int> (std::round (static_cast<float> (firstPeriod) * ratio));
        lastMarkX = c.x + static_cast<float> (bars) * wayToNextBar;
        addLineDownFrom (figure, { lastMarkX, c.y }, juce::String (bars), Stroke::dashed, chart);
    }
    figure.addLine ({ c, { lastMarkX, c.y } }, Stroke::dashed);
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

// The line between both points, a vertical axis through the first point, and the mirror image of the line on the other side of this axis.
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
