#include "Quotes.h"

#include <algorithm>
#include <array>
#include <numeric>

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

// How far the latest day of a share, an index or a sector has come.
template <typename Day> Progress progressOf (const Day& day, const Present& present) { return day.isFromFile ? wholeDay : present.progress; }

// How busy trade is today: what was traded in a minute on average, compared with the five days before. 0: there was no trade on these.
double volumeRatioOf (double volumeToday, double usualVolumePerMinute, Progress progress)
{
    const int minutesOfTrade = std::clamp (progress.minute, 1, tradingMinutesPerDay - 1);
    const double volumePerMinute = volumeToday / minutesOfTrade;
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

// Counts the trades of a share since the opening.
struct TradeCounter
{
    const DayBar& bar;
    int64_t lots = 0, slotsWithTrade = 0;                // a slot is three seconds
    void add (int64_t newLots, int64_t newSlotsWithTrade) { lots += newLots; slotsWithTrade += newSlotsWithTrade; }
    int64_t count() const { return countTradesSoFar (bar, lots, slotsWithTrade); }
};

// Lists the trades of one minute so far: one entry for each three seconds with trade.
void listMinute (const std::string& code, const DayPath& day, int minute, Progress progress, TradeCounter& counter, std::vector<v1::Tick>& list)
{
    const auto& bar = counter.bar;
    SlotTrades trades;
    day.fillTrades (minute, trades);
    for (int slot = 1; slot <= countSlotsOver (minute, progress); ++slot)
    {
        const auto& trade = trades[at (slot - 1)];
        if (! trade.hasTrade())
            continue;
        const auto countBefore = counter.count();
        counter.add (trade.lots, 1);
        const auto count = counter.count() - countBefore, time = slotTime (midnightOf (bar.day), minute, slot);
        list.push_back ({ code, time, bar.scale.price (trade.price), bar.scale.shares (trade.lots), count, isAuction (minute) });
    }
}

// Lists a share's trades of a day after a time.
std::vector<v1::Tick> listTrades (const std::string& code, const DayBar& bar, const DayPath& day, Progress progress, int64_t after)
{
    TradeCounter counter { bar };
    std::vector<v1::Tick> list;
    for (int minute = 0; minute < countMinutesBegun (progress); ++minute)
        if (endOfMinute (midnightOf (bar.day), minute) <= after)
            counter.add (day[minute].lots, day.view().countSlotsWithTrade (minute));
        else
            listMinute (code, day, minute, progress, counter, list);
    std::erase_if (list, [after] (const v1::Tick& trade) { return trade.time <= after; });
    return list;
}

struct BoughtAndSold { int64_t bought = 0, sold = 0; };  // lots
using VolumesByPrice = std::map<int, BoughtAndSold>;

// Adds a trade to the volumes of its prices. `bought` of its lots are purchases, the others are sales.
void addTrade (const SlotTrade& trade, int64_t bought, VolumesByPrice& volumes)
{
    const std::pair<int, int64_t> lotsByPrice[] = { { trade.price, trade.lotsAtLastPrice() }, { trade.otherPrice, trade.lotsAtOtherPrice },
                                                    { trade.thirdPrice, trade.lotsAtThirdPrice } };
    for (const auto& [price, lots] : lotsByPrice)
    {
        if (lots == 0)
            continue;
        const auto boughtHere = std::min (bought, lots);
        auto& volume = volumes[price];
        volume.bought += boughtHere;
        volume.sold += lots - boughtHere;
        bought -= boughtHere;
    }
}

// Adds the trades of a minute to the volumes of their prices. The minute's purchases are spread evenly over its trades.
void addTrades (std::span<const SlotTrade> trades, int64_t lotsOfMinute, int64_t boughtInMinute, VolumesByPrice& volumes)
{
    int64_t lotsSoFar = 0, boughtSoFar = 0;
    for (const auto& trade : trades)
    {
        lotsSoFar += trade.lots;
        const auto boughtBefore = boughtSoFar;
        boughtSoFar = boughtInMinute * lotsSoFar / lotsOfMinute;
        addTrade (trade, boughtSoFar - boughtBefore, volumes);
    }
}

// Makes up how many lots of a share were bought and sold at each price of a day.
VolumesByPrice sumUpByPrice (const ShareDays& shares, const Share& share, const DayBar& bar, const DayPath& day, Progress progress)
{
    VolumesByPrice volumes;
    SlotTrades trades;
    auto flows = shares.flowsAtOpening (share, bar);
    for (int minute = 0; minute < countMinutesBegun (progress); ++minute)
    {
        flows.addMinute (day[minute], day.firstPriceOf (minute), shares.randomBitsOfFlows (share, bar.day, minute));
        if (day[minute].lots == 0)
            continue;
        day.fillTrades (minute, trades);
        const auto tradesSoFar = std::span (trades).first (at (countSlotsOver (minute, progress)));
        addTrades (tradesSoFar, day[minute].lots, flows.lotsBoughtInLatestMinute(), volumes);
    }
    return volumes;
}

constexpr int up = 1, down = -1;          // directions in which prices are looked for

bool isBetween (int price, int one, int other) { return std::min (one, other) < price && price < std::max (one, other); }

// The nearest price above or below another one at which investors have placed orders.
int nextLevel (int price, int direction, const DayBar& bar, const ShareSnapshot& today)
{
    int nearest = levelBeside (price, direction);
    for (const int priceWithOrders : { bar.upperLimit, bar.lowerLimit, today.priceOfWaitingOrder })
        if (isBetween (priceWithOrders, price, nearest))
            nearest = priceWithOrders;
    return nearest;
}

// Whether the latest trade was made by a buyer, who paid what a seller asked. Buyers raise the price; if it hasn't moved, chance decides.
bool didBuyerComeLast (const ShareSnapshot& today, uint64_t seed, int minute)
{
    if (today.last != today.minuteAgo)
        return today.last > today.minuteAgo;
    return (randomBits (seed, latestBuyers, static_cast<uint64_t> (minute)) & 1) != 0;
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

// The highest price that buyers offer for a share. 0: nobody buys, as it has fallen to the lowest price that is allowed today.
int findBestBid (const DayBar& bar, const ShareSnapshot& today, bool isLatestPriceAsked)
{
    if (today.last <= bar.lowerLimit)
        return 0;
    const bool isHighestAllowed = today.last >= bar.upperLimit;
    return isLatestPriceAsked && ! isHighestAllowed ? nextLevel (today.last, down, bar, today) : today.last;
}

// The lowest price that sellers ask for a share. 0: nobody sells, as it has risen to the highest price that is allowed today.
int findBestAsk (const DayBar& bar, const ShareSnapshot& today, bool isLatestPriceAsked)
{
    if (today.last >= bar.upperLimit)
        return 0;
    const bool isLowestAllowed = today.last <= bar.lowerLimit;
    return isLatestPriceAsked || isLowestAllowed ? today.last : nextLevel (today.last, up, bar, today);
}

// Fills in how much of a share was bought and sold today, and the money that flowed in and out.
void fillFlowsOfShare (const Share& share, const DayBar& bar, const ShareSnapshot& today, Snapshot& result)
{
    auto& quote = result.quote;
    quote.outer = static_cast<double> (bar.scale.shares (today.bought));
    quote.inner = static_cast<double> (quote.volume) - quote.outer;
    if (! share.isBShare())
        fillFlows (inWholeYuan (today.flows, bar.scale, today.amount), result);
}
} // namespace

Quotes::Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b)
{
}

