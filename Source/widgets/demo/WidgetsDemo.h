// A window that shows every widget of the program, with a switch between the two skins.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

using DemoPages = std::vector<std::pair<juce::String, std::unique_ptr<juce::Component>>>;     // caption and page

std::unique_ptr<juce::DocumentWindow> makeWidgetsDemo();

DemoPages makeSimplePages();                             // buttons, dialogs, tips, placeholders, colours
DemoPages makeTablePages();                              // tables, tab bars, calendar, editors
