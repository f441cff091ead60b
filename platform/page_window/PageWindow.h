// Windows of the browser hosts inside those of the program.
#pragma once

#include <vector>

namespace platform
{
struct WindowPart { int x = 0, y = 0, width = 0, height = 0; };

// Cuts these parts out of the page, so that what the program draws there can be seen.
void cutOutOfPage (unsigned long pageWindow, const std::vector<WindowPart>& parts);
}
