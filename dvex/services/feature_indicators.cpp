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
// All shares of these blocks, each once. `excludeST` leaves out shares with a risk warning: the exchange puts "ST" into their names.
std::vector<std::string> sharesOf (const market::Exchange& exchange, const std::vector<std::string>& blockIds, bool excludeST)
{
    std::vector<std::string> codes;
    for (const auto& id : blockIds)
        if (const auto* block = exchange.findBlock (id))
            codes.insert (codes.end(), block->members.begin(), block->members.end());
    std::sort (codes.begin(), codes.end());
    codes.erase (std::unique (codes.begin(), codes.end()), codes.end());
    const auto hasRiskWarning = [&] (const std::string& code)
    {
        const auto* share = exchange.find (code);
        return share != nullptr && share->name.find ("ST") != std::string::npos;
    };
    if (excludeST)
        std::erase_if (codes, hasRiskWarning);
    return codes;
}

int64_t lastTimeOfIndicators (Library& library) { return Pool::find ("TeSeZhiBiao")->updateTime (library); }

// Answers with these shares. Those of which large investors bought most on this day come first.
std::string listByInflow (const market::Exchange& exchange, std::vector<std::string> codes, int64_t day)
{
    std::unordered_map<std::string, int64_t> inflows;
    for (const auto& flow : exchange.periodFlows().ofShares (day, day))
        inflows[flow.code] = flow.mainForceNet;
    std::ranges::stable_sort (codes, std::greater(), [&] (const std::string& code) { return inflows[code]; });
    json::Array list;
    for (const auto& code : codes)
        list.add (json::Object { { "marketCode", code } });
    return listAnswer (list);
}
}
}

using namespace service;

// Finds the shares in these blocks (groups such as industries) that gave a signal on the latest day. A signal is a
// pattern in the prices and the trade of a share, by which users choose shares. The callback gets the list later.
void qzxg::QZdata_getszbXg (const std::string& urlEncodedName, const std::vector<std::string>& blockIds, bool excludeST, JsonCallback callback)
{
    const auto signal = runtime::decoded (urlEncodedName);
    auto findShares = [=] (Library& library)
    {
        const auto time = lastTimeOfIndicators (library);
        const auto shares = sharesOf (library.exchange, blockIds, excludeST);
        const auto chosen = library.exchange.signals().codesWithSignal (shares, signal, time);

        // The shares for which large investors paid most on that day, less what they got by selling, come first.
        return listByInflow (library.exchange, chosen, market::beijingMidnight (time));
    };
    answer ("qzxg::QZdata_getszbXg", ForLog { signal, runtime::joined (blockIds, ","), excludeST ? "excludeST" : "" },
            std::move (callback), std::move (findShares));
}

// Shares for which an indicator gave this signal on the latest day, but not on the `days` before.
void qzxg::QZdata_getszbXg10 (const std::string& name, const std::vector<std::string>& blockIds, bool excludeST, int days, JsonCallback callback, int)
{
    const auto signal = runtime::decoded (name);
    answer ("qzxg::QZdata_getszbXg10", ForLog { signal, runtime::joined (blockIds, ","), std::to_string (days), excludeST ? "excludeST" : "" },
            std::move (callback), [=] (Library& library)
    {
        constexpr int mostDays = 60;
        const int daysWithoutSignal = std::clamp (days, 0, mostDays);
        const auto time = lastTimeOfIndicators (library);
        const auto shares = sharesOf (library.exchange, blockIds, excludeST);
        const auto chosen = library.exchange.signals().codesWithNewSignal (shares, signal, time, daysWithoutSignal);
        return listByInflow (library.exchange, chosen, market::beijingMidnight (time));
    });
}
