#include "DayPath.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "Calendar.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int lastMinute = minutesPerDay - 1;            // the closing auction; the two minutes before it see no trade
constexpr bool isSilent (int minute) { return minute == lastMinute - 1 || minute == lastMinute - 2; }
constexpr bool isAuction (int minute) { return minute == 0 || minute == lastMinute; }

// Part of the day's volume that a minute usually has: much after the opening, little at noon, more towards the end.
const std::array<double, minutesPerDay>& usualVolume()
{
    static const auto table = []
    {
        std::array<double, minutesPerDay> parts;
        double sum = 0;
        for (int m = 0; m < minutesPerDay; ++m)
        {
            double part = 1 + 3.2 * exponential (-m / 14.0) + 0.9 * exponential (-(lastMinute - m) / 12.0);
            if (m > 120)
                part += 0.8 * exponential (-(m - 121) / 8.0);
            if (m == 0)
                part = 3.5;
            if (m == lastMinute)
                part = 4;
            sum += parts[static_cast<size_t> (m)] = isSilent (m) ? 0 : part;
        }
        for (auto& part : parts)
            part /= sum;
        return parts;
    }();
    return table;
}

size_t at (int minute) { return static_cast<size_t> (minute); }

// A minute with fewer lots has one price. The others have at most one slot with trade for every six lots, so that there are
// always lots enough to be dearer or cheaper than the slot's last price.
constexpr uint32_t fewLots = 24, lotsPerSlot = 6;

// The amounts that a minute's lots can make, each price of its slots being kept by one lot.
int64_t leastAmount (const Minute& m) { return int64_t { m.low } * m.lots + (int64_t { m.high - m.low } * m.lots + lotsPerSlot - 1) / lotsPerSlot; }
int64_t mostAmount (const Minute& m) { return int64_t { m.high } * m.lots - (int64_t { m.high - m.low } * m.lots + lotsPerSlot - 1) / lotsPerSlot; }
} // namespace

int64_t endOfMinute (int64_t day, int minute)
{
    return day + (minute <= 120 ? clock_times::open + 60 * minute : clock_times::afternoon + 60 * (minute - 120));
}

int64_t slotTime (int64_t day, int minute, int slot)
{
    if (minute == 0)
        return day + clock_times::auctionEnd;
    return endOfMinute (day, minute) - 60 + 3 * slot;
}

Progress progressAt (int64_t day, int64_t time)
{
    const auto second = static_cast<int> (std::clamp<int64_t> (time - day, 0, secondsPerDay));
    if (second < clock_times::auctionEnd)
        return {};
    if (second >= clock_times::close)
        return wholeDay;
    const int traded = second < clock_times::open ? 0 : second < clock_times::noon ? second - clock_times::open : std::max (7200, second - clock_times::afternoon + 7200);
    return { 1 + traded / 60, traded % 60 / 3 };
}

