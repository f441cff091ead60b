// Limit-ups of the day, one by one and by sector.
#include <dvex/ztzb.h>

#include "services/Service.h"

namespace
{
using Day = market::LimitUps::Day;

json::Value write (const market::LimitEvent& event, size_t number)
{
    return json::Object { { "rowNum", number }, { "combat", std::to_string (event.daysInRow) }, { "incRatio", event.changePercent },
                          { "status", event.atLimit ? "涨停" : "炸板" }, { "stockCode", event.code }, { "tradeDateTime", event.time } };
}

json::Value write (const market::LimitSector& sector)
{
    return json::Object { { "burstCounter", sector.brokenAway }, { "limitUpCounter", sector.stillAtLimit },
                          { "naturalLimitUpCounter", sector.reachedAfterOpening }, { "leaderStock", sector.leader }, { "indexCode", sector.code } };
}

// What the subscribers know: the first answer or the first look after subscribing, and the pushes since.
std::mutex mutex;
std::shared_ptr<const Day> knownShares, knownSectors;

std::shared_ptr<const Day> exchangeKnown (std::shared_ptr<const Day>& known, const std::shared_ptr<const Day>& present)
{
    const std::lock_guard lock (mutex);
    return std::exchange (known, present);
}

void noteAnswer (std::shared_ptr<const Day>& known, const std::shared_ptr<const Day>& present)
{
    const std::lock_guard lock (mutex);
    if (known == nullptr)
        known = present;
}

void watchShares (service::Library& library, const service::Arguments& arguments, service::Look);
void watchSectors (service::Library& library, const service::Arguments& arguments, service::Look);
service::Family shares { "ztzb", watchShares };
service::Family sectors { "ztzb::list", watchSectors };

void watchShares (service::Library& library, const service::Arguments& arguments, service::Look)
{
    const auto present = library.limitUps.today();
    const auto known = exchangeKnown (knownShares, present);
    if (known == nullptr || known == present)
        return;
    const bool isSameDay = known->midnight == present->midnight;
    json::Object rows;
    int count = 0;
    for (size_t i = isSameDay ? known->events.size() : 0; i < present->events.size(); ++i)
        rows.add (std::to_string (++count), write (present->events[i], i + 1));
    if (count > 0)
        shares.push (arguments, service::node ("/ztzb/stock", rows.text()));
}

void watchSectors (service::Library& library, const service::Arguments& arguments, service::Look)
{
    const auto present = library.limitUps.today();
    const auto known = exchangeKnown (knownSectors, present);
    if (known == nullptr || known == present)
        return;
    const bool isSameDay = known->midnight == present->midnight;
    json::Object rows;
    int number = 0;
    for (const auto& [code, sector] : present->sectors)
    {
        const auto former = known->sectors.find (code);
        const bool isKnown = isSameDay && former != known->sectors.end() && former->second == sector;
        if (! isKnown)
            rows.add (std::to_string (++number), write (sector));
    }
    if (number > 0)
        sectors.push (arguments, service::node ("/ztzb/block", rows.text()));
}
}

void ztzb::get (JsonCallback callback)
{
    service::answer ("ztzb::get", {}, std::move (callback), [] (service::Library& library)
    {
        const auto day = library.limitUps.today();
        noteAnswer (knownShares, day);
        json::Object rows;
        for (size_t i = 0; i < day->events.size(); ++i)
            rows.add (std::to_string (i + 1), write (day->events[i], i + 1));
        return rows.text();
    });
}

void ztzb::getList (JsonCallback callback)
{
    service::answer ("ztzb::getList", {}, std::move (callback), [] (service::Library& library)
    {
        const auto day = library.limitUps.today();
        noteAnswer (knownSectors, day);
        json::Object rows;
        int number = 0;
        for (const auto& [code, sector] : day->sectors)
            rows.add (std::to_string (++number), write (sector));
        return rows.text();
    });
}

void ztzb::subscribe (JsonCallback callback)
{
    exchangeKnown (knownShares, nullptr);
    shares.subscribe ({}, service::plain (std::move (callback)));
}
void ztzb::unsubscribe() { shares.unsubscribe ({}); }

void ztzb::subscribeUpdate (JsonCallback callback)
{
    exchangeKnown (knownSectors, nullptr);
    sectors.subscribe ({}, service::plain (std::move (callback)));
}
void ztzb::unsubscribeUpdate() { sectors.unsubscribe ({}); }
