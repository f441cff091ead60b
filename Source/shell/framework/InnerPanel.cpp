#include "shell/framework/InnerPanel.h"

static bool isNameOfOuterPanel (const juce::Component& owner, const juce::String& name)
{
    for (const auto* outer = &owner; outer != nullptr; outer = outer->getParentComponent())
        if (const auto* outerPanel = dynamic_cast<const BaseComponent*> (outer); outerPanel != nullptr && outerPanel->getComponentName() == name)
            return true;
    return false;
}

// Commands find panels by name. If an inner panel had the name of a panel around it, the panel around it would get no more commands.
static juce::String avoidNamesOfOuterPanels (const juce::Component& owner, juce::String name)
{
    while (isNameOfOuterPanel (owner, name))
        name += "_x";
    return name;
}

InnerPanel::InnerPanel (BaseComponent& panelAround) : outerPanel (panelAround) { outerPanel.innerPanels.push_back (this); }

InnerPanel::~InnerPanel() { std::erase (outerPanel.innerPanels, this); }

// Puts a new panel into the outer one, in place of the former one. False: it can't be made, and the former one stays.
bool InnerPanel::replacePanel (PanelContext context, const PanelFactory::Maker& make)
{
    context.componentName = avoidNamesOfOuterPanels (outerPanel, context.componentName);

    // The former panel is taken out first, as both may have the same name. The hub would warn of two panels with one name
    // if the former one were still in sight.
    outerPanel.removeChildComponent (panel.get());
    auto newPanel = make ? make (context) : PanelFactory::getInstance()->create (context);
    const bool isMade = newPanel != nullptr;
    if (isMade)
    {
        newPanel->container = outerPanel.container;
        panel = std::move (newPanel);
    }

    // This is the new panel or, if it couldn't be made, the former one.
    outerPanel.addAndMakeVisible (panel.get());
    return isMade;
}

// Shows another panel inside the outer one. False: there is no such panel, and the former one stays.
bool InnerPanel::show (const PanelContext& context, const juce::var& settings, const PanelFactory::Maker& make)
{
    const bool hadKeyboard = panel != nullptr && panel->hasKeyboardFocus (true);
    if (context.componentName.isEmpty() || ! replacePanel (context, make))
        return false;
    const auto ownSettings = settings.clone();
    if (auto* values = ownSettings.getDynamicObject())
        values->setProperty ("mainModule", false);       // Only the outer panel can be the main one of the page.
    panel->applyLayoutParams (ownSettings);

    if (hadKeyboard)
        outerPanel.grabKeyboardFocus();                  // The outer panel hands the keyboard on to the new one inside.
    triggerAsyncUpdate();                                // Soon, handleAsyncUpdate tells the new panel which security to show.
    return true;
}

void InnerPanel::clear()
{
    cancelPendingUpdate();
    panel = nullptr;
}

void InnerPanel::showGroup (const juce::String& group)
{
    if (panel != nullptr)
        outerPanel.postCommand (ComponentCommand (HubCommand::showGroup).set ("GroupName", group).set ("ComponentName", panel->getComponentName()));
}

void InnerPanel::setBounds (const juce::Rectangle<int>& area)
{
    if (panel != nullptr)
        panel->setBounds (area);
}

// Passes a message on to the panel inside, after the outer panel has read the message.
void InnerPanel::handleMessage (const juce::Message& message)
{
    if (panel == nullptr || ! followsOtherPanels)
        return;

    // A new panel waits to be told which share to show. If this message names a share, the panel needn't wait any more.
    stopWaitingIfSecurityIsTold();
    panel->handleMessage (message);
}

// A new panel is told a little later which security to show. This is cancelled if a message tells the panel already.
void InnerPanel::stopWaitingIfSecurityIsTold()
{
    if (hasOuterPanelReadNewSecurity())
        cancelPendingUpdate();
}

// Soon after a panel was made, it is told the security that the outer panel was told last.
void InnerPanel::handleAsyncUpdate()
{
    if (panel != nullptr && followsOtherPanels && outerPanel.lastStockChosen.getText ("Code").isNotEmpty())
        panel->handleMessage (CallsMessage (outerPanel.lastStockChosen.toJson()));
}
