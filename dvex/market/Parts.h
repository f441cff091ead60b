// Work that several threads share.
#pragma once

#include <algorithm>
#include <atomic>
#include <future>
#include <vector>

namespace market
{
// Calls work (part, first, last) for equal parts of [0, count), all at once, and returns when all are done. Little work is done
// sooner one part after the other, and a single thing always is.
constexpr size_t partsOfWork = 4;

template <typename Work> void inParts (size_t count, const Work& work, bool atOnce = true)
{
    std::vector<std::future<void>> parts;
    for (size_t part = 1; part < partsOfWork; ++part)
        parts.push_back (std::async (atOnce && count > 1 ? std::launch::async : std::launch::deferred, [&work, part, count]
                                     { work (part, part * count / partsOfWork, (part + 1) * count / partsOfWork); }));
    work (size_t { 0 }, size_t { 0 }, count / partsOfWork);
    for (auto& part : parts)
        part.get();
}

// Calls work (i) for each i below `count`. Whoever is free takes the next one: for work of different length.
template <typename Work> void inTurns (size_t count, const Work& work)
{
    std::atomic<size_t> next { 0 };
    const auto takeNext = [&] { for (size_t i; (i = next++) < count;) work (i); };
    std::vector<std::future<void>> others;
    for (size_t i = 1; i < std::min (count, partsOfWork); ++i)
        others.push_back (std::async (std::launch::async, takeNext));
    takeNext();
    for (auto& other : others)
        other.get();
}

} // namespace market
