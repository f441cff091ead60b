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

// Makes a table for a research paper: the results of a company in each of the latest six quarters. A report covers the
// whole year so far, so a quarter's results are the difference between two reports. Each report also has the results of
// the year before, which show the growth.
Exhibit resultsByQuarter (const AnalystView& company, const std::vector<Report>& newestFirst)
{
    // The columns: quarter, profit, its growth since the year before, income, its growth.
    Exhibit table { .title = "单季业绩", .columns = { "季度", "净利润", "同比", "营业收入", "同比" } };
    for (size_t i = 0; i < 6; ++i)
    {
        const auto &report = newestFirst[i], &previousReport = newestFirst[i + 1];
        const auto nameOfQuarter = std::to_string (report.year) + "Q" + std::to_string (report.quarter);
        addPeriod (table, nameOfQuarter, lastQuarterOf (report, previousReport));
    }

    // Bars show by how many percent the profit has grown. After a loss in the year before, that can't be said.
    table.hasBars = company.isProfitable() && company.yearToDate.isProfitGrowthKnown();

    // If the company loses money, the table has no column for the growth of its profit.
    return company.isProfitable() ? table : withoutProfitGrowth (table);
}

// Makes a table for a research paper: the results of a company in the last whole years, the newest first.
// Above them stands the profit that analysts expect of the year after these, if there is a forecast.
Exhibit resultsByYear (const AnalystView& company, const std::vector<Report>& reports)
{
    // The columns: year, profit, its growth since the year before, income, its growth.
    Exhibit table { .title = "年度业绩", .columns = { "年度", "净利润", "同比", "营业收入", "同比" } };

    // A forecast tells only the profit, not the income.
    if (const auto& forecast = company.profitForecast)
    {
        const Exhibit::Cell year { std::to_string (forecast->year) + " 预测" }, unknown { "--" };
        const auto profit = moneyCell (forecast->profit), growth = growthCell (forecast->profitGrowth(), forecast->profit);
        addRow (table, { year, profit, growth, unknown, unknown });
    }

    // A report covers the year so far: the one on the fourth quarter covers the whole year.
    for (const auto& report : reports)
        if (report.quarter == 4)
            addPeriod (table, std::to_string (report.year), yearToDateOf (report));

    // If the company loses money, the table has no column for the growth of its profit.
    return company.isProfitable() ? table : withoutProfitGrowth (table);
}
} // namespace

// Adds the tables and the chart of a research paper on a company to `facts`, from which the paper is written.
void addTablesAndChart (const Exchange& exchange, const Article& article, const AnalystView& company, ArticleFacts& facts)
{
    facts.show ("summary", summaryOf (company, facts.textOf ("rating")));
    if (! company.hasFinancialReport())
        return;

    // Companies report on each quarter. 13 reports go back three years, for example from the second quarter of 2025 to
    // the second quarter of 2022.
    constexpr size_t reportsInTables = 13;
    const auto reports = exchange.figures().reports (article.code, article.time, reportsInTables);
    facts.show ("quarters", resultsByQuarter (company, reports));
    facts.show ("years", resultsByYear (company, reports));

    // The chart compares the ratio of price to profit with the industry.
    // This ratio says little if a profit has just followed a loss, or a loss a profit.
    if (company.industry != nullptr && ! company.hasLossAndProfit())
        if (auto ratios = chartOfRatios (exchange, article, *company.industry))
            facts.show ("ratios", std::move (*ratios));
}
} // namespace market
