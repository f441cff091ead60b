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

// What the subscribers were told last: by the first answer or the first look after subscribing, then by pushes.
std::mutex mutex;
std::shared_ptr<const Day> toldShares, toldSectors;

// Notes the present limit-ups as told to the subscribers. Returns what they were told before; null: nothing yet.
std::shared_ptr<const Day> replaceTold (std::shared_ptr<const Day>& told, const std::shared_ptr<const Day>& present)
{
    const std::lock_guard lock (mutex);
    return std::exchange (told, present);
}

// Pushes continue from the first answer. A later answer isn't noted: the next push would leave out what changed before it.
void noteFirstAnswer (std::shared_ptr<const Day>& told, const std::shared_ptr<const Day>& present)
{
    const std::lock_guard lock (mutex);
    if (told == nullptr)
        told = present;
}

void watchShares (service::Library& library, const service::Arguments& arguments, service::CheckTimes);
void watchSectors (service::Library& library, const service::Arguments& arguments, service::CheckTimes);
service::Feed shares { "ztzb", watchShares };
service::Feed sectors { "ztzb::list", watchSectors };

// Pushes the limit-ups that came since the last push.
void watchShares (service::Library& library, const service::Arguments& arguments, service::CheckTimes)
{
    const auto present = library.limitUps.today();
    const auto told = replaceTold (toldShares, present);
    if (told == nullptr || told == present)
        return;
    const bool isSameDay = told->midnight == present->midnight;
    const size_t firstNewEvent = isSameDay ? told->events.size() : 0;
    json::Object rows;
    int count = 0;
    for (size_t i = firstNewEvent; i < present->events.size(); ++i)
        rows.add (std::to_string (++count), recordOf (present->events[i], i + 1));
    if (count > 0)
        shares.pushToSubscribers (arguments, service::nodeMessage ("/ztzb/stock", rows.text()));
}

// Pushes the sectors whose limit-ups changed since the last push.
void watchSectors (service::Library& library, const service::Arguments& arguments, service::CheckTimes)
{
    const auto present = library.limitUps.today();
    const auto told = replaceTold (toldSectors, present);
    if (told == nullptr || told == present)
        return;
    const bool isSameDay = told->midnight == present->midnight;
    json::Object rows;
    int number = 0;
    for (const auto& [code, sector] : present->sectors)
    {
        const auto former = told->sectors.find (code);
        const bool isUnchanged = isSameDay && former != told->sectors.end() && former->second == sector;
        if (! isUnchanged)
            rows.add (std::to_string (++number), recordOf (sector));
    }
    if (number > 0)
        sectors.pushToSubscribers (arguments, service::nodeMessage ("/ztzb/block", rows.text()));
}
}

void ztzb::get (JsonCallback callback)
{
    service::answer ("ztzb::get", {}, std::move (callback), [] (service::Library& library)
    {
        const auto day = library.limitUps.today();
        noteFirstAnswer (toldShares, day);
        json::Object rows;
        for (size_t i = 0; i < day->events.size(); ++i)
            rows.add (std::to_string (i + 1), recordOf (day->events[i], i + 1));
        return rows.text();
    });
}

void ztzb::getList (JsonCallback callback)
{
    service::answer ("ztzb::getList", {}, std::move (callback), [] (service::Library& library)
    {
        const auto day = library.limitUps.today();
        noteFirstAnswer (toldSectors, day);
        json::Object rows;
        int number = 0;
        for (const auto& [code, sector] : day->sectors)
            rows.add (std::to_string (++number), recordOf (sector));
        return rows.text();
    });
}

void ztzb::subscribe (JsonCallback callback)
{
    replaceTold (toldShares, nullptr);
    shares.subscribe ({}, std::move (callback));
}
void ztzb::unsubscribe() { shares.unsubscribe ({}); }

void ztzb::subscribeUpdate (JsonCallback callback)
{
    replaceTold (toldSectors, nullptr);
    sectors.subscribe ({}, std::move (callback));
}
void ztzb::unsubscribeUpdate() { sectors.unsubscribe ({}); }
