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
        const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
        const int milliseconds = settings != nullptr ? settings->getSetting ("Net/DoubleClickTime").integerValue : 0;
        if (milliseconds > 0)
            juce::MouseEvent::setDoubleClickTimeout (milliseconds);
    }

    void ignoreRest() { ignoresRest = ! isWheel (firstPress); }                  // of the double click that the last click may begin

    // A web page was clicked, which hears both halves of a double click itself. If the second half comes here instead, the first one has brought
    // something else under the mouse, which isn't meant: so the second half is ignored.
    void pageClicked (Time time)
    {
        Window root, child;
        int xInRoot, yInRoot;
        unsigned buttons;
        firstPress = {};
        firstPress.button = Button1;
        firstPress.time = time;
        XQueryPointer (getDisplay(), DefaultRootWindow (getDisplay()), &root, &child, &firstPress.x_root, &firstPress.y_root,
                       &xInRoot, &yInRoot, &buttons);
        ignoresRest = true;
    }

    // Whether this event is the rest of a double click whose first click has done all, or has brought something else under the mouse. Only presses
    // are ignored: the toolkit takes a release without a press for a move.
    bool isIgnored (const XEvent& event)
    {
        if (event.type != ButtonPress)
            return false;
        const auto& press = event.xbutton;
        const bool hasWindowChanged = press.window != firstPress.window && ! isWheel (press);    // one has opened under the mouse, or closed
        const bool isSamePlace = isNear (press.x_root, firstPress.x_root) && isNear (press.y_root, firstPress.y_root);
        const auto timeBetween = static_cast<uint32_t> (press.time - firstPress.time);
        const bool isSoon = timeBetween < static_cast<uint32_t> (juce::MouseEvent::getDoubleClickTimeout());
        const bool isSameDoubleClick = press.button == firstPress.button && isSamePlace && isSoon;
        ignoresRest = isSameDoubleClick && (ignoresRest || hasWindowChanged);
        if (! ignoresRest)
        {
            firstPress = press;
            writePressForPages();
        }
        return ignoresRest;
    }

private:
    static bool isWheel (const XButtonEvent& press) { return press.button > Button3; }

    // The click may close a menu or dialog above a web page, which would get the rest of the double click. So the page, which belongs to another
    // process, reads here when and where the first click was. A message to it could come too late.
    void writePressForPages() const
    {
        const auto x = static_cast<unsigned long> (firstPress.x_root), y = static_cast<unsigned long> (firstPress.y_root);
        setWindowProperty (DefaultRootWindow (getDisplay()), pressProperty, XA_CARDINAL, { firstPress.time, x, y });
    }

    static bool isNear (int one, int other) { return std::abs (one - other) < 8; }           // as the toolkit counts

    XButtonEvent firstPress {};                          // the click that may begin a double click
    bool ignoresRest = false;                            // of that double click
};

}
