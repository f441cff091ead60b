// Rankings of the web pages: rules on today's quotes, on day bars and company figures, and a few kinds of events that
// follow from the seed (purchases by executives, visits of institutions, trading seats).
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "market/Random.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using Kind = FigureTable::Kind;
using market::Exchange;

constexpr size_t longestTable = 100;
enum FieldId { last = 33, amount = 43, changePercent = 199, amplitude = 201, change3Days = 220, change5Days = 222, turnover = 256, pe = 258, mainNet = 1000, mainNet3Days = 1001 };

const std::vector<std::string>& allShares (const Exchange& exchange) { return exchange.findBlock ("qz_1_sec_8")->members; }

// Today's values of all A shares, one field at a time.
class Today
{
public:
    explicit Today (const Exchange& itsExchange) : exchange (itsExchange), codes (allShares (exchange)) {}

    const std::vector<double>& operator[] (int field)
    {
        auto& values = fields[field];
        if (values.empty())
            values = exchange.fieldValues (codes, field);
        return values;
    }

    // The shares that fulfil a condition, largest value of `order` first.
    std::vector<size_t> choose (int order, const std::function<bool (size_t)>& accept)
    {
        const auto& value = (*this)[order];
        std::vector<size_t> chosen;
        for (size_t i = 0; i < codes.size(); ++i)
            if (! std::isnan (value[i]) && accept (i))
                chosen.push_back (i);
        std::sort (chosen.begin(), chosen.end(), [&] (size_t a, size_t b) { return value[a] != value[b] ? value[a] > value[b] : a < b; });
        if (chosen.size() > longestTable)
            chosen.resize (longestTable);
        return chosen;
    }

    const Exchange& exchange;
    const std::vector<std::string>& codes;

private:
    std::map<int, std::vector<double>> fields;
};

FigureTable::Row rowOf (const Exchange& exchange, const std::string& code, std::vector<json::Value> cells)
{
    const auto* info = exchange.find (code);
    return { code, info != nullptr ? info->name : code, {}, std::move (cells) };
}

std::string wan (double shares) { return std::to_string (static_cast<int64_t> (std::round (shares / 10000))) + "万股"; }

//======================================================================================================================
// Shares whose trade is published with the seats behind it.
const char* reasonOf (Today& today, size_t i)
{
    if (today[changePercent][i] >= 7)  return "日涨幅偏离值达7%";
    if (today[changePercent][i] <= -7) return "日跌幅偏离值达7%";
    if (today[amplitude][i] >= 15)     return "日振幅值达15%";
    if (today[turnover][i] >= 20)      return "日换手率达20%";
    return nullptr;
}

void listed (Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::number }, { "主力净额", Kind::money }, { "上榜原因" } };
    for (const auto i : today.choose (amount, [&] (size_t share) { return reasonOf (today, share) != nullptr; }))
        table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], today[amount][i], today[turnover][i], today[mainNet][i],
                                                                       reasonOf (today, i) }));
}

// The largest orders of the day came from two seats a side.
void seats (Today& today, FigureTable& table)
{
    constexpr std::array towns { "上海", "深圳", "杭州", "宁波", "成都", "厦门", "苏州", "长沙" };
    constexpr std::array houses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", "机构专用" };
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::number }, { "涨跌幅", Kind::percent } };
    for (const auto i : today.choose (amount, [&] (size_t share) { return reasonOf (today, share) != nullptr; }))
    {
        const auto flows = today.exchange.moment (today.codes[i]).flows;
        for (const bool buys : { true, false })
        {
            const auto bits = market::mix (market::hashText (today.codes[i]), static_cast<uint64_t> (today.exchange.currentDay()), buys);
            const std::string house = houses[bits % houses.size()];
            const auto seat = house == "机构专用" ? house : house + towns[(bits >> 8) % towns.size()] + "营业部";
            const double money = 0.6 * static_cast<double> (buys ? flows.superLarge.in : flows.superLarge.out);
            if (money > 0)
                table.rows.push_back (rowOf (today.exchange, today.codes[i], { seat, buys ? "买入" : "卖出", buys ? money : -money, 100 * money / today[amount][i], today[changePercent][i] }));
        }
        if (table.rows.size() >= longestTable)
            return;
    }
}

void breakouts (Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "五日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "三日主力净额", Kind::money } };
    const auto fits = [&] (size_t i) { return today[changePercent][i] >= 3 && today[change5Days][i] > 0 && today[mainNet][i] > 0 && today[mainNet3Days][i] > 0; };
    for (const auto i : today.choose (changePercent, fits))
        table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], 100 * today[change5Days][i], today[mainNet][i], today[mainNet3Days][i] }));
    table.note = "当日上涨3%以上，五日上涨，当日与三日主力资金均为净流入";
}

