// What stands behind addCallback and removeCallback. A callback may remove itself or others, or add new ones.
#pragma once

#include <functional>
#include <map>

template <typename... Arguments> class CallbackList
{
public:
    using Callback = std::function<void (Arguments...)>;

    int add (Callback callback)                          // -1 for an empty function
    {
        if (! callback)
            return -1;
        callbacks.emplace (++lastId, std::move (callback));
        return lastId;
    }

    void remove (int id) { callbacks.erase (id); }       // an unknown id is ignored

    void call (Arguments... arguments)                   // in the order of the ids; added meanwhile: not called
    {
        const int newest = lastId;
        for (int id = 0;;)
        {
            auto next = callbacks.upper_bound (id);
            if (next == callbacks.end() || next->first > newest)
                return;
            id = next->first;
            auto callback = next->second;                // it may remove itself
            callback (arguments...);
        }
    }

    bool isEmpty() const { return callbacks.empty(); }

private:
    std::map<int, Callback> callbacks;
    int lastId = 0;
};
