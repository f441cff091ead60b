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
constexpr auto mustComputeAtOnce = std::nullopt;      // the answer if an operator can't wait until somebody needs its result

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

// The operands of the next operators. Each result takes the place of its own operands.
class OperandStack
{
public:
    OperandStack (double* output, double* roomsForResults) : roomOfLastResult (output), rooms (roomsForResults) {}

    void push (Operand operand) { operands[size++] = operand; }
    const Operand* getLast (size_t count) const { return &operands[size - count]; }
    void replaceLast (size_t count, Operand result) { size -= count; push (result); }

    // Where to write a result that replaces the last operands. The last result of all is alone on the stack.
    double* getRoomForResult (size_t operandCount) const
    {
        const size_t place = size - operandCount;
        return place == 0 ? roomOfLastResult : rooms + place * blockLength;
    }

private:
    double *roomOfLastResult, *rooms;
    std::array<Operand, mostSteps> operands;
    size_t size = 0;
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

    // How to compute REF (source, barsBack), which only copies values. The first bars have nothing so far back.
    static Calculation makeShiftedCopy (const Value::Series& source, int barsBack)
    {
        Calculation result { .firstBar = source->firstValid + barsBack };
        result.steps.push_back ({ .kind = operand, .source = source, .barsBack = barsBack });
        return result;
    }

    // Adds an operand, such as one side of A + B, to the steps by which a series is computed later. A series has a
    // number for each bar, which is one step in time of a chart, such as a day.
    void addOperand (const Value& value)
    {
        // An operand that isn't computed yet brings all its own steps. A number or a finished series is a single step.
        if (value.calculation != nullptr)
            steps.insert (steps.end(), value.calculation->steps.begin(), value.calculation->steps.end());
        else
            steps.push_back ({ .kind = operand, .number = value.number, .source = value.series });

        // The result begins at the first bar for which all operands have a value.
        firstBar = std::max (firstBar, getFirstBar (value));
    }

    // The first bar for which a value is known. A number is known for all bars.
    static int getFirstBar (const Value& value)
    {
        if (value.calculation != nullptr)
            return value.calculation->firstBar;
        return value.isSeries() ? value.series->firstValid : 0;
    }

    bool isShiftedCopy() const { return steps.size() == 1; }         // of another series, as in REF (CLOSE, 1)
    void copyShiftedValues (CDataArray& series) const
    {
        const double* shiftedValues = steps.front().getOperand (firstBar).values;
        std::copy_n (shiftedValues, series.size - firstBar, series.values.begin() + firstBar);
    }
};

// Computes an operator such as +, or IF (condition, yes, no), for `count` neighbouring bars: steps in time of a chart,
// such as days. Each operand has either one value for each bar, or a single number for all of them.
static void computeOperator (const Calculation::Step& step, const Operand* operands, double* results, int count)
{
    if (step.kind == Calculation::ifThenElse)
        return chooseElements (operands[0], operands[1], operands[2], results, count);

    // applyElements() can skip some bars at the beginning. Here, all pointers already lead to the first bar to compute,
    // so it begins at index 0. For an operand that is a single number, `values` is null.
    const Operand &left = operands[0], &right = operands[1];
    constexpr int firstIndex = 0;
    applyElements (step.opcode, left.values, left.number, right.values, right.number, results, firstIndex, count);
}

// Computes an operator for some neighbouring bars. The result replaces its operands, the last ones on the stack.
static void computeOnStack (const Calculation::Step& step, OperandStack& stack, int barCount)
{
    const size_t operandCount = step.countOperands();
    double* results = stack.getRoomForResult (operandCount);
    computeOperator (step, stack.getLast (operandCount), results, barCount);
    stack.replaceLast (operandCount, { .values = results, .number = 0 });
}

// Computes a series for some neighbouring bars. Operands come before their operator: A - B has the steps A, B and "-".
static void computeBlock (const Calculation& calculation, int firstBar, int barCount, OperandStack& stack)
{
    for (const auto& step : calculation.steps)
    {
        if (step.kind == Calculation::operand)
            stack.push (step.getOperand (firstBar));
        else
            computeOnStack (step, stack, barCount);
    }
}

// Whether a series can be read as fast as if it were computed, because it's only another one, read some bars earlier.
bool Evaluator::isFastToRead (const Value& value) { return value.calculation != nullptr && value.calculation->isShiftedCopy(); }

