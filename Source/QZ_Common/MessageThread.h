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

// Returns a function that any thread may call. Each call copies its arguments and runs function (receiver, arguments...) on the
// message thread, if the receiver still lives then. Only the message thread may call toMessageThread itself.
template <typename Receiver, typename Function> auto toMessageThread (Receiver& receiver, Function function)
{
    using Base = message_thread::WeakBase<Receiver>;

    struct Target
    {
        juce::WeakReference<Base> receiver;
        Function function;
    };

    // Any thread may destroy the function in the end, so the function must own nothing but values and weak references.
    auto target = std::make_shared<Target> (Target { juce::WeakReference<Base> (&receiver), std::move (function) });

    return [target] (const auto&... arguments)
    {
        juce::MessageManager::callAsync ([target, copies = std::make_tuple (arguments...)]
        {
            if (auto* livingReceiver = target->receiver.get())
                std::apply ([&] (const auto&... values) { target->function (static_cast<Receiver&> (*livingReceiver), values...); }, copies);
        });
    };
}

// Returns a function that does nothing once the owner is gone.
template <typename Owner, typename Function> auto onlyWhileAlive (Owner& owner, Function function)
{
    using Base = message_thread::WeakBase<Owner>;
    return [weakOwner = juce::WeakReference<Base> (&owner), function = std::move (function)]() mutable
    {
        if (weakOwner != nullptr)
            function();
    };
}

// Calls the function after the present event, if the owner still lives then.
template <typename Owner, typename Function> void callLater (Owner& owner, Function function)
{
    juce::MessageManager::callAsync (onlyWhileAlive (owner, std::move (function)));
}

// Calls the function once after this time. From release 8 on, the toolkit's timer alone would call it again and again while it shows a dialog.
inline void callAfterDelay (int milliseconds, std::function<void()> function)
{
    juce::Timer::callAfterDelay (milliseconds, [function = std::move (function)] { juce::MessageManager::callAsync (function); });
}

// Destroys an object after the present event, because its own code may still be running.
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
