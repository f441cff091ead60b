// Turns the whole numbers of a snapshot into the records that the library hands out.
#pragma once

#include "BlockDays.h"
#include "Exchange.h"

namespace market
{
constexpr int afterHoursMinutesPerDay = 26;  // of trade after the close

// How far the exchange's clock has come.
struct Present
{
    int64_t  time = 0, midnight = 0;
    int      day = 0;
    Progress progress;
    int      afterHoursMinutes = 0;       // how many of them have begun

    bool isBeforeAuction() const { return time < midnight + clock_times::auctionStart; }   // a new day, whose auction hasn't begun
};

// A price, or the price limits of a day, in yuan; 0: there is none.
inline double inYuan (int price, const DayBar& bar) { return bar.units.priceToYuan (price); }
inline double lowerLimitInYuan (const DayBar& bar) { return bar.units.priceToYuan (bar.lowerLimit); }
inline double upperLimitInYuan (const DayBar& bar) { return bar.upperLimit == DayBar::noLimit ? 0 : bar.units.priceToYuan (bar.upperLimit); }

struct AfterHours { int64_t volume = 0; double amount = 0; };

// What a caller needs to know. Other figures may be left out, as they take time.
struct WantedFigures { unsigned figuresOfTrade = ShareDays::withEverything; bool orders = true, highestLowestAverage = true; };

class Quotes
{
public:
    Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b) : directory (d), model (m), shares (s), blocks (b) {}

    Snapshot snapshot (const v1::ObjInfo& info, const Present& present, bool wantsHighestLowestAverage = true) const;
    double value (const v1::ObjInfo& info, const Present& present, int fieldId) const;      // NaN: none
    std::vector<v1::Tick> ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const;
    std::vector<v1::stPriVol> priceVolumes (std::string_view code, const Present& present) const;
    AfterHours afterHours (const Share& share, const DayBar& bar, int minutes) const;

private:
    Snapshot findFigures (const v1::ObjInfo& info, const Present& present, const WantedFigures& wanted) const;
    void fillShare (const Share& share, const Present& present, const WantedFigures& wanted, Snapshot& result) const;
    void fillTrades (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::Dyna& quote) const;
    void fillBlock (int indexOrSector, const Present& present, const WantedFigures& wanted, Snapshot& result) const;
    void fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const;
    std::vector<v1::Tick> ticksOfBlock (const v1::ObjInfo& info, const Present& present, int64_t after) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const BlockDays& blocks;
};

} // namespace market
