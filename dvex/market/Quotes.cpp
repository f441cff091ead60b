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

// Fills in the numbers of a quote that follow from others.
void derive (v1::Dyna& q)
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

// How far the price has moved within some minutes and days. Snapshots of a share and of an index name their prices alike.
template <typename Snapshot> void fillMoves (const Snapshot& snapshot, double close3Days, double close5Days, v1::Dyna& q)
{
    q.speed = growth (snapshot.last, snapshot.threeMinutesAgo);
    q.change1Minute = growth (snapshot.last, snapshot.minuteAgo);
    q.change5Minutes = growth (snapshot.last, snapshot.fiveMinutesAgo);
    q.change3Days = growth (snapshot.last, close3Days);
    q.change5Days = growth (snapshot.last, close5Days);
}

// How many minutes of trade there have been today, the opening auction left out. A day from a file is over, whatever the time.
int minutesOfTrade (bool isFromFile, Progress progress)
{
    return std::clamp (isFromFile ? tradingMinutesPerDay : progress.minute, 1, tradingMinutesPerDay - 1);
}

// The net flows of several days: today's, which `record` has already, if they are asked for, and those of the days before.
template <typename Days> void fillLongerFlows (const Days& days, v1::FundFlow& record)
{
    record.mainForceNet3Days = record.mainForceNet + days.net2Days;
    record.mainForceNet5Days = record.mainForceNet + days.net4Days;
    record.mainForceNet10Days = record.mainForceNet + days.net9Days;
}

template <typename Days> void fillFlows (const Flows& today, const Days& daysBefore, v1::FundFlow& record)
{
    record.superLarge = { today[0], today[1] };
    record.large = { today[2], today[3] };
    record.medium = { today[4], today[5] };
    record.small = { today[6], today[7] };
    record.mainForceIn = today[0] + today[2];
    record.mainForceOut = today[1] + today[3];
    record.mainForceNet = record.mainForceIn - record.mainForceOut;
    fillLongerFlows (daysBefore, record);
}

bool isOneOf (std::initializer_list<int> fields, int field) { return std::ranges::find (fields, field) != fields.end(); }

// What a field needs or has, by its number. Indices and sectors have no highest and lowest price unless these are asked for.
namespace id = fieldIds;
bool isOfLongerFlows (int field) { return isOneOf ({ id::mainForceNet3Days, id::mainForceNet5Days, id::mainForceNet10Days }, field); }
bool needsFlows (int field)
{
    return isOfLongerFlows (field) || isOneOf ({ id::soldVolume, id::boughtVolume, id::mainForceNet, id::sameMainForceNet }, field);
}
bool needsRange (int field) { return isOneOf ({ id::highest, id::lowest, id::amplitude, id::averagePrice }, field); }
bool isKnownWithoutTrade (int field)
{
    return isOfLongerFlows (field)
        || isOneOf ({ id::previousClose, id::limitUp, id::limitDown, id::pe, id::pb, id::circulatingValue, id::totalValue }, field);
}

// The value that a list shows in one of its columns.
double fieldOf (const v1::Dyna& q, const v1::FundFlow& flows, const v1::FiveOrder& orders, int field)
{
    using namespace fieldIds;
    switch (field)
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

// Adds a trade to the volumes of its prices. `bought` of its lots count as purchases, first those at its last price.
void addTrade (const SlotTrade& trade, int64_t bought, VolumesByPrice& volumes)
{
    const auto add = [&] (int price, int64_t lots)
    {
        if (lots == 0)
            return;
        const auto boughtHere = std::min (bought, lots);
        auto& volume = volumes[price];
        volume.bought += boughtHere;
        volume.sold += lots - boughtHere;
        bought -= boughtHere;
    };
    add (trade.price, trade.lotsAtLastPrice());
    add (trade.otherPrice, trade.lotsAtOtherPrice);
    add (trade.thirdPrice, trade.lotsAtThirdPrice);
}
} // namespace

Quotes::Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b)
{
}

