#include "QZ_Common/Waiting.h"

namespace
{
std::vector<std::function<void()>> postponed;
}

void closePopUps()
{
    juce::PopupMenu::dismissAllActiveMenus();
    auto& manager = *juce::ModalComponentManager::getInstance();
    for (int i = manager.getNumModalComponents(); --i >= 0;)
    {
        const juce::Component::SafePointer component (manager.getModalComponent (i));
        if (component == nullptr || dynamic_cast<juce::TopLevelWindow*> (component.getComponent()) != nullptr)
            continue;
        component->inputAttemptWhenModal();
        if (component != nullptr && component->isCurrentlyModal (false))
            component->exitModalState (0);
    }
}

WaitingCode::WaitingCode (std::function<void()> cancelFunction) : cancel (std::move (cancelFunction)) { all.push_back (this); }

WaitingCode::~WaitingCode()
{
    std::erase (all, this);
    if (all.empty() && ! postponed.empty())
        juce::MessageManager::callAsync (&runPostponed);
}

void WaitingCode::cancelAll()
{
    for (const auto* waiting : std::vector (all.rbegin(), all.rend()))
        waiting->cancel();
}

void WaitingCode::whenDone (std::function<void()> function)
{
    postponed.push_back (std::move (function));
    if (all.empty())
        juce::MessageManager::callAsync (&runPostponed);
}

void WaitingCode::runPostponed()
{
    while (all.empty() && ! postponed.empty())           // a postponed function may wait again
    {
        const auto next = std::move (postponed.front());
        postponed.erase (postponed.begin());
        next();
    }
}
