// Work that several threads share.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>

namespace market
{
void runInParallel (size_t count, const std::function<void (size_t part)>& work);

constexpr size_t numParallelParts = 4;

// Divides the numbers below `count` into equal parts, and calls work (part, first, end) for each, on several threads if it is much work.
template <typename Work> void parallelForParts (size_t count, const Work& work, bool isMuchWork = true)
{
    const auto runPart = [&] (size_t part) { work (part, part * count / numParallelParts, (part + 1) * count / numParallelParts); };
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
