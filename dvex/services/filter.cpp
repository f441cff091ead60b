// Which shares of a range fulfil conditions.
#include <dvex/filter.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "services/Service.h"

namespace
{
using service::Library;
using market::Exchange;
using runtime::split, runtime::trimmed;
namespace fieldIds = market::fieldIds;

struct QuoteField { const char* keyword; int field; };

constexpr QuoteField quoteFields[]                       // in the order of the predicates' keys
{
    { "NewPrice", fieldIds::price }, { "IncreaseRatio", fieldIds::change }, { "IncomeRatio", fieldIds::pe }, { "Volume", fieldIds::volume },
    { "NetRatio", fieldIds::pb }, { "TotalMarketValue", fieldIds::totalValue }, { "CirculateMarketValue", fieldIds::circulatingValue },
};

using Company = v1::Financial;
struct CompanyFigure { const char* keyword; double (*value) (const Company&); };
template <double Company::*figure> double read (const Company& company) { return company.*figure; }

constexpr CompanyFigure companyFigures[] {
    { "EPS", read<&Company::basicEps> }, { "BPS", read<&Company::netAssetsPerShare> }, { "ReservePS", read<&Company::reservePerShare> },
    { "UndistributedPS", read<&Company::undistributedPerShare> }, { "CashPS", read<&Company::cashPerShare> },
    { "ROE", read<&Company::roe> }, { "GrossMargin", read<&Company::grossMargin> }, { "NetMargin", read<&Company::netMargin> },
    { "OperatingMargin", read<&Company::operatingMargin> }, { "ProfitGrowth", read<&Company::profitGrowth> },
    { "IncomeGrowth", read<&Company::incomeGrowth> }, { "Income", [] (const Company& f) { return f.MainIncome(); } },
    { "NetProfit", [] (const Company& f) { return f.supplement() != nullptr ? f.supplement()->netProfit : std::nan (""); } },
    { "DebtRatio", read<&Company::debtRatio> },
    { "CurrentRatio", [] (const Company& f) { return f.currentLiabilities > 0 ? f.currentAssets / f.currentLiabilities : std::nan (""); } },
    { "TotalAssets", read<&Company::totalAssets> }, { "Equity", read<&Company::equity> }, { "TotalShares", read<&Company::totalShares> },
    { "FloatShares", [] (const Company& f) { return f.CirculateEquityA + f.CirculateEquityB; } } };

// A condition on one figure of a share, such as "EPS > 0.5". Without a sign, no share fulfils it.
struct Comparison
{
    const QuoteField* quoteField = nullptr;              // either of these two is compared
    const CompanyFigure* companyFigure = nullptr;
    char sign = 0;
    double number = 0;

    bool isFulfilledBy (double figure) const
    {
        switch (sign)
        {
            case '>': return figure > number;
            case '<': return figure < number;
            case '=': return std::round (figure * 100) == std::round (number * 100);     // to two decimals
            default:  return false;
        }
    }
};

template <typename Field, size_t count> const Field* findField (const Field (&fields)[count], const std::string& keyword)
{
    const auto* found = std::ranges::find (fields, keyword, &Field::keyword);
    return found != std::end (fields) ? found : nullptr;
}

// Reads a comparison such as "EPS > 0.5". No share fulfils a comparison that can't be read.
Comparison readComparison (const std::string& text)
{
    const auto sign = text.find_first_of ("<>=");
    if (sign == std::string::npos)
        return {};
    const auto keyword = trimmed (text.substr (0, sign)), number = trimmed (text.substr (sign + 1));
    Comparison comparison { .quoteField = findField (quoteFields, keyword), .companyFigure = findField (companyFigures, keyword) };
    const auto [end, error] = std::from_chars (number.data(), number.data() + number.size(), comparison.number);
    const bool isNumber = error == std::errc() && end == number.data() + number.size();
    const bool isKeywordKnown = comparison.quoteField != nullptr || comparison.companyFigure != nullptr;
    if (isNumber && isKeywordKnown)
        comparison.sign = text[sign];
    return comparison;
}

using Comparisons = std::vector<Comparison>;

// Reads "EPS > 0.5 and ROE > 10 or PE < 20": groups of comparisons. A share has to fulfil all comparisons of at least one group.
std::vector<Comparisons> readCondition (const std::string& text)
{
    std::vector<Comparisons> groups;
    for (const auto& groupText : split (text, " or "))
    {
        Comparisons group;
        for (const auto& comparison : split (groupText, " and "))
            if (! trimmed (comparison).empty())
                group.push_back (readComparison (comparison));
        if (! group.empty())
            groups.push_back (std::move (group));
    }
    return groups;
}

// The members of these blocks and the single stocks, each once. Indices are left out.
std::vector<std::string> sharesOf (const Exchange& exchange, const std::vector<std::string>& blocks, const std::vector<std::string>& stocks)
{
    std::vector<std::string> codes;
    const auto add = [&] (const std::string& code)
    {
        if (const auto* info = exchange.find (code); info != nullptr && ! info->isIndex())
            codes.push_back (info->code);
    };
    for (const auto& id : blocks)
        if (const auto* block = exchange.findBlock (id))
            std::for_each (block->members.begin(), block->members.end(), add);
    std::for_each (stocks.begin(), stocks.end(), add);
    std::sort (codes.begin(), codes.end());
    codes.erase (std::unique (codes.begin(), codes.end()), codes.end());
    return codes;
}

// Tells which shares of a list fulfil a condition. Their figures are read when the condition first needs them.
class Filter
{
public:
    Filter (const Exchange& itsExchange, const std::vector<std::string>& shares, const filter::Condi& itsCondition)
        : exchange (itsExchange), codes (shares), condition (itsCondition), companies (shares.size()) {}

