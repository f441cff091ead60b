#include "services/Pools.h"

#include <algorithm>

#include "market/Parts.h"
#include "market/ShareFigures.h"
#include "services/Command.h"

namespace service
{
namespace
{
constexpr int daysLookedAt = 5, computedAt = 16 * 3600;
constexpr size_t tablesKept = 6;

std::vector<Pool*>& pools()
{
    static std::vector<Pool*> list;
    return list;
}

std::vector<PoolUpdates*>& feeds()
{
    static std::vector<PoolUpdates*> list;
    return list;
}

// When a pool was computed last by its timetable: every day at 16:00, or every half hour of trade. `days` are the trading days. 0 stands for never.
int64_t lastTurn (const std::vector<int64_t>& days, int64_t now, Pool::Schedule schedule)
{
    namespace clock_times = market::clock_times;
    static const std::vector<int> daily { computedAt };
    static const std::vector<int> halfHourly = []
    {
        std::vector<int> times;
        for (int time = clock_times::open + 1800; time <= clock_times::close; time += 1800)
            if (time <= clock_times::morningEnd || time > clock_times::afternoonStart)
                times.push_back (time);
        return times;
    }();
    const auto& times = schedule == Pool::Schedule::daily ? daily : halfHourly;

    for (auto day = std::upper_bound (days.begin(), days.end(), now); day != days.begin();)
    {
        --day;
        const auto next = std::upper_bound (times.begin(), times.end(), now - *day);
        if (next != times.begin())
            return *day + *(next - 1);
    }
    return 0;
}
}

//======================================================================================================================
Pool::Pool (std::string nodeName, Compute computeFunction, Schedule whenComputed)
    : node (std::move (nodeName)), compute (std::move (computeFunction)), schedule (whenComputed)
{
    pools().push_back (this);
}

const std::vector<Pool*>& Pool::all() { return pools(); }

// The pool with this name in requests; null if there is none.
Pool* Pool::find (const std::string& name)
{
    const auto found = std::find_if (pools().begin(), pools().end(), [&] (const Pool* pool) { return pool->node == name; });
    return found != pools().end() ? *found : nullptr;
}

// Forgets what the pool held when the library was started anew, as tests do. A library that was stopped may still have a request to answer: that
// must not empty the pool of the running one.
void Pool::renewFor (Library& library)
{
    const auto running = Library::running();
    if (running.get() == &library && owner.lock() != running)
    {
        owner = running;
        outOfTurn = contentStamp = 0;
        content = nullptr;
    }
}

// When the pool was computed last, in milliseconds: by its timetable, or later on demand.
int64_t Pool::computedAt (Library& library)
{
    std::lock_guard lock (mutex);
    renewFor (library);
    return std::max (outOfTurn, 1000 * lastTurn (library.exchange.tradingDays(), library.exchange.now(), schedule));
}

// Computes the pool now, outside its timetable. Its stamp must grow even if it was computed in this very second: subscribers look for a newer one.
void Pool::recompute (Library& library)
{
    const auto former = computedAt (library);
    {
        std::lock_guard lock (mutex);
        outOfTurn = std::max (former + 1, 1000 * library.exchange.now());
    }
    PoolUpdates::announceAll (library);
}

// The shares in the pool. They are computed when somebody asks for the first time after the pool got a new stamp.
std::shared_ptr<const std::vector<PoolItem>> Pool::items (Library& library)
{
    std::lock_guard lock (contentMutex);                 // whoever asks at the same time waits for the same answer
    const auto wanted = computedAt (library);
    if (content == nullptr || contentStamp != wanted)
    {
        content = std::make_shared<const std::vector<PoolItem>> (compute ? compute (library, wanted / 1000) : std::vector<PoolItem>());
        contentStamp = wanted;
    }
    return content;
}

// Whether a share is in the pool now.
bool Pool::holds (Library& library, const std::string& code)
{
    const auto list = items (library);
    return std::any_of (list->begin(), list->end(), [&] (const PoolItem& item) { return item.code == code; });
}

// The shares of the pool that gave all of these signals lately. Without signals, these are all of its shares.
json::Array Pool::choose (Library& library, const std::string& text)
{
    const auto list = items (library);
    const auto signals = readSignals (text);
    const auto picks = signals.empty() ? nullptr : PickTable::at (library, computedAt (library) / 1000);
    json::Array chosen;
    for (const auto& item : *list)
        if (std::all_of (signals.begin(), signals.end(), [&] (auto signal) { return picks->gaveSignal (item.code, signal); }))
            chosen.add (item.record);
    return chosen;
}

// Answers a request for the shares of the pool that gave all of these signals lately.
std::string Pool::answer (Library& library, const std::string& signals) { return listAnswer (choose (library, signals)); }

//======================================================================================================================
PoolUpdates::PoolUpdates (std::string feedName, std::vector<std::string> nodeNames, Content contentOfStamp)
    : nodes (std::move (nodeNames)), contentOf (std::move (contentOfStamp)),
      feed (std::move (feedName), [this] (Library& library, const Arguments&, CheckTimes) { announce (library); })
{
    feeds().push_back (this);
}

// Tells `callback` of each pool that is computed anew from now on. The present stamps are noted first, as they are no news.
void PoolUpdates::subscribe (JsonCallback callback)
{
    if (const auto library = Library::running())
        announce (*library, true);                       // notes the stamps, and sends nothing
    feed.subscribe ({}, std::move (callback));
}

// Notes the present stamps of the pools, and sends those that are new to the subscribers. With `toNobody`, they are only noted.
void PoolUpdates::announce (Library& library, bool toNobody)
{
    std::lock_guard lock (mutex);
    for (auto* pool : Pool::all())
        if (nodes.empty() || std::find (nodes.begin(), nodes.end(), pool->node) != nodes.end())
        {
            const auto stamp = pool->computedAt (library);
            if (std::exchange (announced[pool->node], stamp) != stamp && ! toNobody)
                feed.pushToSubscribers ({}, service::nodeMessage ("/celue/" + pool->node, contentOf (stamp)));
        }
}

// Tells all subscribers at once which pools are newer, without waiting for the next regular check.
void PoolUpdates::announceAll (Library& library)
{
    for (auto* feed : feeds())
        feed->announce (library);
}

//======================================================================================================================
// The signals that all shares gave in the days before `time`. Computing such a table takes long, so those that were used last are kept. Tables of a
// library that was stopped are thrown away.
std::shared_ptr<const PickTable> PickTable::at (Library& library, int64_t time)
{
    static std::mutex mutex;
    static std::weak_ptr<Library> owner;
    static std::vector<std::pair<int64_t, std::shared_ptr<const PickTable>>> tables;             // newest use last

    std::lock_guard lock (mutex);
    if (const auto running = Library::running(); owner.lock() != running)
    {
        owner = running;
        tables.clear();
    }
    const auto found = std::find_if (tables.begin(), tables.end(), [=] (const auto& entry) { return entry.first == time; });
    if (found != tables.end())
        std::rotate (found, found + 1, tables.end());
    else
    {
        if (tables.size() == tablesKept)
            tables.erase (tables.begin());
        tables.emplace_back (time, std::make_shared<const PickTable> (library, time));
    }
    return tables.back().second;
}

// Looks up which signals each share gave on the last five days. The days come in order, so the last one remains in `lastDay`.
PickTable::PickTable (Library& library, int64_t time)
{
    const auto& codes = allShareCodes (library.exchange);
    std::vector<Picks> found (codes.size());
    market::parallelForParts (codes.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            for (const auto signals : library.exchange.signals().signalsByDay (codes[i], time, daysLookedAt))
            {
                found[i].anyDay |= signals;
                found[i].lastDay = signals;
            }
    });
    picks.reserve (codes.size());
    for (size_t i = 0; i < codes.size(); ++i)
        picks.emplace (codes[i], found[i]);
}

