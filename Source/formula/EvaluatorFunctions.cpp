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

// Whether a condition holds at any bar from `begin` to the one before `end`.
bool holdsAtAnyBar (const KernelInput& condition, int begin, int end)
{
    for (int bar = begin; bar < end; ++bar)
        if (isConditionTrue (condition.values[bar]))
            return true;
    return false;
}

// VALUEWHEN (condition, data) gives each bar the data of the latest bar that met the condition, or 0 if none has yet.
// This finds the first bar with a result.
int findStartOfValueWhen (const KernelInput& condition, const KernelInput& data)
{
    // The data may begin later than the condition. If no bar meets the condition before the data begins, the results up
    // to there are 0, for which no data is needed. Otherwise, the results begin with the data.
    const bool needsMissingData = holdsAtAnyBar (condition, condition.firstValid, data.firstValid);
    return needsMissingData ? data.firstValid : condition.firstValid;
}

// The arguments of OPTION (type, days, price, strike, interest, volatility, dividend) that may be series.
std::array<const Value*, 4> getTermsThatMayBeSeries (std::span<Value> terms) { return { &terms[1], &terms[2], &terms[3], &terms[5] }; }

// Whether a function accepts its smallest turn: PEAK (CLOSE, 5, 1), for example, ignores turns of less than 5%, and
// PEAKA (CLOSE, 5, 1) those of less than 5 yuan. Only zigzag lines, which have two arguments, accept less than 1. (0.9 still counts as 1.)
bool isSmallestTurnAccepted (std::span<const Value> arguments)
{
    const bool isZigzag = arguments.size() == 2;
    return isZigzag || toCount (arguments[1].number).value_or (0) >= 1;
}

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

// The values of a function without arguments, such as OPEN or DATE, for all bars of a chart. They are only read once.
Evaluator::Series Evaluator::getBarField (int id)
{
    Series& keptSeries = barFields[id];
    if (keptSeries == nullptr)
        keptSeries = makeBarField (id);
    return keptSeries;
}

