// Shares that show the signal of a feature indicator.
#include <algorithm>
#include <numeric>

#include <dvex/qzxg.h>

#include "services/Pools.h"

namespace service
{
namespace
{
// `find` picks among the shares of the blocks, at the time of the last computation. Those with most main-force buying come first.
template <typename Find> std::string pick (Library& library, const std::vector<std::string>& blockIds, bool excludeST, const Find& find)
{
    std::vector<std::string> codes;
    for (const auto& id : blockIds)
        if (const auto* block = library.exchange.findBlock (id))
            codes.insert (codes.end(), block->members.begin(), block->members.end());
    std::sort (codes.begin(), codes.end());
    codes.erase (std::unique (codes.begin(), codes.end()), codes.end());
    if (excludeST)
        std::erase_if (codes, [&] (const std::string& code) { const auto* info = library.exchange.find (code); return info != nullptr && info->name.find ("ST") != std::string::npos; });

    const auto picked = find (codes, Pool::find ("TeSeZhiBiao")->stamp (library) / 1000);
    const auto bought = library.exchange.fieldValues (picked, 1000);
    std::vector<size_t> order (picked.size());
    std::iota (order.begin(), order.end(), size_t { 0 });
    const auto valueOf = [&] (size_t i) { return std::isnan (bought[i]) ? -1e300 : bought[i]; };
    std::stable_sort (order.begin(), order.end(), [&] (size_t a, size_t b) { return valueOf (a) > valueOf (b); });
    json::Array list;
    for (const auto i : order)
        list.add (json::Object { { "marketCode", picked[i] } });
    return listAnswer (list);
}
}
}

using namespace service;

void qzxg::QZdata_getszbXg (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, JsonCallback callback)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg", { signal, runtime::joined (blockIds, ","), excludeST ? "excludeST" : "" }, std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time) { return library.exchange.signals().within (codes, signal, time, 1); });
    });
}

void qzxg::QZdata_getszbXg10 (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, int days, JsonCallback callback, int)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg10", { signal, runtime::joined (blockIds, ","), std::to_string (days), excludeST ? "excludeST" : "" }, std::move (callback), [=] (Library& library)
    {
        return pick (library, blockIds, excludeST, [&] (const auto& codes, int64_t time) { return library.exchange.signals().fresh (codes, signal, time, std::clamp (days, 0, 60)); });
    });
}
