#include "selection/conditions/ConditionRange.h"

#include "selection/BlockChooser.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

// The panel 范围条件: the user chooses the ranges of shares among which the conditions pick. At first, they are all A shares.
CConditionRange::CConditionRange() : CBaseConditionCom ("范围条件"_s)
{
    chooseButton.setColour (skin::button::fill, juce::Colour (0xff31384b));
    for (const int id : { skin::button::fillHover, skin::button::fillOn })
        chooseButton.setColour (id, juce::Colour (0xff169dff));
    for (const int id : { skin::button::text, skin::button::textHover, skin::button::textOn })
        chooseButton.setColour (id, juce::Colours::white);
    chooseButton.setCornerSize (5.0f);
    chooseButton.onClick = [this] { choose(); };
    clearLink.onClick = [this] { askToClear(); };
    chips.onRemove = [this] (const std::string& id)
    {
        std::erase_if (ranges, [&] (const auto& range) { return range.id == id; });
        showRanges();
    };
    addAndMakeVisible (chooseButton);
    addAndMakeVisible (clearLink);
    addAndMakeVisible (chips);
    lookAndFeelChanged();
    chooseAllShares();
}

// Chooses the block that contains all A shares.
void CConditionRange::chooseAllShares() { setRanges ({ getPresentRange ("qz_1_sec_8", "A股板块"_s) }); }

void CConditionRange::setRanges (std::vector<v1::stBlock> newRanges)
{
    ranges = std::move (newRanges);
    showRanges();
}

// Shows a chip for each range: its name, with a cross that removes the range.
void CConditionRange::showRanges() { chips.setBlocks (ranges, findColour (skin::selection::text)); }

// Removes watch lists that no longer exist from the chosen ranges. Those that the user has renamed get their new name.
void CConditionRange::dropMissingRanges()
{
    for (auto& range : ranges)
        range = getPresentRange (juce::String (range.id), juce::String (range.name));
    std::erase_if (ranges, [] (const auto& range) { return ! rangeExists (range); });
    showRanges();
}

// 范围选股: in a dialog, the user chooses the ranges of shares to search. A range is a block of the exchange or one of his watch lists.
void CConditionRange::choose()
{
    dropMissingRanges();
    const SafePointer self (this);
    auto chosen = runBlockChooser (ranges);
    if (self != nullptr)
        setRanges (std::move (chosen));
}

void CConditionRange::askToClear()
{
    const SafePointer self (this);
    if (askToConfirm ("清空所有选股范围？"_s) && self != nullptr)
        setRanges ({});
}

void CConditionRange::lookAndFeelChanged()
{
    showRanges();                                        // makes the chips anew, in the colour of the present skin
    clearLink.setColour (juce::HyperlinkButton::textColourId, findColour (skin::selection::text));
}

void CConditionRange::resized()
{
    CBaseConditionCom::resized();
    auto area = getContentArea();
    const auto buttonArea = area.removeFromTop (68);
    chooseButton.setBounds (buttonArea.getX() + 40, buttonArea.getY() + 14, 100, 40);
    clearLink.setBounds (chooseButton.getRight() + 20, chooseButton.getY() + 8, 44, 24);
    chips.setBounds (area);
}
