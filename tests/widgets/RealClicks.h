// Clicks as the display sends them: some never reach the toolkit.
#pragma once

#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/desktop_windows/ToolkitWindows.h"
#include "tests/support/MessageLoop.h"

inline void sendClick (juce::Component& window, juce::Point<int> place, int milliseconds, unsigned button = Button1)
{
    auto* display = XOpenDisplay (nullptr);
    XEvent event {};
    event.xbutton.window = (Window) window.getPeer()->getNativeHandle();
    event.xbutton.button = button;
    event.xbutton.x = event.xbutton.x_root = place.x;
    event.xbutton.y = event.xbutton.y_root = place.y;
    for (const int type : { ButtonPress, ButtonRelease })
    {
        event.type = type;
        event.xbutton.time = 10000 + static_cast<Time> (milliseconds += 20);
        XSendEvent (display, event.xbutton.window, False, ButtonPressMask | ButtonReleaseMask, &event);
    }
    XCloseDisplay (display);
    runMessageLoop (50);
}