void institutions (Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "特大单买入", Kind::number }, { "特大单卖出", Kind::number }, { "净买入", Kind::money } };
    for (const auto i : today.choose (mainNet, [&] (size_t share) { return today[mainNet][share] > 0 && reasonOf (today, share) != nullptr; }))
    {
        const auto flow = today.exchange.moment (today.codes[i]).flows.superLarge;
        table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], flow.in, flow.out, flow.net() }));
    }
}

// Yesterday's limit-ups and what became of them.
void limitUps (Today& today, FigureTable& table)
{
    table.columns = { { "昨日涨幅", Kind::percent }, { "今日开盘", Kind::percent }, { "最新价", Kind::price }, { "今日涨跌", Kind::percent }, { "成交额", Kind::number } };
    const auto day = today.exchange.currentDay();
    for (size_t i = 0; i < today.codes.size() && table.rows.size() < longestTable; ++i)
    {
        // Up 9 % yesterday leaves its trace in the change over three days, unless the days around it undid it.
        if (std::isnan (today[last][i]) || today[change3Days][i] < -0.12)
            continue;
        const auto& code = today.codes[i];
        const auto bars = today.exchange.bars (code, 5, 2, day, market::Adjustment::forward);
        const auto* info = today.exchange.find (code);
        if (bars.size() < 2 || bars[1].close < std::floor (bars[0].close * (1 + info->limit) * 100 + 0.5) / 100 - 0.001)
            continue;
        const auto quote = today.exchange.moment (code).quote;
        table.rows.push_back (rowOf (today.exchange, code, { 100 * (bars[1].close / bars[0].close - 1), 100 * (quote.open / quote.previousClose - 1), quote.last, quote.changePercent, quote.amount }));
    }
}

//======================================================================================================================
// Something that happens to a share on some days, as the seed has it.
struct Event { std::string code; int64_t day; uint64_t bits; };

std::vector<Event> eventsOf (Library& library, uint64_t kind, int days, uint64_t oneInDays)
{
    const auto& exchange = library.exchange;
    const auto all = exchange.tradingDays();
    auto day = std::upper_bound (all.begin(), all.end(), exchange.currentDay());
    std::vector<Event> events;
    for (int i = 0; i < days && day != all.begin(); ++i)
    {
        --day;
        for (const auto& code : allShares (exchange))
            if (const auto bits = market::mix (market::hashText (code), library.settings.market.seed + kind, static_cast<uint64_t> (*day));
                bits % oneInDays == 0 || (i == 0 && code == "SH600953"))
                events.push_back ({ code, *day, bits >> 16 });
    }
    return events;                                       // newest first
}

constexpr std::array people { "王建国", "李文博", "张晓岚", "刘志强", "陈思远", "杨静宜", "赵明哲", "周雨桐" };
constexpr std::array posts { "董事长", "总经理", "董事", "监事", "财务总监", "董事会秘书" };

void executiveTrades (Library& library, const std::string& kind, FigureTable& table)
{
    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "变动", Kind::text }, { "均价", Kind::price }, { "金额", Kind::money } };
    auto events = eventsOf (library, 0x9a, kind == "gg_new" ? 5 : 30, 250);
    for (const auto& event : events)
    {
        const bool buys = event.code == "SH600953" || event.bits % 5 < 2;
        if ((kind == "gg_buy" && ! buys) || (kind == "gg_sell" && buys))
            continue;
        const auto bars = library.exchange.bars (event.code, 5, 1, event.day + market::secondsPerDay, market::Adjustment::none);
        if (bars.empty() || bars[0].time != event.day || bars[0].volume == 0)
            continue;
        const double shares = 100.0 * static_cast<double> (50 + (event.bits >> 8) % 5000), price = std::round (100 * bars[0].amount / static_cast<double> (bars[0].volume)) / 100;
        table.rows.push_back (rowOf (library.exchange, event.code, { market::dateText (event.day), people[(event.bits >> 24) % people.size()], posts[(event.bits >> 32) % posts.size()],
                                                                     (buys ? "增持 " : "减持 ") + wan (shares), price, (buys ? 1 : -1) * shares * price }));
        if (table.rows.size() >= 4 * longestTable)
            break;
    }
    if (kind != "gg_new")
        std::stable_sort (table.rows.begin(), table.rows.end(), [] (const auto& a, const auto& b) { return std::abs (std::atof (a.cells[5].text.c_str())) > std::abs (std::atof (b.cells[5].text.c_str())); });
    if (table.rows.size() > longestTable)
        table.rows.resize (longestTable);
}

