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

// 0 for an instruction that is no call.
size_t countArguments (const Instruction& call)
{
    const auto* function = findFunction (call.opcode);
    return function != nullptr ? static_cast<size_t> (function->argumentCount) : 0;
}

// Whether one instruction gives the whole argument: a variable, a parameter, a constant, or a function without arguments, as CLOSE.
bool isSingleInstruction (const Instruction& argument)
{
    const auto* function = findFunction (argument.opcode);
    return argument.opcode == opLoadVariable || argument.opcode == opLoadParameter || argument.opcode == opPushConstant
        || (function != nullptr && function->argumentCount == 0);
}

// Calls of the same function with the same arguments give the same text. Each argument is one instruction before the call.
std::string getCallText (const std::vector<Instruction>& program, size_t callPosition)
{
    std::string text;
    for (size_t i = callPosition - countArguments (program[callPosition]); i <= callPosition; ++i)
        text += std::to_string (program[i].opcode) + "," + std::to_string (program[i].operand) + ";";
    return text;
}

}

// The member function that computes a function of the language. Most have only a kernel.
Evaluator::Function Evaluator::findSpecial (int id)
{
    struct Group
    {
        Function function;
        std::string_view names;
    };
    static const auto index = []
    {
        const Group groups[] {
            { &Evaluator::callBarData, "OPEN HIGH LOW CLOSE VOL AMOUNT DAY WEEKDAY MONTH YEAR MINUTE HOUR ISUP ISEQUAL ISDOWN SUPERIN "
                                       "SUPEROUT LARGEIN LARGEOUT MIDDLEIN MIDDLEOUT SMALLIN SMALLOUT DATE TIME TR DAYS1970 TIME0" },
            { &Evaluator::callPosition, "BARSTATUS BARPOS ISLASTBAR" },
            { &Evaluator::callConstant, "VOLUNIT CAPITAL DRAWNULL DATATYPE CURRENTDATE CURRENTTIME DATACOUNT" },
            { &Evaluator::callZero, "STKTYPE MINDIFF ISSPLIT DATATYPEM PINGPAN KONGPAN DYNAINFO FINANCE DYNAINFO2 FINANCE2 INBLOCK "
                                    "STKCOUNT TPLDATACOUNT STKINBLOCK F10FIND FINDINDEXBYTIME" },
            { &Evaluator::callEmptyText, "STKLABELN MARKETLABEL BLKNAME MARKETNAME STKNAMEEX STKFROMBLK F10TEXT SELFSTRING "
                                         "GETAPPMAINDIR" },
            { &Evaluator::callNothing, "ADVANCE DECLINE QT OPENINT BUYVOL SELLVOL ISBUYORDER BIDPRICE BIDVOL ASKPRICE ASKVOL SPLIT "
                                       "SPLITBARS DIVIDEND DIVIDBARS SPLITDATA BETA BETAUP BETADOWN PPART LWINNER PWINNER EXTDATA "
                                       "ESTDATA SELFDATA FBSTDAT DS OPTIONLASTDAY LINEVALUE FFT CORRTPL" },
            { &Evaluator::callExtra, "PE INDEXMPE" },
            { &Evaluator::callIndex, "INDEXO INDEXH INDEXL INDEXC INDEXV INDEXA INDEXADV INDEXDEC" },
            { &Evaluator::callBound, "UBOUND LBOUND" },
            { &Evaluator::callRandom, "RAND" },
            { &Evaluator::callSystemValue, "SYSPARAM" },
            { &Evaluator::callChips, "COST WINNER" },
            { &Evaluator::callPair, "MOD MAX MIN POW DATEDIFF" },
            { &Evaluator::callValueWhen, "VALUEWHEN" },
            { &Evaluator::callSetLowerBound, "SETLBOUND" },
            { &Evaluator::callIf, "IF" },
            { &Evaluator::callBetween, "BETWEEN RANGE" },
            { &Evaluator::callColour, "COLORRGB" },
            { &Evaluator::callTurning, "ZIG FLATZIG PEAK PEAKBARS TROUGH TROUGHBARS PEAKA PEAKBARSA TROUGHA TROUGHBARSA" },
            { &Evaluator::callParabolic, "SAR SARTURN" },
            { &Evaluator::callSort, "SORTPOS SORT" },
            { &Evaluator::callOption, "OPTION DELTA GAMMA THETA VEGA RHO IMV" },
            { &Evaluator::callOtherIndicator, "STKINDI" },
            { &Evaluator::callSecurityText, "STKLABEL STKNAME" },
            { &Evaluator::callCompareTexts, "STRCMP STRNCMP" },
            { &Evaluator::callChangeText, "LTRIM RTRIM LOWERSTR UPPERSTR" },
            { &Evaluator::callPartOfText, "STRLEFT STRRIGHT STRMID" },
            { &Evaluator::callTextLength, "STRLEN" },
            { &Evaluator::callNumberToText, "NUMTOSTR" },
            { &Evaluator::callTextToNumber, "STRTONUM" },
            { &Evaluator::callFindText, "STRFIND" },
            { &Evaluator::callFormulaNote, "INDINOTE" },
        };
        std::unordered_map<int, Function> result;
        for (const auto& group : groups)
            for (const int member : getFunctionIds (group.names))
                result[member] = group.function;
        for (const auto& entry : numberFunctions)
            result[entry.first] = &Evaluator::callElement;
        return result;
    }();
    const auto found = index.find (id);
    return found == index.end() ? &Evaluator::callKernel : found->second;
}

