// Limit-ups of the day, one by one and by sector.
#include <dvex/ztzb.h>

#include "services/Service.h"

namespace
{
using Day = market::LimitUps::Day;

// A share that reached its upper limit (涨停) or left it again (炸板).
json::Value recordOf (const market::LimitEvent& event, size_t number)
{
    return json::Object { { "rowNum", number }, { "combat", std::to_string (event.daysInRow) }, { "incRatio", event.changePercent },
                          { "status", event.atLimit ? "涨停" : "炸板" }, { "stockCode", event.code }, { "tradeDateTime", event.time } };
}

// How many shares of a sector reached their upper limit today, and how many of them left it again.
json::Value recordOf (const market::LimitSector& sector)
{
    return json::Object { { "burstCounter", sector.brokenAway }, { "limitUpCounter", sector.stillAtLimit },
                          { "naturalLimitUpCounter", sector.reachedAfterOpening }, { "leaderStock", sector.leader }, { "indexCode", sector.code } };
}

// Finds what has happened since an earlier look at the trading day: each `event` is a share whose price has reached its
// upper limit, or left it again. The exchange lets no price rise further than this limit on one day.
std::vector<json::Value> newEvents (const Day& former, const Day& present)
{
    // During a day, events are only added at the end. On another day, all events are new.
    const bool isSameDay = former.midnight == present.midnight;
    const size_t firstNew = isSameDay ? former.events.size() : 0;

    // The events of a day are numbered from 1 on.
    std::vector<json::Value> records;
    for (size_t i = firstNew; i < present.events.size(); ++i)
        records.push_back (recordOf (present.events[i], i + 1));
    return records;
}

// A sector is a group of shares, such as an industry. `Day` counts for each sector how many of its shares have reached
// the highest price allowed on a day, and how many have fallen from it. This makes records of the sectors whose counts
// have changed since a former state of the day. On a new day, all sectors count as new.
std::vector<json::Value> newSectors (const Day& former, const Day& present)
{
    const bool isSameDay = former.midnight == present.midnight;
    std::vector<json::Value> records;
    for (const auto& [code, sector] : present.sectors)
    {
        const auto formerSector = former.sectors.find (code);
        const bool isUnchanged = isSameDay && formerSector != former.sectors.end() && formerSector->second == sector;
        if (! isUnchanged)
            records.push_back (recordOf (sector));
    }
    return records;
}

// The day's limit-ups as shares or as sectors. The program asks for them once, and gets what is new from then on.
class LimitUpFeed
{
public:
    using FindNew = std::vector<json::Value> (const Day& former, const Day& present);

    LimitUpFeed (const char* name, const char* nodePath, FindNew* functionForNew)
        : path (nodePath), findNew (functionForNew),
          feed (name, [this] (service::Library& library, const service::Arguments&, service::CheckTimes) { pushNew (library); }) {}

    // Sends the program records of today's limit-ups, the shares that reached the highest price allowed. Later pushes bring only what is new.
    void sendAll (const char* request, JsonCallback callback)
    {
        service::answer (request, service::Arguments(), std::move (callback), [this] (service::Library& library)
        {
            const auto today = library.limitUps.today();
            beginPushesAfter (today);
            return service::keyedByNumber (recordsOfAll (*today)).text();
        });
    }

    void subscribe (JsonCallback callback)
    {
        replaceCheckedDay (nullptr);
        feed.subscribe ({}, std::move (callback));
    }
    void unsubscribe() { feed.unsubscribe ({}); }

private:
    // Compared with an empty day, all limit-ups are new.
    std::vector<json::Value> recordsOfAll (const Day& day) const { return findNew (Day(), day); }

    // Runs every few seconds, and tells the program what is new about limit-ups. These are shares whose price has risen
    // as far as the exchange allows on one day.
    void pushNew (service::Library& library)
    {
        // Remembers the present state of the day for the next check. The result is the state at the last check.
        const auto present = library.limitUps.today();
        const auto former = replaceCheckedDay (present);

        // The first check has no former state to compare with. today() returns the same object until something happens.
        const bool isFirstCheck = former == nullptr, isUnchanged = former == present;
        if (isFirstCheck || isUnchanged)
            return;

        // The records are about single shares or about groups of them. By `path`, the program knows which.
        const auto records = findNew (*former, *present);
        if (! records.empty())
            feed.pushToAllSubscribers (service::nodeMessage (path, service::keyedByNumber (records).text()));
    }

    // Has the first push leave out what the program knows. Only a first answer counts: after others, the next push would lack what was new in them.
    void beginPushesAfter (const std::shared_ptr<const Day>& day) { const std::lock_guard lock (mutex); if (! checkedDay) checkedDay = day; }

    std::shared_ptr<const Day> replaceCheckedDay (const std::shared_ptr<const Day>& day)
    {
        const std::lock_guard lock (mutex);
        return std::exchange (checkedDay, day);
    }

    const char* path;
    FindNew* findNew;
    std::mutex mutex;
    std::shared_ptr<const Day> checkedDay;               // at the latest check or first answer; null: there was none since the program subscribed
    service::Feed feed;
};

LimitUpFeed shares { "ztzb", "/ztzb/stock", newEvents }, sectors { "ztzb::list", "/ztzb/block", newSectors };
}

void limitUpShares::get (JsonCallback callback) { shares.sendAll ("ztzb::get", std::move (callback)); }
void limitUpShares::subscribe (JsonCallback callback) { shares.subscribe (std::move (callback)); }
void limitUpShares::unsubscribe() { shares.unsubscribe(); }

void limitUpShares::getList (JsonCallback callback) { sectors.sendAll ("ztzb::getList", std::move (callback)); }
void limitUpShares::subscribeUpdate (JsonCallback callback) { sectors.subscribe (std::move (callback)); }
void limitUpShares::unsubscribeUpdate() { sectors.unsubscribe(); }
