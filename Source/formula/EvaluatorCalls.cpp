// How functions are called, and which of them a kernel computes.
#include "formula/Evaluator.h"
#include "formula/FormulaErrors.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <unordered_map>

namespace {

// Single numbers follow rules of their own here and there.
using NumberFunction = double (*) (double);
const auto numberFunctions = indexByFunction<NumberFunction> ({
    { "REVERSE", [] (double x) { return -x; } },
    { "ABS", [] (double x) { return std::abs (x); } },
    { "SGN", [] (double x) { return x > 0.000001 ? 1.0 : x < -0.000001 ? -1.0 : 0.0; } },
    { "NOT", [] (double x) { return std::abs (x) < 1 ? 1.0 : 0.0; } },
    { "LOG", [] (double x) { return std::log10 (x); } },
    { "LN", [] (double x) { return std::log (x); } },
    { "EXP", [] (double x) { return x > 80 ? DBL_MAX : std::exp (x); } },
    { "SQRT", [] (double x) { return std::sqrt (std::max (x, 0.0)); } },
    { "SIN", [] (double x) { return std::sin (x); } },
    { "COS", [] (double x) { return std::cos (x); } },
    { "TAN", [] (double x) { return std::tan (x); } },
    { "ASIN", [] (double x) { return std::asin (std::clamp (x, -1.0, 1.0)); } },
    { "ACOS", [] (double x) { return std::acos (std::clamp (x, -1.0, 1.0)); } },
    { "ATAN", [] (double x) { return std::atan (x); } },
    { "CEILING", [] (double x) { return std::ceil (x); } },
    { "FLOOR", [] (double x) { return std::floor (x); } },
    { "INTPART", [] (double x) { return std::trunc (x); } },
    { "FRACPART", [] (double x) { return x - std::trunc (x); } },
    { "ROUND", [] (double x) { return std::round (x); } },
    { "OPENMINUTES", [] (double) { return 0.0; } },
    { "D1970TODATE", [] (double x) { return dayToDate (std::round (x)); } },
    { "DATETOD1970", [] (double x) { return dateToDay (std::round (x)); } },
    { "T0TOTIME", [] (double x) { return secondToTime (std::round (x)); } },
    { "TIMETOT0", [] (double x) { return timeToSecond (std::round (x)); } },
});

// How many arguments a call takes. 0 for an instruction that calls no function.
size_t countArguments (const Instruction& call)
{
    const auto* function = findFunction (call.opcode);
    return function != nullptr ? static_cast<size_t> (function->argumentCount) : 0;
}

// Whether one instruction gives a whole argument: a variable, a parameter, a constant, or a function without arguments, as CLOSE.
bool isWholeArgument (const Instruction& instruction)
{
    const auto* function = findFunction (instruction.opcode);
    return instruction.opcode == opLoadVariable || instruction.opcode == opLoadParameter || instruction.opcode == opPushConstant
        || (function != nullptr && function->argumentCount == 0);
}

// Instructions as bytes, by which a map can find them.
std::string_view getBytes (std::span<const Instruction> part) { return { reinterpret_cast<const char*> (part.data()), part.size_bytes() }; }

}

