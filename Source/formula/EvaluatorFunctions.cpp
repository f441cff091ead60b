// The functions that need more than a kernel.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"
#include "formula/kernels/Options.h"

#include <algorithm>
#include <bit>
#include <random>

namespace {

constexpr double truthThreshold = 0.0001;

}

Value Evaluator::callBarData (int id, Arguments) { return getBarField (id); }
Value Evaluator::callNothing (int, Arguments) { return {}; }
Value Evaluator::callZero (int, Arguments) { return 0.0; }
Value Evaluator::callEmptyText (int, Arguments) { return std::string(); }

Value Evaluator::callConstant (int id, Arguments)
{
    const auto name = findFunction (id)->name;
    const auto getNow = [this] { return MarketTime (listener != nullptr ? listener->getTime() : std::time (nullptr)); };
    return name == "VOLUNIT"     ? 100.0
         : name == "CAPITAL"     ? security.capital
         : name == "DRAWNULL"    ? DBL_MAX
         : name == "DATATYPE"    ? static_cast<double> (period)
         : name == "CURRENTDATE" ? static_cast<double> (getNow().getDate())
         : name == "CURRENTTIME" ? static_cast<double> (getNow().getTime())
                                 : static_cast<double> (barCount);               // DATACOUNT
}

Value Evaluator::callPosition (int id, Arguments)
{
    const auto name = findFunction (id)->name;
    auto series = makeConstant (0);
    if (barCount == 0)
        return series;
    auto& values = series->values;
    if (name == "BARPOS")
        for (int i = 0; i < barCount; ++i)
            values[static_cast<size_t> (i)] = i + 1;
    else
    {
        const bool isStatus = name == "BARSTATUS";   // else ISLASTBAR
        values[0] = isStatus ? 1 : 0;
        values[static_cast<size_t> (barCount) - 1] = isStatus ? 2 : 1;
    }
    return series;
}

// The newest values belong to the newest bars.
Evaluator::Series Evaluator::getExtra (const std::vector<double>& values)
{
    auto series = makeConstant (invalidValue);
    const auto count = std::min (values.size(), static_cast<size_t> (barCount));
    const auto end = series->values.begin() + barCount;
    std::copy_backward (values.end() - static_cast<std::ptrdiff_t> (count), values.end(), end);
    const auto first = std::find_if (series->values.begin(), end, [] (double value) { return value != invalidValue; });
    series->setSize (barCount, first == end ? -1 : static_cast<int> (first - series->values.begin()));
    return series;
}

Value Evaluator::callExtra (int id, Arguments) { return getExtra (findFunction (id)->name == "PE" ? extra.pe : extra.industryPe); }

// INDEXO and those after it have the order of the fields.
Value Evaluator::callIndex (int id, Arguments) { return getQuote (security.indexCode, id - getFunctionId ("INDEXO")); }

Value Evaluator::callBound (int id, Arguments arguments)
{
    if (findFunction (id)->name == "UBOUND")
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
    if (arguments[0].isSeries() && ! arguments[0].isValidSeries())
        return {};
    chargeWork (barCount * 100.0);
    if (chips == nullptr)
        chips = std::make_unique<Winner_Calc>();
    auto result = makeSeries();
    const auto question = findFunction (id)->name == "COST" ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;
    result->setSize (barCount, chips->calculate (question, security.capital, *bars, toInput (arguments[0]), result->values.data()));
    return result;
}

Value Evaluator::callPair (int id, Arguments arguments)
{
    static const auto functions = indexByFunction<double (*) (double, double)> ({
        { "MOD", [] (double a, double b) { return std::trunc (b) == 0 ? 0.0 : std::fmod (std::trunc (a), std::trunc (b)); } },
        { "MAX", [] (double a, double b) { return std::max (a, b); } },
        { "MIN", [] (double a, double b) { return std::min (a, b); } },
        { "POW", [] (double a, double b) { return std::min (std::pow (a, std::min (b, 10000.0)), largestPower); } },
        { "DATEDIFF", getDaysBetween },
    });
    if (! arguments[0].isNumber() || ! arguments[1].isNumber())
        return callKernel (id, arguments);
    return functions.at (id) (arguments[0].number, arguments[1].number);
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
            if (static_cast<int> (i) < data.firstValid)
                first = data.firstValid;
            else
                value = data.values[i];
        }
        result->values[i] = value;
    }
    result->setSize (barCount, first);
    return result;
}

