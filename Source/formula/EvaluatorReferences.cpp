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
constexpr size_t maxNestedRuns = 100;

// The number of the minute, day, week, ... in which a time lies. Bars of two securities with the same number belong together.
int64_t getPeriodNumber (int64_t time, int period)
{
    constexpr int64_t fiveMinutes = 300;
    const MarketTime local (time);
    switch (period)
    {
        case minuteBars:      return divideDown (time, 60);
        // These bars have the time of their end: 10:00 belongs to 9:55. The five minutes in which they end tell the longer ones apart, too.
        case fiveMinuteBars:
        case quarterHourBars:
        case halfHourBars:
        case hourBars:        return divideDown (time - 1, fiveMinutes);
        case dayBars:         return local.days;
        case weekBars:        return divideDown (local.days - 3, 7);         // from Sunday to Saturday; 1970 began on a Thursday
        case monthBars:       return local.year * 12 + local.month;
        case quarterBars:     return local.year * 4 + (local.month - 1) / 3;
        case halfYearBars:    return local.year * 2 + (local.month - 1) / 6;
        case yearBars:        return local.year;
        default:              return time;
    }
}

// In seconds; 0 for bars of a day and longer.
int64_t getLengthWithinDay (int period)
{
    constexpr int64_t lengths[] = { 60, 300, 900, 1800, 3600 };
    return period >= minuteBars && period <= hourBars ? lengths[period] : 0;
}

// The period that a reference names, as "MA#WEEK". Stored codes: MIN1 1 ... MIN60 5, DAY 7, WEEK 8, MONTH 9, YEAR 11; 0: it names none.
int getPeriodOfCode (int code, int runningPeriod)
{
    if (code >= 1 && code <= 5)
        return minuteBars + code - 1;
    if (code >= 7 && code <= 9)
        return dayBars + code - 7;
    return code == 11 ? yearBars : runningPeriod;
}

// Fields have the numbers that findField gives to their names, and those of INDEXO to INDEXDEC.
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

// The numbers in "(12, 26, 9)", up to the first that can't be read.
std::vector<double> readNumbers (std::string_view text)
{
    std::vector<double> numbers;
    while (text.size() > 1)
    {
        text.remove_prefix (1);                          // the bracket, then each comma
        double number = 0;
        const auto start = std::min (text.find_first_not_of (' '), text.size());
        const auto read = std::from_chars (text.data() + start, text.data() + text.size(), number);
        if (read.ec != std::errc())
            break;
        numbers.push_back (number);
        text.remove_prefix (std::min (text.find (','), text.size()));
    }
    return numbers;
}

}

// Puts on the stack what "MA.MA1#WEEK" or "SH000001$CLOSE" gives: the output of a formula, whose arguments lie there, or a field of a security.
void Evaluator::loadReference (const Instruction& instruction)
{
    const auto recordIndex = static_cast<size_t> (instruction.byte (0)), argumentCount = static_cast<size_t> (instruction.byte (2));
    const int fieldOrPeriod = instruction.byte (1);
    const auto kind = static_cast<uint32_t> (instruction.byte (3));              // bits of reference_kinds
    if (stack.size() < argumentCount || recordIndex >= formula->references.size())
        throw Failure { runFailed };
    std::vector<double> arguments;
    for (size_t i = stack.size() - argumentCount; i < stack.size(); ++i)
        arguments.push_back (stack[i].number);
    stack.resize (stack.size() - argumentCount);

    const auto& record = formula->references[recordIndex];
    const bool isFormula = kind < reference_kinds::quoteField;
    if (isFormula)
    {
        const bool isShifted = (kind & reference_kinds::shifted) != 0;
        push (getFormulaOutput ({ record.name, record.output, code, getPeriodOfCode (fieldOrPeriod, period), isShifted }, arguments));
    }
    else if (kind == reference_kinds::quoteField)
        push (fieldOrPeriod == capitalField ? getCapital (record.name) : getQuote (record.name, fieldOrPeriod));
    else
        push ({});                                       // a function from outside the program, which isn't there
}

// The circulating shares of a security. They are the same for all bars.
Value Evaluator::getCapital (const std::string& otherCode)
{
    const double capital = listener != nullptr ? listener->getSecurityInfo (otherCode).capital : 0;
    return capital > 0 ? Value (makeConstant (capital)) : Value();
}

// The bars of any security and period. They are fetched once for a run and all runs within it.
std::shared_ptr<const Evaluator::Bars> Evaluator::getBars (const std::string& otherCode, int otherPeriod)
{
    if (otherCode == code && otherPeriod == period)
        return bars;
    auto& found = context->bars[{ otherCode, otherPeriod }];
    if (found == nullptr)
        found = std::make_shared<const Bars> (listener != nullptr ? listener->getBarSeries (otherCode, otherPeriod) : Bars());
    return found;
}

