#include "PeriodFlows.h"

#include <algorithm>
#include <tuple>

#include "Calendar.h"
#include "Clock.h"
#include "Parts.h"

namespace market
{
namespace
{
int64_t netInYuan (const Flows& flows, const Scale& scale, int64_t amount) { return mainForceNetOf (inWholeYuan (flows, scale, amount)); }

std::vector<PeriodFlow> smallestFirst (std::vector<PeriodFlow> list)
{
    std::ranges::sort (list, {}, [] (const PeriodFlow& flow) { return std::tie (flow.mainForceNet, flow.code); });
    return list;
}
}

PeriodFlows::PeriodFlows (const Directory& d, const DailyModel& m, const ShareDays& s, const Clock& c)
    : directory (d), model (m), shares (s), clock (c)
{
}

// What the main force put into each share from one day to another. Today counts as far as it has come; a day from a file is over.
std::vector<PeriodFlows::Sum> PeriodFlows::sums (int64_t firstDay, int64_t lastDay) const
{
    const auto present = clock.present();
    const auto& all = directory.shares();
    std::vector<Sum> result (all.size());

    const int first = std::max (firstTradingDayFrom (firstDay), present.day - flowDays + 1);
    const int last = std::min (tradingDayNumber (lastDay), present.day);
    if (first > last)
        return result;

    parallelForParts (all.size(), [&] (size_t, size_t from, size_t to)
    {
        for (size_t i = from; i < to; ++i)
        {
            const auto& share = all[i];
            if (share.isBShare())
                continue;
            const bool isFromFile = model.isFromFile (share);
            const auto add = [&] (const Flows& flows, const Scale& scale, int64_t amount)
            {
                result[i].net += netInYuan (flows, scale, amount);
                result[i].traded = true;
            };
            for (const auto& bar : model.days (share, first, last))
                if (bar.traded && (bar.day < present.day || isFromFile))
                    add (model.flowsOf (share, bar), bar.scale, bar.amount);
                else if (bar.traded)
                    if (const auto snapshot = shares.snapshot (share, present.day, present.progress, ShareDays::flows); snapshot.opened)
                        add (snapshot.flows, bar.scale, snapshot.amount);
        }
    });
    return result;
}

std::vector<PeriodFlow> PeriodFlows::ofShares (int64_t firstDay, int64_t lastDay) const
{
    const auto byShare = sums (firstDay, lastDay);
    std::vector<PeriodFlow> list;
    for (size_t i = 0; i < byShare.size(); ++i)
        if (byShare[i].traded)
            list.push_back ({ directory.shares()[i].info->code, byShare[i].net });
    return smallestFirst (std::move (list));
}

// What the main force put into each sector. Examples don't count: what they did depends on the day on which the program was started.
std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstDay, int64_t lastDay) const
{
    const auto byShare = sums (firstDay, lastDay);
    std::vector<Sum> bySector (static_cast<size_t> (directory.blockCount()));
    for (size_t i = 0; i < byShare.size(); ++i)
        if (byShare[i].traded && ! directory.shares()[i].hasStagedDays())
            for (const int sector : directory.blocksOfShare (static_cast<int> (i)))
            {
                bySector[static_cast<size_t> (sector)].net += byShare[i].net;
                bySector[static_cast<size_t> (sector)].traded = true;
            }
    std::vector<PeriodFlow> list;
    for (size_t i = 0; i < bySector.size(); ++i)
        if (bySector[i].traded)
            list.push_back ({ directory.block (static_cast<int> (i)).code, bySector[i].net });
    return smallestFirst (std::move (list));
}
} // namespace market
