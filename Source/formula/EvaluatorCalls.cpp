// How functions are called: which of them a kernel computes, and the few that need more than that.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"
#include "formula/kernels/Options.h"

#include <algorithm>
#include <bit>
#include <random>
#include <unordered_map>

namespace {

constexpr double truthThreshold = 0.0001;

MarketTime getNow()
{
    return MarketTime (std::chrono::duration_cast<std::chrono::seconds> (std::chrono::system_clock::now().time_since_epoch()).count());
}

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
    { 52892, dayToDate },
    { 52893, dateToDay },
    { 52894, secondToTime },
    { 52895, timeToSecond },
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
            { &Evaluator::callBarData, { 2, 3, 4, 5, 6, 7, 11, 12, 13, 14, 15, 16, 26, 27, 28, 96, 97, 98, 99, 100, 101, 102, 103, 291, 292,
                                         45184, 52997, 52998 } },
            { &Evaluator::callPosition, { 41215, 41216, 41217 } },
            { &Evaluator::callConstant, { 251, 254, 256, 41218, 41221, 41222, 41223 } },
            { &Evaluator::callZero, { 41219, 41220, 41224, 41225, 52866, 52867, 252, 253, 1024, 1025, 45315, 45319, 45320, 45323, 45344, 44803 } },
            { &Evaluator::callEmptyText, { 45311, 45312, 45321, 45322, 45324, 45325, 45345, 45360, 65302 } },
            { &Evaluator::callNothing, { 8, 9, 52864, 52865, 241, 242, 243, 244, 245, 246, 247, 52481, 52482, 52483, 52484, 52737, 45074, 45075,
                                         45076, 40961, 40962, 40963, 248, 249, 52741, 52752, 52784, 45125, 45059, 45057, 45066 } },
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
            { &Evaluator::callTurning, { 75, 45129, 76, 77, 78, 79 } },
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
        result = getDrawCode (id) != 0 ? draw (id, arguments) : (this->*findSpecial (id)) (id, arguments);
    }
    stack.resize (stack.size() - count);
    push (std::move (result));
}

KernelInput Evaluator::toInput (const Value& value)
{
    return value.isValidSeries() ? KernelInput { value.series->values.data(), value.series->firstValid, 0 } : KernelInput { nullptr, 0, value.number };
}

