#include "DayPath.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Calendar.h"
#include "MinuteRules.h"
#include "Random.h"

namespace market
{
namespace
{
bool closesAtLimit (const DayBar& bar) { return bar.close == bar.up || bar.close == bar.down; }

constexpr bool isSilent (int minute) { return minute == lastMinute - 1 || minute == lastMinute - 2; }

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

} // namespace

double usualPart (Progress progress)
{
    static const auto sums = []
    {
        std::array<double, minutesPerDay + 1> table {};
        for (size_t m = 0; m < minutesPerDay; ++m)
            table[m + 1] = table[m] + usualVolume()[m];
        return table;
    }();
    if (progress >= wholeDay)
        return 1;
    const auto m = at (progress.minute);
    return std::max (1e-3, sums[m] + (sums[m + 1] - sums[m]) * progress.slots / slotsPerMinute);
}

DayPath::DayPath (const DayBar& bar, uint64_t key_, const IntradayShape& shape, Kind kind) : key (key_)
{
    if (! bar.traded)
        return;
    Levels path, weights;
    draw (bar, key, shape, kind, path, &weights);
    placeVolumes (bar, path, weights, kind != Kind::index);
    placePrices (bar, path);
    placeAmounts (bar, kind != Kind::index);
}

void DayPath::findPrices (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, std::array<int, minutesPerDay>& prices)
{
    Levels path;
    draw (bar, key, shape, kind, path, nullptr);
    for (size_t m = 0; m < minutesPerDay; ++m)
        prices[m] = static_cast<int> (path[m] + 0.5);
    prices.front() = bar.open;
    prices.back() = bar.close;
}

int DayPath::findPrice (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, int minute)
{
    if (minute == lastMinute)
        return bar.close;
    Levels path, weights;
    draw (bar, key, shape, kind, path, &weights);
    DayPath day;
    day.placeVolumes (bar, path, weights, kind != Kind::index);
    while (minute > 0 && day.minutes[at (minute)].lots == 0)
        --minute;
    return minute == 0 ? bar.open : priceOf (bar, path[at (minute)]);
}

// A random walk that ends where it began.
static void drawWalk (uint64_t key, const IntradayShape& shape, DayPath::Kind kind,
                      std::array<double, minutesPerDay>& path, std::array<double, minutesPerDay>* weights)
{
    const auto& usual = usualVolume();
    double walk = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const auto bits = mix (key + static_cast<uint64_t> (m) * 0x9e3779b97f4a7c15u);
        const double step = static_cast<double> (static_cast<int64_t> ((bits & 0xffff) + (bits >> 16 & 0xffff)) - 65535) / 27000;
        const double burst = static_cast<double> (bits >> 32 & 0xffff) / 65536;
        // Busy minutes move more, and each price lies a little beside the walk.
        walk += m == 0 ? 0 : step * (0.5 + 1.2 * burst);
        path[at (m)] = walk + 0.8 * shape[at (m)] + 2.6 * (static_cast<double> (bits >> 48) / 65536 - 0.5);
        if (weights != nullptr)                          // many shares together trade more evenly than one
            (*weights)[at (m)] = usual[at (m)] * (kind == DayPath::Kind::index ? 0.8 + 0.4 * burst : 0.3 + 1.6 * burst * burst);
    }
    const double start = path[0], slope = (path[lastMinute] - start) / lastMinute;
    for (int m = 0; m < minutesPerDay; ++m)              // a loop of its own, so that the compiler does several minutes at once
        path[at (m)] -= start + slope * m;
}

