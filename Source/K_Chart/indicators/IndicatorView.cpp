#include "K_Chart/indicators/IndicatorView.h"

#include "K_Chart/indicators/IndicatorCanvas.h"
#include "K_Chart/pane/FlagBadges.h"
#include "constants/Formulas.h"

namespace
{
constexpr float reach = 3.0f;                            // how many pixels a click may miss a line by
}

void CFormula_View::relayout()
{
    CBasic_View::relayout();
    layOutBadges();
}

// Paints the lines, signals and drawings of an indicator's formula, each in its colour.
void CFormula_View::paint (juce::Graphics& g)
{
    const auto& outputs = series.getResults();
    const auto formula = series.getFormula();
    const IndicatorCanvas canvas (*this, series);
    if (formula == nullptr || canvas.lastBar < canvas.firstBar)
        return;

    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto colour = series.getColour (i);
        if (const auto& line = outputs[i].line; line != nullptr && canvas.hasValueScale())
        {
            if (formula->formulaType == formula_types::trading)
                paintTradeSignals (g, canvas, *line, *formula);
            else if (formula->formulaType == formula_types::selection)
                paintSelectorMarks (g, canvas, *line, colour);
            else
                paintLine (g, canvas, *line, colour);
        }
        const bool isShownByBadges = badges != nullptr;
        if (outputs[i].draw != nullptr && ! isShownByBadges)
            paintDrawing (g, canvas, *outputs[i].draw, colour);
    }
}

// The indicator 轮动乾坤 shows badges in place of its formula's drawings: one for each kind of buyer that a bar had.
void CFormula_View::layOutBadges()
{
    if (badges == nullptr)
        return;

    std::map<float, int> buyersOfBars;                   // kinds of buyers as bits, by the x of their bar
    const IndicatorCanvas canvas (*this, series);
    for (const auto& output : series.getResults())
    {
        if (output.draw == nullptr)
            continue;
        const auto& buyerFlags = output.draw->series[2];
        canvas.forEachBarMeeting (output.draw->series[0], [&] (int bar)
        {
            const int buyers = (int) std::ceil (std::max (0.0, buyerFlags.getValue (bar)));
            if (buyers > 0)
                buyersOfBars[canvas.getX (bar)] = buyers;
        });
    }
    badges->setSymbols ((int) slots.getStep(), buyersOfBars);
}

// Finds the line of the indicator that the user clicks on, as the index of its output. -1: there is none.
int CFormula_View::hitTestLine (juce::Point<float> position) const
{
    const IndicatorCanvas canvas (*this, series);
    const int bar = canvas.firstBar + slots.getSlot (position.x);
    if (bar < canvas.firstBar || bar > canvas.lastBar || ! canvas.hasValueScale())
        return -1;

    const auto isNear = [position] (juce::Point<float> from, juce::Point<float> to)
    {
        juce::Point<float> nearest;
        return juce::Line<float> (from, to).getDistanceFromPoint (position, nearest) < reach;
    };
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        const auto point = line != nullptr ? canvas.getPoint (bar, *line->data) : std::nullopt;
        if (! point.has_value())
            continue;

        bool hit = false;
        if (line->style == line_styles::volumeColumn)
            hit = canvas.getPixels (bar).contains ((int) position.x) && position.y >= point->y;
        else if (line->style == line_styles::stick)
            hit = isNear (*point, point->withY ((float) getArea().getBottom()));
        else if (line->style == line_styles::colourStick)
            hit = isNear (*point, point->withY (canvas.getY (0)));
        else
            for (const int neighbour : { bar - 1, bar + 1 })
                if (const auto end = canvas.getPoint (neighbour, *line->data))
                    hit = hit || isNear (*point, *end);
        if (hit)
            return (int) i;
    }
    return -1;
}
