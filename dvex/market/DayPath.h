// How a day runs from its open to its close: its minutes, and the trades of each minute. Everything follows from the day's bar and a seed.
#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <vector>

#include "DailyModel.h"

namespace market
{
constexpr int tradingMinutesPerDay = 241;         // 09:30 (the opening auction), 09:31 to 11:30, 13:01 to 15:00
constexpr int slotsPerMinute = 20;                // one trade at most every three seconds

int64_t endOfMinute (int64_t midnight, int minute);     // the stamp of a minute

// How far a day has come: all minutes before `minute` are over, and so are `threeSecondSlots` of the 20 slots of that one.
struct Progress
{
    int minute = 0, threeSecondSlots = 0;
    bool isMinuteRunning() const { return threeSecondSlots > 0; }
    auto operator<=> (const Progress&) const = default;
};
constexpr Progress wholeDay { tradingMinutesPerDay, 0 };
Progress progressAt (int64_t midnight, int64_t time);
double   usualPartOfVolume (Progress progress);          // of a day, that has usually been traded by then
int64_t  slotTime (int64_t midnight, int minute, int slot);              // slot 1 to 20

struct Minute
{
    int      last = 0, high = 0, low = 0;
    uint32_t lots = 0;
    int64_t  amount = 0;
};

// What was traded in one slot. Some of its lots may have changed hands at another price than the last one, and a single lot at a third price.
struct SlotTrade
{
    int      lastPrice = 0, otherPrice = 0, thirdPrice = 0;
    uint32_t lots = 0, lotsAtOtherPrice = 0, lotsAtThirdPrice = 0;       // lots: all of them; 0: no trade
    bool    hasTrade() const { return lots > 0; }
    int64_t lotsAtLastPrice() const { return int64_t { lots } - lotsAtOtherPrice - lotsAtThirdPrice; }
    auto amount() const { return lastPrice * lotsAtLastPrice() + int64_t (otherPrice) * lotsAtOtherPrice + int64_t (thirdPrice) * lotsAtThirdPrice; }
    int ifTraded (int price, uint32_t lotsAtPrice) const { return lotsAtPrice > 0 ? price : lastPrice; }
    int highest() const { return std::max ({ lastPrice, ifTraded (otherPrice, lotsAtOtherPrice), ifTraded (thirdPrice, lotsAtThirdPrice) }); }
    int lowest() const { return std::min ({ lastPrice, ifTraded (otherPrice, lotsAtOtherPrice), ifTraded (thirdPrice, lotsAtThirdPrice) }); }
};
using SlotTrades = std::array<SlotTrade, slotsPerMinute>;
using SlotPrices = std::array<int, slotsPerMinute>;      // 0: no trade
Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice);     // what they add up to

using IntradayShape = std::array<float, tradingMinutesPerDay>;   // what all securities of a day have in common
using MinuteValues = std::array<double, tradingMinutesPerDay>;

// Some minutes of a day, with their trades. Valid only as long as what it was made from.
struct PathView
{
    const Minute* minutes = nullptr;
    int firstMinute = 0;
    uint64_t seedOfTrades = 0;
    const std::map<int, SlotTrades>* minutesWithManualTrade = nullptr;
    const Minute& operator[] (int minute) const { return minutes[minute - firstMinute]; }
    int  firstPriceOf (int minute) const;                // needs the minute before
    int  countSlotsWithTrade (int minute) const;
    void fillPrices (int minute, SlotPrices& out) const;
    void fillTrades (int minute, SlotTrades& out) const;
    const SlotTrades* findStoredTrades (int minute) const;
};

class DayPath
{
public:
    enum class Kind { share, lively, index };            // lively: far to both sides within the first hour; index: amounts follow volumes

    DayPath() = default;
    DayPath (const DayBar& bar, uint64_t seedOfDay, const IntradayShape& market, Kind kind);
    static DayPath fromFileAndUpdateBar (const std::vector<FixedBar>& rowsOfDay, DayBar& bar, uint64_t seed);
    DayPath addTradeAndUpdateBar (Progress now, int price, int64_t lots, DayBar& bar) const;

    const Minute& operator[] (int minute) const { return minutes[static_cast<size_t> (minute)]; }
    PathView view() const { return { minutes.data(), 0, seed, minutesWithManualTrade.empty() ? nullptr : &minutesWithManualTrade }; }
    int  firstPriceOf (int minute) const { return view().firstPriceOf (minute); }
    void fillTrades (int minute, SlotTrades& out) const { view().fillTrades (minute, out); }

    static void makeUpPrices (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, std::array<int, tradingMinutesPerDay>& out);
    static int  makeUpPrice (const DayBar& bar, uint64_t seed, const IntradayShape& market, Kind kind, int minute);

private:
    void writeTotals (DayBar& bar) const;
    void changePricesAfter (int minuteOfTrade, int priceChange, int lowerLimit, int upperLimit);

    std::array<Minute, tradingMinutesPerDay> minutes {};
    uint64_t seed = 0;
    int64_t  amountLeftOver = 0;                         // what the day's lots can't have cost at its prices: a file may say so
    std::map<int, SlotTrades> minutesWithManualTrade;
};

SlotTrades tradesSoFar (const DayPath& day, int minute, Progress now);   // of a minute that has begun

// Splits the purchases and sales of a day over its minutes, one minute after the other.
class FlowsByMinute
{
public:
    explicit FlowsByMinute (const Flows& flowsOfDay = {}, int upperPriceLimit = 0, int lowerPriceLimit = 0)      // 0: none
        : moneyLeftByKind (flowsOfDay), upperLimit (upperPriceLimit), lowerLimit (lowerPriceLimit) {}
    void  addMinute (const Minute& minute, int firstPriceOfMinute, uint64_t random);     // the next one
    int   nextMinute() const { return minutes; }
    const Flows& soFar() const { return flowsSoFar; }
    const Flows& ofLatestMinute() const { return latestFlows; }
    int64_t lotsBoughtSoFar() const { return boughtLots; }
    int64_t lotsBoughtInLatestMinute() const { return latestBoughtLots; }

private:
    int64_t countBoughtLots (const Minute& latestMinute) const;
    Flows moneyLeftByKind {}, flowsSoFar {}, latestFlows {};
    int64_t boughtLots = 0, latestBoughtLots = 0;
    int upperLimit = 0, lowerLimit = 0, minutes = 0;
};

} // namespace market
