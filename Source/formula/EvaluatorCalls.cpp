// How functions are called, and which of them a kernel computes.
#include "formula/Evaluator.h"
#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <unordered_map>

namespace {

// What functions give for a single number, by rules of their own here and there. The table of implementations lists these functions, too.
using NumberFunction = double (*) (double);
const auto numberFunctions = indexByFunction<NumberFunction> ({
    { "REVERSE", [] (double x) { return -x; } }, { "NOT", [] (double x) { return std::abs (x) < 1 ? 1.0 : 0.0; } },
    { "ABS", [] (double x) { return std::abs (x); } }, { "SGN", [] (double x) { return x > 0.000001 ? 1.0 : x < -0.000001 ? -1.0 : 0.0; } },
    { "LOG", [] (double x) { return std::log10 (x); } }, { "LN", [] (double x) { return std::log (x); } },
    { "EXP", [] (double x) { return x > 80 ? DBL_MAX : std::exp (x); } }, { "SQRT", [] (double x) { return std::sqrt (std::max (x, 0.0)); } },
    { "SIN", [] (double x) { return std::sin (x); } }, { "COS", [] (double x) { return std::cos (x); } },
    { "ASIN", [] (double x) { return std::asin (std::clamp (x, -1.0, 1.0)); } }, { "TAN", [] (double x) { return std::tan (x); } },
    { "ACOS", [] (double x) { return std::acos (std::clamp (x, -1.0, 1.0)); } }, { "ATAN", [] (double x) { return std::atan (x); } },
    { "CEILING", [] (double x) { return std::ceil (x); } }, { "FLOOR", [] (double x) { return std::floor (x); } },
    { "INTPART", [] (double x) { return std::trunc (x); } }, { "FRACPART", [] (double x) { return x - std::trunc (x); } },
    { "ROUND", [] (double x) { return std::round (x); } }, { "OPENMINUTES", [] (double) { return 0.0; } },
    { "D1970TODATE", [] (double x) { return dayToDate (std::round (x)); } }, { "DATETOD1970", [] (double x) { return dateToDay (std::round (x)); } },
    { "T0TOTIME", [] (double x) { return secondToTime (std::round (x)); } }, { "TIMETOT0", [] (double x) { return timeToSecond (std::round (x)); } },
});

// How many arguments a call takes. 0 for an instruction that calls no function.
size_t countArguments (const Instruction& call)
{
    const auto* function = findFunction (call.opcode);
    return function != nullptr ? static_cast<size_t> (function->argumentCount) : 0;
}

// Whether an argument is a single instruction: a variable, a parameter, a constant, or a function without arguments, as CLOSE.
bool isSimpleArgument (const Instruction& instruction)
{
    const auto* function = findFunction (instruction.opcode);
    return instruction.opcode == opLoadVariable || instruction.opcode == opLoadParameter || instruction.opcode == opPushConstant
        || (function != nullptr && function->argumentCount == 0);
}

// Whether a function call in a formula is simple: each argument is a single instruction. MA (CLOSE, 5) is simple, with
// the instructions CLOSE, 5 and MA. `callPosition` is the place of MA.
// If a formula contains the same simple call twice, the first result can often be used again.
bool isSimpleCall (const std::vector<Instruction>& instructions, size_t callPosition)
{
    const size_t argumentCount = countArguments (instructions[callPosition]);

    // In a damaged formula, there may be too few instructions before the call.
    if (argumentCount == 0 || argumentCount > callPosition)
        return false;
    const auto arguments = std::span (instructions).subspan (callPosition - argumentCount, argumentCount);
    return std::ranges::all_of (arguments, isSimpleArgument);
}

// Gives the bytes of a simple call in a compiled formula. Two calls are the same if their bytes are.
// In a simple call, each argument is a single instruction, and the function comes last: MA (CLOSE, 5) consists of the
// instructions CLOSE, 5 and MA. `callPosition` is the place of MA.
std::string_view getBytesOfSimpleCall (const std::vector<Instruction>& instructions, size_t callPosition)
{
    const size_t argumentCount = countArguments (instructions[callPosition]);
    const std::span argumentsAndCall (&instructions[callPosition - argumentCount], argumentCount + 1);
    return { reinterpret_cast<const char*> (argumentsAndCall.data()), argumentsAndCall.size_bytes() };
}

// The arguments of a function without the numbers at their end, such as only CLOSE for MA (CLOSE, 5).
std::span<Value> getSeriesArguments (Shape shape, std::span<Value> arguments)
{
    if (shape == Shape::seriesAndTwoNumbers)
        return arguments.first (arguments.size() - 2);
    if (shape == Shape::seriesAndNumber || shape == Shape::twoSeriesAndNumber)
        return arguments.first (arguments.size() - 1);
    return arguments;
}

// Whether two arguments are the same. Nobody changes a series that knownCalls holds, so the same object has the same values.
bool isSame (const Value& a, const Value& b)
{
    return a.type == b.type && a.number == b.number && a.series == b.series;                 // NOLINT: exactly the same number
}

}