// The compiler passes the number of the variable, as the bits of the constant.
Evaluator::Variable& Evaluator::getArgumentVariable (const Value& argument)
{
    const auto bits = std::bit_cast<uint32_t> (static_cast<float> (argument.number));
    return getVariable (static_cast<int> (bits & 0xffff), false);
}

Value Evaluator::callSetLowerBound (int, Arguments arguments)
{
    auto& value = getArgumentVariable (arguments[0]).value;
    settle (value);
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
    const KernelInput neverValid { call.x.values, barCount, 0 };
    const auto getBranch = [&] (const Value& value) { return value.isValidSeries() ? toInput (value) : neverValid; };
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
    if (! std::ranges::all_of (arguments, &Value::isNumber))
        return callKernel (id, arguments);
    const double x = arguments[0].number, a = arguments[1].number, b = arguments[2].number;
    return (a < x && x < b) || (findFunction (id)->name == "BETWEEN" && b < x && x < a) ? 1.0 : 0.0;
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
    const bool findsPoint = arguments.size() > 2;
    if (! arguments[0].isNumber())
    {
        const bool isTooSmall = findsPoint && toCount (arguments[1].number).value_or (0) < 1;        // the change that counts as a turn
        return isTooSmall ? Value() : callKernel (id, arguments);
    }
    constexpr const char* fields[] { "OPEN", "HIGH", "LOW", "CLOSE", "LOW" };
    const auto field = toCount (arguments[0].number);
    if (! field || *field > 4 || ! (arguments[1].number > smallest) || barCount == 0)
        return {};
    const auto values = getBarField (getFunctionId (fields[*field])), highs = *field == 4 ? getBarField (getFunctionId ("HIGH")) : nullptr;
    KernelCall call;
    call.x.values = values->values.data();
    call.a.number = arguments[1].number;
    call.b.number = findsPoint ? arguments[2].number : 0;
    call.c.values = highs != nullptr ? highs->values.data() : nullptr;
    return runKernel (*findKernel (id, findsPoint ? Shape::SNN : Shape::SN), call);
}

Value Evaluator::callParabolic (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return {};
    const auto highs = getBarField (getFunctionId ("HIGH")), lows = getBarField (getFunctionId ("LOW"));
    KernelCall call;
    call.x = { highs->values.data(), 0, arguments[0].number };
    call.a = { lows->values.data(), 0, arguments[1].number };
    call.b.number = arguments[2].number;
    return runKernel (*findKernel (id, Shape::NNN), call);
}

// SORT (X, A, B, D): elements A to B in place. SORTPOS (X, A, B, K): where the K-th smallest of them is.
Value Evaluator::callSort (int id, Arguments arguments)
{
    auto& variable = getArgumentVariable (arguments[0]);
    std::span<double> elements;
    int64_t lowest = 1;
    settle (variable.value);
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
    chargeWork (static_cast<double> (part.size()) * 16);
    if (findFunction (id)->name == "SORT")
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
    const auto figure = static_cast<OptionFigure> (id - getFunctionId ("OPTION"));
    const auto calculate = [&] (double days, double price, double strike, double volatility)
    {
        const double type = arguments[0].number, interest = arguments[4].number, dividend = arguments[6].number;
        return getOptionFigure (figure, { type, days, price, strike, interest, volatility, dividend });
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
    chargeWork (barCount * 100.0);
    auto result = makeSeries();
    for (auto i = static_cast<size_t> (first); i < static_cast<size_t> (barCount); ++i)
    {
        const auto get = [i] (const Value* value) { return value->series->values[i]; };
        result->values[i] = calculate (get (days), get (price), get (strike), get (volatility));
    }
    result->setSize (barCount, first);
    return result;
}
