// Operators and choices on long series are lazy: they wait on the stack until somebody needs the values. Then all of them are computed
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

// A series that is computed when somebody needs it. An operator or IF stands behind its operands: CLOSE > OPEN is CLOSE, OPEN, >.
struct LazySeries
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
        Operand getOperand (int firstBar) const { return { source != nullptr ? source->values.data() + firstBar - barsBack : nullptr, number }; }
    };

    std::vector<Step> steps;
    int firstValid = 0;                               // the first bar that has a value

    static bool canUse (const Value& value) { return value.lazySeries != nullptr || value.isValidSeries() || value.isNumber(); }

    // Adds the steps that compute a value.
    void addStepsOf (const Value& value)
    {
        if (value.lazySeries != nullptr)
        {
            steps.insert (steps.end(), value.lazySeries->steps.begin(), value.lazySeries->steps.end());
            firstValid = std::max (firstValid, value.lazySeries->firstValid);
        }
        else if (value.isSeries())
        {
            steps.push_back ({ .kind = operand, .source = value.series });
            firstValid = std::max (firstValid, value.series->firstValid);
        }
        else
            steps.push_back ({ .kind = operand, .number = value.number });
    }
};

// Computes one step of a lazy series, such as + or IF, for some neighbouring bars.
static Operand computeStep (const LazySeries::Step& step, const Operand* operands, int firstBar, double* results, int count)
{
    if (step.kind == LazySeries::operand)
        return step.getOperand (firstBar);
    const Operand &first = operands[0], &second = operands[1];
    constexpr int firstElement = 0;
    if (step.kind == LazySeries::choice)
        chooseElements (first.values, second, operands[2], results, count);
    else
        applyElements (step.opcode, first.values, first.number, second.values, second.number, results, firstElement, count);
    return { results, 0 };
}

// Whether a lazy series is only another one, read some bars earlier, as in REF (CLOSE, 1).
bool Evaluator::isShiftedSeries (const Value& value) { return value.lazySeries != nullptr && value.lazySeries->steps.size() == 1; }

bool Evaluator::isLazyFaster() const { return barCount >= fewestBars; }

// Makes a value of a lazy series, unless it has too many steps.
std::optional<Value> Evaluator::makeLazyValue (LazySeries series)
{
    if (series.steps.size() > mostSteps)
        return {};
    countTowardsWorkLimit (barCount);
    Value value;
    value.lazySeries = std::make_shared<const LazySeries> (std::move (series));
    return value;
}

// Gives the result of an operator as a lazy series, or nothing if it has to be computed now.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    const bool givesNumber = left.isNumber() && right.isNumber();
    const bool needsBothSides = opcode != opOr;
    if (! isLazyFaster() || givesNumber || ! needsBothSides || ! LazySeries::canUse (left) || ! LazySeries::canUse (right))
        return {};
    LazySeries result;
    result.addStepsOf (left);
    result.addStepsOf (right);
    result.steps.push_back ({ .kind = LazySeries::operation, .opcode = opcode });
    return makeLazyValue (std::move (result));
}

// Gives the result of IF (condition, yes, no) as a lazy series, or nothing if it has to be computed now.
std::optional<Value> Evaluator::callIfLazily (Arguments arguments)
{
    const Value &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    if (! isLazyFaster() || condition.isNumber() || ! std::ranges::all_of (arguments, LazySeries::canUse))
        return {};
    LazySeries result;
    result.addStepsOf (condition);
    const int beginOfCondition = result.firstValid;
    result.addStepsOf (yes);
    result.addStepsOf (no);
    if (result.firstValid != beginOfCondition)
        return {};
    result.steps.push_back ({ .kind = LazySeries::choice });
    return makeLazyValue (std::move (result));
}

// Gives the result of REF (series, barsBack) as a lazy series, or nothing if it has to be computed now.
std::optional<Value> Evaluator::callRefLazily (Arguments arguments)
{
    Value& source = arguments[0];
    if (! isLazyFaster() || ! arguments[1].isNumber())
        return {};
    computeIfLazy (source);
    const std::optional<int> barsBack = toCount (arguments[1].number);
    if (! barsBack || ! source.isValidSeries())
        return {};
    const int firstValid = source.series->firstValid + *barsBack;
    if (firstValid >= barCount)
        return {};
    return makeLazyValue ({ .steps = { { .kind = LazySeries::operand, .source = source.series, .barsBack = *barsBack } }, .firstValid = firstValid });
}

// Computes the values of a lazy series, block by block.
void Evaluator::computeIfLazy (Value& value)
{
    if (value.lazySeries == nullptr)
        return;
    const bool isOnlyShifted = isShiftedSeries (value);
    const auto lazySeries = std::move (value.lazySeries);
    const int firstValid = lazySeries->firstValid;
    value.series = makeSeries();
    value.series->firstValid = firstValid;
    double* values = value.series->values.data();
    if (isOnlyShifted)
    {
        std::copy_n (lazySeries->steps.front().getOperand (firstValid).values, barCount - firstValid, values + firstValid);
        return;
    }
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = firstValid; firstBar < barCount; firstBar += blockLength)
        computeBlock (*lazySeries, firstBar, values + firstBar);
}

// Computes a lazy series for some neighbouring bars. Each step takes its operands from a stack, and leaves its result there.
void Evaluator::computeBlock (const LazySeries& lazySeries, int firstBar, double* values)
{
    const int count = std::min (blockLength, barCount - firstBar);
    std::array<Operand, mostSteps> operandStack;
    size_t stackSize = 0;
    for (const auto& step : lazySeries.steps)
    {
        stackSize -= step.countOperands();
        const bool isLast = &step == &lazySeries.steps.back();
        double* output = isLast ? values : intermediateResults.data() + stackSize * blockLength;
        operandStack[stackSize] = computeStep (step, &operandStack[stackSize], firstBar, output, count);
        ++stackSize;
    }
}