DayPath::DayPath (const DayBar& bar, uint64_t key_, const IntradayShape& shape, Kind kind) : key (key_)
{
    if (! bar.traded)
        return;

    // A random walk from the open to the close, stretched so that it just reaches the day's highest and lowest price.
    std::array<double, minutesPerDay> path, weights;
    const auto& usual = usualVolume();
    double walk = 0, most = 1e-9, least = -1e-9;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const auto bits = mix (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const double step = static_cast<double> (static_cast<int64_t> ((bits & 0xffff) + (bits >> 16 & 0xffff)) - 65535) / 27000;
        walk += m == 0 ? 0 : step;
        path[at (m)] = walk + 0.8 * shape[at (m)];
        const double burst = static_cast<double> (bits >> 32 & 0xffff) / 65536;
        weights[at (m)] = usual[at (m)] * (0.3 + 1.6 * burst * burst);
    }
    const double start = path[0], slope = (path[lastMinute] - start) / lastMinute;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        path[at (m)] -= start + slope * m;
        most = std::max (most, path[at (m)]);
        least = std::min (least, path[at (m)]);
    }
    const int range = bar.high - bar.low, top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double scale = 0.95 * range / (most - least);
    double highest = top, lowest = bottom;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        double value = scale * path[at (m)];
        if (kind == Kind::early)
        {
            // up for a quarter of an hour, down for another one, and quieter afterwards
            const double wave = m < 14 ? m / 14.0 : m < 42 ? 1 - (m - 14) / 14.0 : m < 54 ? (m - 54) / 12.0 : 0;
            value = 0.3 * value + 1.2 * range * wave;
        }
        path[at (m)] = value += bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        highest = std::max (highest, value);
        lowest = std::min (lowest, value);
    }
    // A side on which the walk never went, but the day did: one hill or valley.
    const int begin = 6 + static_cast<int> (key % 160);
    const auto visit = [&] (double height)
    {
        for (int m = 0; m <= 60; ++m)
        {
            auto& value = path[at (begin + m)];
            value += height * m * (60 - m) / 900;
            highest = std::max (highest, value);
            lowest = std::min (lowest, value);
        }
    };
    if (bar.high > top && highest < top + 0.2 * (bar.high - top))
        visit (range);
    if (bar.low < bottom && lowest > bottom - 0.2 * (bottom - bar.low))
        visit (-2.0 * range);
    const double up = highest > top ? (bar.high - top) / (highest - top) : 0, down = lowest < bottom ? (bottom - bar.low) / (bottom - lowest) : 0;
    for (auto& value : path)
        value = value > top ? top + (value - top) * up : value < bottom ? bottom - (bottom - value) * down : value;

    placeVolumes (bar, path, weights, kind != Kind::index);
    placePrices (bar, path);
    placeAmounts (bar, kind != Kind::index);
}

void DayPath::placeVolumes (const DayBar& bar, const std::array<double, minutesPerDay>& path, std::array<double, minutesPerDay>& weights, bool balance)
{
    // Minutes in which the price moves see more trade.
    const double range = std::max (1, bar.high - bar.low);
    double sum = weights[0];
    for (int m = 1; m < minutesPerDay; ++m)
        sum += weights[at (m)] *= 0.6 + 12 * std::abs (path[at (m)] - path[at (m - 1)]) / range;

    if (balance)
    {
        // The day's average price is given: shift volume between the dear and the cheap minutes until it comes out.
        const double wanted = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
        const auto averageOf = [&] (int m) { return isAuction (m) ? path[at (m)] : 0.5 * (path[at (m)] + path[at (m - 1)]); };
        for (int round = 0; round < 24; ++round)
        {
            double mean = 0, spread = 0;
            for (int m = 0; m < minutesPerDay; ++m)
                mean += weights[at (m)] * averageOf (m);
            mean /= sum;
            if (std::abs (mean - wanted) < 0.05 + 0.002 * range)
                break;
            for (int m = 0; m < minutesPerDay; ++m)
                spread += weights[at (m)] * (averageOf (m) - mean) * (averageOf (m) - mean);
            if (spread < 1e-3 * sum)
                break;
            const double tilt = (wanted - mean) * sum / spread;
            sum = 0;
            for (int m = 0; m < minutesPerDay; ++m)
                sum += weights[at (m)] *= std::clamp (1 + tilt * (averageOf (m) - mean), 0.4, 2.5);
        }
    }

    double part = 0;
    int64_t placed = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        part += weights[at (m)];
        int64_t next = m == lastMinute ? bar.lots : std::min (bar.lots, static_cast<int64_t> (static_cast<double> (bar.lots) * (part / sum)));
        if (m == 0)
            next = std::max (next, std::min<int64_t> (1, bar.lots));
        else if (m < lastMinute)
            next = std::max (placed, std::min (next, bar.lots - 1));   // something is left for the closing auction
        minutes[at (m)].lots = static_cast<uint32_t> (next - placed);
        placed = next;
    }
}

