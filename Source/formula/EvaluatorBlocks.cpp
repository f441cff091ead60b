// Operators and choices on long series are put off: they wait on the stack until somebody needs the values. Then all of them are computed
// block by block, so that what one leaves is still in the processor's cache for the next.
#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>
#include <array>

namespace {

constexpr int fewestBars = 4096;                      // shorter series stay in the processor's cache anyway
constexpr int blockLength = 512;                      // bars
constexpr size_t mostSteps = 32;
constexpr double truthThreshold = 0.0001;             // a condition nearer to 0 doesn't hold

// Takes for each bar the value of `yes` if the condition holds, else that of `no`. Both are read for all bars: so the loop needs no branches.
template <typename Yes, typename No> void choose (const double* condition, double* out, int count, Yes yes, No no)
{
    VECTORISE_LOOP
    for (int bar = 0; bar < count; ++bar)
    {
        const double yesValue = yes (bar), noValue = no (bar);
        out[bar] = std::abs (condition[bar]) >= truthThreshold ? yesValue : noValue;
    }
}

// Values of neighbouring bars. If they are null, all these bars have the same number.
struct Operand
{
    const double* values;
    double number;
};

// IF (condition, yes, no) for some neighbouring bars.
WITH_AVX2_VERSION void chooseElements (const double* condition, Operand yes, Operand no, double* out, int count)
{
    const auto getYesValue = [=] (int bar) { return yes.values[bar]; };
    const auto getNoValue = [=] (int bar) { return no.values[bar]; };
    const auto getYesNumber = [=] (int) { return yes.number; };
    const auto getNoNumber = [=] (int) { return no.number; };
    if (yes.values != nullptr && no.values != nullptr)
        choose (condition, out, count, getYesValue, getNoValue);
    else if (yes.values != nullptr)
        choose (condition, out, count, getYesValue, getNoNumber);
    else if (no.values != nullptr)
        choose (condition, out, count, getYesNumber, getNoValue);
    else
        choose (condition, out, count, getYesNumber, getNoNumber);
}

}

// A series that is computed later, as steps. An operator or IF follows its operands: CLOSE > REF (OPEN, 1) is CLOSE, OPEN one bar back, >.
struct PendingSeries
{
    enum Kind { operand, operation, choice };
    struct Step
    {
        Kind kind;
        int opcode = 0;                               // of an operation
        double number = 0;                            // an operand is this number, if it has no source
        Value::Series source {};
        int barsBack = 0;                             // each bar gets the value that the source has so many bars earlier

        size_t countOperands() const { return kind == choice ? 3 : kind == operation ? 2 : 0; }
    };

    std::vector<Step> steps;
    int firstValid = 0;                               // the first bar that has a value

    // Adds the steps that compute an operand. False if it can't be one, as a text or an invalid series, or if there are too many steps now.
    bool addOperand (const Value& value)
    {
        if (value.pending != nullptr)
        {
            steps.insert (steps.end(), value.pending->steps.begin(), value.pending->steps.end());
            firstValid = std::max (firstValid, value.pending->firstValid);
        }
        else if (value.isValidSeries())
        {
            steps.push_back ({ .kind = operand, .source = value.series });
            firstValid = std::max (firstValid, value.series->firstValid);
        }
        else if (value.isNumber())
            steps.push_back ({ .kind = operand, .number = value.number });
        else
            return false;
        return steps.size() < mostSteps;
    }

    // Whether this is another series, read some bars earlier, as REF (CLOSE, 1) reads it. Then its values only have to be copied.
    bool isOnlyShifted() const { return steps.size() == 1; }
    void copyShiftedValues (CDataArray& copy, int barCount) const
    {
        const Step& shifted = steps.front();
        const int firstBarOfSource = firstValid - shifted.barsBack;
        std::copy_n (shifted.source->values.data() + firstBarOfSource, barCount - firstValid, copy.values.data() + firstValid);
    }
};

// Computes one step of a series, such as + or IF, for some neighbouring bars. The values go to `out`, but those of a series that is only read, such
// as CLOSE, stay where they are. Gives the place of the values.
static Operand computeStep (const PendingSeries::Step& step, const Operand* operands, int firstBar, double* out, int count)
{
    if (step.kind == PendingSeries::operand)
        return { step.source != nullptr ? step.source->values.data() + firstBar - step.barsBack : nullptr, step.number };

    const Operand &first = operands[0], &second = operands[1];
    if (step.kind == PendingSeries::choice)              // IF (condition, yes, no)
        chooseElements (first.values, second, operands[2], out, count);
    else
        applyElements (step.opcode, first.values, first.number, second.values, second.number, out, 0, count);
    return { out, 0 };
}

