#include "ArticleFacts.h"

#include <algorithm>
#include <cmath>

#include "ChartRecords.h"
#include "Listings.h"
#include "NumberText.h"
#include "Parts.h"
#include "PeriodFlows.h"
#include "Random.h"
#include "ShareFigures.h"
#include "TradeAt.h"

namespace market
{
namespace
{
using Cell = Exhibit::Cell;
using Row = Exhibit::Row;

constexpr size_t chartDays = 60, longestList = 5;
constexpr size_t broadSector = 300;       // members; what everybody belongs to says nothing of a company

std::string percentText (double percent) { return fixedText (std::abs (percent), 2) + "%"; }
std::string moveText (double percent) { return percentText (percent) == "0.00%" ? "持平" : (percent > 0 ? "上涨" : "下跌") + percentText (percent); }
std::string growthText (double percent) { return (percent > 0 ? "同比增长" : "同比下降") + percentText (percent); }
std::string dayText (int64_t time) { return std::to_string (std::stoi (dateText (time).substr (5, 2))) + "月" + std::to_string (std::stoi (dateText (time).substr (8, 2))) + "日"; }
std::string fullDayText (int64_t time) { return std::to_string (yearOf (time)) + "年" + dayText (time); }

std::string textOr (const std::string& text) { return text.empty() ? "--" : text; }
Cell change (double percent) { return { (percentText (percent) == "0.00%" ? "" : percent > 0 ? "+" : "-") + percentText (percent), percent }; }
Cell money (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }
Cell flow (double yuan) { return std::abs (yuan) < 5000 ? Cell { "--" } : Cell { (yuan < 0 ? "-" : "+") + moneyText (yuan), yuan }; }

std::string profitMove (double now, double before)
{
    return now > 0 ? before > 0 ? growthText (100 * (now / before - 1)) : "同比扭亏为盈" : before > 0 ? "上年同期为盈利" : now < before ? "亏损扩大" : "亏损收窄";
}

std::string tradeText (const std::string& industry) { return industry + (industry.ends_with ("业") ? "" : industry.ends_with ("行") ? "业" : "行业"); }

// A share on the day that an article speaks of, or a sector.
struct Member
{
    std::string code, name;
    double price = 0, change = 0, amount = 0, mainNet = 0;
    bool atLimit = false;
};

class Reporter
{
public:
    Reporter (const Exchange& itsExchange, const Article& itsArticle, uint64_t itsBits)
        : exchange (itsExchange), article (itsArticle), about (*exchange.find (article.code)), trade (exchange, about, article.time), bits (itsBits)
    {
        // What the title says of the company or of its prospects.
        const auto start = article.title.find ("：");
        facts.marks.insert (start == std::string::npos ? article.title.substr (std::min (article.title.size(), article.name.size())) : article.title.substr (start + std::string ("：").size()));
        constexpr const char* states[] { "before", "opened", "running", "closed" };
        facts.marks.insert (states[static_cast<size_t> (trade.state)]);
        facts.words["name"] = article.name;
        facts.words["code"] = about.shortCode;
        tellTrade();
        tellPast();
        if (article.subject == Subject::focus || article.subject == Subject::markets)
            tellMembers();
        else
            tellCompany();
        if (article.subject == Subject::focus)
            tellSector();
        if (article.subject == Subject::markets)
            tellMarket();
        if (article.subject == Subject::research)
            tellForecast();
        if (article.subject == Subject::announcement)
            tellFormalities();
    }

    ArticleFacts facts;

private:
    bool isOver() const { return trade.state == TradeAt::State::closed || trade.state == TradeAt::State::before; }

    void tell (const char* word, std::string text) { facts.words[word] = std::move (text); }

