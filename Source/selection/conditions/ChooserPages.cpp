#include "selection/conditions/ChooserPages.h"

#include "QZ_Common/PinYinTable.h"
#include "widgets/Fonts.h"

namespace block_chooser
{
namespace
{
// The chooser is white in both skins.
const juce::Colour ground (0xfffafafa), textColour (0xff333333), chosenColour (0xff169dff);
constexpr int left = 15, gap = 15;

juce::Font pageFont() { return makeYaHeiFont (19.0f); }
int lineHeight() { return juce::roundToInt (pageFont().getHeight()); }

void showTitle (juce::Component& page, juce::Label& label, juce::Colour colour)
{
    label.setFont (pageFont());
    label.setBorderSize ({});
    label.setColour (juce::Label::textColourId, colour);
    label.setInterceptsMouseClicks (false, false);
    page.addAndMakeVisible (label);
}
}

juce::String getGroupKey (const juce::String& name)
{
    const auto initials = PinYinTable::getInstance()->getInitials (name).toUpperCase();
    for (auto letter = initials.getCharPointer(); ! letter.isEmpty(); ++letter)
        if ((*letter >= '1' && *letter <= '9') || (*letter >= 'A' && *letter <= 'Z'))
            return juce::String::charToString (*letter);
    return initials.getLastCharacters (1);
}

void BlockButton::paintButton (juce::Graphics& g, bool over, bool)
{
    g.setFont (pageFont());
    g.setColour (getToggleState() || over ? chosenColour : textColour);
    drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centredLeft, false);
}

//======================================================================================================================
BX::BX (std::shared_ptr<block_chooser::Data> chooserData)
    : data (std::move (chooserData)), changes (data->changed.keep ([this] { showSelection(); })) {}

BX::Buttons BX::addButtons (const Blocks& blocks)
{
    Buttons added;
    for (const auto& block : blocks)
    {
        auto& button = buttons.emplace_back (std::make_unique<BlockButton> (block));
        button->setToggleState (data->isChosen (block.id), juce::dontSendNotification);
        button->onClick = [this, clicked = button.get()]
        {
            if (data->isChosen (clicked->block.id))
                data->removeBlock (clicked->block.id);
            else
                data->addBlocks ({ clicked->block });
        };
        addAndMakeVisible (*button);
        added.push_back (button.get());
    }
    return added;
}

int BX::placeRows (const Buttons& placed, int width, int y)
{
    constexpr int extraWidth = 30, rowGap = 20;
    const auto font = pageFont();
    int x = left;
    for (auto* button : placed)
    {
        const int buttonWidth = getTextWidth (font, button->getButtonText()) + extraWidth;
        if (x > left && x + buttonWidth >= width)
        {
            x = left;
            y += lineHeight() + rowGap;
        }
        button->setBounds (x, y, buttonWidth, lineHeight());
        x = button->getRight() + gap;
    }
    return y + lineHeight();
}

void BX::showSelection()
{
    for (const auto& button : buttons)
        button->setToggleState (data->isChosen (button->block.id), juce::dontSendNotification);
}

void BX::selectAll()
{
    Blocks all;
    for (const auto& button : buttons)
        all.push_back (button->block);
    data->addBlocks (all);
}

bool BX::isAllChosen() const
{
    return std::ranges::all_of (buttons, [] (const auto& button) { return button->getToggleState(); });
}

void BX::paint (juce::Graphics& g) { g.fillAll (ground); }

//======================================================================================================================
BX1::BX1 (std::shared_ptr<block_chooser::Data> chooserData) : BX (std::move (chooserData)), commonTitle ({}, "常用"_s), recentTitle ({}, "最近使用"_s)
{
    showTitle (*this, commonTitle, textColour);
    showTitle (*this, recentTitle, textColour);
    commonButtons = addButtons (data->getFamily (common));
    recentButtons = addButtons (data->getFamily (recent));
}

void BX1::place (int width, int leastHeight)
{
    constexpr int titleHeight = 22, titleX = 10, belowTitle = 32, recentY = 130;
    commonTitle.setBounds (titleX, 14, 80, titleHeight);
    const int bottom = placeRows (commonButtons, width, commonTitle.getY() + belowTitle);
    recentTitle.setBounds (titleX, std::max (recentY, bottom + gap), 100, titleHeight);
    setSize (width, std::max (leastHeight, placeRows (recentButtons, width, recentTitle.getY() + belowTitle) + gap));
}

//======================================================================================================================
Detail::Detail (std::shared_ptr<block_chooser::Data> chooserData, int family) : BX (std::move (chooserData))
{
    std::map<juce::String, Blocks> byKey;
    for (const auto& block : data->getFamily (family))
        byKey[getGroupKey (juce::String (block.name))].push_back (block);
    for (const auto& [key, blocks] : byKey)
    {
        auto& group = blockGroups[key];
        group.title = std::make_unique<juce::Label> (juce::String(), key);
        showTitle (*this, *group.title, chosenColour);
        group.blocks = addButtons (blocks);
    }
}

void Detail::place (int width, int leastHeight)
{
    constexpr int indent = 33, extraWidth = 9, rowGap = 10, buttonGap = 8;
    const auto font = pageFont();
    int y = 14;
    for (const auto& [key, group] : blockGroups)
    {
        group.title->setBounds (left, y, getTextWidth (font, key) + 10, lineHeight());
        int x = left + indent;
        for (auto* button : group.blocks)
        {
            const int buttonWidth = getTextWidth (font, button->getButtonText()) + extraWidth;
            if (x > left + indent && x + buttonWidth >= width)
            {
                x = left + indent;
                y += lineHeight() + rowGap;
            }
            button->setBounds (x, y, buttonWidth, lineHeight());
            x = button->getRight() + buttonGap;
        }
        y += lineHeight() + rowGap + 10;
    }
    setSize (width, std::max (leastHeight, y));
}

//======================================================================================================================
BX3::BX3 (std::shared_ptr<block_chooser::Data> chooserData) : BX (std::move (chooserData)) { addButtons (data->getFamily (groups)); }

void BX3::place (int width, int leastHeight)
{
    Buttons all;
    for (const auto& button : buttons)
        all.push_back (button.get());
    setSize (width, std::max (leastHeight, placeRows (all, width, 14) + gap));
}
}
