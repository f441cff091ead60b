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

// The number of the minute, day, week, ... to which a bar with this time belongs. Bars of two securities with the same number belong together.
// Bars within a day have the time of their end, as 10:00 for the five minutes from 9:55 on.
int64_t getPeriodNumber (int64_t time, int period)
{
    constexpr int64_t minute = 60, fiveMinutes = 300;
    constexpr int firstSunday = 3;                       // 4 January 1970, as days since 1970
    const int64_t lastSecondOfBar = time - 1;
    const MarketTime local (time);
    switch (period)
    {
        case minuteBars:      return divideDown (time, minute);              // a minute is known by the time of its end,
        case fiveMinuteBars:                                                 // and a longer bar by the five minutes in which it ends
        case quarterHourBars:
        case halfHourBars:
        case hourBars:        return divideDown (lastSecondOfBar, fiveMinutes);
        case dayBars:         return local.days;
        case weekBars:        return divideDown (local.days - firstSunday, 7);       // weeks begin on Sunday
        case monthBars:       return local.year * 12 + local.month;
        case quarterBars:     return local.year * 4 + (local.month - 1) / 3;
        case halfYearBars:    return local.year * 2 + (local.month - 1) / 6;
        case yearBars:        return local.year;
        default:              return time;
    }
}

// How long a bar lasts, in seconds; 0 for bars of a day and longer.
int64_t getLengthWithinDay (int period)
{
    constexpr int64_t lengths[] = { 60, 300, 900, 1800, 3600 };
    return period >= minuteBars && period <= hourBars ? lengths[period] : 0;
}

// The period that a reference such as "MA#WEEK" names by a code. If it names none, it means the period of the formula that is running.
int getPeriodOfCode (int code, int runningPeriod)
{
    constexpr int none = -1;
    constexpr int periods[] { none, minuteBars, fiveMinuteBars, quarterHourBars, halfHourBars, hourBars,
                              none, dayBars, weekBars, monthBars, none, yearBars };
    const bool hasPeriod = code < std::ssize (periods) && periods[code] != none;
    return hasPeriod ? periods[code] : runningPeriod;
}

// A field of a bar. References such as "SH000001$HIGH" number the fields like this, and so do the functions INDEXO to INDEXDEC.
double getField (const v1::HisQuote& bar, int field)
{
    enum { openField, highField, lowField, closeField, volumeField, amountField, advancesField, declinesField };
    switch (field)
    {
        case openField:     return bar.open;
        case highField:     return bar.high;
        case lowField:      return bar.low;
        case volumeField:   return static_cast<double> (bar.volume);
        case amountField:   return bar.amount;
        case advancesField:
        case declinesField: return 0;                    // nobody counts the rising and falling shares
        case closeField:
        default:            return bar.close;
    }
}

// Splits a text at the first place of a separator. Without a separator, the second part is empty.
std::pair<std::string_view, std::string_view> splitAt (char separator, std::string_view text)
{
    const size_t place = std::min (text.find (separator), text.size());
    return { text.substr (0, place), text.substr (std::min (place + 1, text.size())) };
}

// The numbers in a text such as "12, 26, 9)", up to the first that can't be read.
std::vector<double> readNumbers (std::string_view text)
{
    std::vector<double> numbers;
    while (! text.empty())
    {
        auto [word, rest] = splitAt (',', text);
        word.remove_prefix (std::min (word.find_first_not_of (' '), word.size()));
        double number = 0;
        if (std::from_chars (word.data(), word.data() + word.size(), number).ec != std::errc())
            break;
        numbers.push_back (number);
        text = rest;
    }
    return numbers;
}

// Finds for each bar the bar of another security from the same minute, day, ... If there is none, the next later bar is taken, and at the end the
// last one. The other security must have bars.
std::vector<const v1::HisQuote*> findBarsOfSameTime (const std::vector<v1::HisQuote>& bars, const std::vector<v1::HisQuote>& otherBars, int period)
{
    std::vector<const v1::HisQuote*> found;
    size_t next = 0;                                     // the first of the other bars that may still match
    const auto getNumberOfNext = [&] { return getPeriodNumber (otherBars[next].time, period); };
    for (const auto& bar : bars)
    {
        const int64_t periodNumber = getPeriodNumber (bar.time, period);
        while (next < otherBars.size() && getNumberOfNext() < periodNumber)
            ++next;
        found.push_back (next < otherBars.size() ? &otherBars[next] : &otherBars.back());
        if (next < otherBars.size() && getNumberOfNext() == periodNumber)
            ++next;                                      // each bar is matched only once
    }
    return found;
}

// Takes the parameters of a formula from the end of the stack, where the instructions before have put them.
std::vector<double> takeParameters (std::vector<Value>& stack, size_t count)
{
    std::vector<double> parameters;
    for (const auto& parameter : std::span (stack).last (count))
        parameters.push_back (parameter.number);
    stack.resize (stack.size() - count);
    return parameters;
}

