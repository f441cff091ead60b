// The one way from the library's threads to the message thread.
#pragma once

#include <type_traits>

#include <juce_gui_basics/juce_gui_basics.h>

namespace message_thread
{
// Components are weakly referenced as components, everything else as what it is.
template <typename Receiver>
using WeakBase = std::conditional_t<std::is_base_of_v<juce::Component, Receiver>, juce::Component, Receiver>;
}

// A function for callbacks of other threads: copies its arguments, then runs function (receiver, arguments...) on the
// message thread, only when the receiver still lives. The receiver is a component or weakly referenceable.
// Call this on the message thread; the other threads only ever copy the weak reference.
template <typename Receiver, typename Function> auto toMessageThread (Receiver& receiver, Function function)
{
    using Base = message_thread::WeakBase<Receiver>;

    struct Target
    {
        juce::WeakReference<Base> receiver;
        Function function;
    };

    // Whichever thread lets go last destroys the function, so it must own nothing but values and weak references.
    auto target = std::make_shared<Target> (Target { juce::WeakReference<Base> (&receiver), std::move (function) });

    return [target] (const auto&... arguments)
    {
        juce::MessageManager::callAsync ([target, copies = std::make_tuple (arguments...)]
        {
            if (auto* alive = target->receiver.get())
                std::apply ([&] (const auto&... values) { target->function (static_cast<Receiver&> (*alive), values...); }, copies);
        });
    };
}

// On the next turn of the message loop, if the owner still lives then: for what may not happen inside the present call.
template <typename Owner, typename Function> void callLater (Owner& owner, Function function)
{
    using Base = message_thread::WeakBase<Owner>;
    juce::MessageManager::callAsync ([alive = juce::WeakReference<Base> (&owner), function = std::move (function)]() mutable
    {
        if (alive != nullptr)
            function();
    });
}

// In place of the toolkit's own timer for one call: release 8 calls a function again and again while it waits for a dialog.
inline void callAfterDelay (int milliseconds, std::function<void()> function)
{
    juce::Timer::callAfterDelay (milliseconds, [function = std::move (function)] { juce::MessageManager::callAsync (function); });
}

// Destroys it on the next turn of the message loop: its own code may still be running.
template <typename Owned> void destroyLater (Owned owned)
{
    juce::MessageManager::callAsync ([later = std::make_shared<Owned> (std::move (owned))]() mutable { later = nullptr; });
}

// Drops answers to anything but the latest request.
class RequestNumber
{
public:
    int  startNew() { return ++latest; }                 // the number of a new request
    void ignoreAnswers() { ++latest; }                   // of all requests up to now
    bool isLatest (int number) const { return number == latest; }

private:
    int latest = 0;
};
