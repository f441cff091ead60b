// Work that several threads share.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>

namespace market
{
// Calls work (0), work (1) ... work (count - 1), on this thread and on others that wait for work, and returns when all are done.
// A part may share its work in turn.
void runAtOnce (size_t count, const std::function<void (size_t part)>& work);

// Calls work (part, first, last) for equal parts of [0, count), all at once, and returns when all are done. Little work is done
// sooner one part after the other, and a single thing always is.
constexpr size_t partsOfWork = 4;

template <typename Work> void inParts (size_t count, const Work& work, bool atOnce = true)
{
    const auto runPart = [&] (size_t part) { work (part, part * count / partsOfWork, (part + 1) * count / partsOfWork); };
    if (atOnce && count > 1)
        return runAtOnce (partsOfWork, runPart);
    for (size_t part = 0; part < partsOfWork; ++part)
        runPart (part);
}

// Calls work (i) for each i below `count`. Whoever is free takes the next one: for work of different length.
template <typename Work> void inTurns (size_t count, const Work& work)
{
    std::atomic<size_t> next { 0 };
    runAtOnce (std::min (count, partsOfWork), [&] (size_t)
    {
        for (size_t i; (i = next++) < count;)
            work (i);
    });
}

} // namespace market
