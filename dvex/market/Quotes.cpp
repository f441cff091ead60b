#include "Quotes.h"

#include <algorithm>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
enum Subject : uint64_t { afterHoursTrade = 0xa5, ordersAtPrice = 0x0b, orderChanges = 0x0c, latestBuyers = 0x0d };

// Fills in what follows from other figures of a quote: changes and turnover, in percent, and how many shares a trade has on average.
void fillDerivedFigures (v1::Dyna& q)
{
    if (q.previousClose > 0 && q.last > 0)
    {
        q.change = q.last - q.previousClose;
        q.changePercent = 100 * q.change / q.previousClose;
        q.amplitude = 100 * (q.high - q.low) / q.previousClose;
    }
    if (q.circulatingShares > 0)
        q.turnover = 100 * static_cast<double> (q.volume) / q.circulatingShares;
    if (q.tradeCount > 0)
        q.sharesPerTrade = q.volume / q.tradeCount;
}

double ratio (double value, double figure) { return figure != 0 ? value / figure : dvex::unknown; }      // figure 0: nothing published
double growth (double now, double before) { return before > 0 && now > 0 ? now / before - 1 : 0; }

// Fills in how far the price has moved within some minutes and days. `today` is the snapshot of a share, an index or a sector.
template <typename PresentDay> void fillMoves (const PresentDay& today, double close3Days, double close5Days, v1::Dyna& q)
{
    q.speed = growth (today.last, today.threeMinutesAgo);
    q.change1Minute = growth (today.last, today.minuteAgo);
    q.change5Minutes = growth (today.last, today.fiveMinutesAgo);
    q.change3Days = growth (today.last, close3Days);
    q.change5Days = growth (today.last, close5Days);
}

// How many minutes of trade there have been today, the opening auction left out. A day from a file is over, whatever the time.
int minutesOfTrade (bool isFromFile, Progress progress)
{
    return std::clamp (isFromFile ? tradingMinutesPerDay : progress.minute, 1, tradingMinutesPerDay - 1);
}

// Fills in the net flows of several days: today's, which `record` already has, and those of the days before.
template <typename Days> void fillLongerFlows (const Days& daysBefore, v1::FundFlow& record)
{
    record.mainForceNet3Days = record.mainForceNet + daysBefore.net2Days;
    record.mainForceNet5Days = record.mainForceNet + daysBefore.net4Days;
    record.mainForceNet10Days = record.mainForceNet + daysBefore.net9Days;
}

// Fills in the money that has flowed in and out today, by the size of orders. Super-large and large orders come from the main force.
void fillFlows (const Flows& today, Snapshot& result)
{
    auto& record = result.flows;
    const auto& [superLargeIn, superLargeOut, largeIn, largeOut, mediumIn, mediumOut, smallIn, smallOut] = today;
    record.superLarge = { superLargeIn, superLargeOut };
    record.large = { largeIn, largeOut };
    record.medium = { mediumIn, mediumOut };
    record.small = { smallIn, smallOut };
    record.mainForceIn = superLargeIn + largeIn;
    record.mainForceOut = superLargeOut + largeOut;
    record.mainForceNet = record.mainForceIn - record.mainForceOut;
    result.quote.mainForceNet = static_cast<double> (record.mainForceNet);
}

bool isOneOf (std::initializer_list<int> fields, int field) { return std::ranges::find (fields, field) != fields.end(); }

// What a field needs or has, by its number. Indices and sectors have no highest and lowest price unless these are asked for.
namespace id = fieldIds;
bool isOfLongerFlows (int field) { return isOneOf ({ id::mainForceNet3Days, id::mainForceNet5Days, id::mainForceNet10Days }, field); }
bool needsFlows (int field)
{
    return isOfLongerFlows (field) || isOneOf ({ id::soldVolume, id::boughtVolume, id::mainForceNet, id::sameMainForceNet }, field);
}
bool needsOrders (int field) { return field == id::orderRatio; }
bool needsRange (int field) { return isOneOf ({ id::highest, id::lowest, id::amplitude, id::averagePrice }, field); }
bool isKnownWithoutTrade (int field)
{
    return isOfLongerFlows (field)
        || isOneOf ({ id::previousClose, id::limitUp, id::limitDown, id::pe, id::pb, id::circulatingValue, id::totalValue }, field);
}

