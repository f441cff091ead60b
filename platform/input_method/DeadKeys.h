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

    // Takes a key if it belongs to a sign of several keys, as the dead key ' and e make é, and returns the complete sign with the last key.
    Result take (const XEvent& press)
    {
        auto event = press;
        KeySym symbol = 0;
        XLookupString (&event.xkey, nullptr, 0, &symbol, nullptr);
        const bool isDead = symbol >= XK_dead_grave && symbol <= XK_dead_greek;
        const bool beginsSign = isDead || symbol == XK_Multi_key;
        if (context == nullptr && beginsSign)
            openContext();                               // reads a long table, which most keyboards don't need

        const int waitingEvents = XQLength (getDisplay());
        const bool belongsToSign = context != nullptr && XFilterEvent (&event, window) != 0;
        if (! belongsToSign)
            return {};
        const bool followsDeadKey = std::exchange (isAfterDeadKey, isDead);
        const bool isSignComplete = XQLength (getDisplay()) != waitingEvents;    // Xlib has put the sign before the events that wait
        if (isSignComplete)
            return { .isTaken = true, .sign = readSign() };

        // After the dead key ', a t makes no sign, and is typed as usual. Backspace takes back the ' and nothing else.
        const bool makesNoSign = followsDeadKey && ! isDead;
        return { .isTaken = ! makesNoSign || symbol == XK_BackSpace };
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

    // Xlib tells the complete sign by an event: as if the user had pressed a key with this sign.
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