// Calls a function of the language with the values on top of the stack, and puts its result in their place.
void Evaluator::callFunction (int id)
{
    const auto* function = findFunction (id);
    if (function == nullptr)
        throw Failure { formula_errors::runFailed };
    const auto count = static_cast<size_t> (function->argumentCount);
    if (stack.size() < count)
        throw Failure { formula_errors::runFailed };

    const Arguments arguments (stack.end() - static_cast<std::ptrdiff_t> (count), stack.end());
    Value result = getResultOfCall (*function, arguments);
    stack.resize (stack.size() - count);
    push (std::move (result));
}

// REF and IF on long series are put off where possible: they are computed faster together with what follows.
Value Evaluator::getResultOfCall (const FormulaFunction& function, Arguments arguments)
{
    std::optional<Value> pendingResult;
    if (function.name == "REF")
        pendingResult = postponeShift (arguments);
    else if (function.name == "IF")
        pendingResult = postponeIf (arguments);
    if (pendingResult)
        return std::move (*pendingResult);

    for (auto& argument : arguments)
        computeIfPending (argument);
    if (getDrawCode (function.id) != 0)
        return draw (function.id, arguments);
    const auto special = findSpecial (function.id);
    const size_t callPosition = nextPosition - 1;
    const bool isRepeated = callPosition < repeatedCalls.size() && repeatedCalls[callPosition];      // stands elsewhere in the formula, too
    if (special == &Evaluator::callKernel && isRepeated)
        return callKernelOnce (function.id, arguments);
    return (this->*special) (function.id, arguments);
}

// Marks the calls that stand in the formula more than once, word for word. Each of them is then computed once.
void Evaluator::findRepeatedCalls()
{
    if (areRepeatedCallsKnown())
        return;
    const auto& program = formula->instructions;
    searchedFormula = formula;
    repeatedCalls.assign (program.size(), false);
    std::map<std::string, size_t> firstPositions;
    for (size_t position = 0; position < program.size(); ++position)
    {
        if (! isSimpleCall (program, position))
            continue;
        const size_t firstPosition = firstPositions.try_emplace (getCallText (program, position), position).first->second;
        if (firstPosition != position)
            repeatedCalls[firstPosition] = repeatedCalls[position] = true;
    }
}

// The same formula often runs for one security after the other. If a new one lies where it lay in memory, wrong marks cost time only.
bool Evaluator::areRepeatedCallsKnown() const
{
    return searchedFormula == formula && repeatedCalls.size() == formula->instructions.size();
}

// Whether the instruction calls a function that a kernel computes, and one instruction for each argument stands before it.
bool Evaluator::isSimpleCall (const std::vector<Instruction>& program, size_t position)
{
    const int id = program[position].opcode;
    const auto count = countArguments (program[position]);
    if (count == 0 || count > position || findSpecial (id) != &Evaluator::callKernel || getDrawCode (id) != 0)
        return false;
    return std::ranges::all_of (std::span (program).subspan (position - count, count), isSingleInstruction);
}

// If the function was called with the same arguments before, gives the result of that call.
Value Evaluator::callKernelOnce (int id, Arguments arguments)
{
    // The same series object has the same values as before: knownCalls holds it, too, so whoever wants to change it has to take a copy.
    const auto isSame = [] (const Value& a, const Value& b)
    {
        const bool isSameNumber = a.isNumber() && b.isNumber() && a.number == b.number;      // NOLINT: exactly the same
        return isSameNumber || (a.isSeries() && b.isSeries() && a.series == b.series);
    };
    for (const auto& call : knownCalls)
        if (call.id == id && std::equal (call.arguments.begin(), call.arguments.end(), arguments.begin(), arguments.end(), isSame))
            return call.result;

    std::vector<Value> given (arguments.begin(), arguments.end());       // the call may change its arguments
    auto result = callKernel (id, arguments);
    constexpr size_t mostKnown = 64;                  // in a loop the arguments change with every turn
    if (knownCalls.size() >= mostKnown)
        knownCalls.clear();
    knownCalls.push_back ({ id, std::move (given), result });
    return result;
}

