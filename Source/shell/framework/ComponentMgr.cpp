#include "shell/framework/ComponentMgr.h"

#include "QZ_Common/Log.h"
#include "shell/framework/BaseComponent.h"

JUCE_IMPLEMENT_SINGLETON (CComponentMgr)

CComponentMgr::~CComponentMgr() { clearSingletonInstance(); }

void CComponentMgr::registerComponent (const juce::String& name, BaseComponent& component)
{
    auto& entry = components[name];

    // A panel that is replaced by one of the same name lives on, out of sight, until that one is made.
    if (entry != nullptr && entry->isShowing())
        getLogger().warn ("Two panels are named {}, the first gets no more commands", name.toStdString());
    entry = &component;
}

void CComponentMgr::unregisterComponent (const juce::String& name, const BaseComponent& component)
{
    const auto entry = components.find (name);
    if (entry != components.end() && (entry->second == nullptr || entry->second.get() == &component))
        components.erase (entry);
}

BaseComponent* CComponentMgr::find (const juce::String& name) const
{
    const auto entry = components.find (name);
    return entry != components.end() ? entry->second.get() : nullptr;
}

void CComponentMgr::forgetPage (const juce::Component& page)
{
    std::erase_if (components, [&] (const auto& entry) { return page.isParentOf (entry.second.get()); });
    std::erase_if (waiting, [&] (const auto& posted) { return page.isParentOf (posted.receiver.get()); });
}

bool CComponentMgr::postToComponent (const ComponentCommand& command)
{
    auto* receiver = find (command.getTarget());
    if (receiver != nullptr)
        receiver->postToSelf (command);
    return receiver != nullptr;
}

bool CComponentMgr::broadcast (const ComponentCommand& command)
{
    const auto number = command.getFunctionNo();
    const auto sender = command.getSender();
    bool posted = false;

    for (const auto& [name, component] : components)
        if (component != nullptr && component->isSubscribed (number, sender))
        {
            component->postToSelf (command);
            posted = true;
        }
    return posted;
}

void CComponentMgr::postToWebBrowsers (const ComponentCommand& command)
{
    for (const auto& [name, component] : components)
        if (component != nullptr && name.contains ("WebBrowser"))
            component->postToSelf (command);

    if (webDialog)
        webDialog (command);
}

//======================================================================================================================
void CComponentMgr::post (BaseComponent& receiver, const ComponentCommand& command)
{
    waiting.push_back ({ ++lastNumber, &receiver, command.toJson() });
    juce::MessageManager::callAsync ([number = lastNumber]
    {
        auto* hub = getInstance();
        if (hub != nullptr && ! hub->waiting.empty() && hub->waiting.front().number <= number)
            hub->deliverNext();                          // else the command was delivered before its turn
    });
}

void CComponentMgr::deliverNext()
{
    const auto next = std::move (waiting.front());       // its receiver may post, or wait for a dialog
    waiting.pop_front();
    if (next.receiver != nullptr)
        next.receiver->handleMessage (CallsMessage (next.json));
}

void CComponentMgr::deliverNow()
{
    constexpr int most = 100;                            // two panels that answer each other for ever must not hold up the program
    for (int i = 0; i < most && ! waiting.empty(); ++i)
        deliverNext();
}
