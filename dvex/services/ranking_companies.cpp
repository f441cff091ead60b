// Rankings by what companies earn: 一致预期, what research expects of the running year, and 价值策略, a low price for a sound profit.
#include <algorithm>
#include <cmath>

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

//======================================================================================================================
struct Forecast
{
    double raise() const { return growth - before; }     // compared with the former forecast, in points; NaN: this is the first one

    std::string code;
    double growth = 0, before = 0;                       // of the profit, percent
    double eps = 0;
    int    houses = 0, year = 0;
};

// The same expectations as in the pool of forecasts.
std::vector<Forecast> readForecasts (const Library& library)
{
    const auto& exchange = library.exchange;
    const auto& all = allShares (exchange);
    std::vector<Forecast> forecasts (all.size());
    market::inParts (all.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
        {
            const auto expected = expectedOf (exchange, all[i]);
            if (! (expected.growth > 0 && expected.growth < 2))
                continue;
            const auto bits = market::mix (market::hashText (all[i]), library.settings.market.seed, 0xf0);       // made up, but always the same
            const auto houses = static_cast<int> (2 + bits % (market::researchHouses.size() - 1));
            forecasts[i] = { all[i], 100 * expected.growth, 100 * expected.formerGrowth, expected.eps, houses, expected.year };
        }
    });
    std::erase_if (forecasts, [] (const Forecast& forecast) { return forecast.code.empty(); });
    return forecasts;
}

std::string reasonOf (const Forecast& f)
{
    const auto text = std::to_string (f.houses) + "家机构平均预期" + std::to_string (f.year) + "年净利润增长" + fixedText (f.growth, 2) + "%，";
    if (std::isnan (f.before))
        return text + "这是对这一年的首次预期。";
    return text + "比上次" + (f.raise() > 0 ? "上调" : "下调") + fixedText (std::abs (f.raise()), 2) + "个百分点。";
}
}

void rankForecasts (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    auto forecasts = readForecasts (library);
    const auto up = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() > 0; });
    const auto down = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() < 0; });
    table.facts = { { "预期利润增长", std::to_string (forecasts.size()) + "只" },
                    { "比上次上调", std::to_string (up) + "只", "下调" + std::to_string (down) + "只" } };
    std::vector<double> growths;
    for (const auto& forecast : forecasts)
        growths.push_back (forecast.growth);

    const bool onlyRaised = kind == "yq_up";
    const std::string most = onlyRaised ? "上调最多" : "增速最高";
    if (onlyRaised)
        std::erase_if (forecasts, [] (const Forecast& f) { return ! (f.raise() > 0); });
    std::ranges::stable_sort (forecasts, std::greater(), [&] (const Forecast& f) { return onlyRaised ? f.raise() : f.growth; });
    if (forecasts.empty())
        table.facts.push_back (shareFact (exchange, most.c_str(), {}, {}));
    else
    {
        const auto& first = forecasts[0];
        const auto note = onlyRaised ? "上调" + fixedText (first.raise(), 2) + "个百分点" : market::signedPercent (first.growth);
        table.facts.push_back (percentFact ("预期增速中位数", medianOf (growths)));
        table.facts.push_back (shareFact (exchange, most.c_str(), first.code, note));
    }
    table.note = "按下一份年报的预期净利润，扭亏和增速200%以上的除外" + limited (forecasts.size(), most);
    forecasts.resize (std::min (forecasts.size(), longestTable));
    const auto codes = codesOf (forecasts);
    table.picture = pictureOfIndustries (exchange, "表中各股来自的行业", codes);

    table.columns = { { "年度" }, { "预期净利增速", Kind::percent }, { "上次预期", Kind::percent }, { "调整（百分点）", Kind::points }, { "预期每股收益", Kind::price },
                      { "预期市盈率", Kind::price }, { "机构数", Kind::number } };
    const auto prices = exchange.fieldValues (codes, fieldIds::price), closes = exchange.fieldValues (codes, fieldIds::previousClose);
    for (size_t i = 0; i < forecasts.size(); ++i)
    {
        const auto& f = forecasts[i];
        const double price = prices[i] > 0 ? prices[i] : closes[i];
        table.rows.push_back (rowOf (exchange, f.code, { std::to_string (f.year), f.growth, known (f.before), known (f.raise()), f.eps,
                                                         known (price / f.eps), f.houses }, reasonOf (f)));
    }
}

