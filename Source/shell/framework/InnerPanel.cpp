#include "shell/framework/InnerPanel.h"

namespace
{
// A panel around this one would lose its entry in the hub to a panel of the same name inside.
juce::String getFreeName (const juce::Component& owner, juce::String name)
{
    for (const auto* outer = &owner; outer != nullptr; outer = outer->getParentComponent())
        if (const auto* outerPanel = dynamic_cast<const BaseComponent*> (outer); outerPanel != nullptr && outerPanel->getComponentName() == name)
            return getFreeName (owner, name + "_x");
    return name;
}
}

InnerPanel::InnerPanel (BaseComponent& ownerPanel) : owner (ownerPanel) { owner.innerPanels.push_back (this); }

InnerPanel::~InnerPanel() { std::erase (owner.innerPanels, this); }

bool InnerPanel::show (const PanelContext& givenContext, const juce::var& settings, const PanelFactory::Maker& make)
{
    if (givenContext.componentName.isEmpty())
        return false;
    auto context = givenContext;
    context.componentName = getFreeName (owner, context.componentName);

    const bool hasKeyboard = panel != nullptr && panel->hasKeyboardFocus (true);
    if (panel != nullptr)
        owner.removeChildComponent (panel.get());                                // the new panel may have the same name
    auto created = make ? make (context) : PanelFactory::getInstance()->create (context);
    if (created == nullptr)
    {
        if (panel != nullptr)
            owner.addAndMakeVisible (*panel);
        return false;
    }

    panel = std::move (created);
    panel->container = owner.container;
    owner.addAndMakeVisible (*panel);

    const auto ownSettings = settings.clone();
    if (auto* object = ownSettings.getDynamicObject())
        object->setProperty ("mainModule", false);                               // the owner stands for the page
    panel->applyLayoutParams (ownSettings);
    if (hasKeyboard)
        owner.grabKeyboardFocus();
    triggerAsyncUpdate();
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

void InnerPanel::handleMessage (const juce::Message& message)
{
    if (panel == nullptr || ! followsCommands)
        return;
    if (owner.commandValid && owner.lastCommand.getFunctionNo() == HubCommand::stockChosen)
        cancelPendingUpdate();                                                   // the panel hears of a newer security now
    panel->handleMessage (message);
}

void InnerPanel::handleAsyncUpdate()
{
    if (panel != nullptr && followsCommands && owner.stockCommand.getText ("Code").isNotEmpty())
        panel->handleMessage (CallsMessage (owner.stockCommand.toJson()));
}
