#include "K_Chart/indicators/IndicatorView.h"

#include "K_Chart/indicators/IndicatorCanvas.h"
#include "K_Chart/pane/FlagBadges.h"
#include "constants/Formulas.h"

namespace
{
// Whether the user has clicked on a straight line. He may miss it by a few pixels.
bool isNearLine (juce::Point<float> position, juce::Point<float> start, juce::Point<float> end)
{
    constexpr float reach = 3.0f;
    juce::Point<float> nearestPoint;
    return juce::Line<float> (start, end).getDistanceFromPoint (position, nearestPoint) < reach;
}

// Whether the position is on what an indicator's line shows for this bar: a column, a stick, or a stretch of the line to the next bars.
bool isOnLine (juce::Point<float> position, const IndicatorCanvas& canvas, const FormulaLine& line, int bar)
{
    const auto point = canvas.getPoint (bar, *line.data);
    if (! point.has_value())
        return false;
    if (line.style == line_styles::volumeColumn)
        return canvas.getPixels (bar).contains ((int) position.x) && position.y >= point->y;
    if (line.style == line_styles::stick)
        return isNearLine (position, *point, point->withY ((float) canvas.area.getBottom()));
    if (line.style == line_styles::colourStick)
        return isNearLine (position, *point, point->withY (canvas.getY (0)));
    const auto before = canvas.getPoint (bar - 1, *line.data), after = canvas.getPoint (bar + 1, *line.data);
    return (before.has_value() && isNearLine (position, *point, *before)) || (after.has_value() && isNearLine (position, *point, *after));
}

// Paints a line, or marks in its place if the formula finds out when to buy, or which shares to choose.
void paintLineOrMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    const auto formula = canvas.indicator.getFormula();
    if (formula->formulaType == formula_types::trading)
        paintTradeSignals (g, canvas, line, *formula);
    else if (formula->formulaType == formula_types::selection)
        paintSelectorMarks (g, canvas, line, colour);
    else
        paintLine (g, canvas, line, colour);
}

// The kinds of investors who bought the share at this bar, with one bit for each kind. 0: none are known.
int getKindsOfBuyers (const FormulaDraw& drawing, int bar) { return (int) std::max (0.0, drawing.series[2].getValue (bar)); }
}

void CFormula_View::relayout()
{
    CBasic_View::relayout();
    layOutBadges();
}

// Paints the lines and drawings of an indicator, each in its colour.
void CFormula_View::paint (juce::Graphics& g)
{
    const IndicatorCanvas canvas (*this, series);
    const bool areBarsOnShow = canvas.lastBar >= canvas.firstBar;
    if (series.getFormula() == nullptr || ! areBarsOnShow)
        return;
    const bool showsBadgesInstead = badges != nullptr;
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& [line, drawing] = outputs[i];
        if (line != nullptr && canvas.hasValueScale())
            paintLineOrMarks (g, canvas, *line, series.getColour (i));
        if (drawing != nullptr && ! showsBadgesInstead)
            paintDrawing (g, canvas, *drawing, series.getColour (i));
    }
}

// Shows badges at the bars, which tell what kinds of investors bought the share.
void CFormula_View::layOutBadges()
{
    if (badges == nullptr)
        return;
    std::map<float, int> buyersByX;
    const IndicatorCanvas canvas (*this, series);
    for (const auto* drawing : findDrawings (series.getResults()))
        canvas.forEachBarMeeting (drawing->series[0], [&] (int bar)
        {
            const int kindsOfBuyers = getKindsOfBuyers (*drawing, bar);
            if (kindsOfBuyers > 0)
                buyersByX[canvas.getX (bar)] = kindsOfBuyers;
        });
    badges->setSymbols ((int) slots.getStep(), buyersByX);
}

// Finds the line that the user has clicked on. Returns its index among the lines and drawings of the indicator; -1: there is no line.
int CFormula_View::hitTestLine (juce::Point<float> position) const
{
    const IndicatorCanvas canvas (*this, series);
    const int clickedBar = canvas.firstBar + slots.getSlot (position.x);
    const bool isBarOnShow = clickedBar >= canvas.firstBar && clickedBar <= canvas.lastBar;
    if (! isBarOnShow || ! canvas.hasValueScale())
        return -1;
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        if (line != nullptr && isOnLine (position, canvas, *line, clickedBar))
            return (int) i;
    }
    return -1;
}
