#include "selection/conditions/ChooserPages.h"

#include "QZ_Common/PinYinTable.h"
#include "widgets/Fonts.h"

namespace block_chooser
{
namespace
{
// The chooser is white in the dark skin, too.
const juce::Colour ground (0xfffafafa), textColour (0xff333333), chosenColour (0xff169dff);
constexpr int margin = 15;

juce::Font pageFont() { return makeYaHeiFont (19.0f); }
int lineHeight() { return juce::roundToInt (pageFont().getHeight()); }

// Adds the title of a group of blocks to a page of the block chooser.
void addTitle (juce::Component& page, juce::Label& title, juce::Colour colour)
{
    title.setFont (pageFont());
    title.setBorderSize ({});
    title.setColour (juce::Label::textColourId, colour);
    title.setInterceptsMouseClicks (false, false);
    page.addAndMakeVisible (title);
}
}

// The letter or digit (from 1 to 9) under which the chooser lists a block, such as "Y" for 银行 (yin hang). Without any, it is the last character.
juce::String getGroupKey (const juce::String& name)
{
    const auto initials = PinYinTable::getInstance()->getInitials (name).toUpperCase();
    const int place = initials.indexOfAnyOf ("123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ");
    return place >= 0 ? initials.substring (place, place + 1) : initials.getLastCharacters (1);
}

void BlockButton::paintButton (juce::Graphics& g, bool over, bool)
{
    g.setFont (pageFont());
    g.setColour (getToggleState() || over ? chosenColour : textColour);
    drawText (g, getButtonText(), getLocalBounds(), juce::Justification::centredLeft, false);
}

BX::BX (std::shared_ptr<block_chooser::Data> chooserData)
    : data (std::move (chooserData)), changes (data->changed.subscribe ([this] { showSelection(); })) {}

// Adds a button for each block to this page of the block chooser. A click chooses the block, or removes it if it is chosen.
BX::Buttons BX::addButtons (const Blocks& blocks)
{
    Buttons added;
    for (const auto& block : blocks)
    {
        auto& button = buttons.emplace_back (std::make_unique<BlockButton> (block));
        button->setToggleState (data->isChosen (block.id), juce::dontSendNotification);
        button->onClick = [this, block]
        {
            if (data->isChosen (block.id))
                data->removeBlock (block.id);
            else
                data->addBlocks ({ block });
        };
        addAndMakeVisible (*button);
        added.push_back (button.get());
    }
    return added;
}

// Places buttons in rows that wrap at `width`, from `y` downwards. Returns the bottom of the last row.
int BX::placeInRows (const Buttons& buttonsToPlace, const RowLayout& rows, int width, int y)
{
    const auto font = pageFont();
    int x = rows.left;
    for (auto* button : buttonsToPlace)
    {
        const int buttonWidth = getTextWidth (font, button->getButtonText()) + rows.buttonPadding;
        const bool isFirstInRow = x == rows.left;
        if (! isFirstInRow && x + buttonWidth >= width)
        {
            x = rows.left;
            y += lineHeight() + rows.rowGap;
        }
        button->setBounds (x, y, buttonWidth, lineHeight());
        x = button->getRight() + rows.buttonGap;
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
    addTitle (*this, commonTitle, textColour);
    addTitle (*this, recentTitle, textColour);
    commonButtons = addButtons (data->getFamily (common));
    recentButtons = addButtons (data->getFamily (recent));
}

// Lays out a page on which the user chooses blocks, groups of shares such as an industry. Each block has a button. The
// common blocks stand below their title, and further down those that he chose last.
void BX1::place (int width, int leastHeight)
{
    constexpr int titleX = 10, titleHeight = 22, fromTitleToButtons = 32;
    constexpr RowLayout usualGaps;
    commonTitle.setBounds (titleX, 14, 80, titleHeight);
    const int commonBottom = placeInRows (commonButtons, usualGaps, width, commonTitle.getY() + fromTitleToButtons);

    // The second title stands below the common blocks, but never closer to the top of the page than this.
    constexpr int leastDistanceFromTop = 130;
    recentTitle.setBounds (titleX, std::max (leastDistanceFromTop, commonBottom + margin), 100, titleHeight);
    const int recentBottom = placeInRows (recentButtons, usualGaps, width, recentTitle.getY() + fromTitleToButtons);
    setSize (width, std::max (leastHeight, recentBottom + margin));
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
        addTitle (*this, *group.title, chosenColour);
        group.blocks = addButtons (blocks);
    }
}

// Lays out the page in the given width. The initial of each group stands at the left, and its buttons wrap beside it.
void Detail::place (int width, int leastHeight)
{
    constexpr RowLayout besideInitial { .left = margin + 33, .buttonPadding = 9, .buttonGap = 8, .rowGap = 10 };
    constexpr int top = 14, groupGap = 20;
    int y = top;
    for (const auto& [initial, group] : blockGroups)
    {
        group.title->setBounds (margin, y, getTextWidth (pageFont(), initial) + 10, lineHeight());
        y = placeInRows (group.blocks, besideInitial, width, y) + groupGap;
    }
    setSize (width, std::max (leastHeight, y));
}

// The page of the block chooser with the user's watch lists.
BX3::BX3 (std::shared_ptr<block_chooser::Data> chooserData) : BX (std::move (chooserData)), watchLists (addButtons (data->getFamily (groups))) {}

// Lays out the page with the user's watch lists. Each has a button. The page is at least `leastHeight` high.
void BX3::place (int width, int leastHeight)
{
    constexpr int top = 14;
    constexpr RowLayout usualGaps;
    const int bottom = placeInRows (watchLists, usualGaps, width, top);
    setSize (width, std::max (leastHeight, bottom + margin));
}
}