// An argument as kernels take it: the values of a series and its first valid bar, or a number.
KernelInput Evaluator::toInput (const Value& value)
{
    if (value.isValidSeries())
        return { value.series->values.data(), value.series->firstValid, 0 };
    return { nullptr, 0, value.number };
}

// Calls a function that a kernel computes for all bars. It may take a number where it needs a series. An invalid series gives an invalid one.
Value Evaluator::callKernel (int id, Arguments arguments)
{
    const auto* row = findKernelFor (id, arguments);
    if (row == nullptr)
        return {};
    constexpr size_t seriesCount[] { 1, 1, 2, 1, 2, 3, 4, 0 };           // of the shapes S, SN, SS, SNN, SSN, SSS, SSSS, NNN
    for (auto& argument : arguments.first (seriesCount[static_cast<size_t> (row->shape)]))
    {
        convertToSeries (argument);
        if (! argument.isValidSeries())
            return {};
    }
    KernelCall call;
    KernelInput* inputs[] { &call.argument1, &call.argument2, &call.argument3, &call.argument4 };
    for (size_t i = 0; i < arguments.size(); ++i)
        *inputs[i] = toInput (arguments[i]);
    return runKernel (*row, call);
}

// A function may have several kernels, each for arguments of one shape: S is a series, N a number. Null: none computes it.
const KernelRow* Evaluator::findKernelFor (int id, Arguments arguments)
{
    const auto findFirst = [id] (std::initializer_list<Shape> shapes) -> const KernelRow*
    {
        for (const auto shape : shapes)
            if (const auto* row = findKernel (id, shape))
                return row;
        return nullptr;
    };
    switch (arguments.size())
    {
        case 1:  return findFirst ({ Shape::series });
        case 2:  return arguments[1].isNumber() ? findFirst ({ Shape::seriesAndNumber, Shape::twoSeries }) : findFirst ({ Shape::twoSeries });
        case 3:  return findFirst ({ Shape::threeSeries, Shape::twoSeriesAndNumber, Shape::seriesAndTwoNumbers });
        case 4:  return findFirst ({ Shape::fourSeries });
        default: return nullptr;
    }
}

// Computes a series with a kernel. It begins at the first bar for which the kernel has a result.
Value Evaluator::runKernel (const KernelRow& row, KernelCall call)
{
    const double valuesPerBar = row.readsWindows ? getLongestWindow (row, call) : 1;
    countTowardsWorkLimit (barCount * valuesPerBar);
    auto result = makeSeries();
    call.barCount = barCount;
    call.out = result->values.data();
    const int firstInput = std::max ({ call.argument1.firstValid, call.argument2.firstValid, call.argument3.firstValid, call.argument4.firstValid });
    result->setSize (barCount, firstInput < barCount ? row.kernel (call) : -1);
    return result;
}

// How many values a function as MA (CLOSE, 20) reads for each bar, at most. The length of its window is a number among the arguments; which
// one differs, so the largest counts. With two series, the second has a length for each bar.
double Evaluator::getLongestWindow (const KernelRow& row, const KernelCall& call) const
{
    double longest = 1;
    if (row.shape == Shape::twoSeries)
        for (int i = call.argument2.firstValid; i < barCount; ++i)
            longest = std::max (longest, std::abs (call.argument2.values[i]));
    else
        longest = std::max ({ longest, call.argument1.number, call.argument2.number, call.argument3.number });
    return std::min<double> (longest, barCount);
}

// What a function without arguments tells of each bar: OPEN, VOL, DATE, ... It's read once for all formulas over these bars.
Evaluator::Series Evaluator::getBarField (int id)
{
    auto& series = barFields[id];
    if (series != nullptr)
        return series;

    series = makeSeries();
    double* out = series->values.data();
    if (findFunction (id)->name == "TR")
    {
        fillTrueRange (out);
        series->setSize (barCount, 1);                // the first bar has no close before it
        return series;
    }
    const bool isKnown = fillBarData (id, period, *bars, out);
    const auto* first = std::find_if (out, out + barCount, [] (double value) { return value != invalidValue; });     // money flows begin late
    series->setSize (barCount, isKnown ? static_cast<int> (first - out) : -1);
    return series;
}

// The true range of a bar: from its low, or the close before if that is lower, to its high, or the close before if that is higher.
void Evaluator::fillTrueRange (double* out) const
{
    for (size_t i = 1; i < bars->size(); ++i)
    {
        const auto& bar = (*bars)[i];
        const double formerClose = (*bars)[i - 1].close;
        out[i] = std::max ({ bar.high - bar.low, bar.high - formerClose, formerClose - bar.low });
    }
}

// Functions of one value: single numbers follow the rules of numberFunctions, series those of a kernel.
Value Evaluator::callElement (int id, Arguments arguments)
{
    return arguments[0].isNumber() ? Value (numberFunctions.at (id) (arguments[0].number)) : callKernel (id, arguments);
}
