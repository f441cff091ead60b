// F10: what the web pages say of one company, its reports and its place among others. Indices and sectors have members instead.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
using market::Exchange;

// The time that a report covers, as users read it: from January up to the end of its quarter, "2026年前三季度".
std::string periodText (const v1::Financial& figures)
{
    const auto& end = figures.supplement()->period;      // "2026-09-30"
    const auto year = end.substr (0, 4) + "年", month = end.substr (5, 2);
    if (month == "03")
        return year + "一季度";
    if (month == "06")
        return year + "上半年";
    return year + (month == "09" ? "前三季度" : "全年");
}

namespace
{
// Numbers that nobody knows have no text in JSON. Pages want `null` there.
json::Value orNull (const json::Value& value) { return value.text.empty() ? json::null() : value; }

// The members of an index or sector that a table can hold: the 250 with the largest market value.
std::vector<std::string> largest (const Exchange& exchange, const std::vector<std::string>& codes)
{
    constexpr size_t most = 250;
    if (codes.size() <= most)
        return codes;
    const auto values = exchange.fieldValues (codes, market::fieldIds::totalValue);
    std::vector<size_t> order (codes.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    std::ranges::partial_sort (order, order.begin() + most, std::greater(), [&] (size_t i) { return std::isnan (values[i]) ? 0 : values[i]; });
    std::vector<std::string> chosen;
    for (const auto i : order | std::views::take (most))
        chosen.push_back (codes[i]);
    return chosen;
}

//----------------------------------------------------------------------------------------------------------------------
// The latest report beside that of the same quarter a year before.
struct ReportRow { const char *title, *kind; double (*figure) (const v1::Financial& report); };
constexpr ReportRow reportRows[]
{
    { "营业收入",       "amount", [] (const auto& r) { return r.MainIncome(); } },
    { "净利润",         "amount", [] (const auto& r) { return r.supplement()->netProfit; } },
    { "每股收益",       "price",  [] (const auto& r) { return r.basicEps; } },
    { "净资产收益率",   "part",   [] (const auto& r) { return r.roe; } },
    { "毛利率",         "part",   [] (const auto& r) { return r.grossMargin; } },
    { "净利率",         "part",   [] (const auto& r) { return r.netMargin; } },
    { "资产负债率",     "part",   [] (const auto& r) { return r.debtRatio; } },
    { "每股净资产",     "price",  [] (const auto& r) { return r.netAssetsPerShare; } },
    { "每股现金流",     "price",  [] (const auto& r) { return r.cashPerShare; } },
    { "每股未分配利润", "price",  [] (const auto& r) { return r.undistributedPerShare; } },
    { "每股公积金",     "price",  [] (const auto& r) { return r.reservePerShare; } },
};

// The rows of a company's latest report, beside the same quarter a year before.
json::Value reportRecord (const Exchange& exchange, const v1::Financial& latest)
{
    const auto before = exchange.figures().yearBefore (latest.code);
    json::Array list;
    for (const auto& [title, kind, figure] : reportRows)
    {
        double figureBefore = before != nullptr ? figure (*before) : dvex::unknown;
        // The company may have issued shares since. So a figure per share is converted to the present number of shares.
        const bool isPerShare = kind == std::string_view ("price");
        if (before != nullptr && isPerShare)
            figureBefore *= before->totalShares / latest.totalShares;
        list.add (json::Object { { "title", title }, { "kind", kind }, { "now", orNull (figure (latest)) }, { "before", orNull (figureBefore) } });
    }
    return json::Object { { "period", periodText (latest) }, { "before", before != nullptr ? periodText (*before) : "" }, { "rows", list } };
}

//----------------------------------------------------------------------------------------------------------------------
// The part of the stock exchange that a share is listed on. Its code or type tells.
const char* boardOf (const v1::ObjInfo& info)
{
    if (info.isSciTechInno())
        return "科创板";
    if (info.code.starts_with ("SZ3"))
        return "创业板";
    return info.type == market::securityTypes::bShare ? "B股" : "主板";
}

json::Array blocksOf (const Exchange& exchange, const std::string& code)
{
    json::Array blocks;
    for (const auto* block : exchange.sectorsOf (code))
        blocks.add (json::Object { { "code", block->code }, { "name", block->name }, { "kind", block->kind } });
    return blocks;
}

// Income and profit of the last five years with an annual report.
json::Array yearsOf (const Exchange& exchange, const std::string& code)
{
    json::Array years;
    for (const auto& report : exchange.annualReports (code, 5))
        years.add (json::Object { { "year", report.year }, { "income", report.income }, { "profit", report.profit } });
    return years;
}

// The last eight dividends. `bonus` counts new shares for ten old ones.
json::Array dividendsOf (const Exchange& exchange, const std::string& code)
{
    json::Array dividends;
    for (const auto& payment : exchange.dividends (code, 8))
        dividends.add (json::Object { { "date", market::dateText (payment.day) }, { "cash", payment.cash }, { "bonus", payment.newSharesPerTen } });
    return dividends;
}

// The institutions that hold a share, with their part in percent at the end of a quarter.
json::Value holdersRecord (Library& library, const std::string& code)
{
    json::Array list;
    const auto holders = holdersOf (library, code);
    for (const auto& [name, percent, change] : holders.list)
        list.add (json::Object { { "name", name }, { "percent", percent }, { "change", change } });
    return json::Object { { "year", holders.year }, { "quarter", holders.quarter }, { "list", list } };
}
}

// The companies that a page compares. `code` names a sector or index with these companies, or one company: then they are those of its industry.
FigureTable makePeers (const Exchange& exchange, const std::string& code)
{
    using Kind = FigureTable::Kind;
    FigureTable table;
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "总市值", Kind::number }, { "市盈率", Kind::price }, { "市净率", Kind::price },
                      { "净资产收益率", Kind::part }, { "毛利率", Kind::part }, { "营收同比", Kind::percent }, { "净利同比", Kind::percent },
                      { "资产负债率", Kind::part } };
    const auto* block = exchange.findBlock (code);
    if (block == nullptr)
        block = exchange.industryOf (code);
    if (block == nullptr)
        return table;

    const v1::Financial unpublished;                     // all its figures are unknown
    for (const auto& member : largest (exchange, block->members))
    {
        const auto quote = exchange.snapshot (member).quote;
        const auto published = exchange.financial (member);
        const auto& report = published != nullptr ? *published : unpublished;
        const bool isSuspended = ! (quote.last > 0);
        std::vector<json::Value> cells { isSuspended ? json::null() : quote.last, isSuspended ? json::null() : quote.changePercent,
                                         quote.totalValue, quote.pe, quote.pb,
                                         report.roe, report.grossMargin, report.incomeGrowth, report.profitGrowth, report.debtRatio };
        std::ranges::transform (cells, cells.begin(), orNull);
        table.rows.push_back ({ member, quote.name, {}, std::move (cells) });
    }
    return table;
}