// Leads the walk from the open to the close, so that it reaches the day's highest and lowest price and never goes beyond them.
void DayPath::draw (const DayBar& bar, uint64_t key, const IntradayShape& shape, Kind kind, Levels& path, Levels* weights)
{
    drawWalk (key, shape, kind, path, weights);
    double most = 1e-9, least = -1e-9;
    for (const double value : path)
    {
        most = std::max (most, value);
        least = std::min (least, value);
    }
    const int range = bar.high - bar.low, top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double scale = 0.95 * range / (most - least);
    double highest = top, lowest = bottom;
    const bool surges = bar.high == bar.up;              // the price first rises to its limit
    const int firstTurn = 9 + static_cast<int> (key >> 20 & 0xff) % 12, secondTurn = firstTurn + 16 + static_cast<int> (key >> 30 & 0xff) % 12;
    // How far the first hour goes to each side, as a part of the day's way there: far enough for many prices. Below 1 the day's
    // highest or lowest one comes later.
    const double upwards = 0.88 + 0.18 * static_cast<double> (key >> 41 & 0xff) / 256,
                 downwards = 0.88 + 0.18 * static_cast<double> (key >> 49 & 0xff) / 256;
    const bool startsUpwards = surges || (key >> 40 & 1) != 0;
    double before = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        double value = scale * path[at (m)];
        if (kind == Kind::lively)
        {
            // To both sides within the first hour: 1 at the first turn, -1 at the second, and soon 0 for the rest of the day.
            const double wave = m < firstTurn ? static_cast<double> (m) / firstTurn
                              : m < secondTurn ? 1 - 2.0 * (m - firstTurn) / (secondTurn - firstTurn)
                              : m < secondTurn + 14 ? (m - secondTurn - 14) / 14.0 : 0;
            // Early on the walk may not lead far from the wave; its single steps are as large as later.
            const double freedom = std::clamp ((m - 20) / 50.0, 0.25, 0.8), step = value - std::exchange (before, value);
            const double reach = startsUpwards ? wave : -wave;
            if (surges)
                value = value * std::clamp ((90 - m) / 50.0, 0.5, 1.0) + 1.4 * range * reach;
            else
                value = value * freedom + step * (0.8 - freedom)
                      + reach * (reach > 0 ? upwards * (bar.high - bar.open) : downwards * (bar.open - bar.low));
        }
        path[at (m)] = value += bar.open + static_cast<double> (bar.close - bar.open) * m / lastMinute;
        highest = std::max (highest, value);
        lowest = std::min (lowest, value);
    }
    // A side on which the walk hardly went, but the day did: one hill or valley.
    const auto visit = [&] (int target, uint64_t bits, int earliest = 4, int latest = 153)
    {
        const int length = 24 + static_cast<int> (bits % 50),
                  begin = earliest + static_cast<int> ((bits >> 16) % static_cast<uint64_t> (latest + 1 - earliest));
        const double height = (target - path[at (begin + length / 2)]) * 4 / (length * length);
        for (int m = 0; m <= length; ++m)
        {
            auto& value = path[at (begin + m)];
            value += height * m * (length - m);
            highest = std::max (highest, value);
            lowest = std::min (lowest, value);
        }
    };
    if (kind == Kind::lively && ! surges)
    {
        const bool highFirst = (key >> 57 & 1) != 0;
        for (const bool toHigh : { highFirst, ! highFirst })
            if ((toHigh ? upwards : downwards) < 1)
            {
                const bool isFirst = toHigh == highFirst;
                visit (toHigh ? bar.high : bar.low, key >> (toHigh ? 8 : 16), isFirst ? 62 : 140, isFirst ? 70 : 160);
            }
    }
    else
    {
        if (bar.high > top && highest < top + 0.4 * (bar.high - top))
            visit (bar.high, key >> 8);
        if (bar.low < bottom && lowest > bottom - 0.4 * (bottom - bar.low))
            visit (bar.low, key >> 16);
    }
    // The path is stretched a little, and turned back where it would leave the day's range.
    const double up = highest > top ? std::clamp ((bar.high - top) / (highest - top), 0.5, 2.5) : 1;
    const double down = lowest < bottom ? std::clamp ((bottom - bar.low) / (bottom - lowest), 0.5, 2.5) : 1;
    for (auto& value : path)
    {
        value = value > top ? top + (value - top) * up : value < bottom ? bottom - (bottom - value) * down : value;
        if (value > bar.high)
            value = std::max<double> (bar.low, 2 * bar.high - value);
        else if (value < bar.low)
            value = std::min<double> (bar.high, 2 * bar.low - value);
    }
    if (kind != Kind::index && closesAtLimit (bar) && bar.high > bar.low)
        holdLimit (bar, key, path, weights);
}