// What has been traded of a share in the first `minutes` after the close, at its closing price: only on the STAR board, and on eight days in ten.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto random = randomBits (model.seedOf (share), afterHoursTrade, static_cast<uint64_t> (bar.day));
    if (share.board != Board::star || ! bar.traded || minutes <= 0 || random % 10 >= 8)
        return {};
    const auto usualLots = static_cast<int64_t> (static_cast<double> (bar.lots) * (0.0004 + 0.003 * randomFraction (randomBits (random))));
    const auto lotsInAll = std::max<int64_t> (afterHoursMinutes, usualLots);
    const double lateness = 0.8 * randomFraction (random, static_cast<uint64_t> (minutes));      // minutes: some bring more than others
    const double part = minutes >= afterHoursMinutes ? 1 : (minutes - lateness) / afterHoursMinutes;
    const auto lots = static_cast<int64_t> (static_cast<double> (lotsInAll) * part);
    return { bar.scale.shares (lots), bar.scale.yuan (lots * bar.close) };
}

// How many shares are ordered at one price, compared with the usual number. Each price changes in its own time, and slowly.
double Quotes::ordersAt (const Share& share, const Present& present, int price) const
{
    constexpr int period = 60;                           // slots of three seconds, from one random number to the next
    const auto key = randomBits (model.seedOf (share), ordersAtPrice, static_cast<uint64_t> (price));
    const int shift = static_cast<int> (key >> 20 & 0xff) % period;
    int slot = (present.day * tradingMinutesPerDay + present.progress.minute) * slotsPerMinute + present.progress.slots + shift;
    const int slotsWithoutChange = 2 + static_cast<int> (key >> 40 & 0xff) % 9;
    slot -= slot % slotsWithoutChange;
    const auto volumeAtBeginningOf = [&] (int number)
    {
        const double luck = randomFraction (key, static_cast<uint64_t> (number));
        return 0.25 + 2.2 * luck * luck;
    };
    const double part = static_cast<double> (slot % period) / period;
    const double ordered = volumeAtBeginningOf (slot / period) * (1 - part) + volumeAtBeginningOf (slot / period + 1) * part;
    return ordered * (0.94 + 0.12 * randomFraction (key, orderChanges, static_cast<uint64_t> (slot)));
}

// Fills in the five best prices at which somebody wants to buy, and the five best at which somebody wants to sell, with the shares ordered there.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& snapshot, const Present& present,
                         v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;
    const bool isAtUpperLimit = snapshot.last >= bar.upperLimit, isAtLowerLimit = snapshot.last <= bar.lowerLimit;
    // The next price that can be ordered, up or down. Dear shares skip some prices, but never a limit or the price of the next trade.
    const auto nextLevel = [&] (int from, int direction)
    {
        int next = levelBeside (from, direction);
        for (const int neverSkipped : { direction > 0 ? bar.upperLimit : bar.lowerLimit, snapshot.nextPrice })
            if ((neverSkipped - from) * direction > 0 && (next - neverSkipped) * direction > 0)
                next = neverSkipped;
        return next;
    };
    const double usualVolume = std::max (3.0 * unitsPerLot (bar), facts.lotsPerMinute / 4);
    // One side of the orders, from the best price on. Returns how many shares are ordered there. At a limit, many wait in a queue.
    const auto fillSide = [&] (int best, int direction, bool hasQueue, double (&prices)[5], int64_t (&volumes)[5])
    {
        double sum = 0;
        int level = best;
        for (int i = 0; i < 5 && level > 0 && level >= bar.lowerLimit && level <= bar.upperLimit; ++i)
        {
            const double ordered = usualVolume * (hasQueue && i == 0 ? 60 : 1) * ordersAt (share, present, level);
            prices[i] = bar.scale.price (level);
            volumes[i] = bar.scale.shares (std::max<int64_t> (unitsPerLot (bar), static_cast<int64_t> (ordered)));
            sum += static_cast<double> (volumes[i]);
            level = nextLevel (level, direction);
        }
        return sum;
    };

    // If a buyer came last, he took the best offer to sell, and the latest price is still the one that sellers want. Otherwise buyers still offer it.
    const bool tossedCoin = (randomBits (model.seedOf (share), latestBuyers, static_cast<uint64_t> (present.progress.minute)) & 1) != 0;
    const bool didBuyerComeLast = snapshot.last > snapshot.minuteAgo || (snapshot.last == snapshot.minuteAgo && tossedCoin);
    double bids = 0, asks = 0;
    if (! isAtLowerLimit)                                // there, nobody wants to buy
    {
        const int best = didBuyerComeLast && ! isAtUpperLimit ? nextLevel (snapshot.last, -1) : snapshot.last;
        bids = fillSide (best, -1, isAtUpperLimit, orders.bid, orders.bidVolume);
    }
    if (! isAtUpperLimit)                                // there, nobody wants to sell
    {
        const int best = didBuyerComeLast || isAtLowerLimit ? snapshot.last : nextLevel (snapshot.last, 1);
        asks = fillSide (best, 1, isAtLowerLimit, orders.ask, orders.askVolume);
    }
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;
}

