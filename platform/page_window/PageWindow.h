// Windows of the browser hosts inside those of the program.
#pragma once

#include <vector>

namespace platform
{
struct WindowPart { int x = 0, y = 0, width = 0, height = 0; };

// Leaves these parts of the place that holds the page's window to whatever the program draws there.
void cutOutOfPage (unsigned long pageWindow, const std::vector<WindowPart>& parts);
}