// The functions of the formula language that need more than a loop over all bars, and the members that compute them.
const std::unordered_map<int, Evaluator::Function> Evaluator::implementations = indexByFunction<Function> ({
    { "OPEN HIGH LOW CLOSE VOL AMOUNT DAY WEEKDAY MONTH YEAR MINUTE HOUR ISUP ISEQUAL ISDOWN SUPERIN SUPEROUT LARGEIN LARGEOUT MIDDLEIN MIDDLEOUT "
      "SMALLIN SMALLOUT DATE TIME TR DAYS1970 TIME0", &Evaluator::callBarData },
    { "BARPOS", &Evaluator::callBarNumber }, { "BARSTATUS", &Evaluator::callBarStatus }, { "ISLASTBAR", &Evaluator::callIsLastBar },
    { "VOLUNIT CAPITAL DRAWNULL DATATYPE CURRENTDATE CURRENTTIME DATACOUNT", &Evaluator::callConstant }, { "UBOUND LBOUND", &Evaluator::callBound },
    { "STKTYPE MINDIFF ISSPLIT DATATYPEM PINGPAN KONGPAN DYNAINFO FINANCE DYNAINFO2 FINANCE2 INBLOCK STKCOUNT TPLDATACOUNT STKINBLOCK F10FIND "
      "FINDINDEXBYTIME", &Evaluator::callZero },
    { "STKLABELN MARKETLABEL BLKNAME MARKETNAME STKNAMEEX STKFROMBLK F10TEXT SELFSTRING GETAPPMAINDIR", &Evaluator::callEmptyText },
    { "ADVANCE DECLINE QT OPENINT BUYVOL SELLVOL ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL SPLIT SPLITBARS DIVIDEND DIVIDBARS SPLITDATA BETA BETAUP "
      "BETADOWN PPART LWINNER PWINNER EXTDATA ESTDATA SELFDATA FBSTDAT DS OPTIONLASTDAY LINEVALUE FFT CORRTPL", &Evaluator::callNothing },
    { "INDEXO INDEXH INDEXL INDEXC INDEXV INDEXA INDEXADV INDEXDEC", &Evaluator::callIndex }, { "PE INDEXMPE", &Evaluator::callPriceEarnings },
    { "RAND", &Evaluator::callRandom }, { "SYSPARAM", &Evaluator::callSystemValue }, { "COST WINNER", &Evaluator::callCostOrWinner },
    { "MOD MAX MIN POW DATEDIFF", &Evaluator::callWithTwoValues }, { "VALUEWHEN", &Evaluator::callValueWhen }, { "IF", &Evaluator::callIf },
    { "SETLBOUND", &Evaluator::callSetLowerBound }, { "BETWEEN RANGE", &Evaluator::callBetween }, { "COLORRGB", &Evaluator::callColour },
    { "ZIG FLATZIG PEAK PEAKBARS TROUGH TROUGHBARS PEAKA PEAKBARSA TROUGHA TROUGHBARSA", &Evaluator::callTurning }, { "SORT", &Evaluator::callSort },
    { "SAR SARTURN", &Evaluator::callParabolic }, { "SORTPOS", &Evaluator::callSortPosition }, { "STKINDI", &Evaluator::callOtherIndicator },
    { "OPTION DELTA GAMMA THETA VEGA RHO IMV", &Evaluator::callOption }, { "STKLABEL STKNAME", &Evaluator::callSecurityText },
    { "STRCMP STRNCMP", &Evaluator::callCompareTexts }, { "LTRIM RTRIM LOWERSTR UPPERSTR", &Evaluator::callChangeText },
    { "STRLEFT STRRIGHT STRMID", &Evaluator::callPartOfText }, { "STRLEN", &Evaluator::callTextLength }, { "NUMTOSTR", &Evaluator::callNumberToText },
    { "STRTONUM", &Evaluator::callTextToNumber }, { "STRFIND", &Evaluator::callFindText }, { "INDINOTE", &Evaluator::callFormulaNote },
    { "REVERSE NOT ABS SGN LOG LN EXP SQRT SIN COS ASIN ACOS TAN ATAN CEILING FLOOR INTPART FRACPART ROUND OPENMINUTES D1970TODATE DATETOD1970 "
      "T0TOTIME TIMETOT0", &Evaluator::callWithOneValue },
});