// Fills in what has been traded of a share today, and how its price has moved.
void Quotes::fillTrades (const Share& share, const DayFacts& facts, const ShareSnapshot& snapshot, const Present& present, v1::Dyna& q) const
{
    const auto& scale = facts.bar.scale;
    q.last = scale.price (snapshot.last);
    q.open = scale.price (snapshot.open);
    q.high = scale.price (snapshot.high);
    q.low = scale.price (snapshot.low);
    q.volume = scale.shares (snapshot.lots);
    q.amount = scale.yuan (snapshot.amount);
    q.averagePrice = static_cast<double> (snapshot.amount) / static_cast<double> (snapshot.lots) / scale.stepsPerYuan;
    q.tradeCount = tradeCountOf (facts.bar, snapshot.lots, snapshot.slotsWithTrade);
    q.lastVolume = scale.shares (snapshot.lastLots);
    q.time = snapshot.lastTime;
    derive (q);
    fillMoves (snapshot, facts.close3Days, facts.close5Days, q);
    const double lotsPerMinute = static_cast<double> (snapshot.lots) / minutesOfTrade (facts.isFromFile, present.progress);
    q.volumeRatio = facts.lotsPerMinute > 0 ? lotsPerMinute / facts.lotsPerMinute : 0;
    const auto after = afterHours (share, facts.bar, present.afterHoursMinutes);
    q.afterHoursVolume = after.volume;
    q.afterHoursAmount = after.amount;
}

// Fills in the quote of a share, and those of `parts` and orders that are asked for.
void Quotes::fillShare (const Share& share, const Present& present, unsigned parts, v1::Dyna& q, v1::FundFlow& flows, v1::FiveOrder* orders) const
{
    DayFacts facts;
    const auto snapshot = shares.snapshot (share, present.day, present.progress, parts, &facts);
    const auto& bar = facts.bar;
    q.previousClose = bar.scale.price (bar.previousClose);
    q.circulatingShares = facts.circulatingShares;
    q.totalShares = facts.totalShares;
    q.limitUp = bar.upperLimit == DayBar::noLimit ? 0 : bar.scale.price (bar.upperLimit);
    q.limitDown = bar.scale.price (bar.lowerLimit);
    const double latestPrice = snapshot.opened ? bar.scale.price (snapshot.last) : q.previousClose;
    q.circulatingValue = latestPrice * q.circulatingShares;
    q.totalValue = latestPrice * q.totalShares;
    q.pe = ratio (q.totalValue, facts.profit);
    q.pb = ratio (q.totalValue, facts.equity);
    if (orders != nullptr)
        orders->previousClose = q.previousClose;
    fillLongerFlows (facts, flows);
    if (! snapshot.opened)
        return;

    fillTrades (share, facts, snapshot, present, q);
    if ((parts & ShareDays::flows) != 0)
    {
        q.outer = static_cast<double> (bar.scale.shares (snapshot.bought));
        q.inner = static_cast<double> (q.volume) - q.outer;
        if (! share.isBShare())
        {
            fillFlows (inWholeYuan (snapshot.flows, bar.scale, snapshot.amount), facts, flows);
            q.mainForceNet = static_cast<double> (flows.mainForceNet);
        }
    }
    if (orders != nullptr)
    {
        fillOrders (share, facts, snapshot, present, *orders);
        q.orderRatio = orders->orderRatio;
    }
}

