#include "runtime/Calls.h"

#include <algorithm>
#include <ctime>

namespace runtime
{
// Calls are known with and without the general namespaces.
static std::string_view shortName (std::string_view name)
{
    for (const std::string_view general : { "dvex::", "v1::" })
        if (name.starts_with (general))
            return name.substr (general.size());
    return name;
}

void Calls::record (const std::string& name, const Arguments& arguments)
{
    std::lock_guard lock (mutex);
    calls.push_back ({ std::time (nullptr), name, arguments });
    if (calls.size() > 100)
        calls.pop_front();
}

std::vector<Calls::Call> Calls::latest() const
{
    std::lock_guard lock (mutex);
    return { calls.begin(), calls.end() };
}

void Calls::plan (const std::string& name, const Fate& fate, int times)
{
    std::lock_guard lock (mutex);
    plans.push_back ({ std::string (shortName (name)), fate, times });
}

Fate Calls::take (const std::string& name)
{
    std::lock_guard lock (mutex);
    const auto plan = std::find_if (plans.begin(), plans.end(), [&] (const Plan& p) { return p.name == "*" || p.name == shortName (name); });
    if (plan == plans.end())
        return {};
    const auto fate = plan->fate;
    if (--plan->times <= 0)
        plans.erase (plan);
    return fate;
}
}
