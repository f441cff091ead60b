// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

// Signals of trading systems. Charts know a signal by the thickness of its line.
struct Signal { std::string_view name; float thickness; std::string_view opposite; };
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

// Collects what charts show of a formula: its outputs, and what else it has drawn.
void Evaluator::collectResults()
{
    clearTemporaryValues();
    const auto ownVariables = std::span (variables).subspan (parameterCount, variablesInUse - parameterCount);
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (isOutput (*formula, i))
            results.push_back (makeResult (ownVariables[i]));
    for (size_t i = 0; i < std::min (results.size(), formula->outputs.size()); ++i)
        getAttributes (results[i]) = formula->outputs[i];

    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (! isOutput (*formula, i) && ownVariables[i].holdsDrawing())
            results.push_back (makeResult (ownVariables[i]));
    if (formula->formulaType == formula_types::trading)
        markSignals();
}

// Gives what charts show of a variable: a drawing or a line.
FormulaResult Evaluator::makeResult (Variable& variable)
{
    if (variable.holdsDrawing())
        return { .line = nullptr, .draw = drawings[static_cast<size_t> (variable.drawing)] };
    auto line = std::make_shared<FormulaLine>();
    line->data = makeLineData (std::move (variable.value));
    return { .line = line, .draw = nullptr };
}

// Converts a value to a series that charts may change.
Evaluator::Series Evaluator::makeLineData (Value value)
{
    computeIfLazy (value);
    const bool isEmpty = value.isNumber() && value.number == invalidValue;
    if (! isEmpty)
        convertToSeries (value);
    return value.isValidSeries() ? copyIfShared (value.series) : makeSeries();
}

// Marks the lines of a trading system that say when to buy or sell, and removes signals that only repeat the one before.
void Evaluator::markSignals()
{
    for (auto& result : results)
    {
        const auto* signal = findSignal (result);
        if (signal == nullptr)
            continue;
        result.line->thickness = signal->thickness;
        const bool mayRepeat = result.line->colour == 0;
        const auto opposite = std::ranges::find_if (results, [&] (auto& other) { return isLineWithName (other, signal->opposite); });
        if (! mayRepeat && opposite != results.end())
            removeRepetitions (*result.line->data, *opposite->line->data);
    }
}
