#include "selection/conditions/SelectionRequest.h"

#include <charconv>

#include <dvex/filter.h>

#include "QZ_Common/Securities.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Callback.h"

namespace
{
constexpr const char* neverFulfilled = "NONE>0";         // the exchange has no such figure
constexpr const char *allShares = "qz_1_sec_8", *shanghai = "SHind365", *shenzhen = "SZI00051";
constexpr const char *starMarket = "qz_1_sec_101", *smallCompanies = "SZI00052", *chiNext = "SZI00131";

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

// The values that are rounded to `number`, between two ends that don't belong to them. A half is rounded away from 0: 2.5 becomes 3, and 3.5 becomes
// 4. So both ends lie a little nearer to 0: then 2.5 is among the values for 3, and 3.5 isn't.
std::pair<double, double> getValuesRoundedTo (double number, int decimals)
{
    const double half = 0.5 * std::pow (10.0, -std::clamp (decimals, 0, 6)), little = 1e-6 * half;
    const double towardsZero = number == 0.0 ? 0.0 : std::copysign (little, -number);
    return { number - half + towardsZero, number + half + towardsZero };
}

// A condition in the language of the exchange's filter, such as "PROFIT>500000000". No share fulfils a formula or an incomplete condition.
std::string makeTerm (const st_condition& condition)
{
    const bool isComplete = condition.hasFirstCondition && isKeyWord (condition.keyWord) && std::isfinite (condition.firstValue * condition.unit);
    if (condition.isFormula || ! isComplete)
        return neverFulfilled;

    const auto keyWord = condition.keyWord.toStdString();
    const auto between = [&] (double low, double high)
    {
        return keyWord + ">" + numberText (low * condition.unit) + " and " + keyWord + "<" + numberText (high * condition.unit);
    };
    switch (static_cast<Comparison> (condition.varType))
    {
        case Comparison::above: return keyWord + ">" + numberText (condition.firstValue * condition.unit);
        case Comparison::below: return keyWord + "<" + numberText (condition.firstValue * condition.unit);
        case Comparison::equal:
        {
            const auto [low, high] = getValuesRoundedTo (condition.firstValue, condition.decimalDigits);
            return between (low, high);
        }
        case Comparison::between:
            if (condition.hasSecondCondition && std::isfinite (condition.secondValue * condition.unit))
                return between (std::min (condition.firstValue, condition.secondValue), std::max (condition.firstValue, condition.secondValue));
            return neverFulfilled;
        case Comparison::none: break;
        default: break;
    }
    return neverFulfilled;
}

// Removes blocks whose shares all belong to another chosen block.
void removeContainedBlocks (std::vector<std::string>& blocks)
{
    const auto isChosen = [&] (const char* id) { return std::ranges::find (blocks, id) != blocks.end(); };
    if (isChosen (allShares) || (isChosen (shanghai) && isChosen (shenzhen)))
    {
        blocks = { allShares };
        return;
    }
    if (isChosen (shanghai))
        std::erase (blocks, starMarket);
    if (isChosen (shenzhen))
        std::erase_if (blocks, [] (const auto& id) { return id == smallCompanies || id == chiNext; });
}

// Shares in special treatment have "ST" in their names.
bool isST (const std::string& code) { return findName (code).contains ("ST"); }
}

// What the exchange is asked: a term for each condition, joined by "and" or "or".
std::string makeFilterText (const std::vector<st_condition>& conditions, bool allSatisfy)
{
    juce::StringArray terms;
    for (const auto& condition : conditions)
        terms.add (juce::String (makeTerm (condition)));
    return terms.joinIntoString (allSatisfy ? " and " : " or ").toStdString();
}

// What a selection looks through: blocks of the exchange, and the shares in the user's watch lists. Without a range, it is all shares.
SelectionRange resolveRange (const std::vector<v1::stBlock>& ranges)
{
    const auto& access = getWatchLists();
    const auto watchLists = access.getGroups && access.getGroupStocks ? access.getGroups() : std::vector<GroupName>();
    SelectionRange result;
    for (const auto& range : ranges)
    {
        const auto id = juce::String (range.id);
        const auto watchList = std::ranges::find (watchLists, id, &GroupName::text);
        const bool isBlock = watchList == watchLists.end();
        if (isBlock)
            result.blocks.push_back (range.id);
        else
            for (const auto& code : access.getGroupStocks (*watchList))
                result.stocks.push_back (code.toStdString());
    }
    if (ranges.empty())
        result.blocks = { allShares };
    removeContainedBlocks (result.blocks);
    return result;
}

// Asks the exchange for the shares of the range that pass the filter. Answers to earlier questions are ignored.
void CBasicSelectStockData::runFilter (SelectionRange range, std::string filterText, bool includeST)
{
    const auto answered = [number = request.startNew(), includeST]
        (CBasicSelectStockData& self, const std::string&, const std::vector<std::string>& codes, dvex::getter_indicator status)
    {
        if (! self.request.isLatest (number))
            return;
        if (status == dvex::getter_indicator::failed)
            return runCallback (self.onFailure);
        self.result = codes;
        if (! includeST)
            std::erase_if (self.result, isST);
        runCallback (self.onSelectResult);
    };
    filter::Condi conditions;
    conditions.conditionText = std::move (filterText);
    const auto questionId = juce::Uuid().toString().toStdString();
    filter::QZdata_f10Filter (questionId, std::move (range.blocks), std::move (conditions), std::move (range.stocks),
                              toMessageThread (*this, answered));
}
