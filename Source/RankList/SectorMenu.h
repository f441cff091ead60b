// The picker of a sector among a few hundred: names in columns, letters that jump to the page where they begin.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <dvex/records.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/Buttons.h"

// Opens the picker above the tab whose top left corner on the screen is given, or below the tab when there is no room.
// Empty code: closed without a choice.
void showSectorMenu (const std::vector<v1::stBlock>& sectors, juce::Point<int> tabCorner, std::function<void (const juce::String& code)> onChosen);

class SectorMenu : public juce::Component, private juce::Timer
{
public:
    SectorMenu();

    void setItems (const std::vector<v1::stBlock>& sectors);
    void showAt (juce::Point<int> tabCorner);
    void close() { closeWithChoice ({}); }
    void closeWithChoice (const juce::String& sectorCode);

    int  getPage() const { return page; }
    int  getNumPages() const;
    void setPage (int number);
    void chooseLetter (const juce::String& letter);

    std::function<void (const juce::String& code)> onChosen;

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override;
    bool keyPressed (const juce::KeyPress&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;
    void inputAttemptWhenModal() override { close(); }

private:
    struct Item { juce::String name, code, letter; };

    void addButton (CHvButton& button, float fontHeight, std::function<void()> onClick);
    void setColours (CHvButton& button, bool isChosen);
    int  getNumColumns() const;                          // on show
    bool hasLetters() const { return getNumPages() > 1; }
    juce::Rectangle<int> findPlaceAt (juce::Point<int> tabCorner) const;
    void refresh();
    void timerCallback() override;

    std::vector<Item> items;                             // by letter
    std::vector<std::unique_ptr<CHvButton>> nameButtons, letterButtons;
    CHvButton backButton { "<" }, forwardButton { ">" };
    int page = 0;
    juce::Time wheelIgnoredUntil;
    juce::String chosenLetter;                           // highlights the names that begin with it
};