// The value that a list shows in one of its columns.
double valueOf (const Snapshot& snapshot, int fieldId)
{
    using namespace fieldIds;
    const auto& [q, flows, orders, timeToClear] = snapshot;
    switch (fieldId)
    {
        case price: case samePrice: return q.last;
        case previousClose:    return q.previousClose;
        case opening:          return q.open;
        case highest:          return q.high;
        case lowest:           return q.low;
        case volume:           return static_cast<double> (q.volume);
        case amount:           return q.amount;
        case lastVolume:       return static_cast<double> (q.lastVolume);
        case soldVolume:       return q.inner;
        case boughtVolume:     return q.outer;
        case changeInYuan:     return q.change;
        case change:           return q.changePercent;
        case speed:            return q.speed;
        case amplitude:        return q.amplitude;
        case averagePrice:     return q.averagePrice;
        case orderRatio:       return orders.orderRatio;
        case volumeRatio:      return q.volumeRatio;
        case rising:           return q.rising;
        case falling:          return q.falling;
        case limitUp:          return q.limitUp;
        case limitDown:        return q.limitDown;
        case change3Days:      return q.change3Days;
        case change5Days:      return q.change5Days;
        case change1Minute:    return q.change1Minute;
        case change5Minutes:   return q.change5Minutes;
        case turnover:         return q.turnover;
        case pe:               return q.pe;
        case pb:               return q.pb;
        case circulatingValue: return q.circulatingValue;
        case totalValue:       return q.totalValue;
        case mainForceNet: case sameMainForceNet: return static_cast<double> (flows.mainForceNet);
        case mainForceNet3Days:  return static_cast<double> (flows.mainForceNet3Days);
        case mainForceNet5Days:  return static_cast<double> (flows.mainForceNet5Days);
        case mainForceNet10Days: return static_cast<double> (flows.mainForceNet10Days);
        default:               return 0;
    }
}

// How many of the numbers that a day counts make a lot of 100 shares: bars of a file count single shares.
int unitsPerLot (const DayBar& bar) { return 100 / bar.scale.sharesPerLot; }

// In how many trades the first `lots` of a day were made: at least one in each slot with trade. On busy days, single trades are larger.
int64_t tradeCountOf (const DayBar& bar, int64_t lots, int64_t slotsWithTrade)
{
    const auto lotsOfDay = bar.lots / unitsPerLot (bar), lotsPerTrade = 4 + lotsOfDay / 30000;
    return slotsWithTrade + (lots - slotsWithTrade) / unitsPerLot (bar) / lotsPerTrade;
}

struct BoughtAndSold { int64_t bought = 0, sold = 0; };  // lots
using VolumesByPrice = std::map<int, BoughtAndSold>;

// Adds what was traded in three seconds to the volumes of its prices, up to three. `bought` lots are purchases: first those at the last price.
void addTrade (const SlotTrade& trade, int64_t bought, VolumesByPrice& volumes)
{
    auto boughtLeft = bought;
    const auto addLots = [&] (int price, int64_t lots)
    {
        if (lots == 0)
            return;
        const auto boughtHere = std::min (boughtLeft, lots);
        boughtLeft -= boughtHere;
        auto& volume = volumes[price];
        volume.bought += boughtHere;
        volume.sold += lots - boughtHere;
    };
    addLots (trade.price, trade.lotsAtLastPrice());
    addLots (trade.otherPrice, trade.lotsAtOtherPrice);
    addLots (trade.thirdPrice, trade.lotsAtThirdPrice);
}

// Adds trades of a minute to the volumes of their prices. `bought` lots of the whole minute are purchases, spread evenly over its trades.
void addTrades (std::span<const SlotTrade> trades, const Minute& minute, int64_t bought, VolumesByPrice& volumes)
{
    int64_t lotsSoFar = 0, boughtBefore = 0;
    for (const auto& trade : trades)
    {
        lotsSoFar += trade.lots;
        const auto boughtSoFar = bought * lotsSoFar / minute.lots;
        addTrade (trade, boughtSoFar - boughtBefore, volumes);
        boughtBefore = boughtSoFar;
    }
}

