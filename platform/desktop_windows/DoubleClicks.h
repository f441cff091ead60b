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

    static bool isWheel (const XButtonEvent& click) { return click.button > Button3; }
    void ignoreSecondClick() { ignoresSecondClick = ! isWheel (latestClick); }   // if it makes a double click with the latest one

    // Notes a click on a web page. The click may open a window, so the second half of a double click is ignored.
    void pageClicked (Time time)
    {
        const auto mouse = getMousePosition();
        latestClick = { .time = time, .x_root = mouse.x, .y_root = mouse.y, .button = Button1 };
        ignoresSecondClick = true;
    }

    // Whether to ignore the second half of a double click, because the first has done all or has opened another window under the mouse.
    bool shouldIgnore (const XEvent& event)
    {
        if (event.type != ButtonPress)
            return false;
        const auto& click = event.xbutton;
        const bool isInOtherWindow = click.window != latestClick.window && ! isWheel (click);
        ignoresSecondClick = makesDoubleClick (click) && (ignoresSecondClick || isInOtherWindow);
        if (! ignoresSecondClick)
            noteClick (click);
        return ignoresSecondClick;
    }

private:
    static juce::Point<int> getMousePosition()
    {
        Window root, child;
        int x = 0, y = 0, xInWindow, yInWindow;
        unsigned buttons;
        XQueryPointer (getDisplay(), DefaultRootWindow (getDisplay()), &root, &child, &x, &y, &xInWindow, &yInWindow, &buttons);
        return { x, y };
    }

    // Notes a click for this program, and for its web pages, which belong to another process.
    void noteClick (const XButtonEvent& click)
    {
        latestClick = click;
        const auto x = static_cast<unsigned long> (click.x_root), y = static_cast<unsigned long> (click.y_root);
        setWindowProperty (DefaultRootWindow (getDisplay()), pressProperty, XA_CARDINAL, { click.time, x, y });
    }

    // Whether the user has clicked twice: now, and just before at the same place.
    bool makesDoubleClick (const XButtonEvent& click) const
    {
        constexpr int largestDistance = 7;               // pixels between the two clicks, as in the toolkit
        const bool isNear = std::abs (click.x_root - latestClick.x_root) <= largestDistance
                            && std::abs (click.y_root - latestClick.y_root) <= largestDistance;
        const auto timeBetween = static_cast<uint32_t> (click.time - latestClick.time);
        const bool isSoon = timeBetween < static_cast<uint32_t> (juce::MouseEvent::getDoubleClickTimeout());
        return click.button == latestClick.button && isNear && isSoon;
    }

    XButtonEvent latestClick {};                         // of those that weren't ignored
    bool ignoresSecondClick = false;
};

}
