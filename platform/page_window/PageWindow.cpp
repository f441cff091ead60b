#include "platform/page_window/PageWindow.h"

#include <X11/Xlib.h>
#include <X11/extensions/shape.h>

void platform::cutOutOfPage (unsigned long pageWindow, const std::vector<WindowPart>& parts)
{
    static Display* display = XOpenDisplay (nullptr);
    Window root = 0, place = 0, *children = nullptr;
    unsigned count = 0;
    if (display == nullptr || pageWindow == 0 || XQueryTree (display, pageWindow, &root, &place, &children, &count) == 0)
        return;
    if (children != nullptr)
        XFree (children);
    if (place == root)
        return;

    // The shape outlasts changes of size, so it begins with more than any screen holds.
    std::vector<XRectangle> holes;
    for (const auto& part : parts)
        holes.push_back ({ static_cast<short> (part.x), static_cast<short> (part.y),
                           static_cast<unsigned short> (part.width), static_cast<unsigned short> (part.height) });
    if (holes.empty())
    {
        XShapeCombineMask (display, place, ShapeBounding, 0, 0, 0, ShapeSet);
    }
    else
    {
        XRectangle all { 0, 0, 32767, 32767 };
        XShapeCombineRectangles (display, place, ShapeBounding, 0, 0, &all, 1, ShapeSet, Unsorted);
        XShapeCombineRectangles (display, place, ShapeBounding, 0, 0, holes.data(), static_cast<int> (holes.size()), ShapeSubtract, Unsorted);
    }
    XFlush (display);
}