// Gives each bar of a series the value of the bar before it.
void moveToNextBars (CDataArray& series)
{
    std::shift_right (series.values.begin() + series.firstValid, series.values.begin() + series.size, 1);
    series.setSize (series.size, series.firstValid + 1);
}

}

// Puts on the stack what a formula refers to: an output of another formula, as "MA.MA1#WEEK", or a field of a security, as "SH000001$CLOSE".
// The names stand in a record of the formula. The bytes of the instruction tell all the rest.
void Evaluator::loadReference (const Instruction& instruction)
{
    const auto recordIndex = static_cast<size_t> (instruction.byte (0));
    const int fieldOrPeriod = instruction.byte (1);      // the field of a security, or the period of a formula
    const auto argumentCount = static_cast<size_t> (instruction.byte (2));
    const auto kind = static_cast<uint32_t> (instruction.byte (3));
    const bool isSecurity = kind == reference_kinds::quoteField;
    const bool isFormula = (kind & (reference_kinds::quoteField | reference_kinds::extension)) == 0;
    const bool wantsBarBefore = (kind & reference_kinds::shifted) != 0;              // "MA##WEEK": the value of the week before
    if (stack.size() < argumentCount || recordIndex >= formula->references.size())   // the formula is damaged
        throw Failure { runFailed };

    const auto arguments = takeParameters (stack, argumentCount);
    const auto& record = formula->references[recordIndex];
    if (isSecurity)
        push (fieldOrPeriod == capitalField ? getCapital (record.name) : getQuote (record.name, fieldOrPeriod));
    else if (isFormula)
        push (getFormulaOutput ({ .formula = record.name, .output = record.output, .code = code,
                                  .period = getPeriodOfCode (fieldOrPeriod, period), .wantsBarBefore = wantsBarBefore }, arguments));
    else
        push ({});                                       // a function of another program has no value here
}

// The circulating shares of a security. They are the same for all bars.
Value Evaluator::getCapital (const std::string& otherCode)
{
    const double capital = listener != nullptr ? listener->getSecurityInfo (otherCode).capital : 0;
    return capital > 0 ? Value (makeConstant (capital)) : Value();
}

// The bars of any security and period. They are fetched only once for a formula and all formulas that it refers to.
std::shared_ptr<const Evaluator::Bars> Evaluator::getBars (const std::string& otherCode, int otherPeriod)
{
    if (otherCode == code && otherPeriod == period)
        return bars;
    auto& fetchedBars = context->bars[{ otherCode, otherPeriod }];
    if (fetchedBars == nullptr)
        fetchedBars = std::make_shared<const Bars> (listener != nullptr ? listener->getBarSeries (otherCode, otherPeriod) : Bars());
    return fetchedBars;
}

// Gives for each bar of this run the bar of another security from the same time. They are looked for only once in a run. Empty: the other security
// has no bars.
const Evaluator::AlignedBars& Evaluator::alignBars (const std::string& otherCode)
{
    const auto [entry, isNew] = aligned.try_emplace (otherCode);
    auto& alignedBars = entry->second;
    if (! isNew)
        return alignedBars;

    const Bars& otherBars = *getBars (otherCode, period);                // the run keeps them to its end
    if (! otherBars.empty())
        alignedBars = findBarsOfSameTime (*bars, otherBars, period);
    return alignedBars;
}

// A field of another security's bars, such as its closing prices, as a series over the bars of this run.
Value Evaluator::getQuote (const std::string& otherCode, int field)
{
    if (otherCode.empty() || listener == nullptr || barCount == 0)
        return {};
    const auto& otherBars = alignBars (otherCode);
    if (otherBars.empty())
        return {};
    auto series = makeSeries();
    std::ranges::transform (otherBars, series->values.begin(), [field] (const v1::HisQuote* bar) { return getField (*bar, field); });
    series->firstValid = 0;
    return series;
}

// Runs another formula, perhaps for another security or period, with these parameters. Gives one of its outputs, over the bars of this run.
Value Evaluator::getFormulaOutput (const Reference& reference, std::span<const double> arguments)
{
    const auto referenced = findReferencedFormula (reference.formula);               // throws if it can't run
    if (listener == nullptr || ! listener->mayRead (referenced->getName()))          // the user may not see what some formulas give
        return {};

    Evaluator nested (listener, store);
    provideData (nested, reference.code, reference.period);
    runNested (nested, *referenced, arguments);

    const std::string output = reference.output.empty() ? toUpperAscii (reference.formula) : reference.output;       // "MA" means "MA.MA"
    const auto isWanted = [&] (auto& result) { return result.line != nullptr && result.line->name == output; };
    const auto found = std::ranges::find_if (nested.results, isWanted);
    if (found == nested.results.end() || ! found->line->data->isValid())
        return {};
    const auto& series = found->line->data;
    if (reference.wantsBarBefore)
        moveToNextBars (*series);
    return nested.bars == bars ? series : placeByTime (*series, *nested.bars, nested.period);
}

