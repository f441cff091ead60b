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

    // Takes a key if it belongs to a sign of several keys: on some keyboards, ' and then e make é. The last key of a
    // sign also sets `finishedSign`. False: the key should be typed as usual.
    bool take (const XEvent& press, juce::String& finishedSign)
    {
        const auto key = getSymbol (press);
        if (beginsSign (key))
            openContextOnce();
        const int formerEventCount = countWaitingEvents();
        if (! isUsedByXlib (press))
            return false;
        const auto formerKey = std::exchange (latestKey, key);

        // Xlib, the library for X, sends a finished sign as an event.
        const bool isSignFinished = countWaitingEvents() != formerEventCount;
        if (isSignFinished)
            finishedSign = readSign();

        // Xlib also uses a key that makes no sign with the key before, such as a t after the dead key '. The t must be
        // typed as usual, so this returns false.
        return isSignFinished || belongsToSign (formerKey, key);
    }

private:
    static KeySym getSymbol (XEvent press) { KeySym symbol = NoSymbol; XLookupString (&press.xkey, nullptr, 0, &symbol, nullptr); return symbol; }
    static bool isDeadKey (KeySym key) { return key >= XK_dead_grave && key <= XK_dead_greek; }
    static bool beginsSign (KeySym key) { return isDeadKey (key) || key == XK_Multi_key; }

    // After the dead key ', a t makes no sign and is typed as usual. Backspace only takes back the '.
    static bool belongsToSign (KeySym formerKey, KeySym key) { return ! isDeadKey (formerKey) || isDeadKey (key) || key == XK_BackSpace; }

    static int countWaitingEvents() { return XQLength (getDisplay()); }

    // Xlib makes signs of keys, and uses only keys that may belong to one. Without a context, it can't.
    bool isUsedByXlib (XEvent press) const { return context != nullptr && XFilterEvent (&press, window) != 0; }

    // Opening the context reads a long table, which most keyboards don't need. So that is done at the first dead key.
    void openContextOnce() { if (context == nullptr) openContext(); }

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
