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

constexpr double largestExponent = 10000;
constexpr double workPerSlowValue = 100;              // a value that takes as long as so many simple ones

// Whether a condition of a formula holds. Only numbers close to 0 are false.
bool isTrue (double condition) { return std::abs (condition) >= 0.0001; }

// The number itself, or the latest value of a series. 0 for an invalid series.
double getLatest (const Value& value)
{
    if (value.isNumber())
        return value.number;
    return value.isValidSeries() ? value.series->getLast() : 0;
}

// The first bar for which all these arguments have a value. A number is the same for all bars. Gives nothing if a series has no values at all.
std::optional<int> findFirstCommonBar (std::span<const Value* const> arguments)
{
    int firstBar = 0;
    for (const Value* argument : arguments)
    {
        if (argument->isNumber())
            continue;
        if (! argument->isValidSeries())
            return {};
        firstBar = std::max (firstBar, argument->series->firstValid);
    }
    return firstBar;
}

// The first bar that has a value; -1 if none has.
int findFirstValue (std::span<const double> valuesOfBars)
{
    const auto first = std::ranges::find_if (valuesOfBars, [] (double value) { return value != invalidValue; });
    return first == valuesOfBars.end() ? -1 : static_cast<int> (first - valuesOfBars.begin());
}

}

Value Evaluator::callBarData (int id, Arguments) { return getBarField (id); }
Value Evaluator::callNothing (int, Arguments) { return {}; }
Value Evaluator::callZero (int, Arguments) { return 0.0; }
Value Evaluator::callEmptyText (int, Arguments) { return std::string(); }

// The values of a function without arguments, such as OPEN, VOL or DATE, for all bars. They are read once for all formulas over these bars.
Evaluator::Series Evaluator::getBarField (int id)
{
    auto& series = barFields[id];
    if (series != nullptr)
        return series;
    series = makeSeries();
    fillBarData (id, period, *bars, series->values.data());
    series->firstValid = findFirstValue (getValuesOfBars (series));                  // money flows, such as SUPERIN, are missing for old bars
    return series;
}

// Functions without arguments that give one number for all bars.
Value Evaluator::callConstant (int id, Arguments)
{
    const auto function = findFunction (id)->name;
    if (function == "CAPITAL")
        return security.capital;
    if (function == "DATATYPE")
        return static_cast<double> (period);
    if (function == "DATACOUNT")
        return static_cast<double> (barCount);
    if (function == "VOLUNIT")                           // how many shares are a lot
        return 100.0;
    if (function == "DRAWNULL")                          // a point with this value isn't drawn
        return DBL_MAX;
    const MarketTime now (listener != nullptr ? listener->getTime() : std::time (nullptr));
    return static_cast<double> (function == "CURRENTDATE" ? now.getDate() : now.getTime());
}

// BARPOS counts the bars from 1. BARSTATUS is 1 at the first bar, 2 at the last and 0 between them. ISLASTBAR is 1 at the last bar and 0 before.
Value Evaluator::callPosition (int id, Arguments)
{
    auto series = makeConstant (0);
    const auto values = getValuesOfBars (series);
    const auto function = findFunction (id)->name;
    if (function == "BARPOS")
        std::iota (values.begin(), values.end(), 1.0);
    else if (barCount > 0)
    {
        values.front() = function == "BARSTATUS" ? 1 : 0;
        values.back() = function == "BARSTATUS" ? 2 : 1;
    }
    return series;
}

// PE and INDEXMPE: the price-earnings ratio of the security or its industry. The newest ratio belongs to the newest bar, however many there are.
Value Evaluator::callPriceEarnings (int id, Arguments)
{
    const std::span<const double> ratios (findFunction (id)->name == "PE" ? extra.pe : extra.industryPe);
    auto series = makeConstant (invalidValue);
    const auto values = getValuesOfBars (series);
    const size_t count = std::min (ratios.size(), values.size());
    std::ranges::copy (ratios.last (count), values.last (count).begin());
    series->firstValid = findFirstValue (values);
    return series;
}

// INDEXO to INDEXDEC: a field of the market's index, such as its opening price. These functions have the order in which getQuote numbers the fields.
Value Evaluator::callIndex (int id, Arguments) { return getQuote (security.indexCode, id - getFunctionId ("INDEXO")); }

// LBOUND (X): the first bar for which the series X has a value, counted from 1; 0 if it has none. UBOUND (X): the last bar.
Value Evaluator::callBound (int id, Arguments arguments)
{
    if (findFunction (id)->name == "UBOUND")
        return static_cast<double> (barCount);
    return arguments[0].isValidSeries() ? arguments[0].series->firstValid + 1.0 : 0.0;
}

