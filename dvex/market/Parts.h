// Work that several threads share.
#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <vector>

namespace market
{
// Calls work (part, first, last) for equal parts of [0, count), all at once, and returns when all are done. Little work is done
// sooner one part after the other.
constexpr size_t partsOfWork = 4;

template <typename Work> void inParts (size_t count, const Work& work, bool atOnce = true)
{
    std::vector<std::future<void>> parts;
    for (size_t part = 1; part < partsOfWork; ++part)
        parts.push_back (std::async (atOnce ? std::launch::async : std::launch::deferred, [&work, part, count]
                                     { work (part, part * count / partsOfWork, (part + 1) * count / partsOfWork); }));
    work (size_t { 0 }, size_t { 0 }, count / partsOfWork);
    for (auto& part : parts)
        part.get();
}

// States by number, each made by the first thread that asks for it.
template <typename State> class States
{
public:
    explicit States (size_t count) : places (count) {}
    ~States()
    {
        for (auto& place : places)
            delete place.load();
    }

    State& operator[] (int number)
    {
        auto& place = places[static_cast<size_t> (number)];
        if (auto* state = place.load (std::memory_order_acquire))
            return *state;
        auto made = std::make_unique<State>();
        State* expected = nullptr;
        return place.compare_exchange_strong (expected, made.get()) ? *made.release() : *expected;
    }

private:
    std::vector<std::atomic<State*>> places;
};

} // namespace market
