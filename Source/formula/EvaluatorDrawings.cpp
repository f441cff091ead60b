// Drawing functions note what is to be drawn; panes paint it.
#include "formula/Evaluator.h"
#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"

#include <algorithm>
#include <array>

// What an argument of a drawing function tells: one of the series or numbers of FormulaDraw, or its text.
enum class DrawingPart : char
{
    series1, series2, series3, series4, number1, number2, number3, text, series2OrNumber1, iconOrText, iconType, decimals
};

namespace {

using enum DrawingPart;

// For each argument of a drawing function the part that it fills.
using Parts = std::array<DrawingPart, 5>;
const auto partsSetByArguments = indexByFunction<Parts> ({
    { "DRAWICON", { series1, series2, iconOrText } }, { "DRAWTEXT", { series1, series2, text } },
    { "FILLRGN FILLRGNEX DRAWBAND", { series1, series2, series3 } },
    { "DRAWLINE STICKLINE KLINE DRAWSL STICKLINEUD STICKLINEEX", { series1, series2, series3, series4, number1 } },
    { "DRAWTEXTEX", { series1, series2OrNumber1, number2, number3, text } }, { "EXPLAINEX", { series1, text, series2, decimals, number2 } },
    { "DRAWNUMBER", { series1, series2, series3, decimals } }, { "PLANELINEEX", { series1, series2, series3, number1 } },
    { "DRAWGBK", { series1, series2OrNumber1, number2, number3 } }, { "POLYLINE PARTLINE EXPLAIN DRAWBKBMP", { series1, series2 } },
    { "EXPLAINICON", { series1, iconType } }, { "VERTLINE", { series1 } },
});

constexpr size_t maxDrawings = 1000;
constexpr double noIcon = -1;                         // instead of the number of an icon

double getNumberWithin (const Value& argument, double lowest, double highest)
{
    return argument.isNumber() && argument.number > lowest ? std::min (argument.number, highest) : lowest;
}

// Sets the text of a drawing that a formula adds to a chart, such as that of DRAWTEXT (condition, price, text).
void setText (FormulaDraw& drawing, DrawingPart part, const std::string& newText)
{
    drawing.text = newText;

    // DRAWICON takes the number of an icon, which belongs in numbers[0], or a text. With a text, there is no icon.
    if (part == iconOrText)
        drawing.numbers[0] = noIcon;
}

}

// Adds a drawing to a chart, such as an icon or a line, because a formula calls the function with this id. Each
// argument sets a part of the drawing, such as its text.
Value Evaluator::draw (int id, Arguments arguments)
{
    // The number of drawings is limited, as a loop in the formula could make them without end.
    if (! partsSetByArguments.contains (id) || drawings.size() >= maxDrawings)
        throw Failure { formula_errors::runFailed };

    auto drawing = std::make_shared<FormulaDraw>();
    drawing->drawCode = getDrawCode (id);
    const auto& partsToSet = partsSetByArguments.at (id);
    for (size_t i = 0; i < arguments.size(); ++i)
        if (arguments[i].isText())
            setText (*drawing, partsToSet[i], arguments[i].text);
        else
            setSeriesOrNumber (*drawing, partsToSet[i], arguments[i]);
    drawings.push_back (std::move (drawing));

    // Each function of a formula has a value. A drawing has none of its own, so the first argument serves as its value.
    return arguments[0];
}

// Formulas can draw on a chart, for example by DRAWICON (condition, price, icon).
// This stores one argument of such a function in the drawing: a series, with a value for each bar of the chart,
// or a number. `part` tells where it belongs.
void Evaluator::setSeriesOrNumber (FormulaDraw& drawing, DrawingPart part, Value& argument)
{
    auto& numbers = drawing.numbers;
    switch (part)
    {
        case series1:  copySeries (argument, drawing.series[0]); break;
        case series2:  copySeries (argument, drawing.series[1]); break;
        case series3:  copySeries (argument, drawing.series[2]); break;
        case series4:  copySeries (argument, drawing.series[3]); break;

        // Where only one number is wanted, a series gives its last value.
        case number1: case iconOrText: numbers[0] = argument.getLastNumber(); break;
        case number2:  numbers[1] = argument.getLastNumber(); break;
        case number3:  numbers[2] = argument.getLastNumber(); break;

        // There are four types of icons, and numbers are written with at most ten decimals.
        case iconType: numbers[0] = getNumberWithin (argument, 1, 4); break;
        case decimals: numbers[0] = getNumberWithin (argument, 0, 10); break;

        // This may be one number for all bars or a series, such as a background colour for each bar.
        case series2OrNumber1:
            if (argument.isSeries())
                copySeries (argument, drawing.series[1]);
            else
                numbers[0] = argument.number;
            break;

        // A series or number can't be the text, and is ignored.
        case text: break;
    }
}

// Copies a series, which has a value for each bar of a chart, into a drawing that a formula adds to the chart.
// The drawing needs a copy, because formulas may use the series again for other values.
void Evaluator::copySeries (Value& argument, CDataArray& copy)
{
    // A number becomes a series that has this number at each bar.
    convertToSeries (argument);

    // If the series has no values, the copy stays empty.
    if (! argument.isValidSeries())
        return;

    // Ends the formula's run if it takes too much memory.
    countTowardsMemoryLimit (barCount * static_cast<double> (sizeof (double)));

    const auto values = getValuesOfBars (argument.series);
    copy.values.assign (values.begin(), values.end());

    // The copy also stores how many values it has, and from which bar on they are valid. As its memory is large enough
    // by now, setSize() only sets these two numbers.
    const int firstValidBar = argument.series->firstValid;
    copy.setSize (barCount, firstValidBar);
}
