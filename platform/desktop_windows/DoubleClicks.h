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

    // The user has clicked a web page. The click may open a window under the mouse, and if it was the first half of a double click, the second half
    // would press something in that window. So this notes when and where the page was clicked, and shouldIgnore leaves out the second half.
    void pageClicked (Time time)
    {
        latestClick = { .time = time, .button = Button1 };
        Window root, child;
        int xInRoot, yInRoot;
        unsigned buttons;
        XQueryPointer (getDisplay(), DefaultRootWindow (getDisplay()), &root, &child, &latestClick.x_root, &latestClick.y_root,
                       &xInRoot, &yInRoot, &buttons);
        ignoresSecondClick = true;
    }

    // Whether to ignore the second click of a double click: the first has done all, or has made another window appear under the mouse.
    bool shouldIgnore (const XEvent& event)
    {
        if (event.type != ButtonPress)
            return false;
        const auto& click = event.xbutton;
        const bool isInOtherWindow = click.window != latestClick.window && ! isWheel (click);
        if (makesDoubleClick (click) && (ignoresSecondClick || isInOtherWindow))
        {
            ignoresSecondClick = true;                   // and a third one
            return true;
        }
        ignoresSecondClick = false;
        latestClick = click;
        tellWebPages();
        return false;
    }

private:
    // The click may close a menu or dialog above a web page, which would get the second click. So the page, which belongs to another process, reads
    // here when and where the first click was. A message to it could come too late.
    void tellWebPages() const
    {
        const auto x = static_cast<unsigned long> (latestClick.x_root), y = static_cast<unsigned long> (latestClick.y_root);
        setWindowProperty (DefaultRootWindow (getDisplay()), pressProperty, XA_CARDINAL, { latestClick.time, x, y });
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
