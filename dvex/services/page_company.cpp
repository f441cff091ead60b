// What the web pages say of one company, and of its place among those of its industry.
#include <algorithm>

#include "services/PageFigures.h"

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

static FigureTable makePeers (const Exchange& exchange, const v1::stBlock& industry)
{
    using Kind = FigureTable::Kind;
    FigureTable table;
    table.columns = { { "涨跌幅", Kind::percent }, { "总市值", Kind::number }, { "市盈率", Kind::price }, { "市净率", Kind::price }, { "净资产收益率", Kind::share }, { "毛利率", Kind::share },
                      { "营收同比", Kind::percent }, { "净利同比", Kind::percent }, { "资产负债率", Kind::share } };
    for (const auto& code : industry.members)
    {
        const auto quote = exchange.moment (code).quote;
        std::vector<json::Value> cells { quote.last > 0 ? json::Value (quote.changePercent) : json::raw ("null"), quote.totalValue, quote.pe, quote.pb };
        if (const auto f = exchange.financial (code))
            cells.insert (cells.end(), { f->roe, f->grossMargin, f->incomeGrowth, f->profitGrowth, f->debtRatio });
        cells.resize (table.columns.size());
        for (auto& cell : cells)
            if (cell.text.empty())
                cell = json::raw ("null");
        table.rows.push_back ({ code, quote.name, {}, std::move (cells) });
    }
    return table;
}

json::Value makeCompany (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    json::Array blocks, years, dividends, members;
    for (const auto* block : exchange.blocksOf (info->code))
        blocks.add (json::Object { { "code", block->code }, { "name", block->name }, { "kind", block->kind } });
    for (const auto& report : exchange.annualReports (info->code, 5))
        years.add (json::Object { { "year", report.year }, { "income", report.income }, { "profit", report.profit }, { "equity", report.equity } });
    for (const auto& payment : exchange.dividends (info->code, 8))
        dividends.add (json::Object { { "date", market::dateText (payment.day) }, { "cash", payment.cash }, { "bonus", payment.bonusTenths } });
    if (const auto* block = exchange.findBlock (info->code); block != nullptr)
        for (size_t i = 0; i < std::min<size_t> (block->members.size(), 20); ++i)
            members.add (stockCard (exchange, block->members[i]));

    json::Object company { { "code", info->code }, { "name", info->name }, { "index", info->isIndex() }, { "board", info->isSciTechInno() ? "科创板" : info->code.starts_with ("SZ3") ? "创业板" : info->type == 10 ? "B股" : "主板" },
                           { "blocks", blocks }, { "years", years }, { "dividends", dividends }, { "members", members } };
    const auto quote = exchange.moment (info->code).quote;
    company.add ("totalShares", quote.totalShares).add ("circulatingShares", quote.circulatingShares).add ("totalValue", quote.totalValue)
           .add ("rising", quote.rising).add ("falling", quote.falling);
    if (const auto f = exchange.financial (info->code))
    {
        company.add ("figures", json::Object { { "期末", f->supplement() != nullptr ? f->supplement()->period : "" }, { "每股收益", f->basicEps }, { "每股净资产", f->netAssetsPerShare },
            { "每股公积金", f->reservePerShare }, { "每股未分配利润", f->undistributedPerShare }, { "每股现金流", f->cashPerShare }, { "净资产收益率%", f->roe }, { "毛利率%", f->grossMargin },
            { "净利率%", f->netMargin }, { "资产负债率%", f->debtRatio }, { "营业收入同比%", f->incomeGrowth }, { "净利润同比%", f->profitGrowth } });
    }
    if (const auto* industry = industryOf (exchange, info->code))
        company.add ("industry", industry->name).add ("peers", makePeers (exchange, *industry).toJson());
    return company;
}
}
