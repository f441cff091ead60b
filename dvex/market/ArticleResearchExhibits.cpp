// Tables and charts that stand beside a research paper.
#include <algorithm>
#include <iterator>

#include "AnalystView.h"
#include "ArticleReporter.h"
#include "ArticleResearch.h"

namespace market
{
namespace
{
std::string cellText (double value) { return value > 0 ? fixedText (value, 2) : "--"; }
Exhibit::Cell growthCell (double growth, double profit)                  // there is no growth between a profit and a loss
{
    return std::isnan (growth) ? Exhibit::Cell { profit > 0 ? "扭亏" : "转亏" } : changeCell (growth);
}

// The rating, what the share and the company cost, and how that compares: with its earnings if they are steady, otherwise with what it owns.
Exhibit summaryOf (const AnalystView& view, const std::string& rating)
{
    const auto& [day, price, companyValue, priceToEarnings, priceToBook] = view.valuation();
    Exhibit summary { .columns = { "评级", "收盘价", "总市值" } };
    Exhibit::Row row { {}, { { rating }, { cellText (price) }, moneyCell (companyValue) } };
    const bool hasSteadyEarnings = priceToEarnings > 0 && ! view.mixesProfitAndLoss();
    if (hasSteadyEarnings)
    {
        summary.columns.insert (summary.columns.end(), { "市盈率", "行业中位数" });
        row.cells.insert (row.cells.end(), { { cellText (priceToEarnings) }, { cellText (view.medianPe()) } });
    }
    else
    {
        summary.columns.emplace_back ("市净率");
        row.cells.push_back ({ cellText (priceToBook) });
    }
    summary.rows.push_back (std::move (row));
    return summary;
}

// An empty table for the results of several periods. Only a company that earns money has a column with the change of its profit.
Exhibit tableOfResults (const AnalystView& view, const char* title, const char* period)
{
    if (view.earns())
        return { .title = title, .columns = { period, "净利润", "同比", "营业收入", "同比" } };
    return { .title = title, .columns = { period, "净利润", "营业收入", "同比" } };
}

void addPeriod (Exhibit& table, const AnalystView& view, const std::string& name, const Period& period)
{
    auto& cells = table.rows.emplace_back (Exhibit::Row { {}, { { name }, moneyCell (period.profit) } }).cells;
    if (view.earns())
        cells.push_back (growthCell (period.growth(), period.profit));
    cells.insert (cells.end(), { moneyCell (period.income), changeCell (period.incomeGrowth()) });
}

// A year of the share's ratio of price to earnings, beside the median of its industry; nothing if it is younger or its company lost money.
std::optional<Exhibit> chartOfRatios (const Exchange& exchange, const Article& article, const v1::stBlock& industry)
{
    const auto own = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
    const auto median = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear, article.time);
    if (own.size() != tradingDaysOfYear || median.size() != own.size() || std::ranges::min (own, {}, &DayFigure::value).value <= 0)
        return {};
    Exhibit chart { .title = "市盈率（倍）",
                    .lines = { { article.name, {} }, { tradeText (industry.name) + "中位数", {} } },
                    .from = dateText (own.front().day),
                    .to = dateText (own.back().day),
                    .decimals = 1 };
    std::ranges::transform (own, std::back_inserter (chart.lines[0].values), &DayFigure::value);
    std::ranges::transform (median, std::back_inserter (chart.lines[1].values), &DayFigure::value);
    return chart;
}
} // namespace

void addExhibits (const Exchange& exchange, const Article& article, const AnalystView& view, ArticleFacts& facts)
{
    facts.show ("summary", summaryOf (view, facts.textOf ("rating")));
    if (! view.hasReport())
        return;

    constexpr size_t shownQuarters = 6, shownYears = 3;
    const auto reports = exchange.figures().reports (article.code, article.time, 4 * shownYears + 1);
    auto quarters = tableOfResults (view, "单季业绩", "季度"), years = tableOfResults (view, "年度业绩", "年度");
    quarters.hasBars = view.earns() && ! view.soFar.changedSign();
    for (size_t i = 0; i < shownQuarters; ++i)
    {
        const auto name = std::to_string (reports[i].year) + "Q" + std::to_string (reports[i].quarter);
        addPeriod (quarters, view, name, quarterOf (reports[i], reports[i + 1]));
    }
    if (const auto& expected = view.expected)
    {
        const Exhibit::Cell name { std::to_string (expected->year) + " 预测" }, unknown { "--" };
        auto& cells = years.rows.emplace_back (Exhibit::Row { {}, { name, moneyCell (expected->profit) } }).cells;
        if (view.earns())
            cells.push_back (growthCell (expected->growth(), expected->profit));
        cells.insert (cells.end(), { unknown, unknown });
    }
    for (const auto& report : reports)
        if (report.quarter == 4)
            addPeriod (years, view, std::to_string (report.year), yearSoFar (report));
    facts.show ("quarters", std::move (quarters));
    facts.show ("years", std::move (years));
    if (view.industry != nullptr && ! view.mixesProfitAndLoss())
        if (auto ratios = chartOfRatios (exchange, article, *view.industry))
            facts.show ("ratios", std::move (*ratios));
}
} // namespace market
