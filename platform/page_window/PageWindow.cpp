#include "platform/page_window/PageWindow.h"

#include <X11/Xlib.h>
#include <X11/extensions/shape.h>

// The program's own window that a web page has been put into; 0: the page isn't in any window yet.
static Window findWindowAround (Display* display, Window page)
{
    Window root = 0, parent = 0, *children = nullptr;
    unsigned childCount = 0;
    if (XQueryTree (display, page, &root, &parent, &children, &childCount) == 0)
        return 0;
    if (children != nullptr)
        XFree (children);
    return parent == root ? 0 : parent;
}

// Lets all of a window be seen again, also what it gains when it grows.
static void closeHoles (Display* display, Window window)
{
    constexpr unsigned short largerThanAnyScreen = 32767;
    XRectangle everything { 0, 0, largerThanAnyScreen, largerThanAnyScreen };
    XShapeCombineRectangles (display, window, ShapeBounding, 0, 0, &everything, 1, ShapeSet, Unsorted);
}

// A web page covers what the program draws at the same place, such as an open menu. So this cuts holes into the page,
// through which these parts of the program can be seen. Former holes are closed.
void platform::cutOutOfPage (unsigned long pageWindow, const std::vector<WindowPart>& parts)
{
    static Display* display = XOpenDisplay (nullptr);
    if (display == nullptr || pageWindow == 0)
        return;

    // The page's window lies inside a window of this program. A hole in the outer window is also a hole in the page.
    const auto outerWindow = findWindowAround (display, pageWindow);
    const bool isPageInWindow = outerWindow != 0;
    if (! isPageInWindow)
        return;

    std::vector<XRectangle> holes;
    for (const auto& part : parts)
        holes.push_back ({ static_cast<short> (part.x), static_cast<short> (part.y),
                           static_cast<unsigned short> (part.width), static_cast<unsigned short> (part.height) });
    closeHoles (display, outerWindow);
    const int holeCount = static_cast<int> (holes.size());
    constexpr int noShift = 0;
    XShapeCombineRectangles (display, outerWindow, ShapeBounding, noShift, noShift, holes.data(), holeCount, ShapeSubtract, Unsorted);
    XFlush (display);
}