// The nearest price above or below another one that can be ordered. Dear shares skip some prices, but never a limit or the price of the next trade.
int nextLevel (int price, int direction, const DayBar& bar, int priceOfNextTrade)
{
    int nearest = levelBeside (price, direction);
    for (const int neverSkipped : { bar.upperLimit, bar.lowerLimit, priceOfNextTrade })
        if (std::min (price, nearest) < neverSkipped && neverSkipped < std::max (price, nearest))
            nearest = neverSkipped;
    return nearest;
}

// Whether the latest trade was made by a buyer, who accepted what a seller asked. Buyers raise the price; if it hasn't moved, chance decides.
bool didBuyerComeLast (const ShareSnapshot& today, uint64_t seed, int minute)
{
    if (today.last != today.minuteAgo)
        return today.last > today.minuteAgo;
    return (randomBits (seed, latestBuyers, static_cast<uint64_t> (minute)) & 1) != 0;
}
} // namespace

Quotes::Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b)
{
}

// Makes up what was traded of a share in the first `minutes` after the close, at its closing price. Only the STAR board has such trade, on most days.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto random = randomBits (model.seedOf (share), afterHoursTrade, static_cast<uint64_t> (bar.day));
    const bool isTraded = share.board == Board::star && bar.traded && random % 10 < 8;
    if (! isTraded || minutes <= 0)
        return {};
    const double partOfDay = 0.0004 + 0.003 * randomFraction (randomBits (random));
    const auto usualLots = static_cast<int64_t> (static_cast<double> (bar.lots) * partOfDay);
    const auto lotsInAll = std::max<int64_t> (afterHoursMinutes, usualLots);                     // at least one in each minute
    const double minutesBehind = 0.8 * randomFraction (random, static_cast<uint64_t> (minutes));         // trade isn't quite steady
    const double partSoFar = minutes >= afterHoursMinutes ? 1 : (minutes - minutesBehind) / afterHoursMinutes;
    const auto lots = static_cast<int64_t> (static_cast<double> (lotsInAll) * partSoFar);
    return { bar.scale.shares (lots), bar.scale.yuan (lots * bar.close) };
}

// Makes up how many shares are ordered at a price, compared with the usual number. In 60 slots of three seconds, it moves from one random number to
// the next. It changes only once in some slots, and each time a little more or less at random.
double Quotes::ordersAt (const Share& share, const Present& present, int price) const
{
    constexpr int slotsToNextNumber = 60;
    const auto key = randomBits (model.seedOf (share), ordersAtPrice, static_cast<uint64_t> (price));
    const int shiftOfPrice = static_cast<int> (key >> 20 & 0xff) % slotsToNextNumber;
    const int slotsPerChange = 2 + static_cast<int> (key >> 40 & 0xff) % 9;
    const int minutes = present.day * tradingMinutesPerDay + present.progress.minute;
    const int slot = minutes * slotsPerMinute + present.progress.slots + shiftOfPrice;
    const int latestChange = slot - slot % slotsPerChange;   // in this slot
    const auto randomNumber = [&] (int number)
    {
        const double luck = randomFraction (key, static_cast<uint64_t> (number));
        return 0.25 + 2.2 * luck * luck;
    };
    const int number = latestChange / slotsToNextNumber;
    const double wayToNext = static_cast<double> (latestChange % slotsToNextNumber) / slotsToNextNumber;
    const double ordered = randomNumber (number) * (1 - wayToNext) + randomNumber (number + 1) * wayToNext;
    return ordered * (0.94 + 0.12 * randomFraction (key, orderChanges, static_cast<uint64_t> (latestChange)));
}

