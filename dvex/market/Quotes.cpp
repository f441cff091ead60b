#include "Quotes.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
enum Subject : uint64_t { forAfterHoursTrade = 0xa5, forOrdersAtPrice = 0x0b, forOrderChanges = 0x0c, forTossOfCoin = 0x0d };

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

// How far the latest day of a share, an index or a sector has come.
template <typename Day> Progress progressOf (const Day& day, const Present& present) { return day.isFromFile ? wholeDay : present.progress; }

// How busy trade is today: what was traded in a minute on average, compared with the five days before. 0: there was no trade on these.
double volumeRatioOf (double volumeToday, double usualVolumePerMinute, Progress progress)
{
    const int minutesPerDay = 4 * 60, minutesSoFar = std::clamp (progress.minute, 1, minutesPerDay);
    const double volumePerMinute = volumeToday / minutesSoFar;
    return usualVolumePerMinute > 0 ? volumePerMinute / usualVolumePerMinute : 0;
}

// Fills in the net flows of several days: today's, which `record` already has, and those of the days before.
template <typename Days> void fillLongerFlows (const Days& daysBefore, v1::FundFlow& record)
{
    record.mainForceNet3Days = record.mainForceNet + daysBefore.netPurchase2Days;
    record.mainForceNet5Days = record.mainForceNet + daysBefore.netPurchase4Days;
    record.mainForceNet10Days = record.mainForceNet + daysBefore.netPurchase9Days;
}

// Fills in the money that has flowed in and out today, by the size of orders. Super-large and large orders come from the main force.
void fillFlows (const Flows& today, v1::FundFlow& record)
{
    const auto& [superLargeIn, superLargeOut, largeIn, largeOut, mediumIn, mediumOut, smallIn, smallOut] = today;
    record.superLarge = { superLargeIn, superLargeOut };
    record.large = { largeIn, largeOut };
    record.medium = { mediumIn, mediumOut };
    record.small = { smallIn, smallOut };
    record.mainForceIn = superLargeIn + largeIn;
    record.mainForceOut = superLargeOut + largeOut;
    record.mainForceNet = record.mainForceIn - record.mainForceOut;
}

bool isOneOf (std::initializer_list<int> fields, int field) { return std::ranges::find (fields, field) != fields.end(); }

namespace id = fieldIds;
bool isKnownWithoutTrade (int field)
{
    return isOneOf ({ id::previousClose, id::limitUp, id::limitDown, id::pe, id::pb, id::circulatingValue, id::totalValue,
                      id::mainForceNet3Days, id::mainForceNet5Days, id::mainForceNet10Days }, field);
}

// Tells which figures of a share, an index or a sector are needed to show one of its fields.
WantedFigures figuresNeededFor (int field)
{
    WantedFigures needed { .figuresOfTrade = ShareDays::onlyPrices, .orders = field == id::orderRatio };
    needed.highestLowestAverage = isOneOf ({ id::highest, id::lowest, id::amplitude, id::averagePrice }, field);
    if (isOneOf ({ id::soldVolume, id::boughtVolume, id::mainForceNet, id::sameMainForceNet,
                   id::mainForceNet3Days, id::mainForceNet5Days, id::mainForceNet10Days }, field))
        needed.figuresOfTrade = ShareDays::withFlows;
    if (field == id::lastVolume)
        needed.figuresOfTrade = ShareDays::withLatestTrade;
    return needed;
}

// The value that a list shows in one of its columns.
double valueOf (const Snapshot& snapshot, int fieldId)
{
    using namespace fieldIds;
    const auto& q = snapshot.quote;
    switch (fieldId)
    {
        case price: case samePrice: return q.last;           // lists may ask for this field by either of two ids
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
        case orderRatio:       return snapshot.orders.orderRatio;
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
        case mainForceNet: case sameMainForceNet: return static_cast<double> (snapshot.flows.mainForceNet);   // two ids of one field
        case mainForceNet3Days:  return static_cast<double> (snapshot.flows.mainForceNet3Days);
        case mainForceNet5Days:  return static_cast<double> (snapshot.flows.mainForceNet5Days);
        case mainForceNet10Days: return static_cast<double> (snapshot.flows.mainForceNet10Days);
        default:               return 0;
    }
}

