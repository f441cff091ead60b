// Times: periods, ratios and rulers, counted in bars.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
// Negative if the second place is further left.
int countBars (float fromX, float toX, const FigureChart& chart) { return static_cast<int> (std::round ((toX - fromX) / chart.barStep)); }

bool isOnChart (float x, const FigureChart& chart) { return x >= 0 && x <= chart.width; }

// An upright line over the whole chart, with a label at its lower end.
void addTime (Figure& figure, float x, const juce::String& label, const FigureChart& chart)
{
    figure.addLine (verticalAt (x, chart));
    if (label.isNotEmpty())
        figure.addLabelAt (label, { x + 1, chart.height - Figure::labelHeight });
}

// An upright line from a place down to the lower edge of the chart, with a label at its lower end.
void addTimeBelow (Figure& figure, Point place, const juce::String& label, Figure::Stroke stroke, const FigureChart& chart)
{
    figure.addLine ({ place, { place.x, chart.height } }, stroke);
    figure.addLabelAt (label, { place.x + 1, chart.height - Figure::labelHeight });
}

// How many bars the first two points are apart; 0 while the second one is still missing.
int countBarsOfPeriod (const FigureInput& input)
{
    return input.size() > 1 ? std::abs (countBars (input.at (0).x, input.at (1).x, input.chart)) : 0;
}

// Upright lines at the first two points, which show a period. The first is labelled 0, the second with the number of bars between them.
Figure markPeriod (const FigureInput& input)
{
    Figure figure;
    addTime (figure, input.at (0).x, "0", input.chart);
    if (input.size() > 1)
        addTime (figure, input.at (1).x, juce::String (countBarsOfPeriod (input)), input.chart);
    return figure;
}
}

// Upright lines that repeat the period between the two points, on to the edge of the chart.
Figure equalPeriods (const FigureInput& input)
{
    const auto& chart = input.chart;
    auto figure = markPeriod (input);
    const int bars = countBarsOfPeriod (input);
    if (bars == 0)
        return figure;

    const float second = input.at (1).x, period = second - input.at (0).x;
    const bool goesRight = period > 0;
    const float nearEdge = goesRight ? 0 : chart.width;  // lines before this edge are out of view, and skipped
    const float periodsToEdge = std::floor ((nearEdge - second) / period);
    float x = second + std::max (1.0f, periodsToEdge) * period;
    while (goesRight ? x < chart.width : x > 0)
    {
        if (isOnChart (x, chart))
            addTime (figure, x, juce::String (bars), chart);
        x += period;
    }
    return figure;
}

// Upright lines whose distances grow by the Fibonacci numbers: 1, 2, 3, 5 ... times the period between the two points. Each is labelled
// with its distance from the line before, in bars.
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
            addTime (figure, x, juce::String (number * bars), input.chart);
    }
    return figure;
}

// Upright lines at the three points, and further ones in the way of the Fibonacci numbers: the distance of each from the first point is
// the sum of the two distances before it. They are labelled with this distance, in bars.
Figure freeFibonacci (const FigureInput& input)
{
    auto figure = markPeriod (input);
    if (input.size() < 3)
        return figure;
    struct Distance { float pixels; int bars; };
    const float start = input.at (0).x;
    Distance previous { input.at (1).x - start, countBarsOfPeriod (input) };
    Distance latest { input.at (2).x - start, std::abs (countBars (start, input.at (2).x, input.chart)) };
    addTime (figure, input.at (2).x, juce::String (latest.bars), input.chart);
    const bool goesRight = previous.pixels >= 0 && latest.pixels >= 0, isGrowing = previous.bars > 0 && previous.bars < latest.bars;
    if (! goesRight || ! isGrowing)
        return figure;

    while (start + latest.pixels < input.chart.width)
    {
        const Distance next { previous.pixels + latest.pixels, previous.bars + latest.bars };
        previous = latest;
        latest = next;
        addTime (figure, start + latest.pixels, juce::String (latest.bars), input.chart);
    }
    return figure;
}

