#include "platform/display/Display.h"

#include <cstdlib>
#include <iterator>

#include <X11/Xlib.h>

// Opening a window would end the program on a server where no window manager has ever run: the toolkit takes it for granted that the server knows
// the names that window managers use. So this makes them known before the toolkit starts. False: no server answers.
bool platform::prepareDisplay()
{
    // When an input method gives a key back, Xlib recognises it by a number since its release 1.8.10. If the text field has closed meanwhile, Xlib
    // would never confirm that key, and the input method would wait for that and take no more keys. "0" turns this off.
    setenv ("LIBX11_ENABLE_FABRICATED_ORDER", "0", 1);

    // A server whose last client leaves forgets everything, and turns away who comes at that moment: so this tries twice, and stays connected.
    static Display* display = XOpenDisplay (nullptr);
    if (display == nullptr)
        display = XOpenDisplay (nullptr);
    if (display == nullptr)
        return false;

    // Without the name of the full-screen state, the toolkit wouldn't say when a window leaves the full screen.
    const char* names[] { "WM_PROTOCOLS", "WM_TAKE_FOCUS", "WM_DELETE_WINDOW", "_NET_WM_PING", "WM_CHANGE_STATE", "WM_STATE",
                          "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_NORMAL", "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_FULLSCREEN" };
    Atom atoms[std::size (names)];
    XInternAtoms (display, const_cast<char**> (names), static_cast<int> (std::size (names)), False, atoms);
    XSync (display, False);
    return true;
}