// Fills in the five best prices at which somebody wants to buy, and the five best at which somebody wants to sell, with the shares ordered there.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const
{
    constexpr int up = 1, down = -1;
    const auto& bar = facts.bar;
    const auto next = [&] (int price, int direction) { return nextLevel (price, direction, bar, today.nextPrice); };
    const double usualUnits = std::max (3.0 * unitsPerLot (bar), facts.lotsPerMinute / 4);   // lots, but single shares if the bar is from a file
    // Fills one side of the orders, from the best price on. Returns how many shares are ordered there. A queue waits at the best price only.
    const auto fillSide = [&] (int best, int direction, bool hasQueue, double (&prices)[5], int64_t (&volumes)[5])
    {
        double sum = 0;
        int price = best;
        for (int i = 0; i < 5 && price > 0 && price >= bar.lowerLimit && price <= bar.upperLimit; ++i)
        {
            const double units = usualUnits * (hasQueue && i == 0 ? 60 : 1) * ordersAt (share, present, price);
            prices[i] = bar.scale.price (price);
            volumes[i] = bar.scale.shares (std::max<int64_t> (unitsPerLot (bar), static_cast<int64_t> (units)));
            sum += static_cast<double> (volumes[i]);
            price = next (price, direction);
        }
        return sum;
    };
    // At the upper limit, buyers wait in a queue, and nobody wants to sell. At the lower limit, sellers wait, and nobody wants to buy. Between them,
    // sellers still ask for the latest price if a buyer has just paid it. Otherwise, buyers still offer it.
    const bool isAtUpperLimit = today.last >= bar.upperLimit, isAtLowerLimit = today.last <= bar.lowerLimit;
    const bool hasBuyerPaid = didBuyerComeLast (today, model.seedOf (share), present.progress.minute);
    const int bestBid = isAtUpperLimit || ! hasBuyerPaid ? today.last : next (today.last, down);
    const int bestAsk = isAtLowerLimit || hasBuyerPaid ? today.last : next (today.last, up);
    const double bids = isAtLowerLimit ? 0 : fillSide (bestBid, down, isAtUpperLimit, orders.bid, orders.bidVolume);
    const double asks = isAtUpperLimit ? 0 : fillSide (bestAsk, up, isAtLowerLimit, orders.ask, orders.askVolume);
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;
}

// Fills in what has been traded of a share today, and how its price has moved.
void Quotes::fillTrades (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::Dyna& q) const
{
    const auto& scale = facts.bar.scale;
    q.last = scale.price (today.last);
    q.open = scale.price (today.open);
    q.high = scale.price (today.high);
    q.low = scale.price (today.low);
    q.volume = scale.shares (today.lots);
    q.amount = scale.yuan (today.amount);
    const double averageInSteps = static_cast<double> (today.amount) / static_cast<double> (today.lots); // of the price
    q.averagePrice = averageInSteps / scale.stepsPerYuan;
    q.tradeCount = tradeCountOf (facts.bar, today.lots, today.slotsWithTrade);
    q.lastVolume = scale.shares (today.lastLots);
    q.time = today.lastTime;
    fillDerivedFigures (q);
    fillMoves (today, facts.close3Days, facts.close5Days, q);
    const double lotsPerMinute = static_cast<double> (today.lots) / minutesOfTrade (facts.isFromFile, present.progress);
    q.volumeRatio = facts.lotsPerMinute > 0 ? lotsPerMinute / facts.lotsPerMinute : 0;
    const auto after = afterHours (share, facts.bar, present.afterHoursMinutes);
    q.afterHoursVolume = after.volume;
    q.afterHoursAmount = after.amount;
}

// Fills in what is known of a share. Money flows, if they are among the `parts`, and orders are only found for callers that need them.
void Quotes::fillShare (const Share& share, const Present& present, unsigned parts, bool withOrders, Snapshot& result) const
{
    auto& quote = result.quote;
    DayFacts facts;
    const auto today = shares.snapshot (share, present.day, present.progress, parts, &facts);
    const auto& bar = facts.bar;
    quote.previousClose = bar.scale.price (bar.previousClose);
    result.orders.previousClose = quote.previousClose;
    quote.limitUp = upperLimitOf (bar);
    quote.limitDown = lowerLimitOf (bar);
    quote.circulatingShares = facts.circulatingShares;
    quote.totalShares = facts.totalShares;
    const double latestPrice = today.opened ? bar.scale.price (today.last) : quote.previousClose;
    quote.circulatingValue = latestPrice * quote.circulatingShares;
    quote.totalValue = latestPrice * quote.totalShares;
    quote.pe = ratio (quote.totalValue, facts.profit);
    quote.pb = ratio (quote.totalValue, facts.equity);
    if (today.opened)
        fillTrades (share, facts, today, present, quote);
    const bool withFlows = (parts & ShareDays::flows) != 0;
    if (today.opened && withFlows)
    {
        quote.outer = static_cast<double> (bar.scale.shares (today.bought));
        quote.inner = static_cast<double> (quote.volume) - quote.outer;
        if (! share.isBShare())                          // B shares have no figures of money flows
            fillFlows (inWholeYuan (today.flows, bar.scale, today.amount), result);
    }
    fillLongerFlows (facts, result.flows);
    if (today.opened && withOrders)
    {
        fillOrders (share, facts, today, present, result.orders);
        quote.orderRatio = result.orders.orderRatio;
    }
}

