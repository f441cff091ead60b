#include "runtime/Registrations.h"

#include <algorithm>
#include <utility>

namespace runtime
{
constexpr Milliseconds pulseInterval { 1000 };

void Registrations::add (const std::string& key, Pointer registration)
{
    Pointer unwanted;
    {
        std::lock_guard lock (mutex);
        if (finished)
            unwanted = registration;
        else
        {
            unwanted = std::exchange (entries[key], registration);
            if (registration->needsPulse() && ! std::exchange (pulsing, true))
                startPulse();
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
    decltype (entries) last;
    {
        std::lock_guard lock (mutex);
        finished = true;
        last.swap (entries);
    }
    for (const auto& [key, registration] : last)
        registration->close();
}

void Registrations::hurry()
{
    ++hurries;
    executor.post ([this] { pulse (true); });
}

void Registrations::startPulse()
{
    executor.postAfter (pulseInterval, [this]
    {
        pulse (false);
        std::lock_guard lock (mutex);
        pulsing = ! finished && std::any_of (entries.begin(), entries.end(), [] (const auto& entry) { return entry.second->needsPulse(); });
        if (pulsing)
            startPulse();
    });
}

void Registrations::pulse (bool hurried)
{
    for (const auto& registration : all())
        if (! registration->ended)
            registration->pulse (Clock::now(), hurried);
}
}
