#include "selection/conditions/BlockChips.h"

#include "QZ_Common/MessageThread.h"
#include "widgets/Callback.h"

BlockChips::BlockChips (const Layout& itsLayout) : layout (itsLayout)
{
    viewport.setViewedComponent (&layer, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (12);
    addAndMakeVisible (viewport);
}

// Makes a caption with a cross for each block.
void BlockChips::setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour)
{
    const bool isAdded = blocks.size() > chips.size();
    chips.clear();
    for (const auto& block : blocks)
    {
        auto& chip = chips.emplace_back (std::make_unique<COffButton> (juce::String (block.name), textColour));
        chip->onOff = [this, id = block.id] (const juce::String&)
        {
            // Later: the owner removes the caption, and that is still handling the click on its cross.
            callLater (*this, [this, id] { runCallback (onRemove, id); });
        };
        layer.addAndMakeVisible (*chip);
    }
    resized();
    if (isAdded && getHeight() > 0)
        viewport.setViewPosition (0, layer.getHeight()); // to the newest, which stands last
}

// Adds a link behind the last caption. Without captions, the link is hidden.
void BlockChips::setLinkBehind (juce::Component* newLink, int width)
{
    link = newLink;
    linkWidth = width;
    layer.addChildComponent (newLink);
}

// Places the captions in rows that wrap at `width`, and returns the height that they take. With columns, each caption begins at the next free one.
int BlockChips::placeInRows (int width)
{
    constexpr int chipHeight = 20, leastGap = 5;
    const bool hasColumns = layout.columns > 0;
    const int gap = hasColumns ? leastGap : layout.gap;
    int x = layout.left, y = layout.top, countInRow = 0;
    const auto placeNext = [&] (juce::Component& component, int componentWidth)
    {
        if (hasColumns)
        {
            const int columnX = layout.left + countInRow * (width - layout.left) / layout.columns;
            x = std::max (x, columnX);                   // the caption before may reach into this column
        }
        const bool isRowFull = x + componentWidth >= width || countInRow == layout.columns;
        if (countInRow > 0 && isRowFull)
        {
            x = layout.left;
            y += layout.rowHeight;
            countInRow = 0;
        }
        component.setBounds (x, y, componentWidth, chipHeight);
        x += componentWidth + gap;
        ++countInRow;
    };
    for (const auto& chip : chips)
        placeNext (*chip, chip->getPreferredWidth());
    if (link != nullptr)
    {
        link->setVisible (! chips.empty());
        if (! chips.empty())
            placeNext (*link, linkWidth);
    }
    return y + layout.rowHeight;
}

// If the captions are too high for this component, a scroll bar takes some of their width, and they are placed once more.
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
    layer.setSize (width, std::max (height, getHeight()));
}