// RAND (N): a random whole number from 1 to N, whose sign doesn't count.
Value Evaluator::callRandom (int, Arguments arguments)
{
    thread_local std::minstd_rand generator { std::random_device {}() };
    const int64_t largest = std::max<int64_t> (std::abs (toWholeNumber (std::round (arguments[0].number))), 1);
    return static_cast<double> (std::uniform_int_distribution<int64_t> (1, largest) (generator));
}

// SYSPARAM (N): a value of the chart, which only its owner knows.
Value Evaluator::callSystemValue (int, Arguments arguments)
{
    const auto type = std::clamp<int64_t> (toWholeNumber (std::round (arguments[0].number)), 1, 6);
    return listener != nullptr ? listener->getSystemValue (static_cast<int> (type)) : 0.0;
}

// COST (P): the price below which P percent of all shares were bought. WINNER (price): which part of all shares, 0 to 1, was bought below a price.
Value Evaluator::callCostOrWinner (int id, Arguments arguments)
{
    if (arguments[0].isInvalidSeries())
        return {};
    countTowardsWorkLimit (barCount * workPerSlowValue);
    if (shareDistribution == nullptr)
        shareDistribution = std::make_unique<Winner_Calc>();
    auto result = makeSeries();
    const auto question = findFunction (id)->name == "COST" ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;
    const int firstResult = shareDistribution->calculate (question, security.capital, *bars, toKernelInput (arguments[0]), result->values.data());
    setFirstBarWithValue (*result, firstResult);
    return result;
}

// Functions of two values. Two numbers give a number, which is computed here. With a series, a kernel computes a series.
Value Evaluator::callWithTwoValues (int id, Arguments arguments)
{
    static const auto functionsOfNumbers = indexByFunction<double (*) (double, double)> ({
        { "MOD", [] (double a, double b) { return std::trunc (b) == 0 ? 0.0 : std::fmod (std::trunc (a), std::trunc (b)); } },
        { "MAX", [] (double a, double b) { return std::max (a, b); } },
        { "MIN", [] (double a, double b) { return std::min (a, b); } },
        { "POW", [] (double a, double b) { return std::min (std::pow (a, std::min (b, largestExponent)), largestPower); } },
        { "DATEDIFF", getDaysBetween },
    });
    if (! arguments[0].isNumber() || ! arguments[1].isNumber())
        return callKernel (id, arguments);
    return functionsOfNumbers.at (id) (arguments[0].number, arguments[1].number);
}

// VALUEWHEN (condition, data): the data of the latest bar at which the condition held, and 0 before it held for the first time. If the condition
// already held before the data begin, the result begins with the data.
Value Evaluator::callValueWhen (int, Arguments arguments)
{
    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! arguments[0].isValidSeries() || ! arguments[1].isValidSeries())
        return {};

    const KernelInput condition = toKernelInput (arguments[0]), data = toKernelInput (arguments[1]);
    auto result = makeSeries();
    double* out = result->values.data();
    double latest = 0;
    bool heldBeforeData = false;
    for (int bar = condition.firstValid; bar < barCount; ++bar)
    {
        const bool holds = isTrue (condition.values[bar]);
        if (holds && bar >= data.firstValid)
            latest = data.values[bar];
        else if (holds)
            heldBeforeData = true;
        out[bar] = latest;
    }
    setFirstBarWithValue (*result, heldBeforeData ? data.firstValid : condition.firstValid);
    return result;
}

// The variable itself, on which a function as SORT works. The compiler passes its number as the bits of a floating-point constant.
Evaluator::Variable& Evaluator::getArgumentVariable (const Value& argument)
{
    const auto bits = std::bit_cast<uint32_t> (static_cast<float> (argument.number));
    return getVariable (static_cast<int> (bits & 0xffff));
}

// SETLBOUND (X, N): from now on the values of the series X begin at bar N, counted from 1. Bars from there on that had no value get 0.
// The result is N. If there is no bar N, X loses all its values, and the result is 0.
Value Evaluator::callSetLowerBound (int, Arguments arguments)
{
    auto& value = getArgumentVariable (arguments[0]).value;
    computeIfLazy (value);
    convertToSeries (value);
    if (value.series == nullptr)                         // a text, or nothing yet
        return 0.0;

    value.series = getWritable (value.series);
    auto& series = *value.series;
    const int64_t barNumber = toWholeNumber (arguments[1].number);
    const bool exists = barNumber >= 1 && barNumber <= barCount;
    if (! exists)
    {
        series.firstValid = -1;                          // no bar has a value
        return 0.0;
    }
    const int newFirst = static_cast<int> (barNumber) - 1;
    const int formerFirst = series.isValid() ? series.firstValid : barCount;
    if (newFirst < formerFirst)
        std::fill (series.values.begin() + newFirst, series.values.begin() + formerFirst, 0.0);
    series.firstValid = newFirst;
    return static_cast<double> (barNumber);
}

