#include "shell/framework/InnerPanel.h"

namespace
{
bool isNameOfOuterPanel (const juce::Component& owner, const juce::String& name)
{
    for (const auto* outer = &owner; outer != nullptr; outer = outer->getParentComponent())
        if (const auto* outerPanel = dynamic_cast<const BaseComponent*> (outer); outerPanel != nullptr && outerPanel->getComponentName() == name)
            return true;
    return false;
}

// Commands find panels by name. If an inner panel had the name of a panel around it, the panel around it would get no more commands.
juce::String avoidNamesOfOuterPanels (const juce::Component& owner, juce::String name)
{
    while (isNameOfOuterPanel (owner, name))
        name += "_x";
    return name;
}
}

InnerPanel::InnerPanel (BaseComponent& ownerPanel) : owner (ownerPanel) { owner.innerPanels.push_back (this); }

InnerPanel::~InnerPanel() { std::erase (owner.innerPanels, this); }

// Makes a panel. Meanwhile, the former panel is away, as no two panels on show may have the same name. Null: there is no such kind of panel.
std::unique_ptr<BaseComponent> InnerPanel::makePanel (PanelContext context, const PanelFactory::Maker& make)
{
    context.componentName = avoidNamesOfOuterPanels (owner, context.componentName);
    if (panel != nullptr)
        owner.removeChildComponent (panel.get());
    auto newPanel = make ? make (context) : PanelFactory::getInstance()->create (context);
    if (newPanel == nullptr && panel != nullptr)
        owner.addAndMakeVisible (*panel);
    return newPanel;
}

// Puts a new panel in place of the former one. False: there is no such panel, and the former one stays.
bool InnerPanel::show (const PanelContext& context, const juce::var& settings, const PanelFactory::Maker& make)
{
    if (context.componentName.isEmpty())
        return false;
    const bool hadKeyboard = panel != nullptr && panel->hasKeyboardFocus (true);
    auto newPanel = makePanel (context, make);
    if (newPanel == nullptr)
        return false;

    panel = std::move (newPanel);
    panel->container = owner.container;
    owner.addAndMakeVisible (*panel);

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

void InnerPanel::setBounds (const juce::Rectangle<int>& area)
{
    if (panel != nullptr)
        panel->setBounds (area);
}

// The owner has got a command, which is for the panel inside, too.
void InnerPanel::handleMessage (const juce::Message& message)
{
    if (panel == nullptr || ! followsCommands)
        return;
    const bool isNewSecurityChosen = owner.commandValid && owner.lastCommand.is (HubCommand::stockChosen);
    if (isNewSecurityChosen)
        cancelPendingUpdate();                           // Otherwise, handleAsyncUpdate would tell a new panel the former security.
    panel->handleMessage (message);
}

// Soon after a panel was made, it is told the security that its owner was told last.
void InnerPanel::handleAsyncUpdate()
{
    if (panel != nullptr && followsCommands && owner.lastStockChosen.getText ("Code").isNotEmpty())
        panel->handleMessage (CallsMessage (owner.lastStockChosen.toJson()));
}