// Finds the member function that computes a function of the formula language. Functions without one of their own share computeOrReuseResult.
Evaluator::Function Evaluator::findImplementation (int id)
{
    if (getDrawCode (id) != 0)
        return &Evaluator::draw;
    const auto found = implementations.find (id);
    return found != implementations.end() ? found->second : &Evaluator::computeOrReuseResult;
}

// Calls a function of the language with the values on top of the stack, and puts its result in their place.
void Evaluator::callFunction (int id)
{
    const auto* function = findFunction (id);
    if (function == nullptr || stack.size() < static_cast<size_t> (function->argumentCount))             // the formula is damaged
        throw Failure { formula_errors::runFailed };
    const auto arguments = std::span (stack).last (static_cast<size_t> (function->argumentCount));
    Value result = getResultOfCall (*function, arguments);
    stack.resize (stack.size() - arguments.size());
    push (std::move (result));
}

// Prepares a lazy function, REF or IF, to be computed when somebody needs the result. Gives nothing if it has to be computed now.
std::optional<Value> Evaluator::callLazily (const FormulaFunction& function, Arguments arguments)
{
    if (function.name == "REF")
        return prepareRef (arguments);
    if (function.name == "IF")
        return prepareIf (arguments);
    return {};
}

// Computes a function of the formula language, such as MA (CLOSE, 5): the average of the last 5 closing prices.
// Some results are lazy: they are only computed when somebody needs them.
Value Evaluator::getResultOfCall (const FormulaFunction& function, Arguments arguments)
{
    // Only the functions REF and IF can be lazy. If this call can't, there is no lazy result.
    if (auto lazyResult = callLazily (function, arguments))
        return std::move (*lazyResult);

    // The arguments may be lazy results themselves. Now they are needed.
    for (auto& argument : arguments)
        finishComputing (argument);

    // One implementation may compute several functions, so it needs the id, too.
    const auto implementation = findImplementation (function.id);
    return (this->*implementation) (function.id, arguments);
}

// Marks the function calls that a formula repeats, so that the result of the first one can be reused. Not all functions allow that.
void Evaluator::findRepeatedCalls()
{
    if (wasFormulaSearched())
        return;
    const auto& instructions = formula->instructions;
    searchedFormula = formula;
    repeatedCalls.assign (instructions.size(), false);

    std::map<std::string_view, size_t> firstCalls;
    for (size_t position = 0; position < instructions.size(); ++position)
    {
        if (! isSimpleCall (instructions, position) || ! canReuseResult (instructions[position].opcode))
            continue;
        const auto [firstCall, isNew] = firstCalls.try_emplace (getBytesOfSimpleCall (instructions, position), position);
        if (! isNew)
            repeatedCalls[firstCall->second] = repeatedCalls[position] = true;
    }
}

// Computes a function. If the formula contains the same call several times, only the first one is computed.
Value Evaluator::computeOrReuseResult (int id, Arguments arguments)
{
    if (! formulaRepeatsThisCall())
        return computeForAllBars (id, arguments);
    for (const auto& call : knownCalls)
        if (call.id == id && std::ranges::equal (call.arguments, arguments, isSame))
            return call.result;
    std::vector<Value> originalArguments (arguments.begin(), arguments.end());   // computeForAllBars may change them
    Value result = computeForAllBars (id, arguments);
    rememberCall ({ id, std::move (originalArguments), result });
    return result;
}

// Keeps the result of a call for later calls. As loops may make any number of calls, old ones are forgotten.
void Evaluator::rememberCall (KnownCall call)
{
    constexpr size_t mostKnownCalls = 64;
    if (knownCalls.size() >= mostKnownCalls)
        knownCalls.clear();
    knownCalls.push_back (std::move (call));
}

// Functions of formulas, such as MA (CLOSE, 5), are computed by kernels: loops over all bars of a chart. This turns one
// argument, such as CLOSE or 5, into the form that kernels read.
KernelInput Evaluator::toKernelInput (const Value& value)
{
    // CLOSE is a series: it has a value for each bar from `firstValid` on.
    if (value.isValidSeries())
        return { .values = value.series->values.data(), .firstValid = value.series->firstValid };

    // 5 is a number. For a series without any values, the number is 0.
    return { .number = value.number };
}

