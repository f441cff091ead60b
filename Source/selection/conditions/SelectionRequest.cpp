#include "selection/conditions/SelectionRequest.h"

#include <charconv>

#include <dvex/filter.h>

#include "QZ_Common/Securities.h"
#include "shell/framework/WatchLists.h"

namespace
{
constexpr const char* neverFulfilled = "NONE>0";         // the exchange has no such figure
constexpr const char *allShares = "qz_1_sec_8", *shanghai = "SHind365", *shenzhen = "SZI00051";
constexpr const char *starMarket = "qz_1_sec_101", *smallCompanies = "SZI00052", *chiNext = "SZI00131";

std::string numberText (double number)
{
    char buffer[400];
    return { buffer, std::to_chars (buffer, buffer + sizeof (buffer), number, std::chars_format::fixed).ptr };
}

bool isKeyWord (const juce::String& text)
{
    return text.isNotEmpty() && text.containsOnly ("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_");
}

std::string makeTerm (const st_condition& condition)
{
    if (condition.isFormula || ! condition.hasFirstCondition || ! isKeyWord (condition.keyWord)
        || ! std::isfinite (condition.firstValue * condition.unit))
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
        case Comparison::equal:                          // all values that are shown as this number; a half is shown as the one further from 0
        {
            const double number = condition.firstValue, half = 0.5 * std::pow (10.0, -std::clamp (condition.decimalDigits, 0, 6));
            const double little = 1e-6 * half, towardsZero = number > 0 ? -little : number < 0 ? little : 0.0;
            return between (number - half + towardsZero, number + half + towardsZero);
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

void foldBlocks (std::vector<std::string>& blocks)       // drops blocks that another one contains
{
    const auto has = [&] (const char* id) { return std::ranges::find (blocks, id) != blocks.end(); };
    if (has (allShares) || (has (shanghai) && has (shenzhen)))
    {
        blocks = { allShares };
        return;
    }
    if (has (shanghai))
        std::erase (blocks, starMarket);
    if (has (shenzhen))
        std::erase_if (blocks, [] (const auto& id) { return id == smallCompanies || id == chiNext; });
}

bool isST (const std::string& code) { return findName (code).contains ("ST"); }
}

std::string makeFilterText (const std::vector<st_condition>& conditions, bool allSatisfy)
{
    std::string text;
    for (const auto& condition : conditions)
        text += (text.empty() ? "" : allSatisfy ? " and " : " or ") + makeTerm (condition);
    return text;
}

SelectionRange resolveRange (const std::vector<v1::stBlock>& ranges)
{
    const auto& lists = getWatchLists();
    const auto groups = lists.getGroups && lists.getGroupStocks ? lists.getGroups() : std::vector<GroupName>();
    SelectionRange result;
    for (const auto& range : ranges)
    {
        const auto id = juce::String (range.id);
        const auto group = std::ranges::find (groups, id, &GroupName::text);
        if (group == groups.end())
            result.blocks.push_back (range.id);
        else
            for (const auto& code : lists.getGroupStocks (*group))
                result.stocks.push_back (code.toStdString());
    }
    if (ranges.empty())
        result.blocks = { allShares };
    foldBlocks (result.blocks);
    return result;
}

void CBasicSelectStockData::runFilter (SelectionRange range, std::string filterText, bool includeST)
{
    const auto answered = [number = request.startNew(), includeST]
        (CBasicSelectStockData& self, const std::string&, const std::vector<std::string>& codes, dvex::getter_indicator status)
    {
        if (! self.request.isLatest (number))
            return;
        const bool isFailed = status == dvex::getter_indicator::failed;
        if (! isFailed)
        {
            self.result = codes;
            if (! includeST)
                std::erase_if (self.result, isST);
        }
        if (const auto tell = isFailed ? self.onFailure : self.onSelectResult)
            tell();
    };
    filter::QZdata_f10Filter (juce::Uuid().toString().toStdString(), std::move (range.blocks),
                              { std::move (filterText), {}, true }, std::move (range.stocks), toMessageThread (*this, answered));
}
