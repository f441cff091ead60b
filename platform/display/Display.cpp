#include "platform/display/Display.h"

#include <cstdlib>
#include <iterator>

#include <X11/Xlib.h>

// Makes the X server ready for the toolkit, which would end the program if no window manager has ever run there. False: no server answers.
bool platform::prepareDisplay()
{
    // Without this, Xlib would keep an input method waiting for ever if a text field closes while the input method still has a key.
    setenv ("LIBX11_ENABLE_FABRICATED_ORDER", "0", 1);

    // The connection stays open, because a server forgets the names below when its last client leaves. While it does so, it refuses one connection.
    static Display* display = XOpenDisplay (nullptr);
    if (display == nullptr)
        display = XOpenDisplay (nullptr);
    if (display == nullptr)
        return false;

    // The toolkit takes it for granted that a window manager has made these names known.
    const char* names[] { "WM_PROTOCOLS", "WM_TAKE_FOCUS", "WM_DELETE_WINDOW", "_NET_WM_PING", "WM_CHANGE_STATE", "WM_STATE",
                          "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_NORMAL", "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_FULLSCREEN" };
    Atom atoms[std::size (names)];
    XInternAtoms (display, const_cast<char**> (names), static_cast<int> (std::size (names)), False, atoms);
    XSync (display, False);
    return true;
}
