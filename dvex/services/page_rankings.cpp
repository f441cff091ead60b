// Rankings of the web pages: rules on today's quotes, on day bars and company figures, and a few kinds of events that
// follow from the seed (visits of institutions). Who buys is known to market/Buyers.h.
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <set>

#include "market/Buyers.h"
#include "market/LimitUps.h"
#include "market/NumberText.h"
#include "market/Random.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using Kind = FigureTable::Kind;
using market::Exchange;

constexpr size_t longestTable = 100;
enum FieldId { last = 33, amount = 43, changePercent = 199, change3Days = 220, change5Days = 222, pe = 258, mainNet = 1000, mainNet3Days = 1001 };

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

//======================================================================================================================
// Shares whose trade is published with the seats behind it, in the evening of the day.
std::vector<market::ListedShare> newestListed (const Exchange& exchange, FigureTable& table)
{
    const auto day = exchange.buyers().newestListedDay (exchange.now());
    table.note = market::dateText (day) + " 收盘后公布";
    auto shares = exchange.buyers().listed (day);
    shares.resize (std::min (shares.size(), longestTable));          // all tables speak of the same shares
    return shares;
}

void listed (const Exchange& exchange, FigureTable& table)
{
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "成交额", Kind::number }, { "换手率", Kind::share }, { "主力净额", Kind::money }, { "上榜原因" } };
    for (const auto& share : newestListed (exchange, table))
        table.rows.push_back (rowOf (exchange, share.code, { share.price, share.change, share.amount, share.turnover, share.mainNet, share.reason }));
}

void seats (const Exchange& exchange, FigureTable& table)
{
    table.columns = { { "营业部" }, { "方向" }, { "金额", Kind::money }, { "占成交", Kind::share }, { "涨跌幅", Kind::percent } };
    for (const auto& share : newestListed (exchange, table))
        for (const auto& seat : share.seats)
            if (seat.money != 0)
                table.rows.push_back (rowOf (exchange, share.code, { seat.name, seat.money > 0 ? "买入" : "卖出", seat.money, 100 * std::abs (seat.money) / share.amount, share.change }));
}

void breakouts (Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "五日涨幅", Kind::percent }, { "主力净额", Kind::money }, { "三日主力净额", Kind::money } };
    const auto fits = [&] (size_t i) { return today[changePercent][i] >= 3 && today[change5Days][i] > 0 && today[mainNet][i] > 0 && today[mainNet3Days][i] > 0; };
    for (const auto i : today.choose (changePercent, fits))
        table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], 100 * today[change5Days][i], today[mainNet][i], today[mainNet3Days][i] }));
    table.note = "当日上涨3%以上，五日上涨，当日与三日主力资金均为净流入";
}

void institutions (const Exchange& exchange, FigureTable& table)
{
    table.columns = { { "收盘价", Kind::price }, { "涨跌幅", Kind::percent }, { "机构买入", Kind::number }, { "机构卖出", Kind::number }, { "净买入", Kind::money } };
    struct Trade { const market::ListedShare* share; double bought = 0, sold = 0; double net() const { return bought - sold; } };
    const auto shares = newestListed (exchange, table);
    std::vector<Trade> trades;
    for (const auto& share : shares)
    {
        Trade trade { &share };
        for (const auto& seat : share.seats)
            if (seat.name == market::institutionSeat)
                (seat.money > 0 ? trade.bought : trade.sold) += std::abs (seat.money);
        if (trade.bought + trade.sold > 0)
            trades.push_back (trade);
    }
    std::ranges::stable_sort (trades, std::greater(), &Trade::net);
    for (const auto& trade : trades)
        table.rows.push_back (rowOf (exchange, trade.share->code, { trade.share->price, trade.share->change, trade.bought, trade.sold, trade.net() }));
}

