// An entry of the system menu or of the navigation, with what lies below it.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

struct stMenuItem                                        // texts and numbers as in the menu files
{
    juce::String funcid { "0" }, menu_name {}, menu_shortcut {}, pic_name {}, page_name {}, page_block {}, page_stock {}, extend {};
    int  id = -1, important = 0, eventLevel = 0;         // id: by position in the menu, -1 an empty entry
    bool visible = true, gifted = false;
    std::vector<stMenuItem> children {};

    bool needsRight() const { return funcid != "0"; }    // else the entry is for everybody
};

using MenuItems = std::vector<stMenuItem>;

MenuItems readMenuItems (const juce::var& array);        // the entries of a menu file

// Numbers by position: the second child of the third top entry has 203.
void assignMenuIds (MenuItems& items, int factor = 1, int parentId = 0);

// The entry, then what is above it; empty when the id is not there.
MenuItems findMenuPath (const MenuItems& items, int id);
