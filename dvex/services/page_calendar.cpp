// The calendar of the web pages: a month at a glance, and what one of its days brings.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <ranges>

#include "market/ArticleFacts.h"
#include "market/NumberText.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::CompanyEvent, market::Exchange, market::fixedText;
using EventKind = CompanyEvent::Kind;
using NamesByEvent = std::map<EventKind, std::vector<std::string>>;      // the names of the shares

// The event as users read it, in the order of CompanyEvent::Kind: ex-rights day, listing, suspension, resumption, report.
const char* nameOf (EventKind kind)
{
    constexpr std::array names { "除权除息", "新股上市", "停牌", "复牌", "定期报告" };
    return names[static_cast<size_t> (kind)];
}

// "每10股派1.50元送转3股": cash and new shares for ten shares, as companies announce them.
std::string dividendText (const market::Dividend& dividend)
{
    std::string text = "每10股";
    if (dividend.cash > 0)
        text += "派" + fixedText (10 * dividend.cash, 2) + "元";
    if (dividend.newSharesPerTen > 0)
        text += "送转" + std::to_string (dividend.newSharesPerTen) + "股";
    return text;
}

// The last close before a share was suspended.
std::string suspensionText (const Exchange& exchange, const CompanyEvent& event)
{
    const auto bars = exchange.dayBars (event.code, 1, event.day);
    return bars.empty() ? "" : "停牌前收盘价" + market::priceText (bars[0].close, *exchange.find (event.code));
}

// How a company's profit changed since the year before: "净利润同比增长12.00%".
std::string profitText (const v1::Financial& report)
{
    const bool isLoss = report.supplement()->netProfit < 0;
    if (std::isnan (report.profitGrowth))                // a loss became a profit, or a profit became a loss
        return isLoss ? "由盈转亏" : "扭亏为盈";
    const bool isWorse = report.profitGrowth < 0;
    const auto change = market::percentText (std::abs (report.profitGrowth));
    if (isLoss)
        return (isWorse ? "亏损同比扩大" : "亏损同比收窄") + change;
    return (isWorse ? "净利润同比下降" : "净利润同比增长") + change;
}

// "2026年报，净利润同比增长12.00%": a company's latest report with the change of its profit. Older reports, and those to come, are only named.
std::string reportText (const Exchange& exchange, const CompanyEvent& event)
{
    constexpr std::array names { "一季报", "半年报", "三季报", "年报" };
    constexpr std::array lastDays { "-03-31", "-06-30", "-09-30", "-12-31" };
    const auto quarter = static_cast<size_t> (event.quarter - 1);
    const auto year = std::to_string (event.year);
    const auto name = year + names[quarter];
    const auto latest = exchange.financial (event.code);
    const bool isLatest = latest != nullptr && latest->supplement()->period == year + lastDays[quarter];
    return isLatest ? name + "，" + profitText (*latest) : name;
}

// What the calendar tells of an event beside its name. A listing has nothing to add.
std::string describe (const Exchange& exchange, const CompanyEvent& event)
{
    switch (event.kind)
    {
        case EventKind::exRights:   return dividendText (event.dividend);
        case EventKind::listing:    return {};
        case EventKind::suspension: return suspensionText (exchange, event);
        case EventKind::resumption: return "停牌" + std::to_string (event.daysSuspended) + "个交易日";
        case EventKind::report:     return reportText (exchange, event);
    }
    return {};
}

constexpr size_t maxTradingDaysInMonth = 23;
struct IndustryMove { const v1::stBlock* industry = nullptr; double change = 0; };

// Finds by how many percent each industry rose or fell on each trading day of a month. `end` is the end of this month.
std::map<int64_t, std::vector<IndustryMove>> industryMoves (const Exchange& exchange, int64_t end)
{
    // If this month has fewer trading days than others, some days of the month before come along.
    const auto industries = exchange.sectorsOfType (v1::eBlockType::industry);
    std::vector<std::vector<v1::HisQuote>> allPrices (industries.size());
    market::parallelFor (industries.size(), [&] (size_t i) { allPrices[i] = exchange.dayBars (industries[i]->code, maxTradingDaysInMonth, end); });

    std::map<int64_t, std::vector<IndustryMove>> movesByDay;
    for (size_t i = 0; i < industries.size(); ++i)
        for (const auto& day : allPrices[i])
            movesByDay[day.time].push_back ({ industries[i], changeOf (day) });
    return movesByDay;
}

// The industry that rose most on a day, then the one that fell most.
json::Array bestAndWorst (const std::vector<IndustryMove>& moves)
{
    json::Array list;
    if (moves.empty())
        return list;
    const auto [worst, best] = std::ranges::minmax_element (moves, {}, &IndustryMove::change);
    for (const auto& [industry, change] : { *best, *worst })
        list.add (json::Object { { "code", industry->code }, { "name", industry->name }, { "change", change } });
    return list;
}

// The events of a day by their kind: "新股上市", for how many shares, and the names of the first four.
json::Array eventsOfDay (const NamesByEvent& namesByEvent)
{
    json::Array list;
    for (const auto& [kind, names] : namesByEvent)
        list.add (json::Object { { "name", nameOf (kind) }, { "count", names.size() }, { "shares", json::Array (names | std::views::take (4)) } });
    return list;
}

