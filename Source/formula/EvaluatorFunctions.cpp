// The functions that need more than a kernel.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/MarketTime.h"
#include "formula/kernels/Options.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <random>

namespace {

constexpr double truthThreshold = 0.0001;
constexpr double largestExponent = 10000;
constexpr double costlyWork = 100;                    // a value that takes as long as so many simple ones

// The number itself, or the latest value of a series. 0 for an invalid series.
double getLatest (const Value& value)
{
    if (value.isNumber())
        return value.number;
    return value.isValidSeries() ? value.series->getLast() : 0;
}

// Where the rank-th smallest value stands, counted from 1. Of equal values the first counts as smaller. 0: there are fewer values.
int64_t findPlaceOfSmallest (std::span<const double> values, int64_t rank)
{
    if (rank < 1 || rank > static_cast<int64_t> (values.size()))
        return 0;
    std::vector<size_t> order (values.size());
    std::iota (order.begin(), order.end(), 0);
    std::ranges::stable_sort (order, isLess, [&] (size_t i) { return values[i]; });
    return static_cast<int64_t> (order[static_cast<size_t> (rank - 1)]) + 1;
}

}

Value Evaluator::callBarData (int id, Arguments) { return getBarField (id); }
Value Evaluator::callNothing (int, Arguments) { return {}; }
Value Evaluator::callZero (int, Arguments) { return 0.0; }
Value Evaluator::callEmptyText (int, Arguments) { return std::string(); }

// Functions without arguments that give one number, not a series.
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

// BARPOS counts the bars from 1. BARSTATUS is 1 at the first bar and 2 at the last, ISLASTBAR is 1 at the last, and both are 0 elsewhere.
Value Evaluator::callPosition (int id, Arguments)
{
    const auto name = findFunction (id)->name;
    auto series = makeConstant (0);
    if (barCount == 0)
        return series;
    auto& values = series->values;
    auto& lastValue = values[static_cast<size_t> (barCount) - 1];
    if (name == "BARPOS")
        std::iota (values.begin(), values.begin() + barCount, 1.0);
    if (name == "BARSTATUS")
        values[0] = 1;
    if (name != "BARPOS")
        lastValue = name == "BARSTATUS" ? 2 : 1;
    return series;
}

// A series from values that may be more or fewer than the bars: the newest value belongs to the newest bar.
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

// Prices of the market's index. INDEXO and those after it have the order of the fields.
Value Evaluator::callIndex (int id, Arguments) { return getQuote (security.indexCode, id - getFunctionId ("INDEXO")); }

// UBOUND and LBOUND: the numbers of the last and the first bar for which a series has a value. Bars count from 1; 0: there is none.
Value Evaluator::callBound (int id, Arguments arguments)
{
    if (findFunction (id)->name == "UBOUND")
        return static_cast<double> (barCount);
    return arguments[0].isValidSeries() ? arguments[0].series->firstValid + 1.0 : 0.0;
}

// RAND (N): a whole number from 1 to N.
Value Evaluator::callRandom (int, Arguments arguments)
{
    thread_local std::minstd_rand generator { std::random_device {}() };
    const int64_t limit = std::max<int64_t> (std::abs (toWholeNumber (std::round (arguments[0].number))), 1);
    return static_cast<double> (std::uniform_int_distribution<int64_t> (1, limit) (generator));
}

// SYSPARAM (N): a value of the chart, which only its owner knows.
Value Evaluator::callSystemValue (int, Arguments arguments)
{
    const auto type = std::clamp<int64_t> (toWholeNumber (std::round (arguments[0].number)), 1, 6);
    return listener != nullptr ? listener->getSystemValue (static_cast<int> (type)) : 0.0;
}

// COST (P): the price below which P percent of the shares were bought by those who hold them. WINNER (price): the part bought below a price.
Value Evaluator::callChips (int id, Arguments arguments)
{
    if (arguments[0].isSeries() && ! arguments[0].isValidSeries())
        return {};
    countTowardsWorkLimit (barCount * costlyWork);
    if (shareDistribution == nullptr)
        shareDistribution = std::make_unique<Winner_Calc>();
    auto result = makeSeries();
    const auto question = findFunction (id)->name == "COST" ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;
    result->setSize (barCount, shareDistribution->calculate (question, security.capital, *bars, toInput (arguments[0]), result->values.data()));
    return result;
}

