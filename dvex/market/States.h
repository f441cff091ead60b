// What is kept of shares or blocks, by their numbers. Each state is made by the first thread that asks for it.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

namespace market
{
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
