#include "runtime/Calls.h"

#include <algorithm>
#include <ctime>

namespace runtime
{
// "QZdata_getPE" for "dvex::QZdata_getPE": whoever uses dvexctl may leave out the namespaces "dvex" and "v1". All others stay.
static std::string_view withoutGeneralNamespace (std::string_view callName)
{
    for (const std::string_view generalNamespace : { "dvex::", "v1::" })
        if (callName.starts_with (generalNamespace))
            return callName.substr (generalNamespace.size());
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

std::vector<Calls::Call> Calls::latest() const
{
    std::lock_guard lock (mutex);
    return { calls.begin(), calls.end() };
}

void Calls::planOutcome (const std::string& name, const Outcome& outcome, int times)
{
    std::lock_guard lock (mutex);
    plans.push_back ({ std::string (withoutGeneralNamespace (name)), outcome, times });
}

// Tests use dvexctl to plan that the next answers to a call fail, come late or say something else. Without a plan, the answer is the usual one.
Outcome Calls::takePlannedOutcome (const std::string& callName)
{
    std::lock_guard lock (mutex);
    const auto plan = std::find_if (plans.begin(), plans.end(), [&] (const Plan& candidate)
    {
        const bool isForAllCalls = candidate.callName == "*";
        return isForAllCalls || candidate.callName == withoutGeneralNamespace (callName);
    });
    if (plan == plans.end())
        return {};

    const auto outcome = plan->outcome;
    --plan->timesLeft;
    if (plan->timesLeft <= 0)
        plans.erase (plan);
    return outcome;
}
}
