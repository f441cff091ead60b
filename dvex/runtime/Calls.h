// What the program asked lately, and what dvexctl wants to happen to the next answers.
#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "runtime/Text.h"

namespace runtime
{
// What becomes of one answer.
struct Outcome
{
    enum class Kind { normal, failed, empty, replaced };
    Kind kind = Kind::normal;
    std::string text;                                    // sent instead of the answer that is replaced
    std::optional<int> delay;                            // milliseconds
};

using ForLog = Arguments;                                // what dvexctl lists of the arguments of a call

class Calls
{
public:
    struct Call { int64_t time; std::string name; Arguments arguments; };

    void record (const std::string& name, const Arguments& arguments);
    std::vector<Call> latest() const { std::lock_guard lock (mutex); return { calls.begin(), calls.end() }; }    // oldest first

    void planOutcome (const std::string& name, const Outcome& outcome, int times);               // "*" is any call
    Outcome takePlannedOutcome (const std::string& callName);

private:
    struct Plan { std::string callName; Outcome outcome; int timesLeft; };

    mutable std::mutex mutex;
    std::deque<Call> calls;
    std::vector<Plan> plans;
};
}
