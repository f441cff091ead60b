// Charts of lessons and introductions: a share's bars and minutes, how industries took turns, and what examples of choosing give.
#include <algorithm>

#include "market/ChartRecords.h"
#include "market/Northbound.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
json::Object nameOf (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }
}

json::Object dayRecord (const v1::HisQuote& bar, const v1::ObjInfo& info)
{
    return { { "date", market::dateText (bar.time) }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close },
                          { "volume", bar.volume / info.volUnit }, { "amount", bar.amount }, { "net", market::mainNetOf (bar) } };
}

json::Value makeBars (Library& library, const std::string& code, int64_t day, int after, int before)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const int last = market::dayNumber (day) + after, count = before + market::dayNumber (exchange.now()) - market::dayNumber (day);
    const auto bars = exchange.bars (info->code, market::dayPeriod, static_cast<size_t> (count), exchange.now() + market::secondsPerDay, market::Adjustment::forward);    // as the chart has them

    // What indicators show below them. Days without a figure lack the member.
    const auto& figures = exchange.figures();
    const auto* industry = industryOf (exchange, info->code);
    const auto ratios = figures.ratios (info->code, count), medians = industry != nullptr ? figures.medianRatios (industry->code, count) : std::vector<market::DayFigure>();
    const auto holdings = figures.northbound (info->code);
    const auto margins = figures.marginTrading (info->code, count);
    json::Array rows;
    for (const auto& bar : bars)
    {
        if (market::dayNumber (bar.time) > last)
            break;
        auto row = dayRecord (bar, *info);
        if (market::hasFlows (bar))
            row.add ("superLarge", bar.superLargeIn - bar.superLargeOut).add ("large", bar.largeIn - bar.largeOut).add ("medium", bar.mediumIn - bar.mediumOut).add ("small", bar.smallIn - bar.smallOut);
        const auto add = [&] (const auto& list, std::string_view name, auto member)
        {
            if (const auto found = std::ranges::lower_bound (list, market::midnightOf (market::dayNumber (bar.time)), {}, [] (const auto& entry) { return entry.day; });
                found != list.end() && market::dayNumber (found->day) == market::dayNumber (bar.time))
                row.add (name, (*found).*member);
        };
        add (ratios, "pe", &market::DayFigure::value);
        add (medians, "industryPe", &market::DayFigure::value);
        add (holdings, "held", &market::DayHolding::shares);
        add (margins, "margin", &market::DayMargin::netBuying);
        add (margins, "balance", &market::DayMargin::balance);
        rows.add (row);
    }
    return nameOf (*info).add ("bars", rows);
}

json::Value makeHistory (Library& library)
{
    const auto& exchange = library.exchange;
    const auto day = lastClosedDay (exchange);
    constexpr int daysBefore = 180, hourPeriod = 4;
    auto quotes = exchange.quotesOn (allShares (exchange), day);
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::amount);
    const auto isOpenToAll = [&] (const v1::Dyna& quote)
    {
        return ! exchange.figures().northbound (quote.code).empty() && ! exchange.figures().marginTrading (quote.code, 5).empty() && ! exchange.figures().forecasts (quote.code).empty() && quote.pe > 0;
    };
    const auto chosen = std::ranges::find_if (quotes, isOpenToAll);
    if (chosen == quotes.end())
        return json::Object();

    json::Array years;
    const auto add = [&] (const market::YearFigures& year, bool expected)
    {
        years.add (json::Object { { "year", market::yearOf (year.year) + (expected ? 1 : 0) }, { "income", year.income }, { "profit", year.profit }, { "expected", expected } });
    };
    for (const auto& year : exchange.figures().yearlyResults (chosen->code))
        add (year, false);
    add (exchange.figures().forecasts (chosen->code).back(), true);
    json::Array hours;
    for (const auto& bar : exchange.bars (chosen->code, hourPeriod, 80, day + market::secondsPerDay, market::Adjustment::forward))
        hours.add (json::Object { { "time", market::timeText (bar.time).substr (5, 11) }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close } });
    json::Array buyers;
    for (const auto& [buyingDay, flags] : exchange.figures().rotation (chosen->code, 60))
        buyers.add (json::Object { { "date", market::dateText (buyingDay) }, { "flags", flags } });
    return json::Object { { "share", makeBars (library, chosen->code, day, 0, daysBefore) }, { "hours", hours }, { "buyers", buyers }, { "years", years } };
}

