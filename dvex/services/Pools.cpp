#include "services/Pools.h"

#include <algorithm>
#include <ranges>

#include "market/Parts.h"
#include "market/ShareFigures.h"
#include "services/Command.h"

namespace service
{
namespace
{
std::vector<Pool*>& pools() { static std::vector<Pool*> list; return list; }
std::vector<PoolUpdates*>& allPoolUpdates() { static std::vector<PoolUpdates*> list; return list; }

// When a pool was last to be updated: every trading day at 16:00, or every half hour of trade.
int64_t lastScheduledUpdate (int64_t now, Pool::Schedule schedule)
{
    constexpr auto clock = [] (int hour, int minute) { return 3600 * hour + 60 * minute; };
    static const std::vector<int> daily { clock (16, 0) };
    static const std::vector<int> halfHourly { clock (10, 0),  clock (10, 30), clock (11, 0),  clock (11, 30),
                                               clock (13, 30), clock (14, 0),  clock (14, 30), clock (15, 0) };
    const auto& updateTimes = schedule == Pool::Schedule::daily ? daily : halfHourly;

    const int latestTradingDay = market::tradingDayNumber (now);
    const auto midnight = market::midnightOf (latestTradingDay);
    for (const int time : updateTimes | std::views::reverse)
        if (midnight + time <= now)
            return midnight + time;
    return market::midnightOf (latestTradingDay - 1) + updateTimes.back();
}
}

Pool::Pool (std::string nameInRequests, FindItems functionForItems, Schedule whenUpdated)
    : name (std::move (nameInRequests)), findItems (std::move (functionForItems)), schedule (whenUpdated) { pools().push_back (this); }

const std::vector<Pool*>& Pool::all() { return pools(); }

Pool* Pool::find (const std::string& name)
{
    const auto found = std::ranges::find (pools(), name, &Pool::name);
    return found != pools().end() ? *found : nullptr;
}

// A pool is a list of shares that the program has picked by certain rules. Tells when it was updated last: at the
// latest time of its schedule, or later by a command.
int64_t Pool::updateTimeInMilliseconds (Library& library)
{
    const auto scheduledUpdate = 1000 * lastScheduledUpdate (library.exchange.now(), schedule);

    // Whenever the simulated exchange is started, there is a new Library, and its clock begins anew. A command that
    // came before doesn't count any more.
    std::lock_guard lock (mutex);
    const bool wasCommandForThisLibrary = libraryOfLastCommand.lock().get() == &library;
    return wasCommandForThisLibrary ? std::max (timeOfLastCommand, scheduledUpdate) : scheduledUpdate;
}

// Updates a pool (a list of shares that are picked by a rule) on command. It is enough to note a new time of the last
// update: the next request then picks the shares anew.
void Pool::updateNow (Library& library)
{
    const auto lastUpdate = updateTimeInMilliseconds (library), now = 1000 * library.exchange.now();

    // Two updates within the same second need different times, too.
    noteCommand (library, std::max (lastUpdate + 1, now));
    PoolUpdates::announceAll (library);
}

// Notes when a pool was updated on command. This counts until the simulated exchange ends, and its Library with it.
void Pool::noteCommand (Library& library, int64_t milliseconds)
{
    std::lock_guard lock (mutex);
    timeOfLastCommand = milliseconds;
    libraryOfLastCommand = library.weak_from_this();
}

// The shares in the pool, as they were found for its last update.
std::shared_ptr<const PoolItems> Pool::items (Library& library)
{
    const auto lastUpdate = updateTimeInMilliseconds (library);
    return itemsByUpdate.get (lastUpdate, [&] { return std::make_shared<const PoolItems> (findItems (library, lastUpdate / 1000)); });
}

std::set<std::string> Pool::codes (Library& library)
{
    const auto list = items (library);
    std::set<std::string> codes;
    for (const auto& item : *list)
        codes.insert (item.code);
    return codes;
}

// The records of those shares in the pool that gave all of these signals lately. If `signals` is empty, all shares in the pool count.
json::Array Pool::itemsWithSignals (Library& library, const std::string& signals)
{
    const auto list = items (library);
    const auto gaveAllSignals = signalCondition (library, updateTime (library), signals);
    json::Array records;
    for (const auto& item : *list)
        if (gaveAllSignals (item.code))
            records.add (item.record);
    return records;
}

// Answers a request for the shares of the pool that gave all of these signals lately.
std::string Pool::itemsAsJson (Library& library, const std::string& signals) { return listAnswer (itemsWithSignals (library, signals)); }

// Tells the subscribers of a feed when one of these pools is updated.
PoolUpdates::PoolUpdates (std::string feedName, std::set<std::string> namesOfPools, WriteTime functionToWriteTimes)
    : poolNames (std::move (namesOfPools)), writeTime (std::move (functionToWriteTimes)),
      feed (std::move (feedName), [this] (Library& library, const Arguments&, CheckTimes) { announce (library); })
{ allPoolUpdates().push_back (this); }

// Calls the callback whenever one of the pools that this object watches is updated from now on. A pool is a list of
// shares that are picked by a rule.
void PoolUpdates::subscribe (JsonCallback callback)
{
    // Otherwise, the callback would also hear of updates from before.
    if (const auto library = Library::running())
        skipUpdatesUntilNow (*library);
    feed.subscribe (Arguments(), std::move (callback));
}

// Notes when each pool was updated last. Subscribers are told only of later updates.
void PoolUpdates::skipUpdatesUntilNow (Library& library)
{
    std::lock_guard lock (mutex);
    for (auto* pool : Pool::all())
        knownUpdates[pool->name] = pool->updateTimeInMilliseconds (library);
}

// Tells the subscribers which pools were updated since the last call.
void PoolUpdates::announce (Library& library)
{
    std::lock_guard lock (mutex);
    for (auto* pool : Pool::all())
    {
        const bool isWanted = poolNames.empty() || poolNames.contains (pool->name);      // An empty set stands for all pools.
        const auto lastUpdate = pool->updateTimeInMilliseconds (library);
        auto& knownUpdate = knownUpdates[pool->name];
        if (! isWanted || lastUpdate == knownUpdate)
            continue;
        knownUpdate = lastUpdate;
        feed.pushToSubscribers ({}, nodeMessage ("/celue/" + pool->name, writeTime (lastUpdate)));
    }
}

// Tells all subscribers at once which pools were updated, without waiting for the next regular check.
void PoolUpdates::announceAll (Library& library)
{
    for (auto* updates : allPoolUpdates())
        updates->announce (library);
}

// The signals that all A shares gave on the last five trading days up to `time`. Finding them takes long, so they are kept for later requests.
std::shared_ptr<const RecentSignals> RecentSignals::at (Library& library, int64_t time)
{
    static KeptResults<int64_t, std::shared_ptr<const RecentSignals>> signalsByTime;
    return signalsByTime.get (time, [&] { return std::make_shared<const RecentSignals> (library, time); });
}

// Finds the signals that each A share gave on the last five trading days up to `time`.
RecentSignals::RecentSignals (Library& library, int64_t time)
{
    constexpr int recentDays = 5;
    const auto& codes = allShareCodes (library.exchange);
    std::vector<SignalsOfShare> found (codes.size());
    market::parallelFor (codes.size(), [&] (size_t i)
    {
        const auto signalsByDay = library.exchange.signals().signalsByDay (codes[i], time, recentDays);
        for (const auto signalsOfDay : signalsByDay)
            found[i].anyDay |= signalsOfDay;
        found[i].lastDay = signalsByDay.back();
    });
    signalsByCode.reserve (codes.size());
    for (size_t i = 0; i < codes.size(); ++i)
        signalsByCode.emplace (codes[i], found[i]);
}

// The signals that a share gave on the last five days. An unknown code gave none.
RecentSignals::SignalsOfShare RecentSignals::find (const std::string& code) const
{
    const auto found = signalsByCode.find (code);
    return found != signalsByCode.end() ? found->second : SignalsOfShare();
}

// Whether a share gave one of these signals on the last five days; then the same for the last day alone.
bool RecentSignals::gaveSignal (const std::string& code, market::SignalSet signal) const { return (find (code).anyDay & signal) != 0; }
bool RecentSignals::gaveSignalOnLastDay (const std::string& code, market::SignalSet signal) const { return (find (code).lastDay & signal) != 0; }
std::vector<std::string> RecentSignals::signalsOf (const std::string& code) const { return market::Signals::namesOf (find (code).anyDay); }

// Reads the signals in a request: "放量上攻,趋势共振", encoded as in a web form. Each becomes a set with one bit, or with none if it is unknown.
std::vector<market::SignalSet> readSignals (const std::string& text)
{
    std::vector<market::SignalSet> signals;
    for (const auto& name : runtime::split (runtime::decoded (text), ","))
        signals.push_back (market::Signals::named (name));
    return signals;
}

// The time up to which signals are known: that of the last update of the pool of one-key combinations, which are made of signals.
int64_t timeOfLatestSignals (Library& library) { return Pool::find ("yijiansandiao")->updateTime (library); }

// Makes a test that tells whether a share gave all wanted signals on the last five trading days up to `time`.
// A signal is a named pattern in a share's latest prices and trades. `signals` has the names, separated by commas.
std::function<bool (const std::string& code)> signalCondition (Library& library, int64_t time, const std::string& signals)
{
    // If no signal is wanted, every share passes.
    const auto wantedSignals = readSignals (signals);
    if (wantedSignals.empty())
        return [] (const std::string&) { return true; };

    // The signals of all shares are found here, once. The test only looks them up.
    return [wantedSignals, recentSignals = RecentSignals::at (library, time)] (const std::string& code)
    {
        return std::ranges::all_of (wantedSignals, [&] (auto signal) { return recentSignals->gaveSignal (code, signal); });
    };
}

// The codes of all A shares: the members of the block "沪深A股", which the program knows by this code.
const std::vector<std::string>& allShareCodes (const market::Exchange& exchange) { return exchange.findBlock ("qz_1_sec_8")->members; }

// Makes pool items that tell nothing of their shares but the code.
PoolItems itemsOf (const std::vector<std::string>& codes)
{
    PoolItems items;
    for (const auto& code : codes)
        items.push_back ({ code, json::Object { { "marketCode", code } } });
    return items;
}

// How much a forecast profit exceeds the last yearly one: 0.1 for 10%. It is unknown if one of them is a loss.
static double profitGrowth (double last, double forecast) { return last > 0 && forecast > 0 ? forecast / last - 1 : dvex::unknown; }

// Picks the forecasts for the year after an annual report, and puts the newest first. `forecasts` are all forecasts on
// a company, the oldest first. The report on 2023 and all forecasts for 2024 have the same `lastDay`: the end of 2023.
static std::vector<market::YearFigures> forecastsForYearAfter (const market::YearFigures& report, std::vector<market::YearFigures> forecasts)
{
    std::erase_if (forecasts, [&] (const auto& forecast) { return forecast.lastDay != report.lastDay; });
    std::ranges::reverse (forecasts);
    return forecasts;
}

// What analysts expect a company to earn in the year after its latest annual report: the `income` from sales, the
// `profit` that is left of it, and the profit per share (`eps`). These are 0 if nobody wrote a forecast.
Expected newestForecastOf (const market::Exchange& exchange, const std::string& code)
{
    const auto reports = exchange.figures().yearlyResults (code);
    const auto company = exchange.financial (code);

    // An unknown number of shares is NaN. Written with `!`, the comparison finds that, too.
    if (reports.empty() || company == nullptr || ! (company->totalShares > 0))
        return {};
    const auto& lastReport = reports.back();

    // All forecasts for the year after the last report, the newest first.
    const auto newestFirst = forecastsForYearAfter (lastReport, exchange.figures().forecasts (code));
    if (newestFirst.empty())
        return {};

    // A loss that is expected to follow a loss counts as no forecast.
    const auto& newest = newestFirst.front();
    if (lastReport.profit < 0 && newest.profit < 0)
        return {};
    Expected expected { .income = newest.income, .profit = newest.profit, .growth = profitGrowth (lastReport.profit, newest.profit),
                        .eps = newest.profit / company->totalShares, .year = market::yearOfForecast (newest) };

    // The second newest forecast for the same year shows whether analysts expected more before, or less.
    if (newestFirst.size() > 1)
        expected.formerGrowth = profitGrowth (lastReport.profit, newestFirst[1].profit);
    return expected;
}

// The answer to a request for a list: {"code":200,"data":{"list":[...]}}.
std::string listAnswer (const json::Array& list) { return dataAnswer (json::Object { { "list", list } }); }

static const Command stampCommand { "stamp", "<node>", "recomputes a pool and announces a newer stamp", 1,
                                    [] (Library& library, const Arguments& words) -> json::Value
{
    auto* pool = Pool::find (words[0]);
    if (pool == nullptr)
        throw CommandError ("There is no pool " + words[0]);
    pool->updateNow (library);
    return json::Object { { "node", pool->name }, { "stamp", pool->updateTimeInMilliseconds (library) } };
} };
}
