// Stands in for a panel whose feature is not in this build: shows the panel's name, follows the page's security and keeps the
// tab bar, so that the page around it works as usual.
#pragma once

#include "constants/ConstantText.h"
#include "shell/framework/BaseComponent.h"

// Every kind of panel that page files may name.
struct PanelKind
{
    ConstantText name, title;
    bool wholeNameOnly = false;
};

const PanelKind* findPanelKind (const juce::String& name);                       // null: no such panel

class PlaceholderPanel : public BaseComponent
{
public:
    PlaceholderPanel (const PanelContext& context, const juce::String& title);

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void setStockCode (const juce::String& code) override { params.code = code; }
    juce::String getStockCode() const override { return params.code; }
    juce::String getStockName() const override;

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    const juce::String title;
};