    void tellTrade()
    {
        facts.mark ("known", trade.known);
        if (! trade.known)
            return;
        tell ("date", dayText (trade.day));
        tell ("clock", timeText (article.time).substr (11, 5));
        tell (about.isIndex() ? "points" : "price", fixedText (trade.price, about.decimals));
        tell ("percent", percentText (trade.change));
        tell ("move", trade.state == TradeAt::State::opened ? trade.move() : moveText (trade.change));
        if (trade.amount > 0)
            tell ("amount", moneyText (trade.amount));
        facts.mark ("up", trade.change >= 0.005);
        facts.mark ("down", trade.change <= -0.005);
        const bool isStrong = std::abs (trade.change) >= 3;
        facts.mark ("strong", isStrong);
        facts.mark ("flow", ! isStrong && trade.hasLargeFlow());
        if (trade.mainNet == 0 || trade.amount <= 0)
            return;
        tell ("flow", trade.flow());
        tell ("flowSide", trade.mainNet > 0 ? "买入" : "卖出");
        tell ("flowShare", percentText (100 * trade.mainNet / trade.amount));
        facts.mark ("with", trade.mainNet * trade.change > 0);
        facts.mark ("against", trade.mainNet * trade.change < 0);
    }

    // Closes of the days before, as ex-rights days have left them, up to the price that the article speaks of.
    void tellPast()
    {
        if (! trade.known)
            return;
        const auto bars = exchange.bars (about.code, dayPeriod, chartDays, isOver() ? trade.day + secondsPerDay : trade.day, Adjustment::none, nullptr, 0);
        std::vector<double> closes { trade.price };
        if (! isOver())
            closes.push_back (trade.price / (1 + trade.change / 100));
        for (auto bar = bars.rbegin(); bar != bars.rend() && closes.size() < chartDays; ++bar)
            closes.push_back (closes.back() * bar->previousClose / bar->close);
        std::ranges::reverse (closes);
        if (closes.size() < 21)
            return;
        const auto since = [&] (size_t days) { return 100 * (closes.back() / closes[closes.size() - 1 - days] - 1); };
        tell ("move5", "累计" + moveText (since (5)));
        tell ("move20", "累计" + moveText (since (20)));
        tell ("yesterday", moveText (100 * (closes[closes.size() - 2] / closes[closes.size() - 3] - 1)));
        size_t streak = 0;
        while (streak + 1 < closes.size() && (closes[closes.size() - 1 - streak] - closes[closes.size() - 2 - streak]) * trade.change > 0)
            ++streak;
        tell ("streak", std::to_string (streak));
        facts.mark (trade.change > 0 ? "streakUp" : "streakDown", streak >= 3 && isOver());
        const auto [lowest, highest] = std::ranges::minmax (closes);
        facts.mark ("highest", closes.size() == chartDays && closes.back() == highest && isOver());
        facts.mark ("lowest", closes.size() == chartDays && closes.back() == lowest && isOver());
        const auto first = bars[bars.size() + (isOver() ? 0 : 1) - std::min (bars.size(), closes.size())].time;
        facts.exhibits["line"] = { .title = article.name + "近" + std::to_string (closes.size()) + "个交易日" + (about.isIndex() ? "" : "（前复权）"), .lines = { { article.name, closes } },
                                   .from = dateText (first), .to = dateText (trade.day), .decimals = about.decimals };
        if (! isOver() || bars.size() < 6)
            return;

        double amount = 0, flow5 = 0;
        for (size_t i = bars.size() - 6; i < bars.size(); ++i)
        {
            amount += i + 1 < bars.size() ? bars[i].amount / 5 : 0;
            flow5 += i + 6 > bars.size() ? mainNetOf (bars[i]) : 0;
        }
        const double ratio = trade.amount / amount, more = trade.amount - bars[bars.size() - 2].amount;
        tell ("ratio", fixedText (ratio, 1));
        facts.mark ("more", ratio >= 1.4);
        facts.mark ("less", ratio <= 0.75);
        tell ("amountMove", (more > 0 ? "增加" : "减少") + moneyText (more));
        if (flow5 != 0)
            tell ("flow5", std::string (flow5 > 0 ? "流入" : "流出") + moneyText (flow5));
    }

