// Charts of lessons and introductions: a share's bars and minutes, how industries took turns, and what examples of choosing give.
#include <algorithm>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/Northbound.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
using market::Exchange;

static json::Object codeAndName (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }

//======================================================================================================================
// Adds a figure of the bar's day. Days without one lack the member.
template <typename Entry, typename Figure>
static void addOfDay (json::Object& record, const char* name, const std::vector<Entry>& list, int64_t time, Figure Entry::*figure)
{
    const int day = market::dayNumber (time);
    const auto found = std::ranges::lower_bound (list, market::midnightOf (day), {}, &Entry::day);
    if (found != list.end() && market::dayNumber (found->day) == day)
        record.add (name, (*found).*figure);
}

json::Value makeBars (Library& library, const std::string& code, int64_t day, int after, int before)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const int last = market::dayNumber (day) + after;
    const int count = before + market::dayNumber (exchange.now()) - market::dayNumber (day);
    const auto end = exchange.now() + market::secondsPerDay;             // not that day: adjusted as in the chart of today
    const auto bars = exchange.dayBars (info->code, static_cast<size_t> (count), end, market::Adjustment::forward);

    // What indicators show below them.
    const auto& figures = exchange.figures();
    const auto* industry = exchange.industryOf (info->code);
    const auto ratios = figures.ratios (info->code, count);
    const auto medians = industry != nullptr ? figures.medianRatios (industry->code, count) : std::vector<market::DayFigure>();
    const auto holdings = figures.northbound (info->code);
    const auto margins = figures.marginTrading (info->code, count);
    json::Array rows;
    for (const auto& bar : bars)
    {
        if (market::dayNumber (bar.time) > last)
            break;
        auto row = dayRecord (bar, *info);
        if (market::hasFlows (bar))
        {
            row.add ("superLarge", bar.superLargeIn - bar.superLargeOut);
            row.add ("large", bar.largeIn - bar.largeOut);
            row.add ("medium", bar.mediumIn - bar.mediumOut);
            row.add ("small", bar.smallIn - bar.smallOut);
        }
        addOfDay (row, "pe", ratios, bar.time, &market::DayFigure::value);
        addOfDay (row, "industryPe", medians, bar.time, &market::DayFigure::value);
        addOfDay (row, "held", holdings, bar.time, &market::DayHolding::shares);
        addOfDay (row, "margin", margins, bar.time, &market::DayMargin::netBuying);
        addOfDay (row, "balance", margins, bar.time, &market::DayMargin::balance);
        rows.add (row);
    }
    return codeAndName (*info).add ("bars", rows);
}

//======================================================================================================================
// What a company earned in former years, and what is expected of the next one.
static json::Array yearsOf (const market::ShareFigures& figures, const std::string& code)
{
    json::Array years;
    const auto add = [&] (int year, const market::YearFigures& results, bool isExpected)
    {
        years.add (json::Object { { "year", year }, { "income", results.income }, { "profit", results.profit }, { "expected", isExpected } });
    };
    for (const auto& results : figures.yearlyResults (code))
        add (market::yearOf (results.year), results, false);
    const auto next = figures.forecasts (code).back();
    add (market::yearOf (next.year) + 1, next, true);
    return years;
}

// Whether all kinds of investors may buy a share, and it earns money.
static bool isOpenToAll (const market::ShareFigures& figures, const v1::Dyna& quote)
{
    const auto& code = quote.code;
    return ! figures.northbound (code).empty() && ! figures.marginTrading (code, 5).empty() && ! figures.forecasts (code).empty() && quote.pe > 0;
}

json::Value makeHistory (Library& library)
{
    constexpr int daysBefore = 180, hourPeriod = 4, shownHours = 80;
    const auto& exchange = library.exchange;
    const auto& figures = exchange.figures();
    const auto day = lastClosedDay (exchange);
    auto quotes = exchange.quotesOn (allShares (exchange), day);
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::amount);
    const auto busiest = std::ranges::find_if (quotes, [&] (const v1::Dyna& quote) { return isOpenToAll (figures, quote); });
    if (busiest == quotes.end())
        return json::Object();

    json::Array hours, buyers;
    for (const auto& bar : exchange.bars (busiest->code, hourPeriod, shownHours, day + market::secondsPerDay, market::Adjustment::forward))
        hours.add (json::Object { { "time", market::timeText (bar.time).substr (5, 11) }, { "open", bar.open }, { "high", bar.high },
                                  { "low", bar.low }, { "close", bar.close } });
    for (const auto& [buyingDay, flags] : figures.rotation (busiest->code, 60))
        buyers.add (json::Object { { "date", market::dateText (buyingDay) }, { "flags", flags } });
    return json::Object { { "share", makeBars (library, busiest->code, day, 0, daysBefore) }, { "hours", hours }, { "buyers", buyers },
                          { "years", yearsOf (figures, busiest->code) } };
}

