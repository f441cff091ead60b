// Every colour of the program by its id, with the value that each skin gives it. An id without one would be drawn black.
#pragma once

#include <cstdint>
#include <span>

#include "widgets/SkinColourIds.h"

struct SkinColour { int id; uint32_t dark, light; };     // ARGB

std::span<const SkinColour> getSkinColours();
