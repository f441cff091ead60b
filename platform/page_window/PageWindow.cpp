#include "platform/page_window/PageWindow.h"

#include <X11/Xlib.h>
#include <X11/extensions/shape.h>

// Cuts holes into the place of a web page, so that what the program draws there can be seen. They are cut into the program's own window around the
// page, which belongs to another process.
void platform::cutOutOfPage (unsigned long pageWindow, const std::vector<WindowPart>& parts)
{
    static Display* display = XOpenDisplay (nullptr);
    Window root = 0, around = 0, *children = nullptr;
    unsigned count = 0;
    if (display == nullptr || pageWindow == 0 || XQueryTree (display, pageWindow, &root, &around, &children, &count) == 0)
        return;
    if (children != nullptr)
        XFree (children);
    if (around == root)
        return;                                          // the page isn't in its place yet

    std::vector<XRectangle> holes;
    for (const auto& part : parts)
        holes.push_back ({ static_cast<short> (part.x), static_cast<short> (part.y),
                           static_cast<unsigned short> (part.width), static_cast<unsigned short> (part.height) });
    if (holes.empty())
    {
        XShapeCombineMask (display, around, ShapeBounding, 0, 0, 0, ShapeSet);
    }
    else
    {
        XRectangle all { 0, 0, 32767, 32767 };           // more than any screen holds: this shape stays when the size changes
        XShapeCombineRectangles (display, around, ShapeBounding, 0, 0, &all, 1, ShapeSet, Unsorted);
        XShapeCombineRectangles (display, around, ShapeBounding, 0, 0, holes.data(), static_cast<int> (holes.size()), ShapeSubtract, Unsorted);
    }
    XFlush (display);
}
