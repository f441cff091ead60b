#include "Quotes.h"

#include <algorithm>
#include <array>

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

// How many minutes of trade a day has had so far, the opening auction left out: at least one, because averages are divided by it.
int minutesOfTrade (Progress progress) { return std::clamp (progress.minute, 1, tradingMinutesPerDay - 1); }

// How far the latest day of a share, an index or a sector has come. A day from a file is over, whatever the time.
Progress progressOf (bool isFromFile, const Present& present) { return isFromFile ? wholeDay : present.progress; }

// How busy trade is today: what was traded in a minute on average, compared with the five days before. 0: there was no trade on these.
double volumeRatioOf (double volumeToday, double usualVolumePerMinute, Progress progress)
{
    const double volumePerMinute = volumeToday / minutesOfTrade (progress);
    return usualVolumePerMinute > 0 ? volumePerMinute / usualVolumePerMinute : 0;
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

// Makes up how many trades a share has had today: at least one in each slot of three seconds with trade. On busy days, single trades are larger.
int64_t countTradesSoFar (const DayBar& bar, int64_t lotsSoFar, int64_t slotsWithTrade)
{
    const auto lotsOfDay = bar.lots / unitsPerLot (bar), lotsPerTrade = 4 + lotsOfDay / 30000;
    return slotsWithTrade + (lotsSoFar - slotsWithTrade) / unitsPerLot (bar) / lotsPerTrade;
}

int countMinutesBegun (Progress progress) { return std::min (progress.minute + 1, tradingMinutesPerDay); }
int countSlotsOver (int minute, Progress progress) { return minute < progress.minute ? slotsPerMinute : progress.slots; }

// What was traded of a share since the opening. The number of its trades is made up from it.
struct TradeSoFar { int64_t lots = 0, slotsWithTrade = 0; };                         // a slot is three seconds

// Adds up what was traded in the first minutes of a day.
TradeSoFar tradeOfFirstMinutes (const DayPath& day, int numberOfMinutes)
{
    TradeSoFar sum;
    for (int minute = 0; minute < numberOfMinutes; ++minute)
    {
        sum.lots += day[minute].lots;
        sum.slotsWithTrade += day.view().countSlotsWithTrade (minute);
    }
    return sum;
}

// Adds the trade of three seconds to that of the day so far. Returns how many trades these three seconds had.
auto addSlot (const SlotTrade& trade, const DayBar& bar, TradeSoFar& sum)
{
    const auto tradesBefore = countTradesSoFar (bar, sum.lots, sum.slotsWithTrade);
    sum.lots += trade.lots;
    ++sum.slotsWithTrade;
    return countTradesSoFar (bar, sum.lots, sum.slotsWithTrade) - tradesBefore;
}

// Lists a share's trades of a day after a time, up to the exchange's present `progress`: one entry for each slot of three seconds with trade.
std::vector<v1::Tick> listTrades (const std::string& code, const DayBar& bar, const DayPath& day, Progress progress, int64_t after)
{
    const auto midnight = midnightOf (bar.day);
    int firstMinute = 0;                                 // the first that ends after the given time
    while (firstMinute < countMinutesBegun (progress) && endOfMinute (midnight, firstMinute) <= after)
        ++firstMinute;
    auto tradeSoFar = tradeOfFirstMinutes (day, firstMinute);
    std::vector<v1::Tick> list;
    SlotTrades slots;
    for (int minute = firstMinute; minute < countMinutesBegun (progress); ++minute)
    {
        day.fillTrades (minute, slots);
        for (int slot = 1; slot <= countSlotsOver (minute, progress); ++slot)
        {
            const auto& trade = slots[at (slot - 1)];
            if (! trade.hasTrade())
                continue;
            const auto numberOfTrades = addSlot (trade, bar, tradeSoFar);
            const auto time = slotTime (midnight, minute, slot);
            if (time > after)
                list.push_back ({ code, time, bar.scale.price (trade.price), bar.scale.shares (trade.lots), numberOfTrades, isAuction (minute) });
        }
    }
    return list;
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

constexpr int up = 1, down = -1;          // directions in which prices are looked for

// The nearest price above or below another one at which there may be orders. Dear shares skip some prices, but never a limit or the next trade's.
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

// Fills in how many shares a company has, what they are worth at a price, and how that compares with its profit (`pe`) and its equity (`pb`).
void fillCompanyValue (const DayFacts& facts, double price, v1::Dyna& quote)
{
    quote.circulatingShares = facts.circulatingShares;
    quote.totalShares = facts.totalShares;
    quote.circulatingValue = price * quote.circulatingShares;
    quote.totalValue = price * quote.totalShares;
    quote.pe = ratio (quote.totalValue, facts.profit);
    quote.pb = ratio (quote.totalValue, facts.equity);
}

// Fills in what has been traded of an index or a sector today, and how its points have moved. Snapshots hold hundredths of points.
void fillTradesOfBlock (const BlockSnapshot& today, const Present& present, v1::Dyna& quote)
{
    const auto points = [] (double hundredths) { return hundredths / 100.0; };
    quote.last = points (today.last);
    quote.open = points (today.open);
    quote.high = points (today.high);
    quote.low = points (today.low);
    quote.averagePrice = today.average > 0 ? points (today.average) : quote.last;
    quote.volume = today.volume;
    quote.amount = static_cast<double> (today.amount);
    quote.time = today.lastTime;
    quote.lastVolume = today.lastVolume;
    fillDerivedFigures (quote);
    fillMoves (today, today.close3Days, today.close5Days, quote);
    quote.volumeRatio = volumeRatioOf (static_cast<double> (today.volume), today.usualVolumePerMinute, progressOf (today.isFromFile, present));
}

struct BestPrices { int bid = 0, ask = 0; };

// The best bid and ask of a share: the highest price at which investors want to buy it, and the lowest at which they want to sell (0: nobody does).
// At the upper price limit, buyers wait in a queue, and nobody sells. At the lower limit, sellers wait, and nobody buys. Between them, sellers still
// ask for the latest price if a buyer has just paid it. Otherwise, buyers still offer it.
BestPrices findBestPrices (const DayBar& bar, const ShareSnapshot& today, bool hasBuyerPaid)
{
    const bool isAtUpperLimit = today.last >= bar.upperLimit, isAtLowerLimit = today.last <= bar.lowerLimit;
    const int bid = isAtUpperLimit || ! hasBuyerPaid ? today.last : nextLevel (today.last, down, bar, today.nextPrice);
    const int ask = isAtLowerLimit || hasBuyerPaid ? today.last : nextLevel (today.last, up, bar, today.nextPrice);
    return { .bid = isAtLowerLimit ? 0 : bid, .ask = isAtUpperLimit ? 0 : ask };
}

// Fills in how many shares changed hands today because a buyer took what was offered (`outer`) or a seller did (`inner`), and the money flows.
void fillFlowsOfShare (const Share& share, const DayBar& bar, const ShareSnapshot& today, Snapshot& result)
{
    auto& quote = result.quote;
    quote.outer = static_cast<double> (bar.scale.shares (today.bought));
    quote.inner = static_cast<double> (quote.volume) - quote.outer;
    if (! share.isBShare())                              // B shares have no figures of money flows
        fillFlows (inWholeYuan (today.flows, bar.scale, today.amount), result);
}
} // namespace

Quotes::Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b)
{
}

