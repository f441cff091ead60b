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

void SectorMenu::chooseLetter (const juce::String& newLetter)
{
    letter = newLetter;
    const auto first = std::ranges::find (items, letter, &Item::letter);
    setPage (first != items.end() ? static_cast<int> (first - items.begin()) / pageSize : page);
}

void SectorMenu::refresh()
{
    const auto setColours = [this] (CHvButton& button, bool highlighted, int over)
    {
        button.setColour (skin::button::fill, findColour (skin::sectorPicker::background));
        button.setColour (skin::button::fillOver, findColour (over));
        button.setColour (skin::button::text, findColour (highlighted ? skin::sectorPicker::chosen : skin::sectorPicker::text));
        button.setColour (skin::button::textOver,
                          findColour (over == skin::sectorPicker::background ? skin::sectorPicker::chosen : skin::sectorPicker::textOver));
        button.repaint();
    };

    for (size_t i = 0; i < names.size(); ++i)
    {
        const size_t index = i + static_cast<size_t> (page * pageSize);
        auto& button = *names[i];
        button.setVisible (index < items.size());
        if (index >= items.size())
            continue;
        button.setButtonText (items[index].name);
        setColours (button, letter.isNotEmpty() && items[index].letter == letter, skin::sectorPicker::chosen);
    }
    for (auto& button : letters)
    {
        button->setVisible (hasLetters());
        setColours (*button, button->getButtonText() == letter, skin::sectorPicker::chosen);
    }
    for (auto* button : { &back, &forward })
    {
        button->setVisible (hasLetters());
        setColours (*button, false, skin::sectorPicker::background);
    }
    repaint();
}

void SectorMenu::resized()
{
    for (int i = 0; i < pageSize; ++i)
        names[static_cast<size_t> (i)]->setBounds (i / numRows * (columnWidth + 1) + 1, i % numRows * rowHeight + 1, columnWidth, rowHeight);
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
void SectorMenu::showAt (juce::Point<int> bottomLeft)
{
    juce::Rectangle<int> screen (bottomLeft, bottomLeft + juce::Point (getWidth(), getHeight()));
    if (const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (bottomLeft))
        screen = display->userArea;

    const bool fitsAbove = bottomLeft.y - getHeight() >= screen.getY();
    setBounds (getLocalBounds().withPosition (bottomLeft.x, fitsAbove ? bottomLeft.y - getHeight() : bottomLeft.y + tabHeight)
                   .constrainedWithin (screen));
    addToDesktop (juce::ComponentPeer::windowIsTemporary);
    setVisible (true);
    toFront (true);
    enterModalState (true);                              // a click anywhere else closes it
    startTimer (200);                                    // looks whether another program has come to the front
}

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

// One turn by the finger is several steps, and yet one page.
void SectorMenu::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (wheel.deltaY == 0 || event.eventTime < nextTurn)
        return;
    nextTurn = event.eventTime + juce::RelativeTime::milliseconds (150);
    setPage (page + (wheel.deltaY < 0 ? 1 : -1));
}

void showSectorMenu (const std::vector<v1::stBlock>& blocks, juce::Point<int> bottomLeft, std::function<void (const juce::String& code)> onChosen)
{
    // One for the program, deleted with the toolkit's windows at its end.
    struct Holder : juce::DeletedAtShutdown { SectorMenu menu; };
    static juce::WeakReference<juce::Component> last;
    if (last == nullptr)
        last = &(new Holder())->menu;

    auto& menu = static_cast<SectorMenu&> (*last);
    menu.close();
    menu.setItems (blocks);
    menu.onChosen = std::move (onChosen);
    menu.showAt (bottomLeft);
}