// How many of the numbers that a day counts make a lot of 100 shares: bars of a file count single shares.
int unitsPerLot (const DayBar& bar) { return 100 / bar.units.sharesPerLot; }

// Makes up how many trades a share has had today: at least one in each slot of three seconds with trade. On busy days, single trades are larger.
int64_t estimateTradeCount (const DayBar& bar, const ShareSnapshot& today)
{
    const auto lotsOfDay = bar.lots / unitsPerLot (bar), lotsPerTrade = 4 + lotsOfDay / 30000;
    return today.slotsWithTrade + (today.lots - today.slotsWithTrade) / unitsPerLot (bar) / lotsPerTrade;
}

void addToTotals (int64_t lots, int slotsWithTrade, ShareSnapshot& totals) { totals.lots += lots; totals.slotsWithTrade += slotsWithTrade; }
int countMinutesBegun (Progress progress) { return std::min (progress.minute + 1, tradingMinutesPerDay); }

// The trades of a minute, as far as it has come: one for each three seconds.
SlotTrades tradesSoFar (const DayPath& day, int minute, Progress progress)
{
    SlotTrades trades;
    day.fillTrades (minute, trades);
    if (minute == progress.minute)
        std::fill (trades.begin() + progress.threeSecondSlots, trades.end(), SlotTrade());
    return trades;
}

// Adds what was traded in each three-second slot of a minute to a list, and to the day's totals, from which the number of trades is estimated.
void addMinute (const std::string& code, const DayBar& bar, int minute, const SlotTrades& slots, ShareSnapshot& totals, std::vector<v1::Tick>& list)
{
    int slotNumber = 0;
    for (const auto& slot : slots)
    {
        ++slotNumber;
        if (! slot.hasTrade())
            continue;
        const auto tradesBeforeSlot = estimateTradeCount (bar, totals);
        addToTotals (slot.lots, 1, totals);              // 1 slot with trade
        const auto tradesInSlot = estimateTradeCount (bar, totals) - tradesBeforeSlot;
        const auto time = slotTime (midnightOf (bar.day), minute, slotNumber);
        list.push_back ({ code, time, bar.units.priceToYuan (slot.lastPrice), bar.units.lotsToShares (slot.lots), tradesInSlot, isAuction (minute) });
    }
}

// Lists the trades of a share on a day that were made after a time.
std::vector<v1::Tick> listTrades (const std::string& code, const DayBar& bar, const DayPath& day, Progress now, int64_t after)
{
    const int firstMinute = progressAt (midnightOf (bar.day), after).minute;
    ShareSnapshot totals;                                // since the opening: addMinute() estimates the number of trades from all of the day so far
    for (int minute = 0; minute < firstMinute; ++minute)
        addToTotals (day[minute].lots, day.view().countSlotsWithTrade (minute), totals);
    std::vector<v1::Tick> list;
    for (int minute = firstMinute; minute < countMinutesBegun (now); ++minute)
        addMinute (code, bar, minute, tradesSoFar (day, minute, now), totals, list);
    std::erase_if (list, [after] (const v1::Tick& trade) { return trade.time <= after; });
    return list;
}

struct BoughtAndSold { int64_t bought = 0, sold = 0; };  // lots
struct PartBought { int64_t bought, ofLots; };           // such as 3 of 10 lots
using VolumesByPrice = std::map<int, BoughtAndSold>;

// Adds lots that were traded at a price to its volume. Up to `mostBought` of them were bought, the others sold. Returns how many were bought.
int64_t addLotsAndCountBought (int64_t lots, int price, int64_t mostBought, VolumesByPrice& volumes)
{
    if (lots == 0)
        return 0;
    const auto bought = std::min (lots, mostBought);
    volumes[price].bought += bought;
    volumes[price].sold += lots - bought;
    return bought;
}

