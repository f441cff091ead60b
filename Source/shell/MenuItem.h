// An entry of the system menu or of the navigation, with what lies below it.
#pragma once

#include <vector>

#include <juce_core/juce_core.h>

#include "constants/ConstantText.h"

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

void assignMenuIds (MenuItems& items, int parentId = 0, int distance = 1);       // distance: between the ids of two neighbours

MenuItems findMenuPath (const MenuItems& items, int id); // the entry, then what is above it; empty when the id is not there

template <size_t size> bool isOneOf (const juce::String& name, const ConstantText (&names)[size])
{
    return std::any_of (std::begin (names), std::end (names), [&] (ConstantText known) { return known == name; });
}
