#include "Quotes.h"

#include <algorithm>
#include <bit>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
// Numbers that every quote derives in the same way.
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

void fillFlows (const Flows& flows, v1::FundFlow& record)
{
    record.superLarge = { flows[0], flows[1] };
    record.large = { flows[2], flows[3] };
    record.medium = { flows[4], flows[5] };
    record.small = { flows[6], flows[7] };
    record.mainIn = flows[0] + flows[2];
    record.mainOut = flows[1] + flows[3];
    record.mainNet = record.mainIn - record.mainOut;
}

// Today's flows, which `record` has already, plus those of the days before.
template <typename Days> void fillLongerFlows (const Days& days, v1::FundFlow& record)
{
    record.mainNet3Days = record.mainNet + days.net2Days;
    record.mainNet5Days = record.mainNet + days.net4Days;
    record.mainNet10Days = record.mainNet + days.net9Days;
}

constexpr int lastVolumeField = 195, orderRatioField = 203;
constexpr bool isKnownWithoutTrade (int field)          // previous close, limits, valuation, flows of several days
{ return field == 34 || field == 216 || field == 217 || (field >= 258 && field <= 261) || (field >= 1001 && field <= 1003); }
// What was bought and sold, and net amounts of the main force.
constexpr bool needsFlows (int field) { return field == 196 || field == 197 || field == 289 || (field >= 1000 && field <= 1003); }
// What is made of the highest or lowest price: indices and sectors have 0 there unless it is asked for.
constexpr bool needsRange (int field) { return field == 37 || field == 38 || field == 201 || field == 202; }

double fieldOf (const v1::Dyna& q, const v1::FundFlow& f, const v1::FiveOrder& o, int field)
{
    switch (field)
    {
        case 33: case 40: return q.last;
        case 34:  return q.previousClose;
        case 36:  return q.open;
        case 37:  return q.high;
        case 38:  return q.low;
        case 42:  return static_cast<double> (q.volume);
        case 43:  return q.amount;
        case 195: return static_cast<double> (q.lastVolume);
        case 196: return q.inner;
        case 197: return q.outer;
        case 198: return q.change;
        case 199: return q.changePercent;
        case 200: return q.speed;
        case 201: return q.amplitude;
        case 202: return q.averagePrice;
        case 203: return o.orderRatio;
        case 205: return q.volumeRatio;
        case 213: return q.rising;
        case 214: return q.falling;
        case 216: return q.limitUp;
        case 217: return q.limitDown;
        case 220: return q.change3Days;
        case 222: return q.change5Days;
        case 230: return q.change1Minute;
        case 231: return q.change5Minutes;
        case 256: return q.turnover;
        case 258: return q.pe;
        case 259: return q.pb;
        case 260: return q.circulatingValue;
        case 261: return q.totalValue;
        case 289: case 1000: return static_cast<double> (f.mainNet);
        case 1001: return static_cast<double> (f.mainNet3Days);
        case 1002: return static_cast<double> (f.mainNet5Days);
        case 1003: return static_cast<double> (f.mainNet10Days);
        default:  return 0;
    }
}
} // namespace

int64_t tradeCountOf (const DayBar& bar, int64_t lots, int64_t slots)
{
    const int hand = 100 / bar.scale.lot;                // the bars of a file count single shares
    return slots + (lots - slots) / hand / (4 + bar.lots / hand / 30000);
}

Quotes::Quotes (const Directory& d, const DailyModel& m, const ShareDays& s, const BlockDays& b)
    : directory (d), model (m), shares (s), blocks (b)
{
}

AfterHours Quotes::afterHours (const Share& share, const DayBar& bar, int minutes) const
{
    const auto bits = mix (model.mixed (share.key), 0xa5, static_cast<uint64_t> (bar.day));
    if (share.board != Board::star || ! bar.traded || minutes <= 0 || bits % 10 >= 8)
        return {};
    const double usual = static_cast<double> (bar.lots) * (0.0004 + 0.003 * unitOf (mix (bits)));
    const auto total = std::max<int64_t> (afterHoursMinutes, static_cast<int64_t> (usual));
    const double part = minutes >= afterHoursMinutes ? 1
                      : (minutes - 0.8 * unitOf (mix (bits, static_cast<uint64_t> (minutes)))) / afterHoursMinutes;
    const auto lots = static_cast<int64_t> (static_cast<double> (total) * part);
    return { bar.scale.shares (lots), bar.scale.yuan (lots * bar.close) };
}

