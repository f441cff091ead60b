#include "runtime/Registrations.h"

#include <algorithm>
#include <utility>

namespace runtime
{
constexpr Milliseconds checkInterval { 1000 };

// Adds a registration, and closes the earlier one with the same key. Once all are closed for good, a new one is closed at once.
void Registrations::add (const std::string& key, Pointer registration)
{
    std::unique_lock lock (mutex);
    if (closedForGood)
    {
        lock.unlock();
        return registration->close();
    }
    const auto earlierRegistration = entries[key];
    entries[key] = registration;
    if (registration->needsChecks() && ! isCheckScheduled)
        checkAfterOneSecond();
    lock.unlock();
    if (earlierRegistration != nullptr)
        earlierRegistration->close();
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

// Immediately checks all registrations for new data, as somebody has changed the simulated market by hand.
void Registrations::sendChangesNow()
{
    ++changesByHand;                                     // rankings of shares are computed anew when this number has changed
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

// Checks all registrations that haven't ended for new data. Urgent data is sent without the usual pause.
void Registrations::checkAll (bool isUrgent)
{
    for (const auto& registration : all())
        if (! registration->ended)
            registration->checkForChanges (Clock::now(), isUrgent);
}
}