// Functions of two values. Two numbers are computed here, series by a kernel.
Value Evaluator::callPair (int id, Arguments arguments)
{
    static const auto functions = indexByFunction<double (*) (double, double)> ({
        { "MOD", [] (double a, double b) { return std::trunc (b) == 0 ? 0.0 : std::fmod (std::trunc (a), std::trunc (b)); } },
        { "MAX", [] (double a, double b) { return std::max (a, b); } },
        { "MIN", [] (double a, double b) { return std::min (a, b); } },
        { "POW", [] (double a, double b) { return std::min (std::pow (a, std::min (b, largestExponent)), largestPower); } },
        { "DATEDIFF", getDaysBetween },
    });
    if (! arguments[0].isNumber() || ! arguments[1].isNumber())
        return callKernel (id, arguments);
    return functions.at (id) (arguments[0].number, arguments[1].number);
}

// VALUEWHEN (condition, data): the data of the latest bar at which the condition held.
Value Evaluator::callValueWhen (int, Arguments arguments)
{
    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! arguments[0].isValidSeries() || ! arguments[1].isValidSeries())
        return {};
    const auto &condition = *arguments[0].series, &data = *arguments[1].series;
    auto result = makeSeries();
    int firstValid = condition.firstValid;
    double latest = 0;
    for (int i = condition.firstValid; i < barCount; ++i)
    {
        const auto bar = static_cast<size_t> (i);
        const bool holds = std::abs (condition.values[bar]) >= truthThreshold;
        if (holds && i < data.firstValid)             // the result can only begin with the data
            firstValid = data.firstValid;
        else if (holds)
            latest = data.values[bar];
        result->values[bar] = latest;
    }
    result->setSize (barCount, firstValid);
    return result;
}

// The variable itself, on which a function as SORT works. The compiler passes its number as the bits of a floating-point constant.
Evaluator::Variable& Evaluator::getArgumentVariable (const Value& argument)
{
    const auto bits = std::bit_cast<uint32_t> (static_cast<float> (argument.number));
    return getVariable (static_cast<int> (bits & 0xffff));
}

// SETLBOUND (X, N): the series X begins at bar N, counted from 1. With 0 it has no value at all. Bars that had none before get 0.
Value Evaluator::callSetLowerBound (int, Arguments arguments)
{
    auto& value = getArgumentVariable (arguments[0]).value;
    computeIfPending (value);
    convertToSeries (value);
    if (! value.isSeries() || value.series == nullptr)
        return 0.0;

    const int64_t given = toWholeNumber (arguments[1].number);
    const int firstBar = given >= 1 && given <= barCount ? static_cast<int> (given) : 0;
    value.series = getWritable (value.series);
    auto& series = *value.series;
    const int formerFirst = series.firstValid < 0 ? barCount : series.firstValid;
    if (firstBar > 0)
        for (int i = firstBar - 1; i < formerFirst; ++i)
            series.values[static_cast<size_t> (i)] = 0;
    series.firstValid = firstBar - 1;
    return static_cast<double> (firstBar);
}

// IF (condition, yes, no): a series, if one of the three is a series, else one of the two numbers or texts.
Value Evaluator::callIf (int id, Arguments arguments)
{
    auto &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool isSingle = yes.isText() || no.isText() || (condition.isNumber() && yes.isNumber() && no.isNumber());
    if (isSingle)
        return std::abs (getLatest (condition)) >= truthThreshold ? std::move (yes) : std::move (no);
    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! condition.isValidSeries())
        return {};

    KernelCall call;
    call.argument1 = toInput (condition);
    const KernelInput neverValid { call.argument1.values, barCount, 0 };         // begins behind the last bar, so its values aren't read
    const auto getBranch = [&] (const Value& value) { return value.isValidSeries() ? toInput (value) : neverValid; };
    call.argument2 = getBranch (yes);
    call.argument3 = getBranch (no);
    call.barCount = barCount;
    auto result = makeSeries();
    call.out = result->values.data();
    result->setSize (barCount, findKernel (id, Shape::threeSeries)->kernel (call));
    return result;
}

// BETWEEN (X, A, B) and RANGE (X, A, B): 1 if X lies between A and B, else 0. For BETWEEN, A may be the larger one.
Value Evaluator::callBetween (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber))
        return callKernel (id, arguments);
    const double x = arguments[0].number, a = arguments[1].number, b = arguments[2].number;
    return (a < x && x < b) || (findFunction (id)->name == "BETWEEN" && b < x && x < a) ? 1.0 : 0.0;
}

// COLORRGB (red, green, blue) as one number, 0xRRGGBB.
Value Evaluator::callColour (int, Arguments arguments)
{
    int64_t colour = 0;
    for (const auto& argument : arguments)
        colour = colour * 256 | std::clamp<int64_t> (toWholeNumber (getLatest (argument)), 0, 255);
    return static_cast<double> (colour);
}

