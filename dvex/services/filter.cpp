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
    { "NewPrice", fieldIds::price }, { "IncreaseRatio", fieldIds::change }, { "IncomeRatio", fieldIds::pe }, { "Volume", 42 },
    { "NetRatio", fieldIds::pb }, { "TotalMarketValue", fieldIds::totalValue }, { "CirculateMarketValue", 260 },
};

struct CompanyFigure { const char* keyword; double (*value) (const v1::Financial&); };

constexpr CompanyFigure companyFigures[]
{
    { "EPS", [] (const v1::Financial& f) { return f.basicEps; } },
    { "BPS", [] (const v1::Financial& f) { return f.netAssetsPerShare; } },
    { "ReservePS", [] (const v1::Financial& f) { return f.reservePerShare; } },
    { "UndistributedPS", [] (const v1::Financial& f) { return f.undistributedPerShare; } },
    { "CashPS", [] (const v1::Financial& f) { return f.cashPerShare; } },
    { "ROE", [] (const v1::Financial& f) { return f.roe; } },
    { "GrossMargin", [] (const v1::Financial& f) { return f.grossMargin; } },
    { "NetMargin", [] (const v1::Financial& f) { return f.netMargin; } },
    { "OperatingMargin", [] (const v1::Financial& f) { return f.operatingMargin; } },
    { "ProfitGrowth", [] (const v1::Financial& f) { return f.profitGrowth; } },
    { "IncomeGrowth", [] (const v1::Financial& f) { return f.incomeGrowth; } },
    { "Income", [] (const v1::Financial& f) { return f.MainIncome(); } },
    { "NetProfit", [] (const v1::Financial& f) { return f.supplement() != nullptr ? f.supplement()->netProfit : std::nan (""); } },
    { "DebtRatio", [] (const v1::Financial& f) { return f.debtRatio; } },
    { "CurrentRatio", [] (const v1::Financial& f) { return f.currentLiabilities > 0 ? f.currentAssets / f.currentLiabilities : std::nan (""); } },
    { "TotalAssets", [] (const v1::Financial& f) { return f.totalAssets; } },
    { "Equity", [] (const v1::Financial& f) { return f.equity; } },
    { "TotalShares", [] (const v1::Financial& f) { return f.totalShares; } },
    { "FloatShares", [] (const v1::Financial& f) { return f.CirculateEquityA + f.CirculateEquityB; } },
};

struct Term
{
    int quote = -1;                                      // place in quoteFields
    double (*figure) (const v1::Financial&) = nullptr;
    char comparison = 0;                                 // 0: never fulfilled
    double number = 0;

    bool holds (double value) const
    {
        if (std::isnan (value))
            return false;
        switch (comparison)
        {
            case '>': return value > number;
            case '<': return value < number;
            case '=': return std::round (value * 100) == std::round (number * 100);
            default: return false;
        }
    }
};

using Terms = std::vector<Term>;                         // all must hold

// Reads a comparison such as "EPS > 0.5". One that can't be understood is never fulfilled.
Term readTerm (const std::string& text)
{
    Term term;
    const auto sign = text.find_first_of ("<>=");
    if (sign == std::string::npos)
        return term;

    const auto keyword = trimmed (text.substr (0, sign)), number = trimmed (text.substr (sign + 1));
    const auto [end, error] = std::from_chars (number.data(), number.data() + number.size(), term.number);
    const auto quote = std::find_if (std::begin (quoteFields), std::end (quoteFields),
                                     [&] (const QuoteField& field) { return keyword == field.keyword; });
    const auto figure = std::find_if (std::begin (companyFigures), std::end (companyFigures),
                                      [&] (const CompanyFigure& field) { return keyword == field.keyword; });
    if (quote != std::end (quoteFields))
        term.quote = static_cast<int> (quote - quoteFields);
    else if (figure != std::end (companyFigures))
        term.figure = figure->value;
    const bool isNumber = error == std::errc() && end == number.data() + number.size();
    const bool isKeywordKnown = term.quote >= 0 || term.figure != nullptr;
    if (isNumber && isKeywordKnown)
        term.comparison = text[sign];
    return term;
}