// Makes up a share's trade in the first `minutes` after the close, at its closing price. Only the STAR board has such trade, and not on every day.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto random = randomBits (model.seedOf (share), afterHoursTrade, static_cast<uint64_t> (bar.day));
    const bool isDayWithBuyers = random % 10 < 8;        // eight days of ten
    if (share.board != Board::star || ! bar.traded || ! isDayWithBuyers || minutes <= 0)
        return {};
    const double partOfDay = 0.0004 + 0.003 * randomFraction (randomBits (random));              // up to 0.34% of what was traded until the close
    const auto drawnLots = static_cast<int64_t> (static_cast<double> (bar.lots) * partOfDay);
    const auto lotsInAll = std::max<int64_t> (afterHoursMinutes, drawnLots);                     // at least one in each minute
    const double delay = 0.8 * randomFraction (random, static_cast<uint64_t> (minutes));         // in minutes, so that trade isn't quite steady
    const double partSoFar = minutes >= afterHoursMinutes ? 1 : (minutes - delay) / afterHoursMinutes;
    const auto lotsSoFar = static_cast<int64_t> (static_cast<double> (lotsInAll) * partSoFar);
    return { bar.scale.shares (lotsSoFar), bar.scale.yuan (lotsSoFar * bar.close) };
}

// Makes up how many shares investors want to buy or sell at a price, compared with the usual number (1). Every three minutes, this demand reaches a
// new random value. On the way there, it changes every 6 to 30 seconds.
double Quotes::demandAt (const Share& share, const Present& present, int price) const
{
    constexpr int slotsBetweenValues = 60;               // of three seconds
    const auto key = randomBits (model.seedOf (share), ordersAtPrice, static_cast<uint64_t> (price));
    const int headStart = static_cast<int> (key >> 20 & 0xff) % slotsBetweenValues;      // so that prices reach their values at different times
    const int slotsBetweenChanges = 2 + static_cast<int> (key >> 40 & 0xff) % 9;
    const int minutesInAll = present.day * tradingMinutesPerDay + present.progress.minute;       // of all trading days so far
    const int slotsInAll = minutesInAll * slotsPerMinute + present.progress.slots + headStart;
    const int latestChange = slotsInAll - slotsInAll % slotsBetweenChanges;
    const auto drawValue = [&] (int number)
    {
        const double luck = randomFraction (key, static_cast<uint64_t> (number));
        return 0.25 + 2.2 * luck * luck;                 // often little demand, seldom much
    };
    const int latestValue = latestChange / slotsBetweenValues;
    const double wayToNext = static_cast<double> (latestChange % slotsBetweenValues) / slotsBetweenValues;       // 0 to 1
    const double demand = drawValue (latestValue) * (1 - wayToNext) + drawValue (latestValue + 1) * wayToNext;
    const double smallDeviation = 0.94 + 0.12 * randomFraction (key, orderChanges, static_cast<uint64_t> (latestChange));        // up to 6%
    return demand * smallDeviation;
}

