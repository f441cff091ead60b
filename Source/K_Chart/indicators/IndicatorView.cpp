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

// Whether the user has clicked on the stretch of a line between two bars.
bool isOnStretch (juce::Point<float> position, const IndicatorCanvas& canvas, const FormulaLine& line, int bar, int neighbour)
{
    const auto start = canvas.getPoint (bar, *line.data), end = canvas.getPoint (neighbour, *line.data);
    return start.has_value() && end.has_value() && isNearLine (position, *start, *end);
}

// Tells whether the user has clicked on what an indicator draws for a bar of the chart (a day, for instance).
// This is a column, a thin stick, or a line to the values of the bars beside it.
bool isOnLine (juce::Point<float> position, const IndicatorCanvas& canvas, const FormulaLine& line, int bar)
{
    const auto pointOfValue = canvas.getPoint (bar, *line.data);
    if (! pointOfValue.has_value())
        return false;

    // A column fills the width of the bar, from the value down.
    if (line.style == line_styles::volumeColumn)
        return canvas.getPixels (bar).contains ((int) position.x) && position.y >= pointOfValue->y;

    // A stick leads from the value to the bottom of the pane, and a coloured stick to the height of zero.
    if (line.style == line_styles::stick)
        return isNearLine (position, *pointOfValue, pointOfValue->withY ((float) canvas.area.getBottom()));
    if (line.style == line_styles::colourStick)
        return isNearLine (position, *pointOfValue, pointOfValue->withY (canvas.getY (0)));

    return isOnStretch (position, canvas, line, bar, bar - 1) || isOnStretch (position, canvas, line, bar, bar + 1);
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

// An indicator can draw icons at the bars of the chart (days, for instance), and chooses each icon by a number.
// This function adds these numbers to a map, by the x at which the bar stands.
void addIconNumbers (const IndicatorCanvas& canvas, const FormulaDraw& icons, std::map<float, int>& iconNumbersByX)
{
    // Each series has a value for every bar.
    const auto& isIconDrawn = icons.series[conditionArgument];
    const auto& numbersOfIcons = icons.series[iconArgument];
    canvas.forEachBarMeeting (isIconDrawn, [&] (int bar)
    {
        // The number 0 means that there is no icon.
        const double number = numbersOfIcons.getValue (bar);
        if (number >= 1)
            iconNumbersByX[canvas.getX (bar)] = (int) number;
    });
}

int findBar (const IndicatorCanvas& canvas, float x) { return canvas.firstBar + canvas.slots.getSlot (x); }
}

void CFormula_View::relayout()
{
    CBasic_View::relayout();
    layOutBadges();
}

// Paints the lines and drawings of an indicator, each in its colour. Badges can take the place of the drawings, and paint themselves.
void CFormula_View::paint (juce::Graphics& g)
{
    const IndicatorCanvas canvas (*this, series);
    const bool areBarsOnShow = canvas.lastBar >= canvas.firstBar;
    if (series.getFormula() == nullptr || ! areBarsOnShow)
        return;
    const bool areDrawingsReplacedByBadges = badges != nullptr;
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& [line, drawing] = outputs[i];        // one of them is null
        if (line != nullptr && canvas.hasValueScale())   // lines need a scale, but some drawings need none
            paintLineOrMarks (g, canvas, *line, series.getColour (i));
        if (drawing != nullptr && ! areDrawingsReplacedByBadges)
            paintDrawing (g, canvas, *drawing, series.getColour (i));
    }
}

// Shows badges in place of the icons that an indicator draws at the bars. The number of an icon tells which badges its bar gets.
void CFormula_View::layOutBadges()
{
    if (badges == nullptr)
        return;
    std::map<float, int> iconNumbersByX;
    const IndicatorCanvas canvas (*this, series);
    for (const auto* icons : findDrawings (series.getResults()))
        addIconNumbers (canvas, *icons, iconNumbersByX);
    badges->setSymbols (/*distanceOfBars*/ (int) slots.getStep(), iconNumbersByX);
}

// Finds the line that the user has clicked on. Returns its index among all that the indicator's formula draws; -1: there is no line.
int CFormula_View::hitTestLine (juce::Point<float> position) const
{
    const IndicatorCanvas canvas (*this, series);
    const int clickedBar = findBar (canvas, position.x);
    if (clickedBar < canvas.firstBar || clickedBar > canvas.lastBar)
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
