#include "RankList/SectorMenu.h"

#include "QZ_Common/PinYinTable.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int numRows = 23, maxColumns = 3, pageSize = numRows * maxColumns;
constexpr int columnWidth = 120, rowHeight = 23, letterBarWidth = 60, letterWidth = 24, letterHeight = 19, arrowSize = 25;
constexpr int lineWidth = 1;                             // lines stand around the menu and between its columns
constexpr int tabHeight = 24;                            // of the bars that open the menu
}

SectorMenu::SectorMenu()
{
    for (int i = 0; i < pageSize; ++i)
    {
        auto& button = *nameButtons.emplace_back (std::make_unique<CHvButton>());
        addButton (button, 18.0f, [this, i] { closeWithChoice (items[static_cast<size_t> (page * pageSize + i)].code); });
    }
    for (char c = 'A'; c <= 'Z'; ++c)
    {
        const auto name = juce::String::charToString (static_cast<juce::juce_wchar> (c));
        auto& button = *letterButtons.emplace_back (std::make_unique<CHvButton> (name));
        addButton (button, 16.0f, [this, name] { chooseLetter (name); });
    }
    addButton (backButton, 16.0f, [this] { setPage (page - 1); });
    addButton (forwardButton, 16.0f, [this] { setPage (page + 1); });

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
    chosenLetter = {};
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
void SectorMenu::chooseLetter (const juce::String& letter)
{
    chosenLetter = letter;
    const auto firstSector = std::ranges::find (items, letter, &Item::letter);
    if (firstSector != items.end())
        page = static_cast<int> (firstSector - items.begin()) / pageSize;
    refresh();
}

// Shows the sectors of the present page. If they need several pages, there are also letters and arrows to turn the pages.
void SectorMenu::refresh()
{
    const auto firstItem = static_cast<size_t> (page * pageSize);
    for (size_t i = 0; i < nameButtons.size(); ++i)
    {
        auto& button = *nameButtons[i];
        const bool isUsed = firstItem + i < items.size();
        button.setVisible (isUsed);
        if (! isUsed)
            continue;
        const auto& sector = items[firstItem + i];
        const bool hasChosenLetter = chosenLetter.isNotEmpty() && sector.letter == chosenLetter;
        button.setButtonText (sector.name);
        setColours (button, hasChosenLetter);
    }

    for (auto& button : letterButtons)
    {
        button->setVisible (hasLetters());
        setColours (*button, button->getButtonText() == chosenLetter);
    }

    for (auto* arrow : { &backButton, &forwardButton })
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
        nameButtons[static_cast<size_t> (i)]->setBounds (column * (columnWidth + lineWidth) + lineWidth, row * rowHeight + lineWidth,
                                                         columnWidth, rowHeight);
    }

    constexpr int lettersFromRight = 35, backFromRight = 54, forwardFromRight = 28, arrowsFromBottom = 30;
    for (int i = 0; i < static_cast<int> (letterButtons.size()); ++i)
        letterButtons[static_cast<size_t> (i)]->setBounds (getWidth() - lettersFromRight, i * letterHeight + lineWidth, letterWidth, letterHeight);
    backButton.setBounds (getWidth() - backFromRight, getHeight() - arrowsFromBottom, arrowSize, arrowSize);
    forwardButton.setBounds (getWidth() - forwardFromRight, getHeight() - arrowsFromBottom, arrowSize, arrowSize);
}

void SectorMenu::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::sectorPicker::background));
    g.setColour (findColour (skin::sectorPicker::border));
    g.drawRect (getLocalBounds());
    const int numColumns = getNumColumns() + (hasLetters() ? 1 : 0);     // the letters stand in a column of their own
    for (int column = 1; column < numColumns; ++column)
        g.fillRect (column * (columnWidth + lineWidth), 0, lineWidth, getHeight());
}

void SectorMenu::lookAndFeelChanged() { refresh(); }

// Opens the menu at the tab that was clicked. `tabCorner` is the top left corner of the tab on the screen.
void SectorMenu::showAt (juce::Point<int> tabCorner)
{
    setBounds (findPlaceAt (tabCorner));
    addToDesktop (juce::ComponentPeer::windowIsTemporary);
    setVisible (true);
    toFront (true);

    // In the modal state, a click anywhere else in the program closes the menu.
    enterModalState (true);

    // The menu also closes when another program comes to the front. The timer looks for that every 200 milliseconds.
    startTimer (200);
}

// The menu stands above the tab, or below the tab if there is no room above.
juce::Rectangle<int> SectorMenu::findPlaceAt (juce::Point<int> tabCorner) const
{
    const auto menu = getLocalBounds().withPosition (tabCorner);
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint (tabCorner);
    const bool isScreenUnknown = display == nullptr;
    if (isScreenUnknown)
        return menu;

    const auto screen = display->userArea;
    const int yAboveTab = tabCorner.y - getHeight(), yBelowTab = tabCorner.y + tabHeight;
    const bool hasRoomAbove = yAboveTab >= screen.getY();
    return menu.withY (hasRoomAbove ? yAboveTab : yBelowTab).constrainedWithin (screen);
}

// Closes the menu and tells who opened it which sector the user has chosen. An empty code: he has chosen none.
void SectorMenu::closeWithChoice (const juce::String& sectorCode)
{
    if (! isVisible())
        return;
    stopTimer();
    exitModalState (0);
    setVisible (false);
    removeFromDesktop();
    const auto tellOpener = onChosen;
    onChosen = nullptr;
    runCallback (tellOpener, sectorCode);
}

// The menu stays above all windows, so it has to go when the user turns to another program.
void SectorMenu::timerCallback()
{
    if (! juce::Process::isForegroundProcess())
        close();
}

// Escape closes the menu, the page keys turn its pages, and a letter highlights the sectors whose names begin with it. No key goes further.
bool SectorMenu::keyPressed (const juce::KeyPress& key)
{
    const auto character = juce::CharacterFunctions::toUpperCase (key.getTextCharacter());
    if (key == juce::KeyPress::escapeKey)
        close();
    else if (key == juce::KeyPress::pageUpKey)
        setPage (page - 1);
    else if (key == juce::KeyPress::pageDownKey)
        setPage (page + 1);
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
    // The program has one such menu. The toolkit deletes the menu when the program ends.
    struct OnlyMenu final : SectorMenu, juce::DeletedAtShutdown {};
    static juce::Component::SafePointer<SectorMenu> menu;
    if (menu == nullptr)
        menu = new OnlyMenu();

    menu->close();
    menu->setItems (sectors);
    menu->onChosen = std::move (onChosen);
    menu->showAt (tabCorner);
}