// Orders at one price: they come and go within minutes, each price in its own time, so that a book changes little from one
// moment to the next.
double Quotes::ordersAt (const Share& share, const Present& present, int price) const
{
    constexpr int period = 60;                           // slots of three seconds
    const auto key = mix (model.mixed (share.key), 0x0b, static_cast<uint64_t> (price));
    int slot = (present.day * minutesPerDay + present.progress.minute) * slotsPerMinute + present.progress.slots
             + static_cast<int> (key >> 20 & 0xff) % period;
    slot -= slot % (2 + static_cast<int> (key >> 40 & 0xff) % 9);                        // nothing happens for some moments
    const auto volumeAt = [&] (int knot) { const double luck = unitOf (mix (key, static_cast<uint64_t> (knot))); return 0.25 + 2.2 * luck * luck; };
    const double part = static_cast<double> (slot % period) / period;
    const double volume = volumeAt (slot / period) * (1 - part) + volumeAt (slot / period + 1) * part;
    return volume * (0.94 + 0.12 * unitOf (mix (key, 0x0c, static_cast<uint64_t> (slot))));
}

void Quotes::fillOrders (const Share& share, const DayFacts& facts, const ShareMoment& moment, const Present& present,
    v1::FiveOrder& orders) const
{
    const auto& bar = facts.bar;
    const auto key = model.mixed (share.key);
    const bool lastWasBuy = moment.last > moment.minuteAgo
        || (moment.last == moment.minuteAgo && (mix (key, 0x0d, static_cast<uint64_t> (present.progress.minute)) & 1) != 0);
    const bool atTop = moment.last >= bar.up, atBottom = moment.last <= bar.down;
    // The book skips neither the limit nor the price of the next trade, also where few prices are used.
    const auto beside = [&] (int price, int direction)
    {
        int next = levelBeside (price, direction);
        for (const int stop : { direction > 0 ? bar.up : bar.down, moment.next })
            if ((stop - price) * direction > 0 && (next - stop) * direction > 0)
                next = stop;
        return next;
    };
    int bid = atTop ? bar.up : lastWasBuy ? beside (moment.last, -1) : moment.last;
    int ask = atBottom ? bar.down : lastWasBuy ? moment.last : beside (moment.last, 1);
    const int hand = 100 / bar.scale.lot;                // the bars of a file count single shares
    const double usual = std::max (3.0 * hand, facts.lotsPerMinute / 4);

    double bids = 0, asks = 0;
    const auto fill = [&] (double& price, int64_t& volume, double& sum, int level, bool queue)
    {
        price = bar.scale.price (level);
        volume = bar.scale.shares (std::max<int64_t> (hand, static_cast<int64_t> (usual * (queue ? 60 : 1) * ordersAt (share, present, level))));
        sum += static_cast<double> (volume);
    };
    for (int i = 0; i < 5; ++i)
    {
        if (! atBottom && bid >= bar.down && bid > 0)
            fill (orders.bid[i], orders.bidVolume[i], bids, bid, atTop && i == 0);
        if (! atTop && ask <= bar.up)
            fill (orders.ask[i], orders.askVolume[i], asks, ask, atBottom && i == 0);
        bid = beside (bid, -1);
        ask = beside (ask, 1);
    }
    orders.orderDifference = bids - asks;
    orders.orderRatio = bids + asks > 0 ? 100 * (bids - asks) / (bids + asks) : 0;
}

void Quotes::fillShare (const Share& share, const Present& present, unsigned parts, v1::Dyna& q, v1::FundFlow* flows,
    v1::FiveOrder* orders) const
{
    DayFacts facts;
    const auto m = shares.moment (share, present.day, present.progress, parts, &facts);
    const auto& bar = facts.bar;
    const auto& scale = bar.scale;
    q.previousClose = scale.price (bar.previousClose);
    q.circulatingShares = facts.circulating;
    q.totalShares = facts.total;
    q.limitUp = bar.up == DayBar::noLimit ? 0 : scale.price (bar.up);
    q.limitDown = scale.price (bar.down);
    const double price = m.opened ? scale.price (m.last) : q.previousClose;
    q.circulatingValue = price * q.circulatingShares;
    q.totalValue = price * q.totalShares;
    q.pe = ratio (q.totalValue, facts.profit);
    q.pb = ratio (q.totalValue, facts.equity);
    if (orders != nullptr)
        orders->previousClose = q.previousClose;
    if (flows != nullptr)
        fillLongerFlows (facts, *flows);
    if (! m.opened)
        return;

    q.last = price;
    q.open = scale.price (m.open);
    q.high = scale.price (m.high);
    q.low = scale.price (m.low);
    q.volume = scale.shares (m.lots);
    q.amount = scale.yuan (m.amount);
    q.averagePrice = static_cast<double> (m.amount) / static_cast<double> (m.lots) / scale.steps;
    q.tradeCount = tradeCountOf (bar, m.lots, m.trades);
    q.lastVolume = scale.shares (m.lastLots);
    q.time = m.lastTime;
    derive (q);

    q.speed = growth (m.last, m.threeMinutesAgo);
    q.change1Minute = growth (m.last, m.minuteAgo);
    q.change5Minutes = growth (m.last, m.fiveMinutesAgo);
    q.change3Days = growth (m.last, facts.close3Days);
    q.change5Days = growth (m.last, facts.close5Days);
    const int minutes = facts.fixed ? minutesPerDay - 1 : std::clamp (present.progress.minute, 1, minutesPerDay - 1);
    q.volumeRatio = facts.lotsPerMinute > 0 ? static_cast<double> (m.lots) / minutes / facts.lotsPerMinute : 0;
    const auto after = afterHours (share, bar, present.afterHoursMinutes);
    q.afterHoursVolume = after.volume;
    q.afterHoursAmount = after.amount;

    if ((parts & ShareDays::flows) != 0)
    {
        q.outer = static_cast<double> (scale.shares (m.bought));
        q.inner = static_cast<double> (q.volume) - q.outer;
        if (flows != nullptr && ! share.isB())
        {
            fillFlows (inWholeYuan (m.flows, scale, m.amount), *flows);
            fillLongerFlows (facts, *flows);
            q.mainNet = static_cast<double> (flows->mainNet);
        }
    }
    if (orders != nullptr)
    {
        fillOrders (share, facts, m, present, *orders);
        q.orderRatio = orders->orderRatio;
    }
}

