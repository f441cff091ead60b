// Rankings by what companies earn: 一致预期, what research expects of the running year, and 价值策略, a low price for a sound profit.
#include "market/ArticleSchedule.h"
#include "market/Averages.h"
#include "market/Parts.h"
#include "market/Random.h"
#include "market/ShareFigures.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::fixedText, market::medianOf;
namespace fieldIds = market::fieldIds;
constexpr auto kindOfRatio = Kind::price;                // pages write a ratio like a price, with two decimals

template <typename Share> double medianFigure (const std::vector<Share>& shares, double Share::*figure)
{
    std::vector<double> figures;
    for (const auto& share : shares)
        figures.push_back (share.*figure);
    return medianOf (figures);
}

// What research expects of a company's profit in the running year. Growth is in percent.
struct Forecast
{
    double revision() const { return growth - formerGrowth; }      // since the former forecast; NaN: this is the first one
    bool isRaised() const { return revision() > 0; }

    std::string code;
    double growth = 0, formerGrowth = 0, eps = 0;
    int    researchHouses = 0, year = 0;
};

// How many research houses write about a share: at random, but always the same number for a share.
int countResearchHouses (const Library& library, const std::string& code)
{
    constexpr uint64_t subject = 0xf0;                   // other random numbers of a share have other subjects
    constexpr uint64_t fewest = 2, most = market::researchHouses.size();
    const auto randomNumber = market::randomBits (market::hashText (code), library.settings.market.seed, subject);
    return static_cast<int> (fewest + randomNumber % (most - fewest + 1));
}

// Research houses are firms that judge companies for investors. This finds what they expect of each company whose profit
// is to grow by less than 200 percent.
std::vector<Forecast> readForecasts (const Library& library)
{
    constexpr double growthLimit = 2;
    const auto& codes = allShareCodes (library.exchange);

    // Several threads share the work, so each company has a place of its own in the list.
    std::vector<Forecast> forecasts (codes.size());
    market::parallelFor (codes.size(), [&] (size_t i)
    {
        // Here, growth is a fraction: 0.1 stands for 10%. `eps` is the profit per share.
        const auto expected = newestForecastOf (library.exchange, codes[i]);
        if (expected.growth > 0 && expected.growth < growthLimit)
            forecasts[i] = { .code = codes[i], .growth = 100 * expected.growth, .formerGrowth = 100 * expected.formerGrowth, .eps = expected.eps,
                             .researchHouses = countResearchHouses (library, codes[i]), .year = expected.year };
    });

    // The places of all other companies have stayed empty.
    std::erase_if (forecasts, [] (const Forecast& forecast) { return forecast.code.empty(); });
    return forecasts;
}

// A sentence on a share in the table: the expected growth, and how it differs from the former forecast.
std::string reasonOf (const Forecast& forecast)
{
    const auto text = std::to_string (forecast.researchHouses) + "家机构平均预期" + std::to_string (forecast.year) + "年净利润增长"
                    + fixedText (forecast.growth, 2) + "%，";
    if (std::isnan (forecast.formerGrowth))
        return text + "这是对这一年的首次预期。";
    return text + "比上次" + (forecast.revision() > 0 ? "上调" : "下调") + fixedText (std::abs (forecast.revision()), 2) + "个百分点。";
}

void listForecasts (const Exchange& exchange, std::vector<Forecast> forecasts, FigureTable& table)
{
    forecasts.resize (std::min (forecasts.size(), maxTableRows));
    const auto codes = codesOf (forecasts);
    const auto prices = exchange.fieldValues (codes, fieldIds::price), previousCloses = exchange.fieldValues (codes, fieldIds::previousClose);
    table.picture = pictureOfIndustries (exchange, "表中各股来自的行业", codes);
    table.columns = { { "年度" }, { "预期净利增速", Kind::percent }, { "上次预期", Kind::percent }, { "调整（百分点）", Kind::points }, { "预期每股收益", Kind::price },
                      { "预期市盈率", kindOfRatio }, { "机构数", Kind::number } };
    for (size_t i = 0; i < forecasts.size(); ++i)
    {
        const auto& forecast = forecasts[i];
        const double price = prices[i] > 0 ? prices[i] : previousCloses[i];
        const std::vector<json::Value> cells { std::to_string (forecast.year), forecast.growth, orNull (forecast.formerGrowth),
                                               orNull (forecast.revision()), forecast.eps, orNull (price / forecast.eps), forecast.researchHouses };
        table.rows.push_back (rowOf (exchange, forecast.code, cells, reasonOf (forecast)));
    }
}

