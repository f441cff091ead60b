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

// Picks one figure out of all that is known of a share, an index or a sector.
// Whoever ranks or filters securities by a figure asks for it by the id of its field.
double valueOf (const Snapshot& snapshot, int fieldId)
{
    using namespace fieldIds;
    const auto& quote = snapshot.quote;
    switch (fieldId)
    {
        // Some fields have two ids, and callers may use either.
        case price: case samePrice: return quote.last;
        case mainForceNet: case sameMainForceNet: return static_cast<double> (snapshot.flows.mainForceNet);

        // Inner volume: shares sold to waiting buyers. Outer volume: shares bought from waiting sellers.
        case soldVolume:       return quote.inner;
        case boughtVolume:     return quote.outer;

        // The value of a company, divided by its profit (price to earnings) and by its equity (price to book value).
        case pe:               return quote.pe;
        case pb:               return quote.pb;

        case previousClose:    return quote.previousClose;
        case opening:          return quote.open;
        case highest:          return quote.high;
        case lowest:           return quote.low;
        case volume:           return static_cast<double> (quote.volume);
        case amount:           return quote.amount;
        case lastVolume:       return static_cast<double> (quote.lastVolume);
        case changeInYuan:     return quote.change;
        case change:           return quote.changePercent;
        case speed:            return quote.speed;
        case amplitude:        return quote.amplitude;
        case averagePrice:     return quote.averagePrice;
        case orderRatio:       return snapshot.orders.orderRatio;
        case volumeRatio:      return quote.volumeRatio;
        case rising:           return quote.rising;
        case falling:          return quote.falling;
        case limitUp:          return quote.limitUp;
        case limitDown:        return quote.limitDown;
        case change3Days:      return quote.change3Days;
        case change5Days:      return quote.change5Days;
        case change1Minute:    return quote.change1Minute;
        case change5Minutes:   return quote.change5Minutes;
        case turnover:         return quote.turnover;
        case circulatingValue: return quote.circulatingValue;
        case totalValue:       return quote.totalValue;
        case mainForceNet3Days:  return static_cast<double> (snapshot.flows.mainForceNet3Days);
        case mainForceNet5Days:  return static_cast<double> (snapshot.flows.mainForceNet5Days);
        case mainForceNet10Days: return static_cast<double> (snapshot.flows.mainForceNet10Days);
        default:               return 0;
    }
}

// Volumes count lots. A lot is mostly 100 shares, but a single share if the prices come from a file.
int lotsPer100Shares (const DayBar& bar) { return 100 / bar.units.sharesPerLot; }

// Makes up how many trades a share has had today: at least one in each slot of three seconds with trade. On busy days, single trades are larger.
int64_t estimateTradeCount (const DayBar& bar, const ShareSnapshot& today)
{
    const auto hundredsOfDay = bar.lots / lotsPer100Shares (bar), hundredsPerTrade = 4 + hundredsOfDay / 30000;
    return today.slotsWithTrade + (today.lots - today.slotsWithTrade) / lotsPer100Shares (bar) / hundredsPerTrade;
}

void addToTotals (int64_t lots, int slotsWithTrade, ShareSnapshot& totals) { totals.lots += lots; totals.slotsWithTrade += slotsWithTrade; }
int countMinutesBegun (Progress progress) { return std::min (progress.minute + 1, tradingMinutesPerDay); }

// Adds a minute to the list of a share's trades, with one entry for each slot of three seconds that has trade.
// `totals` sums up what was traded since the day's opening. The number of trades is estimated from these sums.
void addMinute (const std::string& code, const DayBar& bar, int minute, const SlotTrades& slots, ShareSnapshot& totals, std::vector<v1::Tick>& list)
{
    int slotNumber = 0;
    for (const auto& slot : slots)
    {
        ++slotNumber;
        if (! slot.hasTrade())
            continue;

        // Estimates how many trades the day had before this slot, adds the slot to `totals`, and estimates once more.
        const auto tradesBeforeSlot = estimateTradeCount (bar, totals);
        constexpr int slotsWithTrade = 1;
        addToTotals (slot.lots, slotsWithTrade, totals);
        const auto tradesAfterSlot = estimateTradeCount (bar, totals);

        const auto time = slotTime (midnightOf (bar.day), minute, slotNumber);
        list.push_back ({ .code = code, .time = time, .price = bar.units.priceToYuan (slot.lastPrice), .volume = bar.units.lotsToShares (slot.lots),
                          .tradeCount = tradesAfterSlot - tradesBeforeSlot, .auction = isAuction (minute) });
    }
}

