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

constexpr bool isPeriod (int64_t number) { return number >= minuteBars && number <= yearBars; }
constexpr bool isWithinDay (int period) { return period >= minuteBars && period <= hourBars; }

int64_t getWeekFromSunday (int64_t daysSince1970) { constexpr int firstSunday = 3; return divideDown (daysSince1970 - firstSunday, 7); }

int64_t getMinute (int64_t time) { return divideDown (time, 60); }

// Numbers the five minutes in which a time lies. 10:30 still belongs to those that began at 10:25.
int64_t getFiveMinutesUpTo (int64_t time) { return divideDown (time - 1, 300); }

// Numbers the bars of a chart, which each last for a period such as a day.
// Bars of two shares are from the same time if they have the same number.
int64_t getPeriodNumber (int64_t endOfBar, int period)
{
    if (period == minuteBars)
        return getMinute (endOfBar);

    // Longer bars within a day are told apart by their last five minutes.
    if (isWithinDay (period))
        return getFiveMinutesUpTo (endOfBar);

    const MarketTime date (endOfBar);
    switch (period)
    {
        case dayBars:      return date.days;
        case weekBars:     return getWeekFromSunday (date.days);
        case monthBars:    return date.year * 12 + date.month;
        case quarterBars:  return date.year * 4 + (date.month - 1) / 3;
        case halfYearBars: return date.year * 2 + (date.month - 1) / 6;
        case yearBars:     return date.year;

        // For an unknown period, each bar has a number of its own.
        default:           return endOfBar;
    }
}

