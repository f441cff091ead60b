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
struct Operand { const double* values; double number; };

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

    // Adds the steps that compute a value. The series begins when all its values have begun.
    void addStepsOf (const Value& value)
    {
        if (value.lazySeries != nullptr)
            steps.insert (steps.end(), value.lazySeries->steps.begin(), value.lazySeries->steps.end());
        else
            steps.push_back ({ .kind = operand, .number = value.number, .source = value.series });
        firstValid = std::max (firstValid, getFirstBar (value));
    }

    // Whether this is only another series, read some bars earlier, as in REF (CLOSE, 1).
    bool isOnlyShifted() const { return steps.size() == 1; }
    const double* getShiftedValues() const { return steps.front().getOperand (firstValid).values; }

    // The first bar for which a value is known. A number is known for all bars.
    static int getFirstBar (const Value& value)
    {
        if (value.lazySeries != nullptr)
            return value.lazySeries->firstValid;
        return value.isSeries() ? value.series->firstValid : 0;
    }
};

// Computes one step of a formula, such as + or IF, for some neighbouring bars.
static Operand computeStep (const LazySeries::Step& step, const Operand* operands, int firstBar, double* results, int count)
{
    if (step.kind == LazySeries::operand)
        return step.getOperand (firstBar);
    if (step.kind == LazySeries::choice)
        chooseElements (operands[0].values, operands[1], operands[2], results, count);
    else
        applyElements (step.opcode, operands[0].values, operands[0].number, operands[1].values, operands[1].number, results, 0, count);
    return { .values = results, .number = 0 };
}

bool Evaluator::isShiftedSeries (const Value& value) { return value.lazySeries != nullptr && value.lazySeries->isOnlyShifted(); }

// Whether there are so many bars that it's faster to compute several operators together.
bool Evaluator::hasManyBars() const { return barCount >= fewestBars; }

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

// Prepares an operator, so that its result is computed when somebody needs it. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    const bool givesNumber = left.isNumber() && right.isNumber();
    const bool needsBothSides = opcode != opOr;
    const bool canWait = hasManyBars() && ! givesNumber && needsBothSides && LazySeries::canUse (left) && LazySeries::canUse (right);
    if (! canWait)
        return {};
    LazySeries result;
    result.addStepsOf (left);
    result.addStepsOf (right);
    result.steps.push_back ({ .kind = LazySeries::operation, .opcode = opcode });
    return makeLazyValue (std::move (result));
}

// Prepares IF (condition, yes, no), so that its result is computed when somebody needs it. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::callIfLazily (Arguments arguments)
{
    const Value &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    if (! hasManyBars() || condition.isNumber() || ! std::ranges::all_of (arguments, LazySeries::canUse))
        return {};
    const int firstBar = LazySeries::getFirstBar (condition);
    const bool areChoicesKnown = LazySeries::getFirstBar (yes) <= firstBar && LazySeries::getFirstBar (no) <= firstBar;
    if (! areChoicesKnown)
        return {};
    LazySeries result;
    for (const auto& argument : arguments)
        result.addStepsOf (argument);
    result.steps.push_back ({ .kind = LazySeries::choice });
    return makeLazyValue (std::move (result));
}

// Gives REF (series, barsBack), the values of some bars earlier, without copying the series. Gives nothing if they have to be copied.
std::optional<Value> Evaluator::callRefLazily (Arguments arguments)
{
    Value& source = arguments[0];
    computeIfLazy (source);
    const auto barsBack = arguments[1].isNumber() ? toCount (arguments[1].number) : std::nullopt;
    if (! hasManyBars() || ! barsBack || ! source.isValidSeries())
        return {};
    LazySeries result;
    result.firstValid = source.series->firstValid + *barsBack;
    result.steps.push_back ({ .kind = LazySeries::operand, .source = source.series, .barsBack = *barsBack });
    if (result.firstValid >= barCount)
        return {};
    return makeLazyValue (std::move (result));
}

// Computes the values of a series, if that was left for later.
void Evaluator::computeIfLazy (Value& value)
{
    if (value.lazySeries == nullptr)
        return;
    const auto lazySeries = std::move (value.lazySeries);
    const int firstBar = lazySeries->firstValid;
    value.series = makeSeries();
    value.series->firstValid = firstBar;
    if (lazySeries->isOnlyShifted())
        std::copy_n (lazySeries->getShiftedValues(), barCount - firstBar, value.series->values.begin() + firstBar);
    else
        computeValues (*lazySeries, *value.series);
}

// Computes a series for 512 bars at a time: so few values stay in the processor's cache from one step to the next.
void Evaluator::computeValues (const LazySeries& lazySeries, CDataArray& series)
{
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = series.firstValid; firstBar < barCount; firstBar += blockLength)
        computeBlock (lazySeries, firstBar, series.values.data() + firstBar);
}

// Computes a series for some neighbouring bars, step by step. The result of each step replaces its operands.
void Evaluator::computeBlock (const LazySeries& lazySeries, int firstBar, double* values)
{
    const int count = std::min (blockLength, barCount - firstBar);
    std::array<Operand, mostSteps> operands;
    size_t operandCount = 0;
    for (const auto& step : lazySeries.steps)
    {
        const size_t firstOperand = operandCount - step.countOperands();
        const bool isLastStep = &step == &lazySeries.steps.back();
        double* output = isLastStep ? values : &intermediateResults[firstOperand * blockLength];
        operands[firstOperand] = computeStep (step, &operands[firstOperand], firstBar, output, count);
        operandCount = firstOperand + 1;
    }
}
