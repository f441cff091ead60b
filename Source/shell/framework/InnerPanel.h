// A panel inside another panel. Commands, logins, reloads and visibility of the panel around it reach it by themselves.
#pragma once

#include "shell/framework/BaseComponent.h"

class InnerPanel : private juce::AsyncUpdater
{
public:
    explicit InnerPanel (BaseComponent& panelAround);
    ~InnerPanel() override;

    // False: the panel can't be made, and the former one stays. make: for panels whose kind doesn't follow from their name.
    bool show (const PanelContext& context, const juce::var& settings, const PanelFactory::Maker& make = {});
    void clear();

    BaseComponent* get() const { return panel.get(); }                           // null: nothing is shown
    BaseComponent* operator->() const { return panel.get(); }
    explicit operator bool() const { return panel != nullptr; }

    void showGroup (const juce::String& group);                                  // tells a watch list inside which group to show
    void setBounds (const juce::Rectangle<int>& area);                           // may be called without a panel, too

    bool followsOtherPanels = true;                                              // false: the outer panel tells it what it needs

private:
    friend class BaseComponent;

    bool replacePanel (PanelContext context, const PanelFactory::Maker& make);
    void handleMessage (const juce::Message& message);                           // passes on what was sent to the outer panel
    bool hasOuterPanelReadNewSecurity() const { return outerPanel.commandValid && outerPanel.lastCommand.is (HubCommand::stockChosen); }
    void stopWaitingIfSecurityIsTold();
    void handleAsyncUpdate() override;

    BaseComponent& outerPanel;
    std::unique_ptr<BaseComponent> panel;

    JUCE_DECLARE_NON_COPYABLE (InnerPanel)
};