json::Value makeAdvice (Library& library)
{
    json::Array days, times, channels[2];
    for (const auto& weight : library.positionAdvice.weights (60))
        days.add (json::Object { { "date", market::dateText (weight.time) }, { "tenths", weight.tenths } });
    for (const bool shanghai : { true, false })
        for (const auto& minute : market::northboundMinutes (library.exchange, library.settings.market.seed, shanghai))
        {
            channels[shanghai ? 0 : 1].add (minute.bought - minute.sold);
            if (shanghai)
                times.add (market::timeText (minute.time).substr (11, 5));
        }
    return json::Object { { "weights", days }, { "times", times }, { "shanghai", channels[0] }, { "shenzhen", channels[1] } };
}

json::Value makeHoldings (Library& library)
{
    constexpr size_t shown = 10;
    struct Holding { std::string code; double part = 0; };
    std::vector<Holding> holdings;
    for (const auto items = Pool::find ("gongmu")->items (library); const auto& item : *items)
        holdings.push_back ({ item.code, std::strtod (json::text (json::parse (item.record.text), "heldRatio").c_str(), nullptr) });
    std::ranges::stable_sort (holdings, std::greater(), &Holding::part);
    holdings.resize (std::min (holdings.size(), shown));
    json::Array rows;
    for (const auto& [code, part] : holdings)
        rows.add (nameOf (*library.exchange.find (code)).add ("part", part));
    return json::Object { { "rows", rows } };
}

// The five largest shares of that industry in which one moved furthest from the others, some days ago, and their closes from two weeks before
// then until now.
json::Value makeGroup (Library& library)
{
    constexpr size_t size = 5, followed = 5, before = 10;
    const auto& exchange = library.exchange;
    const auto days = exchange.tradingDays();
    const auto newest = std::ranges::upper_bound (days, lastClosedDay (exchange)) - 1, day = newest - followed;
    struct Group { const v1::stBlock* industry = nullptr; std::vector<v1::Dyna> quotes; size_t odd = 0; double gap = 0; } best;
    for (const auto* block : exchange.blocksOfType (v1::eBlockType::industry))
    {
        auto quotes = exchange.quotesOn (block->members, *day);
        std::erase_if (quotes, [&] (const v1::Dyna& quote) { return ! (quote.last > 0); });
        std::ranges::sort (quotes, std::greater(), &v1::Dyna::circulatingValue);
        if (quotes.size() < size)
            continue;
        quotes.resize (size);
        for (size_t odd = 0; odd < size; ++odd)
        {
            double least = 100, most = -100;
            for (size_t i = 0; i < size; ++i)
                if (i != odd)
                {
                    least = std::min (least, quotes[i].changePercent);
                    most = std::max (most, quotes[i].changePercent);
                }
            const double own = quotes[odd].changePercent, gap = std::max (own - most, least - own) - (most - least);     // far from others that keep together
            if (best.industry == nullptr || gap > best.gap)
                best = { block, quotes, odd, gap };
        }
    }
    json::Array shares, dates;
    for (const auto& quote : best.quotes)
    {
        json::Array closes;
        for (const auto& bar : exchange.bars (quote.code, market::dayPeriod, before + followed + 1, *newest + market::secondsPerDay, market::Adjustment::forward))
            closes.add (bar.close);
        shares.add (json::Object { { "code", quote.code }, { "name", quote.name }, { "change", quote.changePercent }, { "closes", closes } });
    }
    for (auto date = newest - before - followed; date <= newest; ++date)
        dates.add (market::dateText (*date));
    return json::Object { { "industry", best.industry == nullptr ? json::Value() : stockCard (exchange, best.industry->code) }, { "day", market::dateText (*day) }, { "odd", best.odd }, { "dates", dates }, { "shares", shares } };
}

