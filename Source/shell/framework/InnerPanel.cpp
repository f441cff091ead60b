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

InnerPanel::InnerPanel (BaseComponent& ownerPanel) : owner (ownerPanel) { owner.innerPanels.push_back (this); }

InnerPanel::~InnerPanel() { std::erase (owner.innerPanels, this); }

// Puts a new panel in place of the former one, which leaves first, as both may have the same name. False: the former one comes back.
bool InnerPanel::replacePanel (PanelContext context, const PanelFactory::Maker& make)
{
    context.componentName = avoidNamesOfOuterPanels (owner, context.componentName);
    owner.removeChildComponent (panel.get());
    auto newPanel = make ? make (context) : PanelFactory::getInstance()->create (context);
    const bool isMade = newPanel != nullptr;
    if (isMade)
    {
        newPanel->container = owner.container;
        panel = std::move (newPanel);
    }
    owner.addAndMakeVisible (panel.get());
    return isMade;
}

// Shows another panel. False: there is no such panel, and the former one stays.
bool InnerPanel::show (const PanelContext& context, const juce::var& settings, const PanelFactory::Maker& make)
{
    const bool hadKeyboard = panel != nullptr && panel->hasKeyboardFocus (true);
    if (context.componentName.isEmpty() || ! replacePanel (context, make))
        return false;
    const auto ownSettings = settings.clone();
    if (auto* values = ownSettings.getDynamicObject())
        values->setProperty ("mainModule", false);       // Only the owner can be the main panel of the page.
    panel->applyLayoutParams (ownSettings);

    if (hadKeyboard)
        owner.grabKeyboardFocus();                       // The owner hands the keyboard to the new panel.
    triggerAsyncUpdate();                                // Soon, the panel is told which security to show.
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
        owner.postCommand (ComponentCommand (HubCommand::showGroup).set ("GroupName", group).set ("ComponentName", panel->getComponentName()));
}

void InnerPanel::setBounds (const juce::Rectangle<int>& area)
{
    if (panel != nullptr)
        panel->setBounds (area);
}

// Passes a command on to the panel inside. If it names a new security, the panel needn't be told the earlier one any more.
void InnerPanel::handleMessage (const juce::Message& message)
{
    if (panel == nullptr || ! followsOtherPanels)
        return;
    if (hasNewSecurityArrived())
        cancelTellingEarlierSecurity();
    panel->handleMessage (message);
}

// Soon after a panel was made, it is told the security that its owner was told last.
void InnerPanel::handleAsyncUpdate()
{
    if (panel != nullptr && followsOtherPanels && owner.lastStockChosen.getText ("Code").isNotEmpty())
        panel->handleMessage (CallsMessage (owner.lastStockChosen.toJson()));
}
