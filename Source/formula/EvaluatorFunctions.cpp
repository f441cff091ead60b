// The functions that need more than a kernel.
#include "formula/Evaluator.h"
#include "formula/FunctionTable.h"
#include "formula/kernels/Chips.h"
#include "formula/kernels/MarketTime.h"
#include "formula/kernels/Options.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <random>

namespace {

constexpr double largestExponent = 10000;
constexpr double workPerSlowValue = 100;              // a value that takes as long as so many simple ones
constexpr double workPerSortedValue = 16;

const auto functionsOfTwoNumbers = indexByFunction<double (*) (double, double)> ({
    { "MOD", [] (double a, double b) { return std::trunc (b) == 0 ? 0.0 : std::fmod (std::trunc (a), std::trunc (b)); } },
    { "MAX", [] (double a, double b) { return std::max (a, b); } }, { "MIN", [] (double a, double b) { return std::min (a, b); } },
    { "POW", [] (double a, double b) { return std::min (std::pow (a, std::min (b, largestExponent)), largestPower); } },
    { "DATEDIFF", getDaysBetween },
});

const auto optionFigures = indexByFunction<OptionFigure> ({
    { "OPTION", OptionFigure::price }, { "DELTA", OptionFigure::delta }, { "GAMMA", OptionFigure::gamma }, { "THETA", OptionFigure::theta },
    { "VEGA", OptionFigure::vega }, { "RHO", OptionFigure::rho }, { "IMV", OptionFigure::impliedVolatility },
});

// The number itself, or the latest value of a series. 0 for an invalid series.
double getLatest (const Value& value)
{
    if (value.isNumber())
        return value.number;
    return value.isValidSeries() ? value.series->getLast() : 0;
}

// The first bar for which all these arguments have a value. Gives nothing if there is no such bar.
std::optional<int> findFirstCommonBar (std::span<const Value* const> arguments)
{
    int firstBar = 0;
    for (const Value* argument : arguments)
    {
        if (! argument->isNumber() && ! argument->isValidSeries())
            return {};
        if (argument->isSeries())
            firstBar = std::max (firstBar, argument->series->firstValid);
    }
    return firstBar;
}

// The terms of an option at one bar, from the arguments of OPTION (type, days, price, strike, interest, volatility, dividend).
OptionTerms getOptionTerms (std::span<const Value> arguments, size_t bar)
{
    const auto getAtBar = [bar] (const Value& value) { return value.isNumber() ? value.number : value.series->values[bar]; };
    return { .type = arguments[0].number, .days = getAtBar (arguments[1]), .price = getAtBar (arguments[2]), .strike = getAtBar (arguments[3]),
             .interest = arguments[4].number, .volatility = getAtBar (arguments[5]), .dividend = arguments[6].number };
}

// The first bar for which VALUEWHEN (condition, data) has a result. Until the condition is first met, the result is 0, even if data is missing.
int findStartOfValueWhen (const KernelInput& condition, const KernelInput& data)
{
    for (int bar = condition.firstValid; bar < data.firstValid; ++bar)
        if (isConditionTrue (condition.values[bar]))
            return data.firstValid;                      // the condition is met, but there is no data yet
    return condition.firstValid;                         // When the condition is first met, there is data already. Before that, the result is 0.
}

// The arguments of OPTION (type, days, price, strike, interest, volatility, dividend) that may be series.
std::array<const Value*, 4> getTermsThatMayBeSeries (std::span<Value> terms) { return { &terms[1], &terms[2], &terms[3], &terms[5] }; }

// The first bar that has a value; -1 if none has.
int findFirstValue (std::span<const double> valuesOfBars)
{
    const auto first = std::ranges::find_if (valuesOfBars, [] (double value) { return value != invalidValue; });
    return first == valuesOfBars.end() ? -1 : static_cast<int> (first - valuesOfBars.begin());
}

}

Value Evaluator::callBarData (int id, Arguments) { return getBarField (id); }
Value Evaluator::callNothing (int, Arguments) { return Value::makeInvalidSeries(); }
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

// The prices of all bars: OPEN, HIGH, LOW or CLOSE.
const double* Evaluator::getPrices (const char* function) { return getBarField (getFunctionId (function))->values.data(); }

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
    const MarketTime now (dataSource != nullptr ? dataSource->getTime() : std::time (nullptr));
    if (function == "CURRENTDATE")
        return static_cast<double> (now.getDate());
    return static_cast<double> (now.getTime());          // CURRENTTIME
}

