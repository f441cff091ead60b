// Operators and choices on long series wait on the stack until somebody needs the values. Then all of them are computed block by block,
// so that what one leaves is still in the processor's cache for the next.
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
template <typename Yes, typename No> void choose (const double* condition, Yes yes, No no, double* out, int count)
{
    VECTORISE_LOOP
    for (int bar = 0; bar < count; ++bar)
    {
        const double yesValue = yes[bar], noValue = no[bar];
        out[bar] = std::abs (condition[bar]) >= truthThreshold ? yesValue : noValue;
    }
}

// A number that stands for a series with the same value at each bar.
struct RepeatedNumber { double number; double operator[] (int) const { return number; } };

// Values of neighbouring bars, or one number for all of them.
struct Operand { const double* values; double number; bool isNumber() const { return values == nullptr; } };

// Computes IF (condition, yes, no) for some neighbouring bars.
WITH_AVX2_VERSION void chooseElements (const double* condition, Operand yes, Operand no, double* out, int count)
{
    const RepeatedNumber yesNumber { yes.number }, noNumber { no.number };
    if (yes.isNumber() && no.isNumber())
        choose (condition, yesNumber, noNumber, out, count);
    else if (yes.isNumber())
        choose (condition, yesNumber, no.values, out, count);
    else if (no.isNumber())
        choose (condition, yes.values, noNumber, out, count);
    else
        choose (condition, yes.values, no.values, out, count);
}

}

// How to compute a series when somebody needs it. An operator or IF stands behind its operands: CLOSE > OPEN has the steps CLOSE, OPEN and >.
struct Calculation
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
    int firstBar = 0;                                 // the first bar that has a value

    static bool canUse (const Value& value) { return value.calculation != nullptr || value.isValidSeries() || value.isNumber(); }

    // Adds a number, a series, or all steps of another calculation.
    void add (const Value& value)
    {
        if (value.calculation != nullptr)
            steps.insert (steps.end(), value.calculation->steps.begin(), value.calculation->steps.end());
        else
            steps.push_back ({ .kind = operand, .number = value.number, .source = value.series });
        firstBar = std::max (firstBar, getFirstBar (value));
    }

    // Whether this is only another series, read some bars earlier, as in REF (CLOSE, 1).
    bool isOnlyShifted() const { return steps.size() == 1; }
    void copyShiftedValues (CDataArray& series) const
    {
        std::copy_n (steps.front().getOperand (firstBar).values, series.size - firstBar, series.values.begin() + firstBar);
    }

    // The first bar for which a value is known. A number is known for all bars.
    static int getFirstBar (const Value& value)
    {
        if (value.calculation != nullptr)
            return value.calculation->firstBar;
        return value.isSeries() ? value.series->firstValid : 0;
    }
};

// Gives the values of a series, or computes an operator such as +, for some neighbouring bars.
static Operand computeStep (const Calculation::Step& step, const Operand* operands, int firstBar, double* results, int count)
{
    if (step.kind == Calculation::operand)
        return step.getOperand (firstBar);
    const Operand &first = operands[0], &second = operands[1];
    if (step.kind == Calculation::choice)
        chooseElements (first.values, second, operands[2], results, count);
    else
        applyElements (step.opcode, first.values, first.number, second.values, second.number, results, 0, count);
    return { .values = results, .number = 0 };
}

bool Evaluator::isShiftedSeries (const Value& value) { return value.calculation != nullptr && value.calculation->isOnlyShifted(); }

// Whether there are so many bars that it's faster to compute several operators together.
bool Evaluator::hasManyBars() const { return barCount >= fewestBars; }

// Leaves a calculation for later, when somebody needs its result. Gives nothing if it is too long for that.
std::optional<Value> Evaluator::computeLater (Calculation calculation)
{
    if (calculation.steps.size() > mostSteps)
        return {};
    countTowardsWorkLimit (barCount);
    Value result;
    result.calculation = std::make_shared<const Calculation> (std::move (calculation));
    return result;
}

// OR can't wait: it also has results at bars for which only one side has a value.
static bool canComputeLater (int opcode) { return opcode != opOr; }

// Prepares an operator such as +, to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    const bool hasSeries = ! left.isNumber() || ! right.isNumber();
    if (! hasManyBars() || ! hasSeries || ! canComputeLater (opcode) || ! Calculation::canUse (left) || ! Calculation::canUse (right))
        return {};
    Calculation result;
    result.add (left);
    result.add (right);
    result.steps.push_back ({ .kind = Calculation::operation, .opcode = opcode });
    return computeLater (std::move (result));
}

// Prepares IF (condition, yes, no), to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::callIfLazily (Arguments arguments)
{
    const Value& condition = arguments[0];
    if (! hasManyBars() || condition.isNumber() || ! std::ranges::all_of (arguments, Calculation::canUse))
        return {};
    Calculation result;
    for (const auto& argument : arguments)
        result.add (argument);
    result.steps.push_back ({ .kind = Calculation::choice });
    const bool areChoicesKnown = result.firstBar == Calculation::getFirstBar (condition);
    return areChoicesKnown ? computeLater (std::move (result)) : std::nullopt;
}

// Prepares REF (series, barsBack), which gives each bar the value of an earlier one. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::callRefLazily (Arguments arguments)
{
    Value& source = arguments[0];
    computeIfLazy (source);
    const auto barsBack = toCount (arguments[1].number);
    if (! hasManyBars() || ! source.isValidSeries() || ! arguments[1].isNumber() || ! barsBack)
        return {};
    Calculation result;
    result.steps.push_back ({ .kind = Calculation::operand, .source = source.series, .barsBack = *barsBack });
    result.firstBar = source.series->firstValid + *barsBack;
    const bool hasValues = result.firstBar < barCount;
    return hasValues ? computeLater (std::move (result)) : std::nullopt;
}

// Computes the values of a series, if that was left for later.
void Evaluator::computeIfLazy (Value& value)
{
    if (value.calculation == nullptr)
        return;
    const auto calculation = std::move (value.calculation);
    value.series = makeSeries();
    value.series->firstValid = calculation->firstBar;
    if (calculation->isOnlyShifted())
        calculation->copyShiftedValues (*value.series);
    else
        computeValues (*calculation, *value.series);
}

// Computes a series for 512 bars at a time: so few values stay in the processor's cache from one step to the next.
void Evaluator::computeValues (const Calculation& calculation, CDataArray& series)
{
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = series.firstValid; firstBar < barCount; firstBar += blockLength)
        computeBlock (calculation, firstBar, &series.values[static_cast<size_t> (firstBar)]);
}

// Computes a series for some neighbouring bars. Each step takes its operands from a stack, and puts its result there.
void Evaluator::computeBlock (const Calculation& calculation, int firstBar, double* output)
{
    const int count = std::min (blockLength, barCount - firstBar);
    std::array<Operand, mostSteps> operandStack;
    size_t stackSize = 0;
    for (const auto& step : calculation.steps)
    {
        stackSize -= step.countOperands();
        Operand* operands = &operandStack[stackSize];
        const bool isLastStep = &step == &calculation.steps.back();
        double* target = isLastStep ? output : &intermediateResults[stackSize * blockLength];
        *operands = computeStep (step, operands, firstBar, target, count);
        ++stackSize;
    }
}
