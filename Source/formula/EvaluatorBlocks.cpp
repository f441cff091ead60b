// Operators and choices on long series are put off: they wait on the stack until somebody needs the values. Then all of them are computed
// block by block, so that what one leaves is still in the processor's cache for the next.
#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>
#include <array>

namespace {

constexpr int fewestBars = 4096;                      // below, whole series stay in the cache anyway
constexpr int blockLength = 512;
constexpr size_t mostSteps = 32;
constexpr double truthThreshold = 0.0001;

// For each bar the value of one branch or the other.
template <typename Yes, typename No> void choose (const double* condition, double* out, int count, Yes yes, No no)
{
    VECTORISE_LOOP
    for (int i = 0; i < count; ++i)
    {
        const double first = yes (i), second = no (i);   // both are read: so the loop needs no branches
        out[i] = std::abs (condition[i]) >= truthThreshold ? first : second;
    }
}

// IF for some neighbouring bars. A branch without values is a number.
WITH_AVX2_VERSION void chooseElements (const double* condition, const double* yes, double yesNumber, const double* no, double noNumber,
                                       double* out, int count)
{
    const auto readYes = [yes] (int bar) { return yes[bar]; };
    const auto readNo = [no] (int bar) { return no[bar]; };
    const auto repeatYes = [yesNumber] (int) { return yesNumber; };
    const auto repeatNo = [noNumber] (int) { return noNumber; };
    if (yes != nullptr && no != nullptr)
        choose (condition, out, count, readYes, readNo);
    else if (yes != nullptr)
        choose (condition, out, count, readYes, repeatNo);
    else if (no != nullptr)
        choose (condition, out, count, repeatYes, readNo);
    else
        choose (condition, out, count, repeatYes, repeatNo);
}

}

// How to compute a series. The steps stand in the order in which a stack machine takes them: operands first, then the operator.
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
    int firstValid = 0;

    bool isOnlyShifted() const { return steps.size() == 1; }         // another series, read some bars earlier
};

bool Evaluator::isPostponingFaster() const { return barCount >= fewestBars; }

bool Evaluator::isShiftedSeries (const Value& value) { return value.pending != nullptr && value.pending->isOnlyShifted(); }

// Adds what gives this value to the steps of a longer computation. False: it's an invalid series or a text, or the steps are too many.
bool Evaluator::addSteps (PendingSteps& all, const Value& value)
{
    if (value.pending != nullptr)
    {
        all.steps.insert (all.steps.end(), value.pending->steps.begin(), value.pending->steps.end());
        all.firstValid = std::max (all.firstValid, value.pending->firstValid);
    }
    else if (value.isNumber())
        all.steps.push_back ({ .kind = PendingSteps::number, .value = value.number });
    else if (value.isValidSeries())
    {
        all.steps.push_back ({ .kind = PendingSteps::series, .source = value.series });
        all.firstValid = std::max (all.firstValid, value.series->firstValid);
    }
    else
        return false;
    return all.steps.size() < mostSteps;
}

// A series that is computed by these steps as soon as somebody needs its values.
Value Evaluator::makePending (PendingSteps steps)
{
    countTowardsWorkLimit (barCount);
    Value value;
    value.pending = std::make_shared<const PendingSteps> (std::move (steps));
    return value;
}

// The result of an operator as a series that is computed later. Nothing: the operator has to be applied now.
std::optional<Value> Evaluator::postponeOperator (int operation, const Value& left, const Value& right)
{
    const auto isLong = [] (const Value& value) { return value.pending != nullptr || value.isValidSeries(); };
    const bool beginsWithEarlierSide = operation == opOr;        // all others begin where both sides have values, as pending steps do
    if (! isPostponingFaster() || beginsWithEarlierSide || ! (isLong (left) || isLong (right)))
        return {};
    PendingSteps steps;
    if (! addSteps (steps, left) || ! addSteps (steps, right))
        return {};
    steps.steps.push_back ({ .kind = PendingSteps::operation, .code = operation });
    return makePending (std::move (steps));
}