// BARPOS: the number of each bar, counted from 1.
Value Evaluator::callBarNumber (int, Arguments)
{
    auto series = makeConstant (0);
    std::iota (series->values.begin(), series->values.begin() + barCount, 1.0);
    return series;
}

// BARSTATUS: 1 for the first bar, 2 for the last one, and 0 for all others.
Value Evaluator::callBarStatus (int, Arguments)
{
    auto series = makeConstant (0);
    if (barCount > 0)
    {
        getValuesOfBars (series).front() = 1;
        getValuesOfBars (series).back() = 2;
    }
    return series;
}

// ISLASTBAR: 1 for the last bar, and 0 for all others.
Value Evaluator::callIsLastBar (int, Arguments)
{
    auto series = makeConstant (0);
    if (barCount > 0)
        getValuesOfBars (series).back() = 1;
    return series;
}

// The price-earnings ratios of a security (PE) or of its industry (INDEXMPE). The latest one belongs to the last bar.
Value Evaluator::callPriceEarnings (int id, Arguments)
{
    const std::span<const double> ratios (findFunction (id)->name == "PE" ? extra.pe : extra.industryPe);
    auto series = makeConstant (invalidValue);
    const std::span<double> valuesOfBars = getValuesOfBars (series);
    const auto latestRatios = ratios.last (std::min (ratios.size(), valuesOfBars.size()));
    std::ranges::copy_backward (latestRatios, valuesOfBars.end());
    series->firstValid = findFirstValue (valuesOfBars);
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

// RAND (N): a random whole number from 1 to N. If N is negative, its minus sign is ignored.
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
    return dataSource != nullptr ? dataSource->getSystemValue (static_cast<int> (type)) : 0.0;
}

// COST (percent) estimates the price below which so many percent of all shares were bought. WINNER (price) estimates which part was bought below it.
Value Evaluator::callCostOrWinner (int id, Arguments arguments)
{
    if (arguments[0].isInvalidSeries())
        return Value::makeInvalidSeries();
    countTowardsWorkLimit (barCount * workPerSlowValue);
    const auto question = findFunction (id)->name == "COST" ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;
    const double shareCount = security.capital;
    auto result = makeSeries();
    const int firstBar = Winner_Calc().calculate (question, shareCount, *bars, toKernelInput (arguments[0]), result->values.data());
    setFirstBarWithValue (*result, firstBar);
    return result;
}

// Computes a function of two values, such as MAX (A, B).
Value Evaluator::callWithTwoValues (int id, Arguments arguments)
{
    const auto &a = arguments[0], &b = arguments[1];
    return a.isNumber() && b.isNumber() ? Value (functionsOfTwoNumbers.at (id) (a.number, b.number)) : computeForAllBars (id, arguments);
}

// VALUEWHEN (condition, data): gives each bar the data of the latest bar that met the condition, or 0 before the first such bar.
Value Evaluator::callValueWhen (int, Arguments arguments)
{
    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! arguments[0].isValidSeries() || ! arguments[1].isValidSeries())
        return Value::makeInvalidSeries();
    const KernelInput condition = toKernelInput (arguments[0]), data = toKernelInput (arguments[1]);
    const int firstBar = findStartOfValueWhen (condition, data);
    auto result = makeSeries();
    double latest = 0;
    for (int bar = firstBar; bar < barCount; ++bar)
    {
        if (isConditionTrue (condition.values[bar]))
            latest = data.values[bar];
        result->values[static_cast<size_t> (bar)] = latest;
    }
    setFirstBarWithValue (*result, firstBar);
    return result;
}

// The variable itself, on which a function as SORT works. The compiler passes its number as the bits of a floating-point constant.
Evaluator::Variable& Evaluator::getArgumentVariable (const Value& argument)
{
    const auto bits = std::bit_cast<uint32_t> (static_cast<float> (argument.number));
    return getVariable (static_cast<int> (bits & 0xffff));
}

// SETLBOUND (X, N): lets the series X start at bar N, counted from 1. Bars that are new in X get the value 0. If there is no bar N, X becomes empty.
Value Evaluator::callSetLowerBound (int, Arguments arguments)
{
    Value& value = getArgumentVariable (arguments[0]).value;
    makeOwnSeries (value);
    if (value.series == nullptr)
        return 0.0;
    const int64_t barNumber = toWholeNumber (arguments[1].number);
    if (barNumber < 1 || barNumber > barCount)
    {
        value.series->firstValid = noValidBar;
        return 0.0;
    }
    setStartAndAddZeros (value.series, static_cast<int> (barNumber) - 1);
    return static_cast<double> (barNumber);
}

