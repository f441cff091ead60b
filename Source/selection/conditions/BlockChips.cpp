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

void BlockChips::setBlocks (const std::vector<v1::stBlock>& blocks, juce::Colour textColour)
{
    const bool isAdded = blocks.size() > chips.size();
    chips.clear();
    for (const auto& block : blocks)
    {
        auto& chip = chips.emplace_back (std::make_unique<COffButton> (juce::String (block.name), textColour));
        chip->onOff = [this, id = block.id] (const juce::String&)
        {
            // The cross is still handling its click.
            callLater (*this, [this, id] { runCallback (onRemove, id); });
        };
        layer.addAndMakeVisible (*chip);
    }
    resized();
    if (isAdded && getHeight() > 0)
        viewport.setViewPosition (0, layer.getHeight()); // to the newest, which stands last
}

void BlockChips::setLast (juce::Component* component, int width)
{
    last = component;
    lastWidth = width;
    layer.addChildComponent (component);
}

int BlockChips::place (int width)
{
    constexpr int chipHeight = 20, leastGap = 5;
    int x = layout.left, y = layout.top, inRow = 0;
    const auto placeNext = [&] (juce::Component& component, int componentWidth)
    {
        const int columnX = layout.columns > 0 ? layout.left + inRow * (width - layout.left) / layout.columns : x;
        x = std::max (x, columnX);
        if (inRow > 0 && (x + componentWidth >= width || inRow == layout.columns))
        {
            x = layout.left;
            y += layout.rowHeight;
            inRow = 0;
        }
        component.setBounds (x, y, componentWidth, chipHeight);
        x += componentWidth + (layout.columns > 0 ? leastGap : layout.gap);
        ++inRow;
    };
    for (const auto& chip : chips)
        placeNext (*chip, chip->getPreferredWidth());
    if (last != nullptr)
    {
        last->setVisible (! chips.empty());
        if (! chips.empty())
            placeNext (*last, lastWidth);
    }
    return y + layout.rowHeight;
}

void BlockChips::resized()
{
    viewport.setBounds (getLocalBounds());
    int width = getWidth(), height = place (width);
    if (height > getHeight())
        height = place (width -= viewport.getScrollBarThickness());
    layer.setSize (width, std::max (height, getHeight()));
}
