#include "selection/conditions/ConditionRange.h"

#include "selection/BlockChooser.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

// In the panel 范围条件 (ranges), the user chooses in which groups of shares he wants to search, such as an industry. At
// first, these are the A shares, the usual shares in China.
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

    // Each chip shows the name of a chosen range, and a cross that removes the range.
    chips.onRemove = [this] (const std::string& id)
    {
        std::erase_if (ranges, [&] (const auto& range) { return range.id == id; });
        showRanges();
    };
    addAndMakeVisible (chooseButton);
    addAndMakeVisible (clearLink);
    addAndMakeVisible (chips);

    // Sets the colours of the present skin.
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

// The user has chosen ranges in which to search for shares. Removes those that no longer exist: a range can be one of
// his watch lists (lists of shares that he follows), which he may have deleted since.
void CConditionRange::dropMissingRanges()
{
    // A watch list that he has renamed gets its new name.
    for (auto& range : ranges)
        range = getPresentRange (juce::String (range.id), juce::String (range.name));
    std::erase_if (ranges, [] (const auto& range) { return ! rangeExists (range); });
    showRanges();
}

// 范围选股 was clicked: in a dialog, the user chooses the ranges of shares to search. A range is a block of the exchange,
// such as all shares of an industry, or one of his own watch lists.
void CConditionRange::choose()
{
    // A watch list may have been removed since it was chosen.
    dropMissingRanges();

    // The page may be closed while the dialog is open.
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