// Sums up what was traded on a day before a minute: the lots (bundles of shares), and in how many slots of three
// seconds there was trade. The number of single trades is estimated from both.
ShareSnapshot totalsBefore (int firstMinute, const DayPath& day)
{
    ShareSnapshot totals;
    for (int minute = 0; minute < firstMinute; ++minute)
        addToTotals (day[minute].lots, day.view().countSlotsWithTrade (minute), totals);
    return totals;
}

// Lists the trades of a share on a day that were made after a time, up to now.
std::vector<v1::Tick> listTrades (const std::string& code, const DayBar& bar, const DayPath& day, Progress now, int64_t after)
{
    const int firstMinute = progressAt (midnightOf (bar.day), after).minute;

    // addMinute() needs to know what was traded since the day's opening, and adds each minute to these totals.
    auto totals = totalsBefore (firstMinute, day);
    std::vector<v1::Tick> list;
    for (int minute = firstMinute; minute < countMinutesBegun (now); ++minute)
        addMinute (code, bar, minute, tradesSoFar (day, minute, now), totals, list);

    // The first minute may have begun before `after`.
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

// Adds a trade to the numbers of lots that were bought and sold at each price. `boughtLots` of its lots were bought.
void addTrade (const SlotTrade& trade, int64_t boughtLots, VolumesByPrice& volumes)
{
    // A trade has up to three prices. The bought lots go to the last price first, and what is left to the others.
    boughtLots -= addLotsAndCountBought (trade.lotsAtLastPrice(), trade.lastPrice, boughtLots, volumes);
    boughtLots -= addLotsAndCountBought (trade.lotsAtOtherPrice, trade.otherPrice, boughtLots, volumes);
    addLotsAndCountBought (trade.lotsAtThirdPrice, trade.thirdPrice, boughtLots, volumes);
}

// Adds the trades of a minute to the numbers of lots that were bought and sold at each price.
// Of each trade, the same part counts as bought: `partBought`, such as 3 of 10 lots.
void addTrades (const SlotTrades& trades, PartBought partBought, VolumesByPrice& volumes)
{
    int64_t lotsSoFar = 0, boughtBefore = 0;
    for (const auto& trade : trades)
    {
        // Only the running sum is rounded to whole lots. If each trade were rounded, the errors would add up.
        lotsSoFar += trade.lots;
        const int64_t boughtSoFar = partBought.bought * lotsSoFar / partBought.ofLots;
        addTrade (trade, boughtSoFar - boughtBefore, volumes);
        boughtBefore = boughtSoFar;
    }
}

// Estimates how many lots of a share were bought and sold at each price of a day until now.
// A lot counts as bought if the buyer accepted a waiting seller's price, and as sold if it was the other way round.
VolumesByPrice estimateVolumesByPrice (const ShareDays& shares, const Share& share, const DayBar& bar, const DayPath& day, Progress now)
{
    VolumesByPrice volumes;

    // `flows` makes up how much was bought and sold in each minute. It must be given all minutes in their order.
    auto flows = shares.flowCounterAtOpening (share, bar);
    for (int minute = 0; minute < countMinutesBegun (now); ++minute)
    {
        flows.addMinute (day[minute], day.firstPriceOf (minute), shares.randomBitsOfFlows (share, bar.day, minute));

        // Finds which part of the minute's lots was bought, such as 3 of 10. If the minute is still running, it has
        // been simulated to its end, and the part is that of the whole minute.
        const PartBought partBought { .bought = flows.lotsBoughtInLatestMinute(), .ofLots = day[minute].lots };

        // Adds the minute's trades until now. The same part of their lots counts as bought.
        if (partBought.ofLots > 0)
            addTrades (tradesSoFar (day, minute, now), partBought, volumes);
    }
    return volumes;
}

enum Direction { down = -1, up = 1 };

bool isBetween (int price, int one, int other) { return std::min (one, other) < price && price < std::max (one, other); }

// Finds the next higher or lower price at which the simulated investors order a share.
// Cheap shares are ordered at every possible price, and expensive ones only at some, which are called levels.
int nextPrice (int price, Direction direction, const DayBar& bar, const ShareSnapshot& today)
{
    int nearest = levelBeside (price, direction);

    // Orders also wait at the highest and the lowest price that the day allows, and at the price of the next trade,
    // which the simulation knows in advance.
    for (const int specialPrice : { bar.upperLimit, bar.lowerLimit, today.priceOfNextTrade })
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

// After the day's close, shares of the STAR market, which is for young companies, are traded for 26 more minutes, all
// at the closing price. This function makes up how much of a share is traded in the first `minutes` of these 26.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    // On two of ten days, picked by chance, nobody trades after hours.
    const auto seedOfDay = randomBits (model.seedOf (share), forAfterHoursTrade, static_cast<uint64_t> (bar.day));
    const bool isDayWithTrade = bar.traded && seedOfDay % 10 < 8;
    if (! share.isTradedAfterHours() || ! isDayWithTrade || minutes <= 0)
        return {};

    // The volume grows evenly until the latest trade, which was up to 0.8 minutes ago, by chance. As this is less than
    // a minute, the volume never shrinks from one minute to the next.
    const bool isOver = minutes == afterHoursMinutesPerDay;
    const double minutesSinceLatestTrade = isOver ? 0 : 0.8 * randomFraction (seedOfDay, static_cast<uint64_t> (minutes));
    const double partSoFar = (minutes - minutesSinceLatestTrade) / afterHoursMinutesPerDay;
    const auto lots = static_cast<int64_t> (lotsAfterClose (bar, seedOfDay) * partSoFar);
    return { .volume = bar.units.lotsToShares (lots), .amount = bar.units.amountToYuan (lots * bar.close) };
}

static int roundDown (int value, int step) { return value / step * step; }
static int smallRandomNumber (uint64_t bits, int end) { return static_cast<int> (bits & 0xff) % end; }
static int stepsBetweenChanges (uint64_t seedOfPrice) { return 2 + smallRandomNumber (seedOfPrice >> 40, 9); }   // 2 to 10 steps of three seconds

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

// Makes up how much investors want to trade at a price now, compared with the usual amount (1).
// This demand changes every 6 to 30 seconds. Each price has its own clock, so that not all prices change at once.
static double demandAtPrice (int price, const Present& present, uint64_t seedOfShare)
{
    const auto seedOfPrice = randomBits (seedOfShare, forOrdersAtPrice, static_cast<uint64_t> (price));

    // The clock counts steps of three seconds. With a change every 4 steps, the latest change at time 11 was at time 8.
    const int timeNow = timeOnClockOfPrice (seedOfPrice, present);
    const int timeOfLatestChange = roundDown (timeNow, stepsBetweenChanges (seedOfPrice));

    // demandAtTime() moves slowly. Each change also adds or takes away up to 6 percent by chance.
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

// How many lots are usually ordered at a price: as many as are traded in 15 seconds, but at least 300 shares.
static double usualLotsOrdered (const DayFacts& facts) { return std::max (3.0 * lotsPer100Shares (facts.bar), facts.lotsPerMinute / 4); }

// Turns the lots of an order into shares: at least 100, the smallest order.
static int64_t sharesOfOrder (double lots, const DayBar& bar)
{
    return bar.units.lotsToShares (std::max<int64_t> (lotsPer100Shares (bar), static_cast<int64_t> (lots)));
}

// Makes up how many shares investors want to buy or sell at a price, for the list of orders that wait at the exchange.
static int64_t sharesOrderedAt (int price, const DayFacts& facts, const ShareSnapshot& today, const Present& present, uint64_t seedOfShare)
{
    if (price == noPrice)
        return 0;
    double lots = usualLotsOrdered (facts);

    // Very many orders wait once the share has reached the highest or lowest price that is allowed on the day.
    const bool hasReachedLimit = price == today.last && isPriceLimit (price, facts.bar);
    if (hasReachedLimit)
        lots *= 60;
    lots *= demandAtPrice (price, present, seedOfShare);
    return sharesOfOrder (lots, facts.bar);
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

// Makes up the orders for a share that wait at the simulated exchange: the five best prices at which investors want to
// buy (bids) and to sell (asks), with the number of shares ordered at each. Missing prices are 0.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;

    // All random numbers of the share follow from this seed, so the same moment always has the same orders.
    const auto seedOfShare = model.seedOf (share);
    const auto best = findBestPrices (bar, today, seedOfShare, present.progress.minute);
    const auto bids = listPrices (best.bid, down, bar, today);
    const auto asks = listPrices (best.ask, up, bar, today);
    for (size_t i = 0; i < bids.size(); ++i)
    {
        orders.bid[i] = bar.units.priceToYuan (bids[i]);
        orders.ask[i] = bar.units.priceToYuan (asks[i]);
        orders.bidVolume[i] = sharesOrderedAt (bids[i], facts, today, present, seedOfShare);
        orders.askVolume[i] = sharesOrderedAt (asks[i], facts, today, present, seedOfShare);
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

// Fills in the price of the day before, and the highest and the lowest price that are allowed today.
static void fillFixedPrices (const DayBar& bar, v1::Dyna& quote)
{
    quote.previousClose = bar.units.priceToYuan (bar.previousClose);
    quote.limitUp = upperLimitInYuan (bar);
    quote.limitDown = lowerLimitInYuan (bar);
}

// Fills in what a company is worth. Until the first trade of the day, the price of the day before counts.
static void fillValueOfShares (const DayFacts& facts, const ShareSnapshot& today, v1::Dyna& quote)
{
    const double price = facts.bar.units.priceToYuan (today.opened ? today.last : facts.bar.previousClose);
    fillCompanyValue (facts, price * facts.circulatingShares, price * facts.totalShares, quote);
}

// Fills in what is known of a share now. Some figures take time to find: they stay 0 unless they are `wanted`.
void Quotes::fillShare (const Share& share, const Present& present, const WantedFigures& wanted, Snapshot& result) const
{
    // `today` is what has been traded until now, and `facts` stay the same all day.
    DayFacts facts;
    const auto today = shares.snapshot (share, present.day, present.progress, wanted.figuresOfTrade, &facts);
    fillFixedPrices (facts.bar, result.quote);
    fillValueOfShares (facts, today, result.quote);
    if (today.opened)
        fillTrades (share, facts, today, present, result.quote);

    // Flows are the money that large and small investors have moved. B shares, traded in foreign money, have none.
    if (today.opened && ! share.isBShare())
        fillFlows (flowsInYuan (today, facts.bar.units), result.flows);
    if (today.opened && wanted.orders)
        fillOrders (share, facts, today, present, result.orders);

    // Sums up the flows of several days: today's and those of the days before. For B shares, all of them are 0.
    fillLongerFlows (facts, result.flows);
}

// Fills in what is known of an index or a sector now, which the code calls a block: it sums up what its shares do.
// Some figures take time to find: they are left out unless they are `wanted`.
void Quotes::fillBlock (int indexOrSector, const Present& present, const WantedFigures& wanted, Snapshot& result) const
{
    // The number of trades is only given for single shares, so it needn't be counted here.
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

        // Flows are the money that large and small investors have moved today.
        fillFlows (today->flows, result.flows);

        // The leader is the share that has risen most. There is none if no share of the block was traded.
        if (today->leader >= 0)
            quote.leadingStock = directory.shares()[size_t (today->leader)].info->code;
    }

    // Sums up the flows of several days: today's, which are 0 if there was no trade yet, and those of the days before.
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

// Puts together all that users see of a share, an index or a sector now: its quote, its money flows and its orders.
// The highest, lowest and average points of an index or a sector take long to find, so they are left out if not wanted.
Snapshot Quotes::snapshot (const v1::ObjInfo& info, const Present& present, bool wantsHighestLowestAverage) const
{
    auto result = findFigures (info, present, { .highestLowestAverage = wantsHighestLowestAverage });
    result.quote.code = result.flows.code = result.orders.code = info.code;
    result.quote.name = result.flows.name = result.orders.name = info.name;

    // Some figures are part of two records.
    result.orders.previousClose = result.quote.previousClose;
    result.quote.orderRatio = result.orders.orderRatio;
    result.quote.mainForceNet = static_cast<double> (result.flows.mainForceNet);

    // True if the first auction of a new day hasn't begun: the program then clears the figures of the day before.
    result.isBeforeAuction = present.isBeforeAuction();

    // Without a trade today, the quote gets the time at which the exchange changed to this day: 9:00.
    if (result.quote.time == 0)
        result.quote.time = present.midnight + clock_times::dayChange;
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

// Lists what was traded of an index or a sector today, later than `after`: one entry for each minute that is over.
// An index or a sector isn't traded itself: its volume is that of all its shares.
std::vector<v1::Tick> Quotes::ticksOfBlock (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    // If the prices come from a file, only whole days are known.
    const int indexOrSector = directory.findBlock (info.code);
    if (blocks.isFromFile (indexOrSector))
        return {};

    // Asks for the minutes up to the beginning of the running one, so that this one is left out.
    const Progress startOfRunningMinute { .minute = present.progress.minute, .threeSecondSlots = 0 };
    std::vector<v1::Tick> list;
    int minute = 0;
    for (const auto& bar : blocks.minutes (indexOrSector, present.day, startOfRunningMinute))
    {
        // A minute has 20 slots of three seconds, and ends with the last one.
        constexpr int lastSlot = slotsPerMinute;
        const auto timeOfEnd = slotTime (present.midnight, minute, lastSlot);
        if (timeOfEnd > after && bar.volume > 0)
            list.push_back ({ .code = info.code, .time = timeOfEnd, .price = pointsOf (bar.last), .volume = bar.volume, .auction = isAuction (minute) });
        ++minute;
    }
    return list;
}

// Lists the trades of a share, an index or a sector today that were made later than `after`.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);
    const auto facts = shares.facts (*share, present.day);
    const auto minutesOfToday = shares.minutesOfToday (*share, present.day);

    // The share isn't traded today.
    if (minutesOfToday == nullptr)
        return {};
    return listTrades (info.code, facts.bar, *minutesOfToday, progressOf (facts, present), after);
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
