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
    // makes the sign of the keys. True: the key belongs to a sign. The last key of a sign also sets `sign`.
    bool take (const XEvent& press, juce::String& sign)
    {
        const auto key = getSymbol (press);

        // Xlib needs a "context" to make signs. Opening the context takes time, so that is done at the first dead key.
        if (context == nullptr && beginsSign (key))
            openContext();

        // Xlib doesn't use most keys, such as an e without a dead key before it.
        const int formerEventCount = XQLength (getDisplay());
        const bool isUsedByXlib = context != nullptr && passToXlib (press);
        if (! isUsedByXlib)
            return false;
        const auto formerKey = std::exchange (latestKey, key);

        // When a sign is finished, Xlib puts it into the queue of events, which is longer then.
        const bool isSignFinished = XQLength (getDisplay()) != formerEventCount;
        if (isSignFinished)
        {
            sign = readSign();
            return true;
        }

        // The sign still needs another key. But after the dead key ', Xlib also uses a t, which makes no sign with it.
        // The t should be typed as usual, so the result is false.
        return continuesSign (formerKey, key);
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
