#include "runtime/Registrations.h"

#include <algorithm>
#include <utility>

namespace runtime
{
constexpr Milliseconds checkInterval { 1000 };

// Adds a registration: a callback by which the program gets live data. It replaces an earlier one with the same key.
void Registrations::add (const std::string& key, Pointer registration)
{
    std::unique_lock lock (mutex);

    // The program is ending, and takes no new registrations. close() waits until the callback isn't running any more.
    // As the callback may need the lock, the lock is released first.
    if (closedForGood)
    {
        lock.unlock();
        return registration->close();
    }
    const auto earlierRegistration = entries[key];
    entries[key] = registration;

    // Each second, all registrations are checked for new data, as long as one of them needs that.
    if (registration->needsChecks() && ! isCheckScheduled)
        checkAfterOneSecond();

    // The earlier callback may need the lock, too, while close() waits for it.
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

// Once a second, all registrations look for changes of the simulated market, such as new prices, to tell the program.
// After a command has changed the market, for instance in a test, this has them do so at once.
void Registrations::sendChangesNow()
{
    // Rankings of shares are computed anew when this number has changed.
    ++changesByHand;

    // Urgent changes needn't wait for the usual pause between two messages.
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
