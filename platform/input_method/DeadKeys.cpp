#include "platform/input_method/DeadKeys.h"

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

static XIC openContext (Window window)
{
    const Utf8Locale locale;
    XSetLocaleModifiers ("@im=none");                    // not the one that the desktop names
    auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr);
    return method == nullptr ? nullptr
                             : XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                          XNClientWindow, window, XNFocusWindow, window, nullptr);
}

std::optional<juce::String> DeadKeys::take (const XEvent& press)
{
    auto event = press;
    KeySym symbol = 0;
    XLookupString (&event.xkey, nullptr, 0, &symbol, nullptr);
    const bool isDead = symbol >= XK_dead_grave && symbol <= XK_dead_greek;
    if (context == nullptr && (isDead || symbol == XK_Multi_key))
        context = openContext (window);                  // reads a long table, which most keyboards don't need

    const int waiting = XQLength (getDisplay());
    if (context == nullptr || XFilterEvent (&event, window) == 0)
        return {};
    const bool wasAfterDeadKey = std::exchange (isAfterDeadKey, isDead);
    const bool isComplete = XQLength (getDisplay()) != waiting;
    if (! isComplete && wasAfterDeadKey && ! isDead && symbol != XK_BackSpace)
        return {};                                       // nothing is made of ' and t: the t counts. Backspace only takes back the '
    if (! isComplete)
        return juce::String();

    // Xlib has put the complete sign at the head of the queue.
    XNextEvent (getDisplay(), &event);
    char text[32] {};
    const int length = Xutf8LookupString (context, &event.xkey, text, sizeof (text), nullptr, nullptr);
    return juce::String::fromUTF8 (text, length);
}

}
