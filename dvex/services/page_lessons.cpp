// Charts of the lessons: a share's bars and minutes, and how the industries took turns.
#include <algorithm>

#include "market/ChartRecords.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
int64_t newestClosedDay (const market::Exchange& exchange)
{
    const auto today = exchange.currentDay();
    return exchange.now() - today >= market::clock_times::close ? today : market::midnightOf (market::dayNumber (today) - 1);
}

json::Object nameOf (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }
}

json::Value dayRecord (const v1::HisQuote& bar, const v1::ObjInfo& info)
{
    return json::Object { { "date", market::dateText (bar.time) }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close },
                          { "volume", bar.volume / info.volUnit }, { "amount", bar.amount }, { "net", market::mainNetOf (bar) } };
}

json::Value makeBars (Library& library, const std::string& code, int64_t day, int after)
{
    const auto* info = library.exchange.find (code);
    if (info == nullptr)
        return json::Object();
    constexpr int before = 60;
    const int last = market::dayNumber (day) + after;
    const auto bars = library.exchange.bars (info->code, market::dayPeriod, static_cast<size_t> (before + market::dayNumber (library.exchange.now()) - market::dayNumber (day)),
                                             library.exchange.now() + market::secondsPerDay, market::Adjustment::forward);   // as the chart has them
    json::Array rows;
    for (const auto& bar : bars)
        if (market::dayNumber (bar.time) <= last)
            rows.add (dayRecord (bar, *info));
    return nameOf (*info).add ("bars", rows);
}

json::Value makeMinutes (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto day = newestClosedDay (exchange);
    const auto* info = exchange.find (code);
    if (info == nullptr)
    {
        const auto quotes = exchange.quotesOn (allShares (exchange), day);
        info = exchange.find (std::ranges::max_element (quotes, {}, &v1::Dyna::amount)->code);
    }
    const auto minutes = exchange.minutes (info->code, day);
    json::Array rows;
    for (const auto& minute : minutes.minutes)
        rows.add (json::Object { { "time", market::timeText (minute.time).substr (11, 5) }, { "price", minute.close }, { "line", info->isIndex() ? minute.leadingLine : minute.averagePrice }, { "volume", minute.volume / info->volUnit } });
    return nameOf (*info).add ("day", market::dateText (day)).add ("previousClose", minutes.head.previousClose).add ("minutes", rows);
}

json::Value makeIndustryDays (Library& library)
{
    constexpr size_t shown = 10;
    const auto end = newestClosedDay (library.exchange) + market::secondsPerDay;
    json::Array days, rows;
    for (const auto* block : library.exchange.blocksOfType (v1::eBlockType::industry))
    {
        const auto bars = library.exchange.bars (block->code, market::dayPeriod, shown, end, market::Adjustment::none, nullptr, 0);
        json::Array changes;
        for (const auto& bar : bars)
        {
            changes.add (100 * (bar.close / bar.previousClose - 1));
            if (rows.text() == "[]")
                days.add (market::dateText (bar.time));
        }
        rows.add (json::Object { { "code", block->code }, { "name", block->name }, { "changes", changes } });
    }
    return json::Object { { "days", days }, { "rows", rows } };
}
}
