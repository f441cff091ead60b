// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

// Signals of trading systems. The thickness of a line is a code that tells which signal it is.
struct Signal { std::string_view name; float thickness; std::string_view opposite; };
constexpr Signal signals[] {
    { "ENTERLONG", 2, "EXITLONG" }, { "EXITLONG", 4, "ENTERLONG" }, { "ENTERSHORT", 8, "EXITSHORT" }, { "EXITSHORT", 16, "ENTERSHORT" } };

// The trading signal that a line stands for; null for any other result.
const Signal* findSignal (const FormulaResult& result)
{
    return result.line != nullptr ? findRow (signals, &Signal::name, result.line->name) : nullptr;
}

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
        if (isGiven (value) && wasGiven)
            value = 0;
        else if (isGiven (value))
            wasGiven = true;
        if (isGiven (opposite.getValue (bar)))
            wasGiven = false;
    }
}

// Whether charts show a variable, as "DIF: ...". The compiler has marked those that only the formula itself needs, as "SIGN := ...".
bool isOutput (const CFormula& formula, size_t variable)
{
    return variable < formula.variableSlots.size() && (formula.variableSlots[variable] & CFormula::intermediateSlot) == 0;
}

bool canBeDrawn (const Value& value) { return value.isNumber() ? value.number != invalidValue : value.isValidSeries(); }

}

// Collects in `results` what charts show of a formula that has just run. First come its outputs, which are the
// variables that it wants to be shown, and then the drawings that its other variables hold.
void Evaluator::collectResults()
{
    // Let go of all values that only the run needed, such as those on the stack. This saves time: a list of numbers
    // that only a variable still holds can go to the chart without being copied.
    clearTemporaryValues();

    // The formula marks its outputs by their places among its variables.
    const auto ownVariables = getVariablesAfterParameters();
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (isOutput (*formula, i))
            addOutput (ownVariables[i]);
    for (size_t i = 0; i < ownVariables.size(); ++i)
        if (ownVariables[i].holdsDrawing() && ! isOutput (*formula, i))
            results.push_back (makeResult (ownVariables[i]));

    // The outputs of a trading formula are signals to buy or sell. This also removes repeated ones.
    if (formula->formulaType == formula_types::trading)
        completeSignals();
}

// Adds an output of the formula to the results, with the name and colour that the formula gives it.
void Evaluator::addOutput (Variable& variable)
{
    const size_t outputNumber = results.size();
    results.push_back (makeResult (variable));
    if (outputNumber < formula->outputs.size())
        setAttributes (results.back(), formula->outputs[outputNumber]);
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

// Gives a line of the chart a series of its own, which is empty if there is no value to draw.
Evaluator::Series Evaluator::makeLineData (Value value)
{
    finishComputing (value);
    if (! canBeDrawn (value))
        return makeSeries();
    convertToSeries (value);
    return copyIfShared (value.series);
}

// Null if there is no line with this name.
FormulaLine* Evaluator::findOutput (const CResults& resultsOfRun, std::string_view name)
{
    for (const auto& result : resultsOfRun)
        if (result.line != nullptr && result.line->name == name)
            return result.line.get();
    return nullptr;
}

// Marks the lines of signals to buy or sell by their thickness. If a signal comes again before the opposite one, the repetition is removed.
void Evaluator::completeSignals()
{
    for (auto& result : results)
    {
        const auto* signal = findSignal (result);
        if (signal == nullptr)
            continue;
        result.line->thickness = signal->thickness;
        const auto* opposite = findOutput (results, signal->opposite);
        const bool mayRepeat = result.line->colour == 0;                         // by this colour, a formula asks for repeated signals
        if (opposite != nullptr && ! mayRepeat)
            removeRepetitions (*result.line->data, *opposite->data);
    }
}
