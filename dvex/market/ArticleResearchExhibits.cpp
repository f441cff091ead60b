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
    if (view.isProfitable())
        return { .title = title, .columns = { period, "净利润", "同比", "营业收入", "同比" } };
    return { .title = title, .columns = { period, "净利润", "营业收入", "同比" } };
}

void addPeriod (Exhibit& table, const AnalystView& view, const std::string& name, const Period& period)
{
    auto& cells = table.rows.emplace_back (Exhibit::Row { {}, { { name }, moneyCell (period.profit) } }).cells;
    if (view.isProfitable())
        cells.push_back (growthCell (period.growth(), period.profit));
    cells.insert (cells.end(), { moneyCell (period.income), changeCell (period.incomeGrowth()) });
}

// A year of the share's ratio of price to earnings, beside the median of its industry; nothing if it is younger or its company lost money.
std::optional<Exhibit> chartOfRatios (const Exchange& exchange, const Article& article, const v1::stBlock& industry)
{
    const auto own = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
    const auto median = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear, article.time);
    const bool isWholeYearKnown = own.size() == tradingDaysOfYear && median.size() == own.size();
    if (! isWholeYearKnown || std::ranges::min (own, {}, &DayFigure::value).value <= 0)
        return {};
    Exhibit chart { .title = "市盈率（倍）",
                    .lines = { { article.name, {} }, { industryText (industry.name) + "中位数", {} } },
                    .from = dateText (own.front().day),
                    .to = dateText (own.back().day),
                    .decimals = 1 };
    std::ranges::transform (own, std::back_inserter (chart.lines[0].values), &DayFigure::value);
    std::ranges::transform (median, std::back_inserter (chart.lines[1].values), &DayFigure::value);
    return chart;
}

// The results of the newest six quarters, each alone.
Exhibit resultsByQuarter (const AnalystView& view, const std::vector<Report>& reports)
{
    auto table = tableOfResults (view, "单季业绩", "季度");
    table.hasBars = view.isProfitable() && ! view.yearToDate.changedSign();
    for (size_t i = 0; i < 6; ++i)
    {
        const auto name = std::to_string (reports[i].year) + "Q" + std::to_string (reports[i].quarter);
        addPeriod (table, view, name, lastQuarterOf (reports[i], reports[i + 1]));
    }
    return table;
}

// The results of the last whole years, below those that analysts expect of the next one.
Exhibit resultsByYear (const AnalystView& view, const std::vector<Report>& reports)
{
    auto table = tableOfResults (view, "年度业绩", "年度");
    if (const auto& expected = view.expected)
    {
        const Exhibit::Cell name { std::to_string (expected->year) + " 预测" }, unknown { "--" };
        auto& cells = table.rows.emplace_back (Exhibit::Row { {}, { name, moneyCell (expected->profit) } }).cells;
        if (view.isProfitable())
            cells.push_back (growthCell (expected->growth(), expected->profit));
        cells.insert (cells.end(), { unknown, unknown });
    }
    for (const auto& report : reports)
        if (report.quarter == 4)
            addPeriod (table, view, std::to_string (report.year), yearToDateOf (report));
    return table;
}
} // namespace

// Adds the tables and the chart that stand beside a research paper.
void addExhibits (const Exchange& exchange, const Article& article, const AnalystView& view, ArticleFacts& facts)
{
    facts.show ("summary", summaryOf (view, facts.textOf ("rating")));
    if (! view.hasReport())
        return;
    constexpr size_t quartersOfThreeYears = 12;
    const auto reports = exchange.figures().reports (article.code, article.time, quartersOfThreeYears + 1);
    facts.show ("quarters", resultsByQuarter (view, reports));
    facts.show ("years", resultsByYear (view, reports));
    if (view.industry != nullptr && ! view.mixesProfitAndLoss())
        if (auto ratios = chartOfRatios (exchange, article, *view.industry))
            facts.show ("ratios", std::move (*ratios));
}
} // namespace market
