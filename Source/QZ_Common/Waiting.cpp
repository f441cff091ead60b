#include "QZ_Common/Waiting.h"

namespace
{
std::vector<std::function<void()>> postponed;
}

// Menus, lists and call-outs: what a click elsewhere closes. Dialogs, which are windows with a title, stay open.
void closePopUps()
{
    juce::PopupMenu::dismissAllActiveMenus();
    auto& manager = *juce::ModalComponentManager::getInstance();
    for (int i = manager.getNumModalComponents(); --i >= 0;)
    {
        const juce::Component::SafePointer component (manager.getModalComponent (i));
        const bool isDialog = dynamic_cast<juce::TopLevelWindow*> (component.getComponent()) != nullptr;
        if (component == nullptr || isDialog)
            continue;
        component->inputAttemptWhenModal();              // tells of a click elsewhere, which may delete the component
        if (component != nullptr && component->isCurrentlyModal (false))
            component->exitModalState (0);
    }
}

ModalCall::ModalCall (std::function<void()> cancelFunction) : cancel (std::move (cancelFunction)) { running.push_back (this); }

// The call has returned. When no other runs, that which had to wait for this can go on.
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

void ModalCall::runAfterwards (std::function<void()> function)
{
    postponed.push_back (std::move (function));
    if (running.empty())
        juce::MessageManager::callAsync (&runPostponed);
}

void ModalCall::runPostponed()
{
    while (running.empty() && ! postponed.empty())       // a postponed function may open a dialog: the rest waits for its end
    {
        const auto next = std::move (postponed.front());
        postponed.erase (postponed.begin());
        next();
    }
}
