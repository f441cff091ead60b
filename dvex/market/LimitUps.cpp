#include "LimitUps.h"

#include <algorithm>
#include <ranges>
#include <tuple>

namespace market
{
constexpr double roundingError = 0.0005;  // prices that differ by less are equal

// Whether a close is at the day's price limit. It may be a little off, as limits are rounded. If it is far `beyond` the limit, the day had none.
static bool isAtLimit (double beyond, double previousClose) { return beyond > -0.0049 && beyond < previousClose / 100; }

bool isLimitUp (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.close - bar.previousClose * (1 + share.limit), bar.previousClose);
}

bool isLimitDown (const v1::HisQuote& bar, const v1::ObjInfo& share)
{
    return isAtLimit (bar.previousClose * (1 - share.limit) - bar.close, bar.previousClose);
}

// On how many trading days in a row a share closed at its upper limit, back from the latest day that was over at a time.
int countLimitUpsBefore (const Exchange& exchange, const std::string& code, int64_t time)
{
    constexpr size_t mostDays = 30;
    const auto* share = exchange.find (code);
    const auto bars = exchange.dayBars (code, mostDays, time);
    const auto endsAtLimit = [&] (const v1::HisQuote& bar) { return isLimitUp (bar, *share); };
    return static_cast<int> (std::ranges::distance (bars | std::views::reverse | std::views::take_while (endsAtLimit)));
}

LimitUps::LimitUps (const Exchange& itsExchange) : exchange (itsExchange)
{
    for (const auto& info : exchange.securities())
        if (info.type == securityTypes::share)
            codes.push_back (info.code);
}

// Forgets what happened on the day before.
void LimitUps::beginDay (int64_t midnight)
{
    latestDay = std::make_shared<Day> (Day { midnight, {}, {} });
    upperLimits = exchange.fieldValues (codes, fieldIds::limitUp);
    sharesAtLimit.clear();
    latestChange.reset();
}

// What has happened today at the upper price limits, up to the latest tick. Until there is something new, each call returns the same object.
std::shared_ptr<const LimitUps::Day> LimitUps::today()
{
    const std::lock_guard lock (mutex);
    const auto midnight = exchange.currentDay();
    if (latestDay->midnight != midnight)
        beginDay (midnight);
    const auto change = exchange.changeCount ("SH000001");           // the index of the whole market changes whenever shares are traded
    if (latestChange != change)
    {
        latestChange = change;
        lookAtNewTicks();
    }
    return latestDay;
}

// Looks at all ticks since the last look. If they change anything, `latestDay` becomes a new object: callers may still read the old one.
void LimitUps::lookAtNewTicks()
{
    findSharesAtLimit();
    std::vector<LimitEvent> newEvents;
    for (auto& [code, share] : sharesAtLimit)
        addNewEvents (share, newEvents);
    auto sectors = countSectors();
    if (newEvents.empty() && sectors == latestDay->sectors)
        return;
    std::ranges::sort (newEvents, {}, [] (const auto& event) { return std::tie (event.time, event.code); });
    auto events = latestDay->events;
    events.insert (events.end(), newEvents.begin(), newEvents.end());
    latestDay = std::make_shared<Day> (Day { latestDay->midnight, std::move (events), std::move (sectors) });
}

// Finds the shares whose price has reached its upper limit since the last look, and counts for how many days in a row it has.
void LimitUps::findSharesAtLimit()
{
    const auto highestPrices = exchange.fieldValues (codes, fieldIds::highest);
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const auto& code = codes[i];
        const bool hasReachedLimit = upperLimits[i] > 0 && highestPrices[i] >= upperLimits[i] - roundingError;
        if (hasReachedLimit && ! sharesAtLimit.contains (code))
            sharesAtLimit[code] = { .code = code, .limit = upperLimits[i], .previousClose = exchange.snapshot (code).quote.previousClose,
                                    .daysInRow = 1 + countLimitUpsBefore (exchange, code, exchange.currentDay (code)) };
    }
}

// Looks at a share's trades since the last look, and adds an event whenever its price has reached the upper limit or broken away from it.
void LimitUps::addNewEvents (Share& share, std::vector<LimitEvent>& events) const
{
    for (const auto& tick : exchange.ticks (share.code, share.latestTick))
    {
        const bool isFirstOfDay = share.latestTick == 0;
        share.latestTick = tick.time;
        share.isAtLimit = tick.price >= share.limit - roundingError;
        if (share.isAtLimit && share.reachedLimitAt == 0)
        {
            share.reachedLimitAt = tick.time;
            share.openedAtLimit = isFirstOfDay;
        }
        if (share.isAtLimit == share.wasAtLimitInLatestEvent)
            continue;
        const bool isFarBelow = tick.price < share.limit * (1 - 0.02);
        const bool isDayOver = tick.time >= beijingMidnight (tick.time) + clock_times::close;
        const bool mayComeBack = ! share.isAtLimit && ! isFarBelow && ! isDayOver;
        if (mayComeBack)                                 // it is less than 2% below its limit, and hasn't broken away yet
            continue;
        share.wasAtLimitInLatestEvent = share.isAtLimit;
        events.push_back ({ .code = share.code, .time = tick.time, .atLimit = share.isAtLimit, .daysInRow = share.daysInRow,
                            .changePercent = 100 * (tick.price / share.previousClose - 1) });
    }
}

// The shares that have been at their upper price limit today: first those still there, then those with the most days in a row, then the earliest.
std::vector<const LimitUps::Share*> LimitUps::rankLeaders() const
{
    std::vector<const Share*> leadersFirst;
    for (const auto& [code, share] : sharesAtLimit)
        if (share.reachedLimitAt != 0)
            leadersFirst.push_back (&share);
    const auto rank = [] (const Share* share) { return std::tuple (! share->isAtLimit, -share->daysInRow, share->reachedLimitAt); };
    std::ranges::stable_sort (leadersFirst, {}, rank);
    return leadersFirst;
}

// How many shares of each sector have been at their upper price limit today, and which of them leads.
std::map<std::string, LimitSector> LimitUps::countSectors() const
{
    std::map<std::string, LimitSector> sectors;
    for (const auto* share : rankLeaders())
        for (const auto* sector : exchange.sectorsOf (share->code))
        {
            const bool holdsMostCompanies = sector->members.size() > 300;
            if (sector->kind == blockKinds::region || holdsMostCompanies)        // these don't tell what the shares have in common
                continue;
            auto& counts = sectors[sector->code];
            if (counts.code.empty())                     // the first share of a sector leads it
                counts = { .code = sector->code, .leader = share->code };
            ++(share->isAtLimit ? counts.stillAtLimit : counts.brokenAway);
            if (share->isAtLimit && ! share->openedAtLimit)
                ++counts.reachedAfterOpening;
        }
    return sectors;
}

} // namespace market
