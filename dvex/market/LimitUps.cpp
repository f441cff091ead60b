#include "LimitUps.h"

#include <algorithm>
#include <ranges>
#include <tuple>

namespace market
{
constexpr auto indexOfAllShares = "SH000001";
constexpr double roundingError = 0.0005;  // prices that differ by less are equal

// Whether a close is at the day's price limit. It may be a little off, as limits are rounded. If it is far `beyond` the limit, the day had none.
static bool isAtLimit (double beyond, double previousClose) { return beyond > -0.0049 && beyond < previousClose / 100; }

static double upperLimitOf (const v1::HisQuote& day, const v1::ObjInfo& share) { return day.previousClose * (1 + share.limit); }
static double lowerLimitOf (const v1::HisQuote& day, const v1::ObjInfo& share) { return day.previousClose * (1 - share.limit); }
bool isLimitUp (const v1::HisQuote& day, const v1::ObjInfo& share) { return isAtLimit (day.close - upperLimitOf (day, share), day.previousClose); }
bool isLimitDown (const v1::HisQuote& day, const v1::ObjInfo& share) { return isAtLimit (lowerLimitOf (day, share) - day.close, day.previousClose); }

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
    const auto isShare = [] (const v1::ObjInfo& security) { return security.type == securityTypes::share; };
    codes = codesOf (exchange.securities() | std::views::filter (isShare));
}

void LimitUps::beginDay (int64_t midnight)
{
    latestDay = std::make_shared<Day> (Day { .midnight = midnight, .events = {}, .sectors = {} });
    upperLimits = exchange.fieldValues (codes, fieldIds::limitUp);
    sharesOnceAtLimit.clear();
    changeCountAtLatestUpdate.reset();                   // the new day has not been updated yet
}

// What has happened today at the upper price limits.
std::shared_ptr<const LimitUps::Day> LimitUps::today()
{
    const std::lock_guard lock (mutex);
    const auto midnight = exchange.currentDay();
    if (latestDay->midnight != midnight)
        beginDay (midnight);
    const auto changes = exchange.changeCount (indexOfAllShares);
    if (changeCountAtLatestUpdate != changes)
        updateLatestDay();
    changeCountAtLatestUpdate = changes;
    return latestDay;
}

// Looks for shares that have reached their upper price limit, and updates the day's events and the counts of each sector.
void LimitUps::updateLatestDay()
{
    addSharesAtLimit();
    const auto newEvents = findNewEvents();
    auto sectors = countSectors();
    if (newEvents.empty() && sectors == latestDay->sectors)
        return;
    auto events = latestDay->events;
    events.insert (events.end(), newEvents.begin(), newEvents.end());
    latestDay = std::make_shared<Day> (Day { latestDay->midnight, std::move (events), std::move (sectors) });
}

// Lists each time that a share has reached its upper price limit, or broken away from it, since the last look.
std::vector<LimitEvent> LimitUps::findNewEvents()
{
    std::vector<LimitEvent> events;
    for (auto& share : sharesOnceAtLimit | std::views::values)
        for (const auto& trade : exchange.ticks (share.code, share.timeOfLatestTrade))
        {
            const bool wasHeldAtLimit = share.isHeldAtLimit;
            share.setLatestTrade (trade);
            if (share.isHeldAtLimit != wasHeldAtLimit)
                events.push_back ({ .code = share.code, .time = trade.time, .atLimit = share.isHeldAtLimit, .daysInRow = share.daysInRow,
                                    .changePercent = 100 * (trade.price / share.previousClose - 1) });
        }
    std::ranges::sort (events, {}, [] (const auto& event) { return std::tie (event.time, event.code); });
    return events;
}

// Adds the shares whose price has reached its upper limit since the last look, and counts for how many days in a row it has.
void LimitUps::addSharesAtLimit()
{
    const auto highestPrices = exchange.fieldValues (codes, fieldIds::highest);
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const auto& code = codes[i];
        const bool hasReachedLimit = upperLimits[i] > 0 && highestPrices[i] >= upperLimits[i] - roundingError;
        if (hasReachedLimit && ! sharesOnceAtLimit.contains (code))
            sharesOnceAtLimit[code] = { .code = code, .limit = upperLimits[i], .previousClose = exchange.snapshot (code).quote.previousClose,
                                        .daysInRow = 1 + countLimitUpsBefore (exchange, code, exchange.currentDay (code)) };
    }
}

// Whether a trade below the upper price limit is more than a small fall from which the price may recover today.
static bool isLargeOrFinalFall (const v1::Tick& trade, double limit)
{
    const auto endOfDay = beijingMidnight (trade.time) + clock_times::close;
    return trade.price < limit * (1 - 0.02) || trade.time >= endOfDay;
}

// Takes note of the next trade of a share whose price has reached its upper limit today, the highest price allowed.
void LimitUps::Share::setLatestTrade (const v1::Tick& trade)
{
    const bool isFirstTrade = timeOfLatestTrade == 0;
    timeOfLatestTrade = trade.time;
    isAtLimit = trade.price >= limit - roundingError;
    if (isFirstTrade)
        openedAtLimit = isAtLimit;

    // A time of 0 means that no earlier trade was at the limit.
    if (isAtLimit && firstTimeAtLimit == 0)
        firstTimeAtLimit = trade.time;

    // After a small fall, the price may soon be back at the limit, so it still counts as held there. This only ends
    // with a large fall, or if the price is below the limit at the end of the day.
    if (isAtLimit)
        isHeldAtLimit = true;
    else if (isLargeOrFinalFall (trade, limit))
        isHeldAtLimit = false;
}

// Lists the shares whose price has been at its upper limit today: the highest that the exchange allows. The strongest
// come first, so that the first one of a sector is its leader.
std::vector<const LimitUps::Share*> LimitUps::rankSharesOnceAtLimit() const
{
    // Prices are recorded every three seconds. A share that was at its limit only in between has the time 0, and
    // doesn't count.
    std::vector<const Share*> leadersFirst;
    for (const auto& [code, share] : sharesOnceAtLimit)
        if (share.firstTimeAtLimit != 0)
            leadersFirst.push_back (&share);

    // First come shares that are still at their limit, then those with the most days in a row at it, then the earliest
    // today. The smallest values come first, hence the `!` and the minus.
    const auto rank = [] (const Share* share) { return std::tuple (! share->isAtLimit, -share->daysInRow, share->firstTimeAtLimit); };
    std::ranges::stable_sort (leadersFirst, {}, rank);
    return leadersFirst;
}

// Whether the companies of a sector have something in common that may explain why their shares rise together.
static bool areCompaniesAlike (const v1::stBlock& sector) { return sector.kind != blockKinds::region && sector.members.size() <= 300; }

// Counts the shares of each sector that have been at their upper price limit today, and names the one that leads them.
std::map<std::string, LimitSector> LimitUps::countSectors() const
{
    std::map<std::string, LimitSector> sectors;
    const auto leadersFirst = rankSharesOnceAtLimit();
    for (const auto* share : leadersFirst)
        for (const auto* sector : exchange.sectorsOf (share->code))
        {
            if (! areCompaniesAlike (*sector))
                continue;
            auto& counts = sectors[sector->code];
            if (counts.leader.empty())
                counts = { .code = sector->code, .leader = share->code };
            if (share->isAtLimit)
                ++counts.stillAtLimit;
            else
                ++counts.brokenAway;
            if (share->isAtLimit && ! share->openedAtLimit)
                ++counts.reachedAfterOpening;
        }
    return sectors;
}

} // namespace market
