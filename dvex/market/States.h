// What is kept of shares or blocks, by their numbers. Each state is made by the first thread that asks for it.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

namespace market
{
template <typename State> class States
{
public:
    explicit States (size_t count) : places (count) {}
    ~States() { for (auto& place : places) delete place.load(); }

    // The state of the share or block with this number, made when it is first asked for.
    State& operator[] (int number)
    {
        auto& place = places[static_cast<size_t> (number)];
        if (State* state = place.load (std::memory_order_acquire))
            return *state;
        const std::lock_guard lock (mutex);
        if (place.load() == nullptr)
            place = new State;
        return *place.load();
    }

private:
    std::mutex mutex;
    std::vector<std::atomic<State*>> places;
};

} // namespace market
