// Times: periods, ratios and rulers, counted in bars.
#include "K_Chart/drawing/Figures.h"

namespace figures
{
namespace
{
int barsBetween (float from, float to, const FigureChart& chart) { return juce::roundToInt (std::round ((to - from) / chart.barStep)); }

bool isOnChart (float x, const FigureChart& chart) { return x >= 0 && x <= chart.width; }

// Labels stand in a row along the lower edge.
void addTime (Figure& figure, float x, const juce::String& label, const FigureChart& chart)
{
    figure.add (verticalAt (x, chart));
    if (label.isNotEmpty())
        figure.addLabelAt (label, { x + 1, chart.height - Figure::labelHeight });
}

// The two times that the user gives, the second with its distance, which `bars` gets.
Figure twoTimes (const FigureInput& input, int& bars)
{
    Figure figure;
    addTime (figure, input.at (0).x, "0", input.chart);
    bars = input.size() > 1 ? std::abs (barsBetween (input.at (0).x, input.at (1).x, input.chart)) : 0;
    if (input.size() > 1)
        addTime (figure, input.at (1).x, juce::String (bars), input.chart);
    return figure;
}

void addDownwards (Figure& figure, Point from, const juce::String& label, Figure::Stroke stroke, const FigureChart& chart)
{
    figure.add ({ from, { from.x, chart.height } }, stroke);
    figure.addLabelAt (label, { from.x + 1, chart.height - Figure::labelHeight });
}
}

Figure equalPeriods (const FigureInput& input)
{
    int bars = 0;
    auto figure = twoTimes (input, bars);
    if (bars == 0)
        return figure;
    const float step = input.at (1).x - input.at (0).x;
    const float chartBegin = step > 0 ? 0 : input.chart.width;                   // lines outside the chart are left out
    const float stepsToChart = std::floor ((chartBegin - input.at (1).x) / step);
    for (float x = input.at (1).x + std::max (1.0f, stepsToChart) * step; step > 0 ? x < input.chart.width : x > 0; x += step)
        if (isOnChart (x, input.chart))
            addTime (figure, x, juce::String (bars), input.chart);
    return figure;
}

Figure fibonacciPeriods (const FigureInput& input)
{
    int bars = 0;
    auto figure = twoTimes (input, bars);
    if (bars == 0)
        return figure;
    const float period = input.at (1).x - input.at (0).x;
    float x = input.at (1).x;
    for (int gap = 1, next = 2, i = 0; i < 16; ++i)
    {
        x += static_cast<float> (gap) * period;
        if (isOnChart (x, input.chart))
            addTime (figure, x, juce::String (gap * bars), input.chart);
        gap = std::exchange (next, gap + next);
    }
    return figure;
}

Figure freeFibonacci (const FigureInput& input)
{
    int bars = 0;
    auto figure = twoTimes (input, bars);
    if (input.size() < 3)
        return figure;
    const float start = input.at (0).x;
    int last = std::abs (barsBetween (start, input.at (2).x, input.chart));
    addTime (figure, input.at (2).x, juce::String (last), input.chart);
    const bool isRightwards = input.at (1).x >= start && input.at (2).x >= start, isGrowing = bars > 0 && bars < last;
    if (! isRightwards || ! isGrowing)
        return figure;

    // Each distance is the sum of the two before it.
    float before = input.at (1).x - start, distance = input.at (2).x - start;
    for (int i = 0; i < 40 && start + distance < input.chart.width; ++i)
    {
        before = std::exchange (distance, before + distance);
        bars = std::exchange (last, bars + last);
        addTime (figure, start + distance, juce::String (last), input.chart);
    }
    return figure;
}

Figure fibonacciTimes (const FigureInput& input)
{
    Figure figure;
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const auto add = [&] (float x, const juce::String& label)
    {
        figure.add ({ x, a.y, x, b.y });
        figure.addLabelAt (label, { x + 1, a.y - Figure::labelHeight });
    };
    const int bars = barsBetween (a.x, b.x, input.chart);
    add (a.x, juce::String (bars));
    add (b.x, "1");
    if (bars != 0)
        for (const auto* ratio : { "0.382", "0.618", "1.382", "1.618", "2", "2.382", "2.618", "4.236", "6.853", "11.088" })
        {
            const float x = a.x + static_cast<float> (juce::String (ratio).getDoubleValue()) * (b.x - a.x);
            const float slot = std::round ((x - a.x) / input.chart.barStep);                 // in the middle of a bar
            add (a.x + slot * input.chart.barStep, ratio);
        }
    return figure;
}

Figure squarePeriods (const FigureInput& input)
{
    const float start = input.at (input.size() - 1).x;
    Figure figure;
    addTime (figure, start, "0", input.chart);
    for (int root = 2; root <= 18; ++root)
        if (const float x = start + static_cast<float> (root * root) * input.chart.barStep; isOnChart (x, input.chart))
            addTime (figure, x, juce::String (root * root), input.chart);
    return figure;
}

Figure timeRuler (const FigureInput& input)
{
    Figure figure;
    figure.add (verticalAt (input.at (0).x, input.chart));
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    figure.add (verticalAt (b.x, input.chart));
    figure.add ({ a, { b.x, a.y } });
    figure.addLabel (juce::String (std::abs (barsBetween (a.x, b.x, input.chart))) + "(T)",
                     { (a.x + b.x - Figure::labelWidth) / 2, a.y - Figure::labelHeight, Figure::labelWidth, Figure::labelHeight },
                     juce::Justification::centred);
    return figure;
}

Figure periodRuler (const FigureInput& input)
{
    using Stroke = Figure::Stroke;
    const auto& chart = input.chart;
    Figure figure;
    addDownwards (figure, input.at (0), "0", Stroke::styled, chart);
    if (input.size() < 2)
        return figure;
    const auto a = input.at (0), b = input.at (1);
    const int bars = std::abs (barsBetween (a.x, b.x, chart));
    addDownwards (figure, b, juce::String (bars), Stroke::styled, chart);
    figure.add ({ a, b });
    if (input.size() < 3)
        return figure;

    const auto c = input.at (2);
    addDownwards (figure, c, juce::String (std::abs (barsBetween (b.x, c.x, chart))), Stroke::styled, chart);
    figure.add ({ b, c });
    if (a.x == b.x)
        return figure;
    const float step = a.x > b.x ? -chart.barStep : chart.barStep;
    float x = c.x;
    for (const float ratio : { 0.382f, 0.618f, 1.0f, 1.382f, 1.618f, 2.0f, 2.382f, 2.618f })
    {
        const int count = juce::roundToInt (std::round (static_cast<float> (bars) * ratio));
        x = c.x + static_cast<float> (count) * step;
        addDownwards (figure, { x, c.y }, juce::String (count), Stroke::dashed, chart);
    }
    figure.add ({ c, { x, c.y } }, Stroke::dashed);
    return figure;
}

Figure symmetricTimes (const FigureInput& input)
{
    const float axis = input.at (0).x;
    Figure figure;
    figure.add (verticalAt (axis, input.chart));
    if (input.size() > 1)
        for (const float x : { input.at (1).x, 2 * axis - input.at (1).x })
            figure.add (verticalAt (x, input.chart));
    return figure;
}

Figure symmetricAngle (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure;
    figure.add ({ a, b });
    figure.add ({ a, { a.x, b.y } });
    figure.add (extendRay ({ a, { 2 * a.x - b.x, b.y } }, input.chart));
    return figure;
}
}