void DayPath::placePrices (const DayBar& bar, const std::array<double, minutesPerDay>& path)
{
    int last = bar.open, highest = 0, lowest = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        auto& minute = minutes[at (m)];
        const int before = last;
        if (m == lastMinute)
            last = bar.close;
        else if (m > 0 && minute.lots > 0)
            last = std::clamp (static_cast<int> (std::floor (path[at (m)] + 0.5)), bar.low, bar.high);
        minute.last = last;
        minute.high = minute.low = last;
        if (! isAuction (m) && minute.lots >= fewLots)
        {
            const auto bits = mix (key, static_cast<uint64_t> (m));
            const int reach = minute.lots >= 40 ? 1 + (bar.high - bar.low) / 60 : 0;
            minute.high = std::min (bar.high, std::max (before, last) + static_cast<int> (bits % static_cast<unsigned> (reach + 1)));
            minute.low = std::max (bar.low, std::min (before, last) - static_cast<int> ((bits >> 20) % static_cast<unsigned> (reach + 1)));
        }
        if (minute.lots >= fewLots && ! isAuction (m))
        {
            if (highest == 0 || minute.high > minutes[at (highest)].high)
                highest = m;
            if (lowest == 0 || minute.low < minutes[at (lowest)].low)
                lowest = m;
        }
    }
    // The extremes are reached, if only for a moment.
    if (highest == 0)
        highest = lowest = static_cast<int> (std::max_element (minutes.begin() + 1, minutes.end() - 1, [] (const Minute& a, const Minute& b) { return a.lots < b.lots; }) - minutes.begin());
    if (highest > 0 && bar.high > std::max (bar.open, bar.close))
        minutes[at (highest)].high = bar.high;
    if (lowest > 0 && bar.low < std::min (bar.open, bar.close))
        minutes[at (lowest)].low = bar.low;
}

