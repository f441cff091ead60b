#include "LimitUps.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace market
{
namespace
{
constexpr double halfStep = 0.0005;
constexpr double leftBy = 0.02;           // so far below its limit a share has broken away; a step or two isn't worth an event, except at the close
constexpr size_t broadSector = 300;       // members; a sector that holds everything doesn't tell where a share comes from
}

// Limits are rounded to a cent, of adjusted prices to more; further beyond them, there was none.
static bool isAtLimit (double beyond, double previousClose) { return beyond > -0.0049 && beyond < previousClose / 100; }

bool isLimitUp (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.close - bar.previousClose * (1 + share.limit), bar.previousClose);
}

bool isLimitDown (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.previousClose * (1 - share.limit) - bar.close, bar.previousClose);
}

int limitUpsBefore (const Exchange& exchange, const std::string& code, int64_t time)
{
    constexpr size_t most = 30;
    const auto bars = exchange.dayBars (code, most, time);
    const auto calm = std::find_if (bars.rbegin(), bars.rend(),
        [share = exchange.find (code)] (const auto& bar) { return ! isLimitUp (bar, *share); });
    return static_cast<int> (calm - bars.rbegin());
}

// A number that changes whenever shares are traded: the index of the whole market moves with them.
static uint64_t getTradingProgress (const Exchange& exchange) { return exchange.changeCount ("SH000001"); }

LimitUps::LimitUps (const Exchange& itsExchange) : exchange (itsExchange)
{
    for (const auto& info : exchange.securities())
        if (info.type == securityTypes::share)
            codes.push_back (info.code);
}

void LimitUps::beginDay (int64_t midnight)
{
    auto day = std::make_shared<Day>();
    day->midnight = midnight;
    latest = std::move (day);
    limits = exchange.fieldValues (codes, fieldIds::limitUp);
    shares.clear();
    seenProgress.reset();
}

// What has happened today at the upper price limits, up to the latest trade. Until there is something new, each call returns the same object.
std::shared_ptr<const LimitUps::Day> LimitUps::today()
{
    const std::lock_guard lock (mutex);
    if (const auto midnight = exchange.currentDay(); latest->midnight != midnight)
        beginDay (midnight);
    const auto progress = getTradingProgress (exchange);
    if (progress == seenProgress)
        return latest;
    seenProgress = progress;
    followTrades();
    return latest;
}

void LimitUps::followTrades()
{
    findNew (exchange.fieldValues (codes, fieldIds::highest));
    std::vector<LimitEvent> fresh;
    bool isChanged = false;
    for (auto& [code, share] : shares)
        isChanged |= follow (share, fresh);
    if (! isChanged)
        return;
    std::ranges::sort (fresh, {}, [] (const auto& event) { return std::tie (event.time, event.code); });
    auto events = latest->events;
    events.insert (events.end(), fresh.begin(), fresh.end());
    latest = std::make_shared<Day> (Day { latest->midnight, std::move (events), countSectors() });
}

void LimitUps::findNew (const std::vector<double>& highs)
{
    for (size_t i = 0; i < codes.size(); ++i)
        if (limits[i] > 0 && highs[i] >= limits[i] - halfStep && ! shares.contains (codes[i]))
            shares[codes[i]] = { .code = codes[i], .limit = limits[i], .previousClose = exchange.moment (codes[i]).quote.previousClose,
                                 .daysInRow = limitUpsBefore (exchange, codes[i], exchange.currentDay (codes[i])) + 1 };
}

bool LimitUps::follow (Share& share, std::vector<LimitEvent>& events) const
{
    const bool before = share.atLimit;
    const auto numEvents = events.size();
    for (const auto& tick : exchange.ticks (share.code, share.seenUntil))
    {
        const bool isFirst = std::exchange (share.seenUntil, tick.time) == 0;
        share.atLimit = tick.price >= share.limit - halfStep;
        if (share.atLimit && share.reachedAt == 0)
        {
            share.reachedAt = tick.time;
            share.openedAtLimit = isFirst;
        }
        const bool isAway = tick.price < share.limit * (1 - leftBy) || tick.time >= beijingMidnight (tick.time) + clock_times::close;
        if (share.atLimit == share.isReported || (share.isReported && ! isAway))
            continue;
        share.isReported = share.atLimit;
        events.push_back ({ .code = share.code, .time = tick.time, .atLimit = share.atLimit, .daysInRow = share.daysInRow,
                            .changePercent = 100 * (tick.price / share.previousClose - 1) });
    }
    return share.atLimit != before || events.size() > numEvents;
}

// How many shares of each sector have been at their upper price limit today, and which of them leads.
std::map<std::string, LimitSector> LimitUps::countSectors() const
{
    std::map<std::string, LimitSector> sectors;
    for (const auto& [sectorCode, members] : findSharesOfSectors())
    {
        auto& sector = sectors[sectorCode];
        sector.code = sectorCode;
        sector.leader = findLeader (members).code;
        for (const auto* share : members)
        {
            sector.stillAtLimit += share->atLimit;
            sector.reachedAfterOpening += share->atLimit && ! share->openedAtLimit;
            sector.brokenAway += ! share->atLimit;
        }
    }
    return sectors;
}

LimitUps::SharesOfSectors LimitUps::findSharesOfSectors() const
{
    SharesOfSectors sectors;
    for (const auto& [code, share] : shares)
        if (share.reachedAt != 0)
            for (const auto* block : exchange.blocksOf (code))
                if (block->kind != blockKinds::region && block->members.size() <= broadSector)
                    sectors[block->code].push_back (&share);
    return sectors;
}

// Those still at the limit come first, then the longest in a row, then the earliest today.
const LimitUps::Share& LimitUps::findLeader (const std::vector<const Share*>& members)
{
    return **std::ranges::min_element (members, {}, [] (const Share* share)
    {
        return std::tuple (! share->atLimit, -share->daysInRow, share->reachedAt);
    });
}

} // namespace market