void Quotes::fillBlock (int block, const Present& present, unsigned parts, bool wide, v1::Dyna& q, v1::FundFlow* flows) const
{
    const auto m = blocks.moment (block, present.day, present.progress, parts, wide);
    const auto points = [] (double value) { return value / 100.0; };
    q.previousClose = points (m->previousClose);
    q.circulatingShares = m->circulating;
    q.totalShares = m->total;
    q.rising = m->rising;
    q.falling = m->falling;
    q.circulatingValue = m->circulatingValue;
    q.totalValue = m->totalValue;
    q.pe = ratio (q.totalValue, m->profit);
    q.pb = ratio (q.totalValue, m->equity);
    if (flows != nullptr)
        fillLongerFlows (*m, *flows);
    if (! m->opened)
        return;
    q.last = points (m->last);
    q.open = points (m->open);
    q.high = points (m->high);
    q.low = points (m->low);
    q.averagePrice = m->average > 0 ? m->average / 100 : q.last;
    q.volume = m->volume;
    q.amount = static_cast<double> (m->amount);
    q.time = m->lastTime;
    q.lastVolume = m->lastVolume;
    if (m->leader >= 0)
        q.leadingStock = directory.shares()[static_cast<size_t> (m->leader)].info->code;
    derive (q);
    q.speed = growth (m->last, m->threeMinutesAgo);
    q.change1Minute = growth (m->last, m->minuteAgo);
    q.change5Minutes = growth (m->last, m->fiveMinutesAgo);
    q.change3Days = growth (m->last, m->close3Days);
    q.change5Days = growth (m->last, m->close5Days);
    const int minutes = m->isFromFile ? minutesPerDay - 1 : std::clamp (present.progress.minute, 1, minutesPerDay - 1);
    q.volumeRatio = m->usualVolumePerMinute > 0 ? static_cast<double> (m->volume) / minutes / m->usualVolumePerMinute : 0;
    if ((parts & ShareDays::flows) != 0)
    {
        q.outer = static_cast<double> (m->bought);
        q.inner = static_cast<double> (m->volume - m->bought);
        if (flows != nullptr)
        {
            fillFlows (m->flows, *flows);
            fillLongerFlows (*m, *flows);
            q.mainNet = static_cast<double> (flows->mainNet);
        }
    }
}

Moment Quotes::moment (const v1::ObjInfo& info, const Present& present, bool withRange) const
{
    Moment moment;
    auto& q = moment.quote;
    q.code = moment.flows.code = moment.orders.code = info.code;
    q.name = moment.flows.name = moment.orders.name = info.name;
    moment.timeToClear = present.isTimeToClear();
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, ShareDays::everything, q, &moment.flows, &moment.orders);
    else
    {
        fillBlock (directory.findBlock (info.code), present, ShareDays::flows | ShareDays::latestTrade, withRange, q, &moment.flows);
        moment.orders.previousClose = q.previousClose;
    }
    if (q.time == 0)
        q.time = present.midnight + clock_times::dayChange;
    return moment;
}

