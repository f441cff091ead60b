// Who buys a share: trading seats, the main force, executives of the company, northbound investors.
#pragma once

#include <atomic>
#include <cmath>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "BlockDays.h"
#include "Calendar.h"

namespace market
{
enum class Buyer : int { executives = 0, brokers = 1, largeInvestors = 2 };

// What one kind of buyer has bought of a share.
struct Purchase
{
    std::string code;
    int64_t day = 0;                     // Beijing midnight, the latest one
    double  money = 0;                   // yuan
    double  moneyOfNewestDay = 0;        // the part of `money` from the newest day
    // Two conditions for each kind. Executives: one bought on days in a row; several bought on one day. Seats: one is successful
    // in the short term; in the medium term. Main force: it buys fast; it leads.
    bool meetsFirstSearchCondition = false, meetsSecondSearchCondition = false;
    bool isBestChoice = false;           // it meets a condition, and the main force bought more than it sold in five days
    bool meetsAnyCondition() const { return meetsFirstSearchCondition || meetsSecondSearchCondition; }
    // Adds a later purchase of the same share. The sum meets each condition that one of them meets.
    void operator+= (const Purchase& later)
    {
        day = later.day;
        money += later.money;
        meetsFirstSearchCondition |= later.meetsFirstSearchCondition;
        meetsSecondSearchCondition |= later.meetsSecondSearchCondition;
        isBestChoice |= later.isBestChoice;
    }
};

// A share on a day for which the exchange published the seats with the largest trades.
struct ShareWithSeats
{
    struct Seat { std::string name; double money = 0; };                 // yuan; negative: sold
    std::string code;
    int64_t day = 0;                                                     // Beijing midnight
    const char* reason = nullptr;
    double price = 0, change = 0, turnover = 0, amount = 0;              // change and turnover in percent
    double mainForceNet = 0;                                             // yuan
    std::vector<Seat> seats;                                             // five buyers, then five sellers, the largest first
};

constexpr const char* institutionSeat = "机构专用";                     // the name that all institutions trade under

// A share whose closes moved far away from the index within three days, so that the company has to tell what it knows of the reason.
struct Swing { std::string code; int64_t day = 0; int days = 0; double deviation = 0; };         // days: two or three; deviation: their sum, percent

struct ExecutiveTrade { std::string code; int64_t day = 0; std::string name, post; double shares = 0, price = 0; };   // shares negative: sold
inline bool isPurchase (const ExecutiveTrade& trade) { return trade.shares > 0; }

class Buyers
{
public:
    Buyers (const Directory& directory, const DailyModel& model, const ShareDays& shares, const BlockDays& blocks);

    std::vector<Purchase> latestPurchases (Buyer kind, int64_t time) const;              // their sums, by code
    std::vector<Purchase> purchases (Buyer kind, int64_t firstMidnight, int64_t lastMidnight, int64_t time) const;      // by code and day
    std::vector<std::string> northboundChoice (int64_t time) const;      // codes

    int64_t newestDayWithSeats (int64_t time) const;
    std::vector<ShareWithSeats> sharesWithSeats (int64_t day) const;     // the largest amount first
    std::vector<ShareWithSeats> daysWithSeats (const std::string& code, int64_t firstMidnight, int64_t lastMidnight) const;     // the oldest first
    std::vector<Swing> swings (int64_t firstMidnight, int64_t lastMidnight, const std::string& code = {}) const;        // of days that are over
    double indexChangeOf (const std::string& code, int64_t day) const { return indexChange (*directory.findShare (code), tradingDayNumber (day)); }
    std::vector<ExecutiveTrade> executiveTrades (int64_t firstMidnight, int64_t now) const;                             // newest first
    std::vector<ExecutiveTrade> executiveTradesOf (const std::string& code, int64_t firstMidnight, int64_t now) const;  // the same of one share

    int    flagsOf (const Share& share, const DayBar& bar, int64_t time) const;
    double northboundPart (const Share& share, int day) const;          // of its circulating shares, at the end of that day

private:
    struct MainForceTrade { double bought = 0, netPurchase = 0, amountOfAll = 0; };      // in yuan; amountOfAll: of everybody's trade
    MainForceTrade mainForceTrade (const Share& share, const DayBar& bar, int64_t time) const;
    bool   haveNorthboundInvestorsBought (const Share& share, int earlierDay, int day) const;
    // Whether northbound investors (who buy through Hong Kong) bought a share on a day. This is published on the next day.
    bool   isNorthboundPurchaseKnown (const Share& share, const DayBar& bar, int64_t time) const
    { return bar.traded && bar.day > 0 && bar.day < tradingDayNumber (time) && haveNorthboundInvestorsBought (share, bar.day - 1, bar.day); }
    bool   isIndexChangeCached (int day) const { return ! std::isnan (indexChanges[static_cast<size_t> (day)].shanghai); }
    void   cacheIndexChanges (int first, int last) const;
    double indexChange (const Share& share, int day) const;
    double deviationFromIndex (const Share& share, const DayBar& bar) const;
    const char* reasonToPublishTraders (const Share& share, const DayBar& bar) const;
    void   addSwings (const Share& share, int first, int last, std::vector<Swing>& list) const;
    std::vector<Swing> findSwings (const std::string& code, int first, int last) const;
    void   addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& list) const;
    void   addExecutiveTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& list) const;
    int64_t newestDayWithPurchases (Buyer kind, int64_t time) const;
    bool   isBestChoice (const Purchase& purchase, const Share& share, int day, const std::vector<DayBar>& bars, int64_t time) const;
    void   addPurchases (Buyer kind, const Share& share, int first, int last, int64_t time, std::vector<Purchase>& list) const;
    std::optional<Purchase> purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const;
    bool   areSeatsPublished (const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const;
    bool   hasMainForceBought (const Share& share, std::span<const DayBar> days, int64_t time) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const BlockDays& blocks;
    mutable std::mutex indexMutex;
    // NaN until they are computed. All threads read them, so without the lock; `shanghai` is set last.
    struct IndexChanges { std::atomic<double> shenzhen { std::nan ("") }, shanghai { std::nan ("") }; };
    mutable std::vector<IndexChanges> indexChanges;      // by day
};
} // namespace market