// Adds trades to the volumes of their prices. A part of each trade's lots was bought, beginning with those at its last price. The rest was sold.
void addTrades (const SlotTrades& trades, PartBought part, VolumesByPrice& volumes)
{
    int64_t totalLots = 0, totalBought = 0;              // of all trades so far
    for (const auto& trade : trades)
    {
        totalLots += trade.lots;
        int64_t boughtLotsLeft = part.bought * totalLots / part.ofLots - totalBought;    // of this trade, not yet added to one of its prices
        totalBought += boughtLotsLeft;
        boughtLotsLeft -= addLotsAndCountBought (trade.lotsAtLastPrice(), trade.lastPrice, boughtLotsLeft, volumes);
        boughtLotsLeft -= addLotsAndCountBought (trade.lotsAtOtherPrice, trade.otherPrice, boughtLotsLeft, volumes);
        addLotsAndCountBought (trade.lotsAtThirdPrice, trade.thirdPrice, boughtLotsLeft, volumes);
    }
}

// Estimates how many lots of a share were traded at each price of a day: bought at a price that a seller asked, or sold at one that a buyer offered.
VolumesByPrice estimateVolumesByPrice (const ShareDays& shares, const Share& share, const DayBar& bar, const DayPath& day, Progress progress)
{
    VolumesByPrice volumes;
    auto flows = shares.flowCounterAtOpening (share, bar);       // splits the day's purchases and sales over its minutes
    for (int minute = 0; minute < countMinutesBegun (progress); ++minute)
    {
        flows.addMinute (day[minute], day.firstPriceOf (minute), shares.randomBitsOfFlows (share, bar.day, minute));
        const PartBought partBoughtInMinute { .bought = flows.lotsBoughtInLatestMinute(), .ofLots = day[minute].lots };
        if (partBoughtInMinute.ofLots > 0)
            addTrades (tradesSoFar (day, minute, progress), partBoughtInMinute, volumes);
    }
    return volumes;
}

enum Direction { down = -1, up = 1 };

bool isBetween (int price, int one, int other) { return std::min (one, other) < price && price < std::max (one, other); }

// The next higher or lower price at which investors order a share. Expensive shares are ordered only at some prices, which are called levels.
int nextPrice (int price, Direction direction, const DayBar& bar, const ShareSnapshot& today)
{
    int nearest = levelBeside (price, direction);
    for (const int specialPrice : { bar.upperLimit, bar.lowerLimit, today.priceOfWaitingOrder })
        if (isBetween (specialPrice, price, nearest))
            nearest = specialPrice;
    return nearest;
}

// Makes up whether a buyer made the latest trade of a share: yes if the price has risen within a minute, and by chance if it hasn't moved.
bool didBuyerTradeLast (const ShareSnapshot& today, uint64_t seed, int minute)
{
    const int price = today.last, priceMinuteAgo = today.minuteAgo;
    if (price == priceMinuteAgo)
        return randomBits (seed, forTossOfCoin, static_cast<uint64_t> (minute)) % 2 == 1;
    return price > priceMinuteAgo;
}

// Fills in what a company or several are worth, and how that compares with their profit (`pe`) and their equity (`pb`).
template <typename Facts> void fillCompanyValue (const Facts& facts, double circulatingValue, double totalValue, v1::Dyna& quote)
{
    quote.circulatingShares = facts.circulatingShares;
    quote.totalShares = facts.totalShares;
    quote.circulatingValue = circulatingValue;
    quote.totalValue = totalValue;
    quote.pe = ratio (totalValue, facts.profit);
    quote.pb = ratio (totalValue, facts.equity);
}

double pointsOf (double hundredths) { return hundredths / 100.0; }