// Gives the run of another formula the bars of a security, and what else formulas may ask about it. The run fails if the security has no bars.
void Evaluator::provideData (Evaluator& nested, const std::string& otherCode, int otherPeriod)
{
    const bool isSameSecurity = otherCode == code;       // then nothing has to be fetched again
    nested.code = otherCode;
    nested.period = otherPeriod;
    nested.security = isSameSecurity ? security : listener->getSecurityInfo (otherCode);
    nested.extra = isSameSecurity ? extra : listener->getExtraSeries (otherCode);
    nested.bars = getBars (otherCode, otherPeriod);
    nested.barCount = static_cast<int> (nested.bars->size());
    if (nested.barCount == 0)
        throw Failure { dataMissing };
}

// The formula that a reference names. The run fails if there is none, or if it is running already: formulas that refer to each other would never end.
std::shared_ptr<const CFormula> Evaluator::findReferencedFormula (const std::string& name) const
{
    const auto found = store != nullptr ? store->getFormula (name) : nullptr;
    const auto& running = context->runningFormulas;
    const bool isRunning = std::ranges::any_of (running, [&] (const CFormula* each) { return each->getName() == name; });
    if (found == nullptr || isRunning || running.size() >= maxNestedRuns)
        throw Failure { formulaMissing };
    return found;
}

// Runs a formula to which this one refers. Over the same bars, the nested run uses the series of this run, so that they aren't made again.
void Evaluator::runNested (Evaluator& nested, const CFormula& nestedFormula, std::span<const double> arguments)
{
    const auto exchangeSeries = [&]
    {
        std::swap (barFields, nested.barFields);
        std::swap (seriesPool, nested.seriesPool);
    };
    const bool hasSameBars = nested.bars == bars;
    if (hasSameBars)
        exchangeSeries();
    const int errorCode = nested.runWith (nestedFormula, *context, arguments);
    if (hasSameBars)
        exchangeSeries();
    if (errorCode != 0)
        throw Failure { errorCode };
}

// Brings the output of a formula over longer or shorter bars to the bars of this run. Each gets the latest value from its day, week, ... or before.
// Bars within a day have the time of their end. Yet a bar of 9:35 already gets the value of the hour from 9:30 to 10:30, in which it lies.
Value Evaluator::placeByTime (const CDataArray& output, const Bars& outputBars, int outputPeriod)
{
    const int longerPeriod = std::max (period, outputPeriod);            // bars belong together if they lie in the same one of these periods
    const int64_t secondsLonger = std::max<int64_t> (getLengthWithinDay (outputPeriod) - getLengthWithinDay (period), 0);
    const auto getNumberOfOutputBar = [&] (size_t index)
    {
        const int64_t endOfFirstBarInside = outputBars[index].time - secondsLonger;          // 9:35 for the hour to 10:30
        return getPeriodNumber (endOfFirstBarInside, longerPeriod);
    };
    auto series = makeSeries();
    int firstBarWithValue = -1;
    size_t nextOutputBar = 0;                            // the first one that lies after the bar of this run
    for (size_t bar = 0; bar < bars->size(); ++bar)
    {
        const int64_t periodNumber = getPeriodNumber ((*bars)[bar].time, longerPeriod);
        while (nextOutputBar < outputBars.size() && getNumberOfOutputBar (nextOutputBar) <= periodNumber)
            ++nextOutputBar;
        const int latestOutputBar = static_cast<int> (nextOutputBar) - 1;            // -1: none yet
        series->values[bar] = output.getValue (latestOutputBar);
        const bool hasValue = output.isValid() && latestOutputBar >= output.firstValid;
        if (hasValue && firstBarWithValue < 0)
            firstBarWithValue = static_cast<int> (bar);
    }
    setFirstBarWithValue (*series, firstBarWithValue);
    return series;
}

// STKINDI ('SH600000', 'MACD.DIFF(12,26,9)', kind, period): the output of an indicator for another security. The kind of the formula doesn't matter.
Value Evaluator::callOtherIndicator (int, Arguments arguments)
{
    const auto [formulaAndOutput, parameters] = splitAt ('(', arguments[1].text);
    const auto [formulaName, output] = splitAt ('.', formulaAndOutput);
    const std::string name (formulaName);
    const bool isExactName = store != nullptr && store->getFormula (name) != nullptr;
    const auto wantedPeriod = toWholeNumber (arguments[3].number);
    const bool isPeriod = wantedPeriod >= 0 && wantedPeriod <= yearBars;
    return getFormulaOutput ({ .formula = isExactName ? name : toUpperAscii (name), .output = toUpperAscii (output), .code = arguments[0].text,
                               .period = isPeriod ? static_cast<int> (wantedPeriod) : period }, readNumbers (parameters));
}
