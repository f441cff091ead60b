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

// Numbers the times at which bars end, so that bars of two securities can be compared.
int64_t getPeriodNumber (int64_t time, int period)
{
    constexpr int64_t minute = 60, fiveMinutes = 300;
    constexpr int firstSunday = 3;                       // 4 January 1970, as days since 1970
    if (period == minuteBars)
        return divideDown (time, minute);
    const bool isWithinDay = period > minuteBars && period <= hourBars;
    if (isWithinDay)
        return divideDown (time - 1, fiveMinutes);

    const MarketTime date (time);
    switch (period)
    {
        case dayBars:      return date.days;
        case weekBars:     return divideDown (date.days - firstSunday, 7);
        case monthBars:    return date.year * 12 + date.month;
        case quarterBars:  return date.year * 4 + (date.month - 1) / 3;
        case halfYearBars: return date.year * 2 + (date.month - 1) / 6;
        case yearBars:     return date.year;
        default:           return time;
    }
}

// How long a bar lasts, in seconds; 0 for bars of a day and longer.
int64_t getLengthWithinDay (int period)
{
    constexpr int64_t lengths[] = { 60, 300, 900, 1800, 3600 };
    return period >= minuteBars && period <= hourBars ? lengths[period] : 0;
}

// The length of bars that a formula asks for by a code, or else the current one.
int getPeriodOfCode (int wantedCode, int currentPeriod)
{
    constexpr std::pair<int, int> periods[] { { 1, minuteBars }, { 2, fiveMinuteBars }, { 3, quarterHourBars }, { 4, halfHourBars }, { 5, hourBars },
                                              { 7, dayBars }, { 8, weekBars }, { 9, monthBars }, { 11, yearBars } };
    for (const auto& [code, period] : periods)
        if (code == wantedCode)
            return period;
    return currentPeriod;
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
        case advancesField: case declinesField: return 0;            // nobody counts the rising and falling shares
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

// Finds for each bar the bar of another security from the same time, or else the next one.
std::vector<const v1::HisQuote*> findBarsOfSameTime (const std::vector<v1::HisQuote>& bars, const std::vector<v1::HisQuote>& otherBars, int period)
{
    if (otherBars.empty())
        return {};
    std::vector<const v1::HisQuote*> found;
    const auto* other = &otherBars.front();
    const auto* lastOther = &otherBars.back();
    for (const auto& bar : bars)
    {
        const int64_t periodNumber = getPeriodNumber (bar.time, period);
        while (other != lastOther && getPeriodNumber (other->time, period) < periodNumber)
            ++other;
        found.push_back (other);
        if (other != lastOther && getPeriodNumber (other->time, period) == periodNumber)
            ++other;
    }
    return found;
}

// When the first short bar within a long bar ends: at 9:35 for five minutes within the hour to 10:30.
int64_t getFirstEndWithin (int64_t endOfLongBar, int longPeriod, int shortPeriod)
{
    const int64_t secondsLonger = getLengthWithinDay (longPeriod) - getLengthWithinDay (shortPeriod);
    return endOfLongBar - std::max<int64_t> (secondsLonger, 0);
}

// Finds for each bar the latest of some longer or shorter bars that has begun by then; -1 if none has.
std::vector<int> findLatestBars (const std::vector<v1::HisQuote>& bars, int period, const std::vector<v1::HisQuote>& otherBars, int otherPeriod)
{
    const int longerPeriod = std::max (period, otherPeriod);
    std::vector<int> latestBars;
    size_t next = 0;
    for (const auto& bar : bars)
    {
        const int64_t periodNumber = getPeriodNumber (bar.time, longerPeriod);
        while (next < otherBars.size()
               && getPeriodNumber (getFirstEndWithin (otherBars[next].time, otherPeriod, period), longerPeriod) <= periodNumber)
            ++next;
        latestBars.push_back (static_cast<int> (next) - 1);
    }
    return latestBars;
}

// Takes the parameters of a formula from the end of the stack.
std::vector<double> takeParameters (std::vector<Value>& stack, size_t count)
{
    std::vector<double> parameters;
    for (const auto& parameter : std::span (stack).last (count))
        parameters.push_back (parameter.number);
    stack.resize (stack.size() - count);
    return parameters;
}

// Gives each bar of a series the value of the bar before it.
void delayByOneBar (CDataArray& series)
{
    std::shift_right (series.values.begin() + series.firstValid, series.values.begin() + series.size, 1);
    series.setSize (series.size, series.firstValid + 1);
}

// The values of the output with this name. Null if there is none.
std::shared_ptr<CDataArray> findOutput (const CResults& results, const std::string& name)
{
    for (const auto& result : results)
        if (result.line != nullptr && result.line->name == name)
            return result.line->data;
    return nullptr;
}

}