// Fills in what is known of an index or a sector. Highest, lowest and average points (`withRange`) and money flows (one of `parts`) take longer.
void Quotes::fillBlock (int block, const Present& present, unsigned parts, bool withRange, Snapshot& result) const
{
    const auto snapshot = blocks.snapshot (block, present.day, present.progress, parts, withRange);
    const auto& today = *snapshot;
    const auto points = [] (double hundredths) { return hundredths / 100.0; };
    auto& quote = result.quote;
    quote.previousClose = points (today.previousClose);
    result.orders.previousClose = quote.previousClose;
    quote.circulatingShares = today.circulating;
    quote.totalShares = today.total;
    quote.circulatingValue = today.circulatingValue;
    quote.totalValue = today.totalValue;
    quote.pe = ratio (quote.totalValue, today.profit);
    quote.pb = ratio (quote.totalValue, today.equity);
    quote.rising = today.rising;
    quote.falling = today.falling;
    const bool withFlows = (parts & ShareDays::flows) != 0;
    if (today.opened && withFlows)
    {
        quote.outer = static_cast<double> (today.bought);
        quote.inner = static_cast<double> (today.volume - today.bought);
        fillFlows (today.flows, result);
    }
    fillLongerFlows (today, result.flows);
    if (! today.opened)
        return;
    quote.last = points (today.last);
    quote.open = points (today.open);
    quote.high = points (today.high);
    quote.low = points (today.low);
    quote.averagePrice = today.average > 0 ? points (today.average) : quote.last;
    quote.volume = today.volume;
    quote.amount = static_cast<double> (today.amount);
    quote.time = today.lastTime;
    quote.lastVolume = today.lastVolume;
    if (today.leader >= 0)
        quote.leadingStock = directory.shares()[static_cast<size_t> (today.leader)].info->code;
    fillDerivedFigures (quote);
    fillMoves (today, today.close3Days, today.close5Days, quote);
    const double volumePerMinute = static_cast<double> (today.volume) / minutesOfTrade (today.isFromFile, present.progress);
    quote.volumeRatio = today.usualVolumePerMinute > 0 ? volumePerMinute / today.usualVolumePerMinute : 0;
}

// Everything that is known of a share, an index or a sector at one moment: quote, money flows and orders.
Snapshot Quotes::snapshot (const v1::ObjInfo& info, const Present& present, bool withRange) const
{
    Snapshot result;
    result.quote.code = result.flows.code = result.orders.code = info.code;
    result.quote.name = result.flows.name = result.orders.name = info.name;
    result.timeToClear = present.isTimeToClear();
    constexpr bool withOrders = true;
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, ShareDays::everything, withOrders, result);
    else
        fillBlock (directory.findBlock (info.code), present, ShareDays::flows | ShareDays::latestTrade, withRange, result);
    const bool hasTrade = result.quote.time != 0;
    if (! hasTrade)
        result.quote.time = present.midnight + clock_times::dayChange;   // since then, quotes have spoken of this day
    return result;
}

// One figure of a quote, for lists that are sorted by it; NaN: it isn't known. Nothing is computed that this figure doesn't need.
double Quotes::value (const v1::ObjInfo& info, const Present& present, int fieldId) const
{
    unsigned parts = ShareDays::prices;
    if (needsFlows (fieldId))
        parts |= ShareDays::flows;
    if (fieldId == id::lastVolume)
        parts |= ShareDays::latestTrade;
    Snapshot snapshot;
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, parts, needsOrders (fieldId), snapshot);
    else
        fillBlock (directory.findBlock (info.code), present, parts, needsRange (fieldId), snapshot);
    const bool hasTrade = snapshot.quote.last > 0;
    return hasTrade || isKnownWithoutTrade (fieldId) ? valueOf (snapshot, fieldId) : dvex::unknown;
}