    // Strongest first; those without trade are left out.
    std::vector<Member> membersOn (const std::vector<std::string>& codes, int64_t day, bool atOpening) const
    {
        std::vector<Member> members;
        for (const auto& quote : exchange.quotesOn (codes, day))
            if (const double price = atOpening ? quote.open : quote.last; price > 0)
                members.push_back ({ quote.code, quote.name, price, 100 * (price / quote.previousClose - 1), quote.amount, quote.mainNet, quote.limitUp > 0 && price > quote.limitUp - 0.0005 });
        return sorted (std::move (members));
    }
    // At the article's own time, during trade.
    std::vector<Member> membersNow (const std::vector<std::string>& codes) const
    {
        std::vector<Member> members (codes.size());
        inParts (codes.size(), [&] (size_t, size_t first, size_t last)
        {
            for (size_t i = first; i < last; ++i)
                if (const auto& info = *exchange.find (codes[i]); info.isIndex() || info.type == 9)
                    if (const TradeAt at (exchange, info, article.time); at.known)
                        members[i] = { info.code, info.name, at.price, at.change, at.amount, at.mainNet };
        });
        std::erase_if (members, [] (const Member& member) { return member.code.empty(); });
        return sorted (std::move (members));
    }

    static std::vector<Member> sorted (std::vector<Member> members)
    {
        std::ranges::stable_sort (members, std::greater(), &Member::change);
        return members;
    }

    Exhibit tableOf (const std::string& title, std::span<const Member> members) const
    {
        const bool isWhole = trade.state != TradeAt::State::opened;
        Exhibit table { .title = title, .columns = { "名称", isOver() ? "收盘" : isWhole ? "最新" : "开盘", "涨跌幅" } };
        if (isWhole)
            table.columns.insert (table.columns.end(), { "成交额", "主力净额" });
        for (const auto& member : members)
        {
            auto& cells = table.rows.emplace_back (Row { member.code, { { member.name }, { fixedText (member.price, 2) }, change (member.change) } }).cells;
            if (isWhole)
                cells.insert (cells.end(), { money (member.amount), flow (member.mainNet) });
        }
        return table;
    }

    void tellEnds (const std::vector<Member>& members)
    {
        if (members.size() < 4)
            return;
        const auto named = [] (const Member& member) { return member.name + "（" + change (member.change).text + "）"; };
        tell ("best", named (members[0]));
        tell ("second", named (members[1]));
        tell ("worst", named (members.back()));
        const auto count = std::min (longestList, members.size() / 2);
        std::vector<Member> weakest (members.rbegin(), members.rbegin() + static_cast<std::ptrdiff_t> (count));
        facts.exhibits["leaders"] = tableOf ("涨幅居前", std::span (members).first (count));
        facts.exhibits["losers"] = tableOf ("跌幅居前", weakest);
        if (weakest.front().change >= 0)
            facts.exhibits["losers"].title = "涨幅靠后";
    }

    void tellMembers()
    {
        const auto* block = exchange.findBlock (about.code);
        if (block == nullptr || ! trade.known)
            return;
        const auto members = membersOn (block->members, trade.day, trade.state == TradeAt::State::opened);
        const auto rising = std::ranges::count_if (members, [] (const Member& m) { return m.change > 0; }), falling = std::ranges::count_if (members, [] (const Member& m) { return m.change < 0; });
        const auto limitUps = std::ranges::count_if (members, &Member::atLimit);
        tell ("members", std::to_string (members.size()));
        tell ("rising", std::to_string (rising));
        tell ("falling", std::to_string (falling));
        tell ("limitUps", limitUps > 0 ? std::to_string (limitUps) : "");
        facts.mark ("broad", rising > 2 * falling);
        facts.mark ("narrow", falling > 2 * rising);
        facts.mark ("wide", members.size() > 1000);
        tellEnds (members);
        tellIndex ("SH000001");
    }

    void tellIndex (const char* code)
    {
        const auto* index = exchange.find (code);
        if (const TradeAt market (exchange, *index, article.time); market.known && market.day == trade.day && (market.state == TradeAt::State::opened) == (trade.state == TradeAt::State::opened))
        {
            tell ("index", index->name);
            tell ("indexMove", market.state == TradeAt::State::opened ? market.move() : moveText (market.change));
        }
    }

