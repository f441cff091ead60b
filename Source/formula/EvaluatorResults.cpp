// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

// Signals of trading systems. Charts know a signal by its code.
struct Signal { std::string_view name; int code; std::string_view opposite; };
constexpr Signal signals[] {
    { "ENTERLONG", 2, "EXITLONG" }, { "EXITLONG", 4, "ENTERLONG" }, { "ENTERSHORT", 8, "EXITSHORT" }, { "EXITSHORT", 16, "ENTERSHORT" } };

bool isLineWithName (const FormulaResult& result, std::string_view name) { return result.line != nullptr && result.line->name == name; }

// The trading signal that a line stands for; null for any other result.
const Signal* findSignal (const FormulaResult& result)
{
    for (const auto& signal : signals)
        if (isLineWithName (result, signal.name))
            return &signal;
    return nullptr;
}

// How the line or the drawing of a result is shown.
OutputAttributes& getAttributes (const FormulaResult& result)
{
    return result.line != nullptr ? static_cast<OutputAttributes&> (*result.line) : *result.draw;
}

// Sets repeated signals to 0: after a signal to buy, the next one only counts after a signal to sell, and the other way round.
void removeRepetitions (CDataArray& signal, const CDataArray& opposite)
{
    if (! signal.isValid() || ! opposite.isValid())
        return;
    const auto isGiven = [] (double value) { return value > 0.000001; };             // 1 where the signal is given, else 0
    bool isAwaitingOpposite = false;
    for (int bar = signal.firstValid; bar < signal.size; ++bar)
    {
        auto& value = signal.values[static_cast<size_t> (bar)];
        if (isGiven (value) && isAwaitingOpposite)
            value = 0;
        else if (isGiven (value))
            isAwaitingOpposite = true;
        if (isGiven (opposite.getValue (bar)))
            isAwaitingOpposite = false;
    }
}

// Whether charts show a variable, as "DIF: ...". The compiler has marked those that only the formula itself needs, as "SIGN := ...".
bool isOutput (const CFormula& formula, size_t variable)
{
    return variable < formula.variableSlots.size() && (formula.variableSlots[variable] & CFormula::intermediateSlot) == 0;
}

}

// Collects what charts show of a run: first the formula's outputs, such as "DIF: ...", with their names and colours. Other variables, such as
// "SIGN := DRAWICON (...)", are only shown if they hold a drawing.
void Evaluator::collectResults()
{
    clearTemporaryValues();                              // else results would have to copy the series that they share with these values
    const auto ownVariables = std::span (variables).subspan (parameterCount, variablesInUse - parameterCount);       // all but the parameters
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (isOutput (*formula, i))
            results.push_back (makeResult (ownVariables[i]));
    for (size_t i = 0; i < std::min (results.size(), formula->outputs.size()); ++i)
        getAttributes (results[i]) = formula->outputs[i];                // its name, colour, ...
    if (formula->formulaType == formula_types::trading)
        markSignals();

    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (! isOutput (*formula, i) && ownVariables[i].holdsDrawing())
            results.push_back (makeResult (ownVariables[i]));
}

// The drawing that a variable holds, or else its values as a line. Charts may change the values of a line, so no other result shares them.
FormulaResult Evaluator::makeResult (Variable& variable)
{
    if (variable.holdsDrawing())
        return { .line = nullptr, .draw = drawings[static_cast<size_t> (variable.drawing)] };

    Value value = std::move (variable.value);
    computeIfLazy (value);
    auto line = std::make_shared<FormulaLine>();
    const bool hasValues = ! value.isNumber() || value.number != invalidValue;
    if (hasValues)
        convertToSeries (value);
    line->data = value.isValidSeries() ? getWritable (value.series) : makeSeries();  // getWritable copies a series that is also used elsewhere
    return { .line = line, .draw = nullptr };
}

// The lines of a trading system are its signals: when to buy, sell, sell short and cover. Charts see from the thickness of a line which signal it is.
// Signals are removed if they come again before their opposite, as two to buy without one to sell between them. Signals with the colour 0 all stay.
void Evaluator::markSignals()
{
    for (auto& result : results)
    {
        const auto* signal = findSignal (result);
        if (signal == nullptr)
            continue;
        result.line->thickness = static_cast<float> (signal->code);
        const bool keepsRepetitions = result.line->colour == 0;
        const auto opposite = std::ranges::find_if (results, [&] (auto& other) { return isLineWithName (other, signal->opposite); });
        if (! keepsRepetitions && opposite != results.end())
            removeRepetitions (*result.line->data, *opposite->line->data);
    }
}