// What was traded of an index or a sector today after a time: one entry for each minute that is over.
std::vector<v1::Tick> Quotes::ticksOfBlock (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const int block = directory.findBlock (info.code);
    if (blocks.fixedBarsOf (block) != nullptr)           // its days are from a file, which has no minutes
        return {};
    std::vector<v1::Tick> list;
    const Progress minutesThatAreOver { present.progress.minute, 0 };
    const auto minutes = blocks.minutes (block, present.day, minutesThatAreOver);
    for (int m = 0; m < std::ssize (minutes); ++m)
    {
        const auto& minute = minutes[at (m)];
        const auto time = slotTime (present.midnight, m, slotsPerMinute);
        if (time > after && minute.volume > 0)
            list.push_back ({ .code = info.code, .time = time, .price = minute.last / 100.0, .volume = minute.volume, .auction = isAuction (m) });
    }
    return list;
}

// How far the latest day of a share has come. A day from a file is over, whatever the time.
static Progress progressOf (const DayFacts& facts, const Present& present) { return facts.isFromFile ? wholeDay : present.progress; }
static int countMinutesBegun (Progress progress) { return std::min (progress.minute + 1, tradingMinutesPerDay); }
static int countSlotsOver (int minute, Progress progress) { return minute < progress.minute ? slotsPerMinute : progress.slots; }

// The trades of a share today after a time: one entry for each slot of three seconds, or for each minute of an index or a sector. Earlier slots are
// looked at, too, as it depends on them how many trades a slot has.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);
    const auto facts = shares.facts (*share, present.day);
    const auto day = shares.presentPath (*share, present.day);
    if (day == nullptr)                                  // the share isn't traded today
        return {};
    const auto& bar = facts.bar;
    const auto midnight = midnightOf (bar.day);
    const auto progress = progressOf (facts, present);
    std::vector<v1::Tick> list;
    SlotTrades slots;
    int64_t lotsSoFar = 0, slotsWithTrade = 0;
    for (int minute = 0; minute < countMinutesBegun (progress); ++minute)
    {
        const bool isWholeMinuteTooEarly = endOfMinute (midnight, minute) <= after;
        if (isWholeMinuteTooEarly)                       // its slots needn't be looked at one by one
        {
            lotsSoFar += (*day)[minute].lots;
            slotsWithTrade += day->view().countSlotsWithTrade (minute);
            continue;
        }
        day->fillTrades (minute, slots);
        for (int slot = 1; slot <= countSlotsOver (minute, progress); ++slot)
        {
            const auto& trade = slots[at (slot - 1)];
            if (trade.lots == 0)
                continue;
            const auto tradesBefore = tradeCountOf (bar, lotsSoFar, slotsWithTrade);
            lotsSoFar += trade.lots;
            ++slotsWithTrade;
            const auto tradeCount = tradeCountOf (bar, lotsSoFar, slotsWithTrade) - tradesBefore;    // it counts since the opening
            const auto time = slotTime (midnight, minute, slot);
            if (time > after)
                list.push_back ({ info.code, time, bar.scale.price (trade.price), bar.scale.shares (trade.lots), tradeCount, isAuction (minute) });
        }
    }
    return list;
}

// How many shares were bought and sold at each price today. `flows` tells how many lots of a minute were bought, from how the price has moved.
std::vector<v1::stPriVol> Quotes::priceVolumes (const v1::ObjInfo& info, const Present& present) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return {};
    const auto facts = shares.facts (*share, present.day);
    const auto& bar = facts.bar;
    const auto day = shares.path (*share, bar);
    if (day == nullptr)                                  // the share isn't traded today
        return {};
    const auto progress = progressOf (facts, present);
    VolumesByPrice volumes;
    auto flows = shares.flowsAtOpening (*share, bar);
    SlotTrades slots;
    for (int m = 0; m < countMinutesBegun (progress); ++m)
    {
        const auto& minute = (*day)[m];
        flows.addMinute (minute, day->firstPriceOf (m), shares.randomBitsOfFlows (*share, bar.day, m));
        if (minute.lots == 0)
            continue;
        day->fillTrades (m, slots);
        const auto tradesThatAreOver = std::span (slots).first (static_cast<size_t> (countSlotsOver (m, progress)));
        addTrades (tradesThatAreOver, minute, flows.lotsBoughtInLatestMinute(), volumes);
    }
    std::vector<v1::stPriVol> list;
    for (const auto& [price, lots] : volumes)
        list.push_back ({ .price = bar.scale.price (price), .buy = bar.scale.shares (lots.bought), .sell = bar.scale.shares (lots.sold) });
    return list;
}

} // namespace market
