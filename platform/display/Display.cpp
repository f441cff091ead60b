#include "platform/display/Display.h"

#include <cstdlib>
#include <iterator>

#include <X11/Xlib.h>

bool platform::prepareDisplay()
{
    // Since 1.8.10, Xlib tells keys that an input method gives back from others by a number. When their field has closed meanwhile, it
    // would never answer for them, and the input method would wait for that and take no more keys.
    setenv ("LIBX11_ENABLE_FABRICATED_ORDER", "0", 1);

    // The connection stays open: a server forgets everything when its last client leaves, and turns away who comes at that moment.
    static Display* display = XOpenDisplay (nullptr);
    if (display == nullptr)
        display = XOpenDisplay (nullptr);
    if (display == nullptr)
        return false;

    // Without the last one, the toolkit wouldn't say when a window leaves the full screen.
    const char* names[] { "WM_PROTOCOLS", "WM_TAKE_FOCUS", "WM_DELETE_WINDOW", "_NET_WM_PING", "WM_CHANGE_STATE", "WM_STATE",
                          "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_NORMAL", "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_FULLSCREEN" };
    Atom atoms[std::size (names)];
    XInternAtoms (display, const_cast<char**> (names), static_cast<int> (std::size (names)), False, atoms);
    XSync (display, False);
    return true;
}
