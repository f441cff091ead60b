// What the program asked lately, and what dvexctl wants to happen to the next answers.
#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "runtime/Text.h"

namespace runtime
{
// What becomes of one answer.
struct Fate
{
    enum class Kind { normal, failed, empty, text };
    Kind kind = Kind::normal;
    std::string text;                                    // sent instead of the answer
    std::optional<int> delay;                            // milliseconds
};

class Calls
{
public:
    struct Call { int64_t time; std::string name; Arguments arguments; };

    void record (const std::string& name, const Arguments& arguments);
    std::vector<Call> latest() const;                    // at most 100, oldest first

    void plan (const std::string& name, const Fate& fate, int times);      // "*" is any call
    Fate take (const std::string& name);

private:
    struct Plan { std::string name; Fate fate; int times; };

    mutable std::mutex mutex;
    std::deque<Call> calls;
    std::vector<Plan> plans;
};
}
