// Data of other securities, periods and formulas.
#include "formula/Evaluator.h"
#include "formula/FormulaErrors.h"
#include "formula/FormulaStore.h"
#include "formula/Text.h"
#include "formula/Words.h"
#include "formula/kernels/MarketTime.h"

#include <algorithm>
#include <charconv>

using namespace formula_errors;

namespace {

constexpr int halfYearBars = quarterBars + 1, yearBars = quarterBars + 2;        // periods that only formulas know
constexpr size_t maxChain = 100;

// Times of one minute, day, week, ... have the same number.
int64_t getBucket (int64_t time, int period)
{
    const MarketTime local (time);
    switch (period)
    {
        case minuteBars:      return divideDown (time, 60);
        case fiveMinuteBars:
        case quarterHourBars:
        case halfHourBars:
        case hourBars:        return divideDown (time - 1, 300);
        case dayBars:         return local.days;
        case weekBars:        return divideDown (local.days - 3, 7);     // from Sunday to Saturday
        case monthBars:       return local.year * 12 + local.month;
        case quarterBars:     return local.year * 4 + (local.month - 1) / 3;
        case halfYearBars:    return local.year * 2 + (local.month - 1) / 6;
        case yearBars:        return local.year;
        default:              return time;
    }
}

// Bars within a day are stamped with their end: of two that begin together, the longer one has the later time.
int64_t getLengthWithinDay (int period)
{
    constexpr int64_t lengths[] = { 60, 300, 900, 1800, 3600 };
    return period >= minuteBars && period <= hourBars ? lengths[period] : 0;
}

// MIN1 1 ... MIN60 5, DAY 7, WEEK 8, MONTH 9, YEAR 11; 0 and everything else: the running period.
int getPeriodOfCode (int code, int running)
{
    return code >= 1 && code <= 5 ? code - 1 : code >= 7 && code <= 9 ? code - 2 : code == 11 ? yearBars : running;
}

double getField (const v1::HisQuote& bar, int field)
{
    switch (field)
    {
        case 0:  return bar.open;
        case 1:  return bar.high;
        case 2:  return bar.low;
        case 4:  return static_cast<double> (bar.volume);
        case 5:  return bar.amount;
        case 6:
        case 7:  return 0;                               // INDEXADV and INDEXDEC, which aren't counted
        default: return bar.close;
    }
}

}

void Evaluator::loadReference (const Instruction& instruction)
{
    using namespace reference_kinds;
    const auto count = static_cast<size_t> (instruction.byte (2));
    const auto index = static_cast<size_t> (instruction.byte (0));
    if (stack.size() < count || index >= formula->references.size())
        throw Failure { runFailed };
    std::vector<double> arguments;
    for (size_t i = stack.size() - count; i < stack.size(); ++i)
        arguments.push_back (stack[i].number);
    stack.resize (stack.size() - count);

    const auto& record = formula->references[index];
    const auto kind = static_cast<uint32_t> (instruction.byte (3));
    const int detail = instruction.byte (1);
    if (kind < quoteField)
        push (getFormulaOutput ({ record.name, record.output, code, getPeriodOfCode (detail, period), (kind & shifted) != 0 }, arguments));
    else if (kind != quoteField)
        push ({});
    else if (detail == capitalField)
    {
        const double value = listener != nullptr ? listener->getSecurityInfo (record.name).capital : 0;
        push (value > 0 ? Value (makeConstant (value)) : Value());
    }
    else
        push (getQuote (record.name, detail));
}

std::shared_ptr<const Evaluator::Bars> Evaluator::getBars (const std::string& otherCode, int otherPeriod)
{
    if (otherCode == code && otherPeriod == period)
        return bars;
    auto& found = context->bars[{ otherCode, otherPeriod }];
    if (found == nullptr)
        found = std::make_shared<const Bars> (listener != nullptr ? listener->getBarSeries (otherCode, otherPeriod) : Bars());
    return found;
}

// For each of our bars the other security's of the same time, else the next later one, else its last.
const Evaluator::AlignedBars& Evaluator::alignBars (const std::string& otherCode)
{
    const auto [entry, isNew] = aligned.try_emplace (otherCode);
    auto& result = entry->second;
    if (! isNew)
        return result;
    result.bars = getBars (otherCode, period);
    if (result.bars->empty())
        return result;

    size_t other = 0;
    for (const auto& bar : *bars)
    {
        const int64_t bucket = getBucket (bar.time, period);
        const auto getOther = [&] { return getBucket ((*result.bars)[other].time, period); };
        while (other < result.bars->size() && getOther() < bucket)
            ++other;
        result.indices.push_back (std::min (other, result.bars->size() - 1));
        if (other < result.bars->size() && getOther() == bucket)
            ++other;
    }
    return result;
}