// Fills in what has been traded of an index or a sector today, and how its points have moved.
void fillTradesOfBlock (const BlockSnapshot& today, const Present& present, v1::Dyna& quote)
{
    quote.last = pointsOf (today.last);
    quote.open = pointsOf (today.open);
    quote.high = pointsOf (today.high);
    quote.low = pointsOf (today.low);
    quote.averagePrice = today.average > 0 ? pointsOf (today.average) : quote.last;
    quote.volume = today.volume;
    quote.amount = static_cast<double> (today.amount);
    quote.time = today.lastTime;
    quote.lastVolume = today.lastVolume;
    quote.outer = static_cast<double> (today.bought);
    quote.inner = static_cast<double> (today.volume - today.bought);
    fillDerivedFigures (quote);
    fillMoves (today, today.close3Days, today.close5Days, quote);
    quote.volumeRatio = volumeRatioOf (static_cast<double> (today.volume), today.usualVolumePerMinute, progressOf (today, present));
}

} // namespace

// Makes up how many lots of a share are traded after the close of a day: at least one in each minute.
static double lotsAfterClose (const DayBar& bar, uint64_t random)
{
    const double partOfDay = 0.0004 + 0.003 * randomFraction (randomBits (random));
    return std::max<double> (afterHoursMinutesPerDay, std::floor (static_cast<double> (bar.lots) * partOfDay));
}

// Makes up what is traded of a share in the first minutes after the close. Only shares of the STAR market are traded then, on most days.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto seedOfDay = randomBits (model.seedOf (share), forAfterHoursTrade, static_cast<uint64_t> (bar.day));
    const bool isDayWithTrade = bar.traded && seedOfDay % 10 < 8;
    if (! share.isTradedAfterHours() || ! isDayWithTrade || minutes <= 0)
        return {};
    const bool isOver = minutes >= afterHoursMinutesPerDay;
    const double minutesSinceLatestTrade = isOver ? 0 : 0.8 * randomFraction (seedOfDay, static_cast<uint64_t> (minutes));   // by chance
    const double partSoFar = (minutes - minutesSinceLatestTrade) / afterHoursMinutesPerDay;    // nothing was added after the latest trade
    const auto lots = static_cast<int64_t> (lotsAfterClose (bar, seedOfDay) * partSoFar);
    return { bar.units.lotsToShares (lots), bar.units.amountToYuan (lots * bar.close) };
}

static int roundDown (int value, int step) { return value / step * step; }
static int smallRandomNumber (uint64_t bits, int end) { return static_cast<int> (bits & 0xff) % end; }
static int timeBetweenChanges (uint64_t seedOfPrice) { return 2 + smallRandomNumber (seedOfPrice >> 40, 9); }    // 2 to 10 steps of three seconds

// The time on the clock of a price, in steps of three seconds. Each price has its own clock, so that not all orders change at once.
static int timeOnClockOfPrice (uint64_t seedOfPrice, const Present& present)
{
    const int minutes = present.day * tradingMinutesPerDay + present.progress.minute;
    return minutes * slotsPerMinute + present.progress.threeSecondSlots + smallRandomNumber (seedOfPrice >> 20, 60);
}

// Draws how much investors want to trade, compared with the usual amount (1): often little, seldom much.
static double drawDemand (uint64_t seed, int number)
{
    const double luck = randomFraction (seed, static_cast<uint64_t> (number));
    return 0.25 + 2.2 * luck * luck;
}

// Makes up how much investors want to trade at a time, compared with the usual amount (1). It moves slowly from one random value to the next.
static double demandAtTime (int time, uint64_t seed)
{
    constexpr int timeBetweenValues = 60;
    const int latestValue = time / timeBetweenValues;
    const double wayToNext = static_cast<double> (time % timeBetweenValues) / timeBetweenValues;
    return drawDemand (seed, latestValue) * (1 - wayToNext) + drawDemand (seed, latestValue + 1) * wayToNext;
}

