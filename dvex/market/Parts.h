// Work that several threads share.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>

namespace market
{
void runAtOnce (size_t count, const std::function<void (size_t part)>& work);

constexpr size_t partsOfWork = 4;

// Divides the numbers below `count` into equal parts, and calls work (part, first, last) for each: the part has the numbers from `first` up to
// `last`, but not `last` itself. Several threads share the work, unless it is too little for that. Returns when all is done.
template <typename Work> void inParts (size_t count, const Work& work, bool isMuchWork = true)
{
    const auto runPart = [&] (size_t part) { work (part, part * count / partsOfWork, (part + 1) * count / partsOfWork); };
    if (isMuchWork && count > 1)
        return runAtOnce (partsOfWork, runPart);
    for (size_t part = 0; part < partsOfWork; ++part)
        runPart (part);
}

// Calls work (i) for each number below `count`. Several threads share the work: whichever is free takes the next number. Returns when all is done.
template <typename Work> void forEachAtOnce (size_t count, const Work& work)
{
    std::atomic<size_t> next { 0 };
    runAtOnce (std::min (count, partsOfWork), [&] (size_t)
    {
        for (auto i = next++; i < count; i = next++)
            work (i);
    });
}

} // namespace market