// Whether there are so many bars that it's faster to compute several operators together.
bool Evaluator::hasManyBars() const { return barCount >= fewestBars; }

// Makes a series that is computed when somebody needs it, unless that takes too many steps.
std::optional<Value> Evaluator::computeLater (Calculation calculation)
{
    if (calculation.steps.size() > mostSteps)
        return mustComputeAtOnce;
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

// Puts off an operator such as + in a formula until its result is needed, as several operators on long series are
// faster together. A series has a number for each bar, a step in time of a chart.
// Returns nothing if the caller has to compute the operator at once.
std::optional<Value> Evaluator::applyOperatorLazily (int opcode, const Value& left, const Value& right)
{
    // A OR B has a result even at bars where only A or only B has a value. Operators that are put off
    // have results only where both sides have values, so OR is computed at once.
    if (opcode == opOr)
        return mustComputeAtOnce;

    // With few bars, or without a series, waiting saves no time.
    if (! hasManyBars() || ! combinesSeries (left, right))
        return mustComputeAtOnce;
    return computeLater (Calculation::makeOperator ({ .kind = Calculation::operation, .opcode = opcode }, { &left, &right }));
}

// Whether a value is known for all bars of a series. A number is known for all bars.
static bool coversBarsOf (const Value& value, const Value& series)
{
    return value.isNumber() || (hasSeries (value) && Calculation::getFirstBar (value) <= Calculation::getFirstBar (series));
}

// Prepares IF (condition, yes, no), to be computed when somebody needs the result.
std::optional<Value> Evaluator::prepareIf (Arguments arguments)
{
    const Value &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool hasAllValues = hasSeries (condition) && coversBarsOf (yes, condition) && coversBarsOf (no, condition);
    if (! hasManyBars() || ! hasAllValues)
        return mustComputeAtOnce;
    return computeLater (Calculation::makeOperator ({ .kind = Calculation::ifThenElse }, { &condition, &yes, &no }));
}

// Prepares REF (source, barsBack) in a formula, to be computed when somebody needs the result: each bar (such as a day)
// of a chart will get the value that the source has so many bars earlier.
// Returns an empty result, `mustComputeAtOnce`, if the caller has to compute REF now.
std::optional<Value> Evaluator::prepareRef (Arguments arguments)
{
    Value &source = arguments[0], &barsBack = arguments[1];
    finishComputing (source);

    // With few bars, waiting saves no time. And only a series can be prepared, shifted by the same number at all bars.
    if (! hasManyBars() || ! source.isValidSeries() || ! barsBack.isNumber())
        return mustComputeAtOnce;

    // A number such as -1 is no count of bars.
    const auto wholeBarsBack = toCount (barsBack.number);
    if (! wholeBarsBack)
        return mustComputeAtOnce;

    auto shiftedCopy = Calculation::makeShiftedCopy (source.series, *wholeBarsBack);

    // If the chart has too few bars, none of them gets a value, and there is nothing to compute later.
    if (shiftedCopy.firstBar >= barCount)
        return mustComputeAtOnce;
    return computeLater (std::move (shiftedCopy));
}

// Computes the values of a series, if that was left for later.
void Evaluator::finishComputing (Value& value)
{
    if (value.calculation == nullptr)
        return;
    value.series = computeNow (*value.calculation);
    value.calculation = nullptr;
}

// Computes a series that was left for later: one value for each bar of a chart, such as each day.
Evaluator::Series Evaluator::computeNow (const Calculation& calculation)
{
    auto series = makeSeries();
    series->firstValid = calculation.firstBar;

    // REF (CLOSE, 1) in a formula only copies CLOSE, shifted by one bar. Operators, such as CLOSE + 1, are computed.
    if (calculation.isShiftedCopy())
        calculation.copyShiftedValues (*series);
    else
        computeInBlocks (calculation, series->values.data());
    return series;
}

// Computes operators, such as those of CLOSE - OPEN > 1, for all bars of a chart. To be fast, all of them are computed
// for one block of bars before the next: so their results are still in the processor's cache when they are read.
void Evaluator::computeInBlocks (const Calculation& calculation, double* output)
{
    intermediateResults.resize (mostSteps * blockLength);
    for (int firstBar = calculation.firstBar; firstBar < barCount; firstBar += blockLength)
    {
        const int barsInBlock = std::min (blockLength, barCount - firstBar);
        OperandStack operands (output + firstBar, intermediateResults.data());
        computeBlock (calculation, firstBar, barsInBlock, operands);
    }
}
