// Which clicks count: not the rest of a double click whose first half has done all, or has brought something else under the mouse.
#pragma once

#include "platform/desktop_windows/WindowManager.h"
#include "platform/helper_process/HelperChannel.h"

namespace platform
{

class DoubleClicks
{
public:
    // Takes over the time for a double click that the user has set for his desktop: slow hands need a longer one than the toolkit's own.
    static void followDesktop()
    {
        const int milliseconds = readDesktopSetting ("Net/DoubleClickTime");
        if (milliseconds > 0)
            juce::MouseEvent::setDoubleClickTimeout (milliseconds);
    }

    static bool isWheel (const XButtonEvent& press) { return press.button > Button3; }
    void ignoreRest() { ignoresRest = ! isWheel (firstPress); }                  // of the double click that the last click may begin

    // A web page was clicked, which handles double clicks itself. If the second click comes to another window, the user didn't mean that window.
    void pageClicked (Time time)
    {
        firstPress = {};
        firstPress.button = Button1;
        firstPress.time = time;
        Window root, child;
        int xInRoot, yInRoot;
        unsigned buttons;
        XQueryPointer (getDisplay(), DefaultRootWindow (getDisplay()), &root, &child, &firstPress.x_root, &firstPress.y_root,
                       &xInRoot, &yInRoot, &buttons);
        ignoresRest = true;
    }

    // Whether to ignore the second press of a double click: the first has done all, or has made another window appear under the mouse.
    bool shouldIgnore (const XEvent& event)
    {
        if (event.type != ButtonPress)
            return false;
        const auto& press = event.xbutton;
        const bool isInOtherWindow = press.window != firstPress.window && ! isWheel (press);
        ignoresRest = isOfSameDoubleClick (press) && (ignoresRest || isInOtherWindow);
        if (ignoresRest)
            return true;
        firstPress = press;
        tellWebPages();
        return false;
    }

private:
    // The click may close a menu or dialog above a web page, which would get the rest of the double click. So the page, which belongs to another
    // process, reads here when and where the first click was. A message to it could come too late.
    void tellWebPages() const
    {
        const auto x = static_cast<unsigned long> (firstPress.x_root), y = static_cast<unsigned long> (firstPress.y_root);
        setWindowProperty (DefaultRootWindow (getDisplay()), pressProperty, XA_CARDINAL, { firstPress.time, x, y });
    }

    bool isOfSameDoubleClick (const XButtonEvent& press) const
    {
        constexpr int largestDistance = 7;               // pixels between the two clicks, as in the toolkit
        const bool isNear = std::abs (press.x_root - firstPress.x_root) <= largestDistance
                            && std::abs (press.y_root - firstPress.y_root) <= largestDistance;
        const auto timeBetween = static_cast<uint32_t> (press.time - firstPress.time);
        const bool isSoon = timeBetween < static_cast<uint32_t> (juce::MouseEvent::getDoubleClickTimeout());
        return press.button == firstPress.button && isNear && isSoon;
    }

    XButtonEvent firstPress {};                          // the click that may begin a double click
    bool ignoresRest = false;                            // of that double click
};

}
