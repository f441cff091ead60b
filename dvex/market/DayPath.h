// How a day runs from its open to its close: 241 minutes that add up to the day's bar, and the trades of each minute that add
// up to the minute. Everything follows from the bar and a key, for any bar.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <span>
#include <vector>

#include "DailyModel.h"

namespace market
{
constexpr int minutesPerDay = 241;       // 09:30 (the opening auction), 09:31 to 11:30, 13:01 to 15:00
constexpr int slotsPerMinute = 20;       // one trade at most every three seconds

int64_t endOfMinute (int64_t midnight, int minute);     // the stamp of a minute

// How far a day has come: all minutes before `minute` are over, and so are `slots` slots of that one.
struct Progress
{
    int minute = 0, slots = 0;
    auto operator<=> (const Progress&) const = default;
};
constexpr Progress wholeDay { minutesPerDay, 0 };
Progress progressAt (int64_t midnight, int64_t time);
double   usualPart (Progress progress);                  // of a day's volume that has usually been traded by then
int64_t  slotTime (int64_t midnight, int minute, int slot);              // slot 1 to 20

struct Minute
{
    int      last = 0, high = 0, low = 0;
    uint32_t lots = 0;
    int64_t  amount = 0;
};

// What was traded in one slot. Lots that changed hands at another price than the last one are named apart.
struct SlotTrade
{
    int      price = 0;
    uint32_t lots = 0;                   // 0: no trade
    uint32_t otherLots = 0, oddLots = 0; // oddLots is 0 or 1
    int      otherPrice = 0, oddPrice = 0;

    int64_t amount() const
    {
        return int64_t { price } * (int64_t { lots } - otherLots - oddLots) + int64_t { otherPrice } * otherLots
             + int64_t { oddPrice } * oddLots;
    }
    int highest() const { return std::max ({ price, otherLots > 0 ? otherPrice : price, oddLots > 0 ? oddPrice : price }); }
    int lowest() const { return std::min ({ price, otherLots > 0 ? otherPrice : price, oddLots > 0 ? oddPrice : price }); }
};
using SlotTrades = std::array<SlotTrade, slotsPerMinute>;
using SlotPrices = std::array<int, slotsPerMinute>;      // 0: no trade
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice);     // what they add up to

using IntradayShape = std::array<float, minutesPerDay>;  // what all securities of a day have in common

// Some minutes of a day, with their trades. Valid only as long as what it was made from.
class PathView
{
public:
    PathView() = default;
    PathView (const Minute* firstMinute, int first_, uint64_t key_, const std::map<int, SlotTrades>* changed_)
        : minutes (firstMinute), changed (changed_), key (key_), first (first_) {}

    const Minute& operator[] (int minute) const { return minutes[minute - first]; }
    int  openOf (int minute) const;                      // first price of a minute; needs the minute before
    uint32_t slotsWithTrade (int minute) const;          // bits
    void prices (int minute, SlotPrices& out) const;
    void trades (int minute, SlotTrades& out) const;

private:
    const SlotTrades* changedIn (int minute) const;      // null: nobody traded in this minute from outside

    const Minute* minutes = nullptr;
    const std::map<int, SlotTrades>* changed = nullptr;
    uint64_t key = 0;
    int first = 0;
};

class DayPath
{
public:
    enum class Kind { share, lively, index };            // lively: far to both sides within the first hour; index: amounts follow volumes

    DayPath() = default;
    DayPath (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind);

    // From the minutes in a file; the others of the day see no trade. `bar` becomes what they add up to.
    static DayPath given (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key);

    // A trade at some moment of the day: later prices start from it. `bar` follows.
    DayPath withTrade (Progress when, int price, int64_t lots, DayBar& bar) const;

    const Minute& operator[] (int minute) const { return minutes[static_cast<size_t> (minute)]; }
    PathView view() const { return { minutes.data(), 0, key, changedMinutes.empty() ? nullptr : &changedMinutes }; }
    int  openOf (int minute) const { return view().openOf (minute); }
    void trades (int minute, SlotTrades& out) const { view().trades (minute, out); }
    uint64_t keyOfTrades() const { return key; }

    // The last price of each minute alone, in a tenth of the time. A minute without trade may differ.
    static void findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, minutesPerDay>& prices);
    // Exactly, in half the time of a whole day.
    static int  findPrice (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, int minute);

private:
    using Levels = std::array<double, minutesPerDay>;
    static void draw (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, Levels& path, Levels* weights);      // null: not needed
    static void holdLimit (const DayBar& bar, uint64_t key, Levels& path, Levels* weights);
    static int  priceOf (const DayBar& bar, double level) { return std::clamp (static_cast<int> (std::floor (level + 0.5)), bar.low, bar.high); }
    void sumUp (DayBar& bar) const;
    void placeVolumes (const DayBar& bar, const std::array<double, minutesPerDay>& path,
                       std::array<double, minutesPerDay>& weights, bool isShare);
    void placePrices (const DayBar& bar, const std::array<double, minutesPerDay>& path);
    void placeAmounts (const DayBar& bar, bool isShare);
    void shiftLots (int64_t missing);

    std::array<Minute, minutesPerDay> minutes {};
    uint64_t key = 0;
    int64_t  unplaced = 0;                               // the part of a given bar's amount that doesn't fit its prices
    std::map<int, SlotTrades> changedMinutes;            // minutes in which somebody traded
};

// Splits the flows of a day over its minutes, one minute after the other.
class FlowCursor
{
public:
    explicit FlowCursor (const Flows& day = {}, int upperLimit = 0, int lowerLimit = 0);
    void  add (const Minute& minute, int firstPrice, uint64_t random);   // the next minute
    const Flows& soFar() const { return done; }
    const Flows& latest() const { return last; }                         // of the minute added last
    int64_t boughtLots() const { return bought; }
    int64_t latestBought() const { return lastBought; }

private:
    Flows rest {}, done {}, last {};
    int64_t restSum = 0, bought = 0, lastBought = 0;
    int up = 0, down = 0;                                // price limits; 0: none
};

} // namespace market
