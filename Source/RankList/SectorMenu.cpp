#include "RankList/SectorMenu.h"

#include "QZ_Common/PinYinTable.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int numRows = 23, maxColumns = 3, pageSize = numRows * maxColumns;
constexpr int columnWidth = 120, rowHeight = 23, letterBarWidth = 60, letterWidth = 24, letterHeight = 19, arrowSize = 25;
constexpr int tabHeight = 24;                            // of the bars that open the menu
}

SectorMenu::SectorMenu()
{
    for (int i = 0; i < pageSize; ++i)
    {
        auto& button = *names.emplace_back (std::make_unique<CHvButton>());
        addButton (button, 18.0f, [this, i] { close (items[static_cast<size_t> (page * pageSize + i)].code); });
    }
    for (char c = 'A'; c <= 'Z'; ++c)
    {
        const auto name = juce::String::charToString (static_cast<juce::juce_wchar> (c));
        auto& button = *letters.emplace_back (std::make_unique<CHvButton> (name));
        addButton (button, 16.0f, [this, name] { chooseLetter (name); });
    }
    addButton (back, 16.0f, [this] { setPage (page - 1); });
    addButton (forward, 16.0f, [this] { setPage (page + 1); });

    setOpaque (true);
    setWantsKeyboardFocus (true);
}

void SectorMenu::addButton (CHvButton& button, float fontHeight, std::function<void()> onClick)
{
    button.setFont (makeYaHeiFont (fontHeight));
    button.setWantsKeyboardFocus (false);
    button.setMouseClickGrabsKeyboardFocus (false);
    button.onClick = std::move (onClick);
    addChildComponent (button);
}

// Lists the names of sectors by the first letter of their pinyin, in as many columns as they need.
void SectorMenu::setItems (const std::vector<v1::stBlock>& sectors)
{
    items.clear();
    for (const auto& sector : sectors)
        if (! sector.name.empty())
        {
            const juce::String name (sector.name);
            const auto initials = PinYinTable::getInstance()->getInitials (name).retainCharacters ("ABCDEFGHIJKLMNOPQRSTUVWXYZ");
            items.push_back ({ name, juce::String (sector.code), initials.substring (0, 1) });
        }
    std::ranges::stable_sort (items, {}, &Item::letter);

    page = 0;
    letter = {};
    constexpr int lineWidth = 1;                         // lines stand around the menu and between its columns
    const int widthOfColumns = getNumColumns() * (columnWidth + lineWidth) + lineWidth;
    setSize (widthOfColumns + (hasLetters() ? letterBarWidth : 0), numRows * rowHeight + 2 * lineWidth);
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

// Shows the sectors of the present page. If they need several pages, there are also letters and arrows to turn the pages.
void SectorMenu::refresh()
{
    const auto firstItem = static_cast<size_t> (page * pageSize);
    for (size_t i = 0; i < names.size(); ++i)
    {
        const bool isUsed = firstItem + i < items.size();
        names[i]->setVisible (isUsed);
        if (! isUsed)
            continue;
        const auto& item = items[firstItem + i];
        const bool hasChosenLetter = letter.isNotEmpty() && item.letter == letter;
        names[i]->setButtonText (item.name);
        setColours (*names[i], hasChosenLetter);
    }
    for (auto& button : letters)
    {
        button->setVisible (hasLetters());
        setColours (*button, button->getButtonText() == letter);
    }
    for (auto* arrow : { &back, &forward })
    {
        arrow->setVisible (hasLetters());
        setColours (*arrow, false);
        arrow->setColour (skin::button::fillHover, findColour (skin::sectorPicker::background));
        arrow->setColour (skin::button::textHover, findColour (skin::sectorPicker::chosen));
    }
    repaint();
}

void SectorMenu::setColours (CHvButton& button, bool isChosen)
{
    namespace colours = skin::sectorPicker;
    button.setColour (skin::button::fill, findColour (colours::background));
    button.setColour (skin::button::text, findColour (isChosen ? colours::chosen : colours::text));
    button.setColour (skin::button::fillHover, findColour (colours::chosen));
    button.setColour (skin::button::textHover, findColour (colours::textHover));
    button.repaint();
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
    back.setBounds (getWidth() - 54, getHeight() - 30, arrowSize, arrowSize);
    forward.setBounds (getWidth() - 28, getHeight() - 30, arrowSize, arrowSize);
}

void SectorMenu::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::sectorPicker::background));
    g.setColour (findColour (skin::sectorPicker::border));
    g.drawRect (getLocalBounds());
    const int numColumns = getNumColumns() + (hasLetters() ? 1 : 0);     // the letters stand in a column of their own
    for (int column = 1; column < numColumns; ++column)
        g.fillRect (column * (columnWidth + 1), 0, 1, getHeight());
}

void SectorMenu::lookAndFeelChanged() { refresh(); }

// Opens the menu above the tab that was clicked, or below it where there is no room above. tabCorner is the top left corner of the tab.
void SectorMenu::showAt (juce::Point<int> tabCorner)
{
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (tabCorner);
    const auto screen = display != nullptr ? display->userArea : getLocalBounds().withPosition (tabCorner);
    const int yAboveTab = tabCorner.y - getHeight(), yBelowTab = tabCorner.y + tabHeight;
    const int y = yAboveTab >= screen.getY() ? yAboveTab : yBelowTab;
    setBounds (getLocalBounds().withPosition (tabCorner.x, y).constrainedWithin (screen));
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
    const auto tellChoice = std::exchange (onChosen, nullptr);
    if (tellChoice)
        tellChoice (code);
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
    if (wheel.deltaY == 0 || event.eventTime < wheelIgnoredUntil)
        return;
    wheelIgnoredUntil = event.eventTime + juce::RelativeTime::milliseconds (150);
    setPage (page + (wheel.deltaY < 0 ? 1 : -1));
}

void showSectorMenu (const std::vector<v1::stBlock>& sectors, juce::Point<int> tabCorner, std::function<void (const juce::String& code)> onChosen)
{
    // The program has one such menu. It's made at the first call, and deleted with the toolkit's windows when the program ends.
    struct Holder : juce::DeletedAtShutdown { SectorMenu menu; };
    static juce::WeakReference<juce::Component> onlyMenu;
    if (onlyMenu == nullptr)
        onlyMenu = &(new Holder())->menu;

    auto& menu = static_cast<SectorMenu&> (*onlyMenu);
    menu.close();
    menu.setItems (sectors);
    menu.onChosen = std::move (onChosen);
    menu.showAt (tabCorner);
}