// Computes a function of a formula, such as MA (CLOSE, 5), for all bars of a chart: steps in time, such as days.
Value Evaluator::computeForAllBars (int id, Arguments arguments)
{
    // The kernel is the code that computes the function MA.
    const auto* kernel = findKernelFor (id, arguments);

    // The kernel's `shape` tells which arguments are series, with a value for each bar: here CLOSE, but not 5.
    // If a series has no values, or if there is no kernel for the arguments, the function has no result.
    if (kernel == nullptr || ! prepareSeriesArguments (kernel->shape, arguments))
        return Value::makeInvalidSeries();
    return runKernel (*kernel, makeKernelCall (arguments));
}

// Some arguments must have a value for each bar: in MA (3, 5), this replaces the 3 by a series of threes.
// Returns false if such an argument has no values.
bool Evaluator::prepareSeriesArguments (Shape shape, Arguments arguments)
{
    for (Value& argument : getSeriesArguments (shape, arguments))
    {
        convertToSeries (argument);
        if (! argument.isValidSeries())
            return false;
    }
    return true;
}

KernelCall Evaluator::makeKernelCall (Arguments arguments)
{
    std::array<KernelInput, 4> inputs;
    std::ranges::transform (arguments, inputs.begin(), toKernelInput);
    return { .argument1 = inputs[0], .argument2 = inputs[1], .argument3 = inputs[2], .argument4 = inputs[3] };
}

// Finds the kernel of a function such as MA (CLOSE, 5): the code that computes it for all bars of a chart.
// The shape of a kernel tells which arguments are series, with a value for each bar, and which are numbers.
const KernelRow* Evaluator::findKernelFor (int id, Arguments arguments)
{
    using enum Shape;

    // Many functions have a kernel of their own for a number as the second argument, as here the 5.
    if (arguments.size() == 2 && arguments[1].isNumber())
        if (const auto* kernelForNumber = findKernel (id, seriesAndNumber))
            return kernelForNumber;

    // Apart from that, each function has at most one kernel. Its shape isn't known here, so try one after the other.
    for (const auto shape : { series, twoSeries, threeSeries, twoSeriesAndNumber, seriesAndTwoNumbers, fourSeries })
        if (const auto* kernel = findKernel (id, shape))
            return kernel;
    return nullptr;
}

// Computes a function for all bars, and counts the computed values towards the formula's work limit.
Value Evaluator::runKernel (const KernelRow& kernel, const KernelCall& call)
{
    const double valuesPerBar = kernel.readsWindows ? getLongestWindow (kernel, call) : 1;
    countTowardsWorkLimit (barCount * valuesPerBar);
    return computeSeries (kernel, call);
}

// Runs the loop that computes a function for all bars.
Value Evaluator::computeSeries (const KernelRow& kernel, KernelCall call)
{
    auto result = makeSeries();
    call.barCount = barCount;
    call.out = result->values.data();
    setFirstBarWithValue (*result, kernel.compute (call));
    return result;
}

// Estimates how many bars of a chart a function reads for each of its results: its window.
// AVEDEV (CLOSE, 5), for example, reads the last 5 bars. Formulas that would read too much are stopped.
double Evaluator::getLongestWindow (const KernelRow& kernel, const KernelCall& call) const
{
    double longest = 1;
    if (kernel.shape == Shape::twoSeries)
    {
        // The second argument is a series: the window may have another length at each bar. A minus sign doesn't matter.
        const auto& lengths = call.argument2;
        for (int bar = lengths.firstValid; bar < barCount; ++bar)
            longest = std::max (longest, std::abs (lengths.values[bar]));
    }
    else
    {
        // One of the arguments is the length, as the 5 above. Which one depends on the function, so take the largest
        // number: it is never too small.
        longest = std::max ({ longest, call.argument1.number, call.argument2.number, call.argument3.number });
    }

    // No function can read more bars than there are.
    return std::min<double> (longest, barCount);
}

// Functions of one value. A number gives a number by the rules of numberFunctions, and a series gives a series, which a kernel computes.
Value Evaluator::callWithOneValue (int id, Arguments arguments)
{
    return arguments[0].isNumber() ? Value (numberFunctions.at (id) (arguments[0].number)) : computeForAllBars (id, arguments);
}