void visits (Library& library, const std::string& kind, FigureTable& table)
{
    const auto housesOf = [] (const Event& event) { return static_cast<int> (3 + event.bits % 60); };
    if (kind == "dy_new")
    {
        constexpr std::array ways { "特定对象调研", "电话会议", "现场参观", "业绩说明会" };
        table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" } };
        for (const auto& event : eventsOf (library, 0xd7, 5, 150))
            if (table.rows.size() < longestTable)
                table.rows.push_back (rowOf (library.exchange, event.code, { market::dateText (event.day), housesOf (event), ways[(event.bits >> 8) % ways.size()] }));
        return;
    }
    struct Sum { int visits = 0, houses = 0; int64_t latest = 0; };
    std::map<std::string, Sum> sums;
    for (const auto& event : eventsOf (library, 0xd7, 60, 150))
    {
        auto& sum = sums[event.code];
        ++sum.visits;
        sum.houses += housesOf (event);
        sum.latest = std::max (sum.latest, event.day);
    }
    std::vector<std::pair<std::string, Sum>> order (sums.begin(), sums.end());
    std::stable_sort (order.begin(), order.end(), [] (const auto& a, const auto& b) { return a.second.houses > b.second.houses; });
    table.columns = { { "机构数", Kind::number }, { "调研次数", Kind::number }, { "最近调研" } };
    for (const auto& [code, sum] : order)
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (library.exchange, code, { sum.houses, sum.visits, market::dateText (sum.latest) }));
    table.note = "近60个交易日";
}

//======================================================================================================================
// Expected growth lies near the growth that was last published.
void forecasts (Library& library, const std::string& kind, FigureTable& table)
{
    struct Forecast { std::string code; double growth, before, eps; int houses; };
    std::vector<Forecast> forecasts;
    for (const auto& code : allShares (library.exchange))
        if (const auto figures = library.exchange.financial (code); figures != nullptr && figures->profitGrowth > 0 && figures->profitGrowth < 200 && figures->basicEps > 0)
        {
            const auto bits = market::mix (market::hashText (code), library.settings.market.seed, 0xf0);
            const double growth = 0.9 * figures->profitGrowth + 4, change = -0.1 + 0.3 * market::unitOf (bits);
            forecasts.push_back ({ code, growth, growth / (1 + change), figures->basicEps * (1 + growth / 100), static_cast<int> (2 + (bits & 31)) });
        }
    const bool raised = kind == "yq_up";
    const auto rank = [raised] (const Forecast& f) { return raised ? f.growth - f.before : f.growth; };
    std::stable_sort (forecasts.begin(), forecasts.end(), [&] (const auto& a, const auto& b) { return rank (a) > rank (b); });
    table.columns = { { "预期净利增速", Kind::percent }, { "一个月前", Kind::percent }, { "调整", Kind::percent }, { "预期每股收益", Kind::price }, { "机构数", Kind::number } };
    for (const auto& f : forecasts)
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (library.exchange, f.code, { f.growth, f.before, f.growth - f.before, f.eps, f.houses }));
}

void valuePool (Library& library, Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", Kind::number }, { "净资产收益率", Kind::number }, { "负债率", Kind::number } };
    const auto cheap = today.choose (amount, [&] (size_t i) { return today[pe][i] > 0 && today[pe][i] < 25; });
    for (const auto i : cheap)
        if (const auto figures = library.exchange.financial (today.codes[i]); figures != nullptr && figures->roe > 3)
            table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], today[pe][i], figures->roe, figures->debtRatio }));
    table.note = "市盈率低于25，净资产收益率高于3%（本年累计）";
}

void reports (Library& library, FigureTable& table)
{
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" } };
    for (const auto& article : library.articles.latest (market::Subject::research, 0, longestTable).articles)
        table.rows.push_back ({ article.code, article.name, article.link, { article.title, article.source, article.author, market::dateText (article.time) } });
}
}

FigureTable makeRanking (Library& library, const std::string& kind)
{
    Today today (library.exchange);
    FigureTable table;
    const std::pair<const char*, std::function<void()>> makers[] {
        { "lh_list", [&] { listed (today, table); } },         { "lh_lhmm", [&] { seats (today, table); } },
        { "lh_yztp", [&] { breakouts (today, table); } },      { "lh_jgzc", [&] { institutions (today, table); } },
        { "ztzb_review", [&] { limitUps (today, table); } },   { "gg_new", [&] { executiveTrades (library, kind, table); } },
        { "gg_buy", [&] { executiveTrades (library, kind, table); } },     { "gg_sell", [&] { executiveTrades (library, kind, table); } },
        { "dy_new", [&] { visits (library, kind, table); } },  { "dy_rank", [&] { visits (library, kind, table); } },
        { "yq_up", [&] { forecasts (library, kind, table); } }, { "yq_growth", [&] { forecasts (library, kind, table); } },
        { "jz_pool", [&] { valuePool (library, today, table); } }, { "sd_reports", [&] { reports (library, table); } } };
    for (const auto& [name, make] : makers)
        if (kind == name)
            make();
    return table;
}
}