// The five prices on one side of an order book, from the best one on: buyers' go down, sellers' up. 0: the day's price limits allow no more.
static std::array<int, 5> findLevels (int bestPrice, int direction, const DayBar& bar, int priceOfNextTrade)
{
    std::array<int, 5> levels {};
    int price = bestPrice;
    for (int& level : levels)
    {
        const bool isAllowed = price > 0 && price >= bar.lowerLimit && price <= bar.upperLimit;
        if (! isAllowed)
            break;
        level = price;
        price = nextLevel (price, direction, bar, priceOfNextTrade);
    }
    return levels;
}

// Makes up a share's order book: the five best prices at which investors want to buy (bids) and to sell (asks), with the shares ordered at each.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;
    const double usualOrders = std::max (3.0 * unitsPerLot (bar), facts.lotsPerMinute / 4);      // a quarter of a minute's trade, at least three lots
    // Fills the bids or the asks, and returns how many shares are ordered in all. At one price limit, a long queue waits.
    const auto fillSide = [&] (const std::array<int, 5>& levels, int limitWithQueue, double (&prices)[5], int64_t (&volumes)[5])
    {
        double sharesOrdered = 0;
        for (size_t i = 0; i < levels.size() && levels[i] != 0; ++i)
        {
            const int lengthOfQueue = levels[i] == limitWithQueue ? 60 : 1;      // compared with usual orders
            const double ordered = usualOrders * lengthOfQueue * demandAt (share, present, levels[i]);
            const auto atLeastOneLot = std::max<int64_t> (unitsPerLot (bar), static_cast<int64_t> (ordered));
            prices[i] = bar.scale.price (levels[i]);
            volumes[i] = bar.scale.shares (atLeastOneLot);
            sharesOrdered += static_cast<double> (volumes[i]);
        }
        return sharesOrdered;
    };
    const bool hasBuyerPaid = didBuyerComeLast (today, model.seedOf (share), present.progress.minute);
    const auto best = findBestPrices (bar, today, hasBuyerPaid);
    const double bids = fillSide (findLevels (best.bid, down, bar, today.nextPrice), bar.upperLimit, orders.bid, orders.bidVolume);
    const double asks = fillSide (findLevels (best.ask, up, bar, today.nextPrice), bar.lowerLimit, orders.ask, orders.askVolume);
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;       // from -100 (only asks) to 100 (only bids)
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
    const double averageInSteps = static_cast<double> (today.amount) / static_cast<double> (today.lots); // a step: the smallest move of a price
    q.averagePrice = averageInSteps / scale.stepsPerYuan;
    q.tradeCount = countTradesSoFar (facts.bar, today.lots, today.slotsWithTrade);
    q.lastVolume = scale.shares (today.lastLots);
    q.time = today.lastTime;
    fillDerivedFigures (q);
    fillMoves (today, facts.close3Days, facts.close5Days, q);
    q.volumeRatio = volumeRatioOf (static_cast<double> (today.lots), facts.lotsPerMinute, progressOf (facts.isFromFile, present));
    const auto after = afterHours (share, facts.bar, present.afterHoursMinutes);
    q.afterHoursVolume = after.volume;
    q.afterHoursAmount = after.amount;
}

