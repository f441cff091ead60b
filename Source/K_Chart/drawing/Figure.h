// What a drawn object looks like: lines, curves and texts, computed from its key points and the chart's scale.
#pragma once

#include <functional>

#include "K_Chart/drawing/LineData.h"
#include "K_Chart/pane/ChartView.h"
#include "QZ_Common/Text.h"

using Point = juce::Point<float>;
using Line = juce::Line<float>;

// The chart that a figure stands in.
struct FigureChart
{
    float width = 0, height = 0;
    float barStep = 8;                                   // pixels from bar to bar
    int decimals = 2;                                    // of the security's prices
    std::function<float (const KeyPoint& base, double price)> yOfPrice {};
    std::function<double (Point place)> priceAt {};
    std::function<std::vector<_KLINEDATA> (Point from, Point to)> barsBetween {};          // oldest first, also those out of view

    juce::String formatPrice (double price) const { return formatFixed (price, decimals); }
};

struct Figure
{
    enum class Stroke { userStyle, dashed, solid };      // userStyle: as the user chose for his lines
    enum class Fill { none, lineColour, backgroundColour };
    struct Piece { std::vector<Point> points {}; Stroke stroke = Stroke::userStyle; Fill fill = Fill::none; };
    struct Label { juce::String text {}; juce::Rectangle<float> area {}; juce::Justification justification = juce::Justification::centredLeft; };

    Figure() = default;
    explicit Figure (const Line& line, Stroke stroke = Stroke::userStyle) { addLine (line, stroke); }
    explicit Figure (std::vector<Point> path, Stroke stroke = Stroke::userStyle, Fill fill = Fill::none) { addPath (std::move (path), stroke, fill); }

    void addLine (const Line& line, Stroke stroke = Stroke::userStyle) { pieces.push_back ({ { line.getStart(), line.getEnd() }, stroke }); }
    void addPath (std::vector<Point> points, Stroke stroke = Stroke::userStyle, Fill fill = Fill::none)
    {
        pieces.push_back ({ std::move (points), stroke, fill });
    }
    void addLabel (const juce::String& text, juce::Rectangle<float> area, juce::Justification justification = juce::Justification::centredLeft)
    {
        labels.push_back ({ text, area, justification });
    }
    static constexpr float labelWidth = 100, labelHeight = 18;
    static constexpr float widthOfText = 0;              // for a label that only has a place: fitLabels() makes it as wide as its text
    void addLabelAt (const juce::String& text, Point topLeft) { addLabel (text, { topLeft.x, topLeft.y, labelWidth, labelHeight }); }

    void fitLabels (const juce::Font& font);
    juce::Rectangle<float> getBounds() const;            // without the width of the lines
    bool contains (Point place, float tolerance = 3.0f) const;
    void paint (juce::Graphics& g, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible) const;

    std::vector<Piece> pieces;
    std::vector<Label> labels;
    std::optional<juce::uint32> fixedColour;             // instead of the colour that the user chose
};

struct FigureInput
{
    const std::vector<KeyPoint>& points;                 // at least two, unless the tool needs only one; while placing, the last follows the mouse
    const Line_Data& data;
    const FigureChart& chart;
    bool isBeingPlaced = false;

    Point at (size_t index) const { return { points[index].x, points[index].y }; }
    Point lastPoint() const { return at (points.size() - 1); }
    size_t numPoints() const { return points.size(); }
    float yOf (double price) const { return chart.yOfPrice (points[0], price); }
};

// Geometry
Line extendToBounds (const Line& line, const FigureChart& chart);                // over the whole chart
Line extendRay (const Line& line, const FigureChart& chart);                     // from the start through the end to the edge
Line parallelThrough (const Line& line, Point place);
Line verticalAt (float x, const FigureChart& chart);
Line horizontalAt (float y, const FigureChart& chart);
Point mirror (Point place, const Line& line);
std::vector<_KLINEDATA> barsAlong (const Line& line, const FigureChart& chart);

// As rulers and boxes write a number of bars. T stands for a period of the chart.
inline juce::String formatBarCount (int bars) { return juce::String (bars) + "(T)"; }