// Numbers become series where the function knows only series; an invalid series gives an invalid one.
Value Evaluator::callKernel (int id, Arguments arguments)
{
    constexpr Shape shapes[][3] { { Shape::S, Shape::S, Shape::S }, { Shape::SN, Shape::SS, Shape::SS }, { Shape::SSS, Shape::SSN, Shape::SNN },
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
    result->setSize (barCount, std::max ({ call.x.first, call.a.first, call.b.first, call.c.first }) < barCount ? row.kernel (call) : -1);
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
    auto& series = quotes[id];
    if (series != nullptr)
        return series;

    series = makeSeries();
    double* out = series->values.data();
    if (id != trueRange)
        series->setSize (barCount, fillBarData (id, period, *bars, out) ? 0 : -1);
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

Value Evaluator::callBarData (int id, Arguments) { return getBarField (id); }
Value Evaluator::callNothing (int, Arguments) { return {}; }
Value Evaluator::callZero (int, Arguments) { return 0.0; }
Value Evaluator::callEmptyText (int, Arguments) { return std::string(); }

Value Evaluator::callConstant (int id, Arguments)
{
    switch (id)
    {
        case 251:   return 100.0;                     // VOLUNIT
        case 254:   return security.capital;
        case 256:   return DBL_MAX;                   // DRAWNULL
        case 41218: return static_cast<double> (period);
        case 41221: return static_cast<double> (getNow().getDate());
        case 41222: return static_cast<double> (getNow().getTime());
        default:    return static_cast<double> (barCount);
    }
}

Value Evaluator::callPosition (int id, Arguments)
{
    constexpr int status = 41215, number = 41216;
    auto series = makeConstant (0);
    if (barCount == 0)
        return series;
    auto& values = series->values;
    if (id == number)
        for (int i = 0; i < barCount; ++i)
            values[static_cast<size_t> (i)] = i + 1;
    else
    {
        values[0] = id == status ? 1 : 0;
        values[static_cast<size_t> (barCount) - 1] = id == status ? 2 : 1;
    }
    return series;
}

// The newest values belong to the newest bars.
Evaluator::Series Evaluator::getExtra (const std::vector<double>& values)
{
    auto series = makeConstant (invalidValue);
    const auto count = std::min (values.size(), static_cast<size_t> (barCount));
    std::copy (values.end() - static_cast<std::ptrdiff_t> (count), values.end(), series->values.begin() + barCount - static_cast<std::ptrdiff_t> (count));
    const auto end = series->values.begin() + barCount;
    const auto first = std::find_if (series->values.begin(), end, [] (double value) { return value != invalidValue; });
    series->setSize (barCount, first == end ? -1 : static_cast<int> (first - series->values.begin()));
    return series;
}

Value Evaluator::callExtra (int id, Arguments) { return getExtra (id == 104 ? extra.pe : extra.industryPe); }
Value Evaluator::callIndex (int id, Arguments) { return getQuote (security.indexCode, id - 201); }

Value Evaluator::callElement (int id, Arguments arguments)
{
    return arguments[0].isNumber() ? Value (numberFunctions.at (id) (arguments[0].number)) : callKernel (id, arguments);
}

Value Evaluator::callBound (int id, Arguments arguments)
{
    constexpr int upper = 44801;
    if (id == upper)
        return static_cast<double> (barCount);
    return arguments[0].isValidSeries() ? arguments[0].series->firstValid + 1.0 : 0.0;
}

Value Evaluator::callRandom (int, Arguments arguments)
{
    thread_local std::minstd_rand generator { std::random_device {}() };
    const int64_t limit = std::max<int64_t> (std::abs (toWhole (std::round (arguments[0].number))), 1);
    return static_cast<double> (std::uniform_int_distribution<int64_t> (1, limit) (generator));
}

Value Evaluator::callSystemValue (int, Arguments arguments)
{
    const auto type = std::clamp<int64_t> (toWhole (std::round (arguments[0].number)), 1, 6);
    return listener != nullptr ? listener->getSystemValue (static_cast<int> (type)) : 0.0;
}

Value Evaluator::callChips (int id, Arguments arguments)
{
    constexpr int cost = 80;
    if (arguments[0].isSeries() && ! arguments[0].isValidSeries())
        return {};
    chargeWork (barCount * 100.0);
    if (chips == nullptr)
        chips = std::make_unique<Winner_Calc>();
    auto result = makeSeries();
    const auto question = id == cost ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;
    result->setSize (barCount, chips->calculate (question, security.capital, *bars, toInput (arguments[0]), result->values.data()));
    return result;
}

Value Evaluator::callPair (int id, Arguments arguments)
{
    const double a = arguments[0].number, b = arguments[1].number;
    if (! arguments[0].isNumber() || ! arguments[1].isNumber())
        return callKernel (id, arguments);
    switch (id)
    {
        case 35: return std::trunc (b) == 0 ? 0.0 : std::fmod (std::trunc (a), std::trunc (b));
        case 36: return std::max (a, b);
        case 37: return std::min (a, b);
        case 54: return std::min (std::pow (a, std::min (b, 10000.0)), largestPower);
        default: return getDaysBetween (a, b);
    }
}

// The value of the last bar at which the condition held.
Value Evaluator::callValueWhen (int, Arguments arguments)
{
    for (auto& argument : arguments)
        toSeries (argument);
    if (! arguments[0].isValidSeries() || ! arguments[1].isValidSeries())
        return {};
    const auto &condition = *arguments[0].series, &data = *arguments[1].series;
    auto result = makeSeries();
    int first = condition.firstValid;
    double value = 0;
    for (auto i = static_cast<size_t> (first); i < static_cast<size_t> (barCount); ++i)
    {
        if (std::abs (condition.values[i]) >= truthThreshold)
        {
            value = data.values[i];
            if (static_cast<int> (i) < data.firstValid)
                first = data.firstValid;
        }
        result->values[i] = value;
    }
    result->setSize (barCount, first);
    return result;
}

// The compiler passes the number of the variable, as the bits of the constant.
Value Evaluator::callSetLowerBound (int, Arguments arguments)
{
    const auto variable = std::bit_cast<uint32_t> (static_cast<float> (arguments[0].number));
    auto& value = getVariable (static_cast<int> (variable & 0xffff), false).value;
    toSeries (value);
    if (! value.isSeries() || value.series == nullptr)
        return 0.0;

    int bound = static_cast<int> (std::clamp<int64_t> (toWhole (arguments[1].number), -1, barCount + 1ll));
    if (bound < 0 || bound > barCount)
        bound = 0;
    value.series = getWritable (value.series);
    auto& series = *value.series;
    if (bound > 0)
        for (int i = bound - 1; i < (series.firstValid < 0 ? barCount : series.firstValid); ++i)
            series.values[static_cast<size_t> (i)] = 0;
    series.firstValid = bound - 1;
    return static_cast<double> (bound);
}

Value Evaluator::callIf (int id, Arguments arguments)
{
    auto &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool single = yes.isText() || no.isText() || (condition.isNumber() && yes.isNumber() && no.isNumber());
    if (single)
    {
        const double last = condition.isNumber() ? condition.number : condition.isValidSeries() ? condition.series->getLast() : 0;
        return std::abs (last) >= truthThreshold ? std::move (yes) : std::move (no);
    }
    for (auto& argument : arguments)
        toSeries (argument);
    if (! condition.isValidSeries())
        return {};

    KernelCall call;
    call.x = toInput (condition);
    const auto getBranch = [&] (const Value& value) { return value.isValidSeries() ? toInput (value) : KernelInput { call.x.values, barCount, 0 }; };
    call.a = getBranch (yes);
    call.b = getBranch (no);
    call.count = barCount;
    auto result = makeSeries();
    call.out = result->values.data();
    result->setSize (barCount, findKernel (id, Shape::SSS)->kernel (call));
    return result;
}

Value Evaluator::callBetween (int id, Arguments arguments)
{
    constexpr int between = 312;
    if (! std::ranges::all_of (arguments, &Value::isNumber))
        return callKernel (id, arguments);
    const double x = arguments[0].number, a = arguments[1].number, b = arguments[2].number;
    return (a < x && x < b) || (id == between && b < x && x < a) ? 1.0 : 0.0;
}

Value Evaluator::callColour (int, Arguments arguments)
{
    int64_t colour = 0;
    for (const auto& argument : arguments)
    {
        const double part = argument.isNumber() ? argument.number : argument.isValidSeries() ? argument.series->getLast() : 0;
        colour = colour * 256 | std::clamp<int64_t> (toWhole (part), 0, 255);
    }
    return static_cast<double> (colour);
}

// A number in the place of the series chooses a field of the bars: 0 open, 1 high, 2 low, 3 close, 4 lows and highs.
Value Evaluator::callTurning (int id, Arguments arguments)
{
    if (! arguments[0].isNumber())
        return callKernel (id, arguments);
    constexpr int fields[] { 2, 3, 4, 5, 4 };
    const auto field = toCount (arguments[0].number);
    if (! field || *field > 4 || ! (arguments[1].number > smallest) || barCount == 0)
        return {};
    const auto values = getBarField (fields[*field]), highs = *field == 4 ? getBarField (3) : nullptr;
    KernelCall call;
    call.x.values = values->values.data();
    call.a.number = arguments[1].number;
    call.b.number = arguments.size() > 2 ? arguments[2].number : 0;
    call.c.values = highs != nullptr ? highs->values.data() : nullptr;
    return runKernel (*findKernel (id, arguments.size() > 2 ? Shape::SNN : Shape::SN), call);
}

Value Evaluator::callParabolic (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return {};
    const auto highs = getBarField (3), lows = getBarField (4);
    KernelCall call;
    call.x = { highs->values.data(), 0, arguments[0].number };
    call.a = { lows->values.data(), 0, arguments[1].number };
    call.b.number = arguments[2].number;
    return runKernel (*findKernel (id, Shape::NNN), call);
}

// SORT (X, A, B, D): elements A to B in place. SORTPOS (X, A, B, K): where the K-th smallest of them is.
Value Evaluator::callSort (int id, Arguments arguments)
{
    constexpr int sort = 65289;
    auto& variable = getVariable (static_cast<int> (std::bit_cast<uint32_t> (static_cast<float> (arguments[0].number)) & 0xffff), false);
    std::span<double> elements;
    int64_t lowest = 1;
    if (variable.isArray)
        elements = variable.numbers;
    else if (variable.value.isValidSeries())
    {
        variable.value.series = getWritable (variable.value.series);
        elements = { variable.value.series->values.data(), static_cast<size_t> (barCount) };
        lowest = variable.value.series->firstValid + 1;
    }

    const auto first = std::max (toWhole (arguments[1].number), lowest);
    const auto last = std::min (toWhole (arguments[2].number), static_cast<int64_t> (elements.size()));
    if (first > last)
        return 0.0;
    const auto part = elements.subspan (static_cast<size_t> (first - 1), static_cast<size_t> (last - first + 1));
    if (id == sort)
    {
        std::ranges::sort (part, isLess);
        if (toWhole (arguments[3].number) != 0)
            std::ranges::reverse (part);
        return static_cast<double> (part.size());
    }

    const int64_t place = toWhole (arguments[3].number);
    if (place < 1 || place > static_cast<int64_t> (part.size()))
        return 0.0;
    std::vector<size_t> order (part.size());
    for (size_t i = 0; i < order.size(); ++i)
        order[i] = i;
    std::ranges::stable_sort (order, isLess, [&] (size_t i) { return part[i]; });
    return static_cast<double> (static_cast<int64_t> (order[static_cast<size_t> (place - 1)]) + first);
}

Value Evaluator::callOption (int id, Arguments arguments)
{
    const auto figure = static_cast<OptionFigure> (id - 45106);
    const auto calculate = [&] (double days, double price, double strike, double volatility)
    {
        return getOptionFigure (figure, { arguments[0].number, days, price, strike, arguments[4].number, volatility, arguments[6].number });
    };
    Value *days = &arguments[1], *price = &arguments[2], *strike = &arguments[3], *volatility = &arguments[5];
    const std::array<Value*, 4> varying { days, price, strike, volatility };
    if (std::ranges::all_of (varying, &Value::isNumber))
        return calculate (days->number, price->number, strike->number, volatility->number);

    int first = 0;
    for (Value* value : varying)
    {
        toSeries (*value);
        if (! value->isValidSeries())
            return {};
        first = std::max (first, value->series->firstValid);
    }
    auto result = makeSeries();
    for (auto i = static_cast<size_t> (first); i < static_cast<size_t> (barCount); ++i)
        result->values[i] = calculate (days->series->values[i], price->series->values[i], strike->series->values[i], volatility->series->values[i]);
    result->setSize (barCount, first);
    return result;
}
