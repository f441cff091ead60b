// An exchange that stands still at a given time, and securities to look at.
#pragma once

#include <dvex/market/Exchange.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace market_test
{
constexpr int64_t newest = std::numeric_limits<int32_t>::max();

inline market::Settings settingsAt (const std::string& time, uint64_t seed = 1)
{
    market::Settings settings;
    settings.seed = seed;
    settings.start = market::parseTime (time);
    settings.speed = 0;
    settings.folder = "no such folder";
    return settings;
}

inline const std::vector<std::string> namedShares { "SH600000", "SZ000001", "SZ000002", "SH600519", "SH688100", "SZ300800",
    "SH900950",
                                                    "SZ200950", "SH600950", "SH600952", "SH600953", "SZ002950", "SZ000950" };

// The named shares and some of all others.
inline std::vector<std::string> sampleOfShares (const market::Exchange& exchange, size_t every)
{
    auto codes = namedShares;
    const auto& all = exchange.securities();
    for (size_t i = 3; i < all.size(); i += every)
        if (! all[i].isIndex())
            codes.push_back (all[i].code);
    return codes;
}

inline double flowSum (const v1::HisQuote& q)
{
    return q.superLargeIn + q.superLargeOut + q.largeIn + q.largeOut + q.mediumIn + q.mediumOut + q.smallIn + q.smallOut;
}
inline double mainForceNet (const v1::HisQuote& q) { return q.superLargeIn - q.superLargeOut + q.largeIn - q.largeOut; }
inline bool   hasFlows (const v1::HisQuote& q) { return q.superLargeIn != -DBL_MAX; }

} // namespace market_test
