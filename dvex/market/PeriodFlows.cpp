#include "PeriodFlows.h"

#include <algorithm>
#include <tuple>

#include "Calendar.h"
#include "Clock.h"
#include "Parts.h"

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

// What the main force put into a share from one trading day to another, today as far as it has come. Days from a file are over, whatever the time.
PeriodFlows::Sum PeriodFlows::sumOfShare (const Share& share, int first, int last, const Present& present) const
{
    std::optional<int64_t> sum;
    const auto add = [&] (const Flows& flowsInYuan) { sum = sum.value_or (0) + mainForceNetOf (flowsInYuan); };
    for (const auto& bar : model.days (share, first, last))
    {
        if (! bar.traded)
            continue;
        const bool isOver = bar.day < present.day || model.isFromFile (share);
        if (isOver)
            add (inWholeYuan (model.flowsOf (share, bar), bar.scale, bar.amount));
        else if (const auto today = shares.snapshot (share, present.day, present.progress, ShareDays::flows); today.opened)
            add (inWholeYuan (today.flows, bar.scale, today.amount));
    }
    return sum;
}

// What the main force put into each share from one day to another. B shares have no such flows.
std::vector<PeriodFlows::Sum> PeriodFlows::sumsOfShares (int64_t firstDay, int64_t lastDay) const
{
    const auto present = clock.present();
    const auto& allShares = directory.shares();
    std::vector<Sum> sums (allShares.size());
    const int firstDayWithFlows = present.day - flowDays + 1, first = std::max (firstTradingDayFrom (firstDay), firstDayWithFlows);
    const int last = std::min (tradingDayNumber (lastDay), present.day);
    if (first > last)
        return sums;
    parallelFor (allShares.size(), [&] (size_t i)
    {
        if (! allShares[i].isBShare())
            sums[i] = sumOfShare (allShares[i], first, last, present);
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

// What the main force put into each sector from one day to another. Shares whose days are staged when the exchange starts don't count.
std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstDay, int64_t lastDay) const
{
    const auto sumsByShare = sumsOfShares (firstDay, lastDay);
    std::vector<Sum> sumsBySector (static_cast<size_t> (directory.blockCount()));
    for (const auto& share : directory.shares())
    {
        const auto& net = sumsByShare[static_cast<size_t> (share.number)];
        if (! net || share.hasStagedDays())
            continue;
        for (const int sector : directory.sectorsOfShare (share.number))
        {
            auto& sum = sumsBySector[static_cast<size_t> (sector)];
            sum = sum.value_or (0) + *net;
        }
    }
    std::vector<PeriodFlow> list;
    for (int sector = 0; sector < directory.blockCount(); ++sector)
        if (const auto& sum = sumsBySector[static_cast<size_t> (sector)])
            list.push_back ({ directory.block (sector).code, *sum });
    return smallestFirst (std::move (list));
}
} // namespace market
