#include "platform/input_method/DeadKeys.h"

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

// Xlib has an input method of its own, which knows the signs that dead keys make; null: it can't be had.
static XIC openContext (Window window)
{
    const Utf8Locale locale;
    XSetLocaleModifiers ("@im=none");                    // Xlib's own, not the one that the desktop names
    auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr);
    if (method == nullptr)
        return nullptr;
    return XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, XNFocusWindow, window, nullptr);
}

// A dead key only gives its accent to the next one: ' and e make é. Takes the keys that belong to such a sign, and returns it when it is complete.
DeadKeys::Result DeadKeys::take (const XEvent& press)
{
    auto event = press;
    KeySym symbol = 0;
    XLookupString (&event.xkey, nullptr, 0, &symbol, nullptr);
    const bool isDead = symbol >= XK_dead_grave && symbol <= XK_dead_greek;
    if (context == nullptr && (isDead || symbol == XK_Multi_key))
        context = openContext (window);                  // reads a long table, which most keyboards don't need

    const int formerQueueLength = XQLength (getDisplay());
    const bool isTaken = context != nullptr && XFilterEvent (&event, window) != 0;
    if (! isTaken)
        return {};
    const bool wasAfterDeadKey = isAfterDeadKey;
    isAfterDeadKey = isDead;
    const bool isComplete = XQLength (getDisplay()) != formerQueueLength;        // Xlib puts the complete sign at the head of the queue of events
    if (! isComplete)
    {
        const bool makesNoSign = wasAfterDeadKey && ! isDead && symbol != XK_BackSpace;      // ' and t, for instance: the t counts alone
        return { .isTaken = ! makesNoSign };
    }

    XNextEvent (getDisplay(), &event);
    char text[32] {};
    const int length = Xutf8LookupString (context, &event.xkey, text, sizeof (text), nullptr, nullptr);
    return { .isTaken = true, .sign = juce::String::fromUTF8 (text, length) };
}

}
