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
    void setLinkBehind (juce::Component* newLink, int width);                    // hidden while there are no captions
    std::function<void (const std::string& id)> onRemove;

    void resized() override;

private:
    int placeInRows (int width);                         // returns the height that it takes

    const Layout layout;
    juce::Viewport viewport;
    juce::Component layer;
    std::vector<std::unique_ptr<COffButton>> chips;
    juce::Component* link = nullptr;                     // behind the last caption
    int linkWidth = 0;
};
