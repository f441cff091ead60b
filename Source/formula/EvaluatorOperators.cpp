#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>

namespace {

template <typename Function> void apply (const double* left, const double* right, double* out, int first, int count, Function function)
{
    ELEMENTWISE
    for (int i = first; i < count; ++i)
        out[i] = function (left[i], right[i]);
}

}

WIDE void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber,
                         double* out, int first, int count)
{
    withOperator (operation, [&] (auto function)
    {
        if (right == nullptr)
            apply (left, left, out, first, count, [&, rightNumber] (double value, double) { return function (value, rightNumber); });
        else if (left == nullptr)
            apply (right, right, out, first, count, [&, leftNumber] (double value, double) { return function (leftNumber, value); });
        else
            apply (left, right, out, first, count, function);
    });
}

Value Evaluator::applyOperator (int operation, Value& left, Value& right)
{
    if (left.isNumber() && right.isNumber())
        return withOperator (operation, [&] (auto function) { return Value (function (left.number, right.number)); });
    if (left.isText() && right.isText())
        return combineTexts (operation, left, right);
    const auto isNumeric = [] (const Value& value) { return value.isNumber() || value.isSeries(); };
    if (! isNumeric (left) || ! isNumeric (right))
        return std::move (left);
    if (operation == opOr)
        return combineOr (left, right);
    return applyToSeries (operation, left, right);
}

// The result takes the place of a series that nobody else holds.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if ((left.isSeries() && ! left.isValidSeries()) || (right.isSeries() && ! right.isValidSeries()))
        return {};

    chargeWork (barCount);
    const int first = std::max (left.isSeries() ? left.series->firstValid : 0, right.isSeries() ? right.series->firstValid : 0);
    auto result = left.isSeries() && ! isShared (left.series) ? left.series
                : right.isSeries() && ! isShared (right.series) ? right.series : makeSeries();
    const double* l = left.isSeries() ? left.series->values.data() : nullptr;
    const double* r = right.isSeries() ? right.series->values.data() : nullptr;
    applyElements (operation, l, left.number, r, right.number, result->values.data(), first, barCount);
    result->firstValid = first;
    return result;
}

// Where only one side is valid, it decides alone.
Value Evaluator::combineOr (Value& left, Value& right)
{
    if (left.isSeries() && ! left.isValidSeries())
        return std::move (right);
    if (right.isSeries() && ! right.isValidSeries())
        return std::move (left);

    const auto getFirst = [] (const Value& value) { return value.isSeries() ? value.series->firstValid : 0; };
    if (left.isSeries() && right.isSeries() && getFirst (left) != getFirst (right))
    {
        Value& later = getFirst (left) > getFirst (right) ? left : right;
        const int first = std::min (getFirst (left), getFirst (right));
        later.series = getWritable (later.series);
        std::fill (later.series->values.begin() + first, later.series->values.begin() + later.series->firstValid, 0.0);
        later.series->firstValid = first;
    }
    return applyToSeries (opOr, left, right);
}

Value Evaluator::combineTexts (int operation, const Value& left, const Value& right) const
{
    if (operation == opAdd)
        return left.text + right.text;
    if (operation == opSubtract)
    {
        std::string text;
        size_t start = 0;
        for (size_t found; ! right.text.empty() && (found = left.text.find (right.text, start)) != std::string::npos;)
        {
            text.append (left.text, start, found - start);
            start = found + right.text.size();
        }
        return text.append (left.text, start);
    }
    if (operation >= opEqual && operation <= opLessEqual)
        return withOperator (operation, [&] (auto function) { return Value (function (left.text.compare (right.text), 0)); });
    return left;
}
