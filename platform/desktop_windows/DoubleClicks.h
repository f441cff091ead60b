// Which clicks count: not the rest of a double click whose first half has done all, or has brought something else under the mouse.
#pragma once

#include "platform/desktop_windows/WindowManager.h"
#include "platform/host_channel/HostChannel.h"

namespace platform
{

class DoubleClicks
{
public:
    // A slow hand has chosen a longer time in the desktop's settings. The toolkit has one of its own.
    static void followDesktop()
    {
        const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
        const int milliseconds = settings != nullptr ? settings->getSetting ("Net/DoubleClickTime").integerValue : 0;
        if (milliseconds > 0)
            juce::MouseEvent::setDoubleClickTimeout (milliseconds);
    }

    void ignoreRest() { ignoresRest = first.button <= Button3; }                 // of the double click that the last click may begin

    // The toolkit gets the second click of a double click only when the first one has brought something else in the page's place.
    void pageClicked (Time time)
    {
        Window root, child;
        int x, y;
        unsigned buttons;
        first = {};
        first.button = Button1;
        first.time = time;
        XQueryPointer (getDisplay(), DefaultRootWindow (getDisplay()), &root, &child, &first.x_root, &first.y_root, &x, &y, &buttons);
        ignoresRest = true;
    }

    bool isIgnored (const XEvent& event)                 // only presses are ignored: the toolkit takes a release without a press for a move
    {
        if (event.type != ButtonPress)
            return false;
        const auto& next = event.xbutton;
        const bool hasOtherTarget = next.window != first.window && next.button <= Button3;       // a window has opened there, or closed
        const bool isSamePlace = isNear (next.x_root, first.x_root) && isNear (next.y_root, first.y_root);
        const bool isSoon = static_cast<uint32_t> (next.time - first.time) < static_cast<uint32_t> (juce::MouseEvent::getDoubleClickTimeout());
        ignoresRest = (ignoresRest || hasOtherTarget) && next.button == first.button && isSamePlace && isSoon;
        if (! ignoresRest)
        {
            first = next;
            tellPages();
        }
        return ignoresRest;
    }

private:
    // The click may close a menu or dialog above a web page, which would get the rest of the double click. A message could come later than that.
    void tellPages() const
    {
        const long press[] { static_cast<long> (first.time), first.x_root, first.y_root };
        XChangeProperty (getDisplay(), DefaultRootWindow (getDisplay()), XInternAtom (getDisplay(), pressProperty, False), XA_CARDINAL, 32,
                         PropModeReplace, reinterpret_cast<const unsigned char*> (press), 3);
    }

    static bool isNear (int one, int other) { return std::abs (one - other) < 8; }           // as the toolkit counts

    XButtonEvent first {};
    bool ignoresRest = false;
};

}