// Upright lines at the ratios of the golden section between the two points (0 and 1) and beyond. The line at 0 says how many bars lie
// between the points, the others say their ratio.
Figure fibonacciTimes (const FigureInput& input)
{
    Figure figure;
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const auto add = [&] (float x, const juce::String& label)
    {
        figure.addLine ({ x, a.y, x, b.y });
        figure.addLabelAt (label, { x + 1, a.y - Figure::labelHeight });
    };
    const int bars = countBars (a.x, b.x, input.chart);
    add (a.x, juce::String (bars));
    add (b.x, "1");
    if (bars == 0)
        return figure;
    for (const juce::String ratio : { "0.382", "0.618", "1.382", "1.618", "2", "2.382", "2.618", "4.236", "6.853", "11.088" })
    {
        const float exactX = a.x + ratio.getFloatValue() * (b.x - a.x);
        const float wholeBars = std::round ((exactX - a.x) / input.chart.barStep);
        add (a.x + wholeBars * input.chart.barStep, ratio);
    }
    return figure;
}

// Upright lines 4, 9, 16, 25 ... bars after the point: at the square numbers.
Figure squarePeriods (const FigureInput& input)
{
    const float start = input.last().x;
    Figure figure;
    addTime (figure, start, "0", input.chart);
    for (int root = 2; root <= 18; ++root)
    {
        const int bars = root * root;
        const float x = start + static_cast<float> (bars) * input.chart.barStep;
        if (isOnChart (x, input.chart))
            addTime (figure, x, juce::String (bars), input.chart);
    }
    return figure;
}

// Upright lines at both points, joined by a level one that says how many bars lie between them.
Figure timeRuler (const FigureInput& input)
{
    Figure figure (verticalAt (input.at (0).x, input.chart));
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    figure.addLine (verticalAt (b.x, input.chart));
    figure.addLine ({ a, { b.x, a.y } });
    figure.addLabel (formatBarCount (countBarsOfPeriod (input)),
                     { (a.x + b.x - Figure::labelWidth) / 2, a.y - Figure::labelHeight, Figure::labelWidth, Figure::labelHeight },
                     juce::Justification::centred);
    return figure;
}

// Measures the time from the first point to the second, and marks where the next period may end: dashed lines stand as many bars after
// the third point as the first period has, and parts and multiples of that.
Figure periodRuler (const FigureInput& input)
{
    using Stroke = Figure::Stroke;
    const auto& chart = input.chart;
    Figure figure;
    addTimeBelow (figure, input.at (0), "0", Stroke::userStyle, chart);
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const int firstPeriod = countBarsOfPeriod (input);
    addTimeBelow (figure, b, juce::String (firstPeriod), Stroke::userStyle, chart);
    figure.addLine ({ a, b });
    if (input.size() < 3)
        return figure;

    const auto c = input.at (2);
    addTimeBelow (figure, c, juce::String (std::abs (countBars (b.x, c.x, chart))), Stroke::userStyle, chart);
    figure.addLine ({ b, c });
    if (a.x == b.x)
        return figure;
    const float step = a.x > b.x ? -chart.barStep : chart.barStep;               // the marks go on in the direction of the first period
    float lastMarkX = c.x;
    for (const float ratio : { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f })
    {
        const int bars = static_cast<int> (std::round (static_cast<float> (firstPeriod) * ratio));
        lastMarkX = c.x + static_cast<float> (bars) * step;
        addTimeBelow (figure, { lastMarkX, c.y }, juce::String (bars), Stroke::dashed, chart);
    }
    figure.addLine ({ c, { lastMarkX, c.y } }, Stroke::dashed);
    return figure;
}

// Upright lines at both points, and one as far on the other side of the first.
Figure symmetricTimes (const FigureInput& input)
{
    const float axis = input.at (0).x;
    Figure figure (verticalAt (axis, input.chart));
    if (input.size() > 1)
        for (const float x : { input.at (1).x, 2 * axis - input.at (1).x })
            figure.addLine (verticalAt (x, input.chart));
    return figure;
}

// The line between both points, its mirror image at an upright axis through the first point, and the axis. The mirror image goes on to
// the edge of the chart.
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