bool Evaluator::isShiftedSeries (const Value& value) { return value.pending != nullptr && value.pending->isOnlyShifted(); }

bool Evaluator::isPostponingFaster() const { return barCount >= fewestBars; }

// A value whose series is computed as soon as somebody needs it.
Value Evaluator::makePending (PendingSeries series)
{
    countTowardsWorkLimit (barCount);
    Value value;
    value.pending = std::make_shared<const PendingSeries> (std::move (series));
    return value;
}

// The result of an operator as a series that is computed later. Gives nothing if the operator has to be applied now.
std::optional<Value> Evaluator::postponeOperator (int opcode, const Value& left, const Value& right)
{
    // A series that is computed later begins with the first bar for which both sides have values. OR needs only one of them.
    const bool needsBothSides = opcode != opOr;
    const bool givesNumber = left.isNumber() && right.isNumber();
    if (! isPostponingFaster() || givesNumber || ! needsBothSides)
        return {};
    PendingSeries result;
    if (! result.addOperand (left) || ! result.addOperand (right))
        return {};
    result.steps.push_back ({ .kind = PendingSeries::operation, .opcode = opcode });
    return makePending (std::move (result));
}

// The result of IF (condition, yes, no) as a series that is computed later. Gives nothing if IF has to be computed now.
std::optional<Value> Evaluator::postponeIf (Arguments arguments)
{
    const Value &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    PendingSeries result;
    if (! isPostponingFaster() || condition.isNumber() || ! result.addOperand (condition))
        return {};
    const int beginOfCondition = result.firstValid;
    if (! result.addOperand (yes) || ! result.addOperand (no))
        return {};

    // If `yes` or `no` begins later than the condition, only the values of the condition tell where the result begins.
    if (result.firstValid > beginOfCondition)
        return {};
    result.steps.push_back ({ .kind = PendingSeries::choice });
    return makePending (std::move (result));
}

// The result of REF (series, number), which is the same series, read so many bars earlier. Gives nothing if REF has to be computed now.
std::optional<Value> Evaluator::postponeShift (Arguments arguments)
{
    Value& source = arguments[0];
    if (! isPostponingFaster() || ! arguments[1].isNumber())
        return {};
    const std::optional<int> barsBack = toCount (arguments[1].number);           // none if it's no possible number of bars
    computeIfPending (source);
    if (! barsBack || ! source.isValidSeries())
        return {};

    PendingSeries result;
    result.firstValid = source.series->firstValid + *barsBack;
    if (result.firstValid >= barCount)
        return {};
    result.steps.push_back ({ .kind = PendingSeries::operand, .source = source.series, .barsBack = *barsBack });
    return makePending (std::move (result));
}

// Computes a series that was left for later, 512 bars at a time: the intermediate results of so few bars stay in the processor's cache.
void Evaluator::computeIfPending (Value& value)
{
    if (value.pending == nullptr)
        return;
    const auto pending = std::move (value.pending);
    value.series = makeSeries();
    value.series->firstValid = pending->firstValid;
    if (pending->isOnlyShifted())                        // as REF (CLOSE, 1)
        return pending->copyShiftedValues (*value.series, barCount);

    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = pending->firstValid; firstBar < barCount; firstBar += blockLength)
        computeBlock (*pending, firstBar, value.series->values.data() + firstBar);
}

// Computes the next 512 bars of a series, step by step. A step such as + takes its operands from the end of a list, and leaves its result there as an
// operand for a later step. The result of the last step is the series.
void Evaluator::computeBlock (const PendingSeries& pending, int firstBar, double* values)
{
    const int count = std::min (blockLength, barCount - firstBar);
    std::array<Operand, mostSteps> operands;
    size_t operandCount = 0;
    for (const auto& step : pending.steps)
    {
        operandCount -= step.countOperands();
        const bool isLast = &step == &pending.steps.back();
        double* out = isLast ? values : intermediateResults.data() + operandCount * blockLength;
        operands[operandCount] = computeStep (step, &operands[operandCount], firstBar, out, count);
        ++operandCount;
    }
}