    void tellSector()
    {
        const auto* block = exchange.findBlock (about.code);
        tell ("kind", block->kind == 4 ? "行业" : block->kind == 2 ? "概念" : "地域");
        if (! isOver() || ! trade.known)
            return;
        size_t count = 0, larger = 0;
        for (const auto& [code, net] : exchange.periodFlows().ofSectors (trade.day, trade.day))
            if (const auto* other = exchange.findBlock (code); other != nullptr && other->kind == block->kind)
            {
                ++count;
                larger += static_cast<double> (net) > trade.mainNet;
            }
        tell ("sectors", std::to_string (count));
        tell ("flowRank", std::to_string (larger + 1));
    }

    void tellMarket()
    {
        Exhibit table { .title = "主要指数", .columns = { "名称", isOver() ? "收盘" : "开盘", "涨跌幅" } };
        if (isOver())
            table.columns.emplace_back ("成交额");
        std::string others;
        for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" })
        {
            const auto& index = *exchange.find (code);
            const TradeAt market (exchange, index, article.time);
            if (! market.known)
                continue;
            auto& cells = table.rows.emplace_back (Row { index.code, { { index.name }, { fixedText (market.price, 2) }, change (market.change) } }).cells;
            if (isOver())
                cells.push_back (money (market.amount));
            if (table.rows.size() <= 3 && index.code != about.code)
                others += (others.empty() ? "" : "，") + index.name + (isOver() ? moveText (market.change) : market.move());
        }
        tell ("others", others);
        facts.exhibits["indices"] = std::move (table);
        if (facts.marks.contains ("wide"))
            tellIndustries();
    }

    void tellIndustries()
    {
        std::vector<std::string> codes;
        for (const auto* industry : exchange.blocksOfType (v1::eBlockType::industry))
            codes.push_back (industry->code);
        auto industries = membersNow (codes);
        if (industries.size() < 2 * longestList)
            return;
        tell ("bestSector", industries[0].name);
        tell ("secondSector", industries[1].name);
        tell ("worstSector", industries.back().name);
        industries.erase (industries.begin() + longestList, industries.end() - longestList);
        auto& table = facts.exhibits["sectors"] = tableOf ("行业涨跌", industries);
        table.hasBars = true;
    }

    const v1::stBlock* blockOfKind (int kind) const
    {
        for (const auto* block : exchange.blocksOf (about.code))
            if (block->kind == kind)
                return block;
        return nullptr;
    }

    void tellCompany()
    {
        if (const auto* region = blockOfKind (3))
            tell ("region", region->name);
        std::string concepts;
        int count = 0;
        for (const auto* block : exchange.blocksOf (about.code))
            if (block->kind == 2 && block->members.size() < broadSector && ++count <= 3)
                concepts += (concepts.empty() ? "" : "、") + block->name;
        tell ("concepts", concepts);
        if (const auto* industry = blockOfKind (4))
        {
            tell ("industry", industry->name);
            tell ("trade", tradeText (industry->name));
            tellPeers (*industry);
        }
        results = exchange.figures().yearlyResults (about.code);
        std::erase_if (results, [&] (const YearFigures& year) { return year.published > article.time; });
        if (results.size() < 2)
            return;
        const auto& newest = results.back();
        const auto& before = results[results.size() - 2];
        tell ("year", std::to_string (yearOf (newest.year)));
        tell ("income", moneyText (newest.income));
        tell ("incomeMove", growthText (100 * (newest.income / before.income - 1)));
        tell ("profit", (newest.profit > 0 ? "净利润" : "净亏损") + moneyText (newest.profit));
        tell ("profitMove", profitMove (newest.profit, before.profit));
        const double margin = 100 * newest.profit / newest.income, formerMargin = 100 * before.profit / before.income;
        if (margin <= 0 || formerMargin <= 0)
            return;
        tell ("margin", percentText (margin));
        tell ("formerMargin", percentText (formerMargin));
        facts.mark ("marginUp", margin > formerMargin + 0.2);
        facts.mark ("marginDown", margin < formerMargin - 0.2);
    }

