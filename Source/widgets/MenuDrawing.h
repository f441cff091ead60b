// Entries of popup menus, drawn alike by every look-and-feel of the program.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct MenuItemDrawing
{
    juce::Rectangle<int> area;
    bool separator, active, highlighted, ticked, hasSubMenu;
    const juce::String &text, &shortcut;
    const juce::Drawable* icon;
    const juce::Colour* textColour;                      // null: the skin's
};

void drawMenuBackground (juce::Graphics& g, const juce::LookAndFeel& colours, int width, int height);
void drawMenuItem (juce::Graphics& g, juce::LookAndFeel& colours, const MenuItemDrawing& item, const juce::Font& font);

// At least 120 wide, and never too narrow for its text.
void measureMenuItem (const juce::String& text, bool separator, const juce::Font& font, int standardHeight, int& width, int& height);
