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

size_t countArguments (const Instruction& call)
{
    const auto* function = findFunction (call.opcode);
    return function != nullptr ? static_cast<size_t> (function->argumentCount) : 0;
}

// A variable, a parameter, a constant, or a function without arguments, as CLOSE
bool isLoaded (const Instruction& argument)
{
    const auto* function = findFunction (argument.opcode);
    return argument.opcode == opLoadVariable || argument.opcode == opLoadParameter || argument.opcode == opPushConstant
        || (function != nullptr && function->argumentCount == 0);
}

// The same for calls of the same function with the same arguments
std::string getCallText (const std::vector<Instruction>& program, size_t place)
{
    std::string text;
    for (size_t i = place - countArguments (program[place]); i <= place; ++i)
        text += std::to_string (program[i].opcode) + "," + std::to_string (program[i].operand) + ";";
    return text;
}

}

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

void Evaluator::callFunction (int id)
{
    const auto* function = findFunction (id);
    if (function == nullptr)
        throw Failure { formula_errors::runFailed };
    const auto count = static_cast<size_t> (function->argumentCount);
    if (stack.size() < count)
        throw Failure { formula_errors::runFailed };

    Value result;
    {
        const Arguments arguments (stack.end() - static_cast<std::ptrdiff_t> (count), stack.end());
        auto later = function->name == "REF" ? postponeShift (arguments) : function->name == "IF" ? postponeIf (arguments) : std::nullopt;
        if (! later)
            for (auto& argument : arguments)
                settle (argument);
        const auto special = findSpecial (id);
        if (later)
            result = std::move (*later);
        else if (getDrawCode (id) != 0)
            result = draw (id, arguments);
        else if (special == &Evaluator::callKernel && position <= repeatedCalls.size() && repeatedCalls[position - 1])
            result = callOnce (id, arguments);
        else
            result = (this->*special) (id, arguments);
    }
    stack.resize (stack.size() - count);
    push (std::move (result));
}

// Marks the calls that stand in the formula more than once, word for word. Each of them is then computed once.
void Evaluator::findRepeatedCalls()
{
    if (areRepeatedCallsKnown())
        return;
    const auto& program = formula->instructions;
    searchedFormula = formula;
    repeatedCalls.assign (program.size(), false);
    std::map<std::string, size_t> firstPlaces;
    for (size_t place = 0; place < program.size(); ++place)
    {
        if (! isSimpleCall (program, place))
            continue;
        const auto firstPlace = firstPlaces.try_emplace (getCallText (program, place), place).first->second;
        if (firstPlace != place)
            repeatedCalls[firstPlace] = repeatedCalls[place] = true;
    }
}

// The same formula often runs for one security after the other. Should a new one lie at the address of a former one, wrong marks cost
// time only.
bool Evaluator::areRepeatedCallsKnown() const
{
    return searchedFormula == formula && repeatedCalls.size() == formula->instructions.size();
}

// A kernel computes it, from arguments that are simply loaded: one instruction for each stands before the call.
bool Evaluator::isSimpleCall (const std::vector<Instruction>& program, size_t place)
{
    const int id = program[place].opcode;
    const auto count = countArguments (program[place]);
    if (count == 0 || count > place || findSpecial (id) != &Evaluator::callKernel || getDrawCode (id) != 0)
        return false;
    return std::ranges::all_of (std::span (program).subspan (place - count, count), isLoaded);
}

// Holding the arguments keeps their values: whoever writes to them gets a copy.
Value Evaluator::callOnce (int id, Arguments arguments)
{
    const auto isSame = [] (const Value& a, const Value& b)
    {
        return a.type == b.type && (a.isNumber() ? a.number == b.number : a.isSeries() && a.series == b.series);     // NOLINT: the same number
    };
    for (const auto& call : knownCalls)
        if (call.id == id && std::equal (call.arguments.begin(), call.arguments.end(), arguments.begin(), arguments.end(), isSame))
            return call.result;
    std::vector<Value> given (arguments.begin(), arguments.end());
    auto result = callKernel (id, arguments);
    constexpr size_t mostKnown = 64;                  // in a loop the arguments change with every turn
    if (knownCalls.size() >= mostKnown)
        knownCalls.clear();
    knownCalls.push_back ({ id, std::move (given), result });
    return result;
}

