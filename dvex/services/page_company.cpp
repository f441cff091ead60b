// F10: what the web pages say of one company, its reports and its place among others. Indices and sectors have members instead.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "market/ShareFigures.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
using market::Exchange;

json::Value stockCard (const Exchange& exchange, const std::string& code)
{
    const auto quote = exchange.moment (code).quote;
    return json::Object { { "code", code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent } };
}

const v1::stBlock* industryOf (const Exchange& exchange, const std::string& code)
{
    constexpr int industry = 4;
    const auto blocks = exchange.blocksOf (code);
    const auto found = std::ranges::find (blocks, industry, &v1::stBlock::kind);
    return found != blocks.end() ? *found : nullptr;
}

namespace
{
json::Value orNull (const json::Value& value) { return value.text.empty() ? json::raw ("null") : value; }

// The largest ones of an index or sector.
std::vector<std::string> largest (const Exchange& exchange, std::vector<std::string> codes)
{
    constexpr int totalValue = 261;
    constexpr size_t most = 250;
    if (codes.size() <= most)
        return codes;
    const auto values = exchange.fieldValues (codes, totalValue);
    std::vector<size_t> order (codes.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    std::ranges::partial_sort (order, order.begin() + most, std::greater(), [&] (size_t i) { return std::isnan (values[i]) ? 0 : values[i]; });
    std::vector<std::string> chosen;
    for (const auto i : std::span (order).first (most))
        chosen.push_back (codes[i]);
    return chosen;
}

// Of the latest report, beside the same quarter of the year before.
json::Value reportRecord (const Exchange& exchange, const v1::Financial& latest)
{
    struct Row { const char *title, *kind; double (*figure) (const v1::Financial& report); };
    static constexpr Row rows[]
    {
        { "营业收入",       "amount", [] (const auto& r) { return r.MainIncome(); } },
        { "净利润",         "amount", [] (const auto& r) { return r.supplement()->netProfit; } },
        { "每股收益",       "price",  [] (const auto& r) { return r.basicEps; } },
        { "净资产收益率",   "share",  [] (const auto& r) { return r.roe; } },
        { "毛利率",         "share",  [] (const auto& r) { return r.grossMargin; } },
        { "净利率",         "share",  [] (const auto& r) { return r.netMargin; } },
        { "资产负债率",     "share",  [] (const auto& r) { return r.debtRatio; } },
        { "每股净资产",     "price",  [] (const auto& r) { return r.netAssetsPerShare; } },
        { "每股现金流",     "price",  [] (const auto& r) { return r.cashPerShare; } },
        { "每股未分配利润", "price",  [] (const auto& r) { return r.undistributedPerShare; } },
        { "每股公积金",     "price",  [] (const auto& r) { return r.reservePerShare; } },
    };
    const auto before = exchange.figures().yearBefore (latest.code);
    const auto valueBefore = [&] (std::string_view kind, auto figure)    // bonus shares count for both years
    { return before == nullptr ? dvex::unknown : figure (*before) * (kind == "price" ? before->totalShares / latest.totalShares : 1); };
    json::Array list;
    for (const auto& [title, kind, figure] : rows)
        list.add (json::Object { { "title", title }, { "kind", kind }, { "now", orNull (figure (latest)) }, { "before", orNull (valueBefore (kind, figure)) } });
    return json::Object { { "period", periodText (latest) }, { "before", before != nullptr ? periodText (*before) : "" }, { "rows", list } };
}
}

// The members of a sector or index, or of a share's industry.
FigureTable makePeers (const Exchange& exchange, const std::string& code)
{
    using Kind = FigureTable::Kind;
    FigureTable table;
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "总市值", Kind::number }, { "市盈率", Kind::price }, { "市净率", Kind::price }, { "净资产收益率", Kind::share }, { "毛利率", Kind::share },
                      { "营收同比", Kind::percent }, { "净利同比", Kind::percent }, { "资产负债率", Kind::share } };
    const auto* block = exchange.findBlock (code);
    if (block == nullptr)
        block = industryOf (exchange, code);
    for (const auto& member : block != nullptr ? largest (exchange, block->members) : std::vector<std::string>())
    {
        const auto quote = exchange.moment (member).quote;
        const bool isTraded = quote.last > 0;
        std::vector<json::Value> cells { isTraded ? json::Value (quote.last) : json::Value(), isTraded ? json::Value (quote.changePercent) : json::Value(), quote.totalValue, quote.pe, quote.pb };
        if (const auto f = exchange.financial (member))
            cells.insert (cells.end(), { f->roe, f->grossMargin, f->incomeGrowth, f->profitGrowth, f->debtRatio });
        cells.resize (table.columns.size());
        std::ranges::transform (cells, cells.begin(), orNull);
        table.rows.push_back ({ member, quote.name, {}, std::move (cells) });
    }
    return table;
}

json::Value makeCompany (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    json::Array blocks, years, dividends;
    for (const auto* block : exchange.blocksOf (info->code))
        blocks.add (json::Object { { "code", block->code }, { "name", block->name }, { "kind", block->kind } });
    for (const auto& report : exchange.annualReports (info->code, 5))
        years.add (json::Object { { "year", report.year }, { "income", report.income }, { "profit", report.profit } });
    for (const auto& payment : exchange.dividends (info->code, 8))
        dividends.add (json::Object { { "date", market::dateText (payment.day) }, { "cash", payment.cash }, { "bonus", payment.bonusTenths } });

    const auto quote = exchange.moment (info->code).quote;
    const double price = quote.last > 0 ? quote.last : quote.previousClose;
    json::Object company { { "code", info->code }, { "name", info->name }, { "index", info->isIndex() }, { "board", info->isSciTechInno() ? "科创板" : info->code.starts_with ("SZ3") ? "创业板" : info->type == 10 ? "B股" : "主板" },
                           { "blocks", blocks }, { "years", years }, { "dividends", dividends }, { "price", price }, { "pe", quote.pe }, { "pb", quote.pb },
                           { "totalShares", quote.totalShares }, { "circulatingShares", quote.circulatingShares }, { "totalValue", quote.totalValue }, { "rising", quote.rising }, { "falling", quote.falling } };
    if (const auto* block = exchange.findBlock (info->code))
        company.add ("count", block->members.size());
    if (const auto latest = exchange.financial (info->code))
        company.add ("report", reportRecord (exchange, *latest)).add ("dividendYield", price > 0 ? 100 * exchange.yearlyDividend (info->code, exchange.now()) / price : dvex::unknown);
    if (const auto expected = expectedOf (exchange, info->code); expected.profit > 0)
        company.add ("expected", json::Object { { "year", expected.year }, { "profit", expected.profit }, { "growth", 100 * expected.growth }, { "pe", quote.totalValue / expected.profit } });
    if (const auto* industry = industryOf (exchange, info->code))
        company.add ("industry", industry->name);
    if (! info->isIndex())
    {
        json::Array list;
        const auto holders = holdersOf (library, info->code);
        for (const auto& [name, percent, change] : holders.list)
            list.add (json::Object { { "name", name }, { "percent", percent }, { "change", change } });
        company.add ("holders", json::Object { { "year", holders.year }, { "quarter", holders.quarter }, { "list", list } });
    }
    return company;
}
}
