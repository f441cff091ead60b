// Pools of picked shares: which there are, when each was computed last, and what it held then. Between two stamps a pool stays
// the same.
//
//     static service::Pool research { "MuBiao_YB", [] (Library& library, int64_t time) { return std::vector<service::PoolItem> { ... }; } };
//
//     service::answer ("...", {}, callback, [] (Library& library) { return research.answer (library, signals); });
#pragma once

#include <mutex>
#include <unordered_map>

#include "market/Signals.h"
#include "services/Service.h"

namespace service
{
struct PoolItem { std::string code; json::Value record; };

class Pool
{
public:
    using Compute = std::function<std::vector<PoolItem> (Library&, int64_t time)>;           // in the order to show
    enum class Schedule { daily, halfHourly };                                               // at 16:00, or during trade

    // Without `compute` only its stamps are known: other requests tell what is in it.
    explicit Pool (std::string nodeName, Compute computeFunction = {}, Schedule whenComputed = Schedule::daily);

    int64_t computedAt (Library& library);               // ms
    std::shared_ptr<const std::vector<PoolItem>> items (Library& library);
    bool    holds (Library& library, const std::string& code);

    // {"code":200,"data":{"list":[...]}}: its items that gave every one of the signals (form-encoded, joined by ",") on one of
    // the last five days up to the stamp. An unknown signal picks nothing, none restricts nothing.
    std::string answer (Library& library, const std::string& signals);
    json::Array choose (Library& library, const std::string& signals);

    void recompute (Library& library);                   // now, out of turn, and announces it

    const std::string node;
    static const std::vector<Pool*>& all();
    static Pool* find (const std::string& node);

private:
    void renewFor (Library& library);

    const Compute compute;
    const Schedule schedule;
    std::mutex mutex, contentMutex;
    std::weak_ptr<Library> owner;                        // the run of the library that the members below belong to
    int64_t outOfTurn = 0, contentStamp = 0;
    std::shared_ptr<const std::vector<PoolItem>> content;
};

// Tells the subscribers of a family when one of its pools has become newer.
class PoolUpdates
{
public:
    using Content = std::function<std::string (int64_t stamp)>;
    PoolUpdates (std::string feedName, std::vector<std::string> nodeNames,
                 Content contentOfStamp = [] (int64_t stamp) { return std::to_string (stamp); });

    void subscribe (JsonCallback callback);
    void unsubscribe() { feed.unsubscribe ({}); }
    static void announceAll (Library& library);

private:
    void announce (Library& library, bool toNobody = false);

    const std::vector<std::string> nodes;                // none: all pools
    const Content contentOf;
    std::mutex mutex;
    std::map<std::string, int64_t> announced;
    Feed feed;
};

// The signals that all A shares gave on the last five days up to a moment. Made once for each moment that is asked about.
class PickTable
{
public:
    static std::shared_ptr<const PickTable> at (Library& library, int64_t time);
    PickTable (Library& library, int64_t time);

    bool gaveSignal (const std::string& code, market::SignalSet signal) const;   // on any of the days
    bool gaveSignalOnLastDay (const std::string& code, market::SignalSet signal) const;
    std::vector<std::string> signalsOf (const std::string& code) const;

private:
    struct Picks { market::SignalSet anyDay = 0, lastDay = 0; };
    Picks find (const std::string& code) const;
    std::unordered_map<std::string, Picks> picks;
};

// The signals of a request, decoded; 0 among them: one that nobody knows.
std::vector<market::SignalSet> readSignals (const std::string& text);

// What the newest forecast says of the first year without an annual report; growth 0.2 is 20 percent, NaN: from a profit to a loss, or back.
// All 0: there is none. formerGrowth: what the one before it said of the same year; NaN: it is the first.
struct Expected { double income = 0, profit = 0, growth = 0, eps = 0; int year = 0; double formerGrowth = dvex::unknown; };
Expected newestForecastOf (const market::Exchange& exchange, const std::string& code);

// Institutions that hold a share, as the lists of 机构持仓榜 have it, and northbound investors: percent of the circulating shares at the end of a quarter.
struct Holders
{
    struct Holder { std::string name; double percent = 0, change = 0; };                 // change: since the quarter before, points
    int year = 0, quarter = 0;
    std::vector<Holder> list;
};
Holders holdersOf (Library& library, const std::string& code);

const std::vector<std::string>& allShareCodes (const market::Exchange& exchange);
std::vector<PoolItem> itemsOf (const std::vector<std::string>& codes);           // {"marketCode":...}
std::string listAnswer (const json::Array& list);                                // {"code":200,"data":{"list":[...]}}
}
