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
// `find` picks among the shares of the blocks, at the time of the last computation. What the main force had bought most of by then
// comes first.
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

    const auto time = Pool::find ("TeSeZhiBiao")->stamp (library) / 1000, day = market::beijingMidnight (time);
    auto picked = find (codes, time);
    std::unordered_map<std::string, int64_t> bought;
    for (const auto& flow : library.exchange.periodFlows().ofShares (day, day))
        bought[flow.code] = flow.mainNet;
    std::ranges::stable_sort (picked, std::greater(), [&] (const std::string& code) { return bought[code]; });
    json::Array list;
    for (const auto& code : picked)
        list.add (json::Object { { "marketCode", code } });
    return listAnswer (list);
}
}
}

using namespace service;

void qzxg::QZdata_getszbXg (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, JsonCallback callback)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg", { signal, runtime::joined (blockIds, ","), excludeST ? "excludeST" : "" },
            std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time)
        {
            return library.exchange.signals().within (codes, signal, time, 1);
        });
    });
}

void qzxg::QZdata_getszbXg10 (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, int days, JsonCallback callback, int)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg10",
            { signal, runtime::joined (blockIds, ","), std::to_string (days), excludeST ? "excludeST" : "" },
            std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time)
        {
            return library.exchange.signals().fresh (codes, signal, time, std::clamp (days, 0, 60));
        });
    });
}
