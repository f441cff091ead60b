// Base of the panels that show one security: it follows the command stockChosen, and holds no subscription while it is hidden.
#pragma once

#include <dvex/lookups.h>

#include "shell/framework/BaseComponent.h"

class StockPanel : public BaseComponent
{
public:
    explicit StockPanel (const PanelContext& context);

    void commandArrived (const ComponentCommand& command) override;
    void setStockCode (const juce::String& code) override;                       // empty: the security stays
    juce::String getStockCode() const override { return params.code; }
    juce::String getStockName() const override;
    void visibilityChanged() override;

protected:
    // Gets the data of params.code. Called whenever the panel becomes visible, and for another security while it is.
    virtual void showSecurity() = 0;
    virtual void stopFollowing() {}

    void showNeighbouringSecurity (int step);                                    // 1: the next security, -1: the previous one
    void drawFrame (juce::Graphics& g, int colourId) const;                      // and the background

private:
    void tellPageOfSecurity();
};