KernelInput Evaluator::toInput (const Value& value)
{
    if (value.isValidSeries())
        return { value.series->values.data(), value.series->firstValid, 0 };
    return { nullptr, 0, value.number };
}

// Numbers become series where the function knows only series; an invalid series gives an invalid one.
Value Evaluator::callKernel (int id, Arguments arguments)
{
    // What a function can take, by the number of its arguments.
    constexpr Shape shapes[][3] { { Shape::S, Shape::S, Shape::S },
                                  { Shape::SN, Shape::SS, Shape::SS },
                                  { Shape::SSS, Shape::SSN, Shape::SNN },
                                  { Shape::SSSS, Shape::SSSS, Shape::SSSS } };
    constexpr size_t seriesCount[] { 1, 1, 2, 1, 2, 3, 4, 0 };       // by shape
    if (arguments.empty() || arguments.size() > std::size (shapes))
        return {};

    const KernelRow* row = nullptr;
    for (const auto shape : shapes[arguments.size() - 1])
        if (row == nullptr && (shape != Shape::SN || arguments[1].isNumber()))
            row = findKernel (id, shape);
    if (row == nullptr)
        return {};

    for (size_t i = 0; i < seriesCount[static_cast<size_t> (row->shape)]; ++i)
    {
        toSeries (arguments[i]);
        if (! arguments[i].isValidSeries())
            return {};
    }
    KernelCall call;
    KernelInput* inputs[] { &call.x, &call.a, &call.b, &call.c };
    for (size_t i = 0; i < arguments.size(); ++i)
        *inputs[i] = toInput (arguments[i]);
    return runKernel (*row, call);
}

Value Evaluator::runKernel (const KernelRow& row, KernelCall call)
{
    chargeWork (barCount * (row.readsWindows ? getWindow (row, call) : 1));
    auto result = makeSeries();
    call.count = barCount;
    call.out = result->values.data();
    const int first = std::max ({ call.x.first, call.a.first, call.b.first, call.c.first });
    result->setSize (barCount, first < barCount ? row.kernel (call) : -1);
    return result;
}

// How many values the function reads for each bar, at most.
double Evaluator::getWindow (const KernelRow& row, const KernelCall& call) const
{
    double window = 1;
    if (row.shape == Shape::SS)
        for (int i = call.a.first; i < barCount; ++i)
            window = std::max (window, std::abs (call.a.values[i]));
    else
        window = std::max ({ window, call.x.number, call.a.number, call.b.number });
    return std::min<double> (window, barCount);
}

Evaluator::Series Evaluator::getBarField (int id)
{
    auto& series = columns[id];
    if (series != nullptr)
        return series;

    series = makeSeries();
    double* out = series->values.data();
    if (findFunction (id)->name != "TR")
    {
        // Money flows aren't known for every bar.
        const bool known = fillBarData (id, period, *bars, out);
        const auto* first = std::find_if (out, out + barCount, [] (double value) { return value != invalidValue; });
        series->setSize (barCount, known ? static_cast<int> (first - out) : -1);
    }
    else
    {
        for (size_t i = 1; i < bars->size(); ++i)
        {
            const auto& bar = (*bars)[i];
            const double previous = (*bars)[i - 1].close;
            out[i] = std::max ({ bar.high - bar.low, bar.high - previous, previous - bar.low });
        }
        series->setSize (barCount, 1);
    }
    return series;
}

Value Evaluator::callElement (int id, Arguments arguments)
{
    return arguments[0].isNumber() ? Value (numberFunctions.at (id) (arguments[0].number)) : callKernel (id, arguments);
}
