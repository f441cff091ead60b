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

// Sets how a line or drawing is called and shown.
void setAttributes (const FormulaResult& result, const OutputAttributes& attributes)
{
    auto& lineOrDrawing = result.line != nullptr ? static_cast<OutputAttributes&> (*result.line) : *result.draw;
    lineOrDrawing = attributes;
}

bool isGiven (double value) { return value > 0.000001; }         // a signal is 1 at the bars where it is given, else 0

// Removes repeated signals: after a signal to buy, the next one only counts after a signal to sell, and the other way round.
void removeRepetitions (CDataArray& signal, const CDataArray& opposite)
{
    if (! signal.isValid() || ! opposite.isValid())
        return;
    bool wasGiven = false;
    for (int bar = signal.firstValid; bar < signal.size; ++bar)
    {
        auto& value = signal.values[static_cast<size_t> (bar)];
        if (isGiven (value))
        {
            if (wasGiven)
                value = 0;
            wasGiven = true;
        }
        if (isGiven (opposite.getValue (bar)))
            wasGiven = false;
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
    const auto variablesAfterParameters = std::span (variables).first (variablesWithValue).subspan (parameterCount);
    addOutputs (variablesAfterParameters);
    for (size_t i = 0; i < variablesAfterParameters.size(); ++i)
        if (! isOutput (*formula, i) && variablesAfterParameters[i].holdsDrawing())
            results.push_back (makeResult (variablesAfterParameters[i]));
    if (formula->formulaType == formula_types::trading)
        markSignals();
}

// Adds the outputs of a formula to the results, with the names and colours that the formula gives them.
void Evaluator::addOutputs (std::span<Variable> ownVariables)
{
    for (size_t variable = 0; variable < ownVariables.size(); ++variable)
        if (isOutput (*formula, variable))
            results.push_back (makeResult (ownVariables[variable]));
    for (size_t output = 0; output < std::min (results.size(), formula->outputs.size()); ++output)
        setAttributes (results[output], formula->outputs[output]);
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

// Gives the value of a variable as a series for the chart, which may change it. A missing value gives an empty series.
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

// Marks the signals to buy or sell for the chart, and removes repeated ones.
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
