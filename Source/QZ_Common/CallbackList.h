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

    [[nodiscard]] CallbackHandle subscribe (Callback callback)   // it is called until its handle is destroyed
    {
        return CallbackHandle ([id = add (std::move (callback)), weak = std::weak_ptr (entries)]
        {
            if (const auto alive = weak.lock())
                alive->callbacks.erase (id);
        });
    }

    // Calls all callbacks. A callback may remove itself or others, add new ones for the next call, or destroy this list.
    void call (Arguments... arguments)
    {
        const auto entriesThatOutliveList = entries;
        const auto& callbacks = entriesThatOutliveList->callbacks;
        const int newestId = entriesThatOutliveList->lastId;
        auto next = callbacks.begin();
        while (next != callbacks.end() && next->first <= newestId)
        {
            const auto [id, callbackThatMayRemoveItself] = *next;
            callbackThatMayRemoveItself (arguments...);
            next = callbacks.upper_bound (id);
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
