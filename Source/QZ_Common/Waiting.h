// Code that waits for the user. A dialog or a menu that returns its answer runs the message loop inside the call: whatever
// arrives meanwhile is handled beneath the code that asked, which then goes on with what it knew before.
#pragma once

#include "QZ_Common/MessageThread.h"

void closePopUps();                                      // menus, lists and call-outs: what a click elsewhere closes

class WaitingCode                                        // around each call that runs the message loop
{
public:
    explicit WaitingCode (std::function<void()> cancelFunction);                 // ends what waits, with the answer "cancel"
    ~WaitingCode();

    static bool isAny() { return ! all.empty(); }
    static void cancelAll();
    static void whenDone (std::function<void()> function);       // on a turn of the message loop on which nothing waits

private:
    static void runPostponed();

    const std::function<void()> cancel;
    static inline std::vector<WaitingCode*> all;

    JUCE_DECLARE_NON_COPYABLE (WaitingCode)
};

// At once when nothing waits, else afterwards, if the owner still lives then: for what closes pages.
template <typename Owner, typename Function> void whenNothingWaits (Owner& owner, Function function)
{
    using Base = message_thread::WeakBase<Owner>;
    if (! WaitingCode::isAny())
        return function();
    WaitingCode::whenDone ([alive = juce::WeakReference<Base> (&owner), function = std::move (function)]() mutable
    {
        if (alive != nullptr)
            function();
    });
}
