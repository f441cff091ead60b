// Shares that were at their upper price limit today: when each reached it, whether it still is there, and which sectors
// they come from.
#pragma once

#include <map>
#include <mutex>

#include "Exchange.h"

namespace market
{
struct LimitShare
{
    std::string code;
    int64_t reachedAt = 0;
    bool    atLimit = true;               // false: broke away again
    bool    opened = false;               // at the limit from its first trade on
    int     daysInRow = 1;                // today included
    double  changePercent = 0;            // two decimals
    bool operator== (const LimitShare&) const = default;
};

struct LimitSector
{
    std::string code, leader;             // leader: longest in a row at its limit, among equals the first today
    int  atLimit = 0, byTrading = 0, broken = 0;     // byTrading: of those at the limit, the ones that didn't open there
    bool operator== (const LimitSector&) const = default;
};

class LimitUps
{
public:
    explicit LimitUps (const Exchange& exchange);

    struct Day { int64_t midnight = 0; std::vector<LimitShare> shares; std::map<std::string, LimitSector> sectors; };
    std::shared_ptr<const Day> today();   // shares in the order in which they got there

private:

    void beginDay (int64_t midnight);
    std::vector<LimitShare> findNew (const std::vector<double>& highs);
    int  daysBefore (const std::string& code) const;
    std::map<std::string, LimitSector> countSectors (const std::vector<LimitShare>& shares) const;

    const Exchange& exchange;
    std::vector<std::string> codes;

    std::mutex mutex;
    uint64_t lookedAt = 0;
    std::shared_ptr<const Day> latest = std::make_shared<Day>();
    std::vector<double> limits;
    std::map<std::string, int64_t> waiting;          // touched the limit, but not with the last trade of a moment: seen until
    std::vector<bool> known;
};

} // namespace market