// Gives a variable a series of its own, which can be changed without changing other variables.
void Evaluator::makeOwnSeries (Value& value)
{
    finishComputing (value);
    convertToSeries (value);
    if (value.series != nullptr)                         // null for texts, and for data that is missing
        value.series = copyIfShared (value.series);
}

// IF (condition, yes, no): chooses for each bar. A text can only be chosen for all bars at once: the condition at the last bar decides.
Value Evaluator::callIf (int id, Arguments arguments)
{
    auto &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    const bool isSameForAllBars = yes.isText() || no.isText() || std::ranges::all_of (arguments, &Value::isNumber);
    if (isSameForAllBars)
        return isConditionTrue (getLatest (condition)) ? std::move (yes) : std::move (no);
    return chooseForEachBar (id, arguments);
}

// Chooses between two series for each bar, as IF (condition, yes, no). `yes` and `no` may be series without values.
Value Evaluator::chooseForEachBar (int id, Arguments arguments)
{
    for (auto& argument : arguments)
        convertToSeries (argument);
    const auto &condition = arguments[0], &yes = arguments[1], &no = arguments[2];
    if (! condition.isValidSeries())
        return Value::makeInvalidSeries();
    const KernelInput conditionInput = toKernelInput (condition);
    // Stands for a series without values: its first valid bar would lie behind the last one. The kernel needs some numbers to read, but uses none.
    const KernelInput missingSeries { .values = conditionInput.values, .firstValid = barCount };
    const auto getInput = [&] (const Value& series) { return series.isValidSeries() ? toKernelInput (series) : missingSeries; };
    return computeSeries (*findKernel (id, Shape::threeSeries),
                          { .argument1 = conditionInput, .argument2 = getInput (yes), .argument3 = getInput (no) });
}

// RANGE (X, A, B): 1 if X lies between A and B, else 0. BETWEEN (X, A, B): the same, but A may also be the larger one.
Value Evaluator::callBetween (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber))
        return computeForAllBars (id, arguments);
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

// Finds where prices turn, as in ZIG (CLOSE, 5). The first argument may also be a number that stands for prices: ZIG (3, 5) means the same.
Value Evaluator::callTurning (int id, Arguments arguments)
{
    if (arguments[0].isNumber())
        return findTurnsOfChosenPrices (id, arguments);
    const int smallestTurn = toCount (arguments[1].number).value_or (0);
    const bool isZigzag = arguments.size() == 2;         // all others have three, as PEAK (CLOSE, 5, 1)
    if (! isZigzag && smallestTurn < 1)                  // Only zigzag lines may have turns of less than 1%.
        return Value::makeInvalidSeries();
    return computeForAllBars (id, arguments);
}

// Finds where prices turn. The first argument chooses the prices: 0 OPEN, 1 HIGH, 2 LOW, 3 CLOSE, 4 LOW and HIGH together.
Value Evaluator::findTurnsOfChosenPrices (int id, Arguments arguments)
{
    const auto* kernel = findKernelFor (id, arguments);
    const double smallestTurn = arguments[1].number;
    if (kernel == nullptr || ! isPositive (smallestTurn) || barCount == 0)
        return Value::makeInvalidSeries();
    const double *prices = nullptr, *secondPrices = nullptr;
    switch (toCount (arguments[0].number).value_or (-1))
    {
        case 0:  prices = getPrices ("OPEN"); break;
        case 1:  prices = getPrices ("HIGH"); break;
        case 2:  prices = getPrices ("LOW"); break;
        case 3:  prices = getPrices ("CLOSE"); break;
        case 4:  prices = getPrices ("LOW"); secondPrices = getPrices ("HIGH"); break;
        default: return Value::makeInvalidSeries();
    }
    KernelCall call = makeKernelCall (arguments);        // argument1 is the formula's first argument, argument2 its second, and so on
    call.argument1 = { .values = prices };               // instead of the number that chose them
    call.argument4 = { .values = secondPrices };         // unused until here, as formulas give at most three arguments
    return runKernel (*kernel, call);
}

