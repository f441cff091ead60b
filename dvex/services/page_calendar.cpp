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
namespace
{
using market::CompanyEvent, market::Exchange, market::fixedText;
using Event = CompanyEvent::Kind;

// The event as users read it, in the order of CompanyEvent::Kind: ex-rights day, listing, suspension, resumption, report.
const char* nameOf (Event kind)
{
    constexpr std::array names { "除权除息", "新股上市", "停牌", "复牌", "定期报告" };
    return names[static_cast<size_t> (kind)];
}

//----------------------------------------------------------------------------------------------------------------------
// "每10股派1.50元送转3股": cash and new shares for ten shares, as companies announce them.
std::string dividendText (const market::Dividend& dividend)
{
    std::string text = "每10股";
    if (dividend.cash > 0)
        text += "派" + fixedText (10 * dividend.cash, 2) + "元";
    if (dividend.bonusTenths > 0)
        text += "送转" + std::to_string (dividend.bonusTenths) + "股";
    return text;
}

// The last close before a share was suspended.
std::string suspensionText (const Exchange& exchange, const CompanyEvent& event)
{
    const auto bars = exchange.dayBars (event.code, 1, event.day);
    return bars.empty() ? "" : "停牌前收盘价" + market::priceText (bars[0].close, *exchange.find (event.code));
}

// "2026年报，净利润同比增长12.00%". The growth is known only for the company's latest report; older and coming ones are just named. There is no growth
// in percent where a profit became a loss, or a loss a profit.
std::string reportText (const Exchange& exchange, const CompanyEvent& event)
{
    constexpr std::array names { "一季报", "半年报", "三季报", "年报" };
    constexpr std::array ends { "-03-31", "-06-30", "-09-30", "-12-31" };
    const auto quarter = static_cast<size_t> (event.quarter - 1);
    const auto year = std::to_string (event.year), name = year + names[quarter];
    const auto figures = event.day <= exchange.now() ? exchange.financial (event.code) : nullptr;
    const bool isLatest = figures != nullptr && figures->supplement() != nullptr && figures->supplement()->period == year + ends[quarter];
    if (! isLatest)
        return name;

    const bool isLoss = figures->supplement()->netProfit < 0, isWorse = figures->profitGrowth < 0;
    if (std::isnan (figures->profitGrowth))
        return name + (isLoss ? "，由盈转亏" : "，扭亏为盈");
    const std::string change = isLoss ? (isWorse ? "，亏损同比扩大" : "，亏损同比收窄") : (isWorse ? "，净利润同比下降" : "，净利润同比增长");
    return name + change + market::percentText (figures->profitGrowth);
}

// What the calendar tells of an event beside its name. A listing has nothing to add.
std::string describe (const Exchange& exchange, const CompanyEvent& event)
{
    switch (event.kind)
    {
        case Event::exRights:   return dividendText (event.dividend);
        case Event::listing:    return {};
        case Event::suspension: return suspensionText (exchange, event);
        case Event::resumption: return "停牌" + std::to_string (event.rested) + "个交易日";
        case Event::report:     return reportText (exchange, event);
    }
    return {};
}

//----------------------------------------------------------------------------------------------------------------------
// The day bars of the month before `end`. No month has more than 23 trading days.
std::vector<v1::HisQuote> barsOfMonth (const Exchange& exchange, const std::string& code, int64_t end)
{
    constexpr size_t most = 23;
    return exchange.dayBars (code, most, end);
}

// For each day the industry that rose most, then the one that fell most.
std::map<int64_t, json::Array> extremesOfDays (const Exchange& exchange, int64_t end)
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

// The events of a day by their kind: "新股上市", for how many shares, and the names of the first four.
json::Array eventsOfDay (const std::map<Event, std::vector<std::string>>& events)
{
    constexpr size_t named = 4;
    json::Array list;
    for (const auto& [kind, names] : events)
    {
        const auto first = std::span (names).first (std::min (named, names.size()));
        list.add (json::Object { { "name", nameOf (kind) }, { "count", names.size() }, { "shares", json::Array (first) } });
    }
    return list;
}
}

// The days of a month: what happens to companies, and for past days how the market and its industries moved. `month` is its first day; 0 stands
// for the present month.
json::Value makeCalendar (Library& library, int64_t month)
{
    const auto& exchange = library.exchange;
    const auto today = market::beijingMidnight (exchange.now());
    const auto monthStart = [] (int64_t time) { return market::parseTime (market::dateText (time).substr (0, 8) + "01"); };
    const auto first = month != 0 ? month : monthStart (today);
    const auto end = monthStart (first + 31 * market::secondsPerDay);

    std::map<int64_t, v1::HisQuote> indexBars;
    for (const auto& bar : barsOfMonth (exchange, "SH000001", end))
        indexBars[bar.time] = bar;
    auto extremes = extremesOfDays (exchange, end);
    std::map<int64_t, std::map<Event, std::vector<std::string>>> events;                 // names of the shares
    for (const auto& event : exchange.events (first, end - 1))
        events[event.day][event.kind].push_back (exchange.find (event.code)->name);

    json::Array days;
    for (auto day = first; day < end; day += market::secondsPerDay)
    {
        const auto announcements = day > today ? 0 : library.articles.countOfDay (market::Subject::announcement, day);
        json::Object record { { "date", market::dateText (day) }, { "open", market::isTradingDay (day) }, { "today", day == today },
                              { "events", eventsOfDay (events[day]) }, { "announcements", announcements } };
        if (const auto bar = indexBars.find (day); bar != indexBars.end())
            record.add ("change", changeOf (bar->second)).add ("amount", bar->second.amount).add ("industries", extremes[day]);
        days.add (record);
    }
    return json::Object { { "days", days } };
}

// All that the calendar tells of one day: first the events of companies, then the announcements, each with the share's change on that day. A
// report links to the announcement that it was published with. `asked` is the midnight of that day; 0 stands for today.
FigureTable makeDay (Library& library, int64_t asked)
{
    const auto& exchange = library.exchange;
    const auto day = asked != 0 ? asked : market::beijingMidnight (exchange.now());
    const auto events = exchange.events (day, day);
    const auto notices = library.articles.between (market::Subject::announcement, day, day + market::secondsPerDay);

    std::vector<std::string> codes;                      // of the events, then of the announcements
    std::map<std::string, std::string> reports;          // links to the reports of this day, by code
    for (const auto& event : events)
        codes.push_back (event.code);
    for (const auto& notice : notices)
    {
        codes.push_back (notice.code);
        if (market::kindOf (notice) == market::ArticleKind::report)
            reports[notice.code] = notice.link;
    }
    const auto quotes = exchange.quotesOn (codes, day);
    const auto changeOf = [&] (size_t i) { return quotes[i].last > 0 ? json::Value (quotes[i].changePercent) : noValue(); };

    FigureTable table;
    table.columns = { { "事项" }, { "内容" }, { "当日涨跌", FigureTable::Kind::percent } };
    for (size_t i = 0; i < events.size(); ++i)
    {
        const auto& event = events[i];
        const auto& name = exchange.find (event.code)->name;
        const auto link = event.kind == Event::report ? reports[event.code] : "";
        table.rows.push_back ({ event.code, name, link, { nameOf (event.kind), describe (exchange, event), changeOf (i) } });
    }
    for (size_t i = 0; i < notices.size(); ++i)
    {
        const auto& notice = notices[i];
        table.rows.push_back ({ notice.code, notice.name, notice.link, { "公告", titleWithoutName (notice), changeOf (events.size() + i) } });
    }
    return table;
}
}