// Reads the values of a function without arguments, such as OPEN or DATE, from all bars of a chart.
Evaluator::Series Evaluator::makeBarField (int id)
{
    auto series = makeSeries();
    fillBarData (id, period, *bars, series->values.data());

    // Money flows, such as SUPERIN, are missing for old bars, and TR for the first bar.
    series->firstValid = findFirstValue (getValuesOfBars (series));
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

// Computes two functions of formulas that estimate, for each bar of a chart, at which prices all shares were bought.
// COST (percent) gives the price below which so many percent of them were bought.
// WINNER (price) gives the part that was bought below this price, from 0 to 1.
Value Evaluator::callCostOrWinner (int id, Arguments arguments)
{
    if (arguments[0].isInvalidSeries())
        return Value::makeInvalidSeries();

    // Ends the formula's run if it computes too much. These values are slow, so each counts as many simple ones.
    countTowardsWorkLimit (barCount * workPerSlowValue);

    // `id` is the function's number in the list of all functions, which also has its name.
    const bool isCost = findFunction (id)->name == "COST";
    const auto question = isCost ? Winner_Calc::Question::cost : Winner_Calc::Question::winner;

    // The percentage or price can be one number for all bars, or a series with a number for each bar.
    const KernelInput percentOrPrice = toKernelInput (arguments[0]);

    // calculate() writes the results into the new series, and returns the first bar that has one.
    const double shareCount = security.capital;
    auto result = makeSeries();
    const int firstBar = Winner_Calc().calculate (question, shareCount, *bars, percentOrPrice, result->values.data());
    setFirstBarWithValue (*result, firstBar);
    return result;
}

// Computes a function of two values, such as MAX (A, B).
Value Evaluator::callWithTwoValues (int id, Arguments arguments)
{
    const auto &a = arguments[0], &b = arguments[1];
    return a.isNumber() && b.isNumber() ? Value (functionsOfTwoNumbers.at (id) (a.number, b.number)) : computeForAllBars (id, arguments);
}

// Computes VALUEWHEN (condition, data), a function of formulas.
// It gives each bar of a chart the data of the latest bar that met the condition, or 0 before the first such bar.
Value Evaluator::callValueWhen (int, Arguments arguments)
{
    // A number becomes a series that has this number at each bar.
    for (auto& argument : arguments)
        convertToSeries (argument);
    if (! arguments[0].isValidSeries() || ! arguments[1].isValidSeries())
        return Value::makeInvalidSeries();

    // The condition or the data may be missing for the first bars. Then these may have no result.
    const KernelInput condition = toKernelInput (arguments[0]), data = toKernelInput (arguments[1]);
    const int firstBar = findStartOfValueWhen (condition, data);

    auto result = makeSeries();
    double latestData = 0;
    for (int bar = firstBar; bar < barCount; ++bar)
    {
        if (isConditionTrue (condition.values[bar]))
            latestData = data.values[bar];
        result->values[static_cast<size_t> (bar)] = latestData;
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

// Computes IF (condition, yes, no) for each bar: the value of `yes` where the condition holds, else that of `no`.
Value Evaluator::chooseForEachBar (int id, Arguments arguments)
{
    // A number becomes a series that has this number at each bar.
    for (auto& argument : arguments)
        convertToSeries (argument);

    // Without values of the condition, there is no result.
    if (! arguments[0].isValidSeries())
        return Value::makeInvalidSeries();

    // `yes` or `no` may lack values, as the condition may never choose that side. The loop over the bars reads both
    // sides all the same, so getSideOfIf() gives the loop the condition's values to read instead.
    const KernelInput condition = toKernelInput (arguments[0]);
    const KernelInput yes = getSideOfIf (arguments[1], condition), no = getSideOfIf (arguments[2], condition);
    return computeSeries (*findKernel (id, Shape::threeSeries), { .argument1 = condition, .argument2 = yes, .argument3 = no });
}

// Prepares `yes` or `no` of IF (condition, yes, no) for the loop that chooses between them at each bar.
KernelInput Evaluator::getSideOfIf (const Value& side, const KernelInput& condition) const
{
    if (side.isValidSeries())
        return toKernelInput (side);

    // The loop reads both sides even where it needs only one, so a side without values must have something to read.
    const int noBar = barCount;
    return { .values = condition.values, .firstValid = noBar };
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

// Computes functions that find where prices turn. ZIG (CLOSE, 5), for example, draws a line from each turn to the next.
// The second argument is the smallest turn that counts, here 5%.
Value Evaluator::callTurning (int id, Arguments arguments)
{
    // A number stands for prices: ZIG (3, 5) means ZIG (CLOSE, 5).
    if (arguments[0].isNumber())
        return findTurnsOfChosenPrices (id, arguments);

    // Most of these functions need a smallest turn: PEAK (CLOSE, 0, 1), for example, has no result.
    if (! isSmallestTurnAccepted (arguments))
        return Value::makeInvalidSeries();
    return computeForAllBars (id, arguments);
}

// Computes functions of formulas that find where prices turn, such as ZIG (3, 5). Turns of less than 5% don't count.
// The first argument is a number that chooses the prices, here 3 for CLOSE.
Value Evaluator::findTurnsOfChosenPrices (int id, Arguments arguments)
{
    // The kernel is the code that computes the function for all bars of the chart.
    const auto* kernel = findKernelFor (id, arguments);
    const double smallestTurn = arguments[1].number;
    if (kernel == nullptr || ! isPositive (smallestTurn) || barCount == 0)
        return Value::makeInvalidSeries();

    // Each bar, such as a day, has a first price (OPEN), a highest, a lowest and a last one (CLOSE). Usually, one of
    // them is used for all turns, and `highestPrices` stays null. Only the number 4 chooses two prices: turns downwards
    // start from the highest prices, and turns upwards from the lowest.
    const double *prices = nullptr, *highestPrices = nullptr;
    switch (toCount (arguments[0].number).value_or (-1))
    {
        case 0:  prices = getPrices ("OPEN"); break;
        case 1:  prices = getPrices ("HIGH"); break;
        case 2:  prices = getPrices ("LOW"); break;
        case 3:  prices = getPrices ("CLOSE"); break;
        case 4:  prices = getPrices ("LOW"); highestPrices = getPrices ("HIGH"); break;
        default: return Value::makeInvalidSeries();
    }

    // In the call of the kernel, the prices replace the number that chose them.
    KernelCall call = makeKernelCall (arguments);
    call.argument1 = { .values = prices };

    // These functions have at most three arguments. So the kernel takes the highest prices as a fourth one. If they are
    // null, it uses argument1 for all turns.
    call.argument4 = { .values = highestPrices };
    return runKernel (*kernel, call);
}

// Computes SAR (length, step, limit), a function of formulas, for each bar of a chart: a price that comes closer and
// closer to the market price. When they touch, it changes to the other side of the market price.
// SARTURN, which is computed here, too, tells at which bars it changes.
Value Evaluator::callParabolic (int id, Arguments arguments)
{
    // It takes two bars to see whether prices rise or fall.
    if (! std::ranges::all_of (arguments, &Value::isNumber) || barCount < 2)
        return Value::makeInvalidSeries();

    // The kernel is the code that computes the function. Each of its inputs can hold both prices and a number. This
    // kernel expects the length with the highest price of each bar, the step with the lowest prices, and the limit
    // alone.
    const KernelInput highsAndLength { .values = getPrices ("HIGH"), .number = arguments[0].number };
    const KernelInput lowsAndStep { .values = getPrices ("LOW"), .number = arguments[1].number };
    const KernelInput limit { .number = arguments[2].number };
    const auto* kernel = findKernel (id, Shape::threeNumbers);
    return runKernel (*kernel, { .argument1 = highsAndLength, .argument2 = lowsAndStep, .argument3 = limit });
}

// SORT (X, 2, 5, ...) in a formula sorts the elements 2 to 5 of the variable X. This gives these elements, as far as
// they exist. The first element of X has the number 1.
Evaluator::Elements Evaluator::getElementsToSort (Arguments arguments)
{
    // The first argument stands for the variable itself, not for its value, as SORT changes it.
    const auto all = getAllElements (getArgumentVariable (arguments[0]));

    // X may lack its first elements, if it has a value for each bar of a chart: an average over 10 days only begins on
    // the tenth day. Then all.firstNumber is 10.
    const int64_t lastNumber = all.firstNumber + std::ssize (all.values) - 1;
    const int64_t firstToSort = std::max (toWholeNumber (arguments[1].number), all.firstNumber);
    const int64_t lastToSort = std::min (toWholeNumber (arguments[2].number), lastNumber);
    if (firstToSort > lastToSort)
        return {};

    const auto skippedCount = static_cast<size_t> (firstToSort - all.firstNumber);
    const auto count = static_cast<size_t> (lastToSort - firstToSort + 1);
    return { .values = all.values.subspan (skippedCount, count), .firstNumber = firstToSort };
}

// Gives the elements of a formula's variable, which the caller may change, for example to sort them.
// The variable holds an array, or a series with a value for each bar of a chart.
Evaluator::Elements Evaluator::getAllElements (Variable& variable)
{
    if (variable.isArray)
        return { .values = variable.numbers };

    // The values of a series may have been left for later. Now they are needed.
    finishComputing (variable.value);
    if (! variable.value.isValidSeries())
        return {};

    // Other variables may share the series. They must not change, so this variable gets a copy then.
    makeOwnSeries (variable.value);

    // Leave out the bars before the first value. Formulas count bars from 1, not from 0.
    const int firstBar = variable.value.series->firstValid;
    const auto values = getValuesOfBars (variable.value.series).subspan (static_cast<size_t> (firstBar));
    return { .values = values, .firstNumber = firstBar + 1 };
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
