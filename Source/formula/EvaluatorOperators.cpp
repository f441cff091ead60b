#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>

namespace {

// Computes a value for each bar of a chart, such as a day, from `firstBar` on.
template <typename GetValue> void fill (double* out, int firstBar, int barCount, GetValue getValue)
{
    // Tells the compiler that no value depends on another, so that it may compute several at once.
    VECTORISE_LOOP
    for (int bar = firstBar; bar < barCount; ++bar)
        out[bar] = getValue (bar);
}

// A text without the places where the unwanted one stands in it.
std::string removeAll (const std::string& text, const std::string& unwanted)
{
    if (unwanted.empty())
        return text;
    std::string rest;
    size_t start = 0;
    for (size_t found = text.find (unwanted); found != std::string::npos; found = text.find (unwanted, start))
    {
        rest.append (text, start, found - start);
        start = found + unwanted.size();
    }
    return rest.append (text, start);
}

bool isNumberOrSeries (const Value& value) { return value.isNumber() || value.isSeries(); }

}

// Applies an operator of a formula, such as +, to two series, which have a value for each bar of a chart.
// One side may also be a number, which counts for all bars: then its series is null.
WITH_AVX2_VERSION void applyElements (int operation, const double* leftSeries, double leftNumber, const double* rightSeries, double rightNumber,
                                      double* out, int firstBar, int barCount)
{
    // `compute` is the function of the operator, such as a + b. Each case has a loop of its own, which is faster
    // than to ask at each bar which side is a number.
    withOperator (operation, [=] (auto compute)
    {
        if (rightSeries == nullptr)
            fill (out, firstBar, barCount, [=] (int bar) { return compute (leftSeries[bar], rightNumber); });
        else if (leftSeries == nullptr)
            fill (out, firstBar, barCount, [=] (int bar) { return compute (leftNumber, rightSeries[bar]); });
        else
            fill (out, firstBar, barCount, [=] (int bar) { return compute (leftSeries[bar], rightSeries[bar]); });
    });
}

// Applies an operator of a formula, such as +, to two values.
// Each is a number, a text, or a series with a value for each bar of a chart.
Value Evaluator::applyOperator (int operation, Value& left, Value& right)
{
    // `compute` is the function of the operator, such as a + b.
    if (left.isNumber() && right.isNumber())
        return withOperator (operation, [&] (auto compute) { return compute (left.number, right.number); });
    if (left.isText() && right.isText())
        return combineTexts (operation, left, right);

    // Some values don't go together, such as a text and a number. Then the result is the left one.
    if (! isNumberOrSeries (left) || ! isNumberOrSeries (right))
        return left;

    // Unlike other operators, OR has a result even at bars where only one series has a value.
    if (operation == opOr)
        return applyOrToSeries (left, right);
    return applyToSeries (operation, left, right);
}

// Applies an operator of a formula, such as +, to two series, or to a series and a number.
// A series has a value for each bar of a chart, but may lack the first ones.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if (left.isInvalidSeries() || right.isInvalidSeries())
        return Value::makeInvalidSeries();

    // Ends the formula's run if it computes too much.
    countTowardsWorkLimit (barCount);

    // The result starts where both sides have values. A number counts for all bars.
    const KernelInput leftInput = toKernelInput (left), rightInput = toKernelInput (right);
    const int firstBar = std::max (leftInput.firstValid, rightInput.firstValid);

    // If nobody else needs one of the two series, the result is written over it.
    auto result = reuseOrMakeSeries (left, right);
    applyElements (operation, leftInput.values, leftInput.number, rightInput.values, rightInput.number, result->values.data(), firstBar, barCount);
    result->firstValid = firstBar;
    return result;
}

// An operator such as + needs a series for its result, with room for one value for each day of a chart. To save memory,
// the result may overwrite one of the two operands, if nobody else needs that any more.
Evaluator::Series Evaluator::reuseOrMakeSeries (const Value& left, const Value& right)
{
    for (const auto* operand : { &left, &right })
        if (operand->isSeries() && ! isShared (operand->series))
            return operand->series;
    return makeSeries();
}

// Applies the operator OR of a formula to two series, or to a series and a number.
// A series has a value for each bar of a chart, but may lack the first ones. A missing value counts as "no".
Value Evaluator::applyOrToSeries (Value& left, Value& right)
{
    // If one side has no values at all, the result is the other one.
    if (left.isInvalidSeries())
        return right;
    if (right.isInvalidSeries())
        return left;

    // Let both series start at the same bar. Zeros, which mean "no", fill the gap in the one that began later.
    if (left.isSeries() && right.isSeries())
    {
        const int earlierStart = std::min (left.series->firstValid, right.series->firstValid);
        setStartAndAddZeros (left.series, earlierStart);
        setStartAndAddZeros (right.series, earlierStart);
    }
    return applyToSeries (opOr, left, right);
}

// A series has one value for each bar of a chart, such as a day, but may begin later than the chart. This lets it begin
// at another bar. If that is an earlier one, zeros fill the gap.
void Evaluator::setStartAndAddZeros (Series& series, int newStart)
{
    // A series without any values counts as beginning after the last bar.
    const int oldStart = series->isValid() ? series->firstValid : barCount;
    if (newStart == oldStart)
        return;

    // Others that hold the same series keep it as it was.
    series = copyIfShared (series);
    for (int bar = newStart; bar < oldStart; ++bar)
        series->values[static_cast<size_t> (bar)] = 0;
    series->firstValid = newStart;
}

// Applies an operator of users' formulas to two texts: + joins them, and - removes the right one wherever it stands in
// the left one. Comparisons give 1 or 0. Operators without a meaning for texts give the left one.
Value Evaluator::combineTexts (int operation, const Value& left, const Value& right) const
{
    switch (operation)
    {
        case opAdd:          return left.text + right.text;
        case opSubtract:     return removeAll (left.text, right.text);
        case opEqual:        return toNumber (left.text == right.text);
        case opNotEqual:     return toNumber (left.text != right.text);
        case opGreater:      return toNumber (left.text > right.text);
        case opGreaterEqual: return toNumber (left.text >= right.text);
        case opLess:         return toNumber (left.text < right.text);
        case opLessEqual:    return toNumber (left.text <= right.text);
        default:             return left;
    }
}