// Finds the member function that computes a function of the formula language. Those that aren't listed here, such as MA, have a kernel: a loop over
// all bars, which callKernel runs. Functions whose data the program doesn't have give zero, an empty text or nothing.
Evaluator::Function Evaluator::findImplementation (int id)
{
    static const auto implementations = []
    {
        auto index = indexByFunction<Function> ({
            { "OPEN HIGH LOW CLOSE VOL AMOUNT DAY WEEKDAY MONTH YEAR MINUTE HOUR ISUP ISEQUAL ISDOWN SUPERIN SUPEROUT LARGEIN LARGEOUT MIDDLEIN "
              "MIDDLEOUT SMALLIN SMALLOUT DATE TIME TR DAYS1970 TIME0", &Evaluator::callBarData },
            { "BARSTATUS BARPOS ISLASTBAR", &Evaluator::callPosition },
            { "VOLUNIT CAPITAL DRAWNULL DATATYPE CURRENTDATE CURRENTTIME DATACOUNT", &Evaluator::callConstant },
            { "STKTYPE MINDIFF ISSPLIT DATATYPEM PINGPAN KONGPAN DYNAINFO FINANCE DYNAINFO2 FINANCE2 INBLOCK STKCOUNT TPLDATACOUNT STKINBLOCK "
              "F10FIND FINDINDEXBYTIME", &Evaluator::callZero },
            { "STKLABELN MARKETLABEL BLKNAME MARKETNAME STKNAMEEX STKFROMBLK F10TEXT SELFSTRING GETAPPMAINDIR", &Evaluator::callEmptyText },
            { "ADVANCE DECLINE QT OPENINT BUYVOL SELLVOL ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL SPLIT SPLITBARS DIVIDEND DIVIDBARS SPLITDATA "
              "BETA BETAUP BETADOWN PPART LWINNER PWINNER EXTDATA ESTDATA SELFDATA FBSTDAT DS OPTIONLASTDAY LINEVALUE FFT "
              "CORRTPL", &Evaluator::callNothing },
            { "PE INDEXMPE", &Evaluator::callPriceEarnings },
            { "INDEXO INDEXH INDEXL INDEXC INDEXV INDEXA INDEXADV INDEXDEC", &Evaluator::callIndex },
            { "UBOUND LBOUND", &Evaluator::callBound },
            { "RAND", &Evaluator::callRandom },
            { "SYSPARAM", &Evaluator::callSystemValue },
            { "COST WINNER", &Evaluator::callCostOrWinner },
            { "MOD MAX MIN POW DATEDIFF", &Evaluator::callWithTwoValues },
            { "VALUEWHEN", &Evaluator::callValueWhen },
            { "SETLBOUND", &Evaluator::callSetLowerBound },
            { "IF", &Evaluator::callIf },
            { "BETWEEN RANGE", &Evaluator::callBetween },
            { "COLORRGB", &Evaluator::callColour },
            { "ZIG FLATZIG PEAK PEAKBARS TROUGH TROUGHBARS PEAKA PEAKBARSA TROUGHA TROUGHBARSA", &Evaluator::callTurning },
            { "SAR SARTURN", &Evaluator::callParabolic },
            { "SORT", &Evaluator::callSort },
            { "SORTPOS", &Evaluator::callSortPosition },
            { "OPTION DELTA GAMMA THETA VEGA RHO IMV", &Evaluator::callOption },
            { "STKINDI", &Evaluator::callOtherIndicator },
            { "STKLABEL STKNAME", &Evaluator::callSecurityText },
            { "STRCMP STRNCMP", &Evaluator::callCompareTexts },
            { "LTRIM RTRIM LOWERSTR UPPERSTR", &Evaluator::callChangeText },
            { "STRLEFT STRRIGHT STRMID", &Evaluator::callPartOfText },
            { "STRLEN", &Evaluator::callTextLength },
            { "NUMTOSTR", &Evaluator::callNumberToText },
            { "STRTONUM", &Evaluator::callTextToNumber },
            { "STRFIND", &Evaluator::callFindText },
            { "INDINOTE", &Evaluator::callFormulaNote },
        });
        for (const auto& row : numberFunctions)
            index[row.first] = &Evaluator::callWithOneValue;
        return index;
    }();
    const auto found = implementations.find (id);
    return found == implementations.end() ? &Evaluator::callKernel : found->second;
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

// The long series that REF or IF gives, left to be computed when its values are needed. Gives nothing if the call has to be computed now.
std::optional<Value> Evaluator::callLazily (const FormulaFunction& function, Arguments arguments)
{
    if (function.name == "REF")
        return callRefLazily (arguments);
    if (function.name == "IF")
        return callIfLazily (arguments);
    return {};
}

// Computes a function of the formula language. Most functions have a kernel, a loop over all bars. As this takes long, calls that the formula repeats
// are computed only once, and some series are left for later.
Value Evaluator::getResultOfCall (const FormulaFunction& function, Arguments arguments)
{
    if (auto lazyResult = callLazily (function, arguments))
        return std::move (*lazyResult);

    for (auto& argument : arguments)
        computeIfLazy (argument);
    if (getDrawCode (function.id) != 0)                  // a drawing function, such as DRAWICON
        return draw (function.id, arguments);

    const auto implementation = findImplementation (function.id);
    const size_t positionOfCall = nextPosition - 1;      // among the instructions of the formula
    if (implementation == &Evaluator::callKernel && repeatedCalls[positionOfCall])
        return callKernelOnce (function.id, arguments);
    return (this->*implementation) (function.id, arguments);
}

// Marks the calls that stand in the formula more than once, such as MA (CLOSE, 5), so that each is computed only once.
void Evaluator::findRepeatedCalls()
{
    // A formula that runs for one security after the other is searched only once. Should marks ever be out of date, results are still right, because
    // callKernelOnce compares the arguments.
    const auto& program = formula->instructions;
    const bool wasSearched = searchedFormula == formula && repeatedCalls.size() == program.size();
    if (wasSearched)
        return;

    searchedFormula = formula;
    repeatedCalls.assign (program.size(), false);
    std::map<std::string_view, size_t> firstPositions;               // where each call stands for the first time
    for (size_t position = 0; position < program.size(); ++position)
    {
        if (! isCallWithSimpleArguments (program, position))
            continue;
        const size_t argumentCount = countArguments (program[position]);
        const std::span argumentsAndCall (&program[position - argumentCount], argumentCount + 1);
        const size_t firstPosition = firstPositions.try_emplace (getBytes (argumentsAndCall), position).first->second;
        if (firstPosition != position)
            repeatedCalls[firstPosition] = repeatedCalls[position] = true;
    }
}

// Whether an instruction calls a function that a kernel computes, and that draws nothing, with single instructions as arguments, as in MA (CLOSE, 5).
// Arguments stand before the call. An argument such as CLOSE + 1 takes several instructions. The last one, +, isn't a whole argument by itself.
bool Evaluator::isCallWithSimpleArguments (const std::vector<Instruction>& program, size_t position)
{
    const int id = program[position].opcode;
    const size_t argumentCount = countArguments (program[position]);
    const bool hasArguments = argumentCount > 0 && argumentCount <= position;
    if (! hasArguments || getDrawCode (id) != 0 || findImplementation (id) != &Evaluator::callKernel)
        return false;
    return std::ranges::all_of (std::span (program).subspan (position - argumentCount, argumentCount), isWholeArgument);
}

// Computes a function that the formula calls several times with the same arguments. All calls after the first get the result of the first.
Value Evaluator::callKernelOnce (int id, Arguments arguments)
{
    // Nobody changes a series that knownCalls holds, so the same object has the same values.
    const auto isSame = [] (const Value& a, const Value& b)
    {
        return a.type == b.type && a.number == b.number && a.series == b.series;             // NOLINT: exactly the same number
    };
    for (const auto& call : knownCalls)
        if (call.id == id && std::ranges::equal (call.arguments, arguments, isSame))
            return call.result;

    std::vector<Value> originalArguments (arguments.begin(), arguments.end());       // callKernel makes series of some numbers
    auto result = callKernel (id, arguments);
    constexpr size_t mostKnownCalls = 64;             // a loop may make any number of calls with new arguments
    if (knownCalls.size() >= mostKnownCalls)
        knownCalls.clear();
    knownCalls.push_back ({ id, std::move (originalArguments), result });
    return result;
}

// An argument in the form that kernels take: a series as its values and the first bar that has one, a number as itself.
KernelInput Evaluator::toKernelInput (const Value& value)
{
    if (value.isValidSeries())
        return { .values = value.series->values.data(), .firstValid = value.series->firstValid };
    return { .number = value.number };
}

// Computes a function for all bars with its kernel, a loop that is written for this function. A number may stand where the kernel needs a series.
Value Evaluator::callKernel (int id, Arguments arguments)
{
    const auto* kernel = findKernelFor (id, arguments);
    if (kernel == nullptr)
        return {};
    const bool endsWithNumber = kernel->shape == Shape::seriesAndNumber || kernel->shape == Shape::twoSeriesAndNumber;       // as MA (CLOSE, 5)
    const size_t numberCount = kernel->shape == Shape::seriesAndTwoNumbers ? 2 : endsWithNumber ? 1 : 0;
    const size_t seriesCount = arguments.size() - numberCount;
    for (auto& argument : arguments.first (seriesCount))
    {
        convertToSeries (argument);
        if (! argument.isValidSeries())
            return {};
    }

    KernelCall call;
    const std::array inputs { &call.argument1, &call.argument2, &call.argument3, &call.argument4 };
    for (size_t i = 0; i < arguments.size(); ++i)
        *inputs[i] = toKernelInput (arguments[i]);
    return runKernel (*kernel, call);
}

// The kernel, a loop over all bars, that computes a function. MA (X, N) and others have two, for a number N and a series N. The rest have only one.
const KernelRow* Evaluator::findKernelFor (int id, Arguments arguments)
{
    using enum Shape;
    const bool endsWithNumber = arguments.size() == 2 && arguments[1].isNumber();
    const Shape preferred = endsWithNumber ? seriesAndNumber : twoSeries;
    for (const auto shape : { preferred, series, twoSeries, threeSeries, twoSeriesAndNumber, seriesAndTwoNumbers, fourSeries })
        if (const auto* kernel = findKernel (id, shape))
            return kernel;
    return nullptr;
}

// Computes a function for all bars with its kernel. The result begins at the first bar for which the kernel finds a value.
Value Evaluator::runKernel (const KernelRow& kernel, KernelCall call)
{
    const double valuesPerBar = kernel.readsWindows ? getLongestWindow (kernel, call) : 1;
    countTowardsWorkLimit (barCount * valuesPerBar);

    auto result = makeSeries();
    call.barCount = barCount;
    call.out = result->values.data();
    const int firstBarWithValue = kernel.compute (call);
    setFirstBarWithValue (*result, firstBarWithValue);
    return result;
}

// How many values a function such as MA (X, N) reads for each bar, at most: the length N of its window. If N is a series, each bar has a window of
// its own length. If N is a number, the largest number counts, because functions don't all have N in the same place.
double Evaluator::getLongestWindow (const KernelRow& kernel, const KernelCall& call) const
{
    double longest = 1;
    if (kernel.shape == Shape::twoSeries)                // X and N
    {
        for (int bar = call.argument2.firstValid; bar < barCount; ++bar)
            longest = std::max (longest, std::abs (call.argument2.values[bar]));
    }
    else
        longest = std::max ({ longest, call.argument1.number, call.argument2.number, call.argument3.number });
    return std::min<double> (longest, barCount);
}

// Functions of one value. A number gives a number by the rules of numberFunctions, and a series gives a series, which a kernel computes.
Value Evaluator::callWithOneValue (int id, Arguments arguments)
{
    return arguments[0].isNumber() ? Value (numberFunctions.at (id) (arguments[0].number)) : callKernel (id, arguments);
}
