// What the painters of an indicator's outputs share: where a bar and a value stand, and which bars are drawn.
#pragma once

#include <optional>

#include "K_Chart/indicators/IndicatorView.h"

class IndicatorCanvas
{
public:
    explicit IndicatorCanvas (const CFormula_View& view, const CFormula_Data& series)
        : data (series), slots (view.getSlots()), area (view.getArea()), pane (view.getBounds().toFloat()),
          styles (view.styles), selected (view.selected),
          first (series.getFirstIndex()), last (series.getLastIndex()), scale (view.getScale())
    {
    }

    bool hasRange() const { return scale.isValid(); }
    float getX (int bar) const { return slots.getCentre (bar - first); }
    juce::Range<int> getPixels (int bar) const { return slots.getPixels (bar - first); }
    float getY (double value) const { return scale.getY (value); }
    // Moves an icon or text that the edge of the pane would cut inside the pane.
    juce::Rectangle<float> moveIntoPane (juce::Rectangle<float> box) const { return box.intersects (pane) ? box.constrainedWithin (pane) : box; }

    // Where a value of a bar stands in the pane. Nothing is drawn at a bar without a value.
    std::optional<juce::Point<float>> getPoint (int bar, const CDataArray& values) const
    {
        const double value = values.getValue (bar);
        if (! hasRange() || value <= invalidValue || value >= DBL_MAX || ! std::isfinite (value))
            return {};
        return juce::Point<float> (getX (bar), getY (value));
    }

    // Calls the function for the bars on show that meet the condition. Of those closer than half a pixel, only the first counts.
    template <typename Condition, typename Function> void forEachBar (Condition condition, Function function) const
    {
        float lastX = -FLT_MAX;
        for (int bar = first; bar <= last; ++bar)
            if (const float x = getX (bar); x - lastX > 0.5f && condition (bar))
            {
                lastX = x;
                function (bar);
            }
    }
    template <typename Function> void forEachBar (Function function) const { forEachBar ([] (int) { return true; }, function); }
    // The first argument of a drawing function, such as DRAWICON (condition, ...), tells at which bars it draws.
    template <typename Function> void forEachMarked (const FormulaDraw& draw, Function function) const
    {
        forEachBar ([&] (int bar) { return isTrue (draw.series[0], bar); }, function);
    }
    // Conditions of formulas are numbers: 0 is false.
    static bool isTrue (const CDataArray& condition, int bar)
    {
        return std::abs (condition.getValue (bar)) > 0.000001 && condition.getValue (bar) > invalidValue;
    }

    const CFormula_Data& data;
    const BarSlots& slots;
    const juce::Rectangle<int> area;
    const juce::Rectangle<float> pane;                   // `area` with its margins
    const CandleStyles styles;
    const bool selected;
    const int first, last;

private:
    const ValueScale& scale;
};

inline float getStroke (const OutputAttributes& output) { return std::max (1.0f, output.thickness); }
void strokeStyled (juce::Graphics& g, const juce::Path& path, int style, float thickness, std::initializer_list<float> dotAndGap);

void paintLine (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour);
void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& draw, juce::Colour colour);
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& system);
void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour);
