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
Exhibit::Cell growthCell (double growth, double profit)                  // there is no growth between a profit and a loss
{
    return std::isnan (growth) ? Exhibit::Cell { profit > 0 ? "扭亏" : "转亏" } : changeCell (growth);
}

void addRow (Exhibit& table, std::vector<Exhibit::Cell> cells) { table.rows.push_back ({ .code = {}, .cells = std::move (cells) }); }

// A table with the rating of a share, its price, and the ratio of price to earnings or, if that says nothing, of price to book value.
Exhibit summaryOf (const AnalystView& company, const std::string& rating)
{
    const auto& valuation = company.valuation();
    const Exhibit::Cell price { knownText (valuation.price) }, companyValue = moneyCell (valuation.value);
    Exhibit table;
    if (company.isPriceToEarningsMeaningful())
    {
        table.columns = { "评级", "收盘价", "总市值", "市盈率", "行业中位数" };
        addRow (table, { { rating }, price, companyValue, { knownText (valuation.pe) }, { knownText (company.medianPe()) } });
    }
    else
    {
        table.columns = { "评级", "收盘价", "总市值", "市净率" };
        addRow (table, { { rating }, price, companyValue, { knownText (valuation.pb) } });
    }
    return table;
}

// Removes the growth of the profit from a table of results, for a company that loses money.
Exhibit withoutProfitGrowth (Exhibit table)
{
    constexpr int column = 2;
    table.columns.erase (table.columns.begin() + column);
    for (auto& row : table.rows)
        row.cells.erase (row.cells.begin() + column);
    return table;
}

void addPeriod (Exhibit& table, const std::string& name, const Period& period)
{
    addRow (table, { { name }, moneyCell (period.profit), growthCell (period.profitGrowth(), period.profit),
                     moneyCell (period.income), changeCell (period.incomeGrowth()) });
}

// A chart that compares the share's ratio of price to earnings with its industry, if the company has earned money for a whole year.
std::optional<Exhibit> chartOfRatios (const Exchange& exchange, const Article& article, const v1::stBlock& industry)
{
    const auto ratios = exchange.figures().priceEarnings (article.code, tradingDaysOfYear, article.time);
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear, article.time);
    const bool isWholeYearKnown = ratios.size() == tradingDaysOfYear && medians.size() == tradingDaysOfYear;
    if (! isWholeYearKnown || std::ranges::min (ratios, {}, &DayFigure::value).value <= 0)       // 0 or less: the company lost money
        return {};
    Exhibit::Line shareLine { article.name, {} }, industryLine { industryText (industry.name) + "中位数", {} };
    std::ranges::transform (ratios, std::back_inserter (shareLine.values), &DayFigure::value);
    std::ranges::transform (medians, std::back_inserter (industryLine.values), &DayFigure::value);
    return Exhibit { .title = "市盈率（倍）",
                     .lines = { std::move (shareLine), std::move (industryLine) },
                     .from = dateText (ratios.front().day), .to = dateText (ratios.back().day), .decimals = 1 };
}

// A table with the results of the latest six quarters. If the company earns money, a column with bars shows how the profit grows.
Exhibit resultsByQuarter (const AnalystView& company, const std::vector<Report>& newestFirst)
{
    Exhibit table { .title = "单季业绩", .columns = { "季度", "净利润", "同比", "营业收入", "同比" } };
    for (size_t i = 0; i < 6; ++i)
    {
        const auto &report = newestFirst[i], &previousReport = newestFirst[i + 1];       // each covers its year so far: a quarter is the difference
        addPeriod (table, std::to_string (report.year) + "Q" + std::to_string (report.quarter), lastQuarterOf (report, previousReport));
    }
    table.hasBars = company.isProfitable() && company.yearToDate.isProfitGrowthKnown();  // after a loss, there is no percentage
    return company.isProfitable() ? table : withoutProfitGrowth (table);
}

// A table with the profit that analysts expect of the next year, and below that with the results of the last whole years.
Exhibit resultsByYear (const AnalystView& company, const std::vector<Report>& reports)
{
    Exhibit table { .title = "年度业绩", .columns = { "年度", "净利润", "同比", "营业收入", "同比" } };
    if (const auto& expected = company.profitForecast)
    {
        const Exhibit::Cell name { std::to_string (expected->year) + " 预测" }, unknown { "--" };
        addRow (table, { name, moneyCell (expected->profit), growthCell (expected->profitGrowth(), expected->profit), unknown, unknown });
    }
    for (const auto& report : reports)
        if (report.quarter == 4)
            addPeriod (table, std::to_string (report.year), yearToDateOf (report));
    return company.isProfitable() ? table : withoutProfitGrowth (table);
}
} // namespace

// Adds the tables and the chart that stand beside a research paper.
void addTablesAndChart (const Exchange& exchange, const Article& article, const AnalystView& company, ArticleFacts& facts)
{
    facts.show ("summary", summaryOf (company, facts.textOf ("rating")));
    if (! company.hasFinancialReport())
        return;
    constexpr size_t reportsOfThreeYears = 12, reportBefore = 1;         // what a quarter brought is the difference between two reports
    const auto reports = exchange.figures().reports (article.code, article.time, reportsOfThreeYears + reportBefore);
    facts.show ("quarters", resultsByQuarter (company, reports));
    facts.show ("years", resultsByYear (company, reports));
    if (company.industry != nullptr && ! company.hasLossAndProfit())     // price / profit says little if a profit follows a loss, or a loss a profit
        if (auto ratios = chartOfRatios (exchange, article, *company.industry))
            facts.show ("ratios", std::move (*ratios));
}
} // namespace market