// The result of IF as a series that is computed later. Nothing: it has to be computed now.
std::optional<Value> Evaluator::postponeIf (Arguments arguments)
{
    if (! isPostponingFaster() || arguments[0].isNumber())
        return {};
    PendingSteps steps;
    for (const auto& argument : arguments)
        if (! addSteps (steps, argument))
            return {};

    // IF begins where its chosen branch has a value. If a branch begins later than the condition, the condition's values tell where that is.
    const auto getFirstValid = [] (const Value& value)
    {
        if (value.pending != nullptr)
            return value.pending->firstValid;
        return value.isNumber() ? 0 : value.series->firstValid;
    };
    const int laterBranch = std::max (getFirstValid (arguments[1]), getFirstValid (arguments[2]));
    if (laterBranch > getFirstValid (arguments[0]))      // so these are needed now
        return {};
    steps.steps.push_back ({ .kind = PendingSteps::choose });
    return makePending (std::move (steps));
}

// REF (series, number) as a view of the same series, read some bars earlier. Nothing: it has to be computed now.
std::optional<Value> Evaluator::postponeShift (Arguments arguments)
{
    if (! isPostponingFaster() || ! arguments[1].isNumber())
        return {};
    computeIfPending (arguments[0]);
    const auto barsBack = toCount (arguments[1].number);
    if (! barsBack || ! arguments[0].isValidSeries() || *barsBack >= barCount - arguments[0].series->firstValid)
        return {};
    PendingSteps steps;
    steps.firstValid = arguments[0].series->firstValid + *barsBack;
    steps.steps.push_back ({ .kind = PendingSteps::series, .source = arguments[0].series, .shift = *barsBack });
    return makePending (std::move (steps));
}

// If the computing of a series was put off, it's done now.
void Evaluator::computeIfPending (Value& value)
{
    if (value.pending == nullptr)
        return;
    const auto pending = std::move (value.pending);
    auto result = makeSeries();
    if (pending->isOnlyShifted())
    {
        const int first = pending->firstValid, shift = pending->steps[0].shift;
        const auto source = pending->steps[0].source->values.begin();
        std::copy (source + first - shift, source + barCount - shift, result->values.begin() + first);
    }
    else
        computeInBlocks (*pending, *result);
    result->firstValid = pending->firstValid;
    value.series = std::move (result);
}

// Takes all steps for the first bars, then all steps for the next bars, and so on. Operands lie on a stack: parts of series, numbers, and
// intermediate results, each in the block that belongs to its depth. The last step writes into the result.
void Evaluator::computeInBlocks (const PendingSteps& pending, CDataArray& result)
{
    struct Operand { const double* values = nullptr; double number = 0; };
    std::array<Operand, mostSteps> operands;
    blocks.resize (mostSteps * blockLength);
    for (int from = pending.firstValid; from < barCount; from += blockLength)
    {
        const int count = std::min (blockLength, barCount - from);
        size_t depth = 0;
        for (const auto& step : pending.steps)
        {
            if (step.kind == PendingSteps::series)
                operands[depth] = { step.source->values.data() + from - step.shift };
            else if (step.kind == PendingSteps::number)
                operands[depth] = { nullptr, step.value };
            else
            {
                depth -= step.kind == PendingSteps::choose ? 3 : 2;              // so many operands are taken from the stack
                const bool isLast = &step == &pending.steps.back();
                double* out = isLast ? result.values.data() + from : blocks.data() + depth * blockLength;
                const auto &a = operands[depth], &b = operands[depth + 1], &c = operands[depth + 2];
                if (step.kind == PendingSteps::operation)
                    applyElements (step.code, a.values, a.number, b.values, b.number, out, 0, count);
                else
                    chooseElements (a.values, b.values, b.number, c.values, c.number, out, count);
                operands[depth] = { out };
            }
            ++depth;
        }
    }
}