// How long a bar lasts, in seconds; 0 for bars of a day and longer.
int64_t getLengthWithinDay (int period)
{
    constexpr int64_t lengths[] = { 60, 300, 900, 1800, 3600 };
    return isWithinDay (period) ? lengths[period] : 0;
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

// Gives one field of a bar, which sums up the trades in a share during a day, for example.
// Formulas read the fields of other shares and of indices, such as the highest price by "SH000001$HIGH".
double getField (const v1::HisQuote& bar, int field)
{
    // Stored formulas choose a field by its number, so the order never changes.
    // The functions INDEXO to INDEXDEC, which read an index, have the same order.
    enum { openField, highField, lowField, closeField, volumeField, amountField, advancesField, declinesField };
    switch (field)
    {
        case openField:     return bar.open;
        case highField:     return bar.high;
        case lowField:      return bar.low;
        case volumeField:   return static_cast<double> (bar.volume);
        case amountField:   return bar.amount;

        // How many shares of an index have risen (advances) or fallen (declines). Bars don't contain these numbers.
        case advancesField: case declinesField: return 0;
        default:            return bar.close;
    }
}

std::string_view getTextBefore (char separator, std::string_view text) { return text.substr (0, text.find (separator)); }

// The text after a separator. Without a separator, it is empty.
std::string_view getTextAfter (char separator, std::string_view text)
{
    return text.substr (std::min (getTextBefore (separator, text).size() + 1, text.size()));
}

// The numbers in a text such as "12, 26, 9)", up to the first that can't be read.
std::vector<double> readNumbers (std::string_view text)
{
    std::vector<double> numbers;
    while (! text.empty())
    {
        std::string_view word = getTextBefore (',', text);
        word.remove_prefix (std::min (word.find_first_not_of (' '), word.size()));
        double number = 0;
        if (std::from_chars (word.data(), word.data() + word.size(), number).ec != std::errc())
            break;
        numbers.push_back (number);
        text = getTextAfter (',', text);
    }
    return numbers;
}

// Goes through the bars of a security in the order of time. It stays at the last one.
struct BarReader
{
    const v1::HisQuote *current, *last;
    int period;

    int64_t getNumber() const { return getPeriodNumber (current->time, period); }

    void skipBarsBefore (int64_t periodNumber)
    {
        while (current != last && getNumber() < periodNumber)
            ++current;
    }

    void skipOneBarOf (int64_t periodNumber)
    {
        if (current != last && getNumber() == periodNumber)
            ++current;
    }
};

// Finds for each bar of a security, such as each day, the bar of another security from the same time.
// If there is none, the next later bar is taken, or the last bar if none is later.
std::vector<const v1::HisQuote*> findBarsOfSameTime (const std::vector<v1::HisQuote>& bars, const std::vector<v1::HisQuote>& otherBars, int period)
{
    if (otherBars.empty())
        return {};
    std::vector<const v1::HisQuote*> found;
    BarReader other { .current = &otherBars.front(), .last = &otherBars.back(), .period = period };
    for (const auto& bar : bars)
    {
        // Bars from the same time have the same number.
        const int64_t periodNumber = getPeriodNumber (bar.time, period);
        other.skipBarsBefore (periodNumber);
        found.push_back (other.current);

        // The next bar may have the same number. If both securities have bars with the numbers 7, 7 and 8, the second 7
        // of one security belongs to the second 7 of the other.
        other.skipOneBarOf (periodNumber);
    }
    return found;
}

// The end of a bar's first part, which is as long as the shorter one of both periods: with an hour and five minutes, 9:35 for the hour from 9:30.
int64_t getEndOfFirstPart (const v1::HisQuote& bar, int period, int otherPeriod)
{
    const int64_t length = getLengthWithinDay (period), otherLength = getLengthWithinDay (otherPeriod);      // 0 for a day or longer
    return bar.time - length + std::min (length, otherLength);
}

// Numbers the time from which on a bar has begun, for bars of another period. An hour from 9:30 on, for example, has
// begun for the five minutes that end at 9:35. The number is one of the longer period, so here of the hour.
int64_t getNumberOfBegin (const v1::HisQuote& bar, int period, int otherPeriod)
{
    return getPeriodNumber (getEndOfFirstPart (bar, period, otherPeriod), std::max (period, otherPeriod));
}

// Finds for each bar the latest one of another period that has begun by then: for each day, for example, its week.
// The result has the indices of these other bars, or -1 where none has begun.
std::vector<int> findLatestBars (const std::vector<v1::HisQuote>& bars, int period, const std::vector<v1::HisQuote>& otherBars, int otherPeriod)
{
    // All bars are numbered by the longer period: days and weeks by the number of the week. So each day gets the week
    // in which the day lies, and each week gets its last day.
    const int longerPeriod = std::max (period, otherPeriod);
    std::vector<int> latestIndices;
    size_t begunCount = 0;
    for (const auto& bar : bars)
    {
        // Count the other bars that have begun by now. The latest of them is the result.
        const int64_t now = getPeriodNumber (bar.time, longerPeriod);
        while (begunCount < otherBars.size() && getNumberOfBegin (otherBars[begunCount], otherPeriod, period) <= now)
            ++begunCount;
        latestIndices.push_back (static_cast<int> (begunCount) - 1);
    }
    return latestIndices;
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

// Puts a typed formula name in capitals, unless a formula has exactly this name.
std::string correctFormulaName (const std::string& typed, const CFormulaMgr* formulas)
{
    const bool isCorrect = formulas != nullptr && formulas->getFormula (typed) != nullptr;
    return isCorrect ? typed : toUpperAscii (typed);
}

}

// Carries out an instruction that reads prices of another security, or values of another formula. They go on the stack.
void Evaluator::loadReference (const Instruction& instruction)
{
    // A damaged formula may ask for more than there is.
    if (stack.size() < instruction.argumentCount() || instruction.referenceIndex() >= formula->references.size())
        throw Failure { runFailed };

    const auto parameters = takeParameters (stack, instruction.argumentCount());
    if (instruction.readsSecurity())
        push (getQuoteOrCapital (formula->references[instruction.referenceIndex()].name, instruction.field()));
    else if (instruction.readsFormula())
        push (getFormulaOutput (makeReference (instruction), parameters));
    else
        push (Value::makeInvalidSeries());
}

// Which values of another formula an instruction reads. This formula may run for weeks instead of days, for example.
Evaluator::Reference Evaluator::makeReference (const Instruction& instruction) const
{
    const auto& source = formula->references[instruction.referenceIndex()];
    Reference reference { .formula = source.name, .output = source.output, .code = code };
    reference.period = getPeriodOfCode (instruction.periodCode(), period);
    reference.readsBarBefore = instruction.readsBarBefore();
    return reference;
}

// The prices of another security, or how many shares it has.
Value Evaluator::getQuoteOrCapital (const std::string& otherCode, int field)
{
    if (field != capitalField)
        return getQuote (otherCode, field);
    const double capital = dataSource != nullptr ? dataSource->getSecurityInfo (otherCode).capital : 0;
    return capital > 0 ? Value (makeConstant (capital)) : Value();
}

// The bars of any security and period. They are fetched only once for a formula and all formulas that it refers to.
std::shared_ptr<const Evaluator::Bars> Evaluator::getBars (const std::string& otherCode, int otherPeriod)
{
    if (otherCode == code && otherPeriod == period)
        return bars;
    auto& fetchedBars = context->bars[{ otherCode, otherPeriod }];
    if (fetchedBars == nullptr)
        fetchedBars = std::make_shared<const Bars> (dataSource != nullptr ? dataSource->getBarSeries (otherCode, otherPeriod) : Bars());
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
    if (otherCode.empty() || dataSource == nullptr || barCount == 0)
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

// A formula computes series of values for a chart, its outputs, and may use an output of another formula. This runs
// the other formula, and gives the output that `reference` asks for.
Value Evaluator::getFormulaOutput (const Reference& reference, std::span<const double> arguments)
{
    // Some formulas may only be used with certain accounts. For other users, they have no values.
    const auto otherFormula = findReferencedFormula (reference.formula);
    if (! mayRead (*otherFormula))
        return {};

    // The other formula may run for another security (a share or an index), or for weeks instead of days.
    Evaluator otherRun (dataSource, store);
    prepareRun (otherRun, reference.code, reference.period);
    runOtherFormula (otherRun, *otherFormula, arguments);

    // A reference that names no output means the one that is called like the formula, in capitals.
    const auto outputName = reference.output.empty() ? toUpperAscii (reference.formula) : reference.output;
    const auto* output = findOutput (otherRun.results, outputName);
    if (output == nullptr || ! output->data->isValid())
        return {};

    // Some references ask for the values of the bar before. A bar is a day, a week or another period with its prices.
    if (reference.readsBarBefore)
        delayByOneBar (*output->data);
    return convertToOwnBars (output->data, otherRun);
}

// Prepares the run of another formula with the data of a security. It fails if the security has no bars.
void Evaluator::prepareRun (Evaluator& otherRun, const std::string& otherCode, int otherPeriod)
{
    const bool isSameSecurity = otherCode == code;
    otherRun.code = otherCode;
    otherRun.period = otherPeriod;
    otherRun.security = isSameSecurity ? security : dataSource->getSecurityInfo (otherCode);
    otherRun.extra = isSameSecurity ? extra : dataSource->getExtraSeries (otherCode);
    otherRun.bars = getBars (otherCode, otherPeriod);
    otherRun.barCount = static_cast<int> (otherRun.bars->size());
    if (otherRun.barCount == 0)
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

// Runs another formula. If it has the same bars, it borrows the series that were already computed for them, and gives them back.
void Evaluator::runOtherFormula (Evaluator& otherRun, const CFormula& otherFormula, std::span<const double> arguments)
{
    const bool hasSameBars = otherRun.bars == bars;
    if (hasSameBars)
        moveSeriesTo (otherRun);
    const int errorCode = otherRun.runWith (otherFormula, *context, arguments);
    if (hasSameBars)
        otherRun.moveSeriesTo (*this);
    if (errorCode != 0)
        throw Failure { errorCode };
}

// A formula may use values that another one has computed (`output`), one for each bar. A bar is a period with its
// prices, such as a day, and the other formula's bars may be longer or shorter. This gives each own bar the latest
// value that there is by then.
Value Evaluator::convertToOwnBars (const Series& output, const Evaluator& otherRun)
{
    if (otherRun.bars == bars)
        return output;
    auto series = makeSeries();
    if (! output->isValid())
        return series;

    // For each own bar, this has the index of the latest other bar.
    const auto otherIndices = findLatestBars (*bars, period, *otherRun.bars, otherRun.period);

    // The first other bars may have no value: an average over ten weeks, for example, begins with the tenth week. So
    // find the first own bar whose other bar has a value.
    const int firstOtherBarWithValue = output->firstValid;
    const auto firstWithValue = std::ranges::lower_bound (otherIndices, firstOtherBarWithValue);
    const auto firstOwnBar = static_cast<size_t> (firstWithValue - otherIndices.begin());

    for (size_t bar = firstOwnBar; bar < otherIndices.size(); ++bar)
        series->values[bar] = output->getValue (otherIndices[bar]);
    setFirstBarWithValue (*series, static_cast<int> (firstOwnBar));
    return series;
}

// STKINDI (code, indicator, type, period) computes an indicator, such as 'MACD.DIFF(12,26,9)', for another security. The type doesn't matter.
Value Evaluator::callOtherIndicator (int, Arguments arguments)
{
    const std::string& indicator = arguments[1].text;
    const auto name = getTextBefore ('(', indicator), parameters = getTextAfter ('(', indicator);
    const auto wantedPeriod = toWholeNumber (arguments[3].number);
    Reference reference;
    reference.formula = correctFormulaName (std::string (getTextBefore ('.', name)), store);
    reference.output = toUpperAscii (getTextAfter ('.', name));
    reference.code = arguments[0].text;
    reference.period = isPeriod (wantedPeriod) ? static_cast<int> (wantedPeriod) : period;
    return getFormulaOutput (reference, readNumbers (parameters));
}