// The names of the companies to which something happens, by day and event.
std::map<int64_t, NamesByEvent> eventsByDay (const Exchange& exchange, int64_t firstDay, int64_t lastDay)
{
    std::map<int64_t, NamesByEvent> events;
    for (const auto& event : exchange.events (firstDay, lastDay))
        events[event.day][event.kind].push_back (exchange.find (event.code)->name);
    return events;
}

struct MarketDay { json::Value change, amount, industries; };

// Finds for the calendar how the stock market did on each trading day of a month: its change in percent, for how much
// money shares were traded, and which industries did best and worst. `endOfMonth` is the midnight after its last day.
std::map<int64_t, MarketDay> marketDaysOfMonth (const Exchange& exchange, int64_t endOfMonth)
{
    auto industryMovesByDay = industryMoves (exchange, endOfMonth);

    // The index of all shares in Shanghai stands for the market.
    const auto* marketIndex = "SH000001";

    // No month has more than 23 trading days, so the last 23 before its end include the whole month. In a shorter
    // month, the first of these 23 days belong to the month before, and the calendar doesn't show them.
    std::map<int64_t, MarketDay> days;
    for (const auto& day : exchange.dayBars (marketIndex, maxTradingDaysInMonth, endOfMonth))
        days[day.time] = { .change = changeOf (day), .amount = day.amount, .industries = bestAndWorst (industryMovesByDay[day.time]) };
    return days;
}
}

// Lists the days of a month for the calendar page: what happens to companies on each day, such as the payment of a
// dividend, and how the stock market did. `timeInMonth` is any time in the month; 0 stands for the present month.
json::Value makeCalendar (Library& library, int64_t timeInMonth)
{
    const auto& exchange = library.exchange;
    const auto today = market::beijingMidnight (exchange.now());

    // Months are numbered on from year to year, so `month + 1` is the next month even in December.
    const int month = market::monthNumber (timeInMonth != 0 ? timeInMonth : today);
    const auto firstDay = market::firstDayOfMonth (month), endOfMonth = market::firstDayOfMonth (month + 1);
    const auto lastDay = endOfMonth - market::secondsPerDay;
    auto events = eventsByDay (exchange, firstDay, lastDay);
    auto marketDays = marketDaysOfMonth (exchange, endOfMonth);

    json::Array days;
    for (auto day = firstDay; day <= lastDay; day += market::secondsPerDay)
    {
        // On days to come, companies haven't announced anything yet.
        const auto announcements = day <= today ? library.articles.countOfDay (market::Subject::announcement, day) : 0;

        // On days without trade, `change`, `amount` and `industries` are empty, and the answer leaves them out.
        const auto& [change, amount, industries] = marketDays[day];
        days.add (json::Object { { "date", market::dateText (day) }, { "open", market::isTradingDay (day) }, { "today", day == today },
                                 { "events", eventsOfDay (events[day]) }, { "announcements", announcements },
                                 { "change", change }, { "amount", amount }, { "industries", industries } });
    }
    return json::Object { { "days", days } };
}

// Adds a cell to each row of a table: how much its share rose or fell on a day, in percent. The cell is empty if the share wasn't traded.
static void addChanges (FigureTable& table, const Exchange& exchange, int64_t day)
{
    const auto codes = market::codesOf (table.rows);
    const auto quotes = exchange.quotesOn (codes, day);
    for (size_t i = 0; i < codes.size(); ++i)
        table.rows[i].cells.push_back (quotes[i].last > 0 ? json::Value (quotes[i].changePercent) : json::null());
}

// The links to the reports among some announcements, by the code of the company.
static std::map<std::string, std::string> linksToReports (const std::vector<market::Article>& announcements)
{
    std::map<std::string, std::string> links;
    for (const auto& announcement : announcements)
        if (market::kindOf (announcement) == market::ArticleKind::report)
            links[announcement.code] = announcement.link;
    return links;
}

// A table of what happens to companies on one day, and of what they announce.
FigureTable makeDay (Library& library, int64_t wantedDay)
{
    const auto& exchange = library.exchange;
    const auto day = wantedDay != 0 ? wantedDay : market::beijingMidnight (exchange.now());
    const auto announcements = library.articles.between (market::Subject::announcement, day, day + market::secondsPerDay);
    auto reportLinks = linksToReports (announcements);

    FigureTable table;
    table.columns = { { "事项" }, { "内容" }, { "当日涨跌", FigureTable::Kind::percent } };
    for (const auto& event : exchange.events (day, day))
    {
        const auto link = event.kind == EventKind::report ? reportLinks[event.code] : "";
        table.rows.push_back ({ event.code, exchange.find (event.code)->name, link, { nameOf (event.kind), describe (exchange, event) } });
    }
    for (const auto& announcement : announcements)
        table.rows.push_back ({ announcement.code, announcement.name, announcement.link, { "公告", titleWithoutName (announcement) } });
    addChanges (table, exchange, day);
    return table;
}
}
