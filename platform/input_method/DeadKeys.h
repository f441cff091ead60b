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

    // A dead key types nothing by itself: on some keyboards, ' and then e make the sign é. Xlib, the library for X,
    // puts such signs together. True: the key belongs to one. `sign` is set as soon as the sign is finished.
    bool take (const XEvent& press, juce::String& sign)
    {
        const auto key = getSymbol (press);

        // The context is what Xlib needs for such signs. It reads a long table, so it is opened only for the first one.
        if (context == nullptr && beginsSign (key))
            openContext();

        // Xlib reports a finished sign by one more event.
        const int waitingEvents = XQLength (getDisplay());
        if (context == nullptr || ! passToXlib (press))
            return false;
        const auto formerKey = std::exchange (latestKey, key);
        const bool isSignFinished = XQLength (getDisplay()) != waitingEvents;

        // Not every key continues a sign: after the dead key ', a t is typed as usual.
        if (! isSignFinished)
            return continuesSign (formerKey, key);
        sign = readSign();
        return true;
    }

private:
    static KeySym getSymbol (XEvent press) { KeySym symbol = NoSymbol; XLookupString (&press.xkey, nullptr, 0, &symbol, nullptr); return symbol; }
    static bool isDeadKey (KeySym key) { return key >= XK_dead_grave && key <= XK_dead_greek; }
    static bool beginsSign (KeySym key) { return isDeadKey (key) || key == XK_Multi_key; }

    // After the dead key ', a t makes no sign and is typed as usual. Backspace only takes back the '.
    static bool continuesSign (KeySym formerKey, KeySym key) { return ! isDeadKey (formerKey) || isDeadKey (key) || key == XK_BackSpace; }

    bool passToXlib (XEvent press) const { return XFilterEvent (&press, window) != 0; }

    // Opens Xlib's own input method, which knows the signs that dead keys make.
    void openContext()
    {
        const ScopedUtf8Locale locale;
        XSetLocaleModifiers ("@im=none");                // instead of the desktop's input method
        if (auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr))
            context = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, XNFocusWindow, window, nullptr);
    }

    // Reads the character that several keys have made together, as ' and e make é. Xlib sends it as an event.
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
    KeySym latestKey = NoSymbol;                         // of a sign
};

}
