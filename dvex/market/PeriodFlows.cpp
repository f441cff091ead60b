#include "PeriodFlows.h"

#include <algorithm>

#include "Calendar.h"
#include "Clock.h"
#include "Parts.h"

namespace market
{
namespace
{
int64_t netInYuan (const Flows& flows, const Scale& scale, int64_t amount)
{
    return mainNetOf (inWholeYuan (flows, scale, amount));
}

std::vector<PeriodFlow> ascending (std::vector<PeriodFlow> list)
{
    std::sort (list.begin(), list.end(), [] (const PeriodFlow& a, const PeriodFlow& b)
    {
        return a.mainNet != b.mainNet ? a.mainNet < b.mainNet : a.code < b.code;
    });
    return list;
}
}

PeriodFlows::PeriodFlows (const Directory& d, const DailyModel& m, const ShareDays& s, const Clock& c)
    : directory (d), model (m), shares (s), clock (c)
{
}

std::vector<PeriodFlows::Sum> PeriodFlows::sums (int64_t firstDay, int64_t lastDay) const
{
    const auto present = clock.present();
    const auto& all = directory.shares();
    std::vector<Sum> result (all.size());

    const int first = std::max (firstDayFrom (firstDay), present.day - flowDays + 1);
    const int last = std::min (dayNumber (lastDay), present.day);
    if (first > last)
        return result;

    inParts (all.size(), [&] (size_t, size_t from, size_t to)
    {
        for (size_t i = from; i < to; ++i)
        {
            const auto& share = all[i];
            if (share.isB())
                continue;
            const bool fixed = model.fixedHistory().daysOf (share.info->code) != nullptr;
            for (const auto& bar : model.days (share, first, last))
            {
                if (! bar.traded)
                    continue;
                if (bar.day < present.day || fixed)
                {
                    result[i].net += netInYuan (model.flowsOf (share, bar), bar.scale, bar.amount);
                    result[i].traded = true;
                }
                else if (const auto moment = shares.moment (share, present.day, present.progress, ShareDays::flows); moment.opened)
                {
                    result[i].net += netInYuan (moment.flows, bar.scale, moment.amount);
                    result[i].traded = true;
                }
            }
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
    return ascending (std::move (list));
}

std::vector<PeriodFlow> PeriodFlows::ofSectors (int64_t firstDay, int64_t lastDay) const
{
    const auto byShare = sums (firstDay, lastDay);
    std::vector<Sum> bySector (static_cast<size_t> (directory.blockCount()));
    for (size_t i = 0; i < byShare.size(); ++i)
        if (byShare[i].traded && ! directory.shares()[i].isExample())
            for (const int sector : directory.blocksOfShare (static_cast<int> (i)))
            {
                bySector[static_cast<size_t> (sector)].net += byShare[i].net;
                bySector[static_cast<size_t> (sector)].traded = true;
            }
    std::vector<PeriodFlow> list;
    for (size_t i = 0; i < bySector.size(); ++i)
        if (bySector[i].traded)
            list.push_back ({ directory.block (static_cast<int> (i)).code, bySector[i].net });
    return ascending (std::move (list));
}
} // namespace market
