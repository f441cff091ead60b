// Pools of picked shares: which there are, when each was updated last, and what has been in it since then.
//
//     static service::Pool research { "MuBiao_YB", [] (Library& library, int64_t time) { return service::PoolItems { ... }; } };
#pragma once

#include <set>
#include <unordered_map>

#include "market/Signals.h"
#include "services/KeptResults.h"
#include "services/Service.h"

namespace service
{
struct PoolItem { std::string code; json::Value record; };
using PoolItems = std::vector<PoolItem>;

class Pool
{
public:
    using FindItems = std::function<PoolItems (Library&, int64_t time)>;                     // in the order to show
    enum class Schedule { daily, halfHourly };                                               // at 16:00, or during trade

    // Some pools have no items here: other requests tell what is in them.
    explicit Pool (std::string nameInRequests, FindItems functionForItems = findNothing, Schedule whenUpdated = Schedule::daily);

    int64_t updateTime (Library& library) { return updateTimeInMilliseconds (library) / 1000; }
    int64_t updateTimeInMilliseconds (Library& library);
    std::shared_ptr<const PoolItems> items (Library& library);
    std::set<std::string> codes (Library& library);

    std::string itemsAsJson (Library& library, const std::string& signals);
    json::Array itemsWithSignals (Library& library, const std::string& signals);

    void updateNow (Library& library);                   // as a command wants it, and announces it

    const std::string name;
    static const std::vector<Pool*>& all();
    static Pool* find (const std::string& name);
    static PoolItems findNothing (Library&, int64_t) { return {}; }

private:
    void noteCommand (Library& library, int64_t milliseconds);

    const FindItems findItems;
    const Schedule schedule;
    KeptResults<int64_t, std::shared_ptr<const PoolItems>> itemsByUpdate;
    std::mutex mutex;                                    // of the members below
    int64_t timeOfLastCommand = 0;                       // milliseconds
    std::weak_ptr<Library> libraryOfLastCommand;         // once the exchange is started anew, the command doesn't count any more
};

// Tells the subscribers of a family when one of its pools was updated.
class PoolUpdates
{
public:
    using WriteTime = std::function<std::string (int64_t milliseconds)>;
    PoolUpdates (std::string feedName, std::set<std::string> namesOfPools,                   // none: all pools
                 WriteTime functionToWriteTimes = [] (int64_t milliseconds) { return std::to_string (milliseconds); });

    void subscribe (JsonCallback callback);
    void unsubscribe() { feed.unsubscribe ({}); }
    static void announceAll (Library& library);

private:
    void announce (Library& library), skipUpdatesUntilNow (Library& library);

    const std::set<std::string> poolNames;
    const WriteTime writeTime;
    std::mutex mutex;
    std::map<std::string, int64_t> knownUpdates;         // by the name of the pool
    Feed feed;
};

// The signals that all A shares gave on the last five days up to a moment. Made once for each moment that is asked about.
class RecentSignals
{
public:
    static std::shared_ptr<const RecentSignals> at (Library& library, int64_t time);
    RecentSignals (Library& library, int64_t time);

    bool gaveSignal (const std::string& code, market::SignalSet signal) const;   // on any of the days
    bool gaveSignalOnLastDay (const std::string& code, market::SignalSet signal) const;
    std::vector<std::string> signalsOf (const std::string& code) const;

private:
    struct SignalsOfShare { market::SignalSet anyDay = 0, lastDay = 0; };
    SignalsOfShare find (const std::string& code) const;
    std::unordered_map<std::string, SignalsOfShare> signalsByCode;
};

std::vector<market::SignalSet> readSignals (const std::string& text);
int64_t timeOfLatestSignals (Library& library);
std::function<bool (const std::string& code)> signalCondition (Library& library, int64_t time, const std::string& signals);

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
PoolItems itemsOf (const std::vector<std::string>& codes);                       // {"marketCode":...}
std::string listAnswer (const json::Array& list);                                // {"code":200,"data":{"list":[...]}}
}
