// Rankings by what companies earn: 一致预期, what research expects of the running year, and 价值策略, a low price for a sound profit.
#include <algorithm>
#include <cmath>

#include "market/Parts.h"
#include "market/Random.h"
#include "market/ShareFigures.h"
#include "market/TradeAt.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::fixedText;
enum FieldId { last = 33, previousClose = 34, pe = 258, pb = 259 };

template <typename Found> std::vector<std::string> codesOf (const std::vector<Found>& list)
{
    std::vector<std::string> codes;
    for (const auto& each : list)
        codes.push_back (each.code);
    return codes;
}
}

// The same expectations as in the pool of forecasts.
void rankForecasts (Library& library, const std::string& kind, FigureTable& table)
{
    struct Forecast { std::string code; double growth = 0, before = 0, eps = 0; int houses = 0, year = 0; double raise() const { return growth - before; } };
    const auto& exchange = library.exchange;
    const auto& all = allShares (exchange);
    std::vector<Forecast> forecasts (all.size());
    market::inParts (all.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            if (const auto expected = expectedOf (exchange, all[i]); expected.growth > 0 && expected.growth < 2)
            {
                const auto bits = market::mix (market::hashText (all[i]), library.settings.market.seed, 0xf0);
                forecasts[i] = { all[i], 100 * expected.growth, 100 * expected.formerGrowth, expected.eps, static_cast<int> (2 + (bits & 31)), expected.year };
            }
    });
    std::erase_if (forecasts, [] (const Forecast& forecast) { return forecast.code.empty(); });
    std::vector<double> growths;
    for (const auto& forecast : forecasts)
        growths.push_back (forecast.growth);
    const auto up = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() > 0; }), down = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() < 0; });
    table.facts = { { "预期利润增长", std::to_string (forecasts.size()) + "只" }, { "比上次上调", std::to_string (up) + "只", "下调" + std::to_string (down) + "只" } };

    const bool raised = kind == "yq_up";
    std::erase_if (forecasts, [raised] (const Forecast& f) { return raised && ! (f.raise() > 0); });
    std::ranges::stable_sort (forecasts, std::greater(), [raised] (const Forecast& f) { return raised ? f.raise() : f.growth; });
    const auto* first = forecasts.empty() ? nullptr : &forecasts[0];
    if (first != nullptr)
        table.facts.push_back (percentFact ("预期增速中位数", medianOf (growths)));
    table.facts.push_back (shareFact (exchange, raised ? "上调最多" : "增速最高", first != nullptr ? &first->code : nullptr,
                                      first == nullptr ? "" : raised ? "上调" + fixedText (first->raise(), 2) + "个百分点" : percentText (first->growth)));
    table.note = "按下一份年报的预期净利润，增速200%以上的除外" + limited (forecasts.size(), raised ? "上调最多" : "增速最高");
    forecasts.resize (std::min (forecasts.size(), longestTable));
    table.picture = pictureOfIndustries (exchange, "表中各股来自的行业", codesOf (forecasts));

    table.columns = { { "年度" }, { "预期净利增速", Kind::percent }, { "上次预期", Kind::percent }, { "调整（百分点）", Kind::points }, { "预期每股收益", Kind::price }, { "预期市盈率", Kind::price }, { "机构数", Kind::number } };
    const auto prices = exchange.fieldValues (codesOf (forecasts), last), closes = exchange.fieldValues (codesOf (forecasts), previousClose);
    for (size_t i = 0; i < forecasts.size(); ++i)
    {
        const auto& f = forecasts[i];
        const auto reason = std::to_string (f.houses) + "家机构平均预期" + std::to_string (f.year) + "年净利润增长" + fixedText (f.growth, 2) + "%，"
                          + (std::isnan (f.before) ? "这是对这一年的首次预期。" : "比上次" + std::string (f.raise() > 0 ? "上调" : "下调") + fixedText (std::abs (f.raise()), 2) + "个百分点。");
        table.rows.push_back (rowOf (exchange, f.code, { std::to_string (f.year), f.growth, known (f.before), known (f.raise()), f.eps, known ((prices[i] > 0 ? prices[i] : closes[i]) / f.eps), f.houses }, reason));
    }
}