    std::vector<std::string> chooseShares()
    {
        std::vector<std::string> chosen;
        for (size_t share = 0; share < codes.size(); ++share)
            if (accepts (share))
                chosen.push_back (codes[share]);
        return chosen;
    }

private:
    // Whether a share, given by its number in the list, fulfils the condition of a search. The condition can have
    // comparisons, such as "EPS > 0.5 or ROE > 10", and tests: functions that each judge one figure, such as the price.
    bool accepts (size_t share)
    {
        const bool hasComparisons = ! groupsOfComparisons.empty(), hasTests = ! condition.predicates.empty();

        // Without any condition, all shares are accepted.
        if (! hasComparisons && ! hasTests)
            return true;
        const auto isPassed = [&] (const auto& fieldAndTest) { return passesTest (fieldAndTest.first, fieldAndTest.second, share); };

        // The share must fulfil the comparisons, if there are any, and pass all tests.
        if (condition.allSatisfy)
            return (! hasComparisons || fulfilsComparisons (share)) && std::ranges::all_of (condition.predicates, isPassed);

        // Otherwise, the comparisons or a single test suffice.
        return (hasComparisons && fulfilsComparisons (share)) || std::ranges::any_of (condition.predicates, isPassed);
    }

    bool fulfilsComparisons (size_t share)
    {
        const auto isFulfilled = [&] (const Comparison& comparison) { return comparison.isFulfilledBy (figureOf (comparison, share)); };
        return std::ranges::any_of (groupsOfComparisons, [&] (const Comparisons& group) { return std::ranges::all_of (group, isFulfilled); });
    }

    bool passesTest (int field, const std::function<bool (double)>& test, size_t share)
    {
        const bool isFieldKnown = field >= 0 && field < std::ssize (quoteFields);
        if (! isFieldKnown || ! test)
            return false;
        const double figure = quoteOf (quoteFields[field], share);
        return ! std::isnan (figure) && test (figure);
    }

    // Reads the figure of a share that a comparison such as "EPS > 0.5" is about. It is either in the share's quote,
    // such as the price, or in what its company has published. `share` is the share's number in the list.
    double figureOf (const Comparison& comparison, size_t share)
    {
        if (comparison.quoteField != nullptr)
            return quoteOf (*comparison.quoteField, share);

        // The comparison names no known figure. `unknown` is NaN, which fulfils no comparison.
        if (comparison.companyFigure == nullptr)
            return dvex::unknown;

        // Null if the company has published nothing.
        const auto* company = findCompany (share);
        return company != nullptr ? comparison.companyFigure->value (*company) : dvex::unknown;
    }

    // Finds the published figures of a company, and keeps them for the next comparison.
    const v1::Financial* findCompany (size_t share)
    {
        auto& company = companies[share];
        if (! company.has_value())
            company = exchange.financial (codes[share]);
        return company->get();
    }

    // A figure of a share's quote. The first call reads it for all shares at once.
    double quoteOf (const QuoteField& field, size_t share)
    {
        auto& figures = quotes[field.field];
        if (figures.empty())
            figures = exchange.fieldValues (codes, field.field);
        return figures[share];
    }

    const Exchange& exchange;
    const std::vector<std::string>& codes;
    const filter::Condi& condition;
    const std::vector<Comparisons> groupsOfComparisons = readCondition (condition.conditionText);
    std::map<int, std::vector<double>> quotes;           // by field
    std::vector<std::optional<std::shared_ptr<v1::Financial>>> companies;        // as far as they were read; null: nothing published
};

// Reads a list of codes such as ["SH600000","SZ000001"].
std::vector<std::string> readCodes (const rapidjson::Document& list)
{
    std::vector<std::string> codes;
    if (list.IsArray())
        for (const auto& code : list.GetArray())
            if (code.IsString())
                codes.emplace_back (code.GetString(), code.GetStringLength());
    return codes;
}

// Gives the codes in an answer to the program's callback. `id` is the program's name for its request.
void giveCodes (const std::string& answer, dvex::getter_indicator status, const std::string& id, const filter::Callback& callback)
{
    // Testers can replace an answer by a text that isn't a list. The request then counts as failed.
    const auto codes = json::parse (answer);
    const bool isDamaged = ! answer.empty() && ! codes.IsArray();
    if (callback)
        callback (id, readCodes (codes), isDamaged ? dvex::getter_indicator::failed : status);
}
}

// Finds the shares that fulfil a condition, among single stocks and the members of blocks, which are groups of shares.
// The callback gets their codes later, on another thread, with the `id` by which the caller recognises his request.
void filter::QZdata_f10Filter (std::string id, std::vector<std::string> blocks, Condi condition, std::vector<std::string> stocks,
                               const Callback& callback)
{
    // The first step finds the shares, and returns a text with their codes, such as ["SH600000","SZ000001"].
    const auto findCodes = [=] (Library& library)
    {
        const auto shares = sharesOf (library.exchange, blocks, stocks);
        return json::Array (Filter (library.exchange, shares, condition).chooseShares()).text();
    };

    // The second step gets the text from the first, and gives the codes to the caller.
    const service::TextCallback passCodesOn = [=] (const std::string& textWithCodes, dvex::getter_indicator status)
    {
        giveCodes (textWithCodes, status, id, callback);
    };

    // Have both steps done later, on another thread.
    const service::Arguments argumentsForLog { runtime::joined (blocks, ","), condition.conditionText, std::to_string (stocks.size()) + " stocks" };
    service::answer ("filter::QZdata_f10Filter", argumentsForLog, passCodesOn, findCodes);
}