// IF (condition, yes, no): for each bar the value of yes or no. If one of them is a text, or all three are numbers, one choice is made for all bars.
Value Evaluator::callIf (int id, Arguments arguments)
{
    auto &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool choosesOnce = yes.isText() || no.isText() || std::ranges::all_of (arguments, &Value::isNumber);
    if (choosesOnce)
        return isTrue (getLatest (condition)) ? std::move (yes) : std::move (no);

    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! condition.isValidSeries())
        return {};

    // A series without values begins after the last bar. The loop that computes IF still reads it at each bar, and then drops what it has read. So it
    // needs some memory to read: that of the condition.
    const KernelInput seriesWithoutValues { .values = condition.series->values.data(), .firstValid = barCount };
    auto result = makeSeries();
    KernelCall call;
    call.barCount = barCount;
    call.argument1 = toKernelInput (condition);
    call.argument2 = yes.isValidSeries() ? toKernelInput (yes) : seriesWithoutValues;
    call.argument3 = no.isValidSeries() ? toKernelInput (no) : seriesWithoutValues;
    call.out = result->values.data();
    const int firstBarWithValue = findKernel (id, Shape::threeSeries)->compute (call);
    setFirstBarWithValue (*result, firstBarWithValue);
    return result;
}

// RANGE (X, A, B): 1 if X lies between A and B, else 0. BETWEEN (X, A, B): the same, but A may also be the larger one.
Value Evaluator::callBetween (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber))
        return callKernel (id, arguments);
    const double x = arguments[0].number, a = arguments[1].number, b = arguments[2].number;
    const bool mayBeReversed = findFunction (id)->name == "BETWEEN";
    return (a < x && x < b) || (mayBeReversed && b < x && x < a) ? 1.0 : 0.0;
}

// COLORRGB (red, green, blue) as one number, 0xRRGGBB.
Value Evaluator::callColour (int, Arguments arguments)
{
    int64_t colour = 0;
    for (const auto& argument : arguments)
        colour = colour * 0x100 + std::clamp<int64_t> (toWholeNumber (getLatest (argument)), 0, 0xff);
    return static_cast<double> (colour);
}

// Functions that look for the turns of a path, which are where it goes back by a threshold. ZIG (path, threshold) connects the turns by lines, and
// PEAK (path, threshold, M) finds the M-th peak back. The path is a series, or a number that stands for prices, such as 3 for closing prices.
Value Evaluator::callTurning (int id, Arguments arguments)
{
    if (arguments[0].isNumber())
        return findTurnsOfPrices (id, arguments);
    const bool findsOneTurn = arguments.size() == 3;                                 // as PEAK does
    if (findsOneTurn && toCount (arguments[1].number).value_or (0) < 1)              // over a series, the threshold must be at least 1
        return {};
    return callKernel (id, arguments);
}

// ZIG (path, threshold), PEAK (path, threshold, M) and their relatives for a path of prices: 0 open, 1 high, 2 low, 3 close. With 4, peaks are looked
// for among the highs, and troughs among the lows.
Value Evaluator::findTurnsOfPrices (int id, Arguments arguments)
{
    constexpr const char* pricesOfPaths[] { "OPEN", "HIGH", "LOW", "CLOSE", "LOW" };
    constexpr int lowsAndHighs = 4;
    const auto path = toCount (arguments[0].number);
    const double threshold = arguments[1].number;
    if (! path || *path > lowsAndHighs || ! (threshold > smallestNonZero) || barCount == 0)
        return {};

    // The series stay in barFields, so their values can be handed on.
    const auto getPrices = [this] (const char* function) { return getBarField (getFunctionId (function))->values.data(); };
    KernelCall call;
    call.argument1.values = getPrices (pricesOfPaths[*path]);
    call.argument2.number = threshold;
    if (*path == lowsAndHighs)
        call.argument4.values = getPrices ("HIGH");      // peaks are looked for here, if these are given
    const bool findsOneTurn = arguments.size() == 3;     // as PEAK does, while ZIG connects all of them
    if (! findsOneTurn)
        return runKernel (*findKernel (id, Shape::seriesAndNumber), call);
    call.argument3.number = arguments[2].number;
    return runKernel (*findKernel (id, Shape::seriesAndTwoNumbers), call);
}

