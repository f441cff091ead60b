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

// The heading under which a block is listed: the first letter, or digit from 1 to 9, of its initials. Without any, it is the last character.
juce::String getGroupKey (const juce::String& name)
{
    const auto initials = PinYinTable::getInstance()->getInitials (name).toUpperCase();
    for (auto character = initials.getCharPointer(); ! character.isEmpty(); ++character)
    {
        const bool isDigit = *character >= '1' && *character <= '9', isLetter = *character >= 'A' && *character <= 'Z';
        if (isDigit || isLetter)
            return juce::String::charToString (*character);
    }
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
    : data (std::move (chooserData)), changes (data->changed.subscribe ([this] { showSelection(); })) {}

// Makes a button for each block. A click chooses the block, or removes it if it is chosen.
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

// Places buttons in rows that wrap at `width`, from `y` downwards. Returns the bottom of the last row.
int BX::placeRows (const Buttons& buttonsToPlace, int width, int y)
{
    constexpr int extraWidth = 30, rowGap = 20;
    const auto font = pageFont();
    int x = left;
    for (auto* button : buttonsToPlace)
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

// The buttons of chosen blocks are lit.
void BX::showSelection()
{
    for (const auto& button : buttons)
        button->setToggleState (data->isChosen (button->block.id), juce::dontSendNotification);
}

// Chooses all blocks of this page.
void BX::selectAll()
{
    Blocks all;
    for (const auto& button : buttons)
        all.push_back (button->block);
    data->addBlocks (all);
}

// Are all blocks of this page chosen?
bool BX::isAllChosen() const
{
    return std::ranges::all_of (buttons, [this] (const auto& button) { return data->isChosen (button->block.id); });
}

void BX::paint (juce::Graphics& g) { g.fillAll (ground); }

// The first page of the block chooser: common blocks, and below them those that the user chose last.
BX1::BX1 (std::shared_ptr<block_chooser::Data> chooserData) : BX (std::move (chooserData)), commonTitle ({}, "常用"_s), recentTitle ({}, "最近使用"_s)
{
    showTitle (*this, commonTitle, textColour);
    showTitle (*this, recentTitle, textColour);
    commonButtons = addButtons (data->getFamily (common));
    recentButtons = addButtons (data->getFamily (recent));
}

// Lays out the page in the given width. The page takes the height that its two groups of buttons need.
void BX1::place (int width, int leastHeight)
{
    constexpr int titleHeight = 22, titleX = 10, buttonsBelowTitle = 32, leastRecentY = 130;
    commonTitle.setBounds (titleX, 14, 80, titleHeight);
    const int commonBottom = placeRows (commonButtons, width, commonTitle.getY() + buttonsBelowTitle);
    recentTitle.setBounds (titleX, std::max (leastRecentY, commonBottom + gap), 100, titleHeight);
    const int recentBottom = placeRows (recentButtons, width, recentTitle.getY() + buttonsBelowTitle);
    setSize (width, std::max (leastHeight, recentBottom + gap));
}

// A page of the block chooser with all regions, concepts or industries. They are grouped by their initials.
Detail::Detail (std::shared_ptr<block_chooser::Data> chooserData, int family) : BX (std::move (chooserData))
{
    std::map<juce::String, Blocks> blocksByInitial;
    for (const auto& block : data->getFamily (family))
        blocksByInitial[getGroupKey (juce::String (block.name))].push_back (block);
    for (const auto& [initial, blocks] : blocksByInitial)
    {
        auto& group = blockGroups[initial];
        group.title = std::make_unique<juce::Label> (juce::String(), initial);
        showTitle (*this, *group.title, chosenColour);
        group.blocks = addButtons (blocks);
    }
}

// Lays out the page in the given width. The initial of each group stands at the left, and its buttons wrap beside it.
void Detail::place (int width, int leastHeight)
{
    constexpr int firstButtonX = left + 33, extraWidth = 9, rowGap = 10, buttonGap = 8, groupGap = 20;
    const auto font = pageFont();
    int y = 14;
    for (const auto& [initial, group] : blockGroups)
    {
        group.title->setBounds (left, y, getTextWidth (font, initial) + 10, lineHeight());
        int x = firstButtonX;
        for (auto* button : group.blocks)
        {
            const int buttonWidth = getTextWidth (font, button->getButtonText()) + extraWidth;
            if (x > firstButtonX && x + buttonWidth >= width)
            {
                x = firstButtonX;
                y += lineHeight() + rowGap;
            }
            button->setBounds (x, y, buttonWidth, lineHeight());
            x = button->getRight() + buttonGap;
        }
        y += lineHeight() + groupGap;
    }
    setSize (width, std::max (leastHeight, y));
}

// The page of the block chooser with the user's watch lists.
BX3::BX3 (std::shared_ptr<block_chooser::Data> chooserData) : BX (std::move (chooserData)) { addButtons (data->getFamily (groups)); }

// Lays out the page in the given width. The page takes the height that its buttons need.
void BX3::place (int width, int leastHeight)
{
    constexpr int top = 14;
    Buttons allButtons;
    for (const auto& button : buttons)
        allButtons.push_back (button.get());
    const int bottom = placeRows (allButtons, width, top);
    setSize (width, std::max (leastHeight, bottom + gap));
}
}
