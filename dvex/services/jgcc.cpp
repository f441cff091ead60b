// Shares that institutions hold, as they publish it by quarter.
#include <dvex/jgcc.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "market/Random.h"
#include "market/ShareFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
constexpr int publishedAfter = 30;                       // days after the end of a quarter

struct Kind { const char *node, *name; double likelihood, largestPart; };            // largestPart: of the circulating shares

constexpr Kind kinds[] { { "gongmu", "公募基金", 0.35, 0.12 }, { "simu", "私募基金", 0.15, 0.05 }, { "qfii", "QFII", 0.08, 0.04 },
                         { "baoxian", "保险", 0.10, 0.06 }, { "shebao", "社保基金", 0.12, 0.05 } };

// The latest quarter whose holdings are published. Quarters are numbered through all years: the first one of the year 0 is 1.
int publishedQuarter (int64_t time) { return market::monthNumber (time - publishedAfter * market::secondsPerDay) / 3; }

// The midnight after the last day of a quarter.
int64_t endOf (int quarter)
{
    const int monthsBefore = 3 * quarter;                // since the year 0
    return market::timeOfDate (monthsBefore / 12, monthsBefore % 12 + 1, 1);
}

// The part of a share that one kind of institution holds at the end of a quarter: 0 for most shares. It is made up from random numbers
// that are always the same for a share, a kind and a quarter. Most of it stays from quarter to quarter, and a fifth changes.
double heldPart (Library& library, const std::string& code, size_t kind, int quarter)
{
    constexpr uint64_t institutions = 0x6a63;            // keeps these random numbers apart from others of the share
    const auto key = market::randomBits (market::hashText (code), library.settings.market.seed, institutions + kind);
    const bool isHeld = market::randomFraction (key) < kinds[kind].likelihood && library.exchange.wasListed (code, endOf (quarter) - 1);
    if (! isHeld)
        return 0;
    const double lasting = market::randomFraction (key, 1);
    const double changing = market::randomFraction (key, static_cast<uint64_t> (quarter));
    return kinds[kind].largestPart * (0.05 + 0.75 * lasting + 0.2 * changing);
}

// All shares that one kind of institution holds, by the latest published quarter.
std::vector<PoolItem> holdings (Library& library, int64_t time, size_t kind)
{
    const int quarter = publishedQuarter (time);
    std::vector<PoolItem> items;
    for (const auto& code : allShareCodes (library.exchange))
    {
        const double part = heldPart (library, code, kind, quarter);
        if (part <= 0)
            continue;
        const auto figures = library.exchange.financial (code);
        const double circulating = library.exchange.circulatingSharesOn (code, time);
        if (figures == nullptr || ! (circulating > 0))
            continue;
        const double held = std::floor (part * circulating), former = std::floor (heldPart (library, code, kind, quarter - 1) * circulating);
        items.push_back ({ code, json::Object { { "marketCode", code }, { "totalShares", figures->totalShares }, { "endHeldNum", held },
                                                { "heldRatio", std::round (part * 10000) / 100 }, { "inorderNum", held - former } } });
    }
    return items;
}

PoolUpdates updates { "jgcc", { kinds[0].node, kinds[1].node, kinds[2].node, kinds[3].node, kinds[4].node } };

std::array<Pool, 5> pools { {
    Pool { kinds[0].node, [] (Library& library, int64_t time) { return holdings (library, time, 0); } },
    Pool { kinds[1].node, [] (Library& library, int64_t time) { return holdings (library, time, 1); } },
    Pool { kinds[2].node, [] (Library& library, int64_t time) { return holdings (library, time, 2); } },
    Pool { kinds[3].node, [] (Library& library, int64_t time) { return holdings (library, time, 3); } },
    Pool { kinds[4].node, [] (Library& library, int64_t time) { return holdings (library, time, 4); } },
} };
}

// Who holds a share at the end of the latest published quarter, and how that has changed since the quarter before.
Holders holdersOf (Library& library, const std::string& code)
{
    const auto lastComputed = pools[0].computedAt (library) / 1000;      // all kinds are computed at the same time
    const int quarter = publishedQuarter (lastComputed);
    Holders holders { .year = (quarter - 1) / 4, .quarter = (quarter - 1) % 4 + 1, .list = {} };
    for (size_t kind = 0; kind < std::size (kinds); ++kind)
        if (const double now = heldPart (library, code, kind, quarter); now > 0)
            holders.list.push_back ({ kinds[kind].name, 100 * now, 100 * (now - heldPart (library, code, kind, quarter - 1)) });

    const auto northbound = library.exchange.figures().northbound (code);
    const auto northboundPercentBefore = [&] (int64_t time)
    {
        const auto day = std::ranges::lower_bound (northbound, time, {}, &market::DayHolding::day);
        return day == northbound.begin() ? 0 : std::prev (day)->percent;
    };
    if (const double now = northboundPercentBefore (endOf (quarter)); now > 0)
        holders.list.push_back ({ "北向资金", now, now - northboundPercentBefore (endOf (quarter - 1)) });
    return holders;
}
}

using namespace service;

// Of the shares that one kind of institution holds, those with the signal of an indicator.
void jgcc::getResult (PositionType type, const std::string& signal, JsonCallback callback)
{
    const auto kind = static_cast<size_t> (type);
    // The record of calls shows the signal decoded, for people. The pool decodes it itself.
    answer ("jgcc::getResult", { std::to_string (kind), runtime::decoded (signal) }, std::move (callback), [=] (Library& library)
    {
        return kind < pools.size() ? pools[kind].answer (library, signal) : refusal (404, "没有这个榜单");
    });
}

void jgcc::subscribeUpdate (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void jgcc::unsubscribeUpdate() { updates.unsubscribe(); }