// The page on a company (F10). An index or sector has the same page, with the number of its members in the place of reports and holders.
json::Value makeCompany (Library& library, const std::string& wanted)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (wanted);
    if (info == nullptr)
        return json::Object();
    const auto& code = info->code;
    const auto quote = exchange.snapshot (code).quote;
    json::Object company {
        { "name", info->name },
        { "index", info->isIndex() },
        { "board", boardOf (*info) },
        { "blocks", blocksOf (exchange, code) },
        { "years", yearsOf (exchange, code) },
        { "dividends", dividendsOf (exchange, code) },
        { "pe", quote.pe },
        { "pb", quote.pb },
        { "totalShares", quote.totalShares },
        { "circulatingShares", quote.circulatingShares },
        { "totalValue", quote.totalValue },
        { "rising", quote.rising },
        { "falling", quote.falling } };

    if (const auto* block = exchange.findBlock (code))
        company.add ("count", block->members.size());
    if (const auto latestReport = exchange.financial (code))
    {
        company.add ("report", reportRecord (exchange, *latestReport));
        const double price = quote.last > 0 ? quote.last : quote.previousClose;          // a suspended share keeps its last close
        company.add ("dividendYield", price > 0 ? 100 * exchange.yearlyDividend (code, exchange.now()) / price : dvex::unknown);
    }
    const auto forecast = newestForecastOf (exchange, code);
    if (forecast.profit != 0)                            // somebody has published a forecast
        company.add ("expected", json::Object { { "year", forecast.year }, { "profit", forecast.profit }, { "growth", 100 * forecast.growth },
                                                { "pe", quote.totalValue / forecast.profit } });
    if (const auto* industry = exchange.industryOf (code))
        company.add ("industry", industry->name);
    if (! info->isIndex())
        company.add ("holders", holdersRecord (library, code));
    return company;
}
}
