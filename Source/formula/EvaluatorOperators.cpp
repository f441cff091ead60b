#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>

namespace {

// Computes a value for each bar from the first one on.
template <typename GetValue> void fill (double* out, int firstBar, int barCount, GetValue getValue)
{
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

// Applies an operator such as + to two series, or to a series and a number. The number stands in place of a null series.
WITH_AVX2_VERSION void applyElements (int operation, const double* leftSeries, double leftNumber, const double* rightSeries, double rightNumber,
                                      double* out, int firstBar, int barCount)
{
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

// Applies an operator such as + to two values. If they don't go together, such as a text and a number, the result is the left one.
Value Evaluator::applyOperator (int operation, Value& left, Value& right)
{
    if (left.isNumber() && right.isNumber())
        return withOperator (operation, [&] (auto function) { return function (left.number, right.number); });
    if (left.isText() && right.isText())
        return combineTexts (operation, left, right);
    if (! isNumberOrSeries (left) || ! isNumberOrSeries (right))
        return left;
    if (operation == opOr)
        return applyOrToSeries (left, right);
    return applyToSeries (operation, left, right);
}

// Applies an operator such as + to two series, or to a series and a number. The result starts where both sides have values.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if (left.isInvalidSeries() || right.isInvalidSeries())
        return Value::makeInvalidSeries();
    countTowardsWorkLimit (barCount);
    const KernelInput a = toKernelInput (left), b = toKernelInput (right);
    const int firstBar = std::max (a.firstValid, b.firstValid);
    auto result = reuseOrMakeSeries (left, right);
    applyElements (operation, a.values, a.number, b.values, b.number, result->values.data(), firstBar, barCount);
    result->firstValid = firstBar;
    return result;
}

// Gives a series for a result: one of these two if nobody else needs it, or else a new one.
Evaluator::Series Evaluator::reuseOrMakeSeries (const Value& left, const Value& right)
{
    for (const auto* value : { &left, &right })
        if (value->isSeries() && ! isShared (value->series))
            return value->series;
    return makeSeries();
}

// Applies OR to two series, or to a series and a number. If one of two series begins later, zeros fill the gap. If one is invalid, gives the other.
Value Evaluator::applyOrToSeries (Value& left, Value& right)
{
    if (left.isInvalidSeries())
        return right;
    if (right.isInvalidSeries())
        return left;
    if (left.isSeries() && right.isSeries())
    {
        const int earlierStart = std::min (left.series->firstValid, right.series->firstValid);
        setStartAndAddZeros (left.series, earlierStart);
        setStartAndAddZeros (right.series, earlierStart);
    }
    return applyToSeries (opOr, left, right);
}

// Lets a series start at another bar. If that is an earlier one, zeros fill the gap.
void Evaluator::setStartAndAddZeros (Series& series, int newStart)
{
    const int oldStart = series->isValid() ? series->firstValid : barCount;
    if (newStart == oldStart)
        return;
    series = copyIfShared (series);
    for (int bar = newStart; bar < oldStart; ++bar)
        series->values[static_cast<size_t> (bar)] = 0;
    series->firstValid = newStart;
}

// Joins or compares two texts, or removes the right text from the left one. Other operators leave the left text as it is.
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