// Makes up what is traded of a share in the first minutes after the close.
AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto random = randomBits (model.seedOf (share), afterHoursTrade, static_cast<uint64_t> (bar.day));
    const bool isDayWithBuyers = random % 10 < 8;
    if (share.board != Board::star || ! bar.traded || ! isDayWithBuyers || minutes <= 0)
        return {};
    const double partOfDay = 0.0004 + 0.003 * randomFraction (randomBits (random));
    const auto lots = std::max<int64_t> (afterHoursMinutesPerDay, static_cast<int64_t> (static_cast<double> (bar.lots) * partOfDay));
    const double irregularity = 0.8 * randomFraction (random, static_cast<uint64_t> (minutes));
    const double partSoFar = minutes >= afterHoursMinutesPerDay ? 1 : (minutes - irregularity) / afterHoursMinutesPerDay;
    const auto lotsSoFar = static_cast<int64_t> (static_cast<double> (lots) * partSoFar);
    return { bar.scale.shares (lotsSoFar), bar.scale.yuan (lotsSoFar * bar.close) };
}

static int smallRandomNumber (uint64_t bits, int end) { return static_cast<int> (bits & 0xff) % end; }

// When the orders at a price changed last, counted in steps of three seconds. Each price has its own rhythm.
static int latestChangeOfOrders (uint64_t keyOfPrice, const Present& present)
{
    const int delay = smallRandomNumber (keyOfPrice >> 20, 60), stepsBetweenChanges = 2 + smallRandomNumber (keyOfPrice >> 40, 9);
    const int minutes = present.day * tradingMinutesPerDay + present.progress.minute;
    const int steps = minutes * slotsPerMinute + present.progress.slots + delay;
    return steps - steps % stepsBetweenChanges;
}

