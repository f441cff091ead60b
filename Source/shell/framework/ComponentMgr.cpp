#include "shell/framework/ComponentMgr.h"

#include "QZ_Common/Log.h"
#include "shell/framework/BaseComponent.h"

JUCE_IMPLEMENT_SINGLETON (CComponentMgr)

CComponentMgr::~CComponentMgr() { clearSingletonInstance(); }

// From now on, commands to this name reach the panel. A former panel of this name should be out of sight, as it gets no more commands.
void CComponentMgr::registerComponent (const juce::String& name, BaseComponent& component)
{
    auto& entry = components[name];
    const bool isFormerPanelInSight = entry != nullptr && entry->isShowing();
    if (isFormerPanelInSight)
        getLogger().warn ("Two panels are named {}, the first gets no more commands", name.toStdString());
    entry = &component;
}

// The panel is about to end. If a later panel has taken over its name, the later panel keeps the name.
void CComponentMgr::unregisterComponent (const juce::String& name, const BaseComponent& component)
{
    if (find (name) == &component)
        components.erase (name);
}

BaseComponent* CComponentMgr::find (const juce::String& name) const
{
    const auto entry = components.find (name);
    return entry != components.end() ? entry->second.get() : nullptr;
}

void CComponentMgr::stopCommandsTo (const juce::Component& page)
{
    std::erase_if (components, [&] (const auto& entry) { return page.isParentOf (entry.second.get()); });
    std::erase_if (waiting, [&] (const auto& posted) { return page.isParentOf (posted.receiver.get()); });
}

// Sends the command to the panel that it names. False: there is none of that name.
bool CComponentMgr::postToComponent (const ComponentCommand& command)
{
    auto* receiver = find (command.getTarget());
    if (receiver != nullptr)
        receiver->postCommand (command);
    return receiver != nullptr;
}

// Sends the command to all panels that follow its sender. False: none does.
bool CComponentMgr::broadcast (const ComponentCommand& command)
{
    const auto number = command.getNumber();
    const auto sender = command.getSender();
    bool hasReceiver = false;
    for (const auto& [name, component] : components)
        if (component != nullptr && component->isSubscribed (number, sender))
        {
            component->postCommand (command);
            hasReceiver = true;
        }
    return hasReceiver;
}

// Sends the command to the web pages in all panels, and to the one in the web dialog.
void CComponentMgr::postToWebBrowsers (const ComponentCommand& command)
{
    for (const auto& [name, component] : components)
        if (component != nullptr && name.contains ("WebBrowser"))
            component->postCommand (command);

    if (sendToWebDialog)
        sendToWebDialog (command);
}

// Delivers the command soon, after those that are waiting already.
void CComponentMgr::post (BaseComponent& receiver, const ComponentCommand& command)
{
    ++lastNumber;
    waiting.push_back ({ lastNumber, &receiver, command.toJson() });
    juce::MessageManager::callAsync ([number = lastNumber]
    {
        if (auto* hub = getInstance())
            hub->deliver (number);
    });
}

// Delivers the command with this number, unless that has been done already.
void CComponentMgr::deliver (juce::int64 number)
{
    if (! waiting.empty() && waiting.front().number == number)
        deliverNext();
}

// The panels of the main window send each other commands, which wait in a queue. This delivers the first one.
void CComponentMgr::deliverNext()
{
    // The command leaves the queue before its receiver handles it. The receiver may open a dialog and wait for the
    // user's answer. Meanwhile, this function is called for the next commands, and must not find the same one again.
    const auto next = std::move (waiting.front());
    waiting.pop_front();

    // A receiver that was deleted is null.
    if (next.receiver != nullptr)
        next.receiver->handleMessage (CallsMessage (next.json));
}

// Delivers at once what waits, and what that leads to.
void CComponentMgr::deliverNow()
{
    constexpr int mostCommands = 100;                    // two panels that answer each other for ever must not hold up the program
    for (int i = 0; i < mostCommands && ! waiting.empty(); ++i)
        deliverNext();
}
