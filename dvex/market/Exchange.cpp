#include "Exchange.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <map>
#include <mutex>

#include "Calendar.h"
#include "DailyModel.h"
#include "DayPath.h"
#include "Directory.h"
#include "Random.h"

// A first version: shares answer from the model without any memory, blocks from the market's level.
namespace market
{
struct Exchange::Inside
{
    explicit Inside (const Settings& s) : settings (s), anchor (anchorFor (s)), model (directory, s.seed, anchor)
    {
        base = s.start != 0 ? s.start : allTradingDays()[static_cast<size_t> (anchor)] + 37800;
        from = std::chrono::steady_clock::now();
        speed = s.speed;
    }
    static int anchorFor (const Settings& s)
    {
        const auto time = s.start != 0 ? s.start : static_cast<int64_t> (std::chrono::system_clock::to_time_t (std::chrono::system_clock::now()));
        return std::max (0, dayNumber (time));
    }
    int64_t now() const
    {
        std::lock_guard lock (mutex);
        return base + static_cast<int64_t> (std::chrono::duration<double> (std::chrono::steady_clock::now() - from).count() * speed);
    }
    int today() const { return dayNumber (now() - clock_times::dayChange); }

    std::vector<DayBar> days (const std::string& code, int first, int last) const
    {
        if (const auto* share = directory.findShare (code))
            return model.days (*share, first, last);
        if (directory.findBlock (code) < 0)
            return {};
        std::vector<DayBar> bars;
        int before = 0;
        for (int day = std::max (0, first - 1); day <= last; ++day)
        {
            DayBar bar;
            Random random (mix (hashText (code), static_cast<uint64_t> (day)));
            bar.day = day;
            bar.traded = true;
            bar.close = static_cast<int> (300000 * exponential (model.marketLevel (day)) * (1 + 0.002 * random.bell()));
            bar.previousClose = before == 0 ? bar.close : before;
            bar.open = bar.previousClose;
            bar.high = std::max (bar.open, bar.close) + 500;
            bar.low = std::min (bar.open, bar.close) - 500;
            bar.lots = 30000000;
            bar.amount = 40000000000;
            before = bar.close;
            if (day >= first)
                bars.push_back (bar);
        }
        return bars;
    }
    DayPath path (const std::string& code, const DayBar& bar) const
    {
        static const IntradayShape shape {};
        return DayPath (bar, mix (model.mixed (hashText (code)), static_cast<uint64_t> (bar.day)), shape, directory.findShare (code) != nullptr ? DayPath::Kind::share : DayPath::Kind::index);
    }
    double unit (const std::string& code) const { return directory.find (code)->decimals == 3 ? 1000 : 100; }

