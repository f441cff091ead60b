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

static void add (const std::optional<int64_t>& amount, std::optional<int64_t>& sum)
{
    if (amount)
        sum = sum.value_or (0) + *amount;
}

PeriodFlows::PeriodFlows (const Directory& d, const DailyModel& m, const ShareDays& s, const Clock& c)
    : directory (d), model (m), shares (s), clock (c)
{
}

// What large investors put into a share on a day, today as far as it has come.
PeriodFlows::Sum PeriodFlows::netOfDay (const Share& share, const DayBar& bar, const Present& present) const
{
    if (! bar.traded)
        return {};
    const bool isOver = bar.day < present.day || model.isFromFile (share);
    if (isOver)
        return mainForceNetOf (inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount));
    const auto today = shares.snapshot (share, present.day, present.progress, ShareDays::flows);
    return today.opened ? Sum (mainForceNetOf (inWholeYuan (today.flows, bar.scale, today.amount))) : Sum();
}

// What large investors put into each share from one day to another.
std::vector<PeriodFlows::Sum> PeriodFlows::sumsOfShares (int64_t firstDay, int64_t lastDay) const
{
    const auto present = clock.present();
    const auto& allShares = directory.shares();
    std::vector<Sum> sums (allShares.size());
    const int oldestKnownDay = present.day - flowDays + 1;
    const int first = std::max (firstTradingDayFrom (firstDay), oldestKnownDay), last = std::min (tradingDayNumber (lastDay), present.day);
    if (first > last)
        return sums;
    parallelFor (allShares.size(), [&] (size_t i)
    {
        const auto& share = allShares[i];
        if (share.isBShare())
            return;
        Sum sum;
        for (const auto& bar : model.days (share, first, last))
            add (netOfDay (share, bar, present), sum);
        sums[i] = sum;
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

// What large investors put into each industry, region and theme from one day to another.
std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstDay, int64_t lastDay) const
{
    const auto sumsByShare = sumsOfShares (firstDay, lastDay);
    std::vector<PeriodFlow> list;
    for (const int kind : { blockKinds::industry, blockKinds::region, blockKinds::theme })
        for (const int sector : directory.sectorsOfKind (kind))
        {
            std::optional<int64_t> sumOfSector;
            for (const int share : directory.memberShares (sector))
                add (sumsByShare[static_cast<size_t> (share)], sumOfSector);
            if (sumOfSector.has_value())
                list.push_back ({ directory.block (sector).code, *sumOfSector });
        }
    return smallestFirst (std::move (list));
}
} // namespace market
