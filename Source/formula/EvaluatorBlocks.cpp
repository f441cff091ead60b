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

// Takes for each bar the value of `yes` if the condition holds, else that of `no`. Both are read for all bars: so the loop needs no branches.
template <typename Yes, typename No> void choose (const double* condition, Yes yes, No no, double* out, int count)
{
    VECTORISE_LOOP
    for (int bar = 0; bar < count; ++bar)
    {
        const double yesValue = yes[bar], noValue = no[bar];
        out[bar] = isConditionTrue (condition[bar]) ? yesValue : noValue;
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
    double* getRoomForResult (std::vector<double>& rooms) const { return &rooms[size * blockLength]; }     // each place on the stack has its own
};

// Computes IF (condition, yes, no) for some neighbouring bars.
WITH_AVX2_VERSION void chooseElements (Operand condition, Operand yes, Operand no, double* out, int count)
{
    const RepeatedNumber yesNumber { yes.number }, noNumber { no.number };
    if (yes.isNumber() && no.isNumber())
        choose (condition.values, yesNumber, noNumber, out, count);
    else if (yes.isNumber())
        choose (condition.values, yesNumber, no.values, out, count);
    else if (no.isNumber())
        choose (condition.values, yes.values, noNumber, out, count);
    else
        choose (condition.values, yes.values, no.values, out, count);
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
        size_t countOperands() const { return kind == ifThenElse ? 3 : 2; }      // of an operation
        Operand getOperand (int firstBar) const { return { source != nullptr ? source->values.data() + firstBar - barsBack : nullptr, number }; }
    };

    std::vector<Step> steps;
    int firstBar = 0;                                 // the first bar that has a value

    // How to compute an operator such as +. In reverse Polish notation, it comes after its operands.
    static Calculation makeOperator (const Step& lastStep, std::initializer_list<const Value*> operands)
    {
        Calculation result;
        for (const Value* value : operands)
            result.addOperand (*value);
        result.steps.push_back (lastStep);
        return result;
    }

    // Appends an operand to the steps: one step for a number or a series with known values, or all the steps that will compute a series.
    void addOperand (const Value& value)
    {
        if (value.calculation != nullptr)
            steps.insert (steps.end(), value.calculation->steps.begin(), value.calculation->steps.end());
        else
            steps.push_back ({ .kind = operand, .number = value.number, .source = value.series });
        firstBar = std::max (firstBar, getFirstBar (value));         // the result needs values of all operands
    }

    // The first bar for which a value is known. A number is known for all bars.
    static int getFirstBar (const Value& value)
    {
        if (value.calculation != nullptr)
            return value.calculation->firstBar;
        return value.isSeries() ? value.series->firstValid : 0;
    }

    bool isLast (const Step& step) const { return &step == &steps.back(); }
    bool isShiftedCopy() const { return steps.size() == 1; }         // of another series, as in REF (CLOSE, 1)
    void copyShiftedValues (CDataArray& series) const
    {
        const double* shiftedValues = steps.front().getOperand (firstBar).values;
        std::copy_n (shiftedValues, series.size - firstBar, series.values.begin() + firstBar);
    }
};

// Computes an operator such as +, or IF (condition, yes, no), for some neighbouring bars. Each operand is a series or a number.
static void computeOperator (const Calculation::Step& step, const Operand* operands, double* results, int count)
{
    if (step.kind == Calculation::ifThenElse)
        return chooseElements (operands[0], operands[1], operands[2], results, count);
    const Operand &left = operands[0], &right = operands[1];
    constexpr int first = 0;
    applyElements (step.opcode, left.values, left.number, right.values, right.number, results, first, count);
}

// Whether a series can be read as fast as if it were computed, because it's only another one, read some bars earlier.
bool Evaluator::isFastToRead (const Value& value) { return value.calculation != nullptr && value.calculation->isShiftedCopy(); }

// Whether there are so many bars that it's faster to compute several operators together.
bool Evaluator::hasManyBars() const { return barCount >= fewestBars; }

// Makes a series that is computed when somebody needs it. Gives nothing if that takes too many steps.
std::optional<Value> Evaluator::computeLater (Calculation calculation)
{
    if (calculation.steps.size() > mostSteps)
        return {};
    countTowardsWorkLimit (barCount);
    Value series;
    series.calculation = std::make_shared<const Calculation> (std::move (calculation));
    return series;
}

