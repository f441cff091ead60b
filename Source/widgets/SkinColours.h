// Every colour of the program by its id, with the value that each skin gives it. An id that is missing here would be drawn
// black; a test compares the ids that the sources use with this table.
#pragma once

#include <cstdint>
#include <span>

#include <juce_gui_basics/juce_gui_basics.h>

struct SkinColour { uint32_t id, dark, light; };         // ARGB

std::span<const SkinColour> getSkinColours();
