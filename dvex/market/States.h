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

    // Returns what is kept of the share or block with this number. It is made by the first thread that asks for it, and
    // deleted by the destructor.
    State& operator[] (int number)
    {
        auto& place = places[static_cast<size_t> (number)];

        // Mostly, the state is there already, and no thread has to wait for the lock.
        if (State* state = place.load (std::memory_order_acquire))
            return *state;

        // While this thread waited for the lock, another one may have made the state.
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
