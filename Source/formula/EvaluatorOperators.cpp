#include "formula/Evaluator.h"
#include "formula/Operators.h"

#include <algorithm>

namespace {

// The loop of all operators over series.
template <typename GetValue> void fill (double* out, int first, int count, GetValue getValue)
{
    VECTORISE_LOOP
    for (int i = first; i < count; ++i)
        out[i] = getValue (i);
}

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

// An operator between two series. A side without values is a number.
WITH_AVX2_VERSION void applyElements (int operation, const double* left, double leftNumber, const double* right, double rightNumber,
                                      double* out, int first, int count)
{
    withOperator (operation, [=] (auto function)
    {
        if (right == nullptr)
            fill (out, first, count, [=] (int bar) { return function (left[bar], rightNumber); });
        else if (left == nullptr)
            fill (out, first, count, [=] (int bar) { return function (leftNumber, right[bar]); });
        else
            fill (out, first, count, [=] (int bar) { return function (left[bar], right[bar]); });
    });
}

// An operator of the formula language between two values of any kind.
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

// An operator between two series, or a series and a number.
Value Evaluator::applyToSeries (int operation, Value& left, Value& right)
{
    if ((left.isSeries() && ! left.isValidSeries()) || (right.isSeries() && ! right.isValidSeries()))
        return {};

    countTowardsWorkLimit (barCount);
    const int first = std::max (left.isSeries() ? left.series->firstValid : 0, right.isSeries() ? right.series->firstValid : 0);
    const auto mayOverwrite = [this] (const Value& value) { return value.isSeries() && ! isShared (value.series); };
    auto result = mayOverwrite (left) ? left.series : mayOverwrite (right) ? right.series : makeSeries();
    const double* leftValues = left.isSeries() ? left.series->values.data() : nullptr;
    const double* rightValues = right.isSeries() ? right.series->values.data() : nullptr;
    applyElements (operation, leftValues, left.number, rightValues, right.number, result->values.data(), first, barCount);
    result->firstValid = first;
    return result;
}

// OR between two series, or a series and a number. Where one side has no values yet, the other one decides alone.
Value Evaluator::combineOr (Value& left, Value& right)
{
    if (left.isSeries() && ! left.isValidSeries())
        return std::move (right);
    if (right.isSeries() && ! right.isValidSeries())
        return std::move (left);

    if (left.isSeries() && right.isSeries() && left.series->firstValid != right.series->firstValid)
    {
        const bool isLeftLater = left.series->firstValid > right.series->firstValid;
        auto& later = isLeftLater ? left.series : right.series;
        const int first = isLeftLater ? right.series->firstValid : left.series->firstValid;
        later = getWritable (later);
        std::fill (later->values.begin() + first, later->values.begin() + later->firstValid, 0.0);
        later->firstValid = first;
    }
    return applyToSeries (opOr, left, right);
}

// An operator between two texts: + joins them, - takes all that reads like the right one out of the left one, and they can be compared.
Value Evaluator::combineTexts (int operation, const Value& left, const Value& right) const
{
    if (operation == opAdd)
        return left.text + right.text;
    if (operation == opSubtract)
        return removeAll (left.text, right.text);
    if (operation >= opEqual && operation <= opLessEqual)
    {
        const int order = left.text.compare (right.text);                // below 0: the left one comes first
        return withOperator (operation, [&] (auto function) { return Value (function (order, 0)); });
    }
    return left;
}
