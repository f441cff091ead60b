// What stands behind addCallback and removeCallback. A callback may remove itself or others, or add new ones.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <utility>

// Owns a callback: it ends when the handle is destroyed or gets another one. The list may be gone before.
class CallbackHandle
{
public:
    CallbackHandle() = default;
    explicit CallbackHandle (std::function<void()> functionThatRemoves) : removeCallback (std::move (functionThatRemoves)) {}
    CallbackHandle (CallbackHandle&& other) noexcept : removeCallback (std::exchange (other.removeCallback, nullptr)) {}
    ~CallbackHandle() { reset(); }

    CallbackHandle& operator= (CallbackHandle&& other) noexcept
    {
        auto newFunction = std::exchange (other.removeCallback, nullptr);
        reset();
        removeCallback = std::move (newFunction);
        return *this;
    }

    void reset()
    {
        if (const auto remove = std::exchange (removeCallback, nullptr))
            remove();
    }

private:
    std::function<void()> removeCallback;
};

template <typename... Arguments> class CallbackList
{
public:
    using Callback = std::function<void (Arguments...)>;

    CallbackList() = default;
    CallbackList (CallbackList&&) noexcept = default;
    CallbackList& operator= (CallbackList&&) noexcept = default;

    static constexpr int noCallback = -1;                // the id of an empty function

    int add (Callback callback)
    {
        if (! callback)
            return noCallback;
        ++entries->lastId;
        entries->callbacks.emplace (entries->lastId, std::move (callback));
        return entries->lastId;
    }

    void remove (int id) { entries->callbacks.erase (id); }      // an unknown id is ignored

    // Adds a callback, which is called until its handle is destroyed.
    [[nodiscard]] CallbackHandle subscribe (Callback callback)
    {
        const int id = add (std::move (callback));
        return CallbackHandle ([id, weakEntries = std::weak_ptr (entries)]
        {
            if (const auto livingEntries = weakEntries.lock())
                livingEntries->callbacks.erase (id);
        });
    }

    // Calls all callbacks of this list, in the order in which they were added. Each may add or remove callbacks, or
    // even destroy the list.
    void call (Arguments... arguments)
    {
        // If a callback destroys the list, the entries live on until this function ends.
        const auto entriesKeptAlive = entries;
        const auto& callbacks = entriesKeptAlive->callbacks;

        // Callbacks that are added during the calls get higher ids, and aren't called.
        const int lastIdToCall = entriesKeptAlive->lastId;

        // If a callback removes itself, `next` becomes invalid. So the following callback is found by this id.
        int idOfLastCall = 0;
        for (auto next = callbacks.begin(); next != callbacks.end() && next->first <= lastIdToCall; next = callbacks.upper_bound (idOfLastCall))
        {
            idOfLastCall = next->first;

            // The copy stays valid while it runs, even if the callback removes itself.
            const auto copyOfCallback = next->second;
            copyOfCallback (arguments...);
        }
    }

    bool isEmpty() const { return entries->callbacks.empty(); }

private:
    struct Entries
    {
        std::map<int, Callback> callbacks;
        int lastId = 0;
    };
    std::shared_ptr<Entries> entries = std::make_shared<Entries>();
};