json::Value makeAdvice (Library& library)
{
    json::Array weights, times, shanghai, shenzhen;
    for (const auto& weight : library.positionAdvice.weights (60))
        weights.add (json::Object { { "date", market::dateText (weight.time) }, { "tenths", weight.tenths } });
    for (const auto& minute : market::northboundMinutes (library.exchange, library.settings.market.seed, true))
    {
        times.add (market::timeText (minute.time).substr (11, 5));
        shanghai.add (minute.bought - minute.sold);
    }
    for (const auto& minute : market::northboundMinutes (library.exchange, library.settings.market.seed, false))
        shenzhen.add (minute.bought - minute.sold);
    return json::Object { { "weights", weights }, { "times", times }, { "shanghai", shanghai }, { "shenzhen", shenzhen } };
}

json::Value makeHoldings (Library& library)
{
    constexpr size_t shown = 10;
    struct Holding { std::string code; double part = 0; };
    std::vector<Holding> holdings;
    const auto items = Pool::find ("gongmu")->items (library);
    for (const auto& item : *items)
        holdings.push_back ({ item.code, std::strtod (json::text (json::parse (item.record.text), "heldRatio").c_str(), nullptr) });
    std::ranges::stable_sort (holdings, std::greater(), &Holding::part);
    json::Array rows;
    for (const auto& [code, part] : holdings | std::views::take (shown))
        rows.add (codeAndName (*library.exchange.find (code)).add ("part", part));
    return json::Object { { "rows", rows } };
}

//======================================================================================================================
namespace
{
// The largest shares of an industry on one day, and the one that moved furthest from the others.
struct Group
{
    const v1::stBlock* industry = nullptr;
    std::vector<v1::Dyna> quotes;
    size_t odd = 0;
    double gap = 0;
};

// How far one lies outside the others, less how far these lie apart: most where the others keep together.
double gapOf (const std::vector<v1::Dyna>& quotes, size_t odd)
{
    double least = 100, most = -100;
    for (size_t i = 0; i < quotes.size(); ++i)
        if (i != odd)
        {
            least = std::min (least, quotes[i].changePercent);
            most = std::max (most, quotes[i].changePercent);
        }
    const double own = quotes[odd].changePercent;
    return std::max (own - most, least - own) - (most - least);
}

Group clearestGroup (const Exchange& exchange, int64_t day)
{
    constexpr size_t size = 5;
    Group best;
    for (const auto* block : exchange.blocksOfType (v1::eBlockType::industry))
    {
        auto quotes = exchange.quotesOn (block->members, day);
        std::erase_if (quotes, [&] (const v1::Dyna& quote) { return ! (quote.last > 0); });
        std::ranges::sort (quotes, std::greater(), &v1::Dyna::circulatingValue);
        if (quotes.size() < size)
            continue;
        quotes.resize (size);
        for (size_t odd = 0; odd < size; ++odd)
            if (const double gap = gapOf (quotes, odd); best.industry == nullptr || gap > best.gap)
                best = { block, quotes, odd, gap };
    }
    return best;
}
}

// The five largest shares of that industry in which one moved furthest from the others, some days ago, and their closes from two weeks before
// then until now.
json::Value makeGroup (Library& library)
{
    constexpr size_t followed = 5, before = 10;
    const auto& exchange = library.exchange;
    const auto days = exchange.tradingDays();
    const auto newest = std::ranges::upper_bound (days, lastClosedDay (exchange)) - 1, day = newest - followed;
    const auto end = *newest + market::secondsPerDay;
    const auto group = clearestGroup (exchange, *day);

    json::Array shares, dates;
    for (const auto& quote : group.quotes)
    {
        json::Array closes;
        for (const auto& bar : exchange.dayBars (quote.code, before + followed + 1, end, market::Adjustment::forward))
            closes.add (bar.close);
        shares.add (json::Object { { "code", quote.code }, { "name", quote.name }, { "change", quote.changePercent }, { "closes", closes } });
    }
    for (auto date = newest - before - followed; date <= newest; ++date)
        dates.add (market::dateText (*date));
    const auto industry = group.industry != nullptr ? json::Value (stockCard (exchange, group.industry->code)) : json::Value();
    return json::Object { { "industry", industry }, { "day", market::dateText (*day) }, { "odd", group.odd }, { "dates", dates },
                          { "shares", shares } };
}