Value Evaluator::getQuote (const std::string& otherCode, int field)
{
    if (otherCode.empty() || listener == nullptr || barCount == 0)
        return {};
    const auto& other = alignBars (otherCode);
    if (other.bars->empty())
        return {};
    auto series = makeSeries();
    std::ranges::transform (other.indices, series->values.begin(), [&] (size_t i) { return getField ((*other.bars)[i], field); });
    series->firstValid = 0;
    return series;
}

// Runs the other formula with the arguments as its parameters.
Value Evaluator::getFormulaOutput (const Reference& reference, std::span<const double> arguments)
{
    const auto referenced = store != nullptr ? store->getFormula (reference.formula) : nullptr;
    const auto isRunning = std::ranges::any_of (context->chain, [&] (auto* running) { return running->getName() == reference.formula; });
    if (referenced == nullptr || isRunning || context->chain.size() >= maxChain)
        throw Failure { formulaMissing };
    if (listener == nullptr || ! listener->mayRead (referenced->getName()))
        return {};

    Evaluator nested (listener, store);
    nested.code = reference.code;
    nested.period = reference.period;
    nested.security = reference.code == code ? security : listener->getSecurityInfo (reference.code);
    nested.extra = reference.code == code ? extra : listener->getExtraSeries (reference.code);
    nested.bars = getBars (reference.code, reference.period);
    nested.barCount = static_cast<int> (nested.bars->size());
    if (nested.barCount == 0)
        throw Failure { dataMissing };

    // Over the same bars the nested run goes on with our columns and series.
    const bool sameBars = nested.bars == bars;
    const auto swapSeries = [&] { std::swap (columns, nested.columns); std::swap (pool, nested.pool); };
    if (sameBars)
        swapSeries();
    const int failure = nested.runWith (*referenced, *context, arguments);
    if (sameBars)
        swapSeries();
    if (failure != 0)
        throw Failure { failure };

    const std::string output = reference.output.empty() ? toUpperAscii (reference.formula) : reference.output;       // "MA" is "MA.MA"
    const auto isWanted = [&] (auto& result) { return result.line != nullptr && result.line->name == output; };
    const auto found = std::ranges::find_if (nested.results, isWanted);
    if (found == nested.results.end() || ! found->line->data->isValid())
        return {};

    const auto& series = found->line->data;
    if (reference.shifted)                            // by a bar of its own period
    {
        std::shift_right (series->values.begin() + series->firstValid, series->values.begin() + series->size, 1);
        series->setSize (series->size, series->firstValid + 1);
    }
    return sameBars ? series : placeByTime (*series, *nested.bars, nested.period);
}

// Each bar gets the value of the longer period that it lies in.
Value Evaluator::placeByTime (const CDataArray& output, const Bars& outputBars, int outputPeriod)
{
    const int longer = std::max (period, outputPeriod);
    const int64_t endsLater = std::max<int64_t> (getLengthWithinDay (outputPeriod) - getLengthWithinDay (period), 0);
    auto series = makeSeries();
    int first = -1;
    size_t next = 0;
    for (size_t i = 0; i < bars->size(); ++i)
    {
        const int64_t bucket = getBucket ((*bars)[i].time, longer);
        while (next < outputBars.size() && getBucket (outputBars[next].time - endsLater, longer) <= bucket)
            ++next;
        const double value = next > 0 ? output.getValue (static_cast<int> (next) - 1) : invalidValue;
        series->values[i] = value;
        if (first < 0 && next > static_cast<size_t> (output.firstValid))
            first = static_cast<int> (i);
    }
    series->setSize (barCount, first);
    return series;
}

// STKINDI ('SH600000', 'MACD.DIFF(12,26,9)', kind, period)
Value Evaluator::callOtherIndicator (int, Arguments arguments)
{
    const std::string_view description = arguments[1].text;
    const auto bracket = std::min (description.find ('('), description.size());
    const auto dot = std::min (description.find ('.'), bracket);
    const auto name = std::string (description.substr (0, dot));

    std::vector<double> parameters;
    for (auto rest = description.substr (bracket); rest.size() > 1;)
    {
        rest.remove_prefix (1);                       // the bracket, then each comma
        double parameter = 0;
        const auto start = std::min (rest.find_first_not_of (' '), rest.size());
        const auto read = std::from_chars (rest.data() + start, rest.data() + rest.size(), parameter);
        if (read.ec != std::errc())
            break;
        parameters.push_back (parameter);
        rest.remove_prefix (std::min (rest.find (','), rest.size()));
    }

    const auto wantedPeriod = toWhole (arguments[3].number);
    const bool exists = store != nullptr && store->getFormula (name) != nullptr;
    Reference reference;
    reference.formula = exists ? name : toUpperAscii (name);
    reference.output = dot < bracket ? toUpperAscii (description.substr (dot + 1, bracket - dot - 1)) : std::string();
    reference.code = arguments[0].text;
    reference.period = wantedPeriod >= 0 && wantedPeriod <= yearBars ? static_cast<int> (wantedPeriod) : period;
    return getFormulaOutput (reference, parameters);
}