// A share that closes at the limit got there at some time, mostly in the morning, and mostly stayed from then on. Few want to
// trade against those who queue there.
void DayPath::holdLimit (const DayBar& bar, uint64_t key, Levels& path, Levels* weights)
{
    const auto bits = mix (key, 0x11d);
    const double part = unitOf (mix (bits));
    const auto walk = path;
    int begin = 0, end = lastMinute;                     // the walk up to `end` is made in a shorter time, from `begin` on
    if (bar.open == bar.close)                           // opened at the limit, and left it for a while
        begin = static_cast<int> (bits % 90);
    else if (bits % 4 != 0)
        end = static_cast<int> (std::find_if (walk.begin() + 1, walk.end(),
            [&] (double value) { return std::abs (value - bar.close) < 0.5; }) - walk.begin());
    const int length = 8 + static_cast<int> ((begin > 0 ? 40 : std::max (0, end - 8)) * part * part);
    for (int m = 0; m < minutesPerDay; ++m)
    {
        const bool held = m < begin || m >= begin + length;
        path[at (m)] = held ? bar.close : walk[at ((m - begin) * end / length)];
        if (weights != nullptr)
            (*weights)[at (m)] *= held ? 0.25 : 1;
    }
    // The shorter walk goes as far as the long one.
    const auto distance = [&] (double value) { return std::abs (value - bar.close); };
    const auto farthest = std::ranges::max_element (walk.begin(), walk.begin() + end, {}, distance) - walk.begin();
    path[at (begin + static_cast<int> (farthest) * length / end)] = walk[static_cast<size_t> (farthest)];
}

void DayPath::placeVolumes (const DayBar& bar, const std::array<double, minutesPerDay>& path,
                            std::array<double, minutesPerDay>& weights, bool isShare)
{
    // Minutes in which the price of a share moves see more trade.
    const double range = std::max (1, bar.high - bar.low);
    double sum = weights[0];
    for (int m = 1; m < minutesPerDay; ++m)
        sum += weights[at (m)] *= isShare ? 0.6 + 12 * std::abs (path[at (m)] - path[at (m - 1)]) / range : 1;

    if (isShare)
    {
        // The day's average price is given: shift volume between the dear and the cheap minutes until it comes out.
        const double wanted = static_cast<double> (bar.amount) / static_cast<double> (bar.lots);
        auto averages = path;                            // of the minutes
        for (int m = 1; m < lastMinute; ++m)
            averages[at (m)] = 0.5 * (path[at (m)] + path[at (m - 1)]);
        for (int round = 0; round < 24; ++round)
        {
            double mean = 0, spread = 0;
            for (int m = 0; m < minutesPerDay; ++m)
                mean += weights[at (m)] * averages[at (m)];
            mean /= sum;
            if (std::abs (mean - wanted) < 0.05 + 0.002 * range)
                break;
            for (int m = 0; m < minutesPerDay; ++m)
                spread += weights[at (m)] * (averages[at (m)] - mean) * (averages[at (m)] - mean);
            if (spread < 1e-3 * sum)
                break;
            const double tilt = (wanted - mean) * sum / spread;
            sum = 0;
            for (int m = 0; m < minutesPerDay; ++m)
                sum += weights[at (m)] *= std::clamp (1 + tilt * (averages[at (m)] - mean), 0.4, 2.5);
        }
    }

    double part = 0;
    int64_t placed = 0;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        part += weights[at (m)];
        int64_t next = m == lastMinute ? bar.lots : std::min (bar.lots,
            static_cast<int64_t> (static_cast<double> (bar.lots) * (part / sum)));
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
            last = priceOf (bar, path[at (m)]);
        minute.last = last;
        minute.high = minute.low = last;
        if (! isAuction (m) && minute.lots >= fewLots)
        {
            const auto bits = mix (key, static_cast<uint64_t> (m));
            const bool held = closesAtLimit (bar) && before == bar.close && last == bar.close;
            const int reach = minute.lots >= 40 && ! held ? 1 + (bar.high - bar.low) / 60 : 0;
            minute.high = std::min (bar.high, std::max (before, last) + static_cast<int> (bits % static_cast<unsigned> (reach + 1)));
            minute.low = std::max (bar.low, std::min (before, last)
                                                - static_cast<int> ((bits >> 20) % static_cast<unsigned> (reach + 1)));
            if (highest == 0 || minute.high > minutes[at (highest)].high)
                highest = m;
            if (lowest == 0 || minute.low < minutes[at (lowest)].low)
                lowest = m;
        }
    }
    // The extremes are reached, if only for a moment.
    if (highest == 0)
        highest = lowest = static_cast<int> (std::max_element (minutes.begin() + 1, minutes.end() - 1,
            [] (const Minute& a, const Minute& b) { return a.lots < b.lots; }) - minutes.begin());
    if (highest > 0 && bar.high > std::max (bar.open, bar.close))
        minutes[at (highest)].high = bar.high;
    if (lowest > 0 && bar.low < std::min (bar.open, bar.close))
        minutes[at (lowest)].low = bar.low;
}

