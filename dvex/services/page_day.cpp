// 每日特刊: the day in one answer, as far as it has come. Its figures are those of the program's lists.
#include <algorithm>
#include <array>
#include <numeric>

#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using market::Exchange;
enum FieldId { last = 33, changePercent = 199, limitUp = 216, limitDown = 217, mainNet = 1000 };

json::Object cardOf (const Exchange& exchange, const std::string& code)
{
    const auto quote = exchange.moment (code).quote;
    return { { "code", quote.code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent } };
}

json::Value indexOf (const Exchange& exchange, const std::string& code, int64_t day)
{
    json::Array points;
    for (const auto& minute : exchange.minutes (code, day).minutes)
        points.add (minute.close);
    const auto former = exchange.bars (code, market::dayPeriod, 1, day, market::Adjustment::none, nullptr, 0);
    const auto quote = exchange.moment (code).quote;
    return cardOf (exchange, code).add ("previousClose", quote.previousClose).add ("amount", quote.amount).add ("amountBefore", former.empty() ? 0 : former[0].amount)
                                  .add ("volumeRatio", quote.volumeRatio).add ("points", points);
}

// How many shares moved how far: up to -9, -7, -5, -3, -1 percent, nearly level, and the same upwards.
json::Value breadth (const Exchange& exchange)
{
    const auto& codes = allShares (exchange);
    const auto price = exchange.fieldValues (codes, last), change = exchange.fieldValues (codes, changePercent);
    const auto highest = exchange.fieldValues (codes, limitUp), lowest = exchange.fieldValues (codes, limitDown);
    std::array<int, 11> steps {};
    int up = 0, down = 0, rising = 0, falling = 0, level = 0;
    for (size_t i = 0; i < codes.size(); ++i)
    {
        if (! (price[i] > 0))
            continue;
        constexpr std::array limits { -9.0, -7.0, -5.0, -3.0, -1.0, 1.0, 3.0, 5.0, 7.0, 9.0 };
        ++steps[static_cast<size_t> (std::ranges::upper_bound (limits, change[i]) - limits.begin())];
        ++(change[i] > 0 ? rising : change[i] < 0 ? falling : level);
        up += highest[i] > 0 && price[i] >= highest[i] ? 1 : 0;
        down += lowest[i] > 0 && price[i] <= lowest[i] ? 1 : 0;
    }
    return json::Object { { "steps", json::Array (steps) }, { "rising", rising }, { "falling", falling }, { "level", level }, { "limitUp", up }, { "limitDown", down } };
}

json::Value sectorOf (const Exchange& exchange, const std::string& code)
{
    const auto [quote, flows, orders, clears] = exchange.moment (code);
    return cardOf (exchange, code).add ("rising", quote.rising).add ("falling", quote.falling).add ("net", flows.mainNet)
                                  .add ("change5Days", 100 * quote.change5Days).add ("leader", cardOf (exchange, quote.leadingStock));
}

// The first and last sectors by one field.
json::Value ends (const Exchange& exchange, v1::eBlockType type, int field, size_t count)
{
    std::vector<std::string> codes;
    for (const auto* block : exchange.blocksOfType (type))
        codes.push_back (block->code);
    const auto values = exchange.fieldValues (codes, field);
    std::vector<size_t> order (codes.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    std::ranges::stable_sort (order, [&] (size_t a, size_t b) { return values[a] > values[b]; });
    json::Array best, worst;
    for (size_t i = 0; i < std::min (count, order.size()); ++i)
    {
        best.add (sectorOf (exchange, codes[order[i]]));
        worst.add (sectorOf (exchange, codes[order[order.size() - 1 - i]]));
    }
    return json::Object { { "best", best }, { "worst", worst } };
}

// Shares at their limit now, those that have been there for the most days first, and how many broke away.
json::Value limitUps (Library& library)
{
    const auto day = library.limitUps.today();
    std::map<std::string, const market::LimitEvent*> latest;
    for (const auto& event : day->events)
        latest[event.code] = &event;
    std::vector<const market::LimitEvent*> held;
    for (const auto& [code, event] : latest)
        if (const auto quote = library.exchange.moment (code).quote; quote.last >= quote.limitUp)
            held.push_back (event);
    std::ranges::stable_sort (held, [] (const auto* a, const auto* b) { return a->daysInRow != b->daysInRow ? a->daysInRow > b->daysInRow : a->time < b->time; });
    json::Array list;
    for (const auto* event : held)
        list.add (cardOf (library.exchange, event->code).add ("days", event->daysInRow).add ("time", market::timeText (event->time).substr (11, 5)));
    return json::Object { { "held", list }, { "broken", latest.size() - held.size() } };
}
}

json::Value makeDaySummary (Library& library)
{
    const auto& exchange = library.exchange;
    const auto day = exchange.currentDay(), now = exchange.now();
    const auto state = exchange.moment ("SH000001").quote.last <= 0 ? "before" : now - day >= market::clock_times::close ? "closed" : "running";
    json::Object answer { { "date", market::dateText (day) }, { "time", market::timeText (now).substr (11, 5) }, { "state", state } };
    if (state == std::string ("before"))
        return answer;
    json::Array indices;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300" })
        indices.add (indexOf (exchange, code, day));
    return answer.add ("indices", indices).add ("breadth", breadth (exchange)).add ("industries", ends (exchange, v1::eBlockType::industry, changePercent, 5))
                 .add ("concepts", ends (exchange, v1::eBlockType::conceptBlock, changePercent, 5)).add ("money", ends (exchange, v1::eBlockType::industry, mainNet, 5))
                 .add ("limitUps", limitUps (library));
}
}
