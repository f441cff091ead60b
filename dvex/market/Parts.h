// Work that several threads share.
#pragma once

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

} // namespace market