void rankValues (Library& library, const std::string&, FigureTable& table)
{
    struct Value { std::string code; double price, change, ratio, amount, profitability, debt; };
    const auto& exchange = library.exchange;
    const auto& all = allShares (exchange);
    const auto ratios = exchange.fieldValues (all, pe), bookRatios = exchange.fieldValues (all, pb);
    std::vector<std::string> cheap;
    std::vector<double> profitabilities;                 // in the last four quarters: a report tells of one in spring and of four in winter
    for (size_t i = 0; i < all.size(); ++i)
        if (const double profitability = 100 * bookRatios[i] / ratios[i]; ratios[i] > 0 && ratios[i] < 25 && profitability > 10)
        {
            cheap.push_back (all[i]);
            profitabilities.push_back (profitability);
        }
    std::vector<std::shared_ptr<v1::Financial>> figures (cheap.size());
    market::inParts (cheap.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            figures[i] = exchange.financial (cheap[i]);
    });
    const auto shownRatios = exchange.fieldValues (cheap, pe);
    const auto quotes = exchange.quotesOn (cheap, market::midnightOf (newestTradedDay (exchange)));              // before the opening, of the day before
    std::vector<Value> chosen;
    for (size_t i = 0; i < cheap.size(); ++i)
        if (figures[i] != nullptr)
            chosen.push_back ({ cheap[i], quotes[i].last, quotes[i].changePercent, shownRatios[i], quotes[i].amount, profitabilities[i], figures[i]->debtRatio });
    std::ranges::stable_sort (chosen, std::greater(), &Value::amount);

    const auto day = newestTradedDay (exchange) < market::dayNumber (exchange.currentDay()) ? dayText (market::midnightOf (newestTradedDay (exchange))) : nameOfToday (exchange);
    std::vector<double> allRatios, allProfitabilities;
    int rising = 0, falling = 0;
    for (const auto& value : chosen)
    {
        allRatios.push_back (value.ratio);
        allProfitabilities.push_back (value.profitability);
        rising += value.change > 0;
        falling += value.change < 0;
    }
    table.facts = { { "入选", std::to_string (chosen.size()) + "只" } };
    if (! chosen.empty())
    {
        table.facts.push_back ({ "市盈率中位数", fixedText (medianOf (allRatios), 2) });
        table.facts.push_back ({ "净资产收益率中位数", fixedText (medianOf (allProfitabilities), 2) + "%", "近四季" });
        table.facts.push_back ({ day + "上涨", std::to_string (rising) + "只", "下跌" + std::to_string (falling) + "只" });
    }
    table.note = (day == "今日" ? "" : day + "收盘时，") + std::string ("共") + std::to_string (chosen.size()) + "只" + limited (chosen.size(), "成交额最大");
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codesOf (chosen));
    chosen.resize (std::min (chosen.size(), longestTable));
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", Kind::price }, { "近四季净资产收益率", Kind::share }, { "资产负债率", Kind::share }, { "成交额", Kind::number } };
    for (const auto& value : chosen)
        table.rows.push_back (rowOf (exchange, value.code, { known (value.price > 0 ? value.price : std::nan ("")), known (value.price > 0 ? value.change : std::nan ("")), value.ratio, value.profitability, value.debt, known (value.amount > 0 ? value.amount : std::nan ("")) }));
}

// What the company earned in former years, and what is expected of this one.
Background backgroundOfResults (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto reports = exchange.annualReports (code, 6);
    const auto expected = expectedOf (exchange, code);
    FigureTable table;
    table.title = "年度业绩";
    table.columns = { { "年度" }, { "营业收入", Kind::number }, { "净利润", Kind::number }, { "净利同比", Kind::percent } };
    const auto growth = [] (double profit, double before) { return known (before > 0 ? 100 * (profit / before - 1) : std::nan ("")); };
    if (expected.profit != 0 && ! reports.empty())
        table.rows.push_back ({ {}, {}, {}, { std::to_string (reports[0].year + 1) + "预期", expected.income, expected.profit, 100 * expected.growth } });
    for (size_t i = 0; i + 1 < reports.size(); ++i)
        table.rows.push_back ({ {}, {}, {}, { std::to_string (reports[i].year), reports[i].income, reports[i].profit, growth (reports[i].profit, reports[i + 1].profit) } });
    return table.rows.empty() ? Background() : Background { table };
}
}