// Fills in the quote of an index or a sector, whose points are counted in hundredths.
void Quotes::fillBlock (int block, const Present& present, unsigned parts, bool withRange, v1::Dyna& q, v1::FundFlow& flows) const
{
    const auto snapshot = blocks.snapshot (block, present.day, present.progress, parts, withRange);
    const auto points = [] (double value) { return value / 100.0; };
    q.previousClose = points (snapshot->previousClose);
    q.circulatingShares = snapshot->circulating;
    q.totalShares = snapshot->total;
    q.rising = snapshot->rising;
    q.falling = snapshot->falling;
    q.circulatingValue = snapshot->circulatingValue;
    q.totalValue = snapshot->totalValue;
    q.pe = ratio (q.totalValue, snapshot->profit);
    q.pb = ratio (q.totalValue, snapshot->equity);
    fillLongerFlows (*snapshot, flows);
    if (! snapshot->opened)
        return;

    q.last = points (snapshot->last);
    q.open = points (snapshot->open);
    q.high = points (snapshot->high);
    q.low = points (snapshot->low);
    q.averagePrice = snapshot->average > 0 ? points (snapshot->average) : q.last;
    q.volume = snapshot->volume;
    q.amount = static_cast<double> (snapshot->amount);
    q.time = snapshot->lastTime;
    q.lastVolume = snapshot->lastVolume;
    if (snapshot->leader >= 0)
        q.leadingStock = directory.shares()[static_cast<size_t> (snapshot->leader)].info->code;
    derive (q);
    fillMoves (*snapshot, snapshot->close3Days, snapshot->close5Days, q);
    const double volumePerMinute = static_cast<double> (snapshot->volume) / minutesOfTrade (snapshot->isFromFile, present.progress);
    q.volumeRatio = snapshot->usualVolumePerMinute > 0 ? volumePerMinute / snapshot->usualVolumePerMinute : 0;
    if ((parts & ShareDays::flows) == 0)
        return;
    q.outer = static_cast<double> (snapshot->bought);
    q.inner = static_cast<double> (snapshot->volume - snapshot->bought);
    fillFlows (snapshot->flows, *snapshot, flows);
    q.mainForceNet = static_cast<double> (flows.mainForceNet);
}

// Everything that is known of a security, an index or a sector at one moment: quote, money flows and orders.
Snapshot Quotes::snapshot (const v1::ObjInfo& info, const Present& present, bool withRange) const
{
    Snapshot snapshot;
    auto& q = snapshot.quote;
    q.code = snapshot.flows.code = snapshot.orders.code = info.code;
    q.name = snapshot.flows.name = snapshot.orders.name = info.name;
    snapshot.timeToClear = present.isTimeToClear();
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, ShareDays::everything, q, snapshot.flows, &snapshot.orders);
    else
    {
        fillBlock (directory.findBlock (info.code), present, ShareDays::flows | ShareDays::latestTrade, withRange, q, snapshot.flows);
        snapshot.orders.previousClose = q.previousClose;
    }
    if (q.time == 0)
        q.time = present.midnight + clock_times::dayChange;
    return snapshot;
}

// One value of a quote, for lists that are sorted by it. Only what this value needs is computed.
double Quotes::value (const v1::ObjInfo& info, const Present& present, int field) const
{
    v1::Dyna quote;
    v1::FundFlow flows;
    v1::FiveOrder orders;
    const unsigned parts = (needsFlows (field) ? ShareDays::flows : 0u) | (field == id::lastVolume ? ShareDays::latestTrade : 0u);
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, parts, quote, flows, field == id::orderRatio ? &orders : nullptr);
    else
        fillBlock (directory.findBlock (info.code), present, parts, needsRange (field), quote, flows);
    return quote.last > 0 || isKnownWithoutTrade (field) ? fieldOf (quote, flows, orders, field) : dvex::unknown;
}