// SAR (length, step, limit): a price that follows the trend, or with SARTURN the bars at which the trend turns. A trend takes at least two bars.
Value Evaluator::callParabolic (int id, Arguments arguments)
{
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return Value::makeInvalidSeries();
    // A kernel has only four inputs, but each can hold a series and a number. So the highs come with the length, and the lows with the step.
    const KernelInput highsAndLength { .values = getPrices ("HIGH"), .number = arguments[0].number };
    const KernelInput lowsAndStep { .values = getPrices ("LOW"), .number = arguments[1].number }, limit { .number = arguments[2].number };
    return runKernel (*findKernel (id, Shape::threeNumbers), { .argument1 = highsAndLength, .argument2 = lowsAndStep, .argument3 = limit });
}

// The elements that SORT (X, first, last, ...) sorts, as far as they exist.
Evaluator::Elements Evaluator::getElementsToSort (Arguments arguments)
{
    const auto all = getAllElements (getArgumentVariable (arguments[0]));
    const int64_t lastNumber = all.firstNumber + std::ssize (all.values) - 1;
    const int64_t first = std::max (toWholeNumber (arguments[1].number), all.firstNumber);
    const int64_t last = std::min (toWholeNumber (arguments[2].number), lastNumber);
    if (first > last)
        return {};
    const auto skippedCount = static_cast<size_t> (first - all.firstNumber), count = static_cast<size_t> (last - first + 1);
    return { .values = all.values.subspan (skippedCount, count), .firstNumber = first };
}

// The elements of an array, or the values of a series without the bars before its first value. The caller may change them.
Evaluator::Elements Evaluator::getAllElements (Variable& variable)
{
    if (variable.isArray)
        return { .values = variable.numbers };
    finishComputing (variable.value);
    if (! variable.value.isValidSeries())
        return {};
    makeOwnSeries (variable.value);
    const int firstBar = variable.value.series->firstValid;
    const auto values = getValuesOfBars (variable.value.series).subspan (static_cast<size_t> (firstBar));
    return { .values = values, .firstNumber = firstBar + 1 };        // formulas count bars from 1
}

// SORT (X, A, B, D): sorts the elements A to B of an array or series, downwards unless D is 0. Gives their number.
Value Evaluator::callSort (int, Arguments arguments)
{
    const std::span<double> elements = getElementsToSort (arguments).values;
    countTowardsWorkLimit (static_cast<double> (elements.size()) * workPerSortedValue);
    std::ranges::sort (elements, isLess);
    const bool isDownwards = toWholeNumber (arguments[3].number) != 0;
    if (isDownwards)
        std::ranges::reverse (elements);
    return static_cast<double> (elements.size());
}

// SORTPOS (X, first, last, K): finds the K-th smallest element, and gives its number.
Value Evaluator::callSortPosition (int, Arguments arguments)
{
    const auto elements = getElementsToSort (arguments);
    countTowardsWorkLimit (static_cast<double> (elements.values.size()) * workPerSortedValue);
    const int64_t k = toWholeNumber (arguments[3].number);
    if (k < 1 || k > std::ssize (elements.values))
        return 0.0;
    struct Element { double value; int64_t number; };
    std::vector<Element> smallestFirst;
    int64_t number = elements.firstNumber;
    for (const double value : elements.values)
        smallestFirst.push_back ({ value, number++ });
    std::ranges::stable_sort (smallestFirst, isLess, &Element::value);
    return static_cast<double> (smallestFirst[static_cast<size_t> (k - 1)].number);
}

// Computes the theoretical price of an option, or another figure such as its delta.
Value Evaluator::callOption (int id, Arguments arguments)
{
    const bool isSameForAllBars = std::ranges::all_of (getTermsThatMayBeSeries (arguments), &Value::isNumber);
    if (! isSameForAllBars)
        return computeOptionForAllBars (id, arguments);
    constexpr size_t anyBar = 0;
    return getOptionFigure (optionFigures.at (id), getOptionTerms (arguments, anyBar));
}

// Computes the theoretical price of an option for each bar, or another figure such as its delta.
Value Evaluator::computeOptionForAllBars (int id, Arguments arguments)
{
    const auto firstBar = findFirstCommonBar (getTermsThatMayBeSeries (arguments));
    if (! firstBar)
        return Value::makeInvalidSeries();
    countTowardsWorkLimit (barCount * workPerSlowValue);
    const auto figure = optionFigures.at (id);
    auto result = makeSeries();
    for (auto bar = static_cast<size_t> (*firstBar); bar < bars->size(); ++bar)
        result->values[bar] = getOptionFigure (figure, getOptionTerms (arguments, bar));
    setFirstBarWithValue (*result, *firstBar);
    return result;
}
