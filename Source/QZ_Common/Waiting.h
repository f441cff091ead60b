// Code that waits for the user. A dialog or a menu that returns its answer runs the message loop inside the call: whatever
// arrives meanwhile is handled beneath the code that asked, which then goes on with what it knew before.
#pragma once

#include "QZ_Common/MessageThread.h"

void closePopUps();                                      // menus, lists and call-outs: what a click elsewhere closes

class ModalCall                                          // lives as long as a call that runs the message loop
{
public:
    explicit ModalCall (std::function<void()> cancelFunction);   // closes the dialog or menu, with the answer "cancel"
    ~ModalCall();

    static bool isAnyOpen() { return ! running.empty(); }
    static void cancelAll();
    static void runWhenNoneIsOpen (std::function<void()> function);  // on a turn of the message loop on which no such call runs

private:
    static void runPostponed();

    const std::function<void()> cancel;
    static inline std::vector<ModalCall*> running;       // the innermost is the last

    JUCE_DECLARE_NON_COPYABLE (ModalCall)
};

// Calls the function at once, or when the last dialog or menu has closed, if the owner still lives then.
template <typename Owner, typename Function> void whenNoDialogIsOpen (Owner& owner, Function function)
{
    if (ModalCall::isAnyOpen())
        ModalCall::runWhenNoneIsOpen (onlyWhileAlive (owner, std::move (function)));
    else
        function();
}