// Draws how much investors want to trade, compared with the usual amount (1): often little, seldom much.
static double drawDemand (uint64_t key, int number)
{
    const double luck = randomFraction (key, static_cast<uint64_t> (number));
    return 0.25 + 2.2 * luck * luck;
}

// Makes up how much investors want to trade at a price now, compared with the usual amount (1). It moves from one random value to the next.
double Quotes::demandAt (const Share& share, const Present& present, int price) const
{
    constexpr int timeBetweenValues = 60;
    const auto key = randomBits (model.seedOf (share), ordersAtPrice, static_cast<uint64_t> (price));
    const int time = latestChangeOfOrders (key, present), value = time / timeBetweenValues;
    const double wayToNext = static_cast<double> (time % timeBetweenValues) / timeBetweenValues;
    const double demand = drawDemand (key, value) * (1 - wayToNext) + drawDemand (key, value + 1) * wayToNext;
    const double smallDeviation = 0.94 + 0.12 * randomFraction (key, orderChanges, static_cast<uint64_t> (time));
    return demand * smallDeviation;
}

// Makes up how many shares investors want to buy or sell at a price. Many wait once a share has reached a price limit of the day.
int64_t Quotes::sharesOrderedAt (int price, const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present) const
{
    if (price == 0)
        return 0;
    const auto& bar = facts.bar;
    const int smallestOrder = unitsPerLot (bar);
    const double usualOrders = std::max (3.0 * smallestOrder, facts.lotsPerMinute / 4);
    const bool isLimitReached = price == today.last && (price == bar.upperLimit || price == bar.lowerLimit);
    const double ordered = usualOrders * (isLimitReached ? 60 : 1) * demandAt (share, present, price);
    return bar.scale.shares (std::max<int64_t> (smallestOrder, static_cast<int64_t> (ordered)));
}

static bool isAllowed (int price, const DayBar& bar) { return price > 0 && price >= bar.lowerLimit && price <= bar.upperLimit; }

// Lists five prices with orders, from the best one `up` or `down`. 0: the day's price limits allow no more.
static std::array<int, 5> listLevels (int bestPrice, int direction, const DayBar& bar, const ShareSnapshot& today)
{
    std::array<int, 5> levels {};
    int price = bestPrice;
    for (size_t i = 0; i < levels.size() && isAllowed (price, bar); ++i)
    {
        levels[i] = price;
        price = nextLevel (price, direction, bar, today);
    }
    return levels;
}

// Fills in by how much the orders of buyers exceed those of sellers: in shares, and in percent of all orders.
static void compareOrders (v1::FiveOrder& orders)
{
    const double bids = std::accumulate (std::begin (orders.bidVolume), std::end (orders.bidVolume), 0.0);
    const double asks = std::accumulate (std::begin (orders.askVolume), std::end (orders.askVolume), 0.0);
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;
}

// Fills in the five best prices at which investors want to buy (bids) and to sell (asks), with the shares ordered at each.
void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareSnapshot& today, const Present& present, v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;
    const bool isLatestPriceAsked = didBuyerComeLast (today, model.seedOf (share), present.progress.minute);
    const auto bids = listLevels (findBestBid (bar, today, isLatestPriceAsked), down, bar, today);
    const auto asks = listLevels (findBestAsk (bar, today, isLatestPriceAsked), up, bar, today);
    for (size_t i = 0; i < bids.size(); ++i)
    {
        orders.bid[i] = bar.scale.price (bids[i]);
        orders.ask[i] = bar.scale.price (asks[i]);
        orders.bidVolume[i] = sharesOrderedAt (bids[i], share, facts, today, present);
        orders.askVolume[i] = sharesOrderedAt (asks[i], share, facts, today, present);
    }
    compareOrders (orders);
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
    q.averagePrice = static_cast<double> (today.amount) / static_cast<double> (today.lots) / scale.stepsPerYuan;
    q.tradeCount = countTradesSoFar (facts.bar, today.lots, today.slotsWithTrade);
    q.lastVolume = scale.shares (today.lastLots);
    q.time = today.lastTime;
    fillDerivedFigures (q);
    fillMoves (today, facts.close3Days, facts.close5Days, q);
    q.volumeRatio = volumeRatioOf (static_cast<double> (today.lots), facts.lotsPerMinute, progressOf (facts, present));
    const auto after = afterHours (share, facts.bar, present.afterHoursMinutes);
    q.afterHoursVolume = after.volume;
    q.afterHoursAmount = after.amount;
}