    void tellPeers (const v1::stBlock& industry)
    {
        constexpr struct { const char* mark; unsigned businesses; } groups[] { { "finance", finance }, { "technology", technology | media }, { "medicine", medicine }, { "energy", energy }, { "consumer", food | household | retail | farming } };
        for (const auto& row : industryTable())
            for (const auto& group : groups)
                facts.mark (group.mark, row.name == industry.name && row.business != everyBusiness && (row.business & group.businesses) != 0);

        // Valuations are those of the evening before.
        const auto day = midnightOf (dayNumber (beijingMidnight (article.time) - 1));
        std::vector<double> ratios;
        for (const auto& quote : exchange.quotesOn (industry.members, day))
        {
            if (quote.pe > 0)
                ratios.push_back (quote.pe);
            if (quote.code == about.code)
                valued = quote;
        }
        if (! ratios.empty())
            std::ranges::nth_element (ratios, ratios.begin() + static_cast<std::ptrdiff_t> (ratios.size() / 2));
        tell ("lastDate", dayText (day));
        medianRatio = ratios.empty() ? 0 : ratios[ratios.size() / 2];
        tell ("medianPe", medianRatio > 0 ? fixedText (medianRatio, 2) : "");
        tell ("pb", valued.pb > 0 ? fixedText (valued.pb, 2) : "");
        if (valued.pe > 0)
        {
            tell ("pe", fixedText (valued.pe, 2));
            facts.mark ("earns", true);
            facts.mark ("cheap", valued.pe < 0.95 * medianRatio);
            facts.mark ("dear", valued.pe > 1.05 * medianRatio);
        }

        if (! trade.known)
            return;
        const auto members = isOver() ? membersOn (industry.members, trade.day, false) : membersNow (industry.members);
        const auto own = std::ranges::find (members, about.code, &Member::code);
        const TradeAt whole (exchange, *exchange.find (industry.code), article.time);
        if (own == members.end() || members.size() < 4)
            return;
        facts.mark ("limit", own->atLimit);
        tell ("risingPeers", std::to_string (std::ranges::count_if (members, [] (const Member& member) { return member.change > 0; })));
        if (const auto capital = exchange.capitalOn (about.code, trade.day); capital > 0)
            tell ("turnover", percentText (100 * trade.amount / trade.price / capital));
        tell ("peers", std::to_string (members.size()));
        tell ("rank", std::to_string (own - members.begin() + 1));
        tellIndex (about.code.starts_with ("SH") ? "SH000001" : about.code.starts_with ("SZ3") ? "SZ399006" : "SZ399001");
        if (whole.known && isOver())
        {
            tell ("industryMove", moveText (whole.change));
            tell ("excess", fixedText (std::abs (trade.change - whole.change), 2));
            facts.mark (trade.change > whole.change ? "beats" : "lags", true);
        }
        auto shown = std::vector (members.begin(), members.begin() + static_cast<std::ptrdiff_t> (std::min (longestList, members.size())));
        if (std::ranges::find (shown, about.code, &Member::code) == shown.end())
            shown.push_back (*own);
        facts.exhibits["peers"] = tableOf (tradeText (industry.name) + " " + dayText (trade.day) + (isOver() ? "" : " " + facts.words["clock"]), shown);
    }

