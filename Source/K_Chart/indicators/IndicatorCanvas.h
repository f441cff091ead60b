// What the painters of an indicator's outputs share: where a bar and a value stand, and which bars are drawn.
#pragma once

#include <optional>

#include "K_Chart/indicators/IndicatorView.h"

class IndicatorCanvas
{
public:
    IndicatorCanvas (const CFormula_View& view, const CFormula_Data& shownIndicator)
        : indicator (shownIndicator), slots (view.getSlots()), area (view.getArea()), pane (view.getBounds().toFloat()),
          candleStyles (view.styles), isLineSelected (view.selected),
          firstBar (indicator.getFirstIndex()), lastBar (indicator.getLastIndex()), scale (view.getScale()) {}

    bool hasValueScale() const { return scale.isValid(); }           // false: there are no values on show
    float getX (int bar) const { return slots.getCentre (bar - firstBar); }
    juce::Range<int> getPixels (int bar) const { return slots.getPixels (bar - firstBar); }
    float getY (double value) const { return scale.getY (value); }
    bool isFalling (int bar) const { return indicator.getBars().barDirection (bar) < 0; }        // as the chart's candle at that bar
    // Moves an icon or text that the edge of the pane would cut inside the pane.
    juce::Rectangle<float> moveIntoPane (juce::Rectangle<float> box) const { return box.intersects (pane) ? box.constrainedWithin (pane) : box; }

    // Where the value of a bar stands in the pane. Nothing is drawn at a bar without a value.
    std::optional<juce::Point<float>> getPoint (int bar, const CDataArray& values) const { return getPoint (bar, values.getValue (bar)); }
    std::optional<juce::Point<float>> getPoint (int bar, double value) const
    {
        const bool hasValue = std::abs (value) < DBL_MAX;
        if (! hasValue || ! hasValueScale())
            return {};
        return juce::Point<float> (getX (bar), getY (value));
    }

    // Conditions of formulas are numbers: 0 is false.
    static bool isTrue (const CDataArray& condition, int bar)
    {
        const double value = condition.getValue (bar);
        return value > invalidValue && std::abs (value) > 0.000001;
    }

    // Calls the function for each bar on show that is wanted. A bar stands for a day or another period of the chart.
    // If several of them are too close to be told apart, the function is called only for the first.
    template <typename Condition, typename Function> void forEachBarThat (Condition isWanted, Function function) const
    {
        constexpr float leastDistanceInPixels = 0.5f;
        float xOfLastCall = -FLT_MAX;
        for (int bar = firstBar; bar <= lastBar; ++bar)
        {
            const float x = getX (bar);
            const bool isFarEnough = x - xOfLastCall > leastDistanceInPixels;
            if (! isFarEnough || ! isWanted (bar))
                continue;
            function (bar);
            xOfLastCall = x;
        }
    }
    template <typename Function> void forEachBar (Function function) const { forEachBarThat ([] (int) { return true; }, function); }
    template <typename Function> void forEachBarMeeting (const CDataArray& condition, Function function) const
    {
        forEachBarThat ([&] (int bar) { return isTrue (condition, bar); }, function);
    }

    const CFormula_Data& indicator;
    const BarSlots& slots;
    const juce::Rectangle<int> area;
    const juce::Rectangle<float> pane;                   // `area` with its margins
    const CandleStyles candleStyles;
    const bool isLineSelected;
    const int firstBar, lastBar;                         // on show

private:
    const ValueScale& scale;
};

inline bool isHidden (const OutputAttributes& output) { return output.thickness < 0; }           // by its formula
inline float getPenThickness (const OutputAttributes& output) { return std::max (1.0f, output.thickness); }
void addLine (juce::Path& path, const std::vector<juce::Point<float>>& points);
void strokeStyled (juce::Graphics& g, const juce::Path& path, int style, float thickness, std::initializer_list<float> dotAndGap);

void paintLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour);
void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& drawing, juce::Colour colour);
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& formula);
void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour);