// Yesterday's limit-ups and what became of them.
void limitUps (Today& today, FigureTable& table)
{
    table.columns = { { "昨日涨幅", Kind::percent }, { "今日开盘", Kind::percent }, { "最新价", Kind::price }, { "今日涨跌", Kind::percent }, { "成交额", Kind::number } };
    for (size_t i = 0; i < today.codes.size() && table.rows.size() < longestTable; ++i)
    {
        // A quick look before the bars are read: a share that was at its limit yesterday hardly falls so far in three days.
        if (std::isnan (today[last][i]) || today[change3Days][i] < -0.12)
            continue;
        const auto& code = today.codes[i];
        const auto day = today.exchange.currentDay (code);
        const auto bars = today.exchange.bars (code, market::dayPeriod, 1, day, market::Adjustment::none);
        const bool wasTraded = ! bars.empty() && market::dayNumber (bars[0].time) == market::dayNumber (day) - 1;        // else suspended until today
        if (! wasTraded || ! market::isLimitUp (bars[0], *today.exchange.find (code)))
            continue;
        const auto quote = today.exchange.moment (code).quote;
        table.rows.push_back (rowOf (today.exchange, code, { 100 * (bars[0].close / bars[0].previousClose - 1), 100 * (quote.open / quote.previousClose - 1), quote.last, quote.changePercent, quote.amount }));
    }
}

//======================================================================================================================
// Something that happens to a share on some days, as the seed has it.
struct Event { std::string code; int64_t day; uint64_t bits; };

std::vector<Event> eventsOf (Library& library, uint64_t kind, int days, uint64_t oneInDays)
{
    const auto& exchange = library.exchange;
    const auto all = exchange.tradingDays();
    auto day = std::upper_bound (all.begin(), all.end(), exchange.now() - market::clock_times::close);   // a day's events are told after its close
    std::vector<Event> events;
    for (int i = 0; i < days && day != all.begin(); ++i)
    {
        --day;
        for (const auto& code : allShares (exchange))
            if (const auto bits = market::mix (market::hashText (code), library.settings.market.seed + kind, static_cast<uint64_t> (*day));
                bits % oneInDays == 0)
                events.push_back ({ code, *day, bits >> 16 });
    }
    return events;                                       // newest first
}

void executiveTrades (const Exchange& exchange, const std::string& kind, FigureTable& table)
{
    table.columns = { { "日期" }, { "姓名" }, { "职务" }, { "变动", Kind::text }, { "均价", Kind::price }, { "金额", Kind::money } };
    const int today = market::dayNumber (exchange.currentDay());
    auto trades = exchange.buyers().executiveTrades (market::midnightOf (today - (kind == "gg_new" ? 4 : 29)), exchange.now());
    if (kind != "gg_new")
    {
        const double sign = kind == "gg_buy" ? 1 : -1;
        std::erase_if (trades, [sign] (const auto& trade) { return sign * trade.shares <= 0; });
        std::stable_sort (trades.begin(), trades.end(), [] (const auto& a, const auto& b) { return std::abs (a.shares * a.price) > std::abs (b.shares * b.price); });
    }
    for (const auto& trade : trades)
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (exchange, trade.code, { market::dateText (trade.day), trade.name, trade.post, (trade.shares > 0 ? "增持 " : "减持 ") + market::fixedText (std::abs (trade.shares) / 10000, 2) + "万股",
                                                                 trade.price, trade.shares * trade.price }));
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
// The same expectations as in the pool of forecasts; only what they were a month ago follows from the seed.
void forecasts (Library& library, const std::string& kind, FigureTable& table)
{
    struct Forecast { std::string code; double growth, before, eps; int houses; };
    std::vector<Forecast> forecasts;
    for (const auto& code : allShares (library.exchange))
        if (const auto expected = expectedOf (library.exchange, code); expected.growth > 0 && expected.growth < 2)
        {
            const auto bits = market::mix (market::hashText (code), library.settings.market.seed, 0xf0);
            const double growth = 100 * expected.growth, change = -0.1 + 0.3 * market::unitOf (bits);
            forecasts.push_back ({ code, growth, growth / (1 + change), expected.eps, static_cast<int> (2 + (bits & 31)) });
        }
    const bool raised = kind == "yq_up";
    const auto rank = [raised] (const Forecast& f) { return raised ? f.growth - f.before : f.growth; };
    std::stable_sort (forecasts.begin(), forecasts.end(), [&] (const auto& a, const auto& b) { return rank (a) > rank (b); });
    table.columns = { { "预期净利增速", Kind::percent }, { "一个月前", Kind::percent }, { "调整（百分点）", Kind::money }, { "预期每股收益", Kind::price }, { "机构数", Kind::number } };
    for (const auto& f : forecasts)
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (library.exchange, f.code, { f.growth, f.before, f.growth - f.before, f.eps, f.houses }));
}