// The entries of an index or a sector: one for each minute that is over.
std::vector<v1::Tick> Quotes::ticksOfBlock (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const int block = directory.findBlock (info.code);
    if (blocks.fixedBarsOf (block) != nullptr)           // a file has no minutes
        return {};
    std::vector<v1::Tick> list;
    const auto minutes = blocks.minutes (block, present.day, { present.progress.minute, 0 });
    for (int m = 0; m < std::ssize (minutes); ++m)
    {
        const auto& minute = minutes[at (m)];
        const auto time = slotTime (present.midnight, m, slotsPerMinute);
        if (time > after && minute.volume > 0)
            list.push_back ({ info.code, time, minute.last / 100.0, minute.volume, 0, isAuction (m) });
    }
    return list;
}

// How many slots of a minute are over.
static int slotsOver (int minute, Progress progress) { return minute < progress.minute ? slotsPerMinute : progress.slots; }

// The trades of today that came after a time, one entry for each slot of three seconds.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);

    std::vector<v1::Tick> list;
    const auto facts = shares.facts (*share, present.day);
    const auto path = shares.presentPath (*share, present.day);
    if (path == nullptr)
        return list;
    const auto& bar = facts.bar;
    const auto progress = facts.isFromFile ? wholeDay : present.progress;
    const auto midnight = midnightOf (bar.day);
    SlotTrades slots;
    int64_t lots = 0, slotsWithTrade = 0;
    for (int m = 0; m < tradingMinutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        if (endOfMinute (midnight, m) <= after)
        {
            lots += (*path)[m].lots;
            slotsWithTrade += path->view().countSlotsWithTrade (m);
            continue;
        }
        path->trades (m, slots);
        for (int slot = 1; slot <= slotsOver (m, progress); ++slot)
        {
            const auto& trade = slots[at (slot - 1)];
            if (trade.lots == 0)
                continue;
            const auto tradesBefore = tradeCountOf (bar, lots, slotsWithTrade);
            lots += trade.lots;
            ++slotsWithTrade;
            if (const auto time = slotTime (midnight, m, slot); time > after)
                list.push_back ({ info.code, time, bar.scale.price (trade.price), bar.scale.shares (trade.lots),
                                  tradeCountOf (bar, lots, slotsWithTrade) - tradesBefore, isAuction (m) });
        }
    }
    return list;
}

// How many shares were bought and sold at each price today.
std::vector<v1::stPriVol> Quotes::priceVolumes (const v1::ObjInfo& info, const Present& present) const
{
    std::vector<v1::stPriVol> list;
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return list;
    const auto facts = shares.facts (*share, present.day);
    const auto path = shares.path (*share, facts.bar);
    if (path == nullptr)
        return list;

    const auto progress = facts.isFromFile ? wholeDay : present.progress;
    VolumesByPrice volumes;
    auto flows = shares.flowCursor (*share, facts.bar);
    SlotTrades slots;
    for (int m = 0; m < tradingMinutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        const auto& minute = (*path)[m];
        flows.addMinute (minute, path->firstPriceOf (m), shares.randomBitsOfFlows (*share, facts.bar.day, m));
        if (minute.lots == 0)
            continue;
        path->trades (m, slots);
        int64_t lots = 0, boughtBefore = 0;              // in this minute
        for (const auto& trade : std::span (slots).first (at (slotsOver (m, progress))))
        {
            lots += trade.lots;
            const auto boughtSoFar = flows.latestBought() * lots / minute.lots;          // purchases spread evenly over the minute
            addTrade (trade, boughtSoFar - boughtBefore, volumes);
            boughtBefore = boughtSoFar;
        }
    }
    const auto& scale = facts.bar.scale;
    for (const auto& [price, lots] : volumes)
        list.push_back ({ scale.price (price), scale.shares (lots.bought), scale.shares (lots.sold), 0 });
    return list;
}

} // namespace market
