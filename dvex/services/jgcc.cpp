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

struct Kind { const char *node, *name; double likelihood, largestFraction; };            // largestFraction: of the circulating shares

constexpr Kind kinds[] { { "gongmu", "公募基金", 0.35, 0.12 }, { "simu", "私募基金", 0.15, 0.05 }, { "qfii", "QFII", 0.08, 0.04 },
                         { "baoxian", "保险", 0.10, 0.06 }, { "shebao", "社保基金", 0.12, 0.05 } };

// The latest quarter whose holdings are published. Quarters are numbered through all years: the first one of the year 0 is 1.
int publishedQuarter (int64_t time) { return market::monthNumber (time - publishedAfter * market::secondsPerDay) / 3; }

// The midnight after the last day of a quarter.
int64_t endOf (int quarter) { return market::firstDayOfMonth (3 * quarter); }
int64_t lastSecondOf (int quarter) { return endOf (quarter) - 1; }
int numberInYear (int quarter) { return market::monthOfYear (lastSecondOf (quarter)) / 3; }
double toPercent (double fraction) { return std::round (fraction * 10000) / 100; }              // with two decimals

// Makes up how large a holding is at the end of a quarter: from 0.05 to 1, the largest.
double sizeOfHolding (uint64_t seed, int quarter)
{
    const double least = 0.05, lastingPart = 0.75 * market::randomFraction (seed, 1);
    const double changingPart = 0.2 * market::randomFraction (seed, static_cast<uint64_t> (quarter));
    return least + lastingPart + changingPart;
}

// Makes up which fraction of a company's shares one kind of institution holds at the end of a quarter.
double heldFraction (Library& library, const std::string& code, size_t kind, int quarter)
{
    constexpr uint64_t seedOfHoldings = 0x6a63;
    const auto& institution = kinds[kind];
    const auto seed = market::randomBits (market::hashText (code), library.settings.market.seed, seedOfHoldings + kind);
    const bool isHeld = market::randomFraction (seed) < institution.likelihood && library.exchange.wasListed (code, lastSecondOf (quarter));
    return isHeld ? institution.largestFraction * sizeOfHolding (seed, quarter) : 0;
}

// Lists the shares that one kind of institution, such as insurers, held at the end of a quarter: the latest one whose
// holdings were published by `time`. They are published a month after its end.
PoolItems holdings (Library& library, int64_t time, size_t kind)
{
    const int quarter = publishedQuarter (time), quarterBefore = quarter - 1;
    PoolItems items;
    for (const auto& code : allShareCodes (library.exchange))
    {
        const double fraction = heldFraction (library, code, kind, quarter);
        if (fraction == 0)
            continue;

        // Null if the company has published no figures yet.
        const auto company = library.exchange.financial (code);
        const double tradableShares = library.exchange.circulatingSharesOn (code, time);
        if (company == nullptr || tradableShares <= 0)
            continue;

        // Both quarters are computed with the present number of tradable shares. `addedShares` is below 0 after sales.
        const double heldShares = std::floor (fraction * tradableShares);
        const double heldSharesBefore = std::floor (heldFraction (library, code, kind, quarterBefore) * tradableShares);
        const double addedShares = heldShares - heldSharesBefore;
        items.push_back ({ code, json::Object { { "marketCode", code }, { "totalShares", company->totalShares }, { "endHeldNum", heldShares },
                                                { "heldRatio", toPercent (fraction) }, { "inorderNum", addedShares } } });
    }
    return items;
}

PoolUpdates updates { "jgcc", { kinds[0].node, kinds[1].node, kinds[2].node, kinds[3].node, kinds[4].node } };

Pool poolOf (size_t kind) { return Pool { kinds[kind].node, [kind] (Library& library, int64_t time) { return holdings (library, time, kind); } }; }
std::array<Pool, 5> pools { { poolOf (0), poolOf (1), poolOf (2), poolOf (3), poolOf (4) } };
int latestQuarter (Library& library) { return publishedQuarter (pools.front().updateTime (library)); }

// Which percentage of a share northbound investors held at the end of a quarter. `days` are all days of which that is known.
double northboundPercent (const std::vector<market::DayHolding>& days, int quarter)
{
    const auto nextQuarter = std::ranges::lower_bound (days, endOf (quarter), {}, &market::DayHolding::day);
    return nextQuarter == days.begin() ? 0 : std::prev (nextQuarter)->percent;
}
}

// Who holds a share at the end of the latest published quarter: kinds of institutions, and investors who buy it through Hong Kong.
Holders holdersOf (Library& library, const std::string& code)
{
    const int quarter = latestQuarter (library), quarterBefore = quarter - 1;
    Holders holders { .year = market::yearOf (lastSecondOf (quarter)), .quarter = numberInYear (quarter), .list = {} };
    for (size_t kind = 0; kind < std::size (kinds); ++kind)
    {
        const double held = heldFraction (library, code, kind, quarter), heldBefore = heldFraction (library, code, kind, quarterBefore);
        if (held > 0)
            holders.list.push_back ({ .name = kinds[kind].name, .percent = 100 * held, .change = 100 * (held - heldBefore) });
    }
    const auto heldThroughHongKong = library.exchange.figures().northbound (code);
    const double percent = northboundPercent (heldThroughHongKong, quarter), percentBefore = northboundPercent (heldThroughHongKong, quarterBefore);
    if (percent > 0)
        holders.list.push_back ({ .name = "北向资金", .percent = percent, .change = percent - percentBefore });
    return holders;
}
}

using namespace service;

// Lists the shares that one kind of institution, such as insurers, holds ("jgcc" stands for 机构持仓, their holdings).
// Users also choose shares by signals, such as a strong rise of the price. If a signal is named, only the shares that
// gave this signal lately are listed.
void jgcc::getResult (PositionType type, const std::string& urlEncodedSignal, JsonCallback callback)
{
    const auto kind = static_cast<size_t> (type);
    answer ("jgcc::getResult", ForLog { std::to_string (kind), runtime::decoded (urlEncodedSignal) }, std::move (callback), [=] (Library& library)
    {
        // Each kind of institution has a "pool", its list of shares. The refusal says that there is no such list.
        return kind < pools.size() ? pools[kind].itemsAsJson (library, urlEncodedSignal) : refusal (404, "没有这个榜单");
    });
}

void jgcc::subscribeUpdate (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void jgcc::unsubscribeUpdate() { updates.unsubscribe(); }
