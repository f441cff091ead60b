// A popup menu that records the choice.
#pragma once

#include <functional>
#include <map>

#include <juce_gui_basics/juce_gui_basics.h>

class CBuryPopupMenu
{
public:
    explicit CBuryPopupMenu (juce::Component* owner = nullptr);                  // its name says where the menu belongs

    void addItem (int id, const juce::String& text, bool enabled = true, bool ticked = false);
    void addItem (const juce::PopupMenu::Item& item);
    void addSeparator() { menu.addSeparator(); }
    void addSubMenu (const juce::String& text, const CBuryPopupMenu& subMenu, const juce::String& shortcut = {});
    void clear();
    bool isEmpty() const { return texts.empty(); }

    int show();                                          // at the mouse; 0 nothing chosen
    void showAsync (const juce::PopupMenu::Options& options, std::function<void (int id)> onChosen);

    // Recorded in place of the chosen text: menus of watch-list groups set "分组", since names of groups are private.
    juce::String recordedText;

private:
    void record (int id) const;

    juce::PopupMenu menu;
    std::map<int, juce::String> texts;                   // what is recorded for each id
    juce::String entrance;
};
