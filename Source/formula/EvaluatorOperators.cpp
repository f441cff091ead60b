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

}

// Applies an operator to two series, or to a series and a number, for each bar from the first one on. Where a series is null, its number counts.
WITH_AVX2_VERSION void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber,
                                      double* out, int firstBar, int barCount)
{
    withOperator (operation, [=] (auto function)
    {
        if (right == nullptr)
            fill (out, firstBar, barCount, [=] (int bar) { return function (left[bar], rightNumber); });
        else if (left == nullptr)
            fill (out, firstBar, barCount, [=] (int bar) { return function (leftNumber, right[bar]); });
        else
            fill (out, firstBar, barCount, [=] (int bar) { return function (left[bar], right[bar]); });
    });
}

// Applies an operator of the formula language. Values that don't go together, such as a text and a number, give the left one.
Value Evaluator::applyOperator (int operation, Value& left, Value& right)
{
    if (left.isNumber() && right.isNumber())
        return withOperator (operation, [&] (auto function) { return Value (function (left.number, right.number)); });
    if (left.isText() && right.isText())
        return combineTexts (operation, left, right);
    const auto isNumberOrSeries = [] (const Value& value) { return value.isNumber() || value.isSeries(); };
    if (! isNumberOrSeries (left) || ! isNumberOrSeries (right))
        return std::move (left);
    if (operation == opOr)
        return combineOr (left, right);
    return applyToSeries (operation, left, right);
}

// Applies an operator to two series, or to a series and a number. The result begins at the first bar for which both have a value.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if (left.isInvalidSeries() || right.isInvalidSeries())
        return {};
    countTowardsWorkLimit (barCount);

    // The result takes the place of a series that nobody else needs.
    Series result;
    if (left.isSeries() && ! isShared (left.series))
        result = left.series;
    else if (right.isSeries() && ! isShared (right.series))
        result = right.series;
    else
        result = makeSeries();

    const KernelInput a = toKernelInput (left), b = toKernelInput (right);
    const int firstBar = std::max (a.firstValid, b.firstValid);
    applyElements (operation, a.values, a.number, b.values, b.number, result->values.data(), firstBar, barCount);
    result->firstValid = firstBar;
    return result;
}

// OR between two series, or a series and a number. As long as only one side has values, that side decides.
Value Evaluator::combineOr (Value& left, Value& right)
{
    if (left.isInvalidSeries())
        return std::move (right);
    if (right.isInvalidSeries())
        return std::move (left);

    if (left.isSeries() && right.isSeries())
    {
        const int firstBar = std::min (left.series->firstValid, right.series->firstValid);
        beginWithZeros (left.series, firstBar);
        beginWithZeros (right.series, firstBar);
    }
    return applyToSeries (opOr, left, right);
}

// Lets a series begin at an earlier bar, with zeros up to its first value.
void Evaluator::beginWithZeros (Series& series, int firstBar)
{
    if (series->firstValid <= firstBar)
        return;
    series = getWritable (series);
    std::fill (series->values.begin() + firstBar, series->values.begin() + series->firstValid, 0.0);
    series->firstValid = firstBar;
}

// Applies an operator to two texts: + joins them, - removes the right text from the left one, = < > compare them. All others give the left text.
Value Evaluator::combineTexts (int operation, const Value& left, const Value& right) const
{
    if (operation == opAdd)
        return left.text + right.text;
    if (operation == opSubtract)
        return removeAll (left.text, right.text);
    const bool isComparison = operation >= opEqual && operation <= opLessEqual;
    if (! isComparison)
        return left;
    const int order = left.text.compare (right.text);                    // below 0 if the left text comes first, 0 if they are equal
    return withOperator (operation, [&] (auto function) { return Value (function (order, 0)); });
}
