#include "RankList/SectorMenu.h"

#include "QZ_Common/PinYinTable.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int numRows = 23, maxColumns = 3, pageSize = numRows * maxColumns;
constexpr int columnWidth = 120, rowHeight = 23, letterBarWidth = 60, letterWidth = 24, letterHeight = 19, pagerSize = 25;
constexpr int tabHeight = 24;                            // of the bars that open the menu
}

SectorMenu::SectorMenu()
{
    const auto add = [this] (CHvButton& button, float fontHeight, std::function<void()> onClick)
    {
        button.setFont (makeYaHeiFont (fontHeight));
        button.setWantsKeyboardFocus (false);
        button.setMouseClickGrabsKeyboardFocus (false);
        button.onClick = std::move (onClick);
        addChildComponent (button);
    };

    for (int i = 0; i < pageSize; ++i)
        add (*names.emplace_back (std::make_unique<CHvButton>()), 18.0f, [this, i]
        {
            close (items[static_cast<size_t> (i + page * pageSize)].code);
        });
    for (char c = 'A'; c <= 'Z'; ++c)
    {
        const auto name = juce::String::charToString (static_cast<juce::juce_wchar> (c));
        add (*letters.emplace_back (std::make_unique<CHvButton> (name)), 16.0f, [this, name] { chooseLetter (name); });
    }
    add (back, 16.0f, [this] { setPage (page - 1); });
    add (forward, 16.0f, [this] { setPage (page + 1); });

    setOpaque (true);
    setWantsKeyboardFocus (true);
}

void SectorMenu::setItems (const std::vector<v1::stBlock>& blocks)
{
    items.clear();
    for (const auto& block : blocks)
        if (! block.name.empty())
        {
            const auto name = juce::String (block.name);
            const auto initials = PinYinTable::getInstance()->getInitials (name).retainCharacters ("ABCDEFGHIJKLMNOPQRSTUVWXYZ");
            items.push_back ({ name, juce::String (block.code), initials.substring (0, 1) });
        }
    std::ranges::stable_sort (items, {}, &Item::letter);

    page = 0;
    letter = {};
    const int columns = getNumColumns();
    setSize (columnWidth * columns + columns + 1 + (hasLetters() ? letterBarWidth : 0), numRows * rowHeight + 2);
    refresh();
}

int SectorMenu::getNumColumns() const { return juce::jlimit (1, maxColumns, (static_cast<int> (items.size()) + numRows - 1) / numRows); }
int SectorMenu::getNumPages() const { return (static_cast<int> (items.size()) + pageSize - 1) / pageSize; }

void SectorMenu::setPage (int number)
{
    page = juce::jlimit (0, juce::jmax (0, getNumPages() - 1), number);
    refresh();
}

// Highlights the sectors whose names begin with a letter, and turns to the page where they begin.
void SectorMenu::chooseLetter (const juce::String& newLetter)
{
    letter = newLetter;
    const auto first = std::ranges::find (items, letter, &Item::letter);
    setPage (first != items.end() ? static_cast<int> (first - items.begin()) / pageSize : page);
}

void SectorMenu::refresh()
{
    namespace colours = skin::sectorPicker;
    const auto setColours = [this] (CHvButton& button, int textColour, int fillUnderMouse, int textUnderMouse)
    {
        button.setColour (skin::button::fill, findColour (colours::background));
        button.setColour (skin::button::text, findColour (textColour));
        button.setColour (skin::button::fillOver, findColour (fillUnderMouse));
        button.setColour (skin::button::textOver, findColour (textUnderMouse));
        button.repaint();
    };

    for (size_t i = 0; i < names.size(); ++i)
    {
        const size_t index = i + static_cast<size_t> (page * pageSize);
        auto& button = *names[i];
        button.setVisible (index < items.size());
        if (index >= items.size())
            continue;
        const bool hasChosenLetter = letter.isNotEmpty() && items[index].letter == letter;
        button.setButtonText (items[index].name);
        setColours (button, hasChosenLetter ? colours::chosen : colours::text, colours::chosen, colours::textOver);
    }
    for (auto& button : letters)
    {
        const bool isChosenLetter = button->getButtonText() == letter;
        button->setVisible (hasLetters());
        setColours (*button, isChosenLetter ? colours::chosen : colours::text, colours::chosen, colours::textOver);
    }
    for (auto* button : { &back, &forward })
    {
        button->setVisible (hasLetters());
        setColours (*button, colours::text, colours::background, colours::chosen);
    }
    repaint();
}

