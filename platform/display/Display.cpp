#include "platform/display/Display.h"

#include <cstdlib>
#include <iterator>

#include <X11/Xlib.h>

// Defines names (atoms) in the X server. Usually, a window manager has defined them. Without them, the toolkit would end
// the program, or, without the last one, not notice when a window leaves the full screen.
static void defineNames (Display* display)
{
    const char* names[] { "WM_PROTOCOLS", "WM_TAKE_FOCUS", "WM_DELETE_WINDOW", "_NET_WM_PING", "WM_CHANGE_STATE", "WM_STATE",
                          "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_NORMAL", "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_FULLSCREEN" };
    Atom atoms[std::size (names)];
    XInternAtoms (display, const_cast<char**> (names), static_cast<int> (std::size (names)), False, atoms);
    XSync (display, False);
}

// Prepares the X server, which shows the program's windows, before the toolkit starts. Without certain names (atoms) in
// the server, the toolkit would end the program. False: no server answers.
bool platform::prepareDisplay()
{
    // This setting avoids a fault that Xlib, the library for X, has since its release 1.8.10: if a text field closes
    // while the input method still has a key, Xlib may keep the input method waiting for ever. The input method is the
    // program that makes Chinese characters of the user's keys.
    setenv ("LIBX11_ENABLE_FABRICATED_ORDER", "0", 1);

    // When its last client leaves, a server may start anew, and refuses one connection meanwhile.
    auto* display = XOpenDisplay (nullptr);
    if (display == nullptr)
        display = XOpenDisplay (nullptr);
    if (display == nullptr)
        return false;

    // The connection stays open, because the server forgets the names when its last client leaves.
    defineNames (display);
    return true;
}