// Makes up how much investors want to trade at a price now (1: as usual). It changes every 6 to 30 seconds, at other times for each price.
static double demandAtPrice (int price, const Present& present, uint64_t seedOfShare)
{
    const auto seedOfPrice = randomBits (seedOfShare, forOrdersAtPrice, static_cast<uint64_t> (price));
    const int time = timeOnClockOfPrice (seedOfPrice, present), timeOfLatestChange = roundDown (time, timeBetweenChanges (seedOfPrice));
    const double smallDeviation = 0.94 + 0.12 * randomFraction (seedOfPrice, forOrderChanges, static_cast<uint64_t> (timeOfLatestChange));
    return demandAtTime (timeOfLatestChange, seedOfPrice) * smallDeviation;
}

// Whether investors may order a share at a price today. If the day's price limits are the same, there are no orders at all.
static bool isAllowed (int price, const DayBar& bar)
{
    return price > 0 && price >= bar.lowerLimit && price <= bar.upperLimit && bar.lowerLimit < bar.upperLimit;
}

static double averageInSteps (const ShareSnapshot& today) { return static_cast<double> (today.amount) / static_cast<double> (today.lots); }
static bool isPriceLimit (int price, const DayBar& bar) { return price == bar.upperLimit || price == bar.lowerLimit; }
constexpr int noPrice = 0;

// Makes up how many shares investors want to buy or sell at a price: very many once the share has reached a price limit of the day.
static int64_t sharesOrderedAt (int price, const DayFacts& facts, const ShareSnapshot& today, const Present& present, uint64_t seed)
{
    if (price == noPrice)
        return 0;
    const int lotsOfSmallestOrder = unitsPerLot (facts.bar);     // 100 shares: 1 lot, or 100 lots of 1 share if the data is from a file
    const double lotsTradedIn15Seconds = facts.lotsPerMinute / 4;
    double lots = std::max (3.0 * lotsOfSmallestOrder, lotsTradedIn15Seconds);
    if (price == today.last && isPriceLimit (price, facts.bar))
        lots *= 60;
    lots *= demandAtPrice (price, present, seed);
    return facts.bar.units.lotsToShares (std::max<int64_t> (lotsOfSmallestOrder, static_cast<int64_t> (lots)));
}

// Lists five prices with orders, from the best one up or down. Where the day's price limits allow no further price, the list ends with `noPrice`.
static std::array<int, 5> listPrices (int bestPrice, Direction direction, const DayBar& bar, const ShareSnapshot& today)
{
    std::array prices { noPrice, noPrice, noPrice, noPrice, noPrice };
    int price = bestPrice;
    for (int& entry : prices)
    {
        if (! isAllowed (price, bar))
            break;
        entry = price;
        price = nextPrice (price, direction, bar, today);
    }
    return prices;
}

// Fills in by how much the orders of buyers exceed those of sellers: in shares, and in percent of all orders.
static void fillOrderDifference (v1::FiveOrder& orders)
{
    const double bids = std::accumulate (std::begin (orders.bidVolume), std::end (orders.bidVolume), 0.0);
    const double asks = std::accumulate (std::begin (orders.askVolume), std::end (orders.askVolume), 0.0);
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;
}

struct BestPrices { int bid, ask; };

// Makes up the highest price that buyers offer, and the lowest that sellers ask. At a price limit of the day, there are only buyers or only sellers.
static BestPrices findBestPrices (const DayBar& bar, const ShareSnapshot& today, uint64_t seed, int minute)
{
    if (today.last >= bar.upperLimit)
        return { .bid = today.last, .ask = noPrice };
    if (today.last <= bar.lowerLimit)
        return { .bid = noPrice, .ask = today.last };
    if (didBuyerTradeLast (today, seed, minute))
        return { .bid = nextPrice (today.last, down, bar, today), .ask = today.last };
    return { .bid = today.last, .ask = nextPrice (today.last, up, bar, today) };
}