// Finds for each of our bars the bar of another security at the same time, else the next later one, else its last.
const Evaluator::AlignedBars& Evaluator::alignBars (const std::string& otherCode)
{
    const auto [entry, isNew] = aligned.try_emplace (otherCode);
    auto& result = entry->second;
    if (! isNew)
        return result;
    result.bars = getBars (otherCode, period);
    if (result.bars->empty())
        return result;

    const size_t otherCount = result.bars->size();
    size_t other = 0;
    const auto getOtherPeriod = [&] { return getPeriodNumber ((*result.bars)[other].time, period); };
    for (const auto& bar : *bars)
    {
        const int64_t ourPeriod = getPeriodNumber (bar.time, period);
        while (other < otherCount && getOtherPeriod() < ourPeriod)
            ++other;
        result.indices.push_back (std::min (other, otherCount - 1));
        if (other < otherCount && getOtherPeriod() == ourPeriod)         // each bar is used once, even if we have two in the same period
            ++other;
    }
    return result;
}

// A field of another security's bars, as a series over ours.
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

// Runs another formula with these arguments as its parameters, and gives one of its outputs as a series over our bars.
Value Evaluator::getFormulaOutput (const Reference& reference, std::span<const double> arguments)
{
    const auto referenced = store != nullptr ? store->getFormula (reference.formula) : nullptr;
    const auto isReferenced = [&] (const CFormula* running) { return running->getName() == reference.formula; };
    const bool wouldRunForever = std::ranges::any_of (context->runningFormulas, isReferenced);
    if (referenced == nullptr || wouldRunForever || context->runningFormulas.size() >= maxNestedRuns)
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

    runNested (nested, *referenced, arguments);
    const std::string output = reference.output.empty() ? toUpperAscii (reference.formula) : reference.output;       // "MA" is "MA.MA"
    const auto isWanted = [&] (auto& result) { return result.line != nullptr && result.line->name == output; };
    const auto found = std::ranges::find_if (nested.results, isWanted);
    if (found == nested.results.end() || ! found->line->data->isValid())
        return {};

    const auto& series = found->line->data;
    if (reference.shifted)                               // each bar gets the value of the bar before
    {
        std::shift_right (series->values.begin() + series->firstValid, series->values.begin() + series->size, 1);
        series->setSize (series->size, series->firstValid + 1);
    }
    return nested.bars == bars ? series : placeByTime (*series, *nested.bars, nested.period);
}

// A nested run over the same bars as ours borrows what we have read of them, and our series, so that neither is made again.
void Evaluator::runNested (Evaluator& nested, const CFormula& nestedFormula, std::span<const double> arguments)
{
    const bool hasSameBars = nested.bars == bars;
    const auto swapSeries = [&]
    {
        std::swap (barFields, nested.barFields);
        std::swap (seriesPool, nested.seriesPool);
    };
    if (hasSameBars)
        swapSeries();
    const int failure = nested.runWith (nestedFormula, *context, arguments);
    if (hasSameBars)
        swapSeries();                                    // and gets them back
    if (failure != 0)
        throw Failure { failure };
}

// Brings the output of a formula that ran over longer or shorter bars to ours: each of our bars gets the latest value of the same period.
Value Evaluator::placeByTime (const CDataArray& output, const Bars& outputBars, int outputPeriod)
{
    const int longerPeriod = std::max (period, outputPeriod);
    // Bars within a day have the time of their end. So a longer bar that begins together with ours has a time that is later by this.
    const int64_t endsLater = std::max<int64_t> (getLengthWithinDay (outputPeriod) - getLengthWithinDay (period), 0);
    auto series = makeSeries();
    int firstValid = -1;
    size_t next = 0;                                     // the first output bar that belongs to a later period than ours
    for (size_t i = 0; i < bars->size(); ++i)
    {
        const int64_t ourPeriod = getPeriodNumber ((*bars)[i].time, longerPeriod);
        while (next < outputBars.size() && getPeriodNumber (outputBars[next].time - endsLater, longerPeriod) <= ourPeriod)
            ++next;
        const int latest = static_cast<int> (next) - 1;
        series->values[i] = latest >= 0 ? output.getValue (latest) : invalidValue;
        if (firstValid < 0 && output.isValid() && latest >= output.firstValid)
            firstValid = static_cast<int> (i);
    }
    series->setSize (barCount, firstValid);
    return series;
}

// STKINDI ('SH600000', 'MACD.DIFF(12,26,9)', kind, period): the output of an indicator for another security.
Value Evaluator::callOtherIndicator (int, Arguments arguments)
{
    const std::string_view description = arguments[1].text;
    const auto nameEnd = std::min (description.find ('('), description.size());
    const auto dot = std::min (description.find ('.'), nameEnd);
    const auto name = std::string (description.substr (0, dot));
    const bool hasOutput = dot < nameEnd;
    const auto wantedPeriod = toWholeNumber (arguments[3].number);
    const bool exists = store != nullptr && store->getFormula (name) != nullptr;

    Reference reference;
    reference.formula = exists ? name : toUpperAscii (name);
    reference.output = hasOutput ? toUpperAscii (description.substr (dot + 1, nameEnd - dot - 1)) : std::string();
    reference.code = arguments[0].text;
    reference.period = wantedPeriod >= 0 && wantedPeriod <= yearBars ? static_cast<int> (wantedPeriod) : period;
    return getFormulaOutput (reference, readNumbers (description.substr (nameEnd)));
}