void DayPath::placeAmounts (const DayBar& bar, bool isShare)
{
    if (! isShare)   // turnover of an index has nothing to do with its points
    {
        int64_t lots = 0, placed = 0;
        for (auto& minute : minutes)
        {
            lots += minute.lots;
            const auto next = lots == bar.lots ? bar.amount
                : static_cast<int64_t> (static_cast<double> (bar.amount)
                * (static_cast<double> (lots) / static_cast<double> (bar.lots)));
            minute.amount = next - placed;
            placed = next;
        }
        return;
    }

    // What is missing or too much goes to the minutes in proportion to the room their prices leave.
    int64_t rest = 0, room = 0;
    const auto roomOf = [&] (const Minute& minute)
    { return rest > 0 ? mostAmount (minute) - minute.amount : minute.amount - leastAmount (minute); };
    for (int attempt = 0;; ++attempt)
    {
        rest = bar.amount;
        for (int m = 0; m < minutesPerDay; ++m)
        {
            auto& minute = minutes[at (m)];
            minute.amount = std::clamp ((int64_t { openOf (m) } + minute.last + minute.high + minute.low) * minute.lots / 4,
                leastAmount (minute), mostAmount (minute));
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
    for (const bool all : { false, true })               // the second time only what rounding left over
        for (auto& minute : minutes)
        {
            const auto free = roomOf (minute);
            const auto moved = std::min (left, all ? free : std::min (free,
                static_cast<int64_t> (static_cast<double> (free) * part)));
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
    const auto day = midnightOf (bar.day);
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
        if (minute.lots > 0)   // some lots may have been dearer or cheaper than the prices that are given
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

Minute minuteOf (std::span<const SlotTrade> trades, int firstPrice)
{
    Minute minute { firstPrice, firstPrice, firstPrice };
    for (const auto& trade : trades)
        if (trade.lots > 0)
        {
            minute.last = trade.price;
            minute.lots += trade.lots;
            minute.amount += trade.amount();
            minute.high = std::max (minute.high, trade.highest());
            minute.low = std::min (minute.low, trade.lowest());
        }
    return minute;
}

DayPath DayPath::withTrade (Progress when, int price, int64_t lots, DayBar& bar) const
{
    auto path = *this;
    const int m = std::min (when.minute, lastMinute);

    // What the minute has seen so far, and then the trade; nothing else happens in this minute.
    SlotTrades slots;
    trades (m, slots);
    const auto now = static_cast<size_t> (when.minute > lastMinute ? slotsPerMinute - 1 : std::max (0, when.slots - 1));
    for (size_t i = now + 1; i < slotsPerMinute; ++i)
        slots[i] = {};
    auto& slot = slots[now];
    if (slot.lots > 0)   // the earlier trade of the slot stays as lots at another price
    {
        slot.otherLots = slot.lots;
        slot.otherPrice = slot.price;
        slot.oddLots = 0;
    }
    slot.price = price;
    slot.lots += static_cast<uint32_t> (lots);

    path.minutes[at (m)] = minuteOf (slots, price);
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

} // namespace market
