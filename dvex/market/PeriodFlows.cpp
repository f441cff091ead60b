#include "PeriodFlows.h"

#include <algorithm>
#include <tuple>

#include "Calendar.h"
#include "Clock.h"
#include "Parts.h"
#include "RecordNumbers.h"

namespace market
{
static std::vector<PeriodFlow> smallestFirst (std::vector<PeriodFlow> list)
{
    std::ranges::sort (list, {}, [] (const PeriodFlow& flow) { return std::tie (flow.mainForceNet, flow.code); });
    return list;
}

PeriodFlows::PeriodFlows (const Directory& d, const DailyModel& m, const ShareDays& s, const Clock& c)
    : directory (d), model (m), shares (s), clock (c) {}

static void add (std::optional<int64_t>& sum, std::optional<int64_t> amount) { if (amount) sum = sum.value_or (0) + *amount; }

// Finds how much more of a share large investors (the "main force") bought than sold on a day, in yuan. They are the
// investors who give large orders. Returns nothing if the share wasn't traded.
std::optional<int64_t> PeriodFlows::netOfDay (const Share& share, const DayBar& day, const Present& present) const
{
    if (! day.traded)
        return std::nullopt;

    // The whole day counts if it is over, or if its prices come from a file, which only has whole days.
    if (day.day < present.day || model.isFromFile (share))
    {
        // Flows are the money of all purchases and sales, by the size of the orders.
        const auto flowsOfDay = model.flowsOf (share, day);
        return mainForceNetOf (flowsInYuan (flowsOfDay, day));
    }

    // `day` is today, and is simulated up to its close. Only what was traded until now counts.
    const auto today = shares.snapshot (share, present.day, present.progress, ShareDays::withFlows);
    if (! today.opened)
        return std::nullopt;
    return mainForceNetOf (flowsInYuan (today, day.units));
}

// How much more of each share large investors bought than sold from one day to another, in yuan.
std::vector<std::optional<int64_t>> PeriodFlows::netOfShares (int64_t firstMidnight, int64_t lastMidnight) const
{
    const auto present = clock.present();
    const int oldestKnownDay = present.day - flowDays + 1;
    const int firstDay = std::max (oldestKnownDay, firstTradingDayFrom (firstMidnight));
    const int lastDay = std::min (present.day, tradingDayNumber (lastMidnight));
    std::vector<std::optional<int64_t>> amounts (directory.shares().size());
    parallelFor (amounts.size(), [&] (size_t i)
    {
        const auto& share = directory.shares()[i];
        if (share.hasKnownInvestors())
            for (const auto& day : model.days (share, firstDay, lastDay))
                add (amounts[i], netOfDay (share, day, present));
    });
    return amounts;
}

// How much more of each share large investors bought than sold from one day to another, in yuan, the smallest amount first.
std::vector<PeriodFlow> PeriodFlows::ofShares (int64_t firstMidnight, int64_t lastMidnight) const
{
    const auto amounts = netOfShares (firstMidnight, lastMidnight);
    std::vector<PeriodFlow> list;
    for (size_t i = 0; i < amounts.size(); ++i)
        if (amounts[i].has_value())                      // none: it wasn't traded, or its flows aren't known
            list.push_back ({ directory.shares()[i].info->code, *amounts[i] });
    return smallestFirst (std::move (list));
}

// Adds up the amounts of some shares, as far as they have one.
static std::optional<int64_t> sumOf (const std::vector<int>& shares, const std::vector<std::optional<int64_t>>& amounts)
{
    std::optional<int64_t> sum;
    for (const int share : shares)
        add (sum, amounts[static_cast<size_t> (share)]);
    return sum;
}

// What large investors put into each industry, region and theme from one day to another, the smallest amount first.
std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstMidnight, int64_t lastMidnight) const
{
    const auto amountsOfShares = netOfShares (firstMidnight, lastMidnight);
    std::vector<PeriodFlow> list;
    for (const int kind : { blockKinds::industry, blockKinds::region, blockKinds::theme })
        for (const int sector : directory.sectorsOfKind (kind))
            if (const auto amount = sumOf (directory.memberShares (sector), amountsOfShares))
                list.push_back ({ directory.block (sector).code, *amount });
    return smallestFirst (std::move (list));
}
} // namespace market
