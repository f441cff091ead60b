#include "runtime/Registrations.h"

#include <algorithm>
#include <utility>

namespace runtime
{
constexpr Milliseconds checkInterval { 1000 };

void Registrations::add (const std::string& key, Pointer registration)
{
    Pointer unwanted;
    {
        std::lock_guard lock (mutex);
        if (closedForGood)
            unwanted = registration;
        else
        {
            unwanted = std::exchange (entries[key], registration);
            if (registration->needsChecks() && ! isCheckScheduled)
                scheduleCheck();
        }
    }
    if (unwanted)
        unwanted->close();
}

bool Registrations::remove (const std::string& key)
{
    Pointer registration;
    {
        std::lock_guard lock (mutex);
        const auto entry = entries.find (key);
        if (entry == entries.end())
            return false;
        registration = std::move (entry->second);
        entries.erase (entry);
    }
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
    decltype (entries) lastEntries;
    {
        std::lock_guard lock (mutex);
        closedForGood = true;
        lastEntries.swap (entries);
    }
    for (const auto& [key, registration] : lastEntries)
        registration->close();
}

void Registrations::sendChangesNow()
{
    ++urgentChecks;
    executor.post ([this] { checkAll (true); });
}

// Called with the lock. Checks go on as long as any registration needs them.
void Registrations::scheduleCheck()
{
    isCheckScheduled = true;
    executor.postAfter (checkInterval, [this]
    {
        checkAll (false);
        std::lock_guard lock (mutex);
        isCheckScheduled = false;
        const bool isStillNeeded = std::any_of (entries.begin(), entries.end(), [] (const auto& entry) { return entry.second->needsChecks(); });
        if (isStillNeeded && ! closedForGood)
            scheduleCheck();
    });
}

void Registrations::checkAll (bool isUrgent)
{
    for (const auto& registration : all())
        if (! registration->ended)
            registration->checkForChanges (Clock::now(), isUrgent);
}
}
