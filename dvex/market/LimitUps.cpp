#include "LimitUps.h"

#include <algorithm>
#include <tuple>

namespace market
{
namespace
{
constexpr double halfStep = 0.0005;       // prices are equal in spite of rounding
constexpr double leftBy = 0.02;           // so far below its limit a share has broken away
constexpr size_t membersOfBroadSector = 300;     // members; a sector that holds everything doesn't tell where a share comes from
}

// Whether a price is at its limit, which is rounded to a cent, and to more in adjusted prices. If it is further beyond, there was no limit then.
static bool isAtLimit (double beyond, double previousClose) { return beyond > -0.0049 && beyond < previousClose / 100; }

bool isLimitUp (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.close - bar.previousClose * (1 + share.limit), bar.previousClose);
}

bool isLimitDown (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.previousClose * (1 - share.limit) - bar.close, bar.previousClose);
}

// On how many days in a row a share had closed at its upper limit.
int limitUpsBefore (const Exchange& exchange, const std::string& code, int64_t time)
{
    constexpr size_t most = 30;
    const auto* share = exchange.find (code);
    const auto bars = exchange.dayBars (code, most, time);
    const auto latestBelowLimit = std::find_if (bars.rbegin(), bars.rend(), [&] (const auto& bar) { return ! isLimitUp (bar, *share); });
    return static_cast<int> (latestBelowLimit - bars.rbegin());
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
    latest = std::make_shared<Day> (Day { midnight, {}, {} });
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

// Looks at all trades since the last look. If there was any change, `latest` becomes a new object: callers still hold the old one.
void LimitUps::followTrades()
{
    findNew (exchange.fieldValues (codes, fieldIds::highest));
    std::vector<LimitEvent> newEvents;
    bool isChanged = false;
    for (auto& [code, share] : shares)
        isChanged |= follow (share, newEvents);
    if (! isChanged)
        return;
    std::ranges::sort (newEvents, {}, [] (const auto& event) { return std::tie (event.time, event.code); });
    auto events = latest->events;
    events.insert (events.end(), newEvents.begin(), newEvents.end());
    latest = std::make_shared<Day> (Day { latest->midnight, std::move (events), countSectors() });
}

// Begins to follow the shares whose highest price of the day has come to their upper limit.
void LimitUps::findNew (const std::vector<double>& highs)
{
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const auto& code = codes[i];
        const bool hasReachedLimit = limits[i] > 0 && highs[i] >= limits[i] - halfStep;
        if (hasReachedLimit && ! shares.contains (code))
            shares[code] = { .code = code, .limit = limits[i], .previousClose = exchange.snapshot (code).quote.previousClose,
                             .daysInRow = limitUpsBefore (exchange, code, exchange.currentDay (code)) + 1 };
    }
}

// Looks at the new trades of a share, and adds an event whenever it reaches its upper limit or breaks away. Returns whether anything changed.
bool LimitUps::follow (Share& share, std::vector<LimitEvent>& events) const
{
    const bool wasAtLimit = share.atLimit;
    const auto eventsBefore = events.size();
    for (const auto& tick : exchange.ticks (share.code, share.seenUntil))
    {
        const bool isFirstOfDay = share.seenUntil == 0;
        share.seenUntil = tick.time;
        share.atLimit = tick.price >= share.limit - halfStep;
        if (share.atLimit && share.reachedAt == 0)
        {
            share.reachedAt = tick.time;
            share.openedAtLimit = isFirstOfDay;
        }
        const bool isClose = tick.time >= beijingMidnight (tick.time) + clock_times::close;
        const bool isFarBelow = tick.price < share.limit * (1 - leftBy);         // a step or two aren't worth an event, except at the close
        const bool reachesLimit = share.atLimit && ! share.isReportedAtLimit;
        const bool breaksAway = ! share.atLimit && share.isReportedAtLimit && (isFarBelow || isClose);
        if (! reachesLimit && ! breaksAway)
            continue;
        share.isReportedAtLimit = share.atLimit;
        events.push_back ({ .code = share.code, .time = tick.time, .atLimit = share.atLimit, .daysInRow = share.daysInRow,
                            .changePercent = 100 * (tick.price / share.previousClose - 1) });
    }
    return share.atLimit != wasAtLimit || events.size() > eventsBefore;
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

// The shares of each sector that have been at their upper limit today. Regions and sectors that hold nearly everything don't count.
LimitUps::SharesOfSectors LimitUps::findSharesOfSectors() const
{
    SharesOfSectors sectors;
    for (const auto& [code, share] : shares)
        if (share.reachedAt != 0)
            for (const auto* block : exchange.blocksOf (code))
                if (block->kind != blockKinds::region && block->members.size() <= membersOfBroadSector)
                    sectors[block->code].push_back (&share);
    return sectors;
}

// The share that leads its sector: first come those still at the limit, then those there for the most days in a row, then the earliest today.
const LimitUps::Share& LimitUps::findLeader (const std::vector<const Share*>& members)
{
    return **std::ranges::min_element (members, {}, [] (const Share* share)
    {
        return std::tuple (! share->atLimit, -share->daysInRow, share->reachedAt);
    });
}

} // namespace market