//======================================================================================================================
namespace
{
struct Value
{
    std::string code;
    double price, change, ratio, amount;                 // ratio: price to profit
    double profitability, debt;                          // percent
};

// Those with a low ratio and a high return on equity in the last four quarters: a report tells of one in spring and of four in winter.
std::vector<Value> findValues (const Exchange& exchange)
{
    const auto& all = allShares (exchange);
    const auto ratios = exchange.fieldValues (all, fieldIds::pe), bookRatios = exchange.fieldValues (all, fieldIds::pb);
    std::vector<std::string> cheap;
    std::vector<double> lowRatios, profitabilities;
    for (size_t i = 0; i < all.size(); ++i)
        if (const double profitability = 100 * bookRatios[i] / ratios[i]; ratios[i] > 0 && ratios[i] < 25 && profitability > 10)
        {
            cheap.push_back (all[i]);
            lowRatios.push_back (ratios[i]);
            profitabilities.push_back (profitability);
        }
    std::vector<std::shared_ptr<v1::Financial>> figures (cheap.size());
    market::inParts (cheap.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            figures[i] = exchange.financial (cheap[i]);
    });

    const auto quotes = exchange.quotesOn (cheap, market::midnightOf (newestTradedDay (exchange)));      // before the opening, of the day before
    std::vector<Value> values;
    for (size_t i = 0; i < cheap.size(); ++i)
        if (figures[i] != nullptr)
            values.push_back ({ cheap[i], quotes[i].last, quotes[i].changePercent, lowRatios[i], quotes[i].amount, profitabilities[i],
                                figures[i]->debtRatio });
    std::ranges::stable_sort (values, std::greater(), &Value::amount);
    return values;
}

double middleOf (const std::vector<Value>& values, double Value::*figure)
{
    std::vector<double> all;
    for (const auto& value : values)
        all.push_back (value.*figure);
    return medianOf (all);
}
}

void rankValues (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto values = findValues (exchange);
    const int day = newestTradedDay (exchange);
    const auto nameOfDay = day < market::dayNumber (exchange.currentDay()) ? dayText (market::midnightOf (day)) : nameOfToday (exchange);
    const auto count = std::to_string (values.size()) + "只";
    table.facts = { { "入选", count } };
    if (! values.empty())
    {
        const auto rising = std::ranges::count_if (values, [] (const Value& value) { return value.change > 0; });
        const auto falling = std::ranges::count_if (values, [] (const Value& value) { return value.change < 0; });
        table.facts.push_back ({ "市盈率中位数", fixedText (middleOf (values, &Value::ratio), 2) });
        table.facts.push_back ({ "净资产收益率中位数", fixedText (middleOf (values, &Value::profitability), 2) + "%", "近四季" });
        table.facts.push_back ({ nameOfDay + "上涨", std::to_string (rising) + "只", "下跌" + std::to_string (falling) + "只" });
    }
    table.note = (nameOfDay == "今日" ? "" : nameOfDay + "收盘时，") + "共" + count + limited (values.size(), "成交额最大");
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codesOf (values));

    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", Kind::price }, { "近四季净资产收益率", Kind::part },
                      { "资产负债率", Kind::part }, { "成交额", Kind::number } };
    for (const auto& value : values | std::views::take (longestTable))
    {
        const bool isTraded = value.price > 0;
        table.rows.push_back (rowOf (exchange, value.code, { knownIf (isTraded, value.price), knownIf (isTraded, value.change), value.ratio,
                                                             value.profitability, value.debt, knownIf (value.amount > 0, value.amount) }));
    }
}

//======================================================================================================================
// What the company earned in former years, and what is expected of this one.
Background backgroundOfResults (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto reports = exchange.annualReports (code, 6);
    const auto expected = expectedOf (exchange, code);
    FigureTable table;
    table.title = "年度业绩";
    table.columns = { { "年度" }, { "营业收入", Kind::number }, { "净利润", Kind::number }, { "净利同比", Kind::percent } };
    if (expected.profit != 0 && ! reports.empty())
    {
        const auto year = std::to_string (reports[0].year + 1) + "预期";
        table.rows.push_back (plainRow ({ year, expected.income, expected.profit, known (100 * expected.growth) }));
    }
    for (size_t i = 0; i + 1 < reports.size(); ++i)
    {
        const auto& year = reports[i];
        const double before = reports[i + 1].profit, growth = 100 * (year.profit / before - 1);
        table.rows.push_back (plainRow ({ std::to_string (year.year), year.income, year.profit, knownIf (before > 0 && year.profit > 0, growth) }));
    }
    if (table.rows.empty())
        return {};
    return { table };
}
}