// Fills in the quote of a share, and its order book if `withOrders`. `figures`: what the caller needs to know of its trade.
void Quotes::fillShare (const Share& share, const Present& present, unsigned figures, bool withOrders, Snapshot& result) const
{
    DayFacts facts;
    const auto today = shares.snapshot (share, present.day, present.progress, figures, &facts);
    const auto& bar = facts.bar;
    auto& quote = result.quote;
    quote.previousClose = bar.scale.price (bar.previousClose);
    quote.limitUp = upperLimitOf (bar);
    quote.limitDown = lowerLimitOf (bar);
    const double price = today.opened ? bar.scale.price (today.last) : quote.previousClose;
    fillCompanyValue (facts, price * facts.circulatingShares, price * facts.totalShares, quote);
    if (today.opened)
    {
        fillTrades (share, facts, today, present, quote);
        fillFlowsOfShare (share, bar, today, result);
        if (withOrders)
            fillOrders (share, facts, today, present, result.orders);
    }
    fillLongerFlows (facts, result.flows);
}

// Fills in the quote of an index or a sector, with its highest and lowest points if `withRange`. `figures`: what else the caller needs.
void Quotes::fillBlock (int block, const Present& present, unsigned figures, bool withRange, Snapshot& result) const
{
    const auto today = blocks.snapshot (block, present.day, present.progress, figures, withRange);
    auto& quote = result.quote;
    quote.previousClose = pointsOf (today->previousClose);
    quote.rising = today->rising;
    quote.falling = today->falling;
    fillCompanyValue (*today, today->circulatingValue, today->totalValue, quote);
    if (today->opened)
    {
        fillTradesOfBlock (*today, present, quote);
        fillFlows (today->flows, result);
        if (today->leader >= 0)
            quote.leadingStock = directory.shares()[static_cast<size_t> (today->leader)].info->code;
    }
    fillLongerFlows (*today, result.flows);
}

// Everything that is known of a share, an index or a sector now: quote, money flows and orders.
Snapshot Quotes::snapshot (const v1::ObjInfo& info, const Present& present, bool withRange) const
{
    Snapshot result;
    result.quote.code = result.flows.code = result.orders.code = info.code;
    result.quote.name = result.flows.name = result.orders.name = info.name;
    result.timeToClear = present.isTimeToClear();
    constexpr unsigned figuresOfBlock = ShareDays::flows | ShareDays::latestTrade;
    constexpr bool withOrders = true;
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, ShareDays::everything, withOrders, result);
    else
        fillBlock (directory.findBlock (info.code), present, figuresOfBlock, withRange, result);
    result.orders.previousClose = result.quote.previousClose;
    result.quote.orderRatio = result.orders.orderRatio;
    const bool hasTrade = result.quote.time != 0;
    if (! hasTrade)
        result.quote.time = present.midnight + clock_times::dayChange;
    return result;
}

static unsigned figuresFor (int fieldId)
{
    if (needsFlows (fieldId))
        return ShareDays::flows;
    return fieldId == id::lastVolume ? ShareDays::latestTrade : ShareDays::prices;
}

// One figure of a share, an index or a sector; NaN: it isn't known.
double Quotes::value (const v1::ObjInfo& info, const Present& present, int fieldId) const
{
    Snapshot snapshot;
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, figuresFor (fieldId), needsOrders (fieldId), snapshot);
    else
        fillBlock (directory.findBlock (info.code), present, figuresFor (fieldId), needsRange (fieldId), snapshot);
    const bool isKnown = snapshot.quote.last > 0 || isKnownWithoutTrade (fieldId);
    return isKnown ? valueOf (snapshot, fieldId) : dvex::unknown;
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

// The trades of a share, an index or a sector today after a time.
std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return ticksOfBlock (info, present, after);
    const auto facts = shares.facts (*share, present.day);
    const auto minutes = shares.presentPath (*share, present.day);
    const bool isTradedToday = minutes != nullptr;
    return isTradedToday ? listTrades (info.code, facts.bar, *minutes, progressOf (facts, present), after) : std::vector<v1::Tick>();
}

// How many shares were bought and sold at each price today.
std::vector<v1::stPriVol> Quotes::priceVolumes (std::string_view code, const Present& present) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr)
        return {};
    const auto facts = shares.facts (*share, present.day);
    const auto minutes = shares.path (*share, facts.bar);
    const bool isTradedToday = minutes != nullptr;
    if (! isTradedToday)
        return {};
    const auto& scale = facts.bar.scale;
    std::vector<v1::stPriVol> list;
    for (const auto& [price, lots] : sumUpByPrice (shares, *share, facts.bar, *minutes, progressOf (facts, present)))
        list.push_back ({ .price = scale.price (price), .buy = scale.shares (lots.bought), .sell = scale.shares (lots.sold) });
    return list;
}

} // namespace market
