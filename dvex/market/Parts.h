// Work that several threads share.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>

namespace market
{
void runInParallel (size_t count, const std::function<void (size_t part)>& work);

constexpr size_t numParallelParts = 4;

// Lets several threads share the work on a list with `count` entries, and returns when all is done.
// Calls work (part, first, end) for each part of the list: it has the entries from `first` to `end` - 1.
// The number of the part allows `work` to keep a result for each, so that the threads don't get in each other's way.
template <typename Work> void parallelForParts (size_t count, const Work& work, bool isMuchWork = true)
{
    const auto runPart = [&] (size_t part)
    {
        const size_t first = part * count / numParallelParts, end = (part + 1) * count / numParallelParts;
        work (part, first, end);
    };

    // Little work is done sooner by this thread alone than by several that must be woken first.
    if (isMuchWork && count > 1)
        runInParallel (numParallelParts, runPart);
    else
        for (size_t part = 0; part < numParallelParts; ++part)
            runPart (part);
}

// Calls work (number) for each number below `count`. Several threads share the work: whichever is free takes the next one. Returns when all is done.
template <typename Work> void parallelFor (size_t count, const Work& work)
{
    std::atomic<size_t> nextNumber { 0 };
    runInParallel (std::min (count, numParallelParts), [&] (size_t)
    {
        for (auto number = nextNumber++; number < count; number = nextNumber++)
            work (number);
    });
}

} // namespace market
