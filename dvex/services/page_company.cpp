// F10: what the web pages say of one company, its reports and its place among others. Indices and sectors have members instead.
#include "market/ShareFigures.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
using market::Exchange;

// The time that a report covers, as users read it: from January up to the end of its quarter, "2026年前三季度".
std::string periodText (const v1::Financial& report)
{
    const auto& end = report.supplement()->period;       // "2026-09-30"
    const auto year = end.substr (0, 4) + "年", month = end.substr (5, 2);
    if (month == "03")
        return year + "一季度";
    if (month == "06")
        return year + "上半年";
    return year + (month == "09" ? "前三季度" : "全年");
}

namespace
{
// The members of an index or sector, or only the 250 largest if there are more.
std::vector<std::string> largestOf (const Exchange& exchange, const std::vector<std::string>& members)
{
    constexpr size_t most = 250;
    if (members.size() <= most)
        return members;
    struct Member { std::string_view code; double marketValue; };
    const auto marketValues = exchange.fieldValues (members, market::fieldIds::totalValue);
    std::vector<Member> largest;
    for (size_t i = 0; i < members.size(); ++i)
        largest.push_back ({ members[i], std::isnan (marketValues[i]) ? 0 : marketValues[i] });
    keepLargest (largest, most, &Member::marketValue);
    const auto codes = largest | std::views::transform (&Member::code);
    return { codes.begin(), codes.end() };
}

struct ReportRow { const char *title, *kind; double (*figureOf) (const v1::Financial& report); };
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

// Tells the page on a company what its latest report says, such as its income and profit, each figure beside that of
// the same period a year before.
json::Value reportRecord (const Exchange& exchange, const v1::Financial& latest)
{
    const auto yearBefore = exchange.figures().yearBefore (latest.code);
    json::Array rows;
    for (const auto& row : reportRows)
    {
        double figureBefore = yearBefore != nullptr ? row.figureOf (*yearBefore) : dvex::unknown;

        // Figures per share, such as the profit per share, are written like prices, so their kind is "price".
        const bool isPerShare = row.kind == std::string_view ("price");

        // If the company has twice as many shares as a year before, halve the former figure per share. Only then can
        // the former figure be compared with the present one.
        if (yearBefore != nullptr && isPerShare)
            figureBefore *= yearBefore->totalShares / latest.totalShares;
        rows.add (json::Object { { "title", row.title }, { "kind", row.kind }, { "now", orNull (row.figureOf (latest)) },
                                 { "before", orNull (figureBefore) } });
    }
    return json::Object { { "period", periodText (latest) }, { "before", yearBefore != nullptr ? periodText (*yearBefore) : "" }, { "rows", rows } };
}

// The part of the stock exchange that a share is listed on. Its code or type tells.
const char* boardOf (const v1::ObjInfo& info)
{
    if (info.isSciTechInno())
        return "科创板";
    if (info.code.starts_with ("SZ3"))
        return "创业板";
    return info.type == market::securityTypes::bShare ? "B股" : "主板";
}

// The industry, the region and the themes of a share.
json::Array sectorsOf (const Exchange& exchange, const std::string& code)
{
    json::Array sectors;
    for (const auto* sector : exchange.sectorsOf (code))
        sectors.add (json::Object { { "code", sector->code }, { "name", sector->name }, { "kind", sector->kind } });
    return sectors;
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

// The institutions that hold a share, with their part in percent at the end of a quarter, and its change since the quarter before.
json::Value holdersRecord (Library& library, const std::string& code)
{
    json::Array list;
    const auto holders = holdersOf (library, code);
    for (const auto& [name, percent, change] : holders.list)
        list.add (json::Object { { "name", name }, { "percent", percent }, { "change", change } });
    return json::Object { { "year", holders.year }, { "quarter", holders.quarter }, { "list", list } };
}
}

// The companies that a page compares: the members of a sector or index, or of the industry of a share.
FigureTable makePeers (const Exchange& exchange, const std::string& code)
{
    FigureTable table;
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "总市值", Kind::number }, { "市盈率", Kind::price }, { "市净率", Kind::price },
                      { "净资产收益率", Kind::part }, { "毛利率", Kind::part }, { "营收同比", Kind::percent }, { "净利同比", Kind::percent },
                      { "资产负债率", Kind::part } };
    const auto* sector = exchange.findBlock (code);
    if (sector == nullptr)
        sector = exchange.industryOf (code);
    if (sector == nullptr)
        return table;

    const v1::Financial unpublished;                     // all its figures are unknown
    for (const auto& company : largestOf (exchange, sector->members))
    {
        const auto quote = exchange.snapshot (company).quote;
        const bool isTraded = quote.last > 0;
        const auto published = exchange.financial (company);
        const auto& report = published != nullptr ? *published : unpublished;
        table.rows.push_back ({ company, quote.name, {},
                                { valueIf (isTraded, quote.last), valueIf (isTraded, quote.changePercent), orNull (quote.totalValue),
                                  orNull (quote.pe), orNull (quote.pb), orNull (report.roe), orNull (report.grossMargin),
                                  orNull (report.incomeGrowth), orNull (report.profitGrowth), orNull (report.debtRatio) } });
    }
    return table;
}

// Tells the page on a company (F10) what is known of it, such as its dividends and its latest report. Stock indices and
// sectors have the same page, but consist of many companies: they have no reports and no owners.
json::Value makeCompany (Library& library, const std::string& wantedCode)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (wantedCode);
    if (info == nullptr)
        return json::Object();

    // `wantedCode` may be in small letters, this one isn't.
    const auto& code = info->code;
    const auto quote = exchange.snapshot (code).quote;

    // "pe" is the company's value as a multiple of its yearly profit, and "pb" as a multiple of what it owns less its
    // debts. "rising" and "falling" count the shares of an index or sector.
    json::Object company {
        { "name", info->name }, { "index", info->isIndex() }, { "board", boardOf (*info) },
        { "blocks", sectorsOf (exchange, code) }, { "years", yearsOf (exchange, code) }, { "dividends", dividendsOf (exchange, code) },
        { "pe", quote.pe }, { "pb", quote.pb }, { "totalShares", quote.totalShares }, { "circulatingShares", quote.circulatingShares },
        { "totalValue", quote.totalValue }, { "rising", quote.rising }, { "falling", quote.falling } };

    if (const auto* sector = exchange.findBlock (code))
        company.add ("count", sector->members.size());
    if (const auto latestReport = exchange.financial (code))
    {
        company.add ("report", reportRecord (exchange, *latestReport));

        // The latest dividend, in percent of the price. A share that isn't traded today keeps its last price.
        const double price = quote.last > 0 ? quote.last : quote.previousClose;
        company.add ("dividendYield", price > 0 ? 100 * exchange.latestDividend (code, exchange.now()) / price : dvex::unknown);
    }

    // What analysts expect the company to earn in the year after its last annual report. Without a forecast, all
    // figures are 0.
    const auto forecast = newestForecastOf (exchange, code);
    const bool isForecastPublished = forecast.profit != 0;
    if (isForecastPublished)
        company.add ("expected", json::Object { { "year", forecast.year }, { "profit", forecast.profit }, { "growth", 100 * forecast.growth },
                                                { "pe", quote.totalValue / forecast.profit } });
    if (const auto* industry = exchange.industryOf (code))
        company.add ("industry", industry->name);
    if (! info->isIndex())
        company.add ("holders", holdersRecord (library, code));
    return company;
}
}
