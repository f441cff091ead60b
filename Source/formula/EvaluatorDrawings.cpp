// Drawing functions note what is to be drawn; panes paint it.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"

#include <algorithm>
#include <array>

namespace {

// Where an argument goes. A text in the place of a series or number goes to the text.
enum Target : char { series1, series2, series3, series4, number1, number2, number3, text, numberOrSeries2, icon, decimals };

struct Layout
{
    int function;
    std::array<Target, 5> targets;
};

constexpr std::array<Layout, 22> layouts { {
    { 331, { series1, series2, number1 } },                                  // DRAWICON
    { 335, { series1, series2, text } },                                     // DRAWTEXT
    { 53124, { series1, series2, series3 } },                                // FILLRGN
    { 53137, { series1, series2, series3 } },                                // FILLRGNEX
    { 53138, { series1, series2, series3 } },                                // DRAWBAND
    { 332, { series1, series2, series3, series4, number1 } },                // DRAWLINE
    { 334, { series1, series2, series3, series4, number1 } },                // STICKLINE
    { 53128, { series1, series2, series3, series4, number1 } },              // KLINE
    { 53131, { series1, series2, series3, series4, number1 } },              // DRAWSL
    { 53134, { series1, series2, series3, series4, number1 } },              // STICKLINEUD
    { 53135, { series1, series2, series3, series4, number1 } },              // STICKLINEEX
    { 336, { series1, numberOrSeries2, number2, number3, text } },           // DRAWTEXTEX
    { 53126, { series1, text, series2, decimals, number2 } },                // EXPLAINEX
    { 53121, { series1, series2, series3, decimals } },                      // DRAWNUMBER
    { 53136, { series1, series2, series3, number1 } },                       // PLANELINEEX
    { 53129, { series1, numberOrSeries2, number2, number3 } },               // DRAWGBK
    { 333, { series1, series2 } },                                           // POLYLINE
    { 53123, { series1, series2 } },                                         // PARTLINE
    { 53125, { series1, series2 } },                                         // EXPLAIN
    { 53130, { series1, series2 } },                                         // DRAWBKBMP
    { 53127, { series1, icon } },                                            // EXPLAINICON
    { 53122, { series1 } } } };                                              // VERTLINE

constexpr size_t maxDrawings = 1000;

}

Value Evaluator::draw (int id, Arguments arguments)
{
    const auto layout = std::ranges::find (layouts, id, &Layout::function);
    if (layout == layouts.end() || drawings.size() >= maxDrawings)
        throw Failure { 108 };

    auto drawing = std::make_shared<FormulaDraw>();
    drawing->drawCode = getDrawCode (id);
    for (size_t i = 0; i < arguments.size(); ++i)
    {
        Value& argument = arguments[i];
        Target target = layout->targets[i];
        if (argument.isText())
        {
            drawing->text = argument.text;
            if (target == number1)
                drawing->numbers[0] = -1;
            continue;
        }
        if (target == numberOrSeries2)
            target = argument.isSeries() ? series2 : number1;
        if (target == icon || target == decimals)
        {
            const double lowest = target == icon ? 1 : 0, highest = target == icon ? 4 : 10;
            drawing->numbers[0] = argument.isNumber() && argument.number > lowest ? std::min (argument.number, highest) : lowest;
            continue;
        }

        if (target >= number1 && target <= number3)
        {
            const double number = argument.isSeries() && argument.series != nullptr ? argument.series->getLast() : argument.number;
            drawing->numbers[static_cast<size_t> (target - number1)] = number;
        }
        else if (target <= series4)
        {
            toSeries (argument);
            if (! argument.isValidSeries())
                continue;
            chargeMemory (barCount * static_cast<double> (sizeof (double)));
            auto& series = drawing->series[static_cast<size_t> (target)];
            series.values.assign (argument.series->values.begin(), argument.series->values.begin() + barCount);
            series.setSize (barCount, argument.series->firstValid);
        }
    }
    drawings.push_back (std::move (drawing));
    return arguments[0];
}
