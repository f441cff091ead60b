// A panel inside another panel, as in combined panels, stock page and grids. It is made by the panel factory and behaves as
// if it stood on the page itself: commands, logins, reloads and visibility of the panel around it reach it by themselves.
//
//     InnerPanel content { *this };
//     content.show ({ .componentName = "KChart" }, settings);
//     content.setBounds (getLocalBounds());
#pragma once

#include "shell/framework/BaseComponent.h"

class InnerPanel : private juce::AsyncUpdater
{
public:
    explicit InnerPanel (BaseComponent& owner);
    ~InnerPanel() override;

    // False: the panel can't be made, and the former one stays. make: for panels whose kind doesn't follow from their name.
    bool show (const PanelContext& context, const juce::var& settings, const PanelFactory::Maker& make = {});
    void clear();

    BaseComponent* get() const { return panel.get(); }                           // null: nothing is shown
    BaseComponent* operator->() const { return panel.get(); }
    explicit operator bool() const { return panel != nullptr; }

    void setBounds (const juce::Rectangle<int>& area);                           // may be called without a panel, too

    bool followsCommands = true;                                                 // false: the owner tells it what it needs

private:
    friend class BaseComponent;

    std::unique_ptr<BaseComponent> makePanel (PanelContext context, const PanelFactory::Maker& make);
    void handleMessage (const juce::Message& message);                           // passes on what was sent to the owner
    void handleAsyncUpdate() override;

    BaseComponent& owner;
    std::unique_ptr<BaseComponent> panel;

    JUCE_DECLARE_NON_COPYABLE (InnerPanel)
};
