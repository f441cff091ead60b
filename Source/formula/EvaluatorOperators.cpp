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

double applyToNumbers (int operation, double left, double right)
{
    return withOperator (operation, [=] (auto function) { return function (left, right); });
}

bool isNumberOrSeries (const Value& value) { return value.isNumber() || value.isSeries(); }

}

// Applies an operator such as + to two series, or to a series and a number. The number stands in place of a null series.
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

// Applies an operator such as + to two values. If they don't go together, such as a text and a number, the result is the left one.
Value Evaluator::applyOperator (int operation, Value& left, Value& right)
{
    if (left.isNumber() && right.isNumber())
        return applyToNumbers (operation, left.number, right.number);
    if (left.isText() && right.isText())
        return combineTexts (operation, left, right);
    if (! isNumberOrSeries (left) || ! isNumberOrSeries (right))
        return left;
    if (operation == opOr)
        return applyOrToSeries (left, right);
    return applyToSeries (operation, left, right);
}

// Applies an operator such as + to two series, or to a series and a number.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if (left.isInvalidSeries() || right.isInvalidSeries())
        return {};
    countTowardsWorkLimit (barCount);
    const KernelInput a = toKernelInput (left), b = toKernelInput (right);
    const int firstBar = std::max (a.firstValid, b.firstValid);
    auto result = getSeriesForResult (left, right);
    applyElements (operation, a.values, a.number, b.values, b.number, result->values.data(), firstBar, barCount);
    result->firstValid = firstBar;
    return result;
}

// Gives one of two series that nobody else needs, so that a result can overwrite it, or else a new one.
Evaluator::Series Evaluator::getSeriesForResult (const Value& left, const Value& right)
{
    for (const auto* value : { &left, &right })
        if (value->isSeries() && ! isShared (value->series))
            return value->series;
    return makeSeries();
}

// Applies OR to two series, or to a series and a number. At bars for which only one side has a value, this side decides.
Value Evaluator::applyOrToSeries (Value& left, Value& right)
{
    if (left.isInvalidSeries())
        return right;
    if (right.isInvalidSeries())
        return left;
    if (left.isSeries() && right.isSeries())
    {
        const int firstBar = std::min (left.series->firstValid, right.series->firstValid);
        extendWithZeros (left.series, firstBar);
        extendWithZeros (right.series, firstBar);
    }
    return applyToSeries (opOr, left, right);
}

// Lets a series begin at an earlier bar, with zeros up to its first value. A series without values gets only zeros.
void Evaluator::extendWithZeros (Series& series, int firstBar)
{
    const int endOfZeros = series->isValid() ? series->firstValid : barCount;
    if (firstBar >= endOfZeros)
        return;
    series = copyIfShared (series);
    std::fill (series->values.begin() + firstBar, series->values.begin() + endOfZeros, 0.0);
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
    return applyToNumbers (operation, order, 0);
}
