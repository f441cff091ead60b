// The calendar of the web pages: a month at a glance, and what one of its days brings.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "market/ArticleFacts.h"
#include "market/NumberText.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
using market::CompanyEvent, market::Exchange, market::fixedText;
using Event = CompanyEvent::Kind;

static const char* nameOf (Event kind)
{
    constexpr std::array names { "除权除息", "新股上市", "停牌", "复牌", "定期报告" };
    return names[static_cast<size_t> (kind)];
}

static std::vector<v1::HisQuote> barsOfMonth (const Exchange& exchange, const std::string& code, int64_t end)
{
    constexpr size_t most = 23;
    return exchange.bars (code, market::dayPeriod, most, end, market::Adjustment::none, nullptr, 0);
}

static std::string describe (const Exchange& exchange, const CompanyEvent& event)
{
    if (event.kind == Event::exRights)
        return "每10股" + (event.dividend.cash > 0 ? "派" + fixedText (10 * event.dividend.cash, 2) + "元" : std::string())
             + (event.dividend.bonusTenths > 0 ? "送转" + std::to_string (event.dividend.bonusTenths) + "股" : "");
    if (event.kind == Event::resumption)
        return "停牌" + std::to_string (event.rested) + "个交易日";
    if (event.kind == Event::suspension)
    {
        const auto bars = exchange.bars (event.code, market::dayPeriod, 1, event.day, market::Adjustment::none, nullptr, 0);
        return bars.empty() ? "" : "停牌前收盘价" + market::priceText (bars[0].close, *exchange.find (event.code));
    }
    if (event.kind != Event::report)
        return {};
    constexpr std::array names { "一季报", "半年报", "三季报", "年报" };
    constexpr std::array ends { "-03-31", "-06-30", "-09-30", "-12-31" };
    const auto quarter = static_cast<size_t> (event.quarter - 1);
    const auto year = std::to_string (event.year);
    const auto f = event.day <= exchange.now() ? exchange.financial (event.code) : nullptr;
    const bool isLatest = f != nullptr && f->supplement() != nullptr && f->supplement()->period == year + ends[quarter];
    if (! isLatest || std::isnan (f->profitGrowth))
        return year + names[quarter];
    const bool isLoss = f->supplement()->netProfit < 0;
    return year + names[quarter] + (isLoss ? "，亏损" : "，净利润") + "同比" + (f->profitGrowth < 0 ? isLoss ? "扩大" : "下降" : isLoss ? "收窄" : "增长") + fixedText (std::abs (f->profitGrowth), 2) + "%";
}

// The first and the last industry of each day.
static std::map<int64_t, json::Array> extremesOfDays (const Exchange& exchange, int64_t end)
{
    const auto industries = exchange.blocksOfType (v1::eBlockType::industry);
    std::vector<std::vector<v1::HisQuote>> bars (industries.size());
    market::inParts (industries.size(), [&] (size_t, size_t from, size_t to)
    {
        for (size_t i = from; i < to; ++i)
            bars[i] = barsOfMonth (exchange, industries[i]->code, end);
    });
    struct Move { const v1::stBlock* industry; double change; };
    std::map<int64_t, std::vector<Move>> days;
    for (size_t i = 0; i < industries.size(); ++i)
        for (const auto& bar : bars[i])
            days[bar.time].push_back ({ industries[i], changeOf (bar) });
    std::map<int64_t, json::Array> extremes;
    for (const auto& [day, moves] : days)
    {
        const auto [last, first] = std::ranges::minmax_element (moves, {}, &Move::change);
        for (const auto& move : { *first, *last })
            extremes[day].add (json::Object { { "code", move.industry->code }, { "name", move.industry->name }, { "change", move.change } });
    }
    return extremes;
}

json::Value makeCalendar (Library& library, int64_t month)
{
    const auto& exchange = library.exchange;
    const auto today = market::beijingMidnight (exchange.now());
    const auto monthStart = [] (int64_t time) { return market::parseTime (market::dateText (time).substr (0, 8) + "01"); };
    const auto first = month != 0 ? month : monthStart (today);
    const auto end = monthStart (first + 31 * market::secondsPerDay);

    std::map<int64_t, v1::HisQuote> market;              // how the Shanghai index did
    for (const auto& bar : barsOfMonth (exchange, "SH000001", end))
        market[bar.time] = bar;
    auto extremes = extremesOfDays (exchange, end);
    std::map<int64_t, std::map<Event, std::vector<std::string>>> events;                 // names of the shares
    for (const auto& event : exchange.events (first, end - 1))
        events[event.day][event.kind].push_back (exchange.find (event.code)->name);

    constexpr size_t namedShares = 4;
    json::Array days;
    for (auto day = first; day < end; day += market::secondsPerDay)
    {
        json::Array list;
        for (auto& [kind, names] : events[day])
        {
            const auto count = names.size();
            names.resize (std::min (count, namedShares));
            list.add (json::Object { { "name", nameOf (kind) }, { "count", count }, { "shares", json::Array (names) } });
        }
        json::Object record { { "date", market::dateText (day) }, { "open", market::isTradingDay (day) }, { "today", day == today }, { "events", list },
                              { "announcements", day > today ? 0 : library.articles.countOfDay (market::Subject::announcement, day) } };
        if (const auto bar = market.find (day); bar != market.end())
            record.add ("change", changeOf (bar->second)).add ("amount", bar->second.amount).add ("industries", extremes[day]);
        days.add (record);
    }
    return json::Object { { "days", days } };
}

FigureTable makeDay (Library& library, int64_t asked)
{
    const auto& exchange = library.exchange;
    const auto day = asked != 0 ? asked : market::beijingMidnight (exchange.now());
    const auto events = exchange.events (day, day);
    const auto notices = library.articles.between (market::Subject::announcement, day, day + market::secondsPerDay);

    std::vector<std::string> codes;
    for (const auto& event : events)
        codes.push_back (event.code);
    for (const auto& notice : notices)
        codes.push_back (notice.code);
    const auto quotes = exchange.quotesOn (codes, day);
    const auto change = [&] (size_t i) { return quotes[i].last > 0 ? json::Value (quotes[i].changePercent) : json::raw ("null"); };

    FigureTable table;
    table.columns = { { "事项" }, { "内容" }, { "当日涨跌", FigureTable::Kind::percent } };
    std::map<std::string, std::string> reports;          // what opens them
    for (const auto& notice : notices)
        if (market::kindOf (notice) == market::ArticleKind::report)
            reports[notice.code] = notice.link;
    for (size_t i = 0; i < events.size(); ++i)
        table.rows.push_back ({ events[i].code, exchange.find (events[i].code)->name, events[i].kind == Event::report ? reports[events[i].code] : "", { nameOf (events[i].kind), describe (exchange, events[i]), change (i) } });
    for (size_t i = 0; i < notices.size(); ++i)
        table.rows.push_back ({ notices[i].code, notices[i].name, notices[i].link, { "公告", titleWithoutName (notices[i]), change (events.size() + i) } });
    return table;
}
}