// SAR (N, step, limit): the parabolic stop, a price that follows the trend. SARTURN: 1 where the trend turns up, -1 where it turns down, else 0.
Value Evaluator::callParabolic (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return {};
    const auto highs = getBarField (getFunctionId ("HIGH")), lows = getBarField (getFunctionId ("LOW"));
    const double n = arguments[0].number, step = arguments[1].number, limit = arguments[2].number;
    KernelCall call;                                     // the kernel takes the highs and lows together with the first two numbers
    call.argument1 = { .values = highs->values.data(), .number = n };
    call.argument2 = { .values = lows->values.data(), .number = step };
    call.argument3.number = limit;
    return runKernel (*findKernel (id, Shape::threeNumbers), call);
}

// What SORT (X, A, B, ...) and SORTPOS (X, A, B, ...) work on: the elements A to B of the array or series X, as far as they exist. Elements count
// from 1. Those of a series are its values, one for each bar.
Evaluator::Elements Evaluator::getElementsToSort (Arguments arguments)
{
    auto& variable = getArgumentVariable (arguments[0]);
    computeIfLazy (variable.value);
    std::span<double> allElements;
    int64_t firstExisting = 1;
    if (variable.isArray)
        allElements = variable.numbers;
    else if (variable.value.isValidSeries())
    {
        variable.value.series = getWritable (variable.value.series);
        allElements = getValuesOfBars (variable.value.series);
        firstExisting = variable.value.series->firstValid + 1;           // the bars before have no value
    }

    const auto first = std::max (toWholeNumber (arguments[1].number), firstExisting);
    const auto last = std::min (toWholeNumber (arguments[2].number), static_cast<int64_t> (allElements.size()));
    if (first > last)
        return {};
    const auto count = static_cast<size_t> (last - first + 1);
    constexpr double comparisonsPerElement = 16;
    countTowardsWorkLimit (static_cast<double> (count) * comparisonsPerElement);
    return { .values = allElements.subspan (static_cast<size_t> (first - 1), count), .firstNumber = static_cast<size_t> (first) };
}

// SORT (X, A, B, D): sorts the elements A to B of an array or series, downwards unless D is 0. Gives their number.
Value Evaluator::callSort (int, Arguments arguments)
{
    const auto elements = getElementsToSort (arguments).values;
    std::ranges::sort (elements, isLess);
    const bool isDownwards = toWholeNumber (arguments[3].number) != 0;
    if (isDownwards)
        std::ranges::reverse (elements);
    return static_cast<double> (elements.size());
}

// SORTPOS (X, A, B, K): which of the elements A to B of an array or series is the K-th smallest. Of equal elements, the first counts as smaller.
Value Evaluator::callSortPosition (int, Arguments arguments)
{
    const auto [elements, firstNumber] = getElementsToSort (arguments);
    const int64_t rank = toWholeNumber (arguments[3].number);
    if (rank < 1 || rank > static_cast<int64_t> (elements.size()))
        return 0.0;
    std::vector<size_t> indices (elements.size());
    std::iota (indices.begin(), indices.end(), 0);
    std::ranges::stable_sort (indices, isLess, [values = elements] (size_t i) { return values[i]; });
    return static_cast<double> (firstNumber + indices[static_cast<size_t> (rank - 1)]);
}

// OPTION (type, days, price, strike, interest, volatility, dividend): the theoretical price of an option. DELTA, GAMMA, THETA, VEGA and RHO: how it
// reacts to changes. IMV: the implied volatility. Type, interest and dividend are the same for all bars. The other arguments may be series.
Value Evaluator::callOption (int id, Arguments arguments)
{
    const auto figure = static_cast<OptionFigure> (id - getFunctionId ("OPTION"));           // the functions have the order of OptionFigure
    const double type = arguments[0].number, interest = arguments[4].number, dividend = arguments[6].number;
    const Value &days = arguments[1], &price = arguments[2], &strike = arguments[3], &volatility = arguments[5];
    const auto calculate = [&] (size_t bar)
    {
        const auto getAtBar = [bar] (const Value& value) { return value.isNumber() ? value.number : value.series->values[bar]; };
        return getOptionFigure (figure, { .type = type, .days = getAtBar (days), .price = getAtBar (price), .strike = getAtBar (strike),
                                          .interest = interest, .volatility = getAtBar (volatility), .dividend = dividend });
    };
    const std::array possibleSeries { &days, &price, &strike, &volatility };
    if (std::ranges::all_of (possibleSeries, &Value::isNumber))
        return calculate (0);                            // one number for all bars

    const auto firstBar = findFirstCommonBar (possibleSeries);
    if (! firstBar)
        return {};
    countTowardsWorkLimit (barCount * workPerSlowValue);
    auto result = makeSeries();
    for (auto bar = static_cast<size_t> (*firstBar); bar < bars->size(); ++bar)
        result->values[bar] = calculate (bar);
    setFirstBarWithValue (*result, *firstBar);
    return result;
}
