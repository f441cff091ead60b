// Shares that show the signal of a feature indicator.
#include <dvex/qzxg.h>

#include <algorithm>
#include <unordered_map>

#include "market/PeriodFlows.h"
#include "services/Pools.h"

namespace service
{
namespace
{
// Shares of the blocks that `find` picks, at the time when the indicators were last computed. They are sorted by what large investors
// had bought on that day until then.
template <typename Find> std::string pick (Library& library, const std::vector<std::string>& blockIds, bool excludeST, const Find& find)
{
    std::vector<std::string> codes;
    for (const auto& id : blockIds)
        if (const auto* block = library.exchange.findBlock (id))
            codes.insert (codes.end(), block->members.begin(), block->members.end());
    std::sort (codes.begin(), codes.end());
    codes.erase (std::unique (codes.begin(), codes.end()), codes.end());
    if (excludeST)
        std::erase_if (codes, [&] (const std::string& code)
        {
            const auto* info = library.exchange.find (code);
            return info != nullptr && info->name.find ("ST") != std::string::npos;
        });

    const auto time = Pool::find ("TeSeZhiBiao")->computedAt (library) / 1000, day = market::beijingMidnight (time);
    auto picked = find (codes, time);
    std::unordered_map<std::string, int64_t> boughtByLargeInvestors;
    for (const auto& flow : library.exchange.periodFlows().ofShares (day, day))
        boughtByLargeInvestors[flow.code] = flow.mainForceNet;
    std::ranges::stable_sort (picked, std::greater(), [&] (const std::string& code) { return boughtByLargeInvestors[code]; });
    json::Array list;
    for (const auto& code : picked)
        list.add (json::Object { { "marketCode", code } });
    return listAnswer (list);
}
}
}

using namespace service;

// Shares that gave the signal of an indicator on the latest day.
void qzxg::QZdata_getszbXg (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, JsonCallback callback)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg", { signal, runtime::joined (blockIds, ","), excludeST ? "excludeST" : "" },
            std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time)
        {
            constexpr int onlyThatDay = 1;
            return library.exchange.signals().codesWithSignal (codes, signal, time, onlyThatDay);
        });
    });
}

// Shares that give the signal of an indicator now, and didn't on the days before.
void qzxg::QZdata_getszbXg10 (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, int days, JsonCallback callback, int)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg10",
            { signal, runtime::joined (blockIds, ","), std::to_string (days), excludeST ? "excludeST" : "" },
            std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time)
        {
            const int daysWithoutSignal = std::clamp (days, 0, 60);      // before the day of the signal
            return library.exchange.signals().codesWithNewSignal (codes, signal, time, daysWithoutSignal);
        });
    });
}
