#include "runtime/Calls.h"

#include <algorithm>
#include <ctime>

namespace runtime
{
// dvexctl knows calls with and without the general namespaces: "dvex::QZdata_getPE" is also "QZdata_getPE".
static std::string_view shortName (std::string_view name)
{
    for (const std::string_view general : { "dvex::", "v1::" })
        if (name.starts_with (general))
            return name.substr (general.size());
    return name;
}

// For dvexctl, which lists the latest calls of the program.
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
    plans.push_back ({ std::string (shortName (name)), outcome, times });
}

// For tests, dvexctl can plan that the next answers to a call fail, come late or say something else. This is what it wants for the present call;
// without a plan, the usual answer.
Outcome Calls::takePlannedOutcome (const std::string& name)
{
    std::lock_guard lock (mutex);
    const auto isForThisCall = [&] (const Plan& plan) { return plan.callName == "*" || plan.callName == shortName (name); };
    const auto plan = std::find_if (plans.begin(), plans.end(), isForThisCall);
    if (plan == plans.end())
        return {};

    const auto outcome = plan->outcome;
    --plan->timesLeft;
    if (plan->timesLeft <= 0)
        plans.erase (plan);
    return outcome;
}
}
