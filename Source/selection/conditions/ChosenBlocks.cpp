#include "selection/conditions/ChosenBlocks.h"

#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace block_chooser
{
namespace
{
const juce::Colour textColour (0xff333333), quietColour (0xff999999);
}

// An underlined text, darker under the mouse.
void ClearButton::paintButton (juce::Graphics& g, bool over, bool)
{
    const auto font = makeYaHeiFont (19.0f);
    g.setFont (font);
    g.setColour (over ? textColour : quietColour);
    drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centredLeft, false);
    g.fillRect (0, getHeight() - 1, getTextWidth (font, getButtonText()), 1);
}

// The upper part of the block chooser: the blocks chosen so far, and a link that removes them all.
AlterNativeAreaComponent::AlterNativeAreaComponent (std::shared_ptr<block_chooser::Data> chooserData)
    : data (std::move (chooserData)), changes (data->changed.subscribe ([this] { showSelection(); }))
{
    clearLink.setSize (42, 20);
    chips.addClearLink (clearLink);
    chips.setScrollColour (juce::Colour (0xffcacaca));   // the block chooser is white in the dark skin, too
    chips.onRemove = [this] (const std::string& id) { data->removeBlock (id); };
    clearLink.onClick = [this] { askToClear(); };
    addAndMakeVisible (chips);
    showSelection();
}

// Shows a chip for each chosen block: its name, with a cross that removes the block.
void AlterNativeAreaComponent::showSelection() { chips.setBlocks (data->getSelection(), textColour); }

void AlterNativeAreaComponent::paint (juce::Graphics& g) { g.fillAll (juce::Colour (0xfffafafa)); }

// 清空: removes all chosen blocks, if the user confirms that.
void AlterNativeAreaComponent::askToClear()
{
    const SafePointer self (this);
    if (showClearMessageBox ("提示"_s, "清空所有选股条件"_s) == dialogOk && self != nullptr)
        data->clearSelection();
}
}
