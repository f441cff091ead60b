// Chosen blocks as chips: small captions with a cross that removes them. They wrap, with a scroll bar when there are more than fit.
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
        int left = 15, top = 10, gap = 15;
        int columns = 0;                                 // 0: each chip stands right behind the chip before
    };

    explicit BlockChips (const Layout& chipLayout);

    void setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour);
    void setScrollColour (juce::Colour colour) { viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, colour); }
    void addClearLink (juce::Component& link);           // the owner's link that removes all blocks
    std::function<void (const std::string& id)> onRemove;

    void resized() override;

private:
    void addChip (const v1::stBlock& block, juce::Colour textColour);
    int placeInRows (int width);
    std::vector<juce::Component*> getChipsAndLink() const;
    int getColumnX (int column, int width) const;

    const Layout layout;
    juce::Viewport viewport;
    juce::Component chipArea;
    std::vector<std::unique_ptr<COffButton>> chips;
    juce::Component* clearLink = nullptr;                // behind the last chip
};
