// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

// Signals of trading systems. Charts know a signal by the thickness of its line.
struct Signal { std::string_view name; float thickness; std::string_view opposite; };
constexpr Signal signals[] {
    { "ENTERLONG", 2, "EXITLONG" }, { "EXITLONG", 4, "ENTERLONG" }, { "ENTERSHORT", 8, "EXITSHORT" }, { "EXITSHORT", 16, "ENTERSHORT" } };

// The trading signal that a line stands for; null for any other result.
const Signal* findSignal (const FormulaResult& result)
{
    return result.line != nullptr ? findRow (signals, &Signal::name, result.line->name) : nullptr;
}

// By the colour 0, a formula asks for signals that may come several times in a row.
bool mayRepeat (const FormulaLine& signal) { return signal.colour == 0; }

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
    const auto ownVariables = std::span (variables).first (variablesInUse).subspan (parameterCount);
    addOutputs (ownVariables);
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (! isOutput (*formula, i) && ownVariables[i].holdsDrawing())
            results.push_back (makeResult (ownVariables[i]));
    if (formula->formulaType == formula_types::trading)
        markSignals();
}

// Adds the outputs of a formula to the results, with the names and colours that the formula gives them.
void Evaluator::addOutputs (std::span<Variable> ownVariables)
{
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (isOutput (*formula, i))
            results.push_back (makeResult (ownVariables[i]));
    for (size_t i = 0; i < std::min (results.size(), formula->outputs.size()); ++i)
        getAttributes (results[i]) = formula->outputs[i];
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

// Converts a value to a series that belongs to the chart alone. Without a value, the series is empty.
Evaluator::Series Evaluator::makeLineData (Value value)
{
    computeIfLazy (value);
    const bool isMissing = value.isNumber() && value.number == invalidValue;
    if (isMissing)
        return makeSeries();
    convertToSeries (value);
    return value.isValidSeries() ? copyIfShared (value.series) : makeSeries();
}

// Null if there is no line with this name.
FormulaLine* Evaluator::findLine (const CResults& resultsOfRun, std::string_view name)
{
    for (const auto& result : resultsOfRun)
        if (result.line != nullptr && result.line->name == name)
            return result.line.get();
    return nullptr;
}

// Marks signals to buy or sell by the thickness of their lines, and removes signals that only repeat the one before.
void Evaluator::markSignals()
{
    for (auto& result : results)
    {
        const auto* signal = findSignal (result);
        if (signal == nullptr)
            continue;
        result.line->thickness = signal->thickness;
        const auto* opposite = findLine (results, signal->opposite);
        if (opposite != nullptr && ! mayRepeat (*result.line))
            removeRepetitions (*result.line->data, *opposite->data);
    }
}
