#include "K_Chart/indicators/IndicatorView.h"

#include "K_Chart/indicators/IndicatorCanvas.h"
#include "K_Chart/pane/FlagBadges.h"
#include "constants/Formulas.h"

namespace
{
// Tells whether the user has clicked on a straight line in a chart. A click beside it counts,
// too, if it is less than three pixels away.
bool isNearLine (juce::Point<float> position, juce::Point<float> start, juce::Point<float> end)
{
    constexpr float reach = 3.0f;

    // The toolkit also finds the nearest point of the line, which nobody needs here.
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

// Draws what a formula has computed for the chart. This is a line, but two types of formulas get marks in its place:
// trading systems, which say when to buy and to sell, and selections, which pick out shares.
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

// Paints what the formula of an indicator has computed: lines, and drawings such as icons.
void CFormula_View::paint (juce::Graphics& g)
{
    const IndicatorCanvas canvas (*this, series);
    const bool areBarsOnShow = canvas.lastBar >= canvas.firstBar;
    if (series.getFormula() == nullptr || ! areBarsOnShow)
        return;

    // Badges are small signs that one indicator has in place of its drawings. They paint themselves.
    const bool areDrawingsReplacedByBadges = badges != nullptr;
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        // Each output is either a line or a drawing, and the other one is null.
        const auto& [line, drawing] = outputs[i];

        // Lines need a scale of values. Some drawings do without.
        if (line != nullptr && canvas.hasValueScale())
            paintLineOrMarks (g, canvas, *line, series.getColour (i));
        if (drawing != nullptr && ! areDrawingsReplacedByBadges)
            paintDrawing (g, canvas, *drawing, series.getColour (i));
    }
}

// One indicator shows by small badges which kinds of investors bought a share on each day. Its formula can only draw
// icons, so the number of an icon tells which badges to show in its place.
void CFormula_View::layOutBadges()
{
    // Other indicators have no badges.
    if (badges == nullptr)
        return;

    // The number of each day's icon, by the x at which the day stands in the chart
    std::map<float, int> iconNumbersByX;
    const IndicatorCanvas canvas (*this, series);
    for (const auto* icons : findDrawings (series.getResults()))
        addIconNumbers (canvas, *icons, iconNumbersByX);
    badges->setSymbols (/*distanceOfBars*/ (int) slots.getStep(), iconNumbersByX);
}

// Finds the line of an indicator on which the user has clicked. Returns its index among all that the indicator's
// formula has drawn; -1: he has clicked beside the lines.
int CFormula_View::hitTestLine (juce::Point<float> position) const
{
    // A line has a value for each bar (a day, for instance). Only the line near the clicked bar has to be examined.
    const IndicatorCanvas canvas (*this, series);
    const int clickedBar = findBar (canvas, position.x);
    if (clickedBar < canvas.firstBar || clickedBar > canvas.lastBar)
        return -1;

    // `line` is null if the formula has drawn something else, such as an icon.
    const auto& outputs = series.getResults();
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        if (line != nullptr && isOnLine (position, canvas, *line, clickedBar))
            return (int) i;
    }
    return -1;
}
