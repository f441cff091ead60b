#include "shell/framework/ComponentMgr.h"

#include "QZ_Common/Log.h"
#include "shell/framework/BaseComponent.h"

JUCE_IMPLEMENT_SINGLETON (CComponentMgr)

CComponentMgr::~CComponentMgr() { clearSingletonInstance(); }

// Panels send each other commands, and address them by name. From now on, commands to this name reach this panel, and
// no longer a former one of the same name.
void CComponentMgr::registerComponent (const juce::String& name, BaseComponent& component)
{
    auto& receiver = components[name];

    // A former panel that is just being replaced is out of sight. One in sight would now miss its commands.
    const bool isFormerPanelInSight = receiver != nullptr && receiver->isShowing();
    if (isFormerPanelInSight)
        getLogger().warn ("Two panels are named {}, the first gets no more commands", name.toStdString());
    receiver = &component;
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

// The main window consists of panels, such as lists and charts, which send each other commands. This sends a command to
// the panel that it names. False: there is no panel of that name.
bool CComponentMgr::postToComponent (const ComponentCommand& command)
{
    auto* receiver = find (command.getTarget());
    if (receiver != nullptr)
        receiver->postCommand (command);
    return receiver != nullptr;
}

// A panel of the main window can follow another one: a chart, for instance, shows the share that the user chooses in a
// list. This sends a command from one panel to all that follow it. False: none does.
bool CComponentMgr::broadcast (const ComponentCommand& command)
{
    // The number says what the command is about. A panel follows another one only for certain numbers.
    const auto number = command.getNumber();
    const auto sender = command.getSender();
    bool hasReceiver = false;

    // Panels that were deleted are null.
    for (const auto& [name, panel] : components)
        if (panel != nullptr && panel->isSubscribed (number, sender))
        {
            panel->postCommand (command);
            hasReceiver = true;
        }
    return hasReceiver;
}

// Tells web pages something, such as that another user has signed in: those that are a part of the main window, and the
// one in a dialog of its own.
void CComponentMgr::postToWebBrowsers (const ComponentCommand& command)
{
    // In the main window, they are in panels with such a name. Panels that were deleted are null.
    for (const auto& [name, panel] : components)
        if (panel != nullptr && name.contains ("WebBrowser"))
            panel->postCommand (command);

    // This function is only set while the dialog exists.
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

// The panels of the main window send each other commands, for instance when the user has chosen another share. These
// usually arrive a moment later. This delivers them at once, because his next key is already meant for that share.
void CComponentMgr::deliverNow()
{
    // A command can lead to others, which are delivered, too. But two panels that answer each other for ever must not
    // hold up the program.
    constexpr int mostCommands = 100;
    for (int i = 0; i < mostCommands && ! waiting.empty(); ++i)
        deliverNext();
}
