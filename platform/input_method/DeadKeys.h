// Signs that take two keys or more: on some keyboards " is a dead key and the space bar, é the same key and e. The toolkit ignores dead keys.
#pragma once

#include <X11/keysym.h>

#include "platform/desktop_windows/WindowManager.h"
#include "platform/input_method/Utf8Locale.h"

namespace platform
{

class DeadKeys
{
public:
    explicit DeadKeys (Window anyWindow) : window (anyWindow) {}

    struct Result
    {
        bool isTaken = false;                            // false: the key counts by itself
        juce::String sign;                               // empty: more keys have to follow
    };

    // A dead key only gives its accent to the next key: ' and e make é. Takes the keys that belong to such a sign, and returns the complete sign.
    Result take (const XEvent& press)
    {
        auto event = press;
        KeySym symbol = 0;
        XLookupString (&event.xkey, nullptr, 0, &symbol, nullptr);
        const bool isDead = symbol >= XK_dead_grave && symbol <= XK_dead_greek;
        const bool beginsSign = isDead || symbol == XK_Multi_key;
        if (context == nullptr && beginsSign)
            openContext();                               // reads a long table, which most keyboards don't need

        const int formerQueueLength = XQLength (getDisplay());
        const bool belongsToSign = context != nullptr && XFilterEvent (&event, window) != 0;
        if (! belongsToSign)
            return {};
        const bool wasAfterDeadKey = isAfterDeadKey;
        isAfterDeadKey = isDead;
        const bool isComplete = XQLength (getDisplay()) != formerQueueLength;    // Xlib has put the sign at the head of the queue of events
        if (isComplete)
            return { .isTaken = true, .sign = readSign() };

        const bool makesNoSign = wasAfterDeadKey && ! isDead && symbol != XK_BackSpace;      // after ', for instance, a t counts alone
        return { .isTaken = ! makesNoSign };
    }

private:
    // Opens Xlib's own input method, which knows the signs that dead keys make.
    void openContext()
    {
        const ScopedUtf8Locale locale;
        XSetLocaleModifiers ("@im=none");                // instead of the desktop's input method
        if (auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr))
            context = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, XNFocusWindow, window, nullptr);
    }

    // The complete sign comes as a press of a key.
    juce::String readSign() const
    {
        XEvent event;
        XNextEvent (getDisplay(), &event);
        char text[32] {};
        const int length = Xutf8LookupString (context, &event.xkey, text, sizeof (text), nullptr, nullptr);
        return juce::String::fromUTF8 (text, length);
    }

    const Window window;
    XIC context = nullptr;
    bool isAfterDeadKey = false;
};

}