void valuePool (Library& library, Today& today, FigureTable& table)
{
    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", Kind::number }, { "净资产收益率", Kind::share }, { "负债率", Kind::share } };
    const auto fits = [&] (size_t i)
    {
        if (! (today[pe][i] > 0 && today[pe][i] < 25))
            return false;
        const auto figures = library.exchange.financial (today.codes[i]);
        return figures != nullptr && figures->roe > 3;
    };
    for (const auto i : today.choose (amount, fits))
        if (const auto figures = library.exchange.financial (today.codes[i]))
            table.rows.push_back (rowOf (today.exchange, today.codes[i], { today[last][i], today[changePercent][i], today[pe][i], figures->roe, figures->debtRatio }));
    table.note = "市盈率低于25，净资产收益率高于3%（本年累计）";
}

// All papers written up to then, or those with which a house begins to write about a company.
void reports (Library& library, FigureTable& table, bool firstOnly, int64_t time)
{
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" } };
    auto papers = library.articles.latest (market::Subject::research, 0, firstOnly ? 20000 : 5 * longestTable).articles;
    std::erase_if (papers, [time] (const market::Article& paper) { return paper.time > time; });
    if (! firstOnly && papers.size() > longestTable)
        papers.resize (longestTable);
    if (firstOnly)
    {
        std::set<std::pair<std::string, std::string>> followed;
        std::vector<market::Article> first;
        for (auto paper = papers.rbegin(); paper != papers.rend(); ++paper)
            if (followed.emplace (paper->code, paper->source).second)
                first.push_back (std::move (*paper));
        papers.assign (std::make_move_iterator (first.rbegin()), std::make_move_iterator (first.rbegin() + static_cast<std::ptrdiff_t> (std::min (first.size(), longestTable))));
    }
    for (const auto& paper : papers)
        table.rows.push_back ({ paper.code, paper.name, paper.link, { paper.title, paper.source, paper.author, market::dateText (paper.time) } });
}
}

FigureTable makeRanking (Library& library, const std::string& kind)
{
    Today today (library.exchange);
    FigureTable table;
    const auto strategyTime = [&] { return Pool::find ("YanBaoCeLue")->stamp (library) / 1000; };
    const std::pair<const char*, std::function<void()>> makers[] {
        { "lh_list", [&] { listed (library.exchange, table); } },         { "lh_lhmm", [&] { seats (library.exchange, table); } },
        { "lh_yztp", [&] { breakouts (today, table); } },      { "lh_jgzc", [&] { institutions (library.exchange, table); } },
        { "ztzb_review", [&] { limitUps (today, table); } },   { "gg_new", [&] { executiveTrades (library.exchange, kind, table); } },
        { "gg_buy", [&] { executiveTrades (library.exchange, kind, table); } },     { "gg_sell", [&] { executiveTrades (library.exchange, kind, table); } },
        { "dy_new", [&] { visits (library, kind, table); } },  { "dy_rank", [&] { visits (library, kind, table); } },
        { "yq_up", [&] { forecasts (library, kind, table); } }, { "yq_growth", [&] { forecasts (library, kind, table); } },
        { "theme", [&] { makeSectors (library.exchange, kind, table); } }, { "hot", [&] { makeSectors (library.exchange, kind, table); } },
        { "jz_pool", [&] { valuePool (library, today, table); } }, { "sd_reports", [&] { reports (library, table, false, library.exchange.now()); } },
        { "yb_new", [&] { reports (library, table, false, strategyTime()); } }, { "yb_first", [&] { reports (library, table, true, strategyTime()); } } };
    for (const auto& [name, make] : makers)
        if (kind == name)
            make();
    return table;
}
}
