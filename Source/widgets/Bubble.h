// The toast of the program: one rounded box that says one thing and disappears two seconds after the last message.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

enum class BubbleIcon { warning = 0, success = 1, none = 2 };

void showBubble (const juce::String& text);              // in the middle of the screen
void showBubbleOver (const juce::Component& component, const juce::String& text, BubbleIcon icon = BubbleIcon::none);
void hideBubble();