double Quotes::value (const v1::ObjInfo& info, const Present& present, int field) const
{
    v1::Dyna quote;
    v1::FundFlow flows;
    v1::FiveOrder orders;
    const unsigned parts = (needsFlows (field) ? ShareDays::flows : 0u) | (field == lastVolumeField ? ShareDays::latestTrade : 0u);
    if (const auto* share = directory.findShare (info.code))
        fillShare (*share, present, parts, quote, &flows, field == orderRatioField ? &orders : nullptr);
    else
        fillBlock (directory.findBlock (info.code), present, parts, needsRange (field), quote, &flows);
    return quote.last > 0 || isKnownWithoutTrade (field) ? fieldOf (quote, flows, orders, field) : dvex::unknown;
}

std::vector<v1::Tick> Quotes::ticks (const v1::ObjInfo& info, const Present& present, int64_t after) const
{
    std::vector<v1::Tick> list;
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)   // an index has one entry a minute
    {
        const int block = directory.findBlock (info.code);
        const auto minutes = blocks.fileOf (block) != nullptr ? std::vector<BlockMinute>()
            : blocks.minutes (block, present.day, { present.progress.minute, 0 });
        for (int m = 0; m < std::ssize (minutes); ++m)
        {
            const auto& minute = minutes[at (m)];
            if (const auto time = slotTime (present.midnight, m, slotsPerMinute); time > after && minute.volume > 0)
                list.push_back ({ info.code, time, minute.last / 100.0, minute.volume, 0, isAuction (m) });
        }
        return list;
    }

    const auto facts = shares.facts (*share, present.day);
    const auto whole = shares.presentPath (*share, present.day);
    if (whole == nullptr)
        return list;
    const auto progress = facts.fixed ? wholeDay : present.progress;
    const auto midnight = midnightOf (facts.bar.day);
    SlotTrades trades;
    int64_t lots = 0, slots = 0;
    for (int m = 0; m < minutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        if (endOfMinute (midnight, m) <= after)
        {
            lots += (*whole)[m].lots;
            slots += std::popcount (whole->view().slotsWithTrade (m));
            continue;
        }
        whole->trades (m, trades);
        for (int i = 0; i < slotsPerMinute && (m < progress.minute || i < progress.slots); ++i)
        {
            const auto& trade = trades[static_cast<size_t> (i)];
            if (trade.lots == 0)
                continue;
            const auto before = tradeCountOf (facts.bar, lots, slots++);
            lots += trade.lots;
            if (const auto time = slotTime (midnight, m, i + 1); time > after)
                list.push_back ({ info.code, time, facts.bar.scale.price (trade.price), facts.bar.scale.shares (trade.lots),
                                  tradeCountOf (facts.bar, lots, slots) - before, isAuction (m) });
        }
    }
    return list;
}

std::vector<v1::stPriVol> Quotes::priceVolumes (const v1::ObjInfo& info, const Present& present) const
{
    std::vector<v1::stPriVol> list;
    const auto* share = directory.findShare (info.code);
    if (share == nullptr)
        return list;
    const auto facts = shares.facts (*share, present.day);
    const auto whole = shares.path (*share, facts.bar);
    if (whole == nullptr)
        return list;
    const auto& path = *whole;
    const auto progress = facts.fixed ? wholeDay : present.progress;

    struct Volume { int64_t buy = 0, sell = 0; };
    std::map<int, Volume> prices;
    auto flows = shares.flowCursor (*share, facts.bar);
    SlotTrades trades;
    for (int m = 0; m < minutesPerDay && Progress { m, 0 } < progress; ++m)
    {
        flows.add (path[m], path.openOf (m), shares.flowKey (*share, facts.bar.day, m));
        if (path[m].lots == 0)
            continue;
        path.trades (m, trades);
        int64_t lots = 0, bought = 0;
        for (int i = 0; i < slotsPerMinute && (m < progress.minute || i < progress.slots); ++i)
        {
            const auto& trade = trades[static_cast<size_t> (i)];
            if (trade.lots == 0)
                continue;
            lots += trade.lots;
            int64_t buys = flows.latestBought() * lots / path[m].lots - bought;
            bought += buys;
            const auto add = [&] (int price, int64_t count)
            {
                if (count == 0)
                    return;
                auto& volume = prices[price];
                const auto buy = std::min (buys, count);
                volume.buy += buy;
                volume.sell += count - buy;
                buys -= buy;
            };
            add (trade.price, int64_t { trade.lots } - trade.otherLots - trade.oddLots);
            add (trade.otherPrice, trade.otherLots);
            add (trade.oddPrice, trade.oddLots);
        }
    }
    for (const auto& [price, volume] : prices)
        list.push_back ({ facts.bar.scale.price (price), facts.bar.scale.shares (volume.buy),
            facts.bar.scale.shares (volume.sell), 0 });
    return list;
}

} // namespace market