//======================================================================================================================
std::vector<ScreeningStep> screened (const Exchange& exchange, int64_t day)
{
    struct Step { const char* text; bool (*holds) (const v1::Dyna& quote); };
    static constexpr Step conditions[]
    {
        { "当天有成交",  [] (const auto& q) { return q.last > 0; } },
        { "市盈率0到30", [] (const auto& q) { return q.pe > 0 && q.pe < 30; } },
        { "市净率低于3", [] (const auto& q) { return q.pb > 0 && q.pb < 3; } },
        { "市值高于百亿", [] (const auto& q) { return q.totalValue > 1e10; } },
        { "五日涨超5%",  [] (const auto& q) { return q.change5Days > 0.05; } },
    };
    auto quotes = exchange.quotesOn (allShares (exchange), day);
    std::vector<ScreeningStep> steps;
    for (const auto& [text, holds] : conditions)
    {
        std::erase_if (quotes, std::not_fn (holds));
        steps.push_back ({ text, {} });
        for (const auto& quote : quotes)
            steps.back().codes.push_back (quote.code);
    }
    return steps;
}

json::Value makeScreening (Library& library)
{
    const auto day = lastClosedDay (library.exchange);
    json::Array steps;
    for (const auto& step : screened (library.exchange, day))
        steps.add (json::Object { { "condition", step.condition }, { "count", step.codes.size() } });
    return json::Object { { "day", market::dateText (day) }, { "steps", steps } };
}

//======================================================================================================================
static json::Object minuteRecord (const v1::HisQuote& minute, const v1::ObjInfo& info)
{
    return { { "time", market::timeText (minute.time).substr (11, 5) },
             { "price", minute.close },
             { "line", info.isIndex() ? minute.leadingLine : minute.averagePrice },
             { "volume", minute.volume / info.volUnit },
             { "net", market::mainNetOf (minute) },      // money since the opening
             { "medium", minute.mediumIn - minute.mediumOut },
             { "small", minute.smallIn - minute.smallOut } };
}

static json::Object quoteRecord (const v1::Dyna& quote, const v1::ObjInfo& info)
{
    return { { "open", quote.open }, { "high", quote.high }, { "low", quote.low }, { "last", quote.last },
             { "change", quote.changePercent }, { "amplitude", quote.amplitude },
             { "volume", quote.volume / info.volUnit }, { "turnover", quote.turnover }, { "volumeRatio", quote.volumeRatio },
             { "circulatingShares", quote.circulatingShares }, { "pe", quote.pe } };
}

static std::string mostTraded (const Exchange& exchange, int64_t day)
{
    const auto quotes = exchange.quotesOn (allShares (exchange), day);
    return std::ranges::max_element (quotes, {}, &v1::Dyna::amount)->code;
}

json::Value makeMinutes (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto day = lastClosedDay (exchange);
    const auto* info = exchange.find (code.empty() ? mostTraded (exchange, day) : code);
    if (info == nullptr)
        return json::Object();

    const auto minutes = exchange.minutes (info->code, day);
    json::Array rows;
    for (const auto& minute : minutes.minutes)
        rows.add (minuteRecord (minute, *info));
    auto answer = codeAndName (*info).add ("day", market::dateText (day)).add ("previousClose", minutes.head.previousClose).add ("minutes", rows);
    if (info->isIndex())
        return answer;
    const auto quote = exchange.quotesOn ({ &info->code, 1 }, day).front();
    return answer.add ("share", makeBars (library, info->code, day, 0)).add ("quote", quoteRecord (quote, *info));
}

json::Value makeIndustryDays (Library& library)
{
    constexpr size_t shown = 10;
    const auto end = lastClosedDay (library.exchange) + market::secondsPerDay;
    json::Array days, rows;
    const auto industries = library.exchange.blocksOfType (v1::eBlockType::industry);
    for (const auto* block : industries)
    {
        json::Array changes;
        for (const auto& bar : library.exchange.dayBars (block->code, shown, end))
        {
            changes.add (changeOf (bar));
            if (block == industries.front())             // all have the same days
                days.add (market::dateText (bar.time));
        }
        rows.add (json::Object { { "code", block->code }, { "name", block->name }, { "changes", changes } });
    }
    return json::Object { { "days", days }, { "rows", rows } };
}
}