// Reads "EPS > 0.5 and ROE > 10 or PE < 20": groups of comparisons. A share has to fulfil all comparisons of at least one group.
std::vector<Terms> readCondition (const std::string& text)
{
    std::vector<Terms> groups;
    for (const auto& group : split (text, " or "))
    {
        Terms terms;
        for (const auto& term : split (group, " and "))
            if (const auto content = trimmed (term); ! content.empty())
                terms.push_back (readTerm (content));
        if (! terms.empty())
            groups.push_back (std::move (terms));
    }
    return groups;
}

// The shares of the blocks and the single shares, each once and without indices.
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

// What conditions ask of the shares of a list, each read when it is first asked for: quotes of all shares at once, company figures one by one.
class Figures
{
public:
    Figures (const Exchange& itsExchange, const std::vector<std::string>& shares)
        : exchange (itsExchange), codes (shares), companies (shares.size()) {}

    // NaN: not known.
    double quote (int place, size_t share)               // place: in quoteFields
    {
        auto& values = quotes[place];
        if (values.empty())
            values = exchange.fieldValues (codes, quoteFields[place].field);
        return values[share];
    }

    double valueOf (const Term& term, size_t share)
    {
        if (term.quote >= 0)
            return quote (term.quote, share);
        if (term.figure == nullptr)
            return std::nan ("");
        auto& company = companies[share];
        const bool wasRead = company.has_value();
        if (! wasRead)
            company = exchange.financial (codes[share]);
        const auto& published = *company;
        return published != nullptr ? term.figure (*published) : std::nan ("");
    }

private:
    const Exchange& exchange;
    const std::vector<std::string>& codes;
    std::vector<double> quotes[std::size (quoteFields)];
    std::vector<std::optional<std::shared_ptr<v1::Financial>>> companies;        // empty: not read yet; null: nothing published
};

// The shares that fulfil a condition. It consists of a text and of functions that test a quote each. `allSatisfy`: both must hold, else
// one of them is enough.
std::vector<std::string> choose (const Exchange& exchange, const std::vector<std::string>& codes, const filter::Condi& condition)
{
    const auto groups = readCondition (condition.conditionText);
    const auto& predicates = condition.predicates;
    if (groups.empty() && predicates.empty())
        return codes;

    Figures figures (exchange, codes);
    std::vector<std::string> chosen;
    for (size_t share = 0; share < codes.size(); ++share)
    {
        const auto holds = [&] (const Term& term) { return term.holds (figures.valueOf (term, share)); };
        const auto allHold = [&] (const Terms& terms) { return std::ranges::all_of (terms, holds); };
        const auto accepts = [&] (const auto& predicate)
        {
            const auto& [place, test] = predicate;
            if (place < 0 || place >= std::ssize (quoteFields) || ! test)
                return false;
            const double value = figures.quote (place, share);
            return ! std::isnan (value) && test (value);
        };

        const bool hasText = ! groups.empty();
        const bool textHolds = std::ranges::any_of (groups, allHold);
        const bool isChosen = condition.allSatisfy ? (textHolds || ! hasText) && std::ranges::all_of (predicates, accepts)
                                                   : textHolds || std::ranges::any_of (predicates, accepts);
        if (isChosen)
            chosen.push_back (codes[share]);
    }
    return chosen;
}
}

void filter::QZdata_f10Filter (std::string id, std::vector<std::string> blocks, Condi condition, std::vector<std::string> stocks,
                               const std::function<void (const std::string& id, const std::vector<std::string>& codes,
                                                         dvex::getter_indicator)>& callback)
{
    const auto arguments = service::Arguments { runtime::joined (blocks, ","), condition.conditionText, std::to_string (stocks.size()) + " stocks" };
    const auto finished = [callback, id] (const std::string& text, dvex::getter_indicator status)
    {
        std::vector<std::string> codes;
        const auto answer = json::parse (text);
        if (answer.IsArray())
            for (const auto& code : answer.GetArray())
                if (code.IsString())
                    codes.emplace_back (code.GetString(), code.GetStringLength());
        if (callback)
            callback (id, codes, text.empty() || answer.IsArray() ? status : dvex::getter_indicator::failed);
    };
    service::answer ("filter::QZdata_f10Filter", arguments, service::TextCallback (finished), [=] (Library& library)
    {
        return json::Array (choose (library.exchange, sharesOf (library.exchange, blocks, stocks), condition)).text();
    });
}