// Fills in the quote of a share, with its money flows if they are among the `parts` that the caller needs, and the order book (`withOrders`).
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
    fillCompanyValue (facts, today.opened ? bar.scale.price (today.last) : quote.previousClose, quote);
    if (today.opened)
        fillTrades (share, facts, today, present, quote);
    const bool withFlows = (parts & ShareDays::flows) != 0;
    if (today.opened && withFlows)
        fillFlowsOfShare (share, bar, today, result);
    fillLongerFlows (facts, result.flows);
    if (today.opened && withOrders)
    {
        fillOrders (share, facts, today, present, result.orders);
        quote.orderRatio = result.orders.orderRatio;
    }
}

// Fills in the quote of an index or a sector. Money flows (if among `parts`) and highest, lowest and average points (`withRange`) take longer.
void Quotes::fillBlock (int block, const Present& present, unsigned parts, bool withRange, Snapshot& result) const
{
    const auto snapshot = blocks.snapshot (block, present.day, present.progress, parts, withRange);
    const auto& today = *snapshot;
    auto& quote = result.quote;
    quote.previousClose = today.previousClose / 100.0;   // from hundredths of points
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
    if (today.opened)
        fillTradesOfBlock (today, present, quote);
    if (today.opened && today.leader >= 0)               // the share that has risen most
        quote.leadingStock = directory.shares()[static_cast<size_t> (today.leader)].info->code;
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
        result.quote.time = present.midnight + clock_times::dayChange;   // at that time, the quotes of the day before were cleared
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

// The trades of a share today after a time: one entry for each slot of three seconds with trade. An index or a sector has one for each minute.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);
    const auto facts = shares.facts (*share, present.day);
    const auto day = shares.presentPath (*share, present.day);
    if (day == nullptr)                                  // the share isn't traded today
        return {};
    return listTrades (info.code, facts.bar, *day, progressOf (facts.isFromFile, present), after);
}

// Makes up how many shares were bought and sold at each price today. While the price rises, more of what is traded counts as bought.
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
    const auto progress = progressOf (facts.isFromFile, present);
    VolumesByPrice volumes;
    auto flows = shares.flowsAtOpening (*share, bar);
    SlotTrades slots;
    for (int m = 0; m < countMinutesBegun (progress); ++m)
    {
        const auto& minute = (*day)[m];
        flows.addMinute (minute, day->firstPriceOf (m), shares.randomBitsOfFlows (*share, bar.day, m));          // finds what was bought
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
