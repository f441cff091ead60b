// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

// Signals of trading systems. The line of a signal always has this thickness.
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

// Users' formulas give signals to buy and to sell. Once a signal was given, it only counts again after the opposite
// one. This removes all repetitions from `signal`, by setting them to 0.
void removeRepetitions (CDataArray& signal, const CDataArray& opposite)
{
    if (! signal.isValid() || ! opposite.isValid())
        return;

    // Go through the bars of the chart (days, for example).
    bool wasGivenSinceOpposite = false;
    for (int bar = signal.firstValid; bar < signal.size; ++bar)
    {
        auto& value = signal.values[static_cast<size_t> (bar)];
        if (isGiven (value) && wasGivenSinceOpposite)
            value = 0;
        else if (isGiven (value))
            wasGivenSinceOpposite = true;

        // From the next bar on, the signal counts again.
        if (isGiven (opposite.getValue (bar)))
            wasGivenSinceOpposite = false;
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

// Adds an output of a user's formula, such as a line, to what the chart will show. The formula's text
// also says how the output is called and drawn.
void Evaluator::addOutput (Variable& variable)
{
    const size_t outputNumber = results.size();
    results.push_back (makeResult (variable));

    // The formula describes its outputs in the same order. Only a damaged one has too few descriptions.
    if (outputNumber < formula->outputs.size())
        setAttributes (results.back(), formula->outputs[outputNumber]);
}

// When a user's formula has ended, the chart shows what its variables hold. This turns one variable into what is shown:
// a drawing, such as a text on the chart, or else a line.
FormulaResult Evaluator::makeResult (Variable& variable)
{
    if (variable.holdsDrawing())
        return { .line = nullptr, .draw = drawings[static_cast<size_t> (variable.drawing)] };
    auto line = std::make_shared<FormulaLine>();
    line->data = makeLineData (std::move (variable.value));
    return { .line = line, .draw = nullptr };
}

// Turns a result of a user's formula into a line for the chart: a series with one value for each day. If there is
// nothing to draw, the series is empty.
Evaluator::Series Evaluator::makeLineData (Value value)
{
    // Some series are only computed when they are needed, which is now.
    finishComputing (value);
    if (! canBeDrawn (value))
        return makeSeries();

    // A single number becomes a horizontal line.
    convertToSeries (value);

    // Several results may share a series. Each line gets its own, because lines may be changed later.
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

// Completes the results of a formula that tells when to buy or sell shares. Each kind of signal is a line, which is 1
// where the signal is given, and else 0. If a signal comes again before the opposite one, the repetition is removed.
void Evaluator::completeSignals()
{
    for (auto& result : results)
    {
        const auto* signal = findSignal (result);
        if (signal == nullptr)
            continue;

        // The line of each kind of signal has a fixed thickness, whatever the formula says.
        result.line->thickness = signal->thickness;

        // The colour 0 doesn't mean black here: by it, a formula asks to keep repeated signals.
        const auto* opposite = findOutput (results, signal->opposite);
        const bool mayRepeat = result.line->colour == 0;
        if (opposite != nullptr && ! mayRepeat)
            removeRepetitions (*result.line->data, *opposite->data);
    }
}