// Fills in the five best prices at which investors want to buy (bids) and to sell (asks), with the shares ordered at each.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;
    const auto seed = model.seedOf (share);
    const auto best = findBestPrices (bar, today, seed, present.progress.minute);
    const auto bids = listPrices (best.bid, down, bar, today);
    const auto asks = listPrices (best.ask, up, bar, today);
    for (size_t i = 0; i < bids.size(); ++i)
    {
        orders.bid[i] = bar.units.priceToYuan (bids[i]);
        orders.ask[i] = bar.units.priceToYuan (asks[i]);
        orders.bidVolume[i] = sharesOrderedAt (bids[i], facts, today, present, seed);
        orders.askVolume[i] = sharesOrderedAt (asks[i], facts, today, present, seed);
    }
    fillOrderDifference (orders);
}

// Fills in what has been traded of a share today, and how its price has moved.
void Quotes::fillTrades (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::Dyna& quote) const
{
    const auto& units = facts.bar.units;
    quote.last = units.priceToYuan (today.last);
    quote.open = units.priceToYuan (today.open);
    quote.high = units.priceToYuan (today.high);
    quote.low = units.priceToYuan (today.low);
    quote.volume = units.lotsToShares (today.lots);
    quote.amount = units.amountToYuan (today.amount);
    quote.averagePrice = averageInSteps (today) / units.stepsPerYuan;
    quote.tradeCount = estimateTradeCount (facts.bar, today);
    quote.lastVolume = units.lotsToShares (today.lastLots);
    quote.time = today.lastTime;
    quote.outer = static_cast<double> (units.lotsToShares (today.bought));
    quote.inner = static_cast<double> (quote.volume) - quote.outer;
    fillDerivedFigures (quote);
    fillMoves (today, facts.close3Days, facts.close5Days, quote);
    quote.volumeRatio = volumeRatioOf (static_cast<double> (today.lots), facts.lotsPerMinute, progressOf (facts, present));
    const auto afterClose = afterHours (share, facts.bar, present.afterHoursMinutes);
    quote.afterHoursVolume = afterClose.volume;
    quote.afterHoursAmount = afterClose.amount;
}

// Fills in what is known of a share now. Money flows, orders, the latest trade and the number of trades take time: they are found only if wanted.
void Quotes::fillShare (const Share& share, const Present& present, const WantedFigures& wanted, Snapshot& result) const
{
    DayFacts facts;                                      // `shares.snapshot` fills them in
    const auto today = shares.snapshot (share, present.day, present.progress, wanted.figuresOfTrade, &facts);
    const auto& bar = facts.bar;
    auto& quote = result.quote;
    quote.previousClose = bar.units.priceToYuan (bar.previousClose);
    quote.limitUp = upperLimitInYuan (bar);
    quote.limitDown = lowerLimitInYuan (bar);
    const double latestPrice = today.opened ? bar.units.priceToYuan (today.last) : quote.previousClose;
    fillCompanyValue (facts, latestPrice * facts.circulatingShares, latestPrice * facts.totalShares, quote);
    if (today.opened)
    {
        fillTrades (share, facts, today, present, quote);
        if (! share.isBShare())
            fillFlows (flowsInYuan (today, bar.units), result.flows);    // all 0 if `wanted` doesn't include them
    }
    if (today.opened && wanted.orders)
        fillOrders (share, facts, today, present, result.orders);
    fillLongerFlows (facts, result.flows);
}

// Fills in the wanted figures of an index or a sector. Nobody counts their trades.
void Quotes::fillBlock (int indexOrSector, const Present& present, const WantedFigures& wanted, Snapshot& result) const
{
    const unsigned allButTradeCount = wanted.figuresOfTrade & ~ShareDays::withTradeCount;
    const auto today = blocks.snapshot (indexOrSector, present.day, present.progress, allButTradeCount, wanted.highestLowestAverage);
    auto& quote = result.quote;
    quote.previousClose = pointsOf (today->previousClose);
    quote.rising = today->rising;
    quote.falling = today->falling;
    fillCompanyValue (*today, today->circulatingValue, today->totalValue, quote);
    if (today->opened)
    {
        fillTradesOfBlock (*today, present, quote);
        fillFlows (today->flows, result.flows);
        if (today->leader >= 0)                          // one of its shares was traded
            quote.leadingStock = directory.shares()[size_t (today->leader)].info->code;
    }
    fillLongerFlows (*today, result.flows);
}

