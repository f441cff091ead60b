#include "selection/conditions/BlockChips.h"

#include "QZ_Common/MessageThread.h"
#include "widgets/Callback.h"

BlockChips::BlockChips (const Layout& chipLayout) : layout (chipLayout)
{
    viewport.setViewedComponent (&chipArea, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (12);
    addAndMakeVisible (viewport);
}

// Shows a chip for each block. The link that removes all blocks is hidden if there are none.
void BlockChips::setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour)
{
    const bool isBlockAdded = blocks.size() > chips.size();
    chips.clear();
    for (const auto& block : blocks)
        addChip (block, textColour);
    if (clearLink != nullptr)
        clearLink->setVisible (! blocks.empty());
    resized();

    const bool hasSize = getHeight() > 0;
    if (hasSize && isBlockAdded)
        viewport.setViewPosition (0, chipArea.getHeight());                      // the newest block stands last
}

// The user has chosen a block, a group of shares such as an industry. Adds a chip for it: a small caption with its
// name, and with a cross that removes the block.
void BlockChips::addChip (const v1::stBlock& block, juce::Colour textColour)
{
    constexpr int chipHeight = 20;
    auto& chip = chips.emplace_back (std::make_unique<COffButton> (juce::String (block.name), textColour));
    chip->setSize (chip->getPreferredWidth(), chipHeight);

    // The block is removed only when the click is over, because this also deletes the chip that was clicked.
    chip->onOff = [this, id = block.id] (const juce::String&) { callLater (*this, [this, id] { runCallback (onRemove, id); }); };
    chipArea.addAndMakeVisible (*chip);
}

// Adds the link that removes all blocks. It stands behind the last chip.
void BlockChips::addClearLink (juce::Component& link)
{
    clearLink = &link;
    chipArea.addChildComponent (link);
}

// Places the chips in rows, and returns the height of all rows.
int BlockChips::placeInRows (int width)
{
    constexpr int rowHeight = 30;
    int column = 0, endOfLastChip = layout.left, y = layout.top;
    for (auto* chip : getChipsAndLink())
    {
        int x = std::max (getColumnX (column, width), endOfLastChip);
        const bool isRowFull = column > 0 && x + chip->getWidth() >= width;
        if (isRowFull)
        {
            column = 0;
            x = layout.left;
            y += rowHeight;
        }
        chip->setTopLeftPosition (x, y);
        endOfLastChip = chip->getRight() + layout.gap;
        ++column;
    }
    return y + rowHeight;
}

std::vector<juce::Component*> BlockChips::getChipsAndLink() const
{
    std::vector<juce::Component*> components;
    for (const auto& chip : chips)
        components.push_back (chip.get());
    if (clearLink != nullptr)
        components.push_back (clearLink);
    return components;
}

// Where a column of chips begins. Without columns, each chip stands right behind the one before.
int BlockChips::getColumnX (int column, int width) const
{
    return layout.columns == 0 ? layout.left : layout.left + column * (width - layout.left) / layout.columns;
}

// Places the chips. If they are too high for this component, a scroll bar takes some of their width, and they are placed once more.
void BlockChips::resized()
{
    viewport.setBounds (getLocalBounds());
    int width = getWidth();
    int height = placeInRows (width);
    if (height > getHeight())
    {
        width -= viewport.getScrollBarThickness();
        height = placeInRows (width);
    }
    chipArea.setSize (width, std::max (height, getHeight()));
}
