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

// Shows a chip for each block: its name, and a cross that removes the block.
void BlockChips::setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour)
{
    constexpr int chipHeight = 20;
    const bool isBlockAdded = blocks.size() > chips.size();
    chips.clear();
    for (const auto& block : blocks)
    {
        auto& chip = chips.emplace_back (std::make_unique<COffButton> (juce::String (block.name), textColour));
        chip->setSize (chip->getPreferredWidth(), chipHeight);
        // The chip goes with its block. So the block is removed only when the click on the chip's cross is over.
        const auto removeBlock = [this, id = block.id] { runCallback (onRemove, id); };
        const auto crossClicked = [this, removeBlock] (const juce::String&) { callLater (*this, removeBlock); };
        chip->onOff = crossClicked;
        chipArea.addAndMakeVisible (*chip);
    }
    if (link != nullptr)
        link->setVisible (! blocks.empty());
    resized();

    const bool isOpen = getHeight() > 0;
    if (isOpen && isBlockAdded)
        viewport.setViewPosition (0, chipArea.getHeight());                      // the newest block stands last
}

// Adds a link that stands behind the last chip. Without chips, the link is hidden.
void BlockChips::addLink (juce::Component& newLink)
{
    link = &newLink;
    chipArea.addChildComponent (newLink);
}

// Places the chips in rows that wrap at `width`, with the link behind the last chip. Returns the height of all rows. If the layout has columns, the
// chips of a row begin at these columns.
int BlockChips::placeInRows (int width)
{
    std::vector<juce::Component*> chipsAndLink;
    for (const auto& chip : chips)
        chipsAndLink.push_back (chip.get());
    if (link != nullptr && ! chips.empty())
        chipsAndLink.push_back (link);

    constexpr int rowHeight = 30;
    int x = layout.left, y = layout.top, countInRow = 0;
    for (auto* component : chipsAndLink)
    {
        if (layout.columns > 0)
        {
            const int columnX = layout.left + countInRow * (width - layout.left) / layout.columns;
            x = std::max (x, columnX);                   // a long chip may reach into the next column
        }
        const bool isRowFull = countInRow > 0 && x + component->getWidth() >= width;
        if (isRowFull)
        {
            x = layout.left;
            y += rowHeight;
            countInRow = 0;
        }
        component->setTopLeftPosition (x, y);
        x = component->getRight() + layout.gap;
        ++countInRow;
    }
    return y + rowHeight;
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
