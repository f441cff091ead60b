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

    // On some keyboards, ' is a "dead key": it types nothing until the next key, and then ' and e make é.
    // Xlib, the library of X, has an input method that knows such signs. This opens it, with a context to
    // which keys can be passed.
    void openContext()
    {
        // Xlib only opens an input method while the program's locale uses UTF-8.
        const ScopedUtf8Locale locale;

        // "none" means Xlib's own input method. Otherwise, Xlib would open that of the desktop.
        XSetLocaleModifiers ("@im=none");

        // The two styles called "Nothing" mean that Xlib shows nothing while a sign is unfinished.
        if (auto* method = XOpenIM (getDisplay(), nullptr, nullptr, nullptr))
            context = XCreateIC (method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, XNFocusWindow, window, nullptr);
    }

    // On some keyboards, the user types a character with several keys: ' and e make é. Xlib, the library of X, has just
    // finished such a character, and has put it into the queue of events. This reads it from there.
    juce::String readSign() const
    {
        XEvent event;
        XNextEvent (getDisplay(), &event);

        // The event looks like a key. The context, which Xlib has for what the user types, tells its character.
        char text[32] {};
        const int length = Xutf8LookupString (context, &event.xkey, text, sizeof (text), nullptr, nullptr);
        return juce::String::fromUTF8 (text, length);
    }

    const Window window;
    XIC context = nullptr;
    KeySym latestKey = NoSymbol;                         // of a sign
};

}