    Settings settings;
    Directory directory;
    int anchor;
    DailyModel model;
    mutable std::mutex mutex;
    int64_t base = 0;
    std::chrono::steady_clock::time_point from;
    double speed = 1;
};

Exchange::Exchange (const Settings& settings) : inside (std::make_unique<Inside> (settings)) {}
Exchange::~Exchange() = default;

int64_t Exchange::now() const { return inside->now(); }
void Exchange::moveClock (int64_t time, std::optional<double> speed)
{
    const auto present = now();
    std::lock_guard lock (inside->mutex);
    inside->base = std::max (time, present);
    inside->from = std::chrono::steady_clock::now();
    inside->speed = speed.value_or (inside->speed);
}
void Exchange::nextDay() { moveClock (allTradingDays()[static_cast<size_t> (dayNumber (now()) + 1)] + clock_times::auction - 30); }

std::vector<int64_t> Exchange::tradingDays() const
{
    std::vector<int64_t> days;
    const int year = yearOf (now());
    for (const auto day : allTradingDays())
        if (day >= now() - 3653 * secondsPerDay && yearOf (day) <= year)
            days.push_back (day);
    return days;
}
bool Exchange::isTrading (int64_t time) const
{
    const auto second = time - beijingMidnight (time);
    const auto& days = allTradingDays();
    return std::binary_search (days.begin(), days.end(), beijingMidnight (time))
        && ((second >= clock_times::auction && second < clock_times::noon) || (second >= clock_times::afternoon && second < clock_times::close));
}
int64_t Exchange::currentDay() const { return allTradingDays()[static_cast<size_t> (inside->today())]; }

const std::vector<v1::ObjInfo>& Exchange::securities() const { return inside->directory.securities(); }
const v1::ObjInfo* Exchange::find (std::string_view code) const { return inside->directory.find (code); }
std::string_view Exchange::initialsOf (const std::string& code) const { return inside->directory.initialsOf (code); }
const v1::stBlock* Exchange::findBlock (std::string_view code) const
{
    const int block = inside->directory.findBlock (code);
    return block < 0 ? nullptr : &inside->directory.block (block);
}
std::vector<const v1::stBlock*> Exchange::blocksOfType (v1::eBlockType type) const
{
    std::vector<const v1::stBlock*> blocks;
    const int kind = type == v1::eBlockType::industry ? 4 : type == v1::eBlockType::conceptBlock ? 2 : type == v1::eBlockType::region ? 3 : 0;
    for (const int block : inside->directory.blocksOfKind (kind))
        blocks.push_back (&inside->directory.block (block));
    return blocks;
}
std::vector<const v1::stBlock*> Exchange::blocksOf (const std::string& code) const
{
    std::vector<const v1::stBlock*> blocks;
    if (const auto* share = inside->directory.findShare (code))
        for (const int block : inside->directory.blocksOfShare (share->number))
            blocks.push_back (&inside->directory.block (block));
    return blocks;
}
const std::vector<std::string>& Exchange::listOf (const std::string& code) const { return inside->directory.listOf (code); }

Moment Exchange::moment (const std::string& code) const
{
    Moment moment;
    const auto* info = find (code);
    if (info == nullptr)
        return moment;
    const auto time = now();
    const auto day = currentDay();
    auto& q = moment.quote;
    q.code = moment.flows.code = moment.orders.code = info->code;
    q.name = moment.flows.name = moment.orders.name = info->name;
    q.time = time;
    const auto bars = inside->days (info->code, inside->today(), inside->today());
    if (bars.empty())
        return moment;
    const double unit = inside->unit (code);
    q.previousClose = moment.orders.previousClose = bars[0].previousClose / unit;
    const auto minutes = this->minutes (code, day).minutes;
    moment.timeToClear = minutes.empty();
    if (minutes.empty())
        return moment;
    q.open = minutes[0].open;
    q.last = minutes.back().price;
    q.low = q.last;
    for (const auto& minute : minutes)
    {
        q.high = std::max (q.high, minute.high);
        q.low = std::min (q.low, minute.low);
        q.volume += minute.volume;
        q.amount += minute.amount;
    }
    q.averagePrice = minutes.back().averagePrice;
    q.change = q.last - q.previousClose;
    q.changePercent = 100 * q.change / q.previousClose;
    q.amplitude = 100 * (q.high - q.low) / q.previousClose;
    q.inner = std::floor (static_cast<double> (q.volume) * 0.48);
    q.outer = static_cast<double> (q.volume) - q.inner;
    if (const auto* share = inside->directory.findShare (code))
    {
        q.limitUp = bars[0].up / unit;
        q.limitDown = bars[0].down / unit;
        q.circulatingShares = inside->model.circulating (*share, inside->today());
        q.totalShares = inside->model.total (*share, inside->today());
        q.circulatingValue = q.last * q.circulatingShares;
        q.totalValue = q.last * q.totalShares;
        q.turnover = 100 * static_cast<double> (q.volume) / q.circulatingShares;
        for (int i = 0; i < 5; ++i)
        {
            moment.orders.bid[i] = std::round ((q.last - (i + 1) / unit) * unit) / unit;
            moment.orders.ask[i] = std::round ((q.last + i / unit) * unit) / unit;
            moment.orders.bidVolume[i] = 1000 * (i + 3);
            moment.orders.askVolume[i] = 1100 * (i + 2);
        }
    }
    return moment;
}

std::vector<double> Exchange::fieldValues (std::span<const std::string> codes, int fieldId) const
{
    std::vector<double> values;
    const int today = inside->today();
    for (const auto& code : codes)
    {
        const auto bars = inside->days (code, today, today);
        const bool any = ! bars.empty() && bars[0].traded;
        const double unit = any ? inside->unit (code) : 1;
        values.push_back (! any ? dvex::unknown : fieldId == 199 ? 100 * bars[0].change() : fieldId == 42 ? static_cast<double> (bars[0].lots) * 100 : bars[0].close / unit);
    }
    return values;
}

uint64_t Exchange::changeCount (const std::string&) const { return static_cast<uint64_t> (now() / 3); }

std::vector<v1::Tick> Exchange::ticks (const std::string& code, int64_t after) const
{
    std::vector<v1::Tick> list;
    const int today = inside->today();
    const auto day = currentDay(), time = now();
    const auto bars = inside->days (code, today, today);
    if (bars.empty() || ! bars[0].traded)
        return list;
    const auto path = inside->path (find (code)->code, bars[0]);
    SlotTrades trades;
    for (int m = 0; m < minutesPerDay; ++m)
    {
        path.trades (m, trades);
        for (int i = 0; i < slotsPerMinute; ++i)
            if (const auto& trade = trades[static_cast<size_t> (i)]; trade.lots > 0)
                if (const auto at = slotTime (day, m, i + 1); at > after && at <= time)
                    list.push_back ({ find (code)->code, at, trade.price / inside->unit (code), trade.lots * 100, 1 + trade.lots / 20, m == 0 || m == 240 });
    }
    return list;
}

std::vector<v1::stPriVol> Exchange::priceVolumes (const std::string& code) const
{
    std::map<double, v1::stPriVol> prices;
    for (const auto& tick : ticks (code))
    {
        auto& price = prices[tick.price];
        price.price = tick.price;
        price.buy += tick.volume / 2;
        price.sell += tick.volume - tick.volume / 2;
    }
    std::vector<v1::stPriVol> list;
    for (const auto& [price, entry] : prices)
        list.push_back (entry);
    return list;
}

std::vector<v1::HisQuote> Exchange::bars (const std::string& code, int period, size_t count, int64_t before, Adjustment, bool* earlier) const
{
    std::vector<v1::HisQuote> list;
    if (earlier != nullptr)
        *earlier = false;
    const auto* info = find (code);
    if (info == nullptr)
        return list;
    const double unit = inside->unit (code);
    const int last = std::min (inside->today(), dayNumber (before - 1));
    if (period >= 5)
    {
        const auto all = inside->days (info->code, std::max (0, inside->today() - 2430), last);
        const size_t first = all.size() > count ? all.size() - count : 0;
        if (earlier != nullptr)
            *earlier = first > 0;
        for (size_t i = first; i < all.size(); ++i)
        {
            const auto& bar = all[i];
            if (! bar.traded)
                continue;
            v1::HisQuote q;
            q.code = info->code;
            q.name = info->name;
            q.time = allTradingDays()[static_cast<size_t> (bar.day)];
            q.price = q.close = bar.close / unit;
            q.open = bar.open / unit;
            q.high = bar.high / unit;
            q.low = bar.low / unit;
            q.previousClose = bar.previousClose / unit;
            q.volume = bar.lots * 100;
            q.amount = static_cast<double> (bar.amount) * 100 / unit;
            q.averagePrice = q.amount / static_cast<double> (q.volume);
            list.push_back (q);
        }
        return list;
    }
    const int sizes[] = { 1, 5, 15, 30, 60 };
    for (int day = last; day > last - 30 && list.size() < count; --day)
    {
        const auto minutes = this->minutes (code, allTradingDays()[static_cast<size_t> (day)]).minutes;
        std::vector<v1::HisQuote> part;
        for (size_t i = 1; i < minutes.size(); ++i)
        {
            if ((i - 1) % static_cast<size_t> (sizes[period]) == 0)
            {
                part.push_back (minutes[i]);
                continue;
            }
            auto& bar = part.back();
            bar.time = minutes[i].time;
            bar.price = bar.close = minutes[i].close;
            bar.high = std::max (bar.high, minutes[i].high);
            bar.low = std::min (bar.low, minutes[i].low);
            bar.volume += minutes[i].volume;
            bar.amount += minutes[i].amount;
        }
        std::erase_if (part, [&] (const v1::HisQuote& q) { return q.time >= before; });
        list.insert (list.begin(), part.begin(), part.end());
    }
    if (list.size() > count)
        list.erase (list.begin(), list.end() - static_cast<long> (count));
    return list;
}

MinuteDay Exchange::minutes (const std::string& code, int64_t day) const
{
    MinuteDay result;
    const auto* info = find (code);
    if (day == 0)
        day = currentDay();
    const int number = dayNumber (day);
    if (info == nullptr || number > inside->today())
        return result;
    const auto bars = inside->days (info->code, number, number);
    if (bars.empty() || ! bars[0].traded)
        return result;
    const auto path = inside->path (info->code, bars[0]);
    const double unit = inside->unit (code);
    const auto progress = number < inside->today() ? wholeDay : progressAt (day, now());
    result.head = { info->code, day, bars[0].previousClose / unit };
    double amount = 0, volume = 0;
    for (int m = 0; m <= progress.minute && m < minutesPerDay && progress.minute > 0; ++m)
    {
        v1::HisQuote q;
        q.code = info->code;
        q.name = info->name;
        q.time = endOfMinute (day, m);
        q.price = q.close = path[m].last / unit;
        q.open = path.openOf (m) / unit;
        q.high = path[m].high / unit;
        q.low = path[m].low / unit;
        q.previousClose = result.head.previousClose;
        q.volume = int64_t { path[m].lots } * 100;
        q.amount = static_cast<double> (path[m].amount) * 100 / unit;
        amount += q.amount;
        volume += static_cast<double> (q.volume);
        q.averagePrice = info->isIndex() ? q.price : amount / volume;
        result.minutes.push_back (q);
    }
    return result;
}

std::vector<int64_t> Exchange::minuteDays (const std::string& code) const
{
    std::vector<int64_t> days;
    if (const auto* info = find (code))
        for (const auto& bar : inside->days (info->code, inside->today() - 249, inside->today()))
            if (bar.traded)
                days.insert (days.begin(), allTradingDays()[static_cast<size_t> (bar.day)]);
    return days;
}
std::shared_ptr<v1::Financial> Exchange::financial (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    if (share == nullptr || share->story == Story::newcomer)
        return nullptr;
    auto record = std::make_shared<v1::Financial>();
    record->code = share->info->code;
    record->name = share->info->name;
    record->totalShares = inside->model.total (*share, inside->today());
    record->basicEps = share->priceLevel / 25;
    record->netAssetsPerShare = share->priceLevel / 2;
    return record;
}
double Exchange::capitalOn (const std::string& code, int64_t time) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? 0 : inside->model.circulating (*share, dayNumber (time));
}
bool Exchange::trade (const std::string&, double, int64_t) { return false; }

} // namespace market
