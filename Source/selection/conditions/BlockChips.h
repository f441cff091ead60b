// Chosen blocks as removable captions that wrap, with a scroll bar when there are more than fit.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <dvex/records.h>

#include "widgets/Toggles.h"

class BlockChips : public juce::Component
{
public:
    struct Layout
    {
        int left = 15, top = 10, gap = 15, rowHeight = 30;
        int columns = 0;                                 // 0: each caption beside the one before
    };

    explicit BlockChips (const Layout& layout);

    void setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour);
    void setScrollColour (juce::Colour colour) { viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, colour); }
    void setLast (juce::Component* component, int width);                        // shown behind the captions, and only if there are any
    std::function<void (const std::string& id)> onRemove;

    void resized() override;

private:
    int place (int width);                               // returns the height that it takes

    const Layout layout;
    juce::Viewport viewport;
    juce::Component layer;
    std::vector<std::unique_ptr<COffButton>> chips;
    juce::Component* last = nullptr;
    int lastWidth = 0;
};
