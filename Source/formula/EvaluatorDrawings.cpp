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

// Sets the text of a drawing. DRAWICON may draw a text instead of an icon.
void setText (FormulaDraw& drawing, DrawingPart part, const std::string& newText)
{
    drawing.text = newText;
    if (part == iconOrText)
        drawing.numbers[0] = noIcon;                     // in place of the icon's number
}

}

// Adds a drawing, such as an icon or a line, to the chart. Each argument sets a part of it, such as its text. Gives the first argument back.
Value Evaluator::draw (int id, Arguments arguments)
{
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
    return arguments[0];
}

// Sets a part of a drawing to a series or a number.
void Evaluator::setSeriesOrNumber (FormulaDraw& drawing, DrawingPart part, Value& argument)
{
    auto& numbers = drawing.numbers;
    switch (part)
    {
        case series1:  copySeries (argument, drawing.series[0]); break;
        case series2:  copySeries (argument, drawing.series[1]); break;
        case series3:  copySeries (argument, drawing.series[2]); break;
        case series4:  copySeries (argument, drawing.series[3]); break;
        case number1: case iconOrText: numbers[0] = argument.getLastNumber(); break;
        case number2:  numbers[1] = argument.getLastNumber(); break;
        case number3:  numbers[2] = argument.getLastNumber(); break;
        case iconType: numbers[0] = getNumberWithin (argument, 1, 4); break;
        case decimals: numbers[0] = getNumberWithin (argument, 0, 10); break;
        case series2OrNumber1:
            if (argument.isSeries())
                copySeries (argument, drawing.series[1]);
            else
                numbers[0] = argument.number;
            break;
        case text: break;                                // a series or number can't be the text, and is ignored
    }
}

// Copies the values of an argument into a drawing, because later runs write over its series. A series without values leaves the copy empty.
void Evaluator::copySeries (Value& argument, CDataArray& copy)
{
    convertToSeries (argument);
    if (! argument.isValidSeries())
        return;
    countTowardsMemoryLimit (barCount * static_cast<double> (sizeof (double)));
    const auto values = getValuesOfBars (argument.series);
    copy.values.assign (values.begin(), values.end());
    copy.setSize (barCount, argument.series->firstValid);
}