// Finds the wanted figures of a share, an index or a sector.
Snapshot Quotes::findFigures (const v1::ObjInfo& info, const Present& present, const WantedFigures& wanted) const
{
    Snapshot result;
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, wanted, result);
    else
        fillBlock (directory.findBlock (info.code), present, wanted, result);
    return result;
}

// What is known of a share, an index or a sector now. An index or a sector only has its highest, lowest and average points if these are wanted.
Snapshot Quotes::snapshot (const v1::ObjInfo& info, const Present& present, bool wantsHighestLowestAverage) const
{
    auto result = findFigures (info, present, { .highestLowestAverage = wantsHighestLowestAverage });
    result.quote.code = result.flows.code = result.orders.code = info.code;
    result.quote.name = result.flows.name = result.orders.name = info.name;
    result.orders.previousClose = result.quote.previousClose;    // some figures are part of two records
    result.quote.orderRatio = result.orders.orderRatio;
    result.quote.mainForceNet = static_cast<double> (result.flows.mainForceNet);
    result.isBeforeAuction = present.isBeforeAuction();
    if (result.quote.time == 0)                          // nothing was traded today
        result.quote.time = present.midnight + clock_times::dayChange;   // 9:00, when the exchange changes to the new day
    return result;
}

// One figure of a share, an index or a sector; NaN: it isn't known.
double Quotes::value (const v1::ObjInfo& info, const Present& present, int fieldId) const
{
    const auto figures = findFigures (info, present, figuresNeededFor (fieldId));
    const bool hasTrade = figures.quote.last > 0;
    if (! hasTrade && ! isKnownWithoutTrade (fieldId))
        return dvex::unknown;
    return valueOf (figures, fieldId);
}

// What was traded of an index or a sector today after a time: one entry for each minute that is over.
std::vector<v1::Tick> Quotes::ticksOfBlock (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const int indexOrSector = directory.findBlock (info.code);
    if (blocks.isFromFile (indexOrSector))                       // a file has no minutes
        return {};
    const Progress startOfRunningMinute { .minute = present.progress.minute, .threeSecondSlots = 0 };
    std::vector<v1::Tick> list;
    int minute = 0;
    for (const auto& bar : blocks.minutes (indexOrSector, present.day, startOfRunningMinute))
    {
        const auto end = slotTime (present.midnight, minute, slotsPerMinute);
        if (end > after && bar.volume > 0)
            list.push_back ({ .code = info.code, .time = end, .price = pointsOf (bar.last), .volume = bar.volume, .auction = isAuction (minute) });
        ++minute;
    }
    return list;
}

// The trades of a share, an index or a sector today after a time.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);
    const auto facts = shares.facts (*share, present.day);
    const auto minutes = shares.minutesOfToday (*share, present.day);
    return minutes != nullptr ? listTrades (info.code, facts.bar, *minutes, progressOf (facts, present), after) : std::vector<v1::Tick>();
}

// How many shares were bought and sold at each price today.
std::vector<v1::stPriVol> Quotes::priceVolumes (std::string_view code, const Present& present) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return {};
    const auto facts = shares.facts (*share, present.day);
    const auto& units = facts.bar.units;
    const auto minutesOfToday = shares.minutesOfDay (*share, facts.bar);
    if (minutesOfToday == nullptr)
        return {};
    const auto lotsByPrice = estimateVolumesByPrice (shares, *share, facts.bar, *minutesOfToday, progressOf (facts, present));
    std::vector<v1::stPriVol> list;
    for (const auto& [price, lots] : lotsByPrice)
        list.push_back ({ .price = units.priceToYuan (price), .buy = units.lotsToShares (lots.bought), .sell = units.lotsToShares (lots.sold) });
    return list;
}

} // namespace market
