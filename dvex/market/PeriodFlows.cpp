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
    : directory (d), model (m), shares (s), clock (c)
{
}

// What large investors put into a share on a day, in yuan. None: it wasn't traded.
std::optional<int64_t> PeriodFlows::netOfDay (const Share& share, const DayBar& bar, const Present& present) const
{
    if (! bar.traded)
        return std::nullopt;
    const bool isDayOver = bar.day < present.day || model.isFromFile (share);
    if (isDayOver)
        return mainForceNetOf (inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount));
    const auto today = shares.snapshot (share, present.day, present.progress, ShareDays::flows);
    if (! today.opened)
        return std::nullopt;
    return mainForceNetOf (inWholeYuan (today.flows, bar.scale, today.amount));
}

// What large investors put into each share from one day to another, in yuan. Of B shares, this isn't known.
std::vector<std::optional<int64_t>> PeriodFlows::sumsOfShares (int64_t firstMidnight, int64_t lastMidnight) const
{
    const auto present = clock.present();
    const int oldestKnownDay = present.day - flowDays + 1;
    const int firstDay = std::max (oldestKnownDay, firstTradingDayFrom (firstMidnight));
    const int lastDay = std::min (present.day, tradingDayNumber (lastMidnight));
    std::vector<std::optional<int64_t>> sums (directory.shares().size());
    if (firstDay > lastDay)
        return sums;
    parallelFor (sums.size(), [&] (size_t number)
    {
        const auto& share = directory.shares()[number];
        if (share.isBShare())
            return;
        std::optional<int64_t> sum;
        for (const auto& bar : model.days (share, firstDay, lastDay))
            if (const auto net = netOfDay (share, bar, present))
                sum = sum.value_or (0) + *net;
        sums[number] = sum;
    });
    return sums;
}

std::vector<PeriodFlow> PeriodFlows::ofShares (int64_t firstDay, int64_t lastDay) const
{
    const auto sums = sumsOfShares (firstDay, lastDay);
    std::vector<PeriodFlow> list;
    for (size_t i = 0; i < sums.size(); ++i)
        if (sums[i])
            list.push_back ({ directory.shares()[i].info->code, *sums[i] });
    return smallestFirst (std::move (list));
}

// Adds up the amounts of some shares, as far as they have one.
static std::optional<int64_t> sumOf (const std::vector<int>& shares, const std::vector<std::optional<int64_t>>& amounts)
{
    std::optional<int64_t> sum;
    for (const int share : shares)
        if (const auto& amount = amounts[static_cast<size_t> (share)])
            sum = sum.value_or (0) + *amount;
    return sum;
}

// What large investors put into each industry, region and theme from one day to another, the smallest amount first.
std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstDay, int64_t lastDay) const
{
    const auto amountsOfShares = sumsOfShares (firstDay, lastDay);
    std::vector<PeriodFlow> list;
    for (const int kind : { blockKinds::industry, blockKinds::region, blockKinds::theme })
        for (const int sector : directory.sectorsOfKind (kind))
            if (const auto amount = sumOf (directory.memberShares (sector), amountsOfShares))
                list.push_back ({ directory.block (sector).code, *amount });
    return smallestFirst (std::move (list));
}
} // namespace market