//======================================================================================================================
std::vector<ScreeningStep> screened (const market::Exchange& exchange, int64_t day)
{
    struct Step { const char* text; bool (*holds) (const v1::Dyna& quote); };
    static constexpr Step conditions[] { { "当天有成交", [] (const auto& q) { return q.last > 0; } },
                                              { "市盈率0到30", [] (const auto& q) { return q.pe > 0 && q.pe < 30; } },
                                              { "市净率低于3", [] (const auto& q) { return q.pb > 0 && q.pb < 3; } },
                                              { "市值高于百亿", [] (const auto& q) { return q.totalValue > 1e10; } },
                                              { "五日涨超5%", [] (const auto& q) { return q.change5Days > 0.05; } } };
    auto quotes = exchange.quotesOn (allShares (exchange), day);
    std::vector<ScreeningStep> steps;
    for (const auto& [text, holds] : conditions)
    {
        std::erase_if (quotes, [test = holds] (const v1::Dyna& quote) { return ! test (quote); });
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
json::Value makeMinutes (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto day = lastClosedDay (exchange);
    const auto* info = exchange.find (code);
    if (info == nullptr && ! code.empty())
        return json::Object();
    if (info == nullptr)
    {
        const auto quotes = exchange.quotesOn (allShares (exchange), day);
        info = exchange.find (std::ranges::max_element (quotes, {}, &v1::Dyna::amount)->code);
    }
    const auto minutes = exchange.minutes (info->code, day);
    json::Array rows;
    for (const auto& minute : minutes.minutes)
        rows.add (json::Object { { "time", market::timeText (minute.time).substr (11, 5) }, { "price", minute.close }, { "line", info->isIndex() ? minute.leadingLine : minute.averagePrice }, { "volume", minute.volume / info->volUnit },
                                 { "net", market::mainNetOf (minute) }, { "medium", minute.mediumIn - minute.mediumOut }, { "small", minute.smallIn - minute.smallOut } });      // money since the opening
    auto answer = nameOf (*info).add ("day", market::dateText (day)).add ("previousClose", minutes.head.previousClose).add ("minutes", rows);
    if (! info->isIndex())
    {
        const auto quote = exchange.quotesOn ({ &info->code, 1 }, day).front();
        answer.add ("share", makeBars (library, info->code, day, 0))
              .add ("quote", json::Object { { "open", quote.open }, { "high", quote.high }, { "low", quote.low }, { "last", quote.last }, { "change", quote.changePercent }, { "amplitude", quote.amplitude },
                                            { "volume", quote.volume / info->volUnit }, { "amount", quote.amount }, { "average", quote.averagePrice }, { "turnover", quote.turnover }, { "volumeRatio", quote.volumeRatio },
                                            { "circulatingShares", quote.circulatingShares }, { "pe", quote.pe }, { "totalValue", quote.totalValue } });
    }
    return answer;
}

json::Value makeIndustryDays (Library& library)
{
    constexpr size_t shown = 10;
    const auto end = lastClosedDay (library.exchange) + market::secondsPerDay;
    json::Array days, rows;
    for (const auto* block : library.exchange.blocksOfType (v1::eBlockType::industry))
    {
        const auto bars = library.exchange.bars (block->code, market::dayPeriod, shown, end, market::Adjustment::none, nullptr, 0);
        json::Array changes;
        for (const auto& bar : bars)
        {
            changes.add (changeOf (bar));
            if (rows.text() == "[]")
                days.add (market::dateText (bar.time));
        }
        rows.add (json::Object { { "code", block->code }, { "name", block->name }, { "changes", changes } });
    }
    return json::Object { { "days", days }, { "rows", rows } };
}
}
