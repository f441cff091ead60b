#include "LimitUps.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace market
{
namespace
{
constexpr int limitField = 216, highField = 37, dayPeriod = 5;
constexpr double halfStep = 0.0005;
constexpr size_t broadSector = 300;       // members; a sector that holds everything doesn't tell where a share comes from

double limitOf (const v1::HisQuote& bar, double part) { return std::floor (bar.previousClose * (1 + part) * 100 + 0.5 + 1e-6) / 100; }
}

LimitUps::LimitUps (const Exchange& itsExchange) : exchange (itsExchange)
{
    for (const auto& info : exchange.securities())
        if (info.type == 9)
            codes.push_back (info.code);
}

void LimitUps::beginDay (int64_t midnight)
{
    auto day = std::make_shared<Day>();
    day->midnight = midnight;
    latest = std::move (day);
    limits = exchange.fieldValues (codes, limitField);
    known.assign (codes.size(), false);
    waiting.clear();
}

std::shared_ptr<const LimitUps::Day> LimitUps::today()
{
    const std::lock_guard lock (mutex);
    const auto midnight = exchange.currentDay();
    const auto change = exchange.changeCount ("SH000001");
    if (latest->midnight == midnight && lookedAt == change)
        return latest;
    if (latest->midnight != midnight)
        beginDay (midnight);
    lookedAt = change;

    auto shares = latest->shares;
    const auto fresh = findNew (exchange.fieldValues (codes, highField));
    shares.insert (shares.end(), fresh.begin(), fresh.end());
    for (auto& share : shares)
    {
        const auto quote = exchange.moment (share.code).quote;
        share.atLimit = quote.last >= quote.limitUp - halfStep;
        share.changePercent = std::round (quote.changePercent * 100) / 100;
    }
    if (shares != latest->shares)
        latest = std::make_shared<Day> (Day { midnight, shares, countSectors (shares) });
    return latest;
}

std::vector<LimitShare> LimitUps::findNew (const std::vector<double>& highs)
{
    std::vector<LimitShare> fresh;
    for (size_t i = 0; i < codes.size(); ++i)
    {
        if (known[i] || ! (highs[i] > 0))
            continue;
        if (! (limits[i] > 0))                                   // it had not opened yet when the day began
            limits[i] = exchange.moment (codes[i]).quote.limitUp;
        if (! (limits[i] > 0 && highs[i] >= limits[i] - halfStep))
            continue;
        auto& seenUntil = waiting[codes[i]];
        const auto ticks = exchange.ticks (codes[i], seenUntil);
        const auto there = std::ranges::find_if (ticks, [&] (const auto& tick) { return tick.price >= limits[i] - halfStep; });
        if (there != ticks.end())
        {
            fresh.push_back ({ .code = codes[i], .reachedAt = there->time, .opened = seenUntil == 0 && there == ticks.begin(), .daysInRow = daysBefore (codes[i]) + 1 });
            known[i] = true;
            waiting.erase (codes[i]);
        }
        else if (! ticks.empty())
            seenUntil = ticks.back().time;
    }
    std::ranges::sort (fresh, {}, [] (const auto& share) { return std::tie (share.reachedAt, share.code); });
    return fresh;
}

int LimitUps::daysBefore (const std::string& code) const
{
    constexpr size_t most = 30;
    const auto bars = exchange.bars (code, dayPeriod, most, exchange.currentDay(), Adjustment::none);
    const double part = exchange.find (code)->limit;
    const auto calm = std::find_if (bars.rbegin(), bars.rend(), [part] (const auto& bar) { return bar.close < limitOf (bar, part) - halfStep; });
    return static_cast<int> (calm - bars.rbegin());
}

std::map<std::string, LimitSector> LimitUps::countSectors (const std::vector<LimitShare>& shares) const
{
    constexpr int theme = 2, industry = 4;                       // kinds of blocks
    std::map<std::string, LimitSector> sectors;
    std::map<std::string, const LimitShare*> leaders;
    const auto rank = [] (const LimitShare& share) { return std::tuple (! share.atLimit, -share.daysInRow, share.reachedAt); };
    for (const auto& share : shares)
        for (const auto* block : exchange.blocksOf (share.code))
        {
            if ((block->kind != theme && block->kind != industry) || block->members.size() > broadSector)
                continue;
            auto& sector = sectors[block->code];
            sector.code = block->code;
            sector.atLimit += share.atLimit;
            sector.byTrading += share.atLimit && ! share.opened;
            sector.broken += ! share.atLimit;

            auto& leader = leaders[block->code];
            if (leader == nullptr || rank (share) < rank (*leader))
            {
                leader = &share;
                sector.leader = share.code;
            }
        }
    return sectors;
}

} // namespace market