// ZIG (path, percent) and its relatives follow a path of prices from one turn to the next. PEAK (path, percent, M) and others look for the
// M-th turn back. The path is a series, or a number that chooses prices of the bars.
Value Evaluator::callTurning (int id, Arguments arguments)
{
    const bool findsOneTurn = arguments.size() > 2;
    const double percent = arguments[1].number;          // so much change counts as a turn
    if (! arguments[0].isNumber())
    {
        const bool isTooSmall = findsOneTurn && toCount (percent).value_or (0) < 1;
        return isTooSmall ? Value() : callKernel (id, arguments);
    }
    constexpr const char* paths[] { "OPEN", "HIGH", "LOW", "CLOSE", "LOW" };
    constexpr int lowsAndHighs = 4;                      // turns up at lows, and down at highs
    const auto path = toCount (arguments[0].number);
    if (! path || *path > lowsAndHighs || ! (percent > smallestNonZero) || barCount == 0)
        return {};

    const auto values = getBarField (getFunctionId (paths[*path]));
    const auto highs = *path == lowsAndHighs ? getBarField (getFunctionId ("HIGH")) : nullptr;
    KernelCall call;
    call.argument1.values = values->values.data();
    call.argument2.number = percent;
    call.argument3.number = findsOneTurn ? arguments[2].number : 0;
    call.argument4.values = highs != nullptr ? highs->values.data() : nullptr;
    return runKernel (*findKernel (id, findsOneTurn ? Shape::seriesAndTwoNumbers : Shape::seriesAndNumber), call);
}

// SAR (N, step, limit): the parabolic stop, a price that follows the trend ever closer until it's crossed. SARTURN tells where that is.
Value Evaluator::callParabolic (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return {};
    const auto highs = getBarField (getFunctionId ("HIGH")), lows = getBarField (getFunctionId ("LOW"));
    KernelCall call;                                     // the kernel takes three numbers, and finds highs and lows beside the first two
    call.argument1 = { .values = highs->values.data(), .number = arguments[0].number };
    call.argument2 = { .values = lows->values.data(), .number = arguments[1].number };
    call.argument3.number = arguments[2].number;
    return runKernel (*findKernel (id, Shape::threeNumbers), call);
}

// SORT (X, A, B, D) sorts the elements A to B of a variable, downwards unless D is 0, and gives their number. SORTPOS (X, A, B, K) changes
// nothing, and tells where the K-th smallest of them is. Elements count from 1; 0: there is none.
Value Evaluator::callSort (int id, Arguments arguments)
{
    auto& variable = getArgumentVariable (arguments[0]);
    std::span<double> elements;
    int64_t lowest = 1;
    computeIfPending (variable.value);
    if (variable.isArray)
        elements = variable.numbers;
    else if (variable.value.isValidSeries())
    {
        variable.value.series = getWritable (variable.value.series);
        elements = { variable.value.series->values.data(), static_cast<size_t> (barCount) };
        lowest = variable.value.series->firstValid + 1;
    }

    const auto first = std::max (toWholeNumber (arguments[1].number), lowest);
    const auto last = std::min (toWholeNumber (arguments[2].number), static_cast<int64_t> (elements.size()));
    if (first > last)
        return 0.0;
    const auto part = elements.subspan (static_cast<size_t> (first - 1), static_cast<size_t> (last - first + 1));
    countTowardsWorkLimit (static_cast<double> (part.size()) * 16); // each element is compared about so often
    if (findFunction (id)->name == "SORTPOS")
    {
        const int64_t place = findPlaceOfSmallest (part, toWholeNumber (arguments[3].number));
        return place == 0 ? 0.0 : static_cast<double> (first + place - 1);
    }

    std::ranges::sort (part, isLess);
    const bool isDownwards = toWholeNumber (arguments[3].number) != 0;
    if (isDownwards)
        std::ranges::reverse (part);
    return static_cast<double> (part.size());
}

// OPTION and DELTA to IMV: the theoretical price of an option, and how it reacts. Type, interest and dividend are the same for all bars.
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
        convertToSeries (*value);
        if (! value->isValidSeries())
            return {};
        first = std::max (first, value->series->firstValid);
    }
    countTowardsWorkLimit (barCount * costlyWork);
    auto result = makeSeries();
    for (auto i = static_cast<size_t> (first); i < static_cast<size_t> (barCount); ++i)
    {
        const auto get = [i] (const Value* value) { return value->series->values[i]; };
        result->values[i] = calculate (get (days), get (price), get (strike), get (volatility));
    }
    result->setSize (barCount, first);
    return result;
}
