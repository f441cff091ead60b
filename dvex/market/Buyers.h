// Who buys a share: trading seats, the main force, executives of the company, northbound investors. All lists, pages and marks
// on the chart that tell of them ask here.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "BlockDays.h"

namespace market
{
enum class Buyer : int { executives = 0, seats = 1, mainForce = 2 };

// What one kind of buyer has bought of a share.
struct Purchase
{
    std::string code;
    int64_t day = 0;                     // Beijing midnight, the latest one
    double  money = 0;                   // yuan
    double  newest = 0;                  // the part of `money` from the pool's newest day
    // Two conditions for each kind. Executives: one bought on days in a row; several bought on one day. Seats: one is successful
    // in the short term; in the medium term. Main force: it buys fast; it leads.
    bool meetsFirst = false, meetsSecond = false;
    bool isBestChoice = false;           // it meets a condition, and the main force bought more than it sold in five days
    bool meetsAny() const { return meetsFirst || meetsSecond; }
    void operator+= (const Purchase& later)              // of the same share
    {
        day = later.day;
        money += later.money;
        newest = later.newest;
        meetsFirst |= later.meetsFirst;
        meetsSecond |= later.meetsSecond;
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

class Buyers
{
public:
    Buyers (const Directory& directory, const DailyModel& model, const ShareDays& shares, const BlockDays& blocks);

    // The pool of one kind at some time, by code. Executives: the last 20 days; main force: the latest one; seats: the newest
    // published day, and 20 days for seats that are successful in the medium term.
    std::vector<Purchase> pool (Buyer kind, int64_t time) const;
    // Every purchase on the days from `first` to `last`, by code and day.
    std::vector<Purchase> purchases (Buyer kind, int64_t first, int64_t last, int64_t time) const;
    // Shares of which northbound investors hold 0.3 points more than five days before.
    std::vector<std::string> northboundChoice (int64_t time) const;

    // The day whose seats were published last, and its shares, largest amount first.
    int64_t newestDayWithSeats (int64_t time) const;
    std::vector<ShareWithSeats> sharesWithSeats (int64_t day) const;
    std::vector<ShareWithSeats> sharesWithSeats (const std::string& code, int64_t first, int64_t last) const;  // one share on some days, oldest first
    // Of days that are over; no code: of all shares.
    std::vector<Swing> swings (int64_t first, int64_t last, const std::string& code = {}) const;
    double indexChangeOf (const std::string& code, int64_t day) const;   // of the index that the share is measured against
    std::vector<ExecutiveTrade> executiveTrades (int64_t first, int64_t time) const;   // from that day up to now, newest first
    std::vector<ExecutiveTrade> executiveTradesOf (const std::string& code, int64_t first, int64_t time) const;         // the same of one share

    // Of one share on one day: 32 northbound, 64 seats, 128 main force, 256 executives. What isn't published at `time` isn't there.
    int    flagsOf (const Share& share, const DayBar& bar, int64_t time) const;
    double northboundPart (const Share& share, int day) const;          // of its circulating shares, at the end of that day

private:
    struct Money { double net = 0, bought = 0, amount = 0; };            // amount: of all trade
    Money mainForceOf (const Share& share, const DayBar& bar, int64_t time) const;
    void   learnIndices (int first, int last) const;
    double indexChange (const Share& share, int day) const;
    double turnoverIfLarge (const Share& share, const DayBar& bar) const;
    double deviationIfLarge (const Share& share, const DayBar& bar) const;
    const char* reasonOf (const Share& share, const DayBar& bar) const;
    void addSwings (const Share& share, int first, int last, std::vector<Swing>& found) const;
    void addDaysWithSeats (const Share& share, int first, int last, std::vector<ShareWithSeats>& found) const;
    std::vector<ShareWithSeats::Seat> seatsOf (const Share& share, const DayBar& bar, const Flows& flows) const;
    std::vector<ExecutiveTrade> tradesOf (const Share& share, const DayBar& bar) const;
    void   addTrades (const Share& share, int first, int last, std::vector<ExecutiveTrade>& found) const;      // ascending
    // What one kind of buyer took of a share on a day, as far as it is known at `time`.
    std::optional<Purchase> purchaseOf (Buyer kind, const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfMainForce (const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfSeats (const Share& share, const DayBar& bar, int64_t time) const;
    std::optional<Purchase> purchaseOfExecutives (const Share& share, const DayBar& bar, int64_t time) const;
    bool   hasMainForceBought (const Share& share, std::span<const DayBar> bars, int64_t time) const;
    template <typename Found, typename Search> std::vector<Found> search (const Search& searchShare) const;
    template <typename Found, typename Search> std::vector<Found> searchOne (const std::string& code, const Search& searchShare) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const BlockDays& blocks;
    mutable std::mutex indexMutex;
    // By day: Shenzhen, Shanghai; NaN until it is learned. All threads read them, so without the lock.
    mutable std::vector<std::array<std::atomic<double>, 2>> indexChanges;
};
} // namespace market
