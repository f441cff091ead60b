// Drawing functions note what is to be drawn; panes paint it.
#include "formula/Evaluator.h"
#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"

#include <algorithm>
#include <array>

namespace {

// Where an argument goes: into FormulaDraw::series, numbers or text. An argument that is a text always goes to the text.
enum Target : char
{
    series1, series2, series3, series4, number1, number2, number3, text,
    series2OrNumber1,                                 // as the caller has given a series or a number
    icon, decimals                                    // number1, within its limits
};

struct Layout
{
    std::string_view function;
    std::array<Target, 5> targets;
};

constexpr std::array<Layout, 22> layouts { {
    { "DRAWICON", { series1, series2, number1 } },
    { "DRAWTEXT", { series1, series2, text } },
    { "FILLRGN", { series1, series2, series3 } },
    { "FILLRGNEX", { series1, series2, series3 } },
    { "DRAWBAND", { series1, series2, series3 } },
    { "DRAWLINE", { series1, series2, series3, series4, number1 } },
    { "STICKLINE", { series1, series2, series3, series4, number1 } },
    { "KLINE", { series1, series2, series3, series4, number1 } },
    { "DRAWSL", { series1, series2, series3, series4, number1 } },
    { "STICKLINEUD", { series1, series2, series3, series4, number1 } },
    { "STICKLINEEX", { series1, series2, series3, series4, number1 } },
    { "DRAWTEXTEX", { series1, series2OrNumber1, number2, number3, text } },
    { "EXPLAINEX", { series1, text, series2, decimals, number2 } },
    { "DRAWNUMBER", { series1, series2, series3, decimals } },
    { "PLANELINEEX", { series1, series2, series3, number1 } },
    { "DRAWGBK", { series1, series2OrNumber1, number2, number3 } },
    { "POLYLINE", { series1, series2 } },
    { "PARTLINE", { series1, series2 } },
    { "EXPLAIN", { series1, series2 } },
    { "DRAWBKBMP", { series1, series2 } },
    { "EXPLAINICON", { series1, icon } },
    { "VERTLINE", { series1 } } } };

constexpr size_t maxDrawings = 1000;

// The number itself, or the latest value of a series.
double getNumber (const Value& argument)
{
    return argument.isSeries() && argument.series != nullptr ? argument.series->getLast() : argument.number;
}

double getNumberWithin (const Value& argument, double lowest, double highest)
{
    return argument.isNumber() && argument.number > lowest ? std::min (argument.number, highest) : lowest;
}

}

// Notes what a drawing function is to draw, with all its arguments. A call gives its first argument, the condition, as its value.
Value Evaluator::draw (int id, Arguments arguments)
{
    const auto layout = std::ranges::find (layouts, findFunction (id)->name, &Layout::function);
    if (layout == layouts.end() || drawings.size() >= maxDrawings)
        throw Failure { formula_errors::runFailed };

    auto drawing = std::make_shared<FormulaDraw>();
    drawing->drawCode = getDrawCode (id);
    for (size_t i = 0; i < arguments.size(); ++i)
    {
        Value& argument = arguments[i];
        Target target = layout->targets[i];
        if (argument.isText())
        {
            drawing->text = argument.text;
            const bool isNameOfIcon = target == number1;
            if (isNameOfIcon)
                drawing->numbers[0] = -1;                // icons have numbers only, so none is drawn
            continue;
        }

        if (target == series2OrNumber1)
            target = argument.isSeries() ? series2 : number1;
        if (target <= series4)
            copySeries (argument, drawing->series[static_cast<size_t> (target)]);
        else if (target <= number3)
            drawing->numbers[static_cast<size_t> (target - number1)] = getNumber (argument);
        else if (target == icon)
            drawing->numbers[0] = getNumberWithin (argument, 1, 4);
        else if (target == decimals)
            drawing->numbers[0] = getNumberWithin (argument, 0, 10);
    }
    drawings.push_back (std::move (drawing));
    return arguments[0];
}

// A drawing needs values of its own: those of the run are written again. An invalid series leaves the copy empty.
void Evaluator::copySeries (Value& argument, CDataArray& copy)
{
    convertToSeries (argument);
    if (! argument.isValidSeries())
        return;
    countTowardsMemoryLimit (barCount * static_cast<double> (sizeof (double)));
    copy.values.assign (argument.series->values.begin(), argument.series->values.begin() + barCount);
    copy.setSize (barCount, argument.series->firstValid);
}
