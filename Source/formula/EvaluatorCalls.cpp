// How functions are called, and which of them a kernel computes.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <unordered_map>

namespace {

// Single numbers follow rules of their own here and there.
using NumberFunction = double (*) (double);
const std::unordered_map<int, NumberFunction> numberFunctions {
    { 47, [] (double x) { return -x; } },
    { 48, [] (double x) { return std::abs (x); } },
    { 49, [] (double x) { return x > 0.000001 ? 1.0 : x < -0.000001 ? -1.0 : 0.0; } },
    { 50, [] (double x) { return std::abs (x) < 1 ? 1.0 : 0.0; } },
    { 52, [] (double x) { return std::log10 (x); } },
    { 53, [] (double x) { return std::log (x); } },
    { 55, [] (double x) { return x > 80 ? DBL_MAX : std::exp (x); } },
    { 56, [] (double x) { return std::sqrt (std::max (x, 0.0)); } },
    { 231, [] (double x) { return std::sin (x); } },
    { 232, [] (double x) { return std::cos (x); } },
    { 233, [] (double x) { return std::tan (x); } },
    { 234, [] (double x) { return std::asin (std::clamp (x, -1.0, 1.0)); } },
    { 235, [] (double x) { return std::acos (std::clamp (x, -1.0, 1.0)); } },
    { 236, [] (double x) { return std::atan (x); } },
    { 314, [] (double x) { return std::ceil (x); } },
    { 315, [] (double x) { return std::floor (x); } },
    { 316, [] (double x) { return std::trunc (x); } },
    { 318, [] (double x) { return x - std::trunc (x); } },
    { 45056, [] (double x) { return std::round (x); } },
    { 45077, [] (double) { return 0.0; } },
    { 52892, [] (double x) { return dayToDate (std::round (x)); } },
    { 52893, [] (double x) { return dateToDay (std::round (x)); } },
    { 52894, [] (double x) { return secondToTime (std::round (x)); } },
    { 52895, [] (double x) { return timeToSecond (std::round (x)); } },
};

}

Evaluator::Function Evaluator::findSpecial (int id)
{
    struct Group
    {
        Function function;
        std::vector<int> ids;
    };
    static const auto index = []
    {
        const Group groups[] {
            { &Evaluator::callBarData, { 2, 3, 4, 5, 6, 7, 11, 12, 13, 14, 15, 16, 26, 27, 28, 96, 97, 98, 99, 100, 101, 102, 103,
                                         291, 292, 45184, 52997, 52998 } },
            { &Evaluator::callPosition, { 41215, 41216, 41217 } },
            { &Evaluator::callConstant, { 251, 254, 256, 41218, 41221, 41222, 41223 } },
            { &Evaluator::callZero, { 41219, 41220, 41224, 41225, 52866, 52867, 252, 253, 1024, 1025, 45315, 45319, 45320, 45323,
                                      45344, 44803 } },
            { &Evaluator::callEmptyText, { 45311, 45312, 45321, 45322, 45324, 45325, 45345, 45360, 65302 } },
            { &Evaluator::callNothing, { 8, 9, 52864, 52865, 241, 242, 243, 244, 245, 246, 247, 52481, 52482, 52483, 52484, 52737,
                                         45074, 45075, 45076, 40961, 40962, 40963, 248, 249, 52741, 52752, 52784, 45125, 45059, 45057, 45066 } },
            { &Evaluator::callExtra, { 104, 209 } },
            { &Evaluator::callIndex, { 201, 202, 203, 204, 205, 206, 207, 208 } },
            { &Evaluator::callBound, { 44801, 44802 } },
            { &Evaluator::callRandom, { 53109 } },
            { &Evaluator::callSystemValue, { 53104 } },
            { &Evaluator::callChips, { 80, 81 } },
            { &Evaluator::callPair, { 35, 36, 37, 54, 49409 } },
            { &Evaluator::callValueWhen, { 30 } },
            { &Evaluator::callSetLowerBound, { 65288 } },
            { &Evaluator::callIf, { 29 } },
            { &Evaluator::callBetween, { 312, 313 } },
            { &Evaluator::callColour, { 53113 } },
            { &Evaluator::callTurning, { 75, 45129, 76, 77, 78, 79, 45132, 45133, 45134, 45135 } },
            { &Evaluator::callParabolic, { 73, 74 } },
            { &Evaluator::callSort, { 65287, 65289 } },
            { &Evaluator::callOption, { 45106, 45107, 45108, 45109, 45110, 45111, 45112 } },
            { &Evaluator::callOtherIndicator, { 45064 } },
            { &Evaluator::callSecurityText, { 45313, 45314 } },
            { &Evaluator::callCompareTexts, { 45316, 45317 } },
            { &Evaluator::callChangeText, { 45326, 45327, 45328, 45329 } },
            { &Evaluator::callPartOfText, { 45330, 45331, 45332 } },
            { &Evaluator::callTextLength, { 45318 } },
            { &Evaluator::callNumberToText, { 45333 } },
            { &Evaluator::callTextToNumber, { 45334 } },
            { &Evaluator::callFindText, { 45335 } },
            { &Evaluator::callFormulaNote, { 65304 } },
        };
        std::unordered_map<int, Function> result;
        for (const auto& group : groups)
            for (const int member : group.ids)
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
        throw Failure { 108 };
    if (function->unavailable)
        throw Failure { 116 };
    const auto count = static_cast<size_t> (function->argumentCount);
    if (stack.size() < count)
        throw Failure { 108 };

    Value result;
    {
        const Arguments arguments (stack.end() - static_cast<std::ptrdiff_t> (count), stack.end());
        constexpr int shift = 20, choice = 29;
        auto later = id == shift ? postponeShift (arguments) : id == choice ? postponeIf (arguments) : std::nullopt;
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

// Calls whose arguments are simply loaded, and that stand in the formula again, word for word.
void Evaluator::findRepeatedCalls()
{
    const auto& program = formula->instructions;
    if (repeatedIn == formula && repeatedCalls.size() == program.size())
        return;                                       // one formula over many securities. Marks of another one would cost time only
    repeatedIn = formula;
    repeatedCalls.assign (program.size(), false);
    std::map<std::string, size_t> known;
    for (size_t i = 0; i < program.size(); ++i)
    {
        const auto* function = findFunction (program[i].opcode);
        const auto count = function != nullptr ? static_cast<size_t> (function->argumentCount) : 0;
        if (count == 0 || count > i || findSpecial (program[i].opcode) != &Evaluator::callKernel || getDrawCode (program[i].opcode) != 0)
            continue;
        const auto isSimple = [] (const Instruction& one)
        {
            const auto* called = findFunction (one.opcode);
            return one.opcode == opLoadVariable || one.opcode == opLoadParameter || one.opcode == opPushConstant || (called != nullptr && called->argumentCount == 0);
        };
        if (! std::all_of (program.begin() + static_cast<std::ptrdiff_t> (i - count), program.begin() + static_cast<std::ptrdiff_t> (i), isSimple))
            continue;
        std::string text;
        for (size_t k = i - count; k <= i; ++k)
            text += std::to_string (program[k].opcode) + "," + std::to_string (program[k].operand) + ";";
        const auto [first, isNew] = known.emplace (std::move (text), i);
        if (! isNew)
            repeatedCalls[i] = repeatedCalls[first->second] = true;
    }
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
    constexpr int trueRange = 45184;
    auto& series = columns[id];
    if (series != nullptr)
        return series;

    series = makeSeries();
    double* out = series->values.data();
    if (id != trueRange)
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
