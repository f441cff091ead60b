// The simulated exchange: everything about securities, blocks and trading as a function of the seed and the clock.
// Nothing is computed before it is asked for. All members may be called on any thread at once.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <dvex/records.h>

#include "Calendar.h"   // Beijing time without the process's time zone
#include "RecordNumbers.h"

namespace market
{
struct Settings
{
    uint64_t    seed = 1;
    int64_t     start = 0;              // exchange time at program start, seconds; 0: 10:30 of the latest trading day
    double      speed = 1;
    std::string folder = "market";      // fixed histories in bars/
    std::function<void (const std::string& line)> log = [] (const std::string&) {};
};

// The codes of securities, or of quotes, trades and whatever else has one.
std::vector<std::string> codesOf (auto&& list)
{
    std::vector<std::string> codes;
    for (const auto& each : list)
        codes.push_back (each.code);
    return codes;
}

// What quotes, flows and order book say about one moment of one security, index or sector block.
struct Snapshot
{
    v1::Dyna      quote;
    v1::FundFlow  flows;
    v1::FiveOrder orders;
    bool          isBeforeAuction = false;
};

// A share at the end of a minute: what thousands can be asked for at once. price 0: it hadn't been traded that day.
struct SharePrices { double price = 0, open = 0, previousClose = 0, limitUp = 0, limitDown = 0; };

struct MinuteDay { v1::MinHead head; std::vector<v1::HisQuote> minutes; };

struct AnnualReport { int year = 0; double income = 0, profit = 0, equity = 0; };            // yuan
struct Dividend                                                                              // cash a share; new shares for ten old ones
{
    int64_t day = 0;
    double  cash = 0;
    int     newSharesPerTen = 0;
    bool    pays() const { return cash > 0 || newSharesPerTen > 0; }                         // at low prices, less than a step is nothing
};

// What happens to companies on certain days. Ex-rights days are known two weeks before, and a year's reports from its beginning.
struct CompanyEvent
{
    enum class Kind { exRights, listing, suspension, resumption, report };
    Kind kind {};
    std::string code;
    int64_t day = 0;                      // Beijing midnight; reports also appear on days without trade
    Dividend dividend {};                 // of an ex-rights day
    int year = 0, quarter = 0;            // of a report
    int daysSuspended = 0;                // trading days without trade: before a resumption; after a suspension, as the company expects
};

enum class Adjustment { none, forward, backward };
constexpr int dayPeriod = 5;                                                                 // for Exchange::bars; LabelExK lists the others

class ShareFigures;
class PeriodFlows;
class Signals;
class Buyers;

class Exchange
{
public:
    explicit Exchange (const Settings& settings);
    ~Exchange();

    // --- clock and calendar (Beijing time computed here, whatever the process's time zone)
    int64_t now() const;
    void    moveClock (int64_t time, std::optional<double> speed = {});   // forward only
    void    moveClockToNextDay();                                         // just before the first auction of the next trading day
    std::vector<int64_t> tradingDays() const;                             // Beijing midnight, ascending, from ten years ago to the end of this year
    bool    isTrading (int64_t time) const;                               // auctions included
    int64_t currentDay() const;                                           // Beijing midnight of the day that quotes speak of
    int64_t currentDay (const std::string& code) const;                   // of one security: an earlier one after the last day of its file in bars/

    // --- securities and blocks. The references live as long as the exchange.
    const std::vector<v1::ObjInfo>& securities() const;                   // shares, indices and sector blocks
    const v1::ObjInfo* find (std::string_view code) const;                // case does not matter; null: unknown
    bool showsRareEvent (const std::string& code) const;                  // its last days depend on the day of the start: no sum counts them
    bool hasResearch (const std::string& code) const;                     // houses write about it: more than one company in three
    bool isReal (const std::string& code) const;                          // a company of that name exists: nothing that could harm it may be made up
    std::string_view   initialsOf (const std::string& code) const;        // "PFYX"
    const v1::stBlock* findBlock (std::string_view idOrCode) const;
    std::vector<const v1::stBlock*> sectorsOfType (v1::eBlockType type) const;
    std::vector<const v1::stBlock*> sectorsOf (const std::string& code) const;     // industry, region, themes
    const v1::stBlock* sectorOf (const std::string& code, int kind) const;         // the first of a kind; null: none
    const v1::stBlock* industryOf (const std::string& code) const { return sectorOf (code, blockKinds::industry); }
    const std::vector<std::string>& codesOfSameKind (const std::string& code) const;     // neighbours come from there

    // --- today
    Snapshot snapshot (const std::string& code) const;
    std::vector<double> fieldValues (std::span<const std::string> codes, int fieldId) const; // NaN: none. 5,000 of them every 3 seconds are fine
    uint64_t changeCount (const std::string& code) const;                 // equal numbers mean an equal snapshot
    std::vector<v1::Tick>     ticks (const std::string& code, int64_t after = 0) const;     // today's, later than `after`, up to now
    std::vector<v1::stPriVol> priceVolumes (const std::string& code) const;

    // --- history. Bars up to now, ascending; the last one is still growing.
    std::vector<v1::HisQuote> bars (const std::string& code, int period, size_t count, int64_t before, Adjustment adjustment,
        bool* hasEarlier = nullptr, size_t barsWithHighAndLow = 5000) const;
    // Day bars, those of indices and sectors without their highest and lowest points: what most need, and much sooner.
    std::vector<v1::HisQuote> dayBars (const std::string& code, size_t count, int64_t before, Adjustment adjustment = Adjustment::none) const;
    MinuteDay minutes (const std::string& code, int64_t day) const;       // day: Beijing midnight; 0 is today. STAR shares have 26 after the close
    std::vector<double> amounts (const std::string& code, int64_t day) const;                // of each of these minutes: sooner than all about them
    std::vector<int64_t> minuteDays (const std::string& code) const;      // newest first
    std::vector<v1::Dyna> quotesOn (std::span<const std::string> codes, int64_t day) const;              // day: Beijing midnight
    // During a day; without the highest, lowest and average points of indices and sectors, which take long to find.
    std::vector<v1::Dyna> quotesAt (std::span<const std::string> codes, int64_t time) const;
    std::vector<SharePrices> pricesAt (std::span<const std::string> codes, int64_t time) const;
    std::vector<double>   amountsUntil (std::span<const std::string> codes, int64_t time) const;         // traded on that day, in yuan
    std::shared_ptr<v1::Financial> financial (const std::string& code) const;   // null: nothing published
    std::vector<AnnualReport> annualReports (const std::string& code, int count) const;     // published ones, newest first
    std::vector<Dividend>     dividends (const std::string& code, size_t count) const;      // newest first
    double latestDividend (const std::string& code, int64_t time) const;  // 0: none for over a year
    std::vector<CompanyEvent> events (int64_t firstMidnight, int64_t lastMidnight, std::string_view code = {}) const;  // by kind and share; {}: all
    double  circulatingSharesOn (const std::string& code, int64_t time) const;
    bool    wasListed (const std::string& code, int64_t time) const;
    const Signals& signals() const;                                       // Signals.h
    const Buyers&  buyers() const;                                        // Buyers.h
    const ShareFigures& figures() const;                                  // valuation, holdings, forecasts: ShareFigures.h
    const PeriodFlows& periodFlows() const;                               // main-force amounts over some days: PeriodFlows.h

    // --- what dvexctl does
    bool trade (const std::string& code, double price, int64_t volume);   // false: unknown code, closed, or outside the limits

private:
    struct Inside;
    std::unique_ptr<Inside> inside;
};

} // namespace market
