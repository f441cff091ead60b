#include "QZ_Common/Waiting.h"

namespace
{
std::vector<std::function<void()>> postponed;
}

// Closes a pop-up, such as an open list, as if the user had clicked elsewhere.
static void closePopUp (juce::Component& component)
{
    const juce::Component::SafePointer popUp (&component);

    // The toolkit calls this after a click elsewhere. It may close or even destroy the pop-up.
    popUp->inputAttemptWhenModal();

    // Close the pop-up if it is still open, even if another one is in front of it.
    constexpr bool onlyIfInFront = false;
    if (popUp != nullptr && popUp->isCurrentlyModal (onlyIfInFront))
        popUp->exitModalState (0);
}

// Closes all menus, lists and call-outs. Dialogs stay open.
void closePopUps()
{
    juce::PopupMenu::dismissAllActiveMenus();
    auto& manager = *juce::ModalComponentManager::getInstance();
    for (int i = manager.getNumModalComponents(); --i >= 0;)
    {
        auto* component = manager.getModalComponent (i);
        const bool isDialog = dynamic_cast<juce::TopLevelWindow*> (component) != nullptr;
        if (component != nullptr && ! isDialog)
            closePopUp (*component);
    }
}

ModalCall::ModalCall (std::function<void()> cancelFunction) : cancel (std::move (cancelFunction)) { running.push_back (this); }

// The dialog or menu has closed. If it was the last, the functions that waited for that are called.
ModalCall::~ModalCall()
{
    std::erase (running, this);
    if (running.empty() && ! postponed.empty())
        juce::MessageManager::callAsync (&runPostponed);
}

// Closes all dialogs and menus whose callers wait for an answer.
void ModalCall::cancelAll()
{
    const std::vector innermostFirst (running.rbegin(), running.rend());
    for (const auto* call : innermostFirst)
        call->cancel();
}

void ModalCall::runWhenNoneIsOpen (std::function<void()> function)
{
    postponed.push_back (std::move (function));
    if (running.empty())
        juce::MessageManager::callAsync (&runPostponed);
}

// Calls the functions that waited until no dialog or menu was open. If a function opens a dialog, the next functions wait again.
void ModalCall::runPostponed()
{
    while (running.empty() && ! postponed.empty())
    {
        const auto next = std::move (postponed.front());
        postponed.erase (postponed.begin());
        next();
    }
}
