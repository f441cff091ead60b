#include "runtime/Calls.h"

#include <algorithm>
#include <ctime>

namespace runtime
{
// The name of a call without "dvex::" or "v1::" before it.
static std::string_view shortName (std::string_view callName)
{
    for (const std::string_view prefix : { "dvex::", "v1::" })
        if (callName.starts_with (prefix))
            return callName.substr (prefix.size());
    return callName;
}

// Remembers a call of the program to this library. dvexctl can list the latest calls.
void Calls::record (const std::string& name, const Arguments& arguments)
{
    constexpr size_t mostCalls = 100;
    std::lock_guard lock (mutex);
    calls.push_back ({ std::time (nullptr), name, arguments });
    if (calls.size() > mostCalls)
        calls.pop_front();
}

void Calls::planOutcome (const std::string& name, const Outcome& outcome, int times)
{
    std::lock_guard lock (mutex);
    plans.push_back ({ std::string (shortName (name)), outcome, times });
}

// The result that a test has planned for this call. Without a plan, it is the usual one.
Outcome Calls::takePlannedOutcome (const std::string& callName)
{
    std::lock_guard lock (mutex);
    const auto isForThisCall = [&] (const Plan& plan) { return plan.callName == "*" || plan.callName == shortName (callName); };
    const auto plan = std::find_if (plans.begin(), plans.end(), isForThisCall);
    if (plan == plans.end())
        return {};
    const auto outcome = plan->outcome;
    if (--plan->timesLeft <= 0)
        plans.erase (plan);
    return outcome;
}
}
