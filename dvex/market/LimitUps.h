// The day's limit-ups: each time that a share reaches its upper price limit or breaks away from it again, and which sectors
// these shares come from.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "Exchange.h"

namespace market
{
bool isLimitUp (const v1::HisQuote& bar, const v1::ObjInfo& share);      // of a day, not adjusted
bool isLimitDown (const v1::HisQuote& bar, const v1::ObjInfo& share);
int  limitUpsBefore (const Exchange& exchange, const std::string& code, int64_t time);

struct LimitEvent
{
    std::string code;
    int64_t time = 0;
    bool    atLimit = true;               // false: it broke away
    int     daysInRow = 1;                // today included
    double  changePercent = 0;            // by this trade
};

struct LimitSector
{
    std::string code, leader;             // leader: longest in a row at its limit, among equals the first today
    int  stillAtLimit = 0, brokenAway = 0;           // shares that have reached it today
    int  reachedAfterOpening = 0;         // of those still there, the ones that didn't open at their limit
    bool operator== (const LimitSector&) const = default;
};

class LimitUps
{
public:
    explicit LimitUps (const Exchange& exchange);

    struct Day { int64_t midnight = 0; std::vector<LimitEvent> events; std::map<std::string, LimitSector> sectors; };
    std::shared_ptr<const Day> today();   // until a new day begins, later calls only add events at the end

private:
    struct Share                          // a share whose high of the day is its limit
    {
        std::string code;
        double  limit = 0, previousClose = 0;
        int     daysInRow = 1;
        int64_t seenUntil = 0, reachedAt = 0;        // reachedAt: its first tick at the limit; 0: none yet, the high lay between two ticks
        bool    atLimit = false, openedAtLimit = false;      // by its last tick; by its first
        bool    isReportedAtLimit = false;           // by its last event
    };

    void beginDay (int64_t midnight);
    void followTrades();
    void findNew (const std::vector<double>& highs);
    bool follow (Share& share, std::vector<LimitEvent>& events) const;           // true: there was a change
    std::map<std::string, LimitSector> countSectors() const;
    using SharesOfSectors = std::map<std::string, std::vector<const Share*>>;
    SharesOfSectors findSharesOfSectors() const;
    static const Share& findLeader (const std::vector<const Share*>& members);

    const Exchange& exchange;
    std::vector<std::string> codes;

    std::mutex mutex;
    std::optional<uint64_t> seenProgress;            // of trading, when the shares were looked at last; none: not on this day
    std::shared_ptr<const Day> latest = std::make_shared<Day>();
    std::vector<double> limits;
    std::map<std::string, Share> shares;
};

} // namespace market
