// Each time that a share reaches its upper price limit today or breaks away from it again, and which sectors these shares come from.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "Exchange.h"

namespace market
{
bool isLimitUp (const v1::HisQuote& bar, const v1::ObjInfo& share);      // of a day, not adjusted
bool isLimitDown (const v1::HisQuote& bar, const v1::ObjInfo& share);
int  countLimitUpsBefore (const Exchange& exchange, const std::string& code, int64_t time);      // in a row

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
    // A share whose highest price of the day is its upper limit.
    struct Share
    {
        std::string code;
        double  limit = 0, previousClose = 0;
        int     daysInRow = 1;
        int64_t timeOfLatestTrade = 0;               // of those that were looked at; 0: none yet
        int64_t firstTimeAtLimit = 0;                // time of the first trade at the limit; 0: none yet, as the highest price lay between two
        bool    openedAtLimit = false, isAtLimit = false;            // by its first and its latest trade
        bool    isHeldAtLimit = false;               // has been there, and hasn't clearly fallen away since then
        void    setLatestTrade (const v1::Tick& trade);
    };

    void beginDay (int64_t midnight);
    void updateLatestDay();
    void addSharesAtLimit();
    std::vector<LimitEvent> findNewEvents();
    std::vector<const Share*> rankSharesOnceAtLimit() const;
    std::map<std::string, LimitSector> countSectors() const;

    const Exchange& exchange;
    std::vector<std::string> codes;                  // of all shares

    std::mutex mutex;
    std::optional<uint64_t> changeCountAtLatestUpdate;           // of the market, when its trades were looked at last; none: not on this day
    std::shared_ptr<const Day> latestDay = std::make_shared<Day>();
    std::vector<double> upperLimits;                 // of the prices, by `codes`
    std::map<std::string, Share> sharesOnceAtLimit;  // by code; those that broke away again, too
};

} // namespace market