    void tellForecast()
    {
        auto forecasts = exchange.figures().forecasts (about.code);
        std::erase_if (forecasts, [&] (const YearFigures& forecast) { return forecast.published > article.time; });
        Exhibit years { .title = "主要财务数据", .columns = { "年度", "营业收入", "同比", "净利润", "同比" } };
        const auto add = [&] (const std::string& year, const YearFigures& now, const YearFigures& before)
        {
            years.rows.push_back ({ {}, { { year }, money (now.income), change (100 * (now.income / before.income - 1)), money (now.profit),
                                          now.profit > 0 && before.profit > 0 ? change (100 * (now.profit / before.profit - 1)) : Cell { "--" } } });
        };
        for (size_t i = results.size() > 3 ? results.size() - 3 : 1; i < results.size(); ++i)
            add (std::to_string (yearOf (results[i].year)), results[i], results[i - 1]);

        std::string rating = "--";
        if (! forecasts.empty() && ! results.empty() && forecasts.back().year == results.back().year && results.back().profit > 0 && valued.totalShares > 0)
        {
            const auto& next = forecasts.back();
            const double growth = next.profit / results.back().profit - 1;
            const auto year = std::to_string (yearOf (next.year) + 1);
            rating = ratingOf (growth);
            add (year + " 预测", next, results.back());
            facts.mark ("forecast", true);
            facts.mark ("shrinks", growth < 0);
            tell ("nextYear", year);
            tell ("nextProfit", moneyText (next.profit));
            tell ("nextMove", growthText (100 * growth));
            tell ("nextEps", fixedText (next.profit / valued.totalShares, 2));
            facts.mark ("nextPe", next.profit > 0);
            tell ("nextPe", fixedText (valued.totalValue / next.profit, 2));
        }
        if (! years.rows.empty())
            facts.exhibits["years"] = std::move (years);
        facts.exhibits["summary"] = { .columns = { "综合评级", "收盘价", "总市值", "市盈率", "行业中位数", "市净率" },
                                      .rows = { { {}, { { rating }, { valued.last > 0 ? fixedText (valued.last, 2) : "--" }, money (valued.totalValue), { textOr (facts.words["pe"]) },
                                                        { textOr (facts.words["medianPe"]) }, { textOr (facts.words["pb"]) } } } } };
        tellRatios();
    }

    // A year of valuations. The newest finished day still changes with the next morning's reports, so the evening's own quote takes its place.
    void tellRatios()
    {
        const auto* industry = blockOfKind (4);
        const auto last = midnightOf (dayNumber (beijingMidnight (article.time) - 1));
        if (industry == nullptr || ! facts.marks.contains ("earns"))
            return;
        constexpr int days = 120;
        const int count = days + dayNumber (exchange.now()) - dayNumber (last);
        const auto valuesOf = [&] (std::vector<DayFigure> figures, double newest)
        {
            std::vector<double> values;
            for (const auto& figure : figures)
                if (figure.day < last && figure.day >= midnightOf (dayNumber (last) - days + 1))
                    values.push_back (figure.value);
            values.push_back (newest);
            return values;
        };
        const auto own = valuesOf (exchange.figures().ratios (about.code, count), valued.pe), median = valuesOf (exchange.figures().medianRatios (industry->code, count), medianRatio);
        if (own.size() != median.size() || std::ranges::min (own) <= 0)
            return;
        const auto lower = std::ranges::count_if (own, [&] (double ratio) { return ratio < valued.pe; });
        tell ("ratioDays", std::to_string (own.size()));
        tell ("lowerRatios", fixedText (100.0 * static_cast<double> (lower) / static_cast<double> (own.size()), 0) + "%");
        facts.exhibits["ratios"] = { .title = "市盈率", .lines = { { article.name, own }, { tradeText (industry->name) + "中位数", median } },
                                     .from = dateText (midnightOf (dayNumber (last) - static_cast<int> (own.size()) + 1)), .to = dateText (last), .decimals = 1 };
    }