void DayPath::placeAmounts (const DayBar& bar, bool share)
{
    if (! share)   // turnover of an index has nothing to do with its points
    {
        int64_t lots = 0, placed = 0;
        for (auto& minute : minutes)
        {
            lots += minute.lots;
            const auto next = lots == bar.lots ? bar.amount : static_cast<int64_t> (static_cast<double> (bar.amount) * (static_cast<double> (lots) / static_cast<double> (bar.lots)));
            minute.amount = next - placed;
            placed = next;
        }
        return;
    }

    // What is missing or too much goes to the minutes in proportion to the room their prices leave.
    int64_t rest = 0, room = 0;
    const auto roomOf = [&] (const Minute& minute) { return rest > 0 ? mostAmount (minute) - minute.amount : minute.amount - leastAmount (minute); };
    for (int attempt = 0;; ++attempt)
    {
        rest = bar.amount;
        for (int m = 0; m < minutesPerDay; ++m)
        {
            auto& minute = minutes[at (m)];
            minute.amount = std::clamp ((int64_t { openOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4, leastAmount (minute), mostAmount (minute));
            rest -= minute.amount;
        }
        room = 0;
        for (const auto& minute : minutes)
            room += roomOf (minute);
        if (std::abs (rest) <= room || attempt == 20)
            break;
        shiftLots (rest > 0 ? rest - room / 2 : rest + room / 2);
    }
    const int64_t sign = rest > 0 ? 1 : -1;
    int64_t left = rest * sign;
    const double part = room > 0 ? std::min (1.0, static_cast<double> (left) / static_cast<double> (room)) : 0;
    for (const bool all : { false, true })
        for (auto& minute : minutes)
        {
            const auto free = roomOf (minute);
            const auto moved = std::min (left, all ? free : std::min (free, static_cast<int64_t> (static_cast<double> (free) * part)));
            minute.amount += sign * moved;
            left -= moved;
        }
    unplaced = sign * left;
}

DayPath DayPath::given (const std::vector<FixedBar>& rows, DayBar& bar, uint64_t key)
{
    DayPath path;
    path.key = key;
    bar.scale.lot = 1;
    bar.traded = true;
    const auto day = allTradingDays()[static_cast<size_t> (bar.day)];
    const auto inSteps = [&] (double price) { return static_cast<int> (std::floor (price * bar.scale.steps + 0.5)); };
    auto row = rows.begin();
    int last = inSteps (rows.front().close);
    for (int m = 0; m < minutesPerDay; ++m)
    {
        auto& minute = path.minutes[at (m)];
        for (; row != rows.end() && row->time <= endOfMinute (day, m); ++row)
        {
            last = inSteps (row->close);
            minute.lots += static_cast<uint32_t> (std::min (row->volume + 0.5, 4e9));
            minute.amount += static_cast<int64_t> (row->amount * bar.scale.steps + 0.5);
        }
        minute.last = last;
        minute.high = std::max (last, path.openOf (m));
        minute.low = std::min (last, path.openOf (m));
        if (minute.lots > 0)   // some of it may have been dearer or cheaper than the prices that are given
        {
            const int average = static_cast<int> (std::clamp<int64_t> (minute.amount / minute.lots, last * 4 / 5, last * 6 / 5));
            minute.high = std::max (minute.high, average + (minute.amount % minute.lots != 0 && average >= minute.high ? 1 : 0));
            minute.low = std::min (minute.low, average);
        }
    }
    path.sumUp (bar);
    return path;
}

void DayPath::sumUp (DayBar& bar) const
{
    bar.lots = bar.amount = 0;
    bar.high = bar.low = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const auto& minute = minutes[at (m)];
        if (minute.lots == 0)
            continue;
        if (bar.lots == 0)
            bar.open = openOf (m);
        bar.high = std::max (bar.high, minute.high);
        bar.low = bar.low == 0 ? minute.low : std::min (bar.low, minute.low);
        bar.close = minute.last;
        bar.lots += minute.lots;
        bar.amount += minute.amount;
    }
    bar.amount += unplaced;
}

DayPath DayPath::withTrade (Progress when, int price, int64_t lots, DayBar& bar) const
{
    auto path = *this;
    const int m = std::min (when.minute, lastMinute);
    auto& minute = path.minutes[at (m)];

    // What the minute has seen so far, and then the trade; nothing else happens in this minute.
    SlotTrades slots;
    trades (m, slots);
    const auto now = static_cast<size_t> (when.minute > lastMinute ? slotsPerMinute - 1 : std::max (0, when.slots - 1));
    for (size_t i = now + 1; i < slotsPerMinute; ++i)
        slots[i] = {};
    auto& slot = slots[now];
    const int before = slot.lots > 0 ? slot.price : 0;
    if (before != 0)   // the earlier trade of the slot stays as lots at another price
    {
        slot.otherLots = slot.lots;
        slot.otherPrice = before;
        slot.oddLots = 0;
    }
    slot.price = price;
    slot.lots += static_cast<uint32_t> (lots);

    minute = { price, price, price, 0, 0 };
    for (const auto& trade : slots)
        if (trade.lots > 0)
        {
            minute.lots += trade.lots;
            minute.amount += trade.amount();
            for (const int each : { trade.price, trade.otherLots > 0 ? trade.otherPrice : price, trade.oddLots > 0 ? trade.oddPrice : price })
            {
                minute.high = std::max (minute.high, each);
                minute.low = std::min (minute.low, each);
            }
        }
    path.changedMinutes[m] = slots;

    // The rest of the day goes on from the new price, as far as the limits let it.
    const int shift = price - minutes[at (m)].last;
    for (int next = m + 1; next < minutesPerDay; ++next)
    {
        auto& later = path.minutes[at (next)];
        const auto moved = [&] (int old) { return std::clamp (old + shift, bar.down, bar.up); };
        later.amount += int64_t { shift } * later.lots;
        later.last = later.lots == 0 ? path.minutes[at (next - 1)].last : moved (later.last);
        later.high = later.lots == 0 ? later.last : moved (later.high);
        later.low = later.lots == 0 ? later.last : moved (later.low);
        later.amount = std::clamp (later.amount, leastAmount (later), mostAmount (later));
        path.changedMinutes.erase (next);
    }
    path.sumUp (bar);
    return path;
}

// Moves lots from cheap minutes to dear ones, or back, until the amount has changed by about `missing`.
void DayPath::shiftLots (int64_t missing)
{
    std::vector<std::pair<double, int>> byPrice;
    for (int m = 1; m < lastMinute; ++m)
        if (const auto& minute = minutes[at (m)]; minute.lots > 0)
            byPrice.emplace_back ((missing > 0 ? 1 : -1) * static_cast<double> (minute.amount) / minute.lots, m);
    std::sort (byPrice.begin(), byPrice.end());
    double left = std::abs (static_cast<double> (missing));
    for (size_t from = 0, to = byPrice.size(); from + 1 < to && left > 0; ++from)
    {
        auto& giver = minutes[at (byPrice[from].second)];
        auto& taker = minutes[at (byPrice[--to].second)];
        const double gain = byPrice[to].first - byPrice[from].first;
        if (gain <= 0)
            break;
        // A minute stays on its side of `fewLots`.
        const auto free = giver.lots < fewLots ? giver.lots - 1 : std::min (giver.lots - fewLots, giver.lots / 2);
        const auto place = taker.lots < fewLots ? fewLots - 1 - taker.lots : taker.lots;
        const auto lots = std::min ({ free, place, static_cast<uint32_t> (std::min (left / gain + 1, 4e9)) });
        giver.lots -= lots;
        taker.lots += lots;
        left -= gain * lots;
    }
}

int PathView::openOf (int minute) const
{
    const auto& m = (*this)[minute];
    if (changed != nullptr)
        if (const auto known = changed->find (minute); known != changed->end())
            return std::find_if (known->second.begin(), known->second.end(), [] (const SlotTrade& trade) { return trade.lots > 0; })->price;
    return isAuction (minute) || m.lots < fewLots ? m.last : (*this)[minute - 1].last;
}

void PathView::prices (int minute, SlotPrices& out) const
{
    out.fill (0);
    const auto known = changed == nullptr ? std::map<int, SlotTrades>::const_iterator() : changed->find (minute);
    if (changed != nullptr && known != changed->end())
    {
        for (size_t i = 0; i < slotsPerMinute; ++i)
            out[i] = known->second[i].lots > 0 ? known->second[i].price : 0;
        return;
    }
    const auto& m = (*this)[minute];
    if (m.lots == 0)
        return;
    if (isAuction (minute) || m.lots < fewLots)
    {
        out[slotsPerMinute - 1] = m.last;
        return;
    }

    // Which slots see a trade: all of them in busy minutes, the last one always.
    auto bits = mix (key ^ 0x51075, static_cast<uint64_t> (minute));
    const auto wanted = std::min<uint32_t> (slotsPerMinute, m.lots / lotsPerSlot);
    uint32_t mask = wanted >= 16 ? static_cast<uint32_t> (bits | bits >> 20 | bits >> 40) : static_cast<uint32_t> (bits & bits >> 20);
    mask = (mask & 0xfffff) | 1u << (slotsPerMinute - 1);
    for (int i = 0; std::popcount (mask) > static_cast<int> (wanted); ++i)
        mask &= ~(1u << (i * 7 % 19));
    for (int i = 0; std::popcount (mask) < 4; ++i)
        mask |= 1u << (i * 5 % 19);

    int slots[slotsPerMinute], count = 0;
    for (int i = 0; i < slotsPerMinute; ++i)
        if (mask >> i & 1)
            slots[count++] = i;

    // Open, the two extremes in the order that fits the direction, close; the trades between lie between.
    const int open = openOf (minute), close = m.last;
    const int firstTurn = 1 + static_cast<int> ((bits >> 44) % 64) * (count - 3) / 64;
    const int secondTurn = firstTurn + 1 + static_cast<int> ((bits >> 52) % 64) * (count - 2 - firstTurn) / 64;
    const int points[4] = { 0, firstTurn, secondTurn, count - 1 };
    const bool rising = close >= open;
    const int values[4] = { open, rising ? m.low : m.high, rising ? m.high : m.low, close };
    for (int leg = 0; leg < 3; ++leg)
        for (int i = points[leg]; i < points[leg + 1]; ++i)
            out[static_cast<size_t> (slots[i])] = values[leg] + (values[leg + 1] - values[leg]) * (i - points[leg]) / (points[leg + 1] - points[leg]);
    out[static_cast<size_t> (slots[count - 1])] = close;
}

void PathView::trades (int minute, SlotTrades& out) const
{
    if (changed != nullptr)
        if (const auto known = changed->find (minute); known != changed->end())
        {
            out = known->second;
            return;
        }
    SlotPrices path;
    prices (minute, path);
    out.fill ({});
    const auto& m = (*this)[minute];

    uint32_t weights[slotsPerMinute] {}, sum = 0, count = 0;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (path[i] != 0)
        {
            const auto burst = static_cast<uint32_t> (mix (key ^ 0x10c5, static_cast<uint64_t> (minute * slotsPerMinute) + i) & 0xff);
            weights[i] = 12 + burst * burst / 256;
            sum += weights[i];
            ++count;
        }
    if (count == 0)
        return;

    // One lot each, and the rest by weight.
    const int64_t shared = int64_t { m.lots } - count;
    int64_t weight = 0, placed = 0, missing = m.amount;
    for (size_t i = 0; i < slotsPerMinute; ++i)
        if (path[i] != 0)
        {
            weight += weights[i];
            const auto next = shared * weight / sum;
            out[i].price = path[i];
            out[i].lots = static_cast<uint32_t> (1 + next - placed);
            placed = next;
            missing -= int64_t { out[i].price } * out[i].lots;
        }

    // Some lots went at another price than the last one of their slot, so that the amount comes out: at one the minute had
    // seen by then, if that is enough, else at any of the minute, and in the last resort the slot's own price is given up.
    int highest[slotsPerMinute], lowest[slotsPerMinute];
    for (size_t i = 0; i < slotsPerMinute; ++i)
    {
        const int high = i == 0 ? openOf (minute) : highest[i - 1], low = i == 0 ? openOf (minute) : lowest[i - 1];
        highest[i] = std::max (path[i], high);
        lowest[i] = path[i] == 0 ? low : std::min (path[i], low);
    }
    const auto wanted = missing;
    for (int attempt = 0; attempt < 3 && missing != 0; ++attempt)
    {
        missing = wanted;
        for (size_t i = slotsPerMinute; i-- > 0;)
        {
            auto& trade = out[i];
            trade.otherLots = trade.oddLots = 0;
            const int target = missing > 0 ? (attempt == 0 ? highest[i] : m.high) : attempt == 0 ? lowest[i] : m.low;
            const int64_t gain = target - trade.price, free = int64_t { trade.lots } - (attempt < 2 ? 1 : 0);
            if (missing == 0 || free <= 0 || gain == 0)
                continue;
            trade.otherPrice = target;
            trade.otherLots = static_cast<uint32_t> (std::min<int64_t> (free, missing / gain));
            missing -= gain * trade.otherLots;
            if (missing != 0 && trade.otherLots < free)
            {
                trade.oddLots = 1;
                trade.oddPrice = trade.price + static_cast<int> (missing);
                missing = 0;
            }
        }
    }
}

FlowCursor::FlowCursor (const Flows& day) : rest (day)
{
    for (const auto part : day)
        restSum += part;
}

void FlowCursor::add (const Minute& minute, int firstPrice, uint64_t random)
{
    last.fill (0);
    lastBought = 0;
    const auto amount = std::min (minute.amount, restSum);
    if (amount > 0)
    {
        // What the day still has to see decides, and the direction of the price.
        const double lean = minute.last > firstPrice ? 0.25 : minute.last < firstPrice ? -0.25 : 0;
        double weights[8], sum = 0;
        for (size_t i = 0; i < 8; ++i, random = mix (random + 0x9e37))
            sum += weights[i] = static_cast<double> (rest[i]) * (1 + (i % 2 == 0 ? lean : -lean)) * (0.5 + unitOf (random));
        int64_t left = amount;
        for (size_t i = 0; i < 8; ++i)
        {
            last[i] = std::min ({ rest[i], left, static_cast<int64_t> (static_cast<double> (amount) * (weights[i] / sum)) });
            left -= last[i];
        }
        for (size_t i = 8; i-- > 0 && left > 0;)
        {
            const auto more = std::min (left, rest[i] - last[i]);
            last[i] += more;
            left -= more;
        }
        int64_t in = 0;
        for (size_t i = 0; i < 8; ++i)
        {
            rest[i] -= last[i];
            done[i] += last[i];
            in += i % 2 == 0 ? last[i] : 0;
        }
        restSum -= amount;
        lastBought = std::min<int64_t> (minute.lots, static_cast<int64_t> (minute.lots * (static_cast<double> (in) / static_cast<double> (amount)) + 0.5));
    }
    bought += lastBought;
}

} // namespace market