// The signals that a share gave on the last five days. An unknown code gave none.
PickTable::Picks PickTable::find (const std::string& code) const
{
    const auto found = picks.find (code);
    return found != picks.end() ? found->second : Picks();
}

// Whether a share gave one of these signals on the last five days; then the same for the last day alone.
bool PickTable::gaveSignal (const std::string& code, market::SignalSet signal) const { return (find (code).anyDay & signal) != 0; }
bool PickTable::gaveSignalOnLastDay (const std::string& code, market::SignalSet signal) const { return (find (code).lastDay & signal) != 0; }
std::vector<std::string> PickTable::signalsOf (const std::string& code) const { return market::Signals::namesOf (find (code).anyDay); }

//======================================================================================================================
// Reads the names of signals in a request: "放量上攻,趋势共振", encoded as in a web form. An unknown name becomes an empty set.
std::vector<market::SignalSet> readSignals (const std::string& text)
{
    std::vector<market::SignalSet> signals;
    for (const auto& name : runtime::split (runtime::decoded (text), ","))
        signals.push_back (market::Signals::named (name));
    return signals;
}

// The codes of all A shares: the members of the block "沪深A股", which the program knows by this code.
const std::vector<std::string>& allShareCodes (const market::Exchange& exchange) { return exchange.findBlock ("qz_1_sec_8")->members; }

// Makes pool entries that tell nothing of their shares but the code.
std::vector<PoolItem> itemsOf (const std::vector<std::string>& codes)
{
    std::vector<PoolItem> items;
    for (const auto& code : codes)
        items.push_back ({ code, json::Object { { "marketCode", code } } });
    return items;
}

// What research houses expect a company to earn in the first year that has no annual report yet, and how much that is above the last result. The
// answer is empty without a forecast that builds on this last result, and where a loss is to follow a loss.
Expected newestForecastOf (const market::Exchange& exchange, const std::string& code)
{
    const auto forecasts = exchange.figures().forecasts (code);
    const auto results = exchange.figures().yearlyResults (code);
    const auto figures = exchange.financial (code);
    if (forecasts.empty() || results.empty() || forecasts.back().year != results.back().year || figures == nullptr || ! (figures->totalShares > 0))
        return {};
    const auto& forecast = forecasts.back();
    const double before = results.back().profit;
    if (forecast.profit < 0 && before < 0)
        return {};
    const auto growthOf = [&] (const market::YearFigures& each) { return each.profit > 0 && before > 0 ? each.profit / before - 1 : dvex::unknown; };
    const auto former = forecasts.size() > 1 ? forecasts[forecasts.size() - 2] : market::YearFigures();
    const double formerGrowth = former.year == forecast.year ? growthOf (former) : dvex::unknown;
    const int year = market::yearOf (forecast.year) + 1;             // a forecast names the year before
    return { forecast.income, forecast.profit, growthOf (forecast), forecast.profit / figures->totalShares, year, formerGrowth };
}

// The answer to a request for a list: {"code":200,"data":{"list":[...]}}.
std::string listAnswer (const json::Array& list) { return dataAnswer (json::Object { { "list", list } }); }

static const Command stampCommand { "stamp", "<node>", "recomputes a pool and announces a newer stamp", 1,
                                    [] (Library& library, const Arguments& words) -> json::Value
{
    auto* pool = Pool::find (words[0]);
    if (pool == nullptr)
        throw CommandError ("There is no pool " + words[0]);
    pool->recompute (library);
    return json::Object { { "node", pool->node }, { "stamp", pool->computedAt (library) } };
} };
}