static bool hasSeries (const Value& value) { return value.calculation != nullptr || value.isValidSeries(); }

// Whether an operator combines two series, or a series and a number.
static bool combinesSeries (const Value& left, const Value& right)
{
    if (left.isNumber())
        return hasSeries (right);
    return hasSeries (left) && (hasSeries (right) || right.isNumber());
}

// Prepares an operator such as +, to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    const bool isOr = opcode == opOr;                    // OR has a result even where one side has no value. A delayed computation has none there.
    if (isOr || ! hasManyBars() || ! combinesSeries (left, right))
        return {};
    return computeLater (Calculation::makeOperator ({ .kind = Calculation::operation, .opcode = opcode }, { &left, &right }));
}

// Whether a value is known for all bars of a series. A number is known for all bars.
static bool coversBarsOf (const Value& value, const Value& series)
{
    return value.isNumber() || (hasSeries (value) && Calculation::getFirstBar (value) <= Calculation::getFirstBar (series));
}

// Prepares IF (condition, yes, no), to be computed when somebody needs the result. Gives nothing if waiting saves no time, or if values are missing.
std::optional<Value> Evaluator::prepareIf (Arguments arguments)
{
    const Value &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool hasAllValues = hasSeries (condition) && coversBarsOf (yes, condition) && coversBarsOf (no, condition);
    if (! hasManyBars() || ! hasAllValues)
        return {};
    return computeLater (Calculation::makeOperator ({ .kind = Calculation::ifThenElse }, { &condition, &yes, &no }));
}

// Prepares REF (source, barsBack), earlier values of a series, to be copied when needed. Gives nothing if REF has to be computed now.
std::optional<Value> Evaluator::prepareRef (Arguments arguments)
{
    Value &source = arguments[0], &barsBack = arguments[1];
    finishComputing (source);                            // its values must be there, to be copied later
    if (! hasManyBars() || ! source.isValidSeries() || ! barsBack.isNumber())
        return {};                                       // Waiting saves no time, there are no values, or barsBack differs from bar to bar.
    const auto shift = toCount (barsBack.number);
    if (! shift)
        return {};
    const int firstBar = source.series->firstValid + *shift;
    if (firstBar >= barCount)
        return {};                                       // No bar has a value so far back.
    Calculation result { .firstBar = firstBar };
    result.steps.push_back ({ .kind = Calculation::operand, .source = source.series, .barsBack = *shift });    // a single operand is just copied
    return computeLater (std::move (result));
}

// Computes the values of a series, if that was left for later.
void Evaluator::finishComputing (Value& value)
{
    if (value.calculation == nullptr)
        return;
    value.series = computeNow (*value.calculation);
    value.calculation = nullptr;
}

// Computes the values of a series. Few bars are computed at a time, so that these stay in the processor's cache from one operator to the next.
Evaluator::Series Evaluator::computeNow (const Calculation& calculation)
{
    auto series = makeSeries();
    series->firstValid = calculation.firstBar;
    if (calculation.isShiftedCopy())
    {
        calculation.copyShiftedValues (*series);
        return series;
    }
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = calculation.firstBar; firstBar < barCount; firstBar += blockLength)
        computeBlock (calculation, firstBar, series->values.data() + firstBar);            // blockLength bars, or fewer at the end
    return series;
}

// Computes a series for some neighbouring bars. Each operator takes its operands from a stack, and leaves its result there.
void Evaluator::computeBlock (const Calculation& calculation, int firstBar, double* output)
{
    const int count = std::min (blockLength, barCount - firstBar);
    OperandStack operandStack;
    for (const auto& step : calculation.steps)
    {
        if (step.kind == Calculation::operand)
        {
            operandStack.push (step.getOperand (firstBar));
            continue;
        }
        const Operand* operands = operandStack.pop (step.countOperands());       // they stay readable until the next push
        // The result may take the room of the first operand, which pop() has freed: each bar's operands are read before its result is written.
        double* target = calculation.isLast (step) ? output : operandStack.getRoomForResult (intermediateResults);
        computeOperator (step, operands, target, count);
        operandStack.push ({ .values = target, .number = 0 });                   // a series, for which the number isn't used
    }
}
