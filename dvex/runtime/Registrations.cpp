#include "runtime/Registrations.h"

#include <algorithm>
#include <utility>

namespace runtime
{
constexpr Milliseconds checkInterval { 1000 };

// Adds a registration, and closes the one that had the same key.
void Registrations::add (const std::string& key, Pointer registration)
{
    const auto registrationToClose = replace (key, registration);
    if (registrationToClose != nullptr)
        registrationToClose->close();
}

// Adds a registration, and gives the one that has to be closed: the one that had the same key, or after closeAll() the new one.
Registrations::Pointer Registrations::replace (const std::string& key, const Pointer& registration)
{
    std::lock_guard lock (mutex);
    if (closedForGood)
        return registration;
    if (registration->needsChecks() && ! isCheckScheduled)
        checkAfterOneSecond();
    return std::exchange (entries[key], registration);
}

// Closes a registration: when this returns, none of its calls runs any more. False: no registration has this key.
bool Registrations::remove (const std::string& key)
{
    std::unique_lock lock (mutex);
    const auto entry = entries.find (key);
    if (entry == entries.end())
        return false;
    const auto registration = entry->second;
    entries.erase (entry);
    lock.unlock();
    registration->close();
    return true;
}

Registrations::Pointer Registrations::find (const std::string& key) const
{
    std::lock_guard lock (mutex);
    const auto entry = entries.find (key);
    return entry == entries.end() ? nullptr : entry->second;
}

std::vector<Registrations::Pointer> Registrations::all() const
{
    std::vector<Pointer> result;
    std::lock_guard lock (mutex);
    result.reserve (entries.size());
    for (const auto& [key, registration] : entries)
        result.push_back (registration);
    return result;
}

void Registrations::closeAll()
{
    std::unique_lock lock (mutex);
    closedForGood = true;
    const auto closedEntries = std::exchange (entries, {});
    lock.unlock();
    for (const auto& [key, registration] : closedEntries)
        registration->close();
}

// Has all registrations checked for new data at once, on another thread.
void Registrations::sendChangesNow()
{
    ++urgentChecks;
    constexpr bool isUrgent = true;
    executor.post ([this] { checkAll (isUrgent); });
}

// Has all registrations checked for new data after a second. The caller holds the lock.
void Registrations::checkAfterOneSecond()
{
    isCheckScheduled = true;
    executor.postAfter (checkInterval, [this] { checkAllEachSecond(); });
}

// Checks all registrations for new data, and again after one second if any of them still needs that.
void Registrations::checkAllEachSecond()
{
    constexpr bool isUrgent = false;
    checkAll (isUrgent);
    std::lock_guard lock (mutex);
    isCheckScheduled = false;
    const bool isCheckNeeded = std::any_of (entries.begin(), entries.end(), [] (const auto& entry) { return entry.second->needsChecks(); });
    if (isCheckNeeded && ! closedForGood)
        checkAfterOneSecond();
}

// Has each registration look whether there are new data for its callback. After a change by hand, which is urgent, none waits for its next turn.
void Registrations::checkAll (bool isUrgent)
{
    for (const auto& registration : all())
        if (! registration->ended)
            registration->checkForChanges (Clock::now(), isUrgent);
}
}
