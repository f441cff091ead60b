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

int getSignalCode (const FormulaResult& result) { return result.line != nullptr ? getSignalCode (result.line->name) : 0; }

// A signal counts again only after its opposite: who has bought can't buy again before he has sold. Other repetitions become 0.
void removeRepetitions (CDataArray& signal, const CDataArray& opposite)
{
    if (! signal.isValid() || ! opposite.isValid())
        return;
    bool wasGiven = false;                               // since the latest opposite signal
    for (int i = signal.firstValid; i < signal.size; ++i)
    {
        auto& value = signal.values[static_cast<size_t> (i)];
        if (value > epsilon)
        {
            if (wasGiven)
                value = 0;
            wasGiven = true;
        }
        if (opposite.getValue (i) > epsilon)
            wasGiven = false;
    }
}

}

// The results of a run: its outputs in their order, then the drawings of intermediate variables, as "SIGN := DRAWICON (...)".
void Evaluator::collectResults()
{
    stack.clear();
    const auto isOutput = [&] (size_t variable)
    {
        const size_t slot = variable - parameterCount;
        return slot < formula->variableSlots.size() && (formula->variableSlots[slot] & CFormula::intermediateSlot) == 0;
    };
    const auto getDrawing = [&] (const Variable& variable) { return drawings[static_cast<size_t> (variable.drawing)]; };

    for (size_t i = parameterCount; i < variablesInUse; ++i)
    {
        if (! isOutput (i))
            continue;
        FormulaResult result;
        if (variables[i].drawing >= 0)
            result.draw = getDrawing (variables[i]);
        else
            result.line = makeLine (variables[i]);
        if (results.size() < formula->outputs.size())
        {
            OutputAttributes& attributes = result.line != nullptr ? static_cast<OutputAttributes&> (*result.line) : *result.draw;
            attributes = formula->outputs[results.size()];
        }
        results.push_back (std::move (result));
    }
    if (formula->formulaType == formula_types::trading)
        markSignals();

    for (size_t i = parameterCount; i < variablesInUse; ++i)
        if (! isOutput (i) && variables[i].drawing >= 0)
            results.push_back ({ .line = nullptr, .draw = getDrawing (variables[i]) });
}

// The line of an output. Its values are its own: who shows them may change them.
std::shared_ptr<FormulaLine> Evaluator::makeLine (Variable& variable)
{
    Value value = std::move (variable.value);
    computeIfPending (value);
    variable.value = {};
    if (value.isNumber() && value.number != invalidValue)
        convertToSeries (value);
    auto line = std::make_shared<FormulaLine>();
    line->data = value.isValidSeries() ? getWritable (value.series) : makeSeries();
    return line;
}

// The lines of a trading system are its signals: when to buy, sell, sell short and cover. Their code goes into the line's thickness.
void Evaluator::markSignals()
{
    for (auto& result : results)
        if (const int signal = getSignalCode (result))
            result.line->thickness = static_cast<float> (signal);

    for (auto& result : results)
    {
        const int signal = getSignalCode (result);
        const bool keepsRepetitions = signal != 0 && result.line->colour == 0;           // how stored formulas ask for that
        if (signal == 0 || keepsRepetitions)
            continue;
        const auto isOpposite = [&] (auto& other) { return getSignalCode (other) == getOppositeCode (signal); };
        const auto opposite = std::ranges::find_if (results, isOpposite);
        if (opposite != results.end())
            removeRepetitions (*result.line->data, *opposite->line->data);
    }
}
