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

void addRow (Exhibit& table, std::vector<Exhibit::Cell> cells) { table.rows.push_back ({ .code = {}, .cells = std::move (cells) }); }

// A table with the rating, and with what the share and the company cost: beside the earnings if these are steady, otherwise beside what it owns.
Exhibit summaryOf (const AnalystView& view, const std::string& rating)
{
    const auto& valuation = view.valuation();
    const Exhibit::Cell price { cellText (valuation.price) }, companyValue = moneyCell (valuation.value);
    const bool hasSteadyEarnings = valuation.pe > 0 && ! view.mixesProfitAndLoss();
    Exhibit table;
    if (hasSteadyEarnings)
    {
        table.columns = { "评级", "收盘价", "总市值", "市盈率", "行业中位数" };
        addRow (table, { { rating }, price, companyValue, { cellText (valuation.pe) }, { cellText (view.medianPe()) } });
    }
    else
    {
        table.columns = { "评级", "收盘价", "总市值", "市净率" };
        addRow (table, { { rating }, price, companyValue, { cellText (valuation.pb) } });
    }
    return table;
}

// A table for the results of several periods, without rows yet. Only a company that earns money has a column with the growth of its profit.
Exhibit tableOfResults (const AnalystView& view, const char* title, const char* period)
{
    if (view.isProfitable())
        return { .title = title, .columns = { period, "净利润", "同比", "营业收入", "同比" } };
    return { .title = title, .columns = { period, "净利润", "营业收入", "同比" } };
}

// Adds the results of a quarter or a year to a table of results: its name, the profit with its growth, and the income with its growth.
void addPeriod (Exhibit& table, const AnalystView& view, const std::string& name, const Period& period)
{
    const auto profit = moneyCell (period.profit), income = moneyCell (period.income), incomeGrowth = changeCell (period.incomeGrowth());
    if (view.isProfitable())
        addRow (table, { { name }, profit, growthCell (period.growth(), period.profit), income, incomeGrowth });
    else
        addRow (table, { { name }, profit, income, incomeGrowth });
}

// A chart with a year of the share's ratio of price to earnings, and the median of its industry. There is none if the share was listed or its
// company lost money within that year.
std::optional<Exhibit> chartOfRatios (const Exchange& exchange, const Article& article, const v1::stBlock& industry)
{
    const auto own = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
    const auto median = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear, article.time);
    const bool isWholeYearKnown = own.size() == tradingDaysOfYear && median.size() == own.size();
    if (! isWholeYearKnown || std::ranges::min (own, {}, &DayFigure::value).value <= 0)
        return {};
    Exhibit::Line ownLine { article.name, {} }, medianLine { industryText (industry.name) + "中位数", {} };
    std::ranges::transform (own, std::back_inserter (ownLine.values), &DayFigure::value);
    std::ranges::transform (median, std::back_inserter (medianLine.values), &DayFigure::value);
    return Exhibit { .title = "市盈率（倍）",
                     .lines = { std::move (ownLine), std::move (medianLine) },
                     .from = dateText (own.front().day),
                     .to = dateText (own.back().day),
                     .decimals = 1 };
}

// A table with the results of the newest six quarters, from the newest seven reports. Each report covers its whole year so far, so the result of its
// last quarter alone is the difference from the report before.
Exhibit resultsByQuarter (const AnalystView& view, const std::vector<Report>& reports)
{
    auto table = tableOfResults (view, "单季业绩", "季度");
    table.hasBars = view.yearToDate.profit > 0 && view.yearToDate.profitYearBefore > 0;  // bars show growth, which only profits have
    for (size_t i = 0; i < 6; ++i)
    {
        const auto &report = reports[i], &reportBefore = reports[i + 1];
        const auto name = std::to_string (report.year) + "Q" + std::to_string (report.quarter);
        addPeriod (table, view, name, lastQuarterOf (report, reportBefore));
    }
    return table;
}

// A table with the profit that analysts expect of the next year, and below that with the results of the last whole years.
Exhibit resultsByYear (const AnalystView& view, const std::vector<Report>& reports)
{
    auto table = tableOfResults (view, "年度业绩", "年度");
    if (const auto& expected = view.expected)
    {
        const Exhibit::Cell name { std::to_string (expected->year) + " 预测" }, profit = moneyCell (expected->profit), unknown { "--" };
        if (view.isProfitable())
            addRow (table, { name, profit, growthCell (expected->growth(), expected->profit), unknown, unknown });
        else
            addRow (table, { name, profit, unknown, unknown });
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
    constexpr size_t reportsOfThreeYears = 12, reportBefore = 1;         // what a quarter brought is the difference between two reports
    const auto reports = exchange.figures().reports (article.code, article.time, reportsOfThreeYears + reportBefore);
    facts.show ("quarters", resultsByQuarter (view, reports));
    facts.show ("years", resultsByYear (view, reports));
    if (view.industry != nullptr && ! view.mixesProfitAndLoss())
        if (auto ratios = chartOfRatios (exchange, article, *view.industry))
            facts.show ("ratios", std::move (*ratios));
}
} // namespace market