    void tellFormalities()
    {
        const auto part = [&] (uint64_t subject) { return unitOf (mix (bits, subject)); };
        const auto day = beijingMidnight (article.time);
        tell ("number", std::to_string (yearOf (day)) + "-" + std::to_string (1001 + static_cast<int> (part (1) * 150)).substr (1));
        tell ("fullDate", fullDayText (day));
        tell ("date", fullDayText (midnightOf (dayNumber (day))));
        const int meeting = dayNumber (day + 21 * secondsPerDay);
        tell ("meetingDate", fullDayText (midnightOf (meeting)));
        tell ("recordDate", fullDayText (midnightOf (meeting - 5)));

        const char* people[] { "顾明远先生", "程思齐女士", "罗以恒先生", "宋清如女士", "唐书宁女士", "韩立群先生", "叶知秋女士", "方敬之先生" };
        const auto person = static_cast<size_t> (part (2) * 8);
        tell ("formerPerson", people[person]);
        tell ("newPerson", people[(person + 3) % 8]);

        const char* subjects[] { "关于修订公司章程的议案", "关于选举独立董事的议案", "关于续聘会计师事务所的议案", "关于日常关联交易预计的议案", "关于使用闲置自有资金进行现金管理的议案", "关于调整独立董事津贴的议案" };
        const auto first = static_cast<size_t> (part (3) * 6);
        Exhibit proposals { .columns = { "议案", "投票股东" } }, votes { .columns = { "议案", "同意", "反对", "弃权" } };
        for (size_t i = 0; i < 3; ++i)
        {
            const std::string subject = subjects[(first + i) % 6];
            proposals.rows.push_back ({ {}, { { subject }, { "A股股东" } } });
            votes.rows.push_back ({ {}, { { subject }, { "9" }, { "0" }, { "0" } } });
        }
        facts.exhibits["proposals"] = std::move (proposals);
        facts.exhibits["votes"] = std::move (votes);

        const double total = valued.totalShares;
        if (total <= 0)
            return;
        const double pledged = std::floor (total * (0.005 + 0.02 * part (4)) / 1e4) * 1e4, held = total * (0.06 + 0.2 * part (5));
        facts.exhibits["pledge"] = { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                                     .rows = { { {}, { { "持股5%以上股东" }, { fixedText (pledged / 1e4, 0) + "万股" }, { percentText (100 * pledged / held) }, { percentText (100 * pledged / total) }, { "自身资金需求" } } } } };
        facts.exhibits["registration"] = { .columns = { "项目", "登记内容" }, .rows = { { {}, { { "证券简称" }, { article.name } } }, { {}, { { "注册资本" }, { moneyText (total) } } },
                                                                                        { {}, { { "注册地" }, { facts.words["region"] } } }, { {}, { { "所属行业" }, { facts.words["industry"] } } } } };

        const auto month = timeOfDate (yearOf (day), std::stoi (dateText (day).substr (5, 2)), 1);
        if (const auto bars = exchange.bars (about.code, dayPeriod, 20, month, Adjustment::none, nullptr, 0); ! bars.empty())
        {
            const double lowest = std::ranges::min (bars, {}, &v1::HisQuote::low).low, highest = std::ranges::max (bars, {}, &v1::HisQuote::high).high;
            const double shares = std::floor (total * (0.001 + 0.015 * part (6)) / 100) * 100;
            tell ("monthEnd", fullDayText (month - secondsPerDay));
            tell ("lowest", fixedText (lowest, about.decimals));
            tell ("highest", fixedText (highest, about.decimals));
            tell ("boughtBack", fixedText (shares / 1e4, 2));
            tell ("boughtPart", percentText (100 * shares / total));
            tell ("boughtMoney", moneyText (shares * (lowest + (highest - lowest) * (0.3 + 0.4 * part (7)))));
        }
        for (const auto& report : exchange.annualReports (about.code, 5))
            if (std::to_string (report.year) == facts.words["year"] && report.equity > 0)
            {
                const double guarantee = std::max (1.0, std::round (report.equity * (0.005 + 0.025 * part (8)) / 1e7)) * 1e7;
                facts.mark ("audited", true);
                tell ("guarantee", moneyText (guarantee));
                tell ("guaranteePart", percentText (100 * guarantee / report.equity));
            }
    }

    const Exchange& exchange;
    const Article& article;
    const v1::ObjInfo& about;
    const TradeAt trade;
    const uint64_t bits;
    std::vector<YearFigures> results;                    // published before the article
    v1::Dyna valued;                                     // its quote on the evening before
    double medianRatio = 0;                              // of its industry then
};
} // namespace

ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t bits) { return Reporter (exchange, article, bits).facts; }

std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about)
{
    if (about.isBlock())
        for (const auto* industry : exchange.blocksOfType (v1::eBlockType::industry))
            if (industry->name == about.name && industry->code != about.code)
                return about.name + "概念";
    return about.name;
}
} // namespace market