// The companies of which research expects more than before, the most raised first.
std::vector<Forecast> mostRaised (std::vector<Forecast> forecasts)
{
    std::erase_if (forecasts, std::not_fn (&Forecast::isRaised));
    std::ranges::stable_sort (forecasts, std::greater(), &Forecast::revision);
    return forecasts;
}

std::vector<Forecast> fastestGrowing (std::vector<Forecast> forecasts)
{
    std::ranges::stable_sort (forecasts, std::greater(), &Forecast::growth);
    return forecasts;
}

// A share with a low price for a sound profit. Its return on equity is in percent, and covers the last four quarters.
struct CheapShare
{
    std::string code;
    double priceToProfit = 0, returnOnEquity = 0;
    v1::Dyna quote {};
    std::shared_ptr<v1::Financial> report;
};

// Finds the shares with a low ratio of price to profit and a high return on equity. Those with the largest turnover come first.
std::vector<CheapShare> findCheapShares (const Exchange& exchange)
{
    constexpr double highestPriceToProfit = 25, lowestReturn = 10;
    const auto& all = allShareCodes (exchange);
    const auto pricesToProfit = exchange.fieldValues (all, fieldIds::pe), pricesToBookValue = exchange.fieldValues (all, fieldIds::pb);
    std::vector<CheapShare> shares;
    for (size_t i = 0; i < all.size(); ++i)
    {
        const double returnOnEquity = 100 * pricesToBookValue[i] / pricesToProfit[i];    // (price/book value) / (price/profit) = profit/book value
        const bool isCheap = pricesToProfit[i] > 0 && pricesToProfit[i] < highestPriceToProfit;
        if (isCheap && returnOnEquity > lowestReturn)
            shares.push_back ({ .code = all[i], .priceToProfit = pricesToProfit[i], .returnOnEquity = returnOnEquity });
    }
    const auto quotes = exchange.quotesOn (codesOf (shares), market::midnightOf (newestTradedDay (exchange)));
    market::parallelFor (shares.size(), [&] (size_t i)
    {
        shares[i].quote = quotes[i];
        shares[i].report = exchange.financial (shares[i].code);
    });
    std::erase_if (shares, [] (const CheapShare& share) { return share.report == nullptr; });
    std::ranges::stable_sort (shares, std::greater(), [] (const CheapShare& share) { return share.quote.amount; });
    return shares;
}

// Adds facts that stand above a table of cheap shares: what is typical of them, and how many rose and fell on a day.
// `dayName` is what the page calls that day.
void addMediansAndMoves (const std::vector<CheapShare>& shares, const std::string& dayName, FigureTable& table)
{
    const auto risingCount = std::ranges::count_if (shares, [] (const CheapShare& share) { return share.quote.changePercent > 0; });
    const auto fallingCount = std::ranges::count_if (shares, [] (const CheapShare& share) { return share.quote.changePercent < 0; });

    // The first two facts are medians: of the price as a multiple of the yearly profit per share, and of the return on
    // equity, which is the profit of the last four quarters in percent of the company's own capital.
    table.facts.push_back ({ "市盈率中位数", fixedText (medianFigure (shares, &CheapShare::priceToProfit), 2) });
    table.facts.push_back ({ "净资产收益率中位数", fixedText (medianFigure (shares, &CheapShare::returnOnEquity), 2) + "%", "近四季" });
    table.facts.push_back ({ dayName + "上涨", std::to_string (risingCount) + "只", "下跌" + std::to_string (fallingCount) + "只" });
}

// Fills the table with shares that have a low price for the profit of their company.
void listCheapShares (const Exchange& exchange, const std::vector<CheapShare>& shares, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", kindOfRatio },
                      { "近四季净资产收益率", Kind::part }, { "资产负债率", Kind::part }, { "成交额", Kind::number } };
    for (const auto& share : shares | std::views::take (maxTableRows))
    {
        const auto& quote = share.quote;
        const bool isTraded = quote.last > 0;
        const std::vector<json::Value> cells { valueIf (isTraded, quote.last), valueIf (isTraded, quote.changePercent), share.priceToProfit,
                                               share.returnOnEquity, share.report->debtRatio, valueIf (quote.amount > 0, quote.amount) };
        table.rows.push_back (rowOf (exchange, share.code, cells));
    }
}

