// Decides which clicks count. The second half of a double click may not: it could undo what the first half has done, or
// hit something that the first half has brought under the mouse.
#pragma once

#include "platform/desktop_windows/WindowManager.h"
#include "platform/helper_process/HelperChannel.h"

namespace platform
{

class DoubleClicks
{
public:
    // Takes over the time for a double click that the user has set for his desktop: slow hands need a longer one than the toolkit's own.
    static void useTimeSetForDesktop()
    {
        const int milliseconds = readDesktopSetting ("Net/DoubleClickTime");
        if (milliseconds > 0)
            juce::MouseEvent::setDoubleClickTimeout (milliseconds);
    }

    static bool isWheel (const XButtonEvent& click) { return click.button > Button3; }
    void ignoreRepeats() { areRepeatsIgnored = true; }   // clicks that soon follow the latest one

    // The user has clicked a web page, which may open a window under the mouse. If he double-clicks, the second click
    // must not hit that window.
    void ignoreSecondPageClick (Time time)
    {
        // Clicks on web pages aren't reported here as others are. So this notes where the latest one was.
        const auto mouse = getMousePosition();
        latestClick = { .time = time, .x_root = mouse.x, .y_root = mouse.y, .button = Button1 };

        // A click that comes soon after latestClick, at the same place, is ignored.
        ignoreRepeats();
    }

    // Whether to ignore a click. Some users double-click where one click is enough. The second click must not undo the
    // first, nor hit a window that the first has opened under the mouse.
    bool shouldIgnore (const XEvent& event)
    {
        if (event.type != ButtonPress)
            return false;
        const bool isIgnored = isUnwantedRepeat (event.xbutton);

        // After an ignored click, a third quick one at the same place is ignored, too. After an accepted click, a
        // second quick one in the same window usually counts: the user may mean a double click.
        if (isIgnored)
            ignoreRepeats();
        else
            acceptClick (event.xbutton);
        return isIgnored;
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

    // Whether a click quickly repeats the latest one, and the program doesn't want that, or another window has opened
    // under the mouse since then.
    bool isUnwantedRepeat (const XButtonEvent& click) const
    {
        const bool hitsOtherWindow = click.window != latestClick.window;
        return repeatsLatestClick (click) && (areRepeatsIgnored || hitsOtherWindow);
    }

    // Lets a click count. Quick repeats of it in the same window count, too, unless ignoreRepeats() is called.
    void acceptClick (const XButtonEvent& click)
    {
        areRepeatsIgnored = false;
        latestClick = click;
        tellPageProcess (click);
    }

    // Notes a click in a property of the screen, where the process that shows the web pages reads it.
    static void tellPageProcess (const XButtonEvent& click)
    {
        const auto x = static_cast<unsigned long> (click.x_root), y = static_cast<unsigned long> (click.y_root);
        setWindowProperty (DefaultRootWindow (getDisplay()), pressProperty, XA_CARDINAL, { click.time, x, y });
    }

    // Whether a click follows soon after the latest one, with the same button and at the same place. Turns of the wheel are no clicks.
    bool repeatsLatestClick (const XButtonEvent& click) const
    {
        constexpr int largestDistance = 7;               // pixels between the two clicks, as in the toolkit
        const bool isNear = std::abs (click.x_root - latestClick.x_root) <= largestDistance
                            && std::abs (click.y_root - latestClick.y_root) <= largestDistance;
        const auto timeBetween = static_cast<uint32_t> (click.time - latestClick.time);
        const bool isSoon = timeBetween < static_cast<uint32_t> (juce::MouseEvent::getDoubleClickTimeout());
        return ! isWheel (click) && click.button == latestClick.button && isNear && isSoon;
    }

    XButtonEvent latestClick {};                         // of those that weren't ignored
    bool areRepeatsIgnored = false;
};

}
