#include "selection/conditions/SelectionRequest.h"

#include <charconv>

#include <dvex/filter.h>

#include "QZ_Common/Securities.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Callback.h"

namespace
{
constexpr const char* neverFulfilled = "NONE>0";         // the exchange has no such figure
constexpr const char *wholeMarket = "qz_1_sec_8", *shanghai = "SHind365", *shenzhen = "SZI00051";
constexpr const char *shanghaiStarMarket = "qz_1_sec_101", *shenzhenSmallCompanies = "SZI00052", *shenzhenChiNext = "SZI00131";

// The exchange reads numbers without an exponent.
std::string numberText (double number)
{
    char buffer[400];
    return { buffer, std::to_chars (buffer, buffer + sizeof (buffer), number, std::chars_format::fixed).ptr };
}

// Can this be the name of a figure at the exchange? Other texts would change the meaning of the whole filter.
bool isKeyWord (const juce::String& text)
{
    return text.isNotEmpty() && text.containsOnly ("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_");
}

// A user who looks for the value 3 also wants 2.8, which is 3 when rounded. Returns the limits between which values are
// rounded to `number`, with so many `decimals`.
std::pair<double, double> getLimitsBeforeRounding (double number, int decimals)
{
    // Half a step between two rounded numbers: 0.5 without decimals, 0.05 with one.
    const double halfStep = 0.5 * std::pow (10.0, -std::clamp (decimals, 0, 6));
    const double lower = number - halfStep, upper = number + halfStep;

    // 2.5 is rounded to 3, but 3.5 to 4. With limits that are a tiny bit lower, 2.5 counts as 3, and 3.5 doesn't.
    const double tiny = 1e-6 * halfStep;
    if (number > 0)
        return { lower - tiny, upper - tiny };

    // -2.5 is rounded to -3, but -3.5 to -4. Here, the limits must be a tiny bit higher.
    if (number < 0)
        return { lower + tiny, upper + tiny };

    // Neither -0.5 nor 0.5 is rounded to 0. Only values between the limits count, so both are left out already.
    return { lower, upper };
}

// Can the exchange find the shares that fulfil this condition? The exchange compares a figure of each company, such as
// the profit, with one value or two. `keyWord` is the exchange's name for the figure. Formulas can't be checked.
bool canBeChecked (const st_condition& condition)
{
    // Each value counts in a `unit`, such as 100 million yuan. An infinite result is no value.
    const bool hasFirstValue = condition.hasFirstCondition && std::isfinite (condition.firstValue * condition.unit);
    const bool hasSecondValue = condition.hasSecondCondition && std::isfinite (condition.secondValue * condition.unit);
    const bool needsSecondValue = condition.varType == static_cast<int> (Comparison::between);
    const bool hasAllValues = hasFirstValue && (hasSecondValue || ! needsSecondValue);

    // isKeyWord() refuses texts such as "ROE>0 or ROE", which would change the meaning of the whole search.
    return ! condition.isFormula && isKeyWord (condition.keyWord) && hasAllValues;
}

// A condition in the language of the exchange's filter, such as "PROFIT>500000000". If the exchange can't check the condition, no share fulfils it.
std::string makeTerm (const st_condition& condition)
{
    if (! canBeChecked (condition))
        return neverFulfilled;
    const auto keyWord = condition.keyWord.toStdString();
    const auto above = [&] (double value) { return keyWord + ">" + numberText (value * condition.unit); };
    const auto below = [&] (double value) { return keyWord + "<" + numberText (value * condition.unit); };
    const auto between = [&] (std::pair<double, double> limits) { return above (limits.first) + " and " + below (limits.second); };
    switch (static_cast<Comparison> (condition.varType))
    {
        case Comparison::above: return above (condition.firstValue);
        case Comparison::below: return below (condition.firstValue);
        case Comparison::equal: return between (getLimitsBeforeRounding (condition.firstValue, condition.decimalDigits));
        case Comparison::between: return between (std::minmax (condition.firstValue, condition.secondValue));
        case Comparison::none: default: return neverFulfilled;
    }
}

// Removes blocks whose shares all belong to another chosen block.
void removeBlocksWithinOthers (std::vector<std::string>& blocks)
{
    const auto isChosen = [&] (const char* id) { return std::ranges::find (blocks, id) != blocks.end(); };
    const bool isWholeMarketChosen = isChosen (wholeMarket) || (isChosen (shanghai) && isChosen (shenzhen));
    if (isWholeMarketChosen)
        blocks = { wholeMarket };
    if (isChosen (shanghai))
        std::erase (blocks, shanghaiStarMarket);
    if (isChosen (shenzhen))
        std::erase_if (blocks, [] (const auto& id) { return id == shenzhenSmallCompanies || id == shenzhenChiNext; });
}

// Leaves out shares with a risk warning. They have "ST" in their names.
std::vector<std::string> withoutRiskyShares (std::vector<std::string> codes)
{
    std::erase_if (codes, [] (const std::string& code) { return findName (code).contains ("ST"); });
    return codes;
}
}

// What the exchange is asked: a term for each condition, joined by "and" or "or".
std::string makeFilterText (const std::vector<st_condition>& conditions, bool allSatisfy)
{
    juce::StringArray terms;
    for (const auto& condition : conditions)
        terms.add (juce::String (makeTerm (condition)));
    return terms.joinIntoString (allSatisfy ? " and " : " or ").toStdString();
}

// Splits the ranges that the user has chosen into blocks of the exchange, and the stocks of his watch lists.
SelectionRange resolveRange (const std::vector<v1::stBlock>& ranges)
{
    if (ranges.empty())
        return { .blocks = { wholeMarket } };
    const auto watchLists = getWatchListGroups();
    SelectionRange result;
    for (const auto& range : ranges)
    {
        const auto watchList = std::ranges::find (watchLists, juce::String (range.id), &GroupName::text);
        const bool isWatchList = watchList != watchLists.end();
        if (isWatchList)
            for (const auto& code : getStocksOfGroup (*watchList))
                result.stocks.push_back (code.toStdString());
        else
            result.blocks.push_back (range.id);
    }
    removeBlocksWithinOthers (result.blocks);
    return result;
}

// Asks the exchange for the shares that fulfil the user's conditions, which `filterText` contains. It looks for them in
// a `range`: in blocks, which are groups of shares such as an industry, and among single stocks.
void CBasicSelectStockData::runFilter (SelectionRange range, std::string filterText, bool includeRiskyShares)
{
    // The exchange always sends risky shares, too. takeAnswer() removes them if the user doesn't want them.
    includesRiskyShares = includeRiskyShares;
    filter::Condi conditions { .conditionText = std::move (filterText) };
    const auto questionId = juce::Uuid().toString().toStdString();

    // takeAnswer() gets the answer, unless the user has started another search by then.
    filter::QZdata_f10Filter (questionId, std::move (range.blocks), std::move (conditions), std::move (range.stocks),
                              passOnLatest (*this, latestRequest, &CBasicSelectStockData::takeAnswer));
}

// Keeps the shares that the exchange has found, without risky ones if the user doesn't want these, and tells the page.
void CBasicSelectStockData::takeAnswer (const std::string& /*questionId*/, const std::vector<std::string>& shares, dvex::getter_indicator status)
{
    if (status == dvex::getter_indicator::failed)
        return runCallback (onFailure);
    result = includesRiskyShares ? shares : withoutRiskyShares (shares);
    runCallback (onSelectResult);
}
