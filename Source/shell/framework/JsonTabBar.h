// A bar of text buttons, described by JSON, and a panel that shows one. Clicking the buttons does nothing.
#pragma once

#include "shell/framework/BaseComponent.h"

class CArrowButton;
class CHvButton;

class TabBarControl : public juce::Component
{
public:
    explicit TabBarControl (const juce::String& name);
    ~TabBarControl() override;

    void setConfig (const juce::var& description);                               // adds its entries behind those there

    juce::Component& getEntry (int index) const { return *entries[static_cast<size_t> (index)]; }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    enum class Edge { top = 0, bottom, left, right };

    Edge edge = Edge::top;
    bool isNarrow = false;                                                       // counts for upright bars
    std::vector<std::unique_ptr<juce::Component>> entries;
    std::vector<int> entryHeights;                                               // in upright bars
};

class TestComponent : public BaseComponent
{
public:
    using BaseComponent::BaseComponent;

    void applyLayoutParams (const juce::var& settings) override;
    void resized() override;

private:
    std::unique_ptr<TabBarControl> bar;
};
