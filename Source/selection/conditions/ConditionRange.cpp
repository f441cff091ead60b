#include "selection/conditions/ConditionRange.h"

#include "selection/BlockChooser.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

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
    chooseAllShares();
    CConditionRange::lookAndFeelChanged();
}

// Chooses the block that contains all A shares.
void CConditionRange::chooseAllShares() { setRanges ({ findRange ("qz_1_sec_8", "A股板块"_s) }); }

void CConditionRange::setRanges (std::vector<v1::stBlock> newRanges)
{
    ranges = std::move (newRanges);
    showRanges();
}

// Each range has a caption with a cross, which removes it.
void CConditionRange::showRanges() { chips.setBlocks (ranges, findColour (skin::selection::text)); }

// Ranges may be watch lists of the user. Those that he renamed get their new name here, and those that he removed go.
void CConditionRange::dropUnknown()
{
    for (auto& range : ranges)
        range = findRange (juce::String (range.id), juce::String (range.name));
    std::erase_if (ranges, [] (const auto& range) { return ! isKnownRange (range); });
    showRanges();
}

// 范围选股: the user chooses the ranges in a dialog.
void CConditionRange::choose()
{
    dropUnknown();
    const SafePointer alive (this);
    auto chosen = chooseBlocks (ranges);
    if (alive != nullptr)
        setRanges (std::move (chosen));
}

void CConditionRange::askToClear()
{
    const SafePointer alive (this);
    if (askToConfirm ("清空所有选股范围？"_s) && alive != nullptr)
        setRanges ({});
}

void CConditionRange::lookAndFeelChanged()
{
    showRanges();                                        // makes the captions anew, in the colour of the present skin
    clearLink.setColour (juce::HyperlinkButton::textColourId, findColour (skin::selection::text));
}

void CConditionRange::resized()
{
    CBaseConditionCom::resized();
    auto area = getContentArea();
    auto buttons = area.removeFromTop (68).withTrimmedTop (14).withHeight (40).withTrimmedLeft (40);
    chooseButton.setBounds (buttons.removeFromLeft (100));
    clearLink.setBounds (buttons.withTrimmedLeft (20).withWidth (44).withSizeKeepingCentre (44, 24));
    chips.setBounds (area);
}
