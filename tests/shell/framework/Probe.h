// A panel that remembers what reached it, and pages made of such panels.
#pragma once

#include <gtest/gtest.h>

#include "shell/framework/BaseContent.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/Panels.h"
#include "tests/support/FindChild.h"
#include "tests/support/MessageLoop.h"

class Probe : public BaseComponent
{
public:
    explicit Probe (const PanelContext& panelContext) : BaseComponent (panelContext), context (panelContext) {}

    void applyLayoutParams (const juce::var& newSettings) override
    {
        BaseComponent::applyLayoutParams (newSettings);
        settings = newSettings;
    }

    void commandArrived (const ComponentCommand& command) override { commands.push_back (command); }

    bool keyPressed (const juce::KeyPress& key) override
    {
        keys.push_back (key);
        return takesKeys;
    }

    void setVisible (bool shouldBeVisible) override
    {
        BaseComponent::setVisible (shouldBeVisible);
        told = shouldBeVisible;
    }
    void visibilityChanged() override { appearedInSight = isVisible() && getParentComponent() != nullptr && getParentComponent()->isVisible(); }

    int getCollapsedHeight() const override { return 30; }
    void minimize (bool on)
    {
        minimizeMode = on ? 2 : 1;
        container->onPanelLayoutChanged();
    }

    PanelContext context;
    juce::var settings;
    std::vector<ComponentCommand> commands;
    std::vector<juce::KeyPress> keys;
    bool takesKeys = false, told = false, appearedInSight = false;
};

inline Probe* findProbe (juce::Component& within, const juce::String& name)
{
    return findChild<Probe> (within, [&] (auto& probe) { return probe.getComponentName() == name; });
}

// Pages of panels named "Probe" with any suffix.
class PageTest : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        auto& factory = *PanelFactory::getInstance();
        registerShellPanels (factory);
        factory.add ("Probe", [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
        factory.add ("Whole", [] (const PanelContext& context) { return std::make_unique<Probe> (context); }, true);
    }

    BaseContent& build (const juce::String& json, const ComponentParams& params = {}, const juce::var& extend = {})
    {
        page = nullptr;
        page = std::make_unique<BaseContent>();
        page->setPageName ("ranklist.json");
        page->setVisible (true);
        page->buildFromLayout (juce::JSON::parse (json), params, extend);
        page->setSize (1000, 600);
        page->resized();
        return *page;
    }

    Probe& probe (const juce::String& name)
    {
        auto* found = findProbe (*page, name);
        if (found == nullptr)
            throw std::runtime_error (("no panel " + name).toStdString());
        return *found;
    }

    juce::Rectangle<int> placeOf (const juce::String& name) { return page->getLocalArea (&probe (name), probe (name).getLocalBounds()); }

    std::unique_ptr<BaseContent> page;
};
