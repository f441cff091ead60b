// A popup menu that records the choice.
#pragma once

#include <map>

#include "QZ_Common/MessageThread.h"

class CBuryPopupMenu
{
public:
    explicit CBuryPopupMenu (juce::Component* owner = nullptr);                  // the owner's name says where the menu belongs

    void addItem (int id, const juce::String& text, bool enabled = true, bool ticked = false);
    void addItemWithKey (int id, const juce::String& text, const juce::String& key, bool ticked = false);        // key: only shown, at the right
    void addSeparator() { menu.addSeparator(); }
    void addSubMenu (const juce::String& text, const CBuryPopupMenu& subMenu, const juce::String& shortcut = {});
    void clear();
    bool isEmpty() const { return itemTexts.empty(); }

    int show();                                          // at the mouse; 0 nothing chosen

    // onChosen (owner, id) comes if the owner still lives then; 0: nothing chosen. Not at once: the toolkit is still going through its
    // open windows, which a dialog changes.
    template <typename Owner, typename Function> void showAsync (const juce::PopupMenu::Options& options, Owner& owner, Function onChosen)
    {
        showAndRecord (options, toMessageThread (owner, std::move (onChosen)));
    }

    // The usage records have this text instead of the chosen item's own text, if that is private like the name of a watch-list group.
    juce::String textForUsageRecords;

private:
    void showAndRecord (const juce::PopupMenu::Options& options, std::function<void (int id)> onClosed);
    void addToUsageRecords (int chosenId) const;
    juce::String replaceIfPrivate (const juce::String& text) const { return textForUsageRecords.isNotEmpty() ? textForUsageRecords : text; }

    juce::PopupMenu menu;
    std::map<int, juce::String> itemTexts;           // by the ids of the items, for the usage records
    juce::String ownerName;
};

using PopupMenu = CBuryPopupMenu;
