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

struct OperandStack
{
    std::array<Operand, mostSteps> operands;
    size_t size = 0;
    void push (Operand operand) { operands[size++] = operand; }
    const Operand* pop (size_t count) { size -= count; return &operands[size]; }
};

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

// How to compute a series when somebody needs it, in reverse Polish notation: CLOSE > OPEN has the steps CLOSE, OPEN and >.
struct Calculation
{
    enum Kind { operand, operation, ifThenElse };
    struct Step
    {
        Kind kind;
        int opcode = 0;                               // of an operation
        double number = 0;                            // an operand is this number, if it has no source
        Value::Series source {};
        int barsBack = 0;                             // each bar gets the value that the source has so many bars earlier
        size_t countOperands() const { return kind == ifThenElse ? 3 : kind == operation ? 2 : 0; }
        Operand getOperand (int firstBar) const { return { source != nullptr ? source->values.data() + firstBar - barsBack : nullptr, number }; }
    };

    std::vector<Step> steps;
    int firstBar = 0;                                 // the first bar that has a value

    bool isLast (const Step& step) const { return &step == &steps.back(); }
    static bool canContain (const Value& value) { return value.calculation != nullptr || value.isValidSeries() || value.isNumber(); }

    // Adds the steps that compute a value. In reverse Polish notation, the operator that uses the value comes later.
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
    const double* getShiftedValues() const { return steps.front().getOperand (firstBar).values; }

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
    if (step.kind == Calculation::ifThenElse)
        chooseElements (first.values, second, operands[2], results, count);
    else
        applyElements (step.opcode, first.values, first.number, second.values, second.number, results, 0, count);
    return { .values = results, .number = 0 };
}

// Whether a series can be read as fast as if it were computed, because it's only another one, read some bars earlier.
bool Evaluator::isFastToRead (const Value& value) { return value.calculation != nullptr && value.calculation->isOnlyShifted(); }

// Whether there are so many bars that it's faster to compute several operators together.
bool Evaluator::hasManyBars() const { return barCount >= fewestBars; }

// Makes a value that is computed when somebody needs it. Gives nothing if that takes too many steps.
std::optional<Value> Evaluator::computeLater (Calculation calculation)
{
    if (calculation.steps.size() > mostSteps)
        return {};
    countTowardsWorkLimit (barCount);
    Value result;
    result.calculation = std::make_shared<const Calculation> (std::move (calculation));
    return result;
}

// Whether an operator can be computed later. Two numbers are combined at once. So is OR, as it has results even where one side has no value.
static bool canComputeLater (int opcode, const Value& left, const Value& right)
{
    if (opcode == opOr || (left.isNumber() && right.isNumber()))
        return false;
    return Calculation::canContain (left) && Calculation::canContain (right);
}

// Prepares an operator such as +, to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    if (! hasManyBars() || ! canComputeLater (opcode, left, right))
        return {};
    Calculation result;
    result.add (left);
    result.add (right);
    result.steps.push_back ({ .kind = Calculation::operation, .opcode = opcode });
    return computeLater (std::move (result));
}

// Whether IF (condition, yes, no) can be computed later. Both choices must be known wherever the condition is.
static bool canChooseLater (const Value& condition, const Value& yes, const Value& no)
{
    if (condition.isNumber() || ! Calculation::canContain (condition) || ! Calculation::canContain (yes) || ! Calculation::canContain (no))
        return false;
    const int firstBar = Calculation::getFirstBar (condition);
    return Calculation::getFirstBar (yes) <= firstBar && Calculation::getFirstBar (no) <= firstBar;
}

// Prepares IF (condition, yes, no), to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::callIfLazily (Arguments arguments)
{
    if (! hasManyBars() || ! canChooseLater (arguments[0], arguments[1], arguments[2]))
        return {};
    Calculation result;
    for (const auto& argument : arguments)
        result.add (argument);
    result.steps.push_back ({ .kind = Calculation::ifThenElse });
    return computeLater (std::move (result));
}

// Prepares REF (series, barsBack), which reads the series some bars earlier. Gives nothing if the values have to be copied now.
std::optional<Value> Evaluator::callRefLazily (Arguments arguments)
{
    Value &source = arguments[0], &barsBack = arguments[1];
    computeIfLazy (source);
    if (! hasManyBars() || ! source.isValidSeries() || ! barsBack.isNumber())
        return {};
    const auto shift = toCount (barsBack.number);
    if (! shift || source.series->firstValid + *shift >= barCount)
        return {};
    Calculation result;
    result.firstBar = source.series->firstValid + *shift;
    result.steps.push_back ({ .kind = Calculation::operand, .source = source.series, .barsBack = *shift });
    return computeLater (std::move (result));
}

// Computes the values of a series, if that was left for later.
void Evaluator::computeIfLazy (Value& value)
{
    if (value.calculation == nullptr)
        return;
    value.series = computeNow (*value.calculation);
    value.calculation = nullptr;
}

// Computes a series for 512 bars at a time: so few values stay in the processor's cache from one step to the next.
Evaluator::Series Evaluator::computeNow (const Calculation& calculation)
{
    auto series = makeSeries();
    series->firstValid = calculation.firstBar;
    double* values = series->values.data();
    if (calculation.isOnlyShifted())
    {
        std::copy_n (calculation.getShiftedValues(), barCount - calculation.firstBar, values + calculation.firstBar);
        return series;
    }
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = calculation.firstBar; firstBar < barCount; firstBar += blockLength)
        computeBlock (calculation, firstBar, values + firstBar);
    return series;
}

// Computes a series for some neighbouring bars. In reverse Polish notation, each step takes its operands from a stack, and leaves its result there.
void Evaluator::computeBlock (const Calculation& calculation, int firstBar, double* output)
{
    const int count = std::min (blockLength, barCount - firstBar);
    OperandStack operandStack;
    for (const auto& step : calculation.steps)
    {
        const Operand* operands = operandStack.pop (step.countOperands());
        double* target = calculation.isLast (step) ? output : &intermediateResults[operandStack.size * blockLength];
        operandStack.push (computeStep (step, operands, firstBar, target, count));
    }
}
