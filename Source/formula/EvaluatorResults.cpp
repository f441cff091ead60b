// What a run delivers.
#include "formula/Evaluator.h"

#include "constants/Formulas.h"

#include <algorithm>

namespace {

constexpr double epsilon = 0.000001;

// Code of a trading signal, 0 for anything else.
int getSignalCode (const std::string& name)
{
    return name == "ENTERLONG" ? 2 : name == "EXITLONG" ? 4 : name == "ENTERSHORT" ? 8 : name == "EXITSHORT" ? 16 : 0;
}

int getOppositeCode (int code) { return code == 2 ? 4 : code == 4 ? 2 : code == 8 ? 16 : 8; }

// A signal counts again only after its opposite.
void filterSignal (CDataArray& signal, const CDataArray& opposite)
{
    if (! signal.isValid() || ! opposite.isValid())
        return;
    bool inside = false;
    for (int i = signal.firstValid; i < signal.size; ++i)
    {
        auto& value = signal.values[static_cast<size_t> (i)];
        if (value > epsilon)
        {
            if (inside)
                value = 0;
            inside = true;
        }
        if (opposite.getValue (i) > epsilon)
            inside = false;
    }
}

}

void Evaluator::collectResults()
{
    stack.clear();
    const auto isOutput = [&] (size_t index)
    {
        const size_t slot = index - parameterCount;
        return slot < formula->variableSlots.size() && (formula->variableSlots[slot] & CFormula::intermediateSlot) == 0;
    };
    const auto getDrawing = [&] (const Variable& variable) { return drawings[static_cast<size_t> (variable.drawing)]; };

    for (size_t i = parameterCount; i < variablesInUse; ++i)
    {
        if (! isOutput (i))
            continue;
        FormulaResult result;
        if (variables[i].drawing >= 0)
            result = { nullptr, getDrawing (variables[i]), 1 };
        else
            result.line = makeLine (variables[i]);
        if (results.size() < formula->outputs.size())
        {
            OutputAttributes& attributes = result.kind == 1 ? static_cast<OutputAttributes&> (*result.draw) : *result.line;
            attributes = formula->outputs[results.size()];
        }
        results.push_back (std::move (result));
    }
    if (formula->formulaType == formula_types::trading)
        markSignals();

    for (size_t i = parameterCount; i < variablesInUse; ++i)
        if (! isOutput (i) && variables[i].drawing >= 0)
            results.push_back ({ nullptr, getDrawing (variables[i]), 1 });
}

// The line's values are its own: who shows them may change them.
std::shared_ptr<FormulaLine> Evaluator::makeLine (Variable& variable)
{
    Value value = std::move (variable.value);
    settle (value);
    variable.value = {};
    if (value.isNumber() && value.number != invalidValue)
        toSeries (value);
    auto line = std::make_shared<FormulaLine>();
    line->data = value.isValidSeries() ? getWritable (value.series) : makeSeries();
    return line;
}

void Evaluator::markSignals()
{
    for (auto& result : results)
        if (result.line != nullptr)
            if (const int signal = getSignalCode (result.line->name))
                result.line->thickness = static_cast<float> (signal);

    for (auto& result : results)
    {
        const int signal = result.line != nullptr ? getSignalCode (result.line->name) : 0;
        if (signal == 0 || result.line->colour == 0)     // colour 0 keeps repeated signals
            continue;
        const auto isOpposite = [&] (auto& other) { return other.line != nullptr && getSignalCode (other.line->name) == getOppositeCode (signal); };
        const auto opposite = std::ranges::find_if (results, isOpposite);
        if (opposite != results.end())
            filterSignal (*result.line->data, *opposite->line->data);
    }
}