void SectorMenu::resized()
{
    for (int i = 0; i < pageSize; ++i)
    {
        const int column = i / numRows, row = i % numRows;
        names[static_cast<size_t> (i)]->setBounds (column * (columnWidth + 1) + 1, row * rowHeight + 1, columnWidth, rowHeight);
    }
    for (int i = 0; i < static_cast<int> (letters.size()); ++i)
        letters[static_cast<size_t> (i)]->setBounds (getWidth() - 35, i * letterHeight + 1, letterWidth, letterHeight);
    back.setBounds (getWidth() - 54, getHeight() - 30, pagerSize, pagerSize);
    forward.setBounds (getWidth() - 28, getHeight() - 30, pagerSize, pagerSize);
}

void SectorMenu::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::sectorPicker::background));
    g.setColour (findColour (skin::sectorPicker::border));
    g.drawRect (getLocalBounds());
    for (int column = 1; column < getNumColumns() + (hasLetters() ? 1 : 0); ++column)
        g.fillRect (column * (columnWidth + 1), 0, 1, getHeight());
}

void SectorMenu::lookAndFeelChanged() { refresh(); }

//======================================================================================================================
// Opens the menu above the tab that was clicked, or below it where there is no room.
void SectorMenu::showAt (juce::Point<int> bottomLeft)
{
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (bottomLeft);
    const auto screen = display != nullptr ? display->userArea : getLocalBounds().withPosition (bottomLeft);
    const bool fitsAbove = bottomLeft.y - getHeight() >= screen.getY();
    setBounds (getLocalBounds().withPosition (bottomLeft.x, fitsAbove ? bottomLeft.y - getHeight() : bottomLeft.y + tabHeight)
                   .constrainedWithin (screen));
    addToDesktop (juce::ComponentPeer::windowIsTemporary);
    setVisible (true);
    toFront (true);
    enterModalState (true);                              // a click anywhere else closes it
    startTimer (200);                                    // looks whether another program has come to the front
}

// Closes the menu and tells who opened it which sector was chosen: an empty code for none.
void SectorMenu::close (const juce::String& code)
{
    if (! isVisible())
        return;
    stopTimer();
    exitModalState (0);
    setVisible (false);
    removeFromDesktop();
    if (const auto answer = std::exchange (onChosen, nullptr))
        answer (code);
}

// The menu stays above all windows, so it has to go when the user turns to another program.
void SectorMenu::timerCallback()
{
    if (! juce::Process::isForegroundProcess())
        close();
}

bool SectorMenu::keyPressed (const juce::KeyPress& key)
{
    const auto character = juce::CharacterFunctions::toUpperCase (key.getTextCharacter());
    if (key == juce::KeyPress::escapeKey)
        close();
    else if (key == juce::KeyPress::pageUpKey || key == juce::KeyPress::pageDownKey)
        setPage (page + (key == juce::KeyPress::pageDownKey ? 1 : -1));
    else if (character >= 'A' && character <= 'Z')
        chooseLetter (juce::String::charToString (character));
    return true;
}

// Turns a page. The wheel sends several events for one movement of the finger: those that follow at once don't count.
void SectorMenu::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (wheel.deltaY == 0 || event.eventTime < nextTurnAllowed)
        return;
    nextTurnAllowed = event.eventTime + juce::RelativeTime::milliseconds (150);
    setPage (page + (wheel.deltaY < 0 ? 1 : -1));
}

void showSectorMenu (const std::vector<v1::stBlock>& blocks, juce::Point<int> bottomLeft, std::function<void (const juce::String& code)> onChosen)
{
    // The program has one such menu. It's made at the first call, and deleted with the toolkit's windows when the program ends.
    struct Holder : juce::DeletedAtShutdown { SectorMenu menu; };
    static juce::WeakReference<juce::Component> onlyMenu;
    if (onlyMenu == nullptr)
        onlyMenu = &(new Holder())->menu;

    auto& menu = static_cast<SectorMenu&> (*onlyMenu);
    menu.close();
    menu.setItems (blocks);
    menu.onChosen = std::move (onChosen);
    menu.showAt (bottomLeft);
}
