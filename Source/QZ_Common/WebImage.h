// Pictures that lie on a server: portraits, advertisements.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

// Answers once, later, on the message thread; without a picture when there is none to be had.
void loadWebImage (const juce::String& address, std::function<void (const juce::Image&)> onLoaded);
