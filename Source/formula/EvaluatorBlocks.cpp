// Element-wise steps over long series. They wait on the stack until somebody needs the values; then all of them run block by
// block, so that what one leaves is still in the processor's cache for the next.
#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>
#include <array>

namespace {

constexpr int fewestBars = 4096;                      // below, whole series stay in the cache anyway
constexpr int blockLength = 512;
constexpr size_t mostSteps = 32;
constexpr double truthThreshold = 0.0001;

template <typename Yes, typename No> void choose (const double* condition, double* out, int count, Yes yes, No no)
{
    ELEMENTWISE
    for (int i = 0; i < count; ++i)
    {
        const double first = yes (i), second = no (i);   // both are read: so the loop needs no branches
        out[i] = std::abs (condition[i]) >= truthThreshold ? first : second;
    }
}

// Where a branch is null, its number takes its place.
WIDE void chooseElements (const double* condition, const double* yes, double yesNumber, const double* no, double noNumber, double* out, int count)
{
    const auto read = [] (const double* values) { return [values] (int i) { return values[i]; }; };
    const auto repeat = [] (double number) { return [number] (int) { return number; }; };
    if (yes != nullptr && no != nullptr)
        choose (condition, out, count, read (yes), read (no));
    else if (yes != nullptr)
        choose (condition, out, count, read (yes), repeat (noNumber));
    else if (no != nullptr)
        choose (condition, out, count, repeat (yesNumber), read (no));
    else
        choose (condition, out, count, repeat (yesNumber), repeat (noNumber));
}

}

// Steps in the order in which a stack machine takes them.
struct PendingSteps
{
    enum Kind { series, number, choose, operation };

    struct Step
    {
        Kind kind = operation;
        int code = 0;                                 // of the operator
        double value = 0;                             // of a number
        Value::Series source {};
        int shift = 0;                                // bars back
    };

    std::vector<Step> steps;
    int first = 0;                                    // the first valid bar
};

bool Evaluator::canWait() const { return barCount >= fewestBars; }

bool Evaluator::isView (const Value& value) { return value.pending != nullptr && value.pending->steps.size() == 1; }

// Adds a valid series, a number or waiting steps to `all`. False: the value is none of these, or the steps are too many.
bool Evaluator::addSteps (PendingSteps& all, const Value& value)
{
    if (value.pending != nullptr)
    {
        all.steps.insert (all.steps.end(), value.pending->steps.begin(), value.pending->steps.end());
        all.first = std::max (all.first, value.pending->first);
    }
    else if (value.isNumber())
        all.steps.push_back ({ .kind = PendingSteps::number, .value = value.number });
    else if (value.isValidSeries())
    {
        all.steps.push_back ({ .kind = PendingSteps::series, .source = value.series });
        all.first = std::max (all.first, value.series->firstValid);
    }
    else
        return false;
    return all.steps.size() < mostSteps;
}

Value Evaluator::makePending (PendingSteps steps)
{
    chargeWork (barCount);
    Value value;
    value.pending = std::make_shared<const PendingSteps> (std::move (steps));
    return value;
}

std::optional<Value> Evaluator::postponeOperator (int operation, const Value& left, const Value& right)
{
    const auto isLong = [] (const Value& value) { return value.pending != nullptr || value.isValidSeries(); };
    if (! canWait() || operation == opOr || ! (isLong (left) || isLong (right)))
        return {};
    PendingSteps steps;
    if (! addSteps (steps, left) || ! addSteps (steps, right))
        return {};
    steps.steps.push_back ({ .kind = PendingSteps::operation, .code = operation });
    return makePending (std::move (steps));
}

std::optional<Value> Evaluator::postponeIf (Arguments arguments)
{
    const auto firstOf = [] (const Value& value)
    {
        return value.pending != nullptr ? value.pending->first : value.isNumber() ? 0 : value.series->firstValid;
    };
    if (! canWait() || arguments[0].isNumber())
        return {};
    PendingSteps steps;
    for (const auto& argument : arguments)
        if (! addSteps (steps, argument))
            return {};
    // If a branch begins later than the condition, the condition's values decide where the result begins: they are needed now.
    if (std::max (firstOf (arguments[1]), firstOf (arguments[2])) > firstOf (arguments[0]))
        return {};
    steps.steps.push_back ({ .kind = PendingSteps::choose });
    return makePending (std::move (steps));
}

// REF by a number: the same series, read some bars earlier.
std::optional<Value> Evaluator::postponeShift (Arguments arguments)
{
    if (! canWait() || ! arguments[1].isNumber())
        return {};
    settle (arguments[0]);
    const auto back = toCount (arguments[1].number);
    if (! back || ! arguments[0].isValidSeries() || *back >= barCount - arguments[0].series->firstValid)
        return {};
    PendingSteps steps;
    steps.first = arguments[0].series->firstValid + *back;
    steps.steps.push_back ({ .kind = PendingSteps::series, .source = arguments[0].series, .shift = *back });
    return makePending (std::move (steps));
}

// Computes what has waited.
void Evaluator::settle (Value& value)
{
    if (value.pending == nullptr)
        return;
    const auto pending = std::move (value.pending);
    value.pending = nullptr;
    auto result = makeSeries();
    const auto& steps = pending->steps;
    if (steps.size() == 1)                            // only a shifted view of another series
    {
        const auto& source = steps[0].source->values;
        std::copy (source.begin() + pending->first - steps[0].shift, source.begin() + barCount - steps[0].shift,
                   result->values.begin() + pending->first);
        result->firstValid = pending->first;
        value.series = std::move (result);
        return;
    }

    struct Operand { const double* values = nullptr; double number = 0; };
    std::array<Operand, mostSteps> operands;
    blocks.resize (mostSteps * blockLength);
    for (int from = pending->first; from < barCount; from += blockLength)
    {
        const int count = std::min (blockLength, barCount - from);
        size_t depth = 0;
        for (size_t i = 0; i < steps.size(); ++i)
        {
            const auto& step = steps[i];
            if (step.kind == PendingSteps::series)
                operands[depth++] = { step.source->values.data() + from - step.shift };
            else if (step.kind == PendingSteps::number)
                operands[depth++] = { nullptr, step.value };
            else
            {
                depth -= step.kind == PendingSteps::choose ? 3 : 2;
                double* out = i + 1 == steps.size() ? result->values.data() + from : blocks.data() + depth * blockLength;
                const auto &a = operands[depth], &b = operands[depth + 1], &c = operands[depth + 2];
                if (step.kind == PendingSteps::operation)
                    applyElements (step.code, a.values, a.number, b.values, b.number, out, 0, count);
                else
                    chooseElements (a.values, b.values, b.number, c.values, c.number, out, count);
                operands[depth++] = { out };
            }
        }
    }
    result->firstValid = pending->first;
    value.series = std::move (result);
}