// Puts on the stack what a formula reads from another formula or security.
void Evaluator::loadReference (const Instruction& instruction)
{
    const auto recordIndex = static_cast<size_t> (instruction.byte (0));
    const auto argumentCount = static_cast<size_t> (instruction.byte (2));
    const auto kind = static_cast<uint32_t> (instruction.byte (3));
    if (stack.size() < argumentCount || recordIndex >= formula->references.size())
        throw Failure { runFailed };

    const auto arguments = takeParameters (stack, argumentCount);
    const auto& record = formula->references[recordIndex];
    const bool isSecurity = kind == reference_kinds::quoteField;
    const bool isFormula = (kind & (reference_kinds::quoteField | reference_kinds::extension)) == 0;
    const bool isDelayed = (kind & reference_kinds::shifted) != 0;
    if (isSecurity)
        push (getQuoteOrCapital (record.name, instruction.byte (1)));
    else if (isFormula)
        push (getFormulaOutput ({ .formula = record.name, .output = record.output, .code = code,
                                  .period = getPeriodOfCode (instruction.byte (1), period), .isDelayed = isDelayed }, arguments));
    else
        push (Value::makeInvalidSeries());
}

// The prices of another security, or how many shares it has.
Value Evaluator::getQuoteOrCapital (const std::string& otherCode, int field)
{
    if (field != capitalField)
        return getQuote (otherCode, field);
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

// Finds the bars of another security from the same times as the bars of this one.
const Evaluator::AlignedBars& Evaluator::alignBars (const std::string& otherCode)
{
    const auto known = aligned.find (otherCode);
    if (known != aligned.end())
        return known->second;
    return aligned[otherCode] = findBarsOfSameTime (*bars, *getBars (otherCode, period), period);
}

// A field of another security's bars, such as its closing prices.
Value Evaluator::getQuote (const std::string& otherCode, int field)
{
    if (otherCode.empty() || listener == nullptr || barCount == 0)
        return {};
    const auto& otherBars = alignBars (otherCode);
    if (otherBars.empty())
        return {};
    auto series = makeSeries();
    for (size_t bar = 0; bar < otherBars.size(); ++bar)
        series->values[bar] = getField (*otherBars[bar], field);
    series->firstValid = 0;
    return series;
}

// Runs another formula, and gives one of its outputs.
Value Evaluator::getFormulaOutput (const Reference& reference, std::span<const double> arguments)
{
    const auto otherFormula = findReferencedFormula (reference.formula);
    if (listener == nullptr || ! listener->mayRead (otherFormula->getName()))
        return {};
    Evaluator nested (listener, store);
    provideData (nested, reference.code, reference.period);
    runNested (nested, *otherFormula, arguments);

    const std::string mainOutput = toUpperAscii (reference.formula);
    const auto output = findOutput (nested.results, reference.output.empty() ? mainOutput : reference.output);
    if (output == nullptr || ! output->isValid())
        return {};
    if (reference.isDelayed)
        delayByOneBar (*output);
    const bool hasSameBars = nested.bars == bars;
    return hasSameBars ? output : placeByTime (*output, *nested.bars, nested.period);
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

// Runs another formula. Over the same bars, it borrows the series that this one has already computed.
void Evaluator::runNested (Evaluator& nested, const CFormula& nestedFormula, std::span<const double> arguments)
{
    const bool hasSameBars = nested.bars == bars;
    if (hasSameBars)
        nested.takeSeriesFrom (*this);
    const int errorCode = nested.runWith (nestedFormula, *context, arguments);
    if (hasSameBars)
        takeSeriesFrom (nested);
    if (errorCode != 0)
        throw Failure { errorCode };
}

void Evaluator::takeSeriesFrom (Evaluator& other)
{
    std::swap (barFields, other.barFields);
    std::swap (seriesPool, other.seriesPool);
}

// Converts the values of longer or shorter bars to the bars of this run.
Value Evaluator::placeByTime (const CDataArray& output, const Bars& outputBars, int outputPeriod)
{
    const auto latestBars = findLatestBars (*bars, period, outputBars, outputPeriod);
    auto series = makeSeries();
    for (size_t bar = 0; bar < latestBars.size(); ++bar)
        series->values[bar] = output.getValue (latestBars[bar]);
    if (output.isValid())
        setFirstBarWithValue (*series, static_cast<int> (std::ranges::lower_bound (latestBars, output.firstValid) - latestBars.begin()));
    return series;
}

// STKINDI ('SH600000', 'MACD.DIFF(12,26,9)', kind, period): computes an indicator for another security.
Value Evaluator::callOtherIndicator (int, Arguments arguments)
{
    const auto [nameAndOutput, parameters] = splitAt ('(', arguments[1].text);
    const auto [typedName, output] = splitAt ('.', nameAndOutput);
    const std::string name (typedName);
    const bool isKnown = store != nullptr && store->getFormula (name) != nullptr;
    const auto wantedPeriod = toWholeNumber (arguments[3].number);
    const bool isPeriod = wantedPeriod >= 0 && wantedPeriod <= yearBars;
    return getFormulaOutput ({ .formula = isKnown ? name : toUpperAscii (name), .output = toUpperAscii (output), .code = arguments[0].text,
                               .period = isPeriod ? static_cast<int> (wantedPeriod) : period }, readNumbers (parameters));
}