// Facts above the table of forecasts: how many companies are to grow, and how many forecasts were raised or lowered.
std::vector<FigureTable::Fact> countForecasts (const std::vector<Forecast>& forecasts)
{
    const auto raisedCount = std::ranges::count_if (forecasts, &Forecast::isRaised);
    const auto loweredCount = std::ranges::count_if (forecasts, [] (const Forecast& forecast) { return forecast.revision() < 0; });
    return { { "预期利润增长", std::to_string (forecasts.size()) + "只" },
             { "比上次上调", std::to_string (raisedCount) + "只", "下调" + std::to_string (loweredCount) + "只" } };
}

// By how much the forecast for a company was raised, in percentage points.
std::string raiseText (const Forecast& forecast) { return "上调" + fixedText (forecast.revision(), 2) + "个百分点"; }
}

// Fills a table of a web page with companies whose profit is expected to grow. Forecasts change with time: the table of
// the kind "yq_up" only lists companies of which more is expected than before.
void rankForecasts (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto forecasts = readForecasts (library);
    const bool listsOnlyRaised = kind == "yq_up";
    const auto listed = listsOnlyRaised ? mostRaised (forecasts) : fastestGrowing (forecasts);

    // Above the table stand the numbers of forecasts, and the median growth of all of them, listed or not.
    table.facts = countForecasts (forecasts);
    if (! listed.empty())
        table.facts.push_back (percentFact ("预期增速中位数", medianFigure (forecasts, &Forecast::growth)));

    // The last fact names the first company of the list, or "--" if the list is empty.
    const auto first = listed.empty() ? Forecast() : listed.front();
    const auto* order = listsOnlyRaised ? "上调最多" : "增速最高";
    table.facts.push_back (shareFact (exchange, order, first.code, listsOnlyRaised ? raiseText (first) : market::signedPercent (first.growth)));

    // The note says which forecasts readForecasts() has left out, and whether the list is too long for the table.
    table.note = "按下一份年报的预期净利润，扭亏和增速200%以上的除外" + noteIfTooMany (listed.size(), order);
    listForecasts (exchange, listed, table);
}

// Fills a table of a web page with shares that are cheap for what their companies earn. Those that were traded for most
// money come first.
void rankCheapShares (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto shares = findCheapShares (exchange);

    // The prices are those of the newest trading day. Texts call it "今日" (today) or give its date.
    const auto midnight = market::midnightOf (newestTradedDay (exchange));
    const bool isToday = midnight == market::beijingMidnight (exchange.now());
    const auto dayName = isToday ? "今日" : dayText (midnight), countText = std::to_string (shares.size()) + "只";

    table.facts = { { "入选", countText } };
    if (! shares.empty())
        addMediansAndMoves (shares, dayName, table);

    // The note begins with "at the close of 10 May, " if the prices aren't of today.
    const auto timeOfPrices = isToday ? "" : dayName + "收盘时，";
    table.note = timeOfPrices + "共" + countText + noteIfTooMany (shares.size(), "成交额最大");

    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codesOf (shares));
    listCheapShares (exchange, shares, table);
}

// The row of a year: what the company earned, and by how many percent its profit grew. With a loss in one of the years, there is no such number.
static FigureTable::Row rowOfYear (const market::AnnualReport& report, const market::AnnualReport& yearBefore)
{
    const bool hadNoLoss = report.profit > 0 && yearBefore.profit > 0;
    const auto growth = valueIf (hadNoLoss, 100 * (report.profit / yearBefore.profit - 1));
    return plainRow ({ std::to_string (report.year), report.income, report.profit, growth });
}

// A table for a share's page: what the company earned in each of the last five years, and what it is expected to earn in the next one.
Background backgroundOfResults (Library& library, const std::string& code)
{
    constexpr size_t yearsShown = 5, yearsToCompare = yearsShown + 1;
    const auto newestFirst = library.exchange.annualReports (code, yearsToCompare);
    if (newestFirst.size() < yearsToCompare)
        return {};
    FigureTable table;
    table.title = "年度业绩";
    table.columns = { { "年度" }, { "营业收入", Kind::number }, { "净利润", Kind::number }, { "净利同比", Kind::percent } };
    const auto expected = newestForecastOf (library.exchange, code);
    const bool hasForecast = expected.profit != 0;
    if (hasForecast)
        table.rows.push_back (plainRow ({ std::to_string (expected.year) + "预期", expected.income, expected.profit, orNull (100 * expected.growth) }));
    for (size_t year = 0; year < yearsShown; ++year)
        table.rows.push_back (rowOfYear (newestFirst[year], newestFirst[year + 1]));
    return { table };
}
}
