// The one way from the library's threads to the message thread. Any thread may destroy a function that was sent this way, so the
// function must own nothing but values and weak references.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

template <typename Object> auto makeWeakReference (Object& object)
{
    if constexpr (std::is_base_of_v<juce::Component, Object>)
        return juce::WeakReference<juce::Component> (&object);
    else
        return juce::WeakReference<Object> (&object);
}

// Calls a function with the receiver and these arguments, if the receiver still lives.
template <typename Receiver, typename WeakReceiver, typename Function, typename... Arguments>
void callIfAlive (const WeakReceiver& weakReceiver, Function& function, const Arguments&... arguments)
{
    // A weak reference to a component knows only the component's base class.
    if (auto* receiver = static_cast<Receiver*> (weakReceiver.get()))
        function (*receiver, arguments...);
}

// Returns a function that any thread may call. Each call runs the given function later on the message thread, where all
// code for windows must run. Nothing runs if the receiver is gone by then.
template <typename Receiver, typename Function> auto toMessageThread (Receiver& receiver, Function function)
{
    // All calls share the function, so that it isn't copied each time.
    const auto sharedFunction = std::make_shared<Function> (std::move (function));
    return [weakReceiver = makeWeakReference (receiver), sharedFunction] (const auto&... arguments)
    {
        juce::MessageManager::callAsync ([weakReceiver, sharedFunction, ...copies = arguments]
        {
            callIfAlive<Receiver> (weakReceiver, *sharedFunction, copies...);
        });
    };
}

// Makes a function ready for callSafely.
template <typename Function> auto makeSafe (Function function) { return std::make_shared<Function> (std::move (function)); }

// Calls a function, if it isn't empty. The function may destroy the object that holds it.
template <typename Function, typename... Arguments> void callSafely (std::shared_ptr<Function> function, const Arguments&... arguments)
{
    if (*function)
        (*function) (arguments...);
}

// Returns a function that does nothing once the owner is gone.
template <typename Owner, typename Function> auto onlyWhileAlive (Owner& owner, Function function)
{
    return [weakOwner = makeWeakReference (owner), function = std::move (function)]() mutable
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

// The `receiver` is an object that sends requests, and only wants the answer to the latest one. Returns the function
// that takes the answer to a new request. That function passes the answer on to `takeAnswer`, a member function of the
// receiver, unless the receiver has sent another request meanwhile.
template <typename Receiver, typename Member> auto passOnLatest (Receiver& receiver, RequestNumber& requests, Member takeAnswer)
{
    const int number = requests.startNew();

    // toMessageThread() calls this lambda with the receiver, and only while the receiver lives. So `requests`, a member
    // of the receiver, still exists then.
    return toMessageThread (receiver, [&requests, number, takeAnswer] (Receiver& livingReceiver, const auto&... answer)
    {
        if (requests.isLatest (number))
            std::invoke (takeAnswer, livingReceiver, answer...);
    });
}
